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

void transaction_unlink_job(Transaction *tr, Job *j, bool delete_dependencies) {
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
    while (JobDependency *edge = j->object_list) {
        Job *needs_it = edge->matters ? edge->subject : nullptr;
        job_dependency_free(edge);
        if (!needs_it || !delete_dependencies)
            continue;
        log_unit_debug(needs_it->unit, "Deleting job %s/%s as dependency of job %s/%s", needs_it->unit->id,
                       job_type_to_string(needs_it->type), j->unit->id, job_type_to_string(j->type));
        transaction_delete_job(tr, needs_it, true);
    }
}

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
    if (unit_load(*u) < 0 || (*u)->load_state == UNIT_STUB)
        (*u)->load_state = UNIT_NOT_FOUND;
    *u = unit_follow_merge(*u);
    return bus_unit_validate_load_state(*u, e);
}

static void log_ignored(Unit *u, int level, int error, const char *what, cv_bus_error *e) {
    log_unit_full(u, level, "Cannot add %s, ignoring: %s", what, BusErrorText(e, error).text);
    cv_bus_error_free(e);
}

static void add_following_units(Transaction *tr, Job *j, TransactionAddFlags order, cv_bus_error *e) {
    OwnedSet following;
    if (unit_following_set(j->unit, Out(following)) < 0)
        return;
    for (Unit *other : keys<Unit>(following)) {
        const int r = transaction_add_job_and_dependencies(tr, j->type, other, j, order, e);
        if (r < 0)
            log_ignored(other, r == -ERFKILL ? LOG_INFO : LOG_WARNING, r, "dependency job", e);
    }
}

// What a start brings with it, in the order in which it is added.
struct Pull {
    UnitDependencyAtom atom;
    JobType type;
    TransactionAddFlags flags;
    bool is_required;
};
static constexpr Pull pulls[] = {
    {UNIT_ATOM_PULL_IN_START, JOB_START, TRANSACTION_MATTERS, true},
    {UNIT_ATOM_PULL_IN_START_IGNORED, JOB_START, TransactionAddFlags(), false},
    {UNIT_ATOM_PULL_IN_VERIFY, JOB_VERIFY_ACTIVE, TRANSACTION_MATTERS, true},
    {UNIT_ATOM_PULL_IN_STOP, JOB_STOP, TRANSACTION_MATTERS | TRANSACTION_CONFLICTS, true},
    {UNIT_ATOM_PULL_IN_STOP_IGNORED, JOB_STOP, TransactionAddFlags(), false},
};

static int add_pull(Transaction *tr, Job *j, const Pull &pull, TransactionAddFlags order, cv_bus_error *e) {
    const UnitArray others(j->unit, pull.atom); // units that are loaded again change edges
    TRY(others.result());
    for (Unit *other : others) {
        const int r = transaction_add_job_and_dependencies(tr, pull.type, other, j, pull.flags | order, e);
        if (r >= 0)
            continue;
        if (!pull.is_required) {
            const bool is_common = pull.type == JOB_START && IN_SET(r, -EBADR, -ENOENT, -ERFKILL);
            log_ignored(other, is_common ? LOG_DEBUG : LOG_WARNING, r, "dependency job", e);
        } else if (r == -EBADR) {
            cv_bus_error_free(e); // there is no such job for the unit
        } else {
            return r;
        }
    }
    return 0;
}

static int propagate(Transaction *tr, JobType type, Unit *other, Job *by, TransactionAddFlags flags,
                     cv_bus_error *e) {
    const int r = transaction_add_job_and_dependencies(tr, type, other, by, flags | TRANSACTION_MATTERS, e);
    if (r != -EBADR)
        return r;
    cv_bus_error_free(e);
    return 0;
}

