#pragma once
// Files by which other programs learn what a running unit is.
#include "core/units/unit.h"

CV_API_BEGIN
void unit_export_state_files(Unit *u);
void unit_unlink_state_files(Unit *u);
CV_API_END
