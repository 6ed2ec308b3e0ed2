/*
 * Writes one log message to one target in the form that target takes: a journal datagram, a syslog
 * packet, kernel log records or a console line. Each writer returns 0 at once when its descriptor
 * in log_state is negative; otherwise it gathers pointers to the pieces of text in a Record and
 * hands them over without joining them in a buffer first. The caller picks its fallback by the
 * sign of the result, so 1, 0 and negative must keep their meaning. The kernel log and the
 * terminal also keep state for each thread about dropped or stuck output.
 */
#include "basic/log/log-writers.h"

#include "basic/io/io-vectors.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/journal-datagram.h"
#include "basic/log/log-state.h"
#include "basic/process/process-identity.h"
#include "basic/terminal/terminal-output.h"
#include "basic/time/rate-limit.h"
#include "basic/time/time-values.h"

#include <poll.h>
#include <stdio.h>
#include <sys/socket.h>

// The kernel refuses larger records. Older ones count their own head as well, so this stays below 1024.
constexpr size_t KMSG_RECORD_MAX = 976;
// Fits the longest text made from an int here: "[-2147483648]: " has 15 characters, and the NUL
// makes 16.
constexpr size_t NUMBER_TEXT = 16;

// Pieces of one record, written with one call.
template <size_t max> struct Record {
    // The parts only point at their text, so the buffers must live until the write. add() doesn't
    // check for room: max has to count a prefix as two parts, which gives 4 for the journal's
    // name, prefix, ": " and text.
    struct iovec parts[max];
    size_t count = 0;

    void add(const char *text) { parts[count++] = iovec_of(text); }
    void add(const char *text, size_t size) { parts[count++] = iovec_of(text, size); }
    void add_prefix(const LogMessage &message) {
        if (message.prefix) {
            add(message.prefix);
            add(": ");
        }
    }
    int write_to(int fd) const { return writev(fd, parts, static_cast<int>(count)) < 0 ? -errno : 1; }
};

int write_to_journal(const LogMessage &message) {
    if (log_state.journal < 0)
        return 0;
    JournalDatagram datagram(message);
    // All parts together form a single field, so a prefix "eth0" and the text "up" arrive as
    // "MESSAGE=eth0: up".
    Record<4> field;
    field.add("MESSAGE=");
    field.add_prefix(message);
    field.add(message.text);
    (void) datagram.add(field.parts, field.count);
    datagram.log_do_context();
    return datagram.send();
}

int write_to_syslog(const LogMessage &message) {
    if (log_state.syslog < 0)
        return 0;
    char priority[NUMBER_TEXT], date[64], process[NUMBER_TEXT];
    const time_t seconds = static_cast<time_t>(now(CLOCK_REALTIME) / USEC_PER_SEC);
    struct tm local;
    if (!localtime_r(&seconds, &local))
        return -EINVAL;
    (void) snprintf(date, sizeof date, "%.3s %2i %02i:%02i:%02i ", month_names[local.tm_mon], local.tm_mday,
                    local.tm_hour, local.tm_min, local.tm_sec);
    (void) snprintf(priority, sizeof priority, "<%i>", message.level);
    (void) snprintf(process, sizeof process, "[%i]: ", getpid_cached());

    Record<7> record;
    record.add(priority);
    record.add(date);
    record.add(program_invocation_short_name);
    record.add(process);
    record.add_prefix(message);
    // Records in a stream end with a NUL byte.
    record.add(message.text, strlen(message.text) + log_state.syslog_is_stream);

    msghdr packet = {};
    packet.msg_iov = record.parts;
    packet.msg_iovlen = record.count;
    // A stream may take just part of the record, so the loop goes on behind the n bytes sent until
    // nothing is left. A datagram is settled by one call.
    for (;;) {
        const int n = log_send(log_state.syslog, &packet);
        if (n < 0)
            return n;
        if (!log_state.syslog_is_stream ||
            iovec_increment(record.parts, record.count, static_cast<size_t>(n)))
            return 1;
    }
}

// How much of the text goes into one record: whole characters, and all of it if it fits.
static size_t piece_of(const char *text, size_t length, size_t room) {
    if (length <= room)
        return length;
    // Steps back while the first byte left out is a UTF-8 continuation byte. With room 5 and a
    // two-byte character at 4 and 5, end goes from 5 to 4 and the character moves to the next
    // record. If no start is found, the text is cut at room, as a size of 0 would keep the
    // caller's loop from advancing.
    size_t end = room;
    while (end > 0 && (text[end] & 0xc0) == 0x80)
        end--;
    return end > 0 ? end : room;
}

