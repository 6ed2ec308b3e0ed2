/*
 * Exercises changes to the mount tree: filling a bare root, switching to another one, remounting
 * subtrees, parsing mount options and mounting the kernel's filesystems. Nearly all of it runs in
 * a mount namespace of its own with an empty /mnt, where each test builds the tree it needs. The
 * results are then read back through plain file calls, so they show what a program would see after
 * the change. Where the tested code has two ways to its goal, a loop forces each of them.
 */
#include "shared/mounts/root-switching.h"

#include "basic/files/mount-ids.h"
#include "basic/text/text-edit.h"
#include "shared/mounts/api-filesystems.h"
#include "shared/mounts/base-filesystem.h"
#include "shared/mounts/credentials-filesystem.h"
#include "shared/mounts/mount-attributes.h"
#include "shared/mounts/mount-descriptors.h"
#include "shared/mounts/mounting.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <syslog.h>
#include <unistd.h>

// Shared by the tests below, so a tree that one of them leaves behind in /mnt doesn't reach the
// next.
static const Isolation own_mounts{.namespaces = CLONE_NEWNS, .empty = {"/mnt"}};

// The flags belong to the mount that holds the path. A plain directory therefore reports those of
// the mount around it.
static unsigned long flags_of(const char *path) {
    struct statvfs status {};
    EXPECT_EQ(statvfs(path, &status), 0) << path;
    return status.f_flag;
}

TEST(BaseFilesystem, OnlyWhatIsMissingIsMade) {
    run_isolated(own_mounts, [] {
        // As uid and gid, -1 means to chown that the owner stays as it is.
        EXPECT_EQ(base_filesystem_create("/mnt", -1u, -1u), 0);
        // Links aren't followed, so that a dangling one would be noticed as well.
        EXPECT_NE(faccessat(AT_FDCWD, "/mnt/bin", F_OK, AT_SYMLINK_NOFOLLOW), 0)
            << "there is nothing to link to";
        for (const char *directory : {"/mnt/usr/bin", "/mnt/usr/lib", "/mnt/usr/lib64"})
            ASSERT_EQ(mkdir(directory, 0755), 0);
        // The loader lies in usr/lib although usr/lib64 exists too; the lib64 link has to go where
        // the loader is, or no dynamic program would start.
        ASSERT_EQ(mknod("/mnt/usr/lib/ld-linux-x86-64.so.2", S_IFREG | 0755, 0), 0);
        // Even a link that leads nowhere counts as present and must be kept.
        ASSERT_EQ(symlink("nowhere", "/mnt/lib"), 0);
        EXPECT_EQ(base_filesystem_create("/mnt", 5, 6), 0);
        // readlink writes no final zero; the zeroed buffer provides it.
        char target[32] = {};
        EXPECT_GT(readlink("/mnt/lib64", target, sizeof(target)), 0);
        EXPECT_STREQ(target, "usr/lib") << "the loader isn't in usr/lib64";
        char kept[32] = {};
        EXPECT_GT(readlink("/mnt/lib", kept, sizeof(kept)), 0);
        EXPECT_STREQ(kept, "nowhere");
        struct stat status;
        // With lstat the link's own owner is seen, not that of usr/bin.
        ASSERT_EQ(lstat("/mnt/bin", &status), 0);
        EXPECT_EQ(status.st_uid, 5u);
        // This one was made by the first call, without an owner, so the second call with 5 and 6
        // must not change it.
        ASSERT_EQ(lstat("/mnt/root", &status), 0);
        EXPECT_EQ(status.st_mode & 07777, 0750u);
        EXPECT_EQ(status.st_uid, getuid());
    });
}

