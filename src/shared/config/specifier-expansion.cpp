/*
 * Replaces "%" and a letter in a setting with a value. specifier_printf() copies plain text, looks
 * each letter up in the caller's table and calls the function of the entry, which gives a new
 * string or NULL for nothing. Of these functions, some read what data points to, some ask the
 * running system and others read files below root. store() turns a failed allocation into an error
 * for those that build their own text.
 */
#include "shared/config/specifier-expansion.h"

#include "basic/files/release-files.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/temporary-names.h"
#include "basic/system/build-identity.h"
#include "basic/system/host-names.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-builder.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"

#include <inttypes.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace {

// Counts down the bytes that are left, without the terminator, so a text of exactly max_length
// still fits. Comparing with the rest can't overflow, as a sum of lengths could.
class LimitedText {
public:
    explicit LimitedText(size_t max_length) : room_(max_length) {}
    int add(const char *from, size_t length) {
        if (length > room_)
            return -ENAMETOOLONG;
        room_ -= length;
        return text_.add(from, length);
    }
    char *release() { return text_.release(); }

private:
    TextBuilder text_;
    size_t room_;
};

} // namespace

// An entry with the letter 0 ends the table; of duplicates the first one wins.
static const Specifier *find_specifier(const Specifier *table, char letter) {
    for (; table->specifier; table++)
        if (table->specifier == letter)
            return table;
    return nullptr;
}

// Values go straight to the result and aren't scanned again, so a "%" inside one stays as it is.
// *ret is set only on success.
int specifier_printf(const char *text, size_t max_length, const Specifier table[], const char *root,
                     const void *userdata, char **ret) {
    check(text && table && ret);
    LimitedText result(max_length);
    for (;;) {
        const char *percent = strchrnul(text, '%');
        TRY(result.add(text, static_cast<size_t>(percent - text)));
        if (!*percent)
            break;
        const char letter = percent[1];
        // Behind a "%" at the very end only one byte is skipped, as two would step over the
        // terminator. "100%" therefore stays "100%", while "%%" gives a single "%".
        text = letter ? percent + 2 : percent + 1;
        if (!letter || letter == '%')
            TRY(result.add("%", 1));
        else if (const Specifier *found = find_specifier(table, letter)) {
            OwnedString value;
            TRY(found->lookup(letter, found->data, root, userdata, Out(value)));
            if (value)
                TRY(result.add(value.get(), strlen(value.get())));
        } else if (strchr(SPECIFIER_CHARACTERS, letter))
            return -EBADSLT;
        else
            TRY(result.add(percent, 2));
    }
    *ret = TRY_NEW(result.release());
    return 0;
}

// "50%" becomes "50%%", which specifier_printf() turns back into "50%".
int specifier_escape_strv(char **list, char ***ret) {
    check(ret);
    OwnedStrings escaped;
    for (const char *text : each_string(list))
        TRY(strv_take(InOut(escaped), OwnedString(strreplace(text, "%", "%%"))));
    *ret = escaped.release();
    return 0;
}

// Takes over a string that was just allocated. NULL counts as a failed allocation, so callers
// needn't check for it.
static int store(OwnedString text, char **ret) {
    *ret = TRY_NEW(static_cast<OwnedString &&>(text)).release();
    return 0;
}

// The letter and userdata have no names here, so a body can depend on data and root alone.
#define LOOKUP(name)                                                                                         \
    int name(char, [[maybe_unused]] const void *data, [[maybe_unused]] const char *root, const void *,       \
             char **ret)

LOOKUP(specifier_string) {
    const auto *text = static_cast<const char *>(data);
    if (!is_empty(text))
        return store(copy_text(text), ret);
    *ret = nullptr;
    return 0;
}

LOOKUP(specifier_uint64) {
    check(data);
    return store(format_text("%" PRIu64, *static_cast<const uint64_t *>(data)), ret);
}

static int store_id(cv_id128_t id, char **ret) { return store(copy_text(id128_text(id).text), ret); }

LOOKUP(specifier_id128) {
    check(data);
    return store_id(*static_cast<const cv_id128_t *>(data), ret);
}

LOOKUP(specifier_uuid) {
    check(data);
    return store(copy_text(id128_uuid_text(*static_cast<const cv_id128_t *>(data)).text), ret);
}

LOOKUP(specifier_real_path) {
    // A path that isn't set fails the expansion, whereas specifier_string() gives nothing for an
    // unset text.
    if (!data)
        return -ENOENT;
    TRY(chase(static_cast<const char *>(data), root, ChaseFlags{}, ret, nullptr));
    return 0;
}

LOOKUP(specifier_real_directory) {
    OwnedString path;
    // No letter or userdata is needed, as specifier_real_path() ignores both.
    TRY(specifier_real_path(0, data, root, nullptr, Out(path)));
    return path_extract_directory(path.get(), ret);
}

