#include "core/units/unit-states.h"

#include "basic/text/text-edit.h"
#include "core/bus/varlink-services.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/execution/execution-queries.h"
#include "core/jobs/job-life.h"
#include "core/manager/machine-notices.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager-state.h"
#include "core/manager/status-output.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-state-files.h"
#include "core/units/used-resources.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-error.h"

#include <initializer_list>

static bool is_up(UnitActiveState s) { return UNIT_IS_ACTIVE_OR_RELOADING(s); }
static bool is_down(UnitActiveState s) { return UNIT_IS_INACTIVE_OR_FAILED(s); }
static bool is_up_or_coming(UnitActiveState s) { return is_up(s) || s == UNIT_ACTIVATING; }
static bool is_down_or_going(UnitActiveState s) { return is_down(s) || s == UNIT_DEACTIVATING; }

// ---- Questions ----

UnitActiveState unit_active_state(Unit *u) {
    u = unit_follow_merge(u);
    return UNIT_VTABLE(u)->active_state(u);
}
const char *unit_sub_state_to_string(Unit *u) { return UNIT_VTABLE(u)->sub_state_to_string(u); }

bool unit_active_or_pending(Unit *u) {
    return is_up_or_coming(unit_active_state(u)) ||
           (u->job && IN_SET(u->job->type, JOB_START, JOB_RESTART, JOB_RELOAD_OR_START));
}
bool unit_stop_pending(Unit *u) { return u->job && u->job->type == JOB_STOP; }
bool unit_inactive_or_pending(Unit *u) {
    return is_down_or_going(unit_active_state(u)) || unit_stop_pending(u);
}
bool unit_will_restart(Unit *u) { return UNIT_VTABLE(u)->will_restart && UNIT_VTABLE(u)->will_restart(u); }
bool unit_will_restart_default(Unit *u) { return u->job && u->job->type == JOB_START; }

bool unit_is_unneeded(Unit *u) {
    if (!u->stop_when_unneeded || u->job || unit_active_state(u) != UNIT_ACTIVE)
        return false;
    for (Unit *other : units_over(u, UNIT_ATOM_KEEPS_NEEDED))
        if (other->job || !is_down(unit_active_state(other)) || unit_will_restart(other))
            return false;
    return true;
}

static bool find_culprit(Unit *u, UnitDependencyAtom atom, bool (*is_culprit)(UnitActiveState), Unit **ret) {
    Unit *found = nullptr;
    for (Unit *other : units_over(u, atom))
        if (!other->job && is_culprit(unit_active_state(other))) {
            found = other;
            break;
        }
    if (ret)
        *ret = found;
    return found;
}
static bool no_culprit(Unit **ret) {
    if (ret)
        *ret = nullptr;
    return false;
}
bool unit_is_upheld_by_active(Unit *u, Unit **ret_culprit) {
    if (u->job || !is_down(unit_active_state(u)))
        return no_culprit(ret_culprit);
    return find_culprit(u, UNIT_ATOM_UPHELD_BY_ACTIVE, is_up, ret_culprit);
}
bool unit_is_bound_by_inactive(Unit *u, Unit **ret_culprit) {
    if (u->job || unit_active_state(u) != UNIT_ACTIVE)
        return no_culprit(ret_culprit);
    return find_culprit(u, UNIT_ATOM_BOUND_TO_ACTIVE, is_down, ret_culprit);
}

bool unit_needs_console(Unit *u) {
    if (is_down(unit_active_state(u)))
        return false;
    if (UNIT_VTABLE(u)->needs_console)
        return UNIT_VTABLE(u)->needs_console(u);
    const ExecContext *c = unit_get_exec_context(u);
    return c && exec_context_may_touch_console(c);
}

Unit *unit_following(Unit *u) { return UNIT_VTABLE(u)->following ? UNIT_VTABLE(u)->following(u) : nullptr; }
int unit_following_set(Unit *u, Set **ret) {
    if (UNIT_VTABLE(u)->following_set)
        return UNIT_VTABLE(u)->following_set(u, ret);
    *ret = nullptr;
    return 0;
}

