/*
 * Keeps the graph of dependencies between units, with each edge stored at both ends: under its
 * kind at one unit and under the inverse kind at the other. A unit's dependencies map a kind to a
 * map from the other unit to two masks, the origins that asked for the edge at this end and at the
 * far end. Names are resolved and loaded, merged units followed and senseless edges dropped or
 * refused before both halves are written. Removal takes back the bits of some origins, and an edge
 * goes when no bit is left. Readers walk the edges by atom, which may span several kinds.
 */
#include "core/units/unit-dependencies.h"

#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/manager/manager-jobs.h"
#include "core/units/unit-queues.h"
#include "fundamental/result.h"

#include <limits.h>

// The kind that the other unit stores for the same edge.
static constexpr UnitDependency inverse[_UNIT_DEPENDENCY_MAX] = {
    /* Requires */ UNIT_REQUIRED_BY,
    /* Requisite */ UNIT_REQUISITE_OF,
    /* Wants */ UNIT_WANTED_BY,
    /* BindsTo */ UNIT_BOUND_BY,
    /* PartOf */ UNIT_CONSISTS_OF,
    /* Upholds */ UNIT_UPHELD_BY,
    /* RequiredBy */ UNIT_REQUIRES,
    /* RequisiteOf */ UNIT_REQUISITE,
    /* WantedBy */ UNIT_WANTS,
    /* BoundBy */ UNIT_BINDS_TO,
    /* ConsistsOf */ UNIT_PART_OF,
    /* UpheldBy */ UNIT_UPHOLDS,
    /* Conflicts */ UNIT_CONFLICTED_BY,
    /* ConflictedBy */ UNIT_CONFLICTS,
    /* Before */ UNIT_AFTER,
    /* After */ UNIT_BEFORE,
    /* OnSuccess */ UNIT_ON_SUCCESS_OF,
    /* OnSuccessOf */ UNIT_ON_SUCCESS,
    /* OnFailure */ UNIT_ON_FAILURE_OF,
    /* OnFailureOf */ UNIT_ON_FAILURE,
    /* Triggers */ UNIT_TRIGGERED_BY,
    /* TriggeredBy */ UNIT_TRIGGERS,
    /* PropagatesReloadTo */ UNIT_RELOAD_PROPAGATED_FROM,
    /* ReloadPropagatedFrom */ UNIT_PROPAGATES_RELOAD_TO,
    /* PropagatesStopTo */ UNIT_STOP_PROPAGATED_FROM,
    /* StopPropagatedFrom */ UNIT_PROPAGATES_STOP_TO,
    /* JoinsNamespaceOf */ UNIT_JOINS_NAMESPACE_OF,
    /* References */ UNIT_REFERENCED_BY,
    /* ReferencedBy */ UNIT_REFERENCES,
    /* InSlice */ UNIT_SLICE_OF,
    /* SliceOf */ UNIT_IN_SLICE,
};
// Going to the inverse and back has to end at the same kind, as Requires, RequiredBy, Requires
// does; a row that breaks this stops the build. JoinsNamespaceOf is its own inverse.
static constexpr bool kinds_pair_up() {
    for (int kind = 0; kind < _UNIT_DEPENDENCY_MAX; ++kind)
        if (inverse[inverse[kind]] != kind)
            return false;
    return true;
}
static_assert(kinds_pair_up());

// ---- Walking ----

UnitsOverEdges::Position::Position(const Hashmap *kinds, UnitDependencyAtom atom)
    : kinds_(kinds), atom_(atom) {
    // An atom that belongs to a single kind needs no walk over the kinds: its map is taken
    // directly, and with kinds_ null the walk ends after it, or at once if the unit has no such
    // map.
    const UnitDependency only = unit_dependency_from_unique_atom(atom);
    if (only >= 0) {
        units_ = hashmap_get<Hashmap>(kinds, number_pointer(only));
        kinds_ = nullptr;
    }
    ++*this;
}

// Finishes the map at hand, then looks for the next kind that has one of the wanted atoms; other_
// null marks the end. A unit linked by two matching kinds comes up twice.
UnitsOverEdges::Position &UnitsOverEdges::Position::operator++() {
    for (;;) {
        const void *other = nullptr;
        if (units_ && _hashmap_iterate(units_, &unit_, nullptr, &other)) {
            other_ = static_cast<Unit *>(const_cast<void *>(other));
            return *this;
        }
        const void *kind = nullptr;
        void *units = nullptr;
        do
            if (!kinds_ || !_hashmap_iterate(kinds_, &kind_, &units, &kind)) {
                other_ = nullptr;
                return *this;
            }
        while (!(unit_dependency_to_atom(pointer_number<UnitDependency>(kind)) & atom_));
        units_ = static_cast<Hashmap *>(units);
        // The old position belongs to the map just finished.
        unit_ = ITERATOR_START;
    }
}

