// Opening what a socket unit listens on, watching it, and closing it again.
#include "basic/files/directory-making.h"
#include "basic/files/making-and-removing.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/tree-walk.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/background-work.h"
#include "basic/process/child-process.h"
#include "basic/process/descriptor-receiver.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "core/control-groups/bpf-firewall.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/execution/execution-queries.h"
#include "core/execution/shared-runtime.h"
#include "core/manager/event-order.h"
#include "core/sandbox/shareable-namespaces.h"
#include "core/unit-types/control-processes.h"
#include "core/unit-types/service.h"
#include "core/unit-types/socket-steps.h"
#include "shared/files/copying.h"
#include "shared/labels/labelled-files.h"
#include "shared/labels/labelled-sockets.h"
#include "shared/labels/selinux-labels.h"

#include <algorithm>
#include <dirent.h>
#include <fcntl.h>
#include <mqueue.h>
#include <netinet/in.h>
#include <poll.h>
#include <sched.h>
#include <sys/epoll.h>
#include <sys/stat.h>
#include <unistd.h>

// Opens the ports configured for a socket unit, hooks them into the event loop and takes them down
// again. socket_open_fds lets open_port pick an opener by type and keeps the result in p->fd,
// where a negative number means closed. Some sockets are made by a forked child that passes the
// descriptor back, for which the manager waits at most PATIENCE. socket_watch_fds and
// socket_unwatch_fds then switch event sources on and off, and socket_close_fds undoes both
// opening and watching. socket_chown gives the files to their configured owner through another
// child.
static constexpr usec_t PATIENCE = USEC_PER_SEC;

static auto ports_of(const Socket *s) { return each_in_list<&SocketPort::port>(s->ports); }

// The file that the unit makes for a port, and so may remove or give away. Special files and USB
// functions exist without the unit and message queues have mq_unlink, so these give null, which
// callers test for.
static const char *file_of(const SocketPort *p) {
    return p->type == SOCKET_FIFO     ? p->path
           : p->type == SOCKET_SOCKET ? socket_address_get_path(&p->address)
                                      : nullptr;
}

// ---- Files that aren't sockets ----

// What was there before us has to be what we would have made.
static int verify_owned(bool is_right_kind, const struct stat &status, mode_t mode) {
    // The match is exact: a FIFO found with 0600 where 0644 is due gives -EEXIST. Owner and group
    // must be the manager's own, which is why socket_close_fds takes a FIFO back from its
    // configured user.
    return is_right_kind && (status.st_mode & 0777) == mode && status.st_uid == getuid() &&
                   status.st_gid == getgid()
               ? 0
               : -EEXIST;
}

static int open_special(const char *path, bool writable) {
    OwnedFd place;
    const ChaseFlags use = CHASE_TO_READ | flag_if(writable, CHASE_TO_WRITE);
    TRY(chase(path, nullptr, use | CHASE_NOFOLLOW_FINAL, nullptr, Out(place)));
    // Without O_NOCTTY a terminal could become the manager's controlling terminal, and without
    // O_NONBLOCK a silent device could hold up the whole manager.
    OwnedFd fd(fd_reopen(place.get(), (writable ? O_RDWR : O_RDONLY) | O_CLOEXEC | O_NOCTTY | O_NONBLOCK));
    struct stat status;
    if (!fd || fstat(fd.get(), &status) < 0)
        return -errno;
    return S_ISREG(status.st_mode) || S_ISCHR(status.st_mode) ? fd.release() : -EEXIST;
}

