// From the request to start a service to the point where it runs.
#include "basic/log/log.h"
#include "basic/random/random-source.h"
#include "basic/time/time-values.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/service-steps.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"

// Processes of the run before that nobody may kill could work against the new ones.
static int adverse_to_leftover_processes(Service *s) {
    // The first call stands in front because it also logs what was left, whatever the kill
    // settings say. Only SendSIGKILL=no together with control-group or mixed then refuses the
    // start; the other modes leave processes behind by design.
    if (unit_warn_leftover_processes(&s->meta, unit_log_leftover_process_start) <= 0 ||
        IN_SET(s->kill_context.kill_mode, KILL_PROCESS, KILL_NONE) || s->kill_context.send_sigkill)
        return 0;
    return log_unit_error_errno(&s->meta, EBUSY,
                                "Will not start SendSIGKILL=no service of type KillMode=control-group or "
                                "mixed while processes exist");
}

// The commands before the main one: 1 when the first of them runs, 0 when there are none.
static int enter_preparation(Service *s, ServiceExecCommand id, ServiceState state) {
    service_unwatch_control_pid(s);
    if (!s->exec_command[id])
        return 0;
    // Leftover processes are looked for first, so no command is started beside them.
    if (adverse_to_leftover_processes(s) < 0 || service_start_control(s, id) < 0)
        service_enter_dead(s, SERVICE_FAILURE_RESOURCES, true);
    else
        service_set_state(s, state);
    // Also returned when the command couldn't be started and the service is already dead. A 0
    // would make the callers carry on with the start.
    return 1;
}

void service_enter_start_pre(Service *s) {
    if (enter_preparation(s, SERVICE_EXEC_START_PRE, SERVICE_START_PRE) == 0)
        service_enter_start(s);
}

static void enter_start_without_command(Service *s) {
    // A oneshot service may do without a main command. It still passes through SERVICE_START
    // before the commands that follow.
    if (s->type == SERVICE_ONESHOT) {
        service_set_state(s, SERVICE_START);
        return service_enter_start_post(s);
    }
    log_unit_error(&s->meta, "There's no 'start' task anymore we could start.");
    service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_FAILURE_RESOURCES);
}

void service_enter_start(Service *s) {
    // Both PIDs of earlier steps are let go before new ones are set.
    service_unwatch_control_pid(s);
    service_unwatch_main_pid(s);
    if (adverse_to_leftover_processes(s) < 0)
        return service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_FAILURE_RESOURCES);

    // What a forking service starts with isn't its main process.
    const bool forking = s->type == SERVICE_FORKING;
    ExecCommand *command = s->exec_command[SERVICE_EXEC_START];
    // Control and main command exclude each other: for a forking service the first is set and the
    // second null, for other types the reverse.
    s->control_command = forking ? command : nullptr;
    s->control_command_id = forking ? SERVICE_EXEC_START : _SERVICE_EXEC_COMMAND_INVALID;
    s->main_command = forking ? nullptr : command;
    if (!command)
        return enter_start_without_command(s);

    // These types count as started once the process is spawned, so the start time-out doesn't
    // apply to them.
    const bool runs_at_once = IN_SET(s->type, SERVICE_SIMPLE, SERVICE_IDLE);
    OwnedPidRef pid;
    int r = service_spawn_main(s, command, runs_at_once ? USEC_INFINITY : s->timeout_start_usec,
                               "service_enter_start", &pid);
    if (r >= 0) {
        // The PID changes owner here. Setting the main PID can fail too, and its result replaces r
        // so that the branch below deals with both failures.
        if (forking)
            s->control_pid = pid.release();
        else
            r = service_set_main_pidref(s, &pid);
    }
    if (r < 0) {
        log_unit_warning_errno(&s->meta, r, "Failed to spawn 'start' task: %m");
        return service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_FAILURE_RESOURCES);
    }
    // The other types stay in SERVICE_START until something moves them on, for instance READY=1
    // through is_ready.
    runs_at_once ? service_enter_start_post(s) : service_set_state(s, SERVICE_START);
}

void service_enter_start_post(Service *s) {
    service_unwatch_control_pid(s);
    service_reset_watchdog(s);
    // Below 0 stops the service, above 0 waits for the command, and 0 means there is none, so the
    // service runs at once.
    const int r = service_start_control(s, SERVICE_EXEC_START_POST);
    if (r < 0)
        service_enter_stop(s, SERVICE_FAILURE_RESOURCES);
    else if (r > 0)
        service_set_state(s, SERVICE_START_POST);
    else
        service_enter_running(s, SERVICE_SUCCESS);
}

// ---- Running ----

static bool still_works(const Service *s) {
    if (s->type == SERVICE_DBUS && !s->bus_name_good)
        return false;
    // Above 0 is alive, 0 is gone and below 0 is unknown. Gone settles the matter only under
    // SERVICE_EXIT_MAIN; otherwise the processes left in the cgroup decide.
    const int main = service_main_pid_good(s);
    if (main > 0)
        return true;
    if (main == 0 && s->exit_type == SERVICE_EXIT_MAIN)
        return false;
    return service_cgroup_good(s) != 0; // can't tell: rather not stop it
}

