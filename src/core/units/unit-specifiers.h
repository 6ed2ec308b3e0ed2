#pragma once
// Specifiers in a unit's settings: "%n" is its name, "%i" its instance and so on.
#include "core/units/unit.h"

CV_API_BEGIN
int unit_name_printf(const Unit *u, const char *format, char **ret);
int unit_full_printf_full(const Unit *u, const char *format, size_t max_length, char **ret);
void bad_specifier(const Unit *u, char specifier); // warns of one that unit files shouldn't use any more
CV_API_END
