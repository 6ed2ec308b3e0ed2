// One unit of work for each call: a timeout, some writing, a tracker, or one message on its way through
// replies, filters, matches and objects.
#include "basic/io/transfer-loops.h"
#include "basic/log/log-context.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-slot.h"
#include "libcorvane/cv-bus/bus-socket.h"
#include "libcorvane/cv-bus/bus-track.h"
#include "libcorvane/cv-id128/identifier.h"

#include <inttypes.h>
#include <poll.h>

// The longest time take_turn goes on reading before it hands out a message, so that a steady
// stream from the socket cannot hold up the work.
constexpr usec_t READING_TURN = 20 * USEC_PER_MSEC;

// ---- Handlers ----

int bus_call_handler(cv_bus *bus, cv_bus_slot *slot, cv_bus_message_handler handler, cv_bus_message *m,
                     cv_bus_error *error) {
    const BusCurrentSlot current(bus, slot, slot->userdata, handler);
    return handler(m, slot->userdata, error);
}

// Ends a handler's failure at its message: a method call gets an error reply, anything else only a
// line in the log, and the result 1 says that the message is done. A filled error counts as
// failure even when r isn't negative. Without a failure r passes through, so 0 still means that
// others may look at the message.
int bus_maybe_reply_error(cv_bus_message *m, int r, const cv_bus_error *error) {
    if (r >= 0 && !cv_bus_error_is_set(error))
        return r;
    if (m->header->type == CV_BUS_MESSAGE_METHOD_CALL)
        (void) cv_bus_reply_method_errno(m, r, error);
    log_debug("Failed to process message " BUS_MESSAGE_LOG_FORMAT ": %s",
              or_none(bus_message_type_to_string(m->header->type)), or_none(m->sender),
              or_none(m->destination), or_none(m->path), or_none(m->interface), or_none(m->member), " ",
              bus_message_cookie(m), m->reply_cookie, or_none(m->root_container.signature),
              or_none(m->error.name), or_none(m->error.message), BusErrorText(error, r).text);
    return 1;
}

cv_bus_message *cv_bus_get_current_message(cv_bus *bus) {
    bus = bus_resolve(bus);
    return bus ? bus->current_message : nullptr;
}
cv_bus_slot *cv_bus_get_current_slot(cv_bus *bus) {
    bus = bus_resolve(bus);
    return bus ? bus->current_slot : nullptr;
}
cv_bus_message_handler cv_bus_get_current_handler(cv_bus *bus) {
    bus = bus_resolve(bus);
    return bus ? bus->current_handler : nullptr;
}
void *cv_bus_get_current_userdata(cv_bus *bus) {
    bus = bus_resolve(bus);
    return bus ? bus->current_userdata : nullptr;
}

// ---- Filters ----

int cv_bus_add_filter(cv_bus *bus, cv_bus_slot **ret_slot, cv_bus_message_handler callback, void *userdata) {
    BUS_ARGUMENT(bus);
    check_return(callback, -EINVAL);
    BUS_ORIGIN(bus);
    // Without ret_slot the caller gets no handle to the filter, and the slot is allocated as a
    // floating one.
    cv_bus_slot *slot =
        bus_slot_allocate(bus, !ret_slot, BUS_FILTER_CALLBACK, sizeof(BusFilterCallback), userdata);
    if (!slot)
        return -ENOMEM;
    slot->filter_callback.callback = callback;
    // The newest filter goes to the front and so runs before the older ones. The flag below makes
    // a process_filter that is at work start over and find it.
    list_prepend<&BusFilterCallback::callbacks>(bus->filter_callbacks, &slot->filter_callback);
    bus->filter_callbacks_modified = true;
    if (ret_slot)
        *ret_slot = slot;
    return 0;
}

void bus_release_filter_callback(cv_bus_slot *slot) {
    // Tells process_filter that its place in the list is no longer good. Without it, a filter that
    // drops its own slot would leave the loop reading the next pointer of a removed entry.
    slot->bus->filter_callbacks_modified = true;
    list_remove<&BusFilterCallback::callbacks>(slot->bus->filter_callbacks, &slot->filter_callback);
}

