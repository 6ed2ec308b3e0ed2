// Starting the processes of a service, with the descriptors and variables that tell them how things stand.
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/net/socket-address.h"
#include "basic/process/process-facts.h"
#include "basic/process/process-identity.h"
#include "basic/process/signal-names.h"
#include "basic/text/environment-block.h"
#include "core/execution/command-hand-off.h"
#include "core/unit-types/service-steps.h"
#include "core/unit-types/socket.h"
#include "core/units/activation-details.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

// ---- Descriptors ----

static int append_fd(ExecParameters *p, size_t *count, int fd, const char *name) {
    // The index counts both kinds together, while the two counters are kept apart. A reader can
    // only tell sockets from stored descriptors if all sockets are added first, as collect_fds
    // does. With two sockets and one stored descriptor already in place, the next one goes to
    // fds[3].
    const size_t n = p->n_socket_fds + p->n_storage_fds;
    int *fds = static_cast<int *>(reallocarray(p->fds, n + 1, sizeof(int)));
    // When reallocarray fails, the old array stays valid and p->fds still points to it, so the
    // caller's clean-up has nothing special to do.
    if (!fds)
        return -ENOMEM;
    p->fds = fds;
    // A name and its descriptor share one index in two arrays. The counter goes up last, so a
    // failure here leaves a longer array but no entry that counts.
    TRY(strv_extend(&p->fd_names, or_empty(name)));
    fds[n] = fd;
    (*count)++;
    return 0;
}

// Adds either the one connection that the service was started for or the descriptors of the
// sockets that trigger it, never both. A service with neither gets none, which is no error.
static int append_socket_fds(Service *s, ExecParameters *p) {
    if (s->socket_fd >= 0)
        return append_fd(p, &p->n_socket_fds, s->socket_fd, "connection");
    for (Unit *u : units_over(&s->meta, UNIT_ATOM_TRIGGERED_BY)) {
        // Units of other types can trigger a service too, and the cast below holds for sockets
        // alone.
        if (u->type != UNIT_SOCKET)
            continue;
        Socket *socket = as<Socket>(u);
        int *fds = nullptr;
        const int count = TRY(socket_collect_fds(socket, &fds));
        // Only the array is freed here. The descriptors in it stay open, because just their
        // numbers were copied into p.
        OnExit release([&] { free(fds); });
        for (int i = 0; i < count; i++)
            TRY(append_fd(p, &p->n_socket_fds, fds[i], socket_fdname(socket)));
    }
    return 0;
}

static int collect_fds(Service *s, ExecParameters *p) {
    const ExecContext *c = &s->exec_context;
    // Control commands come without EXEC_PASS_FDS, yet one whose input, output or error stream is
    // the socket still needs the descriptors.
    if (!(p->flags & EXEC_PASS_FDS) && c->std_input != EXEC_INPUT_SOCKET &&
        c->std_output != EXEC_OUTPUT_SOCKET && c->std_error != EXEC_OUTPUT_SOCKET)
        return 0;
    TRY(append_socket_fds(s, p));
    for (const ServiceFDStore *stored : each_in_list<&ServiceFDStore::fd_store>(s->fd_store))
        TRY(append_fd(p, &p->n_storage_fds, stored->fd, stored->fdname));
    // p borrows the service's own list, so the service has to keep it until the process is
    // spawned.
    p->open_files = s->open_files;
    log_unit_debug(&s->meta, "Passing %zu fds to service", p->n_socket_fds + p->n_storage_fds);
    return 0;
}

// Both ends of a pipe that closes when the executor has become the command.
static int watch_execution(Service *s, ExecParameters *p, OwnedEventSource &ret) {
    // In these cases ret stays empty, and try_spawn then stores an empty source for the service.
    if (p->flags & EXEC_IS_CONTROL || s->type != SERVICE_EXEC)
        return 0;
    OwnedFdPair ends;
    // O_CLOEXEC closes the writing end at a successful exec, which the reading end sees as end of
    // file. O_NONBLOCK keeps a read in the event loop from waiting.
    if (pipe2(ends.fds, O_CLOEXEC | O_NONBLOCK) < 0)
        return log_unit_error_errno(&s->meta, errno, "Failed to allocate exec_fd pipe: %m");
    TRY(service_allocate_exec_fd_event_source(s, ends[0], Out(ret)));
    (void) ends.release(0); // the source's now
    p->exec_fd = ends.release(1);
    return 0;
}

// ---- Variables ----

