/*
 * Receives the datagrams that processes send to the manager and passes their lines on to the units
 * concerned. manager_setup_notify() opens the socket and hangs it into the event loop, which then
 * calls manager_dispatch_notify_fd() for one message at a time. That looks at the message without
 * removing it, decides what becomes of its descriptors, takes it off and delivers it.
 * manager_has_heard_all_of() runs the same handler in a loop once a process has ended. Looking and
 * taking are two system calls, so nothing else may read from this socket in between.
 */
#include "core/manager/notify-socket.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/background-work.h"
#include "basic/process/descriptor-receiver.h"
#include "basic/text/display-text.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "basic/time/time-values.h"
#include "core/manager/event-order.h"
#include "core/manager/foreign-lines.h"
#include "core/manager/process-units.h"
#include "core/unit-types/service-steps.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/labels/labelled-files.h"
#include "shared/labels/selinux-labels.h"

#include <algorithm>
#include <poll.h>
#include <string.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

// The result of asking for this much is ignored: with a smaller buffer the socket still works.
static constexpr size_t RECEIVE_BUFFER_SIZE = 8 * 1024 * 1024;
// The longest text that counts: 4096 bytes are accepted, 4097 are refused as a whole and not cut.
static constexpr size_t MESSAGE_MAX = 4096;
// Heard so early, a service that never stops talking would keep the manager from everything else.
static constexpr usec_t TURN = 100 * USEC_PER_MSEC, SHARE = 30 * USEC_PER_MSEC;
// Bounds the reading for one ended process, so that it comes to an end even if others keep
// sending.
static constexpr unsigned WAITING_MAX = 512; // that the kernel keeps for a socket, as usually configured
// Holds for a single call of manager_has_heard_all_of(), not for all calls about one process
// together.
static constexpr usec_t PATIENCE = 10 * USEC_PER_MSEC;

// ---- The socket ----

static int open_socket(Manager *m) {
    // The path and the event source belong to an earlier socket, so both go before there is a new
    // one.
    free(m->notify_socket);
    m->notify_socket = nullptr;
    m->notify_event_source = cv_event_source_disable_unref(m->notify_event_source);

    OwnedFd fd(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!fd)
        return log_error_errno(errno, "Failed to allocate notification socket: %m");
    (void) fd_set_rcvbuf(fd.get(), RECEIVE_BUFFER_SIZE, true);

    // The member owns the path from here on and the local variable merely borrows it, so the path
    // must not be freed when a later step fails.
    const char *path = m->notify_socket =
        path_join(m->prefix[EXEC_DIRECTORY_RUNTIME], "corvane/notify").release();
    if (!path)
        return log_oom();
    sockaddr_un address;
    const int length = sockaddr_un_set_path(&address, path);
    if (length < 0)
        return log_error_errno(length, "Notify socket '%s' not valid for AF_UNIX socket address, refusing.",
                               path);
    (void) mkdirat_parents_label(AT_FDCWD, path, 0755);
    (void) sockaddr_un_unlink(&address);
    // bind() creates the socket file: it fails when the directory is missing or the name is taken,
    // hence the two steps before it.
    const int r = mac_selinux_bind(fd.get(), reinterpret_cast<const sockaddr *>(&address),
                                   static_cast<socklen_t>(length));
    if (r < 0)
        return log_error_errno(r, "bind(%s) failed: %m", path);
    // Makes the kernel attach the sender's credentials to each message. Without them
    // look_at_next() would reject everything.
    const int on = 1;
    if (setsockopt(fd.get(), SOL_SOCKET, SO_PASSCRED, &on, sizeof on) < 0)
        return log_error_errno(errno, "SO_PASSCRED failed: %m");

    // Set last: after a failure the descriptor is closed and notify_fd stays negative, so the next
    // manager_setup_notify() starts afresh.
    m->notify_fd = fd.release();
    log_debug("Using notification socket %s", path);
    return 0;
}

// Adds just what is missing, so it can be called again, be it with an open socket that has no
// event source yet or with both in place.
int manager_setup_notify(Manager *m) {
    if (MANAGER_IS_TEST_RUN(m))
        return 0;
    if (m->notify_fd < 0)
        TRY(open_socket(m));
    if (m->notify_event_source)
        return 0;

    // Held locally until its time is limited as well. If that fails the source is dropped, and the
    // manager never keeps one without a limit.
    OwnedEventSource source;
    int r = add_event_source(EventOrder::Notifications, "manager-notify", Out(source), cv_event_add_io,
                             m->event, m->notify_fd, EPOLLIN, manager_dispatch_notify_fd, m);
    if (r < 0)
        return log_error_errno(r, "Failed to allocate notify event source: %m");
    r = cv_event_source_set_time_share(source.get(), TURN, SHARE);
    if (r < 0)
        return log_error_errno(r, "Failed to limit the time for notifications: %m");
    m->notify_event_source = source.release();
    return 0;
}

