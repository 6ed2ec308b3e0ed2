/*
 * Checks that asynchronous_sync() hands out the PID of a child that the caller can wait for and
 * that ends with 0.
 */
#include "shared/process/background-tasks.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

TEST(BackgroundTasks, SyncGivesItsChildToTheCaller) {
    run_in_child([] {
        pid_t pid = 0;
        ASSERT_EQ(asynchronous_sync(&pid), 0);
        int status = -1;
        EXPECT_EQ(waitpid(pid, &status, 0), pid);
        EXPECT_EQ(status, 0);
    });
}

} // namespace
