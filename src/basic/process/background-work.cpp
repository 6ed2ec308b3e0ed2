#include "basic/process/background-work.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"

#include <fcntl.h>
#include <limits.h>
#include <linux/close_range.h>
#include <poll.h>
#include <sched.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {
struct Work {
    void (*work)(const void *data); // none: closes the descriptor
    union {
        int fd;
        char data[4096];
    };
};
} // namespace
static constexpr size_t HEAD = offsetof(Work, data);
static constexpr size_t QUEUE_SIZE = 16 * 1024 * 1024; // a closing takes less than a kilobyte
static constexpr usec_t PATIENCE = USEC_PER_MSEC, LAST_PATIENCE = 100 * USEC_PER_MSEC;

// Both ends are open in all processes here, and only the helper closes the one that it reads from.
static int queue[2] = {-EBADF, -EBADF};
static pid_t caller, helper;

// ---- In the helper ----

void without_lingering(void (*close_some)(int fd), int fd) {
    const itimerval soon = {{0, 1000}, {0, 1000}}, never = {};
    sigset_t alarm;
    sigemptyset(&alarm);
    sigaddset(&alarm, SIGALRM);
    (void) signal(SIGALRM, [](int) {}); // any signal ends the wait, and the kernel goes on by itself
    (void) sigprocmask(SIG_UNBLOCK, &alarm, nullptr);
    (void) setitimer(ITIMER_REAL, &soon, nullptr);
    close_some(fd);
    (void) setitimer(ITIMER_REAL, &never, nullptr);
}

static int do_work(void *) {
    reset_cached_pid();
    Work item;
    for (usec_t begin; begin = now(CLOCK_MONOTONIC), read(queue[0], &item, sizeof item) > 0;) {
        if (item.work) {
            // Anything opened from here on must not get a number in the caller's table, nor lose it there.
            if (close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_UNSHARE) < 0)
                (void) unshare(CLONE_FILES);
            log_forget_fds();
            item.work(item.data);
            return 0;
        }
        without_lingering([](int fd) { (void) close(fd); }, item.fd);
        if (now(CLOCK_MONOTONIC) - begin > PATIENCE) // another one is at it
            return 0;
    }
    return 0;
}

static bool has_workers() {
    siginfo_t ended;
    while (ended.si_pid = 0, waitid(P_ALL, 0, &ended, WEXITED | WNOHANG) >= 0)
        if (ended.si_pid == 0)
            return true;
    return false;
}

// It may never end. Whatever waits behind it gets a worker of its own after a moment.
static int help(void *) {
    reset_cached_pid();
    (void) prctl(PR_SET_NAME, "(cv-background)");
    (void) prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (const pid_t parent = getppid();
        parent != caller && parent != 0) // it ended before; 0: another namespace
        return 0;
    sigset_t all;
    sigfillset(&all);
    sigdelset(&all, SIGTERM); // a machine that goes off doesn't wait for what is under way
    (void) sigprocmask(SIG_SETMASK, &all, nullptr);
    struct sigaction unwaited = {}; // nothing may come for days that would wake us to collect the last worker
    unwaited.sa_flags = SA_NOCLDWAIT;
    (void) sigaction(SIGCHLD, &unwaited, nullptr);
    log_set_target(LOG_TARGET_NULL); // the numbers of its connections may be anything's by now

    char byte;
    while (fd_wait_for_event(queue[0], POLLIN, USEC_INFINITY) > 0 &&
           recv(queue[0], &byte, 1, MSG_PEEK | MSG_DONTWAIT) != 0) {
        const pid_t worker = clone_with_nested_stack(do_work, CLONE_FILES | SIGCHLD, nullptr);
        (void) wait_for_terminate_with_timeout(worker < 0 ? INT_MAX : worker, PATIENCE);
        (void) has_workers();
    }
    // A late worker would read from whatever gets that number next.
    return has_workers() || close(queue[0]) < 0;
}

// ---- In the caller ----

// Processes that it forks have a copy of all this, but no helper.
static bool is_caller() { return caller == getpid_cached(); }

