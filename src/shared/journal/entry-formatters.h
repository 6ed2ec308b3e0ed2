#pragma once
// What the formats of journal entries have in common.
#include "basic/identifier-type.h"
#include "basic/time/time-units.h"
#include "fundamental/memory-blocks.h"
#include "shared/tools/output-modes.h"

#include <stdint.h>
#include <stdio.h>

struct Set;
struct cv_journal;

constexpr size_t FIELD_NAME_MAX = 64;

// One entry, and how it is to be shown.
struct EntryView {
    FILE *f;
    cv_journal *j;
    OutputMode mode;
    unsigned n_columns;
    OutputFlags flags;
    const Set *output_fields; // NULL: all
    const size_t *highlight;  // of the message, or NULL
    dual_timestamp time;      // infinity where it isn't known
    cv_id128_t boot_id;
    dual_timestamp previous_time;
    cv_id128_t previous_boot_id;
};

// 1 when something was cut, 0, or a negative errno.
int format_short(const EntryView &view);
int format_verbose(const EntryView &view);
int format_cat(const EntryView &view);
int format_export(const EntryView &view);
int format_json(const EntryView &view);

void print_catalog(FILE *f, cv_journal *j);

// Copies the value of one field: a prefix such as "PRIORITY=", and where the value goes.
struct FieldSlot {
    const char *prefix;
    char **target;
    size_t *target_length; // or NULL
};
// 1 when the field is in the list, else 0.
int parse_fieldv(const void *data, size_t length, const FieldSlot *fields, size_t n_fields);
bool field_set_test(const Set *fields, const char *name, size_t length);
// The boot is told with the entry's time, so that machines get it only once.
bool is_boot_id(const char *data, size_t length);
// The length of the name in "NAME=value"; -EINVAL when it isn't a field.
int field_name_length(const char *data, size_t length, size_t *ret);

// The priority in a field's value, 6 for anything but one digit.
int parse_priority(const char *value, size_t length);

// What is left when a reader's step failed: damaged entries are passed over with 0.
int skip_unreadable(int error, const char *message);

// Writes what strangers wrote. Files get every byte; a terminal gets escapes for what could steer it.
void put_field(FILE *f, const char *text, size_t length);

// What identifies an entry, for machines.
struct EntryHeader {
    OwnedString cursor;
    uint64_t realtime = 0, monotonic = 0, seqnum = 0;
    cv_id128_t boot_id = {}, seqnum_id = {};
};
int read_entry_header(cv_journal *j, EntryHeader *ret);
