#pragma once
// What bus clients learn of units that come, change and go.
#include "core/units/unit.h"

CV_API_BEGIN
void bus_unit_send_change_signal(Unit *u);
void bus_unit_send_pending_change_signal(Unit *u, bool including_new);
void bus_unit_send_removed_signal(Unit *u);

int bus_unit_validate_load_state(Unit *u, cv_bus_error *error);
int bus_unit_track_add_name(Unit *u, const char *name);
int bus_unit_track_add_sender(Unit *u, cv_bus_message *m);
int bus_unit_send_pending_freezer_message(Unit *u, bool cancelled);
CV_API_END
