// Finds a free loop device and attaches a file to it, while others do the same. A writable file has one
// device: the kernel would take two of them for different disks, and two mounts of one file system destroy
// it.
#include "basic/files/file-kinds.h"
#include "basic/files/file-opening.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/random/random-source.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/disks/block-devices.h"
#include "shared/files/data-descriptors.h"
#include "shared/images/image-probing.h"
#include "shared/images/loop-configuration.h"

#include <fcntl.h>
#include <linux/loop.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

// Also used for paths whose kind isn't known yet: without O_NONBLOCK opening a FIFO could wait for
// its other end, and without O_NOCTTY a terminal could become the controlling one.
constexpr int OPEN_NODE = O_CLOEXEC | O_NONBLOCK | O_NOCTTY;

namespace {

// The file to attach. fd is the descriptor to use: at first the caller's, which isn't closed here,
// and after a change of mode the one that reopened owns.
struct BackingFile {
    OwnedFd reopened; // when the caller's descriptor has the wrong mode
    int fd;
    int open_flags;

    int set_direct(bool direct) {
        const int flags = fcntl(fd, F_GETFL);
        if (flags < 0)
            return -errno;
        if (!!(flags & O_DIRECT) == direct)
            return 0;
        // Opening the file anew leaves the flags of the caller's descriptor as they are.
        const int anew = fd_reopen(fd, open_flags | O_CLOEXEC | O_NONBLOCK | (direct ? O_DIRECT : 0));
        if (anew < 0)
            return direct ? anew
                          : log_debug_errno(anew, "Failed to reopen file descriptor without O_DIRECT: %m");
        // This closes the descriptor of an earlier change, so a copy of fd kept elsewhere, as in a
        // loop_config, has to be set again.
        reopened.reset(anew);
        fd = anew;
        return 0;
    }
};

} // namespace

// Errors that may pass with time, with another device number or without direct I/O. In
// loop_configure() a device that is bound already gives -EBUSY, removed partitions give -EUCLEAN
// and refused direct I/O gives -ENOANO.
static bool try_again(int error) {
    return error == -ENOENT || error == -ENXIO || error == -ENODEV || error == -EBUSY || error == -EUCLEAN ||
           error == -ENOANO || error == -ETXTBSY;
}

// An opening of the device that has the file already, in the same way. -ENOENT: there is none. -ETXTBSY:
// others write to a part of it, such as a partition that they have mounted.
static int open_attached(const struct stat &file, const struct loop_config &config, int level) {
    // With neither offset nor limit the request covers the whole file, so a writable device on a
    // part of it shares bytes with it.
    const bool overlaps = config.info.lo_offset == 0 && config.info.lo_sizelimit == 0;
    const OwnedDirectory devices(opendir("/sys/block"));
    if (!devices)
        return -errno;
    while (const dirent *entry = readdir(devices.get())) {
        // sysfs has this directory for loop devices with a file attached; other disks and free
        // loop devices are passed over.
        const OwnedString attached = TRY_NEW(path_join(entry->d_name, "loop"));
        if (faccessat(dirfd(devices.get()), attached.get(), F_OK, 0) < 0)
            continue;
        const OwnedString node = TRY_NEW(path_join("/dev", entry->d_name));
        OwnedFd fd(open(node.get(), O_RDONLY | OPEN_NODE));
        struct loop_info64 info;
        uint32_t sector_size;
        // Device and inode number identify the file, whatever path it was attached by. Devices
        // that vanish after the listing are skipped, and so are read-only ones, which don't write
        // to it.
        if (!fd || ioctl(fd.get(), LOOP_GET_STATUS64, &info) < 0 || info.lo_device != file.st_dev ||
            info.lo_inode != file.st_ino || info.lo_flags & LO_FLAGS_READ_ONLY)
            continue;
        // The sector size must match too, since partition tables count in sectors. The open
        // descriptor is handed out because it keeps the kernel from clearing the device
        // automatically before the caller joins it.
        if (info.lo_offset == config.info.lo_offset && info.lo_sizelimit == config.info.lo_sizelimit &&
            blockdev_get_sector_size(fd.get(), &sector_size) >= 0 && sector_size == config.block_size)
            return fd.release();
        if (overlaps)
            return log_full_errno(level, synthetic_errno(ETXTBSY),
                                  "%s gives others a part of the file to write to.", node.get());
    }
    return -ENOENT;
}

