#include "shared/mounts/root-switching.h"

#include "basic/files/mount-ids.h"
#include "shared/mounts/api-filesystems.h"
#include "shared/mounts/base-filesystem.h"
#include "shared/mounts/mount-attributes.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <syslog.h>
#include <unistd.h>

static const Isolation own_mounts{.namespaces = CLONE_NEWNS, .empty = {"/mnt"}};

static unsigned long flags_of(const char *path) {
    struct statvfs status {};
    EXPECT_EQ(statvfs(path, &status), 0) << path;
    return status.f_flag;
}

TEST(BaseFilesystem, OnlyWhatIsMissingIsMade) {
    run_isolated(own_mounts, [] {
        EXPECT_EQ(base_filesystem_create("/mnt", -1u, -1u), 0);
        EXPECT_NE(faccessat(AT_FDCWD, "/mnt/bin", F_OK, AT_SYMLINK_NOFOLLOW), 0)
            << "there is nothing to link to";
        for (const char *directory : {"/mnt/usr/bin", "/mnt/usr/lib", "/mnt/usr/lib64"})
            ASSERT_EQ(mkdir(directory, 0755), 0);
        ASSERT_EQ(mknod("/mnt/usr/lib/ld-linux-x86-64.so.2", S_IFREG | 0755, 0), 0);
        ASSERT_EQ(symlink("nowhere", "/mnt/lib"), 0);
        EXPECT_EQ(base_filesystem_create("/mnt", 5, 6), 0);
        char target[32] = {};
        EXPECT_GT(readlink("/mnt/lib64", target, sizeof(target)), 0);
        EXPECT_STREQ(target, "usr/lib") << "the loader isn't in usr/lib64";
        char kept[32] = {};
        EXPECT_GT(readlink("/mnt/lib", kept, sizeof(kept)), 0);
        EXPECT_STREQ(kept, "nowhere");
        struct stat status;
        ASSERT_EQ(lstat("/mnt/bin", &status), 0);
        EXPECT_EQ(status.st_uid, 5u);
        ASSERT_EQ(lstat("/mnt/root", &status), 0);
        EXPECT_EQ(status.st_mode & 07777, 0750u);
        EXPECT_EQ(status.st_uid, getuid());
    });
}

TEST(RootSwitching, TheNewRootTakesTheKernelsFilesystemsAlong) {
    run_isolated(own_mounts, [] {
        ASSERT_EQ(mkdir("/mnt/new", 0755), 0);
        ASSERT_EQ(mknod("/mnt/new/mark", S_IFREG | 0600, 0), 0);
        ASSERT_EQ(switch_root("/mnt/new", "/old", SWITCH_ROOT_NO_SYNC), 0);
        EXPECT_EQ(access("/mark", F_OK), 0);
        EXPECT_EQ(access("/proc/self/status", F_OK), 0);
        EXPECT_EQ(access("/old/mnt/new/mark", F_OK), 0) << "the old root should be reachable";
        EXPECT_EQ(switch_root("/", nullptr, SWITCH_ROOT_NO_SYNC), 0);
    });
}

TEST(RootSwitching, APreparedDirectoryBecomesTheRootEitherWay) {
    for (const bool force_move : {false, true})
        run_isolated(own_mounts, [&] {
            ASSERT_EQ(mknod("/mnt/mark", S_IFREG | 0600, 0), 0);
            ASSERT_EQ(mount_switch_root_full("/mnt", MS_SLAVE, force_move), 0);
            EXPECT_EQ(access("/mark", F_OK), 0);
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
            char free_place[] = "/mnt/a/free";
            char *keep[] = {free_place, nullptr};
            ASSERT_EQ(bind_remount_recursive("/mnt/a", MS_RDONLY, mask, keep), 0);
            EXPECT_TRUE(flags_of("/mnt/a") & ST_RDONLY) << "wasn't even a mount";
            EXPECT_EQ(flags_of("/mnt/a/b") & (ST_RDONLY | ST_NOSUID), ST_RDONLY | ST_NOSUID | 0ul);
            EXPECT_FALSE(flags_of("/mnt/a/free") & ST_RDONLY);
            EXPECT_FALSE(flags_of("/mnt") & ST_RDONLY);
            ASSERT_EQ(bind_remount_recursive("/mnt/a", 0, mask, nullptr), 0);
            EXPECT_FALSE(flags_of("/mnt/a/b") & ST_RDONLY);
        });
}

TEST(MountAttributes, AMountMayBeADescriptorFirst) {
    run_isolated(own_mounts, [] {
        const int fd = make_fsmount(LOG_ERR, "tmpfs", "tmpfs", MS_NOEXEC, "mode=0711,nodev", -1);
        ASSERT_GE(fd, 0);
        ASSERT_EQ(mount_exchange_graceful(fd, "/mnt", true), 0);
        EXPECT_EQ(flags_of("/mnt") & (ST_NOEXEC | ST_NODEV), ST_NOEXEC | ST_NODEV | 0ul);
        struct stat status;
        ASSERT_EQ(stat("/mnt", &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0711u);
        EXPECT_LT(make_fsmount(LOG_DEBUG, "x", "no-such-type", 0, nullptr, -1), 0);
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

TEST(ApiFilesystems, TheirPlacesAreNobodyElses) {
    EXPECT_TRUE(mount_point_is_api("/proc//") && mount_point_is_api("/sys/fs/cgroup/cpu"));
    EXPECT_FALSE(mount_point_is_api("/sys/fs/cgroupx") || mount_point_is_api("/home"));
    EXPECT_TRUE(mount_point_ignore("/run/host/x") && mount_point_ignore("/proc/kmsg"));
    EXPECT_FALSE(mount_point_ignore("/run/hosts"));
}

TEST(ApiFilesystems, ABareRootGetsAllThatProgramsExpect) {
    run_isolated(own_mounts, [] {
        ASSERT_EQ(mount_switch_root_full("/mnt", MS_PRIVATE, false), 0);
        ASSERT_GE(mount_setup_early(), 0);
        ASSERT_EQ(mount_setup(false, false), 0);
        for (const char *path : {"/proc/self/mountinfo", "/sys/kernel", "/dev/null", "/dev/fd", "/dev/shm",
                                 "/run/credentials", "/run/corvane/inaccessible/reg"})
            EXPECT_EQ(access(path, F_OK), 0) << path;
        EXPECT_GT(path_is_mount_point("/run", nullptr, 0), 0);
    });
}
