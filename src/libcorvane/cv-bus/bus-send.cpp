// Sending messages, and calls from their way out until they end: with the reply, at the timeout, with the
// connection, or because the caller lost interest.
#include "basic/io/transfer-loops.h"
#include "basic/log/error-names.h"
#include "basic/net/socket-helpers.h"
#include "basic/time/time-parse.h"
#include "libcorvane/cv-bus/bus-slot.h"

#include <unistd.h>

// After UINT32_MAX the count comes back to this value and not to 1, so next_cookie() looks for
// clashes with pending calls only in the upper half.
constexpr uint64_t REUSED_COOKIES = 0x80000000; // from here on a cookie may still be in use

// ---- Queues ----

int BusQueue::make_room() {
    // Free room at the front is used again before the array grows.
    if (begin > 0 && begin >= size) {
        // With begin 5 and size 3, entries 5 to 7 move to 0 to 2. As size is at most begin, a move
        // never copies more entries than were taken from the front before it.
        memmove(messages, messages + begin, size * sizeof *messages);
        begin = 0;
    }
    // The unused places at the front count as well, because the next entry is written at begin +
    // size.
    return greedy_realloc(messages, begin + size + 1) ? 0 : -ENOMEM;
}

// Stores the pointer without taking a reference. It can fail only when there is no free place at
// the front and the array has to grow.
int BusQueue::prepend(cv_bus_message *m) {
    if (begin == 0) {
        TRY(make_room());
        // begin is 0 here and there is room for size + 1 entries, so all of them can shift by one.
        // The decrement below then writes to place 0.
        memmove(messages + 1, messages, size * sizeof *messages);
        begin = 1;
    }
    messages[--begin] = m;
    ++size;
    return 0;
}

// Removes entry i, counted from the front, and hands its pointer over with the reference count
// untouched. The caller has to make sure that i is below size.
cv_bus_message *BusQueue::take(size_t i) {
    cv_bus_message *m = messages[begin + i];
    // Taking the front entry moves nothing. Any other one closes its gap: with size 5 and i 2, the
    // two entries behind it move down by one.
    if (i == 0)
        ++begin;
    else
        memmove(messages + begin + i, messages + begin + i + 1, (size - i - 1) * sizeof *messages);
    // An empty queue starts at place 0 again, which wins back the space at the front without a
    // move.
    if (--size == 0)
        begin = 0;
    return m;
}

// Has to succeed before each append to the read queue. The limit comes first, so a full queue
// gives -ENOBUFS without growing the array.
int bus_rqueue_make_room(cv_bus *bus) {
    return bus->rqueue.size >= BUS_QUEUE_MAX ? -ENOBUFS : bus->rqueue.make_room();
}

int cv_bus_get_n_queued_read(cv_bus *bus, uint64_t *ret) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    *ret = bus->rqueue.size;
    return 0;
}

int cv_bus_get_n_queued_write(cv_bus *bus, uint64_t *ret) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    *ret = bus->wqueue.size;
    return 0;
}

int cv_bus_enqueue_for_read(cv_bus *bus, cv_bus_message *m) {
    BUS_ARGUMENT(bus);
    check_return(m, -EINVAL);
    check_return(m->sealed, -EINVAL);
    BUS_ORIGIN(bus);
    if (!BUS_IS_OPEN(bus->state))
        return -ENOTCONN;
    // Room is made before the reference is taken, so there is nothing to undo when this fails.
    TRY(bus_rqueue_make_room(bus));
    bus->rqueue.append(bus_message_ref_queued(m, bus));
    return 0;
}

// ---- Writing ----

// Writes on from the position; 0 when the transport takes nothing now.
static int bus_write_message(cv_bus *bus, cv_bus_message *m, size_t *index) {
    const int r = bus_socket_write_message(bus, m, index);
    // A message may go out in several pieces; it is logged once, with the piece that completes it.
    if (r > 0 && *index >= bus_message_size(m) && log_max_level >= LOG_DEBUG)
        bus_log_message("Sent message", " ", m);
    return r;
}

