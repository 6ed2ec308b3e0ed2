/*
 * Starts child processes, prepares them, waits for them and ends them. safe_fork_full() blocks
 * signals, forks, directly or through a short-lived process in between, and returns 1 in the
 * caller and 0 in the child. Before that 0 the child goes through set_up_child(), which arranges
 * signals, mounts, descriptors, the log and the environment by the flags; if a step fails the
 * child exits and never reaches the caller's code. The waiting functions collect a child with
 * waitid() and turn its end into a return value, and the killing ones build on them.
 */
#include "basic/process/child-process.h"

#include "basic/files/mount-points.h"
#include "basic/io/descriptor.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/process/descriptor-sweep.h"
#include "basic/process/memory-checker.h"
#include "basic/process/process-facts.h"
#include "basic/process/process-identity.h"
#include "basic/process/signal-names.h"
#include "basic/process/title.h"
#include "basic/system/resource-limits.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <alloca.h>
#include <sched.h>
#include <spawn.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

// Not allowed together with FORK_DETACH, where the direct parent exits at once and would set the
// signal off.
constexpr ForkFlags DEATH_SIGNALS = FORK_DEATHSIG_SIGTERM | FORK_DEATHSIG_SIGINT | FORK_DEATHSIG_SIGKILL;
constexpr ForkFlags NEW_NAMESPACES = FORK_NEW_MOUNTNS | FORK_NEW_USERNS;

// What a child needs to set itself up.
struct ChildPlan {
    const char *name;
    // Null together with FORK_REARRANGE_STDIO connects all three to /dev/null.
    const int *stdio_fds;
    // Used twice: these survive FORK_CLOSE_ALL_FDS, and FORK_CLOEXEC_OFF lets them pass to an
    // executed program.
    const int *except_fds;
    size_t n_except_fds;
    ForkFlags flags;
    int level; // of failures
    // Taken before the fork, so that the child can tell whether getppid() still names the same
    // process.
    pid_t parent;
    const sigset_t *restored_mask; // when the parent blocked signals
};

static int restore_signals(const ChildPlan &plan) {
    if (plan.flags & FORK_RESET_SIGNALS) {
        // Handlers go before the mask: a signal that was waiting would otherwise run a handler of
        // the parent in the child.
        int r = reset_all_signal_handlers();
        if (r < 0)
            return log_full_errno(plan.level, r, "Failed to reset signal handlers: %m");
        r = reset_signal_mask();
        if (r < 0)
            return log_full_errno(plan.level, r, "Failed to reset signal mask: %m");
    } else if (plan.restored_mask && sigprocmask(SIG_SETMASK, plan.restored_mask, nullptr) < 0)
        return log_full_errno(plan.level, errno, "Failed to restore signal mask: %m");
    return 0;
}

static int death_signal(ForkFlags flags) {
    // With several flags SIGTERM goes before SIGINT, and that before SIGKILL. Without any it is
    // SIGKILL, too, but then follow_parent() doesn't use it.
    return flags & FORK_DEATHSIG_SIGTERM ? SIGTERM : flags & FORK_DEATHSIG_SIGINT ? SIGINT : SIGKILL;
}

// The signal is armed while others are still blocked, and used by hand if the parent died before that.
static int follow_parent(const ChildPlan &plan) {
    const int signal = death_signal(plan.flags);
    const bool wanted = plan.flags & DEATH_SIGNALS;
    if (wanted && prctl(PR_SET_PDEATHSIG, signal) < 0)
        return log_full_errno(plan.level, errno, "Failed to set death signal: %m");
    TRY(restore_signals(plan));
    if (!wanted)
        return 0;
    // A parent that ended before prctl() triggers nothing, but the child has a new parent by now.
    // If the caller was 100 and this gives 1, the child raises the signal itself.
    const pid_t parent = getppid();
    if (parent == 0 || parent == plan.parent) // 0: it lives in another PID namespace
        return 0;
    log_debug("Parent died early, raising %s.", signal_to_string(signal));
    (void) raise(signal);
    // Reached when the signal is ignored or handled; the error then makes safe_fork_full() end the
    // child.
    return -ESRCH;
}

