// How a transaction becomes installed jobs: what isn't needed goes, cycles are broken, every unit keeps one
// job.
#include "basic/log/log-context.h"
#include "basic/log/log-records.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/jobs/job-life.h"
#include "core/jobs/transaction.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/system-watches.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-messages.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-error.h"

#include <initializer_list>
#include <stdlib.h>

static Job *after(const Job *j) { return j->transaction.next; }
static const char *type_name(const Job *j) { return job_type_to_string(j->type); }

// ---- What isn't needed ----

static void mark_what_matters(Job *anchor) {
    anchor->matters_to_anchor = true;
    anchor->walk_from = nullptr;
    // The jobs still to visit form a stack linked by walk_from. A job is marked before it is
    // pushed, so it is pushed once at most, even when jobs need each other in a circle. If the
    // anchor A needs B by an edge that matters and B needs C by one that doesn't, C stays
    // unmarked.
    for (Job *to_visit = anchor; Job *j = to_visit;) {
        to_visit = j->walk_from;
        for (const JobDependency *edge : each_in_list<&JobDependency::of_subject>(j->subject_list))
            if (Job *needed = edge->object; edge->matters && !needed->matters_to_anchor) {
                needed->matters_to_anchor = true;
                needed->walk_from = to_visit;
                to_visit = needed;
            }
    }
}

static bool does_harm(const Job *j) {
    const bool stops = j->type == JOB_STOP &&
                       IN_SET(unit_active_state(j->unit), UNIT_ACTIVE, UNIT_RELOADING, UNIT_ACTIVATING);
    const bool changes = j->unit->job && job_types_conflict(j->type, j->unit->job->type);
    if (stops)
        log_unit_debug(j->unit, "%s/%s would stop a running service.", j->unit->id, type_name(j));
    if (changes)
        log_unit_debug(j->unit, "%s/%s would change existing job.", j->unit->id, type_name(j));
    return stops || changes;
}

// Returns after one deletion, because the jobs that need the deleted one go as well and the loops
// may stand on one of them. None that matters to the anchor can go along: whatever it needs by an
// edge that matters is marked too.
static bool delete_one_harmful_job(Transaction *tr) {
    for (Job *head : values<Job>(tr->jobs))
        for (Job *j : each_in_list<&Job::transaction>(head))
            if (!j->matters_to_anchor && does_harm(j)) {
                log_unit_debug(j->unit, "Deleting %s/%s to minimize impact.", j->unit->id, type_name(j));
                transaction_delete_job(tr, j, true);
                return true;
            }
    return false;
}

// One job that still has something to do keeps all jobs of the unit. So does one that conflicts
// with the installed job, which would otherwise go on to change the unit's state.
static bool is_redundant(const Transaction *tr, Job *head) {
    const Job *there = head->unit->job;
    for (const Job *j : each_in_list<&Job::transaction>(head))
        if (j == tr->anchor_job || !job_type_is_redundant(j->type, unit_active_state(j->unit)) ||
            (there && job_types_conflict(j->type, there->type)))
            return false;
    return true;
}

static void delete_redundant_jobs(Transaction *tr) {
    for (Job *head : values<Job>(tr->jobs)) // the entry at hand may go
        while (head && is_redundant(tr, head)) {
            const Unit *u = head->unit;
            transaction_delete_job(tr, head, false);
            head = hashmap_get<Job>(tr->jobs, u);
        }
}

// What nobody needs, then what only those jobs needed.
static void delete_unwanted_jobs(Transaction *tr) {
    Job *unwanted = nullptr;
    const auto look_at = [&](Job *j) {
        // An edge makes a job wanted whether it matters or not. Only the head of a unit's list is
        // taken, so that no job is pushed twice; one further back gets its turn when it has become
        // the head.
        if (!j || j == tr->anchor_job || j->object_list || j->transaction.previous)
            return;
        j->walk_from = unwanted;
        unwanted = j;
    };
    for (Job *head : values<Job>(tr->jobs))
        look_at(head);
    while (Job *j = unwanted) {
        unwanted = j->walk_from;
        // The edges are freed here and not left to transaction_delete_job, because each needed job
        // has to be looked at once its edge is gone. If only the unwanted B needs C, C is pushed
        // now; if D needs it too, C stays.
        while (JobDependency *edge = j->subject_list) {
            Job *needed = edge->object;
            job_dependency_free(edge);
            look_at(needed);
        }
        const Unit *u = j->unit;
        transaction_delete_job(tr, j, false);
        look_at(hashmap_get<Job>(tr->jobs, u));
    }
}

