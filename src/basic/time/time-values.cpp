#include "basic/time/time-values.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"

#include <stdio.h>
#include <string.h>
#include <sys/timerfd.h>
#include <unistd.h>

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
    // The last second isn't whole any more, and counts as out of range altogether.
    if (ts->tv_nsec >= 0 && ts->tv_sec >= static_cast<time_t>((NSEC_INFINITY - ts->tv_nsec) / NSEC_PER_SEC))
        return NSEC_INFINITY;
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

bool clock_supported(clockid_t clock) {
    struct timespec ts;
    return IN_SET(clock, CLOCK_REALTIME, CLOCK_MONOTONIC, CLOCK_BOOTTIME) || clock_gettime(clock, &ts) >= 0;
}

// The point that lies as far from one clock's present time as this one does from the other's.
static usec_t shifted(usec_t time, usec_t from_now, usec_t to_now) {
    return time >= from_now ? usec_add(to_now, time - from_now) : usec_sub(to_now, from_now - time);
}

usec_t map_clock_usec(usec_t time, clockid_t from, clockid_t to) {
    if (time == USEC_INFINITY || map_clock_id(from) == map_clock_id(to))
        return time;
    const usec_t to_now = now(to);
    return shifted(time, now(from), to_now);
}

usec_t usec_shift_clock(usec_t time, clockid_t from, clockid_t to) { return map_clock_usec(time, from, to); }

dual_timestamp *dual_timestamp_now(dual_timestamp *ts) {
    check(ts);
    *ts = {now(CLOCK_REALTIME), now(CLOCK_MONOTONIC)};
    return ts;
}

triple_timestamp *triple_timestamp_now(triple_timestamp *ts) {
    check(ts);
    *ts = {now(CLOCK_REALTIME), now(CLOCK_MONOTONIC), now(CLOCK_BOOTTIME)};
    return ts;
}

usec_t triple_timestamp_by_clock(const triple_timestamp *ts, clockid_t clock) {
    check(ts);
    switch (map_clock_id(clock)) {
    case CLOCK_REALTIME:
        return ts->realtime;
    case CLOCK_MONOTONIC:
        return ts->monotonic;
    case CLOCK_BOOTTIME:
        return ts->boottime;
    default:
        return USEC_INFINITY;
    }
}

dual_timestamp *dual_timestamp_from_realtime(dual_timestamp *ts, usec_t time) {
    check(ts);
    if (!timestamp_is_set(time))
        *ts = {time, time};
    else
        *ts = {time, map_clock_usec(time, CLOCK_REALTIME, CLOCK_MONOTONIC)};
    return ts;
}

dual_timestamp *dual_timestamp_from_monotonic(dual_timestamp *ts, usec_t time) {
    check(ts);
    *ts = {map_clock_usec(time, CLOCK_MONOTONIC, CLOCK_REALTIME), time};
    return ts;
}

dual_timestamp *dual_timestamp_from_boottime(dual_timestamp *ts, usec_t time) {
    check(ts);
    const usec_t boottime = now(CLOCK_BOOTTIME);
    if (time == USEC_INFINITY)
        *ts = {time, time};
    else
        *ts = {shifted(time, boottime, now(CLOCK_REALTIME)), shifted(time, boottime, now(CLOCK_MONOTONIC))};
    return ts;
}

triple_timestamp *triple_timestamp_from_realtime(triple_timestamp *ts, usec_t time) {
    check(ts);
    const usec_t realtime = now(CLOCK_REALTIME);
    if (!timestamp_is_set(time))
        *ts = {time, time, time};
    else
        *ts = {time, shifted(time, realtime, now(CLOCK_MONOTONIC)),
               shifted(time, realtime, now(CLOCK_BOOTTIME))};
    return ts;
}

triple_timestamp *triple_timestamp_from_boottime(triple_timestamp *ts, usec_t time) {
    check(ts);
    dual_timestamp others;
    dual_timestamp_from_boottime(&others, time);
    *ts = {others.realtime, others.monotonic, time};
    return ts;
}

static usec_t ticks_per_second() {
    static thread_local long cache;
    if (cache == 0) {
        const long r = sysconf(_SC_CLK_TCK);
        check(r > 0);
        cache = r;
    }
    return cache;
}

usec_t jiffies_to_usec(uint64_t jiffies) {
    const usec_t rate = ticks_per_second();
    return (static_cast<unsigned __int128>(jiffies) * USEC_PER_SEC + rate - 1) / rate;
}

uint64_t usec_to_jiffies(usec_t time) {
    const usec_t tick = USEC_PER_SEC / ticks_per_second();
    return time / tick + (time % tick != 0);
}

int time_change_fd(void) {
    // Due at the end of time, and cancelled whenever the clock is set.
    constexpr itimerspec never = {.it_interval = {}, .it_value = {.tv_sec = INT64_MAX, .tv_nsec = 0}};
    const int fd = timerfd_create(CLOCK_REALTIME, TFD_NONBLOCK | TFD_CLOEXEC);
    if (fd < 0)
        return -errno;
    if (timerfd_settime(fd, TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &never, nullptr) < 0) {
        const int r = -errno;
        close(fd);
        return r;
    }
    return fd;
}

struct tm *localtime_or_gmtime_r(const time_t *time, struct tm *tm, bool utc) {
    check(time);
    check(tm);
    return utc ? gmtime_r(time, tm) : localtime_r(time, tm);
}

time_t mktime_or_timegm(struct tm *tm, bool utc) {
    check(tm);
    return utc ? timegm(tm) : mktime(tm);
}

bool in_utc_timezone(void) {
    tzset();
    return timezone == 0 && daylight == 0;
}
