#include "basic/process/group-start.h"

#include <errno.h>
#include <linux/sched.h>
#include <signal.h>
#include <stdint.h>
#include <sys/syscall.h>
#include <unistd.h>

// The child gets a copy of the caller's memory. If it shared that, whoever ends it because the group is out
// of memory would end the caller, too.
int start_in_group(int group, const char *path, char *const *argv, char *const *envp, pid_t *ret) {
    sigset_t all, before;
    sigfillset(&all);
    clone_args how = {};
    how.flags = CLONE_INTO_CGROUP;
    how.exit_signal = SIGCHLD;
    how.cgroup = static_cast<uint64_t>(group);
    (void) sigprocmask(SIG_SETMASK, &all, &before);
    const long pid = syscall(SYS_clone3, &how, sizeof how);
    if (pid == 0) {
        (void) execve(path, argv, envp);
        _exit(203);
    }
    const int r = pid < 0 ? -errno : 0;
    (void) sigprocmask(SIG_SETMASK, &before, nullptr);
    if (r >= 0)
        *ret = static_cast<pid_t>(pid);
    return r;
}
