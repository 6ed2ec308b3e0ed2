#include "basic/system/resource-limits.h"

#include "basic/log/log.h"
#include "basic/process/descriptor-sweep.h"

#include <sys/resource.h>
#include <sys/select.h>

int rlimit_nofile_safe(void) {
    struct rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) < 0)
        return log_debug_errno(errno, "Failed to query RLIMIT_NOFILE: %m");
    if (limit.rlim_cur <= FD_SETSIZE)
        return 0;
    const rlim_t highest = static_cast<rlim_t>(read_nr_open());
    if (limit.rlim_max > highest)
        limit.rlim_max = highest;
    limit.rlim_cur = limit.rlim_max < FD_SETSIZE ? limit.rlim_max : FD_SETSIZE;
    if (setrlimit(RLIMIT_NOFILE, &limit) < 0)
        return log_debug_errno(errno, "Failed to lower RLIMIT_NOFILE's soft limit to %lu: %m",
                               limit.rlim_cur);
    return 1;
}
