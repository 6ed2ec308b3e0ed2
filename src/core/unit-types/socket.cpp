// The record of a socket unit, and completing it from its settings.
#include "core/unit-types/socket.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/bus/unit-settings.h"
#include "core/manager/manager.h"
#include "core/unit-types/control-processes.h"
#include "core/unit-types/socket-steps.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-loading.h"

#include <initializer_list>
#include <limits.h>

// Folds the many steps into the few states that all units share. LISTENING and RUNNING are both
// active, so the unit does not appear to go down when its service takes the ports.
static constexpr StateTable<SocketState, _SOCKET_STATE_MAX> states{{
    {SOCKET_DEAD, UNIT_INACTIVE},
    {SOCKET_START_PRE, UNIT_ACTIVATING},
    {SOCKET_START_CHOWN, UNIT_ACTIVATING},
    {SOCKET_START_POST, UNIT_ACTIVATING},
    {SOCKET_LISTENING, UNIT_ACTIVE},
    {SOCKET_RUNNING, UNIT_ACTIVE},
    {SOCKET_STOP_PRE, UNIT_DEACTIVATING},
    {SOCKET_STOP_PRE_SIGTERM, UNIT_DEACTIVATING},
    {SOCKET_STOP_PRE_SIGKILL, UNIT_DEACTIVATING},
    {SOCKET_STOP_POST, UNIT_DEACTIVATING},
    {SOCKET_FINAL_SIGTERM, UNIT_DEACTIVATING},
    {SOCKET_FINAL_SIGKILL, UNIT_DEACTIVATING},
    {SOCKET_FAILED, UNIT_FAILED},
    {SOCKET_CLEANING, UNIT_MAINTENANCE},
}};
UnitActiveState socket_active_state_of(SocketState state) { return states.active_state(state); }

static auto ports_of(const Socket *s) { return each_in_list<&SocketPort::port>(s->ports); }

// ---- Life of the record ----

static void socket_init(Unit *u) {
    Socket *s = as<Socket>(u);
    // Defaults may be set only before loading, or they would overwrite what the unit file says.
    check(u->load_state == UNIT_STUB);
    // The kernel cuts the backlog to its own limit, so the largest int asks for as much as the
    // system allows.
    s->backlog = INT_MAX;
    s->timeout_usec = u->manager->defaults.timeout_start_usec;
    s->directory_mode = 0755;
    s->socket_mode = 0666;
    s->max_connections = 64;
    // -1 stands for "not set", since 0 is a value that can be asked for.
    s->priority = s->ip_tos = s->ip_ttl = s->mark = -1;
    s->exec_context.std_output = u->manager->defaults.std_output;
    s->exec_context.std_error = u->manager->defaults.std_error;
    s->control_pid = PIDREF_NULL;
    s->control_command_id = _SOCKET_EXEC_COMMAND_INVALID;
    // These extremes mark limits that nobody has set. settle_limits() replaces them after loading,
    // when it is known whether the unit accepts connections.
    s->trigger_limit = {.interval = USEC_INFINITY, .burst = UINT_MAX};
    s->poll_limit_interval = USEC_INFINITY;
    s->poll_limit_burst = UINT_MAX;
}

// Does not take the port out of its list, so that has to happen first, as in socket_free_ports().
// Accepts null.
SocketPort *socket_port_free(SocketPort *p) {
    if (!p)
        return nullptr;
    // The event source goes before the descriptor is closed, so the loop does not watch a number
    // that may soon belong to another file.
    cv_event_source_disable_unref(p->event_source);
    close_many_and_free(p->auxiliary_fds, p->n_auxiliary_fds);
    safe_close(p->fd);
    free(p->path);
    free(p);
    return nullptr;
}

void socket_free_ports(Socket *s) {
    // Takes the head off in each round, so the list never leads to a port that is already freed.
    while (SocketPort *p = s->ports) {
        list_remove<&SocketPort::port>(s->ports, p);
        socket_port_free(p);
    }
}

static void socket_done(Unit *u) {
    Socket *s = as<Socket>(u);
    socket_free_ports(s);
    // Connections that live on keep their records.
    while (SocketPeer *p = static_cast<SocketPeer *>(set_steal_first(s->peers_by_address)))
        p->socket = nullptr;
    // The set is empty by now. The records taken out of it are freed by their last
    // socket_peer_unref(), which finds no socket to go back to.
    s->peers_by_address = set_free(s->peers_by_address);
    s->exec_runtime = exec_runtime_free(s->exec_runtime);
    exec_command_free_array(s->exec_command, _SOCKET_EXEC_COMMAND_MAX);
    forget_command(s, _SOCKET_EXEC_COMMAND_INVALID);
    unit_ref_unset(&s->service);
    // Goes through the addresses of the fields, not their values, so that each can be set to null
    // after its text is freed.
    for (char **text : {&s->tcp_congestion, &s->bind_to_device, &s->smack, &s->smack_ip_in, &s->smack_ip_out,
                        &s->user, &s->group, &s->fdname}) {
        free(*text);
        *text = nullptr;
    }
    s->symlinks = strv_free(s->symlinks);
}

