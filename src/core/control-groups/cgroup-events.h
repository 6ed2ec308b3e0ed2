#pragma once
// News from the kernel about control groups: they became empty, froze, thawed or ran out of memory.
#include "core/manager/manager.h"

CV_API_BEGIN
int unit_watch_cgroup(Unit *u);
int unit_watch_cgroup_memory(Unit *u);
int on_cgroup_inotify_event(cv_event_source *s, int fd, uint32_t revents, void *manager);
void unit_check_cgroup_events(Unit *u);
void unit_add_to_cgroup_oom_queue(Unit *u);
int on_cgroup_oom_event(cv_event_source *s, void *manager);
int unit_check_oom(Unit *u);
int unit_check_zelmd_kill(Unit *u);
void unit_cgroup_catchup(Unit *u);
CV_API_END
