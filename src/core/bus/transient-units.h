#pragma once
// Settings of units that clients make or change over the bus. All of a request are checked before the first
// one takes effect.
#include "core/units/transient-files.h"
#include "libcorvane/cv-bus/cv-bus.h"

CV_API_BEGIN
// Reads an array of names and values: the number of those that were set. Without a place to write to, they
// are only checked.
int bus_unit_set_properties(Unit *u, cv_bus_message *message, UnitWriteFlags flags, bool commit,
                            cv_bus_error *error);
int bus_unit_method_set_properties(cv_bus_message *message, void *unit, cv_bus_error *error);
CV_API_END