// Returns 1 when at least one message went out whole, and 0 otherwise, even if a part of one was
// written.
int bus_dispatch_wqueue(cv_bus *bus) {
    check(IN_SET(bus->state, BUS_HELLO, BUS_RUNNING));
    int done = 0;
    while (bus->wqueue.size > 0) {
        // The front message stays queued until its last byte is out, and windex counts its bytes
        // written so far. If 60 of 100 bytes are taken and then nothing more, the next call goes
        // on at byte 60.
        cv_bus_message *m = bus->wqueue[0];
        if (TRY(bus_write_message(bus, m, &bus->windex)) == 0)
            break;
        if (bus->windex >= bus_message_size(m)) {
            bus_message_unref_queued(bus->wqueue.take(0), bus);
            // windex belongs to the front message alone; without the reset the next one would
            // start in its middle.
            bus->windex = 0;
            done = 1;
        }
    }
    return done;
}

// Picks a cookie without storing it in the connection. bus_seal_message() does that after the
// seal, so a failed seal uses up no cookie.
static int next_cookie(cv_bus *bus, uint64_t *ret) {
    uint64_t cookie = bus->cookie;
    // The upper half has just as many values as there are tries, so when every one belongs to a
    // pending call the search ends with -EBUSY.
    for (uint64_t tries = 0; tries < REUSED_COOKIES; ++tries) {
        // 5 is followed by 6, and 0xFFFFFFFF by 0x80000000. 0 is never handed out, which lets a
        // cookie of 0 mean "not registered" in a reply callback.
        cookie = cookie >= UINT32_MAX ? REUSED_COOKIES : cookie + 1;
        if (cookie < REUSED_COOKIES || !hashmap_contains(bus->reply_callbacks, &cookie)) {
            *ret = cookie;
            return 0;
        }
    }
    return -EBUSY;
}

// Gives the message its cookie and timeout, where a timeout of 0 stands for the connection's
// default. A message that is sealed already keeps its own values.
int bus_seal_message(cv_bus *bus, cv_bus_message *m, usec_t timeout) {
    if (m->sealed) {
        const uint64_t cookie = bus_message_cookie(m);
        // Later cookies must lie above one that came with a sealed message: with the counter at 10
        // and a cookie of 50, the next one is 51. A lower cookie leaves the counter alone.
        bus->cookie = cookie > bus->cookie ? cookie : bus->cookie;
        return 0;
    }
    if (timeout == 0)
        TRY(cv_bus_get_method_call_timeout(bus, &timeout));
    if (!m->sender && bus->patch_sender)
        TRY(cv_bus_message_set_sender(m, bus->patch_sender));
    uint64_t cookie;
    TRY(next_cookie(bus, &cookie));
    TRY(cv_bus_message_seal(m, cookie, timeout));
    bus->cookie = cookie;
    return 0;
}

// Into the form that the other side wants.
static int bus_remarshal_message(cv_bus *bus, OwnedMessage *m) {
    // A version or byte order of 0 in the connection means that it has no wish, and then the
    // message stays as it is.
    const bool version = bus->message_version && bus->message_version != (*m)->header->version;
    const bool endian = bus->message_endian && bus->message_endian != (*m)->header->endian;
    return version || endian ? bus_message_remarshal(bus, InOut(*m)) : 0;
}

// The connection that is named, else the message's own.
#define OPEN_BUS_FOR(bus, message)                                                                           \
    if (bus) {                                                                                               \
        bus = bus_resolve(bus);                                                                              \
        check_return(bus, -ENOPKG);                                                                          \
    } else {                                                                                                 \
        bus = message->bus;                                                                                  \
        check_return(bus, -ENOTCONN);                                                                        \
    }                                                                                                        \
    BUS_ORIGIN(bus);                                                                                         \
    if (!BUS_IS_OPEN(bus->state))                                                                            \
    return -ENOTCONN

