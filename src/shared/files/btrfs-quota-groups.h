#pragma once
// Quota groups of btrfs file systems. Each subvolume has one of level 0 with its own number; higher levels
// hold others together. Of a subvolume's parents, the one with the same number counts the whole tree below
// it.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

struct BtrfsQuotaInfo { // in bytes; UINT64_MAX: unknown or without limit
    uint64_t referenced, exclusive, referenced_max, exclusive_max;
};

CV_API_BEGIN
int btrfs_qgroupid_make(uint64_t level, uint64_t id, uint64_t *ret);
int btrfs_qgroupid_split(uint64_t qgroupid, uint64_t *level, uint64_t *id);

int btrfs_quota_enable_fd(int fd, bool b);
int btrfs_quota_enable(const char *path, bool b);
int btrfs_quota_scan_start(int fd);
int btrfs_quota_scan_wait(int fd);
int btrfs_quota_scan_ongoing(int fd);

// -ENODATA: nothing is known of the group. In these and those below, 0 is the subvolume of the descriptor.
int btrfs_qgroup_get_quota_fd(int fd, uint64_t qgroupid, BtrfsQuotaInfo *ret);
int btrfs_qgroup_get_quota(const char *path, uint64_t qgroupid, BtrfsQuotaInfo *ret);
int btrfs_qgroup_set_limit_fd(int fd, uint64_t qgroupid, uint64_t referenced_max);
int btrfs_qgroup_set_limit(const char *path, uint64_t qgroupid, uint64_t referenced_max);
int btrfs_qgroup_find_parents(int fd, uint64_t qgroupid, uint64_t **ret); // their number

// 0: only the subvolume's own.
int btrfs_subvol_find_subtree_qgroup(int fd, uint64_t subvol_id, uint64_t *ret);
int btrfs_subvol_get_subtree_quota_fd(int fd, uint64_t subvol_id, BtrfsQuotaInfo *ret);
int btrfs_subvol_get_subtree_quota(const char *path, uint64_t subvol_id, BtrfsQuotaInfo *ret);
int btrfs_subvol_set_subtree_quota_limit_fd(int fd, uint64_t subvol_id, uint64_t referenced_max);
int btrfs_subvol_set_subtree_quota_limit(const char *path, uint64_t subvol_id, uint64_t referenced_max);

// -ENOTCONN: the file system keeps no quotas.
int btrfs_qgroup_create(int fd, uint64_t qgroupid);
int btrfs_qgroup_destroy(int fd, uint64_t qgroupid);
int btrfs_qgroup_destroy_recursive(int fd, uint64_t qgroupid); // with parents of the same number
int btrfs_qgroup_assign(int fd, uint64_t child, uint64_t parent);
int btrfs_qgroup_unassign(int fd, uint64_t child, uint64_t parent);
int btrfs_qgroup_copy_limits(int fd, uint64_t old_qgroupid, uint64_t new_qgroupid); // 0: there are none
int copy_subtree_quota_limits(int fd, uint64_t old_subvol_id, uint64_t new_subvol_id);

// Lets a subvolume count together with the one above it, and with an intermediary group also those that come
// below it. 1 when something changed.
int btrfs_subvol_auto_qgroup_fd(int fd, uint64_t subvol_id, bool insert_intermediary_qgroup);
int btrfs_subvol_auto_qgroup(const char *path, uint64_t subvol_id, bool insert_intermediary_qgroup);
CV_API_END
