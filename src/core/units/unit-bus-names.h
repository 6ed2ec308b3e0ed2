#pragma once
// Following the owner of the bus name that a unit waits for.
#include "core/units/unit.h"

CV_API_BEGIN
int unit_watch_bus_name(Unit *u, const char *name);
void unit_unwatch_bus_name(Unit *u, const char *name);
int unit_install_bus_match(Unit *u, cv_bus *bus, const char *name);
CV_API_END
