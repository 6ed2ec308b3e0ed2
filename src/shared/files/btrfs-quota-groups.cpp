/*
 * Reads and changes the quota groups of a btrfs file system. What is known of groups is read from
 * the quota tree with btrfs_search(); changes to groups are ioctls sent through change(), which
 * waits for a running rescan. Functions that take a path open it and pass the descriptor to the
 * variant for descriptors. The subtree functions first find the group that stands for a subvolume
 * with all below it and then use the plain group functions on it. btrfs_subvol_auto_qgroup_fd()
 * makes the memberships that this lookup follows.
 */
#include "shared/files/btrfs-quota-groups.h"

#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/files/btrfs-trees.h"

#include <algorithm>
#include <fcntl.h>

// A group's number has the level in its upper 16 bits and the id in the lower 48: level 1 with id
// 256, written 1/256, is 0x1000000000100.
constexpr unsigned LEVEL_SHIFT = 48, ATTEMPTS_MAX = 11;
constexpr uint64_t ID_MAX = (uint64_t{1} << LEVEL_SHIFT) - 1, LEVEL_MAX = UINT16_MAX;

static uint64_t id_of(uint64_t qgroupid) { return qgroupid & ID_MAX; }
static uint64_t level_of(uint64_t qgroupid) { return qgroupid >> LEVEL_SHIFT; }

int btrfs_qgroupid_make(uint64_t level, uint64_t id, uint64_t *ret) {
    check(ret);
    // A larger id would run into the level, and a larger level would lose bits in the shift.
    if (level > LEVEL_MAX || id > ID_MAX)
        return -EINVAL;
    *ret = level << LEVEL_SHIFT | id;
    return 0;
}

int btrfs_qgroupid_split(uint64_t qgroupid, uint64_t *level, uint64_t *id) {
    check(level || id);
    if (level)
        *level = level_of(qgroupid);
    if (id)
        *id = id_of(qgroupid);
    return 0;
}

// Runs the function on the directory or file that a path names.
static int on_path(const char *path, auto function, int flags = O_NOFOLLOW) {
    // O_NONBLOCK keeps open() from waiting on a FIFO, O_NOCTTY from taking a terminal as the
    // controlling one. The descriptor closes when the function has returned, so the function
    // mustn't keep it.
    const OwnedFd fd(open(path, O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK | flags));
    return fd ? function(fd.get()) : -errno;
}

// The number is replaced in place, so later comparisons with items of the tree use the real one.
static int use_own_subvolume(int fd, uint64_t *id) { // 0 stands for it
    if (*id == 0)
        return btrfs_subvol_get_id_fd(fd, id);
    return is_btrfs(fd) ? 0 : -ENOTTY;
}

// ---- The whole file system ----

int btrfs_quota_enable_fd(int fd, bool b) {
    if (!is_btrfs(fd))
        return -ENOTTY;
    struct btrfs_ioctl_quota_ctl_args args = {};
    args.cmd = b ? BTRFS_QUOTA_CTL_ENABLE : BTRFS_QUOTA_CTL_DISABLE;
    return ioctl(fd, BTRFS_IOC_QUOTA_CTL, &args) < 0 ? -errno : 0;
}

int btrfs_quota_enable(const char *path, bool b) {
    return on_path(path, [&](int fd) { return btrfs_quota_enable_fd(fd, b); });
}

int btrfs_quota_scan_start(int fd) {
    struct btrfs_ioctl_quota_rescan_args args = {};
    return ioctl(fd, BTRFS_IOC_QUOTA_RESCAN, &args) < 0 ? -errno : 0;
}

int btrfs_quota_scan_wait(int fd) { return ioctl(fd, BTRFS_IOC_QUOTA_RESCAN_WAIT) < 0 ? -errno : 0; }

int btrfs_quota_scan_ongoing(int fd) {
    struct btrfs_ioctl_quota_rescan_args args = {};
    return ioctl(fd, BTRFS_IOC_QUOTA_RESCAN_STATUS, &args) < 0 ? -errno : !!args.flags;
}

