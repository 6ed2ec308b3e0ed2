#pragma once
// What system.conf (or user.conf for the managers of users) sets for the manager and for all units.
#include "core/manager/manager.h"

// Settings that aren't there have their defaults again. What it puts into `units` is the caller's.
void read_manager_settings(Manager *m, UnitDefaults &units, ShowStatus &show_status);
