#pragma once
// Edges between units. Each is stored in both units, with the reasons why it exists, so that what one source
// added can be taken away without touching the rest.
#include "core/manager/manager.h"
#include "core/units/unit.h"

#include <stdlib.h>

enum UnitDependencyMask : unsigned {
    UNIT_DEPENDENCY_FILE = 1u << 0,
    UNIT_DEPENDENCY_IMPLICIT = 1u << 1,
    UNIT_DEPENDENCY_DEFAULT = 1u << 2,
    UNIT_DEPENDENCY_VORN = 1u << 3,
    UNIT_DEPENDENCY_PATH = 1u << 4,
    UNIT_DEPENDENCY_MOUNT_FILE = 1u << 5,
    UNIT_DEPENDENCY_MOUNTINFO = 1u << 6,
    UNIT_DEPENDENCY_PROC_SWAP = 1u << 7,
    UNIT_DEPENDENCY_SLICE_PROPERTY = 1u << 8,
    _UNIT_DEPENDENCY_MASK_FULL = (1u << 9) - 1,
};
CV_FLAGS(UnitDependencyMask);

// The value of an edge's map entry. Origin: why this unit has the edge; destination: why the other one does.
struct UnitDependencyInfo {
    unsigned origin_mask : 16;
    unsigned destination_mask : 16;
    unsigned rest;

    static UnitDependencyInfo from(void *value) { return __builtin_bit_cast(UnitDependencyInfo, value); }
    void *value() const { return __builtin_bit_cast(void *, *this); }
    bool is_empty() const { return !origin_mask && !destination_mask; }
};

CV_API_BEGIN
Hashmap *unit_get_dependency_hashmap_per_type(Unit *u, UnitDependency d);
int unit_per_dependency_type_hashmap_update(Hashmap *per_type, Unit *other, UnitDependencyMask origin_mask,
                                            UnitDependencyMask destination_mask);
// 1: the edge is new or has a new reason, 0: nothing changed.
int unit_add_dependency(Unit *u, UnitDependency d, Unit *other, bool add_reference, UnitDependencyMask mask);
int unit_add_dependency_impl(Unit *u, UnitDependency d, Unit *other, UnitDependencyMask mask);
int unit_add_two_dependencies(Unit *u, UnitDependency d, UnitDependency e, Unit *other, bool add_reference,
                              UnitDependencyMask mask);
int unit_add_dependency_by_name(Unit *u, UnitDependency d, const char *name, bool add_reference,
                                UnitDependencyMask mask);
int unit_add_two_dependencies_by_name(Unit *u, UnitDependency d, UnitDependency e, const char *name,
                                      bool add_reference, UnitDependencyMask mask);
int resolve_template(Unit *u, const char *name, char **buffer, const char **ret);

void unit_remove_dependencies(Unit *u, UnitDependencyMask mask);
void unit_update_dependency_mask(Hashmap *per_type, Unit *other, UnitDependencyInfo info);

// The other unit, or any when it is NULL.
Unit *unit_has_dependency(const Unit *u, UnitDependencyAtom atom, Unit *other);
int unit_get_dependency_array(const Unit *u, UnitDependencyAtom atom, Unit ***ret);
int unit_get_transitive_dependency_set(Unit *u, UnitDependencyAtom atom, Set **ret);
CV_API_END

// The units over edges with the effect, once for each kind of edge:
//     for (Unit *other : units_over(u, UNIT_ATOM_TRIGGERS))
// The edges of the unit must not change meanwhile: for that, take them as an array.
class UnitsOverEdges {
public:
    struct End {};
    class Position {
    public:
        Position(const Hashmap *kinds, UnitDependencyAtom atom);
        Unit *operator*() const { return other_; }
        Position &operator++();
        bool operator!=(End) const { return other_; }

    private:
        const Hashmap *kinds_, *units_ = nullptr; // no kinds: the units are of the only one that counts
        UnitDependencyAtom atom_;
        Iterator kind_ = ITERATOR_START, unit_ = ITERATOR_START;
        Unit *other_ = nullptr;
    };
    UnitsOverEdges(const Unit *u, UnitDependencyAtom atom) : kinds_(u->dependencies), atom_(atom) {}
    Position begin() const { return {kinds_, atom_}; }
    End end() const { return {}; }

private:
    const Hashmap *kinds_;
    UnitDependencyAtom atom_;
};
inline UnitsOverEdges units_over(const Unit *u, UnitDependencyAtom atom) { return {u, atom}; }

// The same units as they are now: the edges may change meanwhile. Without memory for them it is empty and its
// result is -ENOMEM.
class UnitArray {
public:
    UnitArray(const Unit *u, UnitDependencyAtom atom) : size_(unit_get_dependency_array(u, atom, &units_)) {
        if (size_ < 0)
            (void) log_oom();
    }
    UnitArray(const UnitArray &) = delete;
    ~UnitArray() { free(units_); }
    Unit **begin() const { return units_; }
    Unit **end() const { return units_ + (size_ > 0 ? size_ : 0); }
    int result() const { return size_; }

private:
    Unit **units_ = nullptr;
    int size_;
};

inline Unit *UNIT_GET_SLICE(const Unit *u) { return unit_has_dependency(u, UNIT_ATOM_IN_SLICE, nullptr); }