// ---- Cycles in the order ----

static bool unit_matters(Job *head) {
    for (const Job *j : each_in_list<&Job::transaction>(head))
        if (j->matters_to_anchor)
            return true;
    return false;
}

// The way back from the end of the walk to the job where the cycle closes.
struct Cycle {
    Job *closed_at, *last;
    uint32_t generation;

    Job *before(const Job *k) const {
        // closed_at was reached a second time, from last. For a walk A, B, C and again B,
        // closed_at is B and last is C: before(C) gives B and before(B) gives NULL, so A is left
        // out. The start of a walk points to itself, which ends the way back as well.
        const bool is_end = k == closed_at || k->walk_generation != generation || k->walk_from == k;
        return is_end ? nullptr : k->walk_from;
    }
};

// Every record about the cycle can be found by each of its units.
static LogContext *push_unit_fields(const Cycle &cycle) {
    const char *name = cycle.closed_at->manager->unit_log_field;
    strv fields = nullptr;
    for (const Job *k = cycle.last; k; k = cycle.before(k))
        (void) strv_extendf(&fields, "%s%s", name, k->unit->id);
    return log_context_new_strv_consume(fields);
}

// All units can stop, only not each before the others.
static bool let_stops_overlap(const Cycle &cycle) {
    // One job of another type, or one already installed, rules this out. Otherwise nothing is
    // deleted: one job of the cycle gives up its order, and the -EAGAIN from break_cycle has
    // everything verified again.
    for (const Job *k = cycle.last; k; k = cycle.before(k))
        if (k->type != JOB_STOP || k->installed)
            return false;
    Job *j = cycle.closed_at;
    j->ignore_order = true;
    log_struct(LOG_WARNING,
               LOG_MESSAGE("%s: Stopping regardless of the order to break the ordering cycle", j->unit->id));
    return true;
}

static int break_cycle(Transaction *tr, const Cycle &cycle, cv_bus_error *e) {
    const Job *j = cycle.closed_at;
    const LogFields units(push_unit_fields(cycle));
    const Job *dispensable = nullptr;
    // Goes backwards from last and picks the first unit none of whose jobs matter to the anchor. A
    // unit that takes part only with its installed job has no entry in tr->jobs and can't be
    // picked, as a transaction deletes only its own jobs.
    for (const Job *k = cycle.last; k; k = cycle.before(k)) {
        log_struct(LOG_WARNING,
                   LOG_MESSAGE("%s: Found %s on %s/%s", j->unit->id,
                               k == cycle.last ? "ordering cycle" : "dependency", k->unit->id, type_name(k)));
        auto *head = hashmap_get<Job>(tr->jobs, k->unit);
        if (!dispensable && head && !unit_matters(head))
            dispensable = k;
    }
    if (let_stops_overlap(cycle))
        return -EAGAIN;
    if (!dispensable) {
        log_struct(LOG_ERR, LOG_MESSAGE("%s: Unable to break cycle starting with %s/%s", j->unit->id,
                                        j->unit->id, type_name(j)));
        return cv_bus_error_setf(e, "org.freedesktop.corvane1.TransactionOrderIsCyclic",
                                 "Transaction order is cyclic. See system logs for details.");
    }

    Unit *u = dispensable->unit;
    log_struct(LOG_ERR, LOG_MESSAGE("%s: Job %s/%s deleted to break ordering cycle starting with %s/%s",
                                    j->unit->id, u->id, type_name(dispensable), j->unit->id, type_name(j)));
    OwnedString buffer;
    const char *label = unit_status_string(u, Out(buffer));
    unit_status_printf(u, STATUS_TYPE_NOTICE,
                       log_get_show_color() ? ANSI_HIGHLIGHT_RED " SKIP " ANSI_NORMAL : " SKIP ",
                       "Ordering cycle found, skipping %s", label);
    // The head is looked up anew each time, since a deletion may take along other jobs of this
    // unit. From here on dispensable may point to a freed job, so only u is used.
    while (auto *head = hashmap_get<Job>(tr->jobs, u))
        transaction_delete_job(tr, head, true);
    return -EAGAIN;
}