Unit *unit_has_dependency(const Unit *u, UnitDependencyAtom atom, Unit *other) {
    for (Unit *found : units_over(u, atom))
        if (!other || found == other)
            return found;
    return nullptr;
}

// Returns the number of entries; the array is the caller's to free and null for zero. Both walks
// see the same graph, as nothing changes it in between. A unit is in the array once for each
// matching kind.
int unit_get_dependency_array(const Unit *u, UnitDependencyAtom atom, Unit ***ret) {
    size_t n = 0;
    for ([[maybe_unused]] Unit *other : units_over(u, atom))
        ++n;
    if (n > INT_MAX)
        return -ENOMEM;
    Unit **array = nullptr;
    if (n > 0) {
        array = static_cast<Unit **>(reallocarray(nullptr, n, sizeof *array));
        if (!array)
            return -ENOMEM;
        size_t i = 0;
        for (Unit *other : units_over(u, atom))
            array[i++] = other;
    }
    *ret = array;
    return static_cast<int>(n);
}

// The found set also marks what was visited, so circles end: if A leads to B and B to A, A adds B,
// B adds A, and A then adds nothing new. The start itself is in the result only if a path leads
// back to it.
int unit_get_transitive_dependency_set(Unit *u, UnitDependencyAtom atom, Set **ret) {
    OwnedSet found, to_visit;
    for (; u; u = set_steal_first<Unit>(to_visit.get()))
        for (Unit *other : units_over(u, atom))
            if (TRY(set_ensure_put(InOut(found), nullptr, other)) > 0)
                TRY(set_ensure_put(InOut(to_visit), nullptr, other));
    *ret = found.release();
    return 0;
}

// ---- Adding ----

Hashmap *unit_get_dependency_hashmap_per_type(Unit *u, UnitDependency d) {
    check(d >= 0 && d < _UNIT_DEPENDENCY_MAX);
    auto *per_type = hashmap_get<Hashmap>(u->dependencies, number_pointer(d));
    if (per_type)
        return per_type;
    // Owned here until it is entered in the unit's map; from then on the unit owns it and the
    // caller only borrows it.
    OwnedHashmap created(hashmap_new(nullptr));
    if (!created || hashmap_ensure_put(&u->dependencies, nullptr, number_pointer(d), created.get()) < 0)
        return nullptr;
    return created.release();
}

static UnitDependencyInfo edge_info(const Hashmap *per_type, const Unit *other) {
    return UnitDependencyInfo::from(hashmap_get(per_type, other));
}

int unit_per_dependency_type_hashmap_update(Hashmap *per_type, Unit *other, UnitDependencyMask origin_mask,
                                            UnitDependencyMask destination_mask) {
    check(origin_mask < _UNIT_DEPENDENCY_MASK_FULL && destination_mask < _UNIT_DEPENDENCY_MASK_FULL);
    check(origin_mask || destination_mask);
    // Bits are added, not replaced, and a unit that isn't in the map yet counts as two empty
    // masks. With 2 set, adding 4 gives 6 and returns 1; adding 4 again returns 0 and leaves the
    // map alone.
    const UnitDependencyInfo before = edge_info(per_type, other);
    UnitDependencyInfo after = before;
    after.origin_mask |= static_cast<uint16_t>(origin_mask);
    after.destination_mask |= static_cast<uint16_t>(destination_mask);
    if (after.value() == before.value())
        return 0;
    TRY(hashmap_replace(per_type, other, after.value()));
    return 1;
}

