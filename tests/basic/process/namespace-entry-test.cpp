/*
 * Opens, compares and enters the namespaces of other processes. Inhabitant supplies a process in
 * new namespaces, whose number the tests pass to namespace_open() to get descriptors for
 * namespace_fork(). Tests that would move the calling process itself or leave children behind run
 * in a child. Where the system gives no right to make namespaces, the tests that need them are
 * skipped.
 */
#include "basic/io/descriptor.h"
#include "basic/process/namespace-entry.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A process that lives in new namespaces of these kinds until it is ended.
class Inhabitant {
public:
    explicit Inhabitant(int namespaces) {
        int report[2];
        EXPECT_EQ(pipe2(report, O_CLOEXEC), 0);
        founder_ = fork();
        if (founder_ == 0) {
            // If the test dies without running the destructor, the founder is killed, and the
            // death of the founder in turn kills the inhabitant.
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            // A new PID namespace takes in only later children of the caller, hence the second
            // fork(). The founder itself stays outside, so the number it gets and reports is the
            // one that is valid for the test.
            pid = unshare(namespaces) == 0 ? fork() : -1;
            if (pid == 0) {
                prctl(PR_SET_PDEATHSIG, SIGKILL);
                for (;;)
                    pause();
            }
            (void) !write(report[1], &pid, sizeof(pid));
            for (;;)
                pause();
        }
        // With this end closed, the read below returns instead of blocking if the founder dies
        // before it reports.
        close(report[1]);
        EXPECT_EQ(read(report[0], &pid, sizeof(pid)), static_cast<ssize_t>(sizeof(pid)));
        close(report[0]);
    }
    ~Inhabitant() {
        // It may not have come to ask for its death signal yet. The founder keeps its number from being
        // reused.
        if (pid > 0)
            kill(pid, SIGKILL);
        sigkill_wait(founder_);
    }

    pid_t pid; // -1 without the right to make namespaces

private:
    pid_t founder_;
};

TEST(Namespaces, ToldApart) {
    // Compared again after the block, so the owners must have closed everything by then and the
    // failed namespace_open() must have left nothing open.
    const auto before = open_descriptors();
    {
        OwnedFd net, pid, user, root;
        ASSERT_EQ(namespace_open(0, Out(pid), nullptr, Out(net), Out(user), Out(root)), 0);
        EXPECT_EQ(fd_is_ns(net.get(), CLONE_NEWNET), 1);
        EXPECT_EQ(fd_is_ns(net.get(), CLONE_NEWPID), 0);
        EXPECT_EQ(fd_is_ns(pid.get(), CLONE_NEWPID), 1);
        // A folder or an ordinary file of /proc is not an error but simply no namespace, so the
        // answer is 0.
        EXPECT_EQ(fd_is_ns(root.get(), CLONE_NEWNET), 0);
        EXPECT_EQ(fd_is_ns(OwnedFd(open("/proc/self/status", O_RDONLY)).get(), CLONE_NEWNET), 0);
        // Linux numbers processes up to 4194304 at most, so no process can have this number.
        EXPECT_EQ(namespace_open(0x3fffffff, Out(pid), nullptr, nullptr, nullptr, nullptr), -ENOENT);
    }
    EXPECT_EQ(open_descriptors(), before);

    const Inhabitant other(CLONE_NEWNET);
    if (other.pid < 0)
        GTEST_SKIP() << "no right to make namespaces";
    // 1 means the same namespace and 0 another one. Only the network was unshared, so the UTS
    // namespace is still shared.
    EXPECT_EQ(in_same_namespace(0, other.pid, NAMESPACE_NET), 0);
    EXPECT_EQ(in_same_namespace(getpid(), other.pid, NAMESPACE_UTS), 1);
    pid_t leader;
    EXPECT_EQ(namespace_get_leader(other.pid, NAMESPACE_NET, &leader), 0);
    // The founder unshared before it forked and so lives in the same new network namespace. It is
    // the leader, not its child.
    EXPECT_NE(leader, other.pid);
    EXPECT_EQ(in_same_namespace(leader, other.pid, NAMESPACE_NET), 1);
}

TEST(Namespaces, AChildInsideGivesBackItsExitStatus) {
    run_in_child([] {
        const Inhabitant other(CLONE_NEWPID | CLONE_NEWNS | CLONE_NEWNET);
        if (other.pid < 0)
            GTEST_SKIP() << "no right to make namespaces";
        OwnedFd pidns, mntns, netns, userns, root;
        ASSERT_EQ(namespace_open(other.pid, Out(pidns), Out(mntns), Out(netns), Out(userns), Out(root)), 0);
        for (const int status : {0, 7}) {
            pid_t pid = 0;
            const int r = namespace_fork("(outer)", "(inner)", nullptr, 0, FORK_RESET_SIGNALS, pidns.get(),
                                         mntns.get(), netns.get(), userns.get(), root.get(), &pid);
            ASSERT_GE(r, 0);
            // Here the code runs inside the namespaces. Its parent is outside the PID namespace
            // and can't be seen, so getppid() gives 0. A failed check exits with 1, which neither
            // of the two statuses can be mistaken for.
            if (r == 0)
                _exit(pid == getpid() && getppid() == 0 ? status : 1);
            EXPECT_EQ(wait_for_terminate_and_check("(outer)", pid, {}), status);
        }
        pid_t pid = 0;
        // The call succeeds, as a process is forked before the namespace is entered. The failure
        // comes back as that process's exit status.
        ASSERT_EQ(namespace_fork("(outer)", "(inner)", nullptr, 0, {}, root.get(), -1, -1, -1, -1, &pid), 1);
        EXPECT_EQ(wait_for_terminate_and_check("(outer)", pid, {}), 1); // a folder is no namespace
    });
}

TEST(UserNamespaces, MadeFromMaps) {
    run_in_child([] {
        const OwnedFd userns(userns_acquire("0 1000 1\n", "0 1000 1\n"));
        // In place of a descriptor the owner may hold a negative error number, which is looked at
        // here.
        if (userns.get() == -EPERM || userns.get() == -ENOSPC)
            GTEST_SKIP() << "no right to make user namespaces";
        EXPECT_EQ(fd_is_ns(userns.get(), CLONE_NEWUSER), 1);
        EXPECT_EQ(userns_acquire("nonsense", "0 1000 1\n"), -EINVAL);
        // Neither the good map nor the refused one may leave a helper process to be waited for.
        EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
        EXPECT_EQ(errno, ECHILD);
        // The maps make the single inner id 0 out of the outer id 1000, and after entering, the
        // process must have that inner id.
        EXPECT_EQ(namespace_enter(-1, -1, -1, userns.get(), -1), 0);
        EXPECT_EQ(getuid(), 0u);
    });
}

TEST(MountNamespaces, NothingLeadsBack) {
    const ScratchFolder folder;
    run_isolated({.namespaces = CLONE_NEWNS}, [&] {
        EXPECT_EQ(detach_mount_namespace(), 0);
        // 0 means that this process and its parent are in different mount namespaces.
        EXPECT_EQ(in_same_namespace(0, getppid(), NAMESPACE_MOUNT), 0);
    });
}

} // namespace
