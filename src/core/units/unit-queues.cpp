/*
 * Puts units into the manager's queues, decides when a unit may be dropped and takes it apart in
 * the end. The functions for joining check simple conditions first, so that a queue holds just
 * those units for which a later look can matter. unit_may_gc() guards the way to collection, and a
 * unit that waits for bus signals or control group events is held back by it. unit_free() undoes
 * the ties to names, jobs, neighbours and processes before it releases the memory, and its
 * neighbours may become collectable through that.
 */
#include "core/units/unit-queues.h"

#include "basic/cgroup/members.h"
#include "basic/files/making-and-removing.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/bus/unit-signals.h"
#include "core/control-groups/bpf-resources.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/execution/execution-queries.h"
#include "core/jobs/job-life.h"
#include "core/manager/manager-state.h"
#include "core/manager/status-output.h"
#include "core/units/activation-details.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-state-files.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/conditions/start-conditions.h"

#include <initializer_list>

// ---- Joining ----

void unit_add_to_load_queue(Unit *u) {
    check(u->type != _UNIT_TYPE_INVALID);
    // Only a stub still has to be loaded; for other states the call does nothing.
    if (u->load_state == UNIT_STUB)
        u->manager->load_queue.add(u);
}

void unit_add_to_dbus_queue(Unit *u) {
    if (u->load_state == UNIT_STUB || u->dbus_queue.waits())
        return;
    // With no subscriber, tracker or private connection there is nobody to tell. Staying out of
    // the queue also matters for collection, as unit_may_gc() refuses a unit that waits there.
    if (cv_bus_track_count(u->manager->subscribed) <= 0 && cv_bus_track_count(u->bus_track) <= 0 &&
        set_isempty(u->manager->private_buses)) {
        u->sent_dbus_new_signal = true; // whoever comes later finds the unit there
        return;
    }
    u->manager->dbus_unit_queue.add(u);
}

void unit_add_to_cleanup_queue(Unit *u) { u->manager->cleanup_queue.add(u); }

void unit_add_to_gc_queue(Unit *u) {
    // A unit in the cleanup queue is on its way out already. unit_may_gc() comes last because it
    // may have to read the control group.
    if (!u->gc_queue.waits() && !u->cleanup_queue.waits() && unit_may_gc(u))
        u->manager->gc_unit_queue.add(u);
}

void unit_add_to_target_deps_queue(Unit *u) { u->manager->target_deps_queue.add(u); }

// Tells only that the unit is a candidate: it has the setting and is running. Whether somebody
// still needs it is not decided here.
void unit_submit_to_stop_when_unneeded_queue(Unit *u) {
    if (!u->stop_when_unneeded_queue.waits() && u->stop_when_unneeded &&
        UNIT_IS_ACTIVE_OR_RELOADING(unit_active_state(u)))
        u->manager->stop_when_unneeded_queue.add(u);
}

void unit_submit_to_start_when_upheld_queue(Unit *u) {
    // The reverse of the two stop queues: the unit has to be down, and a dependency has to exist
    // through which another unit can uphold it.
    if (!u->start_when_upheld_queue.waits() && UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)) &&
        unit_has_dependency(u, UNIT_ATOM_UPHELD_BY_ACTIVE, nullptr))
        u->manager->start_when_upheld_queue.add(u);
}

void unit_submit_to_stop_when_bound_queue(Unit *u) {
    if (!u->stop_when_bound_queue.waits() && UNIT_IS_ACTIVE_OR_RELOADING(unit_active_state(u)) &&
        unit_has_dependency(u, UNIT_ATOM_BOUND_TO_ACTIVE, nullptr))
        u->manager->stop_when_bound_queue.add(u);
}

static bool keeps_directories_for_restarts(const Unit *u) {
    const ExecContext *c = unit_get_exec_context(u);
    // Such directories outlive a restart, so they are removed only when none is to come.
    return c && c->runtime_directory_preserve_mode == EXEC_PRESERVE_RESTART;
}

// The unit's state isn't looked at here; unit_release_resources() checks it when the time comes. A
// unit with nothing to release stays out.
void unit_submit_to_release_resources_queue(Unit *u) {
    if (u->release_resources_queue.waits() || u->job || u->nop_job || u->perpetual)
        return;
    if (UNIT_VTABLE(u)->release_resources || keeps_directories_for_restarts(u))
        u->manager->release_resources_queue.add(u);
}

void unit_submit_to_trigger_notify_queue(Unit *u) {
    if (!u->trigger_notify_queue.waits() && unit_has_dependency(u, UNIT_ATOM_TRIGGERED_BY, nullptr))
        u->manager->trigger_notify_queue.add(u);
}