TEST(RootSwitching, TheNewRootTakesTheKernelsFilesystemsAlong) {
    run_isolated(own_mounts, [] {
        ASSERT_EQ(mkdir("/mnt/new", 0755), 0);
        ASSERT_EQ(mknod("/mnt/new/mark", S_IFREG | 0600, 0), 0);
        // Nobody made /old in the new root: the switch has to create the place itself.
        ASSERT_EQ(switch_root("/mnt/new", "/old", SWITCH_ROOT_NO_SYNC), 0);
        EXPECT_EQ(access("/mark", F_OK), 0);
        EXPECT_EQ(access("/proc/self/status", F_OK), 0);
        EXPECT_EQ(access("/old/mnt/new/mark", F_OK), 0) << "the old root should be reachable";
        // Switching to the root that is already in use has to succeed as well.
        EXPECT_EQ(switch_root("/", nullptr, SWITCH_ROOT_NO_SYNC), 0);
    });
}

// Runs six times: each kind of new root once with pivot_root and once without it. The old root may
// be emptied only if the new one is neither a directory in it nor still uses its /run.
TEST(RootSwitching, AnOldRootInMemoryIsEmptiedWhenTheNewOneUsesNothingOfIt) {
    enum NewRoot { PART_OF_THE_OLD_ONE, USES_ITS_RUN, SEPARATE };
    for (const bool can_pivot : {true, false})
        for (const NewRoot kind : {PART_OF_THE_OLD_ONE, USES_ITS_RUN, SEPARATE})
            run_isolated(own_mounts, [&] {
                SCOPED_TRACE(testing::Message() << "pivot " << can_pivot << ", kind " << kind);
                for (const char *directory : {"/mnt/proc", "/mnt/run", "/mnt/run/host", "/mnt/new"})
                    ASSERT_EQ(mkdir(directory, 0755), 0);
                ASSERT_EQ(mount("/proc", "/mnt/proc", nullptr, MS_BIND | MS_REC, nullptr), 0);
                // The scratch directory becomes the root first. What may be emptied later is then
                // this one and not the machine's.
                ASSERT_EQ(mount_switch_root_full("/mnt", MS_PRIVATE, true), 0);
                if (kind != PART_OF_THE_OLD_ONE) {
                    ASSERT_EQ(mount("tmpfs", "/new", "tmpfs", 0, nullptr), 0);
                }
                if (kind == SEPARATE) { // its own /run has no place for /run/host
                    ASSERT_EQ(mkdir("/new/run", 0755), 0);
                    ASSERT_EQ(mount("tmpfs", "/new/run", "tmpfs", 0, nullptr), 0);
                }
                ASSERT_EQ(mknod("/new/mark", S_IFREG | 0600, 0), 0);
                // Serves twice: the switch has to follow a link to the new root, and the link
                // itself shows afterwards whether the old root was emptied.
                ASSERT_EQ(symlink("new", "/link"), 0);
                // The descriptor stays with the old root, so its content can be looked at even
                // when no path leads there any more.
                const int old_root = open("/", O_PATH | O_DIRECTORY | O_CLOEXEC);
                // The kernel gives the same answer when the root is the initial ramfs, and the
                // code has to move the mount instead.
                if (!can_pivot)
                    refuse_calls({{SYS_pivot_root, EINVAL}});
                ASSERT_EQ(
                    switch_root("/link", "/run/initramfs", SWITCH_ROOT_CLEAN_OLD_ROOT | SWITCH_ROOT_NO_SYNC),
                    0);
                EXPECT_EQ(access("/mark", F_OK), 0);
                EXPECT_EQ(access("/proc/self/status", F_OK), 0);
                // access returns 0 for what is still there and -1 for what is gone, so one number
                // fits all three checks.
                const int kept = kind == SEPARATE ? -1 : 0;
                EXPECT_EQ(access("/run/host", F_OK), kept);
                EXPECT_EQ(access("/run/initramfs/run/host", F_OK), kept);
                EXPECT_EQ(faccessat(old_root, "link", F_OK, AT_SYMLINK_NOFOLLOW), kept);
            });
}

