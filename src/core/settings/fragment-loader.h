#pragma once
// Reads a unit's own file, which names the unit and all its settings.
#include "core/units/unit.h"

CV_API_BEGIN
// The unit stays a stub when it has no file. -ENOEXEC: a setting forbids that the unit starts.
int unit_load_fragment(Unit *u);
CV_API_END
