/*
 * Opens and binds netlink sockets, numbers and sends requests, and waits for their answers.
 * Sealing gives a request its serial; socket_read_message() moves what arrives into the queue,
 * from which cv_netlink_read() takes the answer with that serial, so answers may come in another
 * order than they are asked for. cv_netlink_call() joins sending and reading and repeats a dump
 * that was interrupted. The connection counts its references, and the last cv_netlink_unref()
 * takes down slots, queues and socket.
 */
#include "libcorvane/cv-netlink/netlink-connection.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/process-identity.h"
#include "basic/time/time-parse.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/generic-netlink.h"
#include "libcorvane/cv-netlink/netlink-message.h"
#include "libcorvane/cv-netlink/netlink-object.h"

#include <atomic>
#include <poll.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include <linux/filter.h>

// For callers that pass a time-out of 0, unless the environment sets another.
constexpr usec_t DEFAULT_TIMEOUT = 25 * USEC_PER_SEC;
constexpr int READINGS_MAX = 5; // of a list that changes

static int set_option(int fd, int option, int value) {
    return setsockopt(fd, SOL_NETLINK, option, &value, sizeof value) < 0 ? -errno : 0;
}

// Groups that the socket is in already are never left.
static int learn_memberships(cv_netlink *nl) {
    // Asked without a buffer, the kernel only tells how many bytes the list takes.
    socklen_t size = 0;
    if (getsockopt(nl->fd, SOL_NETLINK, NETLINK_LIST_MEMBERSHIPS, nullptr, &size) < 0) {
        if (errno != ENOPROTOOPT)
            return -errno;
        // An older kernel can't list the memberships; the flag records that they are unknown.
        nl->keep_memberships = true;
        return 0;
    }
    if (size == 0)
        return 0;

    // The buffer is rounded up to whole words: 5 bytes make 2 words. A list whose size differs at
    // the second call is refused with -EIO.
    const socklen_t expected = size;
    const OwnedBlock<uint32_t> groups(TRY_NEW(allocate_zeroed<uint32_t>((size + 3) / sizeof(uint32_t))));
    if (getsockopt(nl->fd, SOL_NETLINK, NETLINK_LIST_MEMBERSHIPS, groups.get(), &size) < 0)
        return -errno;
    if (size != expected)
        return -EIO;
    // Each bit is a group, and groups count from 1: bit 2 of word 1 is group 32 + 2 + 1 = 35.
    for (unsigned i = 0; i < size / sizeof(uint32_t); i++)
        for (unsigned bit = 0; bit < 32; bit++)
            if (groups[i] & (1u << bit))
                TRY(hashmap_ensure_put(&nl->broadcast_group_refs, &trivial_hash_ops,
                                       number_pointer(32 * i + bit + 1), number_pointer(1u)));
    return 0;
}

// A port of 0 in nl->address lets the kernel choose one. getsockname() then stores the real one,
// also for a socket that came here bound.
int socket_bind(cv_netlink *nl) {
    check(nl);
    // Makes the kernel tell with each message which multicast group it was sent to.
    TRY(set_option(nl->fd, NETLINK_PKTINFO, true));
    auto *address = reinterpret_cast<sockaddr *>(&nl->address);
    socklen_t length = sizeof nl->address;
    if (bind(nl->fd, address, length) < 0 && errno != EINVAL) // EINVAL: it is bound already
        return -errno;
    if (getsockname(nl->fd, address, &length) < 0)
        return -errno;
    return learn_memberships(nl);
}

