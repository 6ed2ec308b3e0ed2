/*
 * Checks the conversion of times between clocks, kernel structures and text. Clocks can't be read
 * at the same instant, so mapped values are compared with a tolerance by about_equal(). The text
 * tests compare with fixed strings and also try buffers that are too small, with a marker behind
 * the end to catch a write too far. Where the local zone shows in the result, ZoneScope sets it
 * for the duration of the check.
 */
#include "basic/time/time-values.h"

#include "basic/io/descriptor.h"
#include "tests/basic/time/zone-scope.h"

#include <errno.h>
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

namespace {

constexpr usec_t MINUTE = USEC_PER_MINUTE, HOUR = USEC_PER_HOUR, DAY = USEC_PER_DAY;

// usec_t is unsigned, so the smaller value has to be taken from the larger one.
bool about_equal(usec_t a, usec_t b) { return (a > b ? a - b : b - a) < USEC_PER_SEC; }

TEST(Clocks, MappingKeepsTheDistance) {
    const usec_t present = now(CLOCK_REALTIME), monotonic = now(CLOCK_MONOTONIC);
    EXPECT_TRUE(
        about_equal(map_clock_usec(present + HOUR, CLOCK_REALTIME, CLOCK_MONOTONIC), monotonic + HOUR));
    EXPECT_TRUE(about_equal(usec_shift_clock(now(CLOCK_BOOTTIME), CLOCK_BOOTTIME, CLOCK_REALTIME), present));
    // Infinity stays infinity on another clock, and a sum beyond the range ends there instead of
    // wrapping.
    EXPECT_EQ(map_clock_usec(USEC_INFINITY, CLOCK_REALTIME, CLOCK_MONOTONIC), USEC_INFINITY);
    EXPECT_EQ(map_clock_usec(USEC_INFINITY - 1, CLOCK_MONOTONIC, CLOCK_REALTIME), USEC_INFINITY);
    EXPECT_EQ(map_clock_usec(1, CLOCK_REALTIME, CLOCK_MONOTONIC), 0u); // long before the boot
    // The alarm variant shows the same time as its base clock, so the value must come back
    // exactly, without a detour over two readings.
    EXPECT_EQ(map_clock_usec(7, CLOCK_REALTIME, CLOCK_REALTIME_ALARM), 7u);

    EXPECT_TRUE(clock_supported(CLOCK_BOOTTIME));
    EXPECT_FALSE(clock_supported(4711));
    // An unknown clock has to end the process. The death test runs the call in a child, and the
    // empty pattern accepts whatever it prints.
    EXPECT_DEATH(now(4711), "");
}

TEST(Clocks, OneMomentOnSeveralClocks) {
    triple_timestamp triple;
    triple_timestamp_now(&triple);
    EXPECT_EQ(triple_timestamp_by_clock(&triple, CLOCK_REALTIME_ALARM), triple.realtime);
    EXPECT_EQ(triple_timestamp_by_clock(&triple, CLOCK_MONOTONIC), triple.monotonic);
    EXPECT_EQ(triple_timestamp_by_clock(&triple, CLOCK_BOOTTIME_ALARM), triple.boottime);
    // The structure has no field for this clock, so the answer is infinity.
    EXPECT_EQ(triple_timestamp_by_clock(&triple, CLOCK_PROCESS_CPUTIME_ID), USEC_INFINITY);

    // The other clocks are derived from one value and from readings taken later, so an exact match
    // can't be expected.
    const auto same_moment = [&](const triple_timestamp &other) {
        return about_equal(other.realtime, triple.realtime) &&
               about_equal(other.monotonic, triple.monotonic) && about_equal(other.boottime, triple.boottime);
    };
    triple_timestamp other;
    EXPECT_TRUE(same_moment(*triple_timestamp_from_realtime(&other, triple.realtime)));
    EXPECT_TRUE(same_moment(*triple_timestamp_from_boottime(&other, triple.boottime)));
    dual_timestamp dual;
    dual_timestamp_from_monotonic(&dual, triple.monotonic);
    EXPECT_TRUE(about_equal(dual.realtime, triple.realtime));

    // The three functions share a signature and a rule: infinity on one clock means infinity on
    // both stored ones.
    for (auto *make :
         {dual_timestamp_from_realtime, dual_timestamp_from_monotonic, dual_timestamp_from_boottime}) {
        make(&dual, USEC_INFINITY);
        EXPECT_TRUE(dual.realtime == USEC_INFINITY && dual.monotonic == USEC_INFINITY);
    }
    // A realtime of 0 counts as not set.
    EXPECT_FALSE(dual_timestamp_is_set(dual_timestamp_from_realtime(&dual, 0)));
}

TEST(Clocks, KernelStructures) {
    struct timespec ts;
    struct timeval tv;
    // 1999999 is one second and the largest fraction, which shows whether seconds and remainder
    // are split and joined correctly. The same numbers serve as nanoseconds in the second check.
    for (const usec_t time : {usec_t(0), usec_t(1), usec_t(1999999), usec_t(INT64_MAX), USEC_INFINITY}) {
        EXPECT_EQ(timespec_load(timespec_store(&ts, time)), time);
        EXPECT_EQ(timespec_load_nsec(timespec_store_nsec(&ts, time)), time);
        EXPECT_EQ(timeval_load(timeval_store(&tv, time)), time);
    }
    // This looks at what the last round left behind: infinity is stored as -1 in both fields.
    EXPECT_TRUE(ts.tv_sec == -1 && ts.tv_nsec == -1);
    // So many seconds don't fit into 64 bits as microseconds, so the result is infinity rather
    // than a wrapped number. The negative fraction below is treated the same way.
    ts = {INT64_MAX, 0};
    EXPECT_EQ(timespec_load(&ts), USEC_INFINITY);
    ts = {1, -1};
    EXPECT_EQ(timespec_load(&ts), USEC_INFINITY);

    // With 100 ticks a second, this count times 1000000 is about 1.1e20 and exceeds 64 bits,
    // although the result, 2^40 seconds in microseconds, fits. The conversion must not overflow on
    // the way.
    const uint64_t rate = sysconf(_SC_CLK_TCK), many = rate << 40;
    EXPECT_EQ(jiffies_to_usec(rate), USEC_PER_SEC);
    EXPECT_EQ(jiffies_to_usec(many), USEC_PER_SEC << 40);
    EXPECT_EQ(usec_to_jiffies(USEC_PER_SEC), rate);
    // A part of a tick is rounded up, so a short time doesn't become 0.
    EXPECT_EQ(usec_to_jiffies(1), 1u);
}

TEST(Clocks, ADescriptorWaitsForTheClockToBeSet) {
    const OwnedFd fd(time_change_fd());
    ASSERT_TRUE(fd);
    struct pollfd poll_fd = {fd.get(), POLLIN, 0};
    // With a timeout of 0 poll() returns at once; 0 says that no change of the clock is pending.
    EXPECT_EQ(poll(&poll_fd, 1, 0), 0);

    // Setting the clock isn't for tests; the kernel tells what it will do.
    std::ifstream info("/proc/self/fdinfo/" + std::to_string(fd.get()));
    const std::string lines(std::istreambuf_iterator<char>(info), {});
    EXPECT_NE(lines.find("clockid: " + std::to_string(CLOCK_REALTIME)), std::string::npos) << lines;
    EXPECT_NE(lines.find("settime flags: 03"), std::string::npos) << lines; // absolute, cancelled by a change
}

std::string text(usec_t time, TimestampStyle style, size_t size = FORMAT_TIMESTAMP_MAX) {
    // The extra byte lies just behind the size passed on and must still be "#" afterwards.
    std::string buffer(size + 1, '#');
    const char *formatted = format_timestamp_style(buffer.data(), size, time, style);
    EXPECT_EQ(buffer[size], '#');
    // A null result becomes "none", so that the callers can compare strings throughout.
    return formatted ? formatted : "none";
}

TEST(TimestampText, StylesAndTheirLimits) {
    const struct {
        TimestampStyle style;
        size_t min_size;
        const char *first, *some, *last, *beyond;
    } cases[] = {
        {TIMESTAMP_PRETTY, 26, "Thu 1970-01-01 00:00:00 UTC", "Sat 2012-09-22 14:34:22 UTC",
         "Thu 9999-12-30 23:59:59 UTC", "--- XXXX-XX-XX XX:XX:XX"},
        {TIMESTAMP_US, 33, "Thu 1970-01-01 00:00:00.000001 UTC", "Sat 2012-09-22 14:34:22.000123 UTC",
         "Thu 9999-12-30 23:59:59.000000 UTC", "--- XXXX-XX-XX XX:XX:XX.XXXXXX"},
        {TIMESTAMP_UTC, 28, "Thu 1970-01-01 00:00:00 UTC", "Sat 2012-09-22 14:34:22 UTC",
         "Thu 9999-12-30 23:59:59 UTC", "--- XXXX-XX-XX XX:XX:XX UTC"},
        {TIMESTAMP_US_UTC, 35, "Thu 1970-01-01 00:00:00.000001 UTC", "Sat 2012-09-22 14:34:22.000123 UTC",
         "Thu 9999-12-30 23:59:59.000000 UTC", "--- XXXX-XX-XX XX:XX:XX.XXXXXX UTC"},
        {TIMESTAMP_DATE, 15, "Thu 1970-01-01", "Sat 2012-09-22", "Thu 9999-12-30", "--- XXXX-XX-XX"},
        {TIMESTAMP_UNIX, 3, "@0", "@1348324462", "@253402214399", "@253402214399"},
    };
    ZoneScope zone("UTC");
    // min_size is the smallest buffer the style accepts, so one byte less must give nothing, for
    // the placeholder as well. For TIMESTAMP_DATE that is 15: 14 characters and the final null.
    for (const auto &[style, min_size, first, some, last, beyond] : cases) {
        EXPECT_EQ(text(1, style), first);
        EXPECT_EQ(text(1348324462000123, style), some);
        EXPECT_EQ(text(USEC_TIMESTAMP_FORMATTABLE_MAX, style), last);
        // One microsecond past the limit brings the placeholder. TIMESTAMP_UNIX has none, and as
        // the limit is a whole second, its text in seconds stays the same.
        EXPECT_EQ(text(USEC_TIMESTAMP_FORMATTABLE_MAX + 1, style), beyond);
        EXPECT_EQ(text(0, style), "none");
        EXPECT_EQ(text(USEC_INFINITY, style), "none");
        EXPECT_EQ(text(1, style, min_size - 1), "none");
        EXPECT_EQ(text(USEC_TIMESTAMP_FORMATTABLE_MAX + 1, style, min_size - 1), "none");
    }
}

TEST(TimestampText, ALongZoneNameIsLeftOut) {
    const auto in_zone = [](const char *zone, size_t size) {
        ZoneScope scope(zone);
        return text(1, TIMESTAMP_PRETTY, size);
    };
    // The trailing 0 in the zone string is the offset from UTC. Date and time take 23 characters,
    // a blank and 13 letters make 37, and with the final null 38 bytes are just enough. One letter
    // more, and the name is dropped as a whole instead of being cut.
    EXPECT_EQ(in_zone("ABCDEFGHIJKLM0", 38), "Thu 1970-01-01 00:00:00 ABCDEFGHIJKLM");
    EXPECT_EQ(in_zone("ABCDEFGHIJKLMN0", 38), "Thu 1970-01-01 00:00:00");
    EXPECT_EQ(in_zone("ABCDEFGHIJKLMN0", 31), "Thu 1970-01-01 00:00:00");
    EXPECT_EQ(in_zone("ABCDEFGHIJKLMN0", 30), "none");
}

TEST(TimestampText, NamesOfStyles) {
    // The loop relies on the order of the enumeration: the styles before TIMESTAMP_DATE have
    // names, and that one has none.
    for (int style = 0; style < TIMESTAMP_DATE; style++)
        EXPECT_EQ(timestamp_style_from_string(timestamp_style_to_string(TimestampStyle(style))), style);
    EXPECT_EQ(timestamp_style_to_string(TIMESTAMP_DATE), nullptr);
    // The micro sign and the Greek letter look alike but are different characters; both spellings
    // are understood.
    EXPECT_EQ(timestamp_style_from_string("µs"), TIMESTAMP_US);
    EXPECT_EQ(timestamp_style_from_string("μs+utc"), TIMESTAMP_US_UTC);
    EXPECT_EQ(timestamp_style_from_string("date"), -EINVAL);
}

// The rows lie on both sides of the steps: 36 hours are written as "1 day 12h", 24 hours still as
// "24h". The extra minute or second is below the precision shown and must not appear in the text.
TEST(RelativeText, EveryStep) {
    const std::pair<usec_t, std::string> cases[] = {
        {2 * USEC_PER_YEAR + USEC_PER_MONTH + MINUTE, "2 years 1 month"},
        {USEC_PER_YEAR + MINUTE, "1 year 0 months"},
        {USEC_PER_MONTH + DAY + MINUTE, "1 month 1 day"},
        {3 * USEC_PER_WEEK + 2 * DAY + MINUTE, "3 weeks 2 days"},
        {6 * DAY + MINUTE, "6 days"},
        {36 * HOUR + MINUTE, "1 day 12h"},
        {24 * HOUR + MINUTE, "24h"},
        {HOUR + MINUTE + USEC_PER_SEC, "1h 1min"},
        {59 * MINUTE + USEC_PER_SEC, "59min"},
        {2 * MINUTE + 30 * USEC_PER_SEC, "2min 30s"},
        {30 * USEC_PER_SEC, "30s"},
    };
    char buffer[FORMAT_TIMESPAN_MAX];
    for (const auto &[distance, expected] : cases) {
        const usec_t past = now(CLOCK_REALTIME) - distance;
        EXPECT_EQ(format_timestamp_relative(buffer, sizeof buffer, past), expected + " ago");
        // Half a second more: the present comes nearer while the test runs.
        const usec_t future = now(CLOCK_REALTIME) + distance + 500 * USEC_PER_MSEC;
        EXPECT_EQ(format_timestamp_relative(buffer, sizeof buffer, future), expected + " left");
        // The last argument drops the "ago" or "left".
        EXPECT_EQ(format_timestamp_relative_full(buffer, sizeof buffer, future, CLOCK_REALTIME, true),
                  expected);
    }
    EXPECT_EQ(format_timestamp_relative(buffer, sizeof buffer, 0), nullptr);
    // Five bytes hold four characters and the final null, so the text is cut and not refused.
    EXPECT_STREQ(format_timestamp_relative(buffer, 5, now(CLOCK_REALTIME) - 6 * DAY - MINUTE), "6 da");
}

// What is smaller than the accuracy is cut off, not rounded: 1500 ms are "1s" to the second,
// "1.500s" to the millisecond and "1.500000s" to the microsecond. An accuracy of 0 works like 1.
TEST(TimespanText, DownToTheAccuracy) {
    const struct {
        usec_t span, accuracy;
        std::string text;
    } cases[] = {
        {0, 0, "0"},
        {USEC_INFINITY, 1, "infinity"},
        {1, 0, "1us"},
        {61 * USEC_PER_SEC, USEC_PER_SEC, "1min 1s"},
        {90 * USEC_PER_SEC, USEC_PER_MSEC, "1min 30s"},
        {1500 * USEC_PER_MSEC, USEC_PER_MSEC, "1.500s"},
        {1500 * USEC_PER_MSEC, 1, "1.500000s"},
        {1500 * USEC_PER_MSEC, USEC_PER_SEC, "1s"},
        {1500, 1, "1.500ms"},
        {3 * DAY + 5 * HOUR + 7 * MINUTE, HOUR, "3d 5h"},
        {3 * DAY + 7 * MINUTE, MINUTE, "3d 7min"},
        {MINUTE + 1500 * USEC_PER_MSEC, 1, "1min 1.500000s"},
        {USEC_PER_YEAR + USEC_PER_MONTH + USEC_PER_WEEK + DAY + HOUR + MINUTE + USEC_PER_SEC, 1,
         "1y 1month 1w 1d 1h 1min 1s"},
        {500, USEC_PER_SEC, "500us"}, // never nothing at all
        {584541 * USEC_PER_YEAR + 11 * USEC_PER_MONTH + 4 * USEC_PER_WEEK + DAY + 23 * HOUR + 59 * MINUTE +
             59 * USEC_PER_SEC + 999999,
         1, "584541y 11month 4w 1d 23h 59min 59.999999s"},
    };
    char buffer[FORMAT_TIMESPAN_MAX];
    for (const auto &[span, accuracy, expected] : cases) {
        EXPECT_EQ(format_timespan(buffer, sizeof buffer, span, accuracy), expected);
        // In a buffer that is too small the text must be a beginning of the full one. The marker
        // is set anew for each size, because longer texts from earlier rounds may have overwritten
        // it.
        for (size_t size = 1; size < expected.size(); size++) {
            buffer[size] = '#';
            EXPECT_EQ(format_timespan(buffer, size, span, accuracy), buffer);
            EXPECT_EQ(buffer[size], '#');
            // Searching backwards from position 0 can match just at the start, so 0 means that the
            // expected text begins with the buffer.
            EXPECT_EQ(expected.rfind(buffer, 0), 0u) << buffer << " of " << expected;
        }
    }
}

TEST(Zones, WhetherTheLocalOneIsUtc) {
    const auto is_utc = [](const char *name) {
        ZoneScope zone(name);
        return in_utc_timezone();
    };
    EXPECT_TRUE(is_utc("UTC"));
    EXPECT_FALSE(is_utc("Europe/Berlin"));
    // London shares the time of UTC in winter but not in summer, so a zero offset alone isn't
    // enough.
    EXPECT_FALSE(is_utc("Europe/London"));
}

} // namespace
