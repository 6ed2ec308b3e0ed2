/*
 * Watches units over the bus until the conditions chosen by their flags hold, then reports each
 * one through its callback and forgets it. Every unit gets an item in a map, fed by a signal
 * subscription and by one request for all current properties; both paths store the values in the
 * item and test whether it's done. When the map becomes empty, the overall state is settled and
 * the ready callback runs. Losing the connection or freeing the waiter ends the remaining items as
 * not good. Callbacks run while the bus is being processed, either by the caller's event loop or
 * by bus_wait_for_units_run().
 */
#include "shared/bus/unit-waits.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "shared/bus/bus-locators.h"
#include "shared/bus/bus-turn.h"
#include "shared/bus/property-maps.h"

#define UNIT_INTERFACE "org.freedesktop.corvane1.Unit"
#define PROPERTIES_INTERFACE "org.freedesktop.DBus.Properties"

// Stays a plain struct of raw pointers, because it's allocated zeroed, released with free(), and
// filled by the property map through offsetof().
struct WaitForItem {
    BusWaitForUnits *parent; // NULL until the item is in its map
    // BUS_WAIT_REFFED is set here also when we called Ref() ourselves, so that one test covers
    // both cases when the item goes.
    BusWaitForUnitsFlags flags;
    char *bus_path;
    cv_bus_slot *slot_get_all, *slot_properties_changed;
    bus_wait_for_units_unit_callback unit_callback;
    void *userdata;
    char *active_state;
    uint32_t job_id; // 0: no job, UINT32_MAX: not known yet
    char *clean_result;
};

struct BusWaitForUnits {
    Owned<cv_bus, cv_bus_unref> bus; // none once disconnected
    OwnedSlot slot_disconnected;
    // The keys are the bus_path strings of the items themselves, so an item has to leave the map
    // before its path is freed.
    OwnedHashmap items; // by bus path
    bus_wait_for_units_ready_callback ready_callback = nullptr;
    void *userdata = nullptr;
    WaitForItem *current = nullptr; // whose callback runs
    BusWaitForUnitsState state = BUS_WAIT_SUCCESS;
    bool has_failed = false;
};

// No callback is given, so a negative result tells only that the call couldn't be issued, not that
// the manager refused it.
static int call_unit(cv_bus *bus, const char *path, const char *member) {
    return cv_bus_call_method_async(bus, nullptr, bus_corvane_mgr->destination, path, UNIT_INTERFACE, member,
                                    nullptr, nullptr, nullptr);
}

// Also takes an item that bus_wait_for_units_add_unit() gave up halfway. Its parent is still NULL,
// so neither the map nor the manager's reference is touched.
static WaitForItem *wait_for_item_free(WaitForItem *item) {
    if (!item)
        return nullptr;
    if (BusWaitForUnits *d = item->parent) {
        if (d->bus && (item->flags & BUS_WAIT_REFFED)) {
            const int r = call_unit(d->bus.get(), item->bus_path, "Unref");
            if (r < 0)
                log_debug_errno(r, "Failed to drop reference to unit %s, ignoring: %m", item->bus_path);
        }
        check(hashmap_remove<WaitForItem>(d->items.get(), item->bus_path) == item);
        if (d->current == item)
            d->current = nullptr;
    }
    // The slots hold callbacks whose userdata is this item; they go before its memory does.
    cv_bus_slot_unref(item->slot_properties_changed);
    cv_bus_slot_unref(item->slot_get_all);
    free(item->bus_path);
    free(item->active_state);
    free(item->clean_result);
    free(item);
    return nullptr;
}

// Tells the caller about a unit that we are done with.
static void finish_item(WaitForItem *item, bool good) {
    // The item is still in the map while the callback runs, and the path handed out is the item's
    // own, so a callback that needs it later must copy it. After this function the item is gone,
    // and callers must have saved its parent.
    BusWaitForUnits *d = item->parent;
    d->current = item;
    if (item->unit_callback)
        item->unit_callback(d, item->bus_path, good, item->userdata);
    wait_for_item_free(item);
}

// The bus goes first. Without it the items are freed without an Unref() call, and a callback that
// tries to add a unit gets -ENOTCONN instead of refilling the map that is being emptied.
static void drop_connection(BusWaitForUnits *d) {
    d->slot_disconnected.reset();
    d->bus.reset();
    // Takes the first item anew each time, since finish_item() removes it from the map.
    while (auto *item = hashmap_first<WaitForItem>(d->items.get()))
        finish_item(item, false);
    d->items.reset();
}