static int open_fifo(const char *path, mode_t directory_mode, mode_t socket_mode) {
    OwnedString name;
    const OwnedFd folder(TRY(make_parent_among_others(path, directory_mode, Out(name))));
    // The prepared label holds for what this process creates until it is cleared, so the OnExit
    // below has to cover the early returns too.
    TRY(mac_selinux_create_file_prepare_at(AT_FDCWD, path, S_IFIFO));
    const OnExit clear([] { mac_selinux_create_file_clear(); });
    // Also what the process denies anyway stays denied.
    const mode_t old_mask = umask(~socket_mode & 0777);
    // The mask can only be read by setting it, hence two calls: the first fetches the old one, the
    // second joins both. With socket_mode 0666 and an old mask of 0022 the mask becomes 0133 and
    // the FIFO gets 0644, which is also what verify_owned expects from 0666 & ~0022.
    umask(old_mask | (~socket_mode & 0777));
    // The error is taken before umask is called again. -EEXIST is let through, as a FIFO from an
    // earlier run can be used if it passes verify_owned.
    const int made = mkfifoat(folder.get(), name.get(), socket_mode) < 0 ? -errno : 0;
    umask(old_mask);
    if (made < 0 && made != -EEXIST)
        return made;
    // Opened for both directions, a Linux FIFO needs no peer and shows no end of file when the
    // last writer leaves, which would otherwise keep waking the manager.
    OwnedFd fd(openat(folder.get(), name.get(), O_RDWR | O_CLOEXEC | O_NOCTTY | O_NONBLOCK | O_NOFOLLOW));
    struct stat status;
    if (!fd || fstat(fd.get(), &status) < 0)
        return -errno;
    TRY(verify_owned(S_ISFIFO(status.st_mode), status, socket_mode & ~old_mask));
    return fd.release();
}

// Opens or creates the queue, handling the umask as open_fifo does. The two sizes count as a pair:
// with max_messages 10 and message_size 0 no attributes are passed and the system's defaults hold.
// A queue that exists keeps its own sizes.
static int open_queue(const char *path, mode_t mode, int64_t max_messages, int64_t message_size) {
    mq_attr attributes = {};
    attributes.mq_flags = O_NONBLOCK;
    attributes.mq_maxmsg = max_messages;
    attributes.mq_msgsize = message_size;
    const mode_t old_mask = umask(~mode & 0777);
    umask(old_mask | (~mode & 0777));
    OwnedFd fd(mq_open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_CREAT, mode,
                       max_messages > 0 && message_size > 0 ? &attributes : nullptr));
    const int error = errno;
    umask(old_mask);
    if (!fd)
        return -error;
    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return -errno;
    TRY(verify_owned(true, status, mode & ~old_mask));
    return fd.release();
}

// ---- USB functions: one descriptor that describes the function, and one for each of its endpoints ----

static int open_endpoint(const char *path) {
    OwnedFd fd(open(path, O_RDWR | O_CLOEXEC | O_NOCTTY | O_NONBLOCK | O_NOFOLLOW));
    struct stat status;
    if (!fd || fstat(fd.get(), &status) < 0)
        return -errno;
    return S_ISREG(status.st_mode) ? fd.release() : -EEXIST;
}

// Descriptors go to ep0 before strings, the order FunctionFS expects. A missing service, or one
// that lacks either file, gives -EINVAL before anything is written.
static int describe_function(Socket *s, int fd) {
    const Service *service = s->service.target ? as<Service>(s->service.target) : nullptr;
    if (!service || !service->usb_function_descriptors || !service->usb_function_strings)
        return -EINVAL;
    TRY(copy_file_fd(service->usb_function_descriptors, fd, CopyFlags()));
    return copy_file_fd(service->usb_function_strings, fd, CopyFlags());
}

static int open_endpoints(SocketPort *p) {
    dirent **entries;
    const int n = scandir(
        p->path, &entries,
        [](const dirent *d) -> int { return *d->d_name != '.' && !streq(d->d_name, "ep0"); }, alphasort);
    if (n < 0)
        return -errno;
    OnExit release([&] {
        for (int i = 0; i < n; i++)
            free(entries[i]);
        free(entries);
    });
    // One element more than needed, because calloc may return null for zero elements, and an empty
    // directory would then pass for a lack of memory.
    p->auxiliary_fds = static_cast<int *>(calloc(static_cast<size_t>(n) + 1, sizeof(int)));
    if (!p->auxiliary_fds)
        return -ENOMEM;
    for (int i = 0; i < n; i++) {
        const OwnedString path = TRY_NEW(OwnedString(path_join(p->path, entries[i]->d_name)));
        p->auxiliary_fds[i] = TRY(open_endpoint(path_simplify(path.get())));
        // Counted one by one: if the third endpoint fails, the count is 2, and socket_close_fds
        // closes just the two that were opened.
        p->n_auxiliary_fds++;
    }
    return 0;
}

