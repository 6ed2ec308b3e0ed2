#pragma once
// Work on units that waits until the event at hand is done. Every function does nothing for a unit that is
// queued already or has no need of the queue.
#include "core/units/unit.h"

CV_API_BEGIN
void unit_add_to_load_queue(Unit *u);
void unit_add_to_dbus_queue(Unit *u);
void unit_add_to_cleanup_queue(Unit *u);
void unit_add_to_gc_queue(Unit *u);
void unit_add_to_target_deps_queue(Unit *u);
void unit_submit_to_stop_when_unneeded_queue(Unit *u);
void unit_submit_to_start_when_upheld_queue(Unit *u);
void unit_submit_to_stop_when_bound_queue(Unit *u);
void unit_submit_to_release_resources_queue(Unit *u);
void unit_submit_to_trigger_notify_queue(Unit *u); // tells the units that trigger it

bool unit_may_gc(Unit *u);
void unit_release_resources(Unit *u);
Unit *unit_free(Unit *u);
CV_API_END

using OwnedUnit = Owned<Unit, unit_free>;
