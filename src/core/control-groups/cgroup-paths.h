/*
 * Picks a unit's group path and works out the controller masks that realization compares with what
 * exists. The target mask says for which controllers the group itself must be there, the enable
 * mask which ones it passes on to its members.
 */
#pragma once
// Where a unit's control group lies and which controllers it needs.
#include "core/units/unit.h"

CV_API_BEGIN
int unit_default_cgroup_path(const Unit *u, char **ret);
int unit_set_cgroup_path(Unit *u, const char *path); // 1: it changed
int unit_pick_cgroup_path(Unit *u);

CGroupMask unit_get_own_mask(Unit *u);
CGroupMask unit_get_delegate_mask(Unit *u);
CGroupMask unit_get_members_mask(Unit *u);
CGroupMask unit_get_siblings_mask(Unit *u);
CGroupMask unit_get_ancestor_disable_mask(Unit *u);
CGroupMask unit_get_enable_mask(Unit *u);
CGroupMask unit_get_target_mask(Unit *u);
void unit_invalidate_cgroup_members_masks(Unit *u);
bool unit_has_mask_realized(Unit *u, CGroupMask target_mask, CGroupMask enable_mask);
// Callers must expect null here.
const char *unit_get_realized_cgroup_path(Unit *u, CGroupMask mask);

bool unit_has_host_root_cgroup(const Unit *u);
bool unit_cgroup_delegate(const Unit *u);
bool unit_has_startup_cgroup_constraints(Unit *u);
CV_API_END
