/*
 * Binds a file to the loop device with a given number and describes the result in a record.
 * loop_configure() opens and locks the device, makes sure that it is unbound and has no partitions
 * left, attaches the file and lets make_record() fill in the rest. A file is attached either in
 * one call, whose effect is read back because the kernel may ignore parts of it, or step by step;
 * a flag for the whole process remembers when the first way is of no use. A failure after
 * attaching detaches the file again, and some errors tell the caller that another attempt may
 * succeed.
 */
#include "shared/images/loop-configuration.h"

#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/numbers/number-parse.h"
#include "basic/random/random-source.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-log.h"
#include "libcorvane/cv-device/device.h"
#include "shared/disks/block-devices.h"
#include "shared/disks/disk-partitions.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <string.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <unistd.h>

constexpr int OPEN_NODE = O_CLOEXEC | O_NONBLOCK | O_NOCTTY;

// Set when the kernel shows that it can't configure a device in one call. It never changes back.
static bool configure_unusable = false;

static int get_current_uevent_seqnum(uint64_t *ret) {
    OwnedString text;
    int r = read_one_line_file("/sys/kernel/uevent_seqnum", Out(text));
    if (r < 0)
        return log_debug_errno(r, "Failed to read current uevent sequence number: %m");
    r = safe_atollu(strstrip(text.get()), ret);
    return r < 0 ? log_debug_errno(r, "Failed to parse current uevent sequence number: %s", text.get()) : 0;
}

// -ENOANO: the file can't be used directly, but through the kernel's cache.
static int loop_configure_verify_direct_io(cv_device *dev, int fd, const struct loop_config &config) {
    if (!(config.info.lo_flags & LO_FLAGS_DIRECT_IO))
        return 0;
    struct loop_info64 info;
    if (ioctl(fd, LOOP_GET_STATUS64, &info) < 0)
        return log_device_debug_errno(dev, errno, "Failed to issue LOOP_GET_STATUS64: %m");
    return info.lo_flags & LO_FLAGS_DIRECT_IO
               ? 0
               : log_device_debug_errno(dev, synthetic_errno(ENOANO),
                                        "Could not enable direct IO mode, retrying in buffered IO mode.");
}

// 1: the device is as it was asked for, 0: the kernel ignored something.
static int loop_configure_verify(cv_device *dev, int fd, const struct loop_config &config) {
    // Differences are collected, so that the log names each of them. A query that fails ends the
    // check at once.
    bool usable = true;
    if (config.block_size != 0) {
        uint32_t size;
        TRY(blockdev_get_sector_size(fd, &size));
        if (size != config.block_size) {
            log_device_debug(
                dev, "LOOP_CONFIGURE didn't honour requested block size %u, got %u instead. Ignoring.",
                config.block_size, size);
            usable = false;
        }
    }
    if (config.info.lo_sizelimit != 0) {
        uint64_t size;
        if (ioctl(fd, BLKGETSIZE64, &size) < 0)
            return -errno;
        if (size != config.info.lo_sizelimit) {
            log_device_debug(dev,
                             "LOOP_CONFIGURE is broken, doesn't honour .info.lo_sizelimit. Falling back to "
                             "LOOP_SET_STATUS64.");
            usable = false;
        }
    }
    if (config.info.lo_flags & LO_FLAGS_PARTSCAN && TRY(blockdev_partscan_enabled(fd)) == 0) {
        log_device_debug(dev, "LOOP_CONFIGURE is broken, doesn't honour LO_FLAGS_PARTSCAN. Falling back to "
                              "LOOP_SET_STATUS64.");
        usable = false;
    }
    // Checked last, and as an error: -ENOANO hides differences found above. The next attempt,
    // without direct I/O, finds those again and then gives up the single call.
    TRY(loop_configure_verify_direct_io(dev, fd, config));
    return usable;
}

