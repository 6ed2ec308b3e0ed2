// What moves a running service on: exits of its processes, time-outs, and news of its control group.
#include "basic/log/log.h"
#include "basic/process/process-facts.h"
#include "basic/time/time-values.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/unit-types/control-processes.h"
#include "core/unit-types/service-steps.h"
#include "core/units/unit-messages.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-queues.h"

#include <signal.h>

// Moves a service to its next state when one of its processes exits, its timer fires, or its
// control group empties or loses processes for lack of memory. Each entry point switches over
// s->state and calls a step such as service_enter_signal. An exit is first classified; main_exited
// or control_exited then clears the pid, records the status, and either runs the next command or
// hands the result to a switch over states. Several states wait there while the other process
// still runs. Time-outs go through escalate, which climbs from SIGTERM or an abort to SIGKILL.
static bool main_process_is_gone(const Service *s) { return service_main_pid_good(s) == 0; }
// This isn't the opposite of main_process_is_gone: when service_main_pid_good gives a negative
// answer, both are false. Callers pick the one that errs on the right side for them.
static bool main_process_is_good(const Service *s) { return service_main_pid_good(s) > 0; }
static bool control_process_runs(const Service *s) { return pidref_is_set(&s->control_pid); }

// A daemon may be ended by the usual signals; a command has to say that it is done.
static ServiceResult classify_exit(const Service *s, pid_t pid, int code, int status) {
    // The control pid is compared here, so this has to run before control_exited clears it. The
    // parent of a forking service runs under SERVICE_EXEC_START and is therefore judged as a
    // daemon. A oneshot command ended by SIGTERM gives SERVICE_FAILURE_SIGNAL unless
    // success_status allows it.
    const bool is_command = s->type == SERVICE_ONESHOT ||
                            (s->control_pid.pid == pid && s->control_command_id != SERVICE_EXEC_START);
    if (is_clean_exit(code, status, is_command ? EXIT_CLEAN_AS_COMMAND : EXIT_CLEAN_AS_DAEMON,
                      &s->success_status))
        return SERVICE_SUCCESS;
    switch (code) {
    case CLD_EXITED:
        return SERVICE_FAILURE_EXIT_CODE;
    case CLD_KILLED:
        return SERVICE_FAILURE_SIGNAL;
    default:
        check(code == CLD_DUMPED);
        return SERVICE_FAILURE_CORE_DUMP;
    }
}

// Without a command there is nothing that could excuse a failure, so null gives false.
static bool may_fail(const ExecCommand *c) { return c && c->flags & EXEC_COMMAND_IGNORE_FAILURE; }

// ---- The main process ----

static void run_next_main(Service *s) {
    log_unit_debug(&s->meta, "Running next main command for state %s.", service_state_to_string(s->state));
    // The caller has checked that there is a next command.
    s->main_command = s->main_command->command.next;
    service_unwatch_main_pid(s);
    OwnedPidRef pid;
    // Each command gets the full start time-out, as try_spawn arms the timer anew. Three commands
    // with 30 seconds each may take up to 90 seconds together.
    int r = service_spawn_main(s, s->main_command, s->timeout_start_usec, "service_run_next_main", &pid);
    if (r >= 0)
        r = service_set_main_pidref(s, &pid);
    if (r < 0) {
        log_unit_warning_errno(&s->meta, r, "Failed to spawn next main task: %m");
        service_enter_stop(s, SERVICE_FAILURE_RESOURCES);
    }
}

