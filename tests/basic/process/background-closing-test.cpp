#include "basic/process/background-closing.h"

#include "basic/process/process-identity.h"
#include "tests/support/isolated-case.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

TEST(BackgroundClosing, LeavesNothingBehind) {
    for (const bool reaper : {false, true})
        run_in_child([&] {
            ASSERT_GE(make_reaper_process(reaper), 0);
            int ends[2];
            ASSERT_EQ(pipe(ends), 0);
            errno = ELOOP;
            EXPECT_EQ(asynchronous_close(-1), -EBADF);
            EXPECT_EQ(asynchronous_close(ends[1]), -EBADF);
            EXPECT_EQ(errno, ELOOP);

            char byte;
            EXPECT_EQ(read(ends[0], &byte, 1), 0); // ends once the last writer is closed
            EXPECT_LT(fcntl(ends[1], F_GETFD), 0);
            // A reaper collects the child like any other; all others have none.
            EXPECT_EQ(waitpid(-1, nullptr, __WALL) > 0, reaper);
            EXPECT_LT(waitpid(-1, nullptr, __WALL), 0);
        });
}
