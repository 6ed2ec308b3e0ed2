// Opening a transport: connecting to a socket, waiting until its file appears, or starting a program that
// talks.
#include "basic/files/watch-events.h"
#include "basic/io/transfer-loops.h"
#include "basic/net/socket-address.h"
#include "basic/process/child-process.h"
#include "basic/process/process-facts.h"
#include "basic/random/random-source.h"
#include "basic/text/label-text.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "libcorvane/cv-bus/bus-connection.h"

#include <inttypes.h>
#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>

constexpr int LINKS_MAX = 32;
constexpr size_t SOCKET_PATH_MAX = sizeof(sockaddr_un::sun_path);

static const char *blank_before(const char *description) { return description ? " " : ""; }

// ---- Sockets ----

// An abstract name that tells the other side which program this is: "@3f…/bus/COMMAND/DESCRIPTION".
static int bind_description(cv_bus *bus, int fd) {
    OwnedString command, description;
    (void) pid_get_comm(0, Out(command));
    // Slashes separate the parts of the name, so a command that contains one would blur them. It
    // is left out.
    if (command && strchr(command.get(), '/'))
        command.reset();
    if (!bus->description && !command)
        return 0;
    if (bus->description) {
        // Whoever reads the name undoes this again.
        description.reset(bus_label_escape(bus->description));
        if (!description)
            return -ENOMEM;
    }
    // Abstract names are unique. The random number keeps two connections of the same program from
    // asking for the same one, which would make bind() fail.
    OwnedString name =
        TRY_NEW(format_text("@%" PRIx64 "/bus/%s/%s", random_u64(), command ? command.get() : "",
                            description ? description.get() : ""));
    if (strlen(name.get()) >= SOCKET_PATH_MAX)
        name[SOCKET_PATH_MAX - 1] = 0;
    sockaddr_union address{};
    const int size = TRY(sockaddr_un_set_path(&address.un, name.get()));
    return bind(fd, &address.sa, static_cast<socklen_t>(size)) < 0 ? -errno : 0;
}

// Waiting helps where the file is missing (ENOENT) or nobody listens on it yet (ECONNREFUSED). An
// abstract address starts with a zero byte and has no file to watch, so the last test excludes it.
static bool can_wait_for_path(const cv_bus *bus, int error) {
    return IN_SET(error, ENOENT, ECONNREFUSED) && bus->watch_bind && bus->sockaddr.sa.sa_family == AF_UNIX &&
           bus->sockaddr.un.sun_path[0];
}

