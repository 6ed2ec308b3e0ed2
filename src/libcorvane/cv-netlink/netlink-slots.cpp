// What callbacks wait for: the replies to requests, and messages that the kernel broadcasts to groups.
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/netlink-message.h"
#include "libcorvane/cv-netlink/netlink-object.h"

#include <sys/socket.h>

#include <linux/rtnetlink.h>

// Orders the queue so that the earliest deadline is at its front, where process_timeout and
// cv_netlink_get_timeout look.
int timeout_compare(const void *a, const void *b) {
    return compare_values(static_cast<const cv_netlink_slot *>(a)->timeout,
                          static_cast<const cv_netlink_slot *>(b)->timeout);
}

static int set_membership(const cv_netlink *nl, int option, unsigned group) {
    return setsockopt(nl->fd, SOL_NETLINK, option, &group, sizeof group) < 0 ? -errno : 0;
}

// Counts the users of a group, so that the kernel is asked only for the first: two slots on
// RTNLGRP_LINK make one join and a count of 2. The count is stored before joining, so a failure to
// store it can't leave a joined group that nobody counts. If joining fails, the entry is taken out
// again.
int socket_broadcast_group_ref(cv_netlink *nl, unsigned group) {
    check(nl);
    void *key = number_pointer(group);
    const auto users = pointer_number<unsigned>(hashmap_get(nl->broadcast_group_refs, key));
    TRY(hashmap_ensure_allocated(&nl->broadcast_group_refs, &trivial_hash_ops));
    TRY(hashmap_replace(nl->broadcast_group_refs, key, number_pointer(users + 1)));
    const int r = users == 0 ? set_membership(nl, NETLINK_ADD_MEMBERSHIP, group) : 0;
    if (r < 0)
        hashmap_remove(nl->broadcast_group_refs, key);
    return r;
}

// Gives up one use: from 2 it only counts down to 1, and from 1 it leaves the group. A group
// without an entry is ignored.
int socket_broadcast_group_unref(cv_netlink *nl, unsigned group) {
    check(nl);
    void *key = number_pointer(group);
    const auto users = pointer_number<unsigned>(hashmap_get(nl->broadcast_group_refs, key));
    if (users == 0)
        return 0;
    if (users > 1)
        return hashmap_update(nl->broadcast_group_refs, key, number_pointer(users - 1));
    hashmap_remove(nl->broadcast_group_refs, key);
    // A forked child has the same socket: it would leave the group for its parent, too.
    if (nl->keep_memberships || netlink_pid_changed(nl))
        return 0;
    return set_membership(nl, NETLINK_DROP_MEMBERSHIP, group);
}

// Makes a slot with one reference and links it to the connection. The destroy callback stays unset
// until hand_over, so a registration that fails midway never destroys the caller's userdata.
int netlink_slot_allocate(cv_netlink *nl, bool floating, NetlinkSlotType type, void *userdata,
                          const char *description, cv_netlink_slot **ret) {
    check(nl && ret);
    OwnedString copy;
    TRY(free_and_strdup(InOut(copy), description));
    cv_netlink_slot *slot = TRY_NEW(allocate_zeroed<cv_netlink_slot>());
    slot->n_ref = 1;
    slot->type = type;
    slot->floating = floating;
    // Just one side holds the other: a slot in the caller's hands keeps the connection alive,
    // while a floating one is kept by the connection. Holding both ways would be a cycle that
    // never ends.
    slot->netlink = floating ? nl : cv_netlink_ref(nl);
    slot->userdata = userdata;
    slot->description = copy.release();
    slot->timeout = USEC_INFINITY;
    // Marks the slot as not queued, since disconnecting passes it to prioq_remove even if it never
    // had a timeout.
    slot->queue_index = PRIOQ_IDX_NULL;
    list_prepend<&cv_netlink_slot::slots>(nl->slots, slot);
    *ret = slot;
    return 0;
}

static void stop_matching(cv_netlink *nl, cv_netlink_slot *slot) {
    // A delivery may be under way and about to visit this slot, so process_match is sent on to the
    // one after it.
    if (nl->next_match == slot)
        nl->next_match = slot->matches.next;
    // A slot whose setup failed while joining groups was never put into the list. Being the first
    // or having a predecessor shows that it is in there.
    if (nl->matches == slot || slot->matches.previous)
        list_remove<&cv_netlink_slot::matches>(nl->matches, slot);
    for (size_t i = 0; i < slot->n_groups; i++)
        (void) socket_broadcast_group_unref(nl, slot->groups[i]);
    free(slot->groups);
    slot->groups = nullptr;
    slot->n_groups = 0;
}

