#pragma once
// Flags that file systems keep for files and directories: append-only, immutable, no copy on write and so on.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum ChattrFlags : unsigned {
    CHATTR_FALLBACK_BITWISE = 1u << 0, // when all at once are refused, set what can be set
    CHATTR_WARN_UNSUPPORTED = 1u << 1,
};
CV_FLAGS(ChattrFlags);

CV_API_BEGIN
int read_attr_fd(int fd, unsigned *ret);
int read_attr_path(const char *path, unsigned *ret);
// 1 when the flags in the mask were changed, 0 when they were right; -ENOANO when some could not be set.
int chattr_full(int dir_fd, const char *path, unsigned value, unsigned mask, unsigned *ret_previous,
                unsigned *ret_final, ChattrFlags flags);
CV_API_END
