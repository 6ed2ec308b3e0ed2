/*
 * Turns names, file paths and bus paths into loaded units, and requests on units into jobs. A unit
 * is first made as a stub in the load queue; the dispatcher then empties that queue, and callers
 * follow merges to the unit that holds the name in the end. A request fills a transaction with the
 * unit's job and its dependencies, and activating it hands the jobs to the manager. Waiting jobs
 * sit in a run queue that the event loop works off in short turns.
 */
#include "core/manager/manager-jobs.h"

#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/units/unit-file-index.h"
#include "basic/units/unit-names.h"
#include "core/bus/unit-signals.h"
#include "core/jobs/job-life.h"
#include "core/jobs/transaction.h"
#include "core/manager/status-output.h"
#include "core/manager/system-watches.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-starting.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-id128/identifier.h"

#include <fcntl.h>
#include <unistd.h>

Unit *manager_get_unit(Manager *m, const char *name) {
    check(m);
    check(name);
    return hashmap_get<Unit>(m->units, name);
}

Job *manager_get_job(Manager *m, uint32_t id) {
    check(m);
    return hashmap_get<Job>(m->jobs, number_pointer(id));
}

// ---- Loading units ----

// The name of a unit that may be loaded: the given one, or that of the file.
static int check_name(const char *name, const char *path, OwnedString *ret, cv_bus_error *e) {
    if (path && !path_is_absolute(path))
        return cv_bus_error_setf(e, BUS_ERROR_INVALID_ARGS, "Path %s is not absolute.", path);
    if (name)
        *ret = TRY_NEW(copy_text(name));
    else {
        // O_DIRECTORY is a positive number, so the TRY below would let it pass as success if it
        // weren't caught first.
        const int r = path_extract_filename(path, Out(*ret));
        if (r == O_DIRECTORY || r == -EADDRNOTAVAIL)
            return cv_bus_error_setf(e, BUS_ERROR_INVALID_ARGS, "Path '%s' refers to directory, refusing.",
                                     path);
        TRY(r);
    }
    if (unit_name_is_valid(ret->get(), UNIT_NAME_PLAIN | UNIT_NAME_INSTANCE))
        return 0;
    return cv_bus_error_setf(e, BUS_ERROR_INVALID_ARGS,
                             unit_name_is_valid(ret->get(), UNIT_NAME_TEMPLATE)
                                 ? "Unit name %s is missing the instance name."
                                 : "Unit name %s is not valid.",
                             ret->get());
}

// Asks whether a unit that had no file may have one by now. That is so if the name cache isn't the
// one that was searched in vain, or if the directories have changed since it was built, which is
// looked at only when the two hashes are equal.
bool manager_unit_cache_should_retry_load(Unit *u) {
    check(u);
    const Manager *m = u->manager;
    if (u->load_state != UNIT_NOT_FOUND)
        return false;
    return m->unit_cache_timestamp_hash != u->fragment_not_found_timestamp_hash ||
           !lookup_paths_timestamp_hash_same(&m->lookup_paths, m->unit_cache_timestamp_hash, nullptr);
}

// Finds or makes the unit without loading it. After a result of 1 the load queue still has to be
// dispatched, or the unit stays a stub.
int manager_load_unit_prepare(Manager *m, const char *given_name, const char *path, cv_bus_error *e,
                              Unit **ret) {
    check(m);
    check(given_name || path);
    check(ret);
    OwnedString name;
    TRY(check_name(given_name, path, &name, e));

    OwnedUnit made; // here for as long as a failure has to undo it
    Unit *u = manager_get_unit(m, name.get());
    if (!u) {
        // The type in the name decides how large the object is. The name has passed check_name(),
        // so it has a type that the table knows.
        made = OwnedUnit(TRY_NEW(unit_new(m, unit_vtable[unit_name_to_type(name.get())]->object_size)));
        u = made.get();
    } else if (manager_unit_cache_should_retry_load(u))
        u->load_state = UNIT_STUB; // its file may be there now
    else {
        *ret = u;
        return 0;
    }

    if (path)
        TRY(free_and_strdup(&u->fragment_path, path));
    // The last step that can fail. Until it is done a new unit is in none of the queues below, so
    // made can free it without leaving a pointer behind.
    TRY(unit_add_name(u, name.get()));
    unit_add_to_load_queue(u);
    unit_add_to_dbus_queue(u);
    unit_add_to_gc_queue(u);
    (void) made.release();
    *ret = u;
    return 1;
}