int write_to_kmsg(const LogMessage &message) {
    static thread_local RateLimit limit{.interval = 5 * USEC_PER_SEC, .burst = 200, .num = 0, .begin = 0};

    if (log_state.kmsg < 0)
        return 0;
    const char *text = message.text;
    if (log_state.ratelimit_kmsg && !ratelimit_below(&limit)) {
        // The first message over the limit is replaced by the notice below; from the second on
        // they are dropped silently.
        if (ratelimit_num_dropped(&limit) > 1)
            return 0;
        text = "Too many messages being logged to kmsg, ignoring";
    }

    char priority[NUMBER_TEXT], process[NUMBER_TEXT];
    (void) snprintf(priority, sizeof priority, "<%i>", message.level);
    (void) snprintf(process, sizeof process, "[%i]: ", getpid_cached());
    Record<7> record;
    record.add(priority);
    record.add(program_invocation_short_name);
    record.add(process);
    record.add_prefix(message);

    // Every record repeats this head; the 1 is for the newline. A head of 60 leaves 916 bytes for
    // text, and the check below makes sure that at least one is left.
    const size_t head = iovec_total_size(record.parts, record.count) + 1, head_count = record.count;
    if (head >= KMSG_RECORD_MAX)
        return 0;
    for (size_t left = strlen(text); left > 0;) {
        const size_t size = piece_of(text, left, KMSG_RECORD_MAX - head);
        // Takes off the previous piece and its newline but keeps the parts of the head.
        record.count = head_count;
        record.add(text, size);
        record.add("\n");
        if (const int r = record.write_to(log_state.kmsg); r < 0)
            return r;
        text += size;
        left -= size;
    }
    return 1;
}

// The service manager's own opening of a terminal doesn't block. A slow one, such as a serial line, gets
// every line all the same. One that somebody has stopped loses them, and is waited for only once.
static int write_to_terminal(Record<11> record) {
    // The record is a copy, because iovec_increment changes its parts; the caller can still write
    // the whole line again.
    constexpr usec_t PATIENCE = 500 * USEC_PER_MSEC, STEP = 10 * USEC_PER_MSEC;
    static thread_local bool is_stopped;
    for (usec_t until = now(CLOCK_MONOTONIC) + PATIENCE;;) {
        const ssize_t n = writev(log_state.console, record.parts, static_cast<int>(record.count));
        // A full terminal is an error at once for other processes; only the service manager goes
        // on to wait.
        if (n < 0 && (errno != EAGAIN || !is_service_manager()))
            return -errno;
        const usec_t present = now(CLOCK_MONOTONIC);
        if (n > 0) {
            is_stopped = false;
            // Any progress starts the wait afresh, so a slow line may take far longer than 500 ms
            // in all.
            until = present + PATIENCE;
            if (iovec_increment(record.parts, record.count, static_cast<size_t>(n)))
                return 1;
        } else if (is_stopped || present >= until) {
            // From now on a line that can't be written gets one attempt and no wait, until a write
            // gets through again.
            is_stopped = true;
            return 0;
        } else
            (void) fd_wait_for_event(log_state.console, POLLOUT, STEP);
    }
}

int write_to_console(const LogMessage &message) {
    if (log_state.console < 0)
        return 0;
    const bool color = log_get_show_color();
    char priority[NUMBER_TEXT], time[FORMAT_TIMESTAMP_MAX], thread[NUMBER_TEXT], location[256];
    const char *color_on = nullptr, *color_off = nullptr;

    Record<11> record;
    if (log_state.target == LOG_TARGET_CONSOLE_PREFIXED) {
        (void) snprintf(priority, sizeof priority, "<%i>", message.level);
        record.add(priority);
    }
    if (log_state.show_time &&
        format_timestamp_style(time, sizeof time, now(CLOCK_REALTIME), TIMESTAMP_PRETTY)) {
        record.add(time);
        record.add(" ");
    }
    if (log_state.show_tid) {
        (void) snprintf(thread, sizeof thread, "(%i) ", gettid());
        record.add(thread);
    }
    if (log_state.show_location) {
        const ColorMode mode = color ? get_color_mode() : COLOR_MODE_OFF;
        const char *on = mode == COLOR_MODE_OFF  ? ""
                         : mode == COLOR_MODE_16 ? "\033[0;1;33m"
                                                 : "\033[0;1;38;5;100m";
        (void) snprintf(location, sizeof location, "%s%s:%i%s: ", on, message.file, message.line,
                        *on ? ANSI_NORMAL : "");
        record.add(location);
    }
    if (color)
        get_log_colors(LOG_PRI(message.level), &color_on, &color_off, nullptr);
    if (color_on)
        record.add(color_on);
    record.add_prefix(message);
    record.add(message.text);
    if (color_on)
        record.add(color_off);
    record.add("\n");

    // Somebody may have hung up the console while process 1 held it open.
    if (write_to_terminal(record) == -EIO && getpid_cached() == 1) {
        // The line is written again from its start, even if part of it had got out before the
        // hangup.
        log_state.console.close();
        if (log_open_console() >= 0)
            (void) write_to_terminal(record);
    }
    // A failed write counts as done as well, since there is no further target to fall back to.
    return 1;
}
