/*
 * Runs units that have no process of their own: a start or stop only flips the state between dead
 * and active within the same call, so there is nothing to wait for. Loading does the real work,
 * ordering the target after what it pulls in and then against shutdown. After a reload, the state
 * read back waits in a field of its own until coldplug applies it. The table at the end hands all
 * this to the manager, which calls in here only through it.
 */
#include "core/unit-types/target.h"

#include "core/state/kept-lines.h"
#include "core/unit-types/common-steps.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-loading.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/state/state-lines.h"

static constexpr StateTable<TargetState, _TARGET_STATE_MAX> states{{
    {TARGET_DEAD, UNIT_INACTIVE},
    {TARGET_ACTIVE, UNIT_ACTIVE},
}};

static void set_state(Target *t, TargetState state) {
    change_state(t, state, states, target_state_to_string);
}

// What the target brings comes before it, unless its file says otherwise.
static int add_default_dependencies(Target *t) {
    if (!t->meta.default_dependencies)
        return 0;
    OwnedBlock<Unit *> pulled_in;
    // The units are gathered into an array of our own first, since the loop adds dependencies and
    // so may change what it would otherwise be walking over.
    const int n = TRY(unit_get_dependency_array(&t->meta, UNIT_ATOM_ORDER_TARGET_AFTER, Out(pulled_in)));
    for (int i = 0; i < n; i++)
        TRY(unit_add_default_target_dependency(pulled_in[i], &t->meta));
    return add_shutdown_dependencies(&t->meta);
}

static int target_load(Unit *u) {
    Target *t = as<Target>(u);
    TRY(unit_load_fragment_and_dropin(u, true));
    // A unit that loading left in another state than loaded gets no default dependencies, and that
    // isn't an error.
    return u->load_state == UNIT_LOADED ? add_default_dependencies(t) : 0;
}

static int target_coldplug(Unit *u) {
    Target *t = as<Target>(u);
    check(t->state == TARGET_DEAD);
    // An unchanged state is skipped, so that a target which was dead before isn't put through a
    // state change.
    if (t->deserialized_state != t->state)
        set_state(t, t->deserialized_state);
    return 0;
}

static int target_start(Unit *u) {
    Target *t = as<Target>(u);
    check(t->state == TARGET_DEAD);
    // The ID comes before the state: if it can't be had, the target stays dead, and whoever sees
    // it active finds the new ID already in place.
    TRY(unit_acquire_invocation_id(u));
    set_state(t, TARGET_ACTIVE);
    return 1;
}

static int target_stop(Unit *u) {
    Target *t = as<Target>(u);
    check(t->state == TARGET_ACTIVE);
    set_state(t, TARGET_DEAD);
    return 1;
}

static void target_dump(Unit *u, FILE *f, const char *prefix) {
    fprintf(f, "%sTarget State: %s\n", or_empty(prefix), target_state_to_string(as<Target>(u)->state));
}

using StreamRecord = Target;
static constexpr StreamLine<Target> lines[] = {
    STATE(target_state),
};

constinit const UnitVTable target_vtable = {
    .object_size = sizeof(Target),
    .sections = "Unit\0Target\0Install\0",
    .load = target_load,
    .coldplug = target_coldplug,
    .dump = target_dump,
    .start = target_start,
    .stop = target_stop,
    .serialize = write_kept<lines>,
    .deserialize_item = read_kept<lines>,
    .active_state = [](Unit *u) { return states.active_state(as<Target>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return target_state_to_string(as<Target>(u)->state); },
    .status_message_formats = {.finished_start_job = {"Reached target %s."},
                               .finished_stop_job = {"Stopped target %s."}},
    .can_fail = true,
};
