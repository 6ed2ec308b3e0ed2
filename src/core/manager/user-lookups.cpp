/*
 * Receives the user and group that were found for a unit, one datagram for each message, and hands
 * them to that unit. Setup makes the socket pair and the event source separately, and the
 * dispatcher then reads from the first descriptor of the pair. Malformed messages and those for
 * unknown units are dropped with a log line, and listening goes on.
 */
#include "core/manager/user-lookups.h"

#include "basic/io/descriptor.h"
#include "basic/net/socket-helpers.h"
#include "basic/users/user-identity.h"
#include "core/manager/event-order.h"
#include "core/manager/manager-jobs.h"
#include "core/units/unit-execution.h"
#include "fundamental/result.h"

#include <string.h>
#include <sys/epoll.h>
#include <sys/socket.h>

// A wish rather than a need: a failure to set it is ignored.
static constexpr size_t RECEIVE_BUFFER_SIZE = 8 * 1024 * 1024;

// Nothing came after all, which is no reason to stop listening.
static bool is_transient(ssize_t result) { return result < 0 && (errno == EAGAIN || errno == EINTR); }

// Any old source goes as well, since it would watch a descriptor that is now closed.
static int open_user_lookup(Manager *m) {
    safe_close_pair(m->user_lookup_fds);
    m->user_lookup_event_source = cv_event_source_disable_unref(m->user_lookup_event_source);
    if (socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, m->user_lookup_fds) < 0)
        return log_error_errno(errno, "Failed to allocate user lookup socket: %m");
    (void) fd_set_rcvbuf(m->user_lookup_fds[0], RECEIVE_BUFFER_SIZE, true);
    return 0;
}

// Pair and source are checked one by one, so a pair that is already there keeps its descriptors
// and only gets a source.
int manager_setup_user_lookup_fd(Manager *m) {
    if (m->user_lookup_fds[0] < 0)
        TRY(open_user_lookup(m));
    if (m->user_lookup_event_source)
        return 0;
    const int r = add_event_source(EventOrder::UsersOfCommands, "user-lookup", &m->user_lookup_event_source,
                                   cv_event_add_io, m->event, m->user_lookup_fds[0], EPOLLIN,
                                   manager_dispatch_user_lookup_fd, m);
    return r < 0 ? log_error_errno(r, "Failed to allocate user lookup event source: %m") : 0;
}

int manager_dispatch_user_lookup_fd(cv_event_source *, int fd, uint32_t, void *manager) {
    struct {
        uid_t uid;
        gid_t gid;
        char unit_name[257]; // one more than a name has, for the NUL
    } message;
    // Counted from the fields, without the padding at the end of the struct. With ids of 4 bytes,
    // head is 8 and size is 265, while the struct itself takes 268.
    constexpr size_t head = offsetof(decltype(message), unit_name), size = head + sizeof message.unit_name;
    // The socket itself is a blocking one, so the flag keeps the event loop from hanging if
    // nothing is there.
    const ssize_t n = recv(fd, &message, size, MSG_DONTWAIT);
    if (is_transient(n))
        return 0;
    if (n < 0)
        return log_error_errno(errno, "Failed to read from user lookup fd: %m");

    const size_t length = static_cast<size_t>(n);
    const char *refused = nullptr;
    // At least one byte of name is needed. A name of 256 bytes gives a length of 264 and passes;
    // 265 is refused, which also catches longer datagrams, as recv cuts them to that size. One
    // valid id of the two is enough.
    if (length <= head)
        refused = "Received too short user lookup message, ignoring.";
    else if (length >= size)
        refused = "Received too long user lookup message, ignoring.";
    else if (!uid_is_valid(message.uid) && !gid_is_valid(message.gid))
        refused = "Got user lookup message with invalid UID/GID pair, ignoring.";
    else if (memchr(message.unit_name, 0, length - head))
        refused = "Received lookup message with embedded NUL character, ignoring.";
    if (refused) {
        log_warning("%s", refused);
        return 0;
    }

    // The sender's name comes without a NUL. The length checks leave room for it: at most it goes
    // to index 256, the last one.
    message.unit_name[length - head] = 0;
    Unit *u = manager_get_unit(static_cast<Manager *>(manager), message.unit_name);
    if (!u) {
        log_debug("Got user lookup message but unit doesn't exist, ignoring.");
        return 0;
    }
    log_unit_debug(u, "User lookup succeeded: uid=%u gid=%u", message.uid, message.gid);
    unit_notify_user_lookup(u, message.uid, message.gid);
    return 0;
}
