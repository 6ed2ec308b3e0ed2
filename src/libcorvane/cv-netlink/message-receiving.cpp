// The way of what the kernel sends: from the socket, with replies in several parts put together, into the
// queue.
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/netlink-message.h"
#include "libcorvane/cv-netlink/netlink-object.h"
#include "libcorvane/cv-netlink/netlink-policy.h"

#include <sys/socket.h>

// Takes datagrams from the socket, splits them into messages and queues those meant for this
// socket. socket_read_message peeks for the size, receives into the buffer kept in nl, and sends
// each message through parse_message_one and place_message. Parts of a longer reply wait in
// nl->partial_by_serial until NLMSG_DONE arrives and then enter the queue as one linked list.
// Queued messages are in nl->received, and replies can also be found in nl->received_by_serial;
// both hold a reference of their own, dropped through these hash operations.
static constexpr hash_ops queued_messages = {trivial_hash_func, trivial_compare_func,
                                             untyped_free<cv_netlink_message_unref>, nullptr};
static constexpr hash_ops messages_by_serial = {trivial_hash_func, trivial_compare_func, nullptr,
                                                untyped_free<cv_netlink_message_unref>};

// Returns the datagram's length, or 0 when there is nothing to handle: no data, an interruption or
// a sender other than the kernel.
int socket_recv_message(int fd, void *buffer, size_t size, uint32_t *ret_group, bool peek) {
    check(fd >= 0);
    check(peek || (buffer && size > 0));
    iovec part = {buffer, size};
    sockaddr_nl sender = {};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(nl_pktinfo))];
    msghdr header = {};
    header.msg_name = &sender;
    header.msg_namelen = sizeof sender;
    header.msg_iov = &part;
    header.msg_iovlen = 1;
    header.msg_control = control;
    header.msg_controllen = sizeof control;
    // MSG_TRUNC makes recvmsg return the full length even if the buffer is smaller. That lets a
    // peek without a buffer learn the size, and shows a cut datagram: 5000 bytes received into
    // 4096 return 5000, which ends in -EIO below.
    const ssize_t length = recvmsg(fd, &header, MSG_TRUNC | (peek ? MSG_PEEK : 0));
    if (length < 0) {
        if (errno == ENOBUFS)
            return log_debug_errno(errno, "cv-netlink: kernel receive buffer overrun");
        return errno == EAGAIN || errno == EINTR ? 0 : -errno;
    }
    // The kernel sends with port ID 0; other processes can send to the socket too.
    if (sender.nl_pid != 0) {
        log_debug("cv-netlink: ignoring message from PID %u", sender.nl_pid);
        // A peek leaves the datagram in the socket, so it has to be received to be gone, or the
        // next peek would meet it again.
        if (peek && recvmsg(fd, &header, 0) < 0)
            return errno == EAGAIN || errno == EINTR ? 0 : -errno;
        return 0;
    }
    if (!peek && static_cast<size_t>(length) > size)
        return -EIO;
    if (ret_group) {
        // Stays zero when the control data has no packet info, and group 0 counts as unicast.
        nl_pktinfo info = {};
        (void) cmsg_find_and_copy_data(&header, SOL_NETLINK, NETLINK_PKTINFO, &info, sizeof info);
        *ret_group = info.group;
    }
    return static_cast<int>(length);
}