// Shows the message to each filter once, although the list may change under it. If A, B and C are
// registered and A removes B, the walk starts again at the front, skips A because its
// last_iteration equals the counter, and goes on with C.
static int process_filter(cv_bus *bus, cv_bus_message *m) {
    do {
        bus->filter_callbacks_modified = false;
        for (BusFilterCallback *filter = bus->filter_callbacks; filter; filter = filter->callbacks.next) {
            if (filter->last_iteration == bus->iteration_counter)
                continue; // it has seen the message already
            filter->last_iteration = bus->iteration_counter;
            // An earlier filter may have read part of the message; the next one has to find it at
            // its beginning.
            TRY(cv_bus_message_rewind(m, true));
            BusError error;
            int r = bus_call_handler(bus, slot_of<&cv_bus_slot::filter_callback>(filter), filter->callback, m,
                                     &error);
            r = bus_maybe_reply_error(m, r, &error);
            // Any result but 0 means that the filter took the message, and neither other filters
            // nor the later stages get to see it.
            if (r != 0)
                return r;
            if (bus->filter_callbacks_modified)
                break; // the filter may be gone
        }
    } while (bus->filter_callbacks_modified);
    return 0;
}

// Starts over like process_filter whenever a callback adds or removes a match, until a run leaves
// the matches as they were or one of them takes the message.
static int process_match(cv_bus *bus, cv_bus_message *m) {
    do {
        bus->match_callbacks_modified = false;
        if (const int r = bus_match_run(bus, &bus->match_callbacks, m))
            return r;
    } while (bus->match_callbacks_modified);
    return 0;
}

// ---- What the library answers itself ----

// Brokers pass on what no object here can have as its path.
static int process_long_path(cv_bus *bus, cv_bus_message *m) {
    if (bus->is_monitor || !m->path || strlen(m->path) <= BUS_PATH_SIZE_MAX)
        return 0;
    // Only a method call can be answered. Other messages with such a path are dropped here by
    // claiming them as done.
    if (m->header->type != CV_BUS_MESSAGE_METHOD_CALL)
        return 1;
    const int r =
        cv_bus_reply_method_errorf(m, BUS_ERROR_UNKNOWN_OBJECT, "The path of the object is too long.");
    return r < 0 ? r : 1;
}

static int process_fd_check(cv_bus *bus, cv_bus_message *m) {
    // A monitor sees what is meant for others.
    if (bus->is_monitor || m->n_fds == 0 || bus->accept_fd)
        return 0;
    if (m->header->type != CV_BUS_MESSAGE_METHOD_CALL)
        return 1;
    const int r =
        cv_bus_reply_method_errorf(m, BUS_ERROR_INCONSISTENT_MESSAGE,
                                   "Message contains file descriptors, which I cannot accept. Sorry.");
    return r < 0 ? r : 1;
}

// Answers the calls of the Peer interface for whatever path they name. It runs behind filters and
// matches, so these can take such a call first.
static int process_peer_interface(cv_bus *bus, cv_bus_message *m) {
    if (bus->is_monitor || m->header->type != CV_BUS_MESSAGE_METHOD_CALL ||
        !streq(m->interface, "org.freedesktop.DBus.Peer"))
        return 0;
    // A caller that wants no reply gets none, and there is nothing else to do for it.
    if (!bus_message_expects_reply(m))
        return 1;
    int r;
    if (streq(m->member, "Ping"))
        r = cv_bus_reply_method_return(m, nullptr);
    else if (streq(m->member, "GetMachineId")) {
        cv_id128_t id;
        r = cv_id128_get_machine(&id);
        // Not every machine has one: that is the caller's trouble, not the connection's.
        r = r < 0 ? cv_bus_reply_method_errno(m, r, nullptr)
                  : cv_bus_reply_method_return(m, "s", id128_text(id).text);
    } else
        r = cv_bus_reply_method_errorf(m, BUS_ERROR_UNKNOWN_METHOD, "Unknown method '%s' on interface '%s'.",
                                       m->member, m->interface);
    return r < 0 ? r : 1;
}

static int process_hello(cv_bus *bus, cv_bus_message *m) {
    // Nothing else may come before the broker has given us a name.
    if (bus->state != BUS_HELLO)
        return 0;
    const bool is_reply = IN_SET(m->header->type, CV_BUS_MESSAGE_METHOD_RETURN, CV_BUS_MESSAGE_METHOD_ERROR);
    // The reply to the call with cookie 1 passes on to bus_process_reply. Any other message in
    // this state is a breach of the protocol and fails the step with -EIO.
    return is_reply && m->reply_cookie == 1 ? 0 : -EIO;
}