// Other processes may remain and stand for the service.
static void main_exited_while_starting(Service *s, ServiceResult f, bool others_remain) {
    // Decides what a main process that ended during the start means for each type. A notify
    // service with a clean exit may stay in SERVICE_START, waiting for another process to report.
    // For a oneshot service a clean exit is the very thing that completes the start.
    switch (s->type) {
    case SERVICE_ONESHOT:
        return f == SERVICE_SUCCESS ? service_enter_start_post(s)
                                    : service_enter_signal(s, SERVICE_STOP_SIGTERM, f);
    case SERVICE_NOTIFY:
    case SERVICE_NOTIFY_RELOAD:
        if (f != SERVICE_SUCCESS)
            return service_enter_signal(s, SERVICE_STOP_SIGTERM, f);
        // Only another process could still say that the service is ready.
        if ((!s->remain_after_exit && !others_remain) || service_notify_access(s) == NOTIFY_MAIN)
            service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_FAILURE_PROTOCOL);
        return;
    case SERVICE_DBUS: // one of them may take the name
        return others_remain && f == SERVICE_SUCCESS ? void() : service_enter_running(s, f);
    default:
        // service_enter_start_post takes no result, but a failure isn't lost: main_exited has
        // already handed it to service_keep_result.
        others_remain ? service_enter_start_post(s) : service_enter_running(s, f);
    }
}

// Called when the service has no further main command to run and nothing else stands in for the
// main process. An exit in a state that isn't listed is a broken rule and ends in the check.
static void after_main_exit(Service *s, ServiceResult f) {
    // Where a control process still runs, its exit moves the service on.
    const bool control = control_process_runs(s);
    switch (s->state) {
    case SERVICE_START:
        return main_exited_while_starting(s, f, false);
    case SERVICE_RUNNING:
        return service_enter_running(s, f);
    case SERVICE_START_POST:
    case SERVICE_RELOAD:
    case SERVICE_RELOAD_SIGNAL:
    case SERVICE_RELOAD_NOTIFY:
        // With neither process left nothing would end these states except the timer, so the
        // service is stopped at once.
        return control ? void() : service_enter_stop(s, f);
    case SERVICE_STOP:
        // The stop command is still at work. Its own exit leads on to the signals, through
        // after_control_exit.
        return;
    case SERVICE_STOP_WATCHDOG:
    case SERVICE_STOP_SIGTERM:
    case SERVICE_STOP_SIGKILL:
        return control ? void() : service_enter_stop_post(s, f);
    case SERVICE_STOP_POST:
    case SERVICE_FINAL_WATCHDOG:
    case SERVICE_FINAL_SIGTERM: // others may be left
        return control ? void() : service_enter_signal(s, SERVICE_FINAL_SIGTERM, f);
    case SERVICE_FINAL_SIGKILL:
        return control ? void() : service_enter_dead(s, f, true);
    default:
        check_not_reached();
    }
}

// False: the service just moved to another main process.
static bool main_exited(Service *s, ServiceResult f, pid_t pid, int code, int status) {
    Unit *u = &s->meta;
    // Dropped before the state moves, because the steps below may spawn a process and store a new
    // source here.
    s->exec_fd_event_source = cv_event_source_disable_unref(s->exec_fd_event_source);
    // A daemon may replace its main process and write the new pid before the old one ends. Then
    // the exit counts for nothing: no status is recorded, no result kept, and
    // service_sigchld_event returns at once.
    if (service_load_pid_file(s, false) > 0)
        return false;
    pidref_done(&s->main_pid);
    exec_status_exit(&s->main_exec_status, &s->exec_context, pid, code, status);
    // The status is copied to the command while main_command still points to the one that ended.
    if (s->main_command)
        s->main_command->exec_status = s->main_exec_status;
    // Without a command of its own the process came from a forking one.
    if (may_fail(s->main_command ?: s->exec_command[SERVICE_EXEC_START]))
        f = SERVICE_SUCCESS;
    unit_log_process_exit(u, "Main process", "ExecStart", f == SERVICE_SUCCESS, code, status);
    // Comes after the excuse for commands that may fail, so that an ignored failure never becomes
    // the result of the service.
    service_keep_result(s, f);

    // The list goes on only for a oneshot service that is still starting and whose last command
    // succeeded. Once a stop has begun, the remaining commands are dropped.
    if (s->main_command && s->main_command->command.next && s->type == SERVICE_ONESHOT &&
        s->state == SERVICE_START && f == SERVICE_SUCCESS)
        run_next_main(s);
    else {
        s->main_command = nullptr;
        // With the exit type for control groups, the remaining processes stand for the service.
        // Only a start needs a decision then; in other states the service waits until the group is
        // empty.
        if (s->exit_type == SERVICE_EXIT_MAIN || service_cgroup_good(s) <= 0)
            after_main_exit(s, f);
        else if (s->state == SERVICE_START)
            main_exited_while_starting(s, f, true);
    }
    return true;
}

