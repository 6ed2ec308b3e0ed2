/*
 * Asks the nscd daemon over its Unix socket to drop its cached entries, with one connection for
 * each database. The socket doesn't block: nscd_flush_cache_one polls it and hands the events to a
 * Conversation, which sends the request piece by piece and collects the answer until it is done or
 * fails. One deadline, set in nscd_flush_cache, covers all databases together.
 */
#include "shared/users/name-cache.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/text/string-vector.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"

#include <poll.h>

constexpr usec_t PATIENCE = 5 * USEC_PER_SEC;
constexpr size_t DATABASE_NAME_MAX = 64;

namespace {

// The daemon's protocol, in the byte order of the machine.
struct Request {
    int32_t version = 2;
    int32_t type = 10; // forget everything
    // Counts the terminating zero too. For "group" it is 6, and size() gives 12 + 6 = 18 bytes;
    // the unused rest of name isn't sent.
    int32_t name_length;
    char name[DATABASE_NAME_MAX + 1];

    size_t size() const { return offsetof(Request, name) + static_cast<size_t>(name_length); }
};

// One question and its answer.
class Conversation {
public:
    // The name has to fit into the request, which nscd_flush_cache_one checks beforehand.
    // Descriptor and name are borrowed and have to outlive the object.
    Conversation(int fd, const char *database) : fd_(fd), database_(database) {
        request_.name_length = static_cast<int32_t>(strlen(database) + 1);
        memcpy(request_.name, database, static_cast<size_t>(request_.name_length));
    }

    // Does what the events allow. 1: done, 0: more has to come.
    int go_on(int events) {
        if (events & POLLOUT)
            TRY(send_more());
        return events & (POLLIN | POLLERR | POLLHUP) ? receive_more() : 0;
    }
    // Input is awaited even while sending, so that an early answer or a closed connection is
    // noticed.
    int awaited_events() const { return is_sent() ? POLLIN : POLLIN | POLLOUT; }

private:
    bool is_sent() const { return n_sent_ == request_.size(); }

    int send_more() {
        if (is_sent())
            return 0;
        // May take only a part, and the next call goes on from n_sent_. Without MSG_NOSIGNAL a
        // daemon that hangs up would kill the process with SIGPIPE.
        const ssize_t n = send(fd_, reinterpret_cast<const char *>(&request_) + n_sent_,
                               request_.size() - n_sent_, MSG_NOSIGNAL);
        if (n < 0)
            return errno == EAGAIN ? 0 : log_debug_errno(errno, "Failed to write to nscd socket: %m");
        n_sent_ += static_cast<size_t>(n);
        return 0;
    }

    int receive_more() {
        const ssize_t n =
            recv(fd_, reinterpret_cast<char *>(answer_) + n_received_, sizeof(answer_) - n_received_, 0);
        if (n < 0)
            return errno == EAGAIN ? 0 : log_debug_errno(errno, "Failed to read from nscd socket: %m");
        if (n == 0) { // it may close without an answer
            // Closing counts as success only after a whole request and without a byte of answer.
            // Two of the four bytes and then the end give EIO.
            if (n_received_ > 0 || !is_sent())
                return log_debug_errno(synthetic_errno(EIO), "nscd prematurely ended connection.");
            return 1;
        }
        n_received_ += static_cast<size_t>(n);
        if (n_received_ > sizeof(answer_[0]))
            return log_debug_errno(synthetic_errno(EIO), "Response from nscd longer than expected: %m");
        return n_received_ == sizeof(answer_[0]) && is_sent() ? result() : 0;
    }

    int result() const {
        if (answer_[0] < 0)
            return log_debug_errno(synthetic_errno(EBADMSG), "nscd sent us a negative error number: %i",
                                   answer_[0]);
        if (answer_[0] > 0)
            return log_debug_errno(answer_[0], "nscd return failure code on invalidating '%s'.", database_);
        return 1;
    }

    const int fd_;
    const char *const database_;
    Request request_;
    size_t n_sent_ = 0, n_received_ = 0;
    int32_t answer_[2]; // the second one shows an answer that is too long
};

} // namespace

static int nscd_flush_cache_one(const char *database, usec_t deadline) {
    // 64 characters still fit, as the array has one more byte for the zero.
    if (strlen(database) > DATABASE_NAME_MAX)
        return -EINVAL;
    const OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!fd)
        return log_debug_errno(errno, "Failed to allocate nscd socket: %m");

    int r = connect_unix_path(fd.get(), AT_FDCWD, "/run/nscd/socket");
    // On a Unix socket this means a full queue and not a connection under way, so polling wouldn't
    // help.
    if (r == -EAGAIN)
        return log_debug_errno(
            r, "nscd is overloaded (backlog limit reached) and refuses to take further connections: %m");
    if (r < 0 && r != -EINPROGRESS)
        return log_debug_errno(r, "Failed to connect to nscd socket: %m");

    Conversation conversation(fd.get(), database);
    // While the connection is still being made, the first round does nothing but wait. Otherwise
    // it tries to send and receive without polling first, as EAGAIN merely leads to another round.
    for (int events = r < 0 ? 0 : POLLIN | POLLOUT;;) {
        r = conversation.go_on(events);
        if (r != 0)
            return r;
        const usec_t n = now(CLOCK_MONOTONIC);
        // Also keeps the subtraction below from wrapping around, as times are unsigned. The check
        // comes after the attempt, so each database gets one try even when earlier ones used up
        // the time.
        if (n >= deadline)
            return -ETIMEDOUT;
        events = TRY(fd_wait_for_event(fd.get(), conversation.awaited_events(), deadline - n));
    }
}

int nscd_flush_cache(char **databases) {
    const usec_t deadline = usec_add(now(CLOCK_MONOTONIC), PATIENCE);
    int result = 0;
    for (const char *database : each_string(databases)) {
        const int r = nscd_flush_cache_one(database, deadline);
        if (r < 0 && result == 0)
            result = r;
    }
    return result;
}
