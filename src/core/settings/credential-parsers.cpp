/*
 * Fills an ExecContext or ExecDirectory from the settings for credentials, directories and disk
 * images, and for the hash of the root image and its signature. An empty value drops what was
 * gathered before; other values add to it or replace what is stored under the same id or in the
 * same field. Where unit specifiers are allowed, a value is split first, then expanded, then
 * checked, so the checks see the text that will really be used. Mistakes in the text give a
 * warning, and running out of memory gives an error. Owning types hold the pieces until they are
 * stored.
 */
#include "basic/text/binary-text.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "core/execution/execution-records.h"
#include "core/execution/unit-credentials.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "fundamental/result.h"
#include "shared/credentials/credential-names.h"
#include "shared/images/partition-designators.h"

// Lists keep the escapes of their words for the fields inside, which ":" separates.
constexpr ExtractFlags list_words = EXTRACT_UNQUOTE | EXTRACT_RETAIN_ESCAPE;
// A word such as a\:b:c passes the outer split with its backslash and gives the fields "a:b" and
// "c" here. If the list were unescaped earlier, the two colons would look alike.
constexpr ExtractFlags fields = EXTRACT_CUNESCAPE | EXTRACT_UNESCAPE_SEPARATORS;

// ---- Credentials ----

// 1: the expanded name, 0: it isn't valid, and a warning says so.
static int expand_credential_name(const Unit *u, const char *unit, const char *filename, unsigned line,
                                  const char *name, OwnedString &ret) {
    const int r = unit_full_printf_full(u, name, SETTING_NAME_MAX, Out(ret));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in \"%s\", ignoring: %m", name);
    // The check comes after the expansion because specifiers can bring in characters that a name
    // can't have.
    if (!credential_name_valid(ret.get()))
        return ignore_setting(0, "Credential name \"%s\" not valid, ignoring.", ret.get());
    return 1;
}

// Takes over data and stores it under id, in a new entry or in place of the secret already there,
// so the last setting for an id wins. On failure no entry has changed, and data is freed by its
// owner.
int hashmap_put_secret(Hashmap **credentials, const char *id, OwnedSecret data, size_t size, bool encrypted) {
    ExecSetCredential *known = hashmap_get<ExecSetCredential>(*credentials, id);
    if (!known) {
        OwnedSetCredential credential(TRY_NEW(allocate_zeroed<ExecSetCredential>()));
        credential->id = TRY_NEW(strdup(id));
        // The key is the id inside the entry itself, so it must stay unchanged for as long as the
        // entry is in the map. Ownership is given up only after this succeeds; until then a
        // failure frees the entry.
        TRY(hashmap_ensure_put(credentials, &exec_set_credential_hash_ops, credential->id, credential.get()));
        known = credential.release();
    }
    // The old secret is wiped before its memory is given back. In a new entry the zeroed field is
    // still null here.
    erase_and_free(known->data);
    known->data = data.release();
    known->size = size;
    known->encrypted = encrypted;
    return 0;
}

