/*
 * Checks sets of user IDs, kept as a start and a count per entry, and the limits that separate
 * system users from others. Ranges are built by adding spans, from text or from a namespace map,
 * and then compared as text or queried for covered and next lower IDs. A randomised test holds the
 * same operations against a plain bit set. The tests of the limits use a login.defs below a
 * scratch root, or an empty /etc, so the settings of the machine have no influence.
 */
#include "basic/users/system-ids.h"
#include "basic/users/uid-range.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <bitset>
#include <gtest/gtest.h>
#include <random>
#include <sys/mount.h>

namespace {

// Writes each entry as start+count, so 20-29 and 40 become "20+10 40+1". A null range gives an
// empty string, as does one without entries.
std::string text_of(const UIDRange *range) {
    std::string text;
    for (size_t i = 0; range && i < range->n_entries; i++)
        text += (i ? " " : "") + std::to_string(range->entries[i].start) + "+" +
                std::to_string(range->entries[i].nr);
    return text;
}

TEST(UidRange, Added) {
    OwnedUIDRange range;
    // Adding no IDs succeeds without creating a range, so the pointer stays null.
    EXPECT_EQ(uid_range_add(InOut(range), 5, 0), 0);
    EXPECT_EQ(range.get(), nullptr);
    // The steps build on each other. 10-19 touches 20-29 and merges with it into 10+20; 30-39 then
    // closes the gap up to 40, giving 31 IDs from 10. The malformed "7-" must leave the range as
    // it was.
    const struct {
        const char *added;
        int result;
        const char *entries;
    } steps[] = {
        {"20-29", 0, "20+10"},           {"40", 0, "20+10 40+1"}, {"10-19", 0, "10+20 40+1"}, // they touch
        {"30-39", 0, "10+31"},           {"12-14", 0, "10+31"},   {"0-4294967294", 0, "0+4294967295"},
        {"7-", -EINVAL, "0+4294967295"},
    };
    for (const auto &[added, result, entries] : steps) {
        EXPECT_EQ(uid_range_add_str(InOut(range), added), result) << added;
        EXPECT_EQ(text_of(range.get()), entries) << added;
    }
    // 4294967291 + 5 is 4294967296, one more than 32 bits can hold.
    EXPECT_EQ(uid_range_add(InOut(range), UINT32_MAX - 4, 5), -ERANGE);
}

TEST(UidRange, AgreesWithSetsOfNumbers) {
    // The fixed seed gives the same numbers in every run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 300; round++) {
        OwnedUIDRange range;
        // Spans start at 49 at most and hold at most 11 IDs, so the highest possible ID is 59.
        // That fits the 64 bits and leaves 60 free for the closing step.
        std::bitset<64> expected;
        for (int n = 0; n < 6; n++) {
            const uid_t start = random() % 50, nr = random() % 12;
            // The last argument alternates, so that ranges grow from a mix of both ways of adding.
            ASSERT_EQ(uid_range_add_internal(InOut(range), start, nr, n % 2), 0);
            for (uid_t uid = start; uid < start + nr; uid++)
                expected.set(uid);
        }
        ASSERT_EQ(uid_range_add(InOut(range), 60, 1), 0); // brings it in order
        expected.set(60);
        for (uid_t uid = 0; uid < 64; uid++) {
            ASSERT_EQ(uid_range_covers(range.get(), uid, 1), expected[uid]) << text_of(range.get());
            uid_t lower = uid;
            const int r = uid_range_next_lower(range.get(), &lower);
            uid_t wanted = uid;
            // Walks down to the nearest member below uid. With only 10 and 11 set, 15 stops at 12
            // and the expected answer is 11. If there is no lower member, the call gives -EBUSY
            // and leaves the number alone.
            while (wanted > 0 && !expected[wanted - 1])
                wanted--;
            ASSERT_EQ(r, wanted > 0 ? 1 : -EBUSY) << text_of(range.get());
            ASSERT_EQ(lower, wanted > 0 ? wanted - 1 : uid) << text_of(range.get());
        }
    }
}

TEST(UidRange, CoversSpans) {
    OwnedUIDRange range;
    ASSERT_EQ(uid_range_add(InOut(range), 10, 10), 0);
    // The two spans touch, so 15-24 must count as covered although it crosses the border between
    // them.
    ASSERT_EQ(uid_range_add(InOut(range), 20, 10), 0);
    EXPECT_TRUE(uid_range_covers(range.get(), 15, 10));
    EXPECT_TRUE(uid_range_covers(range.get(), 10, 20));
    EXPECT_FALSE(uid_range_covers(range.get(), 10, 21));
    // 15 + UINT32_MAX wraps round to 14 in 32 bits; the check must not be fooled into accepting
    // that.
    EXPECT_FALSE(uid_range_covers(range.get(), 15, UINT32_MAX));
    // A null range covers the empty span and nothing else.
    EXPECT_TRUE(uid_range_covers(nullptr, 7, 0));
    EXPECT_FALSE(uid_range_covers(nullptr, 7, 1));
}

