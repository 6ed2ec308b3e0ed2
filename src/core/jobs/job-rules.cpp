// Which jobs go together, which one comes first, and what a job becomes by the state of its unit.
#include "basic/text/text-edit.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/jobs/job.h"
#include "core/manager/manager-state.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"

#include <stdlib.h>

// Leaves the id at 0 and the type invalid, for a caller that fills them in later. The job points
// to its unit, but nothing here makes the unit or the manager point back. Returns null when memory
// runs out.
Job *job_new_raw(Unit *unit) {
    auto *job = allocate_zeroed<Job>();
    if (job) {
        job->manager = unit->manager;
        job->unit = unit;
        job->type = _JOB_TYPE_INVALID;
    }
    return job;
}

Job *job_new(Unit *unit, JobType type) {
    check(type < _JOB_TYPE_MAX);
    Job *job = job_new_raw(unit);
    if (job) {
        // Drawn only once the allocation has succeeded, so a failure uses up no id.
        job->id = manager_get_new_job_id(unit->manager);
        job->type = type;
    }
    return job;
}

// Takes the next number that no job in manager->jobs holds. With the counter at 5 and jobs 5 and 6
// present, it returns 7 and leaves 8. After 4294967295 the counter goes on at 1, where long-lived
// jobs may still hold ids, hence the lookup. A second wrap within one call means no id is free,
// and the check stops an endless search.
uint32_t manager_get_new_job_id(Manager *manager) {
    for (bool wrapped = false;;) {
        const uint32_t id = manager->current_job_id++;
        if (manager->current_job_id == 0) { // 0 is no id
            manager->current_job_id = 1;
            check(!wrapped);
            wrapped = true;
        }
        if (!hashmap_contains(manager->jobs, number_pointer(id)))
            return id;
    }
}

// The edge is linked into the lists of both jobs, so it must be released with job_dependency_free.
// A null subject is allowed; the edge is then found only through its object.
JobDependency *job_dependency_new(Job *subject, Job *object, bool matters, bool conflicts) {
    check(object);
    auto *edge = allocate_zeroed<JobDependency>();
    if (!edge)
        return nullptr;
    edge->subject = subject;
    edge->object = object;
    edge->matters = matters;
    edge->conflicts = conflicts;
    if (subject)
        list_prepend<&JobDependency::of_subject>(subject->subject_list, edge);
    list_prepend<&JobDependency::of_object>(object->object_list, edge);
    return edge;
}

void job_dependency_free(JobDependency *edge) {
    if (edge->subject)
        list_remove<&JobDependency::of_subject>(edge->subject->subject_list, edge);
    list_remove<&JobDependency::of_object>(edge->object->object_list, edge);
    free(edge);
}

// ---- Merging ----

JobType job_type_lookup_merge(JobType a, JobType b) {
    // Marks pairs that cannot be merged; callers test for a negative value.
    constexpr JobType conflict = static_cast<JobType>(-1);
    // Every pair once: the row is the higher type of the two.
    static constexpr JobType merged[_JOB_TYPE_MAX_MERGING][_JOB_TYPE_MAX_MERGING] = {
        {},
        {JOB_START},
        {conflict, conflict},
        {JOB_RELOAD_OR_START, JOB_RELOAD, conflict},
        {JOB_RESTART, JOB_RESTART, conflict, JOB_RESTART},
    };
    check(a >= 0 && a < _JOB_TYPE_MAX_MERGING);
    check(b >= 0 && b < _JOB_TYPE_MAX_MERGING);
    // The order of the arguments doesn't matter: types 0 and 3 read merged[3][0],
    // JOB_RELOAD_OR_START, either way round. Equal types are answered before the lookup, so the
    // zero cells on and above the diagonal are never read. The table depends on the numeric order
    // of JobType.
    return a == b ? a : merged[a > b ? a : b][a > b ? b : a];
}

// Collapsing is needed because a merge can give JOB_RELOAD_OR_START: start and reload on an
// inactive unit end as JOB_START. On -EEXIST *type is unchanged.
int job_type_merge_and_collapse(JobType *type, JobType other, Unit *unit) {
    const JobType merged = job_type_lookup_merge(*type, other);
    if (merged < 0)
        return -EEXIST;
    *type = job_type_collapse(merged, unit);
    return 0;
}

