/*
 * Tells bus clients that a unit has come, changed or gone. The flag sent_dbus_new_signal keeps the
 * order: the first message about a unit is UnitNew, later ones report changed properties, and
 * UnitRemoved goes out after any change that still waits. Failures to send are logged at debug
 * level, and callers get no result.
 */
#include "core/bus/unit-signals.h"

#include "core/bus/bus-connections.h"
#include "core/bus/manager-signals.h"
#include "core/bus/object-tree.h"
#include "core/units/unit-queues.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

static int send_unit_signal(cv_bus *bus, Unit *u, const char *signal) {
    const OwnedString path(TRY_NEW(unit_dbus_path(u)));
    return emit_manager_signal(bus, signal, u->id, path.get());
}

static int send_new(cv_bus *bus, void *unit) {
    return send_unit_signal(bus, static_cast<Unit *>(unit), "UnitNew");
}
static int send_removed(cv_bus *bus, void *unit) {
    return send_unit_signal(bus, static_cast<Unit *>(unit), "UnitRemoved");
}

// First what belongs to the type: who waits for the unit's state finds the rest up to date then.
static int send_changed(cv_bus *bus, void *unit) {
    auto *u = static_cast<Unit *>(unit);
    const OwnedString path(TRY_NEW(unit_dbus_path(u)));
    TRY(cv_bus_emit_properties_changed_strv(bus, path.get(), unit_dbus_interface_from_type(u->type),
                                            nullptr));
    return cv_bus_emit_properties_changed_strv(bus, path.get(), BUS_MANAGER_NAME ".Unit", nullptr);
}

void bus_unit_send_change_signal(Unit *u) {
    // Leaving the queue comes first, so that a unit without an id, for which nothing can be sent,
    // doesn't go on waiting there.
    if (u->manager->dbus_unit_queue.remove(u))
        unit_add_to_gc_queue(u); // a unit isn't collected before its last change is known
    if (!u->id)
        return;
    const int r =
        bus_foreach_bus(u->manager, u->bus_track, u->sent_dbus_new_signal ? send_changed : send_new, u);
    if (r < 0)
        (void) log_debug_errno(r, "Failed to send unit change signal for %s: %m", u->id);
    // Set even after a failure, so the next change goes out as changed properties and not as a
    // second UnitNew.
    u->sent_dbus_new_signal = true;
}

void bus_unit_send_pending_change_signal(Unit *u, bool including_new) {
    if (u->dbus_queue.waits() && (u->sent_dbus_new_signal || including_new) &&
        !MANAGER_IS_RELOADING(u->manager))
        bus_unit_send_change_signal(u);
}

void bus_unit_send_removed_signal(Unit *u) {
    // A unit that was never announced gets its UnitNew here, so that clients don't hear of the end
    // of something unknown.
    if (!u->sent_dbus_new_signal || u->dbus_queue.waits())
        bus_unit_send_change_signal(u);
    if (!u->id)
        return;
    const int r = bus_foreach_bus(u->manager, u->bus_track, send_removed, u);
    if (r < 0)
        (void) log_debug_errno(r, "Failed to send unit remove signal for %s: %m", u->id);
}
