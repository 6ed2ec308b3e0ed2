#include "basic/time/time-values.h"

#include "fundamental/check.h"

// The alarm clocks show the time of the clocks that they wake the machine by.
static clockid_t map_clock_id(clockid_t clock) {
    switch (clock) {
    case CLOCK_REALTIME_ALARM:
        return CLOCK_REALTIME;
    case CLOCK_BOOTTIME_ALARM:
        return CLOCK_BOOTTIME;
    default:
        return clock;
    }
}

usec_t now(clockid_t clock_id) {
    struct timespec ts;
    check(clock_gettime(map_clock_id(clock_id), &ts) == 0);
    return timespec_load(&ts);
}

nsec_t now_nsec(clockid_t clock_id) {
    struct timespec ts;
    check(clock_gettime(map_clock_id(clock_id), &ts) == 0);
    return timespec_load_nsec(&ts);
}

// Both fields in the unit of the smaller one, of which a second has so many; infinity when that doesn't fit.
static uint64_t join(int64_t seconds, int64_t fraction, uint64_t per_second) {
    uint64_t time;
    if (seconds < 0 || fraction < 0 ||
        __builtin_mul_overflow(static_cast<uint64_t>(seconds), per_second, &time) ||
        __builtin_add_overflow(time, static_cast<uint64_t>(fraction), &time))
        return UINT64_MAX;
    return time;
}

usec_t timespec_load(const struct timespec *ts) {
    check(ts);
    return join(ts->tv_sec, ts->tv_nsec < 0 ? -1 : ts->tv_nsec / static_cast<long>(NSEC_PER_USEC),
                USEC_PER_SEC);
}

nsec_t timespec_load_nsec(const struct timespec *ts) {
    check(ts);
    return join(ts->tv_sec, ts->tv_nsec, NSEC_PER_SEC);
}

usec_t timeval_load(const struct timeval *tv) {
    check(tv);
    return join(tv->tv_sec, tv->tv_usec, USEC_PER_SEC);
}

struct timespec *timespec_store_nsec(struct timespec *ts, nsec_t time) {
    check(ts);
    if (time == NSEC_INFINITY)
        *ts = {-1, -1};
    else
        *ts = {static_cast<time_t>(time / NSEC_PER_SEC), static_cast<long>(time % NSEC_PER_SEC)};
    return ts;
}

struct timespec *timespec_store(struct timespec *ts, usec_t time) {
    check(ts);
    if (time == USEC_INFINITY)
        *ts = {-1, -1};
    else
        *ts = {static_cast<time_t>(time / USEC_PER_SEC),
               static_cast<long>(time % USEC_PER_SEC * NSEC_PER_USEC)};
    return ts;
}

struct timeval *timeval_store(struct timeval *tv, usec_t time) {
    check(tv);
    if (time == USEC_INFINITY)
        *tv = {-1, -1};
    else
        *tv = {static_cast<time_t>(time / USEC_PER_SEC), static_cast<suseconds_t>(time % USEC_PER_SEC)};
    return tv;
}
