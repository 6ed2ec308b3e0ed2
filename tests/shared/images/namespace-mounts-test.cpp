/*
 * Mounts folders, files and disk images into the namespace of another process and looks at the
 * result from outside. share_folder() has to run first, since OtherProcess binds the shared folder
 * when it starts. After that, whatever is mounted below /run/propagate arrives in the other
 * namespace at /run/incoming, from where it is moved to its target. Both tests end by checking
 * that nothing is left in the shared folder, and they run a second time with the newer mount calls
 * refused.
 */
#include "shared/images/namespace-mounts.h"

#include "tests/support/disk-image.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A process in a mount namespace of its own, which sees what is mounted below /run/propagate in
// /run/incoming.
class OtherProcess {
public:
    // Returns only when the child has its namespace ready, which a byte through the pipe tells.
    // Before that a mount could be missed.
    OtherProcess() {
        int ready[2];
        EXPECT_EQ(pipe(ready), 0);
        const pid_t pid = fork();
        if (pid == 0) {
            // The order matters: first a namespace of its own, then slave mounts, so that nothing
            // goes back to the parent, and only then the bind, which goes on receiving what is
            // mounted in the shared folder.
            const bool done = unshare(CLONE_NEWNS) == 0 &&
                              mount(nullptr, "/", nullptr, MS_REC | MS_SLAVE, nullptr) == 0 &&
                              mount("/run/propagate", "/run/incoming", nullptr, MS_BIND, nullptr) == 0 &&
                              write(ready[1], "x", 1) == 1;
            // The child just keeps its namespace alive until it is killed. If a step failed it
            // exits without sending the byte.
            while (done)
                pause();
            _exit(1);
        }
        // With this end still open here, the read would never see the end of the pipe after a
        // failed child and would hang.
        close(ready[1]);
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1);
        close(ready[0]);
        EXPECT_EQ(pidref_set_pid(&ref_, pid), 0);
    }
    ~OtherProcess() {
        pidref_kill(&ref_, SIGKILL);
        // Reaps the child; its namespace and all mounts in it end with it.
        waitpid(ref_.pid, nullptr, 0);
    }
    const PidRef *get() const { return &ref_; }
    // The kernel resolves /proc/PID/root in the mount namespace of that process, so the tests need
    // not enter it.
    std::string sees(const std::string &path) const {
        return "/proc/" + std::to_string(ref_.pid) + "/root" + path;
    }
    int bind(const std::string &source, const std::string &target, bool read_only = false,
             bool make = true) const {
        return bind_mount_in_namespace(&ref_, "/run/propagate", "/run/incoming", source.c_str(),
                                       target.c_str(), read_only, make);
    }

private:
    OwnedPidRef ref_;
};