int unit_add_dependency_impl(Unit *u, UnitDependency d, Unit *other, UnitDependencyMask mask) {
    check(mask > 0 && mask < _UNIT_DEPENDENCY_MASK_FULL);
    Hashmap *to = unit_get_dependency_hashmap_per_type(u, d);
    Hashmap *back = unit_get_dependency_hashmap_per_type(other, inverse[d]);
    if (!to || !back)
        return -ENOMEM;

    // Kept to undo the first half if the second fails; otherwise one end would know an edge that
    // the other doesn't. For a new edge it is empty, and writing it back removes the entry.
    const UnitDependencyInfo before = edge_info(to, other);
    const int here = TRY(unit_per_dependency_type_hashmap_update(to, other, mask, {}));
    const int there = unit_per_dependency_type_hashmap_update(back, u, {}, mask);
    if (there < 0) {
        if (here > 0)
            unit_update_dependency_mask(to, other, before);
        return there;
    }
    // Bit 1 says that the map of u changed, bit 2 that the other unit's did: 3 is a new edge, 0
    // one that was there with this mask.
    return here | there << 1;
}

// Some edges mean nothing between some units: 0 drops them with a warning, what can't be meant at all is
// refused.
static int check_dependency(Unit *u, Unit *other, UnitDependencyAtom atom) {
    if ((atom & UNIT_ATOM_BEFORE) && other->type == UNIT_DEVICE) {
        log_unit_warning(u, "Dependency Before=%s ignored (.device units cannot be delayed)", other->id);
        return 0;
    }
    if ((atom & UNIT_ATOM_ON_FAILURE) && !UNIT_VTABLE(u)->can_fail) {
        log_unit_warning(u, "Requested dependency OnFailure=%s ignored (%s units cannot fail).", other->id,
                         unit_type_to_string(u->type));
        return 0;
    }

    // An edge can be asked for from either end, so the unit that must be a slice, or able to
    // trigger, is u for one kind and the other unit for its inverse.
    constexpr int refused = -EINVAL;
    if ((atom & UNIT_ATOM_TRIGGERS) && !UNIT_VTABLE(u)->can_trigger)
        return log_unit_error_errno(
            u, refused, "Requested dependency Triggers=%s refused (%s units cannot trigger other units).",
            other->id, unit_type_to_string(u->type));
    if ((atom & UNIT_ATOM_TRIGGERED_BY) && !UNIT_VTABLE(other)->can_trigger)
        return log_unit_error_errno(
            u, refused, "Requested dependency TriggeredBy=%s refused (%s units cannot trigger other units).",
            other->id, unit_type_to_string(other->type));
    if ((atom & UNIT_ATOM_IN_SLICE) && other->type != UNIT_SLICE)
        return log_unit_error_errno(u, refused,
                                    "Requested dependency Slice=%s refused (%s is not a slice unit).",
                                    other->id, other->id);
    if ((atom & UNIT_ATOM_IN_SLICE) && !UNIT_HAS_CGROUP_CONTEXT(u))
        return log_unit_error_errno(
            u, refused, "Requested dependency Slice=%s refused (%s is not a cgroup unit).", other->id, u->id);
    if ((atom & UNIT_ATOM_SLICE_OF) && u->type != UNIT_SLICE)
        return log_unit_error_errno(u, refused,
                                    "Requested dependency SliceOf=%s refused (%s is not a slice unit).",
                                    other->id, u->id);
    if ((atom & UNIT_ATOM_SLICE_OF) && !UNIT_HAS_CGROUP_CONTEXT(other))
        return log_unit_error_errno(u, refused,
                                    "Requested dependency SliceOf=%s refused (%s is not a cgroup unit).",
                                    other->id, other->id);
    return 1;
}

int unit_add_dependency(Unit *u, UnitDependency d, Unit *other, bool add_reference, UnitDependencyMask mask) {
    check(d >= 0 && d < _UNIT_DEPENDENCY_MAX);
    u = unit_follow_merge(u);
    other = unit_follow_merge(other);
    // Compared only after merges are followed, so that two names of one unit count as a dependency
    // on itself. Such an edge is dropped whatever its kind; the warning is for the kinds listed.
    if (u == other) {
        if (IN_SET(d, UNIT_CONFLICTS, UNIT_CONFLICTED_BY, UNIT_BEFORE, UNIT_AFTER, UNIT_ON_SUCCESS,
                   UNIT_ON_FAILURE, UNIT_TRIGGERS, UNIT_TRIGGERED_BY))
            log_unit_warning(u, "Dependency %s=%s is dropped.", unit_dependency_to_string(d), u->id);
        return 0;
    }
    if (u->manager->test_run_flags & TEST_RUN_IGNORE_DEPENDENCIES)
        return 0;
    if (TRY(check_dependency(u, other, unit_dependency_to_atom(d))) == 0)
        return 0;

    int changed = TRY(unit_add_dependency_impl(u, d, other, mask));
    if (add_reference)
        changed |= TRY(unit_add_dependency_impl(u, UNIT_REFERENCES, other, mask));
    // The bits of both edges are joined, so each end is announced on the bus only if one of its
    // own maps changed.
    if (changed & 1)
        unit_add_to_dbus_queue(u);
    if (changed & 2)
        unit_add_to_dbus_queue(other);
    return changed != 0;
}