// Goes round at most twice: a failure that waiting can cure sets up the watches and connects
// again, a second one leaves the bus in BUS_WATCH_BIND. 1 means that the connection is still to
// come.
int bus_socket_connect(cv_bus *bus) {
    check(bus->input_fd < 0 && bus->output_fd < 0 && bus->sockaddr.sa.sa_family != AF_UNSPEC);
    if (log_max_level >= LOG_DEBUG) {
        OwnedString address;
        (void) sockaddr_pretty(&bus->sockaddr.sa, bus->sockaddr_size, false, true, Out(address));
        log_debug("cv-bus: starting bus%s%s by connecting to %s...", blank_before(bus->description),
                  or_empty(bus->description), address ? address.get() : "(null)");
    }
    for (bool watching = false;; watching = true) {
        OwnedFd fd(socket(bus->sockaddr.sa.sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        if (!fd)
            return -errno;
        if (bus->sockaddr.sa.sa_family == AF_UNIX)
            TRY(bind_description(bus, fd.get()));
        bus->input_fd = bus->output_fd = fd_move_above_stdio(fd.release());
        (void) bus_socket_setup(bus);

        if (connect(bus->input_fd, &bus->sockaddr.sa, bus->sockaddr_size) >= 0) {
            bus_close_inotify_fd(bus);
            return bus_socket_start_auth(bus);
        }
        const int error = errno;
        // The socket doesn't block, so connecting may go on in the background.
        // bus_socket_process_opening() fetches the result.
        if (error == EINPROGRESS) {
            bus_close_inotify_fd(bus);
            bus_set_state(bus, BUS_OPENING);
            return 1;
        }
        if (!can_wait_for_path(bus, error))
            return -error;
        bus_close_io_fds(bus);
        // The watches were there before this attempt, so a file that appears after it raises an
        // event and isn't missed.
        if (watching) {
            bus_set_state(bus, BUS_WATCH_BIND);
            return 1;
        }
        // The socket may have appeared while the watches were set up: try once more.
        TRY(bus_socket_inotify_setup(bus));
    }
}

int bus_socket_process_opening(cv_bus *bus) {
    const int events = fd_wait_for_event(bus->output_fd, POLLOUT, 0);
    if (IN_SET(events, -EAGAIN, -EINTR))
        return 0;
    if (events <= 0)
        return events;
    // Being writable only says that connecting has ended, not how. SO_ERROR hands out the result;
    // where it reports nothing but the other side is gone, that counts as refused.
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(bus->output_fd, SOL_SOCKET, SO_ERROR, &error, &size) < 0)
        error = errno;
    else if (error == 0 && (events & (POLLERR | POLLHUP)))
        error = ECONNREFUSED;
    if (error == 0)
        return bus_socket_start_auth(bus);
    bus->last_connect_error = error;
    return bus_next_address(bus);
}

// ---- Waiting for a socket file ----

struct PathWatches {
    // The destructor frees the list of numbers, not the watches, which belong to the inotify
    // descriptor. bus_socket_inotify_setup() takes the list over and sets the pointer to null.
    int *descriptors = nullptr;
    size_t n = 0;
    ~PathWatches() { free(descriptors); }
    bool add(int descriptor) { return greedy_append(descriptors, n, descriptor); }
};

// Watches each folder and link on the way to the file, as far as they exist.
static int watch_path(cv_bus *bus, PathWatches *watches) {
    // A path that fills sun_path has no final zero, hence the limited copy.
    OwnedString path(strndup(bus->sockaddr.un.sun_path, SOCKET_PATH_MAX));
    if (!path)
        return -ENOMEM;
    OwnedString absolute;
    TRY(path_make_absolute_cwd(path.get(), Out(absolute)));
    path = static_cast<OwnedString &&>(absolute);

    // The loop below starts with the first component, so the root needs a watch of its own to
    // report when that one is created.
    const int root = inotify_add_watch(bus->inotify_fd, "/", IN_CREATE | IN_MOVED_TO);
    if (root < 0)
        return log_debug_errno(errno, "Failed to add inotify watch on /: %m");
    if (!watches->add(root))
        return -ENOMEM;

    int n_links = 0;
    // done is the length of the part already dealt with. For /run/bus/sock the prefixes end at 4,
    // 8 and 13: /run, /run/bus and the whole path. Then nothing is left and the walk ends.
    for (size_t done = 0;;) {
        const size_t slashes = strspn(path.get() + done, "/");
        const size_t name = strcspn(path.get() + done + slashes, "/");
        if (slashes + name == 0)
            return 0;
        if (name == 0)
            return -EISDIR;
        const size_t end = done + slashes + name;
        if (name == 1 && path[end - 1] == '.') {
            done = end;
            continue;
        }
        OwnedString prefix(strndup(path.get(), end));
        if (!prefix)
            return -ENOMEM;
        // IN_DONT_FOLLOW watches a link itself, so that replacing it is noticed; its target gets
        // watches further down. On a folder, IN_CREATE and IN_MOVED_TO report the next component.
        const int watch = inotify_add_watch(bus->inotify_fd, prefix.get(),
                                            IN_DONT_FOLLOW | IN_MOVE_SELF | IN_DELETE_SELF | IN_CREATE |
                                                IN_MOVED_TO | IN_ATTRIB);
        if (watch < 0) {
            // What doesn't exist yet can't be watched. The watch on the folder before it reports
            // its creation, and a later pass gets further.
            if (IN_SET(errno, ENOENT, ELOOP))
                return 0;
            return log_debug_errno(errno, "Failed to add inotify watch on %s: %m", prefix.get());
        }
        log_debug("Added inotify watch for %s on bus %s: %i", prefix.get(), or_none(bus->description), watch);
        if (!watches->add(watch))
            return -ENOMEM;

        char target[PATH_MAX];
        // Doubles as the test for a link: EINVAL means that it is none, and the walk goes on with
        // the next component.
        const ssize_t length = readlink(prefix.get(), target, sizeof target - 1);
        if (length < 0) {
            if (errno != EINVAL)
                return -errno;
            done = end;
            continue;
        }
        if (length == 0)
            return -EINVAL;
        // Links that point at each other would keep the walk going forever; the 33rd ends it.
        if (++n_links > LINKS_MAX)
            return -ELOOP;
        target[length] = 0;
        // An absolute target replaces the whole prefix and the walk starts over: if /run/bus leads
        // to /srv/b, /run/bus/sock becomes /srv/b/sock. A relative target b replaces just the last
        // component, giving /run/b/sock, and the walk goes on after /run.
        if (*target == '/') {
            path = TRY_NEW(strjoin(target, path.get() + end));
            done = 0;
        } else {
            prefix[done] = 0;
            path = TRY_NEW(strjoin(prefix.get(), "/", target, path.get() + end));
        }
    }
}

int bus_socket_inotify_setup(cv_bus *bus) {
    if (bus->inotify_fd < 0) {
        const int fd = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
        if (fd < 0)
            return -errno;
        bus->inotify_fd = fd_move_above_stdio(fd);
    }
    PathWatches watches;
    const int r = watch_path(bus, &watches);
    if (r < 0) {
        bus_close_inotify_fd(bus);
        return r;
    }
    // The kernel gives the same number when a file is watched again on the same descriptor. So
    // only numbers missing from the new list are removed.
    for (size_t i = 0; i < bus->n_inotify_watches; ++i) {
        const int old = bus->inotify_watches[i];
        if (!fd_in_set(old, watches.descriptors, watches.n))
            (void) inotify_rm_watch(bus->inotify_fd, old);
    }
    free(bus->inotify_watches);
    bus->inotify_watches = watches.descriptors;
    bus->n_inotify_watches = watches.n;
    watches.descriptors = nullptr;
    return 0;
}

int bus_socket_process_watch_bind(cv_bus *bus) {
    // The events only wake us. What they say is thrown away, since bus_socket_connect() tries the
    // whole path afresh.
    const int n = flush_fd(bus->inotify_fd);
    if (n <= 0)
        return n;
    log_debug("Got inotify event on bus %s.", or_none(bus->description));
    const int r = TRY(bus_socket_connect(bus));
    // Connecting may have opened a new socket and closed the inotify descriptor, so the event
    // sources are attached anew.
    TRY(bus_attach_io_events(bus));
    TRY(bus_attach_inotify_event(bus));
    return r;
}

// ---- Programs ----

int bus_socket_exec(cv_bus *bus) {
    check(bus->input_fd < 0 && bus->output_fd < 0 && bus->exec_path && bus->busexec_pid == 0);
    if (log_max_level >= LOG_DEBUG) {
        OwnedString line(bus->exec_argv ? quote_command_line(bus->exec_argv, SHELL_ESCAPE_EMPTY) : nullptr);
        log_debug("cv-bus: starting bus%s%s with %s%s", blank_before(bus->description),
                  or_empty(bus->description), line ? line.get() : bus->exec_path,
                  line || !bus->exec_argv ? "" : "…");
    }
    OwnedFdPair pair;
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, pair.fds) < 0)
        return -errno;
    TRY(fd_nonblock(pair[1], false)); // programs rely on a standard input that waits
    const int stdio[] = {pair[1], pair[1], STDERR_FILENO};
    const int r = TRY(safe_fork_full("(cv-busexec)", stdio, nullptr, 0,
                                     FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_REARRANGE_STDIO |
                                         FORK_RLIMIT_NOFILE_SAFE,
                                     &bus->busexec_pid));
    if (r == 0) {
        // This is the child. Without arguments the program gets its path as argv[0]. execvp()
        // returns only if it fails, and _exit() then ends the copy without running the parent's
        // exit handlers.
        char *const alone[] = {bus->exec_path, nullptr};
        execvp(bus->exec_path, bus->exec_argv ? bus->exec_argv : alone);
        _exit(EXIT_FAILURE);
    }
    // Kept open here, the program's end would hide its exit: reading would not report the end of
    // the stream.
    pair.close(1);
    bus->input_fd = bus->output_fd = fd_move_above_stdio(pair.release(0));
    (void) bus_socket_setup(bus);
    return bus_socket_start_auth(bus);
}
