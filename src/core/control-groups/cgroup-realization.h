#pragma once
// Bringing the kernel's control groups in line with the units.
#include "core/manager/manager.h"

CV_API_BEGIN
int unit_realize_cgroup(Unit *u);
int unit_take_over_processes(Unit *u, const char *group); // 1: there were any
void unit_add_to_cgroup_realize_queue(Unit *u);
void unit_remove_from_cgroup_realize_queue(Unit *u);
void unit_add_family_to_cgroup_realize_queue(Unit *slice);
unsigned manager_dispatch_cgroup_realize_queue(Manager *m);
void unit_invalidate_cgroup(Unit *u, CGroupMask mask);
void unit_invalidate_cgroup_bpf(Unit *u);
void manager_invalidate_startup_units(Manager *m);
void unit_modify_nft_set(Unit *u, bool add);
CV_API_END