// This waits until the connection runs: before that nobody knows what the other side takes.
static int check_descriptors(cv_bus *bus, const cv_bus_message *m) {
    // Checked first, so that messages without descriptors don't wait for the connection.
    if (m->n_fds == 0)
        return 0;
    return TRY(cv_bus_can_send(bus, CV_BUS_TYPE_UNIX_FD)) > 0 && m->n_fds <= SCM_RIGHTS_MAX ? 0 : -EOPNOTSUPP;
}

// Returns 1 whether the message was written at once, was queued in part or whole, or is marked as
// not to be sent. Errors in a later write show up in bus_dispatch_wqueue().
int cv_bus_send(cv_bus *bus, cv_bus_message *message, uint64_t *ret_cookie) {
    check_return(message, -EINVAL);
    OPEN_BUS_FOR(bus, message);
    // A reference of its own, since remarshalling may put another message in its place. The
    // caller's reference isn't used up.
    OwnedMessage m(cv_bus_message_ref(message));
    TRY(check_descriptors(bus, m.get()));
    // Who doesn't ask for the cookie can't wait for a reply.
    if (!ret_cookie && !m->sealed)
        m->header->flags |= BUS_MESSAGE_NO_REPLY_EXPECTED;
    TRY(bus_seal_message(bus, m.get(), 0));
    TRY(bus_remarshal_message(bus, &m));
    // The size is checked after sealing and remarshalling, as both come before the final form. A
    // message of exactly the maximum is refused, too.
    if (bus_message_size(m.get()) >= BUS_MESSAGE_SIZE_MAX) // who gets it would close the connection
        return -EMSGSIZE;

    if (!m->dont_send) {
        size_t index = 0;
        // Writing directly is allowed only with an empty queue. Otherwise this message would
        // overtake earlier ones or land in the middle of one that is half written.
        if (IN_SET(bus->state, BUS_HELLO, BUS_RUNNING) && bus->wqueue.size == 0) {
            const int r = bus_write_message(bus, m.get(), &index);
            if (r < 0)
                return bus_note_lost(bus, r);
        }
        if (index < bus_message_size(m.get())) {
            // A message that is partly out found the queue empty, so this limit meets only
            // messages of which nothing was written.
            if (bus->wqueue.size >= BUS_QUEUE_MAX)
                return -ENOBUFS;
            TRY(bus->wqueue.make_room());
            // With an empty queue this message becomes the front one, so its progress moves to
            // windex: after 120 of 300 bytes the queue goes on at 120. Behind others, windex must
            // keep the progress of the front message.
            if (bus->wqueue.size == 0)
                bus->windex = index;
            bus->wqueue.append(bus_message_ref_queued(m.get(), bus));
        }
    }
    if (ret_cookie)
        *ret_cookie = bus_message_cookie(m.get());
    return 1;
}

// The destination is set only when it differs, so a sealed message can be sent again to the one it
// already names. A destination that the message has can't be taken away by passing null: that
// gives -EEXIST.
int cv_bus_send_to(cv_bus *bus, cv_bus_message *m, const char *destination, uint64_t *ret_cookie) {
    check_return(m, -EINVAL);
    OPEN_BUS_FOR(bus, m);
    if (!streq(m->destination, destination)) {
        if (!destination)
            return -EEXIST;
        TRY(cv_bus_message_set_destination(m, destination));
    }
    return cv_bus_send(bus, m, ret_cookie);
}

int cv_bus_can_send(cv_bus *bus, char type) {
    BUS_ARGUMENT(bus);
    check_return(bus->state != BUS_UNSET, -ENOTCONN);
    BUS_ORIGIN(bus);
    if (bus->is_monitor)
        return 0;
    if (type != CV_BUS_TYPE_UNIX_FD)
        return bus_type_is_valid(type);
    // Comes before the wait: a connection that doesn't accept descriptors itself can answer
    // without being up.
    if (!bus->accept_fd)
        return 0;
    // can_fds has its final value only when the connection runs, so this call may block.
    TRY(bus_ensure_running(bus));
    return bus->can_fds;
}

// ---- Timeouts ----

