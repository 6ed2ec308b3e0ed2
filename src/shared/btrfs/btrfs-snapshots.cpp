#include "shared/btrfs/btrfs-snapshots.h"

#include "basic/files/file-opening.h"
#include "basic/files/inode-flags.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/subvolumes.h"
#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "shared/btrfs/btrfs-quota-groups.h"
#include "shared/btrfs/btrfs-subvolumes.h"
#include "shared/btrfs/btrfs-trees.h"
#include "shared/files/tree-removal.h"

#include <algorithm>
#include <linux/fs.h>
#include <sys/file.h>
#include <unistd.h>

constexpr int OPEN_DIRECTORY = O_RDONLY | O_CLOEXEC | O_NOCTTY | O_DIRECTORY;

int btrfs_validate_subvolume_name(const char *name) {
    if (!filename_is_valid(name))
        return -EINVAL;
    return strlen(name) > BTRFS_SUBVOL_NAME_MAX ? -E2BIG : 0;
}

// ---- Subvolumes inside of subvolumes ----

struct NestedSubvolume {
    uint64_t id;
    const char *directory, *name; // relative to the top of the outer one; the directory may be ""
};

// Calls the function for each subvolume that lies directly in the given one.
static int each_nested(int fd, uint64_t subvol_id, auto function) {
    return btrfs_search(fd, BTRFS_ROOT_TREE_OBJECTID, BTRFS_ANY_SUBVOLUME, BTRFS_ROOT_BACKREF_KEY, subvol_id,
                        [&](const BtrfsItem &item) {
        if (item.type != BTRFS_ROOT_BACKREF_KEY || item.offset != subvol_id)
            return 0;
        const auto reference = item.read<struct btrfs_root_ref>(0);
        if (item.size < sizeof reference || reference.name_len > item.size - sizeof reference)
            return -EBADMSG;
        const OwnedString name(TRY_NEW(static_cast<char *>(memdup_suffix0(item.data + sizeof reference, reference.name_len))));
        struct btrfs_ioctl_ino_lookup_args directory = {};
        directory.treeid = subvol_id;
        directory.objectid = reference.dirid;
        if (ioctl(fd, BTRFS_IOC_INO_LOOKUP, &directory) < 0)
            return -errno;
        return function(NestedSubvolume{item.object, directory.name, name.get()});
    });
}

static int open_directory_in(int fd, const char *directory) {
    return xopenat(fd, directory, OPEN_DIRECTORY | O_NOFOLLOW, {}, 0);
}

// ---- Snapshots ----

static int lock_subvolume(int dir_fd, const char *name, bool plain_directory) {
    OwnedFd fd(TRY(xopenat_lock(dir_fd, name, OPEN_DIRECTORY | O_NOFOLLOW, {}, 0, LOCK_TYPE_BSD, LOCK_EX)));
    if (!plain_directory && TRY(btrfs_is_subvol_at(fd.get(), "")) == 0)
        return -EEXIST; // somebody put something else into its place
    return fd.release();
}

// Lets the new subvolume count where the old one did.
static int join_quota_groups(int old_fd, uint64_t old_id, int dir_fd, const char *name, uint64_t new_id) {
    OwnedBlock<uint64_t> groups, groups_above;
    const int n = TRY(btrfs_qgroup_find_parents(old_fd, old_id, Out(groups)));
    uint64_t above;
    const int r = btrfs_subvol_get_parent(old_fd, old_id, &above);
    if (r < 0 && r != -ENXIO)
        return r;
    const int n_above = r < 0 ? 0 : TRY(btrfs_qgroup_find_parents(old_fd, above, Out(groups_above)));
    bool own_group = false, shares = false;
    for (int i = 0; i < n && !own_group; i++) {
        uint64_t id;
        btrfs_qgroupid_split(groups[i], nullptr, &id);
        own_group = id == old_id;
        shares = shares || std::find(groups_above.get(), groups_above.get() + n_above, groups[i]) != groups_above.get() + n_above;
    }
    if (!own_group && !shares)
        return 0;
    const OwnedFd fd(TRY(open_directory_in(dir_fd, name)));
    return btrfs_subvol_auto_qgroup_fd(fd.get(), new_id, own_group);
}

static int snapshot(int old_fd, int dir_fd, const char *name, uint64_t old_id, BtrfsSnapshotFlags flags);