// Success means that there is a unit, not that its file was found or could be read: the dispatcher
// drops the results of unit_load(), and callers that need a usable unit have to look at
// load_state.
int manager_load_unit(Manager *m, const char *name, const char *path, cv_bus_error *e, Unit **ret) {
    Unit *u;
    if (TRY(manager_load_unit_prepare(m, name, path, e, &u)) > 0) {
        // When this is called while another unit loads, it returns at once. The unit is then still
        // waiting, and the outer call loads it later.
        manager_dispatch_load_queue(m);
        // Loading can merge the unit into another one, and the pointer from before would then lead
        // to the wrong unit.
        u = unit_follow_merge(u);
    }
    *ret = u;
    return 0;
}

int manager_load_startable_unit_or_warn(Manager *m, const char *name, const char *path, Unit **ret) {
    BusError error;
    Unit *u;
    int r = manager_load_unit(m, name, path, &error, &u);
    if (r < 0)
        return log_error_errno(r, "Failed to load %s %s: %s", name ? "unit" : "unit file", name ? name : path,
                               BusErrorText(&error, r).text);
    r = bus_unit_validate_load_state(u, &error);
    if (r < 0)
        return log_error_errno(r, "%s", BusErrorText(&error, r).text);
    *ret = u;
    return 0;
}

int manager_load_unit_from_dbus_path(Manager *m, const char *path, cv_bus_error *e, Unit **ret) {
    OwnedString name;
    TRY(unit_name_from_dbus_path(path, Out(name)));
    cv_id128_t id;
    // Whatever parses as an invocation ID is looked up as one only, so an unknown ID is an error
    // and never leads to loading a unit of that name.
    if (cv_id128_from_string(name.get(), &id) >= 0) {
        if (Unit *u = hashmap_get<Unit>(m->units_by_invocation_id, &id)) {
            *ret = u;
            return 0;
        }
        return cv_bus_error_setf(e, "org.freedesktop.corvane1.NoUnitForInvocationID",
                                 "No unit with the specified invocation ID %s known.", id128_text(id).text);
    }
    if (unit_name_is_valid(name.get(), UNIT_NAME_PLAIN | UNIT_NAME_INSTANCE))
        return manager_load_unit(m, name.get(), nullptr, e, ret);
    const OwnedString escaped(cescape(name.get()));
    return cv_bus_error_setf(e, BUS_ERROR_INVALID_ARGS,
                             "Unit name %s is neither a valid invocation ID nor unit name.",
                             escaped ? escaped.get() : "(null)");
}

// A unit may come after targets that were loaded only later.
static int add_target_dependencies(Manager *m) {
    while (Unit *u = m->target_deps_queue.take()) {
        const UnitArray targets(u, UNIT_ATOM_ORDER_BEFORE_TARGET);
        TRY(targets.result());
        for (Unit *target : targets)
            TRY(unit_add_default_target_dependency(u, target));
    }
    return 0;
}

// Loads until the queue is empty and returns how many units that took. If loading A queues B, the
// nested call returns 0, the loop finds B next, and the outer call returns 2. unit_load() has to
// take its unit out of the queue even when it fails, or the loop wouldn't end.
unsigned manager_dispatch_load_queue(Manager *m) {
    check(m);
    if (m->dispatching_load_queue) // what a unit needs while it loads is loaded after it
        return 0;
    m->dispatching_load_queue = true;
    unsigned n = 0;
    for (; Unit *u = m->load_queue.first; n++)
        (void) unit_load(u);
    m->dispatching_load_queue = false;
    (void) add_target_dependencies(m);
    return n;
}

// ---- Queueing jobs ----

