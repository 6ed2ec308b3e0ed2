/*
 * Hands closes to a helper process and watches pipes to learn when they are done: a read ends with
 * 0 once the last writer is gone. One test keeps a slow errand running beside them, the other
 * kills the helper between two rounds. end_errands() comes last in both.
 */
#include "basic/process/errands.h"

#include "tests/support/isolated-case.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

TEST(Errands, AreDoneBesideOthersThatNeverEnd) {
    run_in_child([&] {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        run_errand([](const void *) { sleep(1); }, "", 1);
        // An unlikely value, to show that neither call below touches the caller's errno.
        errno = ELOOP;
        EXPECT_EQ(asynchronous_close(-1), -EBADF);
        EXPECT_EQ(asynchronous_close(ends[1]), -EBADF);
        EXPECT_EQ(errno, ELOOP);

        char byte;
        // Ends the test by a signal if the close never happens and read() would block for good.
        alarm(2);
        EXPECT_EQ(read(ends[0], &byte, 1), 0); // ends once the last writer is closed
        EXPECT_LT(fcntl(ends[1], F_GETFD), 0);
        end_errands();
    });
}

// What it opens and closes has numbers of its own, and the next helper takes over when one was killed.
TEST(Errands, SurviveTheirHelper) {
    run_in_child([&] {
        int ends[2];
        for (int i = 0; i < 2; i++) {
            ASSERT_EQ(pipe(ends), 0);
            EXPECT_EQ(asynchronous_close(ends[1]), -EBADF);
            char byte;
            EXPECT_EQ(read(ends[0], &byte, 1), 0);
            siginfo_t helper = {};
            FILE *children = fopen("/proc/thread-self/children", "re");
            int pid = 0;
            ASSERT_EQ(fscanf(children, "%d", &pid), 1);
            fclose(children);
            ASSERT_EQ(kill(pid, SIGKILL), 0);
            // Reaps the killed helper, so that the next round finds only the new one in the list
            // of children.
            ASSERT_EQ(waitid(P_PID, static_cast<id_t>(pid), &helper, WEXITED), 0);
        }
        end_errands();
        // With __WALL this counts children of every kind, so the failure means that no helper is
        // left.
        EXPECT_LT(waitpid(-1, nullptr, __WALL), 0);
    });
}
