#pragma once
// Finds programs along a search path.
#include "fundamental/api.h"

#define DEFAULT_SEARCH_PATH "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin"

CV_API_BEGIN
// Below a root when one is given. The search list comes from exec_search_path, or from $PATH when use_path is
// set.
int find_executable_full(const char *name, const char *root, char **exec_search_path, bool use_path,
                         char **ret_filename, int *ret_fd);
// Whether there is a checker for file systems at all, and for one type of them.
int fsck_exists(void);
int fsck_exists_for_fstype(const char *fstype);
CV_API_END

inline int find_executable(const char *name, char **ret_filename) {
    return find_executable_full(name, nullptr, nullptr, true, ret_filename, nullptr);
}
