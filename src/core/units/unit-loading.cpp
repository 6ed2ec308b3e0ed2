/*
 * Turns stub units into loaded ones, merges units that prove to be the same, and restores units
 * after a reload. unit_load() takes a unit off the load queue, runs the type's load, which may
 * read the files through unit_load_fragment_and_dropin(), and then adds dependencies or records
 * the failure. A merge moves references, dependencies and names to the unit that stays and leaves
 * the other as a shell that points to it, so code that runs after a possible merge follows that
 * pointer. The recorded file times later tell whether a reload is needed.
 */
#include "core/units/unit-loading.h"

#include "basic/files/file-kinds.h"
#include "basic/io/streams.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/bus/unit-signals.h"
#include "core/bus/varlink-services.h"
#include "core/control-groups/cgroup-events.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/jobs/job-life.h"
#include "core/manager/manager-jobs.h"
#include "core/settings/fragment-loader.h"
#include "core/units/activation-details.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-file-facts.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "shared/install/unit-drop-ins.h"

#include <algorithm>
#include <initializer_list>
#include <sys/stat.h>

// ---- Loading ----

static int finish_transient_file(Unit *u) {
    if (!u->transient_file)
        return 0;
    const OwnedStream f(u->transient_file);
    // The stream belongs to this function from here on. Clearing the pointer first keeps it from
    // being closed twice, even when the flush fails.
    u->transient_file = nullptr;
    TRY(fflush_and_check(f.get()));
    // Taken after the flush, so that the unit's own writing doesn't look like a later change to
    // unit_need_daemon_reload().
    u->fragment_mtime = now(CLOCK_REALTIME);
    return 0;
}

static int complete_loaded(Unit *u) {
    unit_add_to_target_deps_queue(u);
    TRY(add_dependencies_of_loaded(u));
    if (unit_has_startup_cgroup_constraints(u))
        TRY(set_ensure_put(&u->manager->startup_units, nullptr, u));
    TRY(unit_validate_on_failure_job_mode(u, "OnSuccessJobMode=", u->on_success_job_mode,
                                          "OnSuccess=", UNIT_ATOM_ON_SUCCESS));
    TRY(unit_validate_on_failure_job_mode(u, "OnFailureJobMode=", u->on_failure_job_mode,
                                          "OnFailure=", UNIT_ATOM_ON_FAILURE));
    if (u->job_running_timeout != USEC_INFINITY && u->job_running_timeout > u->job_timeout)
        log_unit_warning(u, "JobRunningTimeoutSec= is greater than JobTimeoutSec=, it has no effect.");
    unit_invalidate_cgroup_members_masks(u);
    return 0;
}

static int load(Unit *u) {
    // The settings must have reached the file before the type's load may read it.
    TRY(finish_transient_file(u));
    TRY(UNIT_VTABLE(u)->load(u));
    check(u->load_state != UNIT_STUB);
    if (u->load_state == UNIT_LOADED)
        TRY(complete_loaded(u));
    // Both fields have to agree, as others rely on either one to recognize a merged unit.
    check((u->load_state == UNIT_MERGED) == (u->merged_into != nullptr));
    return 0;
}

int unit_load(Unit *u) {
    // This comes before the early returns, so that a unit that can't or needn't be loaded doesn't
    // stay in the queue.
    u->manager->load_queue.remove(u);
    if (u->type == _UNIT_TYPE_INVALID)
        return -EINVAL;
    if (u->load_state != UNIT_STUB)
        return 0;

    manager_forget_unit_files(u->manager); // this one's may be new
    const int r = load(u);
    if (r >= 0) {
        // Loading may have merged this unit into another, and then the one that stays is
        // announced.
        unit_add_to_dbus_queue(unit_follow_merge(u));
        unit_add_to_gc_queue(u);
        (void) manager_varlink_send_managed_oom_update(u);
        return 0;
    }
    // Its state must stay as it is, since merged_into is set already.
    if (u->load_state == UNIT_MERGED) // only its remains are left here
        return r;

    u->load_error = r;
    const bool is_unwritten = u->transient && r != -ENOENT; // there is no room for its file, perhaps
    // A failure that leaves a stub means that no file was found, unless a transient unit failed
    // for another reason: -ENOSPC there ends as UNIT_ERROR, -ENOENT as UNIT_NOT_FOUND. Once the
    // state has moved on, -ENOEXEC gives UNIT_BAD_SETTING and the rest UNIT_ERROR.
    if (u->load_state == UNIT_STUB && !is_unwritten) {
        u->load_state = UNIT_NOT_FOUND;
        // There may be a file as soon as the directories have changed.
        u->fragment_not_found_timestamp_hash = u->manager->unit_cache_timestamp_hash;
    } else
        u->load_state = r == -ENOEXEC ? UNIT_BAD_SETTING : UNIT_ERROR;
    unit_add_to_dbus_queue(u);
    unit_add_to_gc_queue(u);
    return log_unit_debug_errno(u, r, "Failed to load configuration: %m");
}

