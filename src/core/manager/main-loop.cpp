/*
 * Runs the manager: it empties the work queues one at a time and waits for events only when none
 * of them has work left. Each dispatcher returns how much it did, and anything above zero sends
 * the loop back to the first queue, so later queues see the results of earlier ones. Unused units
 * are found by a marking pass that hands them to the cleanup queue, where they are freed. Units
 * that start or stop because of others pass a rate limit first, and a timer puts them back in
 * their queues when it refuses.
 */
#include "core/manager/main-loop.h"

#include "core/bus/bus-connections.h"
#include "core/bus/job-signals.h"
#include "core/bus/manager-signals.h"
#include "core/bus/unit-signals.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/jobs/job-life.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager-state.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "shared/machine/hardware-watchdog.h"

#include <unistd.h>

// ---- What nobody needs any more ----

static unsigned dispatch_gc_job_queue(Manager *m) {
    // Jobs that may not be collected count as well: they have left the queue, and that is work
    // done.
    unsigned n = 0;
    for (; Job *j = m->gc_job_queue.take(); n++)
        if (job_may_gc(j)) {
            log_unit_debug(j->unit, "Collecting job.");
            (void) job_finish_and_invalidate(j, JOB_COLLECTED, false, false);
        }
    return n;
}

// Added to the base of a pass these mark its units; older marks mean nothing then.
enum GcMark : unsigned { GC_IN_PATH, GC_UNSURE, GC_GOOD, GC_BAD, GC_MARKS };

// A unit for which those are being asked that refer to it.
struct GcPlace {
    Unit *u;
    // The next one to ask. Dependency edges come first, then the list of UnitRefs that point to
    // the unit.
    UnitsOverEdges::Position other;
    const UnitRef *ref;
    // The verdict so far. It starts as GC_BAD, becomes GC_UNSURE through a referrer that is
    // undecided or still in the path, and GC_GOOD through one that stays, which ends the asking.
    GcMark mark;
};

// Lives for one run over the queue, so that the sweeps share their marks and the memory of the
// path.
struct GcPass {
    unsigned base;
    bool has_undecided = false;
    OwnedBlock<GcPlace> path = {};
};

// Those that it refers to, and were undecided, stay as well. They needn't wait in the queue any more.
static void unit_gc_mark_good(Unit *u, const GcPass &pass) {
    const unsigned base = pass.base;
    u->gc_marker = base + GC_GOOD;
    if (!pass.has_undecided) // some refer to thousands
        return;
    // This list uses the same link in the unit as the manager's queue, so a unit has to leave that
    // one before it can join here.
    for (Queue<&Unit::gc_queue> good = {}; u; u = good.take())
        for (Unit *other : units_over(u, UNIT_ATOM_REFERENCES))
            if (other->gc_marker == base + GC_UNSURE) {
                other->gc_marker = base + GC_GOOD;
                u->manager->gc_unit_queue.remove(other);
                good.add(other);
            }
}

// Walks depth first from a unit to those that refer to it, with its own stack, so long chains
// can't exhaust the real one. At the top of each round u is a unit just reached or just decided,
// or null right after a push. If only A and B refer to each other, B meets A in the path and
// becomes unsure, and then A does too.
static void unit_gc_sweep(Unit *u, GcPass &pass) {
    const unsigned base = pass.base;
    OwnedBlock<GcPlace> &path = pass.path;
    size_t depth = 0;
    for (;;) {
        // Not yet seen in this pass. With a base of 9 the marks are 9 to 12; an older 8 gives 8 -
        // 9, which wraps to a huge number and is no mark of this pass.
        if (u && u->gc_marker - base >= GC_MARKS) {
            if (u->cleanup_queue.waits())
                u->gc_marker = base + GC_BAD;
            else if (!unit_may_gc(u) || !greedy_realloc(path, depth + 1))
                unit_gc_mark_good(u, pass);
            else {
                // Marked before its referrers are asked, so that a cycle ends here. Growing the
                // path may move it, which is why the place is looked up anew in each round.
                // Without memory for it the unit is kept.
                u->gc_marker = base + GC_IN_PATH;
                path.get()[depth++] = {u, units_over(u, UNIT_ATOM_REFERENCED_BY).begin(), u->refs_by_target,
                                       GC_BAD};
                u = nullptr;
            }
        }
        if (depth == 0)
            return;

        GcPlace &at = path.get()[depth - 1];
        // A referrer that goes away itself changes nothing.
        if (u && u->gc_marker != base + GC_BAD)
            at.mark = u->gc_marker == base + GC_GOOD ? GC_GOOD : GC_UNSURE;
        if (at.mark != GC_GOOD && *at.other) {
            u = *at.other;
            ++at.other;
        } else if (at.mark != GC_GOOD && at.ref) {
            u = at.ref->source;
            at.ref = at.ref->refs_by_target.next;
        } else {
            // All are asked, or one was good. As u now is the decided unit, the next round passes
            // its mark on to the place below.
            u = at.u;
            u->gc_marker = base + at.mark;
            if (at.mark == GC_GOOD)
                unit_gc_mark_good(u, pass);
            else if (at.mark == GC_BAD)
                unit_add_to_cleanup_queue(u);
            else {
                pass.has_undecided = true;
                unit_add_to_gc_queue(u);
            }
            --depth;
        }
    }
}