// Takes over fd only on success; on a failure the caller still has to close it.
int cv_netlink_open_fd(cv_netlink **ret, int fd) {
    check_return(ret, -EINVAL);
    check_return(fd >= 0, -EBADF);
    OwnedNetlink nl(TRY_NEW(allocate_zeroed<cv_netlink>()));
    nl->n_ref = 1;
    // Keeps the cleanup of nl away from the caller's fd if a step below fails.
    nl->fd = -EBADF;
    nl->address.nl_family = AF_NETLINK;
    nl->original_pid = getpid_inline();
    // A socket may have had another user before, whose replies could still be on their way.
    nl->serial = static_cast<uint32_t>(now(CLOCK_MONOTONIC) % UINT32_MAX) + 1;

    // The caller's socket may be of any netlink family, and messages made for this connection copy
    // the protocol from here.
    socklen_t length = sizeof nl->protocol;
    if (getsockopt(fd, SOL_SOCKET, SO_PROTOCOL, &nl->protocol, &length) < 0)
        return -errno;
    if (length != sizeof nl->protocol)
        return -EIO;
    // The connection works without this option and the next, so a kernel that lacks them only
    // causes a log line.
    int r = set_option(fd, NETLINK_EXT_ACK, true);
    if (r < 0)
        log_debug_errno(r, "cv-netlink: Failed to enable NETLINK_EXT_ACK option, ignoring: %m");
    r = set_option(fd, NETLINK_GET_STRICT_CHK, true);
    if (r < 0)
        log_debug_errno(r, "cv-netlink: Failed to enable NETLINK_GET_STRICT_CHK option, ignoring: %m");

    nl->fd = fd;
    r = socket_bind(nl.get());
    if (r < 0) {
        nl->fd = -EBADF; // still the caller's
        return r;
    }
    *ret = nl.release();
    return 0;
}

// fd owns the socket until cv_netlink_open_fd() has taken it over, so a failure closes it and a
// success lets it go. The socket is non-blocking, as waiting is left to netlink_poll().
int netlink_open_family(cv_netlink **ret, int protocol) {
    OwnedFd fd(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, protocol));
    if (!fd)
        return -errno;
    fd.reset(fd_move_above_stdio(fd.release()));
    TRY(cv_netlink_open_fd(ret, fd.get()));
    (void) fd.release();
    return 0;
}

int cv_netlink_open(cv_netlink **ret) { return netlink_open_family(ret, NETLINK_ROUTE); }

cv_netlink *cv_netlink_ref(cv_netlink *nl) {
    if (nl)
        nl->n_ref++;
    return nl;
}

// The map holds the last part of each unfinished answer, whose next leads back to the first. With
// parts A, B and C, the link from C to A is cut and A is released, which releases B and C in turn.
// With the ring left whole, the release would come back to the freed A.
static void free_partial_replies(cv_netlink *nl) {
    while (auto *last = hashmap_steal_first<cv_netlink_message>(nl->partial_by_serial)) {
        cv_netlink_message *first = last->next;
        last->next = nullptr;
        cv_netlink_message_unref(first);
    }
    hashmap_free(nl->partial_by_serial);
}

// Only the last reference takes the connection down. The slots go first, while the tables further
// down still exist, and the socket is closed last.
cv_netlink *cv_netlink_unref(cv_netlink *nl) {
    if (!nl || --nl->n_ref > 0)
        return nullptr;
    while (nl->slots)
        netlink_slot_disconnect(nl->slots, true);
    if (nl->event)
        (void) cv_netlink_detach_event(nl);
    hashmap_free(nl->received_by_serial);
    set_free(nl->received);
    free_partial_replies(nl);
    free(nl->receive_buffer);
    hashmap_free(nl->reply_callbacks);
    prioq_free(nl->reply_timeouts);
    hashmap_free(nl->broadcast_group_refs);
    genl_clear_family(nl);
    safe_close(nl->fd);
    free(nl);
    return nullptr;
}

// A child after fork() shares the socket with its parent, and each could take answers meant for
// the other. The sending and reading calls here check this first.
bool netlink_pid_changed(const cv_netlink *nl) {
    check(nl);
    return nl->original_pid != getpid_inline();
}

