#pragma once
// Checks of conditions that only a mistake in a program can break. The logger reports the broken one.
#include "fundamental/api.h"

CV_API_BEGIN
[[noreturn]] void log_assert_failed(const char *text, const char *file, int line, const char *func);
[[noreturn]] void log_assert_failed_unreachable(const char *file, int line, const char *func);
void log_assert_failed_return(const char *text, const char *file, int line, const char *func);
CV_API_END

// The process ends when the condition doesn't hold.
#define check(...)                                                                                           \
    (__builtin_expect(!(__VA_ARGS__), 0) ? log_assert_failed(#__VA_ARGS__, __FILE__, __LINE__, __func__)     \
                                         : static_cast<void>(0))
#define check_not_reached() log_assert_failed_unreachable(__FILE__, __LINE__, __func__)

// An argument that a caller of a public function got wrong: the function returns the given result.
#define check_return(expression, result)                                                                     \
    do {                                                                                                     \
        if (!(expression)) [[unlikely]] {                                                                    \
            log_assert_failed_return(#expression, __FILE__, __LINE__, __func__);                             \
            return result;                                                                                   \
        }                                                                                                    \
    } while (false)
