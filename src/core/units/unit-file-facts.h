#pragma once
// Whether a unit's file is enabled and what the presets say of it, looked up once.
#include "core/units/unit.h"
#include "shared/install/unit-presets.h"

CV_API_BEGIN
void manager_forget_unit_files(Manager *m); // once there may be others
UnitFileState unit_get_unit_file_state(Unit *u);
int unit_get_unit_file_preset(Unit *u); // a PresetAction, or a negative errno
CV_API_END
