/*
 * Checks how children are forked, awaited, killed, spawned and cloned. expect_in_child() carries
 * most of the fork tests: the child evaluates a condition about itself and tells the answer by its
 * exit status, which either safe_fork_full() or the helper collects. child_that() makes plain
 * children for the tests of waiting and killing. Tests that change limits, the environment or the
 * reaper for good run in another child, and signal masks are put back, so that later tests find
 * the process as it was.
 */
#include "basic/files/file-reading.h"
#include "basic/io/descriptor.h"
#include "basic/process/capabilities.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <atomic>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// Without a new mask sigprocmask() only reads, and its first argument doesn't matter.
sigset_t signal_mask() {
    sigset_t mask;
    sigprocmask(SIG_SETMASK, nullptr, &mask);
    return mask;
}

// Only the signals that exist: the rest of the record is padding.
bool same_mask(const sigset_t &a, const sigset_t &b) {
    for (int signal = 1; signal <= 64; signal++)
        if (sigismember(&a, signal) != sigismember(&b, signal))
            return false;
    return true;
}

// Runs the check in a child made with the flags. Its exit status tells whether it held.
void expect_in_child(ForkFlags flags, const std::function<bool()> &holds, const int *stdio = nullptr,
                     std::vector<int> except = {}) {
    // Taken before the fork, to see afterwards that the parent got its own mask back, whatever was
    // blocked in between.
    const sigset_t mask = signal_mask();
    pid_t pid = 0;
    const int r = safe_fork_full("(test-child)", stdio, except.data(), except.size(), flags, &pid);
    ASSERT_GE(r, 0);
    // Here pid must be the child's own, and a process number cached by the parent must not
    // survive. _exit() keeps the child from running on into the remaining tests.
    if (r == 0)
        _exit(pid == getpid() && getpid_cached() == getpid() && holds() ? 0 : 1);
    EXPECT_TRUE(same_mask(signal_mask(), mask));
    // With FORK_WAIT the child is already collected, and a bad exit status has come back as an
    // error in r. A second wait would find no child.
    if (!(flags & FORK_WAIT)) {
        EXPECT_EQ(wait_for_terminate_and_check("(test-child)", pid, WAIT_LOG), 0);
    }
}

int death_signal() {
    int signal = -1;
    prctl(PR_GET_PDEATHSIG, &signal);
    return signal;
}

TEST(Forking, SignalsOfTheChild) {
    const sigset_t old = signal_mask();
    sigset_t blocked;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGUSR1);
    // Makes the mask differ from an empty one, so a child that merely unblocks everything doesn't
    // pass for one that keeps it.
    sigprocmask(SIG_BLOCK, &blocked, nullptr);
    signal(SIGUSR2, SIG_IGN);

    const sigset_t parent_mask = signal_mask();
    const auto keeps_mask = [&] { return same_mask(signal_mask(), parent_mask); };
    expect_in_child({}, keeps_mask);
    expect_in_child(FORK_WAIT, keeps_mask);
    expect_in_child(FORK_DEATHSIG_SIGTERM, [&] { return keeps_mask() && death_signal() == SIGTERM; });
    expect_in_child(FORK_DEATHSIG_SIGINT, [&] { return keeps_mask() && death_signal() == SIGINT; });
    // If both signals are asked for, SIGTERM wins.
    expect_in_child(FORK_DEATHSIG_SIGTERM | FORK_DEATHSIG_SIGKILL, [&] { return death_signal() == SIGTERM; });
    expect_in_child(FORK_DEATHSIG_SIGKILL, [&] { return death_signal() == SIGKILL; });
    expect_in_child(FORK_RESET_SIGNALS, [] {
        sigset_t none;
        sigemptyset(&none);
        // signal() returns the former handler. An ignored signal stays ignored across fork(), so
        // SIG_DFL shows that the child has reset it.
        return same_mask(signal_mask(), none) && signal(SIGUSR2, SIG_DFL) == SIG_DFL;
    });
    sigprocmask(SIG_SETMASK, &old, nullptr);
    signal(SIGUSR2, SIG_DFL);
}

