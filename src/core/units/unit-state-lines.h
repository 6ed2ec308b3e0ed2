#pragma once
// The state of a unit as lines of text, by which it outlives a reload and a new manager program.
#include "core/units/unit.h"

CV_API_BEGIN
int unit_serialize_state(Unit *u, FILE *f, FDSet *fds, bool switching_root);
int unit_deserialize_state(Unit *u, FILE *f, FDSet *fds);
// What is left of another unit whose name became one of this unit's.
void unit_deserialize_processes(Unit *u, const char *former, FILE *f);
int unit_deserialize_state_skip(FILE *f); // 1: the end of the unit, 0: the end of the file
int serialize_cgroup_mask(FILE *f, const char *key, CGroupMask mask);
CV_API_END
