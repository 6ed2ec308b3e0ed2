/*
 * Makes a transaction, fills it with the job asked for and those that it brings with it, and takes
 * jobs out again. tr->jobs maps a unit to the head of the list of its jobs, and every addition or
 * removal keeps that head right. The first job is added without another that asks for it and
 * becomes the anchor; stops for isolation and for triggering units hang on the anchor, so they
 * come later. Edges between jobs decide which others go when one is deleted. Before
 * transaction_free the jobs must be gone, installed or deleted.
 */
#include "core/jobs/transaction.h"

#include "core/bus/unit-signals.h"
#include "core/jobs/job-life.h"
#include "core/manager/manager-jobs.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-error.h"

#include <iterator>
#include <stdlib.h>

Transaction *transaction_new(bool irreversible) {
    Owned<Transaction, transaction_free> tr(allocate_zeroed<Transaction>());
    if (!tr)
        return nullptr;
    tr->jobs = hashmap_new(nullptr);
    tr->irreversible = irreversible;
    return tr->jobs ? tr.release() : nullptr;
}

Transaction *transaction_free(Transaction *tr) {
    if (!tr)
        return nullptr;
    check(hashmap_isempty(tr->jobs));
    hashmap_free(tr->jobs);
    free(tr);
    return nullptr;
}

Transaction *transaction_abort_and_free(Transaction *tr) {
    if (!tr)
        return nullptr;
    while (auto *j = hashmap_first<Job>(tr->jobs))
        transaction_delete_job(tr, j, false);
    return transaction_free(tr);
}

// ---- Taking jobs out ----

// Leaves the job to those that need it.
static void cut_off(Transaction *tr, Job *j) {
    // The map has to point at the head. Of jobs 1, 2, 3, taking out 2 leaves the map alone, and
    // taking out 1 makes 2 the entry. The last job takes the key along, since hashmap_contains is
    // used to ask whether a unit has a job.
    if (auto *first = hashmap_get<Job>(tr->jobs, j->unit)) {
        Job *head = first;
        list_remove<&Job::transaction>(head, j);
        if (!head)
            hashmap_remove(tr->jobs, j->unit);
        else if (head != first)
            check(hashmap_update(tr->jobs, j->unit, head) >= 0);
    }
    while (j->subject_list)
        job_dependency_free(j->subject_list);
}

// The unlinked job isn't freed and passes to the caller; those deleted with it are freed. If A
// needs B and B needs C by edges that matter, unlinking C with delete_dependencies frees B, then
// A; without it both stay and only B's edge to C goes.
void transaction_unlink_job(Transaction *tr, Job *unlinked, bool delete_dependencies) {
    cut_off(tr, unlinked);
    Job *deleted = nullptr; // those that needed it, and those that needed them
    for (Job *j = unlinked; j;) {
        while (JobDependency *edge = j->object_list) {
            Job *needs_it = edge->matters ? edge->subject : nullptr;
            job_dependency_free(edge);
            if (!needs_it || !delete_dependencies)
                continue;
            log_unit_debug(needs_it->unit, "Deleting job %s/%s as dependency of job %s/%s",
                           needs_it->unit->id, job_type_to_string(needs_it->type), j->unit->id,
                           job_type_to_string(j->type));
            // Also frees the edges to whatever this job needs, so no other deleted job can reach
            // it and list it twice. Its transaction links are then free to hold the list.
            cut_off(tr, needs_it);
            list_prepend<&Job::transaction>(deleted, needs_it);
        }
        if (j != unlinked)
            job_free(j);
        j = deleted;
        if (j)
            list_remove<&Job::transaction>(deleted, j);
    }
}

// Does not clear tr->anchor_job when the anchor goes; give_up does that itself.
void transaction_delete_job(Transaction *tr, Job *j, bool delete_dependencies) {
    transaction_unlink_job(tr, j, delete_dependencies);
    job_free(j);
}

// ---- Adding jobs ----

static Job *find_job(const Transaction *tr, const Unit *u, JobType type) {
    for (Job *j : each_in_list<&Job::transaction>(hashmap_get<Job>(tr->jobs, u)))
        if (j->type == type)
            return j;
    return nullptr;
}

static Job *add_job(Transaction *tr, Unit *u, JobType type) {
    Job *j = job_new(u, type);
    if (!j)
        return nullptr;
    j->irreversible = tr->irreversible;
    auto *head = hashmap_get<Job>(tr->jobs, u);
    // The map comes first, as it can fail: j isn't linked to the unit's other jobs yet and can
    // simply be freed.
    if (hashmap_replace(tr->jobs, u, j) < 0) {
        job_free(j);
        return nullptr;
    }
    list_prepend<&Job::transaction>(head, j);
    return j;
}

