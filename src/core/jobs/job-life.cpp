/*
 * Takes a job from its place on a unit to its end. job_install() or job_install_deserialized()
 * puts it in one of the unit's two slots, the run queue hands it to job_run_and_invalidate(), and
 * job_finish_and_invalidate() ends it after an immediate answer, a time-out or a cancellation. The
 * end can fail the jobs of other units and wakes those that waited for their turn. Counters and
 * queues live in the manager and must match the jobs installed. After a function whose name ends
 * in _and_invalidate, the job may be freed and its pointer must not be used.
 */
#include "core/jobs/job-life.h"

#include "basic/log/log-records.h"
#include "basic/system/virtualization.h"
#include "basic/text/string-vector.h"
#include "core/bus/job-signals.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/jobs/job-messages.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager-state.h"
#include "core/units/activation-details.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-loop.h"
#include "shared/process/background-tasks.h"

#include <initializer_list>
#include <stdlib.h>

// ---- On its unit ----

static Job **slot_for(Unit *u, JobType type) { return type == JOB_NOP ? &u->nop_job : &u->job; }

// True if a running job of type a already does what b asks for, that is, if merging b into a
// leaves a as it is.
static bool covers(JobType a, JobType b) {
    return b == JOB_NOP || (a != JOB_NOP && job_type_lookup_merge(a, b) == a);
}

// Folds the other job into the installed one. The other stays with the caller, who still has to
// free it.
void job_merge_into_installed(Job *j, Job *other) {
    check(j->installed);
    check(j->unit == other->unit);
    if (j->type == JOB_NOP) {
        check(other->type == JOB_NOP);
    } else {
        check(job_type_merge_and_collapse(&j->type, other->type, j->unit) >= 0);
        // The installed job keeps its own details if it has some. Otherwise they are moved, and
        // the other's pointer is cleared because job_free() drops a reference for each job.
        if (!j->activation_details) {
            j->activation_details = other->activation_details;
            other->activation_details = nullptr;
        }
    }
    j->irreversible = j->irreversible || other->irreversible;
    j->ignore_order = j->ignore_order || other->ignore_order;
}

// Returns the job that now holds the slot. If that isn't the one passed in, the passed job was
// merged and still belongs to the caller. The returned job isn't put in the run queue here.
Job *job_install(Job *j, bool refuse_late_merge) {
    check(!j->installed);
    // Types from JOB_TRY_RESTART on must have been turned into one of the lower ones before, as
    // they have no meaning on a unit.
    check(j->type >= 0 && j->type < _JOB_TYPE_MAX_IN_TRANSACTION);
    check(j->state == JOB_WAITING);
    Unit *u = j->unit;
    Job **slot = slot_for(u, j->type);

    if (Job *there = *slot; there && job_types_conflict(j->type, there->type)) {
        // Not recursive: the job gives way to another for the same unit, so those that depend on
        // it aren't failed.
        job_finish_and_invalidate(there, JOB_CANCELED, false, false);
    } else if (there) {
        // A reload that runs may have read the settings already: a new one has to follow it.
        const bool takes_in = there->state == JOB_WAITING ||
                              (!refuse_late_merge && j->type != JOB_RELOAD && covers(there->type, j->type));
        // The merge may change the installed job's type, so whether it takes the new one in had to
        // be settled before.
        job_merge_into_installed(there, j);
        if (takes_in) {
            log_unit_debug(u, "Merged %s/%s into installed job %s/%s as %u", u->id,
                           job_type_to_string(j->type), u->id, job_type_to_string(there->type), there->id);
        } else {
            log_unit_debug(u, "Merged into running job, re-running: %s/%s as %u", u->id,
                           job_type_to_string(there->type), there->id);
            // The running job doesn't cover the new one, so it goes back to waiting and has to run
            // again with the merged type.
            job_set_state(there, JOB_WAITING);
        }
        return there;
    }

    // Either the slot was empty or the cancelled job has left it. Overwriting a job here would
    // leave it installed with nothing pointing to it from its unit.
    check(!*slot);
    *slot = j;
    j->installed = true;
    // A running total: job_uninstall() doesn't lower it.
    ++j->manager->n_installed_jobs;
    log_unit_debug(u, "Installed new job %s/%s as %u", u->id, job_type_to_string(j->type), j->id);
    job_add_to_gc_queue(j);
    job_add_to_dbus_queue(j);
    unit_add_to_dbus_queue(u);
    return j;
}

