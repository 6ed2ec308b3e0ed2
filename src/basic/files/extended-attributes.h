#pragma once
// Extended attributes of files, addressed by a directory descriptor and a path, either of which may be left
// out.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
// The length of the value or list, with a NUL behind it. Flags: AT_SYMLINK_FOLLOW and AT_EMPTY_PATH.
int getxattr_at_malloc(int dir_fd, const char *path, const char *name, int flags, char **ret);
int listxattr_at_malloc(int dir_fd, const char *path, int flags, char **ret);
int getxattr_at_bool(int dir_fd, const char *path, const char *name, int flags);
// Size SIZE_MAX: the value is a string.
int xsetxattr(int dir_fd, const char *path, const char *name, const char *value, size_t size, int flags);

// When a file was made. File systems that don't know keep it in an attribute.
int fd_getcrtime_at(int dir_fd, const char *path, int flags, usec_t *ret);
int fd_setcrtime(int fd, usec_t time); // 0 or infinity: now
CV_API_END
