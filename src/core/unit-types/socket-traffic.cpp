// What happens when somebody calls: the one service of the unit takes all ports, or each connection gets an
// instance of its own.
#include "basic/collections/key-hashing.h"
#include "basic/io/descriptor.h"
#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/net/ip-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/background-work.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/service-steps.h"
#include "core/unit-types/socket-steps.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"

#include <arpa/inet.h>
#include <limits.h>
#include <string.h>
#include <sys/epoll.h>
#include <unistd.h>

// ---- Where connections come from: hosts, not ports ----

struct HostPart {
    // Borrowed from the address given to host_part(), so a HostPart must not outlive it.
    const void *bytes;
    size_t size;
};

// Picks the bytes that name the host and leaves the port out. Two connections from one host with
// source ports 40000 and 40001 therefore yield the same bytes and share one peer record.
static HostPart host_part(const sockaddr_union &a) {
    switch (a.sa.sa_family) {
    case AF_INET:
        return {&a.in.sin_addr, sizeof(a.in.sin_addr)};
    case AF_INET6:
        return {&a.in6.sin6_addr, sizeof(a.in6.sin6_addr)};
    default:
        // socket_acquire_peer() turns away other families before it looks in the set. A new family
        // has to be added in both places, or this check ends the process.
        check(a.sa.sa_family == AF_VSOCK);
        return {&a.vm.svm_cid, sizeof(a.vm.svm_cid)};
    }
}

// The family is not hashed. An IPv4 address and a CID with the same four bytes may collide, and
// compare_peers() then tells them apart.
static void hash_peer(const void *peer, SiphashState *state) {
    const HostPart host = host_part(static_cast<const SocketPeer *>(peer)->peer);
    siphash24_compress(host.bytes, host.size, state);
}

static int compare_peers(const void *a, const void *b) {
    const sockaddr_union &x = static_cast<const SocketPeer *>(a)->peer,
                         &y = static_cast<const SocketPeer *>(b)->peer;
    // Families are compared first, so that below both sides have host parts of the same size and
    // memcmp() stays within both.
    if (x.sa.sa_family != y.sa.sa_family)
        return x.sa.sa_family < y.sa.sa_family ? -1 : 1;
    if (x.sa.sa_family == AF_VSOCK)
        return x.vm.svm_cid < y.vm.svm_cid ? -1 : x.vm.svm_cid > y.vm.svm_cid;
    const HostPart host = host_part(x);
    return memcmp(host.bytes, host_part(y).bytes, host.size);
}

// The set holds no reference of its own. A record stays in it as long as somebody else has one,
// and socket_peer_unref() takes it out before the memory goes.
constinit const hash_ops peer_address_hash_ops{hash_peer, compare_peers, nullptr, nullptr};

SocketPeer *socket_peer_ref(SocketPeer *p) {
    if (!p)
        return nullptr;
    // A count of 0 would belong to a record that is already being freed, and UINT_MAX would wrap
    // to 0 with the next reference.
    check(p->n_ref > 0 && p->n_ref < UINT_MAX);
    p->n_ref++;
    return p;
}

// Gives back null in every case, so a caller can drop its reference and clear its pointer in one
// assignment.
SocketPeer *socket_peer_unref(SocketPeer *p) {
    if (!p)
        return nullptr;
    check(p->n_ref > 0);
    if (--p->n_ref == 0) {
        // There is no set to leave in two cases: the insertion in socket_acquire_peer() failed, or
        // socket_done() has cut the record off from a socket that is going away.
        if (p->socket)
            set_remove(p->socket->peers_by_address, p);
        free(p);
    }
    return nullptr;
}
using OwnedSocketPeer = Owned<SocketPeer, socket_peer_unref>;