// Marks the message as the one at work, also for the log.
class CurrentMessage {
public:
    CurrentMessage(cv_bus *bus, cv_bus_message *m) : bus_(bus), before_(bus->current_message) {
        bus->current_message = m;
        // The new number makes the last_iteration marks of filters and properties stale, so each
        // of them is open again for this message.
        ++bus->iteration_counter;
        if (log_context_enabled())
            fields_.reset(log_context_new_strv_consume(bus_message_make_log_fields(m)));
    }
    CurrentMessage(const CurrentMessage &) = delete;
    ~CurrentMessage() { bus_->current_message = before_; }

private:
    cv_bus *bus_;
    cv_bus_message *before_; // its answer may let another one go on
    LogFields fields_;
};

// A part returns 0 when there is more to do. A call with a known sender then waits for its next
// turn, so that others get theirs in between; one without runs all its parts in one go.
static int do_next_part(cv_bus_message *call, cv_bus_error *error) {
    for (;;)
        if (const int r = call->do_part(call, call->work, error))
            return r;
        else if (call->known_sender)
            return bus_wait_for_next_turn(call);
}

// Keeps the work with the call and does the first part at once. When the call comes round again,
// process_next_part finds do_part set and goes on from there.
int bus_work_in_parts(cv_bus_message *call, cv_bus_message_handler do_part, void *work,
                      void (*free_work)(void *work), cv_bus_error *error) {
    call->do_part = do_part;
    call->work = work;
    call->free_work = free_work;
    return do_next_part(call, error);
}

// A call that is worked on in parts went through the other stages on its first round. Being the
// first stage, this one keeps filters and matches from seeing it again.
static int process_next_part(cv_bus *, cv_bus_message *m) {
    if (!m->do_part)
        return 0;
    BusError error;
    return bus_maybe_reply_error(m, do_next_part(m, &error), &error);
}

static int process_message(cv_bus *bus, cv_bus_message *m) {
    const CurrentMessage current(bus, m);
    if (log_max_level >= LOG_DEBUG)
        bus_log_message("Got message", "  ", m);
    // The order matters: the first stage with a result other than 0 ends the walk. Hello is
    // checked before replies are matched, messages with unusable paths or descriptors go before
    // any filter sees them, and objects come last. A final 0 means that nobody took the message.
    for (const auto stage :
         {process_next_part, process_hello, bus_process_reply, process_long_path, process_fd_check,
          process_filter, process_match, process_peer_interface, bus_process_object})
        if (const int r = stage(bus, m))
            return r;
    return 0;
}

static int answer_unknown_object(cv_bus_message *m) {
    log_debug("Unprocessed message call sender=%s object=%s interface=%s member=%s", or_none(m->sender),
              or_none(m->path), or_none(m->interface), or_none(m->member));
    return cv_bus_reply_method_errorf(m, BUS_ERROR_UNKNOWN_OBJECT, "Unknown object '%s'.", m->path);
}

// Takes a call through all stages once more, from its beginning. Since no caller is left to hand
// it to, a call that nobody takes is answered here as one for an unknown object.
int bus_handle_again(cv_bus_message *call) {
    if (!BUS_IS_OPEN(call->bus->state))
        return -ENOTCONN;
    TRY(cv_bus_message_rewind(call, true));
    const int r = process_message(call->bus, call);
    return r == 0 ? answer_unknown_object(call) : r;
}

// ---- Steps ----

// Sorts what has come. The socket holds little: when it was full while others had their turn, the broker has
// more, and somebody's call may be behind that. It gets as much time to send it as it had to wait.
static int take_turn(cv_bus *bus, OwnedMessage *ret) {
    constexpr size_t FULL = 16 << 10; // of small messages
    // Without calls waiting in turns there is no patience at all. Otherwise it is as long as the
    // absence, up to the whole reading turn: after 5 ms away it ends 5 ms from now, after 50 ms
    // away it ends after 20 ms.
    const usec_t begin = now(CLOCK_MONOTONIC), end = begin + READING_TURN, away = begin - bus->sorted_until,
                 patience = !bus->turns           ? 0
                            : away < READING_TURN ? begin + away
                                                  : end;
    int read_any = 0;
    bus->received = 0;
    for (usec_t present = begin; present < end; present = now(CLOCK_MONOTONIC)) {
        if (TRY(bus_socket_read_message(bus)) > 0)
            read_any = 1;
        else if (bus->received < FULL || present >= patience ||
                 fd_wait_for_event(bus->input_fd, POLLIN, patience - present) <= 0)
            break;
    }
    // The next call measures from here how long the socket was left alone.
    bus->sorted_until = now(CLOCK_MONOTONIC);
    cv_bus_message *m = bus->rqueue.size > 0 ? bus->rqueue.take(0) : bus_take_turn(bus);
    if (!m)
        return read_any;
    *ret = OwnedMessage(cv_bus_message_ref(m));
    bus_message_unref_queued(m, bus);
    return 1;
}