// The endpoint files appear once ep0 has received descriptors and strings, so open_endpoints has
// to come last. p->fd is set first, so that socket_close_fds can close it if a later step fails.
static int open_usb_function(Socket *s, SocketPort *p) {
    const OwnedString path = TRY_NEW(OwnedString(path_join(p->path, "ep0")));
    p->fd = TRY(open_endpoint(path.get()));
    TRY(describe_function(s, p->fd));
    return open_endpoints(p);
}

// ---- Sockets ----

// The label that the service's program will have.
static int determine_label(Socket *s, OwnedLabel &ret) {
    Unit *u;
    const int r = socket_load_service_unit(s, -EBADF, &u);
    if (r == -ENODATA)
        return 0;
    TRY(r);
    const Service *service = as<Service>(u);
    if (service->exec_context.selinux_context) {
        ret.reset(TRY_NEW(strdup(service->exec_context.selinux_context)));
        return 0;
    }
    const ExecCommand *start = service->exec_command[SERVICE_EXEC_START];
    OwnedString program;
    // The program is looked up below the service's root directory. Without a start command, or if
    // the file can't be found, the socket is made without a label instead of failing.
    if (!start || chase(start->path, service->exec_context.root_directory, CHASE_PREFIX_ROOT | CHASE_TO_LOOK,
                        Out(program), nullptr) < 0)
        return 0;
    const int k = mac_selinux_get_create_label_from_exe(program.get(), Out(ret));
    return k == -EPERM || k == -EOPNOTSUPP ? 0 : k;
}

static int listen_on(Socket *s, const SocketAddress *address, const char *label) {
    return socket_address_listen(address, SOCK_CLOEXEC | SOCK_NONBLOCK, static_cast<int>(s->backlog),
                                 s->bind_ipv6_only, s->bind_to_device, s->reuse_port, s->free_bind,
                                 s->transparent, s->directory_mode, s->socket_mode, label);
}

// What is set for the unit's group holds only for sockets that were made there. Without any of it they are
// made there all the same, if that works at once: a setting may come later.
enum class OwnGroup { No, IfPossible, Yes };

// A control group's nftables set or a network namespace demands the child for every address
// family. Otherwise a Unix socket gives No, as does an internet socket on a system without the BPF
// firewall. With it, BPF programs in the unit's mask give Yes and their absence IfPossible. An
// error from the support check is passed up.
static int needs_own_group(Socket *s, const SocketAddress *address, OwnGroup &ret) {
    const NFTSetContext &sets = s->cgroup_context.nft_set_context;
    const bool has_set = std::any_of(sets.sets, sets.sets + sets.n_sets,
                                     [](const NFTSet &set) { return set.source == NFT_SET_SOURCE_CGROUP; });
    const bool has_programs = unit_get_own_mask(&s->meta) & CGROUP_MASK_BPF;
    if (has_set || exec_needs_network_namespace(&s->exec_context))
        ret = OwnGroup::Yes;
    else if (!IN_SET(address->sockaddr.sa.sa_family, AF_INET, AF_INET6) || TRY(bpf_firewall_supported()) == 0)
        ret = OwnGroup::No;
    else
        ret = has_programs ? OwnGroup::Yes : OwnGroup::IfPossible;
    return 0;
}

static int take_namespace(Socket *s, const int storage[2], const char *path, unsigned long flag,
                          const char *kind) {
    if (!path || storage[0] < 0)
        return 0;
    const int r = open_shareable_ns_path(storage, path, flag);
    return r < 0 ? log_unit_error_errno(&s->meta, r, "Failed to open %s namespace path %s: %m", kind, path)
                 : 0;
}

