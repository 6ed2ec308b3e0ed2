// Socket units on the bus.
#include "basic/collections/linked-list.h"
#include "basic/io/descriptor.h"
#include "basic/net/protocol-names.h"
#include "basic/net/socket-helpers.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/bus/field-properties.h"
#include "core/bus/object-tables.h"
#include "core/bus/transient-setting.h"
#include "core/bus/unit-settings.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/unit-types/socket.h"
#include "shared/net/address-text.h"

#include <netinet/in.h>

// ---- What clients see ----

static int append_ports(const Socket *s, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(ss)"));
    for (const SocketPort *p : each_in_list<&SocketPort::port>(s->ports)) {
        OwnedString address;
        TRY(socket_port_to_address(p, Out(address)));
        TRY(cv_bus_message_append(reply, "(ss)", socket_port_type_to_string(p), address.get()));
    }
    return cv_bus_message_close_container(reply);
}

static int append_fdname(const Socket *s, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "s", socket_fdname(s));
}

static consteval cv_bus_vtable command_list(const char *name, SocketExecCommand id) {
    return bus_property(name, "a(sasbttttuii)", bus_property_get_exec_command_list,
                        offsetof(Socket, exec_command) + id * sizeof(ExecCommand *), BUS_INVALIDATES);
}

constexpr cv_bus_vtable bus_socket_vtable[] = {
    bus_vtable_start(),
    BUS_NAME(Socket, "BindIPv6Only", bind_ipv6_only, socket_address_bind_ipv6_only_to_string, BUS_CONST),
    BUS_FIELD(Socket, "Backlog", backlog, BUS_CONST),
    BUS_FIELD(Socket, "TimeoutUSec", timeout_usec, BUS_CONST),
    BUS_FIELD(Socket, "BindToDevice", bind_to_device, BUS_CONST),
    BUS_FIELD(Socket, "SocketUser", user, BUS_CONST),
    BUS_FIELD(Socket, "SocketGroup", group, BUS_CONST),
    BUS_FIELD(Socket, "SocketMode", socket_mode, BUS_CONST),
    BUS_FIELD(Socket, "DirectoryMode", directory_mode, BUS_CONST),
    BUS_FIELD(Socket, "Accept", accept, BUS_CONST),
    BUS_FIELD(Socket, "FlushPending", flush_pending, BUS_CONST),
    BUS_FIELD(Socket, "Writable", writable, BUS_CONST),
    BUS_FIELD(Socket, "KeepAlive", keep_alive, BUS_CONST),
    BUS_FIELD(Socket, "KeepAliveTimeUSec", keep_alive_time, BUS_CONST),
    BUS_FIELD(Socket, "KeepAliveIntervalUSec", keep_alive_interval, BUS_CONST),
    BUS_FIELD(Socket, "KeepAliveProbes", keep_alive_cnt, BUS_CONST),
    BUS_FIELD(Socket, "DeferAcceptUSec", defer_accept, BUS_CONST),
    BUS_FIELD(Socket, "NoDelay", no_delay, BUS_CONST),
    BUS_FIELD(Socket, "Priority", priority, BUS_CONST),
    BUS_FIELD(Socket, "ReceiveBuffer", receive_buffer, BUS_CONST),
    BUS_FIELD(Socket, "SendBuffer", send_buffer, BUS_CONST),
    BUS_FIELD(Socket, "IPTOS", ip_tos, BUS_CONST),
    BUS_FIELD(Socket, "IPTTL", ip_ttl, BUS_CONST),
    BUS_FIELD(Socket, "PipeSize", pipe_size, BUS_CONST),
    BUS_FIELD(Socket, "FreeBind", free_bind, BUS_CONST),
    BUS_FIELD(Socket, "Transparent", transparent, BUS_CONST),
    BUS_FIELD(Socket, "Broadcast", broadcast, BUS_CONST),
    BUS_FIELD(Socket, "PassCredentials", pass_cred, BUS_CONST),
    BUS_FIELD(Socket, "PassSecurity", pass_sec, BUS_CONST),
    BUS_FIELD(Socket, "PassPacketInfo", pass_pktinfo, BUS_CONST),
    BUS_NAME(Socket, "Timestamping", timestamping, socket_timestamping_to_string, BUS_CONST),
    BUS_FIELD(Socket, "RemoveOnStop", remove_on_stop, BUS_CONST),
    bus_property("Listen", "a(ss)", bus_getter<append_ports>, 0, BUS_CONST),
    BUS_FIELD(Socket, "Symlinks", symlinks, BUS_CONST),
    BUS_FIELD(Socket, "Mark", mark, BUS_CONST),
    BUS_FIELD(Socket, "MaxConnections", max_connections, BUS_CONST),
    BUS_FIELD(Socket, "MaxConnectionsPerSource", max_connections_per_source, BUS_CONST),
    BUS_FIELD(Socket, "MessageQueueMaxMessages", mq_maxmsg, BUS_CONST),
    BUS_FIELD(Socket, "MessageQueueMessageSize", mq_msgsize, BUS_CONST),
    BUS_FIELD(Socket, "TCPCongestion", tcp_congestion, BUS_CONST),
    BUS_FIELD(Socket, "ReusePort", reuse_port, BUS_CONST),
    BUS_FIELD(Socket, "SmackLabel", smack, BUS_CONST),
    BUS_FIELD(Socket, "SmackLabelIPIn", smack_ip_in, BUS_CONST),
    BUS_FIELD(Socket, "SmackLabelIPOut", smack_ip_out, BUS_CONST),
    BUS_PID(Socket, "ControlPID", control_pid),
    BUS_NAME(Socket, "Result", result, socket_result_to_string, BUS_CHANGES),
    BUS_FIELD(Socket, "NConnections", n_connections, 0),
    BUS_FIELD(Socket, "NAccepted", n_accepted, 0),
    BUS_FIELD(Socket, "NRefused", n_refused, 0),
    bus_property("FileDescriptorName", "s", bus_getter<append_fdname>),
    BUS_FIELD(Socket, "SocketProtocol", socket_protocol, BUS_CONST),
    BUS_FIELD(Socket, "TriggerLimitIntervalUSec", trigger_limit.interval, BUS_CONST),
    BUS_FIELD(Socket, "TriggerLimitBurst", trigger_limit.burst, BUS_CONST),
    BUS_FIELD(Socket, "PollLimitIntervalUSec", poll_limit_interval, BUS_CONST),
    BUS_FIELD(Socket, "PollLimitBurst", poll_limit_burst, BUS_CONST),
    BUS_FIELD(Socket, "UID", meta.ref_uid, BUS_CHANGES),
    BUS_FIELD(Socket, "GID", meta.ref_gid, BUS_CHANGES),
    command_list("ExecStartPre", SOCKET_EXEC_START_PRE),
    command_list("ExecStartPost", SOCKET_EXEC_START_POST),
    command_list("ExecStopPre", SOCKET_EXEC_STOP_PRE),
    command_list("ExecStopPost", SOCKET_EXEC_STOP_POST),
    bus_vtable_end(),
};

