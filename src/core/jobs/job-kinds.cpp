/*
 * Holds the words for the job enumerations: each table pairs the values of one enumeration with
 * their strings, and the DEFINE_NAMES after it makes the functions that look them up, such as
 * job_type_to_string().
 */
#include "core/jobs/job-kinds.h"

// Nine entries fill this table. The two inner limits of JobType add no numbers of their own:
// _JOB_TYPE_MAX_MERGING equals JOB_NOP, 5, and _JOB_TYPE_MAX_IN_TRANSACTION equals
// JOB_TRY_RESTART, 6.
constexpr NameTable<JobType, _JOB_TYPE_MAX> job_types{{
    {JOB_START, "start"},
    {JOB_VERIFY_ACTIVE, "verify-active"},
    {JOB_STOP, "stop"},
    {JOB_RELOAD, "reload"},
    {JOB_RESTART, "restart"},
    {JOB_NOP, "nop"},
    {JOB_TRY_RESTART, "try-restart"},
    {JOB_TRY_RELOAD, "try-reload"},
    {JOB_RELOAD_OR_START, "reload-or-start"},
}};
DEFINE_NAMES(job_type, JobType, job_types);

constexpr NameTable<JobState, _JOB_STATE_MAX> job_states{
    {{JOB_WAITING, "waiting"}, {JOB_RUNNING, "running"}}};
DEFINE_NAMES(job_state, JobState, job_states);

constexpr NameTable<JobMode, _JOB_MODE_MAX> job_modes{{
    {JOB_FAIL, "fail"},
    {JOB_REPLACE, "replace"},
    {JOB_REPLACE_IRREVERSIBLY, "replace-irreversibly"},
    {JOB_ISOLATE, "isolate"},
    {JOB_FLUSH, "flush"},
    {JOB_IGNORE_DEPENDENCIES, "ignore-dependencies"},
    {JOB_IGNORE_REQUIREMENTS, "ignore-requirements"},
    {JOB_TRIGGERING, "triggering"},
    {JOB_RESTART_DEPENDENCIES, "restart-dependencies"},
}};
DEFINE_NAMES(job_mode, JobMode, job_modes);

constexpr NameTable<JobResult, _JOB_RESULT_MAX> job_results{{
    {JOB_DONE, "done"},
    {JOB_CANCELED, "canceled"},
    {JOB_TIMEOUT, "timeout"},
    {JOB_FAILED, "failed"},
    {JOB_DEPENDENCY, "dependency"},
    {JOB_SKIPPED, "skipped"},
    {JOB_INVALID, "invalid"},
    {JOB_ASSERT, "assert"},
    {JOB_UNSUPPORTED, "unsupported"},
    {JOB_COLLECTED, "collected"},
    {JOB_ONCE, "once"},
}};
DEFINE_NAMES(job_result, JobResult, job_results);