// Whoever holds its lock is about to check or mount it, and is waited for as long as for a free device: it
// may be the caller himself.
static int join_attached(int fd, const struct stat &file, int lock_op, const struct loop_config &config,
                         LoopDevice **ret) {
    OwnedLoopDevice d;
    // The lock is tried without waiting. A caller who would have waited gets -EBUSY, which leads
    // to another attempt; one who passed LOCK_NB gets -EWOULDBLOCK, which ends the attempts.
    const int r = loop_device_open_from_fd(fd, O_RDWR, lock_op | LOCK_NB, Out(d));
    if (r == -EWOULDBLOCK && !(lock_op & LOCK_NB))
        return -EBUSY;
    TRY(r);
    struct loop_info64 info;
    if (ioctl(d->fd, LOOP_GET_STATUS64, &info) < 0 || info.lo_device != file.st_dev ||
        info.lo_inode != file.st_ino)
        return -EBUSY; // it was detached meanwhile
    // Asks whether partition scanning is wanted but off. With autoclear as 4 and scanning as 8, a
    // request of 12 against a device with 4 gives 12 & ~4 & 8 = 8, so it is switched on; against
    // 12 it gives 0. The rest of info was read from the device and goes back unchanged.
    if (config.info.lo_flags & ~info.lo_flags & LO_FLAGS_PARTSCAN) {
        info.lo_flags |= LO_FLAGS_PARTSCAN;
        if (ioctl(d->fd, LOOP_SET_STATUS64, &info) < 0)
            return -errno;
    }
    *ret = d.release();
    return 0;
}

static int attach_or_join(int control, BackingFile *file, const struct stat &status, int lock_op,
                          struct loop_config *config, int level, LoopDevice **ret) {
    // Only one at a time looks for the file, asks for a number and takes it.
    if (flock(control, LOCK_EX) < 0)
        return -errno;
    const OnExit unlock([&] { (void) flock(control, LOCK_UN); });
    // Who only reads would keep the file system of the others in use: people copy, check and enlarge the
    // image once those have ended.
    if (!(config->info.lo_flags & LO_FLAGS_READ_ONLY)) {
        // On failure the OwnedFd holds the negative error, which is how -ENOENT is told from the
        // others below.
        const OwnedFd attached(open_attached(status, *config, level));
        if (attached) {
            (void) flock(control, LOCK_UN);
            // The control lock is given up by now, and unlocking once more on return changes
            // nothing.
            return join_attached(attached.get(), status, lock_op, *config, ret);
        }
        if (attached.get() != -ENOENT)
            return attached.get();
    }
    // The kernel names a free number but doesn't reserve it. A program that doesn't take the lock
    // can be quicker; loop_configure() then finds the device bound and returns -EBUSY.
    const int nr = ioctl(control, LOOP_CTL_GET_FREE);
    if (nr < 0)
        return -errno;
    // Set on each attempt, since set_direct() may have replaced the descriptor after the last one.
    config->fd = static_cast<uint32_t>(file->fd);
    return loop_configure(nr, file->open_flags, lock_op, *config, ret);
}

