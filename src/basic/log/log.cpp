#include "basic/log/log.h"
#include "basic/log/error-names.h"

#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

static int max_level = LOG_INFO;

void log_set_max_level(int level) { max_level = level; }
int log_get_max_level() { return max_level; }
int log_emergency_level() { return getpid() == 1 ? LOG_EMERG : LOG_ERR; }

static int result_of(int error) { return -(abs(error) & ~(1 << 30)); }

int log_internalv(int level, int error, const char *, int, const char *, const char *format,
                  va_list arguments) {
    if ((level & LOG_PRIMASK) > max_level)
        return result_of(error);
    KeepErrno keep;
    errno = -result_of(error);
    char text[2048];
    (void) vsnprintf(text, sizeof text, format, arguments);
    (void) dprintf(STDERR_FILENO, "%s\n", text);
    return result_of(error);
}

int log_internal(int level, int error, const char *file, int line, const char *func, const char *format,
                 ...) {
    va_list arguments;
    va_start(arguments, format);
    const int result = log_internalv(level, error, file, line, func, format, arguments);
    va_end(arguments);
    return result;
}

int log_oom_internal(int level, const char *file, int line, const char *func) {
    return log_internal(level, ENOMEM, file, line, func, "Out of memory.");
}

void log_assert_failed(const char *text, const char *file, int line, const char *func) {
    (void) log_internal(LOG_CRIT, 0, file, line, func,
                        "Assertion '%s' failed at %s:%i, function %s(). Aborting.", text, file, line, func);
    abort();
}

void log_assert_failed_unreachable(const char *file, int line, const char *func) {
    (void) log_internal(LOG_CRIT, 0, file, line, func,
                        "Code should not be reached at %s:%i, function %s(). Aborting. 💥", file, line, func);
    abort();
}

void log_assert_failed_return(const char *text, const char *file, int line, const char *func) {
    (void) log_internal(LOG_DEBUG, 0, file, line, func,
                        "Assertion '%s' failed at %s:%i, function %s(). Ignoring.", text, file, line, func);
}
