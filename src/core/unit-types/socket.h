#pragma once
// A socket unit: endpoints that the manager listens on until traffic calls for their service.
#include "basic/net/socket-address.h"
#include "basic/process/process-reference.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/execution/kill-settings.h"
#include "core/units/unit.h"

struct Socket;

enum SocketExecCommand : int {
    SOCKET_EXEC_START_PRE,
    SOCKET_EXEC_START_CHOWN, // the manager's own; no setting leads here
    SOCKET_EXEC_START_POST,
    SOCKET_EXEC_STOP_PRE,
    SOCKET_EXEC_STOP_POST,
    _SOCKET_EXEC_COMMAND_MAX,
    _SOCKET_EXEC_COMMAND_INVALID = -EINVAL,
};
enum SocketPortType : int {
    SOCKET_SOCKET,
    SOCKET_FIFO,
    SOCKET_SPECIAL,
    SOCKET_MESSAGE_QUEUE,
    SOCKET_USB_FUNCTION,
    _SOCKET_PORT_TYPE_MAX,
    _SOCKET_PORT_TYPE_INVALID = -EINVAL,
};
enum SocketResult : int {
    SOCKET_SUCCESS,
    SOCKET_FAILURE_RESOURCES,
    SOCKET_FAILURE_TIMEOUT,
    SOCKET_FAILURE_EXIT_CODE,
    SOCKET_FAILURE_SIGNAL,
    SOCKET_FAILURE_CORE_DUMP,
    SOCKET_FAILURE_START_LIMIT_HIT,
    SOCKET_FAILURE_TRIGGER_LIMIT_HIT,
    SOCKET_FAILURE_SERVICE_START_LIMIT_HIT,
    _SOCKET_RESULT_MAX,
    _SOCKET_RESULT_INVALID = -EINVAL,
};
enum SocketTimestamping : int {
    SOCKET_TIMESTAMPING_OFF,
    SOCKET_TIMESTAMPING_US,
    SOCKET_TIMESTAMPING_NS,
    _SOCKET_TIMESTAMPING_MAX,
    _SOCKET_TIMESTAMPING_INVALID = -EINVAL,
};

// One endpoint.
struct SocketPort {
    Socket *socket;
    SocketPortType type;
    int fd; // -EBADF: closed
    int *auxiliary_fds;
    size_t n_auxiliary_fds;
    SocketAddress address; // of a socket; the other types have a path
    char *path;
    cv_event_source *event_source;
    ListLinks<SocketPort> port;
};

// One source of connections, so that none takes them all.
struct SocketPeer {
    unsigned n_ref; // live connections
    Socket *socket; // NULL after the unit went
    sockaddr_union peer;
    socklen_t peer_salen;
};

struct Socket {
    static constexpr UnitType unit_type = UNIT_SOCKET;
    Unit meta;

    SocketPort *ports; // in the order of the unit file
    Set *peers_by_address;
    unsigned n_accepted, n_connections, n_refused;
    unsigned max_connections, max_connections_per_source;

    unsigned backlog, keep_alive_cnt;
    usec_t timeout_usec, keep_alive_time, keep_alive_interval, defer_accept;

    ExecCommand *exec_command[_SOCKET_EXEC_COMMAND_MAX];
    ExecContext exec_context;
    KillContext kill_context;
    CGroupContext cgroup_context;
    ExecRuntime *exec_runtime;

    UnitRef service; // unset when each connection gets an instance of its own
    SocketState state, deserialized_state;
    cv_event_source *timer_event_source;
    usec_t extended_timer_usec;   // before a reload of the manager, for a later command of the list
    ExecCommand *control_command; // an item of exec_command
    SocketExecCommand control_command_id;
    PidRef control_pid;
    SocketResult result, clean_result;

    mode_t directory_mode, socket_mode;
    char **symlinks;
    bool accept, remove_on_stop, writable, flush_pending;

    int socket_protocol;
    bool keep_alive, no_delay, free_bind, transparent, broadcast, pass_cred, pass_sec, pass_pktinfo;
    SocketTimestamping timestamping;
    SocketAddressBindIPv6Only bind_ipv6_only;
    int priority, mark, ip_tos, ip_ttl; // -1: unset
    size_t receive_buffer, send_buffer, pipe_size;
    char *bind_to_device, *tcp_congestion;
    bool reuse_port;
    int64_t mq_maxmsg, mq_msgsize;

    char *smack, *smack_ip_in, *smack_ip_out;
    bool selinux_context_from_net;
    char *user, *group;
    char *fdname;

    RateLimit trigger_limit; // UINT_MAX, USEC_INFINITY: unset
    usec_t poll_limit_interval;
    unsigned poll_limit_burst;
};

CV_API_BEGIN
SocketPort *socket_port_free(SocketPort *p);
void socket_free_ports(Socket *s);

// The record of where a connection comes from: 1, or 0 with none for families that aren't told apart.
int socket_acquire_peer(Socket *s, int fd, SocketPeer **ret);
SocketPeer *socket_peer_ref(SocketPeer *p);
SocketPeer *socket_peer_unref(SocketPeer *p);
void socket_connection_unref(Socket *s); // a service let go of its connection
// The open descriptors, which stay the ports': their number.
int socket_collect_fds(Socket *s, int **ret);
const char *socket_fdname(const Socket *s);

const char *socket_port_type_to_string(const SocketPort *p);
SocketPortType socket_port_type_from_string(const char *text);
int socket_port_to_address(const SocketPort *p, char **ret);

DECLARE_NAMES(socket_exec_command, SocketExecCommand);
DECLARE_NAMES(socket_result, SocketResult);
DECLARE_NAMES(socket_timestamping, SocketTimestamping);
// Also takes other spellings of the units, "yes" (the finest) and "no".
SocketTimestamping socket_timestamping_from_string_harder(const char *text);
CV_API_END
