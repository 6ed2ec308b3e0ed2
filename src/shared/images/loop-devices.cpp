#include "shared/images/loop-devices.h"

#include "basic/files/device-paths.h"
#include "basic/files/line-reading.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-names.h"
#include "libcorvane/cv-device/device.h"
#include "shared/disks/block-devices.h"
#include "shared/disks/disk-partitions.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <linux/loop.h>
#include <string.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

constexpr int OPEN_NODE = O_CLOEXEC | O_NONBLOCK | O_NOCTTY;

// ---- Locks: they live on an opening of their own, so that they can change without the device ----

int loop_open_lock_fd(int fd, int operation) {
    check((operation & ~LOCK_NB) == LOCK_SH || (operation & ~LOCK_NB) == LOCK_EX);
    OwnedFd lock(TRY(fd_reopen(fd, O_RDONLY | OPEN_NODE)));
    return flock(lock.get(), operation) < 0 ? -errno : lock.release();
}

int loop_device_flock(LoopDevice *loop, int operation) {
    check(loop);
    if ((operation & ~LOCK_NB) == LOCK_UN) {
        loop->lock_fd = safe_close(loop->lock_fd);
        return 0;
    }
    if (loop->lock_fd >= 0)
        return flock(loop->lock_fd, operation) < 0 ? -errno : 0;
    loop->lock_fd = TRY(loop_open_lock_fd(loop->fd, operation));
    return 0;
}

// ---- Devices that are there already ----

int loop_device_open(cv_device *dev, int open_flags, int lock_op, LoopDevice **ret) {
    check(dev && ret);
    OwnedFd fd(TRY(cv_device_open(dev, open_flags | OPEN_NODE))), lock;
    if ((lock_op & ~LOCK_NB) != LOCK_UN)
        lock.reset(TRY(loop_open_lock_fd(fd.get(), lock_op)));
    LoopDevice device = {
        .n_ref = 1,
        .fd = -EBADF,
        .lock_fd = -EBADF,
        .nr = -1,
        .relinquished = true,
        .uevent_seqnum_before_attach = UINT64_MAX,
        .time_before_attach = USEC_INFINITY,
    };
    struct loop_info64 info;
    const char *node, *backing_file = nullptr;
    if (ioctl(fd.get(), LOOP_GET_STATUS64, &info) >= 0) {
        device.nr = static_cast<int>(info.lo_number);
        device.backing_devno = info.lo_device;
        device.backing_inode = info.lo_inode;
        (void) cv_device_get_sysattr_value(dev, "loop/backing_file", &backing_file);
    }
    const int r = fd_get_diskseq(fd.get(), &device.diskseq);
    if (r < 0 && r != -EOPNOTSUPP)
        return r;
    TRY(blockdev_get_sector_size(fd.get(), &device.sector_size));
    TRY(cv_device_get_devnum(dev, &device.devno));
    TRY(cv_device_get_devname(dev, &node));
    OwnedString own_node(TRY_NEW(strdup(node))),
        own_file(backing_file ? TRY_NEW(strdup(backing_file)) : nullptr);
    LoopDevice *d = TRY_NEW(make_object(static_cast<LoopDevice &&>(device)));
    d->fd = fd.release();
    d->lock_fd = lock.release();
    d->node = own_node.release();
    d->backing_file = own_file.release();
    d->dev = cv_device_ref(dev);
    *ret = d;
    return 0;
}

int loop_device_open_from_fd(int fd, int open_flags, int lock_op, LoopDevice **ret) {
    OwnedDevice device;
    TRY(block_device_new_from_fd(fd, {}, Out(device)));
    return loop_device_open(device.get(), open_flags, lock_op, ret);
}

int loop_device_open_from_path(const char *path, int open_flags, int lock_op, LoopDevice **ret) {
    OwnedDevice device;
    TRY(block_device_new_from_path(path, {}, Out(device)));
    return loop_device_open(device.get(), open_flags, lock_op, ret);
}

// ---- The end ----

// False: others still use it. The kernel detaches it after the last of them.
static bool detach(LoopDevice *d) {
    if (flock(d->fd, LOCK_EX | LOCK_NB) >= 0) { // else somebody is about to open its partitions
        const int r = block_device_remove_all_partitions(d->dev, d->fd);
        if (r < 0)
            log_debug_errno(r, "Failed to remove partitions of loopback block device, ignoring: %m");
    }
    if (ioctl(d->fd, LOOP_CLR_FD) < 0)
        log_debug_errno(errno, "Failed to clear loop device, ignoring: %m");
    struct loop_info64 info;
    return ioctl(d->fd, LOOP_GET_STATUS64, &info) < 0;
}

// Others, such as the device manager, may still look at the device for a moment.
static void remove_number(int control, const LoopDevice *d) {
    constexpr unsigned ATTEMPTS_MAX = 38;
    usec_t wait = 5 * USEC_PER_MSEC;
    for (unsigned attempt = 0; ioctl(control, LOOP_CTL_REMOVE, d->nr) < 0;) {
        if (errno != EBUSY || ++attempt > ATTEMPTS_MAX) {
            log_debug_errno(errno, "Failed to remove device %s: %m", or_none(d->node));
            return;
        }
        if (attempt % 5 == 0) {
            log_debug("Device is still busy after %u attempts…", attempt);
            wait *= 2;
        }
        (void) flock(control, LOCK_UN); // others need it to attach theirs
        (void) usleep(static_cast<useconds_t>(wait));
        (void) flock(control, LOCK_EX);
    }
}

