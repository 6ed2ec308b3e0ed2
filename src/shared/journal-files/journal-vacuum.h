#pragma once
// Deletes old journal files, never those that somebody still appends to.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stdint.h>

CV_API_BEGIN
// Limits of 0 don't count. The oldest time is lowered to that of the oldest file that stays.
int journal_directory_vacuum(const char *directory, uint64_t max_use, uint64_t n_max_files,
                             usec_t max_retention_usec, usec_t *oldest_usec, bool verbose);
CV_API_END
