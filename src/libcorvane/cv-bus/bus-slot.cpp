/*
 * Manages the handles that tie a registered callback to its connection. A slot is linked into the
 * connection's list, and exactly one of the two holds the other: a floating slot is kept by the
 * connection, any other keeps the connection alive. Dropping the last reference or disconnecting
 * undoes the registration by the slot's type, after which the slot has no connection and no valid
 * type but can still be held.
 */
#include "libcorvane/cv-bus/bus-slot.h"

#include "basic/text/text-edit.h"

cv_bus_slot *bus_slot_allocate(cv_bus *bus, bool floating, BusSlotType type, size_t extra_size,
                               void *userdata) {
    // Memory is taken just for the part that this kind of slot needs, so parts of another kind
    // must not be touched. The zeros mean "not registered yet", which makes releasing a half-built
    // slot possible.
    auto *slot = static_cast<cv_bus_slot *>(calloc(1, offsetof(cv_bus_slot, reply_callback) + extra_size));
    if (!slot)
        return nullptr;
    slot->n_ref = 1;
    slot->type = type;
    slot->floating = floating;
    slot->bus = bus;
    slot->userdata = userdata;
    if (!floating)
        cv_bus_ref(bus);
    list_prepend<&cv_bus_slot::slots>(bus->slots, slot);
    return slot;
}

void bus_slot_disconnect(cv_bus_slot *slot, bool unref) {
    check(slot);
    // Makes a second disconnect harmless, such as the one in the final unref.
    if (!slot->bus)
        return;
    switch (slot->type) {
    case BUS_REPLY_CALLBACK:
        bus_release_reply_callback(slot);
        break;
    case BUS_FILTER_CALLBACK:
        bus_release_filter_callback(slot);
        break;
    case BUS_MATCH_CALLBACK:
        bus_release_match_callback(slot);
        break;
    case BUS_NODE_CALLBACK:
        bus_release_node_callback(slot);
        break;
    case BUS_NODE_ENUMERATOR:
        bus_release_node_enumerator(slot);
        break;
    case BUS_NODE_VTABLE:
        bus_release_node_vtable(slot);
        break;
    case BUS_NODE_OBJECT_MANAGER:
        bus_release_node_object_manager(slot);
        break;
    case _BUS_SLOT_INVALID:
        check_not_reached();
    }
    // Read after the release functions, which may need slot->bus, and kept because the field is
    // cleared next.
    cv_bus *bus = slot->bus;
    slot->type = _BUS_SLOT_INVALID;
    slot->bus = nullptr;
    list_remove<&cv_bus_slot::slots>(bus->slots, slot);
    // Comes last, as it may drop the last reference to the connection or free the slot.
    if (!slot->floating)
        cv_bus_unref(bus);
    else if (unref)
        cv_bus_slot_unref(slot);
}

cv_bus_slot *cv_bus_slot_ref(cv_bus_slot *slot) {
    if (slot) {
        check(slot->n_ref > 0 && slot->n_ref < UINT_MAX);
        ++slot->n_ref;
    }
    return slot;
}

cv_bus_slot *cv_bus_slot_unref(cv_bus_slot *slot) {
    if (!slot)
        return nullptr;
    check(slot->n_ref > 0);
    if (--slot->n_ref > 0)
        return nullptr;
    // unref is false because the count is already 0. The registration ends before the destroy
    // callback runs, so userdata stays valid as long as a handler could use it.
    bus_slot_disconnect(slot, false);
    if (slot->destroy_callback)
        slot->destroy_callback(slot->userdata);
    free(slot->description);
    free(slot);
    return nullptr;
}

cv_bus *cv_bus_slot_get_bus(cv_bus_slot *slot) {
    check_return(slot, nullptr);
    return slot->bus;
}

void *cv_bus_slot_get_userdata(cv_bus_slot *slot) {
    check_return(slot, nullptr);
    return slot->userdata;
}

// The destroy callback isn't run for the old pointer; the caller gets it back and has to deal with
// it.
void *cv_bus_slot_set_userdata(cv_bus_slot *slot, void *userdata) {
    check_return(slot, nullptr);
    void *previous = slot->userdata;
    slot->userdata = userdata;
    return previous;
}

int cv_bus_slot_set_destroy_callback(cv_bus_slot *slot, cv_bus_destroy_handler callback) {
    check_return(slot, -EINVAL);
    slot->destroy_callback = callback;
    return 0;
}

int cv_bus_slot_get_destroy_callback(cv_bus_slot *slot, cv_bus_destroy_handler *ret) {
    check_return(slot, -EINVAL);
    if (ret)
        *ret = slot->destroy_callback;
    return !!slot->destroy_callback;
}

int cv_bus_slot_get_floating(cv_bus_slot *slot) {
    check_return(slot, -EINVAL);
    return slot->floating;
}

int cv_bus_slot_set_floating(cv_bus_slot *slot, int floating) {
    check_return(slot, -EINVAL);
    if (slot->floating == !!floating)
        return 0;
    // A disconnected slot has no connection with which to exchange references.
    if (!slot->bus)
        return -ESTALE;
    // Ownership turns round: the connection holds a floating slot, any other slot holds the connection.
    slot->floating = floating;
    // A slot with one reference has two after it becomes floating, the caller's and the
    // connection's. The way back takes the connection's reference to the slot away again, so the
    // caller must hold one of its own.
    if (floating) {
        cv_bus_slot_ref(slot);
        cv_bus_unref(slot->bus);
    } else {
        cv_bus_ref(slot->bus);
        cv_bus_slot_unref(slot);
    }
    return 1;
}

int cv_bus_slot_set_description(cv_bus_slot *slot, const char *description) {
    check_return(slot, -EINVAL);
    return free_and_strdup(&slot->description, description);
}

int cv_bus_slot_get_description(cv_bus_slot *slot, const char **ret) {
    check_return(slot, -EINVAL);
    check_return(ret, -EINVAL);
    // A match without a description is described by its match string; other kinds give -ENXIO.
    if (slot->description)
        *ret = slot->description;
    else if (slot->type == BUS_MATCH_CALLBACK)
        *ret = slot->match_callback.match_string;
    else
        return -ENXIO;
    return 0;
}

// The current message, handler and userdata are stored in the connection, so they are handed out
// only to the slot that it names as current. Others, and disconnected slots, get null.
static bool is_current(const cv_bus_slot *slot) { return slot->bus && slot->bus->current_slot == slot; }

cv_bus_message *cv_bus_slot_get_current_message(cv_bus_slot *slot) {
    check_return(slot, nullptr);
    return is_current(slot) ? slot->bus->current_message : nullptr;
}

cv_bus_message_handler cv_bus_slot_get_current_handler(cv_bus_slot *slot) {
    check_return(slot, nullptr);
    return is_current(slot) ? slot->bus->current_handler : nullptr;
}

void *cv_bus_slot_get_current_userdata(cv_bus_slot *slot) {
    check_return(slot, nullptr);
    return is_current(slot) ? slot->bus->current_userdata : nullptr;
}
