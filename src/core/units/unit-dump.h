#pragma once
// Everything about a unit as text for people.
#include "core/units/unit-dependencies.h"

CV_API_BEGIN
void unit_dump(Unit *u, FILE *f, const char *prefix);
void print_unit_dependency_mask(FILE *f, const char *kind, UnitDependencyMask mask, bool *space);
CV_API_END
