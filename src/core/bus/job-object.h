#pragma once
// A job as an object on the bus. The handlers also serve the manager's methods on jobs.
#include "core/jobs/job.h"
#include "libcorvane/cv-bus/cv-bus.h"

CV_API_BEGIN
int bus_job_method_cancel(cv_bus_message *call, void *job, cv_bus_error *error);
// Those after the job when the method's name says "After", else those before it.
int bus_job_method_get_waiting_jobs(cv_bus_message *call, void *job, cv_bus_error *error);
CV_API_END

// "(usssoo)": number, unit, type, state and the paths of both.
int bus_append_job(cv_bus_message *reply, const Job *j);