// Puts back a job read from stored state. Unlike job_install() it neither merges nor cancels, and
// it also enters the job in the manager's table. On an error the job isn't installed and stays
// with the caller.
int job_install_deserialized(Job *j) {
    check(!j->installed);
    Unit *u = j->unit;
    // Stored numbers aren't taken on trust: the type selects a slot, and only those below the
    // transaction limit may be installed. The name can be null for a number outside the table.
    if (j->type < 0 || j->type >= _JOB_TYPE_MAX_IN_TRANSACTION) {
        const char *name = job_type_to_string(j->type);
        return log_unit_debug_errno(u, -EINVAL, "Invalid job type %s in deserialization.",
                                    name ? name : "n/a");
    }
    Job **slot = slot_for(u, j->type);
    if (*slot)
        return log_unit_debug_errno(u, -EEXIST,
                                    "Unit already has a job installed. Not installing deserialized job.");
    if (j->id == 0)
        j->id = manager_get_new_job_id(j->manager);
    // Comes before the slot is set, so that a duplicate id or lack of memory leaves the unit
    // unchanged.
    const int r = hashmap_ensure_put(&j->manager->jobs, nullptr, number_pointer(j->id), j);
    if (r == -EEXIST)
        return log_unit_debug_errno(u, r, "Job ID %u already used, cannot deserialize job.", j->id);
    if (r < 0)
        return log_unit_debug_errno(u, r, "Failed to insert job into jobs hash table: %m");
    *slot = j;
    j->installed = true;
    // The state was set while the job wasn't installed, and job_set_state() doesn't count such
    // jobs.
    if (j->state == JOB_RUNNING)
        ++j->manager->n_running_jobs;
    log_unit_debug(u, "Reinstalled deserialized job %s/%s as %u", u->id, job_type_to_string(j->type), j->id);
    return 0;
}

// Takes the job off its unit and out of the manager's table but doesn't free it; job_free() has to
// follow for that.
void job_uninstall(Job *j) {
    check(j->installed);
    // Has to happen while the job is still installed, or the count of running jobs would stay one
    // too high.
    job_set_state(j, JOB_WAITING);
    Job **slot = slot_for(j->unit, j->type);
    check(*slot == j);
    // Clients that come back after a reload find the job as it was.
    if (!MANAGER_IS_RELOADING(j->manager))
        bus_job_send_removed_signal(j);
    *slot = nullptr;
    // Without this job, the unit may have nothing left that keeps it loaded.
    unit_add_to_gc_queue(j->unit);
    unit_add_to_dbus_queue(j->unit);
    hashmap_remove_value(j->manager->jobs, number_pointer(j->id), j);
    j->installed = false;
}

// The job must be off its unit and out of any transaction, with no links to other jobs. Null is
// returned for the caller's pointer.
Job *job_free(Job *j) {
    check(!j->installed);
    check(!j->transaction.previous);
    check(!j->transaction.next);
    check(!j->subject_list);
    check(!j->object_list);
    // The queues hold plain pointers to the job, so it has to leave each of them before its memory
    // goes.
    if (j->in_run_queue)
        prioq_remove(j->manager->run_queue, j, &j->run_queue_index);
    j->manager->dbus_job_queue.remove(j);
    j->manager->gc_job_queue.remove(j);
    // The timer's callback gets this job as its userdata and must not outlive it.
    cv_event_source_disable_unref(j->timer_event_source);
    cv_bus_track_unref(j->bus_track);
    strv_free(j->subscribed_names);
    activation_details_unref(j->activation_details);
    free(j);
    return nullptr;
}

// Keeps the manager's count of running jobs in step. Jobs that aren't installed change their state
// without being counted.
void job_set_state(Job *j, JobState state) {
    check(state >= 0 && state < _JOB_STATE_MAX);
    if (j->state == state)
        return;
    j->state = state;
    if (!j->installed)
        return;
    Manager *m = j->manager;
    if (state == JOB_RUNNING) {
        ++m->n_running_jobs;
        return;
    }
    // There are just two states, so an installed job that gets here went from running to waiting.
    check(m->n_running_jobs > 0);
    // With the last running job gone, the event source that reports on jobs in progress has no
    // purpose.
    if (--m->n_running_jobs == 0)
        m->jobs_in_progress_event_source = cv_event_source_disable_unref(m->jobs_in_progress_event_source);
}

