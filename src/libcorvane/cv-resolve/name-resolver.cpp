/*
 * Turns name lookups into records sent to a pool of threads, and their answers back into callbacks
 * in the calling thread. A lookup takes a slot in query_array and goes out over one socket pair;
 * the answer returns over the other, and cv_resolve_process matches it by id and runs the
 * callback, whether called by hand, by cv_resolve_wait or by an event source. The threads are
 * handed just two descriptors and the dead mark, so the counters, slots and list have no lock and
 * must not be used from two threads at once. A query held by the caller keeps its resolver alive,
 * while a floating one is kept by the resolver.
 */
#include "libcorvane/cv-resolve/name-resolver.h"

#include "basic/collections/linked-list.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/process-identity.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-resolve/resolver-records.h"

#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <sys/epoll.h>
#include <unistd.h>

// 256 queries of 10240 bytes make 2621440 bytes, the payload of a full-size record for every slot.
constexpr size_t SOCKET_BUFFER = QUERIES_MAX * RECORD_MAX;
constexpr size_t HOST_NAME_LIMIT = 254; // a full name and its NUL

struct cv_resolve_query {
    unsigned n_ref;
    // Null once the query is off its resolver, which a reference to the query can outlast.
    cv_resolve *resolve;
    RecordType type;
    // For a floating query the first reference belongs to the resolver, and the query holds none
    // on the resolver in return.
    bool done, floating;
    // The slot is id % QUERIES_MAX; the full id tells an answer for an earlier user of the slot
    // from one for the present user.
    unsigned id;
    int ret, error, h_error;
    struct addrinfo *addrinfo;
    char *host, *service;
    cv_resolve_getaddrinfo_handler getaddrinfo_handler;
    cv_resolve_getnameinfo_handler getnameinfo_handler;
    void *userdata;
    cv_destroy_handler destroy_callback;
    ListLinks<cv_resolve_query> links;
};

struct cv_resolve {
    unsigned n_ref;
    int dead; // read by the threads
    pid_t original_pid;
    // Requests go from request_send_fd to request_recv_fd, answers from response_send_fd to
    // response_recv_fd; the threads use the middle two of that path.
    int request_recv_fd, request_send_fd, response_recv_fd, response_send_fd;
    pthread_t workers[WORKERS_MAX];
    // Every thread gets the address of this member, so the resolver may not be freed before all of
    // them are joined.
    ResolverThread thread;
    unsigned n_valid_workers, current_id;
    cv_resolve_query *query_array[QUERIES_MAX];
    // n_queries includes finished queries that the caller still holds, and n_done counts those.
    // n_outstanding counts requests without an answer, even if their query is gone by now.
    unsigned n_queries, n_done, n_outstanding;
    cv_event_source *event_source;
    cv_event *event;
    cv_resolve_query *current; // its callback is running
    // Where resolve_free clears the pointer of cv_resolve_default; null for other resolvers.
    cv_resolve **default_slot;
    pid_t tid;
    cv_resolve_query *queries;
};

static thread_local cv_resolve *default_resolve = nullptr;

static bool resolve_pid_changed(const cv_resolve *r) { return r->original_pid != getpid_cached(); }

#define check_resolver(r)                                                                                    \
    check_return(r, -EINVAL);                                                                                \
    check_return(!resolve_pid_changed(r), -ECHILD)
#define check_query(q)                                                                                       \
    check_return(q, -EINVAL);                                                                                \
    check_return((q)->resolve, -EINVAL);                                                                     \
    check_return(!resolve_pid_changed((q)->resolve), -ECHILD)

