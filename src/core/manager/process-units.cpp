/*
 * Looks up which units a process concerns: by control group and in both watch tables.
 */
#include "core/manager/process-units.h"

#include "basic/log/log.h"
#include "core/control-groups/cgroup-setup.h"

ProcessUnits::ProcessUnits(Manager *m, pid_t pid) {
    const PidRef process = {.pid = pid};
    by_group_ = manager_get_unit_by_pidref_cgroup(m, &process);
    first_watching_ = hashmap_get<Unit>(m->watch_pids, &process);
    if (Unit **more = hashmap_get<Unit *>(m->watch_pids_more, &process)) {
        size_t count = 0;
        while (more[count])
            count++;
        // One more than count, to copy the closing NULL at which each() stops.
        others_.reset(static_cast<Unit **>(memdup(more, (count + 1) * sizeof *more)));
        if (!others_)
            (void) log_oom();
    }
}
