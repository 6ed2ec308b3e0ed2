/*
 * Chooses the token that names an installation's boot entries and parses the option that sets it.
 * A caller may first parse the option, which sets a type and perhaps a literal token, and then has
 * the token ensured, which fills it in from a file, the machine ID or the release data if it is
 * still null. Type and token belong to the caller and are changed together: the type is written
 * only after the token could be copied.
 */
#include "shared/boot-loader/boot-entry-tokens.h"

#include "basic/files/line-reading.h"
#include "basic/files/release-files.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"

#include <fcntl.h>

static constexpr NameTable<BootEntryTokenType, _BOOT_ENTRY_TOKEN_TYPE_MAX> types{{
    {BOOT_ENTRY_TOKEN_MACHINE_ID, "machine-id"},
    {BOOT_ENTRY_TOKEN_OS_IMAGE_ID, "os-image-id"},
    {BOOT_ENTRY_TOKEN_OS_ID, "os-id"},
    {BOOT_ENTRY_TOKEN_LITERAL, "literal"},
    {BOOT_ENTRY_TOKEN_AUTO, "auto"},
}};
const char *boot_entry_token_type_to_string(BootEntryTokenType type) { return types.name(type); }

// The token ends up in file names, so besides being readable text it has to pass as a single path
// component.
bool boot_entry_token_valid(const char *s) {
    return utf8_is_valid(s) && string_is_safe(s) && filename_is_valid(s);
}

int parse_boot_entry_token_type(const char *s, BootEntryTokenType *type, char **token) {
    check(s && type && token);
    // Relies on the machine ID, image ID and OS ID types standing next to each other in the enum.
    // A new type put between them would be accepted here too.
    for (int i = BOOT_ENTRY_TOKEN_MACHINE_ID; i <= BOOT_ENTRY_TOKEN_OS_ID; i++) {
        const auto known = static_cast<BootEntryTokenType>(i);
        if (streq(s, boot_entry_token_type_to_string(known))) {
            *type = known;
            // A token from an earlier option has to go, because boot_entry_token_ensure_at() does
            // nothing while one is set and the new type would have no effect.
            free(*token);
            *token = nullptr;
            return 0;
        }
    }
    const char *literal = startswith(s, "literal:");
    if (!literal)
        return log_error_errno(synthetic_errno(EINVAL), "Unexpected parameter for --entry-token=: %s", s);
    if (!boot_entry_token_valid(literal))
        return log_error_errno(synthetic_errno(EINVAL),
                               "Invalid entry token literal is specified for --entry-token=.");
    // The type changes only after the copy succeeded, so a failure doesn't leave a literal type
    // with an older token.
    if (free_and_strdup(token, literal) < 0)
        return log_oom();
    *type = BOOT_ENTRY_TOKEN_LITERAL;
    return 0;
}

namespace {

// Holds the inputs of one search and the caller's type and token. Until take() succeeds, the type
// still says what was asked for, and from_release() depends on that.
struct TokenSearch {
    int root;
    const char *conf_root;
    cv_id128_t machine_id;
    BootEntryTokenType *type;
    char **token;

    // Stores a copy that the caller has to free, and returns 1 to tell a token found from the 0 of
    // a place without one.
    int take(BootEntryTokenType found, const char *text) const {
        *token = strdup(text);
        if (!*token)
            return log_oom();
        *type = found;
        return 1;
    }

