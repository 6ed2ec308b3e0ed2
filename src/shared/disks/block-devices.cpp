/*
 * Finds the block devices behind files, paths and device numbers, and follows them down: from a
 * partition to its whole disk, and from a stacked device, such as one of device mapper, to what
 * lies beneath. One part works on device numbers with stat and sysfs, another on cv_device
 * records, and block_get_originating leads from numbers to records and back. Several results have
 * three cases: negative for an error, and 0 or 1 for two outcomes that callers tell apart. The
 * encryption test at the end walks the whole stack in sysfs.
 */
#include "shared/disks/block-devices.h"

#include "basic/files/device-paths.h"
#include "basic/files/directory-entries.h"
#include "basic/files/file-identity.h"
#include "basic/files/line-reading.h"
#include "basic/files/link-targets.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-names.h"
#include "libcorvane/cv-device/device.h"
#include "shared/files/btrfs-subvolumes.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

// Bounds the recursion of device_is_encrypted. A deeper stack is an error, not a "no".
static constexpr unsigned MAX_STACKED_DEVICES = 10;

// ---- Of files ----

int get_block_device_fd(int fd, dev_t *ret) {
    check(fd >= 0 && ret);
    struct stat status;
    TRY(fd_stat_cached(fd, &status));
    // Major number 0 marks file systems without a device of their own, such as tmpfs. The result
    // is 1 with a device, and 0 with the number 0 when there is none.
    if (major(status.st_dev) != 0) {
        *ret = status.st_dev;
        return 1;
    }
    // btrfs reports a device number of its own for each subvolume.
    const int r = btrfs_get_block_device_at(fd, "", ret);
    // -ENOTTY is taken as "not btrfs" and ends in the plain answer that there is no device.
    // Anything else, errors included, is passed on.
    if (r != -ENOTTY)
        return r;
    *ret = 0;
    return 0;
}

