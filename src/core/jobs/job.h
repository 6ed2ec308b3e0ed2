#pragma once
// A job is one operation on one unit that waits its turn or is at work. Jobs are made inside of a
// transaction, which makes one request into a consistent set of them, and belong to the manager once they are
// installed.
#include "basic/collections/linked-list.h"
#include "basic/collections/queue.h"
#include "basic/time/time-units.h"
#include "basic/units/unit-kinds.h"
#include "core/jobs/job-kinds.h"
#include "core/units/unit-dependency-atoms.h"
#include "fundamental/api.h"

#include <stdint.h>

struct ActivationDetails;
struct cv_bus_track;
struct cv_event_source;
struct Job;
struct Manager;
struct Unit;

// An edge between jobs of a transaction: the subject needs the object, or stops it when they conflict.
struct JobDependency {
    Job *subject; // NULL: whoever asked for the job
    Job *object;
    ListLinks<JobDependency> of_subject, of_object;
    bool matters : 1, conflicts : 1;
};

struct Job {
    Manager *manager;
    Unit *unit;

    ListLinks<Job> transaction; // of one unit in one transaction
    QueuePlace<Job> dbus_queue, gc_queue;

    JobDependency *subject_list, *object_list; // the jobs that this one needs, and those that need it

    Job *walk_from; // notes of the search for cycles
    uint32_t walk_generation;

    uint32_t id;
    JobType type;
    JobState state;

    cv_event_source *timer_event_source;
    usec_t begin_usec, begin_running_usec;

    cv_bus_track *bus_track; // clients that wait for the job
    char **subscribed_names; // those that were read back, until the bus is there

    JobResult result;
    unsigned run_queue_index;
    ActivationDetails *activation_details;

    bool installed : 1;
    bool in_run_queue : 1;
    bool matters_to_anchor : 1;
    bool sent_dbus_new_signal : 1;
    bool ignore_order : 1;
    bool irreversible : 1;
    bool held_by_private_bus : 1;
};

CV_API_BEGIN
Job *job_new_raw(Unit *unit);
Job *job_new(Unit *unit, JobType type);
uint32_t manager_get_new_job_id(Manager *manager);

JobDependency *job_dependency_new(Job *subject, Job *object, bool matters, bool conflicts);
void job_dependency_free(JobDependency *edge);

JobType job_type_lookup_merge(JobType a, JobType b); // -1: they conflict
int job_type_merge_and_collapse(JobType *type, JobType other, Unit *unit);
bool job_type_is_redundant(JobType type, UnitActiveState state);
JobType job_type_collapse(JobType type, Unit *unit);
const char *job_type_to_access_method(JobType type);

// Negative: a runs before b.
int job_compare(const Job *a, const Job *b, UnitDependencyAtom assume_dep);
int unit_compare_priority(Unit *a, Unit *b);
int job_compare_id(Job *const *a, Job *const *b);
size_t sort_job_list(Job **list, size_t n);
char *job_dbus_path(const Job *job);
CV_API_END

// A job that does nothing is in nobody's way.
inline bool job_types_conflict(JobType a, JobType b) {
    return a != JOB_NOP && b != JOB_NOP && job_type_lookup_merge(a, b) < 0;
}
