/*
 * Checks how resource limits are parsed, formatted, named, applied and copied. Parsing and
 * formatting are plain tables of text and numbers. Limits belong to a process and a lowered hard
 * limit can't be raised again without privilege, so the cases that apply them run in a child. The
 * last case copies a whole array of limits while allocations fail, and checks that a failure
 * leaves nothing behind.
 */
#include "basic/process/descriptor-sweep.h"
#include "basic/system/resource-limits.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace {

constexpr rlim_t INF = RLIM_INFINITY;

TEST(ResourceLimits, Parsed) {
    const struct {
        int resource;
        // One value sets both limits, "soft:hard" sets them separately. The unit depends on the
        // resource: sizes count in 1024s, CPU time is in whole seconds rounded up ("1.5" gives 2),
        // and RLIMIT_RTTIME is in microseconds ("5ms" gives 5000). For RLIMIT_NICE a sign marks a
        // nice level, stored as 20 minus the level, so "+19:-20" gives 1 and 40; without a sign
        // the number is the limit itself, up to 40.
        const char *text;
        // A soft limit above the hard one is -EILSEQ, a number out of range -ERANGE and malformed
        // text -EINVAL. The number that equals RLIM_INFINITY is out of range too: no limit has to
        // be spelled "infinity".
        int result;
        rlim_t soft, hard;
    } cases[] = {
        {RLIMIT_NOFILE, "1024:4096", 0, 1024, 4096},
        {RLIMIT_NOFILE, "7", 0, 7, 7},
        {RLIMIT_NOFILE, "7:infinity", 0, 7, INF},
        {RLIMIT_NOFILE, "4096:1024", -EILSEQ, 1, 2},
        {RLIMIT_NOFILE, "infinity:7", -EILSEQ, 1, 2},
        {RLIMIT_NOFILE, "1:2:3", -EINVAL, 1, 2},
        {RLIMIT_NOFILE, "1:", -EINVAL, 1, 2},
        {RLIMIT_NOFILE, ":1", -EINVAL, 1, 2},
        {RLIMIT_NOFILE, "", -EINVAL, 1, 2},
        {RLIMIT_NOFILE, "1K", -EINVAL, 1, 2},
        {RLIMIT_NOFILE, "18446744073709551615", -ERANGE, 1, 2},
        {RLIMIT_AS, "1K:1.5M", 0, 1024, 1536 * 1024},
        {RLIMIT_CPU, "1.5", 0, 2, 2},
        {RLIMIT_CPU, "2:1min", 0, 2, 60},
        {RLIMIT_CPU, "infinity", 0, INF, INF},
        {RLIMIT_RTTIME, "5", 0, 5, 5},
        {RLIMIT_RTTIME, "5ms:infinity", 0, 5000, INF},
        {RLIMIT_NICE, "+0", 0, 20, 20},
        {RLIMIT_NICE, "+19:-20", 0, 1, 40},
        {RLIMIT_NICE, "40", 0, 40, 40},
        {RLIMIT_NICE, "+20", -ERANGE, 1, 2},
        {RLIMIT_NICE, "-21", -ERANGE, 1, 2},
        {RLIMIT_NICE, "41", -ERANGE, 1, 2},
        {RLIMIT_NICE, "+-1", -EINVAL, 1, 2},
        {RLIMIT_NICE, "infinity", -EINVAL, 1, 2},
        {RLIMIT_NLIMITS, "1", -EINVAL, 1, 2},
        {-1, "infinity", -EINVAL, 1, 2},
    };
    for (const auto &[resource, text, result, soft, hard] : cases) {
        // Failing rows expect 1 and 2 again, which shows that the output is written only on
        // success.
        struct rlimit limit = {1, 2};
        EXPECT_EQ(rlimit_parse(resource, text, &limit), result) << resource << " " << text;
        EXPECT_EQ(limit.rlim_cur, soft) << resource << " " << text;
        EXPECT_EQ(limit.rlim_max, hard) << resource << " " << text;
    }
}

TEST(ResourceLimits, Formatted) {
    // Equal limits shrink to one value, which the parser reads back as both.
    for (const auto &[limit, expected] :
         std::initializer_list<std::pair<struct rlimit, const char *>>{{{INF, INF}, "infinity"},
                                                                       {{INF, 5}, "infinity:5"},
                                                                       {{5, INF}, "5:infinity"},
                                                                       {{5, 5}, "5"},
                                                                       {{5, 6}, "5:6"}}) {
        OwnedString text;
        EXPECT_EQ(rlimit_format(&limit, Out(text)), 0);
        EXPECT_STREQ(text.get(), expected);
    }
}