// How far the walk is at one job of its path.
struct Place {
    Job *job;
    UnitDependencyAtom order;
    UnitsOverEdges::Position other;
};

// A restart is a stop first, and a start once that is done.
enum class RestartsAre { Stops, Starts };

// The job of the unit that comes later in the configured order decides: b if a's unit is before
// b's, a if it is after. If job_compare gives 1 and a restart decides, the walk over stops gets
// false and the walk over starts gets true. A result of 0 gives false in both.
static bool runs_before(const Job *a, const Job *b, UnitDependencyAtom order, RestartsAre restarts) {
    const int r = job_compare(a, b, order);
    const Job *deciding = order == UNIT_ATOM_BEFORE ? b : a;
    return restarts == RestartsAre::Starts && deciding->type == JOB_RESTART ? r > 0 : r < 0;
}

// Others may be done by the time that a restart has become a start, unless they have to wait for it.
static bool counts(const Job *installed, RestartsAre restarts) {
    return restarts == RestartsAre::Stops || installed->state == JOB_WAITING ||
           installed->type == JOB_RESTART;
}

// Follows the jobs in the order in which they will run. -EAGAIN: the order has changed.
static int verify_order(Transaction *tr, Job *start, uint32_t generation, RestartsAre restarts,
                        OwnedBlock<Place> &path, cv_bus_error *e) {
    size_t depth = 0;
    for (Job *next = start, *from = nullptr;;) {
        // A job with an older generation hasn't been seen. With this one and walk_from set it is
        // on the path, so reaching it again closes a cycle; with walk_from at NULL it is finished
        // and passed over. The start has nobody before it and points to itself, as NULL would mean
        // finished.
        if (next && next->walk_generation != generation) {
            next->walk_from = from ? from : next;
            next->walk_generation = generation;
            TRY_NEW(greedy_realloc(path, depth + 1));
            path[depth++] = {next, UNIT_ATOM_BEFORE, units_over(next->unit, UNIT_ATOM_BEFORE).begin()};
        } else if (next && next->walk_from) {
            return break_cycle(tr, {next, from, generation}, e);
        }
        if (depth == 0)
            return 0;

        // Fetched anew each turn, as growing the path may move its places to another block.
        Place &at = path[depth - 1];
        from = at.job;
        next = nullptr;
        if (const Unit *other = *at.other) {
            ++at.other;
            // The transaction's own job stands for the unit before an installed one does. Only the
            // head of the list is compared, so a cycle through another job of the unit can stay
            // unseen until the jobs are merged.
            auto *j = hashmap_get<Job>(tr->jobs, other);
            if (!j && other->job && counts(other->job, restarts))
                j = other->job;
            next = j && runs_before(from, j, at.order, restarts) ? j : nullptr;
        } else if (at.order == UNIT_ATOM_BEFORE) {
            at = {from, UNIT_ATOM_AFTER, units_over(from->unit, UNIT_ATOM_AFTER).begin()};
        } else {
            from->walk_from = nullptr;
            --depth;
        }
    }
}

