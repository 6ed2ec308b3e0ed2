#pragma once
// Reads a unit's own file, and all settings that unit files know.
#include "core/units/unit.h"
#include "shared/config/config-files.h"

CV_API_BEGIN
// The unit stays a stub when it has no file.
int unit_load_fragment(Unit *u);
// Settings by "Section.Key"; NULL for an unknown one.
const ConfigPerfItem *load_fragment_gperf_lookup(const char *key, size_t length);
extern const char load_fragment_gperf_nulstr[]; // every key
void unit_dump_config_items(FILE *f);
CV_API_END