static int arrange_mounts(const ChildPlan &plan) {
    // Needs both flags. Mounts made outside still show up in the child, but its own don't spread
    // back.
    if (FLAGS_SET(plan.flags, FORK_NEW_MOUNTNS | FORK_MOUNTNS_SLAVE) &&
        mount(nullptr, "/", nullptr, MS_SLAVE | MS_REC, nullptr) < 0)
        return log_full_errno(plan.level, errno, "Failed to remount root directory as MS_SLAVE: %m");
    if (plan.flags & FORK_PRIVATE_TMP) {
        // Without a mount namespace of its own the child would cover /tmp for the caller as well.
        check(plan.flags & FORK_NEW_MOUNTNS);
        const int r = mount_nofollow("tmpfs", "/tmp", "tmpfs", MS_NOSUID | MS_NODEV,
                                     "mode=01777,size=20%,nr_inodes=800k");
        if (r < 0)
            return log_full_errno(plan.level, r, "Failed to overmount /tmp/: %m");
    }
    return 0;
}

static int arrange_descriptors(const ChildPlan &plan) {
    // This comes before the sweep, which may close the descriptors that standard input and output
    // are copied from. FORK_STDOUT_TO_STDERR has no effect when this flag is given.
    if (plan.flags & FORK_REARRANGE_STDIO) {
        const int *fds = plan.stdio_fds;
        const int r = fds ? rearrange_stdio(fds[0], fds[1], fds[2]) : rearrange_stdio(-EBADF, -EBADF, -EBADF);
        if (r < 0)
            return fds ? log_full_errno(plan.level, r, "Failed to rearrange stdio fds: %m")
                       : log_full_errno(plan.level, r, "Failed to connect stdin/stdout to /dev/null: %m");
    } else if ((plan.flags & FORK_STDOUT_TO_STDERR) && dup2(STDERR_FILENO, STDOUT_FILENO) < 0)
        return log_full_errno(plan.level, errno, "Failed to connect stdout to stderr: %m");

    if (plan.flags & FORK_CLOSE_ALL_FDS) {
        log_close(); // or the logger would write to whatever gets its number next
        const int r = close_all_fds(plan.except_fds, plan.n_except_fds);
        if (r < 0)
            return log_full_errno(plan.level, r, "Failed to close all file descriptors: %m");
    }
    if (plan.flags & FORK_CLOEXEC_OFF) {
        const int r = fd_cloexec_many(plan.except_fds, plan.n_except_fds, false);
        if (r < 0)
            return log_full_errno(plan.level, r, "Failed to turn off O_CLOEXEC on file descriptors: %m");
    }
    return 0;
}

// unsetenv() would wait for ever when another thread of the caller was just changing a variable. A list
// without the variable stays untouched, as it may be a constant.
static void forget_notify_socket() {
    // The rest of the list, with its final null, moves up by one, and the position stays, so that
    // the entry that moved in is checked, too. From A, NOTIFY_SOCKET, B, null it makes A, B, null,
    // and goes on at B.
    for (char **variable = environ; variable && *variable;)
        if (startswith(*variable, "NOTIFY_SOCKET="))
            for (char **other = variable; (*other = other[1]); other++)
                ;
        else
            variable++;
}

static int set_up_child(const ChildPlan &plan) {
    // While descriptors are being rearranged the log holds none for long and opens only for a
    // message. It is opened for good below, after the sweep, which would have closed it.
    if (plan.flags & FORK_REOPEN_LOG) {
        log_close();
        log_set_open_when_needed(true);
        log_settle_target();
    }
    if (plan.name) {
        const int r = rename_process(plan.name);
        // The child goes on under its old name, so this is a warning at most, whatever level
        // failures have.
        if (r < 0)
            log_full_errno(plan.flags & FORK_LOG ? LOG_WARNING : LOG_DEBUG, r,
                           "Failed to rename process, ignoring: %m");
    }
    TRY(follow_parent(plan));
    TRY(arrange_mounts(plan));
    TRY(arrange_descriptors(plan));
    if (plan.flags & FORK_REOPEN_LOG) {
        (void) log_open();
        log_set_open_when_needed(false);
    }
    if (plan.flags & FORK_RLIMIT_NOFILE_SAFE) {
        const int r = rlimit_nofile_safe();
        if (r < 0)
            return log_full_errno(plan.level, r, "Failed to lower RLIMIT_NOFILE's soft limit to 1K: %m");
    }
    if (!(plan.flags & FORK_KEEP_NOTIFY_SOCKET))
        forget_notify_socket();
    return 0;
}

