#pragma once
// A unit as an object on the bus.
#include "core/units/unit.h"

CV_API_BEGIN
// Asks polkit whether the caller may do something with the unit. The message tells people what that is; NULL
// for the usual one. 1: allowed, 0: polkit was asked, negative: refused or failed.
int bus_verify_manage_units_async_full(Unit *u, const char *verb, int capability, const char *polkit_message,
                                       bool interactive, cv_bus_message *call, cv_bus_error *error);
CV_API_END