// Takes its own references and leaves the caller's alone: one for the set and, for a unicast
// message with a serial, one for the map.
int netlink_queue_received_message(cv_netlink *nl, cv_netlink_message *m) {
    check(nl && m);
    if (set_size(nl->received) >= NETLINK_RQUEUE_MAX)
        return log_debug_errno(synthetic_errno(ENOBUFS), "cv-netlink: exhausted the read queue size (%d)",
                               NETLINK_RQUEUE_MAX);
    TRY(set_ensure_put(&nl->received, &queued_messages, m));
    cv_netlink_message_ref(m);

    const uint32_t serial = m->header->nlmsg_seq;
    if (m->multicast_group != 0 || serial == 0)
        return 0;
    // An error displaces an earlier reply with its serial, so that a lookup by serial finds the
    // failure. Only the map's reference to the old message is dropped here, not the set's.
    if (cv_netlink_message_get_errno(m) < 0) {
        if (auto *old = hashmap_remove<cv_netlink_message>(nl->received_by_serial, serial_key(serial))) {
            log_debug("cv-netlink: received error message with serial %u, but another message with the same "
                      "serial is already stored in the read queue, replacing.",
                      serial);
            cv_netlink_message_unref(old);
        }
    }
    const int r = hashmap_ensure_put(&nl->received_by_serial, &messages_by_serial, serial_key(serial), m);
    // The first one keeps the serial; the new message is still in the set.
    if (r == -EEXIST) {
        if (!cv_netlink_message_is_error(m))
            log_debug(
                "cv-netlink: received message with serial %u, but another message with the same serial is "
                "already stored in the read queue, ignoring.",
                serial);
        return 0;
    }
    // Undoes the insertion above together with its reference, so a failed call leaves the message
    // unqueued.
    if (r < 0) {
        cv_netlink_message_unref(set_remove<cv_netlink_message>(nl->received, m));
        return r;
    }
    cv_netlink_message_ref(m);
    return 0;
}

// 1: a message for us
static int parse_message_one(cv_netlink *nl, uint32_t group, const nlmsghdr *header,
                             cv_netlink_message **ret) {
    if ((group == 0 && header->nlmsg_pid != nl->address.nl_pid) || header->nlmsg_type == NLMSG_NOOP)
        return 0;
    size_t header_size;
    const int r = netlink_get_policy_set_and_header_size(nl, header->nlmsg_type, nullptr, &header_size);
    if (r == -EOPNOTSUPP) {
        log_debug("cv-netlink: ignored message with unknown type: %i", header->nlmsg_type);
        return 0;
    }
    if (r < 0)
        return r;
    // Later readers of the fixed header behind nlmsghdr count on its bytes being there.
    if (header->nlmsg_len < NLMSG_LENGTH(header_size)) {
        log_debug("cv-netlink: message is shorter than expected, dropping.");
        return 0;
    }
    OwnedNetlinkMessage m;
    TRY(message_new_empty(nl, Out(m)));
    m->multicast_group = group;
    // Copied because the receive buffer is used again for the next datagram.
    m->header = static_cast<nlmsghdr *>(TRY_NEW(memdup(header, header->nlmsg_len)));
    TRY(cv_netlink_message_rewind(m.get(), nl));
    *ret = m.release();
    return 1;
}

// The kernel tells there when it had to give up.
static int error_at_end(const nlmsghdr *done) {
    int error = 0;
    if (done->nlmsg_len >= NLMSG_LENGTH(sizeof error))
        memcpy(&error, reinterpret_cast<const char *>(done) + NLMSG_HDRLEN, sizeof error);
    return error;
}

// The parts of a reply form a ring while it is incomplete, so that appending one takes no walk through them.
static int place_part(cv_netlink *nl, OwnedNetlinkMessage m) {
    void *key = serial_key(m->header->nlmsg_seq);
    auto *last = hashmap_get<cv_netlink_message>(nl->partial_by_serial, key);
    if (last) // what one part says of the whole list
        last->next->header->nlmsg_flags |= m->header->nlmsg_flags & NLM_F_DUMP_INTR;
    if (m->header->nlmsg_type == NLMSG_DONE) {
        const int error = error_at_end(m->header);
        if (last) {
            hashmap_remove(nl->partial_by_serial, key);
            // The first part takes the place of the closing message, and cutting the ring makes a
            // list that ends. Without earlier parts, the closing message itself is queued as the
            // reply.
            m.reset(last->next);
            last->next = nullptr;
        }
        if (error < 0) // the parts aren't all
            TRY(message_new_synthetic_error(nl, error, pointer_number<uint32_t>(key), Out(m)));
        TRY(netlink_queue_received_message(nl, m.get()));
        return 1;
    }
    if (last) {
        // Done first because it can fail, and until the release below m still frees the part.
        TRY(hashmap_update(nl->partial_by_serial, key, m.get()));
        m->next = last->next;
        last->next = m.release();
        return 0;
    }
    // Limits the number of unfinished replies, not the parts of one.
    if (hashmap_size(nl->partial_by_serial) >= NETLINK_RQUEUE_MAX)
        return log_debug_errno(synthetic_errno(ENOBUFS),
                               "cv-netlink: exhausted the partial read queue size (%d)", NETLINK_RQUEUE_MAX);
    TRY(hashmap_ensure_put(&nl->partial_by_serial, &trivial_hash_ops, key, m.get()));
    // A single part points to itself, so appending the second needs no special case. From the
    // release on, the ring owns it.
    m->next = m.get();
    (void) m.release();
    return 0;
}