// A helper that doesn't keep up does what it has, and ends.
static int make_queue() {
    if (is_caller())
        queue[1] = safe_close(queue[1]);
    caller = getpid_cached();
    helper = 0;
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, queue) < 0)
        return -errno;
    (void) fd_set_sndbuf(queue[1], QUEUE_SIZE, true);
    return 0;
}

static void hand_over(const Work &item, size_t size) {
    const KeepErrno keep;
    const auto add = [&] { return send(queue[1], &item, HEAD + size, MSG_NOSIGNAL) >= 0; };
    if (!(is_caller() && add()) && !(make_queue() >= 0 && add()))
        return static_cast<void>(log_warning("No room for work in the background, leaving it undone."));
    if (is_running_child(helper)) // else somebody killed it, and the next one goes on
        return;
    helper = clone_with_nested_stack(help, CLONE_FILES | SIGCHLD, nullptr);
    if (helper < 0)
        log_warning_errno(helper, "No process can be had for work in the background, it waits: %m");
}

void run_in_background(void (*work)(const void *data), const void *data, size_t size) {
    Work item;
    check(work && size <= sizeof item.data);
    item.work = work;
    memcpy(item.data, data, size);
    hand_over(item, size);
}

// Later there may be no process to be had. A helper that is there waits until there is one.
void begin_background_work() {
    run_in_background([](const void *) {}, "", 0);
}

// Programs without a helper wait for all their children, have threads, and execute others without a word. So
// they get a child that ends at once, and its own child closes.
static int close_in_grandchild(void *fd) {
    // Straight to the kernel: a sanitizer's prctl() waits for a lock that another thread may have held.
    (void) syscall(SYS_prctl, PR_SET_NAME, "(cv-close)");
    if (clone_with_nested_stack([](void *own) { return close(*static_cast<int *>(own)); },
                                CLONE_FILES | SIGCHLD, fd) < 0)
        (void) close(*static_cast<int *>(fd));
    return 0;
}

static void close_beside(int fd) {
    const KeepErrno keep;
    const pid_t child = clone_with_nested_stack(close_in_grandchild, CLONE_FILES, &fd);
    if (child < 0)
        safe_close(fd);
    else
        while (waitpid(child, nullptr, __WCLONE) < 0 && errno == EINTR)
            ;
}

int asynchronous_close(int fd) {
    Work item;
    item.work = nullptr;
    item.fd = fd;
    if (fd >= 0 && is_caller())
        hand_over(item, sizeof item.fd);
    else if (fd >= 0)
        close_beside(fd);
    return -EBADF;
}

// One by one, so that none stays open behind another one that doesn't end.
void close_received(const int *fds, size_t n) {
    for (size_t i = 0; i < n; i++)
        if (is_caller())
            asynchronous_close(fds[i]);
        else
            safe_close(fds[i]);
}

// Waits until nobody else uses the old table any more.
static int empty_table(void *gate) {
    char byte;
    return read(*static_cast<int *>(gate), &byte, 1) == 1 && close_range(0, ~0u, 0) < 0;
}

// Whoever hangs in a close() would keep all ports and connections open, though another program has taken the
// caller's place. So the caller goes on with a table of its own.
static void leave_table() {
    OwnedFdPair gate;
    if (pipe2(gate.fds, O_CLOEXEC) >= 0 &&
        clone_with_nested_stack(empty_table, CLONE_FILES | SIGCHLD, gate.fds) > 0 &&
        unshare(CLONE_FILES) >= 0)
        (void) !write(gate[1], "", 1);
}

void end_background_work() {
    if (!is_caller())
        return;
    caller = 0;
    queue[1] = safe_close(queue[1]);
    const OwnedFd end(static_cast<int>(syscall(SYS_pidfd_open, helper, 0)));
    if (end) // else somebody killed it, but perhaps not those that hang
        (void) fd_wait_for_event(end.get(), POLLIN, LAST_PATIENCE);
    siginfo_t status = {};
    if (waitid(P_PID, static_cast<id_t>(helper), &status, WEXITED | WNOHANG) < 0 || status.si_pid == 0 ||
        status.si_status != EXIT_SUCCESS)
        leave_table();
    helper = 0;
}
