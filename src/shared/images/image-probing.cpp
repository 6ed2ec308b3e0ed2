/*
 * Examines disk images and their partitions before use: it finds the sector size and file system
 * type, opens partition nodes, and holds what was found against an image policy. The probing
 * functions read from descriptors and keep no state between calls. The policy functions each look
 * up the flags for a designator, falling back to the default, and then judge one aspect: whether
 * the partition may be used, how it is protected, and how its GPT attributes are set. A refusal by
 * policy is -ERFKILL, which keeps it apart from failures to read or look up.
 */
#include "shared/images/image-probing.h"

#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device.h"
#include "shared/disks/block-devices.h"
#include "shared/disks/partition-probe.h"
#include "shared/images/loop-devices.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

// Nonblocking and without a controlling terminal, so that a path that turns out to be a FIFO or a
// terminal neither hangs the open nor attaches to the process.
constexpr int OPEN_NODE = O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY;

// Gives 1 when a partition table revealed the size, 0 when 512 is merely assumed, and a negative
// error. Reading with pread leaves the file position alone.
int probe_sector_size(int fd, uint32_t *ret) {
    check(fd >= 0 && ret);
    alignas(GptHeader) char sectors[8192];
    const ssize_t n = pread(fd, sectors, sizeof sectors, 0);
    if (n < 0)
        return -errno;
    uint32_t found = 0;
    // Tries 512, 1024, 2048 and 4096; the buffer of 8192 bytes holds the second sector even for
    // the largest. With fewer bytes read the loop doesn't run at all, and a tiny image ends up
    // with the assumed 512.
    for (uint32_t size = 512; static_cast<size_t>(n) == sizeof sectors && size <= 4096; size *= 2) {
        GptHeader header;
        memcpy(&header, sectors + size, sizeof header); // the table stands in the second sector
        if (!gpt_header_has_signature(&header))
            continue;
        // Two matches, say at 512 and 4096, leave the size open, and a wrong choice would misplace
        // every partition, so *ret stays unset.
        if (found)
            return log_debug_errno(
                synthetic_errno(ENOTUNIQ),
                "Detected valid partition table at offsets matching multiple sector sizes, refusing.");
        found = size;
    }
    if (!found) {
        log_debug("Couldn't find any partition table to derive sector size of.");
        *ret = 512;
        return 0;
    }
    log_debug("Determined sector size %u based on discovered partition table.", found);
    *ret = found;
    return 1;
}

// For a block device the size is asked of the device; only for other files is it derived from the
// partition table.
int probe_sector_size_prefer_ioctl(int fd, uint32_t *ret) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    return S_ISBLK(status.st_mode) ? blockdev_get_sector_size(fd, ret) : probe_sector_size(fd, ret);
}

// Gives 1 with a type that the caller must free, 0 with null when there is nothing to name, and a
// negative error. An fd passed in stays open, while one opened here from path is closed on return.
int probe_filesystem_full(int fd, const char *path, uint64_t offset, uint64_t size, char **ret_fstype) {
    check((fd >= 0 || path) && ret_fstype);
    OwnedFd opened;
    OwnedString name;
    if (fd < 0) {
        opened.reset(open(path, OPEN_NODE));
        if (!opened)
            return -errno;
        fd = opened.get();
    }
    // From here on the path serves only for messages, yet failing to find it still fails the call.
    if (!path) {
        TRY(fd_get_path(fd, Out(name)));
        path = name.get();
    }
    // Has to be handled before probing, because a size of 0 passed to probe.open stands for no
    // limit, which is what UINT64_MAX is turned into below.
    if (size == 0) {
        *ret_fstype = nullptr;
        return 0;
    }
    if (offset != 0 && ioctl(fd, BLKFLSBUF, 0) < 0) // another view on the same data may be older
        log_debug_errno(errno, "Failed to flush block device cache, ignoring: %m");

    PartitionProbe probe;
    TRY(probe.open(fd, offset, size == UINT64_MAX ? 0 : size));
    probe.look_for_file_systems(BLKID_SUBLKS_TYPE);
    const int r = probe.run();
    if (r == -EUCLEAN)
        return log_debug_errno(r, "Results ambiguous for partition %s", path);
    if (r < 0)
        return log_debug_errno(r, "Failed to probe partition %s: %m", path);
    // The string belongs to the probe, which goes away on return, hence the copy below.
    const char *type = r > 0 ? probe.value("TYPE") : nullptr;
    if (!type) {
        log_debug("No type detected on partition %s", path);
        *ret_fstype = nullptr;
        return 0;
    }
    log_debug("Probed fstype '%s' on partition %s.", type, path);
    *ret_fstype = TRY_NEW(strdup(type));
    return 1;
}