// The kernel changes no groups while it counts.
static int change(int fd, unsigned long request, void *args) {
    if (!is_btrfs(fd))
        return -ENOTTY;
    for (unsigned attempt = 1;; attempt++) {
        const int r = ioctl(fd, request, args);
        if (r >= 0)
            return r;
        // EBUSY is worth another try after the rescan has ended; other errors aren't. The eleventh
        // EBUSY is returned, so there are at most ten waits. A result above 0 goes back to the
        // caller, as assign_or_unassign() needs it.
        if (errno != EBUSY || attempt == ATTEMPTS_MAX)
            return -errno;
        TRY(btrfs_quota_scan_wait(fd));
    }
}

// ---- Usage and limits ----

int btrfs_qgroup_get_quota_fd(int fd, uint64_t qgroupid, BtrfsQuotaInfo *ret) {
    check(ret);
    TRY(use_own_subvolume(fd, &qgroupid));
    BtrfsQuotaInfo info = {UINT64_MAX, UINT64_MAX, UINT64_MAX, UINT64_MAX};
    bool has_usage = false, has_limits = false;
    // The range of types from status to limit lets usage and limits come out of one search.
    const int r =
        btrfs_search(fd, BTRFS_QUOTA_TREE_OBJECTID, 0, {BTRFS_QGROUP_STATUS_KEY, BTRFS_QGROUP_LIMIT_KEY},
                     qgroupid, [&](const BtrfsItem &item) {
                         if (item.object != 0 || item.offset != qgroupid)
                             return 0;
                         if (item.type == BTRFS_QGROUP_INFO_KEY) {
                             const auto usage = item.read<struct btrfs_qgroup_info_item>(0);
                             info.referenced = usage.rfer;
                             info.exclusive = usage.excl;
                             has_usage = true;
                         } else if (item.type == BTRFS_QGROUP_LIMIT_KEY) {
                             const auto limits = item.read<struct btrfs_qgroup_limit_item>(0);
                             // A limit counts just when its flag is set; otherwise UINT64_MAX
                             // stays, whatever number the item holds.
                             if (limits.flags & BTRFS_QGROUP_LIMIT_MAX_RFER)
                                 info.referenced_max = limits.max_rfer;
                             if (limits.flags & BTRFS_QGROUP_LIMIT_MAX_EXCL)
                                 info.exclusive_max = limits.max_excl;
                             has_limits = true;
                         }
                         return has_usage && has_limits ? 1 : 0;
                     });
    if (r < 0 && r != -ENOENT) // without a tree of quotas there is nothing to find
        return r;
    // One of the two is enough: a group with usage and no limit item is reported with UINT64_MAX
    // as its limits.
    if (!has_usage && !has_limits)
        return -ENODATA;
    *ret = info;
    return 0;
}

int btrfs_qgroup_get_quota(const char *path, uint64_t qgroupid, BtrfsQuotaInfo *ret) {
    return on_path(path, [&](int fd) { return btrfs_qgroup_get_quota_fd(fd, qgroupid, ret); });
}

int btrfs_qgroup_set_limit_fd(int fd, uint64_t qgroupid, uint64_t referenced_max) {
    TRY(use_own_subvolume(fd, &qgroupid));
    struct btrfs_ioctl_qgroup_limit_args args = {};
    args.qgroupid = qgroupid;
    // Names the one limit that is given here, so the zeros in the other fields aren't taken as
    // limits.
    args.lim.flags = BTRFS_QGROUP_LIMIT_MAX_RFER;
    args.lim.max_rfer = referenced_max;
    return change(fd, BTRFS_IOC_QGROUP_LIMIT, &args);
}

int btrfs_qgroup_set_limit(const char *path, uint64_t qgroupid, uint64_t referenced_max) {
    return on_path(path, [&](int fd) { return btrfs_qgroup_set_limit_fd(fd, qgroupid, referenced_max); });
}