// ---- Control processes ----

static void run_next_control(Service *s) {
    const ServiceState state = s->state;
    log_unit_debug(&s->meta, "Running next control command for state %s.", service_state_to_string(state));
    if (service_continue_control(s) >= 0)
        return;
    // The way out depends on how far the service had come. Before or during a stop the processes
    // get a signal, after stop-post nothing is left to run, and a reload is given up without
    // stopping the service.
    if (IN_SET(state, SERVICE_CONDITION, SERVICE_START_PRE, SERVICE_START_POST, SERVICE_STOP))
        service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_FAILURE_RESOURCES);
    else if (state == SERVICE_STOP_POST)
        service_enter_dead(s, SERVICE_FAILURE_RESOURCES, true);
    else if (state == SERVICE_RELOAD)
        service_give_up_reload(s, SERVICE_FAILURE_RESOURCES);
    else
        service_enter_stop(s, SERVICE_FAILURE_RESOURCES);
}

// True when the service has to wait for its PID file.
static bool awaits_pid_file(Service *s, bool must_exist, bool &ret_failed) {
    // Without a file the main process has to be searched for, and the service moves on whether or
    // not one is found.
    if (!s->pid_file) {
        service_search_main_pid(s);
        return false;
    }
    // A file that may still come later is no reason to wait here. A missing file is demanded only
    // where must_exist says so.
    if (service_load_pid_file(s, must_exist) >= 0 || !must_exist)
        return false;
    // It may come later, unless nobody is left to write it.
    ret_failed = service_demand_pid_file(s) < 0 || service_cgroup_good(s) == 0;
    return !ret_failed;
}

// The parent of a forking service has ended, which is the sign that the daemon is up, provided
// that it ended well. Where start-post commands exist, a missing PID file is forgiven now and
// demanded in start_post_exited.
static void forking_parent_exited(Service *s, ServiceResult f) {
    if (f != SERVICE_SUCCESS)
        return service_enter_signal(s, SERVICE_STOP_SIGTERM, f);
    bool failed = false;
    // The commands that follow may write the file.
    if (awaits_pid_file(s, !s->exec_command[SERVICE_EXEC_START_POST], failed))
        return;
    failed ? service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_FAILURE_PROTOCOL)
           : service_enter_start_post(s);
}

static void start_post_exited(Service *s, ServiceResult f) {
    if (f != SERVICE_SUCCESS)
        return service_enter_signal(s, SERVICE_STOP_SIGTERM, f);
    // awaits_pid_file writes to this only when it has to demand the file, so it needs a value
    // beforehand.
    bool failed = false;
    if (awaits_pid_file(s, true, failed))
        return;
    failed ? service_enter_stop(s, SERVICE_FAILURE_PROTOCOL) : service_enter_running(s, SERVICE_SUCCESS);
}

// Only a process that may speak could still say that the reload is done.
static bool reload_is_unanswered(const Service *s) {
    // The main process may be gone and the answer still come, but only if all processes have
    // access and some are left. Otherwise SERVICE_RELOAD_NOTIFY would last until the time-out.
    return main_process_is_gone(s) && (service_notify_access(s) != NOTIFY_ALL || service_cgroup_good(s) == 0);
}

static void reload_exited(Service *s, ServiceResult f) {
    // A reload may put a new main process in place of the old one, so the pid is read again, and
    // searched for when the file gives none.
    if (f == SERVICE_SUCCESS && service_load_pid_file(s, true) < 0)
        service_search_main_pid(s);
    s->reload_result = f;
    // The service has said that it is reloading and not yet that it is done, so the end of the
    // command alone doesn't finish the reload. A failed reload command is remembered in
    // reload_result, while the service is treated as running well.
    if (s->notify_state == NOTIFY_RELOADING && !reload_is_unanswered(s)) // and says itself when it is done
        service_set_state(s, SERVICE_RELOAD_NOTIFY);
    else
        service_enter_running(s, SERVICE_SUCCESS);
}

