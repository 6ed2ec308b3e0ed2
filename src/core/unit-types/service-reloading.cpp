// What else is done with a service: reloading it, removing what it keeps, and taking it up again after the
// manager itself was reloaded.
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "core/execution/execution-queries.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/control-processes.h"
#include "core/unit-types/service-steps.h"
#include "core/unit-types/socket.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"

// ---- Reloading ----

void service_give_up_reload(Service *s, ServiceResult f) {
    // The failure goes into reload_result alone, and service_enter_running is given success.
    // Handing it f instead would make it stop a service that only failed to reload.
    s->reload_result = f;
    // When arming the timer fails in service_enter_reload_by_notify, service_enter_running would
    // otherwise lead back there, and the two would call each other again and again.
    if (s->notify_state == NOTIFY_RELOADING) // or the service would be waited for once more
        s->notify_state = NOTIFY_UNKNOWN;
    service_enter_running(s, SERVICE_SUCCESS);
}
static void reload_failed(Service *s) { service_give_up_reload(s, SERVICE_FAILURE_RESOURCES); }

static int arm_start_timer(Service *s) {
    // Passes true because the time-out is a span from now. service_enter_running and
    // service_coldplug pass false, with a point in time.
    const int r =
        unit_arm_timer(&s->meta, &s->timer_event_source, true, s->timeout_start_usec, service_dispatch_timer);
    return r < 0 ? log_unit_warning_errno(&s->meta, r, "Failed to install timer: %m") : 0;
}

int service_reload(Unit *u) {
    Service *s = as<Service>(u);
    if (IN_SET(s->state, SERVICE_CONDITION, SERVICE_START_PRE, SERVICE_START, SERVICE_START_POST))
        return -EAGAIN; // an idle one, which counts as active already
    check(IN_SET(s->state, SERVICE_RUNNING, SERVICE_EXITED));
    service_unwatch_control_pid(s);
    s->reload_result = SERVICE_SUCCESS;
    // Taken before the signal goes out, because take_life_cycle drops answers older than this. If
    // the signal is sent at 1000 and answered at 1020, a time read at 1050 would turn the answer
    // away.
    const usec_t begin = now(CLOCK_MONOTONIC);
    const bool signalled = s->type == SERVICE_NOTIFY_RELOAD && pidref_is_set(&s->main_pid);
    if (signalled) {
        const int r = pidref_kill_and_sigcont(&s->main_pid, s->reload_signal);
        if (r < 0) {
            log_unit_warning_errno(u, r, "Failed to send reload signal: %m");
            reload_failed(s);
            // The request counts as carried out even though the reload failed; the failure is
            // found in reload_result.
            return 1;
        }
    }
    // A service may get both the signal and a command. Above 0 means that the command runs, 0 that
    // there is none, and below 0 that it couldn't be started.
    const int r = service_start_control(s, SERVICE_EXEC_RELOAD);
    // The start timer is armed here only when the signal is all there is to wait for. With neither
    // signal nor command, the reload is over at once.
    if (r < 0 || (r == 0 && signalled && arm_start_timer(s) < 0))
        reload_failed(s);
    else if (r == 0 && !signalled)
        service_enter_running(s, SERVICE_SUCCESS);
    else {
        // A running command is waited for first. Without one, the service waits in
        // SERVICE_RELOAD_SIGNAL for the process to tell of its reload.
        service_set_state(s, r > 0 ? SERVICE_RELOAD : SERVICE_RELOAD_SIGNAL);
        s->reload_begin_usec = begin;
    }
    return 1;
}

bool service_can_reload(Unit *u) {
    const Service *s = as<Service>(u);
    return s->exec_command[SERVICE_EXEC_RELOAD] || s->type == SERVICE_NOTIFY_RELOAD;
}

void service_enter_reload_by_notify(Service *s) {
    Unit *u = &s->meta;
    // Armed before the state changes, so that the service doesn't wait for READY=1 without a time
    // limit.
    if (arm_start_timer(s) < 0)
        return reload_failed(s);
    service_set_state(s, SERVICE_RELOAD_NOTIFY);
    BusError error;
    const int r = manager_propagate_reload(u->manager, u, JOB_FAIL, &error);
    if (r < 0)
        log_unit_warning(u, "Failed to schedule propagation of reload, ignoring: %s",
                         BusErrorText(&error, r).text);
}