void unit_release_resources(Unit *u) {
    // A coming job or restart may still want what would be released, so nothing is touched then.
    if (u->job || u->nop_job || u->perpetual || !UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)) ||
        unit_will_restart(u))
        return;
    if (keeps_directories_for_restarts(u))
        (void) exec_context_destroy_runtime_directory(unit_get_exec_context(u),
                                                      u->manager->prefix[EXEC_DIRECTORY_RUNTIME]);
    if (UNIT_VTABLE(u)->release_resources)
        UNIT_VTABLE(u)->release_resources(u);
}

// ---- Letting go ----

static bool has_job(const Unit *u) { return u->job || u->nop_job; }

static bool handler_is_pending(const Unit *u) {
    // Only a handler's job holds the unit back. Once the job is gone, a handler that runs no
    // longer counts.
    for (const UnitDependencyAtom atom : {UNIT_ATOM_ON_SUCCESS, UNIT_ATOM_ON_FAILURE})
        for (const Unit *handler : units_over(u, atom))
            if (has_job(handler))
                return true;
    return false;
}

static bool has_processes(const Unit *u) {
    if (!u->cgroup_path)
        return false;
    const int r = cg_is_empty_recursive("_corvane", u->cgroup_path);
    if (r < 0)
        (void) log_unit_debug_errno(u, r, "Failed to determine whether cgroup %s is empty: %m",
                                    is_empty(u->cgroup_path) ? "/" : u->cgroup_path);
    // 1 means empty, 0 means occupied. An error counts as occupied too, so a unit isn't dropped
    // while its processes may still run.
    return r <= 0;
}

bool unit_may_gc(Unit *u) {
    // Events and signals that wait for the unit come first.
    if (has_job(u) || u->perpetual || u->cgroup_removal || u->cgroup_empty_queue.waits() ||
        u->cgroup_oom_queue.waits() || u->dbus_queue.waits() || cv_bus_track_count(u->bus_track) > 0)
        return false;
    const UnitActiveState state = unit_active_state(u);
    // A failed unit stays, so that its failure can still be seen, unless its collect mode lets
    // failed units go as well.
    if (state != UNIT_INACTIVE && !(state == UNIT_FAILED && u->collect_mode == COLLECT_INACTIVE_OR_FAILED))
        return false;
    if (handler_is_pending(u) || has_processes(u))
        return false;
    // The type has the last word, and a type without an opinion agrees.
    return !UNIT_VTABLE(u)->may_gc || UNIT_VTABLE(u)->may_gc(u);
}

// Others are somebody's own, also those that took the place of a transient one.
static bool lies_in_transient_folder(const Unit *u, const char *path) {
    OwnedString folder;
    return path_extract_directory(path, Out(folder)) >= 0 &&
           path_equal(folder.get(), u->manager->lookup_paths.transient);
}

static void remove_transient_files(Unit *u) {
    if (u->transient && u->fragment_path && lies_in_transient_folder(u, u->fragment_path))
        (void) unlink(u->fragment_path);
    for (const char *drop_in : each_string(u->dropin_paths)) {
        OwnedString directory;
        // A drop-in lies one level deeper than the unit's file: for T/a.service.d/x.conf the
        // directory is T/a.service.d, and its own parent has to be the transient folder T. The
        // rmdir() fails quietly while other drop-ins are left, and succeeds after the last one.
        if (path_extract_directory(drop_in, Out(directory)) < 0 ||
            !lies_in_transient_folder(u, directory.get()))
            continue;
        (void) unlink(drop_in);
        (void) rmdir(directory.get());
    }
}

static void forget_names(Unit *u) {
    Manager *m = u->manager;
    // Removal by value leaves an entry alone if another unit holds that name by now.
    for (char *alias : values<char>(u->aliases))
        hashmap_remove_value(m->units, alias, u);
    if (u->id)
        hashmap_remove_value(m->units, u->id, u);
    if (!cv_id128_is_null(u->invocation_id))
        hashmap_remove_value(m->units_by_invocation_id, &u->invocation_id, u);
}

static void forget_edges(Unit *u) {
    // Fetched while the dependencies are still in place, since they are taken from the unit next.
    Unit *slice = UNIT_GET_SLICE(u);
    // The local owner takes the tables over, so whatever is called for the neighbours below finds
    // no edges on this unit.
    OwnedHashmap kinds(u->dependencies);
    u->dependencies = nullptr;
    for (Hashmap *per_type : values<Hashmap>(kinds)) {
        for (Unit *other : keys<Unit>(per_type)) {
            // The neighbour may point back under several kinds of dependency, so each of its
            // tables is searched. Otherwise a pointer to the freed unit would stay behind.
            for (Hashmap *of_other : values<Hashmap>(other->dependencies))
                hashmap_remove(of_other, u);
            // This unit may have been what kept the neighbour, so it is considered for collection
            // now.
            unit_add_to_gc_queue(other);
        }
        hashmap_free(per_type);
    }
    if (slice) {
        // The slice's masks include its members', so they have to be worked out again before its
        // family is realized.
        unit_invalidate_cgroup_members_masks(slice);
        unit_add_family_to_cgroup_realize_queue(slice);
    }
}

