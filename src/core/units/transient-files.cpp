#include "core/units/transient-files.h"

#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "core/manager/manager.h"
#include "core/units/unit-queues.h"
#include "fundamental/result.h"
#include "shared/config/setting-text.h"
#include "shared/install/unit-drop-ins.h"
#include "shared/labels/labelled-files.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- Escaping ----

const char *unit_escape_setting(const char *value, UnitWriteFlags flags, char **buffer) {
    const UnitWriteFlags syntax =
        flags & (UNIT_ESCAPE_EXEC_SYNTAX_ENV | UNIT_ESCAPE_EXEC_SYNTAX | UNIT_ESCAPE_C);
    check(__builtin_popcount(syntax) <= 1);
    *buffer = nullptr;
    OwnedString escaped;
    const auto step = [&](char *next) { // one result is the input of the next
        escaped.reset(next);
        value = next;
        return next != nullptr;
    };
    if ((flags & UNIT_ESCAPE_SPECIFIERS) && !step(strreplace(value, "%", "%%")))
        return nullptr;
    if (syntax == UNIT_ESCAPE_EXEC_SYNTAX_ENV && !step(strreplace(value, "$", "$$")))
        return nullptr;
    if ((syntax & (UNIT_ESCAPE_EXEC_SYNTAX_ENV | UNIT_ESCAPE_EXEC_SYNTAX)) &&
        !step(protect_characters(value, "\"")))
        return nullptr;
    if (syntax == UNIT_ESCAPE_C && !step(cescape(value)))
        return nullptr;
    *buffer = escaped.release();
    return value;
}

char *unit_concat_strv(char *const *list, UnitWriteFlags flags) {
    OwnedString all = copy_text("");
    for (const char *text : each_string(list)) {
        OwnedString buffer;
        const char *escaped = unit_escape_setting(text, flags, Out(buffer));
        if (!all || !escaped || !strextend(InOut(all), *all.get() ? " \"" : "\"", escaped, "\""))
            return nullptr;
    }
    return all.release();
}

// ---- Writing ----

static const char *directory_for(const Unit *u, UnitWriteFlags flags) {
    const LookupPaths &paths = u->manager->lookup_paths;
    if (u->transient)
        return paths.transient;
    return flags & UNIT_PERSISTENT ? paths.persistent_control : paths.runtime_control;
}

// Of two files with one name, that for good hides the one until the next boot. So the latter gets a level of
// its own where it has to change the former.
constexpr unsigned LEVEL = 50, LEVEL_OVER_LASTING = 51;

static int remove_until_reboot(Unit *u, const char *name) {
    const char *const directory = u->manager->lookup_paths.runtime_control;
    for (const unsigned level : {LEVEL, LEVEL_OVER_LASTING}) {
        OwnedString folder, path;
        TRY(drop_in_file(directory, u->id, level, name, Out(folder), Out(path)));
        (void) unlink(path.get());
        strv_remove(u->dropin_paths, path.get());
    }
    return 0;
}

static int find_control_file(const Unit *u, const char *directory, const char *name, OwnedString &folder,
                             OwnedString &path) {
    const LookupPaths &paths = u->manager->lookup_paths;
    unsigned level = LEVEL;
    if (directory == paths.runtime_control && paths.persistent_control) {
        TRY(drop_in_file(paths.persistent_control, u->id, LEVEL, name, Out(folder), Out(path)));
        if (access(path.get(), F_OK) >= 0)
            level = LEVEL_OVER_LASTING;
    }
    return drop_in_file(directory, u->id, level, name, Out(folder), Out(path));
}