// A restart has one place in the order as a stop and another as a start, hence two walks; without
// restarts the second would find nothing more. Each walk takes a new generation, which makes older
// marks count as unseen. The first call uses 1 and, with a restart, 2; after -EAGAIN from the
// second walk the next call begins with 3.
static int verify_whole_order(Transaction *tr, uint32_t &generation, bool restarts, cv_bus_error *e) {
    OwnedBlock<Place> path;
    generation++;
    for (Job *head : values<Job>(tr->jobs)) {
        TRY(verify_order(tr, head, generation, RestartsAre::Stops, path, e));
        restarts = restarts || head->type == JOB_RESTART;
    }
    if (!restarts)
        return 0;
    generation++;
    for (Job *head : values<Job>(tr->jobs))
        TRY(verify_order(tr, head, generation, RestartsAre::Starts, path, e));
    return 0;
}

// ---- One job for each unit ----

static bool is_stopped_by_conflict(const Job *j) {
    if (j->type == JOB_STOP)
        for (const JobDependency *edge : each_in_list<&JobDependency::of_object>(j->object_list))
            if (edge->conflicts)
                return true;
    return false;
}

// NULL: both are needed.
static Job *choose_for_deletion(Job *j, Job *k) {
    // If the anchor needs one of the two, the other goes, whatever their types. Types decide only
    // between jobs that the anchor can both do without.
    if (j->matters_to_anchor || k->matters_to_anchor)
        return !j->matters_to_anchor ? j : !k->matters_to_anchor ? k : nullptr;
    const bool j_conflicted = is_stopped_by_conflict(j), k_conflicted = is_stopped_by_conflict(k);
    log_unit_debug(j->unit, "Looking at job %s/%s conflicted_by=%s", j->unit->id, type_name(j),
                   yes_no(j_conflicted));
    log_unit_debug(k->unit, "Looking at job %s/%s conflicted_by=%s", k->unit->id, type_name(k),
                   yes_no(k_conflicted));
    // A start wins over a stop, but not over one that another unit needs.
    if (j->type == JOB_STOP)
        return j_conflicted ? k : j;
    if (k->type == JOB_STOP)
        return k_conflicted ? j : k;
    return j;
}

static int delete_one_unmergeable_job(Transaction *tr, Job *head) {
    // Each pair is compared once: with three jobs, 1 with 2, 1 with 3, then 2 with 3. The loops
    // end at the first deletion, since it can free jobs that they stand on. -EINVAL means that no
    // two jobs conflict by themselves.
    for (Job *j : each_in_list<&Job::transaction>(head))
        for (Job *k : each_in_list<&Job::transaction>(after(j))) {
            if (!job_types_conflict(j->type, k->type))
                continue;
            Job *chosen = choose_for_deletion(j, k);
            if (!chosen)
                return -ENOEXEC;
            log_unit_debug(chosen->unit, "Fixing conflicting jobs %s/%s,%s/%s by deleting job %s/%s",
                           j->unit->id, type_name(j), k->unit->id, type_name(k), chosen->unit->id,
                           type_name(chosen));
            transaction_delete_job(tr, chosen, true);
            return 0;
        }
    return -EINVAL;
}

// Whoever asks for nothing to happen to a unit means it: the unit is at work on a reload already when others
// hand the reload back to it.
static int fold_type(JobType *type, const Job *k) {
    if (*type == JOB_NOP || k->type == JOB_NOP) {
        *type = JOB_NOP;
        return 0;
    }
    return job_type_merge_and_collapse(type, k->type, k->unit);
}

// The first job that doesn't go with those before it, or NULL.
static Job *fold_types(Job *head, JobType *ret) {
    *ret = head->type;
    for (Job *k : each_in_list<&Job::transaction>(after(head)))
        if (fold_type(ret, k) < 0)
            return k;
    return nullptr;
}

// -EAGAIN: a job went.
static int resolve_conflicts(Transaction *tr, cv_bus_error *e) {
    for (Job *head : values<Job>(tr->jobs)) {
        JobType type;
        const Job *k = fold_types(head, &type);
        if (!k)
            continue;
        // After a deletion k may be freed and the entry at hand gone, so the caller has to begin
        // again. On failure nothing was deleted, and k can still be named.
        if (delete_one_unmergeable_job(tr, head) >= 0)
            return -EAGAIN;
        return cv_bus_error_setf(e, "org.freedesktop.corvane1.TransactionJobsConflicting",
                                 "Transaction contains conflicting jobs '%s' and '%s' for %s. Probably "
                                 "contradicting requirement dependencies configured.",
                                 job_type_to_string(type), type_name(k), k->unit->id);
    }
    return 0;
}

