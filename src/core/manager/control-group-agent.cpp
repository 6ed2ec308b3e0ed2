#include "core/manager/control-group-agent.h"

#include "basic/cgroup/layout.h"
#include "basic/io/descriptor.h"
#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "core/bus/bus-connections.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/manager/event-order.h"
#include "fundamental/result.h"

#include <string.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

static constexpr size_t RECEIVE_BUFFER_SIZE = 8 * 1024 * 1024;

// Nothing came after all, which is no reason to stop listening.
static bool is_transient(ssize_t result) { return result < 0 && (errno == EAGAIN || errno == EINTR); }

static int open_cgroups_agent(Manager *m) {
    static constexpr char path[] = "/run/corvane/cgroups-agent";
    m->cgroups_agent_event_source = cv_event_source_disable_unref(m->cgroups_agent_event_source);
    OwnedFd fd(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!fd)
        return log_error_errno(errno, "Failed to allocate cgroups agent socket: %m");
    (void) fd_set_rcvbuf(fd.get(), RECEIVE_BUFFER_SIZE, true);

    sockaddr_un address;
    const int length = sockaddr_un_set_path(&address, path);
    check(length > 0);
    (void) sockaddr_un_unlink(&address);
    const mode_t old_mask = umask(077); // only the kernel's helper may write
    const int r =
        bind(fd.get(), reinterpret_cast<const sockaddr *>(&address), static_cast<socklen_t>(length));
    const int error = errno;
    umask(old_mask);
    if (r < 0)
        return log_error_errno(error, "bind(%s) failed: %m", path);
    m->cgroups_agent_fd = fd.release();
    return 0;
}

int manager_setup_cgroups_agent(Manager *m) {
    if (MANAGER_IS_TEST_RUN(m) || !MANAGER_IS_SYSTEM(m))
        return 0;
    int r = cg_unified_controller(MANAGER_HIERARCHY);
    if (r < 0)
        return log_error_errno(r, "Failed to determine whether unified cgroups hierarchy is used: %m");
    if (r > 0) // the kernel tells through the groups' own files
        return 0;
    if (m->cgroups_agent_fd < 0)
        TRY(open_cgroups_agent(m));
    if (m->cgroups_agent_event_source)
        return 0;
    r = add_event_source(EventOrder::ControlGroups, "manager-cgroups-agent", &m->cgroups_agent_event_source,
                         cv_event_add_io, m->event, m->cgroups_agent_fd, EPOLLIN,
                         manager_dispatch_cgroups_agent_fd, m);
    return r < 0 ? log_error_errno(r, "Failed to allocate cgroups agent event source: %m") : 0;
}

int manager_dispatch_cgroups_agent_fd(cv_event_source *, int fd, uint32_t, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    char path[4096];
    const ssize_t n = recv(fd, path, sizeof path, 0);
    if (is_transient(n))
        return 0;
    if (n < 0)
        return log_error_errno(errno, "Failed to read cgroups agent message: %m");

    const size_t length = static_cast<size_t>(n);
    if (length == 0)
        log_error("Got zero-length cgroups agent message, ignoring.");
    else if (length >= sizeof path)
        log_error("Got overly long cgroups agent message, ignoring.");
    else if (memchr(path, 0, length))
        log_error("Got cgroups agent message with embedded NUL byte, ignoring.");
    else {
        path[length] = 0;
        (void) manager_notify_cgroup_empty(m, path);
        (void) bus_forward_agent_released(m, path);
    }
    return 0;
}