// The snapshot holds an empty directory where a subvolume was.
static int snapshot_nested(int old_fd, int new_fd, const NestedSubvolume &nested, BtrfsSnapshotFlags flags) {
    const OwnedString path(TRY_NEW(path_join(nested.directory, nested.name)));
    const OwnedFd child(TRY(open_directory_in(old_fd, path.get()))),
        directory(TRY(open_directory_in(new_fd, nested.directory)));
    if (unlinkat(directory.get(), nested.name, AT_REMOVEDIR) < 0)
        return -errno;
    return snapshot(child.get(), directory.get(), nested.name, nested.id, flags);
}

static int snapshot_all_nested(int old_fd, uint64_t old_id, int dir_fd, const char *name, uint64_t new_id,
                               BtrfsSnapshotFlags flags) {
    OwnedFd snapshot_fd;
    const bool read_only = flags & BTRFS_SNAPSHOT_READ_ONLY;
    return each_nested(old_fd, old_id, [&](const NestedSubvolume &nested) {
        if (nested.id == new_id) // it was made within its own source
            return 0;
        if (!snapshot_fd)
            snapshot_fd.reset(TRY(open_directory_in(dir_fd, name)));
        if (read_only)
            TRY(btrfs_subvol_set_read_only_at(snapshot_fd.get(), "", false));
        const int r = snapshot_nested(old_fd, snapshot_fd.get(), nested, flags);
        const int closed = read_only ? btrfs_subvol_set_read_only_at(snapshot_fd.get(), "", true) : 0;
        return r < 0 ? r : closed;
    });
}

static int snapshot(int old_fd, int dir_fd, const char *name, uint64_t old_id, BtrfsSnapshotFlags flags) {
    struct btrfs_ioctl_vol_args_v2 args = {};
    args.fd = old_fd;
    args.flags = flags & BTRFS_SNAPSHOT_READ_ONLY ? BTRFS_SUBVOL_RDONLY : 0;
    TRY(btrfs_validate_subvolume_name(name));
    strcpy(args.name, name);
    if (ioctl(dir_fd, BTRFS_IOC_SNAP_CREATE_V2, &args) < 0)
        return -errno;
    OwnedFd locked;
    if (flags & BTRFS_SNAPSHOT_LOCK_BSD)
        locked.reset(TRY(lock_subvolume(dir_fd, name, false)));

    if (flags & (BTRFS_SNAPSHOT_RECURSIVE | BTRFS_SNAPSHOT_QUOTA)) {
        uint64_t new_id;
        if (old_id == 0)
            TRY(btrfs_subvol_get_id_fd(old_fd, &old_id));
        TRY(btrfs_subvol_get_id(dir_fd, name, &new_id));
        if (flags & BTRFS_SNAPSHOT_QUOTA)
            (void) join_quota_groups(old_fd, old_id, dir_fd, name, new_id);
        if (flags & BTRFS_SNAPSHOT_RECURSIVE)
            TRY(snapshot_all_nested(old_fd, old_id, dir_fd, name, new_id,
                                    flags & ~(BTRFS_SNAPSHOT_FALLBACK_COPY | BTRFS_SNAPSHOT_LOCK_BSD)));
        if (flags & BTRFS_SNAPSHOT_QUOTA)
            (void) copy_subtree_quota_limits(old_fd, old_id, new_id);
    }
    return locked ? locked.release() : 0;
}

// ---- Copies of ordinary directories ----

static int copy_into(int old_fd, int dir_fd, const char *name, BtrfsSnapshotFlags flags, bool plain_directory,
                     copy_progress_path_t progress_path, copy_progress_bytes_t progress_bytes, void *userdata) {
    const CopyFlags copy_flags = COPY_REFLINK | COPY_SAME_MOUNT | COPY_MERGE_EMPTY | COPY_HARDLINKS | COPY_ALL_XATTRS |
                                 (flags & BTRFS_SNAPSHOT_SIGINT ? COPY_SIGINT : CopyFlags{}) |
                                 (flags & BTRFS_SNAPSHOT_SIGTERM ? COPY_SIGTERM : CopyFlags{});
    TRY(copy_directory_at_full(old_fd, nullptr, dir_fd, name, copy_flags, progress_path, progress_bytes, userdata));
    if (!(flags & BTRFS_SNAPSHOT_READ_ONLY))
        return 0;
    if (!plain_directory)
        return btrfs_subvol_set_read_only_at(dir_fd, name, true);
    if (flags & BTRFS_SNAPSHOT_FALLBACK_IMMUTABLE)
        (void) chattr_full(dir_fd, name, FS_IMMUTABLE_FL, FS_IMMUTABLE_FL, nullptr, nullptr, {});
    return 0;
}

