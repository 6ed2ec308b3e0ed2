/*
 * Adds to a unit what lies beside its main file: links in directories such as ".wants" become
 * dependencies, and ".conf" files in ".d" are parsed into its settings. unit_load_dropin runs
 * both, the links first, and each search goes through unit_find_drop_ins with the unit's id and
 * aliases. A faulty link or file is logged and passed over, so that one of them doesn't keep the
 * unit from loading. A failed search for links ends the load, as does a lack of memory for the
 * list of settings files.
 */
#include "basic/files/file-kinds.h"
#include "basic/files/link-targets.h"
#include "basic/io/streams.h"
#include "basic/text/paths.h"
#include "basic/units/unit-file-index.h"
#include "basic/units/unit-names.h"
#include "core/manager/manager.h"
#include "core/settings/fragment-loader.h"
#include "core/settings/settings-table.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-loading.h"
#include "fundamental/result.h"
#include "shared/install/unit-drop-ins.h"

// The suffixes choose what is found: the links are searched for by directory suffix with no file
// suffix, the settings with ".d" and ".conf". The caller frees the list.
int unit_find_drop_ins(Unit *u, const char *dir_suffix, const char *file_suffix, char ***ret) {
    Manager *m = u->manager;
    return unit_file_find_known_dropin_paths(m->lookup_paths.search_path, m->unit_path_cache,
                                             &m->unit_folder_names, dir_suffix, file_suffix, u->id,
                                             u->aliases, ret);
}

// ---- Links in ".wants" and its likes ----

// Warns of a link to a unit of another name; false when it can't be used at all.
static bool check_target(Unit *u, const char *kind, const char *path, const char *name) {
    OwnedString target, target_name;
    int r = readlink_malloc(path, Out(target));
    if (r < 0) {
        (void) log_unit_warning_errno(u, r, "readlink(\"%s\") failed, ignoring: %m", path);
        return false;
    }
    // One result serves both steps: a failure to get the file name skips the comparison and ends
    // in the same warning, which then shows the whole target because target_name is still empty.
    r = path_extract_filename(target.get(), Out(target_name));
    if (r >= 0)
        r = unit_symlink_name_compatible(name, target_name.get(), u->instance);
    if (r < 0) {
        (void) log_unit_warning_errno(u, r, "Can't check if names %s and %s are compatible, ignoring: %m",
                                      name, target_name ? target_name.get() : target.get());
        return false;
    }
    // Zero means that the names differ, which is worth a warning but no reason to refuse: the
    // dependency goes by the name of the link, not by that of its target.
    if (r == 0)
        log_unit_warning(u, "%s dependency dropin %s target %s has different name", kind, path, target.get());
    return true;
}

static void add_linked_dependency(Unit *u, UnitDependency dependency, const char *path) {
    const char *kind = unit_dependency_to_string(dependency), *name = last_path_component(path);
    // This comes before the test for a symlink, since an empty regular file masks the dependency
    // too and would otherwise be reported as not being a link. A failure here is negative and goes
    // on to is_symlink, which reports what it can't read.
    if (null_or_empty_path(path) > 0) {
        log_unit_debug(u, "%s dependency on %s is masked by %s, ignoring.", kind, name, path);
        return;
    }
    int r = is_symlink(path);
    if (r < 0)
        return static_cast<void>(
            log_unit_warning_errno(u, r, "%s dropin %s unreadable, ignoring: %m", kind, path));
    if (r == 0)
        return log_unit_warning(u, "%s dependency dropin %s is not a symlink, ignoring.", kind, path);
    if (!unit_name_is_valid(name, UNIT_NAME_ANY))
        return log_unit_warning(u, "%s dependency dropin %s is not a valid unit name, ignoring.", kind, path);
    if (!check_target(u, kind, path, name))
        return;
    // The reason recorded is UNIT_DEPENDENCY_FILE, so that unit_remove_dependencies with that mask
    // can take the edge away again.
    r = unit_add_dependency_by_name(u, dependency, name, true, UNIT_DEPENDENCY_FILE);
    if (r < 0)
        (void) log_unit_warning_errno(u, r, "Cannot add %s dependency on %s, ignoring: %m", kind, name);
}

// Fails only when the search does; what is wrong with a single link has been logged by
// add_linked_dependency.
int process_deps(Unit *u, UnitDependency dependency, const char *dir_suffix) {
    OwnedStrings paths;
    TRY(unit_find_drop_ins(u, dir_suffix, nullptr, Out(paths)));
    for (const char *path : each_string(paths))
        add_linked_dependency(u, dependency, path);
    return 0;
}

// ---- Settings in ".d" ----

// Finds a setting and remembers its name, for complaints.
struct SettingAtHand {
    char name[64];
    static int look_up(const void *table, const char *section, const char *name, ConfigParserCallback *parser,
                       int *ltype, void **data, void *userdata) {
        // The parser passes its table through as const. Here the table is the SettingAtHand that
        // read_drop_in owns and that isn't const itself, so writing through the cast is allowed.
        strscpy(static_cast<SettingAtHand *>(const_cast<void *>(table))->name, name);
        return config_item_perf_lookup(perf_table(load_fragment_gperf_lookup), section, name, parser, ltype,
                                       data, userdata);
    }
};

static void read_drop_in(Unit *u, const char *path) {
    OwnedStream f;
    struct stat st;
    int r = open_config_file(path, nullptr, {}, Out(f), &st);
    if (r < 0)
        return static_cast<void>(log_unit_full_errno(u, r == -ENOENT ? LOG_DEBUG : LOG_WARNING, r,
                                                     "Failed to open %s, ignoring: %m", path));
    const usec_t mtime = timespec_load(&st.st_mtim);
    // Keeps the newest time of the files read: 100, 300 and 200 in turn leave 300.
    u->dropin_mtime = mtime > u->dropin_mtime ? mtime : u->dropin_mtime;
    SettingAtHand setting = {};
    r = config_parse(u->id, path, f.get(), UNIT_VTABLE(u)->sections, SettingAtHand::look_up, &setting,
                     ConfigParseFlags{}, u, nullptr);
    // An empty name means that the parser failed before it looked up a first setting, so nothing
    // was applied. Otherwise the name is that of the last setting looked up, where reading
    // stopped.
    if (r < 0 && !*setting.name)
        log_unit_warning(u, "%s can't be read: the unit runs without its settings.", path);
    else if (r < 0)
        log_unit_warning(u,
                         "%s can't be read beyond %s=: the settings after it are not applied, and the "
                         "unit runs with those before it.",
                         path, setting.name);
}

static void read_drop_ins(Unit *u) {
    u->dropin_mtime = 0;
    // Goes over the unit's whole list, which may have held paths before this load. That is why the
    // time starts again from zero.
    for (const char *path : each_string(u->dropin_paths))
        read_drop_in(u, path);
}

int unit_load_dropin(Unit *u) {
    TRY(process_deps(u, UNIT_WANTS, ".wants"));
    TRY(process_deps(u, UNIT_REQUIRES, ".requires"));
    TRY(process_deps(u, UNIT_UPHOLDS, ".upholds"));

    OwnedStrings paths;
    if (const int r = unit_find_drop_ins(u, ".d", ".conf", Out(paths)); r <= 0)
        return r == -ENOMEM ? r : 0; // nothing may run without the limits that are set there
    if (strv_extend_strv(&u->dropin_paths, paths.get(), true) < 0)
        return log_oom();
    read_drop_ins(u);
    return 0;
}