static int check_mode(JobType type, const Unit *u, JobMode mode, cv_bus_error *e) {
    if (mode == JOB_ISOLATE && type != JOB_START)
        return cv_bus_error_set_const(e, BUS_ERROR_INVALID_ARGS, "Isolate is only valid for start.");
    if (mode == JOB_ISOLATE && !u->allow_isolate)
        return cv_bus_error_set_const(e, "org.freedesktop.corvane1.NoIsolation",
                                      "Operation refused, unit may not be isolated.");
    if (mode == JOB_TRIGGERING && type != JOB_STOP)
        return cv_bus_error_set_const(e, BUS_ERROR_INVALID_ARGS,
                                      "--job-mode=triggering is only valid for stop.");
    if (mode == JOB_RESTART_DEPENDENCIES && type != JOB_START)
        return cv_bus_error_set_const(e, BUS_ERROR_INVALID_ARGS,
                                      "--job-mode=restart-dependencies is only valid for start.");
    return 0;
}

// Gathers the jobs in a transaction that tr owns, so an early return drops what was collected so
// far. The unit's own job is the anchor, which ret receives; a caller that doesn't need it passes
// null.
int manager_add_job(Manager *m, JobType type, Unit *u, JobMode mode, Set *affected_jobs, cv_bus_error *e,
                    Job **ret) {
    check(m);
    check(type >= 0 && type < _JOB_TYPE_MAX);
    check(u);
    check(mode >= 0 && mode < _JOB_MODE_MAX);
    TRY(check_mode(type, u, mode, e));
    log_unit_debug(u, "Trying to enqueue job %s/%s/%s", u->id, job_type_to_string(type),
                   job_mode_to_string(mode));
    type = job_type_collapse(type, u);

    OwnedTransaction tr(TRY_NEW(transaction_new(mode == JOB_REPLACE_IRREVERSIBLY)));
    const bool alone = mode == JOB_IGNORE_DEPENDENCIES;
    // JOB_IGNORE_DEPENDENCIES sets both ignore flags, whereas JOB_IGNORE_REQUIREMENTS sets just
    // the first, so that ordering still counts for its job.
    TRY(transaction_add_job_and_dependencies(
        tr.get(), type, u, nullptr,
        TRANSACTION_MATTERS |
            flag_if(alone || mode == JOB_IGNORE_REQUIREMENTS, TRANSACTION_IGNORE_REQUIREMENTS) |
            flag_if(alone, TRANSACTION_IGNORE_ORDER) |
            flag_if(mode == JOB_RESTART_DEPENDENCIES, TRANSACTION_START_AS_RESTART),
        e));
    if (mode == JOB_ISOLATE)
        TRY(transaction_add_isolate_jobs(tr.get(), m));
    if (mode == JOB_TRIGGERING)
        TRY(transaction_add_triggering_jobs(tr.get(), u));
    TRY(transaction_activate(tr.get(), m, mode, affected_jobs, e));

    log_unit_debug(u, "Enqueued job %s/%s as %u", u->id, job_type_to_string(type), tr->anchor_job->id);
    if (ret)
        *ret = tr->anchor_job;
    return 0;
}

int manager_add_job_by_name(Manager *m, JobType type, const char *name, JobMode mode, Set *affected_jobs,
                            cv_bus_error *e, Job **ret) {
    Unit *u;
    TRY(manager_load_unit(m, name, nullptr, nullptr, &u));
    return manager_add_job(m, type, u, mode, affected_jobs, e, ret);
}

int manager_add_job_by_name_and_warn(Manager *m, JobType type, const char *name, JobMode mode,
                                     Set *affected_jobs, Job **ret) {
    BusError error;
    const int r = manager_add_job_by_name(m, type, name, mode, affected_jobs, &error, ret);
    if (r < 0)
        return log_warning_errno(r, "Failed to enqueue %s job for %s: %s", job_mode_to_string(mode), name,
                                 BusErrorText(&error, r).text);
    return r;
}

int manager_propagate_reload(Manager *m, Unit *u, JobMode mode, cv_bus_error *e) {
    check(m);
    check(u);
    // Isolating is excluded because nothing below adds the further jobs that it needs, as
    // manager_add_job() does.
    check(mode >= 0 && mode < _JOB_MODE_MAX && mode != JOB_ISOLATE);
    OwnedTransaction tr(TRY_NEW(transaction_new(mode == JOB_REPLACE_IRREVERSIBLY)));
    // The unit itself has been reloaded: its job only holds the others together.
    TRY(transaction_add_job_and_dependencies(tr.get(), JOB_NOP, u, nullptr,
                                             TRANSACTION_IGNORE_REQUIREMENTS | TRANSACTION_IGNORE_ORDER, e));
    transaction_add_propagate_reload_jobs(tr.get(), u, tr->anchor_job,
                                          flag_if(mode == JOB_IGNORE_DEPENDENCIES, TRANSACTION_IGNORE_ORDER));
    return transaction_activate(tr.get(), m, mode, nullptr, e);
}

