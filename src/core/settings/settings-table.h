#pragma once
// Every setting that unit files know, with its parser and the place in the unit that it writes to.
#include "shared/config/config-files.h"

#include <stdio.h>

CV_API_BEGIN
// For config_item_perf_lookup(): by "Section.Key"; NULL for an unknown one.
const ConfigPerfItem *load_fragment_gperf_lookup(const char *key, size_t length);
// Every key, each ended by NUL, with an empty one at the end.
extern const char load_fragment_gperf_nulstr[];
void unit_dump_config_items(FILE *f);
CV_API_END
