#pragma once
// Files by which other programs learn what a running unit is, and the account of what it used.
#include "core/units/unit.h"

CV_API_BEGIN
void unit_export_state_files(Unit *u);
void unit_unlink_state_files(Unit *u);
int unit_log_resources(Unit *u);
CV_API_END