// Returns 1 with a reference that the caller must drop, 0 with null for families that have no host
// to count, such as AF_UNIX, or a negative errno. As each connection takes its reference here,
// n_ref tells how many come from one host.
int socket_acquire_peer(Socket *s, int fd, SocketPeer **ret) {
    check(s && fd >= 0 && ret);
    Unit *u = &s->meta;
    // Serves as the key for the lookup and, if the host is new, as the content of its record. It
    // is zeroed so that the copy starts with no socket.
    SocketPeer key = {};
    key.peer_salen = sizeof(key.peer);
    if (getpeername(fd, &key.peer.sa, &key.peer_salen) < 0)
        return log_unit_error_errno(u, errno, "getpeername() failed: %m");
    if (!IN_SET(key.peer.sa.sa_family, AF_INET, AF_INET6, AF_VSOCK)) {
        *ret = nullptr;
        return 0;
    }
    // Only the host has to match. The record keeps the port of the connection that created it.
    if (SocketPeer *known = static_cast<SocketPeer *>(set_get(s->peers_by_address, &key))) {
        *ret = socket_peer_ref(known);
        return 1;
    }
    OwnedSocketPeer peer(static_cast<SocketPeer *>(malloc(sizeof(SocketPeer))));
    if (!peer)
        return log_oom();
    *peer = key;
    peer->n_ref = 1;
    const int r = set_ensure_put(&s->peers_by_address, &peer_address_hash_ops, peer.get());
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to insert peer info into hash table: %m");
    // Set only after the insertion succeeded. Earlier, the cleanup of a failed insertion would try
    // to remove a record that the set never took.
    peer->socket = s;
    *ret = peer.release();
    return 1;
}

void socket_connection_unref(Socket *s) {
    // Each call takes back one increment made in start_instance(). One call too many would wrap
    // the count from 0 to UINT_MAX, and admit() would then refuse every connection.
    check(s->n_connections > 0);
    s->n_connections--;
    log_unit_debug(&s->meta, "One connection closed, %u left.", s->n_connections);
}

// ---- Descriptors for the service ----

int socket_collect_fds(Socket *s, int **ret) {
    // The caller gets the array and has to free it, but the descriptors in it still belong to the
    // ports and must not be closed through it.
    check(s && ret);
    // This pass counts and the one below fills, so both must apply the same conditions or the
    // array overflows. A port with an open descriptor and two auxiliary ones, next to a port with
    // fd -1 and none, makes 1 + 2 + 0 = 3.
    size_t n = 0;
    for (const SocketPort *p : each_in_list<&SocketPort::port>(s->ports))
        n += (p->fd >= 0) + p->n_auxiliary_fds;
    *ret = nullptr;
    // Having nothing open is no error: the result is 0 and a null array.
    if (n == 0)
        return 0;
    int *fds = static_cast<int *>(reallocarray(nullptr, n, sizeof(int)));
    // The count is returned as an int, so one that does not fit fails like a lack of memory.
    // free() accepts the null of a failed allocation.
    if (!fds || n > INT_MAX)
        return free(fds), -ENOMEM;
    size_t at = 0;
    for (const SocketPort *p : each_in_list<&SocketPort::port>(s->ports)) {
        if (p->fd >= 0)
            fds[at++] = p->fd;
        for (size_t i = 0; i < p->n_auxiliary_fds; i++)
            fds[at++] = p->auxiliary_fds[i];
    }
    *ret = fds;
    return static_cast<int>(n);
}

// Falls back to the id of the unit. The text is borrowed from the unit either way.
const char *socket_fdname(const Socket *s) { return s->fdname ?: s->meta.id; }

// ---- The service ----

static OwnedString ip_instance(unsigned nr, const uint8_t *local, unsigned local_port, const uint8_t *remote,
                               unsigned remote_port) {
    // Expects addresses as four bytes in network order and ports already in host order. For number
    // 3 and ports 22 and 40000 the text is "3-", the local address, ":22-", the remote address and
    // ":40000".
    return format_text("%u-%u.%u.%u.%u:%u-%u.%u.%u.%u:%u", nr, local[0], local[1], local[2], local[3],
                       local_port, remote[0], remote[1], remote[2], remote[3], remote_port);
}