// The counterpart of after_main_exit, called once a list of control commands has ended or been
// broken off. It goes by the state and not by the command, since a stop may have come in between.
static void after_control_exit(Service *s, ServiceResult f) {
    // Where the main process still runs, its exit moves the service on.
    const bool main = main_process_is_good(s);
    switch (s->state) {
    case SERVICE_CONDITION:
        return f == SERVICE_SUCCESS ? service_enter_start_pre(s)
                                    : service_enter_signal(s, SERVICE_STOP_SIGTERM, f);
    case SERVICE_START_PRE:
        return f == SERVICE_SUCCESS ? service_enter_start(s)
                                    : service_enter_signal(s, SERVICE_STOP_SIGTERM, f);
    case SERVICE_START:
        // For other types no control process belongs to this state, so an exit changes nothing.
        return s->type == SERVICE_FORKING ? forking_parent_exited(s, f) : void();
    case SERVICE_START_POST:
        return start_post_exited(s, f);
    case SERVICE_RELOAD:
    case SERVICE_RELOAD_SIGNAL:
    case SERVICE_RELOAD_NOTIFY:
        return reload_exited(s, f);
    case SERVICE_STOP:
        // The signals follow whether or not the stop command succeeded, because processes may
        // remain in both cases.
        return service_enter_signal(s, SERVICE_STOP_SIGTERM, f);
    case SERVICE_STOP_WATCHDOG:
    case SERVICE_STOP_SIGTERM:
    case SERVICE_STOP_SIGKILL:
        return main ? void() : service_enter_stop_post(s, f);
    case SERVICE_STOP_POST:
    case SERVICE_FINAL_WATCHDOG:
    case SERVICE_FINAL_SIGTERM: // others may be left
        return main ? void() : service_enter_signal(s, SERVICE_FINAL_SIGTERM, f);
    case SERVICE_FINAL_SIGKILL:
        return main ? void() : service_enter_dead(s, f, true);
    case SERVICE_CLEANING:
        // The outcome of cleaning has a field of its own. The service is then called dead with
        // success, so a failed clean-up doesn't mark it as failed.
        keep_first(s->clean_result, f);
        return service_enter_dead(s, SERVICE_SUCCESS, false);
    default:
        check_not_reached();
    }
}

// Exit statuses below 255 say that the service isn't wanted, which is no failure.
static ServiceResult judge_condition(Service *s, ServiceResult f, int status) {
    // An exit with 1 becomes SERVICE_SKIP_CONDITION and sets condition_result to false. An exit
    // with 255 stays a failure and, like a death by signal, leaves condition_result as it was.
    if (f == SERVICE_FAILURE_EXIT_CODE && status < 255)
        f = SERVICE_SKIP_CONDITION;
    if (IN_SET(f, SERVICE_SUCCESS, SERVICE_SKIP_CONDITION))
        s->meta.condition_result = f == SERVICE_SUCCESS;
    return f;
}

