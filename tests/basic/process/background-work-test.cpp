/*
 * Checks that descriptors handed to a background helper are really closed, even if the helper is
 * killed, no descriptor or process can be had, or the caller ends the work. Most tests hand over
 * the write end of a pipe and read from the other: the read ends only when no process holds a
 * writer any more. Each test runs in a child, since it changes limits, users or children of the
 * whole process. begin_background_work() and end_background_work() enclose the work, except in the
 * last test, which closes without them.
 */
#include "basic/process/background-work.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/time/time-values.h"
#include "tests/support/isolated-case.h"
#include "tests/support/lingering-connection.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/silent-file.h"
#include "tests/support/waiting.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

// Takes the first child of the calling thread for the helper, so that thread must have no older
// child. Collecting the dead process matters as well: a zombie would stay in the list and be found
// again by the next call.
static void kill_helper() {
    FILE *children = fopen("/proc/thread-self/children", "re");
    int pid = 0;
    ASSERT_EQ(fscanf(children, "%d", &pid), 1);
    fclose(children);
    ASSERT_EQ(kill(pid, SIGKILL), 0);
    ASSERT_EQ(waitpid(pid, nullptr, 0), pid);
}

TEST(BackgroundWork, AreDoneBesideOthersThatNeverEnd) {
    run_in_child([&] {
        begin_background_work();
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        // Keeps one job busy for 0.2 seconds, so that the closes below are asked for beside it.
        run_in_background([](const void *) { usleep(200000); }, "", 1);
        errno = ELOOP;
        EXPECT_EQ(asynchronous_close(-1), -EBADF);
        EXPECT_EQ(asynchronous_close(ends[1]), -EBADF);
        EXPECT_EQ(errno, ELOOP);

        char byte;
        // If a writer stayed open, the read would block for good. The alarm ends the child
        // instead, and the test fails.
        alarm(60);
        EXPECT_EQ(read(ends[0], &byte, 1), 0); // ends once the last writer is closed
        EXPECT_LT(fcntl(ends[1], F_GETFD), 0);
        end_background_work();
    });
}

// What it opens and closes has numbers of its own, and the next helper takes over when one was killed.
TEST(BackgroundWork, SurviveTheirHelper) {
    run_in_child([&] {
        begin_background_work();
        int ends[2];
        for (int i = 0; i < 2; i++) {
            ASSERT_EQ(pipe(ends), 0);
            EXPECT_EQ(asynchronous_close(ends[1]), -EBADF);
            char byte;
            // Reading up to the end proves that the close is done, so the kill that follows can't
            // hit a helper with this work still before it.
            EXPECT_EQ(read(ends[0], &byte, 1), 0);
            kill_helper();
        }
        end_background_work();
        alarm(60);
        while (waitpid(-1, nullptr, __WALL) > 0) // nobody stays
            ;
    });
}

TEST(BackgroundWork, LeavesNoDeadProcessOnAQuietMachine) {
    run_in_child([&] {
        begin_background_work();
        run_in_background([](const void *) { usleep(20000); }, "", 1);
        usleep(50000);
        // The helper is the only child here, and its own children do the work. One that has ended
        // but wasn't collected would still be listed, so an empty list means that no zombie is
        // left, though no further work came to wake the helper.
        const std::string helper = std::to_string(std::stoi(text_of_file("/proc/thread-self/children"))),
                          workers = "/proc/" + helper + "/task/" + helper + "/children";
        EXPECT_TRUE(wait_until([&] { return text_of_file(workers) == ""; }));
        end_background_work();
    });
}

TEST(BackgroundWork, GoOnWhileNoNewDescriptorsCanBeHad) {
    run_in_child([&] {
        begin_background_work();
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        asynchronous_close(dup(STDIN_FILENO));
        kill_helper();

        rlimit usual;
        ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
        // Numbers 0 to 2 are taken, so a limit of 3 refuses each new descriptor, while the pipe,
        // whose numbers lie above, stays usable. The hard limit is kept, or the soft one couldn't
        // be raised again below.
        const rlimit none = {.rlim_cur = 3, .rlim_max = usual.rlim_max};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
        asynchronous_close(ends[1]);
        char byte;
        alarm(60);
        EXPECT_EQ(read(ends[0], &byte, 1), 0);
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
        end_background_work();
    });
}

// The helper is there before, and waits until there is one for the work.
TEST(BackgroundWork, AreDoneThoughNoNewProcessCanBeHad) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root to become somebody who may start none";
    run_in_child([&] {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        const rlimit none = {0, 0};
        begin_background_work();
        // Root isn't held to this limit, hence the change of user. The saved user stays 0, which
        // lets the process return to root at the end.
        EXPECT_EQ(setrlimit(RLIMIT_NPROC, &none), 0);
        EXPECT_EQ(setresuid(65534, 65534, 0), 0);
        // Proves that the limit bites. Without this check the test could pass merely because
        // processes can still be started.
        const pid_t other = fork();
        if (other == 0)
            _exit(0);
        EXPECT_LT(other, 0);
        asynchronous_close(ends[1]);
        EXPECT_EQ(fd_wait_for_event(ends[0], POLLHUP, USEC_PER_MINUTE), POLLHUP);
        EXPECT_EQ(setresuid(0, 0, 0), 0);
        end_background_work();
    });
}

// Another program takes the caller's place, and its ports must be free once that closes them.
TEST(BackgroundWork, KeepNothingOfACallerThatEndsThem) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        LingeringConnection connection;
        SilentFile file("/run/silent");
        if (!connection.fd || !file.fd)
            GTEST_SKIP() << "no loopback network, or no file systems in user space";
        OwnedFdPair ends;
        ASSERT_EQ(pipe2(ends.fds, O_CLOEXEC), 0);
        alarm(60);
        begin_background_work();
        // release() gives up ownership, so that the destructors don't close the same numbers a
        // second time.
        const int slow[] = {file.fd.release(), connection.fd.release()};
        close_received(slow, 2);
        for (const int fd : slow)
            wait_until([=] { return fcntl(fd, F_GETFD) < 0; });
        end_background_work();
        // From here on this process has a table of its own, and closing the write end touches only
        // that one. A helper still sharing the old table would keep the writer open there, and the
        // read would wait until the alarm.
        ASSERT_EQ(unshare(CLONE_FILES), 0); // as execve() does
        ends.close(1);
        char byte;
        EXPECT_EQ(read(ends[0], &byte, 1), 0);
    });
}

// Threads and all children are its own business.
TEST(BackgroundWork, LeaveNoChildWithOtherPrograms) {
    run_in_child([&] {
        alarm(60);
        std::vector<std::thread> threads;
        for (int i = 0; i < 8; i++)
            threads.emplace_back([] {
                int ends[2];
                ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
                EXPECT_EQ(asynchronous_close(ends[1]), -EBADF);
                char byte;
                EXPECT_EQ(read(ends[0], &byte, 1), 0);
            });
        for (std::thread &thread : threads)
            thread.join();
        // Fails with no child left at all; __WALL also counts those that send no SIGCHLD when they
        // end.
        EXPECT_LT(waitpid(-1, nullptr, __WALL), 0);
    });
}
