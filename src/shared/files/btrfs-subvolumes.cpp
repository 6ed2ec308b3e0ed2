/*
 * Answers questions about btrfs subvolumes and the device below them, with stat() for the cheap
 * test and ioctls for the rest. A subvolume is recognised by the inode number of its top directory
 * together with the type of the file system. Lookups go from a descriptor to a tree identifier and
 * from there, through btrfs_search(), to the records of the root tree, where a visitor takes the
 * first match and ends the search. The two functions on search keys move btrfs_search() from one
 * batch of items to the next. Failures come back as negative errno values.
 */
#include "shared/files/btrfs-subvolumes.h"

#include "basic/files/file-kinds.h"
#include "basic/files/file-opening.h"
#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "shared/files/btrfs-trees.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

// ---- Searches ----

bool btrfs_ioctl_search_args_inc(struct btrfs_ioctl_search_args *args) {
    // The three fields count like the digits of one number, the offset being the lowest: behind
    // (256, 132, UINT64_MAX) comes (256, 133, 0), and behind (5, 255, UINT64_MAX) comes (6, 0, 0).
    // The type carries over at UINT8_MAX although its field is wider, since a key on disk has one
    // byte for it.
    auto &key = args->key;
    if (key.min_offset < UINT64_MAX) {
        key.min_offset++;
    } else if (key.min_type < UINT8_MAX) {
        key.min_type++;
        key.min_offset = 0;
    } else if (key.min_objectid < UINT64_MAX) {
        key.min_objectid++;
        key.min_type = 0;
        key.min_offset = 0;
    } else {
        return false;
    }
    return true;
}

int btrfs_ioctl_search_args_compare(const struct btrfs_ioctl_search_args *args) {
    const auto &key = args->key;
    const auto order = [](uint64_t a, uint64_t b) { return a < b ? -1 : a > b; };
    // A later field decides only between equal earlier ones, as in the trees' own order. This is
    // why types outside the wanted range can turn up in a search over several objects.
    if (const int r = order(key.min_objectid, key.max_objectid))
        return r;
    if (const int r = order(key.min_type, key.max_type))
        return r;
    return order(key.min_offset, key.max_offset);
}

// ---- Subvolumes ----

bool is_btrfs(int fd) { return is_fs_type_at(fd, "", BTRFS_SUPER_MAGIC) > 0; }

static bool is_top_of_subvolume(const struct stat &status) {
    // The inode number alone proves nothing, as other file systems hand out 256 too; callers need
    // the type of the file system or an ioctl that fails elsewhere.
    return S_ISDIR(status.st_mode) && status.st_ino == BTRFS_SUBVOLUME_INODE;
}

int btrfs_is_subvol_at(int dir_fd, const char *path) {
    struct stat status;
    if (fstatat(dir_fd, path ? path : "", &status, is_empty(path) ? AT_EMPTY_PATH : 0) < 0)
        return -errno;
    // A failed look at the file system's type counts as "no subvolume" here, while a failed
    // fstatat() above is reported.
    return is_top_of_subvolume(status) && is_fs_type_at(dir_fd, path, BTRFS_SUPER_MAGIC) > 0;
}

static int get_flags(int fd, uint64_t *ret) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    // Refused before the ioctl, so that an ordinary file or directory inside a subvolume gives
    // -EINVAL.
    if (!is_top_of_subvolume(status))
        return -EINVAL;
    return ioctl(fd, BTRFS_IOC_SUBVOL_GETFLAGS, ret) < 0 ? -errno : 0;
}

int btrfs_subvol_get_read_only_fd(int fd) {
    uint64_t flags;
    TRY(get_flags(fd, &flags));
    return !!(flags & BTRFS_SUBVOL_RDONLY);
}

int btrfs_subvol_set_read_only_at(int dir_fd, const char *path, bool b) {
    const OwnedFd fd(TRY(xopenat(dir_fd, path, O_RDONLY | O_CLOEXEC | O_NOCTTY | O_DIRECTORY, {}, 0)));
    uint64_t flags;
    TRY(get_flags(fd.get(), &flags));
    // The other flags are kept as they were read. When the bit already has the wanted value, the
    // second ioctl is left out and the result is 0.
    const uint64_t wanted = b ? flags | BTRFS_SUBVOL_RDONLY : flags & ~uint64_t{BTRFS_SUBVOL_RDONLY};
    return wanted == flags || ioctl(fd.get(), BTRFS_IOC_SUBVOL_SETFLAGS, &wanted) >= 0 ? 0 : -errno;
}

int btrfs_subvol_get_id_fd(int fd, uint64_t *ret) {
    check(ret);
    if (!is_btrfs(fd))
        return -ENOTTY;
    struct btrfs_ioctl_ino_lookup_args args = {};
    // The tree identifier stays 0 in the request, which asks the kernel for the tree that the
    // descriptor lies in; it writes the answer into the same field.
    args.objectid = BTRFS_FIRST_FREE_OBJECTID;
    if (ioctl(fd, BTRFS_IOC_INO_LOOKUP, &args) < 0)
        return -errno;
    *ret = args.treeid;
    return 0;
}

int btrfs_subvol_get_id(int dir_fd, const char *path, uint64_t *ret) {
    // O_NONBLOCK keeps a FIFO without a writer from holding up the call, and O_NOFOLLOW makes a
    // symbolic link at the end of the path fail.
    const OwnedFd fd(openat(dir_fd, path, O_RDONLY | O_NOCTTY | O_NONBLOCK | O_CLOEXEC | O_NOFOLLOW));
    return fd ? btrfs_subvol_get_id_fd(fd.get(), ret) : -errno;
}