static int note_disconnected(cv_bus_message *m, void *userdata, cv_bus_error *) {
    auto *d = static_cast<BusWaitForUnits *>(userdata);
    log_error("Warning! D-Bus connection terminated.");
    drop_connection(d);
    // Comes last, with nothing read from the waiter afterwards. The other branch gets the bus from
    // the message, as the waiter's own reference was just dropped.
    if (d->ready_callback)
        d->ready_callback(d, d->state, d->userdata);
    else
        cv_bus_close(cv_bus_message_get_bus(m)); // whoever runs the event loop learns of it
    return 0;
}

int bus_wait_for_units_new(cv_bus *bus, BusWaitForUnits **ret) {
    check(bus);
    check(ret);
    OwnedUnitWaits d(TRY_NEW(make_object<BusWaitForUnits>()));
    d->bus.reset(cv_bus_ref(bus));
    TRY(cv_bus_match_signal_async(bus, Out(d->slot_disconnected), "org.freedesktop.DBus.Local", nullptr,
                                  "org.freedesktop.DBus.Local", "Disconnected", note_disconnected, nullptr,
                                  d.get()));
    *ret = d.release();
    return 0;
}

// Units still waited for get their callback with good set to false from within this call, so their
// userdata must still be valid. The ready callback isn't called.
BusWaitForUnits *bus_wait_for_units_free(BusWaitForUnits *d) {
    if (d)
        drop_connection(d);
    return destroy_object(d);
}

void bus_wait_for_units_set_ready_callback(BusWaitForUnits *d, bus_wait_for_units_ready_callback callback,
                                           void *userdata) {
    check(d);
    d->ready_callback = callback;
    d->userdata = userdata;
}

// Does nothing while there is a connection and a unit left. has_failed is never cleared, so one
// failed unit among three makes the final state a failure, and units added to the same waiter
// later end with that as well.
static void check_ready(BusWaitForUnits *d) {
    if (d->bus && !hashmap_isempty(d->items.get()))
        return;
    d->state = d->has_failed ? BUS_WAIT_FAILURE : BUS_WAIT_SUCCESS;
    if (d->ready_callback)
        d->ready_callback(d, d->state, d->userdata);
}

// ---- What the manager tells about a unit ----

static bool is_done(WaitForItem *item) {
    BusWaitForUnits *d = item->parent;
    // A bad cleaning result is noted at once, but the unit counts as done only when a known state
    // other than "maintenance" has arrived.
    if (item->flags & BUS_WAIT_FOR_MAINTENANCE_END) {
        if (item->clean_result && !streq(item->clean_result, "success"))
            d->has_failed = true;
        if (!item->active_state || streq(item->active_state, "maintenance"))
            return false;
    }
    // The number starts as UINT32_MAX, so a unit whose job hasn't been reported yet doesn't pass
    // for one without a job.
    if ((item->flags & BUS_WAIT_NO_JOB) && item->job_id != 0)
        return false;
    if (item->flags & BUS_WAIT_FOR_INACTIVE) {
        if (streq(item->active_state, "failed"))
            d->has_failed = true;
        else if (!streq(item->active_state, "inactive"))
            return false;
    }
    return true;
}

// The object path is read only because the structure must be consumed whole; the number goes
// straight into the item's field.
static int read_job_id(cv_bus *, const char *, cv_bus_message *m, cv_bus_error *, void *field) {
    const char *path;
    TRY(cv_bus_message_read(m, "(uo)", field, &path));
    return 0;
}

// What became of a cleaning is told by the interface of the unit's type.
static constexpr BusPropertiesMap unit_properties[] = {
    {"ActiveState", "s", nullptr, offsetof(WaitForItem, active_state)},
    {"Job", "(uo)", read_job_id, offsetof(WaitForItem, job_id)},
    {"CleanResult", "s", nullptr, offsetof(WaitForItem, clean_result)},
    {},
};
// Skips the entries for ActiveState and Job and leaves CleanResult with the end marker. The offset
// depends on the order above and must change with it.
static constexpr const BusPropertiesMap *type_properties = unit_properties + 2;

static int take_properties(WaitForItem *item, cv_bus_message *m, const BusPropertiesMap *map) {
    TRY(bus_message_map_all_properties(m, map, BUS_MAP_STRDUP, nullptr, item));
    // Saved now, because finish_item() frees the item and check_ready() still needs the waiter.
    // Callers mustn't use the item after this function either.
    BusWaitForUnits *d = item->parent;
    if (is_done(item))
        finish_item(item, true);
    check_ready(d);
    return 0;
}

