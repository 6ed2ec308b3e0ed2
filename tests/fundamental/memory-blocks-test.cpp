/*
 * Checks the helpers for heap blocks at their limits: growth, copies with and without a final
 * zero, comparison with one byte, rounding, and cleanup. Growing is tested by the address and the
 * usable size of the block, refusals by showing that pointer, count and contents stay as they
 * were. Some cases expect the process to die on a wrong argument.
 */
#include "fundamental/memory-blocks.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <stdio.h>
#include <string.h>

namespace {

TEST(GreedyRealloc, GrowsInStepsAndKeepsTheContents) {
    char *bytes = nullptr;
    ASSERT_TRUE(greedy_realloc(bytes, 1));
    // The capture is by reference, so the block freed is the one that later growth leaves in the
    // pointer.
    OnExit free_bytes([&] { free(bytes); });
    EXPECT_GE(malloc_usable_size(bytes), 64u);
    const char *before = bytes;
    ASSERT_TRUE(greedy_realloc(bytes, 64));
    // The request for 1 byte already gave at least 64, so this one fits and must not move the
    // block.
    EXPECT_EQ(bytes, before);

    // The whole usable size may be written, also in a build whose string functions check sizes.
    memset(bytes, 'x', malloc_usable_size(bytes));
    const size_t old_size = malloc_usable_size(bytes);
    ASSERT_TRUE(greedy_realloc0(bytes, old_size + 1));
    EXPECT_GE(malloc_usable_size(bytes), 2 * (old_size + 1));
    EXPECT_TRUE(memeqbyte('x', bytes, old_size));
    // Zeroing starts at the old usable size, since the caller may have written up to there.
    EXPECT_TRUE(memeqbyte(0, bytes + old_size, malloc_usable_size(bytes) - old_size));
    memset(bytes, 'y', malloc_usable_size(bytes));
}

TEST(GreedyRealloc, RefusesSizesThatOverflow) {
    uint64_t *numbers = nullptr;
    size_t count = 0;
    ASSERT_TRUE(greedy_append(numbers, count, uint64_t(7)));
    OnExit free_numbers([&] { free(numbers); });
    uint64_t *before = numbers;
    // This is 2^63 elements of 8 bytes, and the product wraps to 0.
    EXPECT_FALSE(greedy_realloc(numbers, SIZE_MAX / 2 + 1));
    // Here the product, 2^64 - 8, still fits, but doubling it does not.
    EXPECT_FALSE(greedy_realloc(numbers, SIZE_MAX / 8));
    // The count of 1 plus SIZE_MAX wraps to 0.
    EXPECT_FALSE(greedy_realloc_append(numbers, count, numbers, SIZE_MAX));
    EXPECT_EQ(numbers, before);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(numbers[0], 7u);

    EXPECT_TRUE(greedy_realloc_append(numbers, count, static_cast<const uint64_t *>(nullptr), 0));
    EXPECT_EQ(count, 1u);
    for (uint64_t i = 1; i < 1000; i++)
        ASSERT_TRUE(greedy_append(numbers, count, 7 + i));
    for (uint64_t i = 0; i < 1000; i++)
        ASSERT_EQ(numbers[i], 7 + i);
}

TEST(MemoryBlocks, CopiesOfNothingAreBlocks) {
    OwnedBlock<void> block(memdup(nullptr, 0));
    EXPECT_TRUE(block);
    OwnedString text(static_cast<char *>(memdup_suffix0(nullptr, 0)));
    EXPECT_STREQ(text.get(), "");
    text.reset(static_cast<char *>(memdup_suffix0("a\0b", 3)));
    EXPECT_EQ(memcmp(text.get(), "a\0b\0", 4), 0);
    // The extra zero byte would make the size wrap to 0. The refusal must come before the source
    // is read.
    EXPECT_EQ(memdup_suffix0("", SIZE_MAX), nullptr);
}

TEST(MemoryBlocks, OneOtherByteIsFoundAnywhere) {
    char bytes[100] = {};
    for (size_t size = 0; size <= sizeof(bytes); size++) {
        EXPECT_TRUE(memeqbyte(0, bytes, size));
        for (size_t at = 0; at < size; at++) {
            bytes[at] = 1;
            EXPECT_FALSE(memeqbyte(0, bytes, size)) << at << " of " << size;
            bytes[at] = 0;
        }
    }
}

TEST(MemoryBlocks, RoundingUp) {
    EXPECT_EQ(ALIGN_TO(0, 8), 0u);
    EXPECT_EQ(ALIGN_TO(1, 8), 8u);
    EXPECT_EQ(ALIGN_TO(8, 8), 8u);
    EXPECT_EQ(ALIGN_TO(SIZE_MAX - 7, 8), SIZE_MAX - 7);
    // The next multiple would be 2^64, so the result stops at SIZE_MAX, which is no multiple of 8.
    EXPECT_EQ(ALIGN_TO(SIZE_MAX - 6, 8), SIZE_MAX);
    EXPECT_DEATH(ALIGN_TO(1, 3), "");

    static_assert(growing_size(0) == 2 && growing_size(3) == 4 && growing_size(4) == 4 &&
                  growing_size(5) == 8);
    // 2^63 is the highest power of two that fits. Anything above it gives SIZE_MAX.
    static_assert(growing_size(SIZE_MAX / 2 + 1) == SIZE_MAX / 2 + 1 && growing_size(SIZE_MAX) == SIZE_MAX);
}

TEST(MemoryBlocks, ArrayCleanupFreesOnce) {
    void *array = malloc(1);
    size_t count = 1;
    const ArrayCleanup cleanup{&array, &count, [](void *block, size_t) { free(block); }};
    array_cleanup(&cleanup);
    EXPECT_EQ(array, nullptr);
    EXPECT_EQ(count, 0u);
    // The first call left a null pointer and a zero count, so repeating it must be harmless.
    array_cleanup(&cleanup);
    const ArrayCleanup half{&array, nullptr, nullptr};
    EXPECT_DEATH(array_cleanup(&half), "");
}

struct Counted {
    static inline int alive;
    int value = 5;
    OwnedString name;
    Counted() { alive++; }
    // The object moved from is destroyed too, so a move has to count as one more.
    Counted(Counted &&other) : value(other.value), name(static_cast<OwnedString &&>(other.name)) { alive++; }
    ~Counted() { alive--; }
};

TEST(MemoryBlocks, ObjectsAreConstructedAndDestroyed) {
    Counted *object = make_object<Counted>();
    ASSERT_TRUE(object);
    EXPECT_EQ(object->value, 5);
    EXPECT_EQ(Counted::alive, 1);
    object->name.reset(strdup("freed with its object"));
    EXPECT_EQ(destroy_object(object), nullptr);
    EXPECT_EQ(Counted::alive, 0);
}

} // namespace