static OwnedString ip6_instance(unsigned nr, const sockaddr_in6 &local, const sockaddr_in6 &remote) {
    // IPv4 callers of an IPv6 port appear as mapped addresses, whose last 4 of 16 bytes are the
    // IPv4 address. With both ends mapped, the name looks just as it would for an IPv4 port.
    if (IN6_IS_ADDR_V4MAPPED(&local.sin6_addr) && IN6_IS_ADDR_V4MAPPED(&remote.sin6_addr))
        return ip_instance(nr, local.sin6_addr.s6_addr + 12, ntohs(local.sin6_port),
                           remote.sin6_addr.s6_addr + 12, ntohs(remote.sin6_port));
    char a[INET6_ADDRSTRLEN], b[INET6_ADDRSTRLEN];
    return format_text("%u-%s:%u-%s:%u", nr, inet_ntop(AF_INET6, &local.sin6_addr, a, sizeof(a)),
                       ntohs(local.sin6_port), inet_ntop(AF_INET6, &remote.sin6_addr, b, sizeof(b)),
                       ntohs(remote.sin6_port));
}

static int unix_instance(int fd, unsigned nr, OwnedString &ret) {
    ucred peer;
    // ENODATA means that the peer has no credentials to show. Such a connection is named "unknown"
    // and goes on, while other errors end the attempt.
    const int r = getpeercred(fd, &peer);
    if (r < 0 && r != -ENODATA)
        return r;
    // A failed allocation leaves ret null and still returns 0 here. instance_from_socket() tests
    // ret at its end.
    ret = r < 0 ? format_text("%u-unknown", nr) : format_text("%u-%i-%u", nr, peer.pid, peer.uid);
    return 0;
}

static int instance_from_socket(int fd, unsigned nr, OwnedString &ret) {
    sockaddr_union local, remote;
    socklen_t local_size = sizeof(local), remote_size = sizeof(remote);
    // getpeername() can fail with ENOTCONN when the caller has already hung up. The errno goes up
    // unlogged, so that socket_load_service_unit() can tell this from a real failure.
    if (getsockname(fd, &local.sa, &local_size) < 0 || getpeername(fd, &remote.sa, &remote_size) < 0)
        return -errno;
    switch (local.sa.sa_family) {
    case AF_INET:
        ret = ip_instance(nr, reinterpret_cast<const uint8_t *>(&local.in.sin_addr), ntohs(local.in.sin_port),
                          reinterpret_cast<const uint8_t *>(&remote.in.sin_addr), ntohs(remote.in.sin_port));
        break;
    case AF_INET6:
        ret = ip6_instance(nr, local.in6, remote.in6);
        break;
    case AF_UNIX:
        TRY(unix_instance(fd, nr, ret));
        break;
    default:
        check(local.sa.sa_family == AF_VSOCK);
        // Both parts of a vsock address are plain integers in host order, so no ntohs() is applied
        // to the ports.
        ret = format_text("%u-%u:%u-%u:%u", nr, local.vm.svm_cid, local.vm.svm_port, remote.vm.svm_cid,
                          remote.vm.svm_port);
    }
    // One test covers the allocations of all branches above.
    return ret ? 0 : -ENOMEM;
}

int socket_load_service_unit(Socket *s, int cfd, Unit **ret) {
    Unit *u = &s->meta;
    // A service that is already set wins over everything else, even with a connection at hand.
    // That is why verify() refuses one for accepting units.
    if (s->service.target) {
        *ret = s->service.target;
        return 0;
    }
    if (!s->accept)
        return -ENODATA;
    OwnedString prefix, instance, name;
    TRY(unit_name_to_prefix(u->id, Out(prefix)));
    // The count starts again with the socket, when services of former connections may still be there.
    for (;; s->n_accepted++) {
        // Without a connection the instance stays null, the name gets "internal" instead, and the
        // loop ends in its first round.
        const int r = cfd >= 0 ? instance_from_socket(cfd, s->n_accepted, instance) : 0;
        if (ERRNO_IS_DISCONNECT(r))
            return log_unit_debug_errno(
                u, r, "Got %s on incoming socket, assuming aborted connection attempt, ignoring.",
                errno_to_name(r));
        TRY(r);
        TRY(unit_name_build(prefix.get(), instance ? instance.get() : "internal", ".service", Out(name)));
        // If the name with number 0 still belongs to a unit from before, number 1 is tried next.
        // The loop advances the socket's own counter, so later connections do not test the taken
        // numbers again.
        if (cfd < 0 || !manager_get_unit(u->manager, name.get()))
            break;
    }
    return manager_load_unit(u->manager, name.get(), nullptr, nullptr, ret);
}

