#pragma once
// What a table and its cells hold, for the sources that build, show and convert them.
#include "shared/tools/table.h"

#include <stdarg.h>

struct JsonVariant;

struct CellLayout {
    size_t minimum_width = 1;
    size_t maximum_width = SIZE_MAX;
    unsigned weight = 100;
    unsigned ellipsize_percent = 100;
    unsigned align_percent = 0;
    bool uppercase = false;

    bool operator==(const CellLayout &) const = default;
};

// Equal cells below each other are one.
struct TableData {
    uint32_t n_ref = 1;
    TableDataType type = TABLE_EMPTY;
    CellLayout layout;
    const char *color = nullptr, *rgap_color = nullptr;
    OwnedString url;

    // The text as it was shown last, and what it was made for.
    OwnedString formatted;
    size_t formatted_for_width = 0;
    bool formatted_uppercase = false;

    alignas(8) char value[]; // a text, the pointer to a list, or a plain value
};

struct ColumnList {
    size_t *columns = nullptr;
    size_t count = 0;
};

struct Table {
    size_t n_columns = 0, n_cells = 0;
    TableData **cells = nullptr; // row by row
    bool header = true, vertical = false;
    TableErsatz ersatz = TABLE_ERSATZ_EMPTY;
    size_t width = SIZE_MAX, cell_height_max = SIZE_MAX;
    ColumnList display, sort;     // unset: all columns, and rows as they were added
    bool *reverse = nullptr;      // for each column
    char **json_fields = nullptr; // in place of the headers; entries may be NULL
    size_t n_json_fields = 0;
};

// The arguments of a variadic function, which several functions take from in turn.
struct Arguments {
    va_list list;
};
union ValueStorage {
    char bytes[16];
    uint64_t alignment;
};
constexpr size_t CELL_TEXT_MAX = 128;

// How the values of a type are taken, kept, shown, ordered and converted.
struct ValueKind {
    TableDataType type;
    size_t size; // 0 for texts and lists, which bring their own
    // The value that table_add_many() was given, as table_add_cell() takes it.
    const void *(*take)(Arguments &arguments, ValueStorage &storage);
    // A constant, or what was written to the buffer; NULL: there is nothing to show.
    const char *(*text)(const void *value, char (&buffer)[CELL_TEXT_MAX]);
    int (*order)(const void *a, const void *b); // without it rows stay in the order of their addition
    int (*json)(const void *value, JsonVariant **ret);
};
const ValueKind &value_kind(TableDataType type);

constexpr bool holds_list(TableDataType type) { return type == TABLE_STRV || type == TABLE_STRV_WRAPPED; }
constexpr bool holds_text(TableDataType type) {
    return (type >= TABLE_STRING && type <= TABLE_FIELD) || type == TABLE_PATH || type == TABLE_PATH_BASENAME;
}
template <typename T> const T &value_as(const void *value) { return *static_cast<const T *>(value); }
inline const char *const *list_of(const TableData *d) { return value_as<const char *const *>(d->value); }

inline size_t n_displayed(const Table *t) { return t->display.columns ? t->display.count : t->n_columns; }
inline size_t displayed_column(const Table *t, size_t j) {
    return t->display.columns ? t->display.columns[j] : j;
}

// Where the rows begin, the header first, in the order in which they are shown.
int table_sorted_rows(Table *t, OwnedBlock<size_t> *ret);
