/*
 * Keeps the contents of a table as one flat array of pointers to reference-counted cells, row
 * after row, so a place is row times columns plus column. Each new cell goes through
 * table_add_cell_full() or table_dup_cell(); the former takes most of the layout from the cell one
 * row up and shares that cell if the new one would be equal. As a cell may therefore stand in
 * several places, the setters first call own_cell(), which splits off a private copy. Callers hold
 * a TableCell, which is an encoded index and no address, so it outlives both growth of the array
 * and replacement of the cell. Table settings and column lists are only recorded here.
 */
#include "shared/tools/table.h"

#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "shared/tools/table-record.h"

#include <new>

// ---- Cells ----

static size_t size_of_value(TableDataType type, const void *value) {
    // The closing zero byte of a text counts, so "boot" takes 5 bytes. A list counts as one
    // pointer, whatever its length.
    return holds_text(type)   ? strlen(static_cast<const char *>(value)) + 1
           : holds_list(type) ? sizeof(strv)
                              : value_kind(type).size;
}

// Copies the value into the same block as the cell, right behind it; a list is copied deeply and
// only its pointer goes there. A null value turns into TABLE_EMPTY, except for list types, which
// keep their type and store a null pointer. Returns null when memory is short.
static TableData *new_cell(TableDataType type, const void *value, const CellLayout &layout) {
    check(type >= 0 && type < _TABLE_DATA_TYPE_MAX);
    check(layout.align_percent <= 100 && layout.ellipsize_percent <= 100);
    if (!value && !holds_list(type))
        type = TABLE_EMPTY;

    // Holds the copied list until the block exists, so a failing malloc() below frees it on
    // return.
    OwnedStrings list;
    if (value && holds_list(type)) {
        list = strv_copy(static_cast<strv_view>(value));
        if (!list)
            return nullptr;
    }
    const size_t size = size_of_value(type, value);
    void *block = malloc(sizeof(TableData) + size);
    if (!block)
        return nullptr;
    TableData *d = new (block) TableData{.type = type, .layout = layout};
    if (holds_list(type)) {
        // From here the cell owns the list, and drop_cell() has to free it.
        const strv owned = list.release();
        memcpy(d->value, &owned, size);
    } else
        memcpy_safe(d->value, value, size);
    return d;
}

// Gives up the reference of one place and frees the cell with the last one.
static void drop_cell(TableData *d) {
    if (--d->n_ref > 0)
        return;
    // The value is raw bytes to the cell, so the list behind the stored pointer has to be freed by
    // hand, before the cell that holds the pointer.
    if (holds_list(d->type))
        strv_free(const_cast<strv>(list_of(d)));
    destroy_object(d);
}

// Each cell owns its URL, so that is duplicated and can fail; colours are plain pointers that both
// cells may hold.
static int copy_looks(TableData *to, const TableData *from) {
    if (from->url)
        to->url = TRY_NEW(copy_text(from->url.get()));
    to->color = from->color;
    to->rgap_color = from->rgap_color;
    return 0;
}

// Lists are never equal: each cell has a copy of its own.
static bool cell_equals(const TableData *d, TableDataType type, const void *value, const CellLayout &layout) {
    // The new cell has no colour or URL yet, so an existing one with any of them can't stand in
    // for it. The type is compared first because both sizes are worked out for the same type, and
    // the sizes before the bytes so that memcmp() stays within the shorter text. An empty cell may
    // come with a null value, which memcmp() must not get.
    return d->type == type && d->layout == layout && !d->color && !d->rgap_color && !d->url &&
           !holds_list(type) && size_of_value(type, d->value) == size_of_value(type, value) &&
           (type == TABLE_EMPTY || memcmp(d->value, value, size_of_value(type, value)) == 0);
}

// A TableCell is the index plus one in the shape of a pointer: index 0 becomes 1, which keeps the
// first cell apart from null. It must never be dereferenced.
static size_t index_of(const TableCell *cell) {
    check(cell);
    return reinterpret_cast<uintptr_t>(cell) - 1;
}

static TableCell *cell_at(size_t index) { return reinterpret_cast<TableCell *>(index + 1); }

// Gives null for an index beyond the last cell, which callers turn into -ENXIO.
static TableData *find_cell(const Table *t, const TableCell *cell) {
    check(t);
    const size_t index = index_of(cell);
    return index < t->n_cells ? t->cells[index] : nullptr;
}

