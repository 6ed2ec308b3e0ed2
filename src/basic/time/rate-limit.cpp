/*
 * Counts events in a window that opens with an event and lasts until one arrives more than an
 * interval later. Refused events are counted as well, from which the number dropped follows: with
 * a burst of 10, the twelfth event leaves 2.
 */
#include "basic/time/rate-limit.h"

#include "basic/time/time-values.h"
#include "fundamental/check.h"

#include <limits.h>

bool ratelimit_below(RateLimit *limit) {
    check(limit);
    if (limit->interval == 0 || limit->burst == 0)
        return true;
    const usec_t time = now(CLOCK_MONOTONIC);
    if (limit->begin == 0 || usec_sub(time, limit->begin) > limit->interval) {
        limit->begin = time;
        limit->num = 1;
        return true;
    }
    // Stays at the maximum, because wrapping to 0 would let events pass again.
    if (limit->num == UINT_MAX)
        return false;
    return ++limit->num <= limit->burst;
}

unsigned ratelimit_num_dropped(const RateLimit *limit) {
    check(limit);
    if (limit->num == UINT_MAX)
        return UINT_MAX;
    return limit->num > limit->burst ? limit->num - limit->burst : 0;
}

usec_t ratelimit_end(const RateLimit *limit) {
    check(limit);
    return limit->begin == 0 ? 0 : usec_add(limit->begin, limit->interval);
}

usec_t ratelimit_left(const RateLimit *limit) {
    check(limit);
    return limit->begin == 0 ? 0 : usec_sub(ratelimit_end(limit), now(CLOCK_MONOTONIC));
}