// ---- Accepting ----

// The connection counts for the group in which the port was opened, whoever accepts it.
static int accept_connection(const Socket *s, int fd) {
    // Both flags are set by the accept itself, which leaves no moment in which a process forked
    // elsewhere could inherit the descriptor across an exec.
    const int cfd = accept4(fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (cfd >= 0)
        return cfd;
    // Trouble with this one connection, or none waiting after all, becomes -EAGAIN, and
    // socket_dispatch_io() simply waits for the next event. Any other error makes it stop the
    // unit.
    return errno == EAGAIN || errno == EINTR || errno == EOPNOTSUPP || ERRNO_IS_DISCONNECT(errno)
               ? -EAGAIN
               : log_unit_error_errno(&s->meta, errno, "Failed to accept connection socket: %m");
}

// ---- Starting the service ----

enum Outcome { DONE, GONE, REFUSED, FAILED }; // GONE: the caller hung up, which is nobody's fault

static int queue_start(Socket *s, Unit *service) {
    BusError error;
    const int r = manager_add_job(s->meta.manager, JOB_START, service, JOB_REPLACE, nullptr, &error, nullptr);
    if (r >= 0)
        return 0;
    const BusErrorText text(&error, r);
    // A lack of memory or descriptors says nothing about the service file, so the hint about it is
    // left out.
    if (IN_SET(r, -ENOMEM, -ENFILE, -EMFILE))
        log_unit_warning(&s->meta, "Failed to queue service startup job: %s", text.text);
    else
        log_unit_warning(
            &s->meta,
            "Failed to queue service startup job (Maybe the service file is missing or not a %s unit?): "
            "%s",
            s->accept ? "template" : "non-template", text.text);
    return r;
}

static Outcome start_service(Socket *s) {
    // If a triggered unit is already active or about to be, no second job is queued and only the
    // state of the socket changes.
    bool pending = false;
    for (Unit *other : units_over(&s->meta, UNIT_ATOM_TRIGGERS))
        pending |= unit_active_or_pending(other);
    if (!pending) {
        if (!s->service.target) {
            log_unit_warning(&s->meta, "Service to activate vanished, refusing activation.");
            return FAILED;
        }
        if (queue_start(s, s->service.target) < 0)
            return FAILED;
    }
    // In this state socket_dispatch_io() ignores traffic, as the ports are now the service's,
    // until socket_trigger_notify() makes the unit listen again.
    socket_set_state(s, SOCKET_RUNNING);
    return DONE;
}

// Whether one more connection is allowed, and from where.
static Outcome admit(Socket *s, int cfd, OwnedSocketPeer &peer) {
    Unit *u = &s->meta;
    // The new connection is not yet in the count. With a limit of 64, the 65th finds 64 here and
    // is refused.
    if (s->n_connections >= s->max_connections) {
        log_unit_warning(u, "Too many incoming connections (%u), dropping connection.", s->n_connections);
        return REFUSED;
    }
    if (s->max_connections_per_source == 0)
        return DONE;
    const int r = socket_acquire_peer(s, cfd, Out(peer));
    if (r < 0)
        return ERRNO_IS_DISCONNECT(r) ? GONE : FAILED;
    // Here n_ref already includes the new connection. With a limit of 2, the third from a host
    // raises it to 3 and is refused, and the caller's cleanup of peer brings it back to 2. Peers
    // without a record are not limited by source.
    if (!peer || peer->n_ref <= s->max_connections_per_source)
        return DONE;
    OwnedString address;
    (void) sockaddr_pretty(&peer->peer.sa, peer->peer_salen, true, false, Out(address));
    log_unit_warning(u, "Too many incoming connections (%u) from source %s, dropping connection.",
                     peer->n_ref, address ? address.get() : "(null)");
    return REFUSED;
}

// Services that failed stay for whoever wants to look at them, but callers can make any number of those. So
// no more stay than may run at a time.
static void forget_oldest_failure(Socket *s) {
    // Runs once for each accepted connection and forgets one failure at most, the one that has
    // been inactive longest. With a limit of 64, the oldest goes when 65 have piled up.
    unsigned n = 0;
    Unit *oldest = nullptr;
    for (Unit *u : units_over(&s->meta, UNIT_ATOM_TRIGGERS)) {
        if (unit_active_state(u) != UNIT_FAILED)
            continue;
        n++;
        if (!oldest || u->inactive_enter_timestamp.monotonic < oldest->inactive_enter_timestamp.monotonic)
            oldest = u;
    }
    // More than max_connections means at least one, so oldest cannot be null here.
    if (n > s->max_connections)
        unit_reset_failed(oldest);
}

static Outcome start_instance(Socket *s, OwnedFd &connection) {
    Unit *u = &s->meta, *instance;
    OwnedSocketPeer peer;
    // Returns before the hand-over below leave the descriptor in connection, and
    // socket_dispatch_io() closes it. The peer reference belongs to this function and is dropped
    // on each return.
    if (const Outcome admitted = admit(s, connection.get(), peer); admitted != DONE)
        return admitted;
    int r = socket_load_service_unit(s, connection.get(), &instance);
    if (r < 0) {
        if (ERRNO_IS_DISCONNECT(r))
            return GONE;
        log_unit_warning_errno(u, r, "Failed to load connection service unit: %m");
        return FAILED;
    }
    // Through Triggers= the instance becomes one of the units that forget_oldest_failure() walks
    // over.
    r = unit_add_two_dependencies(u, UNIT_BEFORE, UNIT_TRIGGERS, instance, false, UNIT_DEPENDENCY_IMPLICIT);
    if (r < 0) {
        log_unit_warning_errno(u, r, "Failed to add Before=/Triggers= dependencies on connection unit: %m");
        return FAILED;
    }
    // From here on the number is used up, even if a later step fails, so the next connection
    // starts with a fresh one.
    s->n_accepted++;
    forget_oldest_failure(s);
    Service *service = as<Service>(instance);
    r = service_set_socket_fd(service, connection.get(), s, peer.get(), s->selinux_context_from_net);
    if (r < 0) {
        if (ERRNO_IS_DISCONNECT(r))
            return GONE;
        log_unit_warning_errno(u, r, "Failed to set socket on service: %m");
        return FAILED;
    }
    (void) connection.release(); // the service's now
    // Counted only after the service took the descriptor, so the failures above have nothing to
    // take back.
    s->n_connections++;
    if (queue_start(s, instance) < 0) {
        // The connection is no longer ours to close, so the service has to let go of it.
        service_release_socket_fd(service);
        return FAILED;
    }
    unit_add_to_dbus_queue(u);
    return DONE;
}

static void enter_running(Socket *s, OwnedFd &connection) {
    Unit *u = &s->meta;
    const bool connected = static_cast<bool>(connection);
    if (unit_stop_pending(u)) {
        log_unit_debug(u, "Suppressing connection request since unit stop is scheduled.");
        // A connection is closed by the caller and only counted here. Without one, the traffic
        // still waits in the port and could raise the same event again, so it is thrown away.
        connected ? static_cast<void>(s->n_refused++) : socket_flush_ports(s);
        return;
    }
    // Counts attempts, whether or not a service comes of them. With the defaults of
    // settle_limits(), a unit that does not accept may try 20 times in 2 seconds, and the next
    // attempt stops it.
    if (!ratelimit_below(&s->trigger_limit)) {
        log_unit_warning(u, "Trigger limit hit, refusing further activation.");
        s->n_refused++;
        return socket_enter_stop_pre(s, SOCKET_FAILURE_TRIGGER_LIMIT_HIT);
    }
    const Outcome outcome = connected ? start_instance(s, connection) : start_service(s);
    // A refusal costs only that one caller, and GONE changes nothing. FAILED stops the whole unit.
    if (outcome == REFUSED)
        s->n_refused++;
    else if (outcome == FAILED)
        socket_enter_stop_pre(s, SOCKET_FAILURE_RESOURCES);
}

// ---- Events ----

int socket_dispatch_io(cv_event_source *, int fd, uint32_t revents, void *port) {
    // Each path returns 0 to the event loop. Failures show in the state of the unit instead.
    SocketPort *p = static_cast<SocketPort *>(port);
    Socket *s = p->socket;
    Unit *u = &s->meta;
    if (s->state != SOCKET_LISTENING)
        return 0;
    log_unit_debug(u, "Incoming traffic");
    // The comparison is exact: EPOLLIN together with EPOLLHUP (0x1 | 0x10 = 0x11) counts as an
    // error too, although there may be something to read.
    if (revents != EPOLLIN) {
        if (revents & EPOLLHUP)
            log_unit_error(
                u, "Got POLLHUP on a listening socket. The service probably invoked shutdown() on it, and "
                   "should better not do that.");
        else
            log_unit_error(u, "Got unexpected poll event (0x%x) on socket.", revents);
        socket_enter_stop_pre(s, SOCKET_FAILURE_RESOURCES);
        return 0;
    }
    OwnedFd connection;
    // In all other cases connection stays empty, which tells enter_running() to give the ports to
    // the one service.
    if (s->accept && p->type == SOCKET_SOCKET && socket_address_can_accept(&p->address)) {
        const int cfd = accept_connection(s, fd);
        if (cfd == -EAGAIN)
            return 0;
        if (cfd < 0) {
            socket_enter_stop_pre(s, SOCKET_FAILURE_RESOURCES);
            return 0;
        }
        connection.reset(cfd);
        socket_apply_socket_options(s, p, cfd);
    }
    enter_running(s, connection);
    asynchronous_close(connection.release()); // a refused one, in which descriptors may wait
    return 0;
}

// Callers wait until there may be room for the service.
static void pause(Socket *s) {
    // Traffic that already waits would start the service again at once, so the unit is LISTENING
    // here without watching its ports.
    socket_unwatch_fds(s);
    socket_set_state(s, SOCKET_LISTENING);
    // With the ports unwatched, the timer is what wakes the unit after 2 seconds. If it cannot be
    // armed, the unit fails rather than wait forever.
    if (unit_arm_timer(&s->meta, &s->timer_event_source, true, 2 * USEC_PER_SEC, socket_dispatch_timer) < 0)
        socket_enter_stop_pre(s, SOCKET_FAILURE_RESOURCES);
}

// The service that took the ports started, or is done with them.
void socket_trigger_notify(Unit *u, Unit *other) {
    Socket *s = as<Socket>(u);
    // Units that accept keep their ports, so what becomes of an instance does not change their
    // state.
    if (!IN_SET(s->state, SOCKET_LISTENING, SOCKET_RUNNING) || s->accept)
        return;
    const bool lacked_room = service_had_no_room(other);
    // A service that kept failing for lack of room may hit its start limit as well. That case goes
    // on to pause() instead of stopping the socket.
    if (other->start_limit_hit && !lacked_room)
        return socket_enter_stop_pre(s, SOCKET_FAILURE_SERVICE_START_LIMIT_HIT);
    // A queued job will change the state of the service again, so nothing is decided yet.
    if (other->job)
        return;
    const ServiceState state = as<Service>(other)->state;
    if (service_is_over(state) || IN_SET(state, SERVICE_FINAL_SIGTERM, SERVICE_FINAL_SIGKILL))
        lacked_room ? pause(s) : socket_enter_listening(s);
    // Holds also for a service that was started without any traffic while the socket was
    // LISTENING.
    if (state == SERVICE_RUNNING)
        socket_set_state(s, SOCKET_RUNNING);
}

// After a reload the unit may have another service, which never took the ports and so won't give them back,
// or one for each connection.
void socket_catchup(Unit *u) {
    Socket *s = as<Socket>(u);
    if (s->state != SOCKET_RUNNING)
        return;
    if (s->accept)
        return socket_enter_listening(s);
    // Replays the notification with the present state of each service. If one call changes the
    // state of the socket, the next checks it anew.
    for (Unit *other : units_over(u, UNIT_ATOM_TRIGGERS))
        socket_trigger_notify(u, other);
}