// Returns 0 even when the signal can't be parsed: the item then simply keeps waiting for the next
// one.
static int note_properties_changed(cv_bus_message *m, void *userdata, cv_bus_error *) {
    const char *interface;
    int r = cv_bus_message_read(m, "s", &interface);
    if (r < 0) {
        log_debug_errno(r, "Failed to parse PropertiesChanged signal: %m");
        return 0;
    }
    auto *item = static_cast<WaitForItem *>(userdata);
    const bool is_unit = streq(interface, UNIT_INTERFACE);
    // Changes on the interface of the unit's type matter only for the result of a cleaning; other
    // waits need nothing from there.
    if (!is_unit && !(item->flags & BUS_WAIT_FOR_MAINTENANCE_END))
        return 0;
    r = take_properties(item, m, is_unit ? unit_properties : type_properties);
    if (r < 0)
        log_debug_errno(r, "Failed to process PropertiesChanged signal: %m");
    return 0;
}

static int note_all_properties(cv_bus_message *m, void *userdata, cv_bus_error *) {
    auto *item = static_cast<WaitForItem *>(userdata);
    // Without the current properties the unit can't be judged, so it ends as not good and the
    // whole wait as failed.
    if (cv_bus_message_is_method_error(m, nullptr) > 0) {
        BusWaitForUnits *d = item->parent;
        d->has_failed = true;
        log_debug("GetAll() failed for %s: %s", item->bus_path,
                  BusErrorText(cv_bus_message_get_error(m), cv_bus_message_get_errno(m)).text);
        finish_item(item, false);
        check_ready(d);
        return 0;
    }
    const int r = take_properties(item, m, unit_properties);
    if (r < 0)
        log_debug_errno(r, "Failed to process GetAll method reply: %m");
    return 0;
}

int bus_wait_for_units_add_unit(BusWaitForUnits *d, const char *unit, BusWaitForUnitsFlags flags,
                                bus_wait_for_units_unit_callback callback, void *userdata) {
    check(d);
    check(unit);
    check(flags != 0);
    if (!d->bus)
        return -ENOTCONN;
    Owned<WaitForItem, wait_for_item_free> item(TRY_NEW(allocate_zeroed<WaitForItem>()));
    item->flags = flags;
    item->unit_callback = callback;
    item->userdata = userdata;
    item->job_id = UINT32_MAX;
    item->bus_path = TRY_NEW(unit_dbus_path_from_name(unit));

    cv_bus *bus = d->bus.get();
    int r;
    if (!(flags & BUS_WAIT_REFFED)) {
        r = call_unit(bus, item->bus_path, "Ref");
        if (r < 0)
            return log_debug_errno(r, "Failed to add reference to unit %s: %m", unit);
        // Only the item's copy changes. The parameter keeps telling whether the reference was the
        // caller's, which the guard below relies on.
        item->flags |= BUS_WAIT_REFFED;
    }
    // Gives back our own Ref() when a later step fails, since an item without a parent doesn't do
    // it; a reference from the caller stays with the caller then. The guard is declared after the
    // item and so runs before it's destroyed, while bus_path is still valid.
    OnExit unref([&] {
        if (!(flags & BUS_WAIT_REFFED))
            (void) call_unit(bus, item->bus_path, "Unref");
    });
    // The signals come first: no change is missed between them and the answer.
    r = cv_bus_match_signal_async(bus, &item->slot_properties_changed, bus_corvane_mgr->destination,
                                  item->bus_path, PROPERTIES_INTERFACE, "PropertiesChanged",
                                  note_properties_changed, nullptr, item.get());
    if (r < 0)
        return log_debug_errno(r, "Failed to request match for PropertiesChanged signal: %m");
    r = cv_bus_call_method_async(bus, &item->slot_get_all, bus_corvane_mgr->destination, item->bus_path,
                                 PROPERTIES_INTERFACE, "GetAll", note_all_properties, item.get(), "s",
                                 flags & BUS_WAIT_FOR_MAINTENANCE_END ? "" : UNIT_INTERFACE);
    if (r < 0)
        return log_debug_errno(r, "Failed to request properties of unit %s: %m", unit);
    TRY(hashmap_ensure_put(InOut(d->items), &string_hash_ops, item->bus_path, item.get()));
    d->state = BUS_WAIT_RUNNING;
    // Set only after the item is in the map, because wait_for_item_free() takes a parent as proof
    // that it can be removed from there.
    item->parent = d;
    unref.dismiss();
    (void) item.release();
    return 0;
}

BusWaitForUnitsState bus_wait_for_units_state(BusWaitForUnits *d) {
    check(d);
    return d->state;
}

// Returns at once when nothing was added, as the state starts as success. If the connection is
// lost during a step, the state stays at running and the next round returns -ENOTCONN.
int bus_wait_for_units_run(BusWaitForUnits *d) {
    check(d);
    while (d->state == BUS_WAIT_RUNNING) {
        if (!d->bus)
            return -ENOTCONN;
        TRY(bus_process_next(d->bus.get()));
    }
    return d->state;
}
