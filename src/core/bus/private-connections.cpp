// Privileged clients reach the manager without a broker, through a socket of its own.
#include "core/bus/bus-connections.h"

#include "basic/files/making-and-removing.h"
#include "basic/io/descriptor.h"
#include "basic/log/error-names.h"
#include "basic/net/socket-address.h"
#include "basic/text/display-text.h"
#include "basic/text/paths.h"
#include "core/bus/connection-steps.h"
#include "core/bus/object-tree.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-accept.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/bus/bus-connecting.h"
#include "shared/bus/bus-daemon.h"
#include "shared/labels/labelled-files.h"

#include <limits.h>
#include <stdlib.h>
#include <sys/epoll.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

static constexpr unsigned CONNECTIONS_MAX = 4096;

// ---- A new connection ----

static void log_peer(cv_bus *bus) {
    if (log_max_level < LOG_DEBUG)
        return;
    OwnedCreds peer;
    const int r = cv_bus_get_owner_creds(bus, CV_BUS_CREDS_PID | CV_BUS_CREDS_COMM | CV_BUS_CREDS_DESCRIPTION,
                                         Out(peer));
    if (r < 0) {
        log_warning_errno(r, "Failed to get peer creds, ignoring: %m");
        return;
    }
    pid_t pid = 0;
    const char *command = nullptr, *description = nullptr;
    (void) cv_bus_creds_get_pid(peer.get(), &pid);
    (void) cv_bus_creds_get_comm(peer.get(), &command);
    (void) cv_bus_creds_get_description(peer.get(), &description);
    log_debug("Accepting direct incoming connection from %i (%s) [%s]", pid, command ? command : "n/a",
              description ? description : "n/a");
}

#define TRY_STEP(call, message)                                                                              \
    if (const int step_result = (call); step_result < 0)                                                     \
    return log_warning_errno(step_result, message ": %m")

static int serve(Manager *m, OwnedFd fd) {
    ClosedBus bus;
    TRY_STEP(cv_bus_new(Out(bus)), "Failed to allocate new private connection bus");
    (void) cv_bus_set_description(bus.get(), "private-bus-connection");
    TRY_STEP(cv_bus_set_fd(bus.get(), fd.get(), fd.get()), "Failed to set fd on new connection bus");
    (void) fd.release();
    TRY_STEP(bus_check_peercred(bus.get()), "Incoming private connection from unprivileged client, refusing");

    cv_id128_t id;
    TRY_STEP(cv_id128_randomize(&id), "Failed to enable server support for new connection bus");
    TRY_STEP(cv_bus_set_server(bus.get(), true, id),
             "Failed to enable server support for new connection bus");
    TRY_STEP(cv_bus_negotiate_creds(bus.get(), true,
                                    CV_BUS_CREDS_PID | CV_BUS_CREDS_UID | CV_BUS_CREDS_EUID |
                                        CV_BUS_CREDS_COMM | CV_BUS_CREDS_EFFECTIVE_CAPS |
                                        CV_BUS_CREDS_SELINUX_CONTEXT | CV_BUS_CREDS_DESCRIPTION),
             "Failed to enable credentials for new connection");
    TRY_STEP(cv_bus_set_sender(bus.get(), BUS_MANAGER_NAME), "Failed to set direct connection sender");
    TRY_STEP(cv_bus_start(bus.get()), "Failed to start new connection bus");
    log_peer(bus.get());

    TRY_STEP(cv_bus_attach_event(bus.get(), m->event, CV_EVENT_PRIORITY_IDLE),
             "Failed to attach new connection bus to event loop");
    TRY(bus_watch_for_loss(m, bus.get()));
    TRY_STEP(bus_offer_objects(m, bus.get()), "Failed to set up API vtables on new connection bus");
    const int r = bus_register_malloc_status(bus.get(), BUS_MANAGER_NAME);
    if (r < 0)
        log_warning_errno(r, "Failed to register MemoryAllocation1, ignoring: %m");
    TRY_STEP(set_ensure_put(&m->private_buses, nullptr, bus.get()),
             "Failed to add new connection bus to set");
    (void) bus.release();
    log_debug("Accepted new private connection.");
    return 0;
}