static bool may_notify(const Service *s, ExecFlags flags) {
    // A main process gets the socket with any access but none. A control process needs access for
    // all or for exec, so with NOTIFY_MAIN its commands are started without NOTIFY_SOCKET.
    const NotifyAccess access = service_notify_access(s);
    return flags & EXEC_IS_CONTROL ? IN_SET(access, NOTIFY_ALL, NOTIFY_EXEC) : access != NOTIFY_NONE;
}

// Sets the two REMOTE_ variables for a service that serves one connection. The peer may have gone
// by now, so a failing getpeername just leaves them out, as do address families without a port of
// this kind.
static int add_peer(const Service *s, strv *environment) {
    sockaddr_union peer;
    socklen_t size = sizeof(peer);
    if (s->socket_fd < 0 || getpeername(s->socket_fd, &peer.sa, &size) < 0 ||
        !IN_SET(peer.sa.sa_family, AF_INET, AF_INET6, AF_VSOCK))
        return 0;
    OwnedString address;
    unsigned port;
    TRY(sockaddr_pretty(&peer.sa, size, true, false, Out(address)));
    TRY(sockaddr_port(&peer.sa, &port));
    TRY(strv_extend_assignment(environment, "REMOTE_ADDR", address.get()));
    return strv_extendf(environment, "REMOTE_PORT=%u", port);
}

// The one service whose end started this one. With several nobody can say which.
static const Service *monitored_service(Service *s) {
    const Unit *found = nullptr;
    for (UnitDependencyAtom atom : {UNIT_ATOM_ON_FAILURE_OF, UNIT_ATOM_ON_SUCCESS_OF})
        for (const Unit *other : units_over(&s->meta, atom)) {
            if (found) {
                log_unit_warning(&s->meta,
                                 "multiple trigger source candidates for exit status propagation (%s, %s), "
                                 "skipping.",
                                 found->id, other->id);
                return nullptr;
            }
            found = other;
        }
    // The unit found may be of another type, which has no service result to hand on.
    return found && found->type == UNIT_SERVICE ? as<Service>(found) : nullptr;
}

// The prefix keeps a service's own result apart from that of another: with "MONITOR_" the first
// variable is MONITOR_SERVICE_RESULT, with "" it is SERVICE_RESULT.
static int add_result(const Service *source, const char *prefix, strv *environment) {
    TRY(strv_extendf(environment, "%sSERVICE_RESULT=%s", prefix, service_result_to_string(source->result)));
    const ExecStatus &status = source->main_exec_status;
    // Without a finished main process there is a result but no exit to describe, so the two EXIT_
    // variables are left out.
    if (status.pid <= 0 || !dual_timestamp_is_set(&status.exit_timestamp))
        return 0;
    TRY(strv_extendf(environment, "%sEXIT_CODE=%s", prefix, sigchld_code_to_string(status.code)));
    // After a normal exit EXIT_STATUS is a number such as 3. After a kill or a core dump it is the
    // name of the signal, so a reader has to look at EXIT_CODE first.
    return status.code == CLD_EXITED
               ? strv_extendf(environment, "%sEXIT_STATUS=%i", prefix, status.status)
               : strv_extendf(environment, "%sEXIT_STATUS=%s", prefix, signal_to_string(status.status));
}

static int add_results(Service *s, ExecFlags flags, strv *environment) {
    // Stop and stop-post commands learn about their own service. That goes before the result of
    // another service, which just the main and start-pre commands ask for.
    if (flags & EXEC_SETENV_RESULT)
        return add_result(s, "", environment);
    const Service *source = flags & EXEC_SETENV_MONITOR_RESULT ? monitored_service(s) : nullptr;
    if (!source)
        return 0;
    TRY(add_result(source, "MONITOR_", environment));
    if (*source->meta.invocation_id_string)
        TRY(strv_extendf(environment, "MONITOR_INVOCATION_ID=%s", source->meta.invocation_id_string));
    return strv_extendf(environment, "MONITOR_UNIT=%s", source->meta.id);
}

// Collects what is true at this moment, so the same service can hand different variables to two of
// its commands. MAINPID, for one, is missing until a main process is known. It reads p->flags,
// which have to be set by then.
static int describe_situation(Service *s, ExecParameters *p, strv *environment) {
    Manager *m = s->meta.manager;
    if (may_notify(s, p->flags)) {
        p->notify_socket = m->notify_socket;
        TRY(strv_extendf(environment, "NOTIFY_SOCKET=%s", m->notify_socket));
        if (s->n_fd_store_max > 0)
            TRY(strv_extendf(environment, "FDSTORE=%u", s->n_fd_store_max));
    }
    if (pidref_is_set(&s->main_pid))
        TRY(strv_extendf(environment, "MAINPID=%i", s->main_pid.pid));
    if (MANAGER_IS_USER(m))
        TRY(strv_extendf(environment, "MANAGERPID=%i", getpid_cached()));
    if (s->pid_file)
        TRY(strv_extendf(environment, "PIDFILE=%s", s->pid_file));
    TRY(add_peer(s, environment));
    TRY(add_results(s, p->flags, environment));
    if (s->meta.activation_details)
        TRY(activation_details_append_env(s->meta.activation_details, environment));
    return 0;
}

