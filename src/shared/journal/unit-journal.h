#pragma once
// Shows runs of entries: the newest of a journal, or what belongs to one unit.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "shared/tools/output-modes.h"

#include <stdio.h>
#include <sys/types.h>

struct cv_journal;

CV_API_BEGIN
// The newest entries, or with UINT_MAX all from the reader's position on. With a time of this boot's
// monotonic clock only those since then.
int show_journal(FILE *f, cv_journal *j, OutputMode mode, unsigned n_columns, usec_t not_before,
                 unsigned how_many, OutputFlags flags, bool *ellipsized);
// Of this boot, for a unit of the system or of a user.
int show_journal_by_unit(FILE *f, const char *unit, const char *log_namespace, OutputMode mode,
                         unsigned n_columns, usec_t not_before, unsigned how_many, uid_t uid,
                         OutputFlags flags, int journal_open_flags, bool system_unit, bool *ellipsized);

// What a unit wrote, and what others wrote about it.
int add_matches_for_unit(cv_journal *j, const char *unit);
int add_matches_for_user_unit(cv_journal *j, const char *unit, uid_t uid);

// A newline before the first output, where the flags ask for one.
void maybe_print_begin_newline(FILE *f, OutputFlags *flags);
CV_API_END