static void detach_and_remove(LoopDevice *d) {
    const OwnedFd control(open("/dev/loop-control", O_RDWR | OPEN_NODE));
    if (!control)
        log_debug_errno(errno,
                        "Failed to open loop control device, cannot remove loop device '%s', ignoring: %m",
                        or_none(d->node));
    else if (flock(control.get(), LOCK_EX) < 0)
        log_debug_errno(errno, "Failed to lock loop control device, ignoring: %m");
    const bool is_free = detach(d);
    safe_close(d->fd);
    if (control && is_free)
        remove_number(control.get(), d);
}

LoopDevice *loop_device_ref(LoopDevice *loop) {
    if (loop)
        loop->n_ref++;
    return loop;
}

LoopDevice *loop_device_unref(LoopDevice *loop) {
    if (!loop)
        return nullptr;
    check(loop->n_ref > 0);
    if (--loop->n_ref > 0)
        return nullptr;

    safe_close(loop->lock_fd);
    if (loop->fd >= 0 && fsync(loop->fd) < 0)
        log_debug_errno(errno, "Failed to sync loop block device, ignoring: %m");
    if (loop->nr >= 0 && !loop->relinquished)
        detach_and_remove(loop);
    else
        safe_close(loop->fd);
    free(loop->node);
    cv_device_unref(loop->dev);
    free(loop->backing_file);
    free(loop);
    return nullptr;
}

void loop_device_relinquish(LoopDevice *loop) { loop->relinquished = true; }
void loop_device_unrelinquish(LoopDevice *loop) { loop->relinquished = false; }

// ---- Changes ----

int loop_device_sync(LoopDevice *loop) { return fsync(loop->fd) < 0 ? -errno : 0; }

// The function changes the settings and returns whether it did.
static int change_settings(LoopDevice *loop, auto change) {
    struct loop_info64 info;
    if (ioctl(loop->fd, LOOP_GET_STATUS64, &info) < 0)
        return -errno;
    if (!change(info))
        return 0;
    return ioctl(loop->fd, LOOP_SET_STATUS64, &info) < 0 ? -errno : 1;
}

int loop_device_set_autoclear(LoopDevice *loop, bool autoclear) {
    return change_settings(loop, [&](struct loop_info64 &info) {
        const bool changes = autoclear != !!(info.lo_flags & LO_FLAGS_AUTOCLEAR);
        info.lo_flags ^= changes ? LO_FLAGS_AUTOCLEAR : 0;
        return changes;
    });
}

int loop_device_set_filename(LoopDevice *loop, const char *name) {
    char wanted[LO_NAME_SIZE] = "";
    if (name && strlen(name) >= sizeof wanted)
        return -ENOBUFS;
    strcpy(wanted, or_empty(name));
    return change_settings(loop, [&](struct loop_info64 &info) {
        const bool changes =
            strncmp(reinterpret_cast<const char *>(info.lo_file_name), wanted, sizeof wanted) != 0;
        memcpy(info.lo_file_name, wanted, sizeof wanted);
        return changes;
    });
}

// A fact about the device, as the kernel shows it.
static int read_fact(dev_t devno, const char *name, OwnedString *ret) {
    const OwnedString path =
        TRY_NEW(format_text("/sys/dev/block/%u:%u/%s", major(devno), minor(devno), name));
    return read_one_line_file(path.get(), Out(*ret));
}

static int resize_partition(int fd, uint64_t offset, uint64_t size) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    check(S_ISBLK(status.st_mode));
    OwnedString text;
    int number;
    uint64_t present_offset, present_size;
    dev_t disk;
    const int r = read_fact(status.st_rdev, "partition", &text);
    if (r < 0)
        return r == -ENOENT ? -ENOTTY : r;
    TRY(safe_atoi(text.get(), &number));
    TRY(read_fact(status.st_rdev, "start", &text));
    TRY(safe_atollu(text.get(), &present_offset));
    constexpr uint64_t SECTOR = 512;
    if (present_offset > UINT64_MAX / SECTOR || ioctl(fd, BLKGETSIZE64, &present_size) < 0)
        return -EINVAL;
    present_offset *= SECTOR;
    offset = offset == UINT64_MAX ? present_offset : offset;
    size = size == UINT64_MAX ? present_size : size;
    if (offset == present_offset && size == present_size)
        return 0;
    TRY(read_fact(status.st_rdev, "../dev", &text));
    TRY(parse_devnum(text.get(), &disk));
    const OwnedFd whole(TRY(device_open_from_devnum(S_IFBLK, disk, O_RDWR | OPEN_NODE, nullptr)));
    return block_device_resize_partition(whole.get(), number, offset, size);
}

int loop_device_refresh_size(LoopDevice *loop, uint64_t offset, uint64_t size) {
    check(loop && loop->fd >= 0);
    if (loop->nr < 0)
        return resize_partition(loop->fd, offset, size);
    const int r = change_settings(loop, [&](struct loop_info64 &info) {
        const uint64_t new_offset = offset == UINT64_MAX ? info.lo_offset : offset,
                       new_size = size == UINT64_MAX ? info.lo_sizelimit : size;
        const bool changes = new_offset != info.lo_offset || new_size != info.lo_sizelimit;
        info.lo_offset = new_offset;
        info.lo_sizelimit = new_size;
        return changes;
    });
    return r < 0 ? r : 0;
}
