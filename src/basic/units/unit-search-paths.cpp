#include "basic/units/unit-search-paths.h"

#include "basic/files/file-kinds.h"
#include "basic/files/temporary-files.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <initializer_list>
#include <stdlib.h>
#include <unistd.h>

static constexpr const char *user_config_unit_dirs[] = {"/etc/corvane/user", nullptr};
static constexpr const char *user_data_unit_dirs[] = {
    "/usr/local/lib/corvane/user",
    "/usr/local/share/corvane/user",
    "/usr/lib/corvane/user",
    "/usr/share/corvane/user",
    nullptr,
};
static constexpr const char *portable_profile_dirs[] = {
    "/etc/corvane/portable/profile",
    "/run/corvane/portable/profile",
    "/usr/local/lib/corvane/portable/profile",
    "/usr/lib/corvane/portable/profile",
};

bool path_is_user_config_dir(const char *path) { return strv_contains(user_config_unit_dirs, path); }
bool path_is_user_data_dir(const char *path) { return strv_contains(user_data_unit_dirs, path); }

static int join(const char *directory, const char *suffix, char **ret) {
    *ret = TRY_NEW(path_join(directory, suffix)).release();
    return 0;
}

int xdg_user_runtime_dir(char **ret, const char *suffix) {
    check(ret && suffix);
    const char *directory = getenv("XDG_RUNTIME_DIR");
    return directory ? join(directory, suffix, ret) : -ENXIO;
}

// A directory that a variable names, or one that lies in the user's home.
static int xdg_home_dir(const char *variable, const char *in_home, const char *suffix, char **ret) {
    check(ret && suffix);
    if (const char *directory = getenv(variable))
        return join(directory, suffix, ret);
    OwnedString home;
    TRY(get_home_dir(Out(home)));
    *ret = TRY_NEW(path_join(home.get(), in_home, suffix)).release();
    return 0;
}

int xdg_user_config_dir(char **ret, const char *suffix) {
    return xdg_home_dir("XDG_CONFIG_HOME", ".config", suffix, ret);
}
int xdg_user_data_dir(char **ret, const char *suffix) {
    TRY(xdg_home_dir("XDG_DATA_HOME", ".local/share", suffix, ret));
    return 1;
}

int xdg_user_dirs(char ***ret_config_dirs, char ***ret_data_dirs) {
    check(ret_config_dirs && ret_data_dirs);
    const char *config = getenv("XDG_CONFIG_DIRS"), *data = getenv("XDG_DATA_DIRS");
    OwnedStrings config_dirs, data_dirs;
    TRY(strv_split(Out(config_dirs), config ? config : "/etc/xdg", ":"));
    TRY(strv_split(Out(data_dirs), data ? data : "/usr/local/share:/usr/share", ":"));
    *ret_config_dirs = config_dirs.release();
    *ret_data_dirs = data_dirs.release();
    return 0;
}

int patch_root_prefix(char **path, const char *root) {
    check(path);
    if (!*path || empty_or_root(root))
        return 0;
    OwnedString prefixed = TRY_NEW(path_join(root, *path));
    free(*path);
    *path = prefixed.release();
    return 0;
}

// The list in a variable. 1 when the defaults shall follow: the variable isn't set, or it ends in ":".
static int paths_from_environment(const char *variable, strv *ret) {
    const char *value = getenv(variable);
    const char *open_end = value ? endswith(value, ":") : nullptr;
    if (value) {
        OwnedString list = TRY_NEW(copy_text(value));
        if (open_end)
            list[open_end - value] = 0;
        TRY(path_split_and_make_absolute(list.get(), ret));
    }
    return !value || open_end;
}

// A user's manager does without what the session doesn't have.
static int unless_missing(int r) { return r == -ENXIO ? 0 : r; }

// The directories below /etc and /run, or the user's own.
static int make_config_pair(RuntimeScope scope, const char *ending, char **ret_persistent,
                            char **ret_runtime) {
    const char *name = scope == RUNTIME_SCOPE_SYSTEM ? "/corvane/system" : "/corvane/user";
    const OwnedString suffix = TRY_NEW(strjoin(name, ending));
    if (scope != RUNTIME_SCOPE_USER) {
        TRY(join("/etc", suffix.get(), ret_persistent));
        return join("/run", suffix.get(), ret_runtime);
    }
    TRY(unless_missing(xdg_user_config_dir(ret_persistent, suffix.get())));
    return unless_missing(xdg_user_runtime_dir(ret_runtime, suffix.get()));
}