// Puts a cell with other contents at a place.
static int replace_cell(Table *t, TableCell *cell, TableDataType type, const void *value) {
    // The old cell must live until the new one is complete, because own_cell() passes a value that
    // lies inside it. If a step fails, the table still has the old cell.
    TableData *const old = find_cell(t, cell);
    if (!old)
        return -ENXIO;
    TableData *const replacement = TRY_NEW(new_cell(type, value, old->layout));
    const int r = copy_looks(replacement, old);
    if (r < 0) {
        drop_cell(replacement);
        return r;
    }
    t->cells[index_of(cell)] = replacement;
    // Other places that share the old cell keep it; only this place's reference goes away.
    drop_cell(old);
    return 0;
}

// The cell at a place, which from now on is at no other place.
static int own_cell(Table *t, TableCell *cell, TableData **ret) {
    const TableData *d = find_cell(t, cell);
    if (!d)
        return -ENXIO;
    // A list is passed as itself, since new_cell() expects the list and not the address of the
    // pointer stored in the cell.
    if (d->n_ref > 1)
        TRY(replace_cell(t, cell, d->type,
                         holds_list(d->type) ? static_cast<const void *>(list_of(d)) : d->value));
    *ret = find_cell(t, cell);
    return 0;
}

// ---- Tables ----

Table *table_new_raw(size_t n_columns) {
    // Rows and the current column are found by dividing by this number.
    check(n_columns > 0);
    return make_object(Table{.n_columns = n_columns});
}

// Walks the arguments twice, first to learn the number of columns and then to add the headers. For
// "unit", "memory" and the closing null, the count starts at 1 for "unit" and ends at 2.
Table *table_new_internal(const char *first_header, ...) {
    check(first_header);
    va_list headers;
    va_start(headers, first_header);
    size_t n_columns = 1;
    while (va_arg(headers, const char *))
        n_columns++;
    va_end(headers);

    OwnedTable t(table_new_raw(n_columns));
    if (!t)
        return nullptr;
    // The first walk used up the list, so it is started anew.
    va_start(headers, first_header);
    int r = 0;
    for (const char *header = first_header; header && r >= 0; header = va_arg(headers, const char *))
        r = table_add_cell(t.get(), nullptr, TABLE_HEADER, header);
    va_end(headers);
    return r < 0 ? nullptr : t.release();
}

// The two headers are the first row and are hidden, but still matter: layout_for() hands their
// alignment down, so later keys are set to the right and values to the left. The percentages are
// unsigned because change_cell() reads them as such.
Table *table_new_vertical(void) {
    OwnedTable t(table_new_raw(2));
    if (!t || table_add_many(t.get(), TABLE_HEADER, "key", TABLE_SET_ALIGN_PERCENT, 100u, TABLE_HEADER,
                             "value", TABLE_SET_ALIGN_PERCENT, 0u) < 0)
        return nullptr;
    t->header = false;
    t->vertical = true;
    return t.release();
}

Table *table_unref(Table *t) {
    if (!t)
        return nullptr;
    // A shared cell is met once for each of its places, which matches its count, so it is freed at
    // the last of them.
    for (size_t i = 0; i < t->n_cells; i++)
        drop_cell(t->cells[i]);
    for (size_t i = 0; i < t->n_json_fields; i++)
        free(t->json_fields[i]);
    free(t->cells);
    free(t->display.columns);
    free(t->sort.columns);
    free(t->reverse);
    free(t->json_fields);
    return destroy_object(t);
}

void table_unrefp(Table **t) { *t = table_unref(*t); }

// ---- Adding cells ----

static CellLayout layout_for(const Table *t, size_t minimum_width, size_t maximum_width, unsigned weight,
                             unsigned align_percent, unsigned ellipsize_percent) {
    // Stays at the defaults in the first row, where no cell lies above. With 3 columns and 4
    // cells, the next cell is in column 1 and cell 4 - 3 = 1 is the one above it.
    CellLayout layout;
    if (t->n_cells >= t->n_columns)
        layout = t->cells[t->n_cells - t->n_columns]->layout;
    // Maximum width and uppercase are set afresh for each cell, whatever the one above has. The
    // other attributes change only if the argument isn't all ones.
    layout.maximum_width = maximum_width;
    layout.uppercase = false;
    if (minimum_width != SIZE_MAX)
        layout.minimum_width = minimum_width;
    if (weight != UINT32_MAX)
        layout.weight = weight;
    if (align_percent != UINT32_MAX)
        layout.align_percent = align_percent;
    if (ellipsize_percent != UINT32_MAX)
        layout.ellipsize_percent = ellipsize_percent;
    return layout;
}

