#pragma once
// Waits until units of the service manager are in the state that a tool needs: idle, stopped, or out of
// maintenance. The manager keeps them loaded meanwhile.
#include "fundamental/flags.h"
#include "libcorvane/cv-bus/cv-bus.h"

struct BusWaitForUnits;

enum BusWaitForUnitsState { BUS_WAIT_SUCCESS, BUS_WAIT_FAILURE, BUS_WAIT_RUNNING };

enum BusWaitForUnitsFlags : unsigned {
    BUS_WAIT_FOR_MAINTENANCE_END = 1u << 0,
    BUS_WAIT_FOR_INACTIVE = 1u << 1,
    BUS_WAIT_NO_JOB = 1u << 2,
    BUS_WAIT_REFFED = 1u << 3, // the caller has called Ref(); we call Unref()
};
CV_FLAGS(BusWaitForUnitsFlags);

typedef void (*bus_wait_for_units_ready_callback)(BusWaitForUnits *d, BusWaitForUnitsState state,
                                                  void *userdata);
// Not good: the unit can't be watched any more.
typedef void (*bus_wait_for_units_unit_callback)(BusWaitForUnits *d, const char *unit_path, bool good,
                                                 void *userdata);

CV_API_BEGIN
int bus_wait_for_units_new(cv_bus *bus, BusWaitForUnits **ret);
BusWaitForUnits *bus_wait_for_units_free(BusWaitForUnits *d);
// Called when no unit is left. After a lost connection the state means nothing.
void bus_wait_for_units_set_ready_callback(BusWaitForUnits *d, bus_wait_for_units_ready_callback callback,
                                           void *userdata);
int bus_wait_for_units_add_unit(BusWaitForUnits *d, const char *unit, BusWaitForUnitsFlags flags,
                                bus_wait_for_units_unit_callback callback, void *userdata);
int bus_wait_for_units_run(BusWaitForUnits *d); // a state, or negative
BusWaitForUnitsState bus_wait_for_units_state(BusWaitForUnits *d);
CV_API_END

using OwnedUnitWaits = Owned<BusWaitForUnits, bus_wait_for_units_free>;
