#pragma once
// Programs that somebody else pinned in the kernel's file system, attached to a unit's control group.
#include "core/units/unit.h"

CV_API_BEGIN
int bpf_foreign_install(Unit *u);
bool cgroup_bpf_supported();
CV_API_END