// Where generated and transient units go; nowhere for the units of all users.
static int make_generated_dirs(RuntimeScope scope, LookupPathsFlags flags, const char *temporary_dir,
                               LookupPaths *paths) {
    OwnedString base;
    if (scope == RUNTIME_SCOPE_GLOBAL)
        return 0;
    if (temporary_dir || scope == RUNTIME_SCOPE_SYSTEM)
        base = TRY_NEW(copy_text(temporary_dir ? temporary_dir : "/run/corvane"));
    else
        TRY(unless_missing(xdg_user_runtime_dir(Out(base), "/corvane")));
    if (!base)
        return 0;
    TRY(join(base.get(), "transient", &paths->transient));
    if (flags & LOOKUP_PATHS_EXCLUDE_GENERATED)
        return 0;
    TRY(join(base.get(), "generator", &paths->generator));
    TRY(join(base.get(), "generator.early", &paths->generator_early));
    return join(base.get(), "generator.late", &paths->generator_late);
}

static int make_user_search_path(const LookupPaths &own, strv *ret) {
    OwnedStrings config_dirs, data_dirs;
    OwnedString global_config, global_runtime, data_home;
    TRY(make_config_pair(RUNTIME_SCOPE_GLOBAL, "", Out(global_config), Out(global_runtime)));
    TRY(xdg_user_dirs(Out(config_dirs), Out(data_dirs)));
    TRY(unless_missing(xdg_user_data_dir(Out(data_home), "/corvane/user")));

    OwnedStrings list = TRY_NEW(strv_new(own.persistent_control, own.runtime_control, own.transient,
                                         own.generator_early, own.persistent_config));
    TRY(strv_extend_strv_concat(InOut(list), config_dirs.get(), "/corvane/user"));
    TRY(strv_extend(InOut(list), global_config.get()));
    TRY(strv_extend_strv(InOut(list), user_config_unit_dirs, false));
    for (const char *directory : {own.runtime_config, global_runtime.get(), own.generator, data_home.get()})
        TRY(strv_extend(InOut(list), directory));
    TRY(strv_extend_strv_concat(InOut(list), data_dirs.get(), "/corvane/user"));
    TRY(strv_extend_strv(InOut(list), user_data_unit_dirs, false));
    TRY(strv_extend(InOut(list), own.generator_late));
    TRY(path_strv_make_absolute_cwd(list.get()));
    *ret = list.release();
    return 0;
}

static int make_default_search_path(RuntimeScope scope, LookupPathsFlags flags, const LookupPaths &own,
                                    strv *ret) {
    OwnedStrings list;
    switch (scope) {
    case RUNTIME_SCOPE_SYSTEM:
        list =
            strv_new(own.persistent_control, own.runtime_control, own.transient, own.generator_early,
                     own.persistent_config, own.persistent_attached, own.runtime_config, own.runtime_attached,
                     own.generator, "/usr/local/lib/corvane/system", "/usr/lib/corvane/system",
                     flags & LOOKUP_PATHS_LEGACY_LIB ? "/lib/corvane/system" : nullptr, own.generator_late);
        break;
    case RUNTIME_SCOPE_GLOBAL:
        list = strv_new(own.persistent_config, own.runtime_config, "/usr/local/share/corvane/user",
                        "/usr/share/corvane/user", "/usr/local/lib/corvane/user", "/usr/lib/corvane/user");
        break;
    case RUNTIME_SCOPE_USER:
        return make_user_search_path(own, ret);
    default:
        check_not_reached();
    }
    *ret = TRY_NEW(static_cast<OwnedStrings &&>(list)).release();
    return 0;
}

static int check_root(RuntimeScope scope, const char *root_dir) {
    if (empty_or_root(root_dir))
        return 0;
    if (scope == RUNTIME_SCOPE_USER)
        return -EINVAL;
    return TRY(is_dir(root_dir, true)) ? 0 : -ENOTDIR;
}

