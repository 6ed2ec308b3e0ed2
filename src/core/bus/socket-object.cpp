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

static int set_type_of_service(const TransientSetting &setting) {
    if (!setting.is("IPTOS"))
        return 0;
    int value;
    TRY(cv_bus_message_read(setting.message, "i", &value));
    if (value < 0 || value > 255)
        return setting.refuse("Invalid %s setting: %i", setting.name, value);
    OwnedString name;
    TRY(ip_tos_to_string_alloc(value, Out(name)));
    return setting.take(name.get());
}

static int set_protocol(const TransientSetting &setting) {
    if (!setting.is("SocketProtocol"))
        return 0;
    int protocol;
    TRY(cv_bus_message_read(setting.message, "i", &protocol));
    return IN_SET(protocol, 0, IPPROTO_UDPLITE, IPPROTO_SCTP)
               ? setting.take(protocol ? ip_protocol_to_name(protocol) : "")
               : setting.refuse("Invalid %s setting: %i", setting.name, protocol);
}

static int set_symlinks(const TransientSetting &setting) {
    if (!setting.is("Symlinks"))
        return 0;
    OwnedStrings links;
    TRY(cv_bus_message_read_strv(setting.message, Out(links)));
    for (const char *link : each_string(links.get()))
        if (!is_setting_path(link))
            return setting.refuse("Symlink path is not absolute: %s", link);
    return setting.take_words(links.get(), UNIT_ESCAPE_SPECIFIERS);
}

static int check_port(const TransientSetting &setting, const char *type, const char *address) {
    const SocketPortType port_type = socket_port_type_from_string(type);
    if (port_type < 0)
        return setting.refuse("Unknown Socket type: %s", type);
    if (port_type != SOCKET_SOCKET)
        return path_is_absolute(address) && path_is_valid(address)
                   ? setting.check_text(address)
                   : setting.refuse("Invalid socket path: %s", address);
    SocketAddress parsed;
    if (streq(type, "Netlink"))
        return socket_address_parse_netlink(&parsed, address) < 0
                   ? setting.refuse("Invalid netlink address: %s", address)
                   : setting.check_text(address);
    if (socket_address_parse(&parsed, address) < 0)
        return setting.refuse("Invalid address: %s", address);
    const int socket_type = socket_address_type_from_string(type);
    if (socket_type < 0)
        return setting.refuse("Invalid address type: %s", type);
    if (socket_type == SOCK_SEQPACKET && parsed.sockaddr.sa.sa_family != AF_UNIX)
        return setting.refuse("Address family not supported: %s", address);
    return setting.check_text(address);
}

static int set_ports(const TransientSetting &setting) {
    if (!setting.is("Listen"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ss)"));
    bool any = false;
    const char *type, *address;
    while (TRY(cv_bus_message_read(setting.message, "(ss)", &type, &address)) > 0) {
        any = true;
        TRY(check_port(setting, type, address));
        TRY(setting.take_line(TRY_NEW(strjoin("Listen", type)).get(), address, UNIT_ESCAPE_SPECIFIERS));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return any ? 1 : setting.take_line("ListenStream", "");
}

// The reader would leave the escape of one as it is, and no algorithm is called so.
static bool has_no_specifier(const char *name) { return !strchr(name, '%'); }

static int set_own(const TransientSetting &set) {
    return set.checked_text(has_no_specifier, "TCPCongestion")
        ?: set.checked_text(fdname_is_valid, "FileDescriptorName")
        ?: set.checked_text(ifname_valid, "BindToDevice")
        ?: set.word(socket_timestamping_from_string_harder, "Timestamping")
        ?: set.word(socket_address_bind_ipv6_only_or_bool_from_string, "BindIPv6Only")
        ?: set.commands("ExecStartPre", "ExecStartPost", "ExecStopPre", "ExecStopPost") ?: set_type_of_service(set)
        ?: set_protocol(set) ?: set_symlinks(set) ?: set_ports(set);
}

int bus_socket_set_property(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                            cv_bus_error *error) {
    Socket *s = as<Socket>(u);
    if (const int r = bus_cgroup_set_property(u, &s->cgroup_context, name, message, flags, error))
        return r;
    if (!u->transient || u->load_state != UNIT_STUB)
        return 0;
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    return set_own(set)
        ?: bus_exec_context_set_transient_property(u, &s->exec_context, name, message, flags, error)
        ?: bus_kill_context_set_transient_property(u, &s->kill_context, name, message, flags, error)
        ?: set.take_as_read();
}

int bus_socket_commit_properties(Unit *u) {
    (void) unit_realize_cgroup(u);
    return 0;
}