static void control_exited(Service *s, ServiceResult f, pid_t pid, int code, int status) {
    Unit *u = &s->meta;
    // Cleared first, because the steps below ask whether a control process runs and would
    // otherwise wait for one that has ended.
    pidref_done(&s->control_pid);
    if (s->control_command)
        exec_status_exit(&s->control_command->exec_status, &s->exec_context, pid, code, status);
    if (may_fail(s->control_command))
        f = SERVICE_SUCCESS;
    const bool is_condition = s->state == SERVICE_CONDITION;
    if (is_condition)
        f = judge_condition(s, f, status);
    // The command id is still needed for this message, so it is reset only further down. A skipped
    // condition is logged as a success.
    unit_log_process_exit(u, is_condition ? "Condition check process" : "Control process",
                          service_exec_command_to_string(s->control_command_id),
                          IN_SET(f, SERVICE_SUCCESS, SERVICE_SKIP_CONDITION), code, status);
    if (s->state != SERVICE_RELOAD) // a failed reload doesn't fail the service
        service_keep_result(s, f);

    // A stop breaks off what is left of a start or reload.
    const bool broken_off = s->control_command_id < SERVICE_EXEC_STOP && s->state >= SERVICE_STOP;
    // broken_off rests on the order of two enums: the commands for starting and reloading come
    // before SERVICE_EXEC_STOP, and the stopping states from SERVICE_STOP on. If a start-post
    // command ends while the service is already in SERVICE_STOP_SIGTERM, the next start-post
    // command isn't run.
    if (s->control_command && s->control_command->command.next && f == SERVICE_SUCCESS && !broken_off)
        return run_next_control(s);
    s->control_command = nullptr;
    s->control_command_id = _SERVICE_EXEC_COMMAND_INVALID;
    log_unit_debug(u, "Got final SIGCHLD for state %s.", service_state_to_string(s->state));
    after_control_exit(s, f);
}

void service_sigchld_event(Unit *u, pid_t pid, int code, int status) {
    Service *s = as<Service>(u);
    // Both are worked out before a handler clears the pids. A pid that is known as main and as
    // control process is treated as the main one, so that its exit is handled once.
    const bool is_main = pid == s->main_pid.pid, is_control = !is_main && pid == s->control_pid.pid;
    const ServiceResult f = classify_exit(s, pid, code, status);
    if (is_main && !main_exited(s, f, pid, code, status))
        return;
    if (is_control)
        control_exited(s, f, pid, code, status);
    if (is_main || is_control)
        unit_add_to_dbus_queue(u);
    // For processes that are no children no such event will come: look at the group now and then.
    if (!control_process_runs(s) && (!s->main_pid_known || s->main_pid_alien))
        (void) unit_enqueue_rewatch_pids(u);
}

// ---- Time-outs ----

struct Escalation {
    // The states for the three strengths of signal, and what to do when the last of them is
    // forbidden. Two tables let the stop phase and the final phase share escalate.
    ServiceState sigterm, watchdog, sigkill;
    const char *without_kill;
    void (*give_up)(Service *s);
};
// Giving up in this phase still leaves the stop-post commands to run.
static constexpr Escalation while_stopping{
    SERVICE_STOP_SIGTERM, SERVICE_STOP_WATCHDOG, SERVICE_STOP_SIGKILL, "Skipping SIGKILL.",
    [](Service *s) { service_enter_stop_post(s, SERVICE_FAILURE_TIMEOUT); }};
// In this phase the stop-post commands are over or have run out of time, so giving up leads
// straight to the dead state.
static constexpr Escalation at_the_end{SERVICE_FINAL_SIGTERM, SERVICE_FINAL_WATCHDOG, SERVICE_FINAL_SIGKILL,
                                       "Skipping SIGKILL. Entering failed mode.", [](Service *s) {
                                           service_enter_dead(s, SERVICE_FAILURE_TIMEOUT, false);
                                       }};

// Takes the step that mode asks for and records a time-out as the result. A kill needs
// send_sigkill as well: without it the processes are left as they are and give_up moves the
// service on.
static void escalate(Service *s, const Escalation &to, ServiceTimeoutFailureMode mode, const char *what) {
    Unit *u = &s->meta;
    if (mode == SERVICE_TIMEOUT_TERMINATE) {
        log_unit_warning(u, "%s timed out. Terminating.", what);
        service_enter_signal(s, to.sigterm, SERVICE_FAILURE_TIMEOUT);
    } else if (mode == SERVICE_TIMEOUT_ABORT) {
        log_unit_warning(u, "%s timed out. Aborting.", what);
        service_enter_signal(s, to.watchdog, SERVICE_FAILURE_TIMEOUT);
    } else if (s->kill_context.send_sigkill) {
        log_unit_warning(u, "%s timed out. Killing.", what);
        service_enter_signal(s, to.sigkill, SERVICE_FAILURE_TIMEOUT);
    } else {
        log_unit_warning(u, "%s timed out. %s", what, to.without_kill);
        to.give_up(s);
    }
}