int lookup_paths_init(LookupPaths *paths, RuntimeScope scope, LookupPathsFlags flags, const char *root_dir) {
    check(paths);
    check(scope >= 0 && scope < _RUNTIME_SCOPE_MAX);
    OwnedLookupPaths made;
    OnExit remove_temporary([&] {
        if (made.temporary_dir)
            (void) rmdir(made.temporary_dir);
    });

    TRY(check_root(scope, root_dir));
    if (root_dir)
        made.root_dir = TRY_NEW(copy_text(root_dir)).release();

    const char *temporary_inside_root = nullptr;
    if (flags & LOOKUP_PATHS_TEMPORARY_GENERATED) {
        const OwnedString pattern = TRY_NEW(path_join(root_dir, "/tmp/corvane-temporary-XXXXXX"));
        const int r = mkdtemp_malloc(pattern.get(), &made.temporary_dir);
        if (r < 0)
            return log_debug_errno(r, "Failed to create temporary directory: %m");
        temporary_inside_root =
            made.temporary_dir + strlen(pattern.get()) - strlen("/tmp/corvane-temporary-XXXXXX");
    }

    TRY(make_config_pair(scope, "", &made.persistent_config, &made.runtime_config));
    TRY(make_generated_dirs(scope, flags, temporary_inside_root, &made));
    if (scope != RUNTIME_SCOPE_GLOBAL)
        TRY(make_config_pair(scope, ".control", &made.persistent_control, &made.runtime_control));
    if (scope == RUNTIME_SCOPE_SYSTEM)
        TRY(make_config_pair(scope, ".attached", &made.persistent_attached, &made.runtime_attached));

    if (TRY(paths_from_environment("CORVANE_UNIT_PATH", &made.search_path))) {
        OwnedStrings defaults;
        TRY(make_default_search_path(scope, flags, made, Out(defaults)));
        TRY(strv_extend_strv(&made.search_path, defaults.get(), true));
    }

    for (char **directory :
         {&made.persistent_config, &made.runtime_config, &made.persistent_attached, &made.runtime_attached,
          &made.generator, &made.generator_early, &made.generator_late, &made.transient,
          &made.persistent_control, &made.runtime_control})
        TRY(patch_root_prefix(directory, root_dir));
    for (strv directory = made.search_path; !strv_is_empty(directory); directory++)
        TRY(patch_root_prefix(directory, root_dir));
    strv_uniq(made.search_path);

    *paths = made;
    static_cast<LookupPaths &>(made) = {};
    return 0;
}

int lookup_paths_init_or_warn(LookupPaths *paths, RuntimeScope scope, LookupPathsFlags flags,
                              const char *root_dir) {
    const int r = lookup_paths_init(paths, scope, flags, root_dir);
    if (r < 0)
        return log_error_errno(r, "Failed to initialize unit search paths%s%s: %m",
                               is_empty(root_dir) ? "" : " for root directory ", or_empty(root_dir));
    return r;
}

void lookup_paths_free(LookupPaths *paths) {
    if (!paths)
        return;
    strv_free(paths->search_path);
    for (char *text : {paths->persistent_config, paths->runtime_config, paths->persistent_attached,
                       paths->runtime_attached, paths->generator, paths->generator_early,
                       paths->generator_late, paths->transient, paths->persistent_control,
                       paths->runtime_control, paths->root_dir, paths->temporary_dir})
        free(text);
    *paths = {};
}

void lookup_paths_log(LookupPaths *paths) {
    check(paths);
    if (strv_is_empty(paths->search_path)) {
        log_debug("Ignoring unit files.");
        paths->search_path = strv_free(paths->search_path);
        return;
    }
    if (log_get_max_level() < LOG_DEBUG)
        return;
    const OwnedString list = strv_join(paths->search_path, "\n\t");
    log_debug("Looking for unit files in (higher priority first):\n\t%s", or_none(list.get()));
}

static char **program_directories(const char *variable, const char *name) {
    OwnedStrings list;
    const int r = paths_from_environment(variable, Out(list));
    if (r < 0)
        return nullptr;
    if (r > 0)
        for (const char *base :
             {"/run/corvane", "/etc/corvane", "/usr/local/lib/corvane", "/usr/lib/corvane"}) {
            const OwnedString directory = path_join(base, name);
            if (!directory || (!strv_contains(list.get(), directory.get()) &&
                               strv_extend(InOut(list), directory.get()) < 0))
                return nullptr;
        }
    return strv_uniq(list.release());
}

char **generator_binary_paths(RuntimeScope scope) {
    return program_directories("CORVANE_GENERATOR_PATH",
                               scope == RUNTIME_SCOPE_SYSTEM ? "system-generators" : "user-generators");
}

char **env_generator_binary_paths(RuntimeScope scope) {
    check(IN_SET(scope, RUNTIME_SCOPE_SYSTEM, RUNTIME_SCOPE_USER));
    return program_directories("CORVANE_ENVIRONMENT_GENERATOR_PATH", scope == RUNTIME_SCOPE_SYSTEM
                                                                         ? "system-environment-generators"
                                                                         : "user-environment-generators");
}

int find_portable_profile(const char *name, const char *unit, char **ret_path) {
    check(name && unit && ret_path);
    const char *dot = strrchr(unit, '.');
    if (!filename_is_valid(name) || !unit_suffix_is_valid(dot))
        return -EINVAL;
    for (const char *directory : portable_profile_dirs) {
        OwnedString path = TRY_NEW(strjoin(directory, "/", name, "/", dot + 1, ".conf"));
        if (faccessat(AT_FDCWD, path.get(), F_OK, AT_SYMLINK_NOFOLLOW) >= 0) {
            *ret_path = path.release();
            return 0;
        }
        if (errno != ENOENT)
            return -errno;
    }
    return -ENOENT;
}
