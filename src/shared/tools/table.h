#pragma once
// Tables for people and for programs: typed cells are added row by row and shown as aligned text or as JSON.
//
//     OwnedTable table = TRY_NEW(table_new("unit", "memory"));
//     TRY(table_add_many(table.get(), TABLE_STRING, "boot.mount", TABLE_SIZE, memory));
//     return table_print(table.get(), nullptr);
#include "fundamental/api.h"
#include "fundamental/memory-blocks.h"

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

struct Table;
struct TableCell; // a cell's place in its table
struct TableData;

// What a cell holds. table_add_many() takes a value of the type on the right, the functions with a data
// argument take its address, but a text or a list itself.
enum TableDataType : int {
    TABLE_EMPTY,  // nothing
    TABLE_STRING, // const char *
    TABLE_HEADER,
    TABLE_FIELD, // shown with a colon
    TABLE_STRV,  // const char *const *, each text on a line of its own
    TABLE_STRV_WRAPPED,
    TABLE_PATH, // const char *
    TABLE_PATH_BASENAME,
    TABLE_BOOLEAN, // int
    TABLE_BOOLEAN_CHECKMARK,
    TABLE_TIMESTAMP, // usec_t
    TABLE_TIMESTAMP_UTC,
    TABLE_TIMESTAMP_RELATIVE,
    TABLE_TIMESTAMP_RELATIVE_MONOTONIC,
    TABLE_TIMESTAMP_LEFT,
    TABLE_TIMESTAMP_DATE,
    TABLE_TIMESPAN,
    TABLE_TIMESPAN_MSEC,
    TABLE_TIMESPAN_DAY,
    TABLE_SIZE, // uint64_t, UINT64_MAX: unknown
    TABLE_BPS,
    TABLE_INT, // int
    TABLE_INT8,
    TABLE_INT16,
    TABLE_INT32,
    TABLE_INT64, // int64_t
    TABLE_UINT,  // unsigned
    TABLE_UINT8,
    TABLE_UINT16,
    TABLE_UINT32,
    TABLE_UINT32_HEX,
    TABLE_UINT64, // uint64_t
    TABLE_UINT64_HEX,
    TABLE_PERCENT, // int
    TABLE_IFINDEX,
    TABLE_IN_ADDR, // const in_addr_union *
    TABLE_IN6_ADDR,
    TABLE_ID128, // cv_id128_t
    TABLE_UUID,
    TABLE_UID, // uid_t
    TABLE_GID,
    TABLE_PID,    // pid_t
    TABLE_SIGNAL, // int
    TABLE_MODE,   // mode_t
    TABLE_MODE_INODE_TYPE,
    TABLE_DEVNUM, // dev_t
    _TABLE_DATA_TYPE_MAX,

    // For table_add_many() only: these change the cell before them.
    TABLE_SET_MINIMUM_WIDTH, // size_t
    TABLE_SET_MAXIMUM_WIDTH,
    TABLE_SET_WEIGHT, // unsigned
    TABLE_SET_ALIGN_PERCENT,
    TABLE_SET_ELLIPSIZE_PERCENT,
    TABLE_SET_COLOR, // const char *
    TABLE_SET_RGAP_COLOR,
    TABLE_SET_BOTH_COLORS,
    TABLE_SET_URL,
    TABLE_SET_UPPERCASE, // int
};
static_assert(_TABLE_DATA_TYPE_MAX == 46 && TABLE_SET_UPPERCASE == 56);

// What stands for a missing value.
enum TableErsatz : int {
    TABLE_ERSATZ_EMPTY,
    TABLE_ERSATZ_DASH,
    TABLE_ERSATZ_UNSET,
    TABLE_ERSATZ_NA,
    _TABLE_ERSATZ_MAX,
};

CV_API_BEGIN
// New tables; NULL when memory is short. Headers fill the first row, and a vertical table has a key and a
// value in each one.
Table *table_new_internal(const char *first_header, ...) __attribute__((sentinel));
Table *table_new_raw(size_t n_columns);
Table *table_new_vertical(void);
Table *table_unref(Table *t);
void table_unrefp(Table **t);

