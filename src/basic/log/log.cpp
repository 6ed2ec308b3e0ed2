/*
 * Turns log calls into single lines and sends each to the configured target, falling back to the
 * kernel log and then the console. The formatting functions end in log_dispatch_internal(), which
 * splits the text at newlines and passes every line through write_line() to the writers. Target,
 * descriptors and display options live in log_state for the whole process, while the prefix and
 * the guard against recursion belong to each thread. Failed assertions take the same path from a
 * static buffer, and the fatal ones then abort.
 */
#include "basic/log/log.h"

#include "basic/log/error-names.h"
#include "basic/log/log-names.h"
#include "basic/log/log-state.h"
#include "basic/log/log-writers.h"
#include "basic/process/process-facts.h"
#include "basic/process/process-identity.h"
#include "basic/process/signal-names.h"
#include "basic/text/name-table.h"
#include "fundamental/memory-blocks.h"

#include <stdio.h>
#include <stdlib.h>
#include <sys/signalfd.h>

// Longer messages are cut: vsnprintf keeps 2047 bytes and the NUL.
constexpr size_t LINE_MAX_SIZE = 2048;

int log_max_level = LOG_INFO;
// Just the pointer is kept, so the string must outlive the scope that set it.
static thread_local const char *log_prefix;
static thread_local bool inside_logger;

constexpr NameTable<LogTarget, _LOG_TARGET_MAX> targets{{
    {LOG_TARGET_CONSOLE, "console"},
    {LOG_TARGET_CONSOLE_PREFIXED, "console-prefixed"},
    {LOG_TARGET_KMSG, "kmsg"},
    {LOG_TARGET_JOURNAL, "journal"},
    {LOG_TARGET_JOURNAL_OR_KMSG, "journal-or-kmsg"},
    {LOG_TARGET_SYSLOG, "syslog"},
    {LOG_TARGET_SYSLOG_OR_KMSG, "syslog-or-kmsg"},
    {LOG_TARGET_AUTO, "auto"},
    {LOG_TARGET_NULL, "null"},
}};
DEFINE_NAMES(log_target, LogTarget, targets);

// Applied both when a target is set and when the switch is turned on, so the order of those two
// calls doesn't matter. Turning the switch off doesn't bring the syslog target back.
static LogTarget upgraded(LogTarget target) {
    if (!log_state.upgrade_syslog_to_journal)
        return target;
    return target == LOG_TARGET_SYSLOG           ? LOG_TARGET_JOURNAL
           : target == LOG_TARGET_SYSLOG_OR_KMSG ? LOG_TARGET_JOURNAL_OR_KMSG
                                                 : target;
}

void log_set_target(LogTarget target) {
    check(target >= 0);
    check(target < _LOG_TARGET_MAX);
    log_state.target = upgraded(target);
}

int log_set_target_and_open(LogTarget target) {
    log_set_target(target);
    return log_open();
}

void log_set_upgrade_syslog_to_journal(bool on) {
    log_state.upgrade_syslog_to_journal = on;
    log_state.target = upgraded(log_state.target);
}

void log_set_max_level(int level) {
    // LOG_NULL is -1 and lies below every priority, so the comparison in the logging macros fails
    // for all of them.
    check(level == LOG_NULL || log_level_is_valid(level));
    log_max_level = level;
    (void) setlogmask(LOG_UPTO(level));
}

LogTarget log_get_target() { return log_state.target; }
int log_get_max_level() { return log_max_level; }
void log_set_facility(int facility) { log_state.facility = facility; }
void log_show_color(bool on) { log_state.show_color = on; }
void log_show_location(bool on) { log_state.show_location = on; }
void log_show_time(bool on) { log_state.show_time = on; }
void log_show_tid(bool on) { log_state.show_tid = on; }
bool log_get_show_color() { return log_state.show_color > 0; }
bool log_get_show_location() { return log_state.show_location; }
bool log_get_show_time() { return log_state.show_time; }
bool log_get_show_tid() { return log_state.show_tid; }
void log_set_always_reopen_console(bool on) { log_state.always_reopen_console = on; }
void log_set_open_when_needed(bool on) { log_state.open_when_needed = on; }
void log_set_prohibit_ipc(bool on) { log_state.prohibit_ipc = on; }

// Also true for other targets while none of the three connections is open, because write_or_lose()
// then ends at the console.
bool log_on_console() {
    return log_state.target == LOG_TARGET_CONSOLE || log_state.target == LOG_TARGET_CONSOLE_PREFIXED ||
           (log_state.journal < 0 && log_state.syslog < 0 && log_state.kmsg < 0);
}