static int loop_configure_fallback(cv_device *dev, int fd, const struct loop_config &config) {
    struct loop_info64 info = config.info;
    info.lo_flags &= LO_FLAGS_AUTOCLEAR | LO_FLAGS_PARTSCAN; // the others aren't set this way
    // The kernel can answer EAGAIN while data of the device is still cached. The pauses grow: at a
    // step of 640,000 chance adds up to 640,000 / 64 = 10,000 to the fixed 10,000 microseconds, so
    // they last 10 to 20 milliseconds.
    for (uint64_t step = FIRST_STEP; ioctl(fd, LOOP_SET_STATUS64, &info) < 0; step += FIRST_STEP) {
        if (errno != EAGAIN || step >= LAST_STEP)
            return log_device_debug_errno(dev, errno, "Failed to configure loopback block device: %m");
        (void) usleep(static_cast<useconds_t>(random_u64_range(step / 64) + 10'000));
    }
    // LOOP_SET_FD showed the file from its beginning to its end. What was cached in that time
    // belongs to other places once an offset or a limit holds.
    if ((info.lo_offset != 0 || info.lo_sizelimit != 0) && ioctl(fd, BLKFLSBUF, 0) < 0)
        log_device_debug_errno(dev, errno, "Failed to issue BLKFLSBUF ioctl, ignoring: %m");
    if (config.block_size != 0) {
        if (ioctl(fd, LOOP_SET_BLOCK_SIZE, static_cast<unsigned long>(config.block_size)) < 0)
            log_device_debug_errno(dev, errno, "Failed to set sector size, ignoring: %m");
        uint32_t size;
        // The size that is read back decides, not the result of setting it: 512 where 4096 was
        // wanted ends in -EIO, and that isn't tried again.
        const int r = blockdev_get_sector_size(fd, &size);
        if (r < 0)
            return log_device_debug_errno(dev, r, "Failed to read sector size: %m");
        if (size != config.block_size)
            return log_device_debug_errno(
                dev, synthetic_errno(EIO),
                "Sector size of loopback device doesn't match what we requested, refusing.");
    }
    // A refusal isn't returned here, as the check below turns it into -ENOANO.
    if (config.info.lo_flags & LO_FLAGS_DIRECT_IO && ioctl(fd, LOOP_SET_DIRECT_IO, 1UL) < 0)
        log_device_debug_errno(dev, errno, "Failed to enable direct IO mode, ignoring: %m");
    return loop_configure_verify_direct_io(dev, fd, config);
}

namespace {

// The state just before attaching. Device numbers are used again and again, and this helps to tell
// events of this attachment from those of earlier ones.
struct Attachment {
    uint64_t seqnum;
    usec_t time;
};

} // namespace

// Has to run before the call that attaches: a sequence number read later could already include the
// events of the attachment itself.
static int note_attachment(cv_device *dev, Attachment *ret) {
    const int r = get_current_uevent_seqnum(&ret->seqnum);
    if (r < 0)
        return log_device_debug_errno(dev, r, "Failed to get the current uevent seqnum: %m");
    ret->time = now(CLOCK_MONOTONIC);
    return 0;
}

// In one call, or 0 when the kernel has none for it. Detaches after a failure.
static int attach_at_once(cv_device *dev, int fd, const struct loop_config &config, Attachment *ret) {
    TRY(note_attachment(dev, ret));
    if (ioctl(fd, LOOP_CONFIGURE, &config) < 0) {
        // These errors are taken to mean that the kernel lacks the call. Nothing is bound then, so
        // the caller can go on step by step within the same attempt.
        if (errno != EINVAL && !ERRNO_IS_NOT_SUPPORTED(errno))
            return log_device_debug_errno(dev, errno, "ioctl(LOOP_CONFIGURE) failed: %m");
        configure_unusable = true;
        return 0;
    }
    const int usable = loop_configure_verify(dev, fd, config);
    if (usable > 0)
        return 1;
    (void) ioctl(fd, LOOP_CLR_FD);
    // A failed check doesn't rule out the single call: after -ENOANO the next attempt uses it
    // again, without direct I/O.
    if (usable < 0)
        return log_device_debug_errno(
            dev, usable, "Failed to verify if loopback block device is correctly configured: %m");
    configure_unusable = true;
    return -EBUSY; // and the next attempt takes the other way
}

static int attach_step_by_step(cv_device *dev, int fd, const struct loop_config &config, Attachment *ret) {
    // Noted anew, since a single call may have been tried in between.
    TRY(note_attachment(dev, ret));
    if (ioctl(fd, LOOP_SET_FD, static_cast<unsigned long>(config.fd)) < 0)
        return log_device_debug_errno(dev, errno, "ioctl(LOOP_SET_FD) failed: %m");
    // The file is bound from here on, so a failure must detach it, or the number would stay taken.
    const int r = loop_configure_fallback(dev, fd, config);
    if (r < 0)
        (void) ioctl(fd, LOOP_CLR_FD);
    return r;
}

static int make_record(int nr, int fd, int lock_fd, cv_device *dev, int lock_op,
                       const struct loop_config &config, const Attachment &attachment, const char *node,
                       LoopDevice **ret) {
    // Filled in on the stack, so that an early return has nothing to free. The descriptors stay
    // the caller's until this succeeds.
    LoopDevice device = {
        .n_ref = 1,
        .fd = fd,
        .lock_fd = lock_fd,
        .nr = nr,
        .uevent_seqnum_before_attach = attachment.seqnum,
        .time_before_attach = attachment.time,
        .sector_size = config.block_size,
    };
    TRY(cv_device_get_devnum(dev, &device.devno));
    int r = fd_get_diskseq(fd, &device.diskseq);
    // Disk sequence numbers are optional: a kernel without them is no reason to fail.
    if (r < 0 && r != -EOPNOTSUPP)
        return log_device_debug_errno(dev, r, "Failed to get diskseq: %m");
    // Configuring needed the exclusive lock, and a shared one is enough from now on. For LOCK_EX
    // it is kept as it is, and for LOCK_UN it is gone already.
    if ((lock_op & ~LOCK_NB) == LOCK_SH && flock(lock_fd, lock_op) < 0)
        return log_device_debug_errno(dev, errno, "Failed to downgrade lock level: %m");
    // The name is copied before the object is made. No step after that returns an error, so there
    // is no half-filled record to clean up.
    OwnedString own_node(TRY_NEW(strdup(node)));
    LoopDevice *d = TRY_NEW(make_object(static_cast<LoopDevice &&>(device)));
    d->node = own_node.release();
    d->dev = cv_device_ref(dev);
    *ret = d;
    return 0;
}

int loop_configure(int nr, int open_flags, int lock_op, const struct loop_config &config,
                          LoopDevice **ret) {
    const OwnedString node = TRY_NEW(format_text("/dev/loop%i", nr));
    OwnedDevice device;
    int r = cv_device_new_from_devname(Out(device), node.get());
    if (r < 0)
        return log_debug_errno(r, "Failed to create cv_device object for \"%s\": %m", node.get());
    cv_device *dev = device.get();
    dev_t devno;
    r = cv_device_get_devnum(dev, &devno);
    if (r < 0)
        return log_device_debug_errno(dev, r, "Failed to get devnum: %m");
    OwnedFd fd(cv_device_open(dev, open_flags | OPEN_NODE));
    if (!fd)
        return log_device_debug_errno(dev, fd.get(), "Failed to open device: %m");
    // Exclusive whatever lock_op says, so that others who respect the lock don't look at a
    // half-configured device. lock_op takes effect after attaching.
    OwnedFd lock(loop_open_lock_fd(fd.get(), LOCK_EX));
    if (!lock)
        return log_device_debug_errno(dev, lock.get(), "Failed to acquire lock: %m");
    log_device_debug(dev, "Acquired exclusive lock.");

    struct loop_info64 info;
    // Success means that some file is bound; ENXIO is the answer wanted. This has to come before
    // partitions are removed, or those of a device in use would go.
    if (ioctl(fd.get(), LOOP_GET_STATUS64, &info) >= 0)
        return log_device_debug_errno(dev, synthetic_errno(EBUSY),
                                      "The loopback block device is already bound, ignoring.");
    if (errno != ENXIO)
        return log_device_debug_errno(dev, errno,
                                      "Failed to check if the loopback block device is bound: %m");
    r = block_device_remove_all_partitions(dev, fd.get());
    if (r < 0)
        return log_device_debug_errno(dev, r, "Failed to remove partitions on the loopback block device: %m");
    // Partitions left over from earlier use are gone now, but this attempt ends all the same.
    // -EUCLEAN makes attach_patiently() start over, perhaps with another number.
    if (r > 0)
        return log_device_debug_errno(dev, synthetic_errno(EUCLEAN),
                                      "Removed partitions on the loopback block device.");

    Attachment attachment;
    // A result of 0 means that the kernel has no single call, and the steps follow at once. Errors
    // leave through TRY, with the file detached already.
    if (configure_unusable || TRY(attach_at_once(dev, fd.get(), config, &attachment)) == 0)
        TRY(attach_step_by_step(dev, fd.get(), config, &attachment));
    // Closing the descriptor gives up its lock, and the record is made without one.
    if ((lock_op & ~LOCK_NB) == LOCK_UN)
        lock.reset();
    r = make_record(nr, fd.get(), lock.get(), dev, lock_op, config, attachment, node.get(), ret);
    // The descriptors close by themselves on this path, but the file is detached explicitly, as
    // config need not ask for autoclear.
    if (r < 0) {
        (void) ioctl(fd.get(), LOOP_CLR_FD);
        return r;
    }
    (void) fd.release(); // they belong to the record now
    (void) lock.release();
    return 0;
}