TEST(RootSwitching, APreparedDirectoryBecomesTheRootEitherWay) {
    for (const bool force_move : {false, true})
        run_isolated(own_mounts, [&] {
            ASSERT_EQ(mknod("/mnt/mark", S_IFREG | 0600, 0), 0);
            ASSERT_EQ(mount_switch_root_full("/mnt", MS_SLAVE, force_move), 0);
            EXPECT_EQ(access("/mark", F_OK), 0);
            // The prepared directory has no /usr, so finding one would mean that the former root
            // is still in view.
            EXPECT_NE(access("/usr", F_OK), 0);
        });
}

TEST(MountAttributes, ASubtreeBecomesReadOnlyButForWhatIsNamed) {
    // Flags of access times are beyond the kernel's newer call: both ways are tried.
    for (const unsigned long mask : {MS_RDONLY | 0ul, MS_RDONLY | MS_NOATIME | 0ul})
        run_isolated(own_mounts, [&] {
            for (const char *directory : {"/mnt/a", "/mnt/a/b", "/mnt/a/free"})
                ASSERT_EQ(mkdir(directory, 0755), 0);
            for (const char *place : {"/mnt/a/b", "/mnt/a/free"})
                ASSERT_EQ(mount("tmpfs", place, "tmpfs", MS_NOSUID, nullptr), 0);
            // The function takes pointers to writable text, so a literal wouldn't do.
            char free_place[] = "/mnt/a/free";
            char *keep[] = {free_place, nullptr};
            // The mask tells which flags may change and the argument before it their new values.
            // Read-only is thus set here and cleared by the later call that passes 0.
            ASSERT_EQ(bind_remount_recursive("/mnt/a", MS_RDONLY, mask, keep), 0);
            EXPECT_TRUE(flags_of("/mnt/a") & ST_RDONLY) << "wasn't even a mount";
            // nosuid isn't in the mask and has to survive the remount.
            EXPECT_EQ(flags_of("/mnt/a/b") & (ST_RDONLY | ST_NOSUID), ST_RDONLY | ST_NOSUID | 0ul);
            EXPECT_FALSE(flags_of("/mnt/a/free") & ST_RDONLY);
            // /mnt/a was a plain directory of this mount; had it not become a mount itself, /mnt
            // would have turned read-only with it.
            EXPECT_FALSE(flags_of("/mnt") & ST_RDONLY);
            ASSERT_EQ(bind_remount_recursive("/mnt/a", 0, mask, nullptr), 0);
            EXPECT_FALSE(flags_of("/mnt/a/b") & ST_RDONLY);
        });
}