// ---- Settings of a new unit ----

static int set_type_of_service(const TransientSetting &setting, Socket *s) {
    if (!setting.is("IPTOS"))
        return 0;
    int value;
    TRY(cv_bus_message_read(setting.message, "i", &value));
    if (value < 0 || value > 255)
        return setting.refuse("Invalid %s setting: %i", setting.name, value);
    OwnedString name;
    TRY(ip_tos_to_string_alloc(value, Out(name)));
    if (setting.applies()) {
        s->ip_tos = value;
        setting.write(name.get());
    }
    return 1;
}

static int set_protocol(const TransientSetting &setting, Socket *s) {
    if (!setting.is("SocketProtocol"))
        return 0;
    int protocol;
    TRY(cv_bus_message_read(setting.message, "i", &protocol));
    if (protocol != 0 && protocol != IPPROTO_UDPLITE && protocol != IPPROTO_SCTP)
        return setting.refuse("Invalid %s setting: %i", setting.name, protocol);
    if (setting.applies()) {
        s->socket_protocol = protocol;
        setting.write(protocol ? ip_protocol_to_name(protocol) : "");
    }
    return 1;
}

static int set_symlinks(const TransientSetting &setting, Socket *s) {
    if (!setting.is("Symlinks"))
        return 0;
    OwnedStrings links;
    TRY(cv_bus_message_read_strv(setting.message, Out(links)));
    for (char *link : each_string(links.get()))
        if (!is_setting_path(link))
            return setting.refuse("Symlink path is not absolute: %s", link);
        else
            path_simplify(link);
    if (!setting.applies())
        return 1;
    if (strv_is_empty(links.get()))
        s->symlinks = strv_free(s->symlinks);
    TRY(strv_extend_strv(&s->symlinks, links.get(), true));
    return setting.write_words(links.get(), "", UNIT_ESCAPE_SPECIFIERS);
}

