#pragma once
// Opening files with more care or comfort than the kernel's own call.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
// The directory that contains the path.
int open_parent_at(int dir_fd, const char *path, int flags, mode_t mode);
CV_API_END