static int write_control_file(Unit *u, UnitWriteFlags flags, const char *name, const char *settings) {
    const char *directory = directory_for(u, flags);
    if (!directory)
        return -EINVAL;
    const OwnedString text =
        TRY_NEW(strjoin("# This is a drop-in unit file extension, created via \"corvanectl set-property\"\n"
                        "# or an equivalent operation. Do not edit.\n",
                        settings));
    OwnedString folder, path;
    TRY(find_control_file(u, directory, name, folder, path));
    (void) mkdir_p_label(folder.get(), 0755);
    if (u->manager->unit_path_cache && // a folder that isn't known there would never be looked at
        TRY(set_put_strdup(&u->manager->unit_path_cache, folder.get())) > 0)
        u->manager->unit_folder_names = set_free(u->manager->unit_folder_names);
    TRY(write_string_file_atomic_label_ts(path.get(), text.get(), nullptr));
    TRY(strv_consume(&u->dropin_paths, path.release()));
    strv_uniq(u->dropin_paths);
    if (directory == u->manager->lookup_paths.persistent_control && u->manager->lookup_paths.runtime_control)
        TRY(remove_until_reboot(u, name));
    u->dropin_mtime = std::max(u->dropin_mtime, now(CLOCK_REALTIME)); // the clock may have been set back
    return 0;
}

// A file of settings that follow each other needs a header only where the section changes.
static int write_setting(Unit *u, UnitWriteFlags flags, const char *name, const char *data) {
    const bool is_private = flags & UNIT_PRIVATE;
    const char *const section = is_private ? UNIT_VTABLE(u)->private_section : "Unit";
    if (!section)
        return -EINVAL;
    OwnedString buffer, lines;
    data = TRY_NEW(unit_escape_setting(data, flags, Out(buffer)));
    // A backslash at the end would take in the next line. The reader drops the blank.
    if (strstr(data, "\\\n"))
        data = (lines = OwnedString(TRY_NEW(strreplace(data, "\\\n", "\\ \n")))).get();
    const char *const end = endswith(data, "\n") ? "" : endswith(data, "\\") ? " \n" : "\n";

    FILE *const f = u->transient_file;
    if (!f)
        return write_control_file(u, flags, name, TRY_NEW(strjoin("[", section, "]\n", data, end)).get());
    if (streq(name, "SetCredential") && fchmod(fileno(f), 0600) < 0) // others needn't know it
        return -errno;
    if (u->last_section_private != is_private)
        fprintf(f, "%s[%s]\n", u->last_section_private < 0 ? "" : "\n", section);
    fputs(data, f); // an error shows when the file is complete
    fputs(end, f);
    u->last_section_private = is_private;
    return 0;
}

int unit_write_setting(Unit *u, UnitWriteFlags flags, const char *name, const char *data) {
    const int r = UNIT_WRITE_FLAGS_NOOP(flags) ? 0 : data ? write_setting(u, flags, name, data) : -ENOMEM;
    if (r < 0 && u->unwritten_setting == 0)
        u->unwritten_setting = r;
    return r;
}

int unit_write_settingf(Unit *u, UnitWriteFlags flags, const char *name, const char *format, ...) {
    if (UNIT_WRITE_FLAGS_NOOP(flags))
        return 0;
    const OwnedString data = FORMATTED_ARGUMENTS(format);
    return unit_write_setting(u, flags, name, data.get());
}

// ---- Units that are made at run time ----

static int open_transient_file(const char *path, FILE **ret) {
    const mode_t old_mask = umask(0022);
    const OnExit restore([=] { umask(old_mask); });
    FILE *f = fopen(path, "we");
    if (!f)
        return -errno;
    *ret = f;
    return 0;
}

int unit_make_transient(Unit *u) {
    const char *directory = u->manager->lookup_paths.transient;
    if (!UNIT_VTABLE(u)->can_transient || !directory)
        return -EOPNOTSUPP;
    (void) mkdir_p_label(directory, 0755);
    OwnedString path = TRY_NEW(path_join(directory, u->id));
    FILE *f = nullptr;
    TRY(open_transient_file(path.get(), &f));

    if (u->transient_file)
        fclose(u->transient_file);
    u->transient_file = f;
    u->last_section_private = -1;
    free(u->fragment_path);
    u->fragment_path = path.release();
    free(u->source_path);
    u->source_path = nullptr;
    u->dropin_paths = strv_free(u->dropin_paths);
    u->fragment_mtime = u->source_mtime = u->dropin_mtime = 0;
    u->load_state = UNIT_STUB;
    u->load_error = 0;
    u->transient = true;
    unit_add_to_dbus_queue(u);
    unit_add_to_gc_queue(u);
    fputs("# This is a transient unit file, created programmatically via the corvane API. Do not edit.\n", f);
    return 0;
}
