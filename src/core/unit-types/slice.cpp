#include "core/unit-types/slice.h"

#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/bus/unit-settings.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/control-groups/cgroup-dump.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager.h"
#include "core/state/kept-lines.h"
#include "core/unit-types/common-steps.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-queues.h"
#include "fundamental/result.h"
#include "shared/state/state-lines.h"

static constexpr StateTable<SliceState, _SLICE_STATE_MAX> states{{
    {SLICE_DEAD, UNIT_INACTIVE},
    {SLICE_ACTIVE, UNIT_ACTIVE},
}};

static constexpr char SYSTEM_SLICE[] = "system.slice";

static void set_state(Slice *s, SliceState state) { change_state(s, state, states, slice_state_to_string); }

static void slice_init(Unit *u) {
    check(u && u->load_state == UNIT_STUB);
    u->ignore_on_isolate = true;
}

// ---- Loading ----

// The slices that are always there need no file.
static int load_perpetual(Unit *u) {
    const bool root = unit_has_name(u, SPECIAL_ROOT_SLICE);
    if (!root && !(MANAGER_IS_SYSTEM(u->manager) && unit_has_name(u, SYSTEM_SLICE)))
        return 0;
    u->perpetual = true;
    u->default_dependencies = false;
    if (!u->description)
        TRY(unit_set_description(u, root ? "Root Slice" : "System Slice"));
    if (!u->documentation)
        TRY(strv_extend(&u->documentation, "man:corvane.special(7)"));
    return 1;
}

static int add_parent(Slice *s) {
    if (UNIT_GET_SLICE(&s->meta))
        return 0;
    OwnedString parent;
    if (TRY(slice_build_parent_slice(s->meta.id, Out(parent))) == 0)
        return 0;
    return unit_add_dependency_by_name(&s->meta, UNIT_IN_SLICE, parent.get(), true, UNIT_DEPENDENCY_IMPLICIT);
}

static void add_description(Unit *u) {
    OwnedString path;
    if (!u->description && unit_name_to_path(u->id, Out(path)) >= 0)
        (void) unit_set_description(u, strjoin("Slice ", path.get()).get());
}

static int verify(Unit *u) {
    if (!slice_name_is_valid(u->id))
        return log_unit_error_errno(u, ENOEXEC, "Slice name %s is not valid. Refusing.", u->id);
    OwnedString parent;
    const int r = slice_build_parent_slice(u->id, Out(parent));
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to determine parent slice: %m");
    if (u->manager->test_run_flags & TEST_RUN_IGNORE_DEPENDENCIES)
        return 0;
    const Unit *slice = UNIT_GET_SLICE(u);
    if (parent ? slice && unit_has_name(slice, parent.get()) : !slice)
        return 0;
    return log_unit_error_errno(u, ENOEXEC, "Located outside of parent slice. Refusing.");
}

static int slice_load(Unit *u) {
    Slice *s = as<Slice>(u);
    check(u->load_state == UNIT_STUB);
    TRY(load_perpetual(u));
    TRY(unit_load_fragment_and_dropin(u, false));
    if (u->load_state != UNIT_LOADED)
        return 0;
    TRY(unit_patch_contexts(u));
    TRY(add_parent(s));
    if (u->default_dependencies)
        TRY(add_shutdown_dependencies(u));
    add_description(u);
    return verify(u);
}

static Unit *make_perpetual(Manager *m, const char *name) {
    Unit *u = manager_get_unit(m, name);
    if (!u) {
        const int r = unit_new_for_name(m, sizeof(Slice), name, &u);
        if (r < 0) {
            log_error_errno(r, "Failed to allocate the special %s unit: %m", name);
            return nullptr;
        }
    }
    u->perpetual = true;
    as<Slice>(u)->deserialized_state = SLICE_ACTIVE;
    unit_add_to_load_queue(u);
    unit_add_to_dbus_queue(u);
    return u;
}