const char *unit_status_string(Unit *u, char **ret_combined_buffer) {
    if (ret_combined_buffer)
        *ret_combined_buffer = nullptr;
    const StatusUnitFormat format = u->manager->status_unit_format;
    if (is_empty(u->description) || format == STATUS_UNIT_FORMAT_NAME || streq(u->description, u->id) ||
        (format == STATUS_UNIT_FORMAT_COMBINED && !ret_combined_buffer))
        return u->id;
    if (format == STATUS_UNIT_FORMAT_DESCRIPTION)
        return u->description;
    OwnedString combined = format_text("%s - %s", u->id, u->description);
    if (!combined) {
        (void) log_oom();
        return u->description;
    }
    return *ret_combined_buffer = combined.release();
}

// ---- A job whose unit changes ----

static void finish(Job *j, JobResult result) { job_finish_and_invalidate(j, result, true, false); }

// Whether the change is none that the job was to bring about.
static bool process_job(Job *j, UnitActiveState state, bool reload_success) {
    if (j->state == JOB_WAITING)
        job_add_to_run_queue(j); // it may be able to run now
    const bool runs = j->state == JOB_RUNNING;
    const JobResult result_of_end = state == UNIT_FAILED ? JOB_FAILED : JOB_DONE;

    switch (j->type) {
    case JOB_START:
    case JOB_VERIFY_ACTIVE:
        if (is_up(state)) {
            finish(j, JOB_DONE);
            return false;
        }
        if (!runs || state == UNIT_ACTIVATING)
            return false;
        if (is_down(state))
            finish(j, result_of_end);
        return true;
    case JOB_RELOAD:
    case JOB_TRY_RELOAD:
    case JOB_RELOAD_OR_START:
        if (!runs || IN_SET(state, UNIT_RELOADING, UNIT_ACTIVATING))
            return false;
        if (state == UNIT_ACTIVE) {
            finish(j, reload_success ? JOB_DONE : JOB_FAILED);
            return false;
        }
        if (is_down(state))
            finish(j, result_of_end);
        return true;
    case JOB_STOP:
    case JOB_RESTART:
    case JOB_TRY_RESTART:
        if (is_down(state)) {
            finish(j, JOB_DONE);
            return false;
        }
        if (!runs || state == UNIT_DEACTIVATING)
            return false;
        finish(j, JOB_FAILED);
        return true;
    default:
        check_not_reached();
    }
}

// ---- What other units do about a change that nobody asked for ----

static void queue_job(Unit *u, JobType type, JobMode mode) {
    (void) manager_add_job(u->manager, type, u, mode, nullptr, nullptr, nullptr);
}

static void stop_over(Unit *u, UnitDependencyAtom atom) {
    for (Unit *other : UnitArray(u, atom))
        if (!is_down_or_going(unit_active_state(other)))
            queue_job(other, JOB_STOP, JOB_REPLACE);
}

static void start_over(Unit *u, UnitDependencyAtom atom, JobMode mode) {
    for (Unit *other : UnitArray(u, atom))
        if (!unit_has_dependency(u, UNIT_ATOM_AFTER, other) && !is_up_or_coming(unit_active_state(other)))
            queue_job(other, JOB_START, mode);
}

static void follow_unexpected_change(Unit *u, UnitActiveState old_state, UnitActiveState new_state) {
    if (is_down(old_state) && is_up_or_coming(new_state)) {
        start_over(u, UNIT_ATOM_RETRO_START_REPLACE, JOB_REPLACE);
        start_over(u, UNIT_ATOM_RETRO_START_FAIL, JOB_FAIL);
        stop_over(u, UNIT_ATOM_RETRO_STOP_ON_START);
    } else if (is_up_or_coming(old_state) && is_down_or_going(new_state)) {
        stop_over(u, UNIT_ATOM_RETRO_STOP_ON_STOP);
    }
}

