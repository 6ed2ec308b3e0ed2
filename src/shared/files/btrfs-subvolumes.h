#pragma once
// Subvolumes of btrfs file systems: their identity, place and whether they may be written to; and the device
// below. On other file systems the result is -ENOTTY.
#include "basic/identifier-type.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/types.h>

constexpr ino_t BTRFS_SUBVOLUME_INODE = 256; // of the top directory of each

struct BtrfsSubvolInfo {
    uint64_t subvol_id;
    usec_t otime; // of its creation
    cv_id128_t uuid;
    cv_id128_t parent_uuid; // of what it was copied from; null without
    bool read_only;
};

CV_API_BEGIN
int btrfs_is_subvol_at(int dir_fd, const char *path);
int btrfs_subvol_get_read_only_fd(int fd); // -EINVAL for something else than a subvolume
int btrfs_subvol_set_read_only_at(int dir_fd, const char *path, bool b);

// The subvolume that a file lies in. Where an identifier is taken, 0 stands for that one.
int btrfs_subvol_get_id_fd(int fd, uint64_t *ret);
int btrfs_subvol_get_id(int dir_fd, const char *path, uint64_t *ret);
int btrfs_subvol_get_info_fd(int fd, uint64_t subvol_id, BtrfsSubvolInfo *ret);
int btrfs_subvol_get_parent(int fd, uint64_t subvol_id, uint64_t *ret); // -ENXIO: it is the top

// 1 with the only device, 0 when there are several.
int btrfs_get_block_device_at(int dir_fd, const char *path, dev_t *ret);
int btrfs_forget_device(const char *path);

int btrfs_defrag_fd(int fd);
int btrfs_defrag(const char *path);
// Where on its device a file that is written in place begins.
int btrfs_get_file_physical_offset_fd(int fd, uint64_t *ret);
CV_API_END

bool is_btrfs(int fd);
