/*
 * Checks that the cached PID, the main-thread test and the reaper switch stay right across forks,
 * threads and PID namespaces. Steps that would disturb the runner's own cache or reaper setting
 * run in a child process instead.
 */
#include "basic/process/process-identity.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

TEST(CachedPid, FollowsForks) {
    EXPECT_EQ(getpid_cached(), getpid());
    EXPECT_EQ(getpid_cached(), getpid());
    run_in_child([] { EXPECT_EQ(getpid_cached(), getpid()); });
}

TEST(CachedPid, FilledByManyThreadsAtOnce) {
    // Each thread may clear the cache while another fills or reads it, yet a caller must still get
    // the real PID.
    run_in_child([] {
        std::vector<std::thread> threads;
        for (int i = 0; i < 8; i++)
            threads.emplace_back([] {
                for (int n = 0; n < 1000; n++) {
                    reset_cached_pid();
                    EXPECT_EQ(getpid_cached(), getpid());
                }
            });
        for (std::thread &thread : threads)
            thread.join();
    });
}

TEST(MainThread, AForkMakesAnyThreadTheMainOne) {
    EXPECT_TRUE(is_main_thread());
    std::thread([] {
        EXPECT_FALSE(is_main_thread());
        const pid_t child = fork();
        // Only the forking thread lives on in the child, where its thread ID equals the new PID.
        // The answer travels as the exit status, so a wait status of 0 means true.
        if (child == 0)
            _exit(is_main_thread() ? 0 : 1);
        int status = -1;
        EXPECT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0);
        EXPECT_FALSE(is_main_thread());
    }).join();
}

TEST(Reaping, IsSwitchedExceptInProcessOne) {
    run_in_child([] {
        EXPECT_EQ(is_reaper_process(), 0);
        EXPECT_EQ(make_reaper_process(true), 0);
        EXPECT_EQ(is_reaper_process(), 1);
        EXPECT_EQ(make_reaper_process(false), 0);
        EXPECT_EQ(is_reaper_process(), 0);
    });
    run_isolated({.namespaces = CLONE_NEWPID | CLONE_NEWNS}, [] {
        // The first process of a PID namespace adopts orphans by nature: switching that on changes
        // nothing, switching it off is refused.
        EXPECT_EQ(is_reaper_process(), 1);
        EXPECT_EQ(make_reaper_process(true), 0);
        EXPECT_EQ(make_reaper_process(false), -EINVAL);
    });
}

} // namespace
