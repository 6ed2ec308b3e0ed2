#pragma once
// The processes in a unit's control group, and the group's removal once there are none.
#include "basic/process/process-reference.h"
#include "core/manager/manager.h"

CV_API_BEGIN
int unit_attach_pids_to_cgroup(Unit *u, Set *pids, const char *suffix_path);
int unit_search_main_pid(Unit *u, PidRef *ret);
int unit_watch_all_pids(Unit *u);
int unit_synthesize_cgroup_empty_event(Unit *u);
void unit_add_to_cgroup_empty_queue(Unit *u);
void unit_remove_from_cgroup_empty_queue(Unit *u);
int manager_notify_cgroup_empty(Manager *m, const char *path);
int on_cgroup_empty_event(cv_event_source *s, void *manager);

void unit_release_cgroup(Unit *u);
bool unit_maybe_release_cgroup(Unit *u);
void unit_prune_cgroup(Unit *u);
CV_API_END
