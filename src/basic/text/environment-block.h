#pragma once
// Environment blocks: vectors of NAME=VALUE in which the last assignment of a name counts; the variables that
// texts and command lines refer to; and the environment of this process.
#include "basic/text/string-vector.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>
#include <stdint.h>

enum ReplaceEnvFlags : unsigned {
    REPLACE_ENV_PROCESS_FALLBACK = 1u << 0, // names that the block lacks come from this process
    REPLACE_ENV_ALLOW_BRACELESS = 1u << 1,  // $NAME
    REPLACE_ENV_ALLOW_EXTENDED = 1u << 2,   // ${NAME:-default} and ${NAME:+alternate}
};
CV_FLAGS(ReplaceEnvFlags);

CV_API_BEGIN
size_t sc_arg_max(void);
bool env_name_is_valid_n(const char *name, size_t length);
bool env_name_is_valid(const char *name);
bool env_value_is_valid(const char *value);
bool env_assignment_is_valid(const char *assignment);
// These refuse duplicates, too.
bool strv_env_is_valid(strv_view block);
bool strv_env_name_is_valid(strv_view names);
bool strv_env_name_or_assignment_is_valid(strv_view entries);

// A pattern is a name, or an assignment that has to be equal.
bool env_match(const char *entry, const char *pattern);
strv strv_env_unset(strv block, const char *pattern);
strv strv_env_unset_many(strv block, ...) __attribute__((sentinel));
strv strv_env_delete(strv_view block, size_t n_lists, ...);
strv _strv_env_merge(strv_view first, ...);

const char *strv_env_get_n(strv_view block, const char *name, size_t length, ReplaceEnvFlags flags);
// Notes names that are unset or no names at all in the lists that are given.
int strv_env_get_n_validated(strv_view block, const char *name, size_t length, ReplaceEnvFlags flags,
                             const char **ret, strv *unset, strv *bad);
const char *strv_env_pairs_get(strv_view pairs, const char *name);

// Set one variable. 0: an assignment was replaced, 1: one was appended. consume frees its text on failure,
// too.
int strv_env_replace_consume(strv *block, char *assignment);
int strv_env_replace_strdup(strv *block, const char *assignment);
int strv_env_replace_strdup_passthrough(strv *block, const char *assignment_or_name);
int strv_env_assign(strv *block, const char *name, const char *value); // NULL removes the variable
int _strv_env_assign_many(strv *block, ...) __attribute__((sentinel));

// Drops invalid assignments, which the callback sees first, and all but the last one of each name.
strv strv_env_clean_with_callback(strv block, void (*invalid)(const char *assignment, void *userdata),
                                  void *userdata);

// Expand references. Names that are unset or no names at all are listed for a caller who wants them.
int replace_env_full(const char *text, size_t length, strv_view block, ReplaceEnvFlags flags, char **ret,
                     strv *ret_unset, strv *ret_bad);
int replace_env_argv(strv_view arguments, strv_view block, strv *ret, strv *ret_unset, strv *ret_bad);

// This process. -ENXIO: the variable isn't set. Secure ones see no variables in programs with raised rights.
int getenv_bool(const char *name);
int getenv_bool_secure(const char *name);
int getenv_uint64_secure(const char *name, uint64_t *ret);
int getenv_path_list(const char *name, strv *ret);
// Takes a secret out of the environment and wipes it there.
int getenv_steal_erase(const char *name, char **ret);
int set_unset_env(const char *name, const char *value, bool overwrite);
int putenv_dup(const char *assignment, bool overwrite);
int setenv_corvane_exec_pid(bool update_only);
int set_full_environment(strv_view block);
CV_API_END

#define STRV_ENV_MERGE_END (reinterpret_cast<strv_view>(-1))

// A new block with all entries; later blocks win: OwnedStrings all = TRY_NEW(strv_env_merge(defaults,
// job->environment));
template <typename... Blocks> [[nodiscard]] OwnedStrings strv_env_merge(Blocks... blocks) {
    return OwnedStrings(_strv_env_merge(static_cast<strv_view>(blocks)..., STRV_ENV_MERGE_END));
}
template <typename... Pairs> int strv_env_assign_many(strv *block, Pairs... pairs) {
    return _strv_env_assign_many(block, static_cast<const char *>(pairs)..., nullptr);
}
inline const char *strv_env_get(strv_view block, const char *name) {
    return strv_env_get_n(block, name, SIZE_MAX, ReplaceEnvFlags{});
}
inline strv strv_env_clean(strv block) { return strv_env_clean_with_callback(block, nullptr, nullptr); }
inline int replace_env(const char *text, strv_view block, ReplaceEnvFlags flags, char **ret) {
    return replace_env_full(text, SIZE_MAX, block, flags, ret, nullptr, nullptr);
}