// Takes a query off its resolver, which a query of the caller's keeps alive.
static void resolve_query_disconnect(cv_resolve_query *q) {
    cv_resolve *r = q->resolve;
    // A floating query is disconnected before its last reference goes, so resolve_query_free may
    // come here a second time and must find nothing to do.
    if (!r)
        return;
    if (q->done)
        r->n_done--;
    r->query_array[q->id % QUERIES_MAX] = nullptr;
    r->n_queries--;
    list_remove<&cv_resolve_query::links>(r->queries, q);
    q->resolve = nullptr;
    // This comes last because it may free the resolver, which by now has no trace of the query in
    // its slots, counts or list.
    if (!q->floating)
        cv_resolve_unref(r);
}

// The elements come from take_result, with address and name allocated apart from each other, so
// they are freed piece by piece and not by freeaddrinfo.
static void free_results(struct addrinfo *list) {
    while (list) {
        struct addrinfo *next = list->ai_next;
        free(list->ai_addr);
        free(list->ai_canonname);
        free(list);
        list = next;
    }
}

static void resolve_query_free(cv_resolve_query *q) {
    resolve_query_disconnect(q);
    if (q->destroy_callback)
        q->destroy_callback(q->userdata);
    free_results(q->addrinfo);
    free(q->host);
    free(q->service);
    free(q);
}

cv_resolve_query *cv_resolve_query_ref(cv_resolve_query *q) {
    if (q)
        q->n_ref++;
    return q;
}

cv_resolve_query *cv_resolve_query_unref(cv_resolve_query *q) {
    if (q && --q->n_ref == 0)
        resolve_query_free(q);
    return nullptr;
}

static cv_resolve *resolve_free(cv_resolve *r) {
    const int saved_errno = errno;
    // Disconnecting takes the query off the head of the list, which moves the loop on. A query
    // that somebody else holds too survives this without a resolver.
    while (cv_resolve_query *q = r->queries) {
        check(q->floating); // any other one would keep the resolver alive
        resolve_query_disconnect(q);
        cv_resolve_query_unref(q);
    }
    if (r->default_slot)
        *r->default_slot = nullptr;
    // The mark goes up before the threads are woken, so that they find it set. The event source
    // goes while its descriptor is still open.
    __atomic_store_n(&r->dead, 1, __ATOMIC_RELEASE);
    (void) cv_resolve_detach_event(r);

    // Neither a thread that waits for a request nor one that waits for room to answer may hold up the end.
    (void) shutdown(r->request_recv_fd, SHUT_RD);
    r->response_recv_fd = safe_close(r->response_recv_fd);
    // Only the first n_valid_workers entries were ever started. A thread in the middle of a lookup
    // is waited for, as it still uses the descriptors and the mark.
    for (unsigned i = 0; i < r->n_valid_workers; i++)
        (void) pthread_join(r->workers[i], nullptr);
    // Closed after the join: a number freed earlier could be given to another file while a thread
    // still uses it.
    const int fds[] = {r->request_recv_fd, r->request_send_fd, r->response_send_fd};
    for (const int fd : fds)
        safe_close(fd);
    free(r);
    errno = saved_errno;
    return nullptr;
}

cv_resolve *cv_resolve_ref(cv_resolve *r) {
    if (r)
        r->n_ref++;
    return r;
}

// A forked child shares the sockets with its parent, which goes on using them.
cv_resolve *cv_resolve_unref(cv_resolve *r) {
    // The process is compared before the count is touched, so in a forked child this changes
    // nothing and never tries to join threads that exist in the parent alone.
    return r && !resolve_pid_changed(r) && --r->n_ref == 0 ? resolve_free(r) : nullptr;
}