int btrfs_subvol_snapshot_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to, BtrfsSnapshotFlags flags,
                                  copy_progress_path_t progress_path, copy_progress_bytes_t progress_bytes,
                                  void *userdata) {
    const OwnedFd source(TRY(xopenat(dir_fdf, from, OPEN_DIRECTORY, {}, 0)));
    OwnedString name;
    const OwnedFd target(TRY(chase_and_openat(dir_fdt, to, CHASE_PARENT | CHASE_EXTRACT_FILENAME, O_CLOEXEC, Out(name))));
    TRY(btrfs_validate_subvolume_name(name.get()));
    if (TRY(btrfs_is_subvol_at(source.get(), "")) > 0)
        return snapshot(source.get(), target.get(), name.get(), 0, flags);
    if (!(flags & BTRFS_SNAPSHOT_FALLBACK_COPY))
        return -EISDIR;

    int r = btrfs_subvol_make(target.get(), name.get());
    const bool plain_directory = ERRNO_IS_NOT_SUPPORTED(r) && flags & BTRFS_SNAPSHOT_FALLBACK_DIRECTORY;
    if (plain_directory)
        r = mkdirat(target.get(), name.get(), 0755) < 0 ? -errno : 0;
    TRY(r);
    OwnedFd locked;
    if (flags & BTRFS_SNAPSHOT_LOCK_BSD)
        locked.reset(TRY(lock_subvolume(target.get(), name.get(), plain_directory)));
    r = copy_into(source.get(), target.get(), name.get(), flags, plain_directory, progress_path, progress_bytes, userdata);
    if (r < 0) {
        (void) rm_rf_at(target.get(), name.get(), REMOVE_TOP | REMOVE_ON_DISK | REMOVE_SUBVOLUMES);
        return r;
    }
    return locked ? locked.release() : 0;
}

// ---- Removal ----

static int destroy(int dir_fd, const char *name) {
    struct btrfs_ioctl_vol_args args = {};
    if (strlen(name) >= sizeof args.name)
        return -E2BIG;
    strcpy(args.name, name);
    return ioctl(dir_fd, BTRFS_IOC_SNAP_DESTROY, &args) < 0 ? -errno : 0;
}

static int remove_subvolume(int dir_fd, const char *name, BtrfsRemoveFlags flags) {
    const OwnedFd fd(TRY(open_directory_in(dir_fd, name)));
    if (TRY(btrfs_is_subvol_at(fd.get(), "")) == 0)
        return -ENOTTY;
    uint64_t id;
    TRY(btrfs_subvol_get_id_fd(fd.get(), &id));
    int r = destroy(dir_fd, name);
    if (r == -ENOTEMPTY && flags & BTRFS_REMOVE_RECURSIVE) {
        TRY(btrfs_subvol_set_read_only_at(fd.get(), "", false));
        TRY(each_nested(fd.get(), id, [&](const NestedSubvolume &nested) {
            const OwnedFd directory(TRY(open_directory_in(fd.get(), nested.directory)));
            return remove_subvolume(directory.get(), nested.name, flags);
        }));
        r = destroy(dir_fd, name);
    }
    TRY(r);
    (void) btrfs_qgroup_destroy_recursive(dir_fd, id);
    return 0;
}

int btrfs_subvol_remove_at(int dir_fd, const char *path, BtrfsRemoveFlags flags) {
    OwnedString name;
    const OwnedFd parent(TRY(chase_and_openat(dir_fd, path, CHASE_PARENT | CHASE_EXTRACT_FILENAME, O_CLOEXEC, Out(name))));
    TRY(btrfs_validate_subvolume_name(name.get()));
    struct stat status;
    if (fstat(parent.get(), &status) < 0)
        return -errno;
    return S_ISDIR(status.st_mode) ? remove_subvolume(parent.get(), name.get(), flags) : -EINVAL;
}