int table_add_cell_full(Table *t, TableCell **ret_cell, TableDataType type, const void *data,
                        size_t minimum_width, size_t maximum_width, unsigned weight, unsigned align_percent,
                        unsigned ellipsize_percent) {
    check(t);
    check(type >= 0 && type < _TABLE_DATA_TYPE_MAX);
    // Here a missing list becomes an empty cell too, unlike in new_cell().
    if (!data)
        type = TABLE_EMPTY;
    CellLayout layout = layout_for(t, minimum_width, maximum_width, weight, align_percent, ellipsize_percent);
    layout.uppercase = type == TABLE_HEADER;

    // Room is made before any reference is taken, so a failure leaves the table as it was. The
    // first call reserves the whole first row.
    TRY_NEW(greedy_realloc(t->cells, t->n_cells < t->n_columns ? t->n_columns : t->n_cells + 1));
    TableData *above = t->n_cells >= t->n_columns ? t->cells[t->n_cells - t->n_columns] : nullptr;
    // Ten rows in succession with the same text and layout in one column thus share one cell with
    // ten references.
    if (above && cell_equals(above, type, data, layout))
        above->n_ref++;
    else
        above = TRY_NEW(new_cell(type, data, layout));
    t->cells[t->n_cells++] = above;
    if (ret_cell)
        *ret_cell = cell_at(t->n_cells - 1);
    return 0;
}

int table_add_cell_stringf_full(Table *t, TableCell **ret_cell, TableDataType type, const char *format, ...) {
    check(holds_text(type));
    // Needed only during the call, as the cell gets its own copy of the text.
    const OwnedString text = TRY_NEW(FORMATTED_ARGUMENTS(format));
    return table_add_cell(t, ret_cell, type, text.get());
}

// Changes the last cell as one of the types beyond _TABLE_DATA_TYPE_MAX asks for.
static int change_cell(Table *t, TableCell *cell, int change, Arguments &arguments) {
    // Each case takes exactly one argument, of the type noted in the header; reading another type
    // would put all later arguments out of step.
    switch (change) {
    case TABLE_SET_MINIMUM_WIDTH:
        return table_set_minimum_width(t, cell, va_arg(arguments.list, size_t));
    case TABLE_SET_MAXIMUM_WIDTH:
        return table_set_maximum_width(t, cell, va_arg(arguments.list, size_t));
    case TABLE_SET_WEIGHT:
        return table_set_weight(t, cell, va_arg(arguments.list, unsigned));
    case TABLE_SET_ALIGN_PERCENT:
        return table_set_align_percent(t, cell, va_arg(arguments.list, unsigned));
    case TABLE_SET_ELLIPSIZE_PERCENT:
        return table_set_ellipsize_percent(t, cell, va_arg(arguments.list, unsigned));
    case TABLE_SET_COLOR:
        return table_set_color(t, cell, va_arg(arguments.list, const char *));
    case TABLE_SET_RGAP_COLOR:
        return table_set_rgap_color(t, cell, va_arg(arguments.list, const char *));
    case TABLE_SET_BOTH_COLORS: {
        // Read once and used for both, since the caller passes a single colour.
        const char *color = va_arg(arguments.list, const char *);
        TRY(table_set_color(t, cell, color));
        return table_set_rgap_color(t, cell, color);
    }
    case TABLE_SET_URL:
        return table_set_url(t, cell, va_arg(arguments.list, const char *));
    case TABLE_SET_UPPERCASE:
        // A bool reaches a variadic function as an int.
        return table_set_uppercase(t, cell, va_arg(arguments.list, int) != 0);
    }
    check_not_reached();
}

int table_add_many_internal(Table *t, int first_type, ...) {
    check(t);
    // The first entry has to be a cell, so that `last` is set before a change refers to it.
    check(first_type >= 0 && first_type < _TABLE_DATA_TYPE_MAX);
    Arguments arguments;
    va_start(arguments.list, first_type);
    // TRY() can leave the loop early, and the list must be ended then as well.
    const OnExit end([&] { va_end(arguments.list); });

    TableCell *last = nullptr;
    // The macro table_add_many() appends _TABLE_DATA_TYPE_MAX as the end mark. Cells added before
    // a failure stay in the table.
    for (int type = first_type; type != _TABLE_DATA_TYPE_MAX; type = va_arg(arguments.list, int)) {
        if (type > _TABLE_DATA_TYPE_MAX) {
            TRY(change_cell(t, last, type, arguments));
            continue;
        }
        check(type >= 0);
        // Lives for one turn of the loop, which is enough because the cell copies the value.
        ValueStorage storage;
        const auto real_type = static_cast<TableDataType>(type);
        TRY(table_add_cell(t, &last, real_type, value_kind(real_type).take(arguments, storage)));
    }
    return 0;
}