int manager_get_job_from_dbus_path(Manager *m, const char *path, Job **ret) {
    check(path);
    const char *text = startswith(path, "/org/freedesktop/corvane1/job/");
    if (!text)
        return -EINVAL;
    unsigned id;
    TRY(safe_atou(text, &id));
    Job *j = manager_get_job(m, id);
    if (!j)
        return -ENOENT;
    *ret = j;
    return 0;
}

void manager_clear_jobs(Manager *m) {
    check(m);
    // Starts again at the first job each time, because finishing one may remove others and spoil
    // an iteration. The loop ends only if each finished job leaves the table.
    while (Job *j = hashmap_first<Job>(m->jobs))
        job_finish_and_invalidate(j, JOB_CANCELED, false, false);
}

// ---- Running them ----

int compare_job_priority(const void *a, const void *b) {
    return unit_compare_priority(static_cast<const Job *>(a)->unit, static_cast<const Job *>(b)->unit);
}

// Has to be called when the queue may have become empty or stopped being so. A one-shot source
// turns itself off when it fires, so it is armed anew for each turn.
void manager_trigger_run_queue(Manager *m) {
    check(m);
    const int r = cv_event_source_set_enabled(m->run_queue_event_source,
                                              prioq_isempty(m->run_queue) ? CV_EVENT_OFF : CV_EVENT_ONESHOT);
    if (r < 0)
        log_warning_errno(r, "Failed to enable job run queue event source, ignoring: %m");
}

usec_t time_of_jobs_in_progress(const Manager *m) {
    // USEC_PER_SEC * 4 / 3 is worked out from the left and gives 1333333 microseconds; 4 / 3 on
    // its own would be 1. A system manager waits 2 seconds if it shows its status and 25 if not.
    const usec_t delay = MANAGER_IS_USER(m) ? USEC_PER_SEC * 4 / 3
                         : IN_SET(m->show_status, SHOW_STATUS_TEMPORARY, SHOW_STATUS_YES) ? 2 * USEC_PER_SEC
                                                                                          : 25 * USEC_PER_SEC;
    return usec_add(now(CLOCK_MONOTONIC), delay);
}

// Its lines would hide the questions whether to start a command.
static bool confirms_commands(const Manager *m) {
    return m->confirm_spawn && access("/run/corvane/confirm_spawn_disabled", F_OK) < 0;
}

static void watch_jobs_in_progress(Manager *m) {
    // A timer that exists is kept, so its delay counts from the turn that made it and isn't pushed
    // back by later ones.
    if (m->jobs_in_progress_event_source || confirms_commands(m))
        return;
    if (cv_event_add_time(m->event, &m->jobs_in_progress_event_source, CLOCK_MONOTONIC,
                          time_of_jobs_in_progress(m), 0, manager_dispatch_jobs_in_progress, m) >= 0)
        (void) cv_event_source_set_description(m->jobs_in_progress_event_source, "manager-jobs-in-progress");
}

// Runs jobs for about 10 milliseconds, then lets other event sources have their turn. The clock is
// read after each job, so one that waits is run in any case: with jobs of 4 milliseconds the sums
// are 4, 8 and 12, and three are run.
int manager_dispatch_run_queue(cv_event_source *, void *manager) {
    constexpr usec_t TURN = 10 * USEC_PER_MSEC; // any number may wait, and queue others for ever
    Manager *m = static_cast<Manager *>(manager);
    const usec_t begin = now(CLOCK_MONOTONIC);
    do {
        Job *j = prioq_peek<Job>(m->run_queue);
        if (!j)
            break;
        check(j->installed);
        check(j->in_run_queue);
        (void) job_run_and_invalidate(j);
    } while (now(CLOCK_MONOTONIC) - begin < TURN);
    manager_trigger_run_queue(m);
    if (m->n_running_jobs > 0)
        watch_jobs_in_progress(m);
    if (m->n_on_console > 0)
        (void) manager_watch_idle_pipe(m);
    return 1;
}
