#pragma once
// What bus clients learn of jobs, and the clients that wait for one.
#include "core/jobs/job.h"
#include "libcorvane/cv-bus/cv-bus.h"

CV_API_BEGIN
void bus_job_send_change_signal(Job *j);
void bus_job_send_pending_change_signal(Job *j, bool including_new);
void bus_job_send_removed_signal(Job *j);
int bus_job_track_sender(Job *j, cv_bus_message *m);
int bus_job_coldplug_bus_track(Job *j);
CV_API_END