int unit_load_fragment_and_dropin(Unit *u, bool fragment_required) {
    TRY(unit_load_fragment(u));
    // Still a stub means that there was no fragment. Types that can do without one count as loaded
    // all the same.
    if (u->load_state == UNIT_STUB) {
        if (fragment_required)
            return -ENOENT;
        u->load_state = UNIT_LOADED;
    }
    // The fragment may have turned out to be an alias, so the drop-ins go to the unit that stays.
    TRY(unit_load_dropin(unit_follow_merge(u)));
    if (u->source_path) {
        struct stat st;
        // With 0, any file that appears there later counts as newer.
        u->source_mtime = stat(u->source_path, &st) < 0 ? 0 : timespec_load(&st.st_mtim);
    }
    return 0;
}

int unit_load_related_unit(Unit *u, const char *suffix, Unit **ret) {
    OwnedString name;
    TRY(unit_name_change_suffix(u->id, suffix, Out(name)));
    // If the suffix is the unit's own, the result would be the unit itself, which is no related
    // unit.
    if (unit_has_name(u, name.get()))
        return -EINVAL;
    TRY(manager_load_unit(u->manager, name.get(), nullptr, nullptr, ret));
    check(*ret != u);
    return 0;
}

// ---- Merging ----

static int check_merge(Unit *u, Unit *other) {
    if (u->type != other->type)
        return -EINVAL;
    // The other unit must not have settings of its own, because a merge keeps only those of u.
    if (!unit_type_may_alias(u->type) || !IN_SET(other->load_state, UNIT_STUB, UNIT_NOT_FOUND))
        return -EEXIST;
    if (!streq(u->instance, other->instance))
        return -EINVAL;
    // A unit with a job or with something running can't vanish into another.
    if (other->job || other->nop_job || !UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(other)))
        return -EEXIST;
    return 0;
}

// Whatever needs memory comes before the first change, so that a merge is never left half done.
static int reserve_for_merge(Unit *u, const Unit *other) {
    TRY(set_ensure_allocated(&u->aliases, &string_hash_ops_free));
    // One more than the aliases, for the other unit's id, which becomes an alias as well.
    TRY(hashmap_reserve(u->aliases, 1 + set_size(other->aliases)));
    if (hashmap_isempty(other->dependencies))
        return 0;
    TRY(hashmap_ensure_allocated(&u->dependencies, nullptr));
    // There can't be more kinds than _UNIT_DEPENDENCY_MAX. If u has all but two of them and the
    // other unit has five, room for two is enough.
    TRY(hashmap_reserve(u->dependencies,
                        std::min<unsigned>(hashmap_size(other->dependencies),
                                           _UNIT_DEPENDENCY_MAX - hashmap_size(u->dependencies))));
    // Kinds that both have are joined entry by entry and need room in u's table. A kind that only
    // the other has is moved as a whole table.
    for (const auto &[kind, theirs] : entries<void, Hashmap>(other->dependencies))
        if (auto *ours = hashmap_get<Hashmap>(u->dependencies, kind))
            TRY(hashmap_reserve(ours, hashmap_size(theirs)));
    return 0;
}

// These say something that is lost when both ends are one unit.
static bool is_worth_a_warning(UnitDependency d) {
    return IN_SET(d, UNIT_CONFLICTS, UNIT_CONFLICTED_BY, UNIT_BEFORE, UNIT_AFTER, UNIT_ON_SUCCESS,
                  UNIT_ON_FAILURE, UNIT_TRIGGERS, UNIT_TRIGGERED_BY);
}

// Removes the edges from u to the unit that goes, which would otherwise lead from u to itself.
static void drop_edges_to(Unit *u, Unit *other) {
    for (const auto &[kind, units] : entries<void, Hashmap>(u->dependencies)) {
        const auto d = pointer_number<UnitDependency>(kind);
        if (hashmap_remove(units, other) && is_worth_a_warning(d))
            log_unit_warning(u, "Dependency %s=%s is dropped, as %s is merged into %s.",
                             unit_dependency_to_string(d), other->id, other->id, u->id);
        if (hashmap_isempty(units)) { // the entry at hand may go
            Hashmap *empty = units;
            hashmap_remove(u->dependencies, kind);
            hashmap_free(empty);
        }
    }
}

