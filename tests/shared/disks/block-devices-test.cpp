#include "shared/disks/block-devices.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace {

// The devices that a file system is stacked on, as the kernel shows them below /sys/dev/block.
TEST(BlockDevices, EncryptedOnlyWhenEverythingBelowIs) {
    dev_t device = 0;
    if (get_block_device("/", &device) <= 0)
        GTEST_SKIP() << "the root directory lies on no single block device";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys/dev"}}, [device] {
        const std::string directory =
            "/sys/dev/block/" + std::to_string(major(device)) + ":" + std::to_string(minor(device));
        const auto describe = [&](const std::string &place, const char *kind) {
            std::filesystem::create_directories(directory + place + "/dm");
            std::ofstream(directory + place + "/dm/uuid") << kind << "\n";
        };
        EXPECT_EQ(path_is_encrypted("/"), 0);
        describe("", "LVM-volume");
        EXPECT_EQ(path_is_encrypted("/"), 0);
        describe("/slaves/sda", "CRYPT-LUKS2");
        EXPECT_EQ(path_is_encrypted("/"), 1);
        describe("/slaves/sdb", "LVM-other");
        EXPECT_EQ(path_is_encrypted("/"), 0);
        describe("", "CRYPT-VERITY-root"); // checks what it reads, no more
        EXPECT_EQ(path_is_encrypted("/"), 0);
        describe("", "CRYPT-LUKS2");
        EXPECT_EQ(path_is_encrypted("/"), 1);
        ASSERT_EQ(mkfifo("/sys/dev/fifo", 0600), 0);
        EXPECT_EQ(path_is_encrypted("/sys/dev/fifo"), 0);
        ASSERT_EQ(mknod("/sys/dev/socket", S_IFSOCK | 0600, 0), 0); // can't be opened, only looked at
        EXPECT_EQ(path_is_encrypted("/sys/dev/socket"), 0);
        EXPECT_EQ(path_is_encrypted("/proc"), 0);
        EXPECT_EQ(path_is_encrypted("/nowhere"), -ENOENT);
    });
}

} // namespace