TEST(UidRange, OfUserNamespaces) {
    const ScratchFolder folder;
    // Only the first and third number of a map line count, the start inside the namespace and the
    // length. In the first case 0+65536 and 65536+100 join to 0+65636. One bad line spoils the
    // whole map, so valid lines before it leave no entries behind.
    const struct {
        const char *map;
        int result;
        const char *entries;
    } cases[] = {
        {"         0     100000      65536\n     65536          0        100\n", 0, "0+65636"},
        {"1000 0 1\n0 5 1\n", 0, "0+1 1000+1"},
        {"", 0, ""},
        {"0 0\n", -EBADMSG, ""},
        {"0 0 1\nnonsense\n", -EBADMSG, ""},
        {"4294967295 0 5\n", -ERANGE, ""},
    };
    for (const auto &[map, result, entries] : cases) {
        OwnedUIDRange range;
        EXPECT_EQ(uid_range_load_userns(Out(range), folder.file("map", map).c_str()), result) << map;
        EXPECT_EQ(text_of(range.get()), entries) << map;
    }
    OwnedUIDRange range;
    // A null path stands for the map of the calling process, read from /proc.
    EXPECT_EQ(uid_range_load_userns(Out(range), nullptr), 0);
    EXPECT_TRUE(uid_range_covers(range.get(), 0, 1));
    EXPECT_EQ(uid_range_load_userns(Out(range), folder.path("none").c_str()), -ENOENT);
    // A file missing below /proc gives -EOPNOTSUPP, unlike one missing elsewhere. Without a usable
    // /proc, as in the isolated case below, the answer is -ENOSYS.
    EXPECT_EQ(uid_range_load_userns(Out(range), "/proc/self/none"), -EOPNOTSUPP);
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc"}}, [] {
        OwnedUIDRange none;
        EXPECT_EQ(uid_range_load_userns(Out(none), nullptr), -ENOSYS);
    });
}

TEST(UidRange, ShortMemory) {
    for (FailingAllocation nth; nth.again();) {
        OwnedUIDRange range;
        const int r = uid_range_add(InOut(range), 10, 10);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        // A failed first add must leave the range null, which text_of() shows as an empty string.
        EXPECT_EQ(text_of(range.get()), r < 0 ? "" : "10+10");
    }
}

TEST(SystemIds, LoginDefs) {
    const ScratchFolder folder;
    // Longer than the reader accepts for one line; even as a comment it fails the whole read with
    // -ENOBUFS.
    const std::string long_line = "# " + std::string(3000, 'x') + "\n";
    // The numbers are lowest and highest system UID, then the same for GIDs. The last setting of a
    // name wins, and unusable values such as -5 or "much" leave the default. A minimum above its
    // maximum gives way: for a maximum of 200 it returns to 101, for 50 it becomes 49. No limit
    // drops below 1.
    const struct {
        const char *text;
        int result;
        UGIDAllocationRange ranges;
    } cases[] = {
        {"", 1, {101, 999, 101, 999}},
        {"# SYS_UID_MAX 5\nSYS_UID_MIN  200\n\tSYS_UID_MAX 5\nSYS_UID_MAX\t499\nSYS_GID_MIN 300\nSYS_GID_MAX "
         "400\n"
         "SYS_GID_MAXIMUM 7\n",
         1,
         {200, 499, 300, 400}},
        {"SYS_UID_MIN 0\nSYS_GID_MIN -5\nSYS_GID_MAX much\n", 1, {1, 999, 101, 999}},
        {"SYS_UID_MIN 500\nSYS_UID_MAX 200\nSYS_GID_MIN 60\nSYS_GID_MAX 50\n", 1, {101, 200, 49, 50}},
        {"SYS_UID_MAX 0\nSYS_GID_MAX 1\n", 1, {1, 1, 1, 1}}, // never root's
        {long_line.c_str(), -ENOBUFS, {7, 7, 7, 7}},
    };
    for (const auto &[text, result, expected] : cases) {
        folder.file("etc/login.defs", text);
        // The sevens show whether a failed read has touched the result.
        UGIDAllocationRange ranges = {7, 7, 7, 7};
        EXPECT_EQ(read_login_defs(&ranges, nullptr, folder.path().c_str()), result) << text;
        EXPECT_EQ(memcmp(&ranges, &expected, sizeof(ranges)), 0)
            << text << ranges.system_alloc_uid_min << " " << ranges.system_uid_max << " "
            << ranges.system_alloc_gid_min << " " << ranges.system_gid_max;
    }
    UGIDAllocationRange ranges = {};
    // A missing file is no error: the result is 0 instead of 1, and the defaults are filled in.
    EXPECT_EQ(read_login_defs(&ranges, "/none", folder.path().c_str()), 0);
    EXPECT_EQ(ranges.system_uid_max, 999u);
}

TEST(SystemIds, Journal) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc"}}, [] {
        // The two lists pair up at the edges, such as 999 with 1000 and 61184 with 61183, so a
        // limit that is off by one fails. The empty /etc keeps the default limit of 999 in force.
        for (const uid_t uid : {0u, 999u, 61184u, 65519u, 65534u, 524288u, 0x6FFF0000u})
            EXPECT_TRUE(uid_for_system_journal(uid)) << uid;
        for (const uid_t uid : {1000u, 61183u, 65520u, 65536u, 524287u, 0x6FFF0001u})
            EXPECT_FALSE(uid_for_system_journal(uid)) << uid;
        EXPECT_TRUE(gid_is_system(999));
        EXPECT_FALSE(gid_is_system(1000));
    });
}

} // namespace
