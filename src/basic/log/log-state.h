#pragma once
// The logger's settings and connections. The settings are plain variables without locks: programs set them up
// before they have threads.
#include "basic/io/descriptor.h"
#include "basic/log/log.h"

#include <atomic>
#include <errno.h>
#include <limits.h>
#include <unistd.h>

// Where log lines go. Many threads may find at once that the other side has gone, or open it again.
class LogConnection {
public:
    constexpr explicit LogConnection(int fd = -EBADF) : fd_(fd) {}
    operator int() const { return fd_.load(std::memory_order_relaxed); } // negative: nowhere

    // Who takes the number out closes it. Standard error stays open.
    void replace(int fd) {
        const int old = number_of(fd_.exchange(fd));
        if (old > STDERR_FILENO)
            safe_close(old);
    }
    void close() { replace(-EBADF); }
    // The other side has gone. Threads may be about to write to the number, so it stays taken, and the
    // connection gets it again when it is opened anew.
    void lose() {
        if (int fd = *this; fd > STDERR_FILENO)
            fd_.compare_exchange_strong(fd, fd + LOST);
    }
    // Keeps what another thread has opened meanwhile.
    void open(int fd);
    void forget() { fd_ = -EBADF; }

private:
    static constexpr int LOST = INT_MIN; // plus the number
    static int number_of(int fd) { return fd < LOST / 2 ? fd - LOST : fd; }
    std::atomic<int> fd_;
};

struct LogState {
    LogTarget target = LOG_TARGET_CONSOLE;
    int facility = LOG_DAEMON;
    LogConnection console{STDERR_FILENO}, kmsg, syslog, journal;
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
int log_send(int fd, const struct msghdr *message);