static int propagate_stop_or_restart(Transaction *tr, Job *j, bool at_both, TransactionAddFlags order,
                                     cv_bus_error *e) {
    const bool is_stop = j->type == JOB_STOP;
    const UnitArray others(j->unit, is_stop ? UNIT_ATOM_PROPAGATE_STOP : UNIT_ATOM_PROPAGATE_RESTART);
    TRY(others.result());
    for (Unit *other : others) {
        const JobType type = job_type_collapse(is_stop ? JOB_STOP : JOB_TRY_RESTART, other);
        if (type != JOB_NOP)
            TRY(propagate(tr, type, other, j, order, e));
    }
    if (!at_both)
        return 0;

    const UnitArray both(j->unit, UNIT_ATOM_PROPAGATE_STOP_OR_RESTART);
    TRY(both.result());
    for (Unit *other : both) {
        if (find_job(tr, other, JOB_STOP) || find_job(tr, other, JOB_RESTART))
            continue;
        // A stop would conflict with the start that is there.
        const JobType type = find_job(tr, other, JOB_START) ? JOB_RESTART : JOB_STOP;
        TRY(propagate(tr, type, other, j, order | TRANSACTION_IN_STOP_OR_RESTART, e));
    }
    return 0;
}

int transaction_add_job_and_dependencies(Transaction *tr, JobType type, Unit *unit, Job *by,
                                         TransactionAddFlags flags, cv_bus_error *e) {
    check(type >= 0 && type < _JOB_TYPE_MAX_IN_TRANSACTION);
    if (MANAGER_IS_RELOADING(unit->manager))
        (void) unit_coldplug(unit); // its state decides which jobs it needs

    if (IN_SET(unit->load_state, UNIT_STUB, UNIT_MERGED))
        return cv_bus_error_setf(e, "org.freedesktop.corvane1.LoadFailed", "Unit %s is not loaded properly.",
                                 unit->id);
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
    if (!is_new || (flags & TRANSACTION_IGNORE_REQUIREMENTS) || type == JOB_NOP)
        return 0;

    add_following_units(tr, j, order, e);
    if (IN_SET(type, JOB_START, JOB_RESTART))
        for (const Pull &pull : pulls) {
            const int r = add_pull(tr, j, pull, order, e);
            if (r >= 0)
                continue;
            log_unit_debug(unit, "Cannot add dependency job to transaction, deleting job %s/%s again: %s",
                           unit->id, job_type_to_string(type), BusErrorText(e, r).text);
            if (tr->anchor_job == j)
                tr->anchor_job = nullptr;
            transaction_delete_job(tr, j, false);
            return r;
        }
    if (IN_SET(type, JOB_STOP, JOB_RESTART) || (type == JOB_START && (flags & TRANSACTION_START_AS_RESTART)))
        TRY(propagate_stop_or_restart(tr, j, !by || (flags & TRANSACTION_IN_STOP_OR_RESTART), order, e));
    if (type == JOB_RELOAD)
        transaction_add_propagate_reload_jobs(tr, unit, j, order);
    return 0;
}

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

static void add_stop(Transaction *tr, Unit *u, Unit *log_for, const char *what) {
    BusError e;
    const int r =
        transaction_add_job_and_dependencies(tr, JOB_STOP, u, tr->anchor_job, TRANSACTION_MATTERS, &e);
    if (r < 0)
        log_ignored(log_for, LOG_WARNING, r, what, &e);
}

int transaction_add_isolate_jobs(Transaction *tr, Manager *m) {
    for (const auto &[name, u] : entries<const char, Unit>(m->units))
        if (streq(name, u->id) && !is_at_rest(u) && shall_stop_on_isolate(tr, u) &&
            !has_trigger_that_stays(tr, u))
            add_stop(tr, u, u, "isolate job");
    return 0;
}

int transaction_add_triggering_jobs(Transaction *tr, Unit *u) {
    for (Unit *trigger : UnitArray(u, UNIT_ATOM_TRIGGERED_BY))
        if (!is_at_rest(trigger) && !hashmap_contains(tr->jobs, trigger))
            add_stop(tr, trigger, u, "triggered by job");
    return 0;
}
