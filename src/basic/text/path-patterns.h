#pragma once
// File name patterns, expanded without "." and "..".
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <glob.h>

CV_API_BEGIN
// The folders before the first wildcard; -ENOENT when there are none.
int glob_non_glob_prefix(const char *pattern, char **ret);
// 0: there are matches, -ENOENT: there is none. globfree() releases them.
int safe_glob(const char *pattern, int flags, glob_t *result);
// 1: a match in *ret, 0: none.
int glob_first(const char *pattern, char **ret);
// Appends all matches and returns their number.
int glob_extend(char ***vector, const char *pattern, int flags);
CV_API_END