int cv_resolve_new(cv_resolve **ret) {
    check_return(ret, -EINVAL);
    OwnedResolve r(allocate_zeroed<cv_resolve>());
    if (!r)
        return -ENOMEM;
    // Count and process must be set before any later return, since OwnedResolve cleans up through
    // cv_resolve_unref, which looks at both.
    r->n_ref = 1;
    r->original_pid = getpid_cached();
    // Zero would name standard input, and resolve_free would then close that after an early
    // failure.
    r->request_recv_fd = r->request_send_fd = r->response_recv_fd = r->response_send_fd = -EBADF;

    OwnedFdPair requests, responses;
    // Datagrams keep the borders of records, so one recv yields one record and several threads can
    // read from the same socket.
    if (socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, requests.fds) < 0 ||
        socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, responses.fds) < 0)
        return -errno;
    r->request_recv_fd = fd_move_above_stdio(requests.release(0));
    r->request_send_fd = fd_move_above_stdio(requests.release(1));
    r->response_recv_fd = fd_move_above_stdio(responses.release(0));
    r->response_send_fd = fd_move_above_stdio(responses.release(1));
    (void) fd_set_sndbuf(r->request_send_fd, SOCKET_BUFFER, true);
    (void) fd_set_rcvbuf(r->request_recv_fd, SOCKET_BUFFER, true);
    (void) fd_set_sndbuf(r->response_send_fd, SOCKET_BUFFER, true);
    (void) fd_set_rcvbuf(r->response_recv_fd, SOCKET_BUFFER, true);
    // Only this end is nonblocking, which lets cv_resolve_process return 0 when no answer is
    // there. No thread runs yet; alloc_query starts them as needed.
    TRY(fd_nonblock(r->response_recv_fd, true));
    r->thread = {r->request_recv_fd, r->response_send_fd, &r->dead};
    *ret = r.release();
    return 0;
}

int cv_resolve_default(cv_resolve **ret) {
    // A forked child inherits the pointer but not the process id, so it gets a resolver of its
    // own.
    const bool there = default_resolve && !resolve_pid_changed(default_resolve);
    // Without a place for the result this only tells whether the thread has a default: 1 or 0.
    if (!ret)
        return there;
    if (there) {
        *ret = cv_resolve_ref(default_resolve);
        return 0;
    }
    cv_resolve *r;
    TRY(cv_resolve_new(&r));
    // The thread's pointer holds no reference. When the last user lets go, resolve_free clears it
    // and the next call here makes a new resolver.
    r->default_slot = &default_resolve;
    r->tid = gettid();
    *ret = default_resolve = r;
    return 1;
}

int cv_resolve_get_tid(cv_resolve *r, pid_t *ret) {
    check_resolver(r);
    check_return(ret, -EINVAL);
    // Only a default resolver is bound to a thread by itself; any other takes the thread of its
    // event loop, or gives -ENXIO without one.
    if (r->tid != 0) {
        *ret = r->tid;
        return 0;
    }
    return r->event ? cv_event_get_tid(r->event, ret) : -ENXIO;
}

static int start_threads(cv_resolve *r) {
    // One thread per unanswered request, plus one for the request about to be sent: with 3
    // outstanding 4 are wanted, with 40 the limit of 16 holds. Threads are added but not ended
    // until the resolver is freed.
    unsigned wanted = r->n_outstanding + 1;
    if (wanted > WORKERS_MAX)
        wanted = WORKERS_MAX;
    if (r->n_valid_workers >= wanted)
        return 0;

    // Signals are the program's business, not the threads'.
    sigset_t all, old;
    // A new thread inherits the mask of its creator, so blocking signals around pthread_create is
    // enough.
    sigfillset(&all);
    int error = pthread_sigmask(SIG_BLOCK, &all, &old);
    if (error != 0)
        return -error;
    while (error == 0 && r->n_valid_workers < wanted) {
        error = pthread_create(&r->workers[r->n_valid_workers], nullptr, run_resolver_thread, &r->thread);
        // Raised only on success, so that resolve_free joins no thread that was not created.
        if (error == 0)
            r->n_valid_workers++;
    }
    const int restored = pthread_sigmask(SIG_SETMASK, &old, nullptr);
    return -(error != 0 ? error : restored);
}

