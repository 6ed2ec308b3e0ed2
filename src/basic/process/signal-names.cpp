/*
 * Translates signals to names and back, and applies masks and handlers to whole lists of signals.
 * Names come from a table indexed by signal number, with real-time signals written as a distance
 * from either end of their range. The variadic functions share for_each_signal(), which walks the
 * list up to a negative number, so a call without that end mark would read past its arguments.
 */
#include "basic/process/signal-names.h"

#include "basic/numbers/number-parse.h"
#include "fundamental/check.h"
#include "fundamental/text-basics.h"

#include <errno.h>
#include <stdarg.h>
#include <stdio.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

// The index is the signal number, so names[9] is "KILL" and slot 0 stays empty. The assertion
// below checks the count, not the order.
constexpr const char *names[] = {
    nullptr, "HUP",  "INT",  "QUIT", "ILL",    "TRAP",   "ABRT",  "BUS",  "FPE",  "KILL", "USR1",
    "SEGV",  "USR2", "PIPE", "ALRM", "TERM",   "STKFLT", "CHLD",  "CONT", "STOP", "TSTP", "TTIN",
    "TTOU",  "URG",  "XCPU", "XFSZ", "VTALRM", "PROF",   "WINCH", "IO",   "PWR",  "SYS",
};
static_assert(sizeof names / sizeof *names == SIGSYS + 1);

const char *signal_to_string(int signal) {
    // Three characters for each byte of an int make 12, enough for the 11 of "-2147483648". Each
    // thread has its own buffer.
    static thread_local char number[sizeof "RTMIN+" + 3 * sizeof(int)];
    if (signal > 0 && signal <= SIGSYS)
        return names[signal];
    if (signal >= SIGRTMIN && signal <= SIGRTMAX)
        (void) snprintf(number, sizeof number, "RTMIN+%d", signal - SIGRTMIN);
    else
        (void) snprintf(number, sizeof number, "%d", signal);
    return number;
}

// What follows "RTMIN" or "RTMAX": nothing, or the sign and a distance inside the real-time range.
static int realtime_distance(const char *text, char sign) {
    int distance = 0;
    if (*text == 0)
        return 0;
    if (*text != sign)
        return -EINVAL;
    const int r = safe_atoi(text + 1, &distance);
    if (r < 0)
        return r;
    return distance >= 0 && distance <= SIGRTMAX - SIGRTMIN ? distance : -ERANGE;
}

int signal_from_string(const char *text) {
    int number;
    const int r = safe_atoi(text, &number);
    if (r >= 0)
        return number > 0 && number < _NSIG ? number : -ERANGE;
    // A number too large for an int is still a number, so it isn't tried as a name.
    if (r == -ERANGE)
        return r;

    if (const char *rest = startswith(text, "SIG"))
        text = rest;
    for (int signal = 1; signal <= SIGSYS; signal++)
        if (streq(text, names[signal]))
            return signal;
    if (const char *rest = startswith(text, "RTMIN")) {
        // Where SIGRTMIN is 34, "RTMIN+2" gives 36. The distance is limited to the range, so the
        // sum can't pass SIGRTMAX.
        const int distance = realtime_distance(rest, '+');
        return distance < 0 ? distance : SIGRTMIN + distance;
    }
    if (const char *rest = startswith(text, "RTMAX")) {
        const int distance = realtime_distance(rest, '-');
        return distance < 0 ? distance : SIGRTMAX - distance;
    }
    return -EINVAL;
}

// Tries every signal of the list. 0, or the first failure.
template <typename Action> static int for_each_signal(va_list signals, Action action) {
    int result = 0;
    // A failure doesn't stop the walk. The error is taken from errno, so an action has to be a
    // call that sets it.
    for (int signal; (signal = va_arg(signals, int)) >= 0;)
        if (signal > 0 && action(signal) < 0 && result == 0)
            result = -errno;
    return result;
}

int sigset_add_many(sigset_t *set, ...) {
    va_list signals;
    va_start(signals, set);
    const int r = for_each_signal(signals, [&](int signal) { return sigaddset(set, signal); });
    va_end(signals);
    return r;
}

int sigprocmask_many(int how, sigset_t *ret_old, ...) {
    sigset_t set;
    sigemptyset(&set);
    va_list signals;
    va_start(signals, ret_old);
    const int r = for_each_signal(signals, [&](int signal) { return sigaddset(&set, signal); });
    va_end(signals);
    // The mask of the process is left alone unless the whole set could be built.
    if (r < 0)
        return r;
    return sigprocmask(how, &set, ret_old) < 0 ? -errno : 0;
}

int sigaction_many_internal(const struct sigaction *action, ...) {
    va_list signals;
    va_start(signals, action);
    const int r = for_each_signal(signals, [&](int signal) { return sigaction(signal, action, nullptr); });
    va_end(signals);
    return r;
}

int reset_all_signal_handlers() {
    struct sigaction action = {};
    action.sa_handler = SIG_DFL;
    action.sa_flags = SA_RESTART;
    int result = 0;
    for (int signal = 1; signal < _NSIG; signal++) {
        // The kernel lets nobody change these two.
        if (signal == SIGKILL || signal == SIGSTOP)
            continue;
        // The C library keeps the first real-time signals to itself and refuses them with EINVAL.
        if (sigaction(signal, &action, nullptr) < 0 && errno != EINVAL && result == 0)
            result = -errno;
    }
    return result;
}

int reset_signal_mask() {
    sigset_t none;
    sigemptyset(&none);
    return sigprocmask(SIG_SETMASK, &none, nullptr) < 0 ? -errno : 0;
}

int signal_is_blocked(int signal) {
    sigset_t blocked;
    // With no new set this only reads the mask, and the first argument is ignored. The error comes
    // back as the result, not in errno.
    if (int r = pthread_sigmask(SIG_SETMASK, nullptr, &blocked); r != 0)
        return -r;
    const int r = sigismember(&blocked, signal);
    return r < 0 ? -errno : r;
}

int pop_pending_signal_internal(int signal, ...) {
    if (signal < 0)
        return -EINVAL;
    sigset_t set;
    sigemptyset(&set);
    if (signal > 0 && sigaddset(&set, signal) < 0)
        return -errno;
    va_list more;
    va_start(more, signal);
    int r = for_each_signal(more, [&](int other) { return sigaddset(&set, other); });
    va_end(more);
    if (r < 0)
        return r;

    // A zero timeout turns the wait into a poll, and EAGAIN then means that nothing is pending.
    // Callers keep the signals blocked, or they would be delivered instead of staying pending.
    constexpr timespec at_once = {};
    do
        r = sigtimedwait(&set, nullptr, &at_once);
    while (r < 0 && errno == EINTR);
    return r >= 0 ? r : errno == EAGAIN ? 0 : -errno;
}

void propagate_signal(int signal, siginfo_t *info) {
    // The cached process id may be wrong here, for example in a child that was made without the C library.
    const pid_t process = static_cast<pid_t>(syscall(SYS_getpid));
    // Queued to this very thread with its original details; kill() is the fallback and loses them.
    // For the default action to follow, the handler must have been reset before, or it would
    // simply run again.
    if (syscall(SYS_rt_tgsigqueueinfo, process, gettid(), signal, info) < 0)
        check(kill(process, signal) >= 0);
}

// Unlike SIG_IGN, a handler that does nothing still lets a signal interrupt a blocking call, and
// execve() sets it back to the default.
void nop_signal_handler(int) {}
