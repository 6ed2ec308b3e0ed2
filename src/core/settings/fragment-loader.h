#pragma once
// Reads a unit's own file, which names the unit and all its settings.
#include "core/units/unit.h"

CV_API_BEGIN
// The unit stays a stub when it has no file. -ENOEXEC: a setting forbids that the unit starts.
int unit_load_fragment(Unit *u);
// A regular file or the device that stands for an empty one: nothing else is waited for.
int open_unit_file(const char *path, FILE **ret_file, struct stat *ret_status);
CV_API_END
