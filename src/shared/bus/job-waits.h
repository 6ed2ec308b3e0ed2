#pragma once
// Waits until jobs of the service manager are done, and tells the user about those that failed. The waiter is
// made before the jobs are queued: they may be over before the manager's reply is read.
#include "libcorvane/cv-bus/cv-bus.h"

struct BusWaitForJobs;

CV_API_BEGIN
int bus_wait_for_jobs_new(cv_bus *bus, BusWaitForJobs **ret);
BusWaitForJobs *bus_wait_for_jobs_free(BusWaitForJobs *d);
int bus_wait_for_jobs_add(BusWaitForJobs *d, const char *path);
// 0 when all of them succeeded, else the first error. The extra arguments belong to the commands that
// messages recommend: "--user".
int bus_wait_for_jobs(BusWaitForJobs *d, bool quiet, const char *const *extra_args);
int bus_wait_for_jobs_one(BusWaitForJobs *d, const char *path, bool quiet, const char *const *extra_args);
CV_API_END

using OwnedJobWaits = Owned<BusWaitForJobs, bus_wait_for_jobs_free>;
