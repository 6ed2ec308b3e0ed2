#pragma once
// Jobs that clients ask for over the bus.
#include "core/jobs/job.h"
#include "core/units/unit.h"
#include "fundamental/flags.h"

enum BusUnitQueueFlags : unsigned {
    BUS_UNIT_QUEUE_RELOAD_IF_POSSIBLE = 1u << 0, // in place of a restart
    BUS_UNIT_QUEUE_VERBOSE_REPLY = 1u << 1,      // with every job that the request brought about
};
CV_FLAGS(BusUnitQueueFlags);

CV_API_BEGIN
// The bodies of method handlers: they read the rest of the call's arguments.
int bus_unit_method_start_generic(cv_bus_message *call, Unit *u, JobType job_type, bool reload_if_possible,
                                  cv_bus_error *error);
int bus_unit_method_enqueue_job(cv_bus_message *call, void *unit, cv_bus_error *error);

// Answers the call, whose sender may do this.
int bus_unit_queue_job(cv_bus_message *call, Unit *u, JobType type, JobMode mode, BusUnitQueueFlags flags,
                       cv_bus_error *error);
// Appends to a reply of the caller's own.
int bus_unit_queue_job_one(cv_bus_message *call, Unit *u, JobType type, JobMode mode, BusUnitQueueFlags flags,
                           cv_bus_message *reply, cv_bus_error *error);
CV_API_END
