#pragma once
// Copies subvolumes without copying their data, and removes them, each with the subvolumes inside.
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "shared/files/copying.h"

enum BtrfsSnapshotFlags : unsigned {
    BTRFS_SNAPSHOT_FALLBACK_COPY = 1u << 0, // an ordinary directory is copied into a new subvolume
    BTRFS_SNAPSHOT_READ_ONLY = 1u << 1,
    BTRFS_SNAPSHOT_RECURSIVE = 1u << 2,
    BTRFS_SNAPSHOT_QUOTA = 1u << 3,              // with the source's quota groups and limits
    BTRFS_SNAPSHOT_FALLBACK_DIRECTORY = 1u << 4, // or into a directory, where there are no subvolumes
    BTRFS_SNAPSHOT_FALLBACK_IMMUTABLE = 1u << 5, // which is made immutable when it should be read-only
    BTRFS_SNAPSHOT_SIGINT = 1u << 6,             // a waiting signal ends the copy
    BTRFS_SNAPSHOT_SIGTERM = 1u << 7,
    BTRFS_SNAPSHOT_LOCK_BSD = 1u << 8, // the result is the descriptor of the new subvolume, locked
};
CV_FLAGS(BtrfsSnapshotFlags);

enum BtrfsRemoveFlags : unsigned {
    BTRFS_REMOVE_RECURSIVE = 1u << 0,
    BTRFS_REMOVE_QUOTA = 1u << 1,
};
CV_FLAGS(BtrfsRemoveFlags);

CV_API_BEGIN
int btrfs_validate_subvolume_name(const char *name);
int btrfs_subvol_snapshot_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to,
                                  BtrfsSnapshotFlags flags, copy_progress_path_t progress_path,
                                  copy_progress_bytes_t progress_bytes, void *userdata);
int btrfs_subvol_remove_at(int dir_fd, const char *path, BtrfsRemoveFlags flags);
CV_API_END