void unit_start_on_failure(Unit *u, const char *dependency_name, UnitDependencyAtom atom, JobMode job_mode) {
    check(IN_SET(atom, UNIT_ATOM_ON_SUCCESS, UNIT_ATOM_ON_FAILURE));
    int n = 0;
    for (Unit *other : UnitArray(u, atom)) {
        if (n++ == 0)
            log_unit_info(u, "Triggering %s dependencies.", dependency_name);
        BusError e;
        const int r = manager_add_job(u->manager, JOB_START, other, job_mode, nullptr, &e, nullptr);
        if (r < 0)
            log_unit_warning(u, "Failed to enqueue %s job, ignoring: %s", dependency_name,
                             BusErrorText(&e, r).text);
    }
    if (n > 0)
        log_unit_debug(u, "Triggering %s dependencies done (%i %s).", dependency_name, n,
                       n == 1 ? "job" : "jobs");
}

void unit_trigger_notify(Unit *u) {
    for (Unit *other : UnitArray(u, UNIT_ATOM_TRIGGERED_BY))
        if (UNIT_VTABLE(other)->trigger_notify)
            UNIT_VTABLE(other)->trigger_notify(other, u);
}

// ---- Notification ----

static void note_times(Unit *u, UnitActiveState old_state, UnitActiveState new_state) {
    const dual_timestamp now = *dual_timestamp_now(&u->state_change_timestamp);
    if (is_down(old_state) != is_down(new_state))
        (is_down(new_state) ? u->inactive_enter_timestamp : u->inactive_exit_timestamp) = now;
    if (is_up(old_state) != is_up(new_state))
        (is_up(new_state) ? u->active_enter_timestamp : u->active_exit_timestamp) = now;
}

static void clean_up_after_state(Unit *u, UnitActiveState old_state, UnitActiveState new_state) {
    if (is_down(new_state)) {
        u->markers = 0;
        unit_prune_cgroup(u);
        unit_unlink_state_files(u);
    } else if (new_state == UNIT_RELOADING && old_state != new_state && !is_down(old_state)) {
        // A reload that is only read back may have begun before the mark was made.
        u->markers &= ~(1u << UNIT_MARKER_NEEDS_RELOAD);
    }
}

static void update_console(Unit *u) {
    const bool needs_console = unit_needs_console(u);
    if (needs_console == u->on_console)
        return;
    u->on_console = needs_console;
    (needs_console ? manager_ref_console : manager_unref_console)(u->manager);
}

static void audit_end(Unit *u, bool success) {
    const UnitVTable *type = UNIT_VTABLE(u);
    if (type->audit_start_message_type <= 0)
        return;
    // An end without a start is reported with one, so that the records come in pairs.
    if (!u->in_audit)
        manager_send_unit_audit(u->manager, u, type->audit_start_message_type, success);
    if (u->in_audit || success)
        manager_send_unit_audit(u->manager, u, type->audit_stop_message_type, success);
    u->in_audit = false;
}

static void report_change(Unit *u, UnitActiveState old_state, UnitActiveState new_state) {
    if (new_state != old_state && new_state == UNIT_FAILED) {
        log_unit_debug(u, "Unit entered failed state.");
        unit_start_on_failure(u, "OnFailure=", UNIT_ATOM_ON_FAILURE, u->on_failure_job_mode);
    }
    if (is_up(new_state) && !is_up(old_state)) {
        if (UNIT_VTABLE(u)->audit_start_message_type > 0) {
            manager_send_unit_audit(u->manager, u, UNIT_VTABLE(u)->audit_start_message_type, true);
            u->in_audit = true;
        }
        manager_send_unit_plymouth(u->manager, u);
    }
    if (is_down(new_state) && !is_down(old_state)) {
        audit_end(u, new_state == UNIT_INACTIVE);
        (void) unit_log_resources(u);
    }
    if (new_state == UNIT_INACTIVE && !is_down(old_state) && old_state != UNIT_MAINTENANCE)
        unit_start_on_failure(u, "OnSuccess=", UNIT_ATOM_ON_SUCCESS, u->on_success_job_mode);
}