// Runs in the child, so the manager stays in its own namespace. Where the kernel has no support, a
// merely private network is dropped with a warning, but a configured path ends the child, as it
// would otherwise listen in the wrong network.
static void enter_network_namespace(Socket *s, const ExecSharedRuntime *shared) {
    Unit *u = &s->meta;
    if (!exec_needs_network_namespace(&s->exec_context) || !shared || shared->netns_storage_socket[0] < 0)
        return;
    if (ns_type_supported(NAMESPACE_NET)) {
        const int r = setup_shareable_ns(shared->netns_storage_socket, CLONE_NEWNET);
        if (r >= 0)
            return;
        log_unit_error_errno(u, r, "Failed to join network namespace: %m");
    } else if (!s->exec_context.network_namespace_path) {
        log_unit_warning(u, "PrivateNetwork=yes is configured, but the kernel does not support network "
                            "namespaces, ignoring.");
        return;
    } else
        log_unit_error(u, "Network namespace path configured but network namespaces not supported.");
    _exit(EXIT_NETWORK);
}

struct AddressText {
    OwnedString text;
    explicit AddressText(const SocketAddress *address) { (void) socket_address_print(address, Out(text)); }
    const char *get() const { return or_none(text.get()); }
};

// Leaves by _exit on each path, since the child is a copy of the manager and must not return into
// its code. The namespace is entered first because a socket belongs to the one it was created in.
[[noreturn]] static void listen_for_parent(Socket *s, const SocketAddress *address, const char *label,
                                           int channel) {
    Unit *u = &s->meta;
    enter_network_namespace(s, s->exec_runtime ? s->exec_runtime->shared : nullptr);
    const int fd = listen_on(s, address, label);
    if (fd < 0) {
        log_unit_error_errno(u, fd, "Failed to create listening socket (%s): %m", AddressText(address).get());
        _exit(EXIT_FAILURE);
    }
    const int r = send_one_fd(channel, fd, 0);
    if (r < 0)
        log_unit_error_errno(u, r, "Failed to send listening socket (%s) to parent: %m",
                             AddressText(address).get());
    _exit(r < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
}

// Has to run before the fork: the child sees s->exec_runtime through its copy of the memory, while
// a runtime set up in the child would be unknown to the manager.
static int prepare_namespaces(Socket *s) {
    const int r = unit_setup_exec_runtime(&s->meta);
    if (r < 0)
        return log_unit_error_errno(&s->meta, r, "Failed acquire runtime: %m");
    const ExecSharedRuntime *shared = s->exec_runtime ? s->exec_runtime->shared : nullptr;
    if (!shared)
        return 0;
    TRY(take_namespace(s, shared->netns_storage_socket, s->exec_context.network_namespace_path, CLONE_NEWNET,
                       "network"));
    return take_namespace(s, shared->ipcns_storage_socket, s->exec_context.ipc_namespace_path, CLONE_NEWIPC,
                          "IPC");
}

static int listen_in_own_group(Socket *s, const SocketAddress *address, const char *label) {
    Unit *u = &s->meta;
    TRY(prepare_namespaces(s));
    OwnedFdPair channel;
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, channel.fds) < 0)
        return log_unit_error_errno(u, errno, "Failed to create communication channel: %m");
    OwnedPidRef child;
    int r = unit_fork_helper_process(u, "(cv-listen)", &child);
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to fork off listener stub process: %m");
    if (r == 0)
        listen_for_parent(s, address, label, channel[1]);
    // Once the manager's copy of the child's end is closed, a child that dies without sending
    // shows as a hangup, and the wait ends at once instead of after a second.
    channel.close(1);
    // The group may be frozen, or others have used up its share of the processors. So nobody waits for the
    // child's end either, which is collected as any other.
    const int ready = fd_wait_for_event(channel[0], POLLIN, PATIENCE);
    const int fd = ready > 0 ? receive_one_fd(channel[0], 0) : ready < 0 ? ready : -ETIMEDOUT;
    // Sent after success too, when the child has nothing left but to exit. After a timeout it
    // stops a child that might still bind the address the manager tries next.
    sigkill_nowait(child.pid);
    return fd < 0 ? log_unit_error_errno(u, fd, "Failed to receive listening socket (%s): %m",
                                         AddressText(address).get())
                  : fd;
}

