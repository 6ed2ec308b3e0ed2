// The dialogue at the beginning of a connection, in both roles. Who the client is, the kernel says; the
// dialogue only agrees on that and on whether descriptors may travel.
#include "basic/log/error-names.h"
#include "basic/net/socket-helpers.h"
#include "basic/text/binary-text.h"
#include "basic/text/unicode-text.h"
#include "basic/users/user-identity.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-bus/bus-socket.h"
#include "libcorvane/cv-daemon/socket-activation.h"

#include <algorithm>
#include <limits.h>

// The leading NUL is part of what is sent, because the server half demands a zero as the very
// first byte. EXTERNAL goes without a token, so the server answers DATA, and the DATA line that
// follows at once is the empty reply to that.
#define OPENING_EXTERNAL "\0AUTH EXTERNAL\r\nDATA\r\n"
// The token travels with the mechanism here, so no DATA comes back and the client counts one line
// less.
#define OPENING_ANONYMOUS "\0AUTH ANONYMOUS 616e6f6e796d6f7573\r\n"
#define NEGOTIATE "NEGOTIATE_UNIX_FD\r\n"
#define BEGIN "BEGIN\r\n"

// The length comes from the array type, since strlen() would stop at the NUL in front of the
// openings and give 0. Only the terminator is cut off.
template <size_t size> static iovec constant_text(const char (&text)[size]) {
    return {const_cast<char *>(text), size - 1};
}

// Pieces before auth_index are out already. Empty ones, such as an unused third piece, don't count
// as work.
bool bus_socket_auth_needs_write(cv_bus *bus) {
    for (unsigned i = bus->auth_index; i < ELEMENTSOF(bus->auth_iovec); ++i)
        if (bus->auth_iovec[i].iov_len > 0)
            return true;
    return false;
}

// A line of the other side without its end; the position moves behind it.
struct AuthLine {
    // Points into rbuffer and is not terminated. Moving or reallocating that buffer makes it
    // stale.
    const char *text;
    size_t length;

    bool is(const char *word) const { return length == strlen(word) && memcmp(text, word, length) == 0; }
    bool begins(const char *word) const { return line_begins(text, length, word); }
};
// On an incomplete line the position stays, so the search can be repeated after more input. With
// "DATA\r\nOK" the first call gives length 4 and position 6, the second returns false and leaves
// 6.
static bool next_line(cv_bus *bus, size_t *position, AuthLine *ret) {
    const char *text = static_cast<char *>(bus->rbuffer) + *position;
    const size_t rest = bus->rbuffer_size - *position;
    const void *end = rest ? memmem(text, rest, "\r\n", 2) : nullptr;
    if (!end)
        return false;
    *ret = {text, static_cast<size_t>(static_cast<const char *>(end) - text)};
    *position += ret->length + 2;
    return true;
}

// Whatever follows the dialogue already belongs to messages and has to begin at offset 0.
static void consume(cv_bus *bus, size_t size) {
    bus->rbuffer_size -= size;
    memmove(bus->rbuffer, static_cast<char *>(bus->rbuffer) + size, bus->rbuffer_size);
}

// ---- The client: it has said everything already and checks the answers ----

static bool is_ok_line(const AuthLine &line) { return line.length == 35 && line.begins("OK"); }

// Returns 0 until every expected line is there. Nothing is consumed before that, so each call
// parses from the start again.
static int bus_socket_auth_verify_client(cv_bus *bus) {
    const bool external = !bus->anonymous_auth;
    AuthLine lines[3];
    size_t end = 0;
    // DATA for EXTERNAL, then OK, then the answer about descriptors if they were asked for: three
    // lines at most, which is the size of the array, and one for anonymous without descriptors.
    const size_t n_needed = size_t(external) + 1 + bus->accept_fd;
    for (size_t i = 0; i < n_needed; ++i)
        if (!next_line(bus, &end, &lines[i]))
            return 0;

    // An OK in first place does not replace the second line, which must be an OK in either case.
    if (external && !lines[0].is("DATA") && !is_ok_line(lines[0]))
        return -EPERM;
    const AuthLine &ok = lines[external];
    if (!is_ok_line(ok))
        return -EPERM;
    cv_id128_t id;
    // Behind "OK " byte i has its digits at 3 + 2i and 4 + 2i. For i = 15 these are 33 and 34, the
    // last two of the 35 characters that is_ok_line() has made sure of.
    for (size_t i = 0; i < sizeof id; ++i) {
        const int high = unhexchar(ok.text[3 + 2 * i]), low = unhexchar(ok.text[4 + 2 * i]);
        if (high < 0 || low < 0)
            return -EINVAL;
        id.bytes[i] = static_cast<uint8_t>(high << 4 | low);
    }
    // An id known beforehand must match. Otherwise the server's own is taken over.
    const bool expected = bus->server_id.qwords[0] | bus->server_id.qwords[1];
    if (expected && memcmp(&bus->server_id, &id, sizeof id) != 0)
        return -EPERM;
    bus->server_id = id;
    bus->auth = external ? BUS_AUTH_EXTERNAL : BUS_AUTH_ANONYMOUS;
    // accept_fd has to be tested first, as without it this line was never filled. Another answer
    // than agreement only turns descriptors off and does not end the connection.
    bus->can_fds = bus->accept_fd && startswith(lines[external + 1].text, "AGREE_UNIX_FD");
    consume(bus, end);
    return bus_start_running(bus);
}