static int alloc_query(cv_resolve *r, bool floating, RecordType type, void *userdata,
                       cv_resolve_query **ret) {
    // Refusals come before anything is allocated or counted, so a failure here leaves no query
    // behind.
    if (r->dead) // nobody may be left to answer
        return -ECONNABORTED;
    if (r->n_queries >= QUERIES_MAX)
        return -ENOBUFS;
    TRY(start_threads(r));
    // Fewer than QUERIES_MAX queries are connected, so a free slot exists and the loop ends. With
    // current_id at 300 slot 44 is tried first, then 301 with slot 45.
    while (r->query_array[r->current_id % QUERIES_MAX])
        r->current_id++;
    cv_resolve_query *q = allocate_zeroed<cv_resolve_query>();
    if (!q)
        return -ENOMEM;
    q->n_ref = 1;
    q->resolve = r;
    q->floating = floating;
    q->type = type;
    q->userdata = userdata;
    q->id = r->current_id++;
    r->query_array[q->id % QUERIES_MAX] = q;
    // Given back by resolve_query_disconnect, which looks at the same flag.
    if (!floating)
        cv_resolve_ref(r);
    list_prepend<&cv_resolve_query::links>(r->queries, q);
    r->n_queries++;
    *ret = q;
    return 0;
}

// Sends the parts as one datagram. On failure the query is freed here and the caller's pointer
// stays untouched.
static int send_request(cv_resolve_query *q, struct iovec *parts, size_t count, cv_destroy_handler destroy,
                        cv_resolve_query **ret_query) {
    struct msghdr message = {};
    message.msg_iov = parts;
    message.msg_iovlen = count;
    if (sendmsg(q->resolve->request_send_fd, &message, MSG_NOSIGNAL) < 0) {
        // Saved first, as freeing the query may change errno.
        const int error = errno;
        cv_resolve_query_unref(q);
        return -error;
    }
    q->resolve->n_outstanding++;
    // Set only after the request is out, so a failed call does not run destroy and userdata stays
    // the caller's to release.
    q->destroy_callback = destroy;
    if (ret_query)
        *ret_query = q;
    return 0;
}

// A null text becomes an empty part; "ab" counts 3 with its NUL.
static struct iovec text_part(const char *text) {
    return {const_cast<char *>(text), text ? strlen(text) + 1 : 0};
}

int resolve_getaddrinfo_with_destroy_callback(cv_resolve *r, cv_resolve_query **ret_query, const char *node,
                                              const char *service, const struct addrinfo *hints,
                                              cv_resolve_getaddrinfo_handler callback,
                                              cv_destroy_handler destroy, void *userdata) {
    check_return(r, -EINVAL);
    check_return(node || service, -EINVAL);
    check_return(callback, -EINVAL);
    check_return(!resolve_pid_changed(r), -ECHILD);

    AddrInfoRequest request = {};
    // The parts hold addresses, so the fields of request may still be filled in until sendmsg
    // reads them.
    struct iovec parts[] = {{&request, sizeof(request)}, text_part(node), text_part(service)};
    request.node_len = parts[1].iov_len;
    request.service_len = parts[2].iov_len;
    // Each length is checked alone first, so that the sum cannot wrap. The 56 bytes of the request
    // leave 10184 for both texts with their NULs.
    if (request.node_len > RECORD_MAX || request.service_len > RECORD_MAX ||
        sizeof(request) + request.node_len + request.service_len > RECORD_MAX)
        return -ENAMETOOLONG;
    if (hints) {
        request.hints_valid = true;
        request.ai_flags = hints->ai_flags;
        request.ai_family = hints->ai_family;
        request.ai_socktype = hints->ai_socktype;
        request.ai_protocol = hints->ai_protocol;
    }
    cv_resolve_query *q;
    TRY(alloc_query(r, !ret_query, REQUEST_ADDRINFO, userdata, &q));
    q->getaddrinfo_handler = callback;
    // The id exists only once alloc_query has chosen a slot, so the header is written last.
    request.header = {REQUEST_ADDRINFO, q->id, sizeof(request) + request.node_len + request.service_len};
    return send_request(q, parts, 3, destroy, ret_query);
}

