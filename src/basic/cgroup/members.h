#pragma once
// The processes and child groups of control groups: listing them, telling whether there are any, and killing
// them.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <dirent.h>
#include <stdio.h>
#include <sys/types.h>

struct PidRef;
struct Set;

enum CGroupFlags : int {
    CGROUP_SIGCONT = 1 << 0,     // wake stopped processes, so that they see the signal
    CGROUP_IGNORE_SELF = 1 << 1, // leave the calling process alone
    CGROUP_REMOVE = 1 << 2,      // remove the group afterwards, unless it is busy
};
CV_FLAGS(CGroupFlags);

// Hears of each process just before it is signalled. What it returns becomes the result of the killing.
typedef int (*cg_kill_log_func)(const PidRef *process, int signal, void *userdata);

CV_API_BEGIN
int cg_enumerate_processes(const char *controller, const char *path, FILE **ret);
// 1 with a process, 0 at the end. A process of another PID namespace has no number here: -EIO, and the next
// call goes on.
int cg_read_pid(FILE *f, pid_t *ret);
int cg_read_pidref(FILE *f, PidRef *ret);
int cg_enumerate_subgroups(const char *controller, const char *path, DIR **ret);
// 1 with the next name, 0 at the end.
int cg_read_subgroup(DIR *directory, char **ret);

// 1 also for groups that don't exist.
int cg_is_empty(const char *controller, const char *path);
int cg_is_empty_recursive(const char *controller, const char *path);
int cg_rmdir(const char *controller, const char *path);

// Signal each process of one of the service manager's groups once; those in the set are left out, and the
// others join it. Positive when any was signalled. Without a set and a log function the kernel may kill a
// whole tree at once, and then the result is 0.
int cg_kill(const char *path, int signal, CGroupFlags flags, Set *signalled, cg_kill_log_func log,
            void *userdata);
int cg_kill_recursive(const char *path, int signal, CGroupFlags flags, Set *signalled, cg_kill_log_func log,
                      void *userdata);
int cg_kill_kernel_sigkill(const char *path); // -EOPNOTSUPP where the kernel can't
CV_API_END
