#include "libcorvane/cv-path/known-paths.h"

#include "basic/files/line-reading.h"
#include "basic/files/temporary-names.h"
#include "basic/io/streams.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-search-paths.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#define ARCHITECTURE "x86_64-linux-gnu"

static_assert(_CV_PATH_MAX == 67 && CV_PATH_SEARCH_BINARIES == 32 && CV_PATH_CORVANE_SEARCH_NETWORK == 61);

static const char *fixed_directory(uint64_t type) {
    switch (type) {
    case CV_PATH_SYSTEM_BINARIES:
        return "/usr/bin";
    case CV_PATH_SYSTEM_INCLUDE:
        return "/usr/include";
    case CV_PATH_SYSTEM_LIBRARY_PRIVATE:
    case CV_PATH_SYSTEM_LIBRARY_ARCH:
        return "/usr/lib";
    case CV_PATH_SYSTEM_SHARED:
        return "/usr/share";
    case CV_PATH_SYSTEM_CONFIGURATION_FACTORY:
        return "/usr/share/factory/etc";
    case CV_PATH_SYSTEM_STATE_FACTORY:
        return "/usr/share/factory/var";
    case CV_PATH_SYSTEM_CONFIGURATION:
        return "/etc";
    case CV_PATH_SYSTEM_RUNTIME:
        return "/run";
    case CV_PATH_SYSTEM_RUNTIME_LOGS:
        return "/run/log";
    case CV_PATH_SYSTEM_STATE_PRIVATE:
        return "/var/lib";
    case CV_PATH_SYSTEM_STATE_LOGS:
        return "/var/log";
    case CV_PATH_SYSTEM_STATE_CACHE:
        return "/var/cache";
    case CV_PATH_SYSTEM_STATE_SPOOL:
        return "/var/spool";
    case CV_PATH_CORVANE_UTIL:
        return "/usr/lib/corvane";
    case CV_PATH_CORVANE_SYSTEM_UNIT:
        return "/usr/lib/corvane/system";
    case CV_PATH_CORVANE_SYSTEM_PRESET:
        return "/usr/lib/corvane/system-preset";
    case CV_PATH_CORVANE_SYSTEM_CONF:
        return "/etc/corvane/system";
    case CV_PATH_CORVANE_USER_UNIT:
        return "/usr/lib/corvane/user";
    case CV_PATH_CORVANE_USER_PRESET:
        return "/usr/lib/corvane/user-preset";
    case CV_PATH_CORVANE_USER_CONF:
        return "/etc/corvane/user";
    case CV_PATH_CORVANE_SYSTEM_GENERATOR:
        return "/usr/lib/corvane/system-generators";
    case CV_PATH_CORVANE_USER_GENERATOR:
        return "/usr/lib/corvane/user-generators";
    case CV_PATH_CORVANE_SLEEP:
        return "/usr/lib/corvane/system-sleep";
    case CV_PATH_CORVANE_SHUTDOWN:
        return "/usr/lib/corvane/system-shutdown";
    case CV_PATH_TMPFILES:
        return "/usr/lib/tmpfiles.d";
    case CV_PATH_SYSUSERS:
        return "/usr/lib/sysusers.d";
    case CV_PATH_SYSCTL:
        return "/usr/lib/sysctl.d";
    case CV_PATH_BINFMT:
        return "/usr/lib/binfmt.d";
    case CV_PATH_MODULES_LOAD:
        return "/usr/lib/modules-load.d";
    case CV_PATH_CATALOG:
        return "/usr/lib/corvane/catalog";
    case CV_PATH_CORVANE_SYSTEM_ENVIRONMENT_GENERATOR:
        return "/usr/lib/corvane/system-environment-generators";
    case CV_PATH_CORVANE_USER_ENVIRONMENT_GENERATOR:
        return "/usr/lib/corvane/user-environment-generators";
    default:
        return nullptr;
    }
}

// ---- The user's directories ----

static const char *absolute_variable(const char *name) {
    const char *value = name ? secure_getenv(name) : nullptr;
    return value && path_is_absolute(value) ? value : nullptr;
}

static int in_home(const char *suffix, char **ret) {
    OwnedString home;
    TRY(get_home_dir(Out(home)));
    *ret = is_empty(suffix) ? home.release() : TRY_NEW(path_join(home.get(), suffix)).release();
    return 0;
}

static int from_home_dir(const char *variable, const char *suffix, char **ret) {
    const char *value = absolute_variable(variable);
    if (!value)
        return in_home(suffix, ret);
    *ret = TRY_NEW(copy_text(value)).release();
    return 0;
}

// The value of a line like XDG_MUSIC_DIR="$HOME/Music"; NULL when the line is about something else.
static char *value_in_line(char *line, const char *field) {
    char *value = startswith(line, field);
    if (!value)
        return nullptr;
    value += strspn(value, WHITESPACE);
    if (*value != '=')
        return nullptr;
    value += 1 + strspn(value + 1, WHITESPACE);
    char *end = *value == '"' ? strrchr(value + 1, '"') : nullptr;
    if (!end)
        return nullptr;
    *end = 0;
    return value + 1;
}