// Files may have come since the unit was looked for. The unit may turn out to be another name of a known one.
static int load_missing_unit(Unit **u, cv_bus_error *e) {
    const int r = bus_unit_validate_load_state(*u, e);
    if (r >= 0 || !manager_unit_cache_should_retry_load(*u))
        return r;
    cv_bus_error_free(e);
    (*u)->load_state = UNIT_STUB;
    // A merged unit keeps its state even if the load reports a failure, as unit_follow_merge below
    // has to lead to the unit that took over.
    if (unit_load(*u) < 0 && (*u)->load_state != UNIT_MERGED)
        (*u)->load_state = UNIT_NOT_FOUND;
    manager_dispatch_load_queue((*u)->manager); // the mounts that it needs make themselves known
    *u = unit_follow_merge(*u);
    return bus_unit_validate_load_state(*u, e);
}

static void log_ignored(Unit *u, int level, int error, const char *what, cv_bus_error *e) {
    log_unit_full(u, level, "Cannot add %s, ignoring: %s", what, BusErrorText(e, error).text);
    cv_bus_error_free(e);
}

// Sets of job types, one bit each; a restart is in both. give_up recognises the steps of a start
// by comparing with exactly this value, so a step with another mask doesn't delete its job on
// failure.
static constexpr unsigned starts = 1u << JOB_START | 1u << JOB_RESTART,
                          stops = 1u << JOB_STOP | 1u << JOB_RESTART, every_type = ~0u;

// What a job brings with it, in the order in which it is added.
static constexpr struct Step {
    UnitDependencyAtom atom; // none: the units that follow the job's own
    unsigned of;             // the types of jobs that take the step
    JobType type;            // invalid: that of the job itself
    TransactionAddFlags flags;
    // If false, a failure to add the other job is logged and forgotten. In the table it is true
    // just where the flags contain TRANSACTION_MATTERS.
    bool is_required;
} steps[] = {
    {{}, every_type, _JOB_TYPE_INVALID, {}, false},
    {UNIT_ATOM_PULL_IN_START, starts, JOB_START, TRANSACTION_MATTERS, true},
    {UNIT_ATOM_PULL_IN_START_IGNORED, starts, JOB_START, {}, false},
    {UNIT_ATOM_PULL_IN_VERIFY, starts, JOB_VERIFY_ACTIVE, TRANSACTION_MATTERS, true},
    {UNIT_ATOM_PULL_IN_STOP, starts, JOB_STOP, TRANSACTION_MATTERS | TRANSACTION_CONFLICTS, true},
    {UNIT_ATOM_PULL_IN_STOP_IGNORED, starts, JOB_STOP, {}, false},
    {UNIT_ATOM_PROPAGATE_STOP, 1u << JOB_STOP, JOB_STOP, TRANSACTION_MATTERS, true},
    {UNIT_ATOM_PROPAGATE_RESTART, 1u << JOB_RESTART, JOB_TRY_RESTART, TRANSACTION_MATTERS, true},
    {UNIT_ATOM_PROPAGATE_STOP_OR_RESTART, stops, JOB_STOP,
     TRANSACTION_MATTERS | TRANSACTION_IN_STOP_OR_RESTART, true},
    {UNIT_ATOM_PROPAGATES_RELOAD_TO, 1u << JOB_RELOAD, JOB_TRY_RELOAD, {}, false},
};

// A job whose dependencies are being added. A chain of them may be long, so they wait on the heap.
struct Visit {
    Visit *parent;
    Job *job;
    TransactionAddFlags order;
    // Can be more than the job's own type: a start with TRANSACTION_START_AS_RESTART also takes
    // the steps of a restart, while the job stays a start.
    unsigned types; // as which it takes steps
    bool at_both;   // takes the step for stops and restarts alike
    const Step *next_step = steps, *step = nullptr;
    OwnedBlock<Unit *> units = {}; // of the step
    int n_units = 0, n_done = 0;
};

static int units_of_step(const Step &step, Unit *u, Unit ***ret) {
    if (step.atom)
        return unit_get_dependency_array(u, step.atom, ret);
    OwnedSet following;
    if (unit_following_set(u, Out(following)) < 0 || set_isempty(following.get()))
        return 0;
    int n = 0;
    *ret = TRY_NEW(allocate<Unit *>(set_size(following.get())));
    for (Unit *other : keys<Unit>(following))
        (*ret)[n++] = other;
    return n;
}

