// Reads the loader's configuration and the two kinds of entries.
#include "basic/files/environment-files.h"
#include "basic/files/line-reading.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/boot-loader/boot-entries.h"
#include "shared/boot-loader/boot-loader-variables.h"

#include <string.h>

// ---- Names with counters ----

int parse_tries(const char *fname, const char **p, unsigned *ret) {
    check(fname && p && ret);
    // Without digits the result is 0, with *p unmoved and *ret at UINT_MAX. With digits it is 1,
    // and *p stands behind them.
    const size_t n = strspn(*p, DIGITS);
    *ret = UINT_MAX;
    if (n == 0)
        return 0;
    const OwnedString digits(TRY_NEW(strndup(*p, n)));
    unsigned tries;
    // Base 10 is given, so leading zeros don't make it octal: "010" is 10.
    int r = safe_atou_full(digits.get(), 10, &tries);
    // The limit also keeps a real counter from being taken for UINT_MAX, which means not counted.
    if (r >= 0 && tries > INT_MAX)
        r = -ERANGE;
    if (r < 0)
        return log_error_errno(r, "Failed to parse tries counter of filename '%s': %m", fname);
    *p += n;
    *ret = tries;
    return 1;
}

int boot_filename_extract_tries(const char *fname, char **ret_stripped, unsigned *ret_tries_left,
                                unsigned *ret_tries_done) {
    check(fname && ret_stripped && ret_tries_left && ret_tries_done);
    const char *suffix = strrchr(fname, '.');
    // The last plus before the suffix counts: "a+b+2.conf" becomes "a+b.conf" with 2 tries left.
    // Without a dot there is no counter at all.
    const char *plus =
        suffix ? static_cast<const char *>(memrchr(fname, '+', static_cast<size_t>(suffix - fname)))
               : nullptr;
    unsigned left = UINT_MAX, done = UINT_MAX;
    const char *at = plus ? plus + 1 : nullptr;
    // A counter that is too large fails the call, while a plus without digits is just part of the
    // name.
    bool counted = at && TRY(parse_tries(fname, &at, &left)) > 0;
    if (counted && *at == '-') {
        at++;
        // Once there is a dash, digits must follow: "name+3-.conf" isn't counted, although the 3
        // was read.
        counted = TRY(parse_tries(fname, &at, &done)) > 0;
    }
    // The counter must end right at the suffix. "name+3x.conf" stops at the x, so the name stays
    // whole and both counters are UINT_MAX. For "name+3-1.conf" it does, and the name becomes
    // "name.conf".
    counted = counted && at == suffix;
    *ret_stripped = TRY_NEW(counted ? format_text("%.*s%s", static_cast<int>(plus - fname), fname, suffix)
                                    : OwnedString(strdup(fname)))
                        .release();
    *ret_tries_left = counted ? left : UINT_MAX;
    *ret_tries_done = counted ? done : UINT_MAX;
    return 0;
}

// ---- Lines of a word and a value ----

// Calls the function for each; only what it can't store ends the reading.
static int read_fields(FILE *file, const char *path, auto store) {
    // Blank lines, comments and ignored lines are counted too, so the numbers in the log match the
    // file.
    for (unsigned line = 1;; line++) {
        OwnedString text, field;
        int r = read_stripped_line(file, LONG_LINE_MAX, Out(text));
        if (r == 0)
            return 1;
        // A line that is too long ends the reading, unlike one with bad syntax, which is skipped
        // below.
        if (r == -ENOBUFS)
            return log_syntax(nullptr, LOG_ERR, path, line, r, "Line too long.");
        if (r < 0)
            return log_syntax(nullptr, LOG_ERR, path, line, r, "Error while reading: %m");
        if (is_empty(text.get()) || text[0] == '#')
            continue;
        const char *value = text.get();
        // Takes the first word and moves value on to the rest, which stays one piece: "title My
        // System" gives the field "title" with the value "My System".
        r = extract_first_word(&value, Out(field));
        if (r < 0)
            log_syntax(nullptr, LOG_WARNING, path, line, r, "Failed to parse, ignoring line: %m");
        else if (r == 0)
            log_syntax(nullptr, LOG_WARNING, path, line, 0, "Bad syntax, ignoring line.");
        if (r <= 0)
            continue;
        // value may be null if nothing follows the word; the function gets an empty string
        // instead.
        r = store(field.get(), or_empty(value), line);
        if (r < 0)
            return log_syntax(nullptr, LOG_ERR, path, line, r, "Error while parsing: %m");
    }
}