// ---- Loading ----

// Whether there is a port that hands all its traffic to one service.
static bool has_non_accept_socket(const Socket *s) {
    // Without accept every port is handed over whole, so the answer is true even before looking at
    // the list.
    if (!s->accept)
        return true;
    // In an accepting unit, a FIFO or a datagram socket is enough for true, as neither has
    // connections to accept.
    for (const SocketPort *p : ports_of(s))
        if (p->type != SOCKET_SOCKET || !socket_address_can_accept(&p->address))
            return true;
    return false;
}

// The path of a port in the file system, whatever its kind.
static const char *path_of(const SocketPort *p) {
    return p->type == SOCKET_SOCKET ? socket_address_get_path(&p->address) : p->path;
}

const char *socket_find_symlink_target(const Socket *s) {
    const char *found = nullptr;
    for (const SocketPort *p : ports_of(s)) {
        // Special files, message queues and USB functions are skipped and do not count as a second
        // file. A FIFO next to a TCP port gives the path of the FIFO; a FIFO next to a Unix socket
        // with a path gives null.
        const char *path = IN_SET(p->type, SOCKET_FIFO, SOCKET_SOCKET) ? path_of(p) : nullptr;
        if (path && found)
            return nullptr;
        if (path)
            found = path;
    }
    return found;
}

// Each value is replaced only if it still has its mark from socket_init(). A unit that sets just a
// trigger burst of 5 ends up with 5 in 2 seconds. Accepting units get ten times the burst, since
// each connection counts as one activation.
static void settle_limits(Socket *s) {
    if (s->trigger_limit.interval == USEC_INFINITY)
        s->trigger_limit.interval = 2 * USEC_PER_SEC;
    if (s->trigger_limit.burst == UINT_MAX)
        s->trigger_limit.burst = s->accept ? 200 : 20;
    if (s->poll_limit_interval == USEC_INFINITY)
        s->poll_limit_interval = 2 * USEC_PER_SEC;
    if (s->poll_limit_burst == UINT_MAX)
        s->poll_limit_burst = s->accept ? 150 : 15;
}

static int find_service(Socket *s) {
    Unit *u = &s->meta;
    // With only accepting ports there is no single service. start_instance() links an instance for
    // each connection instead.
    if (!has_non_accept_socket(s))
        return 0;
    // A service named in the settings is kept; otherwise the related ".service" unit is loaded and
    // referenced.
    if (!s->service.target) {
        Unit *service;
        TRY(unit_load_related_unit(u, ".service", &service));
        unit_ref_set(&s->service, u, service);
    }
    // start_service() and socket_catchup() find the service through this Triggers= link.
    return unit_add_two_dependencies(u, UNIT_BEFORE, UNIT_TRIGGERS, s->service.target, true,
                                     UNIT_DEPENDENCY_IMPLICIT);
}

static int add_path_dependencies(Socket *s) {
    // The name of a message queue is not a path in the ordinary file system, so no mount is
    // required for it.
    for (const SocketPort *p : ports_of(s))
        if (const char *path = p->type == SOCKET_MESSAGE_QUEUE ? nullptr : path_of(p))
            TRY(unit_require_mounts_for(&s->meta, path, UNIT_DEPENDENCY_FILE));
    // The loopback interface is always there, so no device has to be waited for.
    if (!s->bind_to_device || streq(s->bind_to_device, "lo"))
        return 0;
    // For "eth0" this is the path "/sys/subsystem/net/devices/eth0". Through BindsTo= the socket
    // also stops when the interface goes away.
    const OwnedString device = TRY_NEW(strjoin("/sys/subsystem/net/devices/", s->bind_to_device));
    return unit_add_node_dependency(&s->meta, device.get(), UNIT_BINDS_TO, UNIT_DEPENDENCY_FILE);
}

static int add_default_dependencies(Unit *u) {
    // Turning the defaults off also leaves out the shutdown dependencies added at the end.
    if (!u->default_dependencies)
        return 0;
    TRY(unit_add_dependency_by_name(u, UNIT_BEFORE, "sockets.target", true, UNIT_DEPENDENCY_DEFAULT));
    // Only the system manager has the early boot behind sysinit.target to wait for.
    if (MANAGER_IS_SYSTEM(u->manager))
        TRY(unit_add_two_dependencies_by_name(u, UNIT_AFTER, UNIT_REQUIRES, "sysinit.target", true,
                                              UNIT_DEPENDENCY_DEFAULT));
    return add_shutdown_dependencies(u);
}