static unsigned dispatch_gc_unit_queue(Manager *m) {
    if (!m->gc_unit_queue)
        return 0;
    m->gc_marker += GC_MARKS;
    // Zero is skipped as well: with a base of 0, a marker of 0 would read as GC_IN_PATH.
    if (m->gc_marker + GC_MARKS <= GC_MARKS) // no mark of a pass may wrap
        m->gc_marker = 1;

    GcPass pass = {m->gc_marker};
    unsigned n = 0;
    for (; Unit *u = m->gc_unit_queue.first; n++) {
        unit_gc_sweep(u, pass); // which queues what it can't decide
        // Only now, because the sweep may have put it in the queue itself.
        m->gc_unit_queue.remove(u);
        // Still unsure after the whole sweep means that nothing that stays was found to refer to
        // it, as with a cycle of units that hold just each other. Such units go too.
        if (u->gc_marker != m->gc_marker + GC_UNSURE && u->gc_marker != m->gc_marker + GC_BAD)
            continue;
        if (u->id)
            log_unit_debug(u, "Collecting.");
        u->gc_marker = m->gc_marker + GC_BAD;
        unit_add_to_cleanup_queue(u);
    }
    return n;
}

unsigned manager_dispatch_cleanup_queue(Manager *m) {
    check(m);
    unsigned n = 0;
    // The unit isn't taken here: unit_free has to remove it from the queue, or this would not end.
    for (; Unit *u = m->cleanup_queue.first; n++)
        unit_free(u);
    return n;
}

static unsigned dispatch_release_resources_queue(Manager *m) {
    unsigned n = 0;
    for (; Unit *u = m->release_resources_queue.take(); n++)
        unit_release_resources(u);
    return n;
}

// ---- Units that start and stop with others ----

// What they do about it may start jobs, which mustn't happen while others are being installed or finished.
static unsigned dispatch_trigger_notify_queue(Manager *m) {
    unsigned n = 0;
    for (; Unit *u = m->trigger_notify_queue.take(); n++)
        unit_trigger_notify(u);
    return n;
}

// The timer doesn't know which queue the unit was refused from, so it goes to all three. Their
// dispatchers test the condition again and skip it where it no longer holds.
int manager_ratelimit_requeue(cv_event_source *source, usec_t, void *unit) {
    Unit *u = static_cast<Unit *>(unit);
    check(source == u->auto_start_stop_event_source);
    u->auto_start_stop_event_source = cv_event_source_unref(source);
    unit_submit_to_stop_when_unneeded_queue(u);
    unit_submit_to_start_when_upheld_queue(u);
    unit_submit_to_stop_when_bound_queue(u);
    return 0;
}

// Negative when the timer can't be set; then nothing brings the unit back. A timer that already
// waits serves later refusals too.
int manager_ratelimit_check_and_queue(Unit *u) {
    check(u);
    if (ratelimit_below(&u->auto_start_stop_ratelimit))
        return 1;
    if (u->auto_start_stop_event_source)
        return 0;
    const int r =
        cv_event_add_time(u->manager->event, &u->auto_start_stop_event_source, CLOCK_MONOTONIC,
                          ratelimit_end(&u->auto_start_stop_ratelimit), 0, manager_ratelimit_requeue, u);
    return r < 0 ? log_unit_error_errno(u, r, "Failed to queue timer on event loop: %m") : 0;
}

// When it was tried too often, the caller says so: with what follows then.
static void act(Unit *u, JobType type, JobMode mode, auto tell_delay) {
    // Both refusals end here, but a retry is promised only for 0, when a timer waits.
    int r = manager_ratelimit_check_and_queue(u);
    if (r <= 0)
        return tell_delay(r == 0 ? " Will retry later." : "");
    BusError error;
    r = manager_add_job(u->manager, type, u, mode, nullptr, &error, nullptr);
    if (r < 0)
        (void) log_unit_warning_errno(u, r, "Failed to enqueue %s job, ignoring: %s",
                                      job_type_to_string(type), BusErrorText(&error, r).text);
}

static unsigned dispatch_stop_when_unneeded_queue(Manager *m) {
    unsigned n = 0;
    for (; Unit *u = m->stop_when_unneeded_queue.take(); n++) {
        // Things may have changed since the unit was queued, so the condition is tested anew.
        if (!unit_is_unneeded(u))
            continue;
        log_unit_debug(u, "Unit is not needed anymore.");
        act(u, JOB_STOP, JOB_FAIL, [&](const char *outlook) {
            log_unit_warning(
                u, "Unit not needed anymore, but not stopping since we tried this too often recently.%s",
                outlook);
        });
    }
    return n;
}

