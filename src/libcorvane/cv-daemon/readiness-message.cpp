/*
 * Sends state text, with optional file descriptors, to the socket named in NOTIFY_SOCKET. The
 * public calls funnel into cv_pid_notify_with_fds, which parses the address, opens a matching
 * socket, attaches descriptors and sender, and loops until the text is sent. Results are 1 for
 * sent, 0 for no destination and negative for an error, and the barrier and the descriptor store
 * helpers build on that. The environment is shared state: once a call has unset the variable,
 * later calls find no destination and return 0.
 */
#include "libcorvane/cv-daemon/readiness-message.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/process-identity.h"
#include "basic/text/text-edit.h"
#include "fundamental/error-classes.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"

#include <linux/vm_sockets.h>
#include <stdarg.h>
#include <unistd.h>

constexpr size_t SEND_BUFFER = 8 * 1024 * 1024;
constexpr unsigned HIGHEST_PRIVILEGED_PORT = 1023;

namespace {

// The descriptors and the sender that travel with a message. The sender comes last, so that it can be cut
// off.
class Attachments {
public:
    // The caller must keep n_fds within SCM_RIGHTS_MAX, since bytes_ is sized for exactly that
    // many plus one sender and nothing is checked here.
    Attachments(const int *fds, size_t n_fds, bool with_sender, pid_t pid) {
        struct cmsghdr *header = reinterpret_cast<struct cmsghdr *>(bytes_);
        if (n_fds > 0) {
            *header = {
                .cmsg_len = CMSG_LEN(n_fds * sizeof(int)), .cmsg_level = SOL_SOCKET, .cmsg_type = SCM_RIGHTS};
            memcpy(CMSG_DATA(header), fds, n_fds * sizeof(int));
            // CMSG_SPACE includes the padding that aligns the next header, while cmsg_len above
            // leaves it out. On 64-bit Linux one descriptor has length 20 but takes 24 bytes, so
            // the sender's header starts at offset 24.
            size_ = CMSG_SPACE(n_fds * sizeof(int));
        }
        if (with_sender) {
            header = reinterpret_cast<struct cmsghdr *>(bytes_ + size_);
            *header = {.cmsg_len = CMSG_LEN(sizeof(struct ucred)),
                       .cmsg_level = SOL_SOCKET,
                       .cmsg_type = SCM_CREDENTIALS};
            const struct ucred sender = {
                .pid = pid > 0 ? pid : getpid_cached(), .uid = getuid(), .gid = getgid()};
            memcpy(CMSG_DATA(header), &sender, sizeof(sender));
            size_ += CMSG_SPACE(sizeof(struct ucred));
            has_sender_ = true;
        }
    }
    // Leaves naming the sender to the kernel. False when it was left already.
    bool drop_sender() {
        if (!has_sender_)
            return false;
        // Cutting the size is enough because the sender is last: with one descriptor on 64-bit
        // Linux, 56 bytes become 24 and the descriptor stays attached.
        size_ -= CMSG_SPACE(sizeof(struct ucred));
        has_sender_ = false;
        return true;
    }
    void add_to(struct msghdr *message) {
        message->msg_control = size_ > 0 ? bytes_ : nullptr;
        message->msg_controllen = size_;
    }
    void clear() {
        size_ = 0;
        has_sender_ = false;
    }

private:
    alignas(struct cmsghdr) char bytes_[CMSG_SPACE(SCM_RIGHTS_MAX * sizeof(int)) +
                                        CMSG_SPACE(sizeof(struct ucred))] = {};
    size_t size_ = 0;
    bool has_sender_ = false;
};

int parse_destination(const char *text, SocketAddress *ret) {
    const int r = socket_address_parse_unix(ret, text);
    // Just -EPROTO passes the text on to the vsock parser. Success and other errors of the first
    // parser are final.
    if (r != -EPROTO)
        return r;
    TRY(socket_address_parse_vsock(ret, text));
    return ret->sockaddr.vm.svm_cid == VMADDR_CID_ANY ? -EINVAL : 0; // nobody in particular
}

// ENODEV counts as a refusal too, so that open_socket can go on to another type.
bool type_refused(int error) { return ERRNO_IS_NOT_SUPPORTED(error) || error == ENODEV; }

// Not every transport between machines has all types of sockets.
int open_socket(const SocketAddress &address, const char *destination, int *ret_type, OwnedFd *ret) {
    constexpr int fallbacks[] = {SOCK_SEQPACKET, SOCK_STREAM};
    int type = address.type ? address.type : SOCK_DGRAM;
    const int family = address.sockaddr.sa.sa_family;
    ret->reset(socket(family, type | SOCK_CLOEXEC, 0));
    if (address.type == 0 && family == AF_VSOCK)
        for (const int next : fallbacks) {
            // errno still belongs to the latest socket() call. ENODEV after the datagram attempt
            // leads on to SOCK_SEQPACKET, but ENODEV after that one ends the search before
            // SOCK_STREAM.
            if (*ret || !type_refused(errno) || (next == SOCK_STREAM && errno == ENODEV))
                break;
            type = next;
            ret->reset(socket(family, type | SOCK_CLOEXEC, 0));
        }
    if (!*ret)
        return log_debug_errno(-errno, "Failed to open %s notify socket to '%s': %m",
                               socket_address_type_to_string(type), destination);
    *ret_type = type;
    return 0;
}

// A low port shows the receiver that the sender is privileged. Others send without.
int bind_to_privileged_port(int fd) {
    struct sockaddr_vm local = {};
    local.svm_family = AF_VSOCK;
    local.svm_cid = VMADDR_CID_ANY;
    // Tries 1023, 1022 and so on down to 1, moving on while ports are taken. A refusal for lack of
    // privilege ends the loop with success and leaves the socket unbound.
    for (local.svm_port = HIGHEST_PRIVILEGED_PORT; local.svm_port > 0; local.svm_port--) {
        if (bind(fd, reinterpret_cast<const struct sockaddr *>(&local), sizeof(local)) >= 0 ||
            ERRNO_IS_PRIVILEGE(errno))
            return 0;
        if (errno != EADDRINUSE)
            return log_debug_errno(-errno, "Failed to bind socket to privileged port: %m");
    }
    return -EADDRINUSE;
}

// Returns 1 once the whole text is out, otherwise a negative error. Advances text as it goes, so
// the caller's iovec is used up on a stream.
int send_text(int fd, struct msghdr *message, struct iovec *text, int type, Attachments &attachments,
              const char *destination) {
    for (;;) {
        attachments.add_to(message);
        // Without MSG_NOSIGNAL, a receiver that has closed its end of a stream would raise
        // SIGPIPE, which kills the process by default.
        const ssize_t sent = sendmsg(fd, message, MSG_NOSIGNAL);
        if (sent < 0) {
            // EINTR is tested first, so an interruption keeps the sender. Another error drops it
            // and retries, for instance when the kernel refuses a foreign pid from an unprivileged
            // process. drop_sender succeeds once, so the next such error is final.
            if (errno == EINTR || attachments.drop_sender())
                continue;
            return log_debug_errno(-errno, "Failed to send notify message to '%s': %m", destination);
        }
        // Datagram and seqpacket sockets keep message boundaries, so the rest of a short send
        // could not be joined to it.
        if (type != SOCK_STREAM)
            return static_cast<size_t>(sent) == text->iov_len ? 1 : -EIO;
        // The attachments went with the first bytes; sending them again would give the receiver
        // duplicate descriptors. If 4 of the 9 bytes of "BARRIER=1" went out, the next round sends
        // "IER=1" alone.
        attachments.clear();
        text->iov_base = static_cast<char *>(text->iov_base) + sent;
        text->iov_len -= static_cast<size_t>(sent);
        if (text->iov_len == 0)
            return 1;
    }
}

} // namespace

