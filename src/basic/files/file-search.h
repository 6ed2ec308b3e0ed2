#pragma once
// Finds files along a list of directories, below a root when one is given.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stdio.h>

CV_API_BEGIN
// With ret_fd the mode is a set of open flags, without it an access mode.
int search_and_open(const char *path, int mode, const char *root, char **search, int *ret_fd,
                    char **ret_path);
int search_and_fopen(const char *path, const char *mode, const char *root, const char **search,
                     FILE **ret_file, char **ret_path);
int search_and_fopen_nulstr(const char *path, const char *mode, const char *root, const char *search,
                            FILE **ret_file, char **ret_path);

// Resolve the directories of a search list in place. NULL when memory was short.
char **path_strv_resolve(char **list, const char *root);
char **path_strv_resolve_uniq(char **list, const char *root);
// Whether any of the paths changed after *timestamp.
bool paths_check_timestamp(const char *const *paths, usec_t *timestamp, bool update);
CV_API_END
