#pragma once
// Dependencies and settings that follow from what a unit is and uses, without being written in its file.
#include "core/units/unit-dependencies.h"

CV_API_BEGIN
int unit_require_mounts_for(Unit *u, const char *path, UnitDependencyMask mask);
void unit_forget_mounts(Unit *u); // as it goes
int unit_add_exec_dependencies(Unit *u, ExecContext *c);
// 1: the slice was set, 0: it was the unit's slice before.
int unit_set_slice(Unit *u, Unit *slice);
int unit_set_default_slice(Unit *u);
const char *unit_slice_name(Unit *u);
int unit_add_default_target_dependency(Unit *u, Unit *target);
int unit_add_node_dependency(Unit *u, const char *what, UnitDependency dependency, UnitDependencyMask mask);
int unit_add_blockdev_dependency(Unit *u, const char *what, UnitDependencyMask mask);
int unit_patch_contexts(Unit *u);

// The units that need the file systems below a path.
Set *manager_get_units_requiring_mounts_for(Manager *m, const char *path);
CV_API_END

// What every loaded unit gets: its slice, the mounts for its paths and whoever watches over its memory.
int add_dependencies_of_loaded(Unit *u);
