/*
 * Runs one connection as a state machine whose state field decides what may happen next.
 * varlink_process() takes a single step from a fixed list: write, hand over a reply or call,
 * parse, read, or deal with a lost peer or a reply that is late. The steps share the buffers and
 * the current message, which has to be cleared before the next one is handled. An attached event
 * loop repeats the steps through its sources; without one, a caller alternates varlink_process()
 * and varlink_wait(). Closing sets the state first, then detaches from the server and then
 * releases the resources.
 */
#include "shared/varlink/varlink-link.h"

#include "basic/io/transfer-loops.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/child-process.h"
#include "basic/process/process-facts.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/name-table.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"
#include "shared/json/json-build.h"
#include "shared/varlink/varlink-internal.h"

#include <limits.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/stat.h>

static constexpr NameTable<VarlinkState, _VARLINK_STATE_MAX> varlink_states{{
    {VARLINK_IDLE_CLIENT, "idle-client"},
    {VARLINK_AWAITING_REPLY, "awaiting-reply"},
    {VARLINK_AWAITING_REPLY_MORE, "awaiting-reply-more"},
    {VARLINK_CALLING, "calling"},
    {VARLINK_CALLED, "called"},
    {VARLINK_PROCESSING_REPLY, "processing-reply"},
    {VARLINK_IDLE_SERVER, "idle-server"},
    {VARLINK_PROCESSING_METHOD, "processing-method"},
    {VARLINK_PROCESSING_METHOD_MORE, "processing-method-more"},
    {VARLINK_PROCESSING_METHOD_ONEWAY, "processing-method-oneway"},
    {VARLINK_PROCESSED_METHOD, "processed-method"},
    {VARLINK_PENDING_METHOD, "pending-method"},
    {VARLINK_PENDING_METHOD_MORE, "pending-method-more"},
    {VARLINK_PENDING_DISCONNECT, "pending-disconnect"},
    {VARLINK_PENDING_TIMEOUT, "pending-timeout"},
    {VARLINK_PROCESSING_DISCONNECT, "processing-disconnect"},
    {VARLINK_PROCESSING_TIMEOUT, "processing-timeout"},
    {VARLINK_PROCESSING_FAILURE, "processing-failure"},
    {VARLINK_DISCONNECTED, "disconnected"},
}};
static_assert(varlink_states.complete());

// A new connection starts in _VARLINK_STATE_INVALID, which is negative and has no entry in the
// name table, so its first state is logged without a predecessor.
void varlink_set_state(Varlink *link, VarlinkState state) {
    if (link->state < 0)
        varlink_log(link, "Setting state %s", varlink_states.name(state));
    else
        varlink_log(link, "Changing state %s %s %s", varlink_states.name(link->state),
                    special_glyph(GLYPH_RIGHT), varlink_states.name(state));
    link->state = state;
}

int varlink_new(Varlink **ret) {
    *ret = TRY_NEW(make_object<Varlink>());
    return 0;
}

// Drops the message together with the descriptors that came with it. Whoever wants to keep a
// descriptor must call varlink_take_fd() before this, which puts -EBADF in its slot.
void varlink_clear_current(Varlink *link) {
    link->current = json_variant_unref(link->current);
    link->current_method = nullptr;
    link->input_fds.close();
}

// The sources carry the bare link pointer as their userdata and hold no reference, so they must be
// gone before the connection is freed.
static void varlink_detach_event_sources(Varlink *link) {
    link->io_event_source = cv_event_source_disable_unref(link->io_event_source);
    link->time_event_source = cv_event_source_disable_unref(link->time_event_source);
    link->quit_event_source = cv_event_source_disable_unref(link->quit_event_source);
    link->defer_event_source = cv_event_source_disable_unref(link->defer_event_source);
}

// The connection itself stays open. With link->event null again, varlink_attach_event() accepts it
// for another loop.
void varlink_detach_event(Varlink *link) {
    if (!link)
        return;
    varlink_detach_event_sources(link);
    link->event = cv_event_unref(link->event);
}