    // These return 0 when the place has no token.
    int from_file() const {
        if (!conf_root)
            return 0;
        const OwnedString path = path_join(conf_root, "entry-token");
        if (!path)
            return log_oom();
        OwnedStream f;
        // Symlinks are resolved as if the root descriptor were the top directory, so an
        // installation mounted elsewhere gets its own file and not the host's.
        int r = chase_and_fopenat_unlocked(root, path.get(), CHASE_AT_RESOLVE_IN_ROOT, "re", nullptr, Out(f));
        if (r == -ENOENT)
            return 0;
        if (r < 0)
            return log_error_errno(r, "Failed to chase and open '%s': %m", path.get());
        OwnedString text;
        // Just the first line counts, and the limit fits because a token is used as a file name.
        r = read_line(f.get(), NAME_MAX, Out(text));
        if (r < 0)
            return log_error_errno(r, "Failed to read %s: %m", path.get());
        if (is_empty(text.get()))
            return 0;
        if (boot_entry_token_valid(text.get()))
            return take(BOOT_ENTRY_TOKEN_LITERAL, text.get());
        // An unusable token in the file is treated like none, so the search moves on to the next
        // place.
        log_debug("Invalid entry token specified in %s, ignoring.", path.get());
        return 0;
    }
    int from_machine_id() const {
        if (cv_id128_is_null(machine_id))
            return 0;
        char text[CV_ID128_STRING_MAX];
        return take(BOOT_ENTRY_TOKEN_MACHINE_ID, cv_id128_to_string(machine_id, text));
    }
    int from_release() const {
        OwnedString image_id, id;
        const int r =
            parse_extension_release_at_sentinel(root, _IMAGE_CLASS_INVALID, false, nullptr, "IMAGE_ID",
                                                InOut(image_id), "ID", InOut(id), nullptr);
        if (r == -ENOENT)
            return 0;
        if (r < 0)
            return log_error_errno(r, "Failed to load /etc/os-release: %m");
        // An image ID is accepted unless the OS ID was asked for, and the other way round below.
        // In automatic mode both tests pass, so a valid IMAGE_ID wins over ID.
        if (*type != BOOT_ENTRY_TOKEN_OS_ID && image_id && boot_entry_token_valid(image_id.get()))
            return take(BOOT_ENTRY_TOKEN_OS_IMAGE_ID, image_id.get());
        if (*type != BOOT_ENTRY_TOKEN_OS_IMAGE_ID && id && boot_entry_token_valid(id.get()))
            return take(BOOT_ENTRY_TOKEN_OS_ID, id.get());
        return 0;
    }
};

} // namespace

int boot_entry_token_ensure_at(int rfd, const char *conf_root, cv_id128_t machine_id,
                               bool machine_id_is_random, BootEntryTokenType *type, char **token) {
    check(type && token);
    // A token that is already there is kept, along with its type, and no place is looked at.
    if (*token)
        return 0;
    const TokenSearch search = {rfd, conf_root, machine_id, type, token};
    int r;
    const char *missing;
    switch (*type) {
    case BOOT_ENTRY_TOKEN_AUTO:
        r = search.from_file();
        // The file comes first. After that a lasting machine ID beats the release fields, and a
        // random one comes last: with ID=example, no IMAGE_ID and a random machine ID, the token
        // is "example" and the type becomes the OS ID one. Negative results stop the search, as
        // only 0 leads to the next place.
        if (r == 0)
            r = machine_id_is_random ? search.from_release() : search.from_machine_id();
        if (r == 0)
            r = machine_id_is_random ? search.from_machine_id() : search.from_release();
        missing = "No machine ID set, and /etc/os-release carries no ID=/IMAGE_ID= fields.";
        break;
    case BOOT_ENTRY_TOKEN_MACHINE_ID:
        r = search.from_machine_id();
        missing = "No machine ID set.";
        break;
    case BOOT_ENTRY_TOKEN_OS_IMAGE_ID:
        r = search.from_release();
        missing = "IMAGE_ID= field not set in /etc/os-release.";
        break;
    case BOOT_ENTRY_TOKEN_OS_ID:
        r = search.from_release();
        missing = "ID= field not set in /etc/os-release.";
        break;
    default:
        return -EINVAL; // a literal one has to be given
    }
    // 0 means that every permitted place was empty, which is an error here; 1 and failures already
    // logged pass through.
    return r != 0 ? r : log_error_errno(synthetic_errno(EINVAL), "%s", missing);
}

int boot_entry_token_ensure(const char *root, const char *conf_root, cv_id128_t machine_id,
                            bool machine_id_is_random, BootEntryTokenType *type, char **token) {
    // A null or empty root means the running system. The descriptor serves only as a starting
    // point for lookups, so O_PATH is enough.
    const OwnedFd fd(open(is_empty(root) ? "/" : root, O_PATH | O_DIRECTORY | O_CLOEXEC));
    return fd ? boot_entry_token_ensure_at(fd.get(), conf_root, machine_id, machine_id_is_random, type, token)
              : -errno;
}
