// The states of a socket unit, and the commands that run around opening and closing its ports.
#include "basic/log/log.h"
#include "core/unit-types/control-processes.h"
#include "core/unit-types/service-steps.h"
#include "core/unit-types/socket-steps.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-starting.h"

static bool has_command(SocketState state) {
    return !IN_SET(state, SOCKET_DEAD, SOCKET_LISTENING, SOCKET_RUNNING, SOCKET_FAILED);
}

static bool keeps_ports(SocketState state) {
    return IN_SET(state, SOCKET_START_CHOWN, SOCKET_START_POST, SOCKET_LISTENING, SOCKET_RUNNING,
                  SOCKET_STOP_PRE, SOCKET_STOP_PRE_SIGTERM, SOCKET_STOP_PRE_SIGKILL, SOCKET_CLEANING);
}

void socket_set_state(Socket *s, SocketState state) {
    Unit *u = &s->meta;
    const SocketState old = s->state;
    if (old != state)
        bus_unit_send_pending_change_signal(u, false);
    s->state = state;
    if (!has_command(state))
        forget_command(s, _SOCKET_EXEC_COMMAND_INVALID);
    if (state != SOCKET_LISTENING)
        socket_unwatch_fds(s);
    if (!keeps_ports(state))
        socket_close_fds(s);
    if (old != state)
        log_unit_debug(u, "Changed %s -> %s", socket_state_to_string(old), socket_state_to_string(state));
    unit_notify(u, socket_active_state_of(old), socket_active_state_of(state), true);
}

// ---- Ends ----

static void enter_dead(Socket *s, SocketResult f) {
    const bool success = finish_run(s, f, socket_result_to_string);
    (void) unit_warn_leftover_processes(&s->meta, unit_log_leftover_process_stop);
    socket_set_state(s, success ? SOCKET_DEAD : SOCKET_FAILED);
    release_runtime(s);
}

static void enter_stop_post(Socket *s, SocketResult f);

static bool is_final(SocketState state) { return IN_SET(state, SOCKET_FINAL_SIGTERM, SOCKET_FINAL_SIGKILL); }

static void enter_signal(Socket *s, SocketState state, SocketResult f) {
    keep_first(s->result, f);
    const KillPhase phase = state == SOCKET_FINAL_SIGTERM      ? KILL_PHASE_TERMINATE
                            : state == SOCKET_STOP_PRE_SIGTERM ? first_kill_phase(&s->meta)
                                                               : KILL_PHASE_FINAL;
    const int r = signal_processes(s, phase, socket_dispatch_timer);
    if (r > 0)
        return socket_set_state(s, state);
    if (r < 0)
        return is_final(state) ? enter_dead(s, SOCKET_FAILURE_RESOURCES)
                               : enter_stop_post(s, SOCKET_FAILURE_RESOURCES);
    if (phase != KILL_PHASE_FINAL)
        return enter_signal(s, is_final(state) ? SOCKET_FINAL_SIGKILL : SOCKET_STOP_PRE_SIGKILL,
                            SOCKET_SUCCESS);
    is_final(state) ? enter_dead(s, SOCKET_SUCCESS) : enter_stop_post(s, SOCKET_SUCCESS);
}

// ---- Commands, one list after the other ----

// 1: the first command of the list runs, 0: the list is empty.
static int start_list(Socket *s, SocketExecCommand id, const char *task) {
    forget_control_process(s);
    s->control_command_id = id;
    s->control_command = s->exec_command[id];
    if (!s->control_command)
        return 0;
    const int r = spawn_control_command(s, socket_dispatch_timer);
    return r < 0 ? log_unit_warning_errno(&s->meta, r, "Failed to spawn '%s' task: %m", task) : 1;
}

static void enter_stop_post(Socket *s, SocketResult f) {
    keep_first(s->result, f);
    const int r = start_list(s, SOCKET_EXEC_STOP_POST, "stop-post");
    r > 0 ? socket_set_state(s, SOCKET_STOP_POST)
          : enter_signal(s, SOCKET_FINAL_SIGTERM, r < 0 ? SOCKET_FAILURE_RESOURCES : SOCKET_SUCCESS);
}

