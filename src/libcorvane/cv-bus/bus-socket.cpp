// Messages over a socket, a pair of pipes or anything else that can be read and written.
#include "libcorvane/cv-bus/bus-socket.h"
#include "basic/log/error-names.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/background-work.h"
#include "basic/process/descriptor-receiver.h"
#include "basic/process/signal-names.h"

#include <algorithm>

constexpr size_t SOCKET_BUFFER_SIZE = 8 * 1024 * 1024;
constexpr size_t VECTORS_MAX = 1024; // the kernel takes no more in one call

int bus_socket_setup(cv_bus *bus) {
    (void) fd_set_rcvbuf(bus->input_fd, SOCKET_BUFFER_SIZE, true);
    const int r = fd_set_sndbuf(bus->output_fd, SOCKET_BUFFER_SIZE, true);
    bus->message_version = 1;
    bus->message_endian = 0;
    return r;
}

int bus_socket_take_fd(cv_bus *bus) {
    (void) bus_socket_setup(bus); // larger buffers are a wish
    return bus_socket_start_auth(bus);
}

// ---- Bytes ----

static bool comes_later(ssize_t n) { return n == -EAGAIN || n == -EINTR; }

// Only sockets can be told to fail without a signal when nobody reads any more.
static ssize_t write_to_pipe(int fd, const iovec *vectors, int n) {
    sigset_t before;
    TRY(sigprocmask_many(SIG_BLOCK, &before, SIGPIPE, -1));
    const ssize_t written = writev(fd, vectors, n);
    const int error = errno;
    if (written < 0 && error == EPIPE && !sigismember(&before, SIGPIPE))
        (void) pop_pending_signal(SIGPIPE);
    (void) sigprocmask(SIG_SETMASK, &before, nullptr);
    return written >= 0 ? written : comes_later(-error) ? 0 : -error;
}

ssize_t bus_write_vectors(cv_bus *bus, const iovec *vectors, size_t n, const int *fds, size_t n_fds) {
    if (!bus->prefer_writev) {
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int) * SCM_RIGHTS_MAX)];
        msghdr message{};
        message.msg_iov = const_cast<iovec *>(vectors);
        message.msg_iovlen = n;
        if (n_fds > 0) {
            const size_t size = sizeof(int) * n_fds;
            memset(control, 0, sizeof control);
            message.msg_control = control;
            message.msg_controllen = CMSG_SPACE(size);
            cmsghdr *head = CMSG_FIRSTHDR(&message);
            *head = {.cmsg_len = CMSG_LEN(size), .cmsg_level = SOL_SOCKET, .cmsg_type = SCM_RIGHTS};
            memcpy(CMSG_DATA(head), fds, size);
        }
        const ssize_t written = sendmsg(bus->output_fd, &message, MSG_DONTWAIT | MSG_NOSIGNAL);
        if (written >= 0)
            return written;
        if (errno != ENOTSOCK)
            return comes_later(-errno) ? 0 : -errno;
        bus->prefer_writev = true;
    }
    return write_to_pipe(bus->output_fd, vectors, static_cast<int>(n));
}

// Without room for them, or for all in this process's table, their message doesn't have as many as it says,
// and is dropped.
static void keep_descriptors(cv_bus *bus, const int *fds, size_t n) {
    if (bus->n_fds + n > BUS_PENDING_FDS_MAX || !greedy_realloc(bus->fds, bus->n_fds + n))
        return close_received(fds, n);
    for (size_t i = 0; i < n; ++i)
        bus->fds[bus->n_fds++] = fd_move_above_stdio(fds[i]);
}

static int take_descriptors(cv_bus *bus, msghdr *message, bool wanted) {
    int r = 0;
    for (cmsghdr *head = CMSG_FIRSTHDR(message); head; head = CMSG_NXTHDR(message, head)) {
        if (head->cmsg_level != SOL_SOCKET || head->cmsg_type != SCM_RIGHTS) {
            log_debug("Got unexpected auxiliary data with level=%d and type=%d", head->cmsg_level,
                      head->cmsg_type);
            continue;
        }
        const size_t n = (head->cmsg_len - CMSG_LEN(0)) / sizeof(int);
        int fds[BUS_PENDING_FDS_MAX];
        memcpy(fds, CMSG_DATA(head), n * sizeof(int));
        if (wanted)
            keep_descriptors(bus, fds, n);
        else {
            r = -EIO; // nobody agreed to that
            close_received(fds, n);
        }
    }
    return r;
}