bool job_type_is_redundant(JobType type, UnitActiveState state) {
    switch (type) {
    case JOB_START:
    case JOB_VERIFY_ACTIVE:
        // A unit that is still activating doesn't count, so a start job for it is not redundant.
        return IN_SET(state, UNIT_ACTIVE, UNIT_RELOADING);
    case JOB_STOP:
        return IN_SET(state, UNIT_INACTIVE, UNIT_FAILED);
    case JOB_RELOAD:
        return state == UNIT_RELOADING;
    case JOB_RESTART: // somebody wants a fresh start, whatever the state is
        return false;
    case JOB_NOP:
        return true;
    // Types that job_type_collapse resolves, such as JOB_TRY_RESTART, have no case here and must
    // be collapsed first.
    default:
        check_not_reached();
    }
}

JobType job_type_collapse(JobType type, Unit *unit) {
    const UnitActiveState state = unit_active_state(unit);
    const bool is_up = IN_SET(state, UNIT_ACTIVE, UNIT_RELOADING);
    switch (type) {
    case JOB_TRY_RESTART:
        // An activating unit is restarted too, whereas the reload variants below treat it as not
        // up: JOB_TRY_RELOAD becomes JOB_NOP and JOB_RELOAD_OR_START becomes JOB_START.
        return is_up || state == UNIT_ACTIVATING ? JOB_RESTART : JOB_NOP;
    case JOB_TRY_RELOAD:
        return is_up ? JOB_RELOAD : JOB_NOP;
    case JOB_RELOAD_OR_START:
        return is_up ? JOB_RELOAD : JOB_START;
    default:
        return type;
    }
}

// What is neither a starting type nor JOB_STOP falls to "reload", including JOB_NOP and
// JOB_VERIFY_ACTIVE.
const char *job_type_to_access_method(JobType type) {
    check(type >= 0 && type < _JOB_TYPE_MAX);
    return IN_SET(type, JOB_START, JOB_RESTART, JOB_TRY_RESTART) ? "start"
           : type == JOB_STOP                                    ? "stop"
                                                                 : "reload";
}

// ---- Order ----

int job_compare(const Job *a, const Job *b, UnitDependencyAtom assume_dep) {
    // A negative result means a runs first, a positive one that b does, and 0 that neither waits.
    // If a is ordered before b and both start, the result is -1; if b stops, it is 1.
    check(a->type < _JOB_TYPE_MAX_IN_TRANSACTION && b->type < _JOB_TYPE_MAX_IN_TRANSACTION);
    check(IN_SET(assume_dep, UNIT_ATOM_AFTER, UNIT_ATOM_BEFORE));
    if (a->type == JOB_NOP || b->type == JOB_NOP || a->ignore_order || b->ignore_order)
        return 0;
    // "a after b" is "b before a", so the arguments are swapped and the sign turned. With both
    // starting, the inner call gives -1 and the result is 1: a waits.
    if (assume_dep == UNIT_ATOM_AFTER)
        return -job_compare(b, a, UNIT_ATOM_BEFORE);
    // Stopping runs against the order of starting, and comes before whatever is started.
    return IN_SET(b->type, JOB_STOP, JOB_RESTART) ? 1 : -1;
}

static uint64_t cpu_weight(Unit *u) {
    const CGroupContext *c = unit_get_cgroup_context(u);
    return c ? cgroup_context_cpu_weight(c, manager_state(u->manager)) : CGROUP_WEIGHT_DEFAULT;
}
static int nice_level(Unit *u) {
    const ExecContext *c = unit_get_exec_context(u);
    return c ? c->nice : 0;
}

// Negative puts a first. The higher type value wins, then the higher CPU weight, then the lower
// nice level, which is why only the last has its arguments in plain order. The id settles ties, so
// the order doesn't depend on the input.
int unit_compare_priority(Unit *a, Unit *b) {
    if (const int r = compare_values(b->type, a->type))
        return r;
    if (const int r = compare_values(cpu_weight(b), cpu_weight(a)))
        return r;
    if (const int r = compare_values(nice_level(a), nice_level(b)))
        return r;
    return strcmp(a->id, b->id);
}

int job_compare_id(Job *const *a, Job *const *b) { return compare_values((*a)->id, (*b)->id); }

size_t sort_job_list(Job **list, size_t n) {
    if (n <= 1)
        return n;
    qsort(list, n, sizeof *list, untyped_compare<job_compare_id>);
    // Sorting by id brings repeated pointers together, so comparing with the last kept entry is
    // enough. Jobs 7, 3, 7 become 3, 7 and 2 is returned; entries past that count are leftovers.
    size_t kept = 1;
    for (size_t i = 1; i < n; ++i)
        if (list[i] != list[kept - 1])
            list[kept++] = list[i];
    return kept;
}

// The caller owns the returned string and has to free it.
char *job_dbus_path(const Job *job) {
    return format_text("/org/freedesktop/corvane1/job/%u", job->id).release();
}