void socket_enter_stop_pre(Socket *s, SocketResult f) {
    keep_first(s->result, f);
    const int r = start_list(s, SOCKET_EXEC_STOP_PRE, "stop-pre");
    r > 0 ? socket_set_state(s, SOCKET_STOP_PRE)
          : enter_stop_post(s, r < 0 ? SOCKET_FAILURE_RESOURCES : SOCKET_SUCCESS);
}

void socket_enter_listening(Socket *s) {
    if (!s->accept && s->flush_pending) {
        log_unit_debug(&s->meta, "Flushing socket before listening.");
        socket_flush_ports(s);
    }
    const int r = socket_watch_fds(s);
    if (r >= 0)
        return socket_set_state(s, SOCKET_LISTENING);
    log_unit_warning_errno(&s->meta, r, "Failed to watch sockets: %m");
    socket_enter_stop_pre(s, SOCKET_FAILURE_RESOURCES);
}

static void enter_start_post(Socket *s) {
    const int r = start_list(s, SOCKET_EXEC_START_POST, "start-post");
    if (r > 0)
        socket_set_state(s, SOCKET_START_POST);
    else if (r < 0)
        socket_enter_stop_pre(s, SOCKET_FAILURE_RESOURCES);
    else
        socket_enter_listening(s);
}

static void enter_start_chown(Socket *s) {
    int r = socket_open_fds(s);
    if (r < 0)
        log_unit_warning_errno(&s->meta, r, "Failed to listen on sockets: %m");
    else if (is_empty(s->user) && is_empty(s->group))
        return enter_start_post(s);
    else {
        forget_control_process(s);
        s->control_command_id = SOCKET_EXEC_START_CHOWN;
        s->control_command = nullptr;
        r = socket_chown(s, &s->control_pid);
        if (r >= 0)
            return socket_set_state(s, SOCKET_START_CHOWN);
        log_unit_warning_errno(&s->meta, r, "Failed to spawn 'start-chown' task: %m");
    }
    socket_enter_stop_pre(s, SOCKET_FAILURE_RESOURCES);
}

static void enter_start_pre(Socket *s) {
    (void) unit_warn_leftover_processes(&s->meta, unit_log_leftover_process_start);
    const int r = start_list(s, SOCKET_EXEC_START_PRE, "start-pre");
    if (r > 0)
        socket_set_state(s, SOCKET_START_PRE);
    else if (r < 0)
        enter_dead(s, SOCKET_FAILURE_RESOURCES);
    else
        enter_start_chown(s);
}

static void run_next(Socket *s) {
    log_unit_debug(&s->meta, "Running next command for state %s", socket_state_to_string(s->state));
    s->control_command = s->control_command->command.next;
    const int r = spawn_control_command(s, socket_dispatch_timer);
    if (r >= 0)
        return;
    log_unit_warning_errno(&s->meta, r, "Failed to spawn next task: %m");
    if (s->state == SOCKET_START_POST)
        socket_enter_stop_pre(s, SOCKET_FAILURE_RESOURCES);
    else if (s->state == SOCKET_STOP_POST)
        enter_dead(s, SOCKET_FAILURE_RESOURCES);
    else
        enter_signal(s, SOCKET_FINAL_SIGTERM, SOCKET_FAILURE_RESOURCES);
}

// ---- Events ----

static void after_last_command(Socket *s, SocketResult f) {
    const bool success = f == SOCKET_SUCCESS;
    switch (s->state) {
    case SOCKET_START_PRE:
        return success ? enter_start_chown(s) : enter_signal(s, SOCKET_FINAL_SIGTERM, f);
    case SOCKET_START_CHOWN:
        return success ? enter_start_post(s) : socket_enter_stop_pre(s, f);
    case SOCKET_START_POST:
        return success ? socket_enter_listening(s) : socket_enter_stop_pre(s, f);
    case SOCKET_STOP_PRE:
    case SOCKET_STOP_PRE_SIGTERM:
    case SOCKET_STOP_PRE_SIGKILL:
        return enter_stop_post(s, f);
    case SOCKET_STOP_POST:
    case SOCKET_FINAL_SIGTERM: // others may be left
        return enter_signal(s, SOCKET_FINAL_SIGTERM, f);
    case SOCKET_FINAL_SIGKILL:
        return enter_dead(s, f);
    case SOCKET_CLEANING:
        keep_first(s->clean_result, f);
        return enter_dead(s, SOCKET_SUCCESS);
    default:
        check_not_reached();
    }
}

