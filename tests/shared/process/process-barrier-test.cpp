/*
 * Runs the two ends of a barrier in separate processes and checks what each sees when the other
 * places, falls behind, aborts or ends. The helper creates the barrier before it forks, so that
 * both processes share it, and then each takes its own role. The child's test failures come back
 * as its exit status, which the parent waits for after destroying its own end.
 */
#include "shared/process/process-barrier.h"
#include "tests/support/open-descriptors.h"

#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Runs one side in a child and the other here.
void with_child(const std::function<void(Barrier *)> &child, const std::function<void(Barrier *)> &parent) {
    const auto before = open_descriptors();
    Barrier barrier;
    ASSERT_EQ(barrier_create(&barrier), 0);
    const pid_t pid = fork();
    ASSERT_GE(pid, 0);
    barrier_set_role(&barrier, pid == 0 ? BARRIER_CHILD : BARRIER_PARENT);
    (pid == 0 ? child : parent)(&barrier);
    barrier_destroy(&barrier);
    // The child must not return into the test runner. A failure makes it exit with 1, which the
    // parent sees as a status other than 0.
    if (pid == 0)
        _exit(testing::Test::HasFailure());
    int status = 0;
    EXPECT_EQ(waitpid(pid, &status, 0), pid);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(ProcessBarrier, EndOfTheOtherSideComesAfterItsLastBarrier) {
    with_child([](Barrier *barrier) { EXPECT_TRUE(barrier_place(barrier)); },
               [](Barrier *barrier) {
                   usleep(20'000); // both the barrier and the hang-up are there by now
                   EXPECT_TRUE(barrier_wait_next(barrier));
                   // The one barrier is used up, so this wait meets the hang-up and records that
                   // the peer is gone.
                   EXPECT_FALSE(barrier_wait_next(barrier));
                   EXPECT_EQ(barrier->count, BARRIER_PEER_ABORTED);
                   EXPECT_FALSE(barrier_place(barrier));
                   EXPECT_TRUE(barrier_wait_abortion(barrier));
               });
}

TEST(ProcessBarrier, SyncWaitsForTheSideThatIsBehind) {
    int order[2];
    ASSERT_EQ(pipe(order), 0);
    with_child(
        [&](Barrier *barrier) {
            EXPECT_TRUE(barrier_place(barrier));
            usleep(20'000);
            // Written before the second barrier, so a parent that has synced with that one is sure
            // to find the byte.
            EXPECT_EQ(write(order[1], "c", 1), 1);
            EXPECT_TRUE(barrier_place(barrier));
            EXPECT_TRUE(barrier_wait_abortion(barrier));
        },
        [&](Barrier *barrier) {
            EXPECT_TRUE(barrier_place(barrier));
            EXPECT_TRUE(barrier_place(barrier));
            EXPECT_TRUE(barrier_sync_next(barrier));
            // Two placed here against at least one from the child leaves 1, or 0 if its second is
            // in already.
            EXPECT_LE(barrier->count, 1);
            EXPECT_TRUE(barrier_sync(barrier));
            EXPECT_EQ(barrier->count, 0);
            char first = 0;
            EXPECT_EQ(read(order[0], &first, 1), 1); // would block for ever if sync hadn't waited
            EXPECT_EQ(first, 'c');
            EXPECT_TRUE(barrier_abort(barrier));
        });
    close(order[0]);
    close(order[1]);
}

TEST(ProcessBarrier, BothSidesGiveUp) {
    // The two sides race, so the result of the abort itself is ignored and just the end state is
    // checked.
    const auto give_up = [](Barrier *barrier) {
        (void) barrier_abort(barrier);
        EXPECT_FALSE(barrier_place(barrier));
        EXPECT_FALSE(barrier_sync(barrier));
        EXPECT_FALSE(barrier_wait_abortion(barrier));
        EXPECT_EQ(barrier->count, BARRIER_BOTH_ABORTED);
    };
    with_child(give_up, give_up);
}

TEST(ProcessBarrier, AFailedSignalIsReported) {
    Barrier barrier;
    ASSERT_EQ(barrier_create(&barrier), 0);
    close(barrier.me);
    barrier.me = open("/dev/null", O_RDONLY | O_CLOEXEC); // can't be written to
    EXPECT_FALSE(barrier_place(&barrier));
    EXPECT_EQ(barrier.count, BARRIER_BOTH_ABORTED);
    EXPECT_LT(barrier.pipe[0], 0);
    barrier_destroy(&barrier);
}

} // namespace