int table_fill_empty(Table *t, size_t column) {
    check(t);
    // The current column is a remainder and never reaches such a number, so the loop below would
    // not end.
    if (column >= t->n_columns)
        return -EINVAL;
    // Adds before it tests. With 3 columns and 4 cells, column 0 takes two empty cells, and column
    // 1, already the next one, takes a full round of three.
    do
        TRY(table_add_cell(t, nullptr, TABLE_EMPTY, nullptr));
    while (table_get_current_column(t) != column);
    return 0;
}

int table_dup_cell(Table *t, TableCell *cell) {
    TableData *d = find_cell(t, cell);
    if (!d)
        return -ENXIO;
    // The copy shares everything with the original, colours and URL included, until a setter
    // splits them. The reference is counted only once the append has worked.
    TRY_NEW(greedy_append(t->cells, t->n_cells, d));
    d->n_ref++;
    return 0;
}

// ---- Changing cells ----

int table_set_minimum_width(Table *t, TableCell *cell, size_t minimum_width) {
    TableData *d;
    TRY(own_cell(t, cell, &d));
    // All ones bring back the default here, not the value of the cell above as when adding. Cells
    // added later right below start from the new value, those already there keep theirs.
    d->layout.minimum_width = minimum_width == SIZE_MAX ? CellLayout{}.minimum_width : minimum_width;
    return 0;
}

int table_set_maximum_width(Table *t, TableCell *cell, size_t maximum_width) {
    TableData *d;
    TRY(own_cell(t, cell, &d));
    d->layout.maximum_width = maximum_width;
    return 0;
}

int table_set_weight(Table *t, TableCell *cell, unsigned weight) {
    TableData *d;
    TRY(own_cell(t, cell, &d));
    d->layout.weight = weight == UINT32_MAX ? CellLayout{}.weight : weight;
    return 0;
}

int table_set_align_percent(Table *t, TableCell *cell, unsigned percent) {
    // A reset is let through as well; any other value above 100 would break the rule that
    // new_cell() checks.
    check(percent <= 100 || percent == UINT32_MAX);
    TableData *d;
    TRY(own_cell(t, cell, &d));
    d->layout.align_percent = percent == UINT32_MAX ? CellLayout{}.align_percent : percent;
    return 0;
}

int table_set_ellipsize_percent(Table *t, TableCell *cell, unsigned percent) {
    check(percent <= 100 || percent == UINT32_MAX);
    TableData *d;
    TRY(own_cell(t, cell, &d));
    d->layout.ellipsize_percent = percent == UINT32_MAX ? CellLayout{}.ellipsize_percent : percent;
    return 0;
}

// An empty colour is stored as none, so it doesn't keep cell_equals() from sharing the cell.
static const char *empty_to_null(const char *text) { return is_empty(text) ? nullptr : text; }

int table_set_color(Table *t, TableCell *cell, const char *color) {
    TableData *d;
    TRY(own_cell(t, cell, &d));
    // Only the pointer is kept, so the text must stay valid as long as a cell refers to it.
    d->color = empty_to_null(color);
    return 0;
}

int table_set_rgap_color(Table *t, TableCell *cell, const char *color) {
    TableData *d;
    TRY(own_cell(t, cell, &d));
    d->rgap_color = empty_to_null(color);
    return 0;
}

int table_set_url(Table *t, TableCell *cell, const char *url) {
    // Copied before the cell is touched, so a lack of memory leaves the old URL in place. A null
    // URL removes it.
    OwnedString copy;
    if (url)
        copy = TRY_NEW(copy_text(url));
    TableData *d;
    TRY(own_cell(t, cell, &d));
    d->url = static_cast<OwnedString &&>(copy);
    return 0;
}

int table_set_uppercase(Table *t, TableCell *cell, bool uppercase) {
    TableData *d;
    TRY(own_cell(t, cell, &d));
    // The cell has been split from its sharers by now, even if the flag turns out to be the same.
    if (d->layout.uppercase == uppercase)
        return 0;
    d->layout.uppercase = uppercase;
    return 1;
}

int table_update(Table *t, TableCell *cell, TableDataType type, const void *data) {
    // Layout, colours and URL carry over from the old cell, and the TableCell stays valid, but
    // pointers from table_get() may not.
    return replace_cell(t, cell, type, data);
}

// ---- Settings of the table ----

void table_set_header(Table *t, bool shown) {
    check(t);
    t->header = shown;
}

void table_set_width(Table *t, size_t width) {
    check(t);
    t->width = width;
}