static int pid_notify_with_fds_internal(pid_t pid, const char *state, const int *fds, unsigned n_fds) {
    if (!state || (n_fds > 0 && !fds))
        return -EINVAL;
    const char *destination = getenv("NOTIFY_SOCKET");
    // Running without a manager is no error. Arguments are checked before this, so wrong ones fail
    // even then.
    if (!destination)
        return 0;
    if (n_fds > SCM_RIGHTS_MAX) // the kernel takes no more at once
        return -E2BIG;

    SocketAddress address;
    TRY(parse_destination(destination, &address));
    OwnedFd fd;
    int type;
    TRY(open_socket(address, destination, &type, &fd));
    if (address.sockaddr.sa.sa_family == AF_VSOCK)
        TRY(bind_to_privileged_port(fd.get()));

    struct msghdr message = {};
    // A datagram socket stays unconnected and carries the address in each message, so address must
    // outlive the send. The other types connect first.
    if (type == SOCK_DGRAM) {
        message.msg_name = &address.sockaddr;
        message.msg_namelen = address.size;
    } else if (connect(fd.get(), &address.sockaddr.sa, address.size) < 0) {
        return log_debug_errno(-errno, "Failed to connect socket to '%s': %m", destination);
    }
    (void) fd_set_sndbuf(fd.get(), SEND_BUFFER, true);

    // sendmsg only reads the text, and send_text moves the pointer without writing through it, so
    // the cast leaves state untouched. The terminating null is not sent.
    struct iovec text = {.iov_base = const_cast<char *>(state), .iov_len = strlen(state)};
    message.msg_iov = &text;
    message.msg_iovlen = 1;
    const bool names_sender =
        (pid != 0 && pid != getpid_cached()) || getuid() != geteuid() || getgid() != getegid();
    Attachments attachments(fds, n_fds, names_sender, pid);
    return send_text(fd.get(), &message, &text, type, attachments, destination);
}

