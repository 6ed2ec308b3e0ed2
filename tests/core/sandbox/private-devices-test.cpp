/*
 * Checks the /dev, /proc and empty file systems that a sandbox gets in place of the host's. Each
 * case runs in a mount namespace, some with a user or PID namespace added to change which mounts
 * and device nodes are allowed. It calls the mounting function for a place below /run and looks at
 * the result through paths, flags and mountinfo. Where a call is repeated on the same place, 1
 * turns into 0.
 */
#include "core/sandbox/private-devices.h"

#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

static MountEntry entry(const char *path) {
    MountEntry m = {};
    m.path_const = path;
    return m;
}

// The mounts are put together below /run/corvane and then moved away, so both the folders and the
// mounts there have to be gone. Either could be left without the other being noticed.
static void expect_no_temporary_mounts() {
    EXPECT_TRUE(std::filesystem::is_empty("/run/corvane"));
    EXPECT_EQ(text_of_file("/proc/self/mountinfo").find("/run/corvane/"), std::string::npos);
}

static void expect_private_dev() {
    ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
    const MountEntry m = entry("/run/root/dev");
    const int r = mount_private_dev(&m, RUNTIME_SCOPE_SYSTEM);
    ASSERT_EQ(r, 1) << strerror(-r);
    struct statvfs status = {};
    ASSERT_EQ(statvfs("/run/root/dev", &status), 0);
    // It gets read-only when everything else has its place there.
    EXPECT_EQ(status.f_flag & (ST_RDONLY | ST_NOSUID | ST_NOEXEC), unsigned(ST_NOSUID | ST_NOEXEC));
    ASSERT_EQ(statvfs("/run/root/dev/shm", &status), 0);
    EXPECT_FALSE(status.f_flag & ST_RDONLY);
    // A relative target keeps working wherever this /dev ends up being mounted.
    EXPECT_EQ(std::filesystem::read_symlink("/run/root/dev/char/1:3"), "../null");
    EXPECT_EQ(std::filesystem::read_symlink("/run/root/dev/log"), "/run/corvane/journal/dev-log");
    // Reading shows that the node works as a device and isn't just a name. The byte starts as 'x',
    // so a zero can only come from the read.
    const int fd = open("/run/root/dev/char/1:5", O_RDONLY | O_CLOEXEC);
    char byte = 'x';
    EXPECT_EQ(read(fd, &byte, 1), 1);
    EXPECT_EQ(byte, 0);
    close(fd);
    for (const char *absent : {"kmsg", "mem", "sda", "loop-control"})
        EXPECT_LT(access((std::string("/run/root/dev/") + absent).c_str(), F_OK), 0) << absent;
    expect_no_temporary_mounts();
}

TEST(PrivateDevices, HoldOnlyWhatEveryProgramNeeds) {
    run_isolated({CLONE_NEWNS, {"/run"}}, expect_private_dev);
}

TEST(PrivateDevices, AreBorrowedWhereNobodyMayMakeNodes) {
    run_isolated({CLONE_NEWNS | CLONE_NEWUSER, {"/run"}}, [] {
        // The flag is carried from call to call. It starts as true and goes false once making a
        // node is refused, so later nodes are borrowed from the host straight away. A missing path
        // or a file that is no device says nothing about that right and leaves the flag alone.
        bool make_devnode = true;
        ASSERT_EQ(mkdir("/run/dev", 0755), 0);
        EXPECT_EQ(clone_device_node("/dev/no-such-node", "/run", &make_devnode), -ENXIO);
        EXPECT_EQ(clone_device_node("/proc/version", "/run", &make_devnode), -EINVAL);
        EXPECT_TRUE(make_devnode);
        EXPECT_EQ(clone_device_node("/dev/null", "/run", &make_devnode), 0);
        EXPECT_FALSE(make_devnode);
        // The whole /dev must look the same when its nodes are borrowed.
        expect_private_dev();
    });
}

TEST(PrivateFileSystems, ProcShowsWhatItIsToldTo) {
    run_isolated({CLONE_NEWNS | CLONE_NEWPID, {"/run"}}, [] {
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        const MountEntry m = entry("/run/root/proc");
        ASSERT_EQ(mount_procfs(&m, PROTECT_PROC_INVISIBLE, PROC_SUBSET_PID, RUNTIME_SCOPE_SYSTEM), 1);
        // The subset keeps the processes, such as 1, but drops other files, such as version.
        EXPECT_EQ(access("/run/root/proc/1/status", F_OK), 0);
        EXPECT_LT(access("/run/root/proc/version", F_OK), 0);
        EXPECT_NE(text_of_file("/proc/self/mountinfo").find("hidepid=invisible"), std::string::npos);
        expect_no_temporary_mounts();
    });
}

TEST(PrivateFileSystems, TheHostsOnesServeWithoutTheRight) {
    run_isolated({CLONE_NEWNS | CLONE_NEWUSER, {"/run"}}, [] {
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        const MountEntry m = entry("/run/root/proc");
        // Without a PID namespace of its own, the case may not mount a new procfs, so the host's
        // one is bound here. The second call finds it in place and returns 0.
        EXPECT_EQ(mount_procfs(&m, PROTECT_PROC_DEFAULT, PROC_SUBSET_ALL, RUNTIME_SCOPE_SYSTEM), 1);
        EXPECT_EQ(access("/run/root/proc/version", F_OK), 0);
        EXPECT_EQ(mount_procfs(&m, PROTECT_PROC_DEFAULT, PROC_SUBSET_ALL, RUNTIME_SCOPE_SYSTEM), 0);
        expect_no_temporary_mounts();
    });
}

TEST(PrivateFileSystems, EmptyOnesCoverWhatWasThere) {
    run_isolated({CLONE_NEWNS, {"/run"}}, [] {
        MountEntry m = entry("/run/a");
        m.options_const = "mode=0700,size=4m";
        // Each mkdir() gives 0 or -1, so the sum is 0 only when both succeed.
        ASSERT_EQ(mkdir("/run/a", 0755) + mkdir("/run/a/b", 0755), 0);
        EXPECT_EQ(mount_run(&m), 1);
        EXPECT_TRUE(std::filesystem::is_empty("/run/a"));
        EXPECT_EQ(mount_run(&m), 0);
        // The place is a mount point by now, so this leaves it alone as well. mount_tmpfs() is
        // different: it replaces what is there and returns 1.
        EXPECT_EQ(mount_bind_sysfs(&m), 0);
        EXPECT_EQ(mount_tmpfs(&m), 1);
        const std::string mounts = text_of_file("/proc/self/mountinfo");
        // Both searches stop at the same position unless the path is listed twice. The space at
        // the end keeps longer paths out.
        EXPECT_EQ(mounts.find("/run/a "), mounts.rfind("/run/a ")); // the first one went away
    });
}
