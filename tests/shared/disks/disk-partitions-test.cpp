// On loop devices, which play disks.
#include "shared/disks/disk-partitions.h"

#include "basic/io/descriptor.h"
#include "libcorvane/cv-device/device.h"
#include "shared/disks/block-devices.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/sysmacros.h>
#include <syslog.h>
#include <unistd.h>

namespace {

// The test gets the path of a folder on a fresh file system and the number of the disk below it.
void on_disk(const std::function<void(const std::string &folder, dev_t disk)> &test) {
    run_isolated({.namespaces = CLONE_NEWNS}, [&] {
        const FileSystemImage image("ext4", 16);
        if (!image)
            GTEST_SKIP() << image.problem();
        dev_t disk;
        ASSERT_EQ(get_block_device(image.path().c_str(), &disk), 1);
        test(image.path(), disk);
    });
}

} // namespace

TEST(DiskPartitions, ComeAndGo) {
    on_disk([](const std::string &folder, dev_t disk) {
        const std::string name = "loop" + std::to_string(minor(disk));
        const OwnedFd fd(open(("/dev/" + name).c_str(), O_RDONLY | O_CLOEXEC));
        ASSERT_TRUE(fd);
        OwnedDevice device, backing;
        ASSERT_EQ(block_device_new_from_fd(fd.get(), {}, Out(device)), 0);
        EXPECT_EQ(block_device_is_whole_disk(device.get()), 1);
        EXPECT_EQ(block_device_has_partitions(device.get()), 0);
        EXPECT_EQ(block_device_remove_all_partitions(device.get(), -EBADF), 0);
        EXPECT_EQ(blockdev_partscan_enabled(fd.get()), 0);

        const int r = block_device_add_partition(fd.get(), (name + "p1").c_str(), 1, 1 << 20, 2 << 20);
        if (r == -EINVAL)
            GTEST_SKIP() << "loop devices have no partitions here";
        ASSERT_EQ(r, 0);
        EXPECT_EQ(block_device_has_partitions(device.get()), 1);
        EXPECT_EQ(block_device_resize_partition(fd.get(), 1, 1 << 20, 4 << 20), 0);
        EXPECT_EQ(block_device_remove_all_partitions(nullptr, fd.get()), 1);
        EXPECT_EQ(block_device_has_partitions(device.get()), 0);

        ASSERT_EQ(block_device_new_from_path(folder.c_str(), BLOCK_DEVICE_LOOKUP_BACKING, Out(backing)), 0);
        dev_t number;
        EXPECT_EQ(cv_device_get_devnum(backing.get(), &number), 0);
        EXPECT_EQ(number, disk);
        EXPECT_EQ(block_device_new_from_path(folder.c_str(), {}, Out(backing)), -ENOTBLK);
        EXPECT_EQ(block_device_add_partition(fd.get(), std::string(64, 'x').c_str(), 1, 0, 512), -EINVAL);
    });
}

TEST(BlockDevices, AreLockedAndFoundAsWholeDisks) {
    on_disk([](const std::string &folder, dev_t disk) {
        dev_t found;
        EXPECT_EQ(block_get_whole_disk(disk, &found), 0);
        EXPECT_EQ(path_get_whole_disk(folder.c_str(), true, &found), 0);
        EXPECT_EQ(found, disk);
        EXPECT_EQ(path_get_whole_disk(folder.c_str(), false, &found), -ENOTBLK);
        EXPECT_EQ(block_get_whole_disk(makedev(0, 1), &found), -ENODEV);
        EXPECT_EQ(block_get_originating(disk, &found), -ENOENT);
        EXPECT_EQ(get_block_device_harder(folder.c_str(), &found), 1);
        EXPECT_EQ(found, disk);

        const OwnedFd locked(lock_whole_block_device(disk, LOCK_EX | LOCK_NB));
        ASSERT_TRUE(locked);
        EXPECT_EQ(lock_whole_block_device(disk, LOCK_EX | LOCK_NB), -EWOULDBLOCK);
        uint32_t size;
        EXPECT_EQ(blockdev_get_sector_size(locked.get(), &size), 0);
        EXPECT_EQ(size, 512u);
    });
}

TEST(BlockDevices, FindTheRealRoot) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run/corvane"}}, [] {
        dev_t device;
        ASSERT_EQ(symlink("/dev/block/8:3", "/run/corvane/volatile-root"), 0);
        EXPECT_EQ(blockdev_get_root(LOG_DEBUG, &device), 1);
        EXPECT_EQ(device, makedev(8, 3));
        for (const auto &[target, result] : {std::pair{"/dev/char/8:3", -ENOTBLK}, {"/dev/sda", -ENODEV}}) {
            unlink("/run/corvane/volatile-root");
            ASSERT_EQ(symlink(target, "/run/corvane/volatile-root"), 0);
            EXPECT_EQ(blockdev_get_root(LOG_DEBUG, &device), result) << target;
        }
    });
}
