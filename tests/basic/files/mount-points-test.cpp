/*
 * Checks the error codes of bind mounts, in a mount namespace of its own so that the one success
 * leaves the host unchanged.
 */
#include "basic/files/mount-points.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <sys/mount.h>

TEST(MountPoints, FailuresTellWhatIsMissing) {
    run_isolated({.namespaces = CLONE_NEWNS}, [] {
        EXPECT_EQ(mount_nofollow("/nowhere", "/mnt", nullptr, MS_BIND, nullptr), -ENOENT);
        EXPECT_EQ(mount_nofollow("/mnt", "/nowhere", nullptr, MS_BIND, nullptr), -ENOENT);
        // No file is open under that number.
        EXPECT_EQ(mount_fd("/mnt", 1000, nullptr, MS_BIND, nullptr), -EBADF);
        EXPECT_EQ(mount_nofollow("/mnt", "/mnt", nullptr, MS_BIND, nullptr), 0);
    });
}
