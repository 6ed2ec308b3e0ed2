/*
 * Opens, chooses and closes the connections to the journal, syslog, the kernel log and the
 * console, which are kept in the global log_state. log_open tries them in that order as far as the
 * target allows, takes the first that opens and closes the rest, except for the kernel log. The
 * functions that open a connection leave one that is already there alone, so they can be called
 * again at little cost. log_send passes a finished message to a socket and limits how long process
 * 1 may wait for it.
 */
#include "basic/io/descriptor.h"
#include "basic/log/error-names.h"
#include "basic/log/log-state.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-identity.h"
#include "basic/terminal/terminal-device.h"
#include "basic/time/rate-limit.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/un.h>
#include <utility>

LogState log_state;

constexpr size_t SEND_BUFFER_SIZE = 8 * 1024 * 1024;
constexpr sockaddr_un journal_address = {AF_UNIX, "/run/corvane/journal/socket"};
constexpr sockaddr_un syslog_address = {AF_UNIX, "/dev/log"};

// Takes fd over. When number_of gives a number other than the stored value, the new connection is
// put on that number: with fd 9 and number 5, dup3 makes 5 the connection and 9 is closed. If dup3
// fails, 5 is closed and 9 is used as it is. The exchange lets one thread alone do this.
void LogConnection::open(int fd) {
    int before = *this, closed = -EBADF;
    if (int number = number_of(before); number != before && fd_.compare_exchange_strong(before, closed)) {
        if (dup3(fd, number, O_CLOEXEC) >= 0)
            std::swap(fd, number);
        safe_close(number);
    }
    // Of two threads that open at once, the second finds the place taken and closes its own
    // descriptor, so none leaks.
    if (!fd_.compare_exchange_strong(closed, fd))
        safe_close(fd);
}