int cv_bus_get_method_call_timeout(cv_bus *bus, uint64_t *ret_usec) {
    BUS_ARGUMENT(bus);
    check_return(ret_usec, -EINVAL);
    BUS_ORIGIN(bus);
    // 0 means that no default is known yet. The environment is read once and the result kept;
    // setting the timeout to 0 makes the next call read it again.
    if (bus->method_call_timeout == 0) {
        const char *text = secure_getenv("CORVANE_BUS_TIMEOUT");
        usec_t wish;
        // Text that can't be parsed, or a time of 0, leads to the built-in default. wish is read
        // only after parsing succeeded.
        const bool set = text && parse_sec(text, &wish) >= 0 && wish > 0;
        bus->method_call_timeout = set ? wish : BUS_DEFAULT_TIMEOUT;
    }
    *ret_usec = bus->method_call_timeout;
    return 0;
}

int cv_bus_set_method_call_timeout(cv_bus *bus, uint64_t usec) {
    BUS_ARGUMENT(bus);
    bus->method_call_timeout = usec;
    return 0;
}

// While the connection is being set up the time doesn't run yet: the value stays relative.
static usec_t calc_elapse(cv_bus *bus, usec_t timeout) {
    // 0 stands for "no deadline", both in timeout_usec and in call_and_wait().
    if (timeout == USEC_INFINITY)
        return 0;
    return bus_is_connecting(bus->state) ? timeout : usec_add(now(CLOCK_MONOTONIC), timeout);
}

static int timeout_compare(const BusReplyCallback *a, const BusReplyCallback *b) {
    // Exactly one of the two has no deadline, and it goes behind the other: 0 against 500 gives 1,
    // 500 against 0 gives -1.
    if (!a->timeout_usec != !b->timeout_usec)
        return a->timeout_usec ? -1 : 1;
    return compare_values(a->timeout_usec, b->timeout_usec);
}

// Turns the spans that calc_elapse() left relative into points in time. It may run only once for
// them, as a second run would add the clock again.
void bus_start_call_timeouts(cv_bus *bus) {
    // One reading for all keeps the queue valid without sorting: spans of 5 and 25 seconds become
    // T + 5 and T + 25.
    const usec_t present = now(CLOCK_MONOTONIC);
    for (auto *callback : values<BusReplyCallback>(bus->reply_callbacks))
        if (callback->timeout_usec)
            callback->timeout_usec = usec_add(present, callback->timeout_usec); // their order stays
}

// USEC_INFINITY means that no call has a deadline. While the connection is being set up, the
// result is still a span and not a point in time.
usec_t bus_next_call_timeout(cv_bus *bus) {
    const auto *first = prioq_peek<BusReplyCallback>(bus->reply_callbacks_prioq);
    return first && first->timeout_usec ? first->timeout_usec : USEC_INFINITY;
}

// ---- Calls with a callback ----

static void forget_call(cv_bus *bus, BusReplyCallback *callback) {
    // The map's key is the cookie field itself, so the entry has to go before the field is
    // cleared. The zeros mark what is already removed, and a second call does nothing.
    if (callback->cookie)
        hashmap_remove(bus->reply_callbacks, &callback->cookie);
    callback->cookie = 0;
    // A callback is in the priority queue exactly when its time isn't 0.
    if (callback->timeout_usec)
        prioq_remove(bus->reply_callbacks_prioq, callback, &callback->prioq_idx);
    callback->timeout_usec = 0;
}

// Runs when a slot is disconnected, which is how dropping the slot cancels a pending call. After
// end_call() there is nothing left to remove.
void bus_release_reply_callback(cv_bus_slot *slot) { forget_call(slot->bus, &slot->reply_callback); }