TEST(ResourceLimits, Names) {
    // Either prefix may be left out or used, but not both at once, and letter case matters.
    for (const char *name : {"NOFILE", "RLIMIT_NOFILE", "LimitNOFILE"})
        EXPECT_EQ(rlimit_from_string_harder(name), RLIMIT_NOFILE) << name;
    for (const char *name : {"LimitRLIMIT_NOFILE", "nofile", "", "Limit"})
        EXPECT_EQ(rlimit_from_string_harder(name), -EINVAL) << name;
    for (int resource = 0; resource < RLIMIT_NLIMITS; resource++)
        EXPECT_EQ(rlimit_from_string(rlimit_to_string(resource)), resource);
    EXPECT_EQ(rlimit_to_string(RLIMIT_NLIMITS), nullptr);
    EXPECT_EQ(rlimit_to_string(-1), nullptr);
}

TEST(ResourceLimits, AppliedAsNearAsPossible) {
    run_in_child([] {
        const struct rlimit start = {1000, 4096}, more = {INF, INF}, less = {100, 9999};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &start), 0);
        if (getuid() == 0) {
            // This has to follow the setrlimit above, because it takes away the right to raise
            // limits. As root, the request for infinity would simply succeed and nothing would be
            // cut down.
            ASSERT_EQ(setresuid(65534, 65534, 65534), 0); // can't raise the hard limit any more
        }
        const auto now = [] {
            struct rlimit limit;
            getrlimit(RLIMIT_NOFILE, &limit);
            return std::pair(limit.rlim_cur, limit.rlim_max);
        };
        // Both values are cut to the hard limit in force, 4096. For "less" only the hard limit of
        // 9999 is cut, and the soft limit of 100 is taken as asked.
        EXPECT_EQ(setrlimit_closest(RLIMIT_NOFILE, &more), 0);
        EXPECT_EQ(now(), std::pair(rlim_t{4096}, rlim_t{4096}));
        EXPECT_EQ(setrlimit_closest(RLIMIT_NOFILE, &less), 0);
        EXPECT_EQ(now(), std::pair(rlim_t{100}, rlim_t{4096}));

        // The soft limit is above the hard one, which the kernel refuses however much is allowed.
        const struct rlimit wrong = {7, 6};
        const struct rlimit *set[RLIMIT_NLIMITS] = {};
        // Receives the resource that couldn't be set, or -1 if all went well. Null entries in the
        // array are skipped.
        int failed;
        set[RLIMIT_NOFILE] = &more;
        EXPECT_EQ(setrlimit_closest_all(set, &failed), 0);
        EXPECT_EQ(failed, -1);
        set[RLIMIT_CORE] = &wrong;
        EXPECT_EQ(setrlimit_closest_all(set, &failed), -EINVAL);
        EXPECT_EQ(failed, RLIMIT_CORE);
    });
}

TEST(ResourceLimits, Descriptors) {
    run_in_child([] {
        const auto soft = [] {
            struct rlimit limit;
            getrlimit(RLIMIT_NOFILE, &limit);
            return limit.rlim_cur;
        };
        EXPECT_EQ(rlimit_nofile_bump(2000), 0);
        EXPECT_EQ(soft(), 2000u);
        // The result 1 says that the soft limit was lowered to 1024; the second call finds nothing
        // to do and returns 0.
        EXPECT_EQ(rlimit_nofile_safe(), 1);
        EXPECT_EQ(soft(), 1024u);
        EXPECT_EQ(rlimit_nofile_safe(), 0);
        // Even a request for 0 leaves a limit of 3, enough for the standard streams. It comes
        // last, since hardly any descriptor can be opened afterwards.
        EXPECT_EQ(rlimit_nofile_bump(0), 0);
        EXPECT_EQ(soft(), 3u);
    });
}

TEST(ResourceLimits, CopiedWholeOrNotAtAll) {
    const struct rlimit cpu = {1, 2}, nice = {3, 4};
    const struct rlimit *source[RLIMIT_NLIMITS] = {};
    source[RLIMIT_CPU] = &cpu;
    source[RLIMIT_NICE] = &nice;
    // Passes in which an allocation failed must report -ENOMEM, and the pass without a failure
    // must deliver the full copy.
    for (FailingAllocation nth; nth.again();) {
        struct rlimit *copy[RLIMIT_NLIMITS] = {};
        const int r = rlimit_copy_all(copy, source);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        // The 4 is the hard limit of "nice". After a failure the entry must be null, which counts
        // as 0 here.
        EXPECT_EQ(copy[RLIMIT_NICE] ? copy[RLIMIT_NICE]->rlim_max : 0, r < 0 ? 0 : 4);
        EXPECT_EQ(copy[RLIMIT_AS], nullptr);
        // Runs after failed passes as well, so it has to cope with null entries. It also resets
        // the pointers it frees, which the next line relies on.
        rlimit_free_all(copy);
        EXPECT_EQ(copy[RLIMIT_CPU], nullptr);
    }
}

} // namespace