int log_emergency_level() { return getpid_cached() == 1 ? LOG_EMERG : LOG_ERR; }

// Returns the old prefix for the caller to put back. Putting it back needs force, since the old
// one may be NULL, which is otherwise taken as "leave it alone".
const char *_log_set_prefix(const char *prefix, bool force) {
    const char *previous = log_prefix;
    if (prefix || force)
        log_prefix = prefix;
    return previous;
}

// Not when the other side is only busy, or the message too large for it.
static bool connection_is_lost(int result) { return result < 0 && result != -EAGAIN && result != -EMSGSIZE; }

// Whether process 1 gave up on it because nobody takes its messages in time. Strangers may be the reason, and
// what they are worth must not fill the console instead.
static bool write_or_lose(const LogMessage &message) {
    // Returns true only if the line reached no target and was given up as late. Below, written
    // carries the result of the last writer tried: 1 ends the search, 0 or a negative value moves
    // on.
    const LogTarget target = log_state.target;
    bool connection_failed = false;
    int written = 0;
    if (target_uses_journal(target)) {
        written = write_to_journal(message);
        if (connection_is_lost(written))
            log_state.journal.lose();
    } else if (target_uses_syslog(target)) {
        written = write_to_syslog(message);
        if (connection_is_lost(written))
            log_state.syslog.lose();
    }
    connection_failed = written < 0;
    // Taken from the first connection's result before the kernel log overwrites it. A late line
    // may still go to the kernel log, but not to the console.
    const bool is_late = written == -EAGAIN && is_service_manager();

    if (written <= 0 && target_uses_kmsg(target)) {
        // A working kernel log makes up for the failed connection, so the console needn't be
        // reopened further down.
        if (written < 0 && log_open_kmsg() >= 0)
            connection_failed = false;
        written = write_to_kmsg(message);
        if (written < 0) {
            log_state.kmsg.lose();
            connection_failed = true;
        }
    }
    if (written > 0 || is_late)
        return written <= 0;
    // The console was closed when the connection came up.
    if (connection_failed)
        (void) log_open_console();
    (void) write_to_console(message);
    return false;
}

// The count is shared by all threads. It is reported behind the next line that gets through, so
// the notice follows the gap it tells of.
static void write_line(const LogMessage &message) {
    static unsigned n_lost;
    if (write_or_lose(message)) {
        n_lost++;
        return;
    }
    if (n_lost == 0)
        return;
    char text[64];
    (void) snprintf(text, sizeof text, "%u messages got lost while the log was busy.", n_lost);
    LogMessage loss = {};
    loss.level = with_facility(LOG_WARNING);
    loss.text = text;
    // A lost notice counts as one more lost message: with 5 missing, the next notice speaks of 6.
    n_lost = write_or_lose(loss) ? n_lost + 1 : 0;
}

// Writes NUL bytes into text to cut it into lines, so the caller must pass a buffer of its own and
// not a literal. The result depends on error alone, not on whether a line could be written.
int log_dispatch_internal(int level, int error, const char *file, int line, const char *func,
                          const char *object_field, const char *object, const char *extra_field,
                          const char *extra, char *text) {
    check(text);
    if (log_state.target == LOG_TARGET_NULL)
        return log_result(error);
    // What the writers call may itself have something to say, and would come back here for ever.
    if (inside_logger) {
        // Only critical messages and worse still get out here, straight to standard error; others
        // are dropped.
        if (LOG_PRI(level) <= LOG_CRIT)
            (void) dprintf(STDERR_FILENO, "%s\n", text);
        return log_result(error);
    }
    const KeepErrno keep;
    inside_logger = true;
    if (log_state.open_when_needed)
        (void) log_open();

    // Leading and repeated newlines are skipped, so "\na\n\nb" gives the two lines "a" and "b",
    // and a text of newlines alone gives none.
    for (char *rest = text + strspn(text, NEWLINE); *rest; rest += strspn(rest, NEWLINE)) {
        char *end = rest + strcspn(rest, NEWLINE);
        // Read before the newline is overwritten. It is 1 if there was one to step over and 0 at
        // the end of the text, where one step more would leave the buffer.
        const bool more = *end;
        *end = 0;
        write_line({with_facility(level), error, file, line, func, object_field, object, extra_field, extra,
                    log_prefix, rest});
        rest = end + more;
    }

    // Must stay ahead of clearing the guard, so that anything logged while closing doesn't start a
    // new round.
    if (log_state.open_when_needed)
        log_close();
    inside_logger = false;
    return log_result(error);
}