// True means that the line has been logged and the caller should skip it.
static bool lacks_value(const char *path, unsigned line, const char *field, const char *value) {
    if (!is_empty(value))
        return false;
    log_syntax(nullptr, LOG_WARNING, path, line, 0, "Field '%s' without value, ignoring line.", field);
    return true;
}

static void unknown_line(const char *path, unsigned line, const char *field) {
    log_syntax(nullptr, LOG_WARNING, path, line, 0, "Unknown line '%s', ignoring.", field);
}

int boot_loader_read_conf(BootConfig *config, FILE *file, const char *path) {
    check(config && file && path);
    const struct {
        const char *name;
        char **value;
    } fields[] = {
        {"default", &config->default_pattern},
        {"timeout", &config->timeout},
        {"editor", &config->editor},
        {"auto-entries", &config->auto_entries},
        {"auto-firmware", &config->auto_firmware},
        {"console-mode", &config->console_mode},
        {"beep", &config->beep},
    };
    // The values are stored as text without a look at their meaning. If a field comes twice, the
    // later value replaces the earlier one, but a line without a value leaves it alone.
    return read_fields(file, path, [&](const char *name, const char *value, unsigned line) {
        if (lacks_value(path, line, name, value))
            return 0;
        for (const auto &field : fields)
            if (streq(field.name, name))
                return free_and_strdup(field.value, value);
        if (streq(name, "random-seed-mode"))
            log_syntax(nullptr, LOG_WARNING, path, line, 0,
                       "'random-seed-mode' has been deprecated, ignoring.");
        else
            unknown_line(path, line, name);
        return 0;
    });
}

// 1 with the path, seen from the partition's root, 0 when it is no good one.
static int mangle_path(const char *fname, unsigned line, const char *field, const char *value,
                       OwnedString *ret) {
    // A relative value is taken from the root as well: "linux" becomes "/linux".
    OwnedString path = value[0] == '/' ? OwnedString(strdup(value)) : strjoin("/", value);
    if (!path)
        return -ENOMEM;
    // Tested before path_simplify, so that the slash is judged as it was written.
    if (endswith(path.get(), "/")) {
        log_syntax(nullptr, LOG_WARNING, fname, line, 0,
                   "Path in field '%s' has trailing slash, ignoring: %s", field, value);
        return 0;
    }
    path_simplify(path.get());
    // Tested after path_simplify, so only what is still wrong then counts against the path.
    if (!path_is_normalized(path.get())) {
        log_syntax(nullptr, LOG_WARNING, fname, line, 0, "Path in field '%s' is not normalized, ignoring: %s",
                   field, value);
        return 0;
    }
    *ret = static_cast<OwnedString &&>(path);
    return 1;
}

namespace {

// Sorts the fields of one entry file into a BootEntry that it doesn't own. The entry's path must
// be set before the first call, as the messages name the file by it.
struct EntryReader {
    BootEntry *entry;

    int store_path(char **field, const char *name, const char *value, unsigned line) const {
        OwnedString path;
        // A bad path is logged and leaves the field as it was, so the last good one wins.
        if (TRY(mangle_path(entry->path, line, name, value, &path)) > 0) {
            free(*field);
            *field = path.release();
        }
        return 0;
    }
    // Adds to the list instead of replacing, so repeated lines add up. A bad path adds nothing and
    // isn't an error.
    int append_path(strv *field, const char *name, const char *value, unsigned line) const {
        OwnedString path;
        return TRY(mangle_path(entry->path, line, name, value, &path)) > 0
                   ? strv_consume(field, path.release())
                   : 0;
    }
    int append_paths(strv *field, const char *name, const char *values, unsigned line) const {
        OwnedStrings all;
        TRY(strv_split(InOut(all), values));
        // Each path is judged on its own: a bad one is left out and the others still go in.
        for (const char *value : each_string(all))
            TRY(append_path(field, name, value, line));
        return 0;
    }