// ---- Queues ----

void job_add_to_run_queue(Job *j) {
    check(j->installed);
    // Callers needn't ask first: wake_neighbours() may come to the same job through several units.
    if (j->in_run_queue)
        return;
    const int r = prioq_put(j->manager->run_queue, j, &j->run_queue_index);
    if (r < 0)
        (void) log_warning_errno(r, "Failed put job in run queue, ignoring: %m");
    else
        j->in_run_queue = true;
    manager_trigger_run_queue(j->manager);
}

void job_add_to_dbus_queue(Job *j) {
    check(j->installed);
    j->manager->dbus_job_queue.add(j);
}

void job_add_to_gc_queue(Job *j) {
    if (!j->gc_queue.waits() && job_may_gc(j))
        j->manager->gc_job_queue.add(j);
}

// The first unit whose job comes before (sign 1) or after (sign -1) this one.
static Unit *ordered_neighbour(const Job *j, UnitDependencyAtom order, int sign) {
    // Units without a job don't hold anybody back. A comparison of 0 means no order between the
    // jobs, and matches neither sign.
    for (Unit *other : units_over(j->unit, order))
        if (other->job && job_compare(j, other->job, order) * sign > 0)
            return other;
    return nullptr;
}

// Tells whether nobody needs the job any more. The unit's type must allow collection, no message
// may be pending, and no client may be watching. Asking can change the job, as a mark left by
// closed private connections is cleared.
bool job_may_gc(Job *j) {
    if (!UNIT_VTABLE(j->unit)->gc_jobs || j->dbus_queue.waits() || cv_bus_track_count(j->bus_track) > 0)
        return false;
    if (j->held_by_private_bus) {
        if (!set_isempty(j->manager->private_buses))
            return false;
        j->held_by_private_bus = false; // who held it is gone
    }
    // A job that others wait for is kept: without it they would start as if their turn had come.
    return j->type != JOB_NOP && !ordered_neighbour(j, UNIT_ATOM_BEFORE, -1) &&
           !ordered_neighbour(j, UNIT_ATOM_AFTER, -1);
}

// ---- Running ----

static bool job_is_runnable(const Job *j) {
    // Both kinds skip the test of the order altogether.
    if (j->ignore_order || j->type == JOB_NOP)
        return true;
    // Each direction of the order is searched for a job that has to go first. The job must then
    // wait for that one to end.
    if (const Unit *other = ordered_neighbour(j, UNIT_ATOM_AFTER, 1)) {
        log_unit_debug(j->unit, "starting held back, waiting for: %s", other->id);
        return false;
    }
    if (const Unit *other = ordered_neighbour(j, UNIT_ATOM_BEFORE, 1)) {
        log_unit_debug(j->unit, "stopping held back, waiting for: %s", other->id);
        return false;
    }
    return true;
}

// The operation may end the job, or put another in its place: *j is what is left of it.
static int job_perform_on_unit(Job **j) {
    // All that is needed later is copied first, since the unit's operation may free the job.
    // Afterwards it is looked up by its id, and null means that it is gone.
    Manager *m = (*j)->manager;
    Unit *u = (*j)->unit;
    const uint32_t id = (*j)->id;
    JobType type = (*j)->type;
    int r;
    switch (type) {
    case JOB_START:
        r = unit_start(u, (*j)->activation_details);
        break;
    case JOB_RESTART:
        // A restart begins as a stop. Only this local copy changes, for the message; the job
        // remains JOB_RESTART, by which job_finish_and_invalidate() knows that a start has to
        // follow.
        type = JOB_STOP;
        [[fallthrough]];
    case JOB_STOP:
        r = unit_stop(u);
        break;
    case JOB_RELOAD:
        r = unit_reload(u);
        break;
    default:
        // The caller deals with the remaining types, JOB_VERIFY_ACTIVE and JOB_NOP, itself.
        check_not_reached();
    }
    *j = manager_get_job(m, id);
    // A restart whose stop took no time waits for its start by now, and has reported the stop.
    if (*j && (*j)->state == JOB_RUNNING && r > 0)
        job_emit_start_message(u, id, type);
    return r;
}