ssize_t bus_read_bytes(cv_bus *bus, void *to, size_t size, bool want_fds) {
    iovec vector{to, size};
    if (!bus->prefer_readv) {
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int) * BUS_PENDING_FDS_MAX)];
        msghdr message{};
        message.msg_iov = &vector;
        message.msg_iovlen = 1;
        message.msg_control = control;
        message.msg_controllen = sizeof control;
        const ssize_t n = recvmsg(bus->input_fd, &message, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
        if (n >= 0) {
            TRY(take_descriptors(bus, &message, want_fds));
            return n > 0 ? n : -ECONNRESET;
        }
        if (errno != ENOTSOCK)
            return comes_later(-errno) ? 0 : -errno;
        bus->prefer_readv = true;
    }
    const ssize_t n = readv(bus->input_fd, &vector, 1);
    if (n < 0)
        return comes_later(-errno) ? 0 : -errno;
    return n == 0 ? -ECONNRESET : n;
}

// ---- Writing ----

// The header and the parts of the body, built once for each message.
static int prepare_vectors(cv_bus_message *m) {
    check(m->sealed);
    if (m->n_iovec > 0)
        return 0;
    if (m->poisoned) // it failed before
        return -ESTALE;
    struct iovec *vectors = m->iovec_fixed;
    if (m->n_body_parts >= ELEMENTSOF(m->iovec_fixed)) {
        vectors = allocate<struct iovec>(m->n_body_parts + 1);
        if (!vectors) {
            m->poisoned = true;
            return -ENOMEM;
        }
    }
    m->iovec = vectors;
    vectors[0] = {m->header, bus_message_header_size(m)};
    BusBodyPart *part = &m->body;
    for (unsigned i = 0; i < m->n_body_parts; ++i, part = part->next) {
        const int r = bus_body_part_map(part);
        if (r < 0) {
            m->poisoned = true;
            return r;
        }
        vectors[i + 1] = {part->data, part->size};
    }
    m->n_iovec = m->n_body_parts + 1;
    return 0;
}

int bus_socket_write_message(cv_bus *bus, cv_bus_message *m, size_t *index) {
    check(IN_SET(bus->state, BUS_HELLO, BUS_RUNNING));
    if (*index >= bus_message_size(m))
        return 0;
    TRY(prepare_vectors(m));
    // From the first byte that isn't written yet.
    size_t skipped = *index;
    unsigned first = 0;
    while (skipped >= m->iovec[first].iov_len)
        skipped -= m->iovec[first++].iov_len;
    struct iovec vectors[VECTORS_MAX];
    const size_t n = m->n_iovec - first < VECTORS_MAX ? m->n_iovec - first : VECTORS_MAX;
    memcpy(vectors, m->iovec + first, n * sizeof *vectors);
    vectors[0].iov_base = static_cast<char *>(vectors[0].iov_base) + skipped;
    vectors[0].iov_len -= skipped;

    // Descriptors travel with the first byte.
    const ssize_t written = bus_write_vectors(bus, vectors, n, m->fds, *index == 0 ? m->n_fds : 0);
    if (written <= 0)
        return static_cast<int>(written);
    *index += static_cast<size_t>(written);
    return 1;
}

// ---- Reading ----

static int message_need(const void *begin, size_t size, size_t *ret) {
    if (size < sizeof(BusHeader)) {
        *ret = sizeof(BusHeader) + 8;
        return 0;
    }
    BusHeader header; // messages follow each other without a gap
    memcpy(&header, begin, sizeof header);
    if (!IN_SET(header.endian, BUS_LITTLE_ENDIAN, BUS_BIG_ENDIAN))
        return -EBADMSG;
    const bool swapped = header.endian == BUS_BIG_ENDIAN;
    const uint64_t fields = swapped ? bswap_32(header.fields_size) : header.fields_size;
    const uint64_t body = swapped ? bswap_32(header.body_size) : header.body_size;
    const uint64_t whole = sizeof(BusHeader) + align8(fields) + body;
    if (whole >= BUS_MESSAGE_SIZE_MAX)
        return -ENOBUFS;
    *ret = whole;
    return 0;
}

static int bus_socket_read_message_need(cv_bus *bus, size_t *ret) {
    return message_need(bus->rbuffer, bus->rbuffer_size, ret);
}

bool bus_socket_has_whole_message(cv_bus *bus) {
    size_t need;
    // A damaged header is work, too.
    return bus->ahead.size() > 0 ||
           (bus->rbuffer_size >= sizeof(BusHeader) &&
            (bus_socket_read_message_need(bus, &need) < 0 || bus->rbuffer_size >= need));
}