// ---- The server: it answers line by line ----

static int bus_socket_auth_write(cv_bus *bus, const char *text, size_t length) {
    // The server uses the first piece alone and appends to what is still unsent there. If 5 of 20
    // bytes are out and an answer of 7 follows, the new buffer holds 15 + 7 = 22. Once the piece
    // is finished, auth_index is 1 and nothing waits.
    iovec &pending = bus->auth_iovec[0];
    const size_t waiting = bus->auth_index == 0 ? pending.iov_len : 0;
    OwnedString buffer(allocate<char>(waiting + length));
    if (!buffer)
        return -ENOMEM;
    // The old rest lies inside auth_buffer, so it must be copied before that is freed.
    memcpy_safe(buffer.get(), pending.iov_base, waiting);
    memcpy(buffer.get() + waiting, text, length);
    free(bus->auth_buffer);
    bus->auth_buffer = buffer.release();
    pending = {bus->auth_buffer, waiting + length};
    bus->auth_index = 0;
    return 0;
}

static int answer(cv_bus *bus, const char *line) { return bus_socket_auth_write(bus, line, strlen(line)); }

static int bus_socket_auth_write_ok(cv_bus *bus) {
    // 3 + 32 + 2 characters without a terminator, hence the explicit length below instead of
    // answer().
    char line[37] = "OK ";
    for (size_t i = 0; i < sizeof bus->server_id; ++i) {
        line[3 + 2 * i] = hexchar(bus->server_id.bytes[i] >> 4);
        line[4 + 2 * i] = hexchar(bus->server_id.bytes[i] & 15);
    }
    memcpy(line + 35, "\r\n", 2);
    return bus_socket_auth_write(bus, line, sizeof line);
}

// The text behind a word, which is given as hexadecimal digits. NULL when there is none, or when it is
// damaged.
static int decode_token(const char *token, size_t length, OwnedString *ret) {
    if (length == 0)
        return 0;
    // One space and pairs of digits make an odd length: " 3130" has 5 characters and gives "10".
    if (*token != ' ' || length % 2 != 1)
        return -EINVAL;
    void *text;
    size_t size;
    TRY(unhexmem_full(token + 1, length - 1, false, &text, &size));
    ret->reset(static_cast<char *>(text));
    // The callers read the result as a C string, which an embedded NUL would cut short unnoticed.
    // The text already belongs to ret, so it is released on this path too.
    return memchr(text, 0, size) ? -EINVAL : 0;
}

// The token proves nothing and must only be valid UTF-8. It may be missing.
static bool verify_anonymous_token(cv_bus *bus, const char *token, size_t length) {
    OwnedString text;
    if (!bus->anonymous_auth || decode_token(token, length, &text) < 0)
        return false;
    return !text || utf8_is_valid(text.get());
}

// The user named must be the one in the peer's credentials, and without a token those credentials
// alone decide. Where anonymous clients are admitted, a number that parses is enough.
static bool verify_external_token(cv_bus *bus, const char *token, size_t length) {
    OwnedString text;
    if ((!bus->anonymous_auth && !bus->ucred_valid) || decode_token(token, length, &text) < 0)
        return false;
    uid_t uid;
    return !text || (parse_uid(text.get(), &uid) >= 0 && (bus->anonymous_auth || uid == bus->ucred.uid));
}