// ---- Messages ----

#define warn_of_sender(...) log_full(level_of_foreign_line(LOG_WARNING), __VA_ARGS__)

static void log_unheard(const Unit *u, char *const *tags) {
    // Spares the joining and escaping below when nobody would see the line.
    if (log_max_level < LOG_DEBUG)
        return;
    const OwnedString text = strv_join(const_cast<strv_view>(tags), ", ");
    // Shortened before it is escaped, so that no escape sequence is cut in two. If memory runs out
    // at any step, "(null)" is logged.
    const OwnedString shortened(text ? ellipsize(text.get(), 20, 90) : nullptr);
    const OwnedString escaped(shortened ? cescape(shortened.get()) : nullptr);
    log_unit_debug(u, "Got notification message \"%s\", ignoring.", escaped ? escaped.get() : "(null)");
}

void manager_invoke_notify_message(Manager *m, Unit *u, const ucred *sender, char *const *tags, FDSet *fds) {
    // ProcessUnits may name a unit twice, say by its control group and as a watcher. At generation
    // 7 the first call stores 7 in the unit, and the second one finds it there and returns.
    if (u->notify_generation == m->notify_generation)
        return;
    u->notify_generation = m->notify_generation;
    if (const auto tell = UNIT_VTABLE(u)->notify_message)
        tell(u, sender, tags, fds);
    else
        log_unheard(u, tags);
}

// The sender waits until its descriptor is closed: by then all that it said before has been heard.
static bool is_barrier(strv_view tags, unsigned n_fds, pid_t sender) {
    if (!strv_contains(tags, "BARRIER=1"))
        return false;
    // A malformed barrier is still a barrier: with "BARRIER=1" and "READY=1" in one message there
    // are two tags, and no unit hears of either.
    if (strv_length(tags) != 1)
        warn_of_sender("Extra notification messages sent with BARRIER=1, ignoring everything.");
    else if (n_fds != 1)
        warn_of_sender("Got incorrect number of fds with BARRIER=1, closing them.");
    log_debug("Received barrier notification message from PID %i.", sender);
    return true;
}

static void deliver(Manager *m, const ucred &sender, strv tags, FDSet *fds) {
    // Must come before the units are called, or those that heard the previous message would take
    // this one for a repetition.
    m->notify_generation++;
    bool heard = false;
    ProcessUnits(m, sender.pid).each([&](Unit *u) {
        manager_invoke_notify_message(m, u, &sender, tags, fds);
        heard = true;
    });
    if (!heard)
        warn_of_sender("Cannot find unit for notify message of PID %i, ignoring.", sender.pid);
}

// ---- Descriptors ----

static DescriptorUse use_of_descriptors(Manager *m, const ucred &sender, strv_view tags) {
    // A barrier needs the number of descriptors, not the descriptors. With FDSTORE=1 they are
    // taken if at least one unit of the sender keeps them, and that choice overrides the one made
    // here.
    DescriptorUse use = strv_contains(tags, "BARRIER=1") ? COUNT_DESCRIPTORS : DROP_DESCRIPTORS;
    if (strv_contains(tags, "FDSTORE=1"))
        ProcessUnits(m, sender.pid).each([&](Unit *u) {
            if (service_keeps_descriptors_of(u, sender.pid))
                use = TAKE_DESCRIPTORS;
        });
    return use;
}

// Empties the set through close_received() first, so that fdset_free() finds nothing left to close
// itself.
static FDSet *close_left(FDSet *fds) {
    for (int fd; (fd = fdset_steal_first(fds)) >= 0;)
        close_received(&fd, 1);
    return fdset_free(fds);
}
using ReceivedDescriptors = Owned<FDSet, close_left>;

// Takes the message off, and returns how many came with it.
static int take_descriptors(int fd, DescriptorUse use, ReceivedDescriptors &ret) {
    OwnedBlock<int> fds;
    size_t n;
    // The two numbers can differ: came is what the message carried, or negative on failure, while
    // n says how many are in the array.
    const int came = receive_descriptors(fd, use, Out(fds), &n);
    // The block frees its memory but not the descriptors in it, so without a set to own them they
    // have to be closed here.
    if (n > 0 && fdset_new_array(Out(ret), fds.get(), n) < 0) {
        close_received(fds.get(), n);
        return log_oom();
    }
    return came;
}

// ---- Receiving ----

namespace {
struct Notification {
    // One byte more than is ever read into it, for the NUL that look_at_next() puts behind the
    // text.
    char text[MESSAGE_MAX + 1];
    ucred sender;
    const char *fault; // why it doesn't count
    bool has_descriptors;
};
} // namespace