// Has no success value, as there is nothing to run. An active unit ends the job as done, an
// activating one sends it back to waiting, and in other states the job is skipped.
static int verify_active(Unit *u) {
    const UnitActiveState state = unit_active_state(u);
    return UNIT_IS_ACTIVE_OR_RELOADING(state) ? -EALREADY : state == UNIT_ACTIVATING ? -EAGAIN : -EBADR;
}

// What the refusals of the unit's operations mean for a job.
static JobResult result_for(int error) {
    static constexpr struct {
        int error;
        JobResult result;
    } results[] = {
        {-EALREADY, JOB_DONE},          {-ECOMM, JOB_DONE}, // the unit's conditions don't hold
        {-EBADR, JOB_SKIPPED},          {-ENOEXEC, JOB_INVALID},    {-EPROTO, JOB_ASSERT},
        {-EOPNOTSUPP, JOB_UNSUPPORTED}, {-ENOLINK, JOB_DEPENDENCY}, {-ESTALE, JOB_ONCE},
    };
    // An error that isn't listed makes the job fail. -EAGAIN is missing from the list because the
    // caller handles it before.
    for (const auto &known : results)
        if (known.error == error)
            return known.result;
    return JOB_FAILED;
}

// Runs one job from the run queue. -EAGAIN means that it still waits; with 0 or more it may be
// under way or gone already.
int job_run_and_invalidate(Job *j) {
    check(j->installed);
    check(j->type < _JOB_TYPE_MAX_IN_TRANSACTION);
    check(j->in_run_queue);
    // The job leaves the queue before anything else, so that it can be queued again while it runs.
    prioq_remove(j->manager->run_queue, j, &j->run_queue_index);
    j->in_run_queue = false;
    // A job may be queued while it runs, for instance when a neighbour's job ends.
    if (j->state != JOB_WAITING)
        return 0;
    // The job isn't queued again here. wake_neighbours() does that when a job it waits for ends.
    if (!job_is_runnable(j))
        return -EAGAIN;

    (void) job_start_timer(j, true);
    // Must come before the operation, which may finish the job at once. job_perform_on_unit() also
    // tells by this state whether the job is still under way.
    job_set_state(j, JOB_RUNNING);
    job_add_to_dbus_queue(j);

    int r;
    switch (j->type) {
    case JOB_VERIFY_ACTIVE:
        r = verify_active(j->unit);
        break;
    case JOB_NOP:
        // Gives JOB_DONE and, as "already" done, no message.
        r = -EALREADY;
        break;
    case JOB_RELOAD:
        r = job_perform_on_unit(&j);
        break;
    default:
        r = job_perform_on_unit(&j);
        if (r == -EBADR) // such units change by themselves, and that ends the job
            return 0;
    }
    // Either the job is gone, or the operation has begun and the job stays in the running state.
    if (!j || r >= 0)
        return r;
    // The unit can't do it yet. The job waits outside the run queue until something queues it
    // again.
    if (r == -EAGAIN) {
        job_set_state(j, JOB_WAITING);
        return r;
    }
    return job_finish_and_invalidate(j, result_for(r), true, r == -EALREADY);
}

// ---- The end ----

// A job that is gone.
struct Ended {
    Unit *unit;
    JobType type;
    JobResult result;
};

// Copies what the follow-up needs, because the job is freed here and its pointer is dead
// afterwards. Only failed and invalid jobs count as failures, not time-outs or dependencies.
static Ended end_job(Job *j, JobResult result) {
    const Ended ended = {j->unit, j->type, result};
    if (IN_SET(result, JOB_FAILED, JOB_INVALID))
        ++j->manager->n_failed_jobs;
    job_uninstall(j);
    job_free(j);
    return ended;
}

// The edges over which the end of a job fails others.
static UnitDependencyAtom failing_edges(const Ended &ended) {
    // A start can be done while its unit isn't active, for example when the unit's conditions
    // don't hold and -ECOMM became JOB_DONE. Units that need it active must then fail all the
    // same.
    if (ended.result == JOB_DONE)
        return IN_SET(ended.type, JOB_START, JOB_RELOAD) &&
                       !UNIT_IS_ACTIVE_OR_RELOADING(unit_active_state(ended.unit))
                   ? UNIT_ATOM_FAIL_ON_INACTIVE_START
                   : UnitDependencyAtom();
    // Other types, such as a restart, have no such edges, so their bad end fails nobody else.
    return IN_SET(ended.type, JOB_START, JOB_VERIFY_ACTIVE) ? UNIT_ATOM_FAIL_ON_START_FAILURE
           : ended.type == JOB_STOP                         ? UNIT_ATOM_FAIL_ON_STOP_FAILURE
                                                            : UnitDependencyAtom();
}

