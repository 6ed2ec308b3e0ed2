#pragma once
// For what is sure to come, however slow the machine is:
//     EXPECT_TRUE(wait_until([&] { return folder.has("news"); }));
#include "basic/time/time-values.h"

#include <gtest/gtest.h>
#include <unistd.h>

// Gives up after a minute, and sooner in a test that has failed already.
template <typename Condition> bool wait_until(Condition holds) {
    const usec_t end = now(CLOCK_MONOTONIC) + (testing::Test::HasFailure() ? 5 : 60) * USEC_PER_SEC;
    for (int looks = 1; !holds(); looks++) {
        if (now(CLOCK_MONOTONIC) > end)
            return holds();
        usleep(looks < 200 ? 1000 : 10000);
    }
    return true;
}