static int expect_reply(cv_bus *bus, cv_bus_message *m, BusReplyCallback *callback) {
    callback->cookie = bus_message_cookie(m);
    int r = hashmap_ensure_put(&bus->reply_callbacks, &uint64_hash_ops, &callback->cookie, callback);
    if (r < 0) {
        // Without this, forget_call() could remove the entry of another call that has the same
        // cookie.
        callback->cookie = 0;
        return r;
    }
    callback->timeout_usec = calc_elapse(bus, m->timeout);
    if (callback->timeout_usec) {
        r = prioq_ensure_put<timeout_compare>(&bus->reply_callbacks_prioq, callback, &callback->prioq_idx);
        if (r < 0) {
            // The callback isn't in the priority queue. Its map entry remains and goes when the
            // caller drops the slot.
            callback->timeout_usec = 0;
            return r;
        }
    }
    return 0;
}

int cv_bus_call_async(cv_bus *bus, cv_bus_slot **ret_slot, cv_bus_message *message,
                      cv_bus_message_handler callback, void *userdata, uint64_t usec) {
    check_return(message, -EINVAL);
    check_return(message->header->type == CV_BUS_MESSAGE_METHOD_CALL, -EINVAL);
    // The flag of a sealed message can't be changed any more, so it has to fit already: a callback
    // needs a message that expects a reply, and no callback one that doesn't.
    check_return(!message->sealed || !!callback == bus_message_expects_reply(message), -EINVAL);
    OPEN_BUS_FOR(bus, message);

    OwnedMessage m(cv_bus_message_ref(message));
    TRY(check_descriptors(bus, m.get())); // now, as a slot could end while we wait
    // A slot counts as interest even without a callback: the call stays registered until it ends
    // or the slot is dropped.
    const bool wants_reply = callback || ret_slot;
    if (!wants_reply && !m->sealed)
        m->header->flags |= BUS_MESSAGE_NO_REPLY_EXPECTED;
    TRY(bus_seal_message(bus, m.get(), usec));
    TRY(bus_remarshal_message(bus, &m));
    if (!wants_reply)
        return cv_bus_send(bus, m.get(), nullptr);

    // When the caller doesn't take the slot it is floating, and the connection keeps it until the
    // call ends.
    cv_bus_slot *slot =
        bus_slot_allocate(bus, !ret_slot, BUS_REPLY_CALLBACK, sizeof(BusReplyCallback), userdata);
    if (!slot)
        return -ENOMEM;
    // Until the message is on its way, each failure drops the slot here, which also takes the call
    // out of the map and the priority queue.
    OwnedSlot owner(slot);
    slot->reply_callback.callback = callback;
    slot->reply_callback.prioq_idx = PRIOQ_IDX_NULL;
    // Registering comes before sending, so running out of memory here means that nothing was sent.
    TRY(expect_reply(bus, m.get(), &slot->reply_callback));
    uint64_t cookie;
    const int r = TRY(cv_bus_send(bus, m.get(), &cookie));
    (void) owner.release();
    if (ret_slot)
        *ret_slot = slot;
    return r;
}

// Hands a pending call its end. A failing Hello is the only one that fails the connection's own work.
static int end_call(cv_bus *bus, BusReplyCallback *callback, cv_bus_message *reply) {
    // Has to be worked out before forget_call() sets the cookie to 0.
    const bool is_hello = bus->state == BUS_HELLO && callback->cookie == 1;
    cv_bus_slot *slot = slot_of<&cv_bus_slot::reply_callback>(callback);
    // The call is no longer pending when its handler runs, so neither a timeout nor a second reply
    // can end it again.
    forget_call(bus, callback);
    // The handler may drop the last other reference to the slot, which is still used afterwards.
    OwnedSlot keep(cv_bus_slot_ref(slot));
    int r = 0;
    if (callback->callback) {
        BusError error;
        r = bus_call_handler(bus, slot, callback->callback, reply, &error);
        if (!is_hello)
            r = bus_maybe_reply_error(reply, r, &error);
    }
    // For a floating slot this gives up the connection's reference. A slot that the caller holds
    // stays connected until the caller lets go.
    if (slot->floating)
        bus_slot_disconnect(slot, true);
    return r;
}