TEST(MountAttributes, AMountMayBeADescriptorFirst) {
    run_isolated(own_mounts, [] {
        // Flags arrive both as a number and within the text, and both have to end up on the mount,
        // while mode= goes to tmpfs itself.
        const int fd = make_fsmount(LOG_ERR, "tmpfs", "tmpfs", MS_NOEXEC, "mode=0711,nodev,noatime,sync", -1);
        ASSERT_GE(fd, 0);
        ASSERT_EQ(mount_exchange_graceful(fd, "/mnt", true), 0);
        constexpr unsigned long wanted = ST_NOEXEC | ST_NODEV | ST_NOATIME | ST_SYNCHRONOUS;
        // New mounts get relatime by default; it is part of the comparison to show that noatime
        // has replaced it.
        EXPECT_EQ(flags_of("/mnt") & (wanted | ST_RELATIME), wanted);
        struct stat status;
        ASSERT_EQ(stat("/mnt", &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0711u);
        EXPECT_LT(make_fsmount(LOG_DEBUG, "x", "no-such-type", 0, nullptr, -1), 0);
    });
}

TEST(MountOptions, WhatTheKernelDoesntKnowAsFlagsStaysAsItIsWritten) {
    // Options known as flags leave the text, and a later rw takes back an earlier ro, so the first
    // row keeps just nosuid. Options that start with x- or X- vanish. Escaped or quoted commas
    // don't separate, and an empty option is dropped.
    const struct {
        const char *options, *rest;
        unsigned long flags;
    } cases[] = {
        {"ro,nosuid,x-a,X-b=1,mode=0755,rw", "mode=0755", MS_NOSUID},
        {"lowerdir=/a\\:b\\,c:/d,,noexec", "lowerdir=/a\\:b\\,c:/d", MS_NOEXEC},
        {"context=\"a:c1,ro\",ro", "context=\"a:c1,ro\"", MS_RDONLY},
        {nullptr, nullptr, 0},
    };
    for (const auto &c : cases) {
        // Not set beforehand: the function has to write it even when there are no options.
        unsigned long flags;
        OwnedString rest;
        ASSERT_EQ(mount_option_mangle(c.options, 0, &flags, Out(rest)), 0) << c.options;
        EXPECT_STREQ(rest.get(), c.rest);
        EXPECT_EQ(flags, c.flags);
    }
}

TEST(MountOptions, OverlaysMayHaveLayersWithAnyName) {
    run_isolated(own_mounts, [] {
        for (const char *directory : {"/mnt/a:b,c'd", "/mnt/lower", "/mnt/a:b,c'd/here", "/mnt/target"})
            ASSERT_EQ(mkdir(directory, 0755), 0);
        // A colon separates layers and a comma separates options, so both need a backslash within
        // a name, and so does the quote. There are two lower layers because the kernel wants at
        // least that many when there is no upper one.
        const int r = mount_nofollow_verbose(LOG_DEBUG, "overlay", "/mnt/target", "overlay", MS_RDONLY,
                                             "lowerdir=/mnt/a\\:b\\,c\\'d:/mnt/lower");
        if (r == -ENODEV)
            GTEST_SKIP() << "no overlays";
        ASSERT_EQ(r, 0);
        // The file comes from the layer with the odd name, so the name was read correctly.
        EXPECT_EQ(access("/mnt/target/here", F_OK), 0);
    });
}

TEST(MountAttributes, CredentialsStayOutOfReach) {
    run_isolated(own_mounts, [] {
        ASSERT_EQ(mount_credentials_fs("/mnt", 1 << 20, false), 0);
        EXPECT_EQ(flags_of("/mnt") & (ST_NOSUID | ST_NODEV | ST_NOEXEC),
                  ST_NOSUID | ST_NODEV | ST_NOEXEC | 0ul);
        struct stat status;
        ASSERT_EQ(stat("/mnt", &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0700u);
    });
}

// Places match by whole components and with spare slashes ignored: /sys/fs/cgroup/cpu belongs to
// the kernel's, /sys/fs/cgroupx doesn't.
TEST(ApiFilesystems, TheirPlacesAreNobodyElses) {
    EXPECT_TRUE(mount_point_is_api("/proc//") && mount_point_is_api("/sys/fs/cgroup/cpu"));
    EXPECT_FALSE(mount_point_is_api("/sys/fs/cgroupx") || mount_point_is_api("/home"));
    EXPECT_TRUE(mount_point_ignore("/run/host/x") && mount_point_ignore("/proc/kmsg"));
    EXPECT_FALSE(mount_point_ignore("/run/hosts"));
}

TEST(ApiFilesystems, ABareRootGetsAllThatProgramsExpect) {
    run_isolated(own_mounts, [] {
        // The empty directory has to be the root before the setup starts, since the paths used
        // from here on begin at /. The early mounts come before the full setup.
        ASSERT_EQ(mount_switch_root_full("/mnt", MS_PRIVATE, false), 0);
        ASSERT_GE(mount_setup_early(), 0);
        ASSERT_EQ(mount_setup(false, false), 0);
        for (const char *path : {"/proc/self/mountinfo", "/sys/kernel", "/dev/null", "/dev/fd", "/dev/shm",
                                 "/run/credentials", "/run/corvane/inaccessible/reg"})
            EXPECT_EQ(access(path, F_OK), 0) << path;
        EXPECT_GT(path_is_mount_point("/run", nullptr, 0), 0);
    });
}
