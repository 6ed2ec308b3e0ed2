/*
 * Freezes and thaws units through the operations of their type, and asks types to remove a unit's
 * data. A request is checked, handed to the type and may end later: unit_frozen() or unit_thawed()
 * then stores the final state and sends the bus message that was pending. Types without special
 * needs use the common operations, which act on the unit's control group.
 */
#include "core/units/unit-freezer.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "core/bus/unit-signals.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

FreezerState unit_freezer_state(Unit *u) { return u->freezer_state; }

int unit_freezer_state_kernel(Unit *u, FreezerState *ret) {
    char frozen[] = "frozen", *keys[] = {frozen, nullptr};
    OwnedString value;
    // Any value but "0" or "1" yields the invalid state although 0 is returned, so callers have to
    // look at both.
    TRY(cg_get_keyed_attribute_full(MANAGER_HIERARCHY, u->cgroup_path, "cgroup.events", keys, Out(value), 0));
    *ret = streq(value.get(), "0")   ? FREEZER_RUNNING
           : streq(value.get(), "1") ? FREEZER_FROZEN
                                     : _FREEZER_STATE_INVALID;
    return 0;
}

static int unit_freezer_action(Unit *u, FreezerAction action) {
    const UnitVTable *type = UNIT_VTABLE(u);
    const auto operation = action == FREEZER_FREEZE ? type->freeze : type->thaw;
    // Only a freeze depends on unit_can_freeze(); a thaw isn't refused on that ground.
    if (!operation || !cg_freezer_supported() || (action == FREEZER_FREEZE && !unit_can_freeze(u)))
        return -EOPNOTSUPP;
    if (u->job)
        return -EBUSY;
    if (u->load_state != UNIT_LOADED || unit_active_state(u) != UNIT_ACTIVE)
        return -EHOSTDOWN;
    // A thaw may overtake a freeze that is under way, but a freeze during a thaw gets -EALREADY.
    if (u->freezer_state == FREEZER_THAWING ||
        (u->freezer_state == FREEZER_FREEZING && action == FREEZER_FREEZE))
        return -EALREADY;

    const int r = operation(u);
    unit_add_to_dbus_queue(u);
    if (r <= 0)
        return r;
    // A positive result promises that the operation has left the unit in one of the two states in
    // between.
    check(u->freezer_state == FREEZER_FREEZING || u->freezer_state == FREEZER_THAWING);
    return 1;
}

int unit_freeze(Unit *u) { return unit_freezer_action(u, FREEZER_FREEZE); }
int unit_thaw(Unit *u) { return unit_freezer_action(u, FREEZER_THAW); }

static void complete(Unit *u, FreezerState state) {
    u->freezer_state = state;
    unit_add_to_dbus_queue(u);
    (void) bus_unit_send_pending_freezer_message(u, false);
}
void unit_frozen(Unit *u) { complete(u, FREEZER_FROZEN); }
void unit_thawed(Unit *u) { complete(u, FREEZER_RUNNING); }
// Without a group nothing can stay frozen, so the state goes back to running whatever it was.
void unit_forget_freezer(Unit *u) {
    u->freezer_state = FREEZER_RUNNING;
    (void) bus_unit_send_pending_freezer_message(u, true);
}

int unit_freeze_vtable_common(Unit *u) { return unit_cgroup_freezer_action(u, FREEZER_FREEZE); }
int unit_thaw_vtable_common(Unit *u) { return unit_cgroup_freezer_action(u, FREEZER_THAW); }

bool unit_can_freeze(Unit *u) {
    const UnitVTable *type = UNIT_VTABLE(u);
    return type->can_freeze ? type->can_freeze(u) : type->freeze != nullptr;
}

int unit_clean(Unit *u, ExecCleanMask mask) {
    const auto clean = UNIT_VTABLE(u)->clean;
    if (!clean)
        return -EOPNOTSUPP;
    if (!mask)
        return -EUNATCH;
    if (u->load_state != UNIT_LOADED || u->job || unit_active_state(u) != UNIT_INACTIVE)
        return -EBUSY;
    return clean(u, mask);
}

int unit_can_clean(Unit *u, ExecCleanMask *ret) {
    const UnitVTable *type = UNIT_VTABLE(u);
    unsigned mask = EXEC_CLEAN_NONE;
    if (type->clean && u->load_state == UNIT_LOADED) {
        // A type that can clean must also tell what. Other types, and units that aren't loaded,
        // report an empty mask and no error.
        check(type->can_clean);
        TRY(type->can_clean(u, &mask));
    }
    *ret = static_cast<ExecCleanMask>(mask);
    return 0;
}