TEST(Forking, DescriptorsOfTheChild) {
    // One descriptor is to be spared and the other closed. The first is opened with O_CLOEXEC, so
    // that flags of 0 in the child prove that FORK_CLOEXEC_OFF has cleared it.
    const OwnedFd kept(open("/dev/zero", O_RDONLY | O_CLOEXEC)), other(open("/dev/zero", O_RDONLY));
    const auto numbers = [] {
        std::vector<int> open;
        for (int fd = 0; fd < 100; fd++)
            if (fcntl(fd, F_GETFD) >= 0)
                open.push_back(fd);
        return open;
    };
    expect_in_child(FORK_CLOSE_ALL_FDS, [&] { return numbers() == std::vector<int>{0, 1, 2}; });
    expect_in_child(
        FORK_CLOSE_ALL_FDS | FORK_CLOEXEC_OFF,
        [&] {
            return numbers() == std::vector<int>{0, 1, 2, kept.get()} && fcntl(kept.get(), F_GETFD) == 0;
        },
        nullptr, {kept.get()});

    // Compares device numbers, which tell /dev/null from /dev/zero however the descriptor was
    // opened.
    const auto same_file = [](int fd, const char *path) {
        struct stat a, b;
        return fstat(fd, &a) == 0 && stat(path, &b) == 0 && a.st_rdev == b.st_rdev && S_ISCHR(a.st_mode);
    };
    expect_in_child(FORK_REARRANGE_STDIO | FORK_STDOUT_TO_STDERR, [&] {
        return same_file(0, "/dev/null") && same_file(1, "/dev/null") && same_file(2, "/dev/null");
    });
    // A negative entry asks for /dev/null, so the child gets /dev/zero, /dev/null and the stderr
    // of the caller.
    const int stdio[] = {kept.get(), -EBADF, STDERR_FILENO};
    expect_in_child(
        FORK_REARRANGE_STDIO,
        [&] { return same_file(0, "/dev/zero") && same_file(1, "/dev/null") && !same_file(2, "/dev/null"); },
        stdio);
}

TEST(Forking, EnvironmentAndLimitsOfTheChild) {
    setenv("NOTIFY_SOCKET", "/somewhere", true);
    expect_in_child({}, [] { return !getenv("NOTIFY_SOCKET"); });
    expect_in_child(FORK_KEEP_NOTIFY_SOCKET, [] { return getenv("NOTIFY_SOCKET") != nullptr; });
    unsetenv("NOTIFY_SOCKET");
    run_in_child([] {
        struct rlimit many;
        getrlimit(RLIMIT_NOFILE, &many);
        // Raised as far as allowed, so that the 1024 in the child comes from the flag and not from
        // a limit that was there before.
        many.rlim_cur = many.rlim_max;
        setrlimit(RLIMIT_NOFILE, &many);
        expect_in_child(FORK_RLIMIT_NOFILE_SAFE, [] {
            struct rlimit limit;
            return getrlimit(RLIMIT_NOFILE, &limit) == 0 && limit.rlim_cur == 1024;
        });
    });
    expect_in_child({}, [] {
        // The kernel keeps up to 15 characters and a final zero, and the 12 of "(test-child)" fit
        // without being cut.
        char name[17] = {};
        return prctl(PR_GET_NAME, name) == 0 && !strcmp(name, "(test-child)");
    });
}

TEST(Forking, MountsOfTheChildStayThere) {
    if (have_effective_cap(CAP_SYS_ADMIN) <= 0)
        GTEST_SKIP() << "no right to mount";
    const ScratchFolder folder; // below /tmp
    const std::string path = folder.file("file");
    // The child gets a /tmp of its own: it doesn't see the file made outside, and what it creates
    // there must not show up outside either.
    expect_in_child(FORK_WAIT | FORK_NEW_MOUNTNS | FORK_MOUNTNS_SLAVE | FORK_PRIVATE_TMP | FORK_LOG,
                    [&] { return access(path.c_str(), F_OK) < 0 && creat("/tmp/other", 0600) >= 0; });
    EXPECT_EQ(access(path.c_str(), F_OK), 0);
    EXPECT_LT(access("/tmp/other", F_OK), 0);
}

