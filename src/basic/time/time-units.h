#pragma once
// Times and time spans are counts of microseconds, or of nanoseconds where the name says so.
#include <stdint.h>

typedef uint64_t usec_t;
typedef uint64_t nsec_t;

constexpr usec_t USEC_INFINITY = UINT64_MAX; // never, without limit, or unknown
constexpr nsec_t NSEC_INFINITY = UINT64_MAX;

constexpr usec_t USEC_PER_MSEC = 1000;
constexpr usec_t USEC_PER_SEC = 1000 * USEC_PER_MSEC;
constexpr usec_t USEC_PER_MINUTE = 60 * USEC_PER_SEC;
constexpr usec_t USEC_PER_HOUR = 60 * USEC_PER_MINUTE;
constexpr usec_t USEC_PER_DAY = 24 * USEC_PER_HOUR;
constexpr usec_t USEC_PER_WEEK = 7 * USEC_PER_DAY;
constexpr usec_t USEC_PER_MONTH = 2629800 * USEC_PER_SEC;
constexpr usec_t USEC_PER_YEAR = 31557600 * USEC_PER_SEC;

constexpr nsec_t NSEC_PER_USEC = 1000;
constexpr nsec_t NSEC_PER_MSEC = 1000 * NSEC_PER_USEC;
constexpr nsec_t NSEC_PER_SEC = 1000 * NSEC_PER_MSEC;

// Sum and difference that stop at infinity and at 0.
constexpr usec_t usec_add(usec_t a, usec_t b) { return a > USEC_INFINITY - b ? USEC_INFINITY : a + b; }
constexpr usec_t usec_sub(usec_t a, usec_t b) { return a == USEC_INFINITY ? a : a > b ? a - b : 0; }

// One moment on several clocks.
struct dual_timestamp {
    usec_t realtime;
    usec_t monotonic;
};
struct triple_timestamp {
    usec_t realtime;
    usec_t monotonic;
    usec_t boottime;
};

// Neither unset nor never.
constexpr bool timestamp_is_set(usec_t time) { return time > 0 && time != USEC_INFINITY; }
constexpr bool dual_timestamp_is_set(const dual_timestamp *ts) {
    return timestamp_is_set(ts->realtime) || timestamp_is_set(ts->monotonic);
}
constexpr bool triple_timestamp_is_set(const triple_timestamp *ts) {
    return timestamp_is_set(ts->realtime) || timestamp_is_set(ts->monotonic) ||
           timestamp_is_set(ts->boottime);
}