// 0: there is nothing more to add.
static int find_next(Visit &v) {
    // Goes through the table until a step has units left. A new visit has 0 of 0 units done and so
    // moves to the first step at once; a step that isn't taken is also left at 0 of 0 and passed
    // over.
    while (v.n_done == v.n_units) {
        if (v.next_step == std::end(steps))
            return 0;
        v.step = v.next_step++;
        v.n_done = v.n_units = 0;
        // UNIT_ATOM_PROPAGATE_STOP_OR_RESTART spreads from the anchor and from jobs added with
        // TRANSACTION_IN_STOP_OR_RESTART, as this step adds them. A stop that came in another way
        // doesn't carry it on.
        if ((v.step->of & v.types) && (v.at_both || v.step->atom != UNIT_ATOM_PROPAGATE_STOP_OR_RESTART))
            v.n_units = TRY(units_of_step(*v.step, v.job->unit, Out(v.units)));
    }
    return 1;
}

static JobType type_for(const Transaction *tr, const Visit &v, Unit *other) {
    if (v.step->atom != UNIT_ATOM_PROPAGATE_STOP_OR_RESTART)
        return job_type_collapse(v.step->type < 0 ? v.job->type : v.step->type, other);
    // JOB_NOP makes the caller leave the unit out, since this transaction stops it already.
    if (find_job(tr, other, JOB_STOP) || find_job(tr, other, JOB_RESTART))
        return JOB_NOP;
    return find_job(tr, other, JOB_START) ? JOB_RESTART : JOB_STOP; // a stop would conflict with the start
}

// Whether the job can do without the one that failed.
static bool is_dispensable(const Visit &v, int error, cv_bus_error *e) {
    const Step &step = *v.step;
    if (step.is_required) {
        if (error == -EBADR) // there is no such job for the unit
            cv_bus_error_free(e);
        return error == -EBADR;
    }
    const bool is_common =
        step.atom == UNIT_ATOM_PULL_IN_START_IGNORED && IN_SET(error, -EBADR, -ENOENT, -ERFKILL);
    const int level = is_common ? LOG_DEBUG : !step.atom && error == -ERFKILL ? LOG_INFO : LOG_WARNING;
    log_ignored(unit_follow_merge(v.units.get()[v.n_done - 1]), level, error,
                step.of == 1u << JOB_RELOAD ? "dependency reload job" : "dependency job", e);
    return true;
}

// A start doesn't go without what it needs.
static void give_up(Transaction *tr, const Visit &v, int error, cv_bus_error *e) {
    if (v.step->of != starts)
        return;
    log_unit_debug(v.job->unit, "Cannot add dependency job to transaction, deleting job %s/%s again: %s",
                   v.job->unit->id, job_type_to_string(v.job->type), BusErrorText(e, error).text);
    // The anchor must not point to the freed job. Jobs that need it lose only their edge; the
    // error goes on to the visit that brought it in, which decides for itself.
    if (tr->anchor_job == v.job)
        tr->anchor_job = nullptr;
    transaction_delete_job(tr, v.job, false);
}

// Puts a new job on the path, so that its dependencies are added next.
static int add_one(Transaction *tr, JobType type, Unit *unit, Job *by, TransactionAddFlags flags,
                   Visit *&path, cv_bus_error *e) {
    check(type >= 0 && type < _JOB_TYPE_MAX_IN_TRANSACTION);
    if (MANAGER_IS_RELOADING(unit->manager))
        (void) unit_coldplug(unit); // its state decides which jobs it needs

    if (IN_SET(unit->load_state, UNIT_STUB, UNIT_MERGED))
        return cv_bus_error_setf(e, "org.freedesktop.corvane1.LoadFailed", "Unit %s is not loaded properly.",
                                 unit->id);
    // A stop skips this, so a unit whose file is gone can still be stopped. The call may exchange
    // unit for the one it was merged into.
    if (type != JOB_STOP)
        TRY(load_missing_unit(&unit, e));
    if (!unit_job_is_applicable(unit, type))
        return cv_bus_error_setf(e, "org.freedesktop.corvane1.JobTypeNotApplicable",
                                 "Job type %s is not applicable for unit %s.", job_type_to_string(type),
                                 unit->id);

    Job *j = find_job(tr, unit, type);
    const bool is_new = !j;
    if (is_new)
        j = TRY_NEW(add_job(tr, unit, type));
    const TransactionAddFlags order = flags & TRANSACTION_IGNORE_ORDER;
    if (order)
        j->ignore_order = true;
    if (by) {
        TRY_NEW(job_dependency_new(by, j, flags & TRANSACTION_MATTERS, flags & TRANSACTION_CONFLICTS));
    } else {
        check(!tr->anchor_job);
        tr->anchor_job = j;
    }
    // A job that was there already only gets one more edge, which ends the walk where units need
    // each other: if A and B pull each other in, A is added, then B, then A is found and nothing
    // is pushed.
    if (!is_new || (flags & TRANSACTION_IGNORE_REQUIREMENTS) || type == JOB_NOP)
        return 0;
    path = TRY_NEW(make_object(Visit{
        .parent = path,
        .job = j,
        .order = order,
        .types = 1u << type |
                 flag_if(type == JOB_START && (flags & TRANSACTION_START_AS_RESTART), 1u << JOB_RESTART),
        .at_both = !by || (flags & TRANSACTION_IN_STOP_OR_RESTART),
    }));
    return 0;
}

