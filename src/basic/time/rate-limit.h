#pragma once
// Lets at most `burst` events pass in each window of time.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

struct RateLimit {   // RateLimit limit{.interval = 5 * USEC_PER_SEC, .burst = 10};
    usec_t interval; // 0 lets everything pass, as does a burst of 0
    unsigned burst;
    unsigned num; // events of the window, including refused ones
    usec_t begin; // monotonic; 0 before the first event
};

CV_API_BEGIN
bool ratelimit_below(RateLimit *limit); // counts an event; true when it may pass
unsigned ratelimit_num_dropped(const RateLimit *limit);
usec_t ratelimit_end(const RateLimit *limit);
usec_t ratelimit_left(const RateLimit *limit);
CV_API_END
