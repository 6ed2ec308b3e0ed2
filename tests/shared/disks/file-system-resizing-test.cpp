/*
 * Exercises growing and resizing of mounted file systems that live in an image behind a loop
 * device. The growing test enlarges the image and its loop device first, then lets the file system
 * follow, and judges by the size that statfs reports. The other test asks btrfs for exact byte
 * sizes and checks rounding, limits and error codes, then what is known of other types.
 */
#include "shared/disks/file-system-resizing.h"

#include "basic/io/descriptor.h"
#include "basic/process/capabilities.h"
#include "shared/disks/block-devices.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <linux/loop.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/sysmacros.h>

namespace {

uint64_t size_of(const std::string &path) {
    struct statfs status;
    EXPECT_EQ(statfs(path.c_str(), &status), 0);
    return static_cast<uint64_t>(status.f_blocks) * static_cast<uint64_t>(status.f_bsize);
}

// Makes the device larger than the file system on it; the result is its path.
std::string enlarge_device(const std::string &mounted, unsigned megabytes) {
    dev_t device;
    EXPECT_EQ(get_block_device(mounted.c_str(), &device), 1);
    // The image lies beside the mount point, so one step up from the mounted root reaches it.
    std::filesystem::resize_file(mounted + "/../image", uintmax_t{megabytes} << 20);
    const std::string node = "/dev/loop" + std::to_string(minor(device));
    const OwnedFd fd(open(node.c_str(), O_RDONLY | O_CLOEXEC));
    // A loop device keeps its old capacity until it is told to look at its backing file again.
    EXPECT_EQ(ioctl(fd.get(), LOOP_SET_CAPACITY), 0);
    return node;
}

} // namespace

TEST(FileSystemResizing, FillsTheDevice) {
    for (const auto &[type, before, after] : {std::tuple{"btrfs", 260u, 300u}, {"ext4", 16u, 32u}})
        run_isolated({.namespaces = CLONE_NEWNS}, [&] {
            const FileSystemImage image(type, before);
            if (!image)
                GTEST_SKIP() << image.problem();
            // The kernel wants this capability for online growth of ext4; a failed query counts as
            // lacking it.
            if (type == std::string("ext4") && have_effective_cap(CAP_SYS_RESOURCE) <= 0)
                GTEST_SKIP() << "no right to resize ext4";
            const std::string node = enlarge_device(image.path(), after);
            const uint64_t old_size = size_of(image.path());
            const OwnedFd fd(open(image.path().c_str(), O_PATH | O_CLOEXEC));
            fs_grow(node.c_str(), fd.get(), nullptr);
            // The bound leaves 4 MiB of slack: btrfs has to gain more than 300 - 260 - 4 = 36 MiB,
            // ext4 more than 12 MiB.
            EXPECT_GT(size_of(image.path()), old_size + (uint64_t{after - before - 4} << 20)) << type;
            fs_grow(node.c_str(), -EBADF, image.path().c_str()); // nothing left to do
        });
}

TEST(FileSystemResizing, KeepsToTheBlocksAndLimitsOfTheType) {
    run_isolated({.namespaces = CLONE_NEWNS}, [] {
        const FileSystemImage image("btrfs", 400);
        if (!image)
            GTEST_SKIP() << image.problem();
        const OwnedFd fd(open(image.path().c_str(), O_RDONLY | O_CLOEXEC));
        uint64_t size = 0;
        EXPECT_EQ(resize_fs(fd.get(), 300'000'001, &size), 0);
        // Rounded down to whole blocks of 4096 bytes: 73242 * 4096 = 299,999,232.
        EXPECT_EQ(size, 299'999'232u);
        EXPECT_EQ(size_of(image.path()), size);
        EXPECT_EQ(resize_fs(fd.get(), (256 << 20) - 1, &size), -ERANGE);
        EXPECT_EQ(resize_fs(fd.get(), UINT64_MAX, &size), -ERANGE);
    });
    const OwnedFd proc(open("/proc", O_RDONLY | O_CLOEXEC));
    EXPECT_EQ(resize_fs(proc.get(), 1 << 30, nullptr), -EOPNOTSUPP);
    EXPECT_EQ(minimal_size_by_fs_name("xfs"), 300u << 20);
    // Without a name the minimum is the largest number there is, so no real size exceeds it.
    EXPECT_EQ(minimal_size_by_fs_name(nullptr), UINT64_MAX);
    EXPECT_TRUE(fs_can_online_shrink_and_grow(BTRFS_SUPER_MAGIC));
    EXPECT_FALSE(fs_can_online_shrink_and_grow(EXT4_SUPER_MAGIC));
}
