/*
 * Looks up entries of a written fstab by mount point, by device and by type, and then switches the
 * use of fstab off and on. Environment variables name the file and replace the kernel command
 * line, so the machine's own settings play no part. The switch lasts for the rest of the process,
 * which is why it comes last in the first block and the second one has a child of its own.
 */
#include "shared/mounts/fstab-entries.h"

#include "tests/support/device-tree.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

TEST(FstabEntries, AreFoundByPlaceAndDevice) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/dev", "/run"}}, [] {
        setenv("CORVANE_PROC_CMDLINE", "quiet", 1);
        setenv("CORVANE_FSTAB", "/run/fstab", 1);
        // The file doesn't exist yet, which counts as no entry and not as an error.
        EXPECT_EQ(fstab_is_mount_point_full("/srv", nullptr), 0);
        put_file("/run/fstab", "# a comment\nUUID=\"12-ab\" /srv/ ext4 defaults 0 2\n/dev/gone /gone xfs ro\n"
                               "/dev/disk none swap sw\ntmpfs /tmp tmpfs\n");
        std::filesystem::create_directories("/dev/disk/by-uuid");
        // Each call returns 0 or -1, so the sum is 0 only if both nodes were made.
        ASSERT_EQ(mknod("/dev/sda1", S_IFBLK | 0600, makedev(8, 1)) +
                      mknod("/dev/sda2", S_IFBLK | 0600, makedev(8, 2)),
                  0);
        std::filesystem::create_symlink("/dev/sda1", "/dev/disk/by-uuid/12-ab");
        // Place and device must match in the same entry, so /tmp with sda1 fails. /dev/sda1 is
        // found through the UUID link, while /dev/gone matches by its text without a node.
        const struct {
            const char *where, *path;
            int result;
        } cases[] = {{"/srv", nullptr, 1},       {"/srv", "/dev/sda1", 1},  {"/srv", "/dev/sda2", 0},
                     {nullptr, "/dev/sda1", 1},  {nullptr, "/dev/sda3", 0}, {nullptr, "/dev/gone", 1},
                     {"/srv/below", nullptr, 0}, {"/tmp", "/dev/sda1", 0},  {nullptr, "tmpfs", 1},
                     {"/gone", "/dev/gone", 1}};
        for (const auto &[where, path, result] : cases)
            EXPECT_EQ(fstab_is_mount_point_full(where, path), result)
                << (where ? where : "-") << " " << (path ? path : "-");
        EXPECT_EQ(fstab_has_fstype("swap"), 1);
        EXPECT_EQ(fstab_has_fstype("ext"), 0);
        EXPECT_FALSE(fstab_enabled_full(0));
        EXPECT_EQ(fstab_has_fstype("swap"), 0);
    });
    run_in_child([] {
        setenv("CORVANE_PROC_CMDLINE", "fstab=no", 1);
        EXPECT_FALSE(fstab_enabled());
        // The explicit switch wins over fstab=no, also for the later question without an argument.
        EXPECT_TRUE(fstab_enabled_full(1) && fstab_enabled());
    });
}