TEST(Forking, OtherThreadsMayChangeVariablesMeanwhile) {
    run_in_child([] {
        alarm(60);
        std::atomic<bool> stop = false;
        // fork() copies only the calling thread. A lock held by this one at that moment would
        // never be released in the child, which would then hang on its variables until the alarm
        // ends the test.
        std::thread other([&] {
            for (int i = 0; !stop; i++)
                setenv("PROGRESS", std::to_string(i).c_str(), true);
        });
        for (int i = 0; i < 100; i++)
            expect_in_child(FORK_WAIT, [] { return true; });
        stop = true;
        other.join();
    });
}

TEST(Forking, TheListOfVariablesMayBeAConstant) {
    run_in_child([] {
        // Such a list may lie in memory that can't be written. A child that changed it in place
        // would crash, and the wait would report that.
        static char *const none[] = {nullptr};
        environ = const_cast<char **>(none);
        expect_in_child(FORK_WAIT, [] { return true; });
    });
}

TEST(Forking, WaitingReportsABadEnd) {
    // Neither way of waiting may leave a descriptor open or a child uncollected, even when the
    // child fails.
    const auto before = open_descriptors();
    for (const ForkFlags flags : {FORK_WAIT, FORK_WAIT | FORK_RESET_SIGNALS}) {
        const int r = safe_fork("(test-fails)", flags, nullptr);
        if (r == 0)
            _exit(3);
        EXPECT_EQ(r, -EPROTO);
    }
    EXPECT_EQ(open_descriptors(), before);
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
    EXPECT_EQ(errno, ECHILD);
}

// Writes what the function returns into a pipe, from a process that nobody else hears of.
pid_t parent_of_detached() {
    OwnedFdPair ends;
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.fds), 0);
    const int r = safe_fork("(test-detached)", FORK_DETACH, nullptr);
    if (r == 0) {
        char byte;
        (void) !read(ends[1], &byte, 1); // the process in between has gone then
        const pid_t parent = getppid();
        (void) !write(ends[1], &parent, sizeof(parent));
        _exit(0);
    }
    // A detached fork returns 1 here. The process in between has ended by then, so the byte sent
    // next lets the child ask for its parent only after it was adopted.
    EXPECT_EQ(r, 1);
    EXPECT_EQ(write(ends[0], "", 1), 1);
    // If this copy stayed open, a child that died without an answer would leave the read below
    // waiting for ever.
    ends.close(1);
    pid_t parent = -1;
    EXPECT_EQ(read(ends[0], &parent, sizeof(parent)), static_cast<ssize_t>(sizeof(parent)));
    return parent;
}

TEST(Forking, DetachedChildrenLeaveNoZombie) {
    run_in_child([] {
        EXPECT_NE(parent_of_detached(), getpid());
        EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
        EXPECT_EQ(errno, ECHILD);
        // To a reaper orphans come back anyway.
        EXPECT_EQ(make_reaper_process(true), 0);
        // As a reaper this process adopts the orphan itself, so it must also collect it.
        EXPECT_EQ(parent_of_detached(), getpid());
        EXPECT_GT(waitpid(-1, nullptr, 0), 0);
    });
}

TEST(Forking, ContradictingFlagsAreMistakes) {
    pid_t pid;
    EXPECT_DEATH(safe_fork("x", FORK_DETACH, &pid), "FORK_DETACH");
    EXPECT_DEATH(safe_fork("x", FORK_DETACH | FORK_WAIT, nullptr), "FORK_DETACH");
    EXPECT_DEATH(safe_fork("x", FORK_DETACH | FORK_DEATHSIG_SIGKILL, nullptr), "FORK_DETACH");
}

pid_t child_that(const std::function<void()> &body) {
    const pid_t pid = fork();
    if (pid == 0) {
        body();
        _exit(0);
    }
    return pid;
}

TEST(Waiting, TellsHowAChildEnded) {
    // An exit status comes back as it is, here 3. Death by a signal becomes -EPROTO, and a child
    // that was already collected gives -ECHILD.
    EXPECT_EQ(wait_for_terminate_and_check("x", child_that([] { _exit(3); }), {}), 3);
    EXPECT_EQ(wait_for_terminate_and_check(nullptr, child_that([] {}), {}), 0);
    EXPECT_EQ(wait_for_terminate_and_check("x", child_that([] { raise(SIGKILL); }), {}), -EPROTO);
    const pid_t gone = child_that([] {});
    EXPECT_EQ(wait_for_terminate(gone, nullptr), 0);
    EXPECT_EQ(wait_for_terminate_and_check("x", gone, {}), -ECHILD);
}

