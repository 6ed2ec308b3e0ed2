#pragma once
// Starting child processes, waiting for them and ending them.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <signal.h>
#include <stddef.h>
#include <sys/types.h>

enum ForkFlags : unsigned {
    FORK_RESET_SIGNALS = 1u << 0,    // default handlers, nothing blocked
    FORK_CLOSE_ALL_FDS = 1u << 1,    // but those listed
    FORK_DEATHSIG_SIGTERM = 1u << 2, // the child gets this signal when its parent dies; the first named wins
    FORK_DEATHSIG_SIGINT = 1u << 3,
    FORK_DEATHSIG_SIGKILL = 1u << 4,
    FORK_REARRANGE_STDIO = 1u << 5, // the three given descriptors, or /dev/null
    FORK_REOPEN_LOG = 1u << 6,
    FORK_LOG = 1u << 7,  // failures are errors, not debug messages
    FORK_WAIT = 1u << 8, // a child that ends badly is a failure
    FORK_NEW_MOUNTNS = 1u << 9,
    FORK_MOUNTNS_SLAVE = 1u << 10,
    FORK_PRIVATE_TMP = 1u << 11,
    FORK_RLIMIT_NOFILE_SAFE = 1u << 12,
    FORK_STDOUT_TO_STDERR = 1u << 13, // only without FORK_REARRANGE_STDIO
    FORK_FLUSH_STDIO = 1u << 14,
    FORK_NEW_USERNS = 1u << 15,
    FORK_CLOEXEC_OFF = 1u << 16, // on the listed descriptors
    FORK_KEEP_NOTIFY_SOCKET = 1u << 17,
    FORK_DETACH = 1u << 18, // the child belongs to the next reaper, not to the caller
};
CV_FLAGS(ForkFlags);

enum WaitFlags : unsigned {
    WAIT_LOG_ABNORMAL = 1u << 0,
    WAIT_LOG_NON_ZERO_EXIT_STATUS = 1u << 1,
    WAIT_LOG = WAIT_LOG_ABNORMAL | WAIT_LOG_NON_ZERO_EXIT_STATUS,
};
CV_FLAGS(WaitFlags);

CV_API_BEGIN
// 0 in the child, 1 in the parent, negative in the parent when no child runs.
int safe_fork_full(const char *name, const int stdio_fds[3], const int except_fds[], size_t n_except_fds,
                   ForkFlags flags, pid_t *ret_pid);
int posix_spawn_wrapper(const char *path, char *const *argv, char *const *envp, pid_t *ret_pid);
// Runs the function in a copy of the caller's memory, on a piece of the caller's stack.
pid_t clone_with_nested_stack(int (*function)(void *), int flags, void *userdata);

bool is_running_child(pid_t pid); // of the caller
int wait_for_terminate(pid_t pid, siginfo_t *ret);
// The exit status, or negative when the child was killed or can't be waited for.
int wait_for_terminate_and_check(const char *name, pid_t pid, WaitFlags flags);
// The caller blocks SIGCHLD before it makes the child.
int wait_for_terminate_with_timeout(pid_t pid, usec_t timeout);

int sigkill_wait(pid_t pid);
void sigkill_waitp(pid_t *pid);
void sigkill_nowait(pid_t pid);
void sigkill_nowaitp(pid_t *pid);
int sigterm_wait(pid_t pid);
int kill_and_sigcont(pid_t pid, int signal);

// Keeps the process around for ever, without descriptors or children.
[[noreturn]] void freeze(void);
void valgrind_summary_hack(void);
CV_API_END

inline int safe_fork(const char *name, ForkFlags flags, pid_t *ret_pid) {
    return safe_fork_full(name, nullptr, nullptr, 0, flags, ret_pid);
}