    int store(const char *name, const char *value, unsigned line) const {
        // These two come before the check for a missing value, so empty ones pass without a
        // warning. Each line of options becomes one element of the list and isn't split.
        if (streq(name, "options"))
            return is_empty(value) ? 0 : strv_extend(&entry->options, value);
        if (streq(name, "devicetree-overlay"))
            return append_paths(&entry->device_tree_overlay, name, value, line);
        if (lacks_value(entry->path, line, name, value))
            return 0;
        const struct {
            const char *name;
            char **value;
            bool is_path;
        } fields[] = {
            {"title", &entry->title, false},
            {"sort-key", &entry->sort_key, false},
            {"version", &entry->version, false},
            {"machine-id", &entry->machine_id, false},
            {"architecture", &entry->architecture, false},
            {"linux", &entry->kernel, true},
            {"efi", &entry->efi, true},
            {"devicetree", &entry->device_tree, true},
        };
        for (const auto &field : fields)
            if (streq(field.name, name))
                return field.is_path ? store_path(field.value, name, value, line)
                                     : free_and_strdup(field.value, value);
        // Not in the table above, because there a second line would replace the first, while
        // several initrds belong together.
        if (streq(name, "initrd"))
            return append_path(&entry->initrd, name, value, line);
        unknown_line(entry->path, line, name);
        return 0;
    }
};

// An entry under construction: freed again unless it is handed over.
struct NewEntry {
    // Starts as not counted, as a plain zero would mean that no tries are left.
    BootEntry entry = {.tries_left = UINT_MAX, .tries_done = UINT_MAX};
    NewEntry() = default;
    // A copy would hold the same pointers, and both destructors would free them.
    NewEntry(const NewEntry &) = delete;
    ~NewEntry() { boot_entry_free(&entry); }
    // The pointers move to the returned struct. Clearing the member leaves the destructor nothing
    // to free.
    BootEntry release() {
        const BootEntry made = entry;
        entry = {};
        return made;
    }
};

} // namespace

static int set_id(BootEntry *entry, const char *fname) {
    // The id is set even if the check below refuses it; the callers' NewEntry frees it then.
    TRY(boot_filename_extract_tries(fname, &entry->id, &entry->tries_left, &entry->tries_done));
    return efi_loader_entry_name_valid(entry->id)
               ? 0
               : log_error_errno(synthetic_errno(EINVAL), "Invalid loader entry name: %s", fname);
}

int boot_config_load_type1(BootConfig *config, FILE *file, const char *root, const char *dir,
                           const char *fname) {
    check(config && file && root && dir && fname);
    NewEntry made;
    BootEntry *entry = &made.entry;
    entry->type = BOOT_ENTRY_TYPE1;
    TRY(set_id(entry, fname));
    // Looks at the id, which has lost its counter, and accepts the suffix in any case. The pointer
    // leads into entry->id and gives the length of the shorter name below.
    const char *suffix = endswith_no_case(entry->id, ".conf");
    if (!suffix)
        return log_error_errno(synthetic_errno(EINVAL), "Invalid loader entry file suffix: %s", fname);
    // The id without its suffix: "name+3-1.conf" gets the id "name.conf" and the old id "name".
    entry->id_old = TRY_NEW(strndup(entry->id, static_cast<size_t>(suffix - entry->id)));
    // Keeps the counter, since that is the file's real name. It has to be set before read_fields,
    // which logs with it.
    entry->path = TRY_NEW(path_join(dir, fname)).release();
    entry->root = TRY_NEW(strdup(root));
    const EntryReader reader = {entry};
    TRY(read_fields(file, entry->path, [&](const char *name, const char *value, unsigned line) {
        return reader.store(name, value, line);
    }));
    // The array takes a copy of the struct with the same pointers. Only after that is made
    // emptied, so if appending fails the destructor still frees them.
    if (!greedy_append(config->entries, config->n_entries, made.entry))
        return log_oom();
    (void) made.release();
    return 0;
}

// ---- Unified images ----