// ---- One process ----

static int set_parameters(Service *s, ExecParameters *p) {
    Unit *u = &s->meta;
    OwnedStrings own;
    TRY(describe_situation(s, p, InOut(own)));
    TRY(unit_set_exec_params(u, p));
    // The merge makes a new block, so the one from unit_set_exec_params has to be freed before its
    // pointer is replaced, while own frees itself on return.
    OwnedStrings all = TRY_NEW(strv_env_merge(p->environment, own.get()));
    strv_free(p->environment);
    p->environment = all.release();

    // The bus daemon can't ask itself for the users that the manager makes up.
    const bool is_bus = MANAGER_IS_SYSTEM(u->manager) && unit_has_name(u, "dbus.service");
    // The flag is cleared as well as set, so whatever value it had before doesn't matter.
    p->flags = is_bus ? p->flags | EXEC_NSS_DYNAMIC_BYPASS : p->flags & ~EXEC_NSS_DYNAMIC_BYPASS;
    p->watchdog_usec = service_get_watchdog_usec(s);
    p->selinux_context_net = s->socket_fd_selinux_context_net;
    // These would wait for the very job that runs them.
    const bool has_job =
        IN_SET(s->control_command_id, SERVICE_EXEC_RELOAD, SERVICE_EXEC_STOP, SERVICE_EXEC_STOP_POST);
    if (s->type == SERVICE_IDLE && !has_job)
        p->idle_pipe = u->manager->idle_pipe;
    p->stdin_fd = s->stdin_fd;
    p->stdout_fd = s->stdout_fd;
    p->stderr_fd = s->stderr_fd;
    return 0;
}

// Starts one process in an order that leaves little to undo: descriptors, pipe, timer and
// variables are ready before exec_spawn, and the service takes over the new event source after it.
// The caller's PidRef is filled in last, once the process is watched, so on failure it isn't
// touched.
static int try_spawn(const char *caller, Service *s, ExecCommand *command, usec_t timeout, ExecFlags flags,
                     PidRef *ret) {
    Unit *u = &s->meta;
    log_unit_debug(u, "Will spawn child (%s): %s", caller, command->path);
    TRY(unit_prepare_exec(u));
    // Whether an earlier command was executed doesn't matter any more.
    s->exec_fd_event_source = cv_event_source_disable_unref(s->exec_fd_event_source);
    // The two settings lift sandboxing and the changed root from control commands alone. The main
    // command keeps both.
    if (flags & EXEC_IS_CONTROL && s->permissions_start_only)
        flags &= ~EXEC_APPLY_SANDBOXING;
    if (flags & EXEC_IS_CONTROL && s->root_directory_start_only)
        flags &= ~EXEC_APPLY_CHROOT;

    ExecParameters params = {};
    params.flags = flags;
    // Runs on each way out, also after success, since the parameters are needed no longer than the
    // spawn.
    OnExit clear([&] { exec_params_shallow_clear(&params); });
    OwnedEventSource execution;
    TRY(collect_fds(s, &params));
    TRY(watch_execution(s, &params, execution));
    // The timer is armed before the process exists, so that no process runs without its limit, and
    // a timer that can't be armed means that nothing is started.
    TRY(unit_arm_timer(u, &s->timer_event_source, true, timeout, service_dispatch_timer));
    TRY(set_parameters(s, &params));
    pid_t pid;
    TRY(exec_spawn(u, command, &s->exec_context, &params, s->exec_runtime, &s->cgroup_context, &pid));
    s->exec_fd_event_source = execution.release();
    s->exec_fd_hot = false;

    OwnedPidRef process;
    TRY(pidref_set_pid(&process, pid));
    TRY(unit_watch_pidref(u, &process, true));
    *ret = process.release();
    return 0;
}

// Notes in s->lacked_room that a start failed for want of memory, processes, descriptors or disk
// space, and still returns the error as it was. Other errors leave the mark alone.
static int spawn(const char *caller, Service *s, ExecCommand *command, usec_t timeout, ExecFlags flags,
                 PidRef *ret) {
    const int r = try_spawn(caller, s, command, timeout, flags, ret);
    if (IN_SET(r, -EAGAIN, -ENOMEM, -ENFILE, -EMFILE, -ENOSPC, -EDQUOT))
        s->lacked_room = true;
    return r;
}