// Has to run before end_job(), while the job still exists. "already" leaves out the message but
// not the debug line.
static void tell_end(Job *j, JobResult result, bool already) {
    j->result = result;
    log_unit_debug(j->unit, "Job %u %s/%s finished, result=%s", j->id, j->unit->id,
                   job_type_to_string(j->type), job_result_to_string(result));
    if (!already)
        job_emit_done_message(j->unit, j->id, j->type, result);
}

// Then those that fail with them: a chain of them may be long.
static void fail_dependents(const Ended &first, OwnedBlock<Ended> &others, size_t &n_others) {
    // The list serves as result and as queue: n_others grows while i catches up. If the first job
    // fails A and B, n_others is 2; A is examined with i at 1, then B with i at 2, and if nothing
    // was added the loop ends. Each entry is copied, as growing the list may move it.
    Ended ended = first;
    for (size_t i = 0;; ended = others.get()[i++]) {
        if (const UnitDependencyAtom edges = failing_edges(ended))
            for (const Unit *other : units_over(ended.unit, edges)) {
                Job *j = other->job;
                if (!j || !IN_SET(j->type, JOB_START, JOB_VERIFY_ACTIVE))
                    continue;
                // Room is made before the job ends, so that no ended job lacks its record. If
                // memory runs out, the remaining jobs are left as they are.
                if (!greedy_realloc(others, n_others + 1))
                    return static_cast<void>(log_oom());
                tell_end(j, JOB_DEPENDENCY, false);
                others.get()[n_others++] = end_job(j, JOB_DEPENDENCY);
            }
        if (i == n_others)
            return;
    }
}

// Both directions are needed, as the order of two jobs depends on their types too. A neighbour may
// now be able to run, or may have lost the job that kept it from being collected.
static void wake_neighbours(Unit *u) {
    for (const UnitDependencyAtom order : {UNIT_ATOM_AFTER, UNIT_ATOM_BEFORE})
        for (const Unit *other : units_over(u, order))
            if (other->job) {
                job_add_to_run_queue(other->job);
                job_add_to_gc_queue(other->job);
            }
}

static void recheck_others(Unit *u) {
    wake_neighbours(u);
    unit_queue_checks(u, unit_active_state(u)); // they leave out units with jobs
}

// Units that mend a failure may need the one that failed, and fail with it at once.
static void start_on_failure(Unit *u) {
    // The limit keeps units that fail and start one another from going round without end.
    if (ratelimit_below(&u->auto_start_stop_ratelimit))
        unit_start_on_failure(u, "OnFailure=", UNIT_ATOM_ON_FAILURE, u->on_failure_job_mode);
    else
        log_unit_warning(u, "Not triggering OnFailure= dependencies since that happened too often recently.");
}

static void follow_end(const Ended &ended) {
    Unit *u = ended.unit;
    if (UNIT_VTABLE(u)->job_ended)
        UNIT_VTABLE(u)->job_ended(u);
    // The unit's state may stay as it is, so nobody else would tell those who wait for the failure.
    if (IN_SET(ended.result, JOB_TIMEOUT, JOB_DEPENDENCY)) {
        log_struct(LOG_NOTICE, "JOB_TYPE=%s", job_type_to_string(ended.type), "JOB_RESULT=%s",
                   job_result_to_string(ended.result), u->manager->unit_log_format_string, u->id,
                   LOG_MESSAGE("%s: Job %s/%s failed with result '%s'.", u->id, u->id,
                               job_type_to_string(ended.type), job_result_to_string(ended.result)));
        if (!UNIT_VTABLE(u)->fails_soon || !UNIT_VTABLE(u)->fails_soon(u))
            start_on_failure(u);
    }
    unit_submit_to_trigger_notify_queue(u);
    recheck_others(u);
}