void service_enter_running(Service *s, ServiceResult f) {
    Unit *u = &s->meta;
    service_keep_result(s, f);
    service_unwatch_control_pid(s);
    // Tests the kept result, not f, so a failure from an earlier step stops the service even when
    // this call brings success.
    if (s->result != SERVICE_SUCCESS)
        return service_enter_signal(s, SERVICE_STOP_SIGTERM, f);
    if (!still_works(s))
        return s->remain_after_exit ? service_set_state(s, SERVICE_EXITED)
                                    : service_enter_stop(s, SERVICE_SUCCESS);
    // The service may have told of its plans while it was starting.
    if (s->notify_state == NOTIFY_RELOADING)
        return service_enter_reload_by_notify(s);
    if (s->notify_state == NOTIFY_STOPPING)
        return service_enter_stop_by_notify(s);
    service_set_state(s, SERVICE_RUNNING);
    const int r =
        unit_arm_timer(u, &s->timer_event_source, false, service_running_timeout(s), service_dispatch_timer);
    if (r < 0) {
        log_unit_warning_errno(u, r, "Failed to install timer: %m");
        // Calls itself once at most: with this failure kept, the test of the result above leads to
        // the stop.
        service_enter_running(s, SERVICE_FAILURE_RESOURCES);
    }
}

usec_t service_running_timeout(const Service *s) {
    check(s);
    usec_t delta = 0;
    // Active since 100 s with 60 s allowed and 4 s drawn, the service may run until 164 s. Each
    // call draws again, so two calls can give different ends.
    if (s->runtime_rand_extra_usec != 0) {
        delta = random_u64_range(s->runtime_rand_extra_usec);
        log_unit_debug(&s->meta, "Adding delta of %s sec to timeout", timespan_text(delta).text);
    }
    return usec_add(usec_add(s->meta.active_enter_timestamp.monotonic, s->runtime_max_usec), delta);
}

// ---- The request ----

static void forget_last_run(Service *s) {
    // Clears what belongs to one run, so that the PID, status, overrides and results of the last
    // one don't show up in the next.
    s->main_pid_known = s->main_pid_alien = s->forbid_restart = false;
    free(s->status_text);
    s->status_text = nullptr;
    s->status_errno = 0;
    s->result = s->reload_result = SERVICE_SUCCESS;
    s->lacked_room = false;
    s->notify_state = NOTIFY_UNKNOWN;
    s->notify_access_override = _NOTIFY_ACCESS_INVALID;
    s->watchdog_original_usec = s->watchdog_usec;
    s->watchdog_override_enable = false;
    s->watchdog_override_usec = USEC_INFINITY;
    exec_command_reset_status_list_array(s->exec_command, _SERVICE_EXEC_COMMAND_MAX);
    exec_status_reset(&s->main_exec_status);
    // The count normally outlives a start, so that restarts add up. It goes back to 0 only when
    // that was asked for, and the request is used up with it.
    if (s->flush_n_restarts) {
        s->n_restarts = 0;
        s->flush_n_restarts = false;
    }
    s->meta.reset_accounting = true;
}

int service_start(Unit *u) {
    Service *s = as<Service>(u);
    // A start is already under way, so there is nothing to do.
    if (IN_SET(s->state, SERVICE_CONDITION, SERVICE_START_PRE, SERVICE_START, SERVICE_START_POST))
        return 0;
    // These states have to end by themselves first. SERVICE_AUTO_RESTART, still waiting for its
    // time, is among them, while SERVICE_AUTO_RESTART_QUEUED may go on.
    if (IN_SET(s->state, SERVICE_STOP, SERVICE_STOP_WATCHDOG, SERVICE_STOP_SIGTERM, SERVICE_STOP_SIGKILL,
               SERVICE_STOP_POST, SERVICE_FINAL_WATCHDOG, SERVICE_FINAL_SIGTERM, SERVICE_FINAL_SIGKILL,
               SERVICE_DEAD_BEFORE_AUTO_RESTART, SERVICE_FAILED_BEFORE_AUTO_RESTART, SERVICE_AUTO_RESTART,
               SERVICE_CLEANING))
        return -EAGAIN;
    check(IN_SET(s->state, SERVICE_DEAD, SERVICE_FAILED, SERVICE_DEAD_RESOURCES_PINNED,
                 SERVICE_AUTO_RESTART_QUEUED));
    // Comes before anything is cleared, so a failure here leaves the results of the last run
    // readable.
    TRY(unit_acquire_invocation_id(u));
    forget_last_run(s);
    // The first link of a chain: each stage without commands hands over to the next, from the
    // condition through the preparation to the main command. Where a command runs, the chain
    // pauses in that state.
    if (enter_preparation(s, SERVICE_EXEC_CONDITION, SERVICE_CONDITION) == 0)
        service_enter_start_pre(s);
    return 1;
}

// Passes false where enter_preparation passes true, and gives can_start a function of the shape it
// takes.
static void enter_dead_for_good(Service *s, ServiceResult f) { service_enter_dead(s, f, false); }

int service_can_start(Unit *u) {
    Service *s = as<Service>(u);
    return can_start(s, enter_dead_for_good, SERVICE_FAILURE_START_LIMIT_HIT,
                     s->state == SERVICE_AUTO_RESTART_QUEUED);
}
