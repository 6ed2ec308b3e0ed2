#pragma once
// Resolves names without blocking: the C library's calls run in threads of their own, and each answer comes
// back as a callback in the caller's thread.
//
// A query that is asked for by its pointer belongs to the caller; one without goes away after its callback.
#include "fundamental/api.h"
#include "libcorvane/cv-event/event-loop.h"

#include <netdb.h>
#include <stdint.h>
#include <sys/socket.h>

struct cv_resolve;
struct cv_resolve_query;

constexpr uint64_t CV_RESOLVE_GET_HOST = 1;
constexpr uint64_t CV_RESOLVE_GET_SERVICE = 2;
constexpr uint64_t CV_RESOLVE_GET_BOTH = CV_RESOLVE_GET_HOST | CV_RESOLVE_GET_SERVICE;

// ret is what the C library's call returned; errno and h_errno are set as after it. Results live as long as
// the query.
typedef int (*cv_resolve_getaddrinfo_handler)(cv_resolve_query *q, int ret, const struct addrinfo *result,
                                              void *userdata);
typedef int (*cv_resolve_getnameinfo_handler)(cv_resolve_query *q, int ret, const char *host,
                                              const char *service, void *userdata);

CV_API_BEGIN
int cv_resolve_new(cv_resolve **ret);
int cv_resolve_default(cv_resolve **ret); // that of the calling thread; 1 when it is new
cv_resolve *cv_resolve_ref(cv_resolve *resolve);
// The last one waits for lookups under way, which takes seconds where no server answers.
cv_resolve *cv_resolve_unref(cv_resolve *resolve);
int cv_resolve_get_tid(cv_resolve *resolve, pid_t *ret);

// Driving it by hand: 1 when an answer was handled, 0 when there was none.
int cv_resolve_get_fd(cv_resolve *resolve);
int cv_resolve_get_events(cv_resolve *resolve);
int cv_resolve_get_timeout(cv_resolve *resolve, uint64_t *ret_usec);
int cv_resolve_process(cv_resolve *resolve);
int cv_resolve_wait(cv_resolve *resolve, uint64_t timeout_usec);

int cv_resolve_attach_event(cv_resolve *resolve, cv_event *event, int64_t priority);
int cv_resolve_detach_event(cv_resolve *resolve);
cv_event *cv_resolve_get_event(cv_resolve *resolve);

int cv_resolve_getaddrinfo(cv_resolve *resolve, cv_resolve_query **ret_query, const char *node,
                           const char *service, const struct addrinfo *hints,
                           cv_resolve_getaddrinfo_handler callback, void *userdata);
int cv_resolve_getnameinfo(cv_resolve *resolve, cv_resolve_query **ret_query, const struct sockaddr *address,
                           socklen_t length, int flags, uint64_t get, cv_resolve_getnameinfo_handler callback,
                           void *userdata);
int resolve_getaddrinfo_with_destroy_callback(cv_resolve *resolve, cv_resolve_query **ret_query,
                                              const char *node, const char *service,
                                              const struct addrinfo *hints,
                                              cv_resolve_getaddrinfo_handler callback,
                                              cv_destroy_handler destroy, void *userdata);
int resolve_getnameinfo_with_destroy_callback(cv_resolve *resolve, cv_resolve_query **ret_query,
                                              const struct sockaddr *address, socklen_t length, int flags,
                                              uint64_t get, cv_resolve_getnameinfo_handler callback,
                                              cv_destroy_handler destroy, void *userdata);

cv_resolve_query *cv_resolve_query_ref(cv_resolve_query *q);
cv_resolve_query *cv_resolve_query_unref(cv_resolve_query *q);
int cv_resolve_query_is_done(cv_resolve_query *q);
void *cv_resolve_query_get_userdata(cv_resolve_query *q);
void *cv_resolve_query_set_userdata(cv_resolve_query *q, void *userdata);
cv_resolve *cv_resolve_query_get_resolve(cv_resolve_query *q);
int cv_resolve_query_get_destroy_callback(cv_resolve_query *q, cv_destroy_handler *ret);
int cv_resolve_query_set_destroy_callback(cv_resolve_query *q, cv_destroy_handler callback);
int cv_resolve_query_get_floating(cv_resolve_query *q);
int cv_resolve_query_set_floating(cv_resolve_query *q, int floating);
CV_API_END

using OwnedResolve = Owned<cv_resolve, cv_resolve_unref>;
using OwnedResolveQuery = Owned<cv_resolve_query, cv_resolve_query_unref>;
