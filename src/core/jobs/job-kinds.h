#pragma once
// The enumerations of jobs, with the words that settings, the bus and stored state use. The numbers are
// stored, too.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <errno.h>

enum JobType : int {
    JOB_START,
    JOB_VERIFY_ACTIVE, // done as soon as the unit is active; starts nothing
    JOB_STOP,
    JOB_RELOAD,
    JOB_RESTART,
    _JOB_TYPE_MAX_MERGING,

    JOB_NOP = _JOB_TYPE_MAX_MERGING, // holds a place until somebody finishes it
    _JOB_TYPE_MAX_IN_TRANSACTION,

    // These become one of the above by the state of their unit before they enter a transaction.
    JOB_TRY_RESTART = _JOB_TYPE_MAX_IN_TRANSACTION,
    JOB_TRY_RELOAD,
    JOB_RELOAD_OR_START,
    _JOB_TYPE_MAX,
    _JOB_TYPE_INVALID = -EINVAL,
};

enum JobState : int { JOB_WAITING, JOB_RUNNING, _JOB_STATE_MAX, _JOB_STATE_INVALID = -EINVAL };

enum JobMode : int {
    JOB_FAIL, // rather than replace jobs that conflict
    JOB_REPLACE,
    JOB_REPLACE_IRREVERSIBLY,
    JOB_ISOLATE, // stop every unit that isn't pulled in
    JOB_FLUSH,   // cancel all other jobs
    JOB_IGNORE_DEPENDENCIES,
    JOB_IGNORE_REQUIREMENTS,
    JOB_TRIGGERING,
    JOB_RESTART_DEPENDENCIES,
    _JOB_MODE_MAX,
    _JOB_MODE_INVALID = -EINVAL,
};

enum JobResult : int {
    JOB_DONE,
    JOB_CANCELED,
    JOB_TIMEOUT,
    JOB_FAILED,
    JOB_DEPENDENCY, // one that this job needed ended badly
    JOB_SKIPPED,
    JOB_INVALID,
    JOB_ASSERT,
    JOB_UNSUPPORTED,
    JOB_COLLECTED,
    JOB_ONCE, // the unit can't be started a second time
    _JOB_RESULT_MAX,
    _JOB_RESULT_INVALID = -EINVAL,
};

CV_API_BEGIN
DECLARE_NAMES(job_type, JobType);
DECLARE_NAMES(job_state, JobState);
DECLARE_NAMES(job_mode, JobMode);
DECLARE_NAMES(job_result, JobResult);
CV_API_END
