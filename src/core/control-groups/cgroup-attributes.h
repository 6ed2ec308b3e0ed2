#pragma once
// Writes a unit's settings into the files of its control group.
#include "core/manager/manager.h"

CV_API_BEGIN
// Whatever the kernel refuses is logged and left out.
void cgroup_context_apply(Unit *u, CGroupMask apply_mask, ManagerState state);
void unit_set_xattr_graceful(Unit *u, const char *name, const void *data, size_t size);
void unit_remove_xattr_graceful(Unit *u, const char *name);
usec_t cgroup_cpu_adjust_period(usec_t period, usec_t quota, usec_t resolution, usec_t max_period);
CV_API_END