// Ends a call as if the other side had answered with an error, so handlers have one path for
// replies, timeouts and a lost connection.
static int end_call_with_error(cv_bus *bus, BusReplyCallback *callback, const char *text) {
    const cv_bus_error error{BUS_ERROR_NO_REPLY, text, 0};
    OwnedMessage m;
    // Takes the cookie from the callback, so it must come before end_call(), which clears it.
    TRY(bus_message_new_synthetic_error(bus, callback->cookie, &error, Out(m)));
    m->read_counter = ++bus->read_counter;
    TRY(bus_seal_synthetic_message(bus, m.get()));
    ++bus->iteration_counter;
    // Lets the handler find the message through its slot. It is cleared afterwards because the
    // message is released on return.
    bus->current_message = m.get();
    const int r = end_call(bus, callback, m.get());
    bus->current_message = nullptr;
    return r;
}

// Ends at most one call and returns 1 for it, or 0 when none is due. The front has the earliest
// deadline, so looking at that one is enough.
int bus_end_timed_out_call(cv_bus *bus) {
    auto *callback = prioq_peek<BusReplyCallback>(bus->reply_callbacks_prioq);
    if (!callback || callback->timeout_usec == 0 || callback->timeout_usec > now(CLOCK_MONOTONIC))
        return 0;
    const int r = end_call_with_error(bus, callback, "Method call timed out");
    return r < 0 ? r : 1;
}

// Ends one call each time, in no particular order. Each leaves the map on the way, so repeated
// calls arrive at 0 unless handlers add new ones.
int bus_end_terminated_call(cv_bus *bus) {
    auto *callback = hashmap_first<BusReplyCallback>(bus->reply_callbacks);
    if (!callback)
        return 0;
    const int r = end_call_with_error(bus, callback, "Connection terminated");
    return r < 0 ? r : 1;
}

int bus_process_reply(cv_bus *bus, cv_bus_message *m) {
    if (!IN_SET(m->header->type, CV_BUS_MESSAGE_METHOD_RETURN, CV_BUS_MESSAGE_METHOD_ERROR))
        return 0;
    // Monitors see the replies to others, too.
    if (m->destination && bus->unique_name && !streq(m->destination, bus->unique_name))
        return 0;
    auto *callback = hashmap_get<BusReplyCallback>(bus->reply_callbacks, &m->reply_cookie);
    if (!callback)
        return 0;
    if (m->n_fds == 0 || bus->accept_fd) {
        // The handler is to read the body from its start, wherever reading stopped before.
        TRY(cv_bus_message_rewind(m, true));
        return end_call(bus, callback, m);
    }
    // The caller still gets an end to its call: an error takes the place of the reply whose
    // descriptors the connection doesn't accept.
    const cv_bus_error error{BUS_ERROR_INCONSISTENT_MESSAGE, "Reply message contained file descriptor", 0};
    OwnedMessage refusal;
    TRY(bus_message_new_synthetic_error(bus, m->reply_cookie, &error, Out(refusal)));
    // The error takes over the times and counters of the real reply, so the handler sees when that
    // one came in.
    refusal->realtime = m->realtime;
    refusal->monotonic = m->monotonic;
    refusal->seqnum = m->seqnum;
    refusal->read_counter = m->read_counter;
    TRY(bus_seal_synthetic_message(bus, refusal.get()));
    return end_call(bus, callback, refusal.get());
}

// ---- Calls that wait ----