int cv_resolve_getaddrinfo(cv_resolve *r, cv_resolve_query **ret_query, const char *node, const char *service,
                           const struct addrinfo *hints, cv_resolve_getaddrinfo_handler callback,
                           void *userdata) {
    return resolve_getaddrinfo_with_destroy_callback(r, ret_query, node, service, hints, callback, nullptr,
                                                     userdata);
}

int resolve_getnameinfo_with_destroy_callback(cv_resolve *r, cv_resolve_query **ret_query,
                                              const struct sockaddr *address, socklen_t length, int flags,
                                              uint64_t get, cv_resolve_getnameinfo_handler callback,
                                              cv_destroy_handler destroy, void *userdata) {
    check_return(r, -EINVAL);
    check_return(address, -EINVAL);
    check_return(length >= sizeof(struct sockaddr) && length <= sizeof(struct sockaddr_storage), -EINVAL);
    check_return(!(get & ~CV_RESOLVE_GET_BOTH), -EINVAL);
    check_return(callback, -EINVAL);
    check_return(!resolve_pid_changed(r), -ECHILD);

    cv_resolve_query *q;
    TRY(alloc_query(r, !ret_query, REQUEST_NAMEINFO, userdata, &q));
    q->getnameinfo_handler = callback;
    NameInfoRequest request = {};
    request.header = {REQUEST_NAMEINFO, q->id, sizeof(request) + length};
    request.flags = flags;
    request.sockaddr_len = length;
    // Conversion to a bool bit-field makes any nonzero value 1, so CV_RESOLVE_GET_SERVICE, which
    // is 2, is not cut down to 0.
    request.gethost = get & CV_RESOLVE_GET_HOST;
    request.getserv = get & CV_RESOLVE_GET_SERVICE;
    struct iovec parts[] = {{&request, sizeof(request)}, {const_cast<struct sockaddr *>(address), length}};
    return send_request(q, parts, 2, destroy, ret_query);
}

int cv_resolve_getnameinfo(cv_resolve *r, cv_resolve_query **ret_query, const struct sockaddr *address,
                           socklen_t length, int flags, uint64_t get, cv_resolve_getnameinfo_handler callback,
                           void *userdata) {
    return resolve_getnameinfo_with_destroy_callback(r, ret_query, address, length, flags, get, callback,
                                                     nullptr, userdata);
}

static int complete_query(cv_resolve *r, cv_resolve_query *q) {
    // Marked and counted before the callback, so that a callback which drops the query has n_done
    // lowered again correctly.
    q->done = true;
    r->n_done++;
    // The extra reference keeps the query and its results valid if the callback gives up its own.
    r->current = cv_resolve_query_ref(q);
    errno = q->error;
    h_errno = q->h_error;
    const int result = q->type == REQUEST_ADDRINFO
                           ? q->getaddrinfo_handler(q, q->ret, q->addrinfo, q->userdata)
                           : q->getnameinfo_handler(q, q->ret, q->host, q->service, q->userdata);
    r->current = nullptr;
    // Read after the callback, which may have changed it through cv_resolve_query_set_floating.
    if (q->floating) {
        resolve_query_disconnect(q);
        cv_resolve_query_unref(q);
    }
    cv_resolve_query_unref(q);
    // Any result that is not negative becomes 1, the sign that an answer was handled.
    return result < 0 ? result : 1;
}

static void fail_query(cv_resolve_query *q, int ret, int error) {
    q->ret = ret;
    q->error = error;
    q->h_error = 0;
}

