// From the request to stop, or the end of a run, to the dead service or its automatic restart.
#include "basic/io/descriptor.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/execution/execution-queries.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/control-processes.h"
#include "core/unit-types/service-steps.h"
#include "core/units/unit-messages.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"

#include <fcntl.h>
#include <math.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- Commands and signals ----

void service_enter_stop(Service *s, ServiceResult f) {
    // Only the first failure of a run is kept. The later steps can therefore pass SERVICE_SUCCESS
    // without wiping out what went wrong before.
    service_keep_result(s, f);
    (void) unit_enqueue_rewatch_pids(&s->meta);
    // Above 0 a stop command runs, and the state lasts until it ends. With 0 there is none and the
    // signal follows at once. A failure leads to the signal too, so that the processes are stopped
    // in any case.
    const int r = service_start_control(s, SERVICE_EXEC_STOP);
    if (r > 0)
        service_set_state(s, SERVICE_STOP);
    else
        service_enter_signal(s, SERVICE_STOP_SIGTERM, r < 0 ? SERVICE_FAILURE_RESOURCES : SERVICE_SUCCESS);
}

// The second half of a stop, entered once the processes have been dealt with. It is built like
// service_enter_stop, but goes on to the final signals, after which the service is dead.
void service_enter_stop_post(Service *s, ServiceResult f) {
    service_keep_result(s, f);
    (void) unit_enqueue_rewatch_pids(&s->meta);
    const int r = service_start_control(s, SERVICE_EXEC_STOP_POST);
    if (r > 0)
        service_set_state(s, SERVICE_STOP_POST);
    else
        service_enter_signal(s, SERVICE_FINAL_SIGTERM, r < 0 ? SERVICE_FAILURE_RESOURCES : SERVICE_SUCCESS);
}

// The service stops by itself and only has to be waited for.
void service_enter_stop_by_notify(Service *s) {
    Unit *u = &s->meta;
    (void) unit_enqueue_rewatch_pids(u);
    // No signal is sent, though the state is the one that follows a signal. The timer limits the
    // wait. If it can't be set, the service might be waited for without end, so it gets a real
    // signal instead.
    const int r =
        unit_arm_timer(u, &s->timer_event_source, true, s->timeout_stop_usec, service_dispatch_timer);
    if (r >= 0)
        return service_set_state(s, SERVICE_STOP_SIGTERM);
    log_unit_warning_errno(u, r, "Failed to install timer: %m");
    service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_FAILURE_RESOURCES);
}

// In these states the commands after the stop are behind the service, so only its death is left.
static bool is_final(ServiceState state) {
    return IN_SET(state, SERVICE_FINAL_WATCHDOG, SERVICE_FINAL_SIGTERM, SERVICE_FINAL_SIGKILL);
}

// Translates the state to be entered into the kind of signal. Only the first SIGTERM leaves the
// choice to the unit; the final one always terminates.
static KillPhase kill_phase(const Service *s, ServiceState state) {
    switch (state) {
    case SERVICE_STOP_WATCHDOG:
    case SERVICE_FINAL_WATCHDOG:
        return KILL_PHASE_WATCHDOG;
    case SERVICE_STOP_SIGTERM:
        return first_kill_phase(&s->meta);
    case SERVICE_FINAL_SIGTERM:
        return KILL_PHASE_TERMINATE;
    default:
        check(IN_SET(state, SERVICE_STOP_SIGKILL, SERVICE_FINAL_SIGKILL));
        return KILL_PHASE_FINAL;
    }
}

// Where the way leads when no process is left to wait for, or none can be waited for: from a final
// state to the dead service, which may restart, from the others to the commands after the stop.
static void after_signal(Service *s, ServiceState state, ServiceResult f) {
    is_final(state) ? service_enter_dead(s, f, true) : service_enter_stop_post(s, f);
}

