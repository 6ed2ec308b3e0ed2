/*
 * Finds the number of the block device behind an open file or a path, then walks sysfs to tell
 * whether that storage is encrypted. A device counts as encrypted if it is a crypt mapping itself,
 * or if it is stacked on other devices and each of those is encrypted. A file system without a
 * single device of its own gives number 0 and is answered as not encrypted.
 */
#include "shared/images/block-devices.h"

#include "basic/files/directory-entries.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <linux/btrfs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

static constexpr unsigned MAX_STACKED_DEVICES = 10;

int get_block_device_fd(int fd, dev_t *ret) {
    check(fd >= 0 && ret);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    // Major 0 marks file systems without a device number of their own, such as tmpfs: 8:1 is
    // returned at once, while 0:40 goes on to the btrfs query.
    if (major(status.st_dev) != 0) {
        *ret = status.st_dev;
        return 1;
    }
    // btrfs reports a device number of its own for each subvolume.
    const int r = btrfs_get_block_device_at(fd, "", ret);
    if (r != -ENOTTY)
        return r;
    *ret = 0;
    return 0;
}

int get_block_device(const char *path, dev_t *ret) {
    check(path);
    const OwnedFd fd(open(path, O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    return fd ? get_block_device_fd(fd.get(), ret) : -errno;
}

// The depth ends the recursion: it starts at 10, so an eleventh level of stacking fails with
// -EINVAL.
static int device_is_encrypted(const char *directory, unsigned depth_left) {
    if (depth_left == 0)
        return -EINVAL;
    OwnedString kind;
    const int r = read_one_line_file(TRY_NEW(path_join(directory, "dm/uuid")).get(), Out(kind));
    // Devices that aren't mapped have no dm/uuid, so -ENOENT only means looking further down.
    if (r < 0 && r != -ENOENT)
        return r;
    if (kind && startswith(kind.get(), "CRYPT-"))
        return 1;

    const OwnedString below = TRY_NEW(path_join(directory, "slaves"));
    const OwnedDirectory devices(opendir(below.get()));
    if (!devices)
        return errno == ENOENT ? 0 : -errno;
    // A device with nothing below it keeps this 0, and a single plain device among several is
    // enough for 0.
    int encrypted = 0;
    for (;;) {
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
    return TRY(get_block_device_fd(fd, &device)) > 0 ? device_number_is_encrypted(device) : 0;
}

int path_is_encrypted(const char *path) {
    dev_t device;
    return TRY(get_block_device(path, &device)) > 0 ? device_number_is_encrypted(device) : 0;
}
