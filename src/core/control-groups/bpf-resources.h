#pragma once
// Everything in the kernel that works on a unit's control group from outside: it goes when the unit does.
#include "core/units/unit.h"

CV_API_BEGIN
void unit_release_bpf(Unit *u);
CV_API_END