static int open_socket(Socket *s, SocketPort *p, const char *label) {
    SocketAddress *address = &p->address;
    if (IN_SET(address->type, SOCK_STREAM, SOCK_SEQPACKET) && s->socket_protocol == IPPROTO_SCTP)
        address->protocol = IPPROTO_SCTP;
    else if (address->type == SOCK_DGRAM && s->socket_protocol == IPPROTO_UDPLITE)
        address->protocol = IPPROTO_UDPLITE;
    OwnGroup own;
    TRY(needs_own_group(s, address, own));
    if (own != OwnGroup::No) {
        const int fd = listen_in_own_group(s, address, label);
        // The manager makes the socket itself only after a timeout with IfPossible. With Yes that
        // would put it outside the unit's group or namespace, where the settings that asked for
        // the child don't reach it.
        if (fd != -ETIMEDOUT || own == OwnGroup::Yes)
            return fd;
    }
    const int fd = listen_on(s, address, label);
    return fd < 0 ? log_unit_error_errno(&s->meta, fd, "Failed to create listening socket (%s): %m",
                                         AddressText(address).get())
                  : fd;
}

// ---- All ports ----

static int make_symlink(const Socket *s, const char *target, const char *path) {
    OwnedString name;
    const OwnedFd folder(TRY(make_parent_among_others(path, s->directory_mode, Out(name))));
    const OwnedString place = TRY_NEW(path_join(ProcFdPath(folder.get()), name.get()));
    const int r = symlink_idempotent(target, place.get(), false);
    // Something else under that name is replaced once, and only if the unit removes its files on
    // stop. Otherwise -EEXIST goes back to make_symlinks, which warns and carries on.
    return r == -EEXIST && s->remove_on_stop && unlinkat(folder.get(), name.get(), 0) >= 0
               ? symlink_idempotent(target, place.get(), false)
               : r;
}

// Runs again for each socket or FIFO that is opened, which is why the links are made idempotently.
// A failure costs the link, not the port.
static void make_symlinks(Socket *s) {
    const char *target = socket_find_symlink_target(s);
    if (!target)
        return;
    for (const char *path : each_string(const_cast<strv_view>(s->symlinks))) {
        const int r = make_symlink(s, target, path);
        if (r < 0)
            log_unit_warning_errno(&s->meta, r, "Failed to create symlink %s %s %s, ignoring: %m", target,
                                   special_glyph(GLYPH_RIGHT), path);
    }
}

static int open_port(Socket *s, SocketPort *p, const char *label) {
    Unit *u = &s->meta;
    int fd;
    switch (p->type) {
    case SOCKET_SOCKET:
        p->fd = TRY(open_socket(s, p, label));
        socket_apply_socket_options(s, p, p->fd);
        make_symlinks(s);
        return 0;
    case SOCKET_SPECIAL:
        fd = open_special(p->path, s->writable);
        if (fd < 0)
            return log_unit_error_errno(u, fd, "Failed to open special file %s: %m", p->path);
        break;
    case SOCKET_FIFO:
        fd = open_fifo(p->path, s->directory_mode, s->socket_mode);
        if (fd < 0)
            return log_unit_error_errno(u, fd, "Failed to open FIFO %s: %m", p->path);
        p->fd = fd;
        socket_apply_fifo_options(s, fd);
        make_symlinks(s);
        return 0;
    case SOCKET_MESSAGE_QUEUE:
        fd = open_queue(p->path, s->socket_mode, s->mq_maxmsg, s->mq_msgsize);
        if (fd < 0)
            return log_unit_error_errno(u, fd, "Failed to open message queue %s: %m", p->path);
        break;
    default:
        return open_usb_function(s, p);
    }
    p->fd = fd;
    return 0;
}

int socket_open_fds(Socket *s) {
    OwnedLabel label;
    bool know_label = false;
    // Armed before the loop, so a failure at the third port closes the first two again, along with
    // ports that were already open on entry.
    OnExit close_all([&] { socket_close_fds(s); });
    for (SocketPort *p : ports_of(s)) {
        if (p->fd >= 0) // from the manager before this one
            continue;
        if (p->type == SOCKET_SOCKET && !know_label) {
            const int r = determine_label(s, label);
            if (r < 0)
                return log_unit_error_errno(&s->meta, r, "Failed to determine SELinux label: %m");
            know_label = true;
        }
        TRY(open_port(s, p, label.get()));
    }
    close_all.dismiss();
    return 0;
}

