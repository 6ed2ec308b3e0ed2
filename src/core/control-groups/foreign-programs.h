#pragma once
// Programs that somebody else pinned in the kernel's file system, attached to a unit's control group.
#include "core/units/unit.h"
#include "shared/confinement/bpf-programs.h"

CV_API_BEGIN
int bpf_foreign_install(Unit *u);
bool cgroup_bpf_supported();
CV_API_END

// Adds a loaded program that is to be attached in this way. 0: it is there already.
int add_pinned_program(Set **loaded, int attach_type, OwnedBPFProgram program);
// The loaded programs take the installed ones' place, unless one of them can't be attached: then, or when
// some are missing, the installed ones stay too.
int replace_pinned_programs(const char *group, Set **loaded, Set **installed, bool some_missing);