static int add_extras(Socket *s) {
    Unit *u = &s->meta;
    // Needs the final value of accept, so it must run after the unit file and its drop-ins are
    // read.
    settle_limits(s);
    TRY(find_service(s));
    TRY(add_path_dependencies(s));
    TRY(unit_patch_contexts(u));
    for (const ExecCommand *list : s->exec_command)
        if (list) {
            // One command of any kind is enough, and the dependencies are the same for all, so
            // they are added once.
            TRY(unit_add_exec_dependencies(u, &s->exec_context));
            break;
        }
    TRY(unit_set_default_slice(u));
    return add_default_dependencies(u);
}

static int refuse(Unit *u, const char *why) { return log_unit_error_errno(u, ENOEXEC, "%s Refusing.", why); }

// Runs after add_extras(), so it judges the unit with its service already looked up.
static int verify(Socket *s) {
    Unit *u = &s->meta;
    check(u->load_state == UNIT_LOADED);
    if (!s->ports)
        return refuse(u, "Unit has no Listen setting (ListenStream=, ListenDatagram=, ListenFIFO=, ...).");
    if (s->accept && has_non_accept_socket(s))
        return refuse(u, "Unit configured for accepting sockets, but sockets are non-accepting.");
    // With a limit of 0, admit() would refuse every connection.
    if (s->accept && s->max_connections == 0)
        return refuse(u, "MaxConnection= setting too small.");
    // Must stay behind the check for non-accepting ports. For those find_service() sets a target
    // by itself, and the message would blame a service setting that nobody wrote.
    if (s->accept && s->service.target)
        return refuse(u, "Explicit service configuration for accepting socket units not supported.");
    if (s->exec_context.pam_name && s->kill_context.kill_mode != KILL_CONTROL_GROUP)
        return refuse(u, "Unit has PAM enabled. Kill mode must be set to 'control-group'.");
    // A symlink needs one clear target, so no file and several files are both refused.
    if (!strv_is_empty(s->symlinks) && !socket_find_symlink_target(s))
        return refuse(u, "Unit has symlinks set but none or more than one node in the file system.");
    return 0;
}

static int socket_load(Unit *u) {
    Socket *s = as<Socket>(u);
    TRY(unit_load_fragment_and_dropin(u, true));
    // A unit that did not become loaded is no error here. Its load state already tells what
    // happened, and verify() insists on UNIT_LOADED.
    if (u->load_state != UNIT_LOADED)
        return 0;
    TRY(add_extras(s));
    return verify(s);
}

// The generic unit code works on sockets through this table and finds the contexts inside a Socket
// by their offsets. may_gc keeps the record while connections are counted, because
// socket_connection_unref() still has to reach it. The sections are strings that end in a null
// byte each, with an empty one as the end of the list.
constinit const UnitVTable socket_vtable = {
    .object_size = sizeof(Socket),
    .exec_context_offset = offsetof(Socket, exec_context),
    .cgroup_context_offset = offsetof(Socket, cgroup_context),
    .kill_context_offset = offsetof(Socket, kill_context),
    .exec_runtime_offset = offsetof(Socket, exec_runtime),
    .private_section = "Socket",
    .sections = "Unit\0Socket\0Install\0",
    .init = socket_init,
    .done = socket_done,
    .load = socket_load,
    .coldplug = socket_coldplug,
    .catchup = socket_catchup,
    .dump = socket_dump,
    .start = socket_start,
    .stop = socket_stop,
    .clean = socket_clean,
    .can_clean = can_clean_directories<Socket>,
    .serialize = socket_serialize,
    .deserialize_item = socket_deserialize_item,
    .distribute_fds = socket_distribute_fds,
    .active_state = [](Unit *u) { return socket_active_state_of(as<Socket>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return socket_state_to_string(as<Socket>(u)->state); },
    .will_restart = unit_will_restart_default,
    .may_gc = [](Unit *u) { return as<Socket>(u)->n_connections == 0; },
    .sigchld_event = socket_sigchld_event,
    .reset_failed = socket_reset_failed,
    .notify_cgroup_empty = socket_notify_cgroup_empty,
    .bus_set_property = bus_socket_set_property,
    .bus_commit_properties = bus_socket_commit_properties,
    .trigger_notify = socket_trigger_notify,
    .get_timeout = [](Unit *u, usec_t *ret) { return time_of_timer(as<Socket>(u), ret); },
    .control_pid = [](Unit *u) -> const PidRef * { return &as<Socket>(u)->control_pid; },
    .can_start = socket_can_start,
    .status_message_formats = {.finished_start_job = {"Listening on %s.", nullptr, "Timed out starting %s.",
                                                      "Failed to listen on %s."},
                               .finished_stop_job = {"Closed %s.", nullptr, "Timed out stopping %s.",
                                                     "Failed stopping %s."}},
    .can_transient = true,
    .can_trigger = true,
    .can_fail = true,
};
