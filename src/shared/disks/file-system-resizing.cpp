/*
 * Changes the size of a file system while it stays mounted. resize_fs() gets the magic number from
 * fstatfs(), finds the row of the type in a table of ext4, btrfs and xfs, and calls the function
 * of that row, which asks the kernel through an ioctl. The size travels by pointer: it goes in as
 * the wish and comes back rounded down to whole blocks. fs_grow() takes the size of the block
 * device as the wish and tells only the debug log how it went.
 */
#include "shared/disks/file-system-resizing.h"

#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <inttypes.h>
#include <linux/btrfs.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <stdio.h>
#include <sys/ioctl.h>

// ---- What the types can do ----

// Each rounds the size down to whole blocks, asks the kernel for it and leaves it there.
using Resize = int(int fd, uint64_t block_size, uint64_t *size);

static int resize_ext4(int fd, uint64_t block_size, uint64_t *size) {
    uint64_t blocks = *size / block_size;
    // Ext4 takes the new total as a 64-bit count of blocks, not of bytes.
    constexpr unsigned long RESIZE = _IOW('f', 16, uint64_t);
    if (ioctl(fd, RESIZE, &blocks) < 0)
        return -errno;
    *size = blocks * block_size;
    return 0;
}

static int resize_btrfs(int fd, uint64_t block_size, uint64_t *size) {
    struct btrfs_ioctl_vol_args args = {};
    *size -= *size % block_size;
    // Btrfs reads the size as text. Without a plus or minus in front it is the new total in bytes,
    // not a change.
    snprintf(args.name, sizeof args.name, "%" PRIu64, *size);
    return ioctl(fd, BTRFS_IOC_RESIZE, &args) < 0 ? -errno : 0;
}

static int resize_xfs(int fd, uint64_t, uint64_t *size) {
    // Only the needed fields have names of their own; the others keep them at the offsets where
    // the kernel writes them. The block size comes from here too, so the parameter for it stays
    // unnamed.
    struct {
        uint32_t block_size, unused[6], max_inode_percent, more[20];
    } geometry = {};
    struct {
        uint64_t blocks;
        uint32_t max_inode_percent;
    } growth = {};
    // The size of the structure is part of the ioctl number, so a field more or less would make a
    // different request.
    static_assert(sizeof geometry == 112 && sizeof growth == 16);
    constexpr unsigned long GEOMETRY = _IOR('X', 124, geometry), GROW = _IOW('X', 110, growth);
    if (ioctl(fd, GEOMETRY, &geometry) < 0)
        return -errno;
    // Growing sets the share of inodes as well, so the present one is handed back to keep it.
    growth = {*size / geometry.block_size, geometry.max_inode_percent};
    if (ioctl(fd, GROW, &growth) < 0)
        return -errno;
    *size = growth.blocks * geometry.block_size;
    return 0;
}

constexpr uint64_t MEGABYTE = 1024 * 1024;

static constexpr struct ResizableType {
    const char *name;
    __fsword_t magic;
    uint64_t min_size;
    bool shrinks;
    Resize *resize;
} types[] = {
    {"ext4", EXT4_SUPER_MAGIC, 1 * MEGABYTE, false, resize_ext4},
    {"btrfs", BTRFS_SUPER_MAGIC, 256 * MEGABYTE, true, resize_btrfs},
    {"xfs", XFS_SUPER_MAGIC, 300 * MEGABYTE, false, resize_xfs},
};

static const ResizableType *find_type(__fsword_t magic) {
    for (const ResizableType &type : types)
        if (type.magic == magic)
            return &type;
    return nullptr;
}

uint64_t minimal_size_by_fs_magic(__fsword_t magic) {
    const ResizableType *type = find_type(magic);
    return type ? type->min_size : UINT64_MAX;
}

uint64_t minimal_size_by_fs_name(const char *name) {
    for (const ResizableType &type : types)
        if (streq(type.name, name))
            return type.min_size;
    return UINT64_MAX;
}

bool fs_can_online_shrink_and_grow(__fsword_t magic) {
    const ResizableType *type = find_type(magic);
    return type && type->shrinks;
}

int resize_fs(int fd, uint64_t size, uint64_t *ret_size) {
    if (size == 0 || size == UINT64_MAX)
        return -ERANGE;
    struct statfs status;
    if (fstatfs(fd, &status) < 0)
        return -errno;
    const ResizableType *type = find_type(status.f_type);
    if (!type)
        return -EOPNOTSUPP;
    if (size < type->min_size)
        return -ERANGE;
    // For example, 10000000 bytes with blocks of 4096 are 2441 whole blocks, so the size becomes
    // 9998336.
    TRY(type->resize(fd, static_cast<uint64_t>(status.f_bsize), &size));
    if (ret_size)
        *ret_size = size;
    return 0;
}

// ---- Growing ----

static int get_device_size(const char *node, uint64_t *ret) {
    const OwnedFd fd(open(node, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    if (!fd)
        return log_debug_errno(errno, "Failed to open node device %s: %m", node);
    // Anything but a block device fails here, and fs_grow() then leaves the file system as it is.
    return ioctl(fd.get(), BLKGETSIZE64, ret) < 0
               ? log_debug_errno(errno, "Failed to get block device size of %s: %m", node)
               : 0;
}

// The result is the descriptor to use. A newly opened one belongs to `opened`, which has to
// outlive that use. The kernel refuses ioctls on O_PATH descriptors, so such a one can't be used
// as it is.
static int open_mount(int mount_fd, const char *mount_path, OwnedFd *opened) {
    if (mount_fd < 0) {
        opened->reset(open(mount_path, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        return *opened ? opened->get()
                       : log_debug_errno(errno, "Failed to open mounted file system %s: %m", mount_path);
    }
    const int r =
        fd_reopen_condition(mount_fd, O_RDONLY | O_DIRECTORY | O_CLOEXEC, O_PATH | O_DIRECTORY, Out(*opened));
    return r < 0 ? log_debug_errno(r, "Failed to reopen mount node: %m") : r;
}

void fs_grow(const char *node_path, int mount_fd, const char *mount_path) {
    check(node_path && (mount_fd >= 0 || mount_path));
    uint64_t size, new_size;
    OwnedFd opened;
    if (get_device_size(node_path, &size) < 0 || (mount_fd = open_mount(mount_fd, mount_path, &opened)) < 0)
        return;

    const char *name = mount_path ? mount_path : node_path;
    log_debug("Resizing \"%s\" to %" PRIu64 " bytes...", name, size);
    const int r = resize_fs(mount_fd, size, &new_size);
    if (r < 0)
        log_debug_errno(r, "Failed to resize \"%s\" to %" PRIu64 " bytes: %m", name, size);
    else if (new_size == size)
        log_debug("Successfully resized \"%s\" to %s bytes.", name, format_bytes(new_size).text);
    else
        log_debug("Successfully resized \"%s\" to %s bytes (%" PRIu64 " bytes lost due to blocksize).", name,
                  format_bytes(new_size).text, size - new_size);
}