// Like fork(), with the new namespaces that the flags ask for.
static pid_t fork_with(ForkFlags flags) {
    if (!(flags & NEW_NAMESPACES))
        return fork();
    // SIGCHLD makes the end of the child known as after fork(). The null stack lets it go on with
    // a copy of the caller's, which the library's clone() doesn't offer.
    const int clone_flags = SIGCHLD | (flags & FORK_NEW_MOUNTNS ? CLONE_NEWNS : 0) |
                            (flags & FORK_NEW_USERNS ? CLONE_NEWUSER : 0);
    const pid_t pid = static_cast<pid_t>(syscall(SYS_clone, clone_flags, nullptr, nullptr, nullptr, nullptr));
    // A raw system call runs no fork handlers, so the child has to forget the parent's cached PID
    // itself.
    if (pid == 0)
        reset_cached_pid();
    return pid;
}

// 1 when the mask was changed and the old one stored, 0 when neither happened.
// FORK_DEATHSIG_SIGKILL isn't among the flags, as SIGKILL can't be blocked.
static int block_signals(ForkFlags flags, sigset_t *ret_old) {
    sigset_t blocked;
    if (flags & (FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGTERM | FORK_DEATHSIG_SIGINT))
        sigfillset(&blocked);
    else if (flags & FORK_WAIT) {
        sigemptyset(&blocked);
        sigaddset(&blocked, SIGCHLD);
    } else
        return 0;
    return sigprocmask(SIG_BLOCK, &blocked, ret_old) < 0 ? -errno : 1;
}

// While the caller waits for its child it may be interrupted by everything but the child's end.
static int wait_for_forked(const char *name, pid_t pid, ForkFlags flags, const sigset_t *old_mask) {
    // FORK_WAIT makes block_signals() store the old mask in either branch, so it is valid here.
    // SIGCHLD stays blocked, or a handler of the caller could collect the child first;
    // safe_fork_full() restores the mask afterwards.
    sigset_t mask = *old_mask;
    sigaddset(&mask, SIGCHLD);
    (void) sigprocmask(SIG_SETMASK, &mask, nullptr);
    const int status = TRY(wait_for_terminate_and_check(name, pid, flag_if(flags & FORK_LOG, WAIT_LOG)));
    // Any exit status but 0 becomes -EPROTO, so the caller of safe_fork_full() doesn't learn the
    // number.
    return status == 0 ? 0 : -EPROTO;
}

// The process in between ends at once, so that its child belongs to the next reaper. 1: this is the caller,
// and the work is done; 0: go on, and leave with the given status after the fork.
static int fork_intermediary(const char *name, int level, bool *ret_in_between) {
    const int reaper = is_reaper_process();
    if (reaper < 0)
        return log_full_errno(level, reaper, "Failed to determine if we are a reaper process: %m");
    // With 0 and no process in between, the caller forks the child directly.
    if (reaper)
        return 0; // orphans come back here anyway
    const pid_t pid = fork();
    if (pid < 0)
        return log_full_errno(level, errno, "Failed to fork off '%s': %m", or_none(name));
    if (pid == 0) {
        *ret_in_between = true;
        return 0;
    }
    log_debug("Successfully forked off intermediary '%s' as PID %i.", or_none(name), pid);
    siginfo_t status;
    TRY(wait_for_terminate(pid, &status));
    // The exit status is the only message from the process in between: failure means that the
    // second fork didn't work.
    return status.si_code == CLD_EXITED && status.si_status == EXIT_SUCCESS ? 1 : -EPROTO;
}