static void remove_name(const char *path) {
    (void) chase_and_unlink(path, nullptr, CHASE_TO_WRITE, 0, nullptr);
}

static void remove_file(const SocketPort *p) {
    if (p->type == SOCKET_MESSAGE_QUEUE)
        (void) mq_unlink(p->path);
    else if (const char *path = file_of(p))
        remove_name(path);
}

// Connections that nobody has taken end with the port, and so do descriptors that wait in them. A port with a
// file is free for the next one at once.
static int close_port(const SocketPort *p) {
    // Closing a Unix socket in the background spares the manager from waiting for what hangs in
    // its queue. A TCP port is closed before this returns, or the next bind could find its address
    // in use.
    return p->type == SOCKET_SOCKET && file_of(p) ? asynchronous_close(p->fd) : safe_close(p->fd);
}

void socket_close_fds(Socket *s) {
    for (SocketPort *p : ports_of(s)) {
        // Remembered because p->fd is overwritten below. A port that was not open keeps its file,
        // which may not be the unit's own.
        const bool was_open = p->fd >= 0;
        p->event_source = cv_event_source_disable_unref(p->event_source);
        // The next start takes it only from the manager itself.
        if (was_open && p->type == SOCKET_FIFO && fchown(p->fd, getuid(), getgid()) < 0)
            log_unit_warning_errno(&s->meta, errno, "Failed to take FIFO %s back, ignoring: %m", p->path);
        p->fd = close_port(p);
        close_many_and_free(p->auxiliary_fds, p->n_auxiliary_fds);
        p->auxiliary_fds = nullptr;
        p->n_auxiliary_fds = 0;
        if (was_open && s->remove_on_stop)
            remove_file(p);
    }
    if (s->remove_on_stop)
        for (const char *path : each_string(const_cast<strv_view>(s->symlinks)))
            remove_name(path);
}

// ---- Traffic ----

// A connection that its service leaves waiting is to pause the port, before the trigger limit ends the
// socket. That one counts for all ports, so they share.
static unsigned poll_burst(Socket *s) {
    // A limit of 10 over three open ports gives 3 for each. A limit of 2 over five gives 0, which
    // max lifts to 1 so that a port can still wake. n_open is at least 1, as watch is called for
    // an open port.
    unsigned n_open = 0;
    for (SocketPort *p : ports_of(s))
        n_open += p->fd >= 0;
    return s->poll_limit_burst == 0 ? 0 : std::max(s->poll_limit_burst / n_open, 1u);
}

static int watch(Socket *s, SocketPort *p) {
    if (p->event_source)
        return cv_event_source_set_enabled(p->event_source, CV_EVENT_ON);
    TRY(add_event_source(EventOrder::Connections, "socket-port-io", &p->event_source, cv_event_add_io,
                         s->meta.manager->event, p->fd, EPOLLIN, socket_dispatch_io, p));
    // Only now, as this also forgets what was counted, and the socket listens again after each run of its
    // service.
    const int r = cv_event_source_set_ratelimit(p->event_source, s->poll_limit_interval, poll_burst(s));
    if (r < 0)
        log_unit_debug_errno(&s->meta, r, "Failed to set poll limit on I/O event source, ignoring: %m");
    return 0;
}

int socket_watch_fds(Socket *s) {
    for (SocketPort *p : ports_of(s)) {
        const int r = p->fd < 0 ? 0 : watch(s, p);
        if (r < 0) {
            log_unit_warning_errno(&s->meta, r, "Failed to watch listening fds: %m");
            socket_unwatch_fds(s);
            return r;
        }
    }
    return 0;
}