CONFIG_PARSER(config_parse_set_credential) {
    TARGET(ExecContext, c);
    const bool encrypted = ltype;
    if (is_empty(rvalue)) {
        c->set_credentials = hashmap_free(c->set_credentials);
        return 0;
    }
    OwnedString name, id;
    const char *value = rvalue;
    // Only the first ":" divides, and the rest is the value as it stands: "a:b:c" gives "a" and
    // "b:c". Without the flag, a value that itself starts with ":" would lose it.
    int r = extract_first_word(&value, Out(name), ":", EXTRACT_DONT_COALESCE_SEPARATORS);
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0)
        return ignore_setting(r, "Failed to extract credential name, ignoring: %s=", lvalue);
    // value is null if there was no ":" at all; an empty secret after the colon is accepted.
    if (r == 0 || !value) // what is there may be the secret
        return ignore_setting(0, "Invalid syntax, ignoring: %s=", lvalue);
    if (expand_credential_name(static_cast<const Unit *>(userdata), unit, filename, line, name.get(), id) ==
        0)
        return 0;

    OwnedSecret secret;
    size_t size;
    if (encrypted) {
        void *bytes = nullptr;
        r = unbase64mem_full(value, SIZE_MAX, true, &bytes, &size);
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0)
            return ignore_setting(r, "Encrypted credential data not valid Base64 data, ignoring.");
        secret.reset(static_cast<char *>(bytes));
    } else {
        // The escapes may produce NUL bytes, so the length is kept from the decoding and can't be
        // found with strlen() later: "a\x00b" is 3 bytes.
        const ssize_t length =
            cunescape_length_with_prefix(value, strlen(value), nullptr, UNESCAPE_ACCEPT_NUL, Out(secret));
        if (length == -ENOMEM)
            return log_oom();
        if (length < 0) // the data itself is nothing for the log
            return ignore_setting(static_cast<int>(length), "Can't unescape \"%s\", ignoring: %m", id.get());
        size = static_cast<size_t>(length);
    }
    return hashmap_put_secret(&c->set_credentials, id.get(), static_cast<OwnedSecret &&>(secret), size,
                              encrypted) < 0
               ? log_oom()
               : 0;
}

// Works like hashmap_put_secret(), but for credentials that are loaded from a source: a known id
// keeps its entry and key and gets the new path and flag.
int hashmap_put_credential(Hashmap **h, const char *id, const char *path, bool encrypted) {
    check(h && id && path);
    // Copying first means that a failure here leaves a known entry with its old path.
    OwnedString source(TRY_NEW(strdup(path)));
    if (ExecLoadCredential *known = hashmap_get<ExecLoadCredential>(*h, id)) {
        free(known->path);
        known->path = source.release();
        known->encrypted = encrypted;
        return 0;
    }
    OwnedLoadCredential credential(allocate_zeroed<ExecLoadCredential>());
    if (!credential)
        return log_oom();
    credential->id = TRY_NEW(strdup(id));
    credential->path = source.release();
    credential->encrypted = encrypted;
    TRY(hashmap_ensure_put(h, &exec_load_credential_hash_ops, credential->id, credential.get()));
    (void) credential.release();
    return 0;
}

CONFIG_PARSER(config_parse_load_credential) {
    TARGET(ExecContext, c);
    const Unit *const u = static_cast<const Unit *>(userdata);
    if (is_empty(rvalue)) {
        c->load_credentials = hashmap_free(c->load_credentials);
        return 0;
    }
    OwnedString name, id, source;
    const char *given = rvalue;
    int r = extract_first_word(&given, Out(name), ":", EXTRACT_DONT_COALESCE_SEPARATORS);
    if (r == -ENOMEM)
        return log_oom();
    if (r <= 0)
        return ignore_setting(r, "Invalid syntax, ignoring: %s", rvalue);
    if (expand_credential_name(u, unit, filename, line, name.get(), id) == 0)
        return 0;
    if (!is_empty(given)) {
        r = unit_full_printf_full(u, given, SETTING_PATH_MAX, Out(source));
        if (r < 0)
            return ignore_setting(r, "Failed to resolve unit specifiers in \"%s\", ignoring: %m", given);
        // A source is either an absolute path or has to pass as a credential name, so a relative
        // path such as "a/b" isn't taken as a file.
        if (!(path_is_absolute(source.get()) ? path_is_normalized(source.get())
                                             : credential_name_valid(source.get())))
            return ignore_setting(0, "Credential source \"%s\" not valid, ignoring.", source.get());
    }
    r = hashmap_put_credential(&c->load_credentials, id.get(), source ? source.get() : id.get(), ltype);
    return r < 0 ? log_error_errno(r, "Failed to store load credential '%s': %m", rvalue) : 0;
}

CONFIG_PARSER(config_parse_import_credential) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        c->import_credentials = set_free(c->import_credentials);
        return 0;
    }
    OwnedString pattern;
    int r =
        unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_NAME_MAX, Out(pattern));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in \"%s\", ignoring: %m", rvalue);
    if (!credential_glob_valid(pattern.get()))
        return ignore_setting(0, "Credential name or glob \"%s\" not valid, ignoring.", pattern.get());
    r = set_put_strdup(&c->import_credentials, pattern.get());
    return r < 0 ? log_error_errno(r, "Failed to store credential name '%s': %m", rvalue) : 0;
}

