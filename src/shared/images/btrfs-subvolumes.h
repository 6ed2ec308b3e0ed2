#pragma once
// Subvolumes of btrfs file systems: their identity and whether they may be written to.
#include "fundamental/api.h"

#include <sys/types.h>

constexpr ino_t BTRFS_SUBVOLUME_INODE = 256; // of the top directory of each

CV_API_BEGIN
int btrfs_subvol_set_read_only_at(int dir_fd, const char *path, bool b);
CV_API_END