static int answer_mechanism(cv_bus *bus, BusAuth auth, const AuthLine &line, const char *word,
                            bool challenged) {
    const char *token = line.text + strlen(word);
    const size_t length = line.length - strlen(word);
    const auto verify = auth == BUS_AUTH_ANONYMOUS ? verify_anonymous_token : verify_external_token;
    if (!verify(bus, token, length)) {
        // After a failed reply to the challenge the client has to choose a mechanism again.
        // Another DATA then gets ERROR.
        if (challenged)
            bus->auth = BUS_AUTH_NONE;
        return answer(bus, "REJECTED\r\n");
    }
    bus->auth = auth;
    // A bare "AUTH EXTERNAL" is answered with DATA and the next DATA line with OK. With a token in
    // the AUTH line OK comes at once.
    return challenged || length > 0 ? bus_socket_auth_write_ok(bus) : answer(bus, "DATA\r\n");
}

static int answer_line(cv_bus *bus, const AuthLine &line) {
    if (line.begins("AUTH ANONYMOUS"))
        return answer_mechanism(bus, BUS_AUTH_ANONYMOUS, line, "AUTH ANONYMOUS", false);
    if (line.begins("AUTH EXTERNAL"))
        return answer_mechanism(bus, BUS_AUTH_EXTERNAL, line, "AUTH EXTERNAL", false);
    // Must stay behind the two known mechanisms, which begin with the same word.
    if (line.begins("AUTH"))
        return answer(bus, "REJECTED EXTERNAL ANONYMOUS\r\n");
    if (line.is("CANCEL") || line.begins("ERROR")) {
        bus->auth = BUS_AUTH_NONE;
        return answer(bus, "REJECTED\r\n");
    }
    if (line.begins("DATA") && bus->auth != BUS_AUTH_NONE)
        return answer_mechanism(bus, bus->auth, line, "DATA", true);
    if (line.is("NEGOTIATE_UNIX_FD") && bus->auth != BUS_AUTH_NONE && bus->accept_fd) {
        bus->can_fds = true;
        return answer(bus, "AGREE_UNIX_FD\r\n");
    }
    return answer(bus, "ERROR\r\n");
}

static int bus_socket_auth_verify_server(cv_bus *bus) {
    if (bus->rbuffer_size < 1)
        return 0;
    if (*static_cast<char *>(bus->rbuffer) != 0)
        return -EIO;
    if (bus->rbuffer_size < 3)
        return 0;
    // auth_rbegin keeps how far lines have been answered across calls, so that none is answered
    // twice. It starts at 1, behind the NUL.
    if (bus->auth_rbegin == 0)
        bus->auth_rbegin = 1;
    int handled = 0;
    AuthLine line;
    for (size_t end = bus->auth_rbegin; next_line(bus, &end, &line); bus->auth_rbegin = end, handled = 1) {
        if (line.is("BEGIN") && bus->auth != BUS_AUTH_NONE) {
            // Once running, this dialogue no longer writes. As auth_rbegin has not moved, the same
            // BEGIN is found again by the verify() after the next write.
            if (bus_socket_auth_needs_write(bus))
                return 1; // again when the answers are out
            consume(bus, end);
            return bus_start_running(bus);
        }
        TRY(answer_line(bus, line));
    }
    return handled;
}

// ---- Both ----

static int verify(cv_bus *bus) {
    return bus->is_server ? bus_socket_auth_verify_server(bus) : bus_socket_auth_verify_client(bus);
}

static int bus_socket_write_auth(cv_bus *bus) {
    if (!bus_socket_auth_needs_write(bus))
        return 0;
    const ssize_t n = bus_write_vectors(bus, bus->auth_iovec + bus->auth_index,
                                        ELEMENTSOF(bus->auth_iovec) - bus->auth_index, nullptr, 0);
    if (n <= 0)
        return static_cast<int>(n);
    // A write may end inside a piece. Of the client's 22, 19 and 7 bytes, 30 written finish the
    // first and leave 11 of the second, with auth_index at 1.
    for (auto written = static_cast<size_t>(n); written > 0;) {
        iovec &piece = bus->auth_iovec[bus->auth_index];
        const size_t part = written < piece.iov_len ? written : piece.iov_len;
        piece = {static_cast<char *>(piece.iov_base) + part, piece.iov_len - part};
        written -= part;
        if (piece.iov_len == 0)
            ++bus->auth_index;
    }
    // A server that held back BEGIN because of unsent answers can go on now.
    const int r = verify(bus);
    return r ? r : 1;
}