int btrfs_qgroup_copy_limits(int fd, uint64_t old_qgroupid, uint64_t new_qgroupid) {
    if (!is_btrfs(fd))
        return -ENOTTY;
    const int r = btrfs_search(
        fd, BTRFS_QUOTA_TREE_OBJECTID, 0, BTRFS_QGROUP_LIMIT_KEY, old_qgroupid, [&](const BtrfsItem &item) {
            if (item.object != 0 || item.type != BTRFS_QGROUP_LIMIT_KEY || item.offset != old_qgroupid)
                return 0;
            const auto limits = item.read<struct btrfs_qgroup_limit_item>(0);
            struct btrfs_ioctl_qgroup_limit_args args = {};
            args.qgroupid = new_qgroupid;
            // Flags other than these four aren't passed on. The four numbers go along regardless,
            // and the flags say which of them count.
            args.lim = {limits.flags & (BTRFS_QGROUP_LIMIT_MAX_RFER | BTRFS_QGROUP_LIMIT_MAX_EXCL |
                                        BTRFS_QGROUP_LIMIT_RSV_RFER | BTRFS_QGROUP_LIMIT_RSV_EXCL),
                        limits.max_rfer, limits.max_excl, limits.rsv_rfer, limits.rsv_excl};
            const int changed = change(fd, BTRFS_IOC_QGROUP_LIMIT, &args);
            // A plain 0 from the ioctl would let the search go on, so success becomes 1.
            return changed < 0 ? changed : 1;
        });
    return r == -ENOENT ? 0 : r;
}

// ---- Groups and what holds them together ----

static int create_or_destroy(int fd, bool create, uint64_t qgroupid) {
    struct btrfs_ioctl_qgroup_create_args args = {};
    args.create = create;
    args.qgroupid = qgroupid;
    const int r = change(fd, BTRFS_IOC_QGROUP_CREATE, &args);
    return r == -EINVAL ? -ENOTCONN : r; // older kernels say it so
}

int btrfs_qgroup_create(int fd, uint64_t qgroupid) { return create_or_destroy(fd, true, qgroupid); }
int btrfs_qgroup_destroy(int fd, uint64_t qgroupid) { return create_or_destroy(fd, false, qgroupid); }

static int assign_or_unassign(int fd, bool assign, uint64_t child, uint64_t parent) {
    struct btrfs_ioctl_qgroup_assign_args args = {};
    args.assign = assign;
    args.src = child;
    args.dst = parent;
    // 0 means that the counts are still right. Above 0 they need a rescan, which is started but
    // not waited for; assign_to_all() takes both as a new membership.
    if (TRY(change(fd, BTRFS_IOC_QGROUP_ASSIGN, &args)) == 0)
        return 0;
    (void) btrfs_quota_scan_start(fd); // the numbers aren't right any more
    return 1;
}

int btrfs_qgroup_assign(int fd, uint64_t child, uint64_t parent) {
    return assign_or_unassign(fd, true, child, parent);
}
int btrfs_qgroup_unassign(int fd, uint64_t child, uint64_t parent) {
    return assign_or_unassign(fd, false, child, parent);
}

// Collects the groups that qgroupid is directly in and returns how many. Telling parents by their
// greater number works because the level is in the top bits: 1/256 is greater than 0/300. Without
// a quota tree the count is 0. The block passes to the caller, who frees it.
int btrfs_qgroup_find_parents(int fd, uint64_t qgroupid, uint64_t **ret) {
    check(ret);
    TRY(use_own_subvolume(fd, &qgroupid));
    OwnedBlock<uint64_t> parents;
    size_t count = 0;
    const int r = btrfs_search(fd, BTRFS_QUOTA_TREE_OBJECTID, qgroupid, BTRFS_QGROUP_RELATION_KEY, BTRFS_ANY,
                               [&](const BtrfsItem &item) {
                                   // Relations stand there in both directions; parents have the greater
                                   // number.
                                   if (item.object != qgroupid || item.type != BTRFS_QGROUP_RELATION_KEY ||
                                       item.offset < item.object)
                                       return 0;
                                   return greedy_append(*InOut(parents), count, item.offset) ? 0 : -ENOMEM;
                               });
    if (r < 0 && r != -ENOENT)
        return r;
    *ret = parents.release();
    return static_cast<int>(count);
}