// After a polite signal only an abort is left before the kill.
static ServiceTimeoutFailureMode after_sigterm(const Service *s) {
    return s->timeout_stop_failure_mode == SERVICE_TIMEOUT_ABORT ? SERVICE_TIMEOUT_ABORT
                                                                 : SERVICE_TIMEOUT_KILL;
}

static void reload_timed_out(Service *s) {
    Unit *u = &s->meta;
    log_unit_warning(u, "Reload operation timed out. Killing reload process.");
    if (control_process_runs(s)) {
        // The signal is followed by SIGCONT so that a stopped process is dealt with too. A failure
        // is only logged, since the reload is given up either way.
        const int r = pidref_kill_and_sigcont(&s->control_pid, SIGKILL);
        if (r < 0) {
            OwnedString name;
            (void) pidref_get_comm(&s->control_pid, Out(name));
            log_unit_debug_errno(u, r, "Failed to kill control process %i (%s), ignoring: %m",
                                 s->control_pid.pid, or_none(name.get()));
        }
    }
    // Only the reload fails; the service itself isn't stopped for it.
    service_give_up_reload(s, SERVICE_FAILURE_TIMEOUT);
}

static void restart_delay_passed(Service *s) {
    if (s->restart_usec > 0)
        log_unit_debug(&s->meta, "Service restart interval %s expired, scheduling restart.",
                       timespan_text(service_restart_usec_next(s)).text);
    else
        log_unit_debug(&s->meta, "Service has no hold-off time (RestartSec=0), scheduling restart.");
    service_enter_restart(s);
}

int service_dispatch_timer(cv_event_source *source, usec_t, void *service) {
    Service *s = static_cast<Service *>(service);
    Unit *u = &s->meta;
    check(source == s->timer_event_source);
    const char *state = service_state_to_string(s->state);
    char what[64];
    // The wording leans on the order of the enum, where the starting states come up to
    // SERVICE_START_POST. Those read as "... operation timed out", later ones as "State '...'
    // timed out".
    snprintf(what, sizeof(what), s->state <= SERVICE_START_POST ? "%s operation" : "State '%s'", state);

    switch (s->state) {
    case SERVICE_CONDITION:
    case SERVICE_START_PRE:
    case SERVICE_START:
    case SERVICE_START_POST:
        // A start that takes too long is ended with the signals of the stop phase, in the mode
        // chosen for starts rather than for stops.
        escalate(s, while_stopping, s->timeout_start_failure_mode, what);
        break;
    case SERVICE_RUNNING:
        log_unit_warning(u, "Service reached runtime time limit. Stopping.");
        service_enter_stop(s, SERVICE_FAILURE_TIMEOUT);
        break;
    case SERVICE_RELOAD:
    case SERVICE_RELOAD_SIGNAL:
    case SERVICE_RELOAD_NOTIFY:
        reload_timed_out(s);
        break;
    case SERVICE_STOP:
        escalate(s, while_stopping, s->timeout_stop_failure_mode, "Stopping");
        break;
    case SERVICE_STOP_WATCHDOG:
        // The abort has already been tried, so the kill is the one step left.
        escalate(s, while_stopping, SERVICE_TIMEOUT_KILL, what);
        break;
    case SERVICE_STOP_SIGTERM:
        escalate(s, while_stopping, after_sigterm(s), what);
        break;
    case SERVICE_STOP_SIGKILL:
        // There is no stronger signal, so waiting longer would gain nothing. The service moves on
        // with processes still in its group.
        log_unit_warning(u, "Processes still around after SIGKILL. Ignoring.");
        service_enter_stop_post(s, SERVICE_FAILURE_TIMEOUT);
        break;
    case SERVICE_STOP_POST:
        escalate(s, at_the_end, s->timeout_stop_failure_mode, what);
        break;
    case SERVICE_FINAL_WATCHDOG:
        escalate(s, at_the_end, SERVICE_TIMEOUT_KILL, what);
        break;
    case SERVICE_FINAL_SIGTERM:
        escalate(s, at_the_end, after_sigterm(s), what);
        break;
    case SERVICE_FINAL_SIGKILL:
        log_unit_warning(u, "Processes still around after final SIGKILL. Entering failed mode.");
        service_enter_dead(s, SERVICE_FAILURE_TIMEOUT, true);
        break;
    case SERVICE_AUTO_RESTART:
        restart_delay_passed(s);
        break;
    case SERVICE_AUTO_RESTART_QUEUED:
        if (!u->job)
            service_enter_dead(s, SERVICE_SUCCESS, false);
        break;
    case SERVICE_CLEANING:
        log_unit_warning(u, "Cleaning timed out. killing.");
        // keep_first holds on to an earlier failure of the cleaning.
        keep_first(s->clean_result, SERVICE_FAILURE_TIMEOUT);
        // Success is passed on because the time-out belongs to the cleaning and has been noted
        // there. It mustn't turn into the result of the service.
        service_enter_signal(s, SERVICE_FINAL_SIGKILL, SERVICE_SUCCESS);
        break;
    default:
        check_not_reached();
    }
    return 0;
}

