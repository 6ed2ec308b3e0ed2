/*
 * Names the effects that an edge between units can have, each as a separate bit of a 64-bit
 * number, so that a kind of dependency is the OR of its effects and a caller asks for edges by
 * effect instead of by kind. The two functions translate between the numbering of kinds and these
 * sets.
 */
#pragma once
// What dependencies between units do, one bit for each effect; every kind of dependency is a set of them.
#include "basic/units/unit-kinds.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <errno.h>
#include <stdint.h>

// The type is 64 bits wide because the effects go on past bit 31. The sum of all bits must grow
// with the list: the last effect is bit 36, so the full set is (1 << 37) - 1. The invalid value is
// negative and therefore has most bits set: -22, for instance, has bits 1 and 3. Compare with it
// before testing single bits, or it looks like a set with many effects.
enum UnitDependencyAtom : int64_t {
    UNIT_ATOM_PULL_IN_START = 1LL << 0,
    UNIT_ATOM_PULL_IN_START_IGNORED = 1LL << 1, // a failure doesn't matter
    UNIT_ATOM_PULL_IN_VERIFY = 1LL << 2,
    UNIT_ATOM_PULL_IN_STOP = 1LL << 3,
    UNIT_ATOM_PULL_IN_STOP_IGNORED = 1LL << 4,
    UNIT_ATOM_QUEUE_UNNEEDED_CHECK = 1LL << 5,
    UNIT_ATOM_KEEPS_NEEDED = 1LL << 6,
    UNIT_ATOM_BOUND_TO_ACTIVE = 1LL << 7,
    UNIT_ATOM_QUEUE_BOUND_CHECK = 1LL << 8,
    UNIT_ATOM_UPHELD_BY_ACTIVE = 1LL << 9,
    UNIT_ATOM_QUEUE_UPHELD_CHECK = 1LL << 10,
    UNIT_ATOM_RETRO_START_REPLACE = 1LL << 11, // when the unit became active by itself
    UNIT_ATOM_RETRO_START_FAIL = 1LL << 12,
    UNIT_ATOM_RETRO_STOP_ON_START = 1LL << 13,
    UNIT_ATOM_RETRO_STOP_ON_STOP = 1LL << 14,
    UNIT_ATOM_FAIL_ON_START_FAILURE = 1LL << 15,
    UNIT_ATOM_FAIL_ON_STOP_FAILURE = 1LL << 16,
    UNIT_ATOM_FAIL_ON_INACTIVE_START = 1LL << 17,
    UNIT_ATOM_PROPAGATE_STOP = 1LL << 18,
    UNIT_ATOM_PROPAGATE_STOP_OR_RESTART = 1LL << 19,
    UNIT_ATOM_PROPAGATE_RESTART = 1LL << 20,
    UNIT_ATOM_ORDER_TARGET_AFTER = 1LL << 21,
    UNIT_ATOM_ORDER_BEFORE_TARGET = 1LL << 22,
    UNIT_ATOM_ON_FAILURE = 1LL << 23,
    UNIT_ATOM_ON_SUCCESS = 1LL << 24,
    UNIT_ATOM_ON_FAILURE_OF = 1LL << 25,
    UNIT_ATOM_ON_SUCCESS_OF = 1LL << 26,
    UNIT_ATOM_BEFORE = 1LL << 27,
    UNIT_ATOM_AFTER = 1LL << 28,
    UNIT_ATOM_TRIGGERS = 1LL << 29,
    UNIT_ATOM_TRIGGERED_BY = 1LL << 30,
    UNIT_ATOM_PROPAGATES_RELOAD_TO = 1LL << 31,
    UNIT_ATOM_JOINS_NAMESPACE_OF = 1LL << 32,
    UNIT_ATOM_REFERENCES = 1LL << 33,
    UNIT_ATOM_REFERENCED_BY = 1LL << 34,
    UNIT_ATOM_IN_SLICE = 1LL << 35,
    UNIT_ATOM_SLICE_OF = 1LL << 36,
    _UNIT_DEPENDENCY_ATOM_MAX = (1LL << 37) - 1,
    _UNIT_DEPENDENCY_ATOM_INVALID = -EINVAL,
};
CV_FLAGS(UnitDependencyAtom);

CV_API_BEGIN
UnitDependencyAtom unit_dependency_to_atom(UnitDependency d);
// The one kind that has exactly these effects, or -EINVAL.
UnitDependency unit_dependency_from_unique_atom(UnitDependencyAtom atom);
CV_API_END
