#pragma once
// Shows tables: as aligned text that fits the terminal, or as JSON.
#include "fundamental/api.h"
#include "shared/json/json-write.h"
#include "shared/tools/pager.h"
#include "shared/tools/table.h"

CV_API_BEGIN
// Standard output when there is no stream.
int table_print(Table *t, FILE *f);
int table_format(Table *t, char **ret);

// An array with an object for each row, or one object for a vertical table.
int table_to_json(Table *t, JsonVariant **ret);
int table_print_json(Table *t, FILE *f, JsonFormatFlags flags); // as text with JSON_FORMAT_OFF
int table_print_with_pager(Table *t, JsonFormatFlags json_format_flags, PagerFlags pager_flags,
                           bool show_header);
// For a column, or for a row of a vertical table. NULL: after its header again. 1: changed.
int table_set_json_field_name(Table *t, size_t index, const char *name);

// One cell. Its text belongs to it; *have_soft is set when it was wrapped to the width. NULL: no memory.
const char *table_data_format(Table *t, TableData *d, bool avoid_uppercasing, size_t column_width,
                              bool *have_soft);
const char *table_data_color(TableData *d);
int table_data_to_json(TableData *d, JsonVariant **ret);
int table_make_json_field_name(Table *t, TableData *d, char **ret);
// Orders rows, which are given by the number of their first cell.
int table_data_compare(const size_t *a, const size_t *b, Table *t);
CV_API_END
