/*
 * Holds back a message that repeats with the same error, and adds the number of those left out to
 * the next one that gets through.
 */
#include "libcorvane/cv-journal/limited-messages.h"

#include "fundamental/memory-blocks.h"

#include <stdarg.h>
#include <stdio.h>

void log_limited(MessageLimit *limit, int level, int error, const char *format, ...) {
    // 5, -5 and 5 with bit 30 set all count as error 5.
    const int number = (error < 0 ? -error : error) & ~(1 << 30);
    if (level > log_get_max_level())
        return;
    // Read before the limit is touched below, which could change the count.
    const unsigned dropped = ratelimit_num_dropped(&limit->limit);
    if (number != limit->last_error)
        limit->limit.begin = 0;
    limit->last_error = number;
    if (log_get_max_level() < LOG_DEBUG && !ratelimit_below(&limit->limit))
        return;

    OwnedString text;
    va_list arguments;
    va_start(arguments, format);
    errno = number; // for %m
    const int length = vasprintf(Out(text), format, arguments);
    va_end(arguments);
    if (length < 0) {
        (void) text.release(); // undefined after a failure
        log_oom_full(level);
    } else if (dropped > 0)
        log_full_errno(level, error, "%s (Dropped %u similar message(s))", text.get(), dropped);
    else
        log_full_errno(level, error, "%s", text.get());
}
