#pragma once
// Directories that are subvolumes of a btrfs file system.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
int btrfs_subvol_make(int dir_fd, const char *path); // -ENOTTY on other file systems
// 1: a subvolume, 0: a plain directory because the file system has none.
int btrfs_subvol_make_fallback(int dir_fd, const char *path, mode_t mode);
CV_API_END
