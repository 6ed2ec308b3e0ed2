#include "basic/process/errands.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"

#include <algorithm>
#include <fcntl.h>
#include <limits.h>
#include <linux/close_range.h>
#include <poll.h>
#include <sched.h>
#include <signal.h>
#include <stddef.h>
#include <string.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {
struct Errand {
    void (*work)(const void *data); // none: closes descriptors
    char data[PIPE_BUF - sizeof(void *)];
};
} // namespace
static constexpr size_t HEAD = offsetof(Errand, data);
static constexpr int QUEUE_SIZE = 1024 * 1024; // a page for each errand
static constexpr usec_t PATIENCE = USEC_PER_MSEC, LAST_PATIENCE = USEC_PER_SEC;

// Both ends are open in all processes here, so only the helper closes the one that it reads from, once nobody
// will come back to it: its number could be another file's by then.
static int queue[2] = {-EBADF, -EBADF};
static pid_t helper;

// ---- In the helper ----

static int do_errands(void *) {
    reset_cached_pid();
    Errand errand;
    for (ssize_t n; (n = read(queue[0], &errand, sizeof errand)) >= static_cast<ssize_t>(HEAD);) {
        if (errand.work) {
            // Anything opened from here on must not get a number in the caller's table, nor lose it there.
            if (close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_UNSHARE) < 0)
                (void) unshare(CLONE_FILES);
            log_forget_fds();
            errand.work(errand.data);
            return 0;
        }
        const usec_t begin = now(CLOCK_MONOTONIC);
        for (size_t i = 0; i < (static_cast<size_t>(n) - HEAD) / sizeof(int); i++) {
            int fd;
            memcpy(&fd, errand.data + i * sizeof fd, sizeof fd);
            (void) close(fd);
        }
        if (now(CLOCK_MONOTONIC) - begin > PATIENCE) // another one is at it, and the queue may be gone
            return 0;
    }
    return 0;
}

// An errand may never end. Whatever waits behind it gets a worker of its own after a moment.
static int help(void *) {
    reset_cached_pid();
    (void) prctl(PR_SET_NAME, "(cv-errands)");
    (void) prctl(PR_SET_PDEATHSIG, SIGKILL);
    sigset_t all;
    sigfillset(&all);
    (void) sigprocmask(SIG_SETMASK, &all, nullptr);
    log_set_target(LOG_TARGET_NULL); // the numbers of its connections may be anything's by now

    siginfo_t ended;
    for (int r; (r = fd_wait_for_event(queue[0], POLLIN, USEC_INFINITY)) > 0 && r & POLLIN;) {
        const pid_t worker = clone_with_nested_stack(do_errands, CLONE_FILES | SIGCHLD, nullptr);
        (void) wait_for_terminate_with_timeout(worker < 0 ? INT_MAX : worker, PATIENCE);
        while (ended.si_pid = 0, waitid(P_ALL, 0, &ended, WEXITED | WNOHANG) >= 0 && ended.si_pid > 0)
            ;
    }
    const usec_t end = now(CLOCK_MONOTONIC) + 100 * PATIENCE;
    while (ended.si_pid = 0, waitid(P_ALL, 0, &ended, WEXITED | WNOHANG) >= 0 && now(CLOCK_MONOTONIC) < end)
        if (ended.si_pid == 0)
            (void) usleep(1000);
    (void) close(queue[0]);
    return 0;
}

// ---- In the caller ----

// One that doesn't keep up does what it has, and ends.
static int start_helper() {
    safe_close(queue[1]);
    if (pipe2(queue, O_CLOEXEC | O_NONBLOCK | O_DIRECT) < 0)
        return -errno;
    (void) fcntl(queue[1], F_SETPIPE_SZ, QUEUE_SIZE);
    helper = clone_with_nested_stack(help, CLONE_FILES | SIGCHLD, nullptr);
    if (helper < 0)
        safe_close_pair(queue);
    return helper;
}

static void hand_over(const Errand &errand, size_t size) {
    const KeepErrno keep;
    const auto add = [&] { return write(queue[1], &errand, HEAD + size) >= 0; };
    if (!(is_running_child(helper) && add()) && !(start_helper() >= 0 && add()))
        log_warning("No process can be had for work in the background, leaving it undone.");
}

void run_errand(void (*work)(const void *data), const void *data, size_t size) {
    Errand errand;
    check(work && size <= sizeof errand.data);
    errand.work = work;
    memcpy(errand.data, data, size);
    hand_over(errand, size);
}

void asynchronous_close_many(const int *fds, size_t n) {
    Errand errand;
    errand.work = nullptr;
    for (size_t part; n > 0; fds += part, n -= part) {
        part = std::min(n, sizeof errand.data / sizeof *fds);
        memcpy(errand.data, fds, part * sizeof *fds);
        hand_over(errand, part * sizeof *fds);
    }
}

int asynchronous_close(int fd) {
    asynchronous_close_many(&fd, fd >= 0);
    return -EBADF;
}

void end_errands() {
    queue[1] = safe_close(queue[1]);
    if (is_running_child(helper))
        (void) wait_for_terminate_with_timeout(helper, LAST_PATIENCE);
    helper = 0;
}