static int set_commands(const TransientSetting &setting, Socket *s) {
    // Behind "Ex" the flags of the commands have names.
    const char *const suffix = endswith(setting.name, "Ex");
    const size_t length = suffix ? size_t(suffix - setting.name) : strlen(setting.name);
    const OwnedString kind(TRY_NEW(strndup(setting.name, length)));
    const SocketExecCommand id = socket_exec_command_from_string(kind.get());
    return id < 0 ? 0
                  : bus_set_transient_exec_command(setting.unit, setting.name, &s->exec_command[id],
                                                   setting.message, setting.flags, setting.error);
}

static int read_address(const TransientSetting &setting, SocketPort *p, const char *type,
                        const char *address) {
    if (p->type != SOCKET_SOCKET) {
        if (!path_is_absolute(address) || !path_is_valid(address))
            return setting.refuse("Invalid socket path: %s", address);
        p->path = TRY_NEW(strdup(address));
        path_simplify(p->path);
        return 0;
    }
    if (streq(type, "Netlink"))
        return socket_address_parse_netlink(&p->address, address) < 0
                   ? setting.refuse("Invalid netlink address: %s", address)
                   : 0;
    if (socket_address_parse(&p->address, address) < 0)
        return setting.refuse("Invalid address: %s", address);
    p->address.type = socket_address_type_from_string(type);
    if (p->address.type < 0)
        return setting.refuse("Invalid address type: %s", type);
    if (p->address.type == SOCK_SEQPACKET && p->address.sockaddr.sa.sa_family != AF_UNIX)
        return setting.refuse("Address family not supported: %s", address);
    return 0;
}

using OwnedPort = Owned<SocketPort, socket_port_free>;