void table_set_cell_height_max(Table *t, size_t n_lines) {
    check(t);
    check(n_lines >= 1);
    t->cell_height_max = n_lines;
}

void table_set_ersatz_string(Table *t, TableErsatz ersatz) {
    check(t);
    check(ersatz >= 0 && ersatz < _TABLE_ERSATZ_MAX);
    t->ersatz = ersatz;
}

// Calls the function for each column of a list that ends with SIZE_MAX.
template <typename Action> static int each_column(const Table *t, size_t first, va_list more, Action action) {
    // The end mark is read as size_t, so each argument must have that width; the templates in the
    // header cast for this reason. Afterwards the caller can only end its list, not read on.
    for (size_t column = first; column != SIZE_MAX; column = va_arg(more, size_t)) {
        check(column < t->n_columns);
        TRY(action(column));
    }
    return 0;
}

static int append_column(ColumnList &list, size_t column) {
    // A column named twice is listed twice, and columns appended before a failure remain.
    return greedy_append(list.columns, list.count, column) ? 0 : -ENOMEM;
}

int table_set_display_internal(Table *t, size_t first_column, ...) {
    check(t);
    va_list more;
    va_start(more, first_column);
    const int r =
        each_column(t, first_column, more, [&](size_t column) { return append_column(t->display, column); });
    va_end(more);
    return r;
}

int table_set_sort_internal(Table *t, size_t first_column, ...) {
    check(t);
    va_list more;
    va_start(more, first_column);
    const int r =
        each_column(t, first_column, more, [&](size_t column) { return append_column(t->sort, column); });
    va_end(more);
    return r;
}

// Closes the gaps in place and removes each occurrence: hiding 1 in 0, 1, 2, 1 leaves 0, 2.
static void hide_column(ColumnList &list, size_t hidden) {
    size_t n_kept = 0;
    for (size_t i = 0; i < list.count; i++)
        if (list.columns[i] != hidden)
            list.columns[n_kept++] = list.columns[i];
    list.count = n_kept;
}

int table_hide_column_from_display_internal(Table *t, size_t first_column, ...) {
    check(t);
    // Without a list there is nothing to remove from, so one with all columns is made first: 0, 1,
    // 2 for three. The array stays when its last column is hidden, so a later call doesn't bring
    // the columns back.
    if (!t->display.columns) {
        t->display.columns = TRY_NEW(allocate<size_t>(t->n_columns));
        while (t->display.count < t->n_columns) {
            t->display.columns[t->display.count] = t->display.count;
            t->display.count++;
        }
    }
    va_list more;
    va_start(more, first_column);
    const int r =
        each_column(t, first_column, more, [&](size_t column) { return hide_column(t->display, column), 0; });
    va_end(more);
    return r;
}

int table_set_reverse(Table *t, size_t column, bool descending) {
    check(t);
    check(column < t->n_columns);
    if (!t->reverse) {
        // No array means that every column is ascending, so there is nothing to note.
        if (!descending)
            return 0;
        t->reverse = TRY_NEW(allocate_zeroed<bool>(t->n_columns));
    }
    t->reverse[column] = descending;
    return 0;
}

// ---- Looking at tables ----

size_t table_get_rows(const Table *t) { return t ? t->n_cells / t->n_columns : 0; }
size_t table_get_columns(const Table *t) { return t ? t->n_columns : 0; }
// With 3 columns and 7 cells this is 1, while table_get_rows() says 2, as an unfinished row isn't
// counted.
size_t table_get_current_column(const Table *t) { return t ? t->n_cells % t->n_columns : 0; }

TableCell *table_get_cell(const Table *t, size_t row, size_t column) {
    check(t);
    size_t index;
    // The column is checked by itself because column 3 of 3 would otherwise land in the next row.
    // A huge row could wrap around to a valid index, hence the checked arithmetic. Places in an
    // unfinished row that have no cell yet give null.
    if (column >= t->n_columns || !multiply_fits(row, t->n_columns, &index) ||
        !add_fits(index, column, &index) || index >= t->n_cells)
        return nullptr;
    return cell_at(index);
}

const void *table_get(const Table *t, TableCell *cell) {
    // The result points into the cell and must not be used once that cell is freed. For a list it
    // is the address of the stored pointer, not the list.
    const TableData *d = find_cell(t, cell);
    return d ? d->value : nullptr;
}

const void *table_get_at(const Table *t, size_t row, size_t column) {
    TableCell *cell = table_get_cell(t, row, column);
    return cell ? table_get(t, cell) : nullptr;
}