// Builds one element of the result list out of a serialized one.
static int take_result(const char **at, size_t *left, struct addrinfo **ret) {
    SerializedAddrInfo entry;
    if (*left < sizeof(entry))
        return -EBADMSG;
    // Copied because an entry need not be aligned: after an address of 16 bytes and a name of 5
    // the next one starts 53 bytes further on.
    memcpy(&entry, *at, sizeof(entry));
    *left -= sizeof(entry);
    // The second comparison subtracts only after the first has shown that the address fits, so
    // neither can wrap on a huge length.
    if (entry.ai_addrlen > *left || entry.canonname_len > *left - entry.ai_addrlen)
        return -EBADMSG;

    struct addrinfo *result = allocate_zeroed<struct addrinfo>();
    if (!result)
        return -ENOMEM;
    const char *address = *at + sizeof(entry), *name = address + entry.ai_addrlen;
    result->ai_flags = entry.ai_flags;
    result->ai_family = entry.ai_family;
    result->ai_socktype = entry.ai_socktype;
    result->ai_protocol = entry.ai_protocol;
    result->ai_addrlen = static_cast<socklen_t>(entry.ai_addrlen);
    if (entry.ai_addrlen > 0)
        result->ai_addr = static_cast<struct sockaddr *>(memdup(address, entry.ai_addrlen));
    if (entry.canonname_len > 0)
        result->ai_canonname = static_cast<char *>(memdup_suffix0(name, entry.canonname_len));
    // A null pointer is a failure only where the length promised data; zero lengths leave the
    // fields null on purpose.
    if ((entry.ai_addrlen > 0 && !result->ai_addr) || (entry.canonname_len > 0 && !result->ai_canonname)) {
        free_results(result);
        return -ENOMEM;
    }
    *at = name + entry.canonname_len;
    *left -= entry.ai_addrlen + entry.canonname_len;
    *ret = result;
    return 0;
}

static int take_addrinfo(cv_resolve *r, cv_resolve_query *q, const char *record, size_t length) {
    const auto *response = reinterpret_cast<const AddrInfoResponse *>(record);
    check_return(length >= sizeof(*response), -EBADMSG);
    check_return(q->type == REQUEST_ADDRINFO, -EBADMSG);
    q->ret = response->ret;
    q->error = abs(response->error);
    q->h_error = response->h_error;

    const char *at = record + sizeof(*response);
    size_t left = length - sizeof(*response);
    // Points at the link that takes the next element, which keeps the order of the record and
    // needs no special case for the first.
    struct addrinfo **end = &q->addrinfo;
    while (left > 0) {
        const int result = take_result(&at, &left, end);
        if (result < 0) {
            // One bad element drops the whole list: the callback still runs, with EAI_SYSTEM and
            // EBADMSG or ENOMEM in errno.
            fail_query(q, EAI_SYSTEM, -result);
            free_results(q->addrinfo);
            q->addrinfo = nullptr;
            break;
        }
        end = &(*end)->ai_next;
    }
    return complete_query(r, q);
}

static int take_nameinfo(cv_resolve *r, cv_resolve_query *q, const char *record, size_t length) {
    const auto *response = reinterpret_cast<const NameInfoResponse *>(record);
    check_return(length >= sizeof(*response), -EBADMSG);
    check_return(q->type == REQUEST_NAMEINFO, -EBADMSG);
    const size_t host = response->hostlen, service = response->servlen;
    // Bounding both lengths first keeps the sum small: two names of 254 bytes and the 48 of the
    // response need 556.
    if (host > HOST_NAME_LIMIT || service > HOST_NAME_LIMIT || sizeof(*response) + host + service > length) {
        fail_query(q, EAI_SYSTEM, EIO);
        return complete_query(r, q);
    }
    q->ret = response->ret;
    q->error = abs(response->error);
    q->h_error = response->h_error;
    const char *names = record + sizeof(*response);
    // The length counts the NUL: "web" arrives as 4, and strndup copies 3 and adds its own. The
    // service starts right after the host's NUL.
    if (host > 0)
        q->host = strndup(names, host - 1);
    if (service > 0)
        q->service = strndup(names + host, service - 1);
    if ((host > 0 && !q->host) || (service > 0 && !q->service))
        fail_query(q, EAI_MEMORY, ENOMEM);
    return complete_query(r, q);
}

