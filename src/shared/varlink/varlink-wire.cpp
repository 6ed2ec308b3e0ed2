// Bytes and descriptors on their way between the socket and JSON messages.
#include "basic/log/error-names.h"
#include "basic/net/socket-helpers.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/json/json-read.h"
#include "shared/json/json-write.h"
#include "shared/varlink/varlink-internal.h"

#include <limits.h>
#include <malloc.h>
#include <string.h>
#include <unistd.h>

size_t VarlinkBuffer::room() const { return malloc_usable_size(bytes) - index - size; }

int VarlinkBuffer::make_room(size_t n) {
    if (room() >= n)
        return 0;
    if (index == 0 && !sensitive)
        return greedy_realloc(bytes, size + n) ? 0 : -ENOMEM;

    char *moved = nullptr;
    if (!greedy_realloc(moved, size + n))
        return -ENOMEM;
    memcpy_safe(moved, begin(), size);
    const size_t kept = size;
    free();
    bytes = moved;
    size = kept;
    return 0;
}

void VarlinkBuffer::drop(size_t n) {
    if (sensitive)
        explicit_bzero(begin(), n);
    size -= n;
    index = size == 0 ? 0 : index + n;
    if (size == 0 && malloc_usable_size(bytes) > VARLINK_KEPT_MAX)
        free();
}

// Moves no more than what has been used up since the last time.
void VarlinkBuffer::close_gap() {
    if (index == 0 || index < size)
        return;
    memcpy(bytes, begin(), size);
    if (sensitive)
        explicit_bzero(begin(), size);
    index = 0;
}

void VarlinkBuffer::free() {
    if (sensitive)
        erase_and_free(bytes);
    else
        ::free(bytes);
    bytes = nullptr;
    index = size = 0;
}

void VarlinkFds::free() {
    close();
    ::free(fds);
    fds = nullptr;
}

static VarlinkJsonQueueItem *queue_item_free(VarlinkJsonQueueItem *item) {
    json_variant_unref(item->data);
    close_many(item->fds, item->n_fds);
    free(item);
    return nullptr;
}

// Takes the pushed descriptors over.
static VarlinkJsonQueueItem *varlink_json_queue_item_new(JsonVariant *message, VarlinkFds &pushed) {
    auto *item =
        static_cast<VarlinkJsonQueueItem *>(malloc(sizeof(VarlinkJsonQueueItem) + pushed.n * sizeof(int)));
    if (!item)
        return nullptr;
    *item = {.links = {}, .data = json_variant_ref(message), .n_fds = pushed.n};
    memcpy_safe(item->fds, pushed.fds, pushed.n * sizeof(int));
    pushed.n = 0;
    return item;
}

static VarlinkJsonQueueItem *unqueue_first(Varlink *link) {
    VarlinkJsonQueueItem *item = link->output_queue;
    list_remove<&VarlinkJsonQueueItem::links>(link->output_queue, item);
    if (!link->output_queue)
        link->output_queue_tail = nullptr;
    return item;
}

void varlink_clear_transfers(Varlink *link) {
    link->input.free();
    link->input_unscanned = 0;
    link->output.free();
    free(link->input_control_buffer);
    link->input_control_buffer = nullptr;
    link->input_fds.free();
    link->output_fds.free();
    link->pushed_fds.free();
    while (link->output_queue)
        queue_item_free(unqueue_first(link));
}

static int varlink_format_json(Varlink *link, JsonVariant *message) {
    VarlinkBuffer &output = link->output;
    output.close_gap();
    const size_t size = static_cast<size_t>(TRY(json_variant_append_text(
                            message, &output.bytes, output.index + output.size, output.sensitive))) +
                        1;
    const bool sensitive = json_variant_holds_secrets(message);
    if (output.size + size > VARLINK_BUFFER_MAX) {
        if (sensitive)
            explicit_bzero(output.end(), size);
        output.drop(0);
        return -ENOBUFS;
    }
    varlink_log(link, "Sending message: %s", sensitive ? "<sensitive data>" : output.end());
    output.size += size;
    output.sensitive = output.sensitive || sensitive;
    return 0;
}

// Descriptors arrive with the first message of the bytes that they go with, so theirs has to be the first.
static int varlink_format_queue(Varlink *link) {
    while (link->output_queue && link->output_fds.n == 0) {
        VarlinkJsonQueueItem *item = link->output_queue;
        if (item->n_fds > 0 && link->output.size > 0)
            break;
        if (item->n_fds > 0 && !greedy_realloc(link->output_fds.fds, item->n_fds))
            return -ENOMEM;
        TRY(varlink_format_json(link, item->data));
        memcpy_safe(link->output_fds.fds, item->fds, item->n_fds * sizeof(int));
        link->output_fds.n = item->n_fds;
        item->n_fds = 0;
        queue_item_free(unqueue_first(link));
    }
    return 0;
}

int varlink_enqueue_json(Varlink *link, JsonVariant *message) {
    // A client that shut down its reading side may go on asking: its answers would pile up, too.
    if (link->server && link->write_disconnected) {
        link->pushed_fds.close();
        return 0;
    }
    if (link->pushed_fds.n == 0 && !link->output_queue)
        return varlink_format_json(link, message);
    VarlinkJsonQueueItem *item = TRY_NEW(varlink_json_queue_item_new(message, link->pushed_fds));
    list_insert_after<&VarlinkJsonQueueItem::links>(link->output_queue, link->output_queue_tail, item);
    link->output_queue_tail = item;
    return 0;
}