int safe_fork_full(const char *name, const int stdio_fds[3], const int except_fds[], size_t n_except_fds,
                   ForkFlags flags, pid_t *ret_pid) {
    // Only the process in between learns the PID of a detached child, and it has no way to pass it
    // on.
    check(!(flags & FORK_DETACH) || !ret_pid);
    check(!(flags & FORK_DETACH) || !(flags & (FORK_WAIT | DEATH_SIGNALS)));
    check(except_fds || n_except_fds == 0);

    const int level = flags & FORK_LOG ? LOG_ERR : LOG_DEBUG;
    const pid_t caller = getpid_cached();
    // Text still in the buffers would be copied by the fork and could be printed twice.
    if (flags & FORK_FLUSH_STDIO) {
        (void) fflush(stdout);
        (void) fflush(stderr);
    }

    sigset_t old_mask;
    const int blocked = block_signals(flags, &old_mask);
    if (blocked < 0)
        return log_full_errno(level, blocked, "Failed to set signal mask: %m");
    // Covers every return of the caller, errors included. old_mask is only read when
    // block_signals() has filled it.
    OnExit unblock([&] {
        if (blocked)
            (void) sigprocmask(SIG_SETMASK, &old_mask, nullptr);
    });

    bool in_between = false;
    if ((flags & FORK_DETACH) && TRY(fork_intermediary(name, level, &in_between)) > 0)
        return 1;

    const pid_t pid = fork_with(flags);
    if (pid < 0) {
        const int r = log_full_errno(level, errno, "Failed to fork off '%s': %m", or_none(name));
        // Returning would run the caller's code a second time, in a copy of it. _exit() also
        // leaves exit handlers and inherited buffers alone.
        if (in_between)
            _exit(EXIT_FAILURE);
        return r;
    }
    if (pid > 0) {
        if (in_between)
            _exit(EXIT_SUCCESS);
        log_debug("Successfully forked off '%s' as PID %i.", or_none(name), pid);
        // If the child fails, this returns before ret_pid is set. If it succeeds, the PID stored
        // below belongs to a child already collected.
        if (flags & FORK_WAIT)
            TRY(wait_for_forked(name, pid, flags, &old_mask));
        if (ret_pid)
            *ret_pid = pid;
        return 1;
    }

    // The child has its own way in restore_signals(). Left active, this would put the caller's
    // mask back on return and undo FORK_RESET_SIGNALS.
    unblock.dismiss();
    if (set_up_child({.name = name,
                      .stdio_fds = stdio_fds,
                      .except_fds = except_fds,
                      .n_except_fds = n_except_fds,
                      .flags = flags,
                      .level = level,
                      .parent = caller,
                      .restored_mask = blocked ? &old_mask : nullptr}) < 0)
        _exit(EXIT_FAILURE);
    if (ret_pid)
        *ret_pid = getpid_cached();
    return 0;
}

bool is_running_child(pid_t pid) {
    // Has to start as zeros: WNOHANG succeeds also when nothing has ended, and then the PID stays
    // 0. WNOWAIT leaves an ended child for a later wait. For a process that isn't a child waitid()
    // fails, which gives false.
    siginfo_t ended = {};
    return pid > 0 && waitid(P_PID, static_cast<id_t>(pid), &ended, WEXITED | WNOHANG | WNOWAIT) >= 0 &&
           ended.si_pid == 0;
}

int wait_for_terminate(pid_t pid, siginfo_t *ret) {
    check(pid >= 1);
    siginfo_t status;
    do
        status = {};
    while (waitid(P_PID, static_cast<id_t>(pid), &status, WEXITED) < 0 && errno == EINTR);
    // The status is cleared before each try, so a PID of 0 means that the last waitid() failed,
    // and errno is still its own. How the child ended doesn't matter here; that is for the caller
    // to judge.
    if (status.si_pid == 0)
        return -errno;
    if (ret)
        *ret = status;
    return 0;
}

