#pragma once
// Writes the entry that a reader of the journal stands on: as a line for people, or whole for machines.
#include "basic/collections/hash-containers.h"
#include "basic/identifier-type.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "shared/tools/output-modes.h"

#include <stdio.h>

struct cv_journal;

CV_API_BEGIN
// 1 when something was cut. Without columns the terminal is asked, without a set of names all fields count.
// The highlight is a range of bytes of the message. The two records of the previous entry begin as zeros.
int show_journal_entry(FILE *f, cv_journal *j, OutputMode mode, unsigned n_columns, OutputFlags flags,
                       Set *output_fields, const size_t highlight[2], bool *ellipsized,
                       dual_timestamp *previous_display_ts, cv_id128_t *previous_boot_id);

// A field's value as JSON: a text, or a list of numbers for what isn't text.
void json_escape(FILE *f, const char *value, size_t length, OutputFlags flags);
extern const hash_ops json_data_hash_ops_free;
CV_API_END