// ---- Directories ----

CONFIG_PARSER(config_parse_exec_directories) {
    TARGET(ExecDirectory, directory);
    const Unit *const u = static_cast<const Unit *>(userdata);
    if (is_empty(rvalue)) {
        exec_directory_done(directory);
        return 0;
    }
    SettingWords words(rvalue, list_words);
    while (words.next()) {
        const char *const word = words.word.get();
        const char *rest = word;
        OwnedString name, link_name, path, link;
        int r = extract_many_words(&rest, ":", fields, Out(name), Out(link_name), nullptr);
        if (r == -ENOMEM)
            return log_oom();
        // A word that can't be split ends the whole setting, while the mistakes found below skip
        // only their own word. Directories added before stay in either case.
        if (r <= 0)
            return ignore_setting(r, "Invalid syntax in %s=, ignoring: %s", lvalue, word);

        r = unit_full_printf_full(u, name.get(), SETTING_PATH_MAX, Out(path));
        if (r < 0) {
            ignore_setting(r, "Failed to resolve unit specifiers in \"%s\", ignoring: %m", name.get());
            continue;
        }
        if (path_simplify_and_warn(path.get(), PATH_CHECK_RELATIVE, unit, filename, line, lvalue) < 0)
            continue;
        if (!is_empty(link_name.get())) {
            if (streq(lvalue, "ConfigurationDirectory")) {
                ignore_setting(
                    0, "Destination parameter is not supported for ConfigurationDirectory, ignoring: %s",
                    word);
                continue;
            }
            r = unit_full_printf_full(u, link_name.get(), SETTING_PATH_MAX, Out(link));
            if (r < 0) {
                ignore_setting(r, "Failed to resolve unit specifiers in \"%s\", ignoring: %m",
                               link_name.get());
                continue;
            }
            if (path_simplify_and_warn(link.get(), PATH_CHECK_RELATIVE, unit, filename, line, lvalue) < 0)
                continue;
        }
        // That is where the directories of dynamic users lie.
        if (path_startswith(path.get(), "private") || (link && path_startswith(link.get(), "private"))) {
            // Both names are compared after expansion and simplification, so a prefix that comes
            // from a specifier is found too. Whole components count: "private/a" is refused,
            // "private-a" is not.
            ignore_setting(0, "%s= path can't be 'private', ignoring assignment: %s", lvalue, word);
            continue;
        }
        if (exec_directory_add(directory, path.get(), link.get()) < 0)
            return log_oom();
    }
    return finish_words(words, "Invalid syntax %s=%s, ignoring: %m", lvalue, rvalue);
}

// ---- Images ----

// Adds the options of one partition. 1: added, 0: left out with a warning.
static int add_partition_options(const Unit *u, const char *unit, const char *filename, unsigned line,
                                 const char *partition, const char *text, MountOptions **options) {
    const PartitionDesignator designator =
        partition ? partition_designator_from_string(partition) : PARTITION_ROOT;
    // An unknown partition gives 0 and not an error, so the callers go on with the next pair; only
    // running out of memory is negative.
    if (designator < 0)
        return ignore_setting(designator, "Invalid partition name %s, ignoring", partition);
    OwnedString expanded;
    const int r = unit_full_printf_full(u, text, SETTING_TEXT_MAX, Out(expanded));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", text);
    return mount_options_append(options, designator, InOut(expanded)) < 0 ? log_oom() : 1;
}