// Ends an installed job. With "recursive", jobs of dependent units fail along with it. A finished
// restart is the exception: the same job goes on as a start and stays installed.
int job_finish_and_invalidate(Job *j, JobResult result, bool recursive, bool already) {
    check(j->installed);
    check(j->type < _JOB_TYPE_MAX_IN_TRANSACTION);
    Manager *m = j->manager;
    Unit *u = j->unit;
    tell_end(j, result, already);
    if (result == JOB_DONE && j->type == JOB_RESTART) { // the first half
        log_unit_debug(u, "Converting job %s/%s -> %s/%s", u->id, job_type_to_string(j->type), u->id,
                       job_type_to_string(JOB_START));
        j->type = JOB_START;
        // The stop is counted as ended, and the start has to wait for its own turn in the order.
        job_set_state(j, JOB_WAITING);
        job_add_to_dbus_queue(j);
        job_add_to_run_queue(j);
        job_add_to_gc_queue(j);
        recheck_others(u);
    } else {
        // All jobs of the chain are ended before any follow-up begins. A follow-up may start other
        // units, and their new jobs must not be caught by the same chain.
        const Ended ended = end_job(j, result);
        OwnedBlock<Ended> others;
        size_t n_others = 0;
        if (recursive)
            fail_dependents(ended, others, n_others);
        // Goes from the last dependent back to the first, and then to the job that began it.
        while (n_others > 0)
            follow_end(others.get()[--n_others]);
        follow_end(ended);
    }
    // Uses the copy of the manager, as the job may be gone.
    manager_check_finished(m);
    return 0;
}

// ---- Who waits for whom ----

static int collect_neighbours(const Job *j, UnitDependencyAtom first, int sign, Job ***ret) {
    // Collects the jobs on one side of this one: sign 1 for those before it, -1 for those after
    // it. Returns their number or an error, and the caller frees the list.
    const UnitDependencyAtom orders[] = {first,
                                         first == UNIT_ATOM_AFTER ? UNIT_ATOM_BEFORE : UNIT_ATOM_AFTER};
    size_t room = 0, n = 0;
    // Counts all neighbours that have a job, which may be more than fit the sign. The list is thus
    // large enough, and it may be allocated even if nothing ends up in it.
    for (const UnitDependencyAtom order : orders)
        for (const Unit *other : units_over(j->unit, order))
            room += other->job != nullptr;
    if (room == 0) {
        *ret = nullptr;
        return 0;
    }
    auto *jobs = static_cast<Job **>(calloc(room, sizeof(Job *)));
    if (!jobs)
        return -ENOMEM;
    for (const UnitDependencyAtom order : orders)
        for (const Unit *other : units_over(j->unit, order))
            if (other->job && job_compare(j, other->job, order) * sign > 0)
                jobs[n++] = other->job;
    *ret = jobs;
    // A unit can be reached through both orders, so the number comes from sort_job_list() and not
    // from n.
    return static_cast<int>(sort_job_list(jobs, n));
}

int job_get_before(Job *j, Job ***ret) { return collect_neighbours(j, UNIT_ATOM_AFTER, 1, ret); }
int job_get_after(Job *j, Job ***ret) { return collect_neighbours(j, UNIT_ATOM_BEFORE, -1, ret); }

// ---- Time-outs ----

static int job_dispatch_timer(cv_event_source *s, uint64_t, void *userdata) {
    auto *j = static_cast<Job *>(userdata);
    check(s == j->timer_event_source);
    // The unit is kept apart because the next step frees the job together with this timer; the
    // emergency action must work without them.
    Unit *u = j->unit;
    log_unit_warning(u, "Job %s/%s timed out.", u->id, job_type_to_string(j->type));
    job_finish_and_invalidate(j, JOB_TIMEOUT, true, false);
    emergency_action(u->manager, u->job_timeout_action, EMERGENCY_ACTION_IS_WATCHDOG | EMERGENCY_ACTION_WARN,
                     u->job_timeout_reboot_arg, -1, "job timed out");
    return 0;
}

// Drops an earlier timer first, so that a job has at most one.
static int add_timer(Job *j, usec_t deadline, const char *description) {
    j->timer_event_source = cv_event_source_disable_unref(j->timer_event_source);
    TRY(cv_event_add_time(j->manager->event, &j->timer_event_source, CLOCK_MONOTONIC, deadline, 0,
                          job_dispatch_timer, j));
    (void) cv_event_source_set_description(j->timer_event_source, description);
    return 0;
}

