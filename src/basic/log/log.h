#pragma once
// The logger: one message with a level, an error and its place in the source goes to one target.
// Failed checks of a program's own conditions end here, too.
#include "fundamental/api.h"
#include "fundamental/check.h"

#include <errno.h>
#include <stdarg.h>
#include <syslog.h>

struct signalfd_siginfo;

enum LogTarget {
    LOG_TARGET_CONSOLE,
    LOG_TARGET_CONSOLE_PREFIXED,
    LOG_TARGET_KMSG,
    LOG_TARGET_JOURNAL,
    LOG_TARGET_JOURNAL_OR_KMSG,
    LOG_TARGET_SYSLOG,
    LOG_TARGET_SYSLOG_OR_KMSG,
    LOG_TARGET_AUTO,
    LOG_TARGET_NULL,
    _LOG_TARGET_MAX,
    _LOG_TARGET_INVALID = -EINVAL,
};

constexpr int LOG_NULL = -1; // as the maximum level: nothing is logged

// An error that this program found itself: returned as usual, but logged without an ERRNO field.
constexpr int synthetic_errno(int error) { return (1 << 30) | (error < 0 ? -error : error); }

CV_API_BEGIN
extern int log_max_level; // what log_get_max_level() returns; the macros below read it without a call
void log_set_target(LogTarget target);
int log_set_target_and_open(LogTarget target);
void log_settle_target(void);
LogTarget log_get_target(void);
void log_set_max_level(int level);
int log_get_max_level(void);
void log_set_facility(int facility);
void log_show_color(bool on);
void log_show_location(bool on);
void log_show_time(bool on);
void log_show_tid(bool on);
bool log_get_show_color(void);
bool log_get_show_location(void);
bool log_get_show_time(void);
bool log_get_show_tid(void);
void log_set_upgrade_syslog_to_journal(bool on);
void log_set_always_reopen_console(bool on);
void log_set_open_when_needed(bool on);
void log_set_prohibit_ipc(bool on);
bool log_on_console(void);
int log_emergency_level(void);
const char *_log_set_prefix(const char *prefix, bool force);
int log_open(void);
void log_close(void);
void log_forget_fds(void);
int log_dup_console(void);

// All of these return the negative error with the synthetic mark taken off, also when the message was
// dropped.
int log_internal(int level, int error, const char *file, int line, const char *func, const char *format, ...)
    __attribute__((format(printf, 6, 7)));
int log_internalv(int level, int error, const char *file, int line, const char *func, const char *format,
                  va_list arguments) __attribute__((format(printf, 6, 0)));
int log_object_internal(int level, int error, const char *file, int line, const char *func,
                        const char *object_field, const char *object, const char *extra_field,
                        const char *extra, const char *format, ...) __attribute__((format(printf, 10, 11)));
int log_object_internalv(int level, int error, const char *file, int line, const char *func,
                         const char *object_field, const char *object, const char *extra_field,
                         const char *extra, const char *format, va_list arguments)
    __attribute__((format(printf, 10, 0)));
int log_dump_internal(int level, int error, const char *file, int line, const char *func, char *text);
int log_dispatch_internal(int level, int error, const char *file, int line, const char *func,
                          const char *object_field, const char *object, const char *extra_field,
                          const char *extra, char *text);
int log_oom_internal(int level, const char *file, int line, const char *func);
void log_received_signal(int level, const signalfd_siginfo *info);

const char *log_target_to_string(LogTarget target);
LogTarget log_target_from_string(const char *name);
CV_API_END

// Puts a name before everything that the thread logs in a scope; NULL keeps the one that is there.
class [[nodiscard]] LogPrefix {
public:
    explicit LogPrefix(const char *prefix) : previous_(_log_set_prefix(prefix, false)) {}
    LogPrefix(const LogPrefix &) = delete;
    ~LogPrefix() { (void) _log_set_prefix(previous_, true); }

private:
    const char *previous_;
};

// A failure is never returned as success.
constexpr int failure_result(int result) { return result < 0 ? result : -ESTRPIPE; }

// Logs when the level is wanted; the arguments are evaluated only then.
#define log_full(level, ...)                                                                                 \
    ({                                                                                                       \
        const int macro_level = (level);                                                                     \
        if ((macro_level & LOG_PRIMASK) <= log_max_level)                                                    \
            (void) log_internal(macro_level, 0, __FILE__, __LINE__, __func__, __VA_ARGS__);                  \
    })
#define log_debug(...) log_full(LOG_DEBUG, __VA_ARGS__)
#define log_info(...) log_full(LOG_INFO, __VA_ARGS__)
#define log_notice(...) log_full(LOG_NOTICE, __VA_ARGS__)
#define log_warning(...) log_full(LOG_WARNING, __VA_ARGS__)
#define log_error(...) log_full(LOG_ERR, __VA_ARGS__)
#define log_emergency(...) log_full(log_emergency_level(), __VA_ARGS__)

// The same for a failure, whose negative value is the result: return log_error_errno(r, "No such thing: %m");
#define log_full_errno(level, error, ...)                                                                    \
    ({                                                                                                       \
        const int macro_level = (level), macro_error = (error);                                              \
        failure_result(                                                                                      \
            (macro_level & LOG_PRIMASK) <= log_max_level                                                     \
                ? log_internal(macro_level, macro_error, __FILE__, __LINE__, __func__, __VA_ARGS__)          \
                : -((macro_error < 0 ? -macro_error : macro_error) & ~(1 << 30)));                           \
    })
#define log_debug_errno(error, ...) log_full_errno(LOG_DEBUG, error, __VA_ARGS__)
#define log_info_errno(error, ...) log_full_errno(LOG_INFO, error, __VA_ARGS__)
#define log_notice_errno(error, ...) log_full_errno(LOG_NOTICE, error, __VA_ARGS__)
#define log_warning_errno(error, ...) log_full_errno(LOG_WARNING, error, __VA_ARGS__)
#define log_error_errno(error, ...) log_full_errno(LOG_ERR, error, __VA_ARGS__)
#define log_emergency_errno(error, ...) log_full_errno(log_emergency_level(), error, __VA_ARGS__)

#define log_oom_full(level) log_oom_internal(level, __FILE__, __LINE__, __func__)
#define log_oom() log_oom_full(LOG_ERR)
#define log_oom_debug() log_oom_full(LOG_DEBUG)
