/*
 * Checks a priority queue and a binary search. The main test drives the queue with random
 * operations while each job keeps its own record of whether it is queued, and after each step
 * compares the two. Items may carry an index that the queue keeps up to date, or be queued without
 * one, and both ways are covered. The other tests deal with null queues, failing allocations and
 * searches that find nothing.
 */
#include "basic/collections/priority-queue.h"

#include "fundamental/memory-blocks.h"
#include "tests/support/failing-allocations.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {

// The queue writes idx through the pointer given to it, while queued is the test's own record.
// Jobs must not move while queued, since the queue holds their addresses; the vector below is
// never resized.
struct Job {
    int priority = 0;
    unsigned idx = PRIOQ_IDX_NULL;
    bool queued = false;
};
int compare_jobs(const Job *a, const Job *b) { return compare_values(a->priority, b->priority); }

TEST(Prioq, IndexesFollowEveryChange) {
    // A fixed seed makes a failing run repeatable.
    std::mt19937 random(7);
    const auto below = [&](int end) { return std::uniform_int_distribution<int>(0, end - 1)(random); };
    std::vector<Job> jobs(200);
    OwnedPrioq queue;

    for (int step = 0; step < 20000; step++) {
        Job &job = jobs[below(jobs.size())];
        // A job outside the queue is put in. For a queued one the draws give reshuffle, remove and
        // pop a third each: 1/3, then half of the remaining 2/3.
        if (!job.queued) {
            job.priority = below(50);
            ASSERT_EQ(prioq_ensure_put<compare_jobs>(InOut(queue), &job, &job.idx), 0);
            job.queued = true;
        } else if (below(3) == 0) {
            // The priority changes while the job is queued, so the reshuffle has to follow before
            // any other use of the queue relies on the order.
            job.priority = below(50);
            prioq_reshuffle(queue.get(), &job, &job.idx);
        } else if (below(2) == 0) {
            ASSERT_EQ(prioq_remove(queue.get(), &job, &job.idx), 1);
            ASSERT_EQ(prioq_remove(queue.get(), &job, &job.idx), 0); // the index is stale now
            job.queued = false;
        } else {
            Job *first = prioq_pop<Job>(queue.get());
            // The flag is cleared before the others are compared. Equal priorities are common with
            // 50 values for 200 jobs, so the popped job need only be no larger than the rest.
            ASSERT_TRUE(std::exchange(first->queued, false));
            for (const Job &other : jobs)
                ASSERT_TRUE(!other.queued || other.priority >= first->priority);
        }
        const auto n_queued = std::count_if(jobs.begin(), jobs.end(), [](const Job &j) { return j.queued; });
        ASSERT_EQ(prioq_size(queue.get()), n_queued);
        // Moving one item displaces others, so the index of each queued job is checked, not just
        // that of the job just handled.
        for (const Job &j : jobs)
            ASSERT_TRUE(!j.queued || prioq_peek_by_index(queue.get(), j.idx) == &j);
    }
}

// The numbers run from 20 down to 1. Removing the last takes out 1, and changing the first from 20
// to 0 moves it to the front, so the pops give 0, 2, 3, 4.
TEST(Prioq, ItemsWithoutIndexesAreSearchedFor) {
    OwnedPrioq queue;
    int numbers[20];
    for (int i = 0; i < 20; i++) {
        numbers[i] = 20 - i;
        ASSERT_EQ(prioq_ensure_put<cmp_int>(InOut(queue), &numbers[i], nullptr), 0);
    }
    EXPECT_EQ(prioq_remove(queue.get(), &numbers[19], nullptr), 1);
    EXPECT_EQ(prioq_remove(queue.get(), &numbers[19], nullptr), 0);
    numbers[0] = 0;
    prioq_reshuffle(queue.get(), &numbers[0], nullptr);
    EXPECT_EQ(prioq_peek<int>(queue.get()), &numbers[0]);
    for (int expected : {0, 2, 3, 4})
        EXPECT_EQ(*prioq_pop<int>(queue.get()), expected);
    EXPECT_EQ(prioq_peek_by_index(queue.get(), 100), nullptr);
}

TEST(Prioq, NothingIsAnEmptyQueue) {
    EXPECT_EQ(prioq_pop(nullptr), nullptr);
    EXPECT_EQ(prioq_remove(nullptr, "a", nullptr), 0);
    EXPECT_EQ(prioq_peek_by_index(nullptr, 0), nullptr);
    EXPECT_TRUE(prioq_isempty(nullptr));
    EXPECT_EQ(prioq_free(nullptr), nullptr);
}

TEST(Prioq, AFailedPutChangesNothing) {
    int numbers[40] = {};
    for (FailingAllocation nth; nth.again();) {
        OwnedPrioq queue;
        int r = 0;
        unsigned n = 0;
        // Only successful puts are counted. If the 17th fails, n stays at 16 and the loop ends,
        // and the queue must still hold exactly those 16.
        for (; n < 40 && r >= 0; n += r >= 0)
            r = prioq_ensure_put<cmp_int>(InOut(queue), &numbers[n], nullptr);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        EXPECT_EQ(prioq_size(queue.get()), n);
    }
}

TEST(BinarySearch, FindsWhatIsThere) {
    const auto find = [](int key, const std::vector<int> &sorted) {
        const auto compare = [](const void *a, const void *b, void *) {
            return cmp_int(static_cast<const int *>(a), static_cast<const int *>(b));
        };
        const void *found = xbsearch_r(&key, sorted.data(), sorted.size(), sizeof(int), compare, nullptr);
        // Turns the found address into a position, with -1 for null.
        return found ? static_cast<const int *>(found) - sorted.data() : -1;
    };
    EXPECT_EQ(find(1, {}), -1);
    const std::vector<int> sorted = {1, 3, 5, 7, 9};
    for (int i = 0; i < 5; i++) {
        EXPECT_EQ(find(sorted[i], sorted), i);
        // Adding one gives 2, 4, 6, 8 and 10, which fall in each gap and past the end; 0 below
        // lies before the start.
        EXPECT_EQ(find(sorted[i] + 1, sorted), -1);
    }
    EXPECT_EQ(find(0, sorted), -1);
}

} // namespace