int btrfs_subvol_get_info_fd(int fd, uint64_t subvol_id, BtrfsSubvolInfo *ret) {
    check(ret);
    if (subvol_id == 0)
        TRY(btrfs_subvol_get_id_fd(fd, &subvol_id));
    else if (!is_btrfs(fd))
        return -ENOTTY;
    // Records of old kernels end before the time.
    constexpr size_t FLAGS = offsetof(struct btrfs_root_item, flags),
                     UUID = offsetof(struct btrfs_root_item, uuid),
                     PARENT = offsetof(struct btrfs_root_item, parent_uuid),
                     TIME = offsetof(struct btrfs_root_item, otime);
    const int found = TRY(btrfs_search(
        fd, BTRFS_ROOT_TREE_OBJECTID, subvol_id, BTRFS_ROOT_ITEM_KEY, BTRFS_ANY, [&](const BtrfsItem &item) {
            // A record that is too short is passed over, not read as zeros, so if no longer one
            // follows the result is -ENODATA and *ret stays untouched.
            if (item.object != subvol_id || item.type != BTRFS_ROOT_ITEM_KEY ||
                item.size < TIME + sizeof(struct btrfs_timespec))
                return 0;
            // Seconds and nanoseconds become microseconds, rounded down: 2 s and 1500 ns give
            // 2000001.
            const auto time = item.read<struct btrfs_timespec>(TIME);
            *ret = {
                .subvol_id = subvol_id,
                .otime = time.sec * USEC_PER_SEC + time.nsec / NSEC_PER_USEC,
                .uuid = item.read<cv_id128_t>(UUID),
                .parent_uuid = item.read<cv_id128_t>(PARENT),
                .read_only = !!(item.read<uint64_t>(FLAGS) & BTRFS_ROOT_SUBVOL_RDONLY),
            };
            return 1;
        }));
    return found ? 0 : -ENODATA;
}

int btrfs_subvol_get_parent(int fd, uint64_t subvol_id, uint64_t *ret) {
    check(ret);
    if (subvol_id == 0)
        TRY(btrfs_subvol_get_id_fd(fd, &subvol_id));
    else if (!is_btrfs(fd))
        return -ENOTTY;
    // The key of a back reference is (child, type, parent), so the parent is read from the key's
    // offset and the item's data isn't needed. The top subvolume has no such item.
    const int found =
        TRY(btrfs_search(fd, BTRFS_ROOT_TREE_OBJECTID, subvol_id, BTRFS_ROOT_BACKREF_KEY, BTRFS_ANY,
                         [&](const BtrfsItem &item) {
                             if (item.object != subvol_id || item.type != BTRFS_ROOT_BACKREF_KEY)
                                 return 0;
                             *ret = item.offset;
                             return 1;
                         }));
    return found ? 0 : -ENXIO;
}

// ---- Devices ----

static int get_only_device(int fd, dev_t *ret) {
    struct btrfs_ioctl_fs_info_args file_system = {};
    if (ioctl(fd, BTRFS_IOC_FS_INFO, &file_system) < 0)
        return -errno;
    // Several devices are no error: the result is 0 with a zeroed device, which callers must tell
    // apart from 1.
    if (file_system.num_devices != 1) {
        *ret = 0;
        return 0;
    }
    // Identifiers aren't packed: after devices were added and removed, the only one left may be
    // number 3, so 1 and 2 are tried and skipped first.
    for (uint64_t id = 1; id <= file_system.max_id; id++) {
        struct btrfs_ioctl_dev_info_args device = {};
        device.devid = id;
        if (ioctl(fd, BTRFS_IOC_DEV_INFO, &device) < 0) {
            if (errno == ENODEV) // it was taken out
                continue;
            return -errno;
        }
        const char *path = reinterpret_cast<const char *>(device.path);
        if (path_equal(path, "/dev/root"))
            return -EUCLEAN;
        struct stat status;
        if (stat(path, &status) < 0)
            return -errno;
        if (!S_ISBLK(status.st_mode))
            return -ENOTBLK;
        // Major number 0 belongs to devices without hardware or driver of their own, so it names
        // no usable block device.
        if (major(status.st_rdev) == 0)
            return -ENODEV;
        *ret = status.st_rdev;
        return 1;
    }
    return -ENODEV;
}

int btrfs_get_block_device_at(int dir_fd, const char *path, dev_t *ret) {
    check(ret);
    // Elsewhere nothing is opened: a watchdog in the folder of devices would start to run.
    if (TRY(is_fs_type_at(dir_fd, path, BTRFS_SUPER_MAGIC)) == 0)
        return -ENOTTY;
    const OwnedFd fd(TRY(xopenat(dir_fd, path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, {}, 0)));
    return get_only_device(fd.get(), ret);
}

int btrfs_forget_device(const char *path) {
    check(path);
    struct btrfs_ioctl_vol_args args = {};
    // A name as long as the field is refused too, as strcpy() below also writes the closing zero
    // byte.
    if (strlen(path) >= sizeof args.name)
        return -E2BIG;
    strcpy(args.name, path);
    const OwnedFd control(open("/dev/btrfs-control", O_RDWR | O_CLOEXEC));
    return control && ioctl(control.get(), BTRFS_IOC_FORGET_DEV, &args) >= 0 ? 0 : -errno;
}

int btrfs_defrag_fd(int fd) {
    // The ioctl would also accept a directory and then work on the tree's metadata; without an
    // argument it takes the whole file.
    TRY(fd_verify_regular(fd));
    return ioctl(fd, BTRFS_IOC_DEFRAG, nullptr) < 0 ? -errno : 0;
}

int btrfs_defrag(const char *path) {
    const OwnedFd fd(open(path, O_RDWR | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW));
    return fd ? btrfs_defrag_fd(fd.get()) : -errno;
}