// Returns 1 with a message, or without one when something was read that did not yet yield any, so
// the caller knows that there was progress. 0 means that the socket had nothing.
static int take_message(cv_bus *bus, OwnedMessage *ret) {
    if (bus->takes_turns)
        return take_turn(bus, ret);
    int read_any = 0;
    while (bus->rqueue.size == 0) {
        if (TRY(bus_socket_read_message(bus)) == 0)
            return read_any;
        read_any = 1;
        if (bus->rqueue.size == 0 && bus->rbuffer_size == 0)
            break; // a damaged message was dropped: a peer that sends nothing else must not hold us
    }
    if (bus->rqueue.size == 0)
        return read_any;
    cv_bus_message *m = bus->rqueue.take(0);
    *ret = OwnedMessage(cv_bus_message_ref(m));
    bus_message_unref_queued(m, bus);
    return 1;
}

// Does the first thing that is due and returns, with timeouts before writing, then trackers, then
// messages. This way no kind of work needs a loop of its own, and the state is looked at afresh in
// each step.
static int process_running(cv_bus *bus, cv_bus_message **ret) {
    if (const int r = bus_end_timed_out_call(bus))
        return r;
    // Having written something normally ends the step. A bus that takes turns goes on to read all
    // the same, so that a long queue of output doesn't keep it from sorting what comes in.
    if (const int r = bus_dispatch_wqueue(bus); r < 0 || (r > 0 && !bus->takes_turns))
        return r;
    if (bus->track_queue && !bus->read_before_tracks) {
        // One that stays empty comes again; messages get their turn in between.
        bus->read_before_tracks = true;
        bus_track_dispatch(bus->track_queue);
        return 1;
    }
    bus->read_before_tracks = false;

    OwnedMessage m;
    int r = take_message(bus, &m);
    if (r < 0)
        return r;
    // A tracker still in the queue counts as work, so the caller comes back at once instead of
    // waiting for the socket.
    if (!m)
        return r > 0 || bus->track_queue;
    r = process_message(bus, m.get());
    if (r != 0)
        return r;
    // A caller that asked for unhandled messages gets this one rewound and decides for itself.
    // Otherwise a method call must not stay without an answer, while signals and stray replies are
    // dropped.
    if (ret) {
        TRY(cv_bus_message_rewind(m.get(), true));
        *ret = m.release();
    } else if (m->header->type == CV_BUS_MESSAGE_METHOD_CALL)
        TRY(answer_unknown_object(m.get()));
    return 1;
}

// Tells everybody who waits for something, one at a time, and says goodbye at last.
static int process_closing(cv_bus *bus, cv_bus_message **ret) {
    // Each step ends one call or closes one tracker and then returns. The Disconnected signal is
    // made only when none of them is left.
    if (const int r = bus_end_terminated_call(bus))
        return r;
    if (bus->tracks) {
        bus_track_close(bus->tracks);
        return 1;
    }
    OwnedMessage m;
    TRY(cv_bus_message_new_signal(bus, Out(m), BUS_LOCAL_PATH, BUS_LOCAL_NAME, "Disconnected"));
    bus_message_set_sender_local(bus, m.get());
    // The signal gets the next number, as if it had been read from the socket behind everything
    // else.
    m->read_counter = ++bus->read_counter;
    TRY(bus_seal_synthetic_message(bus, m.get()));
    // The loop is remembered before the bus is closed, because bus_exit_now asks for it
    // afterwards.
    bus->exit_event = cv_event_ref(bus->event);
    cv_bus_close(bus);
    {
        const CurrentMessage current(bus, m.get());
        // A filter or match that takes the signal also prevents the exit, since exit_triggered is
        // set only further down.
        if (const int r = process_filter(bus, m.get()))
            return r;
        if (const int r = process_match(bus, m.get()))
            return r;
    }
    bus->exit_triggered = true;
    (void) bus_exit_now(bus);
    if (ret)
        *ret = m.release();
    return 1;
}

