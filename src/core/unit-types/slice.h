#pragma once
// A slice is a branch of the control-group tree, whose limits hold for all units in it.
#include "core/control-groups/cgroup-settings.h"
#include "core/units/unit.h"

struct Slice {
    static constexpr UnitType unit_type = UNIT_SLICE;
    Unit meta;

    SliceState state, deserialized_state;
    CGroupContext cgroup_context;
};