// Leaves it where it is: anybody may have sent descriptors along, which must not come off with it.
static int look_at_next(int fd, Notification &ret) {
    iovec data = {ret.text, MESSAGE_MAX};
    // Room for the credentials alone. Descriptors don't fit, so the kernel opens none of them here
    // and sets MSG_CTRUNC, from which has_descriptors is derived.
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred))];
    msghdr message = {};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    // MSG_TRUNC makes the call return the real length: for 5000 bytes sent, n is 5000 although
    // 4096 were stored. That is how messages that are too long get noticed.
    const ssize_t n = recvmsg(fd, &message, MSG_PEEK | MSG_DONTWAIT | MSG_TRUNC);
    if (n < 0)
        return -errno;
    const size_t size = static_cast<size_t>(n);
    // The first fault found is the one reported. An empty message passes, and the test for size >
    // 1 keeps size - 1 from wrapping around at 0.
    if (!cmsg_find_and_copy_data(&message, SOL_SOCKET, SCM_CREDENTIALS, &ret.sender, sizeof ret.sender) ||
        ret.sender.pid <= 0)
        ret.fault = "Received notify message without valid credentials. Ignoring.";
    else if (size > MESSAGE_MAX)
        ret.fault = "Received notify message exceeded maximum size. Ignoring.";
    else if (size > 1 && memchr(ret.text, 0, size - 1)) // the last byte may be NUL
        ret.fault = "Received notify message with embedded NUL bytes. Ignoring.";
    else
        ret.fault = nullptr;
    ret.text[std::min(size, MESSAGE_MAX)] = 0;
    ret.has_descriptors = message.msg_flags & MSG_CTRUNC;
    return 0;
}

int manager_dispatch_notify_fd(cv_event_source *, int fd, uint32_t revents, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    check(fd == m->notify_fd);
    if (revents != EPOLLIN) {
        warn_of_sender("Got unexpected poll event for notify fd.");
        return 0;
    }

    Notification next;
    const int r = look_at_next(fd, next);
    // Nothing is waiting or a signal came in between; neither is an error, and the next wake-up
    // tries again.
    if (r == -EAGAIN || r == -EINTR)
        return 0;
    if (r < 0)
        return log_error_errno(r, "Failed to receive notification message: %m");
    OwnedStrings lines;
    // Treated as a fault instead of returning, so that the message still gets taken off below.
    if (!next.fault && strv_split_newlines_full(Out(lines), next.text, EXTRACT_RETAIN_ESCAPE) < 0)
        next.fault = "Out of memory.";

    const strv_view tags = const_cast<strv_view>(lines.get());
    ReceivedDescriptors fds;
    int n_fds = 0;
    // Both branches remove the message, faulty or not; otherwise the next wake-up would meet it
    // again. Reading zero bytes is enough, as the rest of a datagram is thrown away.
    if (next.has_descriptors)
        n_fds = take_descriptors(fd, next.fault ? DROP_DESCRIPTORS : use_of_descriptors(m, next.sender, tags),
                                 fds);
    else
        (void) recv(fd, nullptr, 0, MSG_DONTWAIT);
    if (next.fault)
        warn_of_sender("%s", next.fault);
    if (next.fault || n_fds < 0 || is_barrier(tags, static_cast<unsigned>(n_fds), next.sender.pid))
        return 0;
    // Has to be worked out before the delivery, during which units may take descriptors out of the
    // set. If 3 came and the set holds 2, one stayed out.
    const bool some_stay_out = static_cast<unsigned>(n_fds) > fdset_size(fds.get());
    deliver(m, next.sender, lines.get(), fds.get());
    if (some_stay_out || !fdset_isempty(fds.get()))
        warn_of_sender("Got extra auxiliary fds with notification message, closing them.");
    return 0;
}

bool manager_has_heard_all_of(Manager *m, pid_t ended) {
    // Another process starts with the full count, while the same one goes on where the last call
    // stopped: after 100 messages, at 412.
    if (m->notifications_before_end.pid != ended)
        m->notifications_before_end = {ended, WAITING_MAX};
    unsigned &left = m->notifications_before_end.count;
    const usec_t begin = now(CLOCK_MONOTONIC);
    // Polls without waiting and ends when the socket is empty or the count is used up. On false
    // the caller has to come back with the same process.
    for (; left > 0 && fd_wait_for_event(m->notify_fd, POLLIN, 0) > 0; left--) {
        if (now(CLOCK_MONOTONIC) - begin > PATIENCE)
            return false;
        (void) manager_dispatch_notify_fd(nullptr, m->notify_fd, EPOLLIN, m);
    }
    // Forgets the process, so that a later one with the same number gets the full count again.
    m->notifications_before_end = {};
    return true;
}