static int from_user_dir(const char *field, char **ret) {
    OwnedString config;
    TRY(from_home_dir("XDG_CONFIG_HOME", ".config", Out(config)));
    OwnedString path = TRY_NEW(path_join(config.get(), "user-dirs.dirs"));
    OwnedStream f(fopen(path.get(), "re"));
    if (!f && errno != ENOENT)
        return -errno;
    OwnedString line;
    while (f && TRY(read_line(f.get(), 1024 * 1024, Out(line))) > 0) {
        const char *value = value_in_line(strstrip(line.get()), field);
        if (!value)
            continue;
        if (const char *below_home = startswith(value, "$HOME");
            below_home && (!*below_home || *below_home == '/'))
            return in_home(below_home, ret);
        if (path_is_absolute(value)) {
            *ret = TRY_NEW(copy_text(value)).release();
            return 0;
        }
    }
    return in_home(streq(field, "XDG_DESKTOP_DIR") ? "Desktop" : nullptr, ret);
}

static int personal_directory(uint64_t type, char **ret) {
    static constexpr const char *fields[] = {"XDG_DOCUMENTS_DIR", "XDG_MUSIC_DIR",    "XDG_PICTURES_DIR",
                                             "XDG_VIDEOS_DIR",    "XDG_DOWNLOAD_DIR", "XDG_PUBLICSHARE_DIR",
                                             "XDG_TEMPLATES_DIR", "XDG_DESKTOP_DIR"};
    switch (type) {
    case CV_PATH_USER_BINARIES:
        return in_home(".local/bin", ret);
    case CV_PATH_USER_LIBRARY_PRIVATE:
        return in_home(".local/lib", ret);
    case CV_PATH_USER_LIBRARY_ARCH:
        return in_home(".local/lib/" ARCHITECTURE, ret);
    case CV_PATH_USER_SHARED:
        return from_home_dir("XDG_DATA_HOME", ".local/share", ret);
    case CV_PATH_USER_CONFIGURATION:
        return from_home_dir("XDG_CONFIG_HOME", ".config", ret);
    case CV_PATH_USER_STATE_CACHE:
        return from_home_dir("XDG_CACHE_HOME", ".cache", ret);
    case CV_PATH_USER_STATE_PRIVATE:
        return from_home_dir("XDG_STATE_HOME", ".local/state", ret);
    case CV_PATH_USER:
        return in_home(nullptr, ret);
    case CV_PATH_USER_RUNTIME: {
        const char *value = absolute_variable("XDG_RUNTIME_DIR");
        if (!value)
            return -ENXIO;
        *ret = TRY_NEW(copy_text(value)).release();
        return 0;
    }
    default:
        return type >= CV_PATH_USER_DOCUMENTS && type <= CV_PATH_USER_DESKTOP
                   ? from_user_dir(fields[type - CV_PATH_USER_DOCUMENTS], ret)
                   : -EOPNOTSUPP;
    }
}

static int get_path_alloc(uint64_t type, const char *suffix, char **ret) {
    OwnedString path;
    const char *directory = fixed_directory(type);
    if (type == CV_PATH_TEMPORARY)
        TRY(tmp_dir(&directory));
    else if (type == CV_PATH_TEMPORARY_LARGE)
        TRY(var_tmp_dir(&directory));
    if (directory)
        path = TRY_NEW(copy_text(directory));
    else
        TRY(personal_directory(type, Out(path)));
    if (!is_empty(suffix))
        path = TRY_NEW(path_join(path.get(), suffix + strspn(suffix, "/")));
    *ret = path.release();
    return 0;
}

// ---- Search paths ----

struct SearchPath {
    const char *home_variable, *home_suffix; // the user's own directory comes first
    const char *search_variable;
    bool variable_suffices;
    const char *defaults; // each ended by NUL
};

static int search_from_environment(const SearchPath &search, char ***ret) {
    OwnedStrings list;
    if (const char *value = search.search_variable ? secure_getenv(search.search_variable) : nullptr) {
        TRY(strv_split(Out(list), value, ":"));
        if (search.variable_suffices) {
            *ret = list.release();
            return 0;
        }
    }
    if (strv_is_empty(list.get()))
        list.reset(strv_split_nulstr(search.defaults));
    if (!list)
        return -ENOMEM;
    if (const char *own = absolute_variable(search.home_variable))
        TRY(strv_extend_front(InOut(list), own));
    else if (const char *home = search.home_suffix ? absolute_variable("HOME") : nullptr)
        TRY(strv_consume_prepend(InOut(list), TRY_NEW(path_join(home, search.home_suffix)).release()));
    *ret = list.release();
    return 0;
}

#define BINARIES "/usr/local/sbin\0/usr/local/bin\0/usr/sbin\0/usr/bin\0"

