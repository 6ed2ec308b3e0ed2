#pragma once
// The account of what a unit used, which the log gets when the unit stops.
#include "core/units/unit.h"

CV_API_BEGIN
int unit_log_resources(Unit *u);
CV_API_END
