#pragma once
// The state of a unit, and what follows when it changes.
#include "core/units/unit.h"
#include "libcorvane/cv-event/event-loop.h"

CV_API_BEGIN
UnitActiveState unit_active_state(Unit *u);
const char *unit_sub_state_to_string(Unit *u);
void unit_notify(Unit *u, UnitActiveState old_state, UnitActiveState new_state, bool reload_success);
void unit_start_on_failure(Unit *u, const char *dependency_name, UnitDependencyAtom atom, JobMode job_mode);
void unit_trigger_notify(Unit *u);
// Of what the unit's state means for itself and for units that follow it.
void unit_queue_checks(Unit *u, UnitActiveState state);

bool unit_active_or_pending(Unit *u);
bool unit_inactive_or_pending(Unit *u);
bool unit_stop_pending(Unit *u);
bool unit_will_restart(Unit *u);
bool unit_will_restart_default(Unit *u);
bool unit_is_unneeded(Unit *u);
bool unit_is_upheld_by_active(Unit *u, Unit **ret_culprit);
bool unit_is_bound_by_inactive(Unit *u, Unit **ret_culprit);
bool unit_needs_console(Unit *u);

Unit *unit_following(Unit *u);
int unit_following_set(Unit *u, Set **ret);
void unit_reset_failed(Unit *u);
void unit_notify_cgroup_oom(Unit *u, bool managed_oom);

// What the console calls the unit; the buffer may own the text.
const char *unit_status_string(Unit *u, char **ret_combined_buffer);
int unit_arm_timer(Unit *u, cv_event_source **source, bool relative, usec_t usec,
                   cv_event_time_handler handler);
CV_API_END

inline bool UNIT_IS_ACTIVE_OR_RELOADING(UnitActiveState s) { return s == UNIT_ACTIVE || s == UNIT_RELOADING; }
inline bool UNIT_IS_INACTIVE_OR_FAILED(UnitActiveState s) { return s == UNIT_INACTIVE || s == UNIT_FAILED; }