static int bus_socket_read_auth(cv_bus *bus) {
    if (const int r = verify(bus))
        return r;
    // Doubles from 256 up to the limit. Only a buffer that is full at the limit fails.
    size_t size = bus->rbuffer_size * 2;
    size = size < 256 ? 256 : size > BUS_AUTH_SIZE_MAX ? BUS_AUTH_SIZE_MAX : size;
    if (bus->rbuffer_size >= size)
        return -ENOBUFS;
    void *grown = realloc(bus->rbuffer, size);
    if (!grown)
        return -ENOMEM;
    bus->rbuffer = grown;
    size_t room = size - bus->rbuffer_size;
    if (bus->can_fds) { // no further than the last line: those of a later message would count for the first
        // BEGIN with its end has 7 bytes. With nothing begun 7 are read, with 3 begun 4, and with
        // 10 begun just 1, so a read can't pass the end of BEGIN.
        const size_t begun = bus->rbuffer_size - bus->auth_rbegin;
        room = std::min(room, std::max(strlen(BEGIN), begun + 1) - begun);
    }
    const ssize_t n = bus_read_bytes(bus, static_cast<char *>(grown) + bus->rbuffer_size, room, bus->can_fds);
    if (n <= 0)
        return static_cast<int>(n);
    bus->rbuffer_size += static_cast<size_t>(n);
    const int r = verify(bus);
    return r ? r : 1;
}

static void learn_peer(cv_bus *bus) {
    bus_reset_peer(bus);
    bus->ucred_valid = getpeercred(bus->input_fd, &bus->ucred) >= 0;
    // A transport that doesn't offer this information is normal and not worth a log line.
    auto is_failure = [](int r) { return r < 0 && r != -EOPNOTSUPP && r != -ENOPROTOOPT; };
    int r = getpeersec(bus->input_fd, &bus->label);
    if (is_failure(r))
        log_debug_errno(r, "Failed to determine peer security context: %m");
    r = getpeergroups(bus->input_fd, &bus->groups);
    if (r >= 0)
        bus->n_groups = static_cast<size_t>(r);
    else if (is_failure(r))
        log_debug_errno(r, "Failed to determine peer's group list: %m");

    bus->sockaddr_peer = {};
    bus->sockaddr_size_peer = sizeof bus->sockaddr_peer - 1; // a path always ends with NUL
    if (getpeername(bus->input_fd, &bus->sockaddr_peer.sa, &bus->sockaddr_size_peer) < 0) {
        log_debug_errno(errno, "Failed to get peer's socket address, ignoring: %m");
        bus->sockaddr_size_peer = 0;
    }
}

int bus_socket_start_auth(cv_bus *bus) {
    learn_peer(bus);
    bus_set_state(bus, BUS_AUTHENTICATING);
    bus->auth_timeout = now(CLOCK_MONOTONIC) + BUS_AUTH_TIMEOUT;
    // Descriptors can only travel over AF_UNIX sockets. This has to be settled before the client
    // decides below whether to send NEGOTIATE.
    for (const int fd : {bus->input_fd, bus->output_fd})
        if (cv_is_socket(fd, AF_UNIX, 0, -1) <= 0)
            bus->accept_fd = false;
    if (bus->is_server)
        return bus_socket_read_auth(bus);
    // The client sends everything including BEGIN without waiting for answers, which saves round
    // trips. The answers are checked afterwards.
    bus->auth_iovec[0] =
        bus->anonymous_auth ? constant_text(OPENING_ANONYMOUS) : constant_text(OPENING_EXTERNAL);
    bus->auth_iovec[1] = bus->accept_fd ? constant_text(NEGOTIATE) : constant_text(BEGIN);
    bus->auth_iovec[2] = bus->accept_fd ? constant_text(BEGIN) : iovec{};
    bus->auth_index = 0;
    return bus_socket_write_auth(bus);
}

int bus_socket_process_authenticating(cv_bus *bus) {
    if (now(CLOCK_MONOTONIC) >= bus->auth_timeout)
        return -ETIMEDOUT;
    // Reading has its turn only when there was nothing to write or the socket took nothing.
    const int r = bus_socket_write_auth(bus);
    return r ? r : bus_socket_read_auth(bus);
}