// Exits only if the disconnect was seen through to its end and the user asked for it, and does so
// once. With an event loop the loop is told to end; without one the process itself ends here.
int bus_exit_now(cv_bus *bus) {
    if (bus->exited || !bus->exit_triggered || !bus->exit_on_disconnect)
        return 0;
    bus->exited = true;
    log_debug("Bus connection disconnected, exiting.");
    if (bus->exit_event)
        return cv_event_exit(bus->exit_event, EXIT_FAILURE);
    exit(EXIT_FAILURE);
}

static int bus_process_internal(cv_bus *bus, cv_bus_message **ret) {
    BUS_ARGUMENT(bus);
    BUS_ORIGIN(bus);
    // A handler must not process the same bus again while its own message is at work.
    check_return(!bus->current_message, -EBUSY);
    // A handler may drop the last reference of its user; the bus has to live until this step is
    // over.
    const Owned<cv_bus, cv_bus_unref> keep(cv_bus_ref(bus));
    cv_bus_message *unhandled = nullptr;
    int r;
    switch (bus->state) {
    case BUS_UNSET:
        return -ENOTCONN;
    case BUS_CLOSED:
        return -ECONNRESET;
    case BUS_WATCH_BIND:
        r = bus_socket_process_watch_bind(bus);
        break;
    case BUS_OPENING:
        r = bus_socket_process_opening(bus);
        break;
    case BUS_AUTHENTICATING:
        r = bus_socket_process_authenticating(bus);
        break;
    case BUS_HELLO:
    case BUS_RUNNING:
        r = process_running(bus, ret ? &unhandled : nullptr);
        break;
    case BUS_CLOSING:
        r = process_closing(bus, ret ? &unhandled : nullptr);
        if (r < 0)
            return r;
        break;
    default:
        check_not_reached();
    }
    r = bus_note_lost(bus, r);
    if (r == -ECONNRESET) // whoever goes on processing learns what that means
        r = 1;
    // On success *ret is always written, with null when there is no message to hand over. After a
    // failure it is untouched.
    if (r >= 0 && ret)
        *ret = unhandled;
    return r;
}

int cv_bus_process(cv_bus *bus, cv_bus_message **ret) { return bus_process_internal(bus, ret); }
// The priority has no effect: messages come in the same order as from cv_bus_process.
int cv_bus_process_priority(cv_bus *bus, int64_t, cv_bus_message **ret) {
    return bus_process_internal(bus, ret);
}

// ---- Waiting ----

int cv_bus_get_events(cv_bus *bus) {
    BUS_ARGUMENT(bus);
    BUS_ORIGIN(bus);
    switch (bus->state) {
    case BUS_WATCH_BIND:
        return POLLIN;
    case BUS_OPENING:
        return POLLOUT;
    case BUS_AUTHENTICATING:
        return POLLIN | (bus_socket_auth_needs_write(bus) ? POLLOUT : 0);
    case BUS_HELLO:
    case BUS_RUNNING:
        // With a message in the queue, more input isn't needed until that one is handled. A bus
        // that takes turns reads on regardless, because it has to know who else is waiting.
        return (bus->rqueue.size == 0 || bus->takes_turns ? POLLIN : 0) |
               (bus->wqueue.size > 0 ? POLLOUT : 0);
    case BUS_CLOSING:
        return 0;
    default:
        return -ENOTCONN;
    }
}

// Stores a point in time, not a span, and returns 1 if there is one and 0 if the bus can wait
// forever. Zero stands for work that is ready now.
int cv_bus_get_timeout(cv_bus *bus, uint64_t *ret_usec) {
    BUS_ARGUMENT(bus);
    check_return(ret_usec, -EINVAL);
    BUS_ORIGIN(bus);
    if (!BUS_IS_OPEN(bus->state) && bus->state != BUS_CLOSING)
        return -ENOTCONN;
    const bool running = IN_SET(bus->state, BUS_HELLO, BUS_RUNNING);
    // A whole message in the read buffer has already left the socket, so poll would not report it
    // and the caller would sleep on it.
    if (bus->state == BUS_CLOSING || bus->track_queue ||
        (running && (bus->rqueue.size > 0 || bus_has_turn(bus) || bus_socket_has_whole_message(bus)))) {
        *ret_usec = 0;
        return 1;
    }
    *ret_usec = bus->state == BUS_AUTHENTICATING ? bus->auth_timeout
                : running                        ? bus_next_call_timeout(bus)
                                                 : USEC_INFINITY;
    return *ret_usec != USEC_INFINITY;
}