// MountImages= and ExtensionImages=, whose images have no destination of their own.
static int parse_images(const Unit *u, const char *unit, const char *filename, unsigned line,
                        const char *lvalue, const char *rvalue, MountImageType type, MountImage **images,
                        size_t *n_images) {
    if (is_empty(rvalue)) {
        *images = mount_image_free_many(*images, n_images);
        return 0;
    }
    const bool has_destination = type == MOUNT_IMAGE_DISCRETE;
    SettingWords words(rvalue, list_words);
    while (words.next()) {
        const char *rest = words.word.get();
        OwnedString from, to, source, destination;
        // A discrete image starts with "source:destination" and an extension image with just
        // "source". In both cases rest is left at the partition options that may follow.
        int r = has_destination ? extract_many_words(&rest, ":", fields, Out(from), Out(to), nullptr)
                                : extract_first_word(&rest, Out(from), ":", fields);
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0)
            return ignore_setting(r, "Invalid syntax in %s=, ignoring: %s", lvalue, words.word.get());
        if (r == 0)
            continue;

        // A leading "-" says that the image may be missing and isn't part of the path. The bool
        // counts as 0 or 1 in the sum below, so "-/a.raw" gives "/a.raw".
        const bool missing_ok = *from.get() == '-';
        const char *const name = from.get() + missing_ok;
        r = unit_full_printf_full(u, name, SETTING_PATH_MAX, Out(source));
        if (r < 0) {
            ignore_setting(r, "Failed to resolve unit specifiers in \"%s\", ignoring: %m", name);
            continue;
        }
        if (check_setting_path(source.get(), PathCheckFlags{}) < 0)
            continue;
        if (has_destination) {
            if (is_empty(to.get())) {
                ignore_setting(0, "Missing destination in %s, ignoring: %s", lvalue, rvalue);
                continue;
            }
            r = unit_full_printf_full(u, to.get(), SETTING_PATH_MAX, Out(destination));
            if (r < 0) {
                ignore_setting(r, "Failed to resolve specifiers in \"%s\", ignoring: %m", to.get());
                continue;
            }
            if (check_setting_path(destination.get(), PathCheckFlags{}) < 0)
                continue;
        }

        OwnedMountOptions options;
        // Takes the fields in pairs of partition and options until none are left:
        // "root:ro:home:nodev" gives two entries, and a lone "ro" gives one.
        for (;;) {
            const char *const left = or_empty(rest);
            OwnedString partition, text;
            r = extract_many_words(&rest, ":", fields, Out(partition), Out(text), nullptr);
            if (r == -ENOMEM)
                return log_oom();
            if (r < 0)
                return ignore_setting(r, "Invalid syntax, ignoring: %s", left);
            if (r == 0)
                break;
            // A single field has the options of the root.
            if (add_partition_options(u, unit, filename, line, r == 1 ? nullptr : partition.get(),
                                      r == 1 ? partition.get() : text.get(), InOut(options)) < 0)
                return -ENOMEM;
        }
        // The image only borrows these strings, and their owners free them at the end of the
        // round, so the list must hold copies of its own.
        const MountImage image = {source.get(), destination.get(), options.get(), missing_ok, type};
        if (mount_image_add(images, n_images, &image) < 0)
            return log_oom();
    }
    return finish_words(words, "Invalid syntax %s=%s, ignoring: %m", lvalue, rvalue);
}

CONFIG_PARSER(config_parse_mount_images) {
    TARGET(ExecContext, c);
    return parse_images(static_cast<const Unit *>(userdata), unit, filename, line, lvalue, rvalue,
                        MOUNT_IMAGE_DISCRETE, &c->mount_images, &c->n_mount_images);
}

CONFIG_PARSER(config_parse_extension_images) {
    TARGET(ExecContext, c);
    return parse_images(static_cast<const Unit *>(userdata), unit, filename, line, lvalue, rvalue,
                        MOUNT_IMAGE_EXTENSION, &c->extension_images, &c->n_extension_images);
}