// Moves a running timer later but never earlier. If it is due at second 90 and the request is for
// 60, nothing changes; a request for 120 moves it. Without a timer there is no limit to extend,
// and errors leave the old limit in place.
void service_extend_event_source_timeout(Service *s, cv_event_source *source, usec_t extended) {
    Unit *u = &s->meta;
    if (!source)
        return;
    const char *name = nullptr;
    (void) cv_event_source_get_description(source, &name);
    usec_t current;
    int r = cv_event_source_get_time(source, &current);
    if (r < 0) {
        log_unit_warning_errno(u, r, "Failed to retrieve timeout time for event source '%s', ignoring: %m",
                               or_none(name));
        return;
    }
    if (current >= extended)
        return;
    r = cv_event_source_set_time(source, extended);
    if (r < 0)
        log_unit_warning_errno(u, r, "Failed to set timeout time for event source '%s', ignoring %m",
                               or_none(name));
}

// ---- The control group ----

static bool pid_file_will_never_come(Service *s) {
    // The path specification is set while the service waits for its file. As long as the main or
    // control process runs, one of them may still write it.
    if (!s->pid_file_pathspec || main_process_is_good(s) || control_process_runs(s))
        return false;
    log_unit_warning(&s->meta, "Daemon never wrote its PID file. Failing.");
    // Saying yes also ends the waiting, so a second call would say no. Callers have to act on the
    // first answer.
    service_unwatch_pid_file(s);
    return true;
}

static void emptied_while_starting(Service *s) {
    // This asks for a main process that is surely gone. Where its fate is unknown, a notify
    // service isn't failed here.
    if (IN_SET(s->type, SERVICE_NOTIFY, SERVICE_NOTIFY_RELOAD) && main_process_is_gone(s) &&
        !control_process_runs(s)) // nobody can say any more that the service is ready
        return service_enter_stop_post(s, SERVICE_FAILURE_PROTOCOL);
    // The group was what kept this service up, and it has run empty, so the start counts as done.
    // A D-Bus service skips start-post here and has service_enter_running judge it.
    if (s->exit_type == SERVICE_EXIT_CGROUP && !main_process_is_good(s) && !control_process_runs(s))
        s->type == SERVICE_DBUS ? service_enter_running(s, SERVICE_SUCCESS) : service_enter_start_post(s);
    else if (pid_file_will_never_come(s))
        service_enter_stop_post(s, SERVICE_FAILURE_PROTOCOL);
}