static int bus_socket_make_message(cv_bus *bus, size_t size) {
    TRY(bus_rqueue_make_room(bus));
    // Only right after the authentication there can be more than one message.
    void *rest = nullptr;
    if (bus->rbuffer_size > size) {
        rest = memdup(static_cast<char *>(bus->rbuffer) + size, bus->rbuffer_size - size);
        if (!rest)
            return -ENOMEM;
    }
    OwnedMessage m;
    const int r = bus_message_from_malloc(bus, bus->rbuffer, size, bus->fds, bus->n_fds, nullptr, Out(m));
    if (r == -EBADMSG) {
        log_debug("Received invalid message from connection %s, dropping.", or_none(bus->description));
        free(bus->rbuffer);
        close_received(bus->fds, bus->n_fds);
        free(bus->fds);
    } else if (r < 0) {
        free(rest);
        return r;
    }
    bus->rbuffer = rest;
    bus->rbuffer_size -= size;
    bus->fds = nullptr;
    bus->n_fds = 0;
    if (m) {
        m->read_counter = ++bus->read_counter;
        bus_queue_received(bus, m.get());
    }
    return 1;
}

// ---- Reading ahead ----

static size_t start_of_last_message(const char *data, size_t size) {
    size_t last = 0;
    for (size_t at = 0, need; at < size; at += need) {
        last = at;
        if (size - at < sizeof(BusHeader) || message_need(data + at, size - at, &need) < 0)
            break;
    }
    return last;
}

// Where many users call, the broker has to get rid of small messages as fast as they come. So one call to the
// kernel takes many of them, up to one with descriptors: the last that the kernel shows. That is read by
// itself, when a helper has taken the descriptors. Files that never close would keep every program from
// starting, and mustn't get into process 1's table. The broker lets only a few descriptors wait, and refuses
// everybody's calls meanwhile: those of a flood are dropped.
static int read_ahead(cv_bus *bus) {
    if (!bus->ahead_buffer)
        bus->ahead_buffer = TRY_NEW(allocate<char>(BYTES_AT_ONCE));
    iovec vector{bus->ahead_buffer, BYTES_AT_ONCE};
    msghdr message{};
    message.msg_iov = &vector;
    message.msg_iovlen = 1;
    const ssize_t seen = recvmsg(bus->input_fd, &message, MSG_PEEK | MSG_DONTWAIT);
    if (seen <= 0)
        return 0; // reading says why
    size_t size = static_cast<size_t>(seen);
    if (message.msg_flags & MSG_CTRUNC) {
        size = start_of_last_message(bus->ahead_buffer, size);
        if (size == 0 && !ratelimit_below(&bus->with_descriptors)) {
            const ssize_t n = TRY(receive_bytes_only(bus->input_fd, bus->ahead_buffer));
            bus->ahead = {bus->ahead_buffer, static_cast<size_t>(n)};
            if (n > 0)
                return 0;
        }
        if (size == 0) {
            OwnedBlock<int> fds;
            size_t n;
            (void) receive_descriptors(bus->input_fd, TAKE_DESCRIPTORS, Out(fds), &n);
            keep_descriptors(bus, fds.get(), n);
            return 0;
        }
    }
    const ssize_t n = TRY(bus_read_bytes(bus, bus->ahead_buffer, size, bus->can_fds));
    bus->ahead = {bus->ahead_buffer, static_cast<size_t>(n)};
    return 0;
}

static ssize_t read_part(cv_bus *bus, void *to, size_t size) {
    if (bus->takes_turns && bus->rbuffer_size == 0 && bus->ahead.empty())
        TRY(read_ahead(bus));
    if (bus->ahead.empty())
        return bus_read_bytes(bus, to, size, bus->can_fds);
    const size_t n = std::min(size, bus->ahead.size());
    memcpy(to, bus->ahead.data(), n);
    bus->ahead = bus->ahead.subspan(n);
    return static_cast<ssize_t>(n);
}

int bus_socket_read_message(cv_bus *bus) {
    check(IN_SET(bus->state, BUS_HELLO, BUS_RUNNING));
    size_t need;
    TRY(bus_socket_read_message_need(bus, &need));
    if (bus->rbuffer_size < need) {
        if (malloc_usable_size(bus->rbuffer) < need) {
            void *grown = realloc(bus->rbuffer, need);
            if (!grown)
                return -ENOMEM;
            bus->rbuffer = grown;
        }
        // Never beyond this message: the descriptors that come with the next one are not ours yet.
        const ssize_t n =
            read_part(bus, static_cast<char *>(bus->rbuffer) + bus->rbuffer_size, need - bus->rbuffer_size);
        if (n <= 0)
            return static_cast<int>(n);
        bus->rbuffer_size += static_cast<size_t>(n);
        bus->received += static_cast<size_t>(n);
        TRY(bus_socket_read_message_need(bus, &need));
        if (bus->rbuffer_size < need)
            return 1;
    }
    return bus_socket_make_message(bus, need);
}