// A closed connection gets here twice, from varlink_close() and later from varlink_destroy(), so
// the fields are reset as they are released. The sources go before the descriptor is closed, since
// its number can be reused at once and the loop must not watch a stranger's file.
static void varlink_clear(Varlink *link) {
    varlink_detach_event_sources(link);
    link->fd = safe_close(link->fd);
    varlink_clear_current(link);
    varlink_clear_transfers(link);
    link->event = cv_event_unref(link->event);
    if (link->child_pid > 0) {
        // Only a plain 0 spares the process; an error from the check still leads to the signal.
        if (pid_is_my_child(link->child_pid) != 0) // a forked child leaves its parent's program alone
            (void) sigterm_wait(link->child_pid);
        // Without the reset, the second run could signal an unrelated process that has got the
        // same PID since.
        link->child_pid = 0;
    }
}

static void varlink_destroy(Varlink *link) {
    // A server must have let go of the connection before the last reference falls. varlink_close()
    // sees to that through detach(), so a server's connection has to be closed, not just
    // unreferenced.
    check(!link->server);
    varlink_clear(link);
    free(link->description);
    destroy_object(link);
}

Varlink *varlink_ref(Varlink *link) {
    if (link) {
        check(link->n_ref > 0 && link->n_ref < UINT_MAX);
        link->n_ref++;
    }
    return link;
}

// Returns null so that a caller can release and reset its pointer in one assignment. Dropping the
// last reference closes the descriptor, but output that still waits is not flushed.
Varlink *varlink_unref(Varlink *link) {
    if (link) {
        check(link->n_ref > 0);
        if (--link->n_ref == 0)
            varlink_destroy(link);
    }
    return nullptr;
}