void service_notify_cgroup_empty_event(Unit *u) {
    Service *s = as<Service>(u);
    log_unit_debug(u, "Control group is empty.");
    // A process may live outside the group, so an empty group doesn't prove that the main and
    // control processes have ended. The stopping states wait for those as well.
    const bool nothing_runs = !main_process_is_good(s) && !control_process_runs(s);
    switch (s->state) {
    case SERVICE_START:
        emptied_while_starting(s);
        break;
    case SERVICE_START_POST:
        if (pid_file_will_never_come(s))
            service_enter_stop(s, SERVICE_FAILURE_PROTOCOL);
        break;
    case SERVICE_RUNNING:
        // Entering the running state again makes the service judge anew whether it may still count
        // as running.
        service_enter_running(s, SERVICE_SUCCESS);
        break;
    case SERVICE_RELOAD_SIGNAL:
    case SERVICE_RELOAD_NOTIFY: // nobody is left to say that it is done
        if (nothing_runs)
            service_enter_running(s, SERVICE_SUCCESS);
        break;
    case SERVICE_STOP: // the end of its command went unnoticed, as when user space started again
        if (nothing_runs)
            service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_SUCCESS);
        break;
    case SERVICE_STOP_WATCHDOG:
    case SERVICE_STOP_SIGTERM:
    case SERVICE_STOP_SIGKILL:
        // This is the way out when the exits themselves went unseen, for instance those of
        // processes that are no children of the manager.
        if (nothing_runs)
            service_enter_stop_post(s, SERVICE_SUCCESS);
        break;
    case SERVICE_STOP_POST:
    case SERVICE_FINAL_WATCHDOG:
    case SERVICE_FINAL_SIGTERM:
    case SERVICE_FINAL_SIGKILL:
        if (nothing_runs)
            service_enter_dead(s, SERVICE_SUCCESS, true);
        break;
    case SERVICE_AUTO_RESTART:
    case SERVICE_AUTO_RESTART_QUEUED:
        unit_prune_cgroup(u); // it had to stay while processes were left in it
        break;
    default:
        break;
    }
}

void service_notify_cgroup_oom_event(Unit *u, bool managed_oom) {
    Service *s = as<Service>(u);
    log_unit_debug(u, managed_oom ? "Process(es) of control group were killed by corvane-zelmd."
                                  : "Process of control group was killed by the OOM killer.");
    // With this policy the loss of a process is no concern of the service, and not even its result
    // changes.
    if (s->oom_policy == OOM_CONTINUE)
        return;
    const bool kill = s->oom_policy == OOM_KILL;
    switch (s->state) {
    case SERVICE_CONDITION:
    case SERVICE_START_PRE:
    case SERVICE_START:
    case SERVICE_START_POST:
    case SERVICE_STOP:
        // Both remaining policies end the service with a signal and skip its stop command. They
        // differ only in how hard the first signal is.
        service_enter_signal(s, kill ? SERVICE_STOP_SIGKILL : SERVICE_STOP_SIGTERM, SERVICE_FAILURE_OOM_KILL);
        break;
    case SERVICE_RUNNING:
    case SERVICE_EXITED:
        // A service that is up gets its orderly stop, with its stop commands, unless the policy is
        // to kill.
        kill ? service_enter_signal(s, SERVICE_STOP_SIGKILL, SERVICE_FAILURE_OOM_KILL)
             : service_enter_stop(s, SERVICE_FAILURE_OOM_KILL);
        break;
    case SERVICE_STOP_WATCHDOG:
    case SERVICE_STOP_SIGTERM:
        // A stop is already under way, so from here on the policy no longer matters and the kill
        // is simply brought forward.
        service_enter_signal(s, SERVICE_STOP_SIGKILL, SERVICE_FAILURE_OOM_KILL);
        break;
    case SERVICE_STOP_SIGKILL:
    case SERVICE_FINAL_SIGKILL:
        // SIGKILL has been sent already. All that is left is to note the reason, where
        // service_keep_result allows it.
        service_keep_result(s, SERVICE_FAILURE_OOM_KILL);
        break;
    case SERVICE_STOP_POST:
    case SERVICE_FINAL_SIGTERM:
        service_enter_signal(s, SERVICE_FINAL_SIGKILL, SERVICE_FAILURE_OOM_KILL);
        break;
    default:
        break;
    }
}
