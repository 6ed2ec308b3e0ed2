#pragma once
// The directories that unit files come from, in order: a file in an earlier one hides its namesakes in later
// ones.
#include "basic/system/system-facts.h"
#include "basic/text/string-vector.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum LookupPathsFlags : unsigned {
    LOOKUP_PATHS_EXCLUDE_GENERATED = 1u << 0,
    LOOKUP_PATHS_TEMPORARY_GENERATED = 1u << 1, // generators write to a new temporary directory
    LOOKUP_PATHS_LEGACY_LIB = 1u << 2,          // /lib as well as /usr/lib
};
CV_FLAGS(LookupPathsFlags);

// The record belongs to the caller, its texts to the record. A directory that the scope doesn't have is NULL.
// All but the last two begin with the root directory.
struct LookupPaths {
    strv search_path; // highest priority first

    char *persistent_config; // the administrator's files and links
    char *runtime_config;
    char *persistent_attached; // units of portable images
    char *runtime_attached;

    char *generator;
    char *generator_early; // overrides the administrator
    char *generator_late;
    char *transient; // units that programs made at run time

    char *persistent_control; // drop-ins for properties that were changed at run time
    char *runtime_control;

    char *root_dir;
    char *temporary_dir;
};

CV_API_BEGIN
int lookup_paths_init(LookupPaths *paths, RuntimeScope scope, LookupPathsFlags flags, const char *root_dir);
int lookup_paths_init_or_warn(LookupPaths *paths, RuntimeScope scope, LookupPathsFlags flags,
                              const char *root_dir);
void lookup_paths_free(LookupPaths *paths);
void lookup_paths_log(LookupPaths *paths);

// Directories with generator programs; NULL when memory is short.
char **generator_binary_paths(RuntimeScope scope);
char **env_generator_binary_paths(RuntimeScope scope);

// A user's own directories. -ENXIO: the session has no runtime directory.
int xdg_user_runtime_dir(char **ret, const char *suffix);
int xdg_user_config_dir(char **ret, const char *suffix);
int xdg_user_data_dir(char **ret, const char *suffix); // 1
int xdg_user_dirs(char ***ret_config_dirs, char ***ret_data_dirs);
bool path_is_user_config_dir(const char *path);
bool path_is_user_data_dir(const char *path);

int find_portable_profile(const char *name, const char *unit, char **ret_path);
int patch_root_prefix(char **path, const char *root);
CV_API_END

// The same record, emptied on every way out.
struct OwnedLookupPaths : LookupPaths {
    OwnedLookupPaths() : LookupPaths{} {}
    OwnedLookupPaths(const OwnedLookupPaths &) = delete;
    ~OwnedLookupPaths() { lookup_paths_free(this); }
};