bool bootspec_pick_name_version_sort_key(const char *os_pretty_name, const char *os_image_id,
                                         const char *os_name, const char *os_id, const char *os_image_version,
                                         const char *os_version, const char *os_version_id,
                                         const char *os_build_id, const char **ret_name,
                                         const char **ret_version, const char **ret_sort_key) {
    // The first that isn't null wins. An empty string counts as set and would be taken.
    const char *name = os_pretty_name ?: os_image_id ?: os_name ?: os_id;
    if (!name)
        return false;
    if (ret_name)
        *ret_name = name;
    // Just the name is required: version and sort key come out null if none of their sources is
    // set. The results point to the caller's strings and live no longer than those.
    if (ret_version)
        *ret_version = os_image_version ?: os_version ?: os_version_id ?: os_build_id;
    if (ret_sort_key)
        *ret_sort_key = os_image_id ?: os_id;
    return true;
}

static int copy_text(char **field, const char *text) {
    // A null text leaves the field as it is and counts as success, which is how an image without
    // version or sort key gets through.
    if (text)
        *field = TRY_NEW(strdup(text));
    return 0;
}

int boot_entry_load_unified(const char *root, const char *path, const char *osrelease_text,
                            const char *cmdline_text, BootEntry *ret) {
    check(root && path && osrelease_text && ret);
    // The rest of the path below root: with "/efi" and "/efi/EFI/Linux/a.efi" it is
    // "EFI/Linux/a.efi", and the kernel becomes "/EFI/Linux/a.efi".
    const char *below = path_startswith(path, root);
    if (!below)
        return log_error_errno(synthetic_errno(EINVAL), "Path is not below root: %s", path);
    OwnedString pretty_name, image_id, name, id, image_version, version, version_id, build_id, fname;
    int r = parse_env_text(osrelease_text, "os-release", "PRETTY_NAME", InOut(pretty_name), "IMAGE_ID",
                           InOut(image_id), "NAME", InOut(name), "ID", InOut(id), "IMAGE_VERSION",
                           InOut(image_version), "VERSION", InOut(version), "VERSION_ID", InOut(version_id),
                           "BUILD_ID", InOut(build_id));
    if (r < 0)
        return log_error_errno(r, "Failed to parse os-release data from unified kernel image %s: %m", path);
    // These point into the strings above, which are freed on return, so the entry gets copies of
    // them.
    const char *good_name, *good_version, *good_sort_key;
    if (!bootspec_pick_name_version_sort_key(pretty_name.get(), image_id.get(), name.get(), id.get(),
                                             image_version.get(), version.get(), version_id.get(),
                                             build_id.get(), &good_name, &good_version, &good_sort_key))
        return log_error_errno(synthetic_errno(EBADMSG),
                               "Missing fields in os-release data from unified kernel image %s, refusing.",
                               path);

    // Built here first, so that an early return frees what there is. *ret is written at the very
    // end and stays untouched on failure.
    NewEntry made;
    BootEntry *entry = &made.entry;
    entry->type = BOOT_ENTRY_TYPE2;
    r = path_extract_filename(path, Out(fname));
    if (r < 0)
        return log_error_errno(r, "Failed to extract file name from '%s': %m", path);
    TRY(set_id(entry, fname.get()));
    // The old id comes from os-release and not from the file name: ID "foo" and VERSION_ID "7"
    // give "foo-7". Without both there is none.
    if (id && version_id)
        entry->id_old = TRY_NEW(strjoin(id.get(), "-", version_id.get())).release();
    TRY(copy_text(&entry->path, path));
    TRY(copy_text(&entry->root, root));
    entry->kernel = TRY_NEW(strjoin("/", below)).release();
    if (cmdline_text) {
        // A copy, as strstrip changes its text and may return a pointer behind its start. The
        // start must stay known to be freed. The whole command line becomes one element of
        // options.
        const OwnedString options(TRY_NEW(strdup(cmdline_text)));
        TRY(strv_extend(&entry->options, strstrip(options.get())));
    }
    TRY(copy_text(&entry->title, good_name));
    TRY(copy_text(&entry->version, good_version));
    TRY(copy_text(&entry->sort_key, good_sort_key));
    *ret = made.release();
    return 0;
}
