#pragma once
// What people read of jobs on the console and in the log.
#include "core/jobs/job.h"

CV_API_BEGIN
void job_emit_start_message(Unit *u, uint32_t job_id, JobType t);
void job_emit_done_message(Unit *u, uint32_t job_id, JobType t, JobResult result);
CV_API_END