// Signals the processes of the unit and enters the state if there is someone to wait for.
// Otherwise it moves on within the same call, so the state may be quite another one on return.
// With no process left, SERVICE_STOP_SIGTERM goes on to SERVICE_STOP_SIGKILL and from there to
// service_enter_stop_post.
void service_enter_signal(Service *s, ServiceState state, ServiceResult f) {
    Unit *u = &s->meta;
    service_keep_result(s, f);
    (void) unit_watch_all_pids(u); // so that the end of each is noticed
    (void) unit_enqueue_rewatch_pids(u);

    const KillPhase phase = kill_phase(s, state);
    int r = unit_kill_context(u, &s->kill_context, phase, &s->main_pid, &s->control_pid, s->main_pid_alien);
    if (r < 0)
        log_unit_warning_errno(u, r, "Failed to kill processes: %m");
    else if (r > 0) {
        // The time to abort counts only for the watchdog's signal, and only if it was set. With 10
        // s for it and 90 s to stop, a watchdog signal waits 10 s and a SIGTERM 90 s.
        const bool aborts = phase == KILL_PHASE_WATCHDOG && s->timeout_abort_set;
        // The result is reused, so that a timer that can't be set ends up in the same failure
        // branch as a signal that can't be sent.
        r = unit_arm_timer(u, &s->timer_event_source, true,
                           aborts ? s->timeout_abort_usec : s->timeout_stop_usec, service_dispatch_timer);
        if (r >= 0)
            return service_set_state(s, state);
        log_unit_warning_errno(u, r, "Failed to install timer: %m");
    }
    // Without a signal or a timer, nothing would surely end the state, so it is skipped.
    if (r < 0)
        return after_signal(s, state, SERVICE_FAILURE_RESOURCES);
    // Nobody is left to wait for. A last signal catches what appeared meanwhile.
    if (phase != KILL_PHASE_FINAL && s->kill_context.send_sigkill)
        return service_enter_signal(s, is_final(state) ? SERVICE_FINAL_SIGKILL : SERVICE_STOP_SIGKILL,
                                    SERVICE_SUCCESS);
    // The last phase ends the recursion above, as does a unit that doesn't allow SIGKILL.
    after_signal(s, state, SERVICE_SUCCESS);
}

// ---- The end of a run ----

static bool restarts_after(const Service *s) {
    // In every mode here a skipped condition gives no restart, even with SERVICE_RESTART_ALWAYS.
    const ServiceResult f = s->result;
    switch (s->restart) {
    case SERVICE_RESTART_ON_SUCCESS:
        return f == SERVICE_SUCCESS;
    case SERVICE_RESTART_ON_FAILURE:
        return !IN_SET(f, SERVICE_SUCCESS, SERVICE_SKIP_CONDITION);
    case SERVICE_RESTART_ON_ABNORMAL:
        // An ordinary failing exit code isn't abnormal, but SERVICE_FAILURE_SIGNAL, for one, is.
        return !IN_SET(f, SERVICE_SUCCESS, SERVICE_FAILURE_EXIT_CODE, SERVICE_SKIP_CONDITION);
    case SERVICE_RESTART_ON_WATCHDOG:
        return f == SERVICE_FAILURE_WATCHDOG;
    case SERVICE_RESTART_ON_ABORT:
        return IN_SET(f, SERVICE_FAILURE_SIGNAL, SERVICE_FAILURE_CORE_DUMP);
    case SERVICE_RESTART_ALWAYS:
        return f != SERVICE_SKIP_CONDITION;
    default:
        return false;
    }
}

static bool shall_restart(const Service *s, const char **ret_reason) {
    // The order of the checks is their rank: a manual stop beats both lists of exit statuses, and
    // these beat the restart setting. A status that is in both lists prevents the restart.
    const ExecStatus &status = s->main_exec_status;
    if (s->forbid_restart) {
        *ret_reason = "manual stop";
        return false;
    }
    if (exit_status_set_test(&s->restart_prevent_status, status.code, status.status)) {
        *ret_reason = "prevented by exit status";
        return false;
    }
    if (exit_status_set_test(&s->restart_force_status, status.code, status.status)) {
        *ret_reason = "forced by exit status";
        return true;
    }
    *ret_reason = "restart setting";
    return restarts_after(s);
}

static bool decide_restart(Service *s, bool allow_restart) {
    // The caller's refusal comes first, so not even a forcing exit status can override it.
    if (!allow_restart) {
        log_unit_debug(&s->meta, "Service restart not allowed.");
        return false;
    }
    const char *reason;
    const bool restart = shall_restart(s, &reason);
    log_unit_debug(&s->meta, "Service will %srestart (%s)", restart ? "" : "not ", reason);
    return restart;
}

// The delay before the next restart, growing by a constant factor from restart_usec to
// restart_max_delay_usec over restart_steps steps.
usec_t service_restart_usec_next(const Service *s) {
    check(s);
    // A queued restart has been counted already.
    const unsigned next = s->state == SERVICE_AUTO_RESTART_QUEUED ? s->n_restarts : s->n_restarts + 1;
    const usec_t first = s->restart_usec, last = s->restart_max_delay_usec;
    // Nothing grows at the first restart, without steps, or without a finite maximum above the
    // first delay. The check for 0 also keeps the division below valid.
    if (next <= 1 || s->restart_steps == 0 || first == 0 || last == USEC_INFINITY || first >= last)
        return first;
    if (next > s->restart_steps)
        return last;
    // With 1 s at first, 16 s at most and 4 steps, the restarts 1 to 4 wait 1, 2, 4 and 8 s. The
    // fifth is past the steps and got 16 s above.
    return static_cast<usec_t>(static_cast<long double>(first) *
                               powl(static_cast<long double>(last) / static_cast<long double>(first),
                                    static_cast<long double>(next - 1) / s->restart_steps));
}