void socket_sigchld_event(Unit *u, pid_t pid, int code, int status) {
    Socket *s = as<Socket>(u);
    if (pid != s->control_pid.pid)
        return;
    pidref_done(&s->control_pid);
    SocketResult f = result_of_exit(code, status, SOCKET_SUCCESS, SOCKET_FAILURE_EXIT_CODE,
                                    SOCKET_FAILURE_SIGNAL, SOCKET_FAILURE_CORE_DUMP);
    ExecCommand *command = s->control_command;
    if (command && command->flags & EXEC_COMMAND_IGNORE_FAILURE)
        f = SOCKET_SUCCESS;
    finish_command(s, "Control process", socket_exec_command_to_string(s->control_command_id),
                   f == SOCKET_SUCCESS, pid, code, status);
    keep_first(s->result, f);
    // A stop breaks off what is left of a start.
    const bool broken_off = s->control_command_id < SOCKET_EXEC_STOP_PRE && s->state >= SOCKET_STOP_PRE;
    if (command && command->command.next && f == SOCKET_SUCCESS && !broken_off) {
        s->control_command = command;
        run_next(s);
    } else {
        s->control_command_id = _SOCKET_EXEC_COMMAND_INVALID;
        log_unit_debug(u, "Got final SIGCHLD for state %s", socket_state_to_string(s->state));
        after_last_command(s, f);
    }
    unit_add_to_dbus_queue(u);
}

// Processes that earlier commands left behind are no commands: only the group tells of their end.
void socket_notify_cgroup_empty(Unit *u) {
    Socket *s = as<Socket>(u);
    if (pidref_is_set(&s->control_pid))
        return;
    if (is_final(s->state))
        enter_dead(s, SOCKET_SUCCESS);
    else if (IN_SET(s->state, SOCKET_STOP_PRE_SIGTERM, SOCKET_STOP_PRE_SIGKILL))
        enter_stop_post(s, SOCKET_SUCCESS);
}

int socket_dispatch_timer(cv_event_source *source, usec_t, void *socket) {
    Socket *s = static_cast<Socket *>(socket);
    Unit *u = &s->meta;
    check(source == s->timer_event_source);
    const bool may_kill = s->kill_context.send_sigkill;
    constexpr SocketResult f = SOCKET_FAILURE_TIMEOUT;
    switch (s->state) {
    case SOCKET_LISTENING: // its ports paused
        socket_enter_listening(s);
        break;
    case SOCKET_START_PRE:
        log_unit_warning(u, "Starting timed out. Terminating.");
        enter_signal(s, SOCKET_FINAL_SIGTERM, f);
        break;
    case SOCKET_START_CHOWN:
    case SOCKET_START_POST:
        log_unit_warning(u, "Starting timed out. Stopping.");
        socket_enter_stop_pre(s, f);
        break;
    case SOCKET_STOP_PRE:
        log_unit_warning(u, "Stopping timed out. Terminating.");
        enter_signal(s, SOCKET_STOP_PRE_SIGTERM, f);
        break;
    case SOCKET_STOP_PRE_SIGTERM:
        log_unit_warning(u, may_kill ? "Stopping timed out. Killing."
                                     : "Stopping timed out. Skipping SIGKILL. Ignoring.");
        may_kill ? enter_signal(s, SOCKET_STOP_PRE_SIGKILL, f) : enter_stop_post(s, f);
        break;
    case SOCKET_STOP_PRE_SIGKILL:
        log_unit_warning(u, "Processes still around after SIGKILL. Ignoring.");
        enter_stop_post(s, f);
        break;
    case SOCKET_STOP_POST:
        log_unit_warning(u, "Stopping timed out (2). Terminating.");
        enter_signal(s, SOCKET_FINAL_SIGTERM, f);
        break;
    case SOCKET_FINAL_SIGTERM:
        log_unit_warning(u, may_kill ? "Stopping timed out (2). Killing."
                                     : "Stopping timed out (2). Skipping SIGKILL. Ignoring.");
        may_kill ? enter_signal(s, SOCKET_FINAL_SIGKILL, f) : enter_dead(s, f);
        break;
    case SOCKET_FINAL_SIGKILL:
        log_unit_warning(u, "Still around after SIGKILL (2). Entering failed mode.");
        enter_dead(s, f);
        break;
    case SOCKET_CLEANING:
        log_unit_warning(u, "Cleaning timed out. killing.");
        keep_first(s->clean_result, f);
        enter_signal(s, SOCKET_FINAL_SIGKILL, SOCKET_SUCCESS);
        break;
    default:
        check_not_reached();
    }
    return 0;
}

