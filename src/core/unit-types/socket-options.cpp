// Options of the kernel that the settings ask for. None of them is worth failing for.
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "core/unit-types/socket-steps.h"
#include "fundamental/error-classes.h"
#include "shared/labels/smack-labels.h"

#include <algorithm>
#include <fcntl.h>
#include <limits.h>
#include <linux/sctp.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

namespace {
struct Options {
    Unit *unit;
    int fd;

    void set(int level, int option, int value, const char *name) const {
        if (setsockopt(fd, level, option, &value, sizeof(value)) < 0)
            log_unit_warning_errno(unit, errno, "%s failed: %m", name);
    }
    void switch_on(bool wanted, int level, int option, const char *name) const {
        if (wanted)
            set(level, option, 1, name);
    }
    void seconds(usec_t time, int option, const char *name) const {
        if (time > 0 && time != USEC_INFINITY)
            set(IPPROTO_TCP, option, static_cast<int>(std::min<usec_t>(time / USEC_PER_SEC, INT_MAX)), name);
    }
};
} // namespace

static void set_buffers(Socket *s, int fd) {
    int r = s->receive_buffer > 0 ? fd_set_rcvbuf(fd, s->receive_buffer, false) : 0;
    if (r < 0)
        log_unit_full_errno(&s->meta, ERRNO_IS_PRIVILEGE(r) ? LOG_DEBUG : LOG_WARNING, r,
                            "SO_RCVBUF/SO_RCVBUFFORCE failed: %m");
    r = s->send_buffer > 0 ? fd_set_sndbuf(fd, s->send_buffer, false) : 0;
    if (r < 0)
        log_unit_full_errno(&s->meta, ERRNO_IS_PRIVILEGE(r) ? LOG_DEBUG : LOG_WARNING, r,
                            "SO_SNDBUF/SO_SNDBUFFORCE failed: %m");
}

static void set_tcp_options(Socket *s, const Options &o) {
    o.switch_on(s->keep_alive, SOL_SOCKET, SO_KEEPALIVE, "SO_KEEPALIVE");
    o.seconds(s->keep_alive_time, TCP_KEEPIDLE, "TCP_KEEPIDLE");
    o.seconds(s->keep_alive_interval, TCP_KEEPINTVL, "TCP_KEEPINTVL");
    if (s->keep_alive_cnt > 0)
        o.set(IPPROTO_TCP, TCP_KEEPCNT, static_cast<int>(s->keep_alive_cnt), "TCP_KEEPCNT");
    o.seconds(s->defer_accept, TCP_DEFER_ACCEPT, "TCP_DEFER_ACCEPT");
    if (s->socket_protocol == IPPROTO_SCTP)
        o.switch_on(s->no_delay, IPPROTO_SCTP, SCTP_NODELAY, "SCTP_NODELAY");
    else
        o.switch_on(s->no_delay, IPPROTO_TCP, TCP_NODELAY, "TCP_NODELAY");
}

static void set_ancillary_data(Socket *s, const Options &o, int family) {
    o.switch_on(s->pass_cred, SOL_SOCKET, SO_PASSCRED, "SO_PASSCRED");
    o.switch_on(s->pass_sec, SOL_SOCKET, SO_PASSSEC, "SO_PASSSEC");
    int r = s->pass_pktinfo ? socket_set_recvpktinfo(o.fd, family, true) : 0;
    if (r < 0)
        log_unit_warning_errno(o.unit, r, "Failed to enable packet info socket option: %m");
    if (s->timestamping == SOCKET_TIMESTAMPING_OFF)
        return;
    const int on = 1, option = s->timestamping == SOCKET_TIMESTAMPING_NS ? SO_TIMESTAMPNS : SO_TIMESTAMP;
    if (setsockopt(o.fd, SOL_SOCKET, option, &on, sizeof(on)) < 0)
        log_unit_warning_errno(o.unit, errno, "Failed to enable timestamping socket option, ignoring: %m");
}

static void set_packet_options(Socket *s, const Options &o, int family) {
    if (s->mark >= 0)
        o.set(SOL_SOCKET, SO_MARK, s->mark, "SO_MARK");
    if (s->ip_tos >= 0)
        o.set(IPPROTO_IP, IP_TOS, s->ip_tos, "IP_TOS");
    if (s->ip_tos >= 0 && family == AF_INET6)
        o.set(IPPROTO_IPV6, IPV6_TCLASS, s->ip_tos, "IPV6_TCLASS");
    if (s->priority >= 0) // the former sets one, too
        o.set(SOL_SOCKET, SO_PRIORITY, s->priority, "SO_PRIORITY");
    const int r = s->ip_ttl >= 0 ? socket_set_option(o.fd, family, IP_TTL, IPV6_UNICAST_HOPS, s->ip_ttl) : 0;
    if (r < 0)
        log_unit_warning_errno(o.unit, r, "IP_TTL/IPV6_UNICAST_HOPS failed: %m");
    if (s->tcp_congestion && setsockopt(o.fd, SOL_TCP, TCP_CONGESTION, s->tcp_congestion,
                                        static_cast<socklen_t>(strlen(s->tcp_congestion) + 1)) < 0)
        log_unit_warning_errno(o.unit, errno, "TCP_CONGESTION failed: %m");
}

void socket_apply_socket_options(Socket *s, SocketPort *p, int fd) {
    Unit *u = &s->meta;
    const int family = p->address.sockaddr.sa.sa_family;
    const Options o{u, fd};
    set_tcp_options(s, o);
    o.switch_on(s->broadcast, SOL_SOCKET, SO_BROADCAST, "SO_BROADCAST");
    set_ancillary_data(s, o, family);
    set_buffers(s, fd);
    set_packet_options(s, o, family);
    int r = s->smack_ip_in ? mac_smack_apply_fd(fd, SMACK_ATTR_IPIN, s->smack_ip_in) : 0;
    if (r < 0)
        log_unit_error_errno(u, r, "mac_smack_apply_ip_in_fd: %m");
    r = s->smack_ip_out ? mac_smack_apply_fd(fd, SMACK_ATTR_IPOUT, s->smack_ip_out) : 0;
    if (r < 0)
        log_unit_error_errno(u, r, "mac_smack_apply_ip_out_fd: %m");
}

void socket_apply_fifo_options(Socket *s, int fd) {
    if (s->pipe_size > 0 && fcntl(fd, F_SETPIPE_SZ, s->pipe_size) < 0)
        log_unit_warning_errno(&s->meta, errno, "Setting pipe size failed, ignoring: %m");
    const int r = s->smack ? mac_smack_apply_fd(fd, SMACK_ATTR_ACCESS, s->smack) : 0;
    if (r < 0)
        log_unit_error_errno(&s->meta, r, "SMACK relabelling failed, ignoring: %m");
}
