#pragma once
// Specifiers in a unit's settings: "%n" is its name, "%i" its instance and so on.
#include "core/units/unit.h"

CV_API_BEGIN
int unit_name_printf(const Unit *u, const char *format, char **ret);
int unit_full_printf_full(const Unit *u, const char *format, size_t max_length, char **ret);
CV_API_END