static int attach_patiently(BackingFile *file, const struct stat &status, int lock_op,
                            struct loop_config *config, LoopDevice **ret) {
    const OwnedFd control(open("/dev/loop-control", O_RDWR | OPEN_NODE));
    if (!control)
        return -errno;
    // step limits the number of attempts and also stretches the pauses. An overlap may still pass,
    // so it is a warning on the last attempt only.
    for (uint64_t step = FIRST_STEP;; step += FIRST_STEP) {
        const int r = attach_or_join(control.get(), file, status, lock_op, config,
                                     step < LAST_STEP ? LOG_DEBUG : LOG_WARNING, ret);
        // Others may keep their partition mounted for long, so with LOCK_NB an overlap is reported
        // at once, while the other passing errors are still tried again.
        if (!try_again(r) || (r == -ETXTBSY && lock_op & LOCK_NB))
            return r;
        // Whatever the last error was, the caller sees -EBUSY.
        if (step >= LAST_STEP)
            return -EBUSY;
        // Clearing the flag lets the next attempt go through the cache, and keeps this from
        // happening twice.
        if (r == -ENOANO && config->info.lo_flags & LO_FLAGS_DIRECT_IO) {
            config->info.lo_flags &= ~static_cast<uint32_t>(LO_FLAGS_DIRECT_IO);
            TRY(file->set_direct(false));
        }
        // Chance keeps rivals from meeting again in step, and the bound grows: at a step of
        // 640,000 it is 640,000 / 64 + 10,000 = 20,000 microseconds.
        const usec_t pause = random_u64_range(step / 64 + 10'000);
        char text[FORMAT_TIMESPAN_MAX];
        log_debug("Trying again after %s.", format_timespan(text, sizeof text, pause, USEC_PER_MSEC));
        (void) usleep(static_cast<useconds_t>(pause));
    }
}

// A size of 0 becomes 512, UINT32_MAX asks for the size to be found out, and other values stay as
// given.
static int find_sector_size(int fd, const struct stat &status, bool direct, uint32_t *size) {
    if (*size == 0)
        *size = 512;
    if (*size != UINT32_MAX)
        return 0;
    if (S_ISBLK(status.st_mode))
        return blockdev_get_sector_size(fd, size);
    // Through the cache any place can be read.
    const OwnedFd buffered(direct ? TRY(fd_reopen(fd, O_RDONLY | O_CLOEXEC | O_NONBLOCK)) : -EBADF);
    return probe_sector_size(buffered ? buffered.get() : fd, size);
}

static int loop_device_make_internal(const char *path, int fd, int open_flags, uint64_t offset, uint64_t size,
                                     uint32_t sector_size, uint32_t loop_flags, int lock_op,
                                     LoopDevice **ret) {
    check(ret && (open_flags == O_RDWR || open_flags == O_RDONLY));
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    // A whole block device needs no loop device in between and is opened itself; sector size and
    // loop flags play no part then. With an offset or a limit it is attached like a file.
    if (S_ISBLK(status.st_mode) && offset == 0 && (size == 0 || size == UINT64_MAX))
        return loop_device_open_from_fd(fd, open_flags, lock_op, ret);
    if (!S_ISBLK(status.st_mode))
        TRY(stat_verify_regular(&status));
    OwnedString backing_file;
    if (path)
        TRY(path_make_absolute_cwd(path, Out(backing_file)));
    else
        TRY(fd_get_path(fd, Out(backing_file)));
    path_simplify(backing_file.get());

    BackingFile file = {.reopened{}, .fd = fd, .open_flags = open_flags};
    // Failing to turn O_DIRECT on is no reason to stop, since the cache works as well. Failing to
    // turn it off is.
    if (const int r = file.set_direct(loop_flags & LO_FLAGS_DIRECT_IO); r < 0) {
        if (!(loop_flags & LO_FLAGS_DIRECT_IO))
            return r;
        log_debug_errno(
            r, "Failed to enable O_DIRECT for backing file descriptor for loopback device. Continuing "
               "without.");
        loop_flags &= ~static_cast<uint32_t>(LO_FLAGS_DIRECT_IO);
    }
    TRY(find_sector_size(file.fd, status, loop_flags & LO_FLAGS_DIRECT_IO, &sector_size));

    struct loop_config config = {};
    config.block_size = sector_size;
    // Read-only follows from open_flags alone, whatever loop_flags says. Autoclear makes the
    // kernel detach the device when its last user closes it, even if a process dies.
    config.info.lo_flags = (loop_flags & ~static_cast<uint32_t>(LO_FLAGS_READ_ONLY)) | LO_FLAGS_AUTOCLEAR |
                           (open_flags == O_RDONLY ? LO_FLAGS_READ_ONLY : 0);
    config.info.lo_offset = offset;
    // The kernel takes 0 for no limit.
    config.info.lo_sizelimit = size == UINT64_MAX ? 0 : size;
    LoopDevice *d;
    TRY(attach_patiently(&file, status, lock_op, &config, &d));
    free(d->backing_file);
    d->backing_file = backing_file.release();
    d->backing_devno = status.st_dev;
    d->backing_inode = status.st_ino;
    log_debug("Successfully acquired %s, devno=%u:%u, nr=%i, diskseq=%lu", d->node, major(d->devno),
              minor(d->devno), d->nr, d->diskseq);
    *ret = d;
    return 0;
}

// ---- From where the file comes ----

static uint32_t loop_flags_mangle(uint32_t loop_flags) {
    // -ENXIO means that the variable isn't set. Unless it says no, direct I/O is turned on, even
    // for callers who didn't ask for it.
    const int r = getenv_bool("CORVANE_LOOP_DIRECT_IO");
    if (r < 0 && r != -ENXIO)
        log_debug_errno(r, "Failed to parse $CORVANE_LOOP_DIRECT_IO, ignoring: %m");
    return r == 0 ? loop_flags & ~static_cast<uint32_t>(LO_FLAGS_DIRECT_IO) : loop_flags | LO_FLAGS_DIRECT_IO;
}

int loop_device_make(int fd, int open_flags, uint64_t offset, uint64_t size, uint32_t sector_size,
                     uint32_t loop_flags, int lock_op, LoopDevice **ret) {
    return loop_device_make_internal(nullptr, fd, open_flags, offset, size, sector_size,
                                     loop_flags_mangle(loop_flags), lock_op, ret);
}

// Directly where the file system can.
static int open_file(int dir_fd, const char *path, int access_mode, bool *direct) {
    const auto attempt = [&](int more) {
        return xopenat(dir_fd, path, access_mode | OPEN_NODE | more, {}, 0);
    };
    int fd = attempt(*direct ? O_DIRECT : 0);
    if (fd < 0 && *direct) {
        fd = attempt(0);
        *direct = *direct && fd < 0;
    }
    return fd;
}

int loop_device_make_by_path_at(int dir_fd, const char *path, int open_flags, uint32_t sector_size,
                                uint32_t loop_flags, int lock_op, LoopDevice **ret) {
    loop_flags = loop_flags_mangle(loop_flags);
    const bool wants_direct = loop_flags & LO_FLAGS_DIRECT_IO;
    bool direct = wants_direct;
    // A negative open_flags leaves the choice to this function: read-write first, then read-only
    // if permissions or a read-only file system forbid that.
    int access_mode = open_flags < 0 ? O_RDWR : open_flags;
    OwnedFd fd(open_file(dir_fd, path, access_mode, &direct));
    if (!fd) {
        const int error = fd.get();
        if (open_flags >= 0 || !(ERRNO_IS_PRIVILEGE(error) || error == -EROFS))
            return error;
        direct = wants_direct;
        access_mode = O_RDONLY;
        fd.reset(open_file(dir_fd, path, access_mode, &direct));
        // The error is that of the first opening, not of the second.
        if (!fd)
            return error;
    }
    log_debug("Opened '%s' in %s access mode%s, with O_DIRECT %s%s.", or_none(path),
              access_mode == O_RDWR ? "O_RDWR" : "O_RDONLY",
              open_flags < 0 && access_mode == O_RDONLY ? " (O_RDWR was requested but not allowed)" : "",
              direct ? "enabled" : "disabled",
              wants_direct && !direct ? " (O_DIRECT was requested but not supported)" : "");
    // A path relative to another directory would be completed with the working directory, so the
    // name is then taken from the descriptor.
    return loop_device_make_internal(dir_fd == AT_FDCWD ? path : nullptr, fd.get(), access_mode, 0, 0,
                                     sector_size, loop_flags, lock_op, ret);
}

int loop_device_make_by_path_memory(const char *path, int open_flags, uint32_t sector_size,
                                    uint32_t loop_flags, int lock_op, LoopDevice **ret) {
    check(path && (open_flags == O_RDWR || open_flags == O_RDONLY));
    // Reading is enough even for a writable device: writes go to the copy, and the file stays as
    // it is.
    const OwnedFd fd(open(path, O_RDONLY | OPEN_NODE));
    struct stat status;
    if (!fd || fstat(fd.get(), &status) < 0)
        return -errno;
    if (!S_ISREG(status.st_mode) && !S_ISBLK(status.st_mode))
        return -EBADF;
    OwnedString name;
    TRY(path_extract_filename(path, Out(name)));
    // This descriptor closes on return; the kernel holds the copy for as long as it is attached.
    const OwnedFd copy(TRY(memfd_clone_fd(fd.get(), name.get(), open_flags | O_CLOEXEC)));
    return loop_device_make_internal(nullptr, copy.get(), open_flags, 0, 0, sector_size,
                                     loop_flags & ~static_cast<uint32_t>(LO_FLAGS_DIRECT_IO), lock_op, ret);
}