// What came in since the call: 1 with the reply, 0 when it isn't there yet.
static int look_for_reply(cv_bus *bus, uint64_t cookie, size_t *looked_at, cv_bus_error *error,
                          cv_bus_message **ret) {
    // The position is kept between calls, so each message is looked at once. Those that don't
    // match stay in the queue, in order, for normal processing.
    for (; *looked_at < bus->rqueue.size; ++*looked_at) {
        cv_bus_message *m = bus->rqueue[*looked_at];
        if (m->reply_cookie != cookie) {
            // Without names on both sides an equal cookie is a coincidence.
            if (bus->unique_name && m->sender && bus_message_cookie(m) == cookie &&
                streq(bus->unique_name, m->sender)) {
                // The connection's own call has come back to it. While it waits here nobody would
                // answer, so it fails at once instead of at the timeout.
                bus_message_unref_queued(bus->rqueue.take(*looked_at), bus);
                return -ELOOP;
            }
            continue;
        }
        // Taken before the queue gives up its reference, which may be the last one.
        OwnedMessage reply(cv_bus_message_ref(m));
        bus_message_unref_queued(bus->rqueue.take(*looked_at), bus);
        if (log_max_level >= LOG_DEBUG)
            bus_log_message("Got message", "  ", reply.get());
        if (reply->header->type == CV_BUS_MESSAGE_METHOD_ERROR)
            return cv_bus_error_copy(error, &reply->error);
        if (reply->header->type != CV_BUS_MESSAGE_METHOD_RETURN)
            return -EIO;
        if (reply->n_fds > 0 && !bus->accept_fd)
            return cv_bus_error_set(
                error, BUS_ERROR_INCONSISTENT_MESSAGE,
                "Reply message contained file descriptors which I couldn't accept. Sorry.");
        if (ret)
            *ret = reply.release();
        return 1;
    }
    return 0;
}

static int call_and_wait(cv_bus *bus, cv_bus_message *message, usec_t usec, cv_bus_error *error,
                         cv_bus_message **ret) {
    TRY(bus_ensure_running(bus));
    size_t looked_at = bus->rqueue.size; // what waits already came before the call
    OwnedMessage m(cv_bus_message_ref(message));
    TRY(bus_seal_message(bus, m.get(), usec));
    TRY(bus_remarshal_message(bus, &m));
    uint64_t cookie;
    TRY(cv_bus_send(bus, m.get(), &cookie));
    // The time starts after sending. For a message that was sealed before, the timeout stored in
    // it counts and not the argument.
    const usec_t deadline = calc_elapse(bus, m->timeout);
    for (;;) {
        // The clock is read once for each round: the check below lets only present < deadline
        // through, so the subtraction for the poll can't wrap.
        const usec_t present = now(CLOCK_MONOTONIC);
        int r = bus_socket_read_message(bus);
        if (r < 0)
            return bus_note_lost(bus, r);
        const bool has_read = r > 0;
        // Comes before the deadline check, so a reply that was just read still counts when the
        // time is up.
        r = look_for_reply(bus, cookie, &looked_at, error, ret);
        if (r != 0)
            return r;
        if (deadline > 0 && present >= deadline) // also while others keep writing
            return -ETIMEDOUT;
        if (has_read)
            continue;
        r = bus_poll(bus, true, deadline > 0 ? deadline - present : USEC_INFINITY);
        // The next round works out the remaining time anew, so interruptions don't lengthen the
        // wait.
        if (IN_SET(r, -EINTR, -EAGAIN))
            continue;
        if (r < 0)
            return bus_note_lost(bus, r);
        if (r == 0)
            return -ETIMEDOUT;
        // The call itself may still be in the write queue if the transport didn't take all of it.
        // Without this the wait could go on for a reply to something never sent.
        r = bus_dispatch_wqueue(bus);
        if (r < 0)
            return bus_note_lost(bus, r);
    }
}

int cv_bus_call(cv_bus *bus, cv_bus_message *m, uint64_t usec, cv_bus_error *error,
                cv_bus_message **ret_reply) {
    // The lambda collects all early returns, including those inside the macros, so that each
    // failure passes the code below.
    const int r = [&]() -> int {
        check_return(m, -EINVAL);
        check_return(m->header->type == CV_BUS_MESSAGE_METHOD_CALL, -EINVAL);
        check_return(bus_message_expects_reply(m), -EINVAL);
        check_return(!bus_error_is_dirty(error), -EINVAL);
        OPEN_BUS_FOR(bus, m);
        return call_and_wait(bus, m, usec, error, ret_reply);
    }();
    // An error that the other side sent is kept. One that was already filled on entry is refused
    // above and stays untouched, too.
    if (r < 0 && !bus_error_is_dirty(error))
        (void) cv_bus_error_set_errno(error, r);
    return r;
}