static void slice_enumerate_perpetual(Manager *m) {
    check(m);
    Unit *root = make_perpetual(m, SPECIAL_ROOT_SLICE);
    if (root && manager_owns_host_root_cgroup(m)) {
        // The kernel counts these for the whole system anyway.
        CGroupContext &c = as<Slice>(root)->cgroup_context;
        c.cpu_accounting = c.tasks_accounting = c.memory_accounting = true;
    }
    if (MANAGER_IS_SYSTEM(m))
        (void) make_perpetual(m, SYSTEM_SLICE);
}

// ---- Life ----

static int slice_coldplug(Unit *u) {
    Slice *s = as<Slice>(u);
    check(s->state == SLICE_DEAD);
    if (s->deserialized_state != s->state)
        set_state(s, s->deserialized_state);
    return 0;
}

static int slice_start(Unit *u) {
    Slice *s = as<Slice>(u);
    check(s->state == SLICE_DEAD);
    TRY(unit_acquire_invocation_id(u));
    (void) unit_realize_cgroup(u);
    (void) unit_reset_accounting(u);
    set_state(s, SLICE_ACTIVE);
    return 1;
}

static int slice_stop(Unit *u) {
    Slice *s = as<Slice>(u);
    check(s->state == SLICE_ACTIVE);
    set_state(s, SLICE_DEAD);
    return 1;
}

// ---- Freezing ----

static bool slice_can_freeze(Unit *u) {
    check(u);
    for (Unit *member : units_over(u, UNIT_ATOM_SLICE_OF))
        if (!UNIT_VTABLE(member)->freeze || (member->type == UNIT_SLICE && !slice_can_freeze(member)))
            return false;
    return true;
}

// The deepest groups come first.
static int freezer_action(Unit *u, FreezerAction action) {
    if (action == FREEZER_FREEZE && !slice_can_freeze(u)) {
        log_unit_warning(u, "Requested freezer operation is not supported by all children of the slice");
        return 0;
    }
    for (Unit *member : units_over(u, UNIT_ATOM_SLICE_OF)) {
        const auto act = action == FREEZER_FREEZE ? UNIT_VTABLE(member)->freeze : UNIT_VTABLE(member)->thaw;
        if (member->cgroup_realized && act)
            TRY(act(member));
    }
    return unit_cgroup_freezer_action(u, action);
}

static int slice_freeze(Unit *u) { return freezer_action(u, FREEZER_FREEZE); }
static int slice_thaw(Unit *u) { return freezer_action(u, FREEZER_THAW); }

// ---- Telling and restoring ----

static void slice_dump(Unit *u, FILE *f, const char *prefix) {
    fprintf(f, "%sSlice State: %s\n", or_empty(prefix), slice_state_to_string(as<Slice>(u)->state));
    cgroup_context_dump(u, f, prefix);
}

using StreamRecord = Slice;
static constexpr StreamLine<Slice> lines[] = {
    STATE(slice_state),
};

constinit const UnitVTable slice_vtable = {
    .object_size = sizeof(Slice),
    .cgroup_context_offset = offsetof(Slice, cgroup_context),
    .private_section = "Slice",
    .sections = "Unit\0Slice\0Install\0",
    .init = slice_init,
    .load = slice_load,
    .coldplug = slice_coldplug,
    .dump = slice_dump,
    .start = slice_start,
    .stop = slice_stop,
    .freeze = slice_freeze,
    .thaw = slice_thaw,
    .can_freeze = slice_can_freeze,
    .serialize = write_kept<lines>,
    .deserialize_item = read_kept<lines>,
    .active_state = [](Unit *u) { return states.active_state(as<Slice>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return slice_state_to_string(as<Slice>(u)->state); },
    .bus_set_property = bus_slice_set_property,
    .bus_commit_properties = bus_slice_commit_properties,
    .enumerate_perpetual = slice_enumerate_perpetual,
    .status_message_formats = {.finished_start_job = {"Created slice %s."},
                               .finished_stop_job = {"Removed slice %s."}},
    .can_transient = true,
    .can_set_managed_oom = true,
};
