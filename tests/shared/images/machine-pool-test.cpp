/*
 * Follows the machine pool from an empty /var/lib to a btrfs one, all in a mount namespace of its
 * own so that the host keeps its folders. First the calls must succeed without doing anything,
 * then they make /var/lib/machines a subvolume, and last an image below it has to join the quota
 * group of the pool.
 */
#include "basic/files/inode-flags.h"
#include "basic/files/subvolumes.h"
#include "basic/io/descriptor.h"
#include "shared/files/btrfs-quota-groups.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/images/import-names.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <linux/fs.h>
#include <sys/mount.h>
#include <unistd.h>

TEST(MachinePool, IsASubvolumeWithQuotasWhereThereAreSome) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/var/lib"}}, [] {
        EXPECT_EQ(setup_machine_directory(nullptr, true, true), 0);
        EXPECT_EQ(access("/var/lib/machines", F_OK), -1); // others make it when they need it
        EXPECT_EQ(import_assign_pool_quota_and_warn("/var/lib"), 0);

        const FileSystemImage files("btrfs", 120);
        if (!files)
            GTEST_SKIP() << files.problem();
        ASSERT_EQ(mount(files.path().c_str(), "/var/lib", nullptr, MS_BIND, nullptr), 0);
        // Without the wish for a subvolume nothing is made, even on btrfs.
        EXPECT_EQ(setup_machine_directory(nullptr, false, true), 0);
        EXPECT_EQ(access("/var/lib/machines", F_OK), -1);
        // The second round finds the pool in place and must succeed just the same.
        for (int times = 0; times < 2; times++)
            EXPECT_EQ(setup_machine_directory(nullptr, true, true), 0);
        EXPECT_EQ(btrfs_is_subvol_at(AT_FDCWD, "/var/lib/machines"), 1);

        // What comes into the pool counts together with it.
        ASSERT_EQ(btrfs_subvol_make(AT_FDCWD, "/var/lib/machines/new"), 0);
        ASSERT_EQ(import_assign_pool_quota_and_warn("/var/lib/machines/new"), 0);
        const OwnedFd pool(open("/var/lib/machines", O_RDONLY | O_CLOEXEC)),
            image(open("/var/lib/machines/new", O_RDONLY | O_CLOEXEC));
        uint64_t pool_group, image_group, *parents = nullptr;
        // Both groups are looked up through descriptors of the subvolumes themselves, and 1 means
        // found.
        ASSERT_EQ(btrfs_subvol_find_subtree_qgroup(pool.get(), 0, &pool_group), 1);
        ASSERT_EQ(btrfs_subvol_find_subtree_qgroup(image.get(), 0, &image_group), 1);
        // The result is the number of parents: exactly one, the group of the pool. The array
        // belongs to the caller, who frees it.
        ASSERT_EQ(btrfs_qgroup_find_parents(image.get(), image_group, &parents), 1);
        EXPECT_EQ(parents[0], pool_group);
        free(parents);

        const OwnedFd file(open("/var/lib/machines/disk.raw", O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        unsigned flags = 0;
        // On btrfs this attribute works only for a file without data, so it is set right after the
        // file is created.
        EXPECT_EQ(import_set_nocow_and_log(file.get(), "disk.raw"), 0);
        EXPECT_EQ(read_attr_fd(file.get(), &flags), 0);
        EXPECT_TRUE(flags & FS_NOCOW_FL);
    });
}