// Called for waiting and for running jobs, which have separate time-outs but share one timer. The
// earlier deadline wins. A job queued at 100 s with 90 s allowed is due at 190 s. If it runs from
// 150 s with 30 s allowed, the timer moves to 180 s; with 60 s it would be 210 s, and 190 s stays.
int job_start_timer(Job *j, bool job_running) {
    // A job that still waits keeps its first start time and deadline when it is asked for again.
    if (!job_running && j->timer_event_source)
        return 0;
    usec_t &begin = job_running ? j->begin_running_usec : j->begin_usec;
    const usec_t timeout = job_running ? j->unit->job_running_timeout : j->unit->job_timeout;
    begin = now(CLOCK_MONOTONIC);
    if (timeout == USEC_INFINITY)
        return 0;
    const usec_t deadline = usec_add(begin, timeout);
    if (!j->timer_event_source)
        return add_timer(j, deadline, "job-start");
    usec_t current;
    TRY(cv_event_source_get_time(j->timer_event_source, &current));
    // The timer is only moved forward, since running must not extend the limit on the whole job.
    return deadline < current ? cv_event_source_set_time(j->timer_event_source, deadline) : 0;
}

// Gives the earlier of the job's deadline and the unit's own, and returns 1. If neither exists, it
// returns 0 with *ret set to 0; an error comes back negative.
int job_get_timeout(Job *j, usec_t *ret) {
    usec_t of_job = USEC_INFINITY, of_unit = USEC_INFINITY;
    if (j->timer_event_source)
        TRY(cv_event_source_get_time(j->timer_event_source, &of_job));
    if (UNIT_VTABLE(j->unit)->get_timeout)
        TRY(UNIT_VTABLE(j->unit)->get_timeout(j->unit, &of_unit));
    const usec_t earlier = of_job < of_unit ? of_job : of_unit;
    *ret = earlier == USEC_INFINITY ? 0 : earlier;
    return earlier != USEC_INFINITY;
}

// Brings a restored job back to life, after job_install_deserialized(). Only waiting jobs are
// queued, as the operation of a running one has begun already.
int job_coldplug(Job *j) {
    (void) bus_job_coldplug_bus_track(j);
    if (j->state == JOB_WAITING)
        job_add_to_run_queue(j);
    job_add_to_gc_queue(j);

    // Zero means that no timer was started for this job.
    if (j->begin_usec == 0)
        return 0;
    // Deadlines are worked out from the stored start times, so the job gets no extra time from a
    // reload. An infinite time-out has to come out of usec_add() as USEC_INFINITY for the test
    // below.
    usec_t deadline = usec_add(j->begin_usec, j->unit->job_timeout);
    if (timestamp_is_set(j->begin_running_usec)) {
        const usec_t running = usec_add(j->begin_running_usec, j->unit->job_running_timeout);
        deadline = running < deadline ? running : deadline;
    }
    if (deadline == USEC_INFINITY)
        return 0;
    const int r = add_timer(j, deadline, "job-timeout");
    if (r < 0)
        (void) log_unit_debug_errno(j->unit, r, "Failed to restart timeout for job: %m");
    return r;
}

// ---- The rest ----

void job_shutdown_magic(Job *j) {
    // Acts on the start of shutdown.target in the system manager alone; any other job passes
    // without effect.
    if (j->type != JOB_START || !MANAGER_IS_SYSTEM(j->manager) || !unit_has_name(j->unit, "shutdown.target"))
        return;
    j->manager->no_console_output = false;
    manager_invalidate_startup_units(j->manager);
    // Much is written while services stop. What is written already needn't wait for the end.
    if (detect_container() <= 0)
        (void) asynchronous_sync(nullptr);
}

// The first details stay, and the job takes its own reference, which job_free() gives back. Null
// for either argument does nothing.
void job_set_activation_details(Job *j, ActivationDetails *details) {
    if (j && !j->activation_details && details)
        j->activation_details = activation_details_ref(details);
}

// A null prefix counts as empty. The last line asks job_may_gc(), which can clear the mark of a
// closed private connection.
void job_dump(Job *j, FILE *f, const char *prefix) {
    prefix = prefix ? prefix : "";
    fprintf(f,
            "%s-> Job %u:\n"
            "%s\tAction: %s -> %s\n"
            "%s\tState: %s\n"
            "%s\tIrreversible: %s\n"
            "%s\tMay GC: %s\n",
            prefix, j->id, prefix, j->unit->id, job_type_to_string(j->type), prefix,
            job_state_to_string(j->state), prefix, yes_no(j->irreversible), prefix, yes_no(job_may_gc(j)));
}