static void free_job(Job *j) {
    if (j) {
        // Uninstalling comes first, so that nothing refers to the job when it is freed.
        job_uninstall(j);
        job_free(j);
    }
}

// A queue left out here would keep a pointer to freed memory, so each new queue for units needs
// its line.
static void leave_all_queues(Unit *u) {
    Manager *m = u->manager;
    m->load_queue.remove(u);
    m->dbus_unit_queue.remove(u);
    m->cleanup_queue.remove(u);
    m->gc_unit_queue.remove(u);
    m->cgroup_realize_queue.remove(u);
    m->cgroup_empty_queue.remove(u);
    m->cgroup_oom_queue.remove(u);
    m->target_deps_queue.remove(u);
    m->stop_when_unneeded_queue.remove(u);
    m->start_when_upheld_queue.remove(u);
    m->stop_when_bound_queue.remove(u);
    m->release_resources_queue.remove(u);
    m->trigger_notify_queue.remove(u);
}

// Accepts null and returns null, so that callers can clear their pointer in the same statement. It
// also copes with a unit that has no type or name yet.
Unit *unit_free(Unit *u) {
    if (!u)
        return nullptr;
    Manager *m = u->manager;
    // During a reload the units are made anew afterwards, so their files on disk have to stay.
    const bool for_good = !MANAGER_IS_RELOADING(m);

    cv_event_source_disable_unref(u->auto_start_stop_event_source);
    cv_event_source_disable_unref(u->cgroup_removal);
    if (u->transient_file)
        fclose(u->transient_file);
    if (for_good)
        remove_transient_files(u);
    else
        exec_runtime_clear(unit_get_exec_runtime(u)); // its processes go on in the copy of their root
    // Sent while the unit still has its id and its place in the manager's tables.
    bus_unit_send_removed_signal(u);

    // Without a valid type there is no table of methods to ask, nor a list by type to leave
    // further down.
    if (u->type >= 0) {
        if (UNIT_VTABLE(u)->done)
            UNIT_VTABLE(u)->done(u);
        if (ExecContext *c = unit_get_exec_context(u))
            exec_context_done(c);
        if (CGroupContext *c = unit_get_cgroup_context(u))
            cgroup_context_done(c);
    }
    unit_dequeue_rewatch_pids(u);
    cv_bus_slot_unref(u->name_owner_match_slot);
    cv_bus_slot_unref(u->name_owner_call_slot);
    cv_bus_track_unref(u->bus_track);
    // Later steps may still come by functions that count the peers in it, so the pointer mustn't
    // dangle.
    u->bus_track = nullptr;
    strv_free(u->deserialized_refs);
    (void) bus_unit_send_pending_freezer_message(u, true);
    cv_bus_message_unref(u->pending_freezer_invocation);

    unit_forget_mounts(u);
    forget_names(u);
    free_job(u->job);
    free_job(u->nop_job);
    forget_edges(u);
    if (u->on_console)
        manager_unref_console(m);

    unit_release_cgroup(u);
    if (for_good)
        unit_unlink_state_files(u);
    unit_unref_uid_gid(u, false);
    (void) manager_update_failed_units(m, u, false);
    set_remove(m->startup_units, u);
    // The manager's tables use the unit's own references as keys, so they have to let go before
    // the unit is freed.
    unit_unwatch_all_pids(u);

    while (UnitRef *ref =
               u->refs_by_target) { // not by unit_ref_unset(), which asks the unit whether it may go
        list_remove<&UnitRef::refs_by_target>(u->refs_by_target, ref);
        *ref = {};
    }
    if (u->type >= 0)
        list_remove<&Unit::units_by_type>(m->units_by_type[u->type], u);
    // This stands after the steps that might put the unit into a queue again, such as removing its
    // jobs.
    leave_all_queues(u);

    unit_release_bpf(u);
    condition_free_list_type(u->conditions, _CONDITION_TYPE_INVALID);
    condition_free_list_type(u->asserts, _CONDITION_TYPE_INVALID);
    activation_details_unref(u->activation_details);
    // The id is freed this late because the steps before it, such as forget_names(), still read
    // it.
    for (char *text : {u->description, u->access_selinux_context, u->fragment_path, u->source_path,
                       u->job_timeout_reboot_arg, u->reboot_arg, u->instance, u->id})
        free(text);
    strv_free(u->documentation);
    strv_free(u->dropin_paths);
    set_free(u->aliases);
    free(u);
    return nullptr;
}