// On failure the service is not left waiting: the caller declares it dead without a restart.
static int wait_for_restart(Service *s, ServiceState restart_state) {
    Unit *u = &s->meta;
    if (s->restart_mode != SERVICE_RESTART_MODE_DIRECT)
        service_set_state(s, restart_state); // units that depend on this one see its end
    // Computed while no restart is queued, so the coming one is counted in addition to n_restarts.
    const usec_t delay = service_restart_usec_next(s);
    const int r = unit_arm_timer(u, &s->timer_event_source, true, delay, service_dispatch_timer);
    if (r < 0)
        return log_unit_warning_errno(u, r, "Failed to install restart timer: %m");
    log_unit_debug(u, "Next restart interval calculated as: %s", timespan_text(delay, 0).text);
    service_set_state(s, SERVICE_AUTO_RESTART);
    return 0;
}

// Not a device that was named by mistake.
static void remove_pid_file(const char *path) {
    // The parent folder is opened once, and both the check and the removal go through it, so they
    // concern the same folder even if the path changes meanwhile. A symbolic link is removed
    // itself, not its target.
    OwnedString name;
    struct stat status;
    const OwnedFd folder(
        chase_and_open_parent(path, nullptr, CHASE_TO_WRITE | CHASE_NOFOLLOW_FINAL, Out(name)));
    if (folder && fstatat(folder.get(), name.get(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
        (S_ISREG(status.st_mode) || S_ISLNK(status.st_mode)))
        (void) unlinkat(folder.get(), name.get(), 0);
}

// Runs after each run, whether a restart follows or not. It resets forbid_restart, so it has to
// come after the decision about the restart.
static void clean_up_after_run(Service *s) {
    Unit *u = &s->meta;
    unit_add_to_gc_queue(u);
    s->forbid_restart = false;
    s->notify_access_override = _NOTIFY_ACCESS_INVALID;
    if (s->fd_store_preserve_mode == EXEC_PRESERVE_NO)
        service_release_fd_store(s);
    release_runtime(s);
    if (s->pid_file)
        remove_pid_file(s->pid_file);
    exec_context_revert_tty(&s->exec_context);
}

// Ends a run: it settles the result, logs it, and either waits for the restart or enters the end
// state. If the restart timer fails, it calls itself once with restarts forbidden. That inner call
// does the cleaning up, hence the return.
void service_enter_dead(Service *s, ServiceResult f, bool allow_restart) {
    Unit *u = &s->meta;
    // A stop that is still waiting in the queue must not be answered with a restart.
    if (unit_stop_pending(u))
        allow_restart = false;
    service_keep_result(s, f);
    // These hold for a success and for a skipped condition; a failure replaces both below.
    ServiceState end_state = service_dead_state(s), restart_state = SERVICE_DEAD_BEFORE_AUTO_RESTART;
    if (s->result == SERVICE_SUCCESS)
        unit_log_success(u);
    else if (s->result == SERVICE_SKIP_CONDITION)
        unit_log_skip(u, service_result_to_string(s->result));
    else {
        unit_log_failure(u, service_result_to_string(s->result));
        end_state = SERVICE_FAILED;
        restart_state = SERVICE_FAILED_BEFORE_AUTO_RESTART;
    }
    (void) unit_warn_leftover_processes(u, unit_log_leftover_process_stop);

    if (decide_restart(s, allow_restart)) {
        if (wait_for_restart(s, restart_state) < 0)
            return service_enter_dead(s, SERVICE_FAILURE_RESOURCES, false);
    } else {
        service_set_state(s, end_state);
        s->flush_n_restarts = true; // shown until the next start
    }
    clean_up_after_run(s);
}

void service_enter_restart(Service *s) {
    Unit *u = &s->meta;
    // The service stays in SERVICE_AUTO_RESTART with its timer spent. service_job_ended recognises
    // this when the stop job is gone and arms the timer again.
    if (unit_stop_pending(u)) {
        log_unit_info(u, "Stop job pending for unit, skipping automatic restart.");
        return;
    }
    BusError error;
    // A start is enough, as this service has already ended.
    const int r =
        manager_add_job(u->manager, JOB_START, u, JOB_RESTART_DEPENDENCIES, nullptr, &error, nullptr);
    if (r < 0) {
        log_unit_warning(u, "Failed to schedule restart job: %s", BusErrorText(&error, r).text);
        return service_enter_dead(s, SERVICE_FAILURE_RESOURCES, false);
    }
    // Counted before the state changes, because service_restart_usec_next adds nothing more once
    // the restart is queued.
    s->n_restarts++;
    // Clears the mark that service_enter_dead sets, so that the count goes on over automatic
    // restarts.
    s->flush_n_restarts = false;
    s->notify_access_override = _NOTIFY_ACCESS_INVALID;
    log_struct(LOG_INFO, "MESSAGE_ID=5eb03494b6584870a536b337290809b3", LOG_UNIT_FIELDS(u),
               LOG_MESSAGE("%s: Scheduled restart job, restart counter is at %u.", u->id, s->n_restarts),
               "N_RESTARTS=%u", s->n_restarts);
    service_set_state(s, SERVICE_AUTO_RESTART_QUEUED);
    unit_add_to_dbus_queue(u);
}

// The job of a restart may end without a start, as when a required unit fails: then nothing else is to come.
// And a stop that held up a restart may end without having stopped anything: then the restart is due.
void service_job_ended(Unit *u) {
    Service *s = as<Service>(u);
    // A timer that is off shows that the restart came due and was put off. With an infinite delay
    // that would prove nothing, so this case is left out.
    const bool was_held_up = s->state == SERVICE_AUTO_RESTART &&
                             service_restart_usec_next(s) != USEC_INFINITY &&
                             cv_event_source_get_enabled(s->timer_event_source, nullptr) == CV_EVENT_OFF;
    // While there is still a job, its end is yet to come.
    if (u->job || (s->state != SERVICE_AUTO_RESTART_QUEUED && !was_held_up))
        return;
    // With a delay of 0 the timer's handler takes the next step from the event loop, not from
    // within the end of the job.
    const int r = unit_arm_timer(u, &s->timer_event_source, true, 0, service_dispatch_timer);
    if (r < 0)
        log_unit_warning_errno(u, r, "Failed to install timer: %m");
}

// True in the short time between service_job_ended arming the timer and its handler running: the
// restart has come to nothing, but the state doesn't show the failure yet.
bool service_fails_soon(Unit *u) {
    const Service *s = as<Service>(u);
    return !u->job && s->state == SERVICE_AUTO_RESTART_QUEUED && s->result != SERVICE_SUCCESS &&
           cv_event_source_get_enabled(s->timer_event_source, nullptr) > 0;
}

// Includes the brief states before the wait, so that whoever looks at the unit during the change
// already learns of the restart.
bool service_will_restart(Unit *u) {
    return IN_SET(as<Service>(u)->state, SERVICE_DEAD_BEFORE_AUTO_RESTART, SERVICE_FAILED_BEFORE_AUTO_RESTART,
                  SERVICE_AUTO_RESTART, SERVICE_AUTO_RESTART_QUEUED) ||
           unit_will_restart_default(u);
}

// ---- The request ----

int service_stop(Unit *u) {
    Service *s = as<Service>(u);
    // Set before anything else, as the steps below may reach service_enter_dead within this call,
    // where it prevents the restart.
    s->forbid_restart = true;
    switch (s->state) {
    // A service that isn't fully up, or is reloading, gets the signal without its stop commands.
    // One that is being aborted for its watchdog moves on to the ordinary signal.
    case SERVICE_CONDITION:
    case SERVICE_START_PRE:
    case SERVICE_START:
    case SERVICE_START_POST:
    case SERVICE_RELOAD:
    case SERVICE_RELOAD_SIGNAL:
    case SERVICE_RELOAD_NOTIFY:
    case SERVICE_STOP_WATCHDOG:
        service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_SUCCESS);
        return 0;
    // Only from these states do the stop commands run.
    case SERVICE_RUNNING:
    case SERVICE_EXITED:
        service_enter_stop(s, SERVICE_SUCCESS);
        return 1;
    // The run is over already and was cleaned up after, so there is nothing to signal and the end
    // state is entered directly.
    case SERVICE_AUTO_RESTART:
    case SERVICE_AUTO_RESTART_QUEUED:
        service_set_state(s, service_dead_state(s));
        s->flush_n_restarts = true;
        return 0;
    // Cleaning has no run to wind up. The final signal leads straight to the dead service, past
    // the commands after the stop.
    case SERVICE_CLEANING:
        service_enter_signal(s, SERVICE_FINAL_SIGKILL, SERVICE_SUCCESS);
        return 0;
    default: // it is stopping already
        check(service_active_state_of(s, s->state) == UNIT_DEACTIVATING);
        return 0;
    }
}