int cv_pid_notify_with_fds(pid_t pid, int unset_environment, const char *state, const int *fds,
                           unsigned n_fds) {
    const int r = pid_notify_with_fds_internal(pid, state, fds, n_fds);
    // Must come after the send, which still uses the string getenv returned. It runs after
    // failures too, and r keeps the result.
    if (unset_environment)
        check(unsetenv("NOTIFY_SOCKET") == 0);
    return r;
}

static int notify_formatted(pid_t pid, int unset_environment, const int *fds, size_t n_fds,
                            const char *format, va_list arguments) {
    // Checked before the narrowing cast below, which would turn 4294967297 descriptors into 1.
    if (n_fds > UINT32_MAX)
        return -E2BIG;
    OwnedString text;
    // After a failed vasprintf the pointer's value is undefined, so it is released rather than
    // freed.
    if (format && vasprintf(Out(text), format, arguments) < 0) {
        (void) text.release();
        return -ENOMEM;
    }
    return cv_pid_notify_with_fds(pid, unset_environment, text.get(), fds, static_cast<unsigned>(n_fds));
}

int cv_notify(int unset_environment, const char *state) {
    return cv_pid_notify_with_fds(0, unset_environment, state, nullptr, 0);
}

int cv_pid_notify(pid_t pid, int unset_environment, const char *state) {
    return cv_pid_notify_with_fds(pid, unset_environment, state, nullptr, 0);
}

int cv_notifyf(int unset_environment, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = notify_formatted(0, unset_environment, nullptr, 0, format, arguments);
    va_end(arguments);
    return r;
}

int cv_pid_notifyf(pid_t pid, int unset_environment, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = notify_formatted(pid, unset_environment, nullptr, 0, format, arguments);
    va_end(arguments);
    return r;
}

int cv_pid_notifyf_with_fds(pid_t pid, int unset_environment, const int *fds, size_t n_fds,
                            const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = notify_formatted(pid, unset_environment, fds, n_fds, format, arguments);
    va_end(arguments);
    return r;
}

// Sends the write end of a pipe and waits for the read end to hang up. O_CLOEXEC keeps programs
// executed meanwhile from inheriting the write end and holding up the barrier.
int cv_pid_notify_barrier(pid_t pid, int unset_environment, uint64_t timeout) {
    OwnedFdPair ends;
    if (pipe2(ends.fds, O_CLOEXEC) < 0)
        return -errno;
    const int r = cv_pid_notify_with_fds(pid, unset_environment, "BARRIER=1", &ends.fds[1], 1);
    // With 0 nobody received the write end, so there is nothing to wait for.
    if (r <= 0)
        return r;
    // The manager closes its copy when it comes to the message: then nobody holds the end any more.
    ends.close(1);
    // No events are requested because poll reports a hangup regardless. A wait that returns 0 ran
    // out of time.
    return TRY(fd_wait_for_event(ends[0], 0, timeout)) == 0 ? -ETIMEDOUT : 1;
}

int cv_notify_barrier(int unset_environment, uint64_t timeout) {
    return cv_pid_notify_barrier(0, unset_environment, timeout);
}

// The kernel gives the receiver its own duplicate, so fd stays open and remains the caller's to
// close.
int notify_push_fd(int fd, const char *name) {
    check(fd >= 0);
    check(name);
    const OwnedString state = TRY_NEW(strjoin("FDSTORE=1\nFDNAME=", name));
    return cv_pid_notify_with_fds(0, false, state.get(), &fd, 1);
}

// Formats a name and hands it on.
template <typename Use> static int with_formatted_name(const char *format, va_list arguments, Use use) {
    check(format);
    char *text;
    if (vasprintf(&text, format, arguments) < 0)
        return -ENOMEM;
    // The temporary owner lives until use returns, so use must not keep the pointer.
    return use(OwnedString(text).get());
}

int notify_push_fdf(int fd, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r =
        with_formatted_name(format, arguments, [&](const char *name) { return notify_push_fd(fd, name); });
    va_end(arguments);
    return r;
}

// Turns both 1 and 0 into 0, so a caller cannot tell a sent message from a missing destination.
int notify_remove_fd_warn(const char *name) {
    check(name);
    const int r = cv_notifyf(false, "FDSTOREREMOVE=1\nFDNAME=%s", name);
    if (r < 0)
        return log_warning_errno(r, "Failed to remove file descriptor \"%s\" from the store, ignoring: %m",
                                 name);
    return 0;
}

int notify_remove_fd_warnf(const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = with_formatted_name(format, arguments, notify_remove_fd_warn);
    va_end(arguments);
    return r == -ENOMEM ? log_oom() : r;
}

// The removal's result is dropped so that fd gets closed even if the message fails. A null name
// skips the message.
int close_and_notify_warn(int fd, const char *name) {
    if (name)
        (void) notify_remove_fd_warn(name);
    return safe_close(fd);
}
