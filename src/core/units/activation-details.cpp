/*
 * Keeps a reference-counted record of the unit that triggered a start, from its making to the
 * strings that describe it. The common head holds the count, the type and the name; what a timer
 * or path adds goes through the table of operations chosen by the type. A record is made from a
 * live unit, or rebuilt line by line from saved state, where the line with the type has to come
 * first. It can then be written out again or turned into environment strings or name and value
 * pairs, and the last unref frees it.
 */
#include "core/units/activation-details.h"

#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/state/state-lines.h"

#include <limits.h>

// Nothing else triggers units.
constinit const ActivationDetailsVTable *const activation_details_vtable[] = {
    nullptr, // service
    nullptr, // mount
    nullptr, // swap
    nullptr, // socket
    nullptr, // target
    nullptr, // device
    nullptr, // automount
    &activation_details_timer_vtable,
    &activation_details_path_vtable,
    nullptr, // slice
    nullptr, // scope
};
// The table is indexed by UnitType, so its entries must keep the order of that enum.
static_assert(UNIT_TIMER == 7 && UNIT_PATH == 8);

// Types that trigger nothing have a null entry. The callers use the result unchecked, which holds
// because both ways to make a record refuse such a type first.
static const ActivationDetailsVTable *operations(const ActivationDetails *details) {
    check(details->trigger_unit_type >= 0 && details->trigger_unit_type < _UNIT_TYPE_MAX);
    return activation_details_vtable[details->trigger_unit_type];
}

static ActivationDetails *new_of_type(UnitType type) {
    ActivationDetails *details =
        static_cast<ActivationDetails *>(calloc(1, activation_details_vtable[type]->object_size));
    // calloc has zeroed the larger object, so only the head needs values; the count of 1 belongs
    // to the caller.
    if (details)
        *details = {1, type, nullptr};
    return details;
}

ActivationDetails *activation_details_new(Unit *trigger_unit) {
    check(trigger_unit && trigger_unit->id);
    check(trigger_unit->type >= 0 && activation_details_vtable[trigger_unit->type]);
    // Until release() the owner drops the half-built record if the copy of the name fails.
    OwnedActivationDetails details(new_of_type(trigger_unit->type));
    if (!details || !(details->trigger_unit_name = strdup(trigger_unit->id)))
        return nullptr;
    if (operations(details.get())->init)
        operations(details.get())->init(details.get(), trigger_unit);
    return details.release();
}

ActivationDetails *activation_details_ref(ActivationDetails *details) {
    if (details) {
        check(details->n_ref > 0 && details->n_ref < UINT_MAX);
        details->n_ref++;
    }
    return details;
}

ActivationDetails *activation_details_unref(ActivationDetails *details) {
    if (!details)
        return nullptr;
    check(details->n_ref > 0);
    if (--details->n_ref > 0)
        return nullptr;
    // The type's own part goes first, while the head is still there for it to use.
    if (operations(details)->done)
        operations(details)->done(details);
    free(details->trigger_unit_name);
    free(details);
    return nullptr;
}

void activation_details_serialize(const ActivationDetails *details, FILE *f) {
    if (!details || details->trigger_unit_type < 0)
        return;
    (void) serialize_item(f, "activation-details-unit-type", unit_type_to_string(details->trigger_unit_type));
    if (details->trigger_unit_name)
        (void) serialize_item(f, "activation-details-unit-name", details->trigger_unit_name);
    if (operations(details)->serialize)
        operations(details)->serialize(details, f);
}

int activation_details_deserialize(const char *key, const char *value, ActivationDetails **details) {
    check(key && value);
    check(details);
    // Without a record only the type is accepted, since it decides how much to allocate. Any other
    // first key gives -EINVAL.
    if (!*details) {
        if (!streq(key, "activation-details-unit-type"))
            return -EINVAL;
        const int type = TRY(unit_type_from_string(value));
        if (!activation_details_vtable[type])
            return -EINVAL;
        *details = TRY_NEW(new_of_type(static_cast<UnitType>(type)));
        return 0;
    }
    if (streq(key, "activation-details-unit-name")) {
        TRY(free_and_strdup(&(*details)->trigger_unit_name, value));
        return 0;
    }
    const auto deserialize = operations(*details)->deserialize;
    return deserialize ? deserialize(key, value, details) : -EINVAL;
}

int activation_details_append_env(const ActivationDetails *details, char ***strv) {
    if (!details)
        return 0;
    const bool named = !is_empty(details->trigger_unit_name);
    if (named)
        TRY(strv_extendf(strv, "TRIGGER_UNIT=%s", details->trigger_unit_name));
    const auto append = operations(details)->append_env;
    // The name counts as 1: if the type's function reports 2 more, the result is 3.
    return named + (append ? TRY(append(details, strv)) : 0);
}

int activation_details_append_pair(const ActivationDetails *details, char ***strv) {
    if (!details)
        return 0;
    const bool named = !is_empty(details->trigger_unit_name);
    if (named) {
        TRY(strv_extend(strv, "trigger_unit"));
        TRY(strv_extend(strv, details->trigger_unit_name));
    }
    const auto append = operations(details)->append_pair;
    // A pair is two strings but counts once, so the name adds 1 here as well.
    return named + (append ? TRY(append(details, strv)) : 0);
}
