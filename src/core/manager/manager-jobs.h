#pragma once
// Finding and loading units, and queueing jobs for them.
#include "core/manager/manager.h"

CV_API_BEGIN
Unit *manager_get_unit(Manager *m, const char *name);
Job *manager_get_job(Manager *m, uint32_t id);

// 1: the unit waits in the load queue, 0: there is nothing to load.
int manager_load_unit_prepare(Manager *m, const char *name, const char *path, cv_bus_error *e, Unit **ret);
int manager_load_unit(Manager *m, const char *name, const char *path, cv_bus_error *e, Unit **ret);
int manager_load_startable_unit_or_warn(Manager *m, const char *name, const char *path, Unit **ret);
int manager_load_unit_from_dbus_path(Manager *m, const char *path, cv_bus_error *e, Unit **ret);
bool manager_unit_cache_should_retry_load(Unit *u);
unsigned manager_dispatch_load_queue(Manager *m);

int manager_add_job(Manager *m, JobType type, Unit *unit, JobMode mode, Set *affected_jobs, cv_bus_error *e,
                    Job **ret);
int manager_add_job_by_name(Manager *m, JobType type, const char *name, JobMode mode, Set *affected_jobs,
                            cv_bus_error *e, Job **ret);
int manager_add_job_by_name_and_warn(Manager *m, JobType type, const char *name, JobMode mode,
                                     Set *affected_jobs, Job **ret);
int manager_propagate_reload(Manager *m, Unit *unit, JobMode mode, cv_bus_error *e);
int manager_get_job_from_dbus_path(Manager *m, const char *path, Job **ret);
void manager_clear_jobs(Manager *m);
void manager_trigger_run_queue(Manager *m);
int manager_dispatch_run_queue(cv_event_source *source, void *manager);
int compare_job_priority(const void *a, const void *b);
CV_API_END

// When people shall learn what the manager is waiting for.
usec_t time_of_jobs_in_progress(const Manager *m);