static void act_on_end(Unit *u, UnitActiveState old_state, UnitActiveState new_state) {
    const bool failed = old_state != UNIT_FAILED && new_state == UNIT_FAILED;
    if (!failed && (is_down(old_state) || old_state == UNIT_MAINTENANCE || new_state != UNIT_INACTIVE))
        return; // nor does a unit succeed that was only cleaned
    const OwnedString reason = format_text("unit %s %s", u->id, failed ? "failed" : "succeeded");
    emergency_action(u->manager, failed ? u->failure_action : u->success_action, EmergencyActionFlags(),
                     u->reboot_arg,
                     failed ? unit_failure_action_exit_status(u) : unit_success_action_exit_status(u),
                     reason ? reason.get() : "unit ended");
}

void unit_queue_checks(Unit *u, UnitActiveState state) {
    if (is_down(state)) {
        for (Unit *other : units_over(u, UNIT_ATOM_QUEUE_UNNEEDED_CHECK))
            unit_submit_to_stop_when_unneeded_queue(other);
        for (Unit *other : units_over(u, UNIT_ATOM_QUEUE_BOUND_CHECK))
            unit_submit_to_stop_when_bound_queue(other);
        unit_submit_to_start_when_upheld_queue(u);
        unit_add_to_gc_queue(u);
        unit_submit_to_release_resources_queue(u);
    } else if (is_up(state)) {
        for (Unit *other : units_over(u, UNIT_ATOM_QUEUE_UPHELD_CHECK))
            unit_submit_to_start_when_upheld_queue(other);
        unit_submit_to_stop_when_unneeded_queue(u);
        unit_submit_to_stop_when_bound_queue(u);
    }
}

void unit_notify(Unit *u, UnitActiveState old_state, UnitActiveState new_state, bool reload_success) {
    check(old_state >= 0 && old_state < _UNIT_ACTIVE_STATE_MAX);
    check(new_state >= 0 && new_state < _UNIT_ACTIVE_STATE_MAX);
    Manager *m = u->manager;
    const bool is_live = !MANAGER_IS_RELOADING(m); // otherwise the state is only read back

    unit_add_to_dbus_queue(u); // before the changes of jobs that follow
    if (old_state != new_state && (is_up(new_state) || is_down(new_state)))
        (void) manager_varlink_send_managed_oom_update(u);
    if (is_live)
        note_times(u, old_state, new_state);
    (void) manager_update_failed_units(m, u, new_state == UNIT_FAILED);
    clean_up_after_state(u, old_state, new_state);
    update_console(u);

    if (is_live) {
        if (!u->job || process_job(u->job, new_state, reload_success))
            follow_unexpected_change(u, old_state, new_state);
        report_change(u, old_state, new_state);
    }
    manager_recheck_journal(m);
    manager_recheck_dbus(m);
    unit_submit_to_trigger_notify_queue(u);
    if (is_live)
        act_on_end(u, old_state, new_state);
    unit_queue_checks(u, new_state);
}

// ---- The rest ----

void unit_reset_failed(Unit *u) {
    if (UNIT_VTABLE(u)->reset_failed)
        UNIT_VTABLE(u)->reset_failed(u);
    u->start_ratelimit.num = 0;
    u->start_ratelimit.begin = 0;
    u->start_limit_hit = false;
}

void unit_notify_cgroup_oom(Unit *u, bool managed_oom) {
    if (UNIT_VTABLE(u)->notify_cgroup_oom)
        UNIT_VTABLE(u)->notify_cgroup_oom(u, managed_oom);
}

int unit_arm_timer(Unit *u, cv_event_source **source, bool relative, usec_t usec,
                   cv_event_time_handler handler) {
    if (*source) {
        if (usec == USEC_INFINITY)
            return cv_event_source_set_enabled(*source, CV_EVENT_OFF);
        TRY((relative ? cv_event_source_set_time_relative : cv_event_source_set_time)(*source, usec));
        return cv_event_source_set_enabled(*source, CV_EVENT_ONESHOT);
    }
    if (usec == USEC_INFINITY)
        return 0;
    TRY((relative ? cv_event_add_time_relative : cv_event_add_time)(u->manager->event, source,
                                                                    CLOCK_MONOTONIC, usec, 0, handler, u));
    if (const OwnedString name = format_text("%s-timer", unit_type_to_string(u->type)))
        (void) cv_event_source_set_description(*source, name.get());
    return 0;
}
