/*
 * Checks process references, which pair a PID with a pidfd, from their creation through signalling
 * to the walk over /proc. A pidfd keeps naming the process it was opened for, so a dead process is
 * told from a later one with the same number; without a pidfd, the calls go by number alone. The
 * tests decide when a child dies and when it is reaped, because its PID stays taken until it has
 * been waited for.
 */
#include "basic/collections/key-hashing.h"
#include "basic/process/child-process.h"
#include "basic/process/process-reference.h"
#include "fundamental/ownership.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// The child never returns from here, so it cannot run the rest of the test a second time. Only a
// signal ends it.
pid_t idle_child() {
    const pid_t pid = fork();
    if (pid == 0)
        for (;;)
            pause();
    return pid;
}

// WNOWAIT leaves the dead child unreaped, so its PID cannot be given away yet. Waiting also makes
// sure that the kill has taken effect before the caller looks.
void make_zombie(pid_t pid) {
    siginfo_t status;
    kill(pid, SIGKILL);
    EXPECT_EQ(waitid(P_PID, static_cast<id_t>(pid), &status, WEXITED | WNOWAIT), 0);
}

TEST(ProcessReferences, FromPidsTextsAndPidfds) {
    // Compared again after the scope below has closed, so a descriptor leaked by any call in
    // between shows up, the failing calls included.
    const auto before = open_descriptors();
    {
        OwnedPidRef self, other, none;
        EXPECT_EQ(pidref_set_pid(&self, 0), 0);
        EXPECT_TRUE(pidref_is_self(&self));
        EXPECT_EQ(pidref_verify(&self), 1);
        EXPECT_EQ(pidref_set_pid(&none, -1), -ESRCH);
        EXPECT_EQ(pidref_set_pidstr(&none, "12x"), -EINVAL);
        EXPECT_FALSE(pidref_is_set(&none));
        EXPECT_EQ(pidref_set_pidstr(&other, std::to_string(getpid()).c_str()), 0);
        EXPECT_EQ(pidref_compare_func(&self, &other), 0);
        pidref_done(&other);

        // The reference gets a duplicate, not the descriptor itself, so both references can close
        // their own.
        EXPECT_EQ(pidref_set_pidfd(&other, self.fd), 0);
        EXPECT_NE(other.fd, self.fd);
        EXPECT_TRUE(pidref_is_self(&other));
        EXPECT_EQ(pidref_set_pidfd(&none, -1), -EBADF);

        const int file = open("/dev/null", O_RDONLY | O_CLOEXEC);
        // On failure the two calls differ in ownership: "take" leaves the descriptor open with the
        // caller, "consume" closes it all the same.
        EXPECT_EQ(pidref_set_pidfd_take(&none, file), -ENOTTY);
        EXPECT_GE(fcntl(file, F_GETFD), 0);
        EXPECT_EQ(pidref_set_pidfd_consume(&none, file), -ENOTTY);
        EXPECT_LT(fcntl(file, F_GETFD), 0);

        using HeapRef = Owned<PidRef, pidref_free>;
        HeapRef copy, empty, made;
        EXPECT_EQ(pidref_dup(&self, Out(copy)), 0);
        EXPECT_EQ(pidref_verify(copy.get()), 1);
        // Copying a null reference succeeds and yields an unset one.
        EXPECT_EQ(pidref_dup(nullptr, Out(empty)), 0);
        EXPECT_FALSE(pidref_is_set(empty.get()));
        EXPECT_EQ(pidref_new_from_pid(1, Out(made)), 0);
        EXPECT_EQ(made->pid, 1);
    }
    EXPECT_EQ(open_descriptors(), before);
}

TEST(ProcessReferences, AKilledProcessIsNeverMistakenForAnother) {
    OwnedPidRef child;
    ASSERT_EQ(pidref_set_pid(&child, idle_child()), 0);
    EXPECT_EQ(pidref_is_alive(&child), 1);
    EXPECT_EQ(pidref_is_my_child(&child), 1);
    EXPECT_EQ(pidref_is_kernel_thread(&child), 0);
    char *comm = nullptr;
    EXPECT_EQ(pidref_get_comm(&child, &comm), 0);
    free(comm);

    make_zombie(child.pid);
    // A zombie no longer counts as alive, but it is still unwaited until the waitpid() below reaps
    // it.
    EXPECT_EQ(pidref_is_alive(&child), 0);
    EXPECT_EQ(pidref_is_unwaited(&child), 1);

    EXPECT_EQ(waitpid(child.pid, nullptr, 0), child.pid);
    EXPECT_EQ(pidref_is_unwaited(&child), 0);
    EXPECT_EQ(pidref_is_alive(&child), 0);
    EXPECT_EQ(pidref_kill(&child, SIGKILL), -ESRCH);

    // As if this process had got the PID: only the pidfd tells.
    child.pid = getpid();
    // The value 99 is a marker: a failed lookup must leave the output alone. Going by number alone
    // would find this living process and return its user and name.
    uid_t uid = 99;
    EXPECT_EQ(pidref_verify(&child), -ESRCH);
    EXPECT_EQ(pidref_get_uid(&child, &uid), -ESRCH);
    EXPECT_EQ(uid, 99u);
    comm = nullptr;
    EXPECT_EQ(pidref_get_comm(&child, &comm), -ESRCH);
    EXPECT_EQ(comm, nullptr);
}

