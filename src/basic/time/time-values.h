#pragma once
// Reading the clocks, moving times between them and the kernel's own structures, and times as texts.
#include "basic/text/name-table.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <errno.h>
#include <span>
#include <stddef.h>
#include <sys/time.h>
#include <time.h>

enum TimestampStyle : int {
    TIMESTAMP_PRETTY, // Sat 2012-09-22 16:34:22 CEST
    TIMESTAMP_US,     // with microseconds
    TIMESTAMP_UTC,
    TIMESTAMP_US_UTC,
    TIMESTAMP_UNIX, // @1348324462
    TIMESTAMP_DATE, // Sat 2012-09-22, in UTC
    _TIMESTAMP_STYLE_MAX,
    _TIMESTAMP_STYLE_INVALID = -EINVAL,
};

constexpr usec_t USEC_TIMESTAMP_FORMATTABLE_MAX = 253402214399000000; // 9999-12-30 23:59:59 UTC
constexpr size_t FORMAT_TIMESTAMP_MAX = 38;                           // holds any absolute time
constexpr size_t FORMAT_TIMESPAN_MAX = 64;                            // holds any span

// In English whatever the locale, for texts that machines read. The first three letters are the short form.
inline constexpr const char *weekday_names[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                                "Thursday", "Friday", "Saturday"};
inline constexpr const char *month_names[] = {"January",   "February", "March",    "April",
                                              "May",       "June",     "July",     "August",
                                              "September", "October",  "November", "December"};

// Takes such a name, long or short, off the text. Its place in the table, or -EINVAL.
int take_calendar_name(const char **text, std::span<const char *const> names);

CV_API_BEGIN
usec_t now(clockid_t clock);
nsec_t now_nsec(clockid_t clock);
bool clock_supported(clockid_t clock);

// A time out of range loads as infinity, and infinity is stored as -1 in both fields. Storing returns its
// target.
usec_t timespec_load(const struct timespec *ts);
nsec_t timespec_load_nsec(const struct timespec *ts);
usec_t timeval_load(const struct timeval *tv);
struct timespec *timespec_store(struct timespec *ts, usec_t time);
struct timespec *timespec_store_nsec(struct timespec *ts, nsec_t time);
struct timeval *timeval_store(struct timeval *tv, usec_t time);

// All of these return their first argument.
dual_timestamp *dual_timestamp_now(dual_timestamp *ts);
dual_timestamp *dual_timestamp_from_realtime(dual_timestamp *ts, usec_t time);
dual_timestamp *dual_timestamp_from_monotonic(dual_timestamp *ts, usec_t time);
dual_timestamp *dual_timestamp_from_boottime(dual_timestamp *ts, usec_t time);
triple_timestamp *triple_timestamp_now(triple_timestamp *ts);
triple_timestamp *triple_timestamp_from_realtime(triple_timestamp *ts, usec_t time);
triple_timestamp *triple_timestamp_from_boottime(triple_timestamp *ts, usec_t time);
usec_t triple_timestamp_by_clock(const triple_timestamp *ts, clockid_t clock);

// The same moment on another clock, as both stand now.
usec_t map_clock_usec(usec_t time, clockid_t from, clockid_t to);
usec_t usec_shift_clock(usec_t time, clockid_t from, clockid_t to);

uint64_t usec_to_jiffies(usec_t time);
usec_t jiffies_to_usec(uint64_t jiffies);

// A descriptor that becomes readable when somebody sets the clock.
int time_change_fd(void);

// Write to the buffer and return it; NULL when the time is unset or the buffer too small.
char *format_timestamp_style(char *buffer, size_t size, usec_t time, TimestampStyle style);
char *format_timestamp_relative_full(char *buffer, size_t size, usec_t time, clockid_t clock,
                                     bool implicit_left);
// "1min 30s", down to the given accuracy.
char *format_timespan(char *buffer, size_t size, usec_t span, usec_t accuracy);

DECLARE_NAMES(timestamp_style, TimestampStyle);

struct tm *localtime_or_gmtime_r(const time_t *time, struct tm *tm, bool utc);
time_t mktime_or_timegm(struct tm *tm, bool utc);
bool in_utc_timezone(void);
CV_API_END

inline char *format_timestamp(char *buffer, size_t size, usec_t time) {
    return format_timestamp_style(buffer, size, time, TIMESTAMP_PRETTY);
}
inline char *format_timestamp_relative(char *buffer, size_t size, usec_t time) {
    return format_timestamp_relative_full(buffer, size, time, CLOCK_REALTIME, false);
}

// Texts for arguments of a call, which last as long as it does: log_info("Waiting %s.",
// timespan_text(left).text);
struct TimeText {
    char text[FORMAT_TIMESPAN_MAX];
};
inline TimeText timespan_text(usec_t span, usec_t accuracy = USEC_PER_SEC) {
    TimeText result;
    format_timespan(result.text, sizeof result.text, span, accuracy);
    return result;
}
// "n/a" for an unset time.
inline TimeText timestamp_text(usec_t time, TimestampStyle style = TIMESTAMP_PRETTY) {
    TimeText result;
    return format_timestamp_style(result.text, sizeof result.text, time, style) ? result : TimeText{"n/a"};
}
inline TimeText relative_time_text(usec_t time) {
    TimeText result;
    return format_timestamp_relative(result.text, sizeof result.text, time) ? result : TimeText{"n/a"};
}
