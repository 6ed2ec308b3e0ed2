/*
 * Runs getaddrinfo and getnameinfo on a thread of its own, taking requests from one descriptor and
 * answering on another. The thread's loop receives a record, handle_request checks its length
 * against the header and passes it by type to one of two answer functions. These check the rest of
 * the sizes, do the lookup and send a response that carries the request's id. A failed lookup is
 * an ordinary answer; a nonzero return up this chain ends the loop, and RESPONSE_DIED is sent
 * last.
 */
#include "basic/log/log.h"
#include "basic/net/socket-address.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-resolve/resolver-records.h"

#include <netdb.h>
#include <sys/prctl.h>
#include <sys/uio.h>

// sendmsg gathers the parts into one message, so header and payload need no joint buffer.
// MSG_NOSIGNAL turns a closed peer into -EPIPE instead of a SIGPIPE for the whole process.
static int send_parts(int fd, struct iovec *parts, size_t count) {
    struct msghdr message = {};
    message.msg_iov = parts;
    message.msg_iovlen = count;
    return sendmsg(fd, &message, MSG_NOSIGNAL) < 0 ? -errno : 0;
}

static struct iovec part(const void *data, size_t size) { return {const_cast<void *>(data), size}; }

// Appends one result; false when it doesn't fit any more.
static bool append_result(char *buffer, size_t *length, const struct addrinfo *result) {
    // The name's length counts its NUL, so 0 means no canonical name while an empty one has 1.
    const SerializedAddrInfo entry = {
        result->ai_flags,    result->ai_family,  result->ai_socktype,
        result->ai_protocol, result->ai_addrlen, result->ai_canonname ? strlen(result->ai_canonname) + 1 : 0,
    };
    const size_t size = sizeof(entry) + entry.ai_addrlen + entry.canonname_len;
    // The response header goes out in front of the buffer, so it counts towards the limit.
    if (sizeof(AddrInfoResponse) + *length + size > RECORD_MAX)
        return false;
    // Entries follow each other without padding, so they are copied as bytes: the target may be
    // unaligned.
    char *at = static_cast<char *>(mempcpy(buffer + *length, &entry, sizeof(entry)));
    if (entry.ai_addrlen > 0)
        at = static_cast<char *>(mempcpy(at, result->ai_addr, entry.ai_addrlen));
    if (entry.canonname_len > 0)
        memcpy(at, result->ai_canonname, entry.canonname_len);
    *length += size;
    return true;
}

static int answer_addrinfo(int fd, const char *record, size_t length) {
    const auto *request = reinterpret_cast<const AddrInfoRequest *>(record);
    check_return(length >= sizeof(*request), -EBADMSG);
    // The sizes must add up exactly. The check above comes first, as node_len and service_len
    // can't be read from a shorter record.
    check_return(length == sizeof(*request) + request->node_len + request->service_len, -EBADMSG);

    struct addrinfo hints = {}, *results = nullptr;
    hints.ai_flags = request->ai_flags;
    hints.ai_family = request->ai_family;
    hints.ai_socktype = request->ai_socktype;
    hints.ai_protocol = request->ai_protocol;
    // Both strings lie back to back behind the struct. A length of 0 becomes a null pointer for
    // getaddrinfo, not an empty string.
    const char *node = record + sizeof(*request), *service = node + request->node_len;
    AddrInfoResponse response = {};
    response.ret = getaddrinfo(request->node_len ? node : nullptr, request->service_len ? service : nullptr,
                               request->hints_valid ? &hints : nullptr, &results);
    // Taken right after the lookup, before another call can change them.
    response.error = errno;
    response.h_error = h_errno;

    char buffer[RECORD_MAX];
    size_t size = 0;
    for (const struct addrinfo *result = response.ret == 0 ? results : nullptr; result;
         result = result->ai_next)
        if (!append_result(buffer, &size, result)) {
            // Only this name has too many addresses to tell: the thread goes on.
            response.ret = EAI_SYSTEM;
            response.error = ENOBUFS;
            response.h_error = 0;
            // Drops the entries that did fit, so a failed answer carries no partial list.
            size = 0;
            break;
        }
    if (results)
        freeaddrinfo(results);
    response.header = {RESPONSE_ADDRINFO, request->header.id, sizeof(response) + size};
    struct iovec parts[] = {part(&response, sizeof(response)), part(buffer, size)};
    return send_parts(fd, parts, 2);
}

static int answer_nameinfo(int fd, const char *record, size_t length) {
    const auto *request = reinterpret_cast<const NameInfoRequest *>(record);
    check_return(length >= sizeof(*request), -EBADMSG);
    check_return(length == sizeof(*request) + request->sockaddr_len, -EBADMSG);
    // The length may agree with the record and still exceed the union, which the memcpy below
    // would then overrun.
    check_return(request->sockaddr_len <= sizeof(sockaddr_union), -EBADMSG);

    sockaddr_union address = {};
    memcpy(&address, record + sizeof(*request), request->sockaddr_len);
    char host[NI_MAXHOST] = "", service[NI_MAXSERV] = "";
    NameInfoResponse response = {};
    response.ret = getnameinfo(&address.sa, request->sockaddr_len, request->gethost ? host : nullptr,
                               request->gethost ? sizeof(host) : 0, request->getserv ? service : nullptr,
                               request->getserv ? sizeof(service) : 0, request->flags);
    response.error = errno;
    response.h_error = h_errno;
    // Both lengths count the NUL. For a part not asked for, or a failed lookup, they are 0 and the
    // part adds no bytes.
    response.hostlen = response.ret == 0 && request->gethost ? strlen(host) + 1 : 0;
    response.servlen = response.ret == 0 && request->getserv ? strlen(service) + 1 : 0;
    response.header = {RESPONSE_NAMEINFO, request->header.id,
                       sizeof(response) + response.hostlen + response.servlen};
    struct iovec parts[] = {part(&response, sizeof(response)), part(host, response.hostlen),
                            part(service, response.servlen)};
    return send_parts(fd, parts, 3);
}

// 0 to go on, anything else ends the thread.
static int handle_request(int fd, const char *record, size_t length) {
    const auto *header = reinterpret_cast<const RHeader *>(record);
    check_return(length >= sizeof(*header), -EIO);
    check_return(length == header->length, -EIO);
    switch (header->type) {
    case REQUEST_ADDRINFO:
        return answer_addrinfo(fd, record, length);
    case REQUEST_NAMEINFO:
        return answer_nameinfo(fd, record, length);
    default:
        return 1;
    }
}

void *run_resolver_thread(void *resolver_thread) {
    // The struct is copied, but dead still points to a flag of the creator, which must outlive the
    // thread.
    const ResolverThread thread = *static_cast<const ResolverThread *>(resolver_thread);
    (void) prctl(PR_SET_NAME, "cv-resolve");
    // The flag is looked at between records. A thread waiting in recv sees it once recv returns.
    while (!__atomic_load_n(thread.dead, __ATOMIC_ACQUIRE)) {
        // Aligned because the records are read in place through struct pointers.
        alignas(8) char record[RECORD_MAX];
        const ssize_t length = recv(thread.request_fd, record, sizeof(record), 0);
        if (length < 0 && (errno == EAGAIN || errno == EINTR))
            continue;
        if (length <= 0 || handle_request(thread.response_fd, record, static_cast<size_t>(length)) != 0)
            break;
    }
    RHeader died = {RESPONSE_DIED, 0, sizeof(died)};
    struct iovec last = part(&died, sizeof(died));
    (void) send_parts(thread.response_fd, &last, 1);
    return nullptr;
}