int btrfs_qgroup_destroy_recursive(int fd, uint64_t qgroupid) {
    OwnedBlock<uint64_t> parents;
    const int n = TRY(btrfs_qgroup_find_parents(fd, qgroupid, Out(parents)));
    for (int i = 0; i < n; i++) {
        // The group leaves a parent before that parent is destroyed. If 0/256 is in 1/256 and
        // 1/300, it leaves both, but just 1/256 goes with it, as its id is the same. A parent that
        // can't be destroyed, say because others are still in it, doesn't stop the rest.
        TRY(btrfs_qgroup_unassign(fd, qgroupid, parents[i]));
        if (id_of(parents[i]) == id_of(qgroupid))
            (void) btrfs_qgroup_destroy_recursive(fd, parents[i]);
    }
    return btrfs_qgroup_destroy(fd, qgroupid);
}

// ---- Subvolumes with all that is below them ----

int btrfs_subvol_find_subtree_qgroup(int fd, uint64_t subvol_id, uint64_t *ret) {
    check(ret);
    TRY(use_own_subvolume(fd, &subvol_id));
    if (level_of(subvol_id) != 0)
        return -EINVAL;
    OwnedBlock<uint64_t> parents;
    const int n = TRY(btrfs_qgroup_find_parents(fd, subvol_id, Out(parents)));
    uint64_t lowest = UINT64_MAX;
    // Among parents with the subvolume's own id the smallest number is the lowest level: of 1/256
    // and 3/256 the first is taken. Without one the subvolume's own group is the answer, so
    // callers have a usable number either way.
    for (int i = 0; i < n; i++)
        if (id_of(parents[i]) == subvol_id)
            lowest = std::min(lowest, parents[i]);
    *ret = lowest == UINT64_MAX ? subvol_id : lowest;
    return lowest != UINT64_MAX;
}

int btrfs_subvol_get_subtree_quota_fd(int fd, uint64_t subvol_id, BtrfsQuotaInfo *ret) {
    uint64_t qgroupid;
    TRY(btrfs_subvol_find_subtree_qgroup(fd, subvol_id, &qgroupid));
    return btrfs_qgroup_get_quota_fd(fd, qgroupid, ret);
}

int btrfs_subvol_get_subtree_quota(const char *path, uint64_t subvol_id, BtrfsQuotaInfo *ret) {
    return on_path(path, [&](int fd) { return btrfs_subvol_get_subtree_quota_fd(fd, subvol_id, ret); });
}

int btrfs_subvol_set_subtree_quota_limit_fd(int fd, uint64_t subvol_id, uint64_t referenced_max) {
    uint64_t qgroupid;
    TRY(btrfs_subvol_find_subtree_qgroup(fd, subvol_id, &qgroupid));
    return btrfs_qgroup_set_limit_fd(fd, qgroupid, referenced_max);
}

int btrfs_subvol_set_subtree_quota_limit(const char *path, uint64_t subvol_id, uint64_t referenced_max) {
    return on_path(
        path, [&](int fd) { return btrfs_subvol_set_subtree_quota_limit_fd(fd, subvol_id, referenced_max); });
}

int copy_subtree_quota_limits(int fd, uint64_t old_subvol_id, uint64_t new_subvol_id) {
    TRY(btrfs_qgroup_copy_limits(fd, old_subvol_id, new_subvol_id));
    uint64_t old_group, new_group;
    // Both must have a subtree group. Otherwise a limit for a whole tree would land on a single
    // subvolume, or the other way round.
    if (TRY(btrfs_subvol_find_subtree_qgroup(fd, old_subvol_id, &old_group)) == 0 ||
        TRY(btrfs_subvol_find_subtree_qgroup(fd, new_subvol_id, &new_group)) == 0)
        return 0;
    return btrfs_qgroup_copy_limits(fd, old_group, new_group);
}