static int get_search(uint64_t type, char ***ret) {
    switch (type) {
    case CV_PATH_SEARCH_BINARIES:
        return search_from_environment({nullptr, ".local/bin", "PATH", true, BINARIES}, ret);
    case CV_PATH_SEARCH_BINARIES_DEFAULT:
        return search_from_environment({nullptr, nullptr, nullptr, false, BINARIES}, ret);
    case CV_PATH_SEARCH_LIBRARY_PRIVATE:
        return search_from_environment({nullptr, ".local/lib", nullptr, false, "/usr/local/lib\0/usr/lib\0"},
                                       ret);
    case CV_PATH_SEARCH_LIBRARY_ARCH:
        return search_from_environment(
            {nullptr, ".local/lib/" ARCHITECTURE, "LD_LIBRARY_PATH", true, "/usr/lib\0"}, ret);
    case CV_PATH_SEARCH_SHARED:
        return search_from_environment(
            {"XDG_DATA_HOME", ".local/share", "XDG_DATA_DIRS", false, "/usr/local/share\0/usr/share\0"}, ret);
    case CV_PATH_SEARCH_CONFIGURATION_FACTORY:
        return search_from_environment(
            {nullptr, nullptr, nullptr, false, "/usr/local/share/factory/etc\0/usr/share/factory/etc\0"},
            ret);
    case CV_PATH_SEARCH_STATE_FACTORY:
        return search_from_environment(
            {nullptr, nullptr, nullptr, false, "/usr/local/share/factory/var\0/usr/share/factory/var\0"},
            ret);
    case CV_PATH_SEARCH_CONFIGURATION:
        return search_from_environment({"XDG_CONFIG_HOME", ".config", "XDG_CONFIG_DIRS", false, "/etc\0"},
                                       ret);
    case CV_PATH_CORVANE_SEARCH_NETWORK:
        return search_from_environment({nullptr, nullptr, nullptr, false,
                                        "/etc/corvane/network\0/run/corvane/network\0"
                                        "/usr/local/lib/corvane/network\0/usr/lib/corvane/network\0"},
                                       ret);
    case CV_PATH_CORVANE_SEARCH_SYSTEM_UNIT:
    case CV_PATH_CORVANE_SEARCH_USER_UNIT: {
        const bool system = type == CV_PATH_CORVANE_SEARCH_SYSTEM_UNIT;
        OwnedLookupPaths paths;
        TRY(lookup_paths_init(&paths, system ? RUNTIME_SCOPE_SYSTEM : RUNTIME_SCOPE_USER, LookupPathsFlags{},
                              nullptr));
        *ret = paths.search_path;
        paths.search_path = nullptr;
        return 0;
    }
    default:
        break;
    }
    OwnedStrings directories;
    switch (type) {
    case CV_PATH_CORVANE_SEARCH_SYSTEM_GENERATOR:
        directories.reset(generator_binary_paths(RUNTIME_SCOPE_SYSTEM));
        break;
    case CV_PATH_CORVANE_SEARCH_USER_GENERATOR:
        directories.reset(generator_binary_paths(RUNTIME_SCOPE_USER));
        break;
    case CV_PATH_CORVANE_SEARCH_SYSTEM_ENVIRONMENT_GENERATOR:
        directories.reset(env_generator_binary_paths(RUNTIME_SCOPE_SYSTEM));
        break;
    case CV_PATH_CORVANE_SEARCH_USER_ENVIRONMENT_GENERATOR:
        directories.reset(env_generator_binary_paths(RUNTIME_SCOPE_USER));
        break;
    default:
        return -EOPNOTSUPP;
    }
    *ret = directories.release();
    return *ret ? 0 : -ENOMEM;
}

// ---- Both forms ----

int cv_path_lookup_strv(uint64_t type, const char *suffix, char ***ret) {
    check_return(ret, -EINVAL);
    OwnedString single;
    const int r = get_path_alloc(type, suffix, Out(single));
    if (r != -EOPNOTSUPP) {
        if (r < 0)
            return r;
        OwnedStrings list;
        TRY(strv_take(InOut(list), static_cast<OwnedString &&>(single)));
        *ret = list.release();
        return 0;
    }
    OwnedStrings list;
    TRY(get_search(type, Out(list)));
    if (!is_empty(suffix))
        for (char **path = list.get(); path && *path; ++path) {
            OwnedString longer = TRY_NEW(path_join(*path, suffix + strspn(suffix, "/")));
            free(*path);
            *path = longer.release();
        }
    *ret = list.release();
    return 0;
}

int cv_path_lookup(uint64_t type, const char *suffix, char **ret) {
    check_return(ret, -EINVAL);
    const int r = get_path_alloc(type, suffix, ret);
    if (r != -EOPNOTSUPP)
        return r;
    OwnedStrings list;
    TRY(cv_path_lookup_strv(type, suffix, Out(list)));
    *ret = TRY_NEW(strv_join(list.get(), ":")).release();
    return 0;
}