// Walks depth first with the visits as a stack. r is negative after a failure, 1 while there is a
// unit to handle and 0 when a visit is done. A failure is judged by the visit that asked for the
// unit: if a start of A requires B and B requires C, which can't be loaded, B is deleted, then A,
// and the caller gets the error. If A merely wishes for B, only B goes.
int transaction_add_job_and_dependencies(Transaction *tr, JobType type, Unit *unit, Job *by,
                                         TransactionAddFlags flags, cv_bus_error *e) {
    Visit *path = nullptr;
    int r = add_one(tr, type, unit, by, flags, path, e);
    while (Visit *v = path) {
        if (r < 0 && is_dispensable(*v, r, e))
            r = 0;
        if (r >= 0)
            r = find_next(*v);
        if (r > 0) {
            Unit *other = unit_follow_merge(v->units.get()[v->n_done++]); // others may have been loaded
            const JobType other_type = type_for(tr, *v, other);
            // Ignoring the order is handed down to whatever a job brings in; the other flags come
            // from the step.
            r = other_type == JOB_NOP
                    ? 0
                    : add_one(tr, other_type, other, v->job, v->step->flags | v->order, path, e);
            continue;
        }
        if (r < 0)
            give_up(tr, *v, r, e);
        path = v->parent;
        destroy_object(v);
    }
    return r;
}

// by must be set once the transaction has its anchor, as add_one takes a job without it for the
// anchor. A failure for one unit doesn't keep the others from their reload.
void transaction_add_propagate_reload_jobs(Transaction *tr, Unit *unit, Job *by, TransactionAddFlags flags) {
    for (Unit *other : UnitArray(unit, UNIT_ATOM_PROPAGATES_RELOAD_TO)) {
        const JobType type = job_type_collapse(JOB_TRY_RELOAD, other);
        if (type == JOB_NOP)
            continue;
        BusError e;
        const int r = transaction_add_job_and_dependencies(tr, type, other, by, flags, &e);
        if (r < 0)
            log_ignored(other, LOG_WARNING, r, "dependency reload job", &e);
    }
}

// ---- Stopping what the request leaves over ----

static bool is_at_rest(Unit *u) { return UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)) && !u->job; }

static bool shall_stop_on_isolate(const Transaction *tr, const Unit *u) {
    return !u->ignore_on_isolate && !hashmap_contains(tr->jobs, u);
}

// A trigger with a start in the transaction spares the unit. One with just a stop, or without a
// job, doesn't, unless it ignores isolation.
static bool has_trigger_that_stays(const Transaction *tr, const Unit *u) {
    for (const Unit *trigger : units_over(u, UNIT_ATOM_TRIGGERED_BY)) {
        if (trigger->ignore_on_isolate)
            return true;
        for (const Job *j : each_in_list<&Job::transaction>(hashmap_get<Job>(tr->jobs, trigger)))
            if (j->type != JOB_STOP)
                return true;
    }
    return false;
}

// The edge from the anchor keeps delete_unwanted_jobs from taking the stop. Without an anchor the
// stop would become the anchor itself.
static void add_stop(Transaction *tr, Unit *u, Unit *log_for, const char *what) {
    BusError e;
    const int r =
        transaction_add_job_and_dependencies(tr, JOB_STOP, u, tr->anchor_job, TRANSACTION_MATTERS, &e);
    if (r < 0)
        log_ignored(log_for, LOG_WARNING, r, what, &e);
}

int transaction_add_isolate_jobs(Transaction *tr, Manager *m) {
    // Comparing the name with the id skips entries under a unit's other names. A stop can bring in
    // more jobs, so units met later may already have one and are passed over.
    for (const auto &[name, u] : entries<const char, Unit>(m->units))
        if (streq(name, u->id) && !is_at_rest(u) && shall_stop_on_isolate(tr, u) &&
            !has_trigger_that_stays(tr, u))
            add_stop(tr, u, u, "isolate job");
    return 0;
}

// Unlike isolation, this doesn't spare triggers with ignore_on_isolate. add_stop only logs
// failures, so the result is 0 in any case.
int transaction_add_triggering_jobs(Transaction *tr, Unit *u) {
    for (Unit *trigger : UnitArray(u, UNIT_ATOM_TRIGGERED_BY))
        if (!is_at_rest(trigger) && !hashmap_contains(tr->jobs, trigger))
            add_stop(tr, trigger, u, "triggered by job");
    return 0;
}
