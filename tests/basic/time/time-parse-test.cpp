/*
 * Feeds texts for spans and moments to the parsers and checks result codes and values. Spans are
 * compared as numbers, while fixed moments are formatted as UTC text first, so that a table row
 * can be read without arithmetic. Text without a zone is read in the local one, which is why
 * several tests set it with ZoneScope. The last test runs the other way round and parses what the
 * formatter has written.
 */
#include "basic/time/time-parse.h"

#include "basic/time/time-values.h"
#include "tests/basic/time/zone-scope.h"
#include "tests/support/isolated-case.h"
#include "tests/support/language.h"

#include <errno.h>
#include <gtest/gtest.h>

namespace {

// Rows that expect an error leave out the length, as the output must then keep its old value.
struct SpanCase {
    const char *text;
    int result;
    uint64_t length = 0;
};

// A number without a unit counts as seconds, and parts add up: "12.34 .56" is 12.34 s + 0.56 s =
// 12900000 us. Case matters in units, as "1M" is a month and "1m" a minute. The two micro signs in
// "3μs 4µs" are different characters, and both have to work.
TEST(ParseSpan, Microseconds) {
    const SpanCase cases[] = {
        {"5", 0, 5000000},
        {"0", 0, 0},
        {" 1h 30min ", 0, 5400000000},
        {"1h30min", 0, 5400000000},
        {"90min", 0, 5400000000},
        {"2 h", 0, 7200000000},
        {"1.5s", 0, 1500000},
        {"2.5ms", 0, 2500},
        {".5s", 0, 500000},
        {"1.00000049", 0, 1000000}, // beyond the resolution
        {"1M", 0, USEC_PER_MONTH},
        {"1m", 0, USEC_PER_MINUTE},
        {"1 months 1 minutes", 0, USEC_PER_MONTH + USEC_PER_MINUTE},
        {"3μs 4µs", 0, 7},
        {"12.34 .56", 0, 12900000},
        {"12.34s.56", 0, 12900000},
        {"584542 y", 0, 584542 * USEC_PER_YEAR},
        {"infinity", 0, USEC_INFINITY},
        {" infinity\t", 0, USEC_INFINITY},
        {"infinity x", -EINVAL},
        {"", -EINVAL},
        {"  ", -EINVAL},
        {"1.", -EINVAL},
        {"1. 5", -EINVAL},
        {".", -EINVAL},
        {"5mins", -EINVAL},
        {"5ns", -EINVAL},
        {"12.34.56", -EINVAL},
        {"xyz", -EINVAL},
        {"-1", -ERANGE},
        {"-0", -ERANGE},
        {"\v-5us", -ERANGE},
        {"5 -1", -ERANGE},
        {"600000y", -ERANGE},
        {"9223372036854775807us 9223372036854775807us 1us", -ERANGE}, // infinity itself isn't a sum
        {"99999999999999999999", -ERANGE},
    };
    for (const auto &[text, result, length] : cases) {
        // 42 marks the output as untouched: a parser that fails must not store anything.
        usec_t span = 42;
        EXPECT_EQ(parse_sec(text, &span), result) << text;
        EXPECT_EQ(span, result < 0 ? 42 : length) << text;
    }
    usec_t span;
    // The variants differ in one input each: the first turns 0 into infinity, the second does so
    // with blank text. Other values such as "2" go through as usual.
    EXPECT_EQ(parse_sec_fix_0("0", &span), 0);
    EXPECT_EQ(span, USEC_INFINITY);
    EXPECT_EQ(parse_sec_def_infinity("  ", &span), 0);
    EXPECT_EQ(span, USEC_INFINITY);
    EXPECT_EQ(parse_sec_def_infinity("2", &span), 0);
    EXPECT_EQ(span, 2 * USEC_PER_SEC);
    // The last argument is the unit of a bare number, so "2" becomes two hours.
    EXPECT_EQ(parse_time("2", &span, USEC_PER_HOUR), 0);
    EXPECT_EQ(span, 2 * USEC_PER_HOUR);
    // A null output is allowed and leaves just the check of the syntax.
    EXPECT_EQ(parse_time("2", nullptr, 1), 0);
}

// Here a bare number counts as nanoseconds. 64 bits hold about 584 years of them, so 500 years fit
// and 600 are out of range.
TEST(ParseSpan, Nanoseconds) {
    const SpanCase cases[] = {
        {"1", 0, 1},
        {"1.5us", 0, 1500},
        {"2s 3nsec 4ns", 0, 2000000007},
        {"500y", 0, 500 * USEC_PER_YEAR * 1000},
        {"600y", -ERANGE},
        {"infinity", 0, NSEC_INFINITY},
    };
    for (const auto &[text, result, length] : cases) {
        nsec_t span = 42;
        EXPECT_EQ(parse_nsec(text, &span), result) << text;
        EXPECT_EQ(span, result < 0 ? 42 : length) << text;
    }
}

TEST(ParseTimestamp, DatesAndTimes) {
    // Berlin is two hours ahead of UTC on this date, so 16:34:22 local time is 14:34:22 UTC, and
    // the bare date, midnight in Berlin, is 22:00 UTC on the day before. A weekday in the text has
    // to match the date: "Fri" is refused for this Saturday.
    ZoneScope berlin(":Europe/Berlin");
    const char *const moment = "Sat 2012-09-22 14:34:22.000000 UTC",
                      *const minute = "Sat 2012-09-22 14:34:00.000000 UTC",
                      *const day = "Fri 2012-09-21 22:00:00.000000 UTC", *const bad = "EINVAL";
    const std::pair<const char *, const char *> cases[] = {
        {"2012-09-22 16:34:22", moment},
        {"12-09-22 16:34:22", moment},
        {"2012-09-22T16:34:22", moment},
        {"Sat 2012-09-22 16:34:22", moment},
        {"saturday 2012-09-22 16:34:22", moment},
        {"2012-09-22 16:34:22 CEST", moment},
        {"2012-09-22 15:34:22 CET", moment}, // winter time in summer, if somebody says so
        {"2012-09-22 16:34:22 Europe/Berlin", moment},
        {"2012-09-22 14:34:22 UTC", moment},
        {"2012-09-22T14:34:22Z", moment},
        {"2012-09-22T16:34:22+02:00", moment},
        {"2012-09-22 16:34:22 +0200", moment},
        {"2012-09-22 09:34:22 -05", moment},
        {"2012-09-22 10:34:22 America/New_York", moment},
        {"Sat 2012-09-22 23:34:22 Asia/Tokyo", moment},
        {"2012-09-22 16:34:22.5", "Sat 2012-09-22 14:34:22.500000 UTC"},
        {"2012-09-22 14:34:22.1234567 UTC", "Sat 2012-09-22 14:34:22.123457 UTC"},
        {"2012-09-22T16:34:22.25+02:00", "Sat 2012-09-22 14:34:22.250000 UTC"},
        {"2012-09-22 16:34", minute},
        {"2012-09-22T16:34", minute},
        {"Sat 2012-09-22 16:34", minute},
        {"2012-09-22", day},
        {"12-09-22", day},
        {"@1.5", "Thu 1970-01-01 00:00:01.500000 UTC"},
        {"1969-12-31 23:00:01 -0100", "Thu 1970-01-01 00:00:01.000000 UTC"},
        {"9999-12-30 23:59:59 UTC", "Thu 9999-12-30 23:59:59.000000 UTC"},
        {"Fri 2012-09-22 16:34", bad},
        {"Sat2012-09-22 16:34", bad},
        {"9999-12-31 00:00:00 UTC", bad},
        {"10000-01-01", bad},
        {"1969-12-31", bad},
        {"2012-09-22 16:34:22.", bad},
        {"2012-09-22 16:34:22.5x", bad},
        {"2012-09-22 16:34.5", bad},
        {"2012-09-22 16:34:22 Nowhere", bad},
        {"2012-09-22 16:34:22 +2500", bad},
        {"2012-09-22 nonsense Asia/Tokyo", bad}, // the other process reports it, too
        {"now UTC", bad},
        {"5min ago Asia/Tokyo", bad},
        {"-100y", bad},
        {"+infinity", bad},
        {" UTC", bad},
        {"", bad},
    };
    for (const auto &[text, expected] : cases) {
        usec_t time = 0;
        const int r = parse_timestamp(text, &time);
        // Errors are turned into their names, so that moments and failures share one column of the
        // table. The temporary that holds the text lives until the comparison is done.
        EXPECT_STREQ(r < 0 ? strerrorname_np(-r) : timestamp_text(time, TIMESTAMP_US_UTC).text, expected)
            << text;
    }
    // Looking at other zones must leave the zone of this process as it was.
    EXPECT_STREQ(getenv("TZ"), ":Europe/Berlin");

    // Starting from 1 shows that "@0" really stores a zero.
    usec_t time = 1;
    EXPECT_EQ(parse_timestamp("@0", &time), 0);
    EXPECT_EQ(time, 0u);
    EXPECT_EQ(parse_timestamp("@infinity", &time), 0);
    EXPECT_EQ(time, USEC_INFINITY);
    EXPECT_EQ(parse_timestamp("today", nullptr), 0);
}

// The kernel then tells nobody how the process ended that looks at the other zone.
TEST(ParseTimestamp, OtherZonesInProgramsThatIgnoreTheirChildren) {
    run_in_child([] {
        // Ignored children are reaped by the kernel at once, and waiting for them ends in ECHILD.
        // So the result can't depend on an exit status: the good text must still succeed and the
        // bad one must still be refused.
        signal(SIGCHLD, SIG_IGN);
        usec_t time = 0;
        EXPECT_EQ(parse_timestamp("2012-09-22 10:34:22 America/New_York", &time), 0);
        EXPECT_STREQ(timestamp_text(time, TIMESTAMP_US_UTC).text, "Sat 2012-09-22 14:34:22.000000 UTC");
        EXPECT_EQ(parse_timestamp("2012-09-22 nonsense Asia/Tokyo", &time), -EINVAL);
    });
}

// In Turkish "I" and "i" are two letters, and April is "Nisan".
TEST(ParseTimestamp, NamesAreEnglishInAnyLanguage) {
    const Language turkish("tr_TR");
    if (!turkish)
        GTEST_SKIP() << "this machine can't make locales";
    usec_t time, april;
    // Lowercasing "FRI" by Turkish rules gives a dotless i, which doesn't match "fri". "APRIL"
    // below has the same trap.
    EXPECT_EQ(parse_timestamp("FRI 2012-09-21 10:00 UTC", &time), 0);
    EXPECT_STREQ(timestamp_text(time, TIMESTAMP_UTC).text, "Fri 2012-09-21 10:00:00 UTC");
    EXPECT_EQ(parse_timestamp("APRIL 21 10:00:00 UTC", &april), 0);
    EXPECT_EQ(parse_timestamp("apr 21 10:00:00 UTC", &time), 0);
    // Without a year in the text the moment depends on when the test runs, so the two spellings
    // are compared with each other.
    EXPECT_EQ(time, april);
    EXPECT_EQ(parse_timestamp("Nis 21 10:00:00 UTC", &time), -EINVAL);
    EXPECT_EQ(parse_timestamp("Apr 10:00:00 UTC", &time), -EINVAL);
}

TEST(ParseTimestamp, FromThePresent) {
    const std::pair<const char *, int64_t> cases[] = {
        {"now", 0}, {"5min ago", -300}, {"-5min", -300}, {"1h 5min left", 3900}, {"+1h 5min", 3900},
    };
    for (const auto &[text, seconds] : cases) {
        const int64_t present = now(CLOCK_REALTIME);
        usec_t time = 0;
        ASSERT_EQ(parse_timestamp(text, &time), 0) << text;
        // The division cuts towards zero, so a difference of up to 999999 us in either direction
        // passes. The time between the two readings of the clock needs that room.
        EXPECT_EQ((static_cast<int64_t>(time) - present - seconds * 1000000) / 1000000, 0) << text;
    }

    ZoneScope tokyo(":Asia/Tokyo");
    const auto parsed = [](const char *text) {
        usec_t time = 0;
        EXPECT_EQ(parse_timestamp(text, &time), 0) << text;
        return time;
    };
    // Tokyo is nine hours ahead, so its midnight is 15:00 UTC. It has no summer time, which makes
    // neighbouring days exactly 24 hours apart.
    const usec_t today = parsed("today");
    EXPECT_EQ(today % USEC_PER_DAY, 15 * USEC_PER_HOUR);
    EXPECT_EQ(today - parsed("yesterday"), USEC_PER_DAY);
    EXPECT_EQ(parsed("tomorrow") - today, USEC_PER_DAY);
    EXPECT_EQ(parsed("today UTC") % USEC_PER_DAY, 0u);
    // Midnight at UTC+5:30 is 18:30 UTC on the day before.
    EXPECT_EQ(parsed("today Asia/Kolkata") % USEC_PER_DAY, 18 * USEC_PER_HOUR + 30 * USEC_PER_MINUTE);
}

TEST(ParseTimestamp, ReadsWhatIsWritten) {
    for (const char *name : {"UTC", "Europe/Berlin", "Asia/Kolkata", "America/New_York"}) {
        ZoneScope zone(name);
        // Starting a day after the epoch keeps the local date in New York out of 1969, which the
        // parser refuses. The step is about 74 years and no whole number of seconds, so the
        // fractions vary, too.
        for (usec_t time = USEC_PER_DAY; time < USEC_TIMESTAMP_FORMATTABLE_MAX; time += 2345678901234567)
            for (const TimestampStyle style :
                 {TIMESTAMP_PRETTY, TIMESTAMP_US, TIMESTAMP_UTC, TIMESTAMP_US_UTC, TIMESTAMP_UNIX}) {
                const TimeText text = timestamp_text(time, style);
                usec_t back;
                ASSERT_EQ(parse_timestamp(text.text, &back), 0) << text.text << " in " << name;
                // Styles without microseconds lose the fraction, hence the tolerance of a second.
                // The subtraction is unsigned, so a result later than the original wraps to a huge
                // number and fails as well.
                ASSERT_LT(time - back, USEC_PER_SEC) << text.text << " in " << name;
            }
    }
}

} // namespace