// Runs the call for sockets until it turns out that the descriptor is none.
template <typename SocketCall, typename PlainCall>
static ssize_t transfer(Varlink *link, SocketCall socket_call, PlainCall plain_call) {
    if (!link->use_read_write) {
        const ssize_t n = socket_call();
        if (n >= 0 || errno != ENOTSOCK)
            return n < 0 ? -errno : n;
        link->use_read_write = true;
    }
    const ssize_t n = plain_call();
    return n < 0 ? -errno : n;
}

static ssize_t send_output(Varlink *link) {
    const VarlinkBuffer &output = link->output;
    if (link->output_fds.n > 0) {
        const struct iovec bytes = {output.begin(), output.size};
        return send_many_fds_iov_sa(link->fd, link->output_fds.fds, link->output_fds.n, &bytes, 1, nullptr, 0,
                                    MSG_DONTWAIT | MSG_NOSIGNAL);
    }
    return transfer(
        link, [&] { return send(link->fd, output.begin(), output.size, MSG_DONTWAIT | MSG_NOSIGNAL); },
        [&] { return write(link->fd, output.begin(), output.size); });
}

int varlink_write(Varlink *link) {
    if (!is_alive(link->state) || link->connect_in_progress || link->write_disconnected)
        return 0;
    TRY(varlink_format_queue(link));
    if (link->output.size == 0)
        return 0;

    const ssize_t n = send_output(link);
    if (n == -EAGAIN)
        return 0;
    if (n < 0) {
        if (!ERRNO_IS_DISCONNECT(static_cast<int>(n)))
            return static_cast<int>(n);
        link->write_disconnected = true;
        return 1;
    }
    link->output.drop(static_cast<size_t>(n));
    if (link->output.size == 0)
        link->output.sensitive = false;
    link->output_fds.close();
    link->timestamp = now(CLOCK_MONOTONIC);
    return 1;
}

// Adds the descriptors of a received message to those of the message that is parsed next.
static int take_received_fds(Varlink *link, struct msghdr *received) {
    const struct cmsghdr *rights = cmsg_find(received, SOL_SOCKET, SCM_RIGHTS, static_cast<socklen_t>(-1));
    if (!rights)
        return 0;
    const size_t n = (rights->cmsg_len - CMSG_LEN(0)) / sizeof(int);
    const int *fds = reinterpret_cast<const int *>(CMSG_DATA(rights));
    int r = 0;
    if (link->input.size > 0)
        r = -EPROTO; // not with the first byte of a message
    else if (n > INT_MAX - link->input_fds.n)
        r = -EBADF;
    else if (!greedy_realloc_append(link->input_fds.fds, link->input_fds.n, fds, n))
        r = -ENOMEM;
    if (r < 0)
        cmsg_close_all(received);
    return r;
}

static ssize_t receive_with_fds(Varlink *link, char *bytes, size_t room, struct msghdr *received) {
    constexpr size_t size = CMSG_LEN(VARLINK_FDS_MAX * sizeof(int));
    if (!link->input_control_buffer && !(link->input_control_buffer = allocate<char>(size)))
        return -ENOMEM;
    struct iovec vector = {bytes, room};
    received->msg_iov = &vector;
    received->msg_iovlen = 1;
    received->msg_control = link->input_control_buffer;
    received->msg_controllen = size;
    const ssize_t n = recvmsg(link->fd, received, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
    return n < 0 ? -errno : n;
}

int varlink_read(Varlink *link) {
    VarlinkBuffer &input = link->input;
    if (!reads_messages(link->state) || link->connect_in_progress || link->current ||
        link->input_unscanned > 0 || link->read_disconnected)
        return 0;
    const size_t max = link->server ? link->server->call_size_max : VARLINK_BUFFER_MAX;
    if (input.size >= max)
        return -ENOBUFS;
    const size_t wanted = max - input.size;
    if (input.room() == 0)
        TRY(input.make_room(wanted < VARLINK_READ_SIZE ? wanted : VARLINK_READ_SIZE));
    const size_t room = input.room() < wanted ? input.room() : wanted;

    struct msghdr received = {};
    const ssize_t n = link->allow_fd_passing_input
                          ? receive_with_fds(link, input.end(), room, &received)
                          : transfer(
                                link, [&] { return recv(link->fd, input.end(), room, MSG_DONTWAIT); },
                                [&] { return read(link->fd, input.end(), room); });
    if (n == -EAGAIN)
        return 0;
    if (n < 0 && !ERRNO_IS_DISCONNECT(static_cast<int>(n)))
        return static_cast<int>(n);
    if (n <= 0) {
        if (n == 0)
            cmsg_close_all(&received);
        link->read_disconnected = true;
        return 1;
    }
    TRY(take_received_fds(link, &received));
    input.size += static_cast<size_t>(n);
    link->input_unscanned += static_cast<size_t>(n);
    return 1;
}

int varlink_parse_message(Varlink *link) {
    VarlinkBuffer &input = link->input;
    if (link->current || link->input_unscanned == 0)
        return 0;
    // The answers to a client that doesn't read them would pile up.
    if (link->server && has_output(link) && !link->write_disconnected)
        return 0;
    const char *text = input.begin();
    const auto *end =
        static_cast<const char *>(memchr(input.end() - link->input_unscanned, 0, link->input_unscanned));
    if (!end) {
        link->input_unscanned = 0;
        return 0;
    }

    varlink_log(link, "New incoming message: %s", input.sensitive ? "<sensitive data>" : text);
    const int r = json_parse_with_source(text, nullptr, flag_if(input.sensitive, JSON_PARSE_SENSITIVE),
                                         &link->current, nullptr, nullptr);
    input.drop(r < 0 ? input.size : static_cast<size_t>(end + 1 - text));
    link->input_unscanned = input.size;
    return r < 0 ? varlink_log_errno(link, r, "Failed to parse JSON: %m") : 1;
}