// Whatever lies there, a FIFO or a device too, is only looked at. Links are refused.
static int open_place(const char *path) {
    check(path);
    OwnedFd fd(open(path, O_PATH | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!fd)
        return -errno;
    TRY(fd_stat_cached(fd.get(), &status));
    // With O_PATH, O_NOFOLLOW opens a link itself instead of failing, so links have to be refused
    // here. This concerns the last component of the path; links before it are followed.
    return S_ISLNK(status.st_mode) ? -ELOOP : fd.release();
}

int get_block_device(const char *path, dev_t *ret) {
    const OwnedFd fd(TRY(open_place(path)));
    return get_block_device_fd(fd.get(), ret);
}

int get_block_device_harder_fd(int fd, dev_t *ret) {
    dev_t device;
    const int found = TRY(get_block_device_fd(fd, &device));
    if (found > 0) {
        // Goes one level down, for example from an encrypted volume dm-0 to the partition sda2. An
        // ordinary partition has nothing beneath it and gives an error here, so errors are only
        // logged and the device found first remains the answer.
        const int r = block_get_originating(device, &device);
        if (r < 0)
            log_debug_errno(r, "Failed to chase block device, ignoring: %m");
    }
    *ret = device;
    return found;
}

int get_block_device_harder(const char *path, dev_t *ret) {
    const OwnedFd fd(TRY(open_place(path)));
    return get_block_device_harder_fd(fd.get(), ret);
}

// ---- The root ----

// 1 where the root file system was replaced by one in memory, and a link tells of the real one.
static int get_replaced_root(int level, dev_t *ret) {
    OwnedString target;
    int r = readlink_malloc("/run/corvane/volatile-root", Out(target));
    // The usual case: the root wasn't replaced, and blockdev_get_root goes on to look at the
    // mounted file systems.
    if (r == -ENOENT)
        return 0;
    if (r < 0)
        return log_full_errno(level, r, "Failed to read symlink /run/corvane/volatile-root: %m");
    mode_t mode;
    r = device_path_parse_major_minor(target.get(), &mode, ret);
    if (r < 0)
        return log_full_errno(level, r, "Failed to parse major/minor device node: %m");
    return S_ISBLK(mode)
               ? 1
               : log_full_errno(level, synthetic_errno(ENOTBLK), "Volatile root device is of wrong type.");
}

// Asks in order: the link for a replaced root, then "/", then "/usr", which may be on a disk while
// the root is in memory. The first device found wins. An error ends the search at once, and only
// "no device" leads to the next place.
int blockdev_get_root(int level, dev_t *ret) {
    dev_t device = 0;
    int found = TRY(get_replaced_root(level, &device));
    constexpr struct {
        const char *path, *name, *file_system;
    } places[] = {{"/", "root file system", "root file system"}, {"/usr", "/usr", "/usr/ file system"}};
    for (const auto &[path, name, file_system] : places) {
        if (found > 0)
            break;
        found = get_block_device_harder(path, &device);
        if (found == -EUCLEAN)
            return log_full_errno(
                level, found,
                "File system behind %s is reported by btrfs to be backed by pseudo-device /dev/root, "
                "which is not a valid userspace accessible device node. "
                "Cannot determine correct backing block device.",
                name);
        if (found < 0)
            return log_full_errno(level, found, "Failed to determine block device of %s: %m", file_system);
    }
    if (found == 0)
        log_debug("Neither root nor /usr/ file system are on a (single) block device.");
    // The caller may pass NULL to learn merely whether there is a device. Without one, the number
    // is 0.
    if (ret)
        *ret = found > 0 ? device : 0;
    return found;
}

// ---- Whole disks ----

static int exists_in_sysfs(dev_t d, const char *entry) {
    const OwnedString path = TRY_NEW(format_text("/sys/dev/block/%u:%u%s", major(d), minor(d), entry));
    return access(path.get(), F_OK) < 0 ? -errno : 0;
}

// Returns 0 if the device is a whole disk already and 1 if it is a partition, whose disk is then
// stored.
int block_get_whole_disk(dev_t d, dev_t *ret) {
    check(ret);
    if (major(d) == 0)
        return -ENODEV;
    // In sysfs a whole disk has a "queue" directory, while a partition has a "partition" file
    // instead. Only the absence of "queue" leads on to the partition case; other errors are
    // returned.
    const int whole = exists_in_sysfs(d, "/queue");
    if (whole != -ENOENT) {
        *ret = d;
        return whole;
    }
    TRY(exists_in_sysfs(d, "/partition"));
    // /sys/dev/block/8:1 is a link to the partition's directory, which lies inside that of its
    // disk. The kernel resolves the link before the "..", so the path reaches the disk's "dev"
    // file, which reads "8:0".
    const OwnedString path = TRY_NEW(format_text("/sys/dev/block/%u:%u/../dev", major(d), minor(d)));
    OwnedString number;
    dev_t disk;
    TRY(read_one_line_file(path.get(), Out(number)));
    TRY(parse_devnum(number.get(), &disk));
    TRY(exists_in_sysfs(disk, "/queue"));
    *ret = disk;
    return 1;
}

// A device node stands for the device it names (st_rdev). A regular file or directory stands for
// the device it is stored on (st_dev), and only if backing is asked for. Without a device the
// result is -ENOTBLK, where get_block_device_fd returns 0.
static int fd_get_devnum(int fd, bool backing, dev_t *ret) {
    struct stat status;
    TRY(fd_stat_cached(fd, &status));
    if (S_ISBLK(status.st_mode)) {
        *ret = status.st_rdev;
        return 0;
    }
    if (!backing || !(S_ISREG(status.st_mode) || S_ISDIR(status.st_mode)))
        return -ENOTBLK;
    if (major(status.st_dev) != 0) {
        *ret = status.st_dev;
        return 0;
    }
    const int r = btrfs_get_block_device_at(fd, "", ret);
    return r == -ENOTTY ? -ENOTBLK : r;
}

int fd_get_whole_disk(int fd, bool backing, dev_t *ret) {
    dev_t device;
    TRY(fd_get_devnum(fd, backing, &device));
    return block_get_whole_disk(device, ret);
}

int path_get_whole_disk(const char *path, bool backing, dev_t *ret) {
    // O_PATH doesn't open the device itself, so its driver isn't involved. Unlike in open_place, a
    // link is followed, as with the links below /dev/disk.
    const OwnedFd fd(open(path, O_PATH | O_CLOEXEC));
    return fd ? fd_get_whole_disk(fd.get(), backing, ret) : -errno;
}

// The lock belongs to the returned descriptor and ends when its last duplicate is closed. It is
// taken on the whole disk, so users of different partitions meet at the same lock. Without LOCK_NB
// in the operation, flock waits; O_NONBLOCK concerns the opening alone.
int lock_whole_block_device(dev_t d, int operation) {
    dev_t disk;
    TRY(block_get_whole_disk(d, &disk));
    OwnedFd fd(
        TRY(device_open_from_devnum(S_IFBLK, disk, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, nullptr)));
    return flock(fd.get(), operation) < 0 ? -errno : fd.release();
}

// ---- Records ----

int block_device_is_whole_disk(cv_device *dev) {
    const char *text;
    TRY(cv_device_get_subsystem(dev, &text));
    if (!streq(text, "block"))
        return -ENOTBLK;
    TRY(cv_device_get_devtype(dev, &text));
    return streq(text, "disk");
}

// The result is borrowed: it is the given record or its parent, and no reference is taken. A
// caller that keeps it longer than the given record needs a reference of its own.
int block_device_get_whole_disk(cv_device *dev, cv_device **ret) {
    check(ret);
    if (TRY(block_device_is_whole_disk(dev)) == 0) {
        const int r = cv_device_get_parent(dev, &dev);
        if (r < 0)
            return r == -ENOENT ? -ENODEV : r;
        if (TRY(block_device_is_whole_disk(dev)) == 0)
            return -ENXIO;
    }
    *ret = dev;
    return 0;
}

// Looks at the devices listed in "slaves". If they are sda2 and sda3, the first one listed is
// returned, as both are on sda; sda2 and sdb1 give -ENOTUNIQ. Entries whose disk can't be
// determined are skipped, and -ENOENT means that none was left.
int block_device_get_originating(cv_device *dev, cv_device **ret) {
    check(ret);
    OwnedDevice first;
    dev_t first_disk = 0;
    const char *place;
    for (cv_device *child = cv_device_get_child_first(dev, &place); child;
         child = cv_device_get_child_next(dev, &place)) {
        cv_device *disk;
        dev_t number;
        if (!path_startswith(place, "slaves") || block_device_get_whole_disk(child, &disk) < 0 ||
            cv_device_get_devnum(disk, &number) < 0)
            continue;
        // Data and its hashes may be two partitions of one disk.
        if (first && number != first_disk)
            return -ENOTUNIQ;
        if (!first)
            first.reset(cv_device_ref(child));
        first_disk = number;
    }
    if (!first)
        return -ENOENT;
    *ret = first.release();
    return 1;
}

int block_get_originating(dev_t d, dev_t *ret) {
    check(ret);
    OwnedDevice device, below;
    TRY(cv_device_new_from_devnum(Out(device), 'b', d));
    TRY(block_device_get_originating(device.get(), Out(below)));
    return cv_device_get_devnum(below.get(), ret);
}

// The steps have a fixed order: down to the device beneath first, then to its whole disk. For a
// file on dm-0 above nvme0n1p2, all three flags together give nvme0n1.
int block_device_new_from_fd(int fd, BlockDeviceLookupFlags flags, cv_device **ret) {
    check(ret);
    dev_t number;
    TRY(fd_get_devnum(fd, flags & BLOCK_DEVICE_LOOKUP_BACKING, &number));
    OwnedDevice device;
    TRY(cv_device_new_from_devnum(Out(device), 'b', number));
    cv_device *disk;
    if (flags & BLOCK_DEVICE_LOOKUP_ORIGINATING) {
        OwnedDevice below;
        // The search for the device beneath starts from the whole device, so a partition is
        // replaced by its disk for that. If nothing lies beneath, the original device is kept,
        // partition or not.
        TRY(block_device_get_whole_disk(device.get(), &disk));
        const int r = block_device_get_originating(disk, Out(below));
        if (r < 0 && r != -ENOENT)
            return r;
        if (r > 0)
            device = static_cast<OwnedDevice &&>(below);
    }
    if (flags & BLOCK_DEVICE_LOOKUP_WHOLE_DISK) {
        // The disk may be a parent that lives only as long as the device, which is freed on
        // return. The reference taken next keeps it for the caller.
        TRY(block_device_get_whole_disk(device.get(), &disk));
        *ret = cv_device_ref(disk);
    } else {
        *ret = device.release();
    }
    return 0;
}

int block_device_new_from_path(const char *path, BlockDeviceLookupFlags flags, cv_device **ret) {
    const OwnedFd fd(open(path, O_PATH | O_CLOEXEC));
    return fd ? block_device_new_from_fd(fd.get(), flags, ret) : -errno;
}

// ---- Properties ----

int blockdev_get_sector_size(int fd, uint32_t *ret) {
    check(ret);
    int size = 0;
    if (ioctl(fd, BLKSSZGET, &size) < 0)
        return -errno;
    if (size <= 0)
        return log_debug_errno(synthetic_errno(EIO), "Block device reported invalid sector size %i.", size);
    *ret = static_cast<uint32_t>(size);
    return 0;
}

// Returns 1 if the device itself is encrypted or if everything directly beneath it is, by the same
// test. A RAID over two encrypted volumes counts; one with an encrypted and a plain member
// doesn't.
static int device_is_encrypted(const char *directory, unsigned depth_left) {
    if (depth_left == 0)
        return -EINVAL;
    OwnedString kind;
    // Only device mapper's devices have this file, so its absence just leads on to what lies
    // beneath.
    const int r = read_one_line_file(TRY_NEW(path_join(directory, "dm/uuid")).get(), Out(kind));
    if (r < 0 && r != -ENOENT)
        return r;
    // Devices that only check their data come from the same library.
    if (kind && startswith(kind.get(), "CRYPT-") && !startswith(kind.get(), "CRYPT-VERITY-") &&
        !startswith(kind.get(), "CRYPT-INTEGRITY-"))
        return 1;

    const OwnedString below = TRY_NEW(path_join(directory, "slaves"));
    const OwnedDirectory devices(opendir(below.get()));
    // A partition has no "slaves" directory. It is the bottom of the stack, and nothing on the way
    // encrypted the data.
    if (!devices)
        return errno == ENOENT ? 0 : -errno;
    int encrypted = 0;
    for (;;) {
        // readdir returns NULL both at the end and on an error, and only errno tells them apart.
        // It is reset in each round because the recursion may have left a value in it. An empty
        // directory leaves the result at 0.
        errno = 0;
        const struct dirent *entry = readdir_no_dot(devices.get());
        if (!entry)
            return errno > 0 ? -errno : encrypted;
        const OwnedString device = TRY_NEW(path_join(below.get(), entry->d_name));
        encrypted = TRY(device_is_encrypted(device.get(), depth_left - 1));
        if (!encrypted)
            return 0;
    }
}

static int device_number_is_encrypted(dev_t device) {
    const OwnedString directory = TRY_NEW(format_text("/sys/dev/block/%u:%u", major(device), minor(device)));
    return device_is_encrypted(directory.get(), MAX_STACKED_DEVICES);
}

int fd_is_encrypted(int fd) {
    dev_t device;
    // Starts from the uppermost device, not from what get_block_device_harder_fd gives, which
    // could already lie below the encryption. Files without a block device, as on tmpfs, count as
    // not encrypted.
    return TRY(get_block_device_fd(fd, &device)) > 0 ? device_number_is_encrypted(device) : 0;
}

int path_is_encrypted(const char *path) {
    dev_t device;
    return TRY(get_block_device(path, &device)) > 0 ? device_number_is_encrypted(device) : 0;
}
