// Match rules of a connection: the tree runs them, and the broker has to know them to send what they match.
#include "basic/text/text-edit.h"
#include "libcorvane/cv-bus/bus-slot.h"

// Asks the broker for messages to others, too.
static OwnedString monitoring_rule(const char *match) {
    return strjoin(match, is_empty(match) ? "" : ",", "eavesdrop='true'");
}

static int new_match_call(cv_bus *bus, const char *member, const char *match, cv_bus_message **ret) {
    OwnedString rule;
    if (bus->is_monitor)
        rule = TRY_NEW(monitoring_rule(match));
    OwnedMessage m;
    TRY(cv_bus_message_new_method_call(bus, Out(m), BUS_DRIVER_NAME, BUS_DRIVER_PATH, BUS_DRIVER_NAME,
                                       member));
    TRY(cv_bus_message_append(m.get(), "s", rule ? rule.get() : match));
    *ret = m.release();
    return 0;
}

int bus_add_match_internal(cv_bus *bus, const char *match, uint64_t timeout_usec, uint64_t *ret_counter) {
    if (!bus->bus_client)
        return -EINVAL;
    OwnedMessage m, reply;
    TRY(new_match_call(bus, "AddMatch", match, Out(m)));
    const int r = TRY(cv_bus_call(bus, m.get(), timeout_usec, nullptr, Out(reply)));
    if (ret_counter)
        *ret_counter = reply->read_counter;
    return r;
}

int bus_add_match_internal_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *match,
                                 cv_bus_message_handler callback, void *userdata, uint64_t timeout_usec) {
    if (!bus->bus_client)
        return -EINVAL;
    OwnedMessage m;
    TRY(new_match_call(bus, "AddMatch", match, Out(m)));
    return cv_bus_call_async(bus, ret_slot, m.get(), callback, userdata, timeout_usec);
}

int bus_remove_match_internal(cv_bus *bus, const char *match) {
    if (!bus->bus_client)
        return -EINVAL;
    OwnedMessage m;
    TRY(new_match_call(bus, "RemoveMatch", match, Out(m)));
    return cv_bus_call_async(bus, nullptr, m.get(), nullptr, nullptr, 0);
}

static int add_match_callback(cv_bus_message *reply, void *userdata, cv_bus_error *error) {
    auto *slot = static_cast<cv_bus_slot *>(userdata);
    const OwnedSlot keep(cv_bus_slot_ref(slot));
    cv_bus *bus = cv_bus_message_get_bus(reply);
    BusMatchCallback &match = slot->match_callback;
    const bool failed = cv_bus_message_is_method_error(reply, nullptr) > 0;
    if (failed)
        log_debug_errno(cv_bus_message_get_errno(reply), "Unable to add match %s, failing connection: %s",
                        match.match_string, or_empty(cv_bus_message_get_error(reply)->message));
    else
        log_debug("Match %s successfully installed.", match.match_string);

    int r = 1;
    if (match.install_callback)
        r = bus_call_handler(bus, slot, match.install_callback, reply, error);
    else if (failed)
        bus_enter_closing(bus);

    // The callback may have released the rule already.
    if (slot->bus) {
        match.install_slot = cv_bus_slot_unref(match.install_slot);
        if (failed && slot->floating)
            bus_slot_disconnect(slot, true);
    }
    return r;
}

int bus_add_match_full(cv_bus *bus, cv_bus_slot **ret_slot, bool asynchronous, const char *match,
                       cv_bus_message_handler callback, cv_bus_message_handler install_callback,
                       void *userdata, uint64_t timeout_usec) {
    BUS_ARGUMENT(bus);
    check_return(match, -EINVAL);
    BUS_ORIGIN(bus);
    BusMatchComponent *components;
    unsigned n;
    TRY(bus_match_parse(match, &components, &n));
    const OnExit free_components([&] { bus_match_parse_free(components, n); });

    cv_bus_slot *slot =
        bus_slot_allocate(bus, !ret_slot, BUS_MATCH_CALLBACK, sizeof(BusMatchCallback), userdata);
    if (!slot)
        return -ENOMEM;
    OwnedSlot owner(slot);
    BusMatchCallback &record = slot->match_callback;
    record.callback = callback;
    record.install_callback = install_callback;

    if (bus->bus_client && bus_match_get_scope(components, n) != BUS_MATCH_LOCAL) {
        record.match_string = TRY_NEW(copy_text(match)).release();
        if (asynchronous) {
            TRY(bus_add_match_internal_async(bus, &record.install_slot, match, add_match_callback, slot,
                                             timeout_usec));
            // The rule holds the call, but the call must not hold the connection.
            TRY(cv_bus_slot_set_floating(record.install_slot, true));
        } else
            TRY(bus_add_match_internal(bus, match, timeout_usec, &record.after));
        slot->match_added = true;
    }
    bus->match_callbacks_modified = true;
    TRY(bus_match_add(&bus->match_callbacks, components, n, &record));
    (void) owner.release();
    if (ret_slot)
        *ret_slot = slot;
    return 0;
}

void bus_release_match_callback(cv_bus_slot *slot) {
    BusMatchCallback &match = slot->match_callback;
    if (slot->match_added)
        (void) bus_remove_match_internal(slot->bus, match.match_string);
    if (match.install_slot) {
        bus_slot_disconnect(match.install_slot, true);
        match.install_slot = cv_bus_slot_unref(match.install_slot);
    }
    slot->bus->match_callbacks_modified = true;
    bus_match_remove(&slot->bus->match_callbacks, &match);
    free(match.match_string);
    match.match_string = nullptr;
}

int cv_bus_add_match(cv_bus *bus, cv_bus_slot **ret_slot, const char *match, cv_bus_message_handler callback,
                     void *userdata) {
    return bus_add_match_full(bus, ret_slot, false, match, callback, nullptr, userdata, 0);
}

int cv_bus_add_match_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *match,
                           cv_bus_message_handler callback, cv_bus_message_handler install_callback,
                           void *userdata) {
    return bus_add_match_full(bus, ret_slot, true, match, callback, install_callback, userdata, 0);
}
