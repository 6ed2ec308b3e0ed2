// Handing messages to the callbacks that wait for them, one at a time, by itself or driven by an event loop.
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-loop.h"
#include "libcorvane/cv-netlink/generic-netlink.h"
#include "libcorvane/cv-netlink/netlink-message.h"
#include "libcorvane/cv-netlink/netlink-object.h"

#include <algorithm>
#include <poll.h>

// Calls a slot's callback, which may release the slot; a failure is only logged.
static int run_callback(cv_netlink *nl, cv_netlink_slot *slot, cv_netlink_message *m, const char *kind) {
    // The description is read only after the call, because the callback may replace it. This
    // relies on the caller holding a reference to the slot.
    const int r = slot->callback(nl, m, slot->userdata);
    const char *name = slot->description;
    if (r < 0)
        log_debug_errno(r, "cv-netlink: %s callback %s%s%sfailed: %m", kind, name ? "'" : "",
                        name ? name : "", name ? "' " : "");
    return r;
}

// Ends the wait for one reply. The slot leaves the map and the timeout queue before its callback
// runs, so nothing done there can find it waiting again. Disconnecting it afterwards does nothing
// if the callback already did so; otherwise it also drops the connection's reference to a floating
// slot.
static void answer(cv_netlink *nl, cv_netlink_slot *waiting, cv_netlink_message *m, const char *kind) {
    const OwnedNetlinkSlot slot(cv_netlink_slot_ref(waiting));
    hashmap_remove(nl->reply_callbacks, serial_key(slot->serial));
    prioq_remove(nl->reply_timeouts, slot.get(), &slot->queue_index);
    (void) run_callback(nl, slot.get(), m, kind);
    netlink_slot_disconnect(slot.get(), true);
}

// Handles at most one expired wait per call, the earliest. The callback gets an error message with
// the request's serial, so it sees a timeout the same way as an error from the kernel. The message
// is made first: if that fails, the slot keeps waiting.
static int process_timeout(cv_netlink *nl) {
    auto *slot = prioq_peek<cv_netlink_slot>(nl->reply_timeouts);
    if (!slot || slot->timeout > now(CLOCK_MONOTONIC))
        return 0;
    OwnedNetlinkMessage m;
    TRY(message_new_synthetic_error(nl, -ETIMEDOUT, slot->serial, Out(m)));
    answer(nl, slot, m.get(), "timedout");
    return 1;
}

// On protocols other than generic netlink the command is 0 here, so only slots that accept any
// command can match.
static bool slot_matches(const cv_netlink_slot *slot, const cv_netlink_message *m, uint8_t command) {
    return slot->message_type == m->header->nlmsg_type && (slot->command == 0 || slot->command == command) &&
           std::count(slot->groups, slot->groups + slot->n_groups, m->multicast_group) > 0;
}

// Offers a broadcast to the matches, newest first, until a callback returns something other than
// 0; an error stops the round as well. The result is 1 even if no slot wanted the message, since
// it has been used up.
static int process_match(cv_netlink *nl, cv_netlink_message *m) {
    uint8_t command = 0;
    if (nl->protocol == NETLINK_GENERIC)
        TRY(cv_genl_message_get_command(nl, m, &command));
    // Callbacks may release any slot, so the connection itself keeps the place.
    for (nl->next_match = nl->matches; nl->next_match;) {
        const OwnedNetlinkSlot slot(cv_netlink_slot_ref(nl->next_match));
        // Moved on before the callback runs, as the current slot may unlink itself there. If the
        // callback releases the next slot instead, stop_matching moves this place further.
        nl->next_match = slot->matches.next;
        if (slot_matches(slot.get(), m, command) && run_callback(nl, slot.get(), m, "match") != 0)
            nl->next_match = nullptr;
    }
    return 1;
}

// A queued message can be held twice, by the queue and by the map of serials. The map's reference
// is dropped here and the queue's passes to the caller, who gets null from an empty queue.
static void take_from_queue(cv_netlink *nl, cv_netlink_message **ret) {
    cv_netlink_message *m = set_steal_first<cv_netlink_message>(nl->received);
    if (m && hashmap_remove_value(nl->received_by_serial, serial_key(m->header->nlmsg_seq), m))
        cv_netlink_message_unref(m);
    *ret = m;
}

// Does one step: an expired wait, or else one message. The socket is read only when the queue is
// empty, so queued messages go out before new ones come in. Returns 1 when something was done and
// 0 when there was nothing to do.
static int process_running(cv_netlink *nl, cv_netlink_message **ret) {
    if (TRY(process_timeout(nl)) > 0)
        return 1;
    if (set_isempty(nl->received)) {
        const int r = socket_read_message(nl);
        // ENOBUFS tells that the kernel had to drop messages because the receive buffer was full.
        // The socket still works, so this doesn't end processing.
        if (r == -ENOBUFS)
            log_debug_errno(r, "cv-netlink: Got ENOBUFS from netlink socket, ignoring.");
        else if (r < 0)
            return r;
    }
    OwnedNetlinkMessage m;
    take_from_queue(nl, Out(m));
    if (!m)
        return 0;
    if (m->multicast_group != 0)
        return process_match(nl, m.get());
    auto *slot = hashmap_get<cv_netlink_slot>(nl->reply_callbacks, serial_key(m->header->nlmsg_seq));
    // An end marker as the whole reply carries no data, so the callback gets null for it. A reply
    // that nobody waits for goes to the caller, or is dropped if the caller gave no place for it.
    if (slot)
        answer(nl, slot, m->header->nlmsg_type == NLMSG_DONE ? nullptr : m.get(), "reply");
    else if (ret)
        *ret = m.release();
    return 1;
}

