// A socket unit as people read it in the manager's state.
#include "basic/log/log.h"
#include "basic/net/protocol-names.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/control-groups/cgroup-dump.h"
#include "core/execution/execution-dump.h"
#include "core/unit-types/socket-steps.h"
#include "core/units/dump-lines.h"

static void dump_options(const Socket *s, const DumpLines &line) {
    line.text_or_none("BindIPv6Only", socket_address_bind_ipv6_only_to_string(s->bind_ipv6_only));
    line.number("Backlog", s->backlog);
    line.mode("SocketMode", s->socket_mode);
    line.mode("DirectoryMode", s->directory_mode);
    line.flag("KeepAlive", s->keep_alive);
    line.flag("NoDelay", s->no_delay);
    line.flag("FreeBind", s->free_bind);
    line.flag("Transparent", s->transparent);
    line.flag("Broadcast", s->broadcast);
    line.flag("PassCredentials", s->pass_cred);
    line.flag("PassSecurity", s->pass_sec);
    line.flag("PassPacketInfo", s->pass_pktinfo);
    line.text_or_none("TCPCongestion", s->tcp_congestion);
    line.flag("RemoveOnStop", s->remove_on_stop);
    line.flag("Writable", s->writable);
    line.text_or_none("FileDescriptorName", socket_fdname(s));
    line.flag("SELinuxContextFromNet", s->selinux_context_from_net);
}

static void dump_connections(const Socket *s, const DumpLines &line) {
    if (s->timestamping != SOCKET_TIMESTAMPING_OFF)
        line.text_or_none("Timestamping", socket_timestamping_to_string(s->timestamping));
    if (pidref_is_set(&s->control_pid))
        line.number("Control PID", s->control_pid.pid);
    line.text("BindToDevice", s->bind_to_device);
    if (!s->accept)
        return line.flag("FlushPending", s->flush_pending);
    line.number("Accepted", s->n_accepted);
    line.number("NConnections", s->n_connections);
    line.number("MaxConnections", s->max_connections);
    line.number("MaxConnectionsPerSource", s->max_connections_per_source);
}

static void dump_set_options(const Socket *s, const DumpLines &line) {
    const struct {
        const char *name;
        long value, unset;
    } numbers[] = {{"Priority", s->priority, -1},
                   {"ReceiveBuffer", static_cast<long>(s->receive_buffer), 0},
                   {"SendBuffer", static_cast<long>(s->send_buffer), 0},
                   {"IPTOS", s->ip_tos, -1},
                   {"IPTTL", s->ip_ttl, -1},
                   {"PipeSize", static_cast<long>(s->pipe_size), 0},
                   {"Mark", s->mark, -1},
                   {"MessageQueueMaxMessages", s->mq_maxmsg, 0},
                   {"MessageQueueMessageSize", s->mq_msgsize, 0}};
    for (const auto &number : numbers)
        if (number.value > number.unset)
            line.number(number.name, number.value);
    if (s->reuse_port)
        line.flag("ReusePort", true);
    const struct {
        const char *name, *value;
    } labels[] = {
        {"SmackLabel", s->smack}, {"SmackLabelIPIn", s->smack_ip_in}, {"SmackLabelIPOut", s->smack_ip_out}};
    for (const auto &label : labels)
        line.text(label.name, label.value);
    if (!is_empty(s->user) || !is_empty(s->group)) {
        line.text_or_none("SocketUser", s->user);
        line.text_or_none("SocketGroup", s->group);
    }
    if (s->keep_alive_time > 0 && s->keep_alive_time != USEC_INFINITY)
        line.span("KeepAliveTimeSec", s->keep_alive_time);
    if (s->keep_alive_interval > 0)
        line.span("KeepAliveIntervalSec", s->keep_alive_interval);
    if (s->keep_alive_cnt > 0)
        line.number("KeepAliveProbes", s->keep_alive_cnt);
    if (s->defer_accept > 0)
        line.span("DeferAcceptSec", s->defer_accept);
}

static void dump_ports(const Socket *s, const DumpLines &line) {
    for (const SocketPort *p : each_in_list<&SocketPort::port>(s->ports)) {
        const OwnedString setting = strjoin("Listen", socket_port_type_to_string(p));
        OwnedString address;
        const int r = socket_port_to_address(p, Out(address));
        errno = -r;
        if (r < 0)
            fprintf(line.stream(), "%s%s: %m\n", line.prefix(), or_none(setting.get()));
        else
            line.text_or_none(or_none(setting.get()), address.get());
    }
}

static void dump_limits(const Socket *s, const DumpLines &line) {
    line.span("TriggerLimitIntervalSec", s->trigger_limit.interval);
    line.number("TriggerLimitBurst", s->trigger_limit.burst);
    line.span("PollLimitIntervalSec", s->poll_limit_interval);
    line.number("PollLimitBurst", s->poll_limit_burst);
    if (const char *protocol = s->socket_protocol > 0 ? ip_protocol_to_name(s->socket_protocol) : nullptr)
        line.text_or_none("SocketProtocol", protocol);
    if (!strv_is_empty(s->symlinks))
        line.text_or_none("Symlinks", strv_join(s->symlinks, " ").get());
    line.span("TimeoutSec", s->timeout_usec);
}

void socket_dump(Unit *u, FILE *f, const char *prefix) {
    const Socket *s = as<Socket>(u);
    prefix = or_empty(prefix);
    const DumpLines line(f, prefix);
    line.text_or_none("Socket State", socket_state_to_string(s->state));
    line.text_or_none("Result", socket_result_to_string(s->result));
    line.text_or_none("Clean Result", socket_result_to_string(s->clean_result));
    dump_options(s, line);
    dump_connections(s, line);
    dump_set_options(s, line);
    dump_ports(s, line);
    dump_limits(s, line);
    exec_context_dump(&s->exec_context, f, prefix);
    kill_context_dump(&s->kill_context, f, prefix);
    dump_command_lists(s->exec_command, socket_exec_command_to_string, f, prefix);
    cgroup_context_dump(u, f, prefix);
}