// Every edge of a third unit to the one that goes leads to the one that stays.
static void redirect_edges(const Unit *third, const Unit *from, Unit *to) {
    // A third unit that knows only the old one gets the key swapped and the value kept. If it
    // knows both, the old entry goes and its masks are added to the entry for the unit that stays,
    // so neither way needs more room.
    for (Hashmap *units : values<Hashmap>(third->dependencies)) {
        const auto info = UnitDependencyInfo::from(hashmap_get(units, from));
        if (info.is_empty())
            continue;
        if (!hashmap_contains(units, to)) {
            check(hashmap_remove_and_put(units, from, to, info.value()) >= 0);
            continue;
        }
        hashmap_remove(units, from);
        check(unit_per_dependency_type_hashmap_update(
                  units, to, static_cast<UnitDependencyMask>(info.origin_mask),
                  static_cast<UnitDependencyMask>(info.destination_mask)) >= 0);
    }
}

static void take_edges(Unit *u, Unit *other) {
    // Detached from the other unit first, so that this function alone owns the tables while they
    // are taken apart.
    OwnedHashmap kinds(other->dependencies);
    other->dependencies = nullptr;
    for (const auto &[kind, map] : entries<void, Hashmap>(kinds)) {
        const auto d = pointer_number<UnitDependency>(kind);
        OwnedHashmap theirs(map);
        // The edge back to u has to go before the rest is moved, or u would depend on itself.
        if (hashmap_remove(theirs.get(), u) && is_worth_a_warning(d))
            log_unit_warning(u, "Dependency %s=%s in %s is dropped, as %s is merged into %s.",
                             unit_dependency_to_string(d), u->id, other->id, other->id, u->id);
        // The neighbours are redirected while the table is still here, as it may be handed to u
        // below.
        for (const Unit *third : keys<Unit>(theirs))
            redirect_edges(third, other, u);

        auto *ours = hashmap_get<Hashmap>(u->dependencies, kind);
        // If u lacks the kind and nothing is left in theirs, the loop below has no entries and
        // never touches the null table.
        if (!ours && !hashmap_isempty(theirs.get()))
            check(hashmap_put(u->dependencies, kind, theirs.release()) > 0);
        else
            for (const auto &[third, value] : entries<Unit, void>(theirs)) {
                const auto info = UnitDependencyInfo::from(value);
                check(unit_per_dependency_type_hashmap_update(
                          ours, third, static_cast<UnitDependencyMask>(info.origin_mask),
                          static_cast<UnitDependencyMask>(info.destination_mask)) >= 0);
            }
    }
}

static void take_names(Unit *u, Unit *other) {
    // The string itself moves into the set, hence the id is cleared to leave it with one owner.
    check(set_put(u->aliases, other->id) > 0);
    other->id = nullptr;
    if (other->aliases)
        check(hashmap_move(u->aliases, other->aliases) >= 0);
    other->aliases = set_free(other->aliases);
    // Entries for u's older aliases are written again with the same unit, which changes nothing.
    for (const char *alias : values<char>(u->aliases))
        check(hashmap_update(u->manager->units, alias, u) >= 0);
}

int unit_merge(Unit *u, Unit *other) {
    check(u->manager == other->manager);
    check(u->type != _UNIT_TYPE_INVALID);
    // The other unit may have been merged before. If that was into u, the work is done.
    other = unit_follow_merge(other);
    if (other == u)
        return 0;
    TRY(check_merge(u, other));
    // The last step that may fail; from here on errors are caught by checks instead of being
    // returned.
    TRY(reserve_for_merge(u, other));

    // Pointing a reference to u takes it off the other unit's list, so the loop ends when the list
    // is empty.
    while (UnitRef *ref = other->refs_by_target)
        unit_ref_set(ref, ref->source, u);
    drop_edges_to(u, other);
    take_edges(u, other);
    // This has to come after the edges, whose warnings still print the other unit's id.
    take_names(u, other);

    other->load_state = UNIT_MERGED;
    other->merged_into = u;
    if (!u->activation_details)
        u->activation_details = activation_details_ref(other->activation_details);
    if (UNIT_VTABLE(other)->done)
        UNIT_VTABLE(other)->done(other);
    unit_add_to_dbus_queue(u);
    unit_add_to_cleanup_queue(other);
    return 0;
}

int unit_merge_by_name(Unit *u, const char *name) {
    OwnedString instance;
    if (unit_name_is_valid(name, UNIT_NAME_TEMPLATE)) {
        if (!u->instance)
            return -EINVAL;
        TRY(unit_name_replace_instance(name, u->instance, Out(instance)));
        name = instance.get();
    }
    Unit *other = manager_get_unit(u->manager, name);
    // A name that no unit has yet simply becomes one more name of u.
    return other ? unit_merge(u, other) : unit_add_name(u, name);
}

