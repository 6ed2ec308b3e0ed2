#pragma once
// Jobs as lines of text, by which they outlive a reload and a new manager program.
#include "core/jobs/job.h"

#include <stdio.h>

CV_API_BEGIN
int job_serialize(Job *j, FILE *f);
int job_deserialize(Job *j, FILE *f);
CV_API_END
