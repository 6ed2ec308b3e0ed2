#pragma once
// A unit as an object on the bus: its methods, which the manager's methods of the same names call, too, and
// the clients that hold it.
#include "core/bus/unit-signals.h"
#include "core/units/unit.h"
#include "libcorvane/cv-bus/cv-bus.h"

CV_API_BEGIN
// Whether the sender may do something to the unit. 1: allowed, 0: polkit was asked, and the handler is called
// again with its answer. "$(unit)" in the text stands for the unit.
int bus_verify_manage_units_async_full(Unit *u, const char *verb, int capability, const char *polkit_message,
                                       bool interactive, cv_bus_message *call, cv_bus_error *error);
int bus_unit_track_remove_sender(Unit *u, cv_bus_message *m); // -EUNATCH: nobody holds it

int bus_unit_method_kill(cv_bus_message *message, void *unit, cv_bus_error *error); // also with a value
int bus_unit_method_reset_failed(cv_bus_message *message, void *unit, cv_bus_error *error);
int bus_unit_method_ref(cv_bus_message *message, void *unit, cv_bus_error *error);
int bus_unit_method_unref(cv_bus_message *message, void *unit, cv_bus_error *error);
int bus_unit_method_clean(cv_bus_message *message, void *unit, cv_bus_error *error);
int bus_unit_method_freeze(cv_bus_message *message, void *unit, cv_bus_error *error);
int bus_unit_method_thaw(cv_bus_message *message, void *unit, cv_bus_error *error);
int bus_unit_method_get_processes(cv_bus_message *message, void *unit, cv_bus_error *error);
int bus_unit_method_attach_processes(cv_bus_message *message, void *unit, cv_bus_error *error);
CV_API_END