int unit_start_over(Unit *u) {
    // Copied because the id is freed with the unit, while the new one needs it afterwards.
    const OwnedString name = TRY_NEW(copy_text(u->id));
    OwnedUnit fresh(TRY_NEW(unit_new(u->manager, UNIT_VTABLE(u)->object_size)));
    // Drops what this unit says itself. The edges left over are those that others stated, and they
    // move to the new unit.
    unit_remove_dependencies(u, _UNIT_DEPENDENCY_MASK_FULL);
    TRY(reserve_for_merge(fresh.get(), u));
    while (UnitRef *ref = u->refs_by_target)
        unit_ref_set(ref, ref->source, fresh.get());
    take_edges(fresh.get(), u);
    // The old unit must be gone before its name can be given to the new one. On success, callers
    // must not use u any longer.
    unit_free(u);
    TRY(unit_add_name(fresh.get(), name.get()));
    unit_add_to_load_queue(fresh.get());
    unit_add_to_gc_queue(fresh.release());
    return 0;
}

// ---- After a reload ----

int unit_coldplug(Unit *u) {
    check(u->load_state != UNIT_STUB);
    if (u->coldplugged) // units ask each other
        return 0;
    // Set before the work starts, so that a unit that is asked again on the way returns at once.
    u->coldplugged = true;

    int result = 0;
    // Keeps the first error and lets the remaining steps run: -EINVAL followed by -ENOMEM returns
    // -EINVAL.
    const auto note = [&](int r) { result = r < 0 && result >= 0 ? r : result; };
    for (const char *name : each_string(u->deserialized_refs))
        note(bus_unit_track_add_name(u, name));
    u->deserialized_refs = strv_free(u->deserialized_refs);
    if (UNIT_VTABLE(u)->coldplug)
        note(UNIT_VTABLE(u)->coldplug(u));
    for (Job *job : {u->job, u->nop_job})
        if (job)
            note(job_coldplug(job));
    unit_modify_nft_set(u, true);
    return result;
}

void unit_catchup(Unit *u) {
    if (UNIT_VTABLE(u)->catchup)
        UNIT_VTABLE(u)->catchup(u);
    unit_cgroup_catchup(u);
}

// ---- Questions ----

bool unit_is_pristine(Unit *u) {
    return IN_SET(u->load_state, UNIT_NOT_FOUND, UNIT_LOADED) && !u->fragment_path && !u->source_path &&
           !u->job && !u->merged_into;
}

static bool fragment_mtime_newer(const char *path, usec_t mtime, bool masked) {
    // Files there are made by the kernel, so their times don't tell of an edit.
    if (!path || path_startswith(path, "/proc") || path_startswith(path, "/sys"))
        return false;
    struct stat st;
    if (stat(path, &st) < 0)
        return true; // what was there is gone
    // A masked unit's file is empty or a null device, so it has changed once it has content,
    // whatever its time.
    return masked ? !null_or_empty(&st) : timespec_load(&st.st_mtim) > mtime;
}

// Those written at run time come last in the list, wherever their names would put them.
static bool are_same_files(strv_view a, strv_view b) {
    for (const char *path : each_string(a))
        if (!strv_contains(b, path))
            return false;
    // With equal lengths and no duplicates, containment one way is enough: {a, b} equals {b, a},
    // but {a} differs from {a, b}.
    return strv_length(a) == strv_length(b);
}

bool unit_need_daemon_reload(Unit *u) {
    const Manager *m = u->manager;
    if (m->unit_file_state_outdated ||
        fragment_mtime_newer(u->fragment_path, u->fragment_mtime, u->load_state == UNIT_MASKED) ||
        fragment_mtime_newer(u->source_path, u->source_mtime, false))
        return true;
    OwnedStrings drop_ins;
    // Masked units have read theirs, too. The manager doesn't know the folder of a unit's first one yet.
    if (u->load_state == UNIT_LOADED || u->dropin_paths)
        (void) unit_file_find_dropin_paths(nullptr, m->lookup_paths.search_path, nullptr, ".d", ".conf",
                                           u->id, u->aliases, Out(drop_ins));
    if (!are_same_files(u->dropin_paths, drop_ins.get()))
        return true;
    // One time stands for all drop-ins, so a single file newer than it is enough.
    for (const char *path : each_string(u->dropin_paths))
        if (fragment_mtime_newer(path, u->dropin_mtime, false))
            return true;
    return false;
}