// 1 when it is new.
static int assign_to_all(int fd, uint64_t qgroupid, const uint64_t *parents, int n) {
    bool changed = false;
    for (int i = 0; i < n; i++) {
        const int r = btrfs_qgroup_assign(fd, qgroupid, parents[i]);
        // A membership that was there already is fine but no change. A failure leaves earlier ones
        // in place.
        if (r < 0 && r != -EEXIST)
            return r;
        changed = changed || r >= 0;
    }
    return changed;
}

// A group between the subvolume and the groups of the one above it.
static int insert_group(int fd, uint64_t subvol_id, const uint64_t *parents, int n) {
    constexpr uint64_t LEVEL_BELOW_NONE = 255;
    // Without parents the minimum stays 256 and the new group gets level 255, which leaves room
    // for further groups below it.
    uint64_t level = LEVEL_BELOW_NONE + 1, qgroupid;
    for (int i = 0; i < n; i++)
        level = std::min(level, level_of(parents[i]));
    // Below a parent of level 1 there is just level 0, and those groups are the subvolumes' own.
    if (level < 2) // there is no room between
        return -EBUSY;
    TRY(btrfs_qgroupid_make(level - 1, subvol_id, &qgroupid));
    int r = btrfs_qgroup_create(fd, qgroupid);
    if (r < 0 && r != -EEXIST)
        return r;
    // Just a group made here is taken away again after a failure; one found in place stays.
    const bool created = r >= 0;
    const int above = assign_to_all(fd, qgroupid, parents, n);
    const int below = above < 0 ? above : assign_to_all(fd, subvol_id, &qgroupid, 1);
    if (below < 0) {
        if (created)
            (void) btrfs_qgroup_destroy_recursive(fd, qgroupid);
        return below;
    }
    return created || above > 0 || below > 0;
}

int btrfs_subvol_auto_qgroup_fd(int fd, uint64_t subvol_id, bool insert_intermediary_qgroup) {
    OwnedFd reopened;
    // A descriptor opened with O_PATH can't be used for ioctls. If a new one was needed, reopened
    // holds it until the return.
    fd = TRY(fd_reopen_condition(fd, O_RDONLY | O_CLOEXEC, O_PATH, Out(reopened)));
    // fd must be the top of a subvolume here: for a mere directory in one, the number would be
    // that of the subvolume around it.
    if (subvol_id == 0) {
        if (TRY(btrfs_is_subvol_at(fd, "")) == 0)
            return -ENOTTY;
        TRY(btrfs_subvol_get_id_fd(fd, &subvol_id));
    }
    OwnedBlock<uint64_t> groups;
    if (TRY(btrfs_qgroup_find_parents(fd, subvol_id, Out(groups))) > 0)
        return 0; // somebody has chosen already
    uint64_t parent;
    const int r = btrfs_subvol_get_parent(fd, subvol_id, &parent);
    // -ENXIO: there is no subvolume above, so there are no groups to take over.
    if (r < 0 && r != -ENXIO)
        return r;
    const int n = r < 0 ? 0 : TRY(btrfs_qgroup_find_parents(fd, parent, Out(groups)));
    // Say subvolume 257 lies in 256, whose tree is counted by 255/256. With an intermediary group
    // 257 joins 254/257 and that joins 255/256; without, 257 joins 255/256 directly.
    return insert_intermediary_qgroup ? insert_group(fd, subvol_id, groups.get(), n)
                                      : assign_to_all(fd, subvol_id, groups.get(), n);
}

int btrfs_subvol_auto_qgroup(const char *path, uint64_t subvol_id, bool insert_intermediary_qgroup) {
    // O_DIRECTORY takes the place of the default O_NOFOLLOW, so a link at the end of the path is
    // followed here.
    return on_path(
        path, [&](int fd) { return btrfs_subvol_auto_qgroup_fd(fd, subvol_id, insert_intermediary_qgroup); },
        O_DIRECTORY);
}