static int bus_on_connection(cv_event_source *source, int fd, uint32_t, void *manager) {
    auto *m = static_cast<Manager *>(manager);
    OwnedFd connection(event_accept(source, fd));
    if (const int error = -connection.get(); error > 0) {
        if (!IN_SET(error, EINTR, EAGAIN, EOPNOTSUPP) && !ERRNO_IS_DISCONNECT(error))
            log_warning_errno(error, "Failed to accept private connection, ignoring: %m");
    } else if (hashmap_size(m->private_buses) >= CONNECTIONS_MAX)
        log_warning("Too many concurrent connections, refusing");
    else
        (void) serve(m, static_cast<OwnedFd &&>(connection));
    return 0;
}

// News for everybody waits while clients are far behind, and one that reads nothing, such as a program that
// was stopped, would never let it go on.
void bus_drop_stuck_client(Manager *m) {
    check(m);
    cv_bus *slowest = nullptr;
    uint64_t unsent, most = 0;
    for (cv_bus *bus : values<cv_bus>(m->private_buses))
        if (cv_bus_get_n_queued_write(bus, &unsent) >= 0 && unsent > most) {
            slowest = bus;
            most = unsent;
        }
    const usec_t time = now(CLOCK_MONOTONIC);
    const bool reads = slowest != m->slowest_client.bus || most < m->slowest_client.unsent;
    m->slowest_client = {slowest, most, reads ? time : m->slowest_client.since};
    constexpr size_t MANY = 16 * 1024; // what is said of removed units and jobs doesn't wait
    const usec_t patience = most < MANY ? USEC_PER_MINUTE : 10 * USEC_PER_SEC;
    if (!slowest || time - m->slowest_client.since < patience)
        return;
    log_warning("A client doesn't read its messages, closing its connection.");
    (void) shutdown(cv_bus_get_fd(slowest), SHUT_RDWR);
    m->slowest_client = {};
}

// ---- The socket ----

static int open_socket(const char *path, OwnedFd &ret) {
    sockaddr_un address;
    const int length = sockaddr_un_set_path(&address, path);
    if (length < 0)
        return log_error_errno(length, "Can't set path for AF_UNIX socket to bind to: %m");
    (void) mkdirat_parents_label(AT_FDCWD, path, 0755);
    (void) sockaddr_un_unlink(&address);

    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!fd)
        return log_error_errno(errno, "Failed to allocate private socket: %m");
    const mode_t old_umask = umask(0077); // nobody else may connect, not even for a moment
    const int r =
        bind(fd.get(), reinterpret_cast<const sockaddr *>(&address), static_cast<socklen_t>(length));
    const int error = errno;
    umask(old_umask);
    if (r < 0)
        return log_error_errno(error, "Failed to bind private socket: %m");
    if (listen(fd.get(), INT_MAX) < 0)
        return log_error_errno(errno, "Failed to make private socket listening: %m");
    (void) touch(path); // for those who wait for it
    ret = static_cast<OwnedFd &&>(fd);
    return 0;
}

int bus_init_private(Manager *m) {
    check(m);
    if (m->private_listen_event_source)
        return 0;
    const char *folder = "/run";
    if (MANAGER_IS_USER(m)) {
        folder = secure_getenv("XDG_RUNTIME_DIR");
        if (!folder)
            return log_error_errno(synthetic_errno(EHOSTDOWN), "XDG_RUNTIME_DIR is not set, refusing.");
    } else if (getpid() != 1)
        return 0;
    const OwnedString path = path_join(folder, "corvane/private");
    if (!path)
        return log_oom();

    OwnedFd fd(m->private_listen_fd); // the former manager's
    m->private_listen_fd = -1;
    struct stat place;
    if (!fd || lstat(path.get(), &place) < 0 || !S_ISSOCK(place.st_mode))
        TRY(open_socket(path.get(), fd));
    OwnedEventSource source;
    const int r = cv_event_add_io(m->event, Out(source), fd.get(), EPOLLIN, bus_on_connection, m);
    if (r < 0)
        return log_error_errno(r, "Failed to allocate event source: %m");
    (void) cv_event_source_set_description(source.get(), "bus-connection");
    m->private_listen_fd = fd.release();
    m->private_listen_event_source = source.release();
    log_debug("Successfully created private D-Bus server.");
    return 0;
}

void bus_done_private(Manager *m) {
    check(m);
    while (auto *bus = set_steal_first<cv_bus>(m->private_buses))
        destroy_bus(m, &bus);
    m->private_buses = set_free(m->private_buses);
    m->private_listen_event_source = cv_event_source_disable_unref(m->private_listen_event_source);
    m->private_listen_fd = safe_close(m->private_listen_fd);
}