// ---- Cleaning and forgetting ----

int service_can_clean(Unit *u, unsigned *ret_mask) {
    // Fills the mask with the directories first, as the flag below is only added to it.
    TRY(can_clean_directories<Service>(u, ret_mask));
    if (as<Service>(u)->n_fd_store_max > 0)
        *ret_mask |= EXEC_CLEAN_FDSTORE;
    return 0;
}

void service_leave_pinned_state(Service *s) {
    // Does nothing while a descriptor is still stored, so callers may use it after any change to
    // the store.
    if (s->state == SERVICE_DEAD_RESOURCES_PINNED && !s->fd_store)
        service_set_state(s, SERVICE_DEAD);
}

int service_clean(Unit *u, unsigned mask) {
    Service *s = as<Service>(u);
    check(mask != 0);
    if (!IN_SET(s->state, SERVICE_DEAD, SERVICE_DEAD_RESOURCES_PINNED))
        return -EBUSY;
    // A store that still holds descriptors is emptied even under a limit of 0.
    const bool cleans_store = mask & EXEC_CLEAN_FDSTORE && (s->n_fd_store > 0 || s->n_fd_store_max > 0);
    if (cleans_store)
        service_release_fd_store(s);
    const int r = spawn_cleaning(s, mask, SERVICE_FAILURE_RESOURCES, _SERVICE_EXEC_COMMAND_INVALID,
                                 service_dispatch_timer);
    // Emptying the store was then the whole task, so this is success. Without the store in the
    // mask, the same error goes back to the caller.
    if (r == -EUNATCH && cleans_store) { // there are no directories besides
        service_leave_pinned_state(s);
        return 0;
    }
    TRY(r);
    s->forbid_restart = true; // also when the time is up
    service_set_state(s, SERVICE_CLEANING);
    return 0;
}

void service_release_resources(Unit *u) {
    Service *s = as<Service>(u);
    if (!IN_SET(s->state, SERVICE_DEAD, SERVICE_FAILED, SERVICE_DEAD_RESOURCES_PINNED))
        return;
    log_unit_debug(u, "Releasing resources...");
    service_release_socket_fd(s);
    service_release_stdio_fd(s);
    // Under EXEC_PRESERVE_YES the store stays, and a pinned service with something in it remains
    // pinned.
    if (s->fd_store_preserve_mode != EXEC_PRESERVE_YES)
        service_release_fd_store(s);
    service_leave_pinned_state(s);
}

bool service_may_gc(Unit *u) {
    const Service *s = as<Service>(u);
    // Both 0 and a negative answer let the unit go; only a main process known to be alive holds
    // it.
    return service_main_pid_good(s) <= 0 && !pidref_is_set(&s->control_pid) &&
           IN_SET(s->state, SERVICE_DEAD, SERVICE_FAILED, SERVICE_DEAD_RESOURCES_PINNED);
}

void service_reset_failed(Unit *u) {
    Service *s = as<Service>(u);
    // Only a failed service changes its state, but the results and the restart count below are
    // cleared in any state.
    if (s->state == SERVICE_FAILED)
        service_set_state(s, service_dead_state(s));
    s->result = s->reload_result = s->clean_result = SERVICE_SUCCESS;
    s->n_restarts = 0;
    s->flush_n_restarts = false;
}

// ---- After a reload of the manager ----

