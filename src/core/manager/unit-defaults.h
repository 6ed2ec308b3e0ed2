#pragma once
// What units take where they set nothing themselves.
#include "core/manager/manager.h"

CV_API_BEGIN
int unit_defaults_init(UnitDefaults *defaults, RuntimeScope scope);
void unit_defaults_done(UnitDefaults *defaults);
// Copies all of it; on failure the manager's defaults stay as they are.
int manager_set_unit_defaults(Manager *m, const UnitDefaults *defaults);
CV_API_END