static int create_log_socket(int type) {
    OwnedFd fd(socket(AF_UNIX, type | SOCK_CLOEXEC, 0));
    if (!fd)
        return -errno;
    // In a process started without standard descriptors the socket could become 0, 1 or 2, and
    // ordinary output would end up in it.
    fd.reset(fd_move_above_stdio(fd.release()));
    (void) fd_set_sndbuf(fd.get(), SEND_BUFFER_SIZE, true);

    // The log daemon may itself wait for process 1, so that one waits only for a moment.
    const timeval timeout = getpid_cached() == 1 ? timeval{0, 10 * USEC_PER_MSEC} : timeval{10, 0};
    (void) setsockopt(fd.get(), SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
    return fd.release();
}

static int connect_log_socket(int type, const sockaddr_un &address, LogConnection &connection) {
    OwnedFd fd(create_log_socket(type));
    // On failure fd holds the negative errno of create_log_socket, which is handed on.
    if (!fd)
        return fd.get();
    if (connect(fd.get(), reinterpret_cast<const sockaddr *>(&address), sizeof address) < 0)
        return -errno;
    connection.open(fd.release());
    return 0;
}

int log_open_journal() {
    if (log_state.journal >= 0)
        return 0;
    return connect_log_socket(SOCK_DGRAM, journal_address, log_state.journal);
}

static int log_open_syslog() {
    if (log_state.syslog >= 0)
        return 0;
    log_state.syslog_is_stream = false;
    if (connect_log_socket(SOCK_DGRAM, syslog_address, log_state.syslog) >= 0)
        return 0;
    // The socket may be of either type, and connecting with the wrong one fails, so a stream is
    // tried after the datagram.
    TRY(connect_log_socket(SOCK_STREAM, syslog_address, log_state.syslog));
    log_state.syslog_is_stream = true;
    return 0;
}

int log_open_kmsg() {
    if (log_state.kmsg >= 0)
        return 0;
    const int fd = open("/dev/kmsg", O_WRONLY | O_NOCTTY | O_CLOEXEC);
    if (fd < 0)
        return -errno;
    log_state.kmsg.open(fd_move_above_stdio(fd));
    return 0;
}

int log_open_console() {
    // Somebody may stop a terminal, which must not stop process 1: it has an opening of its own that loses
    // lines.
    const bool is_manager = is_service_manager(), reopens = log_state.always_reopen_console;
    // The order matters: isatty is asked for the manager alone, and errno is meaningful just after
    // it has returned 0.
    if (!reopens && !(is_manager && (isatty(STDERR_FILENO) || errno == EIO))) { // also one that was hung up
        log_state.console.replace(STDERR_FILENO);
        return 0;
    }
    // A number above standard error is an opening made earlier; standard error itself still has to
    // be replaced.
    if (log_state.console > STDERR_FILENO)
        return 0;
    const int mode = O_WRONLY | O_NOCTTY | O_CLOEXEC | (is_manager ? O_NONBLOCK : 0);
    // One that has gone for good is not to be waited for with each line.
    const int fd = reopens ? open_terminal("/dev/console", mode) : open("/proc/self/fd/2", mode);
    // A failure counts for /dev/console. When reopening standard error fails, its own descriptor
    // serves instead.
    if (fd < 0 && reopens)
        return fd;
    log_state.console.replace(fd < 0 ? STDERR_FILENO : fd_move_above_stdio(fd));
    return 0;
}

// Process 1 waits for a log daemon that is behind, but not for long in each second. Then lines that find no
// room go to the kernel's log, which has a limit.
int log_send(int fd, const msghdr *message) {
    static thread_local RateLimit waiting{
        .interval = USEC_PER_SEC, .burst = 500 * USEC_PER_MSEC, .num = 0, .begin = 0}; // counts microseconds
    const bool is_manager = is_service_manager();
    // Once sends have used up 500000 microseconds of the current second, further ones fail at once
    // with EAGAIN if there is no room. MSG_NOSIGNAL turns a closed stream into EPIPE instead of a
    // signal that would end the process.
    const int flags = MSG_NOSIGNAL | (is_manager && !ratelimit_below(&waiting) ? MSG_DONTWAIT : 0);
    const usec_t begin = is_manager ? now(CLOCK_MONOTONIC) : 0;
    ssize_t n;
    do
        n = sendmsg(fd, message, flags);
    while (n < 0 && errno == EINTR);
    const int r = n < 0 ? -errno : static_cast<int>(n);
    // Failed sends are charged too, as one that timed out has waited the longest.
    if (is_manager)
        waiting.num += static_cast<unsigned>(now(CLOCK_MONOTONIC) - begin);
    return r;
}

// Whether what this process writes to standard error ends in the journal anyway.
static bool stderr_is_journal() {
    const char *stream = getenv("JOURNAL_STREAM"), *colon = stream ? strchr(stream, ':') : nullptr;
    // 24 bytes hold the 20 digits that a 64-bit number can have and the terminating zero.
    char device_text[3 * sizeof(uint64_t)];
    if (!colon || static_cast<size_t>(colon - stream) >= sizeof device_text)
        return false;
    *static_cast<char *>(mempcpy(device_text, stream, static_cast<size_t>(colon - stream))) = 0;

    uint64_t device, inode;
    struct stat status;
    // The variable is inherited and may be out of date after a redirection, so it is compared with
    // the real descriptor: "9:12345" counts when standard error is inode 12345 on device 9.
    return safe_atollu_full(device_text, 10, &device) >= 0 && safe_atollu_full(colon + 1, 10, &inode) >= 0 &&
           fstat(STDERR_FILENO, &status) >= 0 && status.st_dev == device && status.st_ino == inode;
}

// The kernel log stays open as the one to fall back to.
static int keep_only(const LogConnection &kept) {
    // The kernel log isn't in this list, so passing it as the one to keep closes all three.
    for (LogConnection *connection : {&log_state.journal, &log_state.syslog, &log_state.console})
        if (connection != &kept)
            connection->close();
    return 0;
}

int log_open() {
    // Logging may open connections in the middle of error handling, where the caller still needs
    // its errno.
    const KeepErrno keep;
    const LogTarget target = log_state.target;
    if (target == LOG_TARGET_NULL)
        return keep_only(log_state.kmsg);

    const bool wants_console =
        target == LOG_TARGET_CONSOLE || target == LOG_TARGET_CONSOLE_PREFIXED || target == LOG_TARGET_AUTO;
    // Targets that want the console skip the other logs, unless this is process 1 or standard
    // error already leads to the journal. The order of the attempts is the order of preference.
    if (!wants_console || getpid_cached() == 1 || stderr_is_journal()) {
        if (!log_state.prohibit_ipc && target_uses_journal(target) && log_open_journal() >= 0)
            return keep_only(log_state.journal);
        if (!log_state.prohibit_ipc && target_uses_syslog(target) && log_open_syslog() >= 0)
            return keep_only(log_state.syslog);
        if (target_uses_kmsg(target) && log_open_kmsg() >= 0)
            return keep_only(log_state.kmsg);
    }
    (void) keep_only(log_state.console);
    return log_open_console();
}

void log_close() {
    log_state.journal.close();
    log_state.syslog.close();
    log_state.kmsg.close();
    log_state.console.close();
}

void log_forget_fds() {
    for (LogConnection *connection :
         {&log_state.console, &log_state.kmsg, &log_state.syslog, &log_state.journal})
        connection->forget();
}

int log_dup_console() {
    // Copies the console just when it is one of the standard descriptors. The copy then stays
    // usable when standard error is closed or replaced.
    if (log_state.console < 0 || log_state.console > STDERR_FILENO)
        return 0;
    const int copy = fcntl(log_state.console, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    if (copy < 0)
        return -errno;
    log_state.console.replace(copy);
    return 0;
}

// Decides the automatic target once, so that a later redirection of standard error no longer
// changes it. With prohibit_ipc the kernel log is chosen, which needs no socket.
void log_settle_target() {
    if (log_state.target != LOG_TARGET_AUTO)
        return;
    if (getpid_cached() == 1 || stderr_is_journal())
        log_set_target(log_state.prohibit_ipc ? LOG_TARGET_KMSG : LOG_TARGET_JOURNAL_OR_KMSG);
    else
        log_set_target(LOG_TARGET_CONSOLE);
}
