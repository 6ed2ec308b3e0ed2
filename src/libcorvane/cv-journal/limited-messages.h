#pragma once
// Messages that would come again and again: three of a kind a minute, and then how many were left out.
#include "basic/log/log.h"
#include "basic/time/rate-limit.h"

struct MessageLimit {
    RateLimit limit = {.interval = 60 * USEC_PER_SEC, .burst = 3, .num = 0, .begin = 0};
    int last_error = 0; // another one is news
};

// An error of 0 is none.
void log_limited(MessageLimit *limit, int level, int error, const char *format, ...)
    __attribute__((format(printf, 4, 5)));