// Returns the exit status itself, so 3 for a child that exits with 3, and a negative error when it
// was killed or can't be waited for. Callers that want success have to compare with 0, not just
// look for negative values.
int wait_for_terminate_and_check(const char *name, pid_t pid, WaitFlags flags) {
    check(pid > 1);
    OwnedString comm;
    // The name has to be fetched before the wait, which removes the last trace of the process.
    if (!name) {
        const int r = pid_get_comm(pid, Out(comm));
        if (r < 0)
            log_debug_errno(r, "Failed to acquire process name of %i, ignoring: %m", pid);
        name = or_none(comm.get());
    }
    const int level = flags & WAIT_LOG_ABNORMAL ? LOG_ERR : LOG_DEBUG;

    siginfo_t status;
    const int r = wait_for_terminate(pid, &status);
    if (r < 0)
        return log_full_errno(level, r, "Failed to wait for %s: %m", name);

    switch (status.si_code) {
    case CLD_EXITED:
        if (status.si_status != EXIT_SUCCESS)
            log_full(flags & WAIT_LOG_NON_ZERO_EXIT_STATUS ? LOG_ERR : LOG_DEBUG,
                     "%s failed with exit status %i.", name, status.si_status);
        else
            log_debug("%s succeeded.", name);
        return status.si_status;
    case CLD_KILLED:
    case CLD_DUMPED:
        log_full(level, "%s terminated by signal %s.", name, signal_to_string(status.si_status));
        return -EPROTO;
    default:
        log_full(level, "%s failed due to unknown reason.", name);
        return -EPROTO;
    }
}

// The caller has to have SIGCHLD blocked, or the signal is delivered or dropped instead of waking
// sigtimedwait(). The child is collected on success and on -EPROTO, but after -ETIMEDOUT it is
// still there.
int wait_for_terminate_with_timeout(pid_t pid, usec_t timeout) {
    sigset_t child_signal;
    sigemptyset(&child_signal);
    sigaddset(&child_signal, SIGCHLD);
    // A fixed end keeps other children from stretching the wait: with 5 s to go and a foreign
    // SIGCHLD after 2 s, the next round waits 3 s.
    const usec_t deadline = usec_add(now(CLOCK_MONOTONIC), timeout);

    for (;;) {
        // Also when the time is over, the child gets one last look.
        struct timespec left;
        timespec_store(&left, usec_sub(deadline, now(CLOCK_MONOTONIC)));
        const int signal = sigtimedwait(&child_signal, nullptr, deadline == USEC_INFINITY ? nullptr : &left);
        const int error = signal < 0 ? errno : 0;

        siginfo_t status = {};
        // The signal may have come from another child, and several can merge into one, so only
        // this tells whether the right one has ended.
        if (waitid(P_PID, static_cast<id_t>(pid), &status, WEXITED | WNOHANG) < 0)
            return -errno;
        if (status.si_pid == pid)
            return status.si_code == CLD_EXITED && status.si_status == EXIT_SUCCESS ? 0 : -EPROTO;
        if (error == EAGAIN)
            return -ETIMEDOUT;
        if (error != 0 && error != EINTR)
            return -error;
    }
}

int kill_and_sigcont(pid_t pid, int signal) {
    if (kill(pid, signal) < 0)
        return -errno;
    // A stopped process wouldn't see the signal.
    if (signal != SIGKILL && signal != SIGCONT)
        (void) kill(pid, SIGCONT);
    return 0;
}

int sigkill_wait(pid_t pid) {
    // kill() takes 0 and negative numbers for whole groups or everything, and 1 is the init
    // process.
    check(pid > 1);
    (void) kill(pid, SIGKILL);
    return wait_for_terminate(pid, nullptr);
}

int sigterm_wait(pid_t pid) {
    check(pid > 1);
    (void) kill_and_sigcont(pid, SIGTERM);
    // Without a time limit: a child that takes its time with SIGTERM, or ignores it, holds up the
    // caller as long.
    return wait_for_terminate(pid, nullptr);
}

