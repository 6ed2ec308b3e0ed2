/*
 * Connects a bus socket whose path has its meaning only inside another process's namespaces, given
 * by PID or by machine name. The parent creates the socket and forks a child into those
 * namespaces; the child connects the inherited descriptor, which connects the parent's as well,
 * since both refer to one socket. A failed connect() sends its errno back over a socket pair. The
 * parent waits for the child, reads that report, and then starts authentication, returns 1 for a
 * connection still in progress, or returns an error.
 */
#include "basic/io/descriptor.h"
#include "basic/process/namespace-entry.h"
#include "basic/process/process-facts.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-bus/bus-connection.h"

#include <unistd.h>

// In the container: the socket's path means what it means there.
[[noreturn]] static void connect_inside(const cv_bus *bus, int status_fd) {
    if (connect(bus->input_fd, &bus->sockaddr.sa, bus->sockaddr_size) >= 0)
        _exit(EXIT_SUCCESS);
    // Saved first, because write() may change errno itself.
    const int error = errno;
    (void) !write(status_fd, &error, sizeof error);
    _exit(EXIT_FAILURE);
}

int bus_container_connect_socket(cv_bus *bus) {
    check(bus->input_fd < 0 && bus->output_fd < 0 && (bus->nspid > 0 || bus->machine));
    const char *description = or_empty(bus->description), *blank = bus->description ? " " : "";
    if (bus->nspid > 0)
        log_debug("cv-bus: connecting bus%s%s to namespace of PID %i...", blank, description, bus->nspid);
    else {
        log_debug("cv-bus: connecting bus%s%s to machine %s...", blank, description, bus->machine);
        TRY(container_get_leader(bus->machine, &bus->nspid));
    }
    OwnedFd pid_space, mount_space, user_space, root;
    int r = namespace_open(bus->nspid, Out(pid_space), Out(mount_space), nullptr, Out(user_space), Out(root));
    if (r < 0)
        return log_debug_errno(r, "Failed to open namespace of PID %i: %m", bus->nspid);

    const int fd = socket(bus->sockaddr.sa.sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (fd < 0)
        return log_debug_errno(errno, "Failed to create a socket: %m");
    bus->input_fd = bus->output_fd = fd_move_above_stdio(fd);
    (void) bus_socket_setup(bus);

    OwnedFdPair status;
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, status.fds) < 0)
        return log_debug_errno(errno, "Failed to create a socket pair: %m");
    pid_t child;
    r = namespace_fork("(cv-buscntrns)", "(cv-buscntr)", nullptr, 0,
                       FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGKILL, pid_space.get(), mount_space.get(), -EBADF,
                       user_space.get(), root.get(), &child);
    if (r < 0)
        return log_debug_errno(r, "Failed to create namespace for (cv-buscntr): %m");
    if (r == 0) {
        status.close(0);
        connect_inside(bus, status[1]);
    }
    // With the parent's copy of the writing end still open, read() would block after a child that
    // succeeded and wrote nothing, instead of returning 0.
    status.close(1);
    const int exit_status = TRY(wait_for_terminate_and_check("(cv-buscntrns)", child, WaitFlags{}));

    int error = 0;
    const ssize_t n = read(status[0], &error, sizeof error);
    if (n < 0)
        return log_debug_errno(errno, "Failed to read error status from (cv-buscntr): %m");
    // No report means success only together with a clean exit; otherwise the child ended before it
    // could say why.
    if (n == 0)
        return exit_status == EXIT_SUCCESS ? bus_socket_start_auth(bus) : -EPROTO;
    if (n != sizeof error)
        return log_debug_errno(synthetic_errno(EIO),
                               "Read error status of unexpected length %zd from (cv-buscntr): %m", n);
    if (error < 0)
        return log_debug_errno(synthetic_errno(EBADMSG), "Got unexpected error status from (cv-buscntr): %m");
    // The socket is non-blocking, so connect() may leave the attempt pending, and authentication
    // can't start yet.
    if (error == EINPROGRESS)
        return 1;
    if (error == 0)
        return bus_socket_start_auth(bus);
    return log_debug_errno(error, "(cv-buscntr) failed to connect to D-Bus socket: %m");
}