// ---- Requests ----

static int refuse_unready_service(Unit *u, const Unit *service) {
    if (service->load_state != UNIT_LOADED)
        return log_unit_error_errno(u, ENOENT, "Socket service %s not loaded, refusing.", service->id);
    if (!service_is_over(as<Service>(service)->state))
        return log_unit_error_errno(u, EBUSY, "Socket service %s already active, refusing.", service->id);
    return 0;
}

int socket_start(Unit *u) {
    Socket *s = as<Socket>(u);
    if (IN_SET(s->state, SOCKET_STOP_PRE, SOCKET_STOP_PRE_SIGTERM, SOCKET_STOP_PRE_SIGKILL, SOCKET_STOP_POST,
               SOCKET_FINAL_SIGTERM, SOCKET_FINAL_SIGKILL, SOCKET_CLEANING))
        return -EAGAIN;
    if (IN_SET(s->state, SOCKET_START_PRE, SOCKET_START_CHOWN, SOCKET_START_POST))
        return 0;
    if (s->service.target)
        TRY(refuse_unready_service(u, s->service.target));
    check(IN_SET(s->state, SOCKET_DEAD, SOCKET_FAILED));
    TRY(unit_acquire_invocation_id(u));
    s->result = SOCKET_SUCCESS;
    exec_command_reset_status_list_array(s->exec_command, _SOCKET_EXEC_COMMAND_MAX);
    u->reset_accounting = true;
    enter_start_pre(s);
    return 1;
}

int socket_stop(Unit *u) {
    Socket *s = as<Socket>(u);
    switch (s->state) {
    case SOCKET_START_PRE:
    case SOCKET_START_CHOWN:
    case SOCKET_START_POST:
        enter_signal(s, SOCKET_STOP_PRE_SIGTERM, SOCKET_SUCCESS);
        return -EAGAIN;
    case SOCKET_CLEANING:
        enter_signal(s, SOCKET_FINAL_SIGKILL, SOCKET_SUCCESS);
        return 0;
    case SOCKET_LISTENING:
    case SOCKET_RUNNING:
        socket_enter_stop_pre(s, SOCKET_SUCCESS);
        return 1;
    default: // it is stopping already
        check(socket_active_state_of(s->state) == UNIT_DEACTIVATING);
        return 0;
    }
}

int socket_clean(Unit *u, unsigned mask) {
    Socket *s = as<Socket>(u);
    check(mask != 0);
    if (s->state != SOCKET_DEAD)
        return -EBUSY;
    TRY(spawn_cleaning(s, mask, SOCKET_FAILURE_RESOURCES, _SOCKET_EXEC_COMMAND_INVALID,
                       socket_dispatch_timer));
    socket_set_state(s, SOCKET_CLEANING);
    return 0;
}

int socket_can_start(Unit *u) { return can_start(as<Socket>(u), enter_dead, SOCKET_FAILURE_START_LIMIT_HIT); }

void socket_reset_failed(Unit *u) {
    Socket *s = as<Socket>(u);
    if (s->state == SOCKET_FAILED)
        socket_set_state(s, SOCKET_DEAD);
    s->result = s->clean_result = SOCKET_SUCCESS;
}