CONFIG_PARSER(config_parse_root_image_options) {
    TARGET(ExecContext, c);
    // The new options are collected apart from the context, so a failure halfway leaves the old
    // list whole.
    OwnedMountOptions added;
    OwnedStrings pairs;
    const int r = strv_split_colon_pairs(Out(pairs), rvalue);
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0)
        return ignore_setting(r, "Failed to parse %s, ignoring: %s", lvalue, rvalue);
    // A lone field comes as first with an empty second. It is then passed on as the options, with
    // a null partition that stands for the root, so "ro" applies to the root.
    for (const auto &[first, second] : each_pair(pairs))
        if (add_partition_options(static_cast<const Unit *>(userdata), unit, filename, line,
                                  is_empty(second) ? nullptr : first, is_empty(second) ? first : second,
                                  InOut(added)) < 0)
            return -ENOMEM;

    // Nothing was gathered, either because the value is empty or because every pair was left out
    // with a warning; both clear the list.
    if (!added) {
        c->root_image_options = mount_options_free_all(c->root_image_options);
        return 0;
    }
    MountOptions *last = c->root_image_options;
    while (last && last->mount_options.next)
        last = last->mount_options.next;
    MountOptions *const first = added.release();
    // Joins the whole new chain to the end in one go. If the list was empty, last is null, so
    // first gets no predecessor and becomes the head in the context.
    first->mount_options.previous = last;
    (last ? last->mount_options.next : c->root_image_options) = first;
    return 0;
}

// ---- The hash that a root image must have, and its signature ----

// Either a file or the bytes themselves.
struct FileOrBytes {
    // These point to the fields of the context, so the struct owns nothing, and store() changes
    // the context even though it is const.
    char **path;
    void **bytes;
    size_t *size;

    // Frees both forms before it sets the new one. The callers pass null for the form they don't
    // have, so path and bytes are not set at the same time.
    void store(OwnedString new_path, OwnedBlock<void> new_bytes, size_t new_size) const {
        free(*path);
        free(*bytes);
        *path = new_path.release();
        *bytes = new_bytes.release();
        *size = new_size;
    }
    // Whether the value was a path, or empty.
    int take_path(const char *value) const {
        if (!is_empty(value) && !path_is_absolute(value))
            return 0;
        // For an empty value copy stays null, and the store below then clears path, bytes and size
        // together.
        OwnedString copy;
        if (!is_empty(value) && !(copy = OwnedString(strdup(value))))
            return log_oom();
        store(static_cast<OwnedString &&>(copy), nullptr, 0);
        return 1;
    }
};

CONFIG_PARSER(config_parse_exec_root_hash) {
    constexpr size_t HASH_SIZE_MIN = 16;
    TARGET(ExecContext, c);
    const FileOrBytes hash = {&c->root_hash_path, &c->root_hash, &c->root_hash_size};
    if (TRY(hash.take_path(rvalue)) > 0)
        return 0;
    OwnedBlock<void> bytes;
    size_t size;
    const int r = unhexmem(rvalue, Out(bytes), &size);
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0)
        return ignore_setting(r, "Failed to decode RootHash=, ignoring: %s", rvalue);
    // The size is counted in decoded bytes, so 32 hex digits make 16 and pass, while 30 make 15
    // and are refused.
    if (size < HASH_SIZE_MIN)
        return ignore_setting(0, "RootHash= is too short, ignoring: %s", rvalue);
    // This comes last, so a hash that is refused leaves the earlier one in place. It also drops a
    // path set before.
    hash.store(nullptr, static_cast<OwnedBlock<void> &&>(bytes), size);
    return 0;
}

CONFIG_PARSER(config_parse_exec_root_hash_sig) {
    TARGET(ExecContext, c);
    const FileOrBytes signature = {&c->root_hash_sig_path, &c->root_hash_sig, &c->root_hash_sig_size};
    if (TRY(signature.take_path(rvalue)) > 0)
        return 0;
    // text points behind the prefix, so only the part to decode goes on. A relative path ends up
    // here too and is refused for lack of the prefix.
    const char *const text = startswith(rvalue, "base64:");
    if (!text)
        return ignore_setting(
            0,
            "Failed to decode RootHashSignature=, not a path but doesn't start with 'base64:', ignoring: %s",
            rvalue);
    OwnedBlock<void> bytes;
    size_t size;
    const int r = unbase64mem(text, Out(bytes), &size);
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0)
        return ignore_setting(r, "Failed to decode RootHashSignature=, ignoring: %s", rvalue);
    signature.store(nullptr, static_cast<OwnedBlock<void> &&>(bytes), size);
    return 0;
}