int cv_netlink_increase_rxbuf(cv_netlink *nl, size_t size) {
    check_return(nl, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    return fd_set_rcvbuf(nl->fd, size, true);
}

// A count of 0 removes the filter, and then filter may be null. The upper limit also keeps count
// within the unsigned short of sock_fprog.
int cv_netlink_attach_filter(cv_netlink *nl, size_t count, const sock_filter *filter) {
    check_return(nl, -EINVAL);
    check_return(count == 0 || filter, -EINVAL);
    check_return(count <= BPF_MAXINSNS, -EINVAL);
    const sock_fprog program = {static_cast<unsigned short>(count), const_cast<sock_filter *>(filter)};
    if (setsockopt(nl->fd, SOL_SOCKET, count > 0 ? SO_ATTACH_FILTER : SO_DETACH_FILTER, &program,
                   sizeof program) < 0)
        return -errno;
    return 0;
}

// Gives m the next free serial and seals it. After UINT32_MAX comes 1, so 0 is never given out.
void netlink_seal_message(cv_netlink *nl, cv_netlink_message *m) {
    check(nl && m);
    void *key;
    // Serials come round again on a long-lived connection. One that is still in a table would lead
    // an answer to the wrong request, so it is passed over.
    do {
        m->header->nlmsg_seq = nl->serial;
        nl->serial = nl->serial == UINT32_MAX ? 1 : nl->serial + 1;
        key = serial_key(m->header->nlmsg_seq);
    } while (hashmap_contains(nl->reply_callbacks, key) || hashmap_contains(nl->received_by_serial, key) ||
             hashmap_contains(nl->partial_by_serial, key));
    message_seal(m);
}

// The kernel gives up replies that find no room in the socket, so what waits there moves into the queue
// first.
static int make_room_for_reply(cv_netlink *nl) {
    // A time-out of 0 takes just what is there already, and NETLINK_RQUEUE_MAX bounds the rounds
    // if messages keep coming. -ENOBUFS tells of a loss that has happened, and reading can go on
    // after it.
    for (unsigned n = 0; n < NETLINK_RQUEUE_MAX && fd_wait_for_event(nl->fd, POLLIN, 0) > 0; n++)
        if (const int r = socket_read_message(nl); r < 0 && r != -ENOBUFS)
            return r;
    return 0;
}

// Returns 1 on success. Room is made before sealing, so that a failure there leaves m fit to be
// sent again; after a failed sendto() it stays sealed.
int cv_netlink_send(cv_netlink *nl, cv_netlink_message *m, uint32_t *ret_serial) {
    check_return(nl, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    check_return(m, -EINVAL);
    check_return(!m->sealed, -EPERM);
    TRY(make_room_for_reply(nl));
    netlink_seal_message(nl, m);
    // An nl_pid of 0 addresses the kernel.
    sockaddr_nl kernel = {};
    kernel.nl_family = AF_NETLINK;
    if (sendto(nl->fd, m->header, m->header->nlmsg_len, 0, reinterpret_cast<sockaddr *>(&kernel),
               sizeof kernel) < 0)
        return -errno;
    if (ret_serial)
        *ret_serial = m->header->nlmsg_seq;
    return 1;
}

// Sends the messages in one datagram, each with its own serial. Unlike cv_netlink_send(), it
// returns the number of bytes written.
int cv_netlink_sendv(cv_netlink *nl, cv_netlink_message **messages, size_t count, uint32_t **ret_serials) {
    check_return(nl, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    check_return(messages && count > 0, -EINVAL);
    const OwnedBlock<iovec> parts(TRY_NEW(allocate<iovec>(count)));
    OwnedBlock<uint32_t> serials(TRY_NEW(allocate<uint32_t>(count)));
    for (size_t i = 0; i < count; i++) {
        check_return(!messages[i]->sealed, -EPERM);
        netlink_seal_message(nl, messages[i]);
        parts[i] = {messages[i]->header, messages[i]->header->nlmsg_len};
        serials[i] = messages[i]->header->nlmsg_seq;
    }
    TRY(make_room_for_reply(nl));
    const ssize_t written = writev(nl->fd, parts.get(), static_cast<int>(count));
    if (written < 0)
        return -errno;
    if (ret_serials)
        *ret_serials = serials.release();
    return static_cast<int>(written);
}

// A result above 0 is kept, so the environment is looked at again only while there is none.
static usec_t default_timeout() {
    static constinit std::atomic<usec_t> timeout = 0; // 0: not known yet
    usec_t result = timeout;
    if (result > 0)
        return result;
    result = DEFAULT_TIMEOUT;
    // secure_getenv() gives null in a program that runs with raised privileges, which then keeps
    // DEFAULT_TIMEOUT.
    if (const char *text = secure_getenv("CORVANE_NETLINK_DEFAULT_TIMEOUT")) {
        const int r = parse_sec(text, &result);
        if (r < 0)
            log_debug_errno(
                r, "cv-netlink: Failed to parse $CORVANE_NETLINK_DEFAULT_TIMEOUT environment variable, "
                   "ignoring: %m");
    }
    return timeout = result;
}

// Turns a span into a point on the monotonic clock. As 0 stands for the default, a caller who
// wants hardly any wait passes 1.
usec_t timespan_to_timestamp(usec_t timeout) {
    return usec_add(now(CLOCK_MONOTONIC), timeout == 0 ? default_timeout() : timeout);
}

// With need_more only incoming data counts, for a caller who waits for a certain answer. Otherwise
// the connection's own deadline may shorten the wait: with 2 s left of it, a time-out of 5 s
// becomes 2 s.
int netlink_poll(cv_netlink *nl, bool need_more, usec_t timeout) {
    check(nl);
    const int events = need_more ? POLLIN : TRY(cv_netlink_get_events(nl));
    usec_t deadline;
    if (!need_more && TRY(cv_netlink_get_timeout(nl, &deadline)) > 0) {
        const usec_t left = usec_sub(deadline, now(CLOCK_MONOTONIC));
        timeout = left < timeout ? left : timeout;
    }
    return fd_wait_for_event(nl->fd, events, timeout);
}

// The queue is looked at first, as the answer may have come during an earlier call. Then messages
// are read one by one, and only when the socket has no more does it wait, against one deadline set
// at the start.
int cv_netlink_read(cv_netlink *nl, uint32_t serial, uint64_t timeout_usec, cv_netlink_message **ret) {
    check_return(nl, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    const usec_t deadline = timespan_to_timestamp(timeout_usec);
    bool has_lost = false;
    OwnedNetlinkMessage m;
    for (;;) {
        m.reset(hashmap_remove<cv_netlink_message>(nl->received_by_serial, serial_key(serial)));
        if (m)
            break;
        const int r = socket_read_message(nl);
        if (r == -ENOBUFS) // the reply may have found room all the same, or else it never comes
            has_lost = true;
        else if (TRY(r) > 0)
            continue;
        // After a loss the wait is 0: what the socket still holds is read, and if the answer isn't
        // in it the result is -ENOBUFS at once.
        const usec_t present = now(CLOCK_MONOTONIC);
        if (present >= deadline ||
            TRY(netlink_poll(nl, true, has_lost ? 0 : usec_sub(deadline, present))) == 0)
            return has_lost ? -ENOBUFS : -ETIMEDOUT;
    }
    // A queued message is held by the map and by the set, each with a reference. m has that of the
    // map, and this drops the other.
    cv_netlink_message_unref(set_remove<cv_netlink_message>(nl->received, m.get()));

    const uint16_t type = m->header->nlmsg_type;
    // A refusal ends here with its errno and leaves *ret alone. An error of 0 is an
    // acknowledgement and goes to the caller as a reply.
    if (type == NLMSG_ERROR) {
        TRY(cv_netlink_message_get_errno(m.get()));
    } else {
        nl->answered = serial;
        // An answer that starts with NLMSG_DONE is a dump without entries.
        if (type == NLMSG_DONE) {
            if (ret)
                *ret = nullptr;
            return 0;
        }
    }
    if (ret)
        *ret = m.release();
    return 1;
}

// Repeats the request while the kernel marks the dump as interrupted, with the time-out starting
// afresh in each round. The fifth reading is returned as it is, with NLM_F_DUMP_INTR still in its
// header.
int cv_netlink_call(cv_netlink *nl, cv_netlink_message *m, uint64_t timeout_usec, cv_netlink_message **ret) {
    for (int n = 1;; n++) {
        uint32_t serial;
        TRY(cv_netlink_send(nl, m, &serial));
        OwnedNetlinkMessage reply;
        const int r = TRY(cv_netlink_read(nl, serial, timeout_usec, Out(reply)));
        if (!reply || !(reply->header->nlmsg_flags & NLM_F_DUMP_INTR) || n == READINGS_MAX) {
            if (ret)
                *ret = reply.release();
            return r;
        }
        // cv_netlink_send() refuses a sealed message; with the mark gone it gives this one a new
        // serial.
        m->sealed = false; // the list changed while it was read, and may lack something
    }
}
