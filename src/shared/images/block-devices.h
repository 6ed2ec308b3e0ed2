#pragma once
// The block devices behind file systems, and what they are stacked on.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
// 1 with the only device of the file system, 0 when it has none or several.
int get_block_device_fd(int fd, dev_t *ret);
int get_block_device(const char *path, dev_t *ret);
int btrfs_get_block_device_at(int dir_fd, const char *path, dev_t *ret); // -ENOTTY: another file system
int block_get_whole_disk(dev_t d, dev_t *ret);  // 1: it was a partition, 0: it is whole
int block_get_originating(dev_t d, dev_t *ret); // what a mapped device is made of, if that is one device

// 1 when everything that the file system is on is encrypted, 0 when something isn't.
int fd_is_encrypted(int fd);
int path_is_encrypted(const char *path);
CV_API_END
