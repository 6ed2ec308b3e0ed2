#pragma once
// The state of a unit, and what follows when it changes.
#include "core/units/unit.h"

CV_API_BEGIN
UnitActiveState unit_active_state(Unit *u);
const char *unit_sub_state_to_string(Unit *u);
void unit_notify(Unit *u, UnitActiveState old_state, UnitActiveState new_state, bool reload_success);
void unit_trigger_notify(Unit *u);
int unit_get_following_set(Unit *u, Set **ret);
Unit *unit_following(Unit *u);
bool unit_will_restart(Unit *u);
bool unit_will_restart_default(Unit *u);
void unit_reset_failed(Unit *u);
CV_API_END