// 1: it made the queue longer
static int place_message(cv_netlink *nl, OwnedNetlinkMessage m) {
    const nlmsghdr *header = m->header;
    if (header->nlmsg_flags & NLM_F_MULTI)
        return place_part(nl, static_cast<OwnedNetlinkMessage &&>(m));
    // Requests that ask for both get a reply and an acknowledgement. Left in the queue, those would fill it
    // one day.
    if (m->multicast_group == 0 && header->nlmsg_type == NLMSG_ERROR && header->nlmsg_seq == nl->answered &&
        cv_netlink_message_get_errno(m.get()) == 0)
        return 0;
    TRY(netlink_queue_received_message(nl, m.get()));
    return 1;
}

static bool message_fits(const nlmsghdr *header, size_t left) {
    // The space left is tested first, since the header's fields may be read only if a whole header
    // is there.
    return left >= sizeof(nlmsghdr) && header->nlmsg_len >= sizeof(nlmsghdr) && header->nlmsg_len <= left;
}

// Handles one datagram. Returns 1 if the queue grew, 0 if not, or a negative error.
int socket_read_message(cv_netlink *nl) {
    check(nl);
    const int size = TRY(socket_recv_message(nl->fd, nullptr, 0, nullptr, true));
    if (size == 0)
        return 0;
    TRY_NEW(greedy_realloc(&nl->receive_buffer, static_cast<size_t>(size), 1));
    const size_t room = malloc_usable_size(nl->receive_buffer);
    nl->receive_buffer = expand_to_usable(nl->receive_buffer, room);
    uint32_t group;
    const int length = TRY(socket_recv_message(nl->fd, nl->receive_buffer, room, &group, false));
    if (length == 0)
        return 0;

    auto *header = static_cast<const nlmsghdr *>(nl->receive_buffer);
    size_t left = static_cast<size_t>(length);
    if (!message_fits(header, left)) {
        log_debug("cv-netlink: received invalid message, discarding %zu bytes of incoming message", left);
        return 0;
    }
    int result = 0;
    while (message_fits(header, left)) {
        OwnedNetlinkMessage m;
        int r = parse_message_one(nl, group, header, Out(m));
        if (r > 0)
            r = place_message(nl, static_cast<OwnedNetlinkMessage &&>(m));
        // The first error sticks, and a 1 isn't undone by a later 0: results of 1, 0, 1 give 1,
        // and 1, -ENOMEM, 1 give -ENOMEM.
        if (result >= 0 && r != 0) // after an error, the others are taken in all the same
            result = r;
        const size_t step = NLMSG_ALIGN(header->nlmsg_len);
        // The last message may lack its padding: with 45 bytes left and a length of 45 the step is
        // 48, and left becomes 0 instead of wrapping around.
        left = step < left ? left - step : 0;
        header = reinterpret_cast<const nlmsghdr *>(reinterpret_cast<const char *>(header) + step);
    }
    if (left > 0)
        log_debug("cv-netlink: discarding trailing %zu bytes of incoming message", left);
    return result;
}