void sigkill_nowait(pid_t pid) {
    // The child stays a zombie until somebody waits for it.
    check(pid > 1);
    (void) kill(pid, SIGKILL);
}

void sigkill_waitp(pid_t *pid) {
    if (!pid || *pid <= 1)
        return;
    // Kept, so that cleaning up doesn't replace an error that the caller is about to report. PIDs
    // up to 1 count as no child.
    const int saved_errno = errno;
    (void) sigkill_wait(*pid);
    errno = saved_errno;
}

void sigkill_nowaitp(pid_t *pid) {
    if (!pid || *pid <= 1)
        return;
    const int saved_errno = errno;
    sigkill_nowait(*pid);
    errno = saved_errno;
}

int posix_spawn_wrapper(const char *path, char *const *argv, char *const *envp, pid_t *ret_pid) {
    check(path && argv && ret_pid);
    sigset_t all;
    sigfillset(&all);
    posix_spawnattr_t attributes;
    int r = posix_spawnattr_init(&attributes);
    // These functions return a positive error number and don't use errno, hence the changed sign;
    // 0 stays 0.
    if (r != 0)
        return -r;
    const OnExit destroy([&] { (void) posix_spawnattr_destroy(&attributes); });

    // The program finds every signal blocked and opens up when its own handlers stand.
    r = posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    if (r == 0)
        r = posix_spawnattr_setsigmask(&attributes, &all);
    if (r == 0)
        r = posix_spawn(ret_pid, path, nullptr, &attributes, argv, envp);
    return -r;
}

// Address sanitizers mark what lies beside such a piece, and the child's frames may reach that far.
__attribute__((no_sanitize_address)) pid_t clone_with_nested_stack(int (*function)(void *), int flags,
                                                                   void *userdata) {
    check(function);
    // The child works on a copy of this memory; with these flags it would share it.
    check(!(flags &
            (CLONE_VM | CLONE_PARENT_SETTID | CLONE_CHILD_SETTID | CLONE_CHILD_CLEARTID | CLONE_SETTLS)));
    const size_t page = page_size();
    // A page of distance below the frames in use, and one more for the alignment of the top.
    char *stack = static_cast<char *>(alloca(3 * page)) + page;
    // Rounds up to a full page: with pages of 0x1000, an address ending in 0x234 gets 0xdcc added,
    // and an aligned one nothing. The stack grows down from there, away from the frames in use.
    stack += -reinterpret_cast<uintptr_t>(stack) & (page - 1);
    // The child runs only the function, whose result becomes its exit status; it never returns
    // from here as it would after fork().
    const pid_t pid = clone(function, stack, flags, userdata);
    return pid < 0 ? -errno : pid;
}

void freeze(void) {
    log_close();
    (void) close_all_fds_without_malloc(nullptr, 0);
    siginfo_t status;
    // Collects children as they end and stops when waitid() fails with something other than EINTR,
    // normally because none are left.
    while (waitid(P_ALL, 0, &status, WEXITED) >= 0 || errno == EINTR)
        ;
    // pause() returns after each signal that a handler took, so once isn't enough.
    for (;;)
        (void) pause();
}

void valgrind_summary_hack(void) {
    if (getpid_cached() != 1 || !RUNNING_ON_VALGRIND)
        return;
    // Process 1 never exits, but a copy of it can, and prints what was found so far.
    const pid_t pid = static_cast<pid_t>(syscall(SYS_clone, SIGCHLD, nullptr, nullptr, nullptr, nullptr));
    if (pid < 0)
        log_struct_errno(log_emergency_level(), errno, "MESSAGE_ID=d18e0339efb24a068d9c1060221048c2",
                         LOG_MESSAGE("Failed to fork off valgrind helper: %m"));
    else if (pid == 0) {
        // Otherwise the copy would still take itself for process 1.
        reset_cached_pid();
        // Unlike _exit(), this is the regular way out, with exit handlers and flushed buffers.
        exit(EXIT_SUCCESS);
    } else {
        log_info("Spawned valgrind helper as PID %i.", pid);
        (void) wait_for_terminate(pid, nullptr);
    }
}