// A thread has ended on its own: nobody may be left to answer what is still open.
static int fail_open_queries(cv_resolve *r) {
    // From here on alloc_query refuses new queries, so the slots cannot fill up again during the
    // loop.
    __atomic_store_n(&r->dead, 1, __ATOMIC_RELEASE);
    int result = 1;
    // Goes by slots and not by the list, because each callback may drop queries and so change the
    // links.
    for (size_t i = 0; i < QUERIES_MAX; i++) {
        cv_resolve_query *q = r->query_array[i];
        if (!q || q->done)
            continue;
        fail_query(q, EAI_SYSTEM, ECONNABORTED);
        // A failing callback does not stop the others; the last negative result is the one
        // returned.
        const int completed = complete_query(r, q);
        if (completed < 0)
            result = completed;
    }
    return result;
}

static int handle_response(cv_resolve *r, const char *record, size_t length) {
    const auto *header = reinterpret_cast<const RHeader *>(record);
    check_return(length >= sizeof(*header), -EIO);
    check_return(length == header->length, -EIO);
    // Handled before the count is lowered, since this record answers no request.
    if (header->type == RESPONSE_DIED)
        return fail_open_queries(r);

    check(r->n_outstanding > 0);
    // Lowered even if the query has gone, because the request has been dealt with and
    // start_threads sizes the pool by this count.
    r->n_outstanding--;
    cv_resolve_query *q = r->query_array[header->id % QUERIES_MAX];
    // Ids 44 and 300 share slot 44, so a late answer for 44 is dropped here when 300 has taken its
    // place.
    if (!q || q->id != header->id || q->done) // nobody waits for it any more
        return 1;
    switch (header->type) {
    case RESPONSE_ADDRINFO:
        return take_addrinfo(r, q, record, length);
    case RESPONSE_NAMEINFO:
        return take_nameinfo(r, q, record, length);
    default:
        return 1;
    }
}

int cv_resolve_process(cv_resolve *r) {
    check_resolver(r);
    // A callback may not process further answers on the same resolver.
    check_return(!r->current, -EBUSY);
    // The callback may drop the last reference from outside; the resolver is then freed only when
    // this function returns.
    const OwnedResolve keep(cv_resolve_ref(r));
    // The record is read through pointers to structs with 8-byte members, so the buffer must be
    // aligned like them.
    alignas(8) char record[RECORD_MAX];
    const ssize_t length = recv(r->response_recv_fd, record, sizeof(record), 0);
    if (length < 0)
        return errno == EAGAIN || errno == EINTR ? 0 : -errno;
    if (length == 0)
        return -ECONNREFUSED;
    return handle_response(r, record, static_cast<size_t>(length));
}

int cv_resolve_wait(cv_resolve *r, uint64_t timeout_usec) {
    check_resolver(r);
    // With every query finished no answer is due, and waiting would only run into the timeout.
    if (r->n_done >= r->n_queries)
        return 0;
    int ready;
    do
        ready = fd_wait_for_event(r->response_recv_fd, POLLIN, timeout_usec);
    while (ready == -EINTR);
    TRY(ready);
    // Handles one record at most, which may belong to another query. To wait for a certain one,
    // check cv_resolve_query_is_done and call again.
    return ready == 0 ? -ETIMEDOUT : cv_resolve_process(r);
}

// The descriptor stays the resolver's and must not be closed by the caller.
int cv_resolve_get_fd(cv_resolve *r) {
    check_resolver(r);
    return r->response_recv_fd;
}

int cv_resolve_get_events(cv_resolve *r) {
    check_resolver(r);
    return r->n_queries > r->n_done ? POLLIN : 0;
}

int cv_resolve_get_timeout(cv_resolve *r, uint64_t *ret_usec) {
    check_resolver(r);
    check_return(ret_usec, -EINVAL);
    *ret_usec = UINT64_MAX;
    return 0;
}

