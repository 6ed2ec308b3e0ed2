// Descriptors that the manager holds for a service: those that its processes gave into keeping, the
// connection that it was started for, and its standard streams.
#include "basic/files/file-identity.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/net/socket-address.h"
#include "basic/process/background-work.h"
#include "basic/text/text-edit.h"
#include "core/unit-types/service-steps.h"
#include "core/unit-types/socket.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/result.h"

#include <inttypes.h>
#include <sys/epoll.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

// ---- Kept descriptors ----

void service_fd_store_unlink(ServiceFDStore *entry) {
    if (!entry)
        return;
    // An entry without a service was never put into a list. That is how a half-built one from
    // service_add_fd_store can be dropped without upsetting the list or its count.
    if (Service *s = entry->service) {
        check(s->n_fd_store > 0);
        list_remove<&ServiceFDStore::fd_store>(s->fd_store, entry);
        s->n_fd_store--;
    }
    // The source goes before the descriptor that it watches is closed.
    cv_event_source_disable_unref(entry->event_source);
    free(entry->fdname);
    asynchronous_close(entry->fd);
    free(entry);
}
using OwnedStoreEntry = Owned<ServiceFDStore, service_fd_store_unlink>;

static int on_hang_up(cv_event_source *, int fd, uint32_t revents, void *stored) {
    ServiceFDStore *entry = static_cast<ServiceFDStore *>(stored);
    Service *s = entry->service;
    log_unit_debug(&s->meta, "Received %s on stored fd %d (%s), closing.",
                   revents & EPOLLERR ? "EPOLLERR" : "EPOLLHUP", fd, or_none(entry->fdname));
    // The entry is gone after this call, so the service was read from it beforehand. Leaving the
    // pinned state comes second because the store has to be shorter by then.
    service_fd_store_unlink(entry);
    service_leave_pinned_state(s);
    return 0;
}

// What can't be polled doesn't hang up, either.
static int watch_for_hang_up(Service *s, ServiceFDStore *entry) {
    const int r =
        cv_event_add_io(s->meta.manager->event, &entry->event_source, entry->fd, 0, on_hang_up, entry);
    // epoll refuses some kinds of file with EPERM. Such an entry is kept without a source.
    if (r == -EPERM)
        return 0;
    TRY(r);
    (void) cv_event_source_set_description(entry->event_source, "service-fd-store");
    return 0;
}

static int find_in_store(const Service *s, int fd, const struct stat &status) {
    // Device and inode are compared first because that is cheap, and same_fd decides only among
    // entries that match. Two separate opens of one file thus needn't count as duplicates. An
    // error from it ends the search.
    for (const ServiceFDStore *entry : each_in_list<&ServiceFDStore::fd_store>(s->fd_store))
        if (entry->inode == status.st_ino && entry->device == status.st_dev &&
            TRY(same_fd(entry->fd, fd)) > 0)
            return 1;
    return 0;
}

// Takes over fd in every case: it is stored, or closed on an error, a full store or a duplicate.
// It returns 1 when stored and 0 for a duplicate. The limit is tested first, so a full store
// refuses a duplicate too.
int service_add_fd_store(Service *s, int fd, const char *name, bool poll) {
    Unit *u = &s->meta;
    OnExit give_up([&] { asynchronous_close(fd); });
    struct stat status;
    TRY(fd_stat_cached(fd, &status));
    log_unit_debug(u, "Trying to stash fd for dev=%u:%u/inode=%" PRIu64, major(status.st_dev),
                   minor(status.st_dev), static_cast<uint64_t>(status.st_ino));
    if (s->n_fd_store >= s->n_fd_store_max)
        return log_unit_debug_errno(u, synthetic_errno(EXFULL), "Hit fd store limit.");
    if (TRY(find_in_store(s, fd, status)) > 0) {
        log_unit_debug(u, "Suppressing duplicate fd %i in fd store.", fd);
        return 0;
    }
    OwnedStoreEntry entry(static_cast<ServiceFDStore *>(calloc(1, sizeof(ServiceFDStore))));
    if (!entry)
        return -ENOMEM;
    entry->fd = fd;
    entry->device = status.st_dev;
    entry->inode = status.st_ino;
    // From here the entry owns the descriptor and closes it on failure. Dismissing later would
    // close it twice, dismissing before the entry has it would leak it.
    give_up.dismiss();
    entry->fdpoll = poll;
    entry->fdname = TRY_NEW(strdup(name ?: "stored"));
    // Files and folders don't hang up, and their file system may never answer whether they do.
    if (poll && !S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode))
        TRY(watch_for_hang_up(s, entry.get()));
    log_unit_debug(u, "Added fd %i (%s) to fd store.", fd, entry->fdname);
    // Set only when nothing can fail any more, since a set service tells service_fd_store_unlink
    // that the entry is in the list and counted.
    entry->service = s;
    list_prepend<&ServiceFDStore::fd_store>(s->fd_store, entry.release());
    s->n_fd_store++;
    return 1;
}

