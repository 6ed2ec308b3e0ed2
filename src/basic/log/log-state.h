#pragma once
// The logger's settings and connections. Plain variables without locks: programs set them up before they have
// threads.
#include "basic/log/log.h"

#include <errno.h>
#include <unistd.h>

struct LogState {
    LogTarget target = LOG_TARGET_CONSOLE;
    int facility = LOG_DAEMON;
    int console_fd = STDERR_FILENO;
    int kmsg_fd = -EBADF;
    int syslog_fd = -EBADF;
    int journal_fd = -EBADF;
    bool syslog_is_stream = false;
    int show_color = -1; // unset; above 0 means on
    bool show_location = false;
    bool show_time = false;
    bool show_tid = false;
    bool upgrade_syslog_to_journal = false;
    bool always_reopen_console = false;
    bool open_when_needed = false;
    bool prohibit_ipc = false;
    bool ratelimit_kmsg = true;
};

extern LogState log_state;

// What the parts of the logger say to each other about a target.
constexpr bool target_uses_journal(LogTarget target) {
    return target == LOG_TARGET_JOURNAL || target == LOG_TARGET_JOURNAL_OR_KMSG || target == LOG_TARGET_AUTO;
}
constexpr bool target_uses_syslog(LogTarget target) {
    return target == LOG_TARGET_SYSLOG || target == LOG_TARGET_SYSLOG_OR_KMSG;
}
constexpr bool target_uses_kmsg(LogTarget target) {
    return target == LOG_TARGET_KMSG || target == LOG_TARGET_JOURNAL_OR_KMSG ||
           target == LOG_TARGET_SYSLOG_OR_KMSG || target == LOG_TARGET_AUTO;
}

// The error without its sign and synthetic mark.
constexpr int plain_errno(int error) { return (error < 0 ? -error : error) & ~(1 << 30); }
constexpr bool is_synthetic(int error) { return (error < 0 ? -error : error) != plain_errno(error); }

// What a logging call returns, also when it drops the message.
constexpr int log_result(int error) { return -plain_errno(error); }
inline bool log_drops(int level) {
    return LOG_PRI(level) > log_max_level || log_state.target == LOG_TARGET_NULL;
}
inline int with_facility(int level) { return level & LOG_FACMASK ? level : level | log_state.facility; }

int log_open_journal();
int log_open_kmsg();
int log_open_console();
void log_close_journal();
void log_close_syslog();
void log_close_kmsg();
void log_close_console(); // standard error stays open