static int io_callback(cv_event_source *, int, uint32_t, void *userdata) {
    const int r = cv_resolve_process(static_cast<cv_resolve *>(userdata));
    return r < 0 ? r : 1;
}

// The event source gets the resolver as a plain pointer, without a reference; resolve_free
// detaches it before the memory goes.
int cv_resolve_attach_event(cv_resolve *r, cv_event *event, int64_t priority) {
    check_resolver(r);
    check_return(!r->event, -EBUSY);
    if (event)
        r->event = cv_event_ref(event);
    else
        TRY(cv_event_default(&r->event));
    int result = cv_event_add_io(r->event, &r->event_source, r->response_recv_fd, EPOLLIN, io_callback, r);
    if (result >= 0)
        result = cv_event_source_set_priority(r->event_source, priority);
    // Undoes a half-made attachment, so that a later attempt does not meet -EBUSY.
    if (result < 0)
        (void) cv_resolve_detach_event(r);
    return result;
}

int cv_resolve_detach_event(cv_resolve *r) {
    check_resolver(r);
    if (!r->event)
        return 0;
    r->event_source = cv_event_source_disable_unref(r->event_source);
    r->event = cv_event_unref(r->event);
    return 1;
}

cv_event *cv_resolve_get_event(cv_resolve *r) {
    check_return(r, nullptr);
    check_return(!resolve_pid_changed(r), nullptr);
    return r->event;
}

// Gives -EINVAL once the query is off its resolver, as a floating one is after its callback.
int cv_resolve_query_is_done(cv_resolve_query *q) {
    check_query(q);
    return q->done;
}

void *cv_resolve_query_get_userdata(cv_resolve_query *q) {
    check_return(q && q->resolve, nullptr);
    check_return(!resolve_pid_changed(q->resolve), nullptr);
    return q->userdata;
}

// Null is returned both for a refused call and for a former value of null.
void *cv_resolve_query_set_userdata(cv_resolve_query *q, void *userdata) {
    check_return(q && q->resolve, nullptr);
    check_return(!resolve_pid_changed(q->resolve), nullptr);
    void *old = q->userdata;
    q->userdata = userdata;
    return old;
}

cv_resolve *cv_resolve_query_get_resolve(cv_resolve_query *q) {
    check_return(q && q->resolve, nullptr);
    check_return(!resolve_pid_changed(q->resolve), nullptr);
    return q->resolve;
}

// Needs no resolver, so it also works on a disconnected query. Returns 1 if a callback is set and
// 0 if not.
int cv_resolve_query_get_destroy_callback(cv_resolve_query *q, cv_destroy_handler *ret) {
    check_return(q, -EINVAL);
    if (ret)
        *ret = q->destroy_callback;
    return q->destroy_callback != nullptr;
}

int cv_resolve_query_set_destroy_callback(cv_resolve_query *q, cv_destroy_handler callback) {
    check_return(q, -EINVAL);
    q->destroy_callback = callback;
    return 0;
}

int cv_resolve_query_get_floating(cv_resolve_query *q) {
    check_return(q, -EINVAL);
    return q->floating;
}

// Swaps who keeps whom alive, and returns 1 on a change and 0 without one. The caller's own
// reference to the query is not taken over when it becomes floating and must still be dropped.
int cv_resolve_query_set_floating(cv_resolve_query *q, int floating) {
    check_return(q, -EINVAL);
    if (q->floating == !!floating)
        return 0;
    if (!q->resolve)
        return -ESTALE;
    // Set before the references move: dropping the resolver below may free it, and resolve_free
    // insists that each query left on it is floating.
    q->floating = floating;
    if (floating) {
        cv_resolve_query_ref(q);
        cv_resolve_unref(q->resolve);
    } else {
        // The resolver is referenced first. Should the query's last reference go next,
        // resolve_query_disconnect gives this one back.
        cv_resolve_ref(q->resolve);
        cv_resolve_query_unref(q);
    }
    return 1;
}
