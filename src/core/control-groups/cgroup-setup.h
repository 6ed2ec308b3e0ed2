#pragma once
// The manager's place among the control groups, and finding the unit of a group or process.
#include "basic/process/process-reference.h"
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_setup_cgroup(Manager *m);
int manager_watch_groups(Manager *m); // so that the kernel tells of their changes
void manager_shutdown_cgroup(Manager *m, bool delete_subtree);
Unit *manager_get_unit_by_cgroup(Manager *m, const char *cgroup);
Unit *manager_get_unit_by_pidref_cgroup(Manager *m, const PidRef *pid);
Unit *manager_get_unit_by_pidref_watching(Manager *m, const PidRef *pid);
Unit *manager_get_unit_by_pidref(Manager *m, const PidRef *pid);
Unit *manager_get_unit_by_pid(Manager *m, pid_t pid);
CV_API_END