// Sources are disabled but kept, and descriptors stay open, so clients can still queue up in the
// kernel until watch enables the port again. socket_close_fds is what frees the sources.
void socket_unwatch_fds(Socket *s) {
    for (const SocketPort *p : ports_of(s)) {
        const int r =
            p->fd >= 0 && p->event_source ? cv_event_source_set_enabled(p->event_source, CV_EVENT_OFF) : 0;
        if (r < 0)
            log_unit_debug_errno(&s->meta, r, "Failed to disable event source: %m");
    }
}

// Anybody may have sent descriptors along.
static void flush_datagrams(int fd) {
    int *none;
    size_t n;
    // The zero timeout ends the loop once nothing waits. The 1024 rounds end it when a sender
    // keeps pace with the manager.
    for (int i = 0; i < 1024 && fd_wait_for_event(fd, POLLIN, 0) > 0; i++)
        (void) receive_descriptors(fd, DROP_DESCRIPTORS, &none, &n);
}

void socket_flush_ports(Socket *s) {
    for (const SocketPort *p : ports_of(s)) {
        if (p->fd < 0)
            continue;
        // Settles ports that accept connections. Where it fails, as on a FIFO or a datagram
        // socket, the waiting data is read away instead.
        if (flush_accept(p->fd) >= 0)
            continue;
        if (p->type == SOCKET_SOCKET && p->address.sockaddr.sa.sa_family == AF_UNIX)
            flush_datagrams(p->fd);
        else
            (void) flush_fd(p->fd);
    }
}

// ---- Ownership ----

// Who owns the folder may have put something else in the place of what was made there.
static int chown_file(const char *path, uid_t uid, gid_t gid) {
    OwnedFd fd;
    TRY(chase(path, nullptr, CHASE_TO_WRITE | CHASE_NOFOLLOW_FINAL, nullptr, Out(fd)));
    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return -errno;
    // Type and owner are handled through one descriptor, so the inode that was tested is the one
    // that changes hands, whatever the name points to by then.
    if (!S_ISSOCK(status.st_mode) && !S_ISFIFO(status.st_mode))
        return -EEXIST;
    return fchownat(fd.get(), "", uid, gid, AT_EMPTY_PATH) < 0 ? -errno : 0;
}

[[noreturn]] static void chown_files(Socket *s) {
    Unit *u = &s->meta;
    uid_t uid = UID_INVALID;
    gid_t gid = GID_INVALID;
    const char *user = s->user, *group = s->group;
    int r = is_empty(user) ? 0 : get_user_creds(&user, &uid, &gid, nullptr, nullptr, UserCredsFlags());
    if (r < 0) {
        log_unit_error_errno(u, r, "Failed to resolve user %s: %m", user);
        _exit(EXIT_USER);
    }
    // Has to follow the user lookup, which fills gid as well: a user without a configured group
    // brings the group of its account, and a configured group overwrites that.
    r = is_empty(group) ? 0 : get_group_creds(&group, &gid, UserCredsFlags());
    if (r < 0) {
        log_unit_error_errno(u, r, "Failed to resolve group %s: %m", group);
        _exit(EXIT_GROUP);
    }
    for (const SocketPort *p : ports_of(s))
        if (const char *path = file_of(p)) {
            r = chown_file(path, uid, gid);
            if (r < 0) {
                log_unit_error_errno(u, r, "Failed to chown(): %m");
                _exit(EXIT_CHOWN);
            }
        }
    _exit(EXIT_SUCCESS);
}

// The timer is armed before the fork, so a name lookup that hangs is bounded by timeout_usec. The
// child ends inside chown_files, while the manager goes on at once and hears of the result through
// the watched process. On success the caller owns ret_pid.
int socket_chown(Socket *s, PidRef *ret_pid) {
    Unit *u = &s->meta;
    TRY(unit_arm_timer(u, &s->timer_event_source, true, s->timeout_usec, socket_dispatch_timer));
    // Looking up names may need a service of ours.
    OwnedPidRef pid;
    if (TRY(unit_fork_helper_process(u, "(cv-chown)", &pid)) == 0)
        chown_files(s);
    TRY(unit_watch_pidref(u, &pid, true));
    *ret_pid = pid.release();
    return 0;
}