// Frees other but leaves tr->anchor_job as it is, so the caller must not pass the anchor as other.
void transaction_merge_and_delete_job(Transaction *tr, Job *j, Job *other, JobType t) {
    check(j->unit == other->unit);
    check(!j->installed);
    j->type = t;
    j->state = JOB_WAITING;
    j->irreversible = j->irreversible || other->irreversible;
    j->matters_to_anchor = j->matters_to_anchor || other->matters_to_anchor;
    while (JobDependency *edge = other->subject_list) {
        list_remove<&JobDependency::of_subject>(other->subject_list, edge);
        edge->subject = j;
        list_prepend<&JobDependency::of_subject>(j->subject_list, edge);
    }
    while (JobDependency *edge = other->object_list) {
        list_remove<&JobDependency::of_object>(other->object_list, edge);
        edge->object = j;
        list_prepend<&JobDependency::of_object>(j->object_list, edge);
    }
    // With object_list emptied above, nobody needs other any more, so true takes no further job
    // along.
    transaction_delete_job(tr, other, true);
}

static void merge_jobs(Transaction *tr) {
    for (Job *j : values<Job>(tr->jobs)) {
        JobType type;
        // Holds because resolve_conflicts has returned 0. The type is folded from the whole list
        // first, since each merge overwrites the type of the job that is kept.
        check(!fold_types(j, &type));
        while (Job *k = after(j)) {
            // The anchor survives wherever it stands. Of jobs 1, 2, 3 with 2 as the anchor, 1 goes
            // into 2 and then 3 into 2; with 3 as the anchor, 2 goes into 1 and then 1 into 3.
            Job *kept = k == tr->anchor_job ? k : j;
            transaction_merge_and_delete_job(tr, kept, kept == k ? j : k, type);
            j = kept;
        }
    }
}

// ---- Installing ----

static int refuse_destruction(const Transaction *tr, JobMode mode, cv_bus_error *e) {
    // Each unit has one job by now, so the heads are all there is to compare. An irreversible
    // installed job is protected in every mode, others only in JOB_FAIL mode.
    for (const Job *j : values<Job>(tr->jobs)) {
        const Job *there = j->unit->job;
        if (there && (mode == JOB_FAIL || there->irreversible) && job_types_conflict(j->type, there->type))
            return cv_bus_error_setf(e, "org.freedesktop.corvane1.TransactionIsDestructive",
                                     "Transaction for %s/%s is destructive (%s has '%s' job queued, but '%s' "
                                     "is included in transaction).",
                                     tr->anchor_job->unit->id, type_name(tr->anchor_job), j->unit->id,
                                     type_name(there), type_name(j));
    }
    return 0;
}

static void cancel_other_jobs(const Transaction *tr, Manager *m) {
    for (Job *j : values<Job>(m->jobs)) // the one at hand may go
        if (!j->unit->ignore_on_isolate && !hashmap_contains(tr->jobs, j->unit))
            job_finish_and_invalidate(j, JOB_CANCELED, false, false);
}

static int enter_ids(Transaction *tr, Manager *m) {
    for (Job *j : values<Job>(tr->jobs)) {
        const int r = hashmap_ensure_put(&m->jobs, nullptr, number_pointer(j->id), j);
        if (r >= 0)
            continue;
        // Takes back what was entered, so that the manager doesn't keep jobs that the transaction
        // still owns. Removal by number and value skips those not entered yet.
        for (Job *entered : values<Job>(tr->jobs))
            hashmap_remove_value(m->jobs, number_pointer(entered->id), entered);
        return r;
    }
    return 0;
}