usec_t service_deadline(const Service *s, ServiceState state) {
    // Measured from the change of state, so a reload of the manager grants no extra time. A stop
    // begun at 100 s with 90 s allowed ends at 190 s, even if the manager came back at 150 s.
    const usec_t since = s->meta.state_change_timestamp.monotonic;
    switch (state) {
    case SERVICE_CONDITION:
    case SERVICE_START_PRE:
    case SERVICE_START:
    case SERVICE_START_POST:
    case SERVICE_RELOAD:
    case SERVICE_RELOAD_SIGNAL:
    case SERVICE_RELOAD_NOTIFY:
        return usec_add(since, s->timeout_start_usec);
    case SERVICE_RUNNING:
        // Counts from the time the service became active, not from the last change of state, and
        // draws the random part anew.
        return service_running_timeout(s);
    case SERVICE_STOP:
    case SERVICE_STOP_SIGTERM:
    case SERVICE_STOP_SIGKILL:
    case SERVICE_STOP_POST:
    case SERVICE_FINAL_SIGTERM:
    case SERVICE_FINAL_SIGKILL:
        return usec_add(since, s->timeout_stop_usec);
    case SERVICE_STOP_WATCHDOG:
    case SERVICE_FINAL_WATCHDOG:
        return usec_add(since, s->timeout_abort_set ? s->timeout_abort_usec : s->timeout_stop_usec);
    case SERVICE_AUTO_RESTART:
        return usec_add(since, service_restart_usec_next(s));
    case SERVICE_CLEANING:
        return usec_add(since, s->exec_context.timeout_clean_usec);
    default:
        // States without a case above have no time limit.
        return USEC_INFINITY;
    }
}

static int watch_again(Service *s, PidRef *pid, bool relevant) {
    // A process that no longer waits to be collected isn't watched, and that is no error: the
    // result is 0, as it is for a PID that isn't set.
    return relevant && pidref_is_set(pid) && pidref_is_unwaited(pid) > 0
               ? unit_watch_pidref(&s->meta, pid, false)
               : 0;
}

static void take_up_connection(Service *s) {
    if (!s->accept_socket.target || s->socket_fd < 0)
        return;
    Socket *socket = as<Socket>(s->accept_socket.target);
    (void) service_follow_connection(s, s->socket_fd, socket);
    s->socket_fd_selinux_context_net = socket->selinux_context_from_net;
    SocketPeer *peer;
    if (socket->max_connections_per_source > 0 && socket_acquire_peer(socket, s->socket_fd, &peer) > 0) {
        // The service holds one reference to its peer, so the old one is given back before the new
        // one takes its place. The peer is set only when the call returned more than 0.
        socket_peer_unref(s->socket_peer);
        s->socket_peer = peer;
    }
}

int service_coldplug(Unit *u) {
    Service *s = as<Service>(u);
    // The unit comes back as dead, and its real state waits in deserialized_state until everything
    // that belongs to it is set up again.
    check(s->state == SERVICE_DEAD);
    take_up_connection(s); // also when the start is still to come
    const ServiceState state = s->deserialized_state;
    if (state == SERVICE_DEAD)
        return 0;
    TRY(unit_arm_timer(u, &s->timer_event_source, false, service_deadline(s, state), service_dispatch_timer));
    // Has to follow the arming, which sets the deadline without the extension that the service had
    // asked for.
    service_extend_event_source_timeout(s, s->timer_event_source, s->extended_timer_usec);
    TRY(watch_again(s, &s->main_pid, service_keeps_main_pid(state)));
    TRY(watch_again(s, &s->control_pid, service_keeps_control_pid(state)));
    if (service_has_processes(state)) {
        (void) unit_enqueue_rewatch_pids(u);
        (void) unit_setup_exec_runtime(u);
        if (service_keeps_watchdog(state)) {
            service_start_watchdog(s);
            service_extend_event_source_timeout(s, s->watchdog_event_source, s->extended_watchdog_usec);
        }
    }
    // Comes last, so an error further up leaves the unit in SERVICE_DEAD.
    service_set_state(s, state);
    return 0;
}

void service_catchup(Unit *u) {
    Service *s = as<Service>(u);
    service_job_ended(u); // a restart whose job ended just before the reload
    // A service that starts without a process of its own at work waits for its PID file.
    const bool starts =
        s->state == SERVICE_START_POST || (s->state == SERVICE_START && s->type == SERVICE_FORKING);
    // Without a PID file set, or with a control process still there, nothing needs to be taken up
    // here. If the file can't be waited for, the service is stopped.
    if (starts && s->pid_file && !pidref_is_set(&s->control_pid) && service_demand_pid_file(s) < 0)
        service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_FAILURE_RESOURCES);
}