int cv_netlink_process(cv_netlink *nl, cv_netlink_message **ret) {
    check_return(nl, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    check_return(!nl->processing, -EBUSY);
    // A callback may give up the last outside reference, yet the processing flag is written after
    // it returns. That flag turns a nested call from a callback into -EBUSY.
    const OwnedNetlink kept(cv_netlink_ref(nl));
    cv_netlink_message *m = nullptr;
    nl->processing = true;
    const int r = process_running(nl, ret ? &m : nullptr);
    nl->processing = false;
    // Null together with a result of 1 means that the step was handled internally. On failure the
    // caller's pointer isn't touched.
    if (ret && r >= 0)
        *ret = m;
    return r;
}

int cv_netlink_wait(cv_netlink *nl, uint64_t timeout_usec) {
    check_return(nl, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    if (!set_isempty(nl->received))
        return 0;
    const int r = netlink_poll(nl, false, timeout_usec);
    // An interrupted wait counts as an event: the caller then processes, finds perhaps nothing,
    // and waits again.
    return r == -EAGAIN || r == -EINTR ? 1 : r;
}

int cv_netlink_get_events(cv_netlink *nl) {
    check_return(nl, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    // With messages queued there is work whatever the socket does; cv_netlink_get_timeout then
    // gives 0 to wake the loop at once.
    return set_isempty(nl->received) ? POLLIN : 0;
}

// Gives a point in CLOCK_MONOTONIC time, not a span. The result is 1 if there is a deadline, and 0
// with USEC_INFINITY if there is none.
int cv_netlink_get_timeout(cv_netlink *nl, uint64_t *ret) {
    check_return(nl, -EINVAL);
    check_return(ret, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    const auto *slot = prioq_peek<cv_netlink_slot>(nl->reply_timeouts);
    const bool queued = !set_isempty(nl->received);
    *ret = queued ? 0 : slot ? slot->timeout : USEC_INFINITY;
    return queued || slot;
}

size_t netlink_get_reply_callback_count(cv_netlink *nl) {
    check(nl);
    return hashmap_size(nl->reply_callbacks);
}

static int io_callback(cv_event_source *, int, uint32_t, void *userdata) {
    TRY(cv_netlink_process(static_cast<cv_netlink *>(userdata), nullptr));
    return 1;
}

// Fires for queued messages as well as for expired waits; processing finds out which it is.
static int time_callback(cv_event_source *, uint64_t, void *userdata) {
    TRY(cv_netlink_process(static_cast<cv_netlink *>(userdata), nullptr));
    return 1;
}

// Fits both sources to the connection's present state. The timer is one-shot because it is set
// anew here: to 0 while messages are queued, to the earliest reply deadline otherwise, and off
// without either.
static int prepare_callback(cv_event_source *, void *userdata) {
    auto *nl = static_cast<cv_netlink *>(userdata);
    TRY(cv_event_source_set_io_events(nl->io_source, static_cast<uint32_t>(TRY(cv_netlink_get_events(nl)))));
    usec_t deadline;
    const bool limited = TRY(cv_netlink_get_timeout(nl, &deadline)) > 0;
    if (limited)
        TRY(cv_event_source_set_time(nl->time_source, deadline));
    TRY(cv_event_source_set_enabled(nl->time_source, limited ? CV_EVENT_ONESHOT : CV_EVENT_OFF));
    return 1;
}

static int add_sources(cv_netlink *nl, int64_t priority) {
    TRY(cv_event_add_io(nl->event, &nl->io_source, nl->fd, POLLIN, io_callback, nl));
    TRY(cv_event_source_set_priority(nl->io_source, priority));
    TRY(cv_event_source_set_description(nl->io_source, "netlink-receive-message"));
    TRY(cv_event_source_set_prepare(nl->io_source, prepare_callback));
    TRY(cv_event_add_time(nl->event, &nl->time_source, CLOCK_MONOTONIC, 0, 0, time_callback, nl));
    TRY(cv_event_source_set_priority(nl->time_source, priority));
    return cv_event_source_set_description(nl->time_source, "netlink-timer");
}

int cv_netlink_attach_event(cv_netlink *nl, cv_event *event, int64_t priority) {
    check_return(nl, -EINVAL);
    check_return(!nl->event, -EBUSY);
    if (event)
        nl->event = cv_event_ref(event);
    else
        TRY(cv_event_default(&nl->event));
    const int r = add_sources(nl, priority);
    // Detaching also clears a half-finished setup and the event reference, so that attaching can
    // be tried again.
    if (r < 0) {
        (void) cv_netlink_detach_event(nl);
        return r;
    }
    return 0;
}

int cv_netlink_detach_event(cv_netlink *nl) {
    check_return(nl, -EINVAL);
    check_return(nl->event, -ENXIO);
    nl->io_source = cv_event_source_disable_unref(nl->io_source);
    nl->time_source = cv_event_source_disable_unref(nl->time_source);
    nl->event = cv_event_unref(nl->event);
    return 0;
}

// Null while not attached. No reference is added for the caller.
cv_event *cv_netlink_get_event(cv_netlink *nl) {
    check_return(nl, nullptr);
    return nl->event;
}