// Append cells. An attribute that is all ones comes from the cell above, in the first row it is the default.
int table_add_cell_full(Table *t, TableCell **ret_cell, TableDataType type, const void *data,
                        size_t minimum_width, size_t maximum_width, unsigned weight, unsigned align_percent,
                        unsigned ellipsize_percent);
int table_add_cell_stringf_full(Table *t, TableCell **ret_cell, TableDataType type, const char *format, ...)
    __attribute__((format(printf, 4, 5)));
int table_add_many_internal(Table *t, int first_type, ...);
int table_fill_empty(Table *t, size_t column); // at least one cell, until the column is the next one
int table_dup_cell(Table *t, TableCell *cell);

// Change one cell. Colours aren't copied.
int table_set_minimum_width(Table *t, TableCell *cell, size_t minimum_width);
int table_set_maximum_width(Table *t, TableCell *cell, size_t maximum_width);
int table_set_weight(Table *t, TableCell *cell, unsigned weight); // its share of spare and missing room
int table_set_align_percent(Table *t, TableCell *cell, unsigned percent);     // 0: left, 100: right
int table_set_ellipsize_percent(Table *t, TableCell *cell, unsigned percent); // where a long text is cut
int table_set_color(Table *t, TableCell *cell, const char *color);
int table_set_rgap_color(Table *t, TableCell *cell, const char *color); // of the gap to the right
int table_set_url(Table *t, TableCell *cell, const char *url);
int table_set_uppercase(Table *t, TableCell *cell, bool uppercase); // 1: changed, 0: it was so already
int table_update(Table *t, TableCell *cell, TableDataType type, const void *data);

void table_set_header(Table *t, bool shown);
void table_set_width(Table *t, size_t width); // 0: what the cells want, SIZE_MAX: what the terminal has
void table_set_cell_height_max(Table *t, size_t n_lines);
void table_set_ersatz_string(Table *t, TableErsatz ersatz);

// Lists of columns, ended by SIZE_MAX. Display and sort lists grow with each call.
int table_set_display_internal(Table *t, size_t first_column, ...);
int table_hide_column_from_display_internal(Table *t, size_t first_column, ...);
int table_set_sort_internal(Table *t, size_t first_column, ...);
int table_set_reverse(Table *t, size_t column, bool descending);

size_t table_get_rows(const Table *t); // with the headers
size_t table_get_columns(const Table *t);
size_t table_get_current_column(const Table *t); // of the next cell
TableCell *table_get_cell(const Table *t, size_t row, size_t column);
const void *table_get(const Table *t, TableCell *cell);
const void *table_get_at(const Table *t, size_t row, size_t column);
CV_API_END

using OwnedTable = Owned<Table, table_unref>;

template <typename... Headers> [[nodiscard]] OwnedTable table_new(const char *first, Headers... more) {
    return OwnedTable(table_new_internal(first, more..., nullptr));
}

inline int table_add_cell(Table *t, TableCell **ret_cell, TableDataType type, const void *data) {
    return table_add_cell_full(t, ret_cell, type, data, SIZE_MAX, SIZE_MAX, UINT32_MAX, UINT32_MAX,
                               UINT32_MAX);
}

#define table_add_cell_stringf(t, ret_cell, ...)                                                             \
    table_add_cell_stringf_full(t, ret_cell, TABLE_STRING, __VA_ARGS__)
#define table_add_many(t, ...) table_add_many_internal(t, __VA_ARGS__, _TABLE_DATA_TYPE_MAX)

template <typename... Columns> int table_set_display(Table *t, Columns... columns) {
    return table_set_display_internal(t, static_cast<size_t>(columns)..., SIZE_MAX);
}
template <typename... Columns> int table_hide_column_from_display(Table *t, Columns... columns) {
    return table_hide_column_from_display_internal(t, static_cast<size_t>(columns)..., SIZE_MAX);
}
template <typename... Columns> int table_set_sort(Table *t, Columns... columns) {
    return table_set_sort_internal(t, static_cast<size_t>(columns)..., SIZE_MAX);
}
