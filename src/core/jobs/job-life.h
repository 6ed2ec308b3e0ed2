#pragma once
// From installing a job on its unit to its end. Names with "invalidate" may free the job.
#include "core/jobs/job.h"

#include <stdio.h>

CV_API_BEGIN
// The job that stands for the request now: this one, or the one that was there and took it in.
Job *job_install(Job *j, bool refuse_late_merge);
int job_install_deserialized(Job *j);
void job_uninstall(Job *j);
void job_merge_into_installed(Job *j, Job *other);
Job *job_free(Job *j);

void job_set_state(Job *j, JobState state);
void job_add_to_run_queue(Job *j);
void job_add_to_dbus_queue(Job *j);
void job_add_to_gc_queue(Job *j);
bool job_may_gc(Job *j);

int job_run_and_invalidate(Job *j);
// already: the unit was in the wanted state before.
int job_finish_and_invalidate(Job *j, JobResult result, bool recursive, bool already);

int job_get_before(Job *j, Job ***ret);
int job_get_after(Job *j, Job ***ret);
int job_start_timer(Job *j, bool job_running);
int job_get_timeout(Job *j, usec_t *ret);
int job_coldplug(Job *j);
void job_shutdown_magic(Job *j);
void job_set_activation_details(Job *j, ActivationDetails *details);
void job_dump(Job *j, FILE *f, const char *prefix);
CV_API_END