// Takes a slot out of everything the connection knows; a second call finds no connection and
// returns. Pass unref as true to drop the connection's reference to a floating slot too, and false
// when the count has already reached 0.
void netlink_slot_disconnect(cv_netlink_slot *slot, bool unref) {
    check(slot);
    cv_netlink *nl = slot->netlink;
    if (!nl)
        return;
    if (slot->type == NETLINK_REPLY_CALLBACK) {
        // Removes the entry only if it is this slot's own. A slot whose request was never sent
        // must not take out another one's.
        hashmap_remove_value(nl->reply_callbacks, serial_key(slot->serial), slot);
        prioq_remove(nl->reply_timeouts, slot, &slot->queue_index);
    } else {
        stop_matching(nl, slot);
    }
    list_remove<&cv_netlink_slot::slots>(nl->slots, slot);
    slot->type = _NETLINK_SLOT_INVALID;
    // Cleared before any reference is given up, because cv_netlink_unref may free the connection.
    // Neither it nor a floating slot may be used below that point.
    slot->netlink = nullptr;
    if (!slot->floating)
        cv_netlink_unref(nl);
    else if (unref)
        cv_netlink_slot_unref(slot);
}

cv_netlink_slot *cv_netlink_slot_ref(cv_netlink_slot *slot) {
    if (slot)
        slot->n_ref++;
    return slot;
}

cv_netlink_slot *cv_netlink_slot_unref(cv_netlink_slot *slot) {
    if (!slot || --slot->n_ref > 0)
        return nullptr;
    // The count is 0 here, so disconnecting must not drop another reference. The destroy callback
    // comes after it, when no delivery can reach the userdata any more.
    netlink_slot_disconnect(slot, false);
    if (slot->destroy_callback)
        slot->destroy_callback(slot->userdata);
    free(slot->description);
    free(slot);
    return nullptr;
}

// Nothing can fail any more: from now on the slot's end is told. Without a caller's pointer the connection
// has it.
static void hand_over(OwnedNetlinkSlot &slot, cv_netlink_destroy destroy_callback, cv_netlink_slot **ret) {
    slot->destroy_callback = destroy_callback;
    cv_netlink_slot *registered = slot.release();
    if (ret)
        *ret = registered;
}