static unsigned dispatch_start_when_upheld_queue(Manager *m) {
    unsigned n = 0;
    for (; Unit *u = m->start_when_upheld_queue.take(); n++) {
        Unit *culprit;
        if (!unit_is_upheld_by_active(u, &culprit))
            continue;
        log_unit_debug(u, "Unit is started because upheld by active unit %s.", culprit->id);
        act(u, JOB_START, JOB_FAIL, [&](const char *outlook) {
            log_unit_warning(u,
                             "Unit needs to be started because active unit %s upholds it, but not starting "
                             "since we tried this too often recently.%s",
                             culprit->id, outlook);
        });
    }
    return n;
}

static unsigned dispatch_stop_when_bound_queue(Manager *m) {
    unsigned n = 0;
    for (; Unit *u = m->stop_when_bound_queue.take(); n++) {
        Unit *culprit;
        if (!unit_is_bound_by_inactive(u, &culprit))
            continue;
        log_unit_debug(u, "Unit is stopped because bound to inactive unit %s.", culprit->id);
        act(u, JOB_STOP, JOB_REPLACE, [&](const char *outlook) {
            log_unit_warning(u,
                             "Unit needs to be stopped because it is bound to inactive unit %s it, but not "
                             "stopping since we tried this too often recently.%s",
                             culprit->id, outlook);
        });
    }
    return n;
}

// ---- Bus clients ----

static unsigned dispatch_dbus_queue(Manager *m) {
    constexpr unsigned SIGNALS_IN_A_TURN = 100;
    constexpr size_t UNSENT_MAX = 1024;
    // In a reload, or with its end or an answer to it still to be sent, there is no limit: all
    // changes have to go out before those two messages.
    unsigned budget = UINT32_MAX, n = 0;
    if (!MANAGER_IS_RELOADING(m) && !m->send_reloading_done && !m->pending_reload_message) {
        if (!m->dbus_unit_queue && !m->dbus_job_queue)
            return 0;
        // Zero makes the loop go on to wait for events, where clients can be written to, instead
        // of piling up more.
        if (manager_bus_n_queued_write(m) > UNSENT_MAX) {
            bus_drop_stuck_client(m);
            return 0;
        }
        m->slowest_client = {};
        budget = SIGNALS_IN_A_TURN;
    }

    // Units and jobs share the budget: after 70 units, 30 jobs may follow in this turn.
    for (; n < budget && m->dbus_unit_queue; n++)
        bus_unit_send_change_signal(m->dbus_unit_queue.first);
    for (; n < budget && m->dbus_job_queue; n++)
        bus_job_send_change_signal(m->dbus_job_queue.first);
    if (m->send_reloading_done) {
        m->send_reloading_done = false;
        bus_manager_send_reloading(m, false);
        n++;
    }
    if (m->pending_reload_message) {
        (void) bus_send_pending_reload_message(m);
        n++;
    }
    return n;
}

// ---- The loop ----

// After any work the first of them is asked again: units have to be loaded before anything looks at them.
static constexpr unsigned (*dispatchers[])(Manager *m) = {
    manager_dispatch_load_queue,
    dispatch_trigger_notify_queue,
    dispatch_gc_job_queue,
    dispatch_gc_unit_queue,
    manager_dispatch_cleanup_queue,
    manager_dispatch_cgroup_realize_queue,
    dispatch_start_when_upheld_queue,
    dispatch_stop_when_bound_queue,
    dispatch_stop_when_unneeded_queue,
    dispatch_release_resources_queue,
    dispatch_dbus_queue,
};

static bool work_off_one_queue(Manager *m) {
    for (const auto dispatch : dispatchers)
        if (dispatch(m) > 0)
            return true;
    return false;
}

int manager_loop(Manager *m) {
    check(m);
    manager_check_finished(m);
    int r = cv_event_source_set_enabled(m->sigchld_event_source, CV_EVENT_ON); // some may have ended before
    if (r < 0)
        return log_error_errno(r, "Failed to enable SIGCHLD event source: %m");

    RateLimit turns = {.interval = USEC_PER_SEC, .burst = 50000, .num = 0, .begin = 0};
    while (m->objective == MANAGER_OK) {
        (void) watchdog_ping();
        // What anybody may ask for without end has that priority, and no rest for all may follow from it.
        const bool served = event_latest_priority(m->event) >= CV_EVENT_PRIORITY_IDLE;
        if (!served && !ratelimit_below(&turns)) {
            log_warning("Looping too fast. Throttling execution a little.");
            sleep(1);
        }
        // Events wait until the queues are empty. Each round checks the objective again, so a
        // change of it ends the loop before more work is done.
        if (work_off_one_queue(m))
            continue;
        // The wait is no longer than the watchdog permits, so that the next round can ping it.
        r = cv_event_run(m->event, watchdog_runtime_wait());
        if (r < 0)
            return log_error_errno(r, "Failed to run event loop: %m");
    }
    dispatch_trigger_notify_queue(m); // the next manager won't know who is still to be told
    return m->objective;
}