int bus_poll(cv_bus *bus, bool need_more, usec_t timeout) {
    if (bus->state == BUS_CLOSING)
        return 1;
    if (!BUS_IS_OPEN(bus->state))
        return -ENOTCONN;
    pollfd fds[2]{};
    size_t n = 1;
    if (bus->state == BUS_WATCH_BIND)
        fds[0] = {bus->inotify_fd, POLLIN, 0};
    else {
        int events = TRY(cv_bus_get_events(bus));
        if (need_more)
            events |= POLLIN; // whatever waits already isn't what the caller looks for
        else {
            usec_t until;
            if (TRY(cv_bus_get_timeout(bus, &until)) > 0) {
                const usec_t present = now(CLOCK_MONOTONIC);
                // A time that has passed, or the zero for work at hand, gives a rest of 0 and
                // makes the poll return at once. Otherwise the shorter of the two spans holds: 5
                // ms left with a timeout of 2 ms waits 2 ms.
                const usec_t rest = until > present ? until - present : 0;
                timeout = rest < timeout ? rest : timeout;
            }
        }
        fds[0] = {bus->input_fd, static_cast<short>(events), 0};
        // With separate descriptors each one is asked only for its own direction.
        if (bus->output_fd != bus->input_fd) {
            fds[0].events &= POLLIN;
            fds[1] = {bus->output_fd, static_cast<short>(events & POLLOUT), 0};
            n = 2;
        }
    }
    const int r = TRY(ppoll_usec(fds, n, timeout));
    return r > 0;
}

int cv_bus_wait(cv_bus *bus, uint64_t timeout_usec) {
    BUS_ARGUMENT(bus);
    BUS_ORIGIN(bus);
    if (bus->state == BUS_CLOSING)
        return 0;
    if (!BUS_IS_OPEN(bus->state))
        return -ENOTCONN;
    if (bus->rqueue.size > 0 || bus_has_turn(bus) ||
        (IN_SET(bus->state, BUS_HELLO, BUS_RUNNING) && bus_socket_has_whole_message(bus)))
        return 0;
    const int r = bus_poll(bus, false, timeout_usec);
    // An interrupted wait counts as an event: the caller processes once more and finds out for
    // itself whether anything is there.
    return IN_SET(r, -EINTR, -EAGAIN) ? 1 : r;
}

// Drives the connection through its opening states and waits only when a step found nothing to do.
// Messages that come up meanwhile are handled as usual, with unknown calls answered.
int bus_ensure_running(cv_bus *bus) {
    while (bus->state != BUS_RUNNING) {
        if (!BUS_IS_OPEN(bus->state))
            return -ENOTCONN;
        const int r = TRY(cv_bus_process(bus, nullptr));
        if (bus->state != BUS_RUNNING && r == 0)
            TRY(cv_bus_wait(bus, USEC_INFINITY));
    }
    return 1;
}

int cv_bus_flush(cv_bus *bus) { return bus_flush_within(bus, USEC_INFINITY); }

int bus_flush_within(cv_bus *bus, usec_t most) {
    BUS_ARGUMENT(bus);
    BUS_ORIGIN(bus);
    if (bus->state == BUS_CLOSING)
        return 0;
    if (!BUS_IS_OPEN(bus->state))
        return -ENOTCONN;
    // Nobody knows whether there will ever be somebody to talk to.
    if (bus->state == BUS_WATCH_BIND)
        return -EUNATCH;
    TRY(bus_ensure_running(bus));
    // The clock starts only now, so the limit covers the writing but not the time it took to get
    // the connection running.
    const usec_t end = usec_add(now(CLOCK_MONOTONIC), most);
    while (bus->wqueue.size > 0) {
        int r = bus_dispatch_wqueue(bus);
        if (r < 0)
            return bus_note_lost(bus, r);
        if (bus->wqueue.size == 0)
            break;
        // What comes in meanwhile has to wait.
        const usec_t present = now(CLOCK_MONOTONIC);
        // Whatever is still in the queue stays there and can go out with a later step.
        if (present >= end)
            return -ETIMEDOUT;
        r = fd_wait_for_event(bus->output_fd, POLLOUT, end == USEC_INFINITY ? end : end - present);
        if (r < 0 && !IN_SET(r, -EINTR, -EAGAIN))
            return r;
    }
    return 0;
}
