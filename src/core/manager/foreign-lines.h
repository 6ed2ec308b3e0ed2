#pragma once
// Lines of the log that anybody can bring about without end. Some of them show; more would push out all
// others, or use up what the log daemon takes from the manager.
#include "basic/log/log.h"
#include "basic/time/rate-limit.h"
#include "basic/time/time-values.h"

inline int level_of_foreign_line(int usual) {
    static constinit RateLimit lines{.interval = 10 * USEC_PER_SEC, .burst = 20, .num = 0, .begin = 0};
    return ratelimit_below(&lines) ? usual : LOG_DEBUG;
}
