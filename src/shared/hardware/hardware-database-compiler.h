#pragma once
// Compiles what "*.hwdb" files say about hardware into the one file that programs look it up in.
#include "fundamental/api.h"

CV_API_BEGIN
// Lines that make no sense are warned about and left out. With strict set, a file that can't be read makes
// the result a failure; the others are compiled all the same. compat: readable by older programs.
int hwdb_update(const char *root, const char *hwdb_bin_dir, bool strict, bool compat);
CV_API_END