// For text that is ready as it stands: nothing is formatted, so a "%" in it is harmless, but the
// buffer gets cut into lines.
int log_dump_internal(int level, int error, const char *file, int line, const char *func, char *text) {
    if (log_drops(level))
        return log_result(error);
    return log_dispatch_internal(level, error, file, line, func, nullptr, nullptr, nullptr, nullptr, text);
}

int log_object_internalv(int level, int error, const char *file, int line, const char *func,
                         const char *object_field, const char *object, const char *extra_field,
                         const char *extra, const char *format, va_list arguments) {
    if (log_drops(level))
        return log_result(error);
    const KeepErrno keep;
    char text[LINE_MAX_SIZE];
    // Leaves an empty text, and so no line at all, should formatting fail before it writes
    // anything.
    text[0] = 0;
    // "%m" in the format prints the text for errno, so the error has to be there before vsnprintf
    // runs.
    errno = plain_errno(error);
    (void) vsnprintf(text, sizeof text, format, arguments);
    // The object's name stands before each line until this function returns; without an object the
    // thread's current prefix stays.
    const LogPrefix prefix(object);
    return log_dispatch_internal(level, error, file, line, func, object_field, object, extra_field, extra,
                                 text);
}

int log_object_internal(int level, int error, const char *file, int line, const char *func,
                        const char *object_field, const char *object, const char *extra_field,
                        const char *extra, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = log_object_internalv(level, error, file, line, func, object_field, object, extra_field,
                                       extra, format, arguments);
    va_end(arguments);
    return r;
}

int log_internalv(int level, int error, const char *file, int line, const char *func, const char *format,
                  va_list arguments) {
    return log_object_internalv(level, error, file, line, func, nullptr, nullptr, nullptr, nullptr, format,
                                arguments);
}

int log_internal(int level, int error, const char *file, int line, const char *func, const char *format,
                 ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = log_internalv(level, error, file, line, func, format, arguments);
    va_end(arguments);
    return r;
}

int log_oom_internal(int level, const char *file, int line, const char *func) {
    return log_internal(level, ENOMEM, file, line, func, "Out of memory.");
}

// The lookup by PID may fail, for instance because the sender has already exited; its result is
// ignored and or_none() supplies the text.
void log_received_signal(int level, const signalfd_siginfo *info) {
    check(info);
    const char *name = signal_to_string(static_cast<int>(info->ssi_signo));
    if (info->ssi_pid == 0)
        return log_full(level, "Received SIG%s.", name);
    const pid_t sender = static_cast<pid_t>(info->ssi_pid);
    OwnedString command;
    (void) pid_get_comm(sender, Out(command));
    log_full(level, "Received SIG%s from PID %i (%s).", name, sender, or_none(command.get()));
}

// Not on the stack: that may be what went wrong.
static char assertion_text[LINE_MAX_SIZE];

// One buffer serves all threads, and dispatching cuts it into lines in place.
static void log_assertion(int level, const char *file, int line, const char *func, const char *format, ...) {
    if (log_drops(level))
        return;
    const KeepErrno keep;
    va_list arguments;
    va_start(arguments, format);
    (void) vsnprintf(assertion_text, sizeof assertion_text, format, arguments);
    va_end(arguments);
    (void) log_dispatch_internal(level, 0, file, line, func, nullptr, nullptr, nullptr, nullptr,
                                 assertion_text);
}

// LOG_CRIT is what lets this message out even when the check failed inside the logger, where
// log_dispatch_internal() drops lesser levels. The abort follows even if the level is filtered
// out.
void log_assert_failed(const char *text, const char *file, int line, const char *func) {
    log_assertion(LOG_CRIT, file, line, func, "Assertion '%s' failed at %s:%i, function %s(). Aborting.",
                  text, file, line, func);
    abort();
}

void log_assert_failed_unreachable(const char *file, int line, const char *func) {
    log_assertion(LOG_CRIT, file, line, func, "%s at %s:%i, function %s(). Aborting. 💥",
                  "Code should not be reached", file, line, func);
    abort();
}

// Returns to the caller, which carries on. At debug level the message is dropped if the check
// failed inside the logger.
void log_assert_failed_return(const char *text, const char *file, int line, const char *func) {
    log_assertion(LOG_DEBUG, file, line, func, "Assertion '%s' failed at %s:%i, function %s(). Ignoring.",
                  text, file, line, func);
}
