#pragma once
// Paths as texts: a path is a row of components between any number of slashes, in which "." means nothing.
// Only the functions with the current directory in their name look at the file system.
#include "basic/text/string-vector.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"

#include <stddef.h>

enum PathPrefixFlags : unsigned {
    PATH_STARTSWITH_NO_DOTDOT = 1u << 0,  // a ".." in either path is no match
    PATH_STARTSWITH_KEEP_SLASH = 1u << 1, // the rest begins with its slash
};
CV_FLAGS(PathPrefixFlags);

enum PathSimplifyOptions : unsigned {
    PATH_SIMPLIFY_TRAILING_SLASH = 1u << 0,
};
CV_FLAGS(PathSimplifyOptions);

CV_API_BEGIN
// Take the next component: its length, with *ret at its start; 0 at the end, -EINVAL for one that isn't
// valid. Forwards *p moves on behind the component; backwards *next, which begins as NULL, moves towards the
// beginning.
int path_find_first_component(const char **p, bool accept_dot_dot, const char **ret);
int path_find_last_component(const char *path, bool accept_dot_dot, const char **next, const char **ret);

bool path_is_valid_full(const char *path, bool accept_dot_dot);
bool path_is_normalized(const char *path);
bool filename_part_is_valid(const char *name);
bool filename_is_valid(const char *name);
bool dot_or_dot_dot(const char *name);
bool empty_or_root(const char *path);
bool path_is_absolute(const char *path);

// Orders paths for sorting; 0 when both name the same components.
int path_compare(const char *a, const char *b);
int path_compare_filename(const char *a, const char *b);
bool path_strv_contains(strv_view list, const char *path);
bool prefixed_path_strv_contains(strv_view list, const char *path);

// The rest of the path below the prefix, "" when they are equal, NULL when it lies elsewhere.
const char *path_startswith_full(const char *path, const char *prefix, PathPrefixFlags flags);
const char *path_startswith_strv(const char *path, strv_view prefixes);
// 1 when something at or below the prefix can match the pattern; *ret is the pattern's rest below the prefix.
int path_glob_can_match(const char *pattern, const char *prefix, char **ret);

char *path_extend_internal(char **path, ...);
char *path_simplify_full(char *path, PathSimplifyOptions flags);
char *path_make_absolute(const char *path, const char *prefix);
int safe_getcwd(char **ret);
int path_make_absolute_cwd(const char *path, char **ret);
int path_strv_make_absolute_cwd(strv list);
int path_split_and_make_absolute(const char *text, strv *ret);
int path_make_relative(const char *from, const char *to, char **ret);
int path_make_relative_parent(const char *from_child, const char *to, char **ret);

// O_DIRECTORY when something follows the name, such as a slash; 0 otherwise. -EADDRNOTAVAIL: "/" has no name.
int path_extract_filename(const char *path, char **ret);
// -EDESTADDRREQ: a bare name has no directory part, -EADDRNOTAVAIL: "/" has none either.
int path_extract_directory(const char *path, char **ret);
const char *last_path_component(const char *path);
int file_in_same_dir(const char *path, const char *filename, char **ret);
CV_API_END

#define PATH_END (reinterpret_cast<const char *>(-1))

// Joins pieces with one slash between them; absent and empty ones are skipped.
template <typename... Pieces> [[nodiscard]] OwnedString path_join(Pieces... pieces) {
    return OwnedString(path_extend_internal(nullptr, static_cast<const char *>(pieces)..., PATH_END));
}
// Appends pieces in place; NULL when memory is short, and the path is as before.
template <typename... Pieces> [[nodiscard]] char *path_extend(char **path, Pieces... pieces) {
    return path_extend_internal(path, static_cast<const char *>(pieces)..., PATH_END);
}

// For messages and joins, where the root is written as nothing.
constexpr const char *empty_to_root(const char *path) { return path && *path ? path : "/"; }

inline bool path_equal(const char *a, const char *b) { return path_compare(a, b) == 0; }
inline bool path_is_valid(const char *path) { return path_is_valid_full(path, true); }
inline bool path_is_safe(const char *path) { return path_is_valid_full(path, false); }
inline const char *path_startswith(const char *path, const char *prefix) {
    return path_startswith_full(path, prefix, PathPrefixFlags{});
}
inline char *path_simplify(char *path) { return path_simplify_full(path, PathSimplifyOptions{}); }
