#pragma once
// A target is a point to reach: it does nothing itself but brings its dependencies.
#include "core/units/unit.h"

struct Target {
    static constexpr UnitType unit_type = UNIT_TARGET;
    Unit meta;

    TargetState state, deserialized_state;
};
