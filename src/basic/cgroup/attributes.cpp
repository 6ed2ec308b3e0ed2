#include "basic/cgroup/attributes.h"

#include "basic/log/log.h"

#include <unistd.h>

bool cg_ns_supported(void) {
    static thread_local int cached = -1;
    if (cached < 0) {
        cached = access("/proc/self/ns/cgroup", F_OK) >= 0;
        if (!cached && errno != ENOENT)
            log_debug_errno(errno,
                            "Failed to check whether /proc/self/ns/cgroup is available, assuming not: %m");
    }
    return cached;
}
