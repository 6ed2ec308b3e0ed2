/*
 * Checks how Vector grows by append and store, and how its sort with a caller's context copes with
 * many sizes and starting orders, judged with the standard algorithms.
 */
#include "profiler/vector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>

namespace {

TEST(Vector, GrowsAndFillsGapsWithZeros) {
    Vector<int_pair_t> pairs;
    for (int i = 0; i < 100; i++)
        pairs.append({i, -i});
    // Storing far past the end makes the size index + 1, so 1001, and entries 100 to 999 must be
    // zero. Storing at 3 later replaces a value and leaves the size alone.
    pairs.store(1000, {7, 8});
    EXPECT_EQ(pairs.size(), 1001);
    EXPECT_EQ(pairs.fetch(99).y, -99);
    EXPECT_EQ(pairs.fetch(1000).x, 7);
    EXPECT_TRUE(std::all_of(pairs.begin() + 100, pairs.end() - 1,
                            [](auto pair) { return pair.x == 0 && pair.y == 0; }));
    pairs.store(3, {1, 1});
    EXPECT_EQ(pairs.size(), 1001);
}

struct Context {
    int sign;
    size_t comparisons;
};

int compare(int *const *a, int *const *b, void *data) {
    auto *context = static_cast<Context *>(data);
    context->comparisons++;
    return context->sign * (**a < **b ? -1 : **a > **b);
}

// Whatever the order to begin with, the work stays near n log n.
TEST(Vector, SortsPointersWithAContext) {
    std::mt19937 random(1);
    for (const int count : {0, 1, 2, 5, 6, 7, 50, 1000})
        for (const char *order : {"rising", "falling", "equal", "two values", "random", "organ pipe"}) {
            std::vector<int> numbers(static_cast<size_t>(count));
            for (int i = 0; i < count; i++)
                numbers[static_cast<size_t>(i)] = order[0] == 'r' && order[1] == 'i' ? i
                                                  : order[0] == 'f'                  ? -i
                                                  : order[0] == 'e'                  ? 4
                                                  : order[0] == 't'                  ? i % 2
                                                  : order[0] == 'o'                  ? std::min(i, count - i)
                                                                    : static_cast<int>(random() % 500);
            for (const int sign : {1, -1}) {
                Vector<int *> pointers;
                for (int &number : numbers)
                    pointers.append(&number);
                Context context{sign, 0};
                pointers.sort(compare, &context);
                // Taken before the check below, which calls the same comparison and would add to
                // the count.
                const size_t comparisons = context.comparisons;
                EXPECT_TRUE(std::is_sorted(pointers.begin(), pointers.end(),
                                           [&](int *a, int *b) { return compare(&a, &b, &context) < 0; }))
                    << count << " " << order;
                // Sorting by address and looking for duplicates shows that no pointer was lost in
                // favour of another. The check of the order can't show that where numbers are
                // equal.
                std::sort(pointers.begin(), pointers.end());
                EXPECT_EQ(std::unique(pointers.begin(), pointers.end()), pointers.end())
                    << count << " " << order;
                // For 1000 entries the bound is about 39900 comparisons, where quadratic work
                // would take some 500000. The 10 leaves room for the smallest sizes.
                EXPECT_LE(static_cast<double>(comparisons), 10 + 4 * count * std::log2(count + 1))
                    << count << " " << order;
            }
        }
}

} // namespace