TEST(ProcessReferences, WorkByPidOnOldKernels) {
    run_in_child([] {
        // Stands for a kernel without pidfds: the reference is still made, with -EBADF in place of
        // the descriptor.
        refuse_calls({{SYS_pidfd_open, ENOSYS}});
        OwnedPidRef child;
        ASSERT_EQ(pidref_set_pid(&child, idle_child()), 0);
        EXPECT_EQ(child.fd, -EBADF);
        // The result is 0, not the 1 that a reference with a pidfd gives, as nothing confirms that
        // the number still means the same process.
        EXPECT_EQ(pidref_verify(&child), 0);
        EXPECT_EQ(pidref_is_alive(&child), 1);
        EXPECT_EQ(pidref_kill(&child, SIGKILL), 0);
        EXPECT_EQ(waitpid(child.pid, nullptr, 0), child.pid);
        EXPECT_EQ(pidref_is_unwaited(&child), 0);
    });
}

TEST(ProcessReferences, QueueASignalWithAValue) {
    for (const bool with_pidfd : {true, false})
        run_in_child([=] {
            OwnedPidRef self;
            ASSERT_EQ(pidref_set_pid(&self, 0), 0);
            if (!with_pidfd) {
                close(self.fd);
                // Marks the reference as having no pidfd, so that the closed number is neither
                // used nor closed again.
                self.fd = -EBADF;
            }
            sigset_t set;
            sigemptyset(&set);
            sigaddset(&set, SIGUSR1);
            // Blocked, the signal stays pending until sigwaitinfo() fetches it; otherwise its
            // default action would end this process.
            sigprocmask(SIG_BLOCK, &set, nullptr);
            ASSERT_EQ(pidref_sigqueue(&self, SIGUSR1, 42), 0);
            siginfo_t info;
            ASSERT_EQ(sigwaitinfo(&set, &info), SIGUSR1);
            EXPECT_EQ(info.si_value.sival_int, 42);
            EXPECT_EQ(info.si_code, SI_QUEUE);
            EXPECT_EQ(info.si_pid, getpid());
        });
}

TEST(ProcessReferences, StoppedProcessesGoOnToSeeTheSignal) {
    OwnedPidRef child;
    ASSERT_EQ(pidref_set_pid(&child, idle_child()), 0);
    siginfo_t status;
    ASSERT_EQ(pidref_kill(&child, SIGSTOP), 0);
    // Waits until the child has really stopped, so that the next signal meets a stopped process.
    EXPECT_EQ(waitid(P_PID, static_cast<id_t>(child.pid), &status, WSTOPPED), 0);
    // SIGTERM stays pending while a process is stopped. Without the SIGCONT after it, the next
    // waitid() would wait forever.
    EXPECT_EQ(pidref_kill_and_sigcont(&child, SIGTERM), 0);
    EXPECT_EQ(waitid(P_PID, static_cast<id_t>(child.pid), &status, WEXITED), 0);
    EXPECT_EQ(status.si_status, SIGTERM);
    EXPECT_EQ(pidref_kill(nullptr, SIGTERM), -ESRCH);
}

TEST(ProcessReferences, PidfdsThatCannotBeResolved) {
    OwnedPidRef self;
    ASSERT_EQ(pidref_set_pid(&self, 0), 0);
    // The process behind the pidfd has no PID in the new namespace, hence -EREMOTE, while a number
    // that is not open gives -EBADF.
    run_isolated({.namespaces = CLONE_NEWPID | CLONE_NEWNS}, [&] {
        pid_t pid;
        EXPECT_EQ(pidfd_get_pid(self.fd, &pid), -EREMOTE);
        EXPECT_EQ(pidfd_get_pid(9999, &pid), -EBADF);
    });
    // With /proc emptied, the PID of a valid pidfd cannot be found out, and the error must not
    // blame the descriptor.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc"}}, [&] {
        pid_t pid;
        EXPECT_EQ(pidfd_get_pid(self.fd, &pid), -ENOSYS);
    });
}

TEST(ProcessReferences, EveryProcessOnce) {
    run_isolated({.namespaces = CLONE_NEWPID | CLONE_NEWNS}, [] {
        const pid_t child = idle_child();
        DIR *proc;
        ASSERT_EQ(proc_dir_open(&proc), 0);
        std::vector<pid_t> found;
        for (;;) {
            OwnedPidRef ref;
            // A positive result brings a process, 0 ends the walk.
            const int r = proc_dir_read_pidref(proc, &ref);
            ASSERT_GE(r, 0);
            if (r == 0)
                break;
            found.push_back(ref.pid);
        }
        closedir(proc);
        // The new namespace holds just its first process and the child, so the list can be
        // compared exactly. /proc lists PIDs in rising order.
        EXPECT_EQ(found, (std::vector<pid_t>{1, child}));
    });
}

} // namespace
