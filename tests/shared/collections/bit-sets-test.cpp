/*
 * Checks two kinds of bit sets: a bitmap that grows as bits are set, and sets of CPUs that are
 * read from text or bytes and written back. For the CPU sets the tests look at the numbers and
 * also at the allocated size, since an empty set and no set at all are different results. A
 * rejected input must leave no half-filled set behind, or, when a set is being extended, the set
 * as it was.
 */
#include "shared/collections/bit-sets.h"

#include "fundamental/memory-blocks.h"
#include "tests/support/failing-allocations.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <limits.h>
#include <string>
#include <vector>

namespace {

TEST(Bitmap, GrowsUpToItsLimit) {
    OwnedBitmap bitmap;
    EXPECT_FALSE(bitmap_isset(nullptr, 0));
    EXPECT_TRUE(bitmap_isclear(nullptr));
    EXPECT_EQ(bitmap_ensure_allocated(InOut(bitmap)), 0);
    // The first number past the limit; 65535 in the loop below is the last one that fits.
    EXPECT_EQ(bitmap_set(bitmap.get(), 65536), -ERANGE);
    // Set out of order, while the iteration has to give them in rising order. 63 and 64 lie on
    // both sides of a border between 64-bit words.
    for (const unsigned bit : {64u, 1u, 65535u, 63u})
        EXPECT_EQ(bitmap_set(bitmap.get(), bit), 0);

    std::vector<unsigned> bits;
    for (const unsigned bit : each_bit(bitmap.get()))
        bits.push_back(bit);
    EXPECT_EQ(bits, (std::vector<unsigned>{1, 63, 64, 65535}));

    // Words that hold nothing make no difference.
    OwnedBitmap small(bitmap_new()), copy(bitmap_copy(bitmap.get()));
    EXPECT_TRUE(bitmap_equal(copy.get(), bitmap.get()));
    for (const unsigned bit : {1u, 63u, 64u})
        bitmap_set(small.get(), bit);
    EXPECT_FALSE(bitmap_equal(small.get(), bitmap.get()));
    bitmap_unset(bitmap.get(), 65535);
    // This bit was never set in the smaller bitmap, and clearing it must change nothing.
    bitmap_unset(small.get(), 65535);
    EXPECT_TRUE(bitmap_equal(small.get(), bitmap.get()));
    EXPECT_TRUE(bitmap_equal(bitmap.get(), small.get()));
    bitmap_clear(small.get());
    EXPECT_TRUE(bitmap_isclear(small.get()));
    EXPECT_FALSE(bitmap_equal(small.get(), bitmap.get()));
    // A bitmap without bits is still not the same as no bitmap.
    EXPECT_FALSE(bitmap_equal(small.get(), nullptr));
    EXPECT_EQ(bitmap_set(small.get(), 2), 0);
}

// Derives from the plain set so that its address can go straight to the functions under test,
// starts out zeroed, and frees the memory at the end.
struct OwnedCPUSet : CPUSet {
    OwnedCPUSet() : CPUSet{} {}
    ~OwnedCPUSet() { cpu_set_reset(this); }
    // The std::string is built before the temporary owner frees the text. The function has to
    // return a text for an empty set too, as a null pointer can't become a string.
    std::string text() const { return OwnedString(cpu_set_to_string(this)).get(); }
    std::string ranges() const { return OwnedString(cpu_set_to_range_string(this)).get(); }
};

TEST(CPUSet, Lists) {
    const struct {
        const char *text;
        int result;
        const char *numbers, *ranges;
        // Bytes come in steps of eight, or 64 CPUs: 65 needs 66 bits and so 16 bytes, and 8191
        // needs the full 1024. A backward range such as 3-1 adds no CPU but still allocates,
        // unlike an empty text.
        size_t size; // 0: no set at all
    } cases[] = {
        {"0-2,5 7", 0, "0 1 2 5 7", "0-2 5 7", 8},
        {"63,64\t'65'", 0, "63 64 65", "63-65", 16},
        {"8191", 0, "8191", "8191", 1024},
        {"1-1", 0, "1", "1", 8},
        {"", 0, "", "", 0},
        {" , ", 0, "", "", 0},
        {"3-1", 0, "", "", 8},
        {"8192", -ERANGE, "", "", 0},
        {"0-4294967295", -ERANGE, "", "", 0},
        {"0 x", -EINVAL, "", "", 0},
        {"0-", -EINVAL, "", "", 0},
        {"'0", -EINVAL, "", "", 0},
    };
    for (const auto &[text, result, numbers, ranges, size] : cases) {
        OwnedCPUSet set;
        EXPECT_EQ(parse_cpu_set(text, &set), result) << text;
        EXPECT_EQ(set.text(), numbers) << text;
        EXPECT_EQ(set.ranges(), ranges) << text;
        EXPECT_EQ(set.allocated, size) << text;
    }
}

TEST(CPUSet, ListsAddUp) {
    OwnedCPUSet set;
    // The steps share one set, so their order matters. Bad input keeps what is there, an empty
    // text drops it with result 0, and the backward range returns 1 without changing the numbers.
    const std::tuple<const char *, int, const char *> steps[] = {
        {"70", 1, "70"},
        {"1-2", 1, "1-2 70"},
        {"3-1", 1, "1-2 70"},
        {"x", -EINVAL, "1-2 70"},
        {"9000", -ERANGE, "1-2 70"},
        {"", 0, ""},
        {"3-1", 1, ""},
        {"4", 1, "4"},
    };
    for (const auto &[text, result, ranges] : steps) {
        EXPECT_EQ(parse_cpu_set_extend(text, &set, true, nullptr, "test.conf", 7, "CPUAffinity"), result)
            << text;
        EXPECT_EQ(set.ranges(), ranges) << text;
    }
}

TEST(CPUSet, AsBytes) {
    OwnedCPUSet set, back;
    OwnedBlock<uint8_t> bits;
    size_t size;
    ASSERT_EQ(cpu_set_to_dbus(&set, Out(bits), &size), 0);
    // An empty set still gives a block, with size 0.
    EXPECT_TRUE(bits);
    EXPECT_EQ(size, 0u);
    ASSERT_EQ(cpu_set_add(&set, 9), 0);
    ASSERT_EQ(cpu_set_to_dbus(&set, Out(bits), &size), 0);
    EXPECT_EQ(size, 8u);
    // CPU 9 is bit 1 of byte 1, which has the value 2.
    EXPECT_EQ(bits[1], 2);

    // Bit 0 of the first byte is CPU 0, bit 7 of the second is 8 + 7 = 15, and bit 1 of the third
    // is 16 + 1 = 17. The length needn't be a multiple of eight.
    const uint8_t odd_size[] = {0x01, 0x80, 0x02};
    ASSERT_EQ(cpu_set_from_dbus(odd_size, sizeof odd_size, &back), 0);
    EXPECT_EQ(back.text(), "0 15 17");
    std::vector<uint8_t> too_long(1025);
    // Byte 1024 starts with CPU 8192, one past the limit. CPU 0 is valid, yet it must not be kept
    // either.
    too_long[0] = too_long[1024] = 1;
    OwnedCPUSet none;
    EXPECT_EQ(cpu_set_from_dbus(too_long.data(), too_long.size(), &none), -ERANGE);
    EXPECT_EQ(none.set, nullptr);
    EXPECT_EQ(cpu_set_from_dbus(nullptr, 0, &none), 0);
}

TEST(CPUSet, MemoryMayRunOut) {
    for (FailingAllocation nth; nth.again();) {
        OwnedCPUSet set;
        // The three numbers need 8, 16 and 128 bytes, so the set has to grow on the way and can
        // fail after it already holds something.
        const int r = parse_cpu_set("1 100 1000", &set);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        // There is a set exactly when the call succeeded.
        EXPECT_EQ(r < 0, !set.set);
    }
}

TEST(CPUSet, OfThisProcess) {
    cpu_set_t mask;
    ASSERT_EQ(sched_getaffinity(0, sizeof mask, &mask), 0);
    EXPECT_EQ(cpus_in_affinity_mask(), CPU_COUNT(&mask));
}

} // namespace