LOOKUP(specifier_user_home) { return get_home_dir(ret); }
LOOKUP(specifier_user_shell) { return get_shell(ret); }

LOOKUP(specifier_architecture) { return store(copy_text(architecture_to_string(uname_architecture())), ret); }

// root plays no part: the answer is about the running kernel, even when the setting belongs to
// another tree.
LOOKUP(specifier_kernel_release) {
    struct utsname system;
    return uname(&system) < 0 ? -errno : store(copy_text(system.release), ret);
}

// A tree without the file that would tell can't answer.
static int unattached_if_missing(int r) { return r == -ENOENT ? -EUNATCH : r; }

// This too is about the running system, whatever root is.
LOOKUP(specifier_boot_id) {
    cv_id128_t id;
    TRY(cv_id128_get_boot(&id));
    return store_id(id, ret);
}

LOOKUP(specifier_machine_id) {
    cv_id128_t id;
    TRY(unattached_if_missing(id128_get_machine(root, &id)));
    return store_id(id, ret);
}

// A missing file gives -EUNATCH. A field that parse_os_release() leaves unset comes back as NULL
// and expands to nothing.
static int os_release_field(const char *root, const char *field, char **ret) {
    OwnedString value;
    TRY(unattached_if_missing(parse_os_release(root, field, Out(value))));
    *ret = value.release();
    return 0;
}

LOOKUP(specifier_os_id) { return os_release_field(root, "ID", ret); }
LOOKUP(specifier_os_version_id) { return os_release_field(root, "VERSION_ID", ret); }
LOOKUP(specifier_os_variant_id) { return os_release_field(root, "VARIANT_ID", ret); }
LOOKUP(specifier_os_build_id) { return os_release_field(root, "BUILD_ID", ret); }
LOOKUP(specifier_os_image_id) { return os_release_field(root, "IMAGE_ID", ret); }
LOOKUP(specifier_os_image_version) { return os_release_field(root, "IMAGE_VERSION", ret); }

static int host_name(GetHostnameFlags more, char **ret) {
    const int r = gethostname_full(GET_HOSTNAME_ACCEPT_LOCALHOST | GET_HOSTNAME_USE_DEFAULT | more, ret);
    // With localhost and a default name accepted, each failure is reported as -ENOMEM.
    return r < 0 ? -ENOMEM : 0;
}

LOOKUP(specifier_hostname) { return host_name({}, ret); }
LOOKUP(specifier_short_hostname) { return host_name(GET_HOSTNAME_FIRST_LABEL, ret); }
// Without a pretty name the first label of the host name serves: "web" for "web.example".
LOOKUP(specifier_pretty_hostname) {
    return get_pretty_hostname(ret) < 0 ? host_name(GET_HOSTNAME_FIRST_LABEL, ret) : 0;
}

// Units of the system run as root unless they say otherwise, those of a user as that user.
static int id_of_scope(const void *data, unsigned own_id, unsigned *ret) {
    // The pointer holds the number of the scope itself, as USER_SPECIFIERS stores it, and mustn't
    // be followed. Scopes other than these two give -EINVAL.
    switch (pointer_number<int>(data)) {
    case RUNTIME_SCOPE_SYSTEM:
        *ret = 0;
        return 0;
    case RUNTIME_SCOPE_USER:
        *ret = own_id;
        return 0;
    default:
        return -EINVAL;
    }
}

// For the system scope this is "0" whoever runs it, for the user scope the real ID of this
// process.
LOOKUP(specifier_user_id) {
    uid_t uid;
    TRY(id_of_scope(data, getuid(), &uid));
    return store(format_text("%u", uid), ret);
}
LOOKUP(specifier_user_name) {
    uid_t uid;
    TRY(id_of_scope(data, getuid(), &uid));
    return store(OwnedString(uid_to_name(uid)), ret);
}
LOOKUP(specifier_group_id) {
    gid_t gid;
    TRY(id_of_scope(data, getgid(), &gid));
    return store(format_text("%u", gid), ret);
}
LOOKUP(specifier_group_name) {
    gid_t gid;
    TRY(id_of_scope(data, getgid(), &gid));
    return store(OwnedString(gid_to_name(gid)), ret);
}

// Another system's directories aren't those of this process.
static int temporary_dir(const char *root, int (*find)(const char **), const char *usual, char **ret) {
    // usual is both the fallback and the place for the answer: without a root find() may replace
    // it, with one the fixed path stays.
    if (!root)
        TRY(find(&usual));
    return store(copy_text(usual), ret);
}

LOOKUP(specifier_tmp_dir) { return temporary_dir(root, tmp_dir, "/tmp", ret); }
LOOKUP(specifier_var_tmp_dir) { return temporary_dir(root, var_tmp_dir, "/var/tmp", ret); }

// The empty entry has the letter 0, at which find_specifier() stops.
constexpr Specifier system_and_tmp_specifier_table[] = {SYSTEM_SPECIFIERS, TMP_SPECIFIERS, {}};
