#include "basic/process/timed-lock.h"

#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/time/time-values.h"
#include "fundamental/ownership.h"
#include "fundamental/result.h"

#include <signal.h>
#include <stdlib.h>
#include <time.h>
#include <unistd.h>

// The lock belongs to the opened file, which caller and child share: what the child gets, the caller holds.
[[noreturn]] static void wait_in_child(int fd, LockType type, int operation, usec_t timeout) {
    struct sigevent event = {};
    event.sigev_notify = SIGEV_SIGNAL;
    event.sigev_signo = SIGALRM;
    timer_t timer;
    if (timer_create(CLOCK_MONOTONIC, &event, &timer) < 0) {
        log_error_errno(errno, "Failed to allocate CLOCK_MONOTONIC timer: %m");
        _exit(EXIT_FAILURE);
    }
    struct itimerspec when = {};
    timespec_store(&when.it_value, timeout);
    if (timer_settime(timer, 0, &when, nullptr) < 0) {
        log_error_errno(errno, "Failed to start CLOCK_MONOTONIC timer: %m");
        _exit(EXIT_FAILURE);
    }
    const int r = lock_generic(fd, type, operation);
    if (r < 0) {
        log_error_errno(r, "Unable to get an exclusive lock on the device: %m");
        _exit(EXIT_FAILURE);
    }
    _exit(EXIT_SUCCESS);
}

int lock_generic_with_timeout(int fd, LockType type, int operation, usec_t timeout) {
    check(fd >= 0);
    if (type == LOCK_TYPE_NONE)
        return 0;
    if (type != LOCK_TYPE_BSD && type != LOCK_TYPE_OFD)
        return -EOPNOTSUPP;

    int r = lock_generic(fd, type, timeout == USEC_INFINITY ? operation : operation | LOCK_NB);
    if (r != -EAGAIN || timeout == 0 || (operation & LOCK_NB))
        return r;

    pid_t child = 0;
    OnExit end_child([&] { sigkill_waitp(&child); });
    r = safe_fork("(cv-flock)", FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGKILL, &child);
    if (r < 0)
        return log_error_errno(r, "Failed to flock block device in child process: %m");
    if (r == 0)
        wait_in_child(fd, type, operation, timeout);

    siginfo_t status;
    r = wait_for_terminate(child, &status);
    end_child.dismiss();

    if (r >= 0 && status.si_code == CLD_EXITED)
        return status.si_status == EXIT_SUCCESS ? 0 : -EPROTO;
    if (r >= 0 && (status.si_code != CLD_KILLED || status.si_status != SIGALRM))
        return -EPROTO;
    // The timer may have fired just after the child got the lock. And where the program waits for no child,
    // or for all of them, only the lock tells.
    r = lock_generic(fd, type, operation | LOCK_NB);
    return r == -EAGAIN ? -ETIMEDOUT : r;
}