int service_spawn_main(Service *s, ExecCommand *command, usec_t timeout, const char *caller, PidRef *ret) {
    return spawn(caller, s, command, timeout,
                 EXEC_APPLY_SANDBOXING | EXEC_APPLY_CHROOT | EXEC_APPLY_TTY_STDIN | EXEC_WRITE_CREDENTIALS |
                     EXEC_PASS_FDS | EXEC_SET_WATCHDOG | EXEC_SETENV_MONITOR_RESULT,
                 ret);
}

// ---- Lists of control commands ----

struct ControlKind {
    const char *task, *caller;
    ExecFlags flags; // besides those that all have
};

// Gives what differs between the kinds of control command. Those that run before the main command
// do without EXEC_CONTROL_CGROUP; the others have it. SERVICE_EXEC_START is no control command
// here and fails the check.
static ControlKind control_kind(ServiceExecCommand id) {
    switch (id) {
    case SERVICE_EXEC_CONDITION:
        return {"exec-condition", "service_enter_condition", EXEC_APPLY_TTY_STDIN | EXEC_WRITE_CREDENTIALS};
    case SERVICE_EXEC_START_PRE:
        return {"start-pre", "service_enter_start_pre",
                EXEC_APPLY_TTY_STDIN | EXEC_WRITE_CREDENTIALS | EXEC_SETENV_MONITOR_RESULT};
    case SERVICE_EXEC_START_POST:
        return {"start-post", "service_enter_start_post", // perhaps before the main command has come so far
                EXEC_WRITE_CREDENTIALS | EXEC_CONTROL_CGROUP};
    case SERVICE_EXEC_RELOAD:
        return {"reload", "service_enter_reload", EXEC_CONTROL_CGROUP};
    case SERVICE_EXEC_STOP:
        return {"stop", "service_enter_stop", EXEC_CONTROL_CGROUP | EXEC_SETENV_RESULT};
    default:
        check(id == SERVICE_EXEC_STOP_POST);
        return {"stop-post", "service_enter_stop_post",
                EXEC_APPLY_TTY_STDIN | EXEC_CONTROL_CGROUP | EXEC_SETENV_RESULT};
    }
}

static int spawn_control(Service *s, const char *caller, ExecFlags flags, bool is_stopping) {
    return spawn(caller, s, s->control_command, is_stopping ? s->timeout_stop_usec : s->timeout_start_usec,
                 EXEC_APPLY_SANDBOXING | EXEC_APPLY_CHROOT | EXEC_IS_CONTROL | flags, &s->control_pid);
}

// Starts the first command of a list. It returns 1 when a process runs, 0 when the list is empty
// and the caller can move on at once, and a negative error when the spawn failed. In the last case
// control_command stays set.
int service_start_control(Service *s, ServiceExecCommand id) {
    service_unwatch_control_pid(s);
    s->control_command = s->exec_command[id];
    s->control_command_id = s->control_command ? id : _SERVICE_EXEC_COMMAND_INVALID;
    if (!s->control_command)
        return 0;
    const ControlKind kind = control_kind(id);
    const int r =
        spawn_control(s, kind.caller, kind.flags, IN_SET(id, SERVICE_EXEC_STOP, SERVICE_EXEC_STOP_POST));
    return r < 0 ? log_unit_warning_errno(&s->meta, r, "Failed to spawn '%s' task: %m", kind.task) : 1;
}

// Starts the next command after one has ended. The caller has to make sure that there is one, as
// control_exited does. The state, not the kind of command, chooses between start and stop time-out
// here.
int service_continue_control(Service *s) {
    check(s->control_command && s->control_command->command.next);
    check(s->control_command_id != SERVICE_EXEC_START);
    s->control_command = s->control_command->command.next;
    service_unwatch_control_pid(s);
    const bool is_starting = IN_SET(s->state, SERVICE_CONDITION, SERVICE_START_PRE, SERVICE_START,
                                    SERVICE_START_POST, SERVICE_RUNNING, SERVICE_RELOAD);
    const int r = spawn_control(s, "service_run_next_control",
                                control_kind(s->control_command_id).flags |
                                    (is_starting ? EXEC_WRITE_CREDENTIALS : ExecFlags()),
                                !is_starting);
    return r < 0 ? log_unit_warning_errno(&s->meta, r, "Failed to spawn next control task: %m") : 0;
}