// The caller owns the descriptor returned. -ENXIO means that the node no longer belongs to the
// given loop device.
int open_partition(const char *node, bool is_partition, const LoopDevice *loop) {
    check(node && loop);
    OwnedFd fd(open(node, OPEN_NODE));
    if (!fd)
        return -errno;
    OwnedDevice device;
    dev_t devno;
    uint64_t diskseq = 0;
    // For a partition the whole disk is looked up, since its number, not the partition's, is what
    // loop->devno can be compared with.
    TRY(block_device_new_from_fd(
        fd.get(), is_partition ? BLOCK_DEVICE_LOOKUP_WHOLE_DISK : BlockDeviceLookupFlags{}, Out(device)));
    TRY(cv_device_get_devnum(device.get(), &devno));
    if (devno != loop->devno)
        return -ENXIO;
    if (loop->diskseq != 0) { // the number may have been given to another device meanwhile
        TRY(fd_get_diskseq(fd.get(), &diskseq));
        if (diskseq != loop->diskseq)
            return -ENXIO;
    }
    log_debug("Opened %s (fd=%i, whole_block_devnum=%u:%u, diskseq=%lu).", node, fd.get(), major(devno),
              minor(devno), diskseq);
    return fd.release();
}

void check_partition_flags(const char *node, uint64_t gpt_flags, uint64_t allowed) {
    constexpr uint64_t OF_FIRMWARE = 7;
    // Takes one bit per round: left & -left picks the lowest and left & (left - 1) clears it. For
    // 24 this logs 8, then 16. It only reports and refuses nothing.
    for (uint64_t left = gpt_flags & ~(allowed | OF_FIRMWARE); left != 0; left &= left - 1)
        log_debug("Unexpected partition flag %llu set on %s!", static_cast<unsigned long long>(left & -left),
                  node);
}

// ---- What the policy says ----

int image_policy_may_use(const ImagePolicy *policy, PartitionDesignator designator) {
    // Gives 1 to use the partition, 0 to leave it alone and a negative error. It is meant for a
    // partition that exists, so "absent" as the sole choice is a violation.
    const PartitionPolicyFlags flags = image_policy_get_exhaustively(policy, designator);
    if (flags < 0)
        return flags;
    if ((flags & _PARTITION_POLICY_USE_MASK) == PARTITION_POLICY_ABSENT)
        return log_debug_errno(synthetic_errno(ERFKILL),
                               "Partition of designator '%s' exists, but not allowed by policy, refusing.",
                               partition_designator_to_string(designator));
    // Absent is masked out because the partition is there: ignore (48) leaves 16, unused alone,
    // and gives 0. With "verity+unused" (17) the partition is used.
    if ((flags & _PARTITION_POLICY_USE_MASK & ~PARTITION_POLICY_ABSENT) == PARTITION_POLICY_UNUSED) {
        log_debug("Partition of designator '%s' exists, and policy dictates to ignore it, doing so.",
                  partition_designator_to_string(designator));
        return 0;
    }
    return 1;
}

int image_policy_check_protection(const ImagePolicy *policy, PartitionDesignator designator,
                                  PartitionPolicyFlags found_flags) {
    // One shared bit is enough, as the bits are alternatives. For "verity+signed" (3), an
    // unprotected partition (8) shares none and is refused. The found flags should hold use bits
    // only, since widened read-only or growfs bits would match too.
    const PartitionPolicyFlags flags = image_policy_get_exhaustively(policy, designator);
    if (flags < 0)
        return flags;
    if (flags & found_flags)
        return 0;
    // Needed only for the message, so a failed conversion is tolerated and must not hide the
    // refusal.
    OwnedString found, allowed;
    (void) partition_policy_flags_to_string(found_flags, true, Out(found));
    (void) partition_policy_flags_to_string(flags, true, Out(allowed));
    return log_debug_errno(synthetic_errno(ERFKILL),
                           "Partition %s discovered with policy '%s' but '%s' was required, refusing.",
                           partition_designator_to_string(designator), found ? found.get() : "(null)",
                           allowed ? allowed.get() : "(null)");
}

int image_policy_check_partition_flags(const ImagePolicy *policy, PartitionDesignator designator,
                                       uint64_t gpt_flags) {
    const PartitionPolicyFlags flags = image_policy_get_exhaustively(policy, designator);
    if (flags < 0)
        return flags;
    const struct {
        const char *name;
        uint64_t attribute;
        int mask, on;
    } attributes[] = {
        {"read-only", GPT_READ_ONLY, _PARTITION_POLICY_READ_ONLY_MASK, PARTITION_POLICY_READ_ONLY_ON},
        {"growfs", GPT_GROW_FILE_SYSTEM, _PARTITION_POLICY_GROWFS_MASK, PARTITION_POLICY_GROWFS_ON},
    };
    for (const auto &[name, attribute, mask, on] : attributes) {
        const bool is_on = gpt_flags & attribute;
        const int allowed = flags & mask;
        // Only a group with exactly one bit demands something; an empty or full one accepts either
        // state. With read-only-on, allowed is 128 of 192, so a cleared attribute is refused; with
        // read-only-off (64), a set one is.
        if (allowed != 0 && allowed != mask && (allowed == on) != is_on)
            return log_debug_errno(
                synthetic_errno(ERFKILL),
                "Partition %s has '%s' flag incorrectly set (must be %s, is %s), refusing.",
                partition_designator_to_string(designator), name, is_on ? "0" : "1", is_on ? "1" : "0");
    }
    return 0;
}
