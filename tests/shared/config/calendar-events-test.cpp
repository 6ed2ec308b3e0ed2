#include "basic/text/text-edit.h"
#include "shared/config/calendar-events.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <string>
#include <time.h>

namespace {

void use_zone(const char *zone) {
    setenv("TZ", zone, true);
    tzset();
}

std::string canonical(const char *text) {
    OwnedCalendarSpec spec;
    const int r = calendar_spec_from_string(text, Out(spec));
    if (r < 0)
        return strerrorname_np(-r);
    OwnedString result;
    EXPECT_EQ(calendar_spec_to_string(spec.get(), Out(result)), 0);
    // What is written means the same.
    OwnedString again;
    EXPECT_EQ(calendar_spec_from_string(result.get(), Out(spec)), 0) << result.get();
    EXPECT_EQ(calendar_spec_to_string(spec.get(), Out(again)), 0);
    EXPECT_STREQ(again.get(), result.get());
    return result.get();
}

TEST(CalendarEvents, CanonicalForms) {
    use_zone(":Europe/Berlin");
    const struct {
        const char *text, *form;
    } cases[] = {
        {"minutely", "*-*-* *:*:00"},
        {"Hourly", "*-*-* *:00:00"},
        {"daily", "*-*-* 00:00:00"},
        {"weekly", "Mon *-*-* 00:00:00"},
        {"monthly", "*-*-01 00:00:00"},
        {"quarterly", "*-01,04,07,10-01 00:00:00"},
        {"semi-annually", "*-01,07-01 00:00:00"},
        {"anually UTC", "*-01-01 00:00:00 UTC"},

        {"Sat,Sun 20..23:0/15", "Sat,Sun *-*-* 20..23:00/15:00"},
        {"Mon,Tue,Wed", "Mon..Wed *-*-* 00:00:00"},
        {"mon-WEDNESDAY", "Mon..Wed *-*-* 00:00:00"},
        {"Mon,", "Mon *-*-* 00:00:00"},
        {"Mon..Sun", "*-*-* 00:00:00"},
        {"Mon,Wed..Thu,Sat 7:", "EINVAL"},
        {"Mon,Wed..Thu,Sat  7:5", "Mon,Wed,Thu,Sat *-*-* 07:05:00"},
        {"Sat,Mon..Tue,Sun", "Mon,Tue,Sat,Sun *-*-* 00:00:00"},

        {"12-24", "*-12-24 00:00:00"},
        {"24-12-24", "2024-12-24 00:00:00"},
        {"89-01-01", "1989-01-01 00:00:00"},
        {"69..71-1-1", "EINVAL"},
        {"*-*~1", "*-*~01 00:00:00"},
        {"02~05/2", "*-02~05/2 00:00:00"},
        {"*-02~1..3", "*-02~01..03 00:00:00"},
        {"*-~*", "EINVAL"},
        {"*~*", "*-*-* 00:00:00"},
        {"@1700000000", "2023-11-14 22:13:20 UTC"},
        {"Fri @0", "Fri 1970-01-01 00:00:00 UTC"},

        {"*:*:*", "*-*-* *:*:*"},
        {"*:*:0.5", "*-*-* *:*:00.500000"},
        {"8..18/3:00", "*-*-* 08..17/3:00:00"},
        {"8..9/3:00", "*-*-* 08:00:00"},
        {"00:00:01..01.5/0.25", "*-*-* 00:00:01..01.500000/0.250000"},
        {"00:00:1..3", "*-*-* 00:00:01..03"},
        {"12,7,12,7/2,7..9:00", "*-*-* 07,07/2,07..09,12:00:00"},

        {"10:00 utc", "*-*-* 10:00:00 UTC"},
        {"10:00 CEST", "*-*-* 10:00:00 CEST"},
        {"10:00 Asia/Tokyo", "*-*-* 10:00:00 Asia/Tokyo"},
        {"10:00 Asia/Nowhere", "EINVAL"},

        {"", "EINVAL"},
        {"CET", "EINVAL"},
        {" UTC", "EINVAL"},
        {"Wed..Mon", "EINVAL"},
        {"Mon..Wed..Fri", "EINVAL"},
        {"Mon.Wed", "EINVAL"},
        {"Mon..", "EINVAL"},
        {"Mon,,Tue", "EINVAL"},
        {"Mond", "EINVAL"},
        {"*-02~3..1", "EINVAL"},
        {"*-*~29", "EINVAL"},
        {"*~1~1", "EINVAL"},
        {"2020-13-01", "EINVAL"},
        {"2200-01-01", "EINVAL"},
        {"24:00", "EINVAL"},
        {"10", "EINVAL"},
        {"10:00:00:00", "EINVAL"},
        {"10:00x", "EINVAL"},
        {"*:5..3", "EINVAL"},
        {"*:0/60", "EINVAL"},
        {"*:0/0", "ERANGE"},
        {"*:2147483648", "ERANGE"},
        {"*:2147483647..2147483647", "ERANGE"},
        {"*:2147483647..2147483647/2147483647", "EINVAL"},
        {"*:*:2148", "ERANGE"},
        {"00:00:01..01.5", "EINVAL"},
        {"@", "EINVAL"},
        {"@1 10:00", "EINVAL"},
        {"@99999999999999999", "ERANGE"},
        {"@99999999999999999999", "ERANGE"},
    };
    for (const auto &[text, form] : cases)
        EXPECT_EQ(canonical(text), form) << text;

    std::string many = "0";
    for (int i = 1; i < 241; i++)
        many += "," + std::to_string(i % 24);
    EXPECT_EQ(calendar_spec_from_string((many + ":00").c_str(), nullptr), 0);
    EXPECT_EQ(calendar_spec_from_string((many + ",1:00").c_str(), nullptr), -ENOBUFS);
}

// The next times of an event, in the zone of the test: "2024-02-29 00:00:00" …
std::string walk(const char *text, const char *start, int count = 1) {
    OwnedCalendarSpec spec;
    EXPECT_EQ(calendar_spec_from_string(text, Out(spec)), 0) << text;
    struct tm tm = {};
    const char *fraction = strptime(start, "%Y-%m-%d %H:%M:%S", &tm);
    tm.tm_isdst = -1;
    usec_t time = static_cast<usec_t>(mktime(&tm)) * USEC_PER_SEC;
    if (fraction && *fraction == '.')
        time += static_cast<usec_t>(atoi(fraction + 1));
    std::string result;
    for (int i = 0; i < count; i++) {
        usec_t next = 0;
        const int r = calendar_spec_next_usec(spec.get(), time, &next);
        if (r < 0)
            return result + strerrorname_np(-r);
        EXPECT_GT(next, time) << text;
        time = next;
        const time_t seconds = static_cast<time_t>(time / USEC_PER_SEC);
        char shown[64];
        strftime(shown, sizeof shown, "%F %T", localtime_r(&seconds, &tm));
        result += std::string(i ? "|" : "") + shown;
        if (time % USEC_PER_SEC)
            result += format_text(".%06lu", time % USEC_PER_SEC).get();
    }
    return result;
}

TEST(CalendarEvents, NextTimes) {
    use_zone("UTC");
    const struct {
        const char *text, *start, *times;
        int count = 1;
    } cases[] = {
        {"10:00", "2023-03-10 10:00:00", "2023-03-11 10:00:00"},
        {"10:00", "2023-03-10 09:59:59.999999", "2023-03-10 10:00:00"},
        {"*:0/15", "2023-03-10 10:07:09",
         "2023-03-10 10:15:00|2023-03-10 10:30:00|2023-03-10 10:45:00|2023-03-10 11:00:00", 4},
        {"*:*:0.5", "2023-12-31 23:59:01", "2024-01-01 00:00:00.500000|2024-01-01 00:01:00.500000", 2},
        {"*:*:*", "2023-12-31 23:59:59.5", "2024-01-01 00:00:00|2024-01-01 00:00:01", 2},
        {"8..18/3:00", "2023-03-10 12:00:00", "2023-03-10 14:00:00|2023-03-10 17:00:00|2023-03-11 08:00:00",
         3},
        {"Mon,Fri *-*-* 7:30", "2023-03-10 12:00:00", "2023-03-13 07:30:00|2023-03-17 07:30:00", 2},
        {"Fri *-*-13", "2023-01-14 00:00:00", "2023-10-13 00:00:00|2024-09-13 00:00:00", 2},
        {"*-02-29", "2096-02-29 00:00:00", "2104-02-29 00:00:00"},
        {"*-02-29", "2196-02-29 00:00:00", "ENOENT"},
        {"Mon *-02-29", "2025-01-01 00:00:00", "2044-02-29 00:00:00"},
        {"*-02-30", "2023-03-10 12:00:00", "ENOENT"},
        {"2020-01-01", "2023-03-10 12:00:00", "ENOENT"},
        {"*-*-31", "2023-03-31 12:00:00", "2023-05-31 00:00:00|2023-07-31 00:00:00", 2},
        {"*-*~1", "2024-01-31 12:00:00", "2024-02-29 00:00:00|2024-03-31 00:00:00", 2},
        {"*-02~1..3", "2023-01-01 00:00:00",
         "2023-02-26 00:00:00|2023-02-27 00:00:00|2023-02-28 00:00:00|2024-02-27 00:00:00", 4},
        {"Sun *-*~07/1", "2023-02-20 00:00:00", "2023-02-26 00:00:00|2023-03-26 00:00:00",
         2}, // the last Sunday
        {"*-01/5-01", "2023-02-01 00:00:00", "2023-06-01 00:00:00|2023-11-01 00:00:00|2024-01-01 00:00:00",
         3},
        {"10:00 Asia/Tokyo", "2023-03-10 12:00:00", "2023-03-11 01:00:00"},
        {"2020-01-01 Asia/Tokyo", "2023-03-10 12:00:00", "ENOENT"},
    };
    for (const auto &[text, start, times, count] : cases)
        EXPECT_EQ(walk(text, start, count), times) << text;

    OwnedCalendarSpec spec;
    ASSERT_EQ(calendar_spec_from_string("daily", Out(spec)), 0);
    EXPECT_EQ(calendar_spec_next_usec(spec.get(), 253402214399000001, nullptr), -EINVAL);
    EXPECT_STREQ(getenv("TZ"), "UTC");
}

TEST(CalendarEvents, ClockChanges) {
    use_zone(":Europe/Berlin");
    const struct {
        const char *text, *start, *times;
        int count = 1;
    } cases[] = {
        // The hour from 2 to 3 is missing.
        {"*:0/30", "2023-03-26 01:00:00", "2023-03-26 01:30:00|2023-03-26 03:00:00|2023-03-26 03:30:00", 3},
        {"02:30", "2023-03-25 12:00:00", "2023-03-27 02:30:00"},
        {"10:00 CET", "2023-03-26 00:00:00", "2023-10-29 10:00:00"},
        {"10:00 CEST", "2023-12-01 00:00:00", "2024-03-31 10:00:00|2024-04-01 10:00:00", 2},
        {"10:00 CEST", "2023-10-28 10:00:00", "2024-03-31 10:00:00"},
        {"*:0/15 CEST", "2023-12-01 00:00:00", "2024-03-31 03:00:00"},
    };
    for (const auto &[text, start, times, count] : cases)
        EXPECT_EQ(walk(text, start, count), times) << text;

    // Each time is later than the one before, which walk() checks, also where an hour comes twice.
    for (const char *start : {"2023-03-25 20:00:00", "2023-10-28 20:00:00"})
        for (const char *text : {"*:0/15", "*:0/40", "*:0/20:30"})
            walk(text, start, 50);

    use_zone(":Australia/Lord_Howe"); // half an hour is missing
    EXPECT_EQ(walk("2:14,39", "2011-10-01 12:00:00", 2), "2011-10-02 02:39:00|2011-10-03 02:14:00");
    // The half hour from 1:30 to 2 comes twice.
    EXPECT_EQ(walk("1:50", "2014-04-06 00:00:01", 2), "2014-04-06 01:50:00|2014-04-07 01:50:00");
    EXPECT_EQ(walk("*:55", "2014-04-06 01:00:00", 2), "2014-04-06 01:55:00|2014-04-06 02:55:00");
    EXPECT_EQ(walk("1:20", "2014-04-06 00:00:01", 2), "2014-04-06 01:20:00|2014-04-07 01:20:00");
    use_zone(":Asia/Gaza"); // the hour from 0:01 to 1:01 is missing
    EXPECT_EQ(walk("*:0/2", "2010-03-26 23:58:00", 3),
              "2010-03-27 00:00:00|2010-03-27 01:02:00|2010-03-27 01:04:00");
    EXPECT_EQ(walk("*:0/2 EEST", "2010-02-01 00:00:00"), "2010-03-27 01:02:00");
    use_zone(":Pacific/Apia"); // the 30th is missing
    EXPECT_EQ(walk("10:00", "2011-12-29 12:00:00"), "2011-12-31 10:00:00");

    use_zone(":Europe/Berlin");
    OwnedCalendarSpec spec;
    ASSERT_EQ(calendar_spec_from_string("*:0/10", Out(spec)), 0);
    constexpr usec_t second_hour = 1698541200; // the hour from 2 to 3 begins again
    for (usec_t start = second_hour - 70 * 60; start < second_hour + 70 * 60; start += 60) {
        struct tm winter = {.tm_mday = 1, .tm_year = 123};
        (void) mktime(&winter); // the C library remembers the last difference to UTC that it used
        usec_t next = 0;
        EXPECT_EQ(calendar_spec_next_usec(spec.get(), start * USEC_PER_SEC, &next), 0);
        const bool last_of_first_hour = start >= second_hour - 600 && start < second_hour;
        EXPECT_EQ(next, (last_of_first_hour ? second_hour + 3600 : (start / 600 + 1) * 600) * USEC_PER_SEC)
            << start;
    }
}

TEST(CalendarEvents, ShortMemory) {
    for (FailingAllocation nth; nth.again();) {
        OwnedCalendarSpec spec;
        OwnedString text;
        int r = calendar_spec_from_string("Mon 2024,2025-1..3~1 8,9/2:0,15 Asia/Tokyo", Out(spec));
        if (r >= 0)
            r = calendar_spec_to_string(spec.get(), Out(text));
        EXPECT_TRUE(r == 0 || (r == -ENOMEM && nth.failed())) << r; // trimming a block may fail
    }
}

} // namespace
