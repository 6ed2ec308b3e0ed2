#include "programs/executor/process-attributes.h"

#include "basic/files/file-writing.h"
#include "basic/log/log.h"
#include "basic/process/io-priority.h"
#include "basic/process/process-facts.h"
#include "basic/system/resource-limits.h"
#include "fundamental/error-classes.h"

#include <sched.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#ifndef PR_SET_MEMORY_MERGE
#define PR_SET_MEMORY_MERGE 67
#endif

static int set_scheduler(const ExecContext &x) {
    const sched_param parameters = {.sched_priority = x.cpu_sched_priority};
    return checked(sched_setscheduler(
        0, x.cpu_sched_policy | (x.cpu_sched_reset_on_fork ? SCHED_RESET_ON_FORK : 0), &parameters));
}

static int set_processors(const ExecContext &x) {
    CPUSet of_nodes = {};
    if (x.cpu_affinity_from_numa)
        TRY(numa_to_cpu_set(&x.numa_policy, &of_nodes));
    const CPUSet &set = x.cpu_affinity_from_numa ? of_nodes : x.cpu_affinity;
    const int r = set.set ? checked(sched_setaffinity(0, set.allocated, set.set)) : 0;
    cpu_set_reset(&of_nodes);
    return r;
}

void set_process_attributes(const StartedCommand &c) {
    const ExecContext &x = c.context;
    if (x.oom_score_adjust_set)
        (void) WISH(LOG_DEBUG, "OOM_ADJUST", set_oom_score_adjust(x.oom_score_adjust),
                    "OOM setting of its own");
    if (x.coredump_filter_set)
        NEED("LIMITS",
             write_string_filef("/proc/self/coredump_filter", WRITE_STRING_FILE_UNBUFFERED, "0x%lx",
                                x.coredump_filter),
             "Failed to adjust coredump_filter: %m");
    if (x.nice_set)
        NEED("NICE", setpriority_closest(x.nice), "Failed to set the nice level: %m");
    if (x.cpu_sched_set)
        (void) WISH(LOG_WARNING, "SETSCHEDULER", set_scheduler(x), "CPU scheduling of its own");
    NEED("CPUAFFINITY", set_processors(x), "Failed to set up CPU affinity: %m");
    if (numa_policy_is_valid(&x.numa_policy))
        (void) WISH(LOG_WARNING, "NUMA_POLICY", apply_numa_policy(&x.numa_policy), "NUMA memory policy");
    if (x.ioprio_set)
        (void) WISH(LOG_WARNING, "IOPRIO",
                    checked(syscall(SYS_ioprio_set, IO_PRIORITY_OF_PROCESS, 0, x.ioprio)),
                    "IO scheduling priority");
    if (x.timer_slack_nsec != UINT64_MAX)
        NEED("TIMERSLACK", checked(prctl(PR_SET_TIMERSLACK, x.timer_slack_nsec)),
             "Failed to set up timer slack: %m");
    if (x.personality != PERSONALITY_INVALID)
        NEED("PERSONALITY", safe_personality(x.personality), "Failed to set up execution domain: %m");
    if (x.memory_ksm >= 0)
        NEED("KSM", checked(prctl(PR_SET_MEMORY_MERGE, x.memory_ksm, 0, 0, 0)),
             "Failed to turn the merging of equal memory pages %s: %m", x.memory_ksm ? "on" : "off");
}

// The kernel lets nobody raise a hard limit from within a user namespace or as another user.
void allow_resource_limits(const StartedCommand &c) {
    for (int resource = 0; resource < RLIMIT_NLIMITS; resource++) {
        struct rlimit now;
        const struct rlimit *const wanted = c.context.rlimit[resource];
        if (!wanted || getrlimit(static_cast<__rlimit_resource>(resource), &now) < 0 ||
            wanted->rlim_max <= now.rlim_max)
            continue;
        now.rlim_max = wanted->rlim_max;
        (void) setrlimit(static_cast<__rlimit_resource>(resource), &now); // or what comes closest later
    }
}

void set_resource_limits(const StartedCommand &c) {
    int failed = -1;
    NEED("LIMITS", setrlimit_closest_all(c.context.rlimit, &failed),
         "Failed to adjust resource limit RLIMIT_%s: %m", rlimit_to_string(failed));
}