// Returns 1 when this call closed the connection and 0 when it was closed before.
int varlink_close(Varlink *link) {
    check_return(link, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return 0;
    // Set before anything is released, so that a nested varlink_close(), for example from a
    // callback during detach(), finds the work taken and returns 0.
    varlink_set_state(link, VARLINK_DISCONNECTED);
    // detach() may drop the server's reference, and varlink_clear() below still needs the object.
    const OwnedVarlink keep(varlink_ref(link));
    if (link->server_side)
        link->server_side->detach(link);
    varlink_clear(link);
    return 1;
}

Varlink *varlink_close_unref(Varlink *link) {
    if (link)
        (void) varlink_close(link);
    return varlink_unref(link);
}

// Waits without a limit while the peer doesn't read. When flushing fails, the connection is closed
// all the same and the rest of the output is lost.
Varlink *varlink_flush_close_unref(Varlink *link) {
    if (link)
        (void) varlink_flush(link);
    return varlink_close_unref(link);
}

int varlink_set_description(Varlink *link, const char *description) {
    check_return(link, -EINVAL);
    return free_and_strdup(&link->description, description);
}

void *varlink_set_userdata(Varlink *link, void *userdata) {
    check_return(link, nullptr);
    void *previous = link->userdata;
    link->userdata = userdata;
    return previous;
}

void *varlink_get_userdata(Varlink *link) {
    check_return(link, nullptr);
    return link->userdata;
}

VarlinkServer *varlink_get_server(Varlink *link) {
    check_return(link, nullptr);
    return link->server;
}

cv_event *varlink_get_event(Varlink *link) {
    check_return(link, nullptr);
    return link->event;
}

void varlink_set_input_sensitive(Varlink *link) { link->input.sensitive = true; }

int varlink_sanitize_parameters(const Varlink *link, JsonVariant **v) {
    if (!*v)
        *v = JSON_VARIANT_CONST_EMPTY_OBJECT;
    if (!json_variant_is_object(*v))
        return varlink_log_errno(link, -EINVAL, "Failed to sanitize parameters: %m");
    return 0;
}

int varlink_build_parameters(const Varlink *link, JsonVariant **ret, va_list items) {
    const int r = json_buildv(ret, items);
    return r < 0 ? varlink_log_errno(link, r, "Failed to build json message: %m") : 0;
}

// The steps of varlink_process(): 1 when something was done, 0 when there was nothing to do.

void varlink_dispatch_local_error(Varlink *link, const char *error_id) {
    // Tells the callback about an end that no message from the peer announced. Its parameters are
    // null here, while a reply from the peer brings at least an empty object, so a callback must
    // look at the error before it touches them.
    if (!link->reply_callback)
        return;
    const int r = link->reply_callback(link, nullptr, error_id, VARLINK_REPLY_ERROR | VARLINK_REPLY_LOCAL,
                                       link->userdata);
    if (r < 0)
        log_debug_errno(r, "Reply callback returned error, ignoring: %m");
}

namespace {
// The pointers are borrowed from the message and hold only as long as it lives.
struct Reply {
    const char *error_id = nullptr;
    JsonVariant *parameters = nullptr;
    VarlinkReplyFlags flags = {};
};
} // namespace

// Accepts just the three known fields with their right types. A second "error" or "parameters"
// fails its condition, falls through to the last branch and makes the whole message invalid, as an
// unknown field does.
static bool read_reply(JsonVariant *message, bool may_continue, Reply &reply) {
    if (!json_variant_is_object(message))
        return false;
    for (auto [name, value] : json_members(message))
        if (streq(name, "error") && !reply.error_id && json_variant_is_string(value)) {
            reply.error_id = json_variant_string(value);
            reply.flags |= VARLINK_REPLY_ERROR;
        } else if (streq(name, "parameters") && !reply.parameters && json_variant_is_object(value))
            reply.parameters = value;
        else if (streq(name, "continues") && !(reply.flags & VARLINK_REPLY_CONTINUES) &&
                 json_variant_is_boolean(value))
            reply.flags |= flag_if(json_variant_boolean(value), VARLINK_REPLY_CONTINUES);
        else
            return false;
    if (!reply.parameters)
        reply.parameters = JSON_VARIANT_CONST_EMPTY_OBJECT;
    // Only a call that asked for several replies may get one with "continues", and an error is
    // final. So {"continues": true} is refused in VARLINK_AWAITING_REPLY but accepted in
    // VARLINK_AWAITING_REPLY_MORE.
    return !(reply.flags & VARLINK_REPLY_CONTINUES) || (may_continue && !reply.error_id);
}

// Needs a parsed message in link->current and a state that waits for one. A malformed reply ends
// the connection, because nothing after it could be matched to a call with confidence.
static int varlink_dispatch_reply(Varlink *link) {
    if (!awaits_reply(link->state) || !link->current)
        return 0;
    check(link->n_pending > 0);

    Reply reply;
    if (!read_reply(link->current, link->state == VARLINK_AWAITING_REPLY_MORE, reply)) {
        varlink_set_state(link, VARLINK_PROCESSING_FAILURE);
        varlink_dispatch_local_error(link, VARLINK_ERROR_PROTOCOL);
        (void) varlink_close(link);
        return 1;
    }
    // A synchronous caller picks up the reply itself: the message stays in link->current, no
    // callback runs and n_pending is left alone. VARLINK_CALLED is not a waiting state, so this
    // step won't take the same message again.
    if (link->state == VARLINK_CALLING) {
        varlink_set_state(link, VARLINK_CALLED);
        return 1;
    }

    varlink_set_state(link, VARLINK_PROCESSING_REPLY);
    if (link->reply_callback) {
        const OwnedJson keep(json_variant_ref(link->current)); // the callback may close the connection
        const int r =
            link->reply_callback(link, reply.parameters, reply.error_id, reply.flags, link->userdata);
        if (r < 0)
            log_debug_errno(r, "Reply callback returned error, ignoring: %m");
    }
    varlink_clear_current(link);
    // The callback may have closed the connection. Its new state must stand, and going on would
    // bring a dead connection back to life.
    if (link->state != VARLINK_PROCESSING_REPLY)
        return 1;
    // An intermediate reply leaves n_pending as it is, since the call is still open. A final one
    // counts down: from 2 to 1 the connection keeps waiting, from 1 to 0 it becomes idle.
    if (reply.flags & VARLINK_REPLY_CONTINUES)
        varlink_set_state(link, VARLINK_AWAITING_REPLY_MORE);
    else
        varlink_set_state(link, --link->n_pending > 0 ? VARLINK_AWAITING_REPLY : VARLINK_IDLE_CLIENT);
    return 1;
}

static int dispatch_method_call(Varlink *link) {
    return link->server_side ? link->server_side->dispatch_method(link) : 0;
}

// Once the peer has stopped sending, the connection is lost if we can't write either or if the
// state needs more input. A server in the middle of a method may still answer a peer that closed
// only its sending side.
static bool peer_is_gone(const Varlink *link) {
    if (link->read_disconnected && (link->write_disconnected || reads_messages(link->state)))
        return true;
    // An idle client doesn't poll for input and so wouldn't notice the end of the stream; a failed
    // write or a hangup has to tell it.
    if (link->state == VARLINK_IDLE_CLIENT)
        return link->write_disconnected || link->got_pollhup;
    // After a hangup nobody is left to take the answer that is still to come.
    return IN_SET(link->state, VARLINK_PENDING_METHOD, VARLINK_PENDING_METHOD_MORE) && link->got_pollhup;
}

// Output that can still be written goes out first. As this test comes after parsing and reading in
// the step list, messages that arrived before the peer left are handled before the connection is
// given up.
static int varlink_test_disconnect(Varlink *link) {
    if (!is_alive(link->state) || link->connect_in_progress ||
        (has_output(link) && !link->write_disconnected) || !peer_is_gone(link))
        return 0;
    varlink_set_state(link, VARLINK_PENDING_DISCONNECT);
    return 1;
}

// Only marks the connection; varlink_dispatch_timeout() reports it in a later step. A deadline
// that is reached exactly counts as passed.
static int varlink_test_timeout(Varlink *link) {
    usec_t deadline;
    if (!awaits_reply(link->state) || varlink_get_timeout(link, &deadline) <= 0 ||
        now(CLOCK_MONOTONIC) < deadline)
        return 0;
    varlink_set_state(link, VARLINK_PENDING_TIMEOUT);
    return 1;
}

// Common end for lost and late connections. The state leaves `pending` before the callback runs,
// so a nested varlink_process() can't report the same end twice. Closing afterwards does no harm
// if the callback has closed the connection already.
static int report_end(Varlink *link, VarlinkState pending, VarlinkState processing, const char *error_id) {
    if (link->state != pending)
        return 0;
    varlink_set_state(link, processing);
    varlink_dispatch_local_error(link, error_id);
    (void) varlink_close(link);
    return 1;
}

static int varlink_dispatch_disconnect(Varlink *link) {
    return report_end(link, VARLINK_PENDING_DISCONNECT, VARLINK_PROCESSING_DISCONNECT,
                      VARLINK_ERROR_DISCONNECTED);
}

static int varlink_dispatch_timeout(Varlink *link) {
    return report_end(link, VARLINK_PENDING_TIMEOUT, VARLINK_PROCESSING_TIMEOUT, VARLINK_ERROR_TIMEOUT);
}

// The order matters: a message is dispatched before the next is parsed, and buffered bytes are
// parsed before more are read. The tests for a lost peer and a timeout come after these, so they
// only count when no transfer got anywhere. The first step with a result other than 0 ends the
// round.
static int take_one_step(Varlink *link) {
    static constexpr struct {
        int (*take)(Varlink *link);
        const char *failure;
    } steps[] = {
        {varlink_write, "Write failed"},
        {varlink_dispatch_reply, "Reply dispatch failed"},
        {dispatch_method_call, "Method dispatch failed"},
        {varlink_parse_message, "Message parsing failed"},
        {varlink_read, "Read failed"},
        {varlink_test_disconnect, "Disconnect test failed"},
        {varlink_dispatch_disconnect, "Disconnect dispatch failed"},
        {varlink_test_timeout, "Timeout test failed"},
        {varlink_dispatch_timeout, "Timeout dispatch failed"},
    };
    for (const auto &step : steps) {
        const int r = step.take(link);
        if (r < 0)
            return varlink_log_errno(link, r, "%s: %m", step.failure);
        if (r > 0)
            return r;
    }
    return 0;
}

// Returns 1 when a step was taken and the caller should call again, 0 when it may wait for an
// event, and a negative error.
int varlink_process(Varlink *link) {
    check_return(link, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return varlink_log_errno(link, synthetic_errno(ENOTCONN), "Not connected.");

    const OwnedVarlink keep(varlink_ref(link)); // callbacks may drop the last other reference
    int r = take_one_step(link);
    // Null without an event loop, and also when the step just closed the connection and thereby
    // detached its sources.
    if (link->defer_event_source) {
        // A connection that got on, or failed, has more to do without an event at its descriptor.
        const int q =
            cv_event_source_set_enabled(link->defer_event_source, r != 0 ? CV_EVENT_ON : CV_EVENT_OFF);
        if (q < 0 && r >= 0)
            r = varlink_log_errno(link, q, "Failed to enable deferred event source: %m");
    }
    // A first failure goes through VARLINK_PENDING_DISCONNECT, so the next call still tells the
    // reply callback that the connection is lost. If the connection was already past use, it is
    // closed right away.
    if (r < 0) {
        if (is_alive(link->state))
            varlink_set_state(link, VARLINK_PENDING_DISCONNECT);
        else
            (void) varlink_close(link);
    }
    return r;
}

// Serves both varlink_wait(), with poll flags, and the event loop, with epoll flags; on Linux the
// bits used here have the same values.
static void handle_revents(Varlink *link, int revents) {
    // A hangup during the connection attempt only ends the attempt and isn't noted in got_pollhup.
    if (link->connect_in_progress) {
        if (revents & (POLLOUT | POLLHUP)) {
            varlink_log(link, "Asynchronous connection completed.");
            link->connect_in_progress = false;
        }
    } else if (revents & POLLHUP) {
        varlink_log(link, "Got POLLHUP from socket.");
        link->got_pollhup = true;
    }
}

int varlink_get_fd(Varlink *link) {
    check_return(link, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return varlink_log_errno(link, synthetic_errno(ENOTCONN), "Not connected.");
    if (link->fd < 0)
        return varlink_log_errno(link, synthetic_errno(EBADF), "No valid fd.");
    return link->fd;
}

int varlink_get_events(Varlink *link) {
    check_return(link, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return varlink_log_errno(link, synthetic_errno(ENOTCONN), "Not connected.");
    // A socket becomes writable when its connection attempt is over, so nothing else is worth
    // waiting for until then.
    if (link->connect_in_progress)
        return EPOLLOUT;
    int events = 0;
    // While a message is being handled or buffered bytes wait for the parser, no input is asked
    // for. Otherwise unread data in the socket would wake the loop again and again although
    // varlink_read() isn't due yet.
    if (!link->read_disconnected && reads_messages(link->state) && !link->current &&
        link->input_unscanned == 0)
        events |= EPOLLIN;
    if (!link->write_disconnected && has_output(link))
        events |= EPOLLOUT;
    return events;
}

// Returns 1 and the absolute deadline while a reply is awaited, otherwise 0 and USEC_INFINITY.
// With a timestamp of 100 s and the default of 45 s the deadline is 145 s.
int varlink_get_timeout(Varlink *link, usec_t *ret) {
    check_return(link, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return varlink_log_errno(link, synthetic_errno(ENOTCONN), "Not connected.");
    const bool limited = awaits_reply(link->state) && link->timeout != USEC_INFINITY;
    if (ret)
        *ret = limited ? usec_add(link->timestamp, link->timeout) : USEC_INFINITY;
    return limited;
}

// Takes effect for a call already under way, as the deadline is computed anew at each query.
// USEC_INFINITY turns the limit off; 0 is refused.
int varlink_set_relative_timeout(Varlink *link, usec_t timeout) {
    check_return(link, -EINVAL);
    check_return(timeout > 0, -EINVAL);
    link->timeout = timeout;
    return 0;
}

// Returns 1 when varlink_process() should run again and 0 when the time is over. The nearer limit
// wins: with 2 s left for the reply and a timeout of 5 s it waits 2 s, and the next
// varlink_process() finds the reply overdue.
int varlink_wait(Varlink *link, usec_t timeout) {
    check_return(link, -EINVAL);
    usec_t deadline;
    if (TRY(varlink_get_timeout(link, &deadline)) > 0) {
        const usec_t left = usec_sub(deadline, now(CLOCK_MONOTONIC));
        timeout = left < timeout ? left : timeout;
    }
    const int fd = TRY(varlink_get_fd(link));
    const int r = fd_wait_for_event(fd, TRY(varlink_get_events(link)), timeout);
    // An interrupted wait counts as progress, so the caller goes through its loop once more
    // instead of failing.
    if (r == -EAGAIN || r == -EINTR)
        return 1;
    if (r <= 0)
        return r;
    handle_revents(link, r);
    return 1;
}

// Only writes; input isn't read and no callback runs meanwhile. Returns 1 if something was
// written, 0 if nothing was waiting, and -ETIME when the deadline passes first.
static int flush_until(Varlink *link, usec_t deadline) {
    if (link->state == VARLINK_DISCONNECTED)
        return varlink_log_errno(link, synthetic_errno(ENOTCONN), "Not connected.");
    int written = 0;
    while (has_output(link)) {
        // Only a connection in use writes: for any other one the wait would never end.
        if (link->write_disconnected || !is_alive(link->state))
            return -ECONNRESET;
        if (TRY(varlink_write(link)) > 0) {
            written = 1;
            continue;
        }
        // Worked out anew in each round, so that interruptions and small writes can't stretch the
        // total time.
        const usec_t left = deadline == USEC_INFINITY ? deadline : usec_sub(deadline, now(CLOCK_MONOTONIC));
        const int r = fd_wait_for_event(link->fd, POLLOUT, left);
        if (r == -EAGAIN || r == -EINTR)
            continue;
        if (r < 0)
            return varlink_log_errno(link, r, "Poll failed on fd: %m");
        if (r == 0)
            return -ETIME;
        handle_revents(link, r);
    }
    return written;
}

int varlink_flush(Varlink *link) {
    check_return(link, -EINVAL);
    return flush_until(link, USEC_INFINITY);
}

// A disconnected connection counts as idle too, since nothing is under way on it.
int varlink_is_idle(Varlink *link) {
    check_return(link, -EINVAL);
    return IN_SET(link->state, VARLINK_IDLE_CLIENT, VARLINK_IDLE_SERVER, VARLINK_DISCONNECTED);
}

static int io_callback(cv_event_source *, int, uint32_t revents, void *userdata) {
    auto *link = static_cast<Varlink *>(userdata);
    handle_revents(link, static_cast<int>(revents));
    (void) varlink_process(link);
    return 1;
}

static int time_callback(cv_event_source *, uint64_t, void *userdata) {
    (void) varlink_process(static_cast<Varlink *>(userdata));
    return 1;
}

// Goes on with work that no descriptor event will announce, such as a second message that arrived
// in the same read as the first.
static int defer_callback(cv_event_source *, void *userdata) {
    (void) varlink_process(static_cast<Varlink *>(userdata));
    return 1;
}

// The program is about to end, and no peer that stopped reading may hold it up for ever.
static int quit_callback(cv_event_source *, void *userdata) {
    auto *link = static_cast<Varlink *>(userdata);
    // A connection without a reply timeout still gets a finite limit here, the default of 45 s.
    const usec_t limit = link->timeout == USEC_INFINITY ? VARLINK_DEFAULT_TIMEOUT_USEC : link->timeout;
    usec_t deadline = usec_add(now(CLOCK_MONOTONIC), limit);
    if (link->server) { // whose connections share one limit: many such peers can't add theirs up
        // The earliest deadline wins. If the first connection starts at 100 s and sets 145 s, a
        // second one that starts at 140 s gets the 5 s that are left, not 45 s of its own.
        if (deadline < link->server->flush_deadline)
            link->server->flush_deadline = deadline;
        deadline = link->server->flush_deadline;
    }
    (void) flush_until(link, deadline);
    (void) varlink_close(link);
    return 1;
}

// Derives the wanted events and the timer from the connection's state before the loop waits. That
// is why code that changes the state, the output or the timeout doesn't have to update the sources
// itself.
static int prepare_callback(cv_event_source *, void *userdata) {
    auto *link = static_cast<Varlink *>(userdata);
    const int events = TRY(varlink_get_events(link));
    int r = cv_event_source_set_io_events(link->io_event_source, static_cast<uint32_t>(events));
    if (r < 0)
        return varlink_log_errno(link, r, "Failed to set source events: %m");
    usec_t deadline;
    const bool limited = TRY(varlink_get_timeout(link, &deadline)) > 0;
    if (limited && (r = cv_event_source_set_time(link->time_event_source, deadline)) < 0)
        return varlink_log_errno(link, r, "Failed to set source time: %m");
    r = cv_event_source_set_enabled(link->time_event_source, limited ? CV_EVENT_ON : CV_EVENT_OFF);
    if (r < 0)
        return varlink_log_errno(link, r, "Failed to enable event source: %m");
    return 1;
}

// May fail halfway; the caller then releases the sources made so far. The descriptor is added with
// no events and the timer with time 0, because prepare_callback() fills in both.
static int add_event_sources(Varlink *link, int64_t priority) {
    const auto settle = [priority](cv_event_source *source, const char *description) {
        TRY(cv_event_source_set_priority(source, priority));
        return cv_event_source_set_description(source, description);
    };
    TRY(cv_event_add_time(link->event, &link->time_event_source, CLOCK_MONOTONIC, 0, 0, time_callback, link));
    TRY(settle(link->time_event_source, "varlink-time"));
    TRY(cv_event_add_exit(link->event, &link->quit_event_source, quit_callback, link));
    TRY(settle(link->quit_event_source, "varlink-quit"));
    TRY(cv_event_add_io(link->event, &link->io_event_source, link->fd, 0, io_callback, link));
    TRY(cv_event_source_set_prepare(link->io_event_source, prepare_callback));
    TRY(settle(link->io_event_source, "varlink-io"));
    TRY(cv_event_add_defer(link->event, &link->defer_event_source, defer_callback, link));
    return settle(link->defer_event_source, "varlink-defer");
}

// Uses the default loop when `event` is null. The descriptor must be set by now, since the I/O
// source is created for it. On failure nothing stays attached, and the call can be repeated.
int varlink_attach_event(Varlink *link, cv_event *event, int64_t priority) {
    check_return(link, -EINVAL);
    check_return(!link->event, -EBUSY);
    if (event)
        link->event = cv_event_ref(event);
    else {
        const int r = cv_event_default(&link->event);
        if (r < 0)
            return varlink_log_errno(link, r, "Failed to create event source: %m");
    }
    const int r = add_event_sources(link, priority);
    if (r < 0) {
        varlink_log_errno(link, r, "Failed to setup event source: %m");
        varlink_detach_event(link);
        return r;
    }
    return 0;
}

// Asks once and keeps the answer. A failure isn't remembered, so the next call tries again.
int varlink_acquire_ucred(Varlink *link) {
    if (link->peer_creds_acquired)
        return 0;
    const int r = getpeercred(link->fd, &link->peer_creds);
    if (r < 0)
        return varlink_log_errno(link, r, "Failed to acquire credentials: %m");
    link->peer_creds_acquired = true;
    return 0;
}

int varlink_get_peer_uid(Varlink *link, uid_t *ret) {
    check_return(link, -EINVAL);
    check_return(ret, -EINVAL);
    TRY(varlink_acquire_ucred(link));
    // The UID -1 means that there is none and must not pass for a user.
    if (!uid_is_valid(link->peer_creds.uid))
        return varlink_log_errno(link, synthetic_errno(ENODATA), "Peer uid is invalid.");
    *ret = link->peer_creds.uid;
    return 0;
}

int varlink_get_peer_pid(Varlink *link, pid_t *ret) {
    check_return(link, -EINVAL);
    check_return(ret, -EINVAL);
    TRY(varlink_acquire_ucred(link));
    // Linux reports PID 0 for a peer whose process isn't visible in our PID namespace.
    if (link->peer_creds.pid <= 0)
        return varlink_log_errno(link, synthetic_errno(ENODATA), "Peer pid is invalid.");
    *ret = link->peer_creds.pid;
    return 0;
}

// Descriptors can travel only over AF_UNIX sockets. The family is looked up once and kept: a pipe
// or file gives -ENOTSOCK, a socket of another family -ENOMEDIUM.
static int verify_unix_socket(Varlink *link) {
    if (link->socket_family < 0) {
        struct stat status;
        if (fstat(link->fd, &status) < 0)
            return -errno;
        link->socket_family = S_ISSOCK(status.st_mode) ? TRY(socket_get_family(link->fd)) : int{AF_UNSPEC};
    }
    return link->socket_family == AF_UNSPEC ? -ENOTSOCK : link->socket_family == AF_UNIX ? 0 : -ENOMEDIUM;
}

// Turning passing on requires a fitting socket, turning it off always works. Returns 1 only when
// it was turned off, and 0 both for no change and for turning it on, so 0 doesn't mean that
// nothing happened.
static int set_fd_passing(Varlink *link, bool &allowed, bool on) {
    if (allowed == on)
        return 0;
    if (on)
        TRY(verify_unix_socket(link));
    allowed = on;
    return !on;
}

int varlink_set_allow_fd_passing_input(Varlink *link, bool on) {
    check_return(link, -EINVAL);
    return set_fd_passing(link, link->allow_fd_passing_input, on);
}

int varlink_set_allow_fd_passing_output(Varlink *link, bool on) {
    check_return(link, -EINVAL);
    return set_fd_passing(link, link->allow_fd_passing_output, on);
}

// Returns the descriptor's index among those pushed for the next message: 0 for the first, 1 for
// the second. The connection owns the descriptor from then on; after an error it still belongs to
// the caller.
int varlink_push_fd(Varlink *link, int fd) {
    check_return(link, -EINVAL);
    check_return(fd >= 0, -EBADF);
    if (!link->allow_fd_passing_output)
        return -EPERM;
    VarlinkFds &pushed = link->pushed_fds;
    // The index is returned as an int, so the count must stay within its range.
    if (pushed.n >= INT_MAX || !greedy_append(pushed.fds, pushed.n, fd))
        return -ENOMEM;
    return static_cast<int>(pushed.n - 1);
}

int varlink_dup_fd(Varlink *link, int fd) {
    check_return(link, -EINVAL);
    check_return(fd >= 0, -EBADF);
    // The lower bound of 3 keeps the copy away from the numbers of the standard streams.
    OwnedFd copy(fcntl(fd, F_DUPFD_CLOEXEC, 3));
    if (!copy)
        return -errno;
    // If pushing fails, `copy` closes the duplicate on return. It is released only once the
    // connection owns it.
    const int index = TRY(varlink_push_fd(link, copy.get()));
    (void) copy.release();
    return index;
}

int varlink_reset_fds(Varlink *link) {
    check_return(link, -EINVAL);
    link->output_fds.close();
    return 0;
}

// The descriptor is only lent: it stays with the current message and is closed with it by
// varlink_clear_current(). An index past the end gives -ENXIO.
int varlink_peek_fd(Varlink *link, size_t i) {
    check_return(link, -EINVAL);
    if (!link->allow_fd_passing_input)
        return -EPERM;
    return i < link->input_fds.n ? link->input_fds.fds[i] : -ENXIO;
}

// Hands the descriptor to the caller, who must close it. The slot stays, so the other indexes
// don't shift, and a second take of the same index returns -EBADF.
int varlink_take_fd(Varlink *link, size_t i) {
    const int fd = TRY(varlink_peek_fd(link, i));
    link->input_fds.fds[i] = -EBADF;
    return fd;
}
