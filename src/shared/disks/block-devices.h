#pragma once
// The block devices behind files and file systems: what they are stacked on, whether that is encrypted, and
// the disk that a partition belongs to.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stdint.h>
#include <sys/types.h>

struct cv_device;

enum BlockDeviceLookupFlags : unsigned {
    BLOCK_DEVICE_LOOKUP_WHOLE_DISK = 1u << 0,
    BLOCK_DEVICE_LOOKUP_BACKING = 1u << 1,     // of files and directories: the device that they are on
    BLOCK_DEVICE_LOOKUP_ORIGINATING = 1u << 2, // what a mapped device is made of
};
CV_FLAGS(BlockDeviceLookupFlags);

CV_API_BEGIN
// 1 with the only device of the file system, 0 when it has none or several. The "harder" ones look below
// mapped devices.
int get_block_device_fd(int fd, dev_t *ret);
int get_block_device(const char *path, dev_t *ret);
int get_block_device_harder_fd(int fd, dev_t *ret);
int get_block_device_harder(const char *path, dev_t *ret);
int blockdev_get_root(int level, dev_t *ret); // of "/", else of "/usr"; failures are logged at that level

int block_get_whole_disk(dev_t d, dev_t *ret); // 1: it was a partition, 0: it is whole
int fd_get_whole_disk(int fd, bool backing, dev_t *ret);
int path_get_whole_disk(const char *path, bool backing, dev_t *ret);
int block_get_originating(dev_t d, dev_t *ret);      // -ENOENT: it isn't stacked, -ENOTUNIQ: on several disks
int lock_whole_block_device(dev_t d, int operation); // the descriptor holds the lock

// The same with records.
int block_device_new_from_fd(int fd, BlockDeviceLookupFlags flags, cv_device **ret);
int block_device_new_from_path(const char *path, BlockDeviceLookupFlags flags, cv_device **ret);
int block_device_is_whole_disk(cv_device *dev);
int block_device_get_whole_disk(cv_device *dev, cv_device **ret); // belongs to the given one
int block_device_get_originating(cv_device *dev, cv_device **ret);

// 1 when everything that the file system is on is encrypted, 0 when something isn't.
int fd_is_encrypted(int fd);
int path_is_encrypted(const char *path);

int blockdev_get_sector_size(int fd, uint32_t *ret);
CV_API_END
