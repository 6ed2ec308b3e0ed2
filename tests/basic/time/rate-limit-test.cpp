/*
 * Counts events against a limit per interval and checks when a window starts and ends, how many
 * events are reported as dropped, and that a zero interval or burst lifts the limit.
 */
#include "basic/time/rate-limit.h"

#include <gtest/gtest.h>
#include <limits.h>
#include <unistd.h>

namespace {

TEST(RateLimit, WindowStartsWithItsFirstEvent) {
    RateLimit limit{.interval = 20 * USEC_PER_MSEC, .burst = 1, .num = 0, .begin = 0};
    EXPECT_EQ(ratelimit_end(&limit), 0u);
    EXPECT_EQ(ratelimit_left(&limit), 0u);
    EXPECT_TRUE(ratelimit_below(&limit));
    EXPECT_FALSE(ratelimit_below(&limit));
    EXPECT_EQ(ratelimit_num_dropped(&limit), 1u);
    EXPECT_LE(ratelimit_left(&limit), limit.interval);
    // 25 ms outlast the 20 ms interval, so the next event opens a new window and the dropped count
    // returns to 0.
    usleep(25'000);
    EXPECT_EQ(ratelimit_left(&limit), 0u);
    EXPECT_TRUE(ratelimit_below(&limit));
    EXPECT_EQ(ratelimit_num_dropped(&limit), 0u);
}

TEST(RateLimit, CounterStaysAtItsEnd) {
    RateLimit limit{.interval = USEC_INFINITY, .burst = 2, .num = 0, .begin = 0};
    EXPECT_TRUE(ratelimit_below(&limit));
    EXPECT_EQ(ratelimit_left(&limit), USEC_INFINITY);
    // One more event brings the counter to UINT_MAX. The second must not wrap it to 0, which would
    // let events pass again.
    limit.num = UINT_MAX - 1;
    EXPECT_FALSE(ratelimit_below(&limit));
    EXPECT_FALSE(ratelimit_below(&limit));
    EXPECT_EQ(ratelimit_num_dropped(&limit), UINT_MAX);
}

TEST(RateLimit, ZeroLetsEverythingPass) {
    for (RateLimit limit : {RateLimit{0, 1, 0, 0}, RateLimit{USEC_PER_HOUR, 0, 0, 0}})
        for (int i = 0; i < 3; i++)
            EXPECT_TRUE(ratelimit_below(&limit));
}

} // namespace