void share_folder() {
    mkdir("/run/propagate", 0700);
    mkdir("/run/incoming", 0700);
    // Propagation can be set only on a mount point, so the folder is first bound onto itself.
    ASSERT_EQ(mount("/run/propagate", "/run/propagate", nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount(nullptr, "/run/propagate", nullptr, MS_SHARED, nullptr), 0);
}

void test_image() {
    if (access("/dev/loop-control", R_OK | W_OK) < 0)
        GTEST_SKIP() << "no right to loop devices";
    share_folder();
    const ScratchFolder root;
    // The home partition needs a folder in the root file system to be mounted on.
    root.folder("home");
    const DiskImage disk({{.type = "root", .folder = root.path()}, {.type = "home"}});
    ASSERT_TRUE(disk) << disk.problem();
    const OtherProcess other;
    for (const bool read_only : {false, true}) {
        const std::string place = read_only ? "/run/fixed" : "/run/changing";
        ASSERT_EQ(mount_image_in_namespace(other.get(), "/run/propagate", "/run/incoming",
                                           disk.path().c_str(), place.c_str(), read_only, true, nullptr,
                                           nullptr),
                  0);
        for (const char *partition : {"", "/home"}) {
            struct statvfs status;
            const std::string path = other.sees(place + partition);
            // An ext file system has lost+found at its top, so this tells a mounted partition from
            // an empty folder.
            EXPECT_EQ(access((path + "/lost+found").c_str(), F_OK), 0) << path;
            ASSERT_EQ(statvfs(path.c_str(), &status), 0);
            // ST_RDONLY is 1, so the masked value can be compared with the bool directly.
            EXPECT_EQ(status.f_flag & ST_RDONLY, read_only) << path;
            EXPECT_TRUE(status.f_flag & ST_NODEV) << path;
        }
    }
    EXPECT_TRUE(std::filesystem::is_empty("/run/propagate"));
}

void test_binding() {
    share_folder();
    const ScratchFolder scratch;
    const std::string folder = scratch.folder("folder"), file = scratch.file("folder/file", "text"),
                      link = scratch.link("link", "folder/file");
    // The source is shared on purpose. If its copy in the other namespace stayed tied to it, the
    // mount made later at place/inner would show up here as well.
    ASSERT_EQ(mount(folder.c_str(), folder.c_str(), nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount(nullptr, folder.c_str(), nullptr, MS_SHARED, nullptr), 0);
    const OtherProcess other;
    EXPECT_EQ(other.bind(folder, "/run/new/place"), 0);
    // The source is a link and must be followed to the file.
    EXPECT_EQ(other.bind(link, "/run/other/file", true), 0);
    EXPECT_EQ(text_of_file(other.sees("/run/new/place/file")), "text");
    EXPECT_EQ(text_of_file(other.sees("/run/other/file")), "text");
    EXPECT_EQ(access(other.sees("/run/new/place/file").c_str(), W_OK), 0);
    // A read-only mount refuses writing even to root, whatever the mode of the file.
    EXPECT_EQ(access(other.sees("/run/other/file").c_str(), W_OK), -1);
    struct stat status;
    ASSERT_EQ(stat("/run/other/file", &status), 0); // the inode below, which this process sees
    // For a file the mount point that is made is an empty regular file that nobody can execute.
    EXPECT_TRUE(S_ISREG(status.st_mode) && status.st_size == 0 && !(status.st_mode & 0111));
    EXPECT_TRUE(std::filesystem::is_empty("/run/new/place"));
    // This target lies in the folder bound before, so its mount point is created in the source
    // itself and is seen here as folder/inner.
    EXPECT_EQ(other.bind(folder, "/run/new/place/inner"), 0);
    EXPECT_EQ(text_of_file(other.sees("/run/new/place/inner/file")), "text");
    EXPECT_TRUE(std::filesystem::is_empty(folder + "/inner")); // nobody else sees it

    // With make off a missing target is an error. The next call may make its target, but has no
    // source.
    EXPECT_EQ(other.bind(folder, "/run/nowhere", false, false), -ENOENT);
    EXPECT_EQ(other.bind("/run/missing", "/run/nowhere"), -ENOENT);
    EXPECT_TRUE(std::filesystem::is_empty("/run/propagate"));
    for (const auto &left : std::filesystem::directory_iterator("/tmp"))
        EXPECT_NE(left.path().filename().string().rfind("propagate.", 0), 0u);
}

} // namespace

TEST(NamespaceMounts, ReachAnotherProcess) {
    const Isolation isolation = {.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}};
    // Each test runs twice, once with whatever the kernel offers and once with ENOSYS for the
    // newer calls, so that the older way is tried too.
    for (void (*const test)() : {test_binding, test_image}) {
        run_isolated(isolation, test);
        run_isolated(isolation, [&] {
            refuse_calls({{SYS_mount_setattr, ENOSYS},
                          {SYS_open_tree, ENOSYS},
                          {SYS_move_mount, ENOSYS}}); // an older kernel
            test();
        });
    }
}

TEST(NamespaceMounts, NeedAnotherNamespace) {
    OwnedPidRef self;
    ASSERT_EQ(pidref_set_pid(&self, getpid()), 0);
    // The own process shares its namespace with the caller, which is refused before anything is
    // mounted. No process at all is another error.
    EXPECT_EQ(bind_mount_in_namespace(&self, "/", "/", "/etc", "/etc", false, false), -EINVAL);
    EXPECT_EQ(bind_mount_in_namespace(&PIDREF_NULL, "/", "/", "/etc", "/etc", false, false), -ESRCH);
}