TEST(Waiting, UpToATimeOut) {
    sigset_t child_signal, old;
    sigemptyset(&child_signal);
    sigaddset(&child_signal, SIGCHLD);
    // By default a SIGCHLD that isn't blocked is simply dropped. Blocked, it stays pending, so a
    // child that ends before the wait begins isn't missed.
    sigprocmask(SIG_BLOCK, &child_signal, &old);
    const auto sleeper = [] { sleep(60); };

    EXPECT_EQ(wait_for_terminate_with_timeout(child_that([] {}), 10 * USEC_PER_SEC), 0);
    // Unlike above, a status other than 0 is an error here and not a result.
    EXPECT_EQ(wait_for_terminate_with_timeout(child_that([] { _exit(1); }), USEC_INFINITY), -EPROTO);
    const pid_t slow = child_that(sleeper);
    EXPECT_EQ(wait_for_terminate_with_timeout(slow, 0), -ETIMEDOUT);
    child_that([] {}); // another child's end is no reason to wait longer
    const usec_t start = now(CLOCK_MONOTONIC);
    EXPECT_EQ(wait_for_terminate_with_timeout(slow, 50 * USEC_PER_MSEC), -ETIMEDOUT);
    EXPECT_GE(now(CLOCK_MONOTONIC) - start, 50 * USEC_PER_MSEC);
    EXPECT_EQ(sigkill_wait(slow), 0);
    EXPECT_EQ(wait_for_terminate_with_timeout(slow, USEC_INFINITY), -ECHILD); // not a wait for ever
    // Collects the other child, which the waits for the slow one left behind.
    waitpid(-1, nullptr, 0);
    sigprocmask(SIG_SETMASK, &old, nullptr);
}

TEST(Killing, ReachesStoppedChildren) {
    const pid_t pid = child_that([] { raise(SIGSTOP); });
    siginfo_t status;
    // Waits until the child has really stopped. A stopped process acts on SIGTERM only once it is
    // continued, so sigterm_wait() would hang here if it sent nothing else.
    EXPECT_EQ(waitid(P_PID, static_cast<id_t>(pid), &status, WSTOPPED), 0);
    EXPECT_EQ(sigterm_wait(pid), 0);

    pid_t other = child_that([] { pause(); });
    errno = ELOOP;
    sigkill_waitp(&other);
    sigkill_waitp(nullptr);
    EXPECT_EQ(errno, ELOOP);
    // Signal 0 only asks whether the process exists. A zombie still does, so the failure shows
    // that it was collected too.
    EXPECT_EQ(kill(other, 0), -1);
}

TEST(StartingPrograms, WithEverySignalBlocked) {
    const char *const argv[] = {"sleep", "60", nullptr};
    pid_t pid;
    ASSERT_EQ(posix_spawn_wrapper("/bin/sleep", const_cast<char *const *>(argv), environ, &pid), 0);
    OwnedString blocked;
    EXPECT_EQ(
        get_proc_field(("/proc/" + std::to_string(pid) + "/status").c_str(), "SigBlk", "\n", Out(blocked)),
        0);
    // Signal n is bit n - 1. The clear bits are 8, 18, 31 and 32, thus SIGKILL (9) and SIGSTOP
    // (19), which can't be blocked, and 32 and 33, which glibc keeps for itself.
    EXPECT_STREQ(blocked.get(), "fffffffe7ffbfeff"); // all that can be blocked
    EXPECT_EQ(sigkill_wait(pid), 0);
    EXPECT_EQ(posix_spawn_wrapper("/nowhere", const_cast<char *const *>(argv), environ, &pid), -ENOENT);
}

int count_up(void *number) { return ++*static_cast<int *>(number); }

TEST(Cloning, OnAPieceOfTheCallersStack) {
    int value = 5;
    // What the function returns becomes the exit status, so 5 counted up is seen as 6. SIGCHLD as
    // the only flag makes it an ordinary child with memory of its own.
    const pid_t pid = clone_with_nested_stack(count_up, SIGCHLD, &value);
    EXPECT_EQ(wait_for_terminate_and_check("clone", pid, {}), 6);
    EXPECT_EQ(value, 5); // the child had a copy
}

} // namespace