void service_release_fd_store(Service *s) {
    if (!s->fd_store)
        return;
    log_unit_debug(&s->meta, "Releasing all stored fds");
    // Each call takes the head out of the list, which moves s->fd_store on until it is null.
    while (s->fd_store)
        service_fd_store_unlink(s->fd_store);
}

// ---- The connection ----

int service_follow_connection(Service *s, int fd, Socket *socket) {
    Unit *u = &s->meta;
    OwnedString from;
    // A peer that can't be named leaves the description alone. With the description "Echo" and a
    // peer shown as "peer" the result is "Echo (peer)".
    if (getpeername_pretty(fd, true, Out(from)) >= 0) {
        const OwnedString description =
            TRY_NEW(u->description ? strjoin(u->description, " (", from.get(), ")") : strjoin(from.get()));
        TRY(unit_set_description(u, description.get()));
    }
    return unit_add_two_dependencies(&socket->meta, UNIT_BEFORE, UNIT_TRIGGERS, u, false,
                                     UNIT_DEPENDENCY_IMPLICIT);
}

int service_set_socket_fd(Service *s, int fd, Socket *socket, SocketPeer *peer, bool selinux_context_net) {
    check(s && fd >= 0);
    Unit *u = &s->meta;
    if (u->load_state != UNIT_LOADED)
        return -EINVAL;
    if (s->socket_fd >= 0)
        return -EBUSY;
    if (!IN_SET(s->state, SERVICE_DEAD, SERVICE_DEAD_RESOURCES_PINNED))
        return -EAGAIN;
    // Done before anything is stored, so on an error the service doesn't hold fd and the caller
    // still has to look after it.
    TRY(service_follow_connection(s, fd, socket));
    s->socket_fd = fd;
    s->socket_peer = socket_peer_ref(peer);
    s->socket_fd_selinux_context_net = selinux_context_net;
    unit_ref_set(&s->accept_socket, u, &socket->meta);
    return 0;
}

void service_release_socket_fd(Service *s) {
    check(s);
    Unit *socket = s->accept_socket.target;
    // One of the three is enough to go on, so a connection that is only partly set up is released
    // as well.
    if (s->socket_fd < 0 && !socket && !s->socket_peer)
        return;
    log_unit_debug(&s->meta, "Closing connection socket.");
    s->socket_fd = asynchronous_close(s->socket_fd);
    if (socket) {
        // The socket is told while the service's reference to it still stands.
        socket_connection_unref(as<Socket>(socket));
        unit_ref_unset(&s->accept_socket);
    }
    s->socket_peer = socket_peer_unref(s->socket_peer);
}

// ---- Standard streams ----

void service_release_stdio_fd(Service *s) {
    if (s->stdin_fd < 0 && s->stdout_fd < 0 && s->stderr_fd < 0)
        return;
    log_unit_debug(&s->meta, "Releasing stdin/stdout/stderr file descriptors.");
    s->stdin_fd = asynchronous_close(s->stdin_fd);
    s->stdout_fd = asynchronous_close(s->stdout_fd);
    s->stderr_fd = asynchronous_close(s->stderr_fd);
}
