#pragma once
// Messages with fields of their own, and the diagnostic that names a configuration file and its line.
#include "basic/log/log.h"

#include <stddef.h>
#include <stdio.h>
#include <sys/uio.h>

typedef void (*log_syntax_callback_t)(const char *unit, int level, void *userdata);

CV_API_BEGIN
extern const unsigned char _log_message_dummy; // always 0

// Each format makes one field and is followed by its own arguments; NULL ends the list.
int log_struct_internal(int level, int error, const char *file, int line, const char *func,
                        const char *format, ...) __attribute__((sentinel));
int log_struct_iovec_internal(int level, int error, const char *file, int line, const char *func,
                              const struct iovec *fields, size_t count);
int log_format_iovec(struct iovec *vectors, size_t length, size_t *count, bool newline_separator, int error,
                     const char *format, va_list arguments);

int log_syntax_internal(const char *unit, int level, const char *config_file, unsigned config_line, int error,
                        const char *file, int line, const char *func, const char *format, ...)
    __attribute__((format(printf, 9, 10)));
int log_syntax_invalid_utf8_internal(const char *unit, int level, const char *config_file,
                                     unsigned config_line, const char *file, int line, const char *func,
                                     const char *value);

// Hears of every diagnostic, also of those that aren't printed. NULL, NULL takes it away.
void set_log_syntax_callback(log_syntax_callback_t callback, void *userdata);
CV_API_END

// Takes what one format consumes off a list of arguments: 128 conversions at most.
void skip_format_arguments(const char *format, va_list arguments);

// log_struct_errno(LOG_ERR, r, "UNIT=%s", name, LOG_MESSAGE("Failed to start %s: %m", name));
#define log_struct_errno(level, error, ...)                                                                  \
    ({                                                                                                       \
        const int macro_level = (level), macro_error = (error);                                              \
        failure_result((macro_level & LOG_PRIMASK) <= log_max_level                                          \
                           ? log_struct_internal(macro_level, macro_error, __FILE__, __LINE__, __func__,     \
                                                 __VA_ARGS__, NULL)                                          \
                           : -((macro_error < 0 ? -macro_error : macro_error) & ~(1 << 30)));                \
    })
#define log_struct(level, ...)                                                                               \
    ({                                                                                                       \
        const int macro_level = (level);                                                                     \
        if ((macro_level & LOG_PRIMASK) <= log_max_level)                                                    \
            (void) log_struct_internal(macro_level, 0, __FILE__, __LINE__, __func__, __VA_ARGS__, NULL);     \
    })
#define log_struct_iovec(level, fields, count)                                                               \
    (void) log_struct_iovec_internal(level, 0, __FILE__, __LINE__, __func__, fields, count)

// The call that never runs lets the compiler compare the format with its arguments.
#define LOG_MESSAGE(format, ...)                                                                             \
    "MESSAGE=%.0d" format, ({                                                                                \
        if (_log_message_dummy)                                                                              \
            (void) printf(format __VA_OPT__(, ) __VA_ARGS__);                                                \
        static_cast<int>(_log_message_dummy);                                                                \
    }) __VA_OPT__(, ) __VA_ARGS__

// log_syntax(unit, LOG_WARNING, path, line, r, "Failed to parse %s, ignoring: %m", value);
#define log_syntax(unit, level, config_file, config_line, error, ...)                                        \
    log_syntax_internal(unit, level, config_file, config_line, error, __FILE__, __LINE__, __func__,          \
                        __VA_ARGS__)
#define log_syntax_invalid_utf8(unit, level, config_file, config_line, value)                                \
    log_syntax_invalid_utf8_internal(unit, level, config_file, config_line, __FILE__, __LINE__, __func__,    \
                                     value)
