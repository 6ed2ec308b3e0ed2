#pragma once
// Freezing and thawing a unit's processes, and removing what a unit keeps on disk.
#include "core/execution/execution-records.h"
#include "core/units/unit.h"

CV_API_BEGIN
FreezerState unit_freezer_state(Unit *u);
int unit_freezer_state_kernel(Unit *u, FreezerState *ret);
// 1: it is under way, 0: nothing to do.
int unit_freeze(Unit *u);
int unit_thaw(Unit *u);
void unit_frozen(Unit *u);
void unit_thawed(Unit *u);
void unit_forget_freezer(Unit *u); // its group is gone
int unit_freeze_vtable_common(Unit *u);
int unit_thaw_vtable_common(Unit *u);
bool unit_can_freeze(Unit *u);

int unit_clean(Unit *u, ExecCleanMask mask);
int unit_can_clean(Unit *u, ExecCleanMask *ret);
CV_API_END
