#pragma once
// The one life of everything that the kernel runs for a unit's control group: new programs are attached
// before old ones go, old ones stay when that fails, and what nobody asks for any more is taken off.
#include "core/units/unit.h"

CV_API_BEGIN
// Brings these kinds (CGROUP_MASK_BPF) in line with the settings.
void unit_install_bpf(Unit *u, CGroupMask kinds);
void unit_remove_bpf(Unit *u, CGroupMask kinds);
void unit_release_bpf(Unit *u); // and the counters, which outlive the group

// Hands everything on to the next manager program.
void unit_serialize_bpf(Unit *u, FILE *f, FDSet *fds);
void unit_take_back_bpf(Unit *u); // when there won't be one after all
int unit_deserialize_bpf(Unit *u, const char *key, const char *value, FDSet *fds); // 1: it was one of these
CV_API_END