int unit_add_two_dependencies(Unit *u, UnitDependency d, UnitDependency e, Unit *other, bool add_reference,
                              UnitDependencyMask mask) {
    // A negative kind is left out, which is how a caller adds just one.
    check(d >= 0 || e >= 0);
    int changed = 0;
    if (d >= 0)
        changed |= TRY(unit_add_dependency(u, d, other, add_reference, mask));
    if (e >= 0)
        changed |= TRY(unit_add_dependency(u, e, other, add_reference, mask));
    return changed;
}

// ---- By name ----

int resolve_template(Unit *u, const char *name, char **buffer, const char **ret) {
    if (!unit_name_is_valid(name, UNIT_NAME_TEMPLATE)) {
        *buffer = nullptr;
        *ret = name;
        return 0;
    }
    OwnedString prefix, resolved;
    if (!u->instance)
        TRY(unit_name_to_prefix(u->id, Out(prefix)));
    TRY(unit_name_replace_instance(name, u->instance ? u->instance : prefix.get(), Out(resolved)));
    *ret = *buffer = resolved.release();
    return 0;
}

int unit_add_two_dependencies_by_name(Unit *u, UnitDependency d, UnitDependency e, const char *name,
                                      bool add_reference, UnitDependencyMask mask) {
    OwnedString buffer;
    TRY(resolve_template(u, name, Out(buffer), &name));
    // Asked here as well as in unit_add_dependency, since the load in between would bring in a
    // unit for an edge that is then dropped.
    if (u->manager->test_run_flags & TEST_RUN_IGNORE_DEPENDENCIES)
        return 0;
    Unit *other = nullptr;
    TRY(manager_load_unit(u->manager, name, nullptr, nullptr, &other));
    return unit_add_two_dependencies(u, d, e, other, add_reference, mask);
}

int unit_add_dependency_by_name(Unit *u, UnitDependency d, const char *name, bool add_reference,
                                UnitDependencyMask mask) {
    return unit_add_two_dependencies_by_name(u, d, _UNIT_DEPENDENCY_INVALID, name, add_reference, mask);
}

// ---- Removing ----

void unit_update_dependency_mask(Hashmap *per_type, Unit *other, UnitDependencyInfo info) {
    if (info.is_empty())
        hashmap_remove(per_type, other);
    else
        check(hashmap_update(per_type, other, info.value()) >= 0);
}

// The far half of a removal: an origin bit at the one unit is a destination bit here. All kinds
// are searched, not just the inverse of the one at hand, as the caller clears the same bits in
// each of its kinds anyway.
static void forget_edges_from(Unit *u, const Unit *from, unsigned mask) {
    for (Hashmap *per_type : values<Hashmap>(u->dependencies)) {
        UnitDependencyInfo info = edge_info(per_type, from);
        if (info.destination_mask & mask) {
            info.destination_mask &= static_cast<uint16_t>(~mask);
            unit_update_dependency_mask(per_type, const_cast<Unit *>(from), info);
        }
    }
}

void unit_remove_dependencies(Unit *u, UnitDependencyMask mask) {
    if (!mask)
        return;
    for (Hashmap *per_type : values<Hashmap>(u->dependencies))
        // The entry at hand may go; the maps of the other units are never this one.
        for (const auto &[key, value] : entries<Unit, void>(per_type)) {
            Unit *other = key;
            UnitDependencyInfo info = UnitDependencyInfo::from(value);
            // Edges that only the other unit asked for stay. So do those with another origin left:
            // 6 without 2 is 4, and the entry remains.
            if (!(info.origin_mask & mask))
                continue;
            info.origin_mask &= static_cast<uint16_t>(~mask);
            unit_update_dependency_mask(per_type, other, info);
            forget_edges_from(other, u, mask);
            // The edge may have been what kept the other unit loaded or running, so both questions
            // are put again.
            unit_add_to_gc_queue(other);
            unit_submit_to_stop_when_unneeded_queue(other);
        }
}