static int set_ports(const TransientSetting &setting, Socket *s) {
    if (!setting.is("Listen"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ss)"));
    bool any = false;
    const char *type, *address;
    while (TRY(cv_bus_message_read(setting.message, "(ss)", &type, &address)) > 0) {
        any = true;
        OwnedPort p(allocate_zeroed<SocketPort>());
        if (!p)
            return log_oom();
        p->socket = s;
        p->fd = -EBADF;
        p->type = socket_port_type_from_string(type);
        if (p->type < 0)
            return setting.refuse("Unknown Socket type: %s", type);
        TRY(read_address(setting, p.get(), type, address));
        TRY(setting.check_text(address));
        if (setting.applies()) {
            list_append<&SocketPort::port>(s->ports, p.release());
            const OwnedString key = TRY_NEW(strjoin("Listen", type));
            setting.write_line(key.get(), address, UNIT_ESCAPE_SPECIFIERS);
        }
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!any && setting.applies()) {
        socket_free_ports(s);
        setting.write_line("ListenStream", "");
    }
    return 1;
}

// The reader would leave the escape of one as it is, and no algorithm is called so.
static bool has_no_specifier(const char *name) { return !strchr(name, '%'); }

static int set_own(Socket *s, const TransientSetting &set) {
    return set.flag("Accept", s->accept) ?: set.flag("FlushPending", s->flush_pending)
        ?: set.flag("Writable", s->writable) ?: set.flag("KeepAlive", s->keep_alive)
        ?: set.flag("NoDelay", s->no_delay) ?: set.flag("FreeBind", s->free_bind)
        ?: set.flag("Transparent", s->transparent) ?: set.flag("Broadcast", s->broadcast)
        ?: set.flag("PassCredentials", s->pass_cred) ?: set.flag("PassSecurity", s->pass_sec)
        ?: set.flag("PassPacketInfo", s->pass_pktinfo) ?: set.flag("ReusePort", s->reuse_port)
        ?: set.flag("RemoveOnStop", s->remove_on_stop)
        ?: set.flag("SELinuxContextFromNet", s->selinux_context_from_net)
        ?: set.word("Timestamping", s->timestamping, socket_timestamping_from_string_harder)
        ?: set.number("Priority", s->priority) ?: set.number("IPTTL", s->ip_ttl) ?: set.number("Mark", s->mark)
        ?: set.number("Backlog", s->backlog) ?: set.number("MaxConnections", s->max_connections)
        ?: set.number("MaxConnectionsPerSource", s->max_connections_per_source)
        ?: set.number("KeepAliveProbes", s->keep_alive_cnt)
        ?: set.number("TriggerLimitBurst", s->trigger_limit.burst)
        ?: set.number("PollLimitBurst", s->poll_limit_burst) ?: set.mode("SocketMode", s->socket_mode)
        ?: set.mode("DirectoryMode", s->directory_mode) ?: set.number("MessageQueueMaxMessages", s->mq_maxmsg)
        ?: set.number("MessageQueueMessageSize", s->mq_msgsize) ?: set.timeout("TimeoutUSec", s->timeout_usec)
        ?: set.time("KeepAliveTimeUSec", s->keep_alive_time)
        ?: set.time("KeepAliveIntervalUSec", s->keep_alive_interval)
        ?: set.time("DeferAcceptUSec", s->defer_accept)
        ?: set.time("TriggerLimitIntervalUSec", s->trigger_limit.interval)
        ?: set.time("PollLimitIntervalUSec", s->poll_limit_interval) ?: set.text("SmackLabel", s->smack)
        ?: set.text("SmackLabelIPIn", s->smack_ip_in) ?: set.text("SmackLabelIPOut", s->smack_ip_out)
        ?: set.checked_text("TCPCongestion", s->tcp_congestion, has_no_specifier)
        ?: set.checked_text("FileDescriptorName", s->fdname, fdname_is_valid)
        ?: set.user("SocketUser", s->user) ?: set.user("SocketGroup", s->group)
        ?: set.word("BindIPv6Only", s->bind_ipv6_only, socket_address_bind_ipv6_only_or_bool_from_string)
        ?: set.size("ReceiveBuffer", s->receive_buffer) ?: set.size("SendBuffer", s->send_buffer)
        ?: set.size("PipeSize", s->pipe_size) ?: set.checked_text("BindToDevice", s->bind_to_device, ifname_valid)
        ?: set_type_of_service(set, s) ?: set_protocol(set, s) ?: set_commands(set, s) ?: set_symlinks(set, s)
        ?: set_ports(set, s);
}

int bus_socket_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                            cv_bus_error *error) {
    Socket *s = as<Socket>(u);
    if (const int r = bus_cgroup_set_property(u, &s->cgroup_context, name, message, flags, error))
        return r;
    if (!u->transient || u->load_state != UNIT_STUB)
        return 0;
    return set_own(s, TransientSetting(u, name, message, flags, error, UNIT_PRIVATE))
               ?: bus_exec_context_set_transient_property(u, &s->exec_context, name, message, flags, error)
               ?: bus_kill_context_set_transient_property(u, &s->kill_context, name, message, flags, error);
}

int bus_socket_commit_properties(Unit *u) {
    (void) unit_realize_cgroup(u);
    return 0;
}
