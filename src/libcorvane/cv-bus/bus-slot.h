#pragma once
// A slot is the record of one registration and the handle to it. What the connection owns itself is floating:
// such a slot doesn't keep its connection alive.
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-objects.h"

enum BusSlotType : int8_t {
    BUS_REPLY_CALLBACK,
    BUS_FILTER_CALLBACK,
    BUS_MATCH_CALLBACK,
    BUS_NODE_CALLBACK,
    BUS_NODE_ENUMERATOR,
    BUS_NODE_VTABLE,
    BUS_NODE_OBJECT_MANAGER,
    _BUS_SLOT_INVALID = -EINVAL, // disconnected
};

struct BusReplyCallback {
    cv_bus_message_handler callback;
    usec_t timeout_usec; // relative until the connection is up, 0: none
    uint64_t cookie;     // 0 once the call has ended
    unsigned prioq_idx;
};

struct BusFilterCallback {
    cv_bus_message_handler callback;
    unsigned last_iteration;
    ListLinks<BusFilterCallback> callbacks;
};

struct cv_bus_slot {
    unsigned n_ref;
    BusSlotType type;
    bool floating, match_added;
    cv_bus *bus; // NULL once disconnected
    void *userdata;
    cv_bus_destroy_handler destroy_callback;
    char *description;
    ListLinks<cv_bus_slot> slots;

    union { // allocated up to the end of the one in use
        BusReplyCallback reply_callback;
        BusFilterCallback filter_callback;
        BusMatchCallback match_callback;
        BusNodeCallback node_callback;
        BusNodeEnumerator node_enumerator;
        BusNodeVtable node_vtable;
        BusNodeObjectManager node_object_manager;
    };
};

// The slot around its record: slot_of<&cv_bus_slot::reply_callback>(callback)
template <auto record, typename Record> cv_bus_slot *slot_of(Record *object) {
    const auto offset = reinterpret_cast<size_t>(&(static_cast<cv_bus_slot *>(nullptr)->*record));
    return reinterpret_cast<cv_bus_slot *>(reinterpret_cast<char *>(object) - offset);
}

CV_API_BEGIN
cv_bus_slot *bus_slot_allocate(cv_bus *bus, bool floating, BusSlotType type, size_t extra_size,
                               void *userdata);
void bus_slot_disconnect(cv_bus_slot *slot, bool unref);
CV_API_END

// Undo each kind of registration.
void bus_release_reply_callback(cv_bus_slot *slot);
void bus_release_filter_callback(cv_bus_slot *slot);
void bus_release_match_callback(cv_bus_slot *slot);
void bus_release_node_callback(cv_bus_slot *slot);
void bus_release_node_enumerator(cv_bus_slot *slot);
void bus_release_node_vtable(cv_bus_slot *slot);
void bus_release_node_object_manager(cv_bus_slot *slot);
