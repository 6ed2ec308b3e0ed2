/*
 * Checks that an owning pointer releases its object once on an early return, on success, on a move
 * and when it is filled again, by counting calls of the release function.
 */
#include "fundamental/ownership.h"
#include "fundamental/result.h"

#include <errno.h>
#include <gtest/gtest.h>

namespace {

int released;

int *release_counted(int *object) {
    released++;
    delete object;
    return nullptr;
}

using Counted = Owned<int, release_counted>;

int make(int value, int **ret) {
    if (value < 0)
        return value;
    *ret = new int(value);
    return value;
}

int make_two(int first, int second, int **ret) {
    Counted a, b;
    TRY(make(first, Out(a)));
    const int result = TRY(make(second, Out(b)));
    *ret = b.release();
    return result;
}

TEST(Ownership, EveryWayOutReleasesOnce) {
    int *made = nullptr;
    released = 0;
    EXPECT_EQ(make_two(1, -ENOMEM, &made), -ENOMEM);
    EXPECT_EQ(made, nullptr);
    // The second call failed, so just the first object existed to be released.
    EXPECT_EQ(released, 1);
    EXPECT_EQ(make_two(1, 7, &made), 7);
    EXPECT_EQ(released, 2);

    Counted kept(made), moved = static_cast<Counted &&>(kept);
    EXPECT_FALSE(kept);
    EXPECT_EQ(*moved, 7);
    // Filling the pointer again first releases the 7 it held.
    EXPECT_EQ(make(8, Out(moved)), 8);
    EXPECT_EQ(released, 3);
}

} // namespace
