#pragma once
// Varlink: requests and answers between programs of one machine, each a JSON object that ends with a NUL
// byte. A Varlink object is one connection, on the client's and on the server's side alike.
//
// A connection never blocks by itself. Either an event loop drives it, or the caller does:
//     while ((r = varlink_process(link)) > 0 || (r == 0 && (r = varlink_wait(link, USEC_INFINITY)) > 0)) …
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"

#include <stdint.h>
#include <sys/types.h>

struct JsonVariant;
struct Varlink;
struct VarlinkServer;
struct cv_event;

enum VarlinkReplyFlags : unsigned {
    VARLINK_REPLY_ERROR = 1u << 0,
    VARLINK_REPLY_CONTINUES = 1u << 1, // more replies follow
    VARLINK_REPLY_LOCAL = 1u << 2,     // an error that didn't come from the peer
};
CV_FLAGS(VarlinkReplyFlags);

enum VarlinkMethodFlags : unsigned {
    VARLINK_METHOD_ONEWAY = 1u << 0, // the caller wants no reply
    VARLINK_METHOD_MORE = 1u << 2,   // the caller takes several replies
};
CV_FLAGS(VarlinkMethodFlags);

// Errors that a connection reports to its own side.
#define VARLINK_ERROR_DISCONNECTED "io.corvane.Disconnected"
#define VARLINK_ERROR_TIMEOUT "io.corvane.TimedOut"
#define VARLINK_ERROR_PROTOCOL "io.corvane.Protocol"

// Parameters and error name belong to the connection and are valid during the call. Local errors have no
// parameters.
typedef int (*VarlinkReply)(Varlink *link, JsonVariant *parameters, const char *error_id,
                            VarlinkReplyFlags flags, void *userdata);
// Answers with varlink_reply() or varlink_error(), at once or, unless the call is one-way, later; a negative
// result is sent as an error.
typedef int (*VarlinkMethod)(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags,
                             void *userdata);

CV_API_BEGIN
Varlink *varlink_ref(Varlink *link);
Varlink *varlink_unref(Varlink *link);
int varlink_close(Varlink *link); // 1: closed now, 0: it was already
Varlink *varlink_close_unref(Varlink *link);
Varlink *varlink_flush_close_unref(Varlink *link);

int varlink_set_description(Varlink *link, const char *description);
void *varlink_set_userdata(Varlink *link, void *userdata); // returns the previous one
void *varlink_get_userdata(Varlink *link);
VarlinkServer *varlink_get_server(Varlink *link);
cv_event *varlink_get_event(Varlink *link);

// Takes one step. 1: there may be more to do, 0: nothing until something happens at the descriptor.
int varlink_process(Varlink *link);
int varlink_wait(Varlink *link, usec_t timeout); // 0 when the time is over
int varlink_flush(Varlink *link);                // waits until everything is written
int varlink_is_idle(Varlink *link);

// For a loop of the caller's own.
int varlink_get_fd(Varlink *link);
int varlink_get_events(Varlink *link);
int varlink_get_timeout(Varlink *link, usec_t *ret);             // 1 and a monotonic time, 0 and infinity
int varlink_set_relative_timeout(Varlink *link, usec_t timeout); // how long replies may take

int varlink_attach_event(Varlink *link, cv_event *event, int64_t priority);
void varlink_detach_event(Varlink *link);

int varlink_get_peer_uid(Varlink *link, uid_t *ret);
int varlink_get_peer_pid(Varlink *link, pid_t *ret);

// Descriptors travel with messages once both sides allow it.
int varlink_set_allow_fd_passing_input(Varlink *link, bool on);
int varlink_set_allow_fd_passing_output(Varlink *link, bool on);
// Put a descriptor into the next message; the result is its index there. push takes it over on success.
int varlink_push_fd(Varlink *link, int fd);
int varlink_dup_fd(Varlink *link, int fd);
int varlink_reset_fds(Varlink *link);
// Descriptors of the message that is being handled; take hands them over.
int varlink_peek_fd(Varlink *link, size_t i);
int varlink_take_fd(Varlink *link, size_t i);

// From now on the peer's messages are kept out of the log and are erased from memory after use.
void varlink_set_input_sensitive(Varlink *link);
CV_API_END

using OwnedVarlink = Owned<Varlink, varlink_unref>;
using OwnedVarlinkClose = Owned<Varlink, varlink_close_unref>;