// Sends a request and registers the callback for its reply. On an early return the owned slot is
// released, which also takes it out of the timeout queue. On success the result is 1, and the slot
// belongs to the caller or, without ret_slot, to the connection.
int cv_netlink_call_async(cv_netlink *nl, cv_netlink_slot **ret_slot, cv_netlink_message *m,
                          cv_netlink_message_handler callback, cv_netlink_destroy destroy_callback,
                          void *userdata, uint64_t timeout_usec, const char *description) {
    check_return(nl, -EINVAL);
    check_return(m, -EINVAL);
    check_return(callback, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    if (netlink_get_reply_callback_count(nl) >= NETLINK_REPLY_CALLBACKS_MAX)
        return -EXFULL;
    OwnedNetlinkSlot slot;
    TRY(netlink_slot_allocate(nl, !ret_slot, NETLINK_REPLY_CALLBACK, userdata, description, Out(slot)));
    slot->callback = callback;
    slot->timeout = timespan_to_timestamp(timeout_usec);
    // Room is made before: once the request is out, its reply must find the callback.
    TRY(hashmap_ensure_allocated(&nl->reply_callbacks, &trivial_hash_ops));
    TRY(_hashmap_reserve(nl->reply_callbacks, 1));
    // Waits without a limit stay out of the queue, so its front is always a real deadline.
    if (slot->timeout != USEC_INFINITY)
        TRY(prioq_ensure_put(&nl->reply_timeouts, timeout_compare, slot.get(), &slot->queue_index));
    // Sending assigns the serial, so the slot can't be entered in the map before this.
    TRY(cv_netlink_send(nl, m, &slot->serial));
    TRY(hashmap_put(nl->reply_callbacks, serial_key(slot->serial), slot.get()));
    hand_over(slot, destroy_callback, ret_slot);
    return 1;
}

// Registers a callback for one message type in the given groups; command 0 accepts any command.
// The caller must pass at least one group.
int netlink_add_match_internal(cv_netlink *nl, cv_netlink_slot **ret_slot, const uint32_t *groups,
                               size_t count, uint16_t type, uint8_t command,
                               cv_netlink_message_handler callback, cv_netlink_destroy destroy_callback,
                               void *userdata, const char *description) {
    check(groups && count > 0);
    OwnedNetlinkSlot slot;
    TRY(netlink_slot_allocate(nl, !ret_slot, NETLINK_MATCH_CALLBACK, userdata, description, Out(slot)));
    slot->callback = callback;
    slot->message_type = type;
    slot->command = command;
    slot->groups = TRY_NEW(allocate<uint32_t>(count));
    for (size_t i = 0; i < count; i++) { // those that are joined are left with the slot
        TRY(socket_broadcast_group_ref(nl, groups[i]));
        slot->groups[slot->n_groups++] = groups[i];
    }
    // Done only once all groups are joined. As new slots go to the front, one added from a
    // callback doesn't see the message being delivered, whose place only moves towards older
    // slots.
    list_prepend<&cv_netlink_slot::matches>(nl->matches, slot.get());
    hand_over(slot, destroy_callback, ret_slot);
    return 0;
}

// Which groups announce which route messages. Unused places are 0, which is why the search must
// skip type 0 and a second group of 0 means that there is just one.
static constexpr struct {
    uint16_t types[4];
    uint32_t groups[2];
} route_groups[] = {
    {{RTM_NEWLINK, RTM_DELLINK}, {RTNLGRP_LINK}},
    {{RTM_NEWADDR, RTM_DELADDR}, {RTNLGRP_IPV4_IFADDR, RTNLGRP_IPV6_IFADDR}},
    {{RTM_NEWROUTE, RTM_DELROUTE}, {RTNLGRP_IPV4_ROUTE, RTNLGRP_IPV6_ROUTE}},
    {{RTM_NEWNEIGH, RTM_DELNEIGH}, {RTNLGRP_NEIGH}},
    {{RTM_NEWRULE, RTM_DELRULE}, {RTNLGRP_IPV4_RULE, RTNLGRP_IPV6_RULE}},
    {{RTM_NEWQDISC, RTM_DELQDISC, RTM_NEWTCLASS, RTM_DELTCLASS}, {RTNLGRP_TC}},
    {{RTM_NEWNEXTHOP, RTM_DELNEXTHOP}, {RTNLGRP_NEXTHOP}},
};

// Finds the groups by type: RTM_NEWADDR joins two, one each for IPv4 and IPv6, and RTM_DELLINK
// joins one. A type outside the table gives -EOPNOTSUPP.
int cv_netlink_add_match(cv_netlink *nl, cv_netlink_slot **ret_slot, uint16_t type,
                         cv_netlink_message_handler callback, cv_netlink_destroy destroy_callback,
                         void *userdata, const char *description) {
    check_return(nl, -EINVAL);
    check_return(callback, -EINVAL);
    check_return(!netlink_pid_changed(nl), -ECHILD);
    for (const auto &known : route_groups)
        for (const uint16_t candidate : known.types)
            if (type != 0 && type == candidate)
                return netlink_add_match_internal(nl, ret_slot, known.groups, known.groups[1] ? 2 : 1, type,
                                                  0, callback, destroy_callback, userdata, description);
    return -EOPNOTSUPP;
}

// Null also once the slot is disconnected, for example after its reply has been handled. The
// caller gets no reference of its own.
cv_netlink *cv_netlink_slot_get_netlink(cv_netlink_slot *slot) {
    check_return(slot, nullptr);
    return slot->netlink;
}

void *cv_netlink_slot_get_userdata(cv_netlink_slot *slot) {
    check_return(slot, nullptr);
    return slot->userdata;
}

// The previous userdata goes back to the caller without a call to the destroy callback, which will
// get only what is set when the slot ends.
void *cv_netlink_slot_set_userdata(cv_netlink_slot *slot, void *userdata) {
    check_return(slot, nullptr);
    void *previous = slot->userdata;
    slot->userdata = userdata;
    return previous;
}

int cv_netlink_slot_get_destroy_callback(cv_netlink_slot *slot, cv_netlink_destroy *ret) {
    check_return(slot, -EINVAL);
    if (ret)
        *ret = slot->destroy_callback;
    return slot->destroy_callback != nullptr;
}

int cv_netlink_slot_set_destroy_callback(cv_netlink_slot *slot, cv_netlink_destroy callback) {
    check_return(slot, -EINVAL);
    slot->destroy_callback = callback;
    return 0;
}

int cv_netlink_slot_get_floating(cv_netlink_slot *slot) {
    check_return(slot, -EINVAL);
    return slot->floating;
}

// Turns round which side holds the other. Returns 1 after a change, 0 if nothing had to change,
// and -ESTALE for a slot that has lost its connection.
int cv_netlink_slot_set_floating(cv_netlink_slot *slot, int floating) {
    check_return(slot, -EINVAL);
    if (slot->floating == (floating != 0))
        return 0;
    if (!slot->netlink)
        return -ESTALE;
    slot->floating = floating != 0;
    if (slot->floating) {
        // The new reference is taken before the old one is dropped, here and below. A slot with
        // only the caller's reference goes from 1 to 2 when it starts to float and back to 1 when
        // it stops; the caller must still hold its own then, or the slot is freed.
        cv_netlink_slot_ref(slot);
        cv_netlink_unref(slot->netlink);
    } else {
        cv_netlink_ref(slot->netlink);
        cv_netlink_slot_unref(slot);
    }
    return 1;
}

// The text belongs to the slot and is valid until the description is replaced or the slot is
// freed. The result tells whether there is one.
int cv_netlink_slot_get_description(cv_netlink_slot *slot, const char **ret) {
    check_return(slot, -EINVAL);
    if (ret)
        *ret = slot->description;
    return slot->description != nullptr;
}

int cv_netlink_slot_set_description(cv_netlink_slot *slot, const char *description) {
    check_return(slot, -EINVAL);
    return free_and_strdup(&slot->description, description);
}