static void install(Transaction *tr, Manager *m, Job *j, JobMode mode, Set *affected_jobs) {
    const bool is_anchor = j == tr->anchor_job;
    // Takes the job out of tr->jobs, which brings the loop in apply to its end. Jobs that needed
    // it stay, to be installed in their turn.
    transaction_unlink_job(tr, j, false);
    Job *installed = job_install(j, mode == JOB_RESTART_DEPENDENCIES && is_anchor);
    // A job other than j stands for it from now on. The manager's entry for j and the anchor would
    // otherwise point to freed memory.
    if (installed != j) {
        if (is_anchor)
            tr->anchor_job = installed;
        hashmap_remove_value(m->jobs, number_pointer(j->id), j);
        job_free(j);
    }
    job_add_to_run_queue(installed);
    job_add_to_dbus_queue(installed);
    (void) job_start_timer(installed, false);
    job_shutdown_magic(installed);
    if (affected_jobs)
        (void) set_put(affected_jobs, installed);
}

static int apply(Transaction *tr, Manager *m, JobMode mode, Set *affected_jobs) {
    TRY(enter_ids(tr, m)); // first: without any job the manager would take its start for finished
    if (IN_SET(mode, JOB_ISOLATE, JOB_FLUSH))
        cancel_other_jobs(tr, m);
    // Nothing after enter_ids reports a failure, and enter_ids undoes its own work, so the
    // transaction is installed whole or not at all.
    while (auto *j = hashmap_first<Job>(tr->jobs))
        install(tr, m, j, mode, affected_jobs);
    return 0;
}

// Needs an anchor. On 0 the transaction is empty, as transaction_free demands; on failure no job
// was installed, and those left are for transaction_abort_and_free to delete.
int transaction_activate(Transaction *tr, Manager *m, JobMode mode, Set *affected_jobs, cv_bus_error *e) {
    bool restarts = false;
    for (Job *j : values<Job>(m->jobs)) {
        // Generations start again with each transaction, so a job left at 2 by an earlier one
        // would look as if this one's second walk had been there.
        j->walk_generation = 0;
        restarts = restarts || j->type == JOB_RESTART;
    }
    mark_what_matters(tr->anchor_job);

    const auto collect_garbage = [&] {
        if (mode != JOB_ISOLATE) // its stops are wanted by nobody
            delete_unwanted_jobs(tr);
    };
    if (mode == JOB_FAIL)
        while (delete_one_harmful_job(tr)) // which may take others along
            ;
    delete_redundant_jobs(tr);

    uint32_t generation = 0;
    const auto break_cycles = [&] {
        int r;
        while ((r = verify_whole_order(tr, generation, restarts, e)) == -EAGAIN)
            collect_garbage();
        if (r < 0)
            log_warning("Requested transaction contains an unfixable cyclic ordering dependency: %s",
                        BusErrorText(e, r).text);
        return r;
    };
    collect_garbage();
    TRY(break_cycles());

    // Has to be found out now, as merging leaves one job for each unit.
    bool has_several = false;
    for (const Job *head : values<Job>(tr->jobs))
        has_several = has_several || after(head);
    int r;
    while ((r = resolve_conflicts(tr, e)) == -EAGAIN)
        collect_garbage();
    if (r < 0) {
        log_warning("Requested transaction contains unmergeable jobs: %s", BusErrorText(e, r).text);
        return r;
    }
    merge_jobs(tr);
    // A unit may have lost its only useful job to a conflict, or the merged type may have nothing
    // to do.
    delete_redundant_jobs(tr);
    if (has_several) // a job that went may have hidden a cycle, whose jobs would wait for ever
        TRY(break_cycles());

    r = refuse_destruction(tr, mode, e);
    if (r < 0) {
        log_notice("Requested transaction contradicts existing jobs: %s", BusErrorText(e, r).text);
        return r;
    }
    r = apply(tr, m, mode, affected_jobs);
    if (r < 0)
        return log_warning_errno(r, "Failed to apply transaction: %m");

    check(hashmap_isempty(tr->jobs));
    if (!hashmap_isempty(m->jobs))
        (void) manager_allocate_idle_pipe(m);
    return 0;
}
