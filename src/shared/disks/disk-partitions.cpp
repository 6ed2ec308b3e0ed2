#include "shared/disks/disk-partitions.h"

#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-enumerator.h"
#include "shared/disks/block-devices.h"
#include "shared/files/btrfs-subvolumes.h"

#include <fcntl.h>
#include <initializer_list>
#include <linux/blkpg.h>
#include <linux/fs.h>
#include <string.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

constexpr int OPEN_NODE = O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY;

int partition_enumerator_new(cv_device *dev, cv_device_enumerator **ret) {
    check(ret);
    if (TRY(block_device_is_whole_disk(dev)) == 0)
        return -ENXIO;
    const char *name;
    TRY(cv_device_get_sysname(dev, &name));
    OwnedDeviceEnumerator partitions;
    TRY(cv_device_enumerator_new(Out(partitions)));
    TRY(cv_device_enumerator_allow_uninitialized(partitions.get()));
    TRY(cv_device_enumerator_add_match_parent(partitions.get(), dev));
    TRY(cv_device_enumerator_add_match_sysname(partitions.get(), TRY_NEW(strjoin(name, "*")).get()));
    TRY(cv_device_enumerator_add_match_subsystem(partitions.get(), "block", true));
    TRY(cv_device_enumerator_add_match_property(partitions.get(), "DEVTYPE", "partition"));
    *ret = partitions.release();
    return 0;
}

int block_device_has_partitions(cv_device *dev) {
    OwnedDeviceEnumerator partitions;
    TRY(partition_enumerator_new(dev, Out(partitions)));
    TRY(device_enumerator_scan_devices(partitions.get()));
    return cv_device_enumerator_get_device_first(partitions.get()) != nullptr;
}

int blockdev_partscan_enabled(int fd) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (!S_ISBLK(status.st_mode))
        return -ENOTBLK;
    const auto read_attribute = [&](const char *name, unsigned base, unsigned *ret) {
        const OwnedString path = TRY_NEW(
            format_text("/sys/dev/block/%u:%u/%s", major(status.st_rdev), minor(status.st_rdev), name));
        OwnedString text;
        TRY(read_one_line_file(path.get(), Out(text)));
        return safe_atou_full(text.get(), base, ret);
    };
    unsigned value;
    for (const char *name : {"partscan", "loop/partscan"}) { // older kernels have only the second
        const int r = read_attribute(name, 10, &value);
        if (r != -ENOENT)
            return r < 0 ? r : value > 0;
    }
    // For other devices these have a word of flags instead, whose numbers changed over time.
    constexpr unsigned NO_PARTSCAN = 0x200;
    const int known = read_attribute("capability", 16, &value);
    return known == -ENOENT ? 0 : known < 0 ? known : !(value & NO_PARTSCAN);
}

int blockdev_reread_partition_table(cv_device *dev) {
    const OwnedFd fd(TRY(cv_device_open(dev, OPEN_NODE)));
    return flock(fd.get(), LOCK_EX | LOCK_NB) < 0 || ioctl(fd.get(), BLKRRPART, 0) < 0 ? -errno : 0;
}

static int change_partition(int fd, int operation, const char *name, int nr, uint64_t start, uint64_t size) {
    check(fd >= 0 && nr > 0);
    struct blkpg_partition partition = {};
    partition.start = static_cast<long long>(start);
    partition.length = static_cast<long long>(size);
    partition.pno = nr;
    if (name) {
        if (strlen(name) >= sizeof partition.devname)
            return -EINVAL;
        strcpy(partition.devname, name);
    }
    struct blkpg_ioctl_arg request = {};
    request.op = operation;
    request.datalen = sizeof partition;
    request.data = &partition;
    return ioctl(fd, BLKPG, &request) < 0 ? -errno : 0;
}

int block_device_add_partition(int fd, const char *name, int nr, uint64_t start, uint64_t size) {
    check(name);
    return change_partition(fd, BLKPG_ADD_PARTITION, name, nr, start, size);
}

int block_device_remove_partition(int fd, const char *name, int nr) {
    check(name);
    return change_partition(fd, BLKPG_DEL_PARTITION, name, nr, 0, 0);
}

int block_device_resize_partition(int fd, int nr, uint64_t start, uint64_t size) {
    return change_partition(fd, BLKPG_RESIZE_PARTITION, nullptr, nr, start, size);
}

static int remove_one(int fd, const char *node, int nr) {
    int r = btrfs_forget_device(node);
    if (r < 0 && r != -ENOENT)
        log_debug_errno(r, "Failed to forget btrfs device %s, ignoring: %m", node);
    r = block_device_remove_partition(fd, node, nr);
    if (r == -ENODEV) {
        log_debug("Kernel removed partition %s before us, ignoring", node);
        return 0;
    }
    if (r < 0)
        return log_debug_errno(r, "Failed to remove partition %s: %m", node);
    log_debug("Removed partition %s", node);
    return 0;
}

int block_device_remove_all_partitions(cv_device *dev, int fd) {
    check(dev || fd >= 0);
    OwnedDevice found;
    if (!dev) {
        TRY(block_device_new_from_fd(fd, {}, Out(found)));
        dev = found.get();
    }
    OwnedDeviceEnumerator partitions;
    TRY(partition_enumerator_new(dev, Out(partitions)));
    TRY(device_enumerator_scan_devices(partitions.get()));
    OwnedFd opened;
    if (fd < 0) {
        opened.reset(TRY(cv_device_open(dev, OPEN_NODE)));
        fd = opened.get();
    }
    int result = 0;
    for (cv_device *part = cv_device_enumerator_get_device_first(partitions.get()); part;
         part = cv_device_enumerator_get_device_next(partitions.get())) {
        const char *node;
        int nr;
        TRY(cv_device_get_devname(part, &node));
        TRY(device_get_property_int(part, "PARTN", &nr));
        const int r = remove_one(fd, node, nr);
        if (result >= 0)
            result = r < 0 ? r : 1;
    }
    return result;
}
