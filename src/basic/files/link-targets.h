#pragma once
// Where symbolic links point to.
#include "fundamental/api.h"

CV_API_BEGIN
int readlinkat_malloc(int dir_fd, const char *path, char **ret);
int readlink_malloc(const char *path, char **ret);
// The last component of the target.
int readlink_value(const char *path, char **ret);
// The target, read from the link's directory where it is relative.
int readlink_and_make_absolute(const char *path, char **ret);
CV_API_END
