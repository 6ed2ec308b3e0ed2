/*
 * Makes the text and picks the color of a cell, and puts rows in order. table_data_format() hands
 * out stored text where it can and otherwise keeps what it made in the cell, so the pointer it
 * returns is good until the cell is formatted differently or goes away. Measuring and printing
 * both rely on that. Rows are sorted as offsets of their first cells, and the cells themselves
 * stay where they are.
 */
#include "shared/tools/table-output.h"

#include "basic/terminal/terminal-output.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-builder.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "shared/tools/table-record.h"

// ---- The text of a cell ----

static const char *ersatz_text(const Table *t) {
    static constexpr const char *texts[_TABLE_ERSATZ_MAX] = {"", "-", "(unset)", "n/a"};
    return texts[t->ersatz];
}

// The texts with blanks between them, as many on each line as the width allows.
static OwnedString wrap(strv_view texts, size_t columns) {
    TextBuilder result;
    size_t used = 0;
    for (strv_view text = texts; *text; text++) {
        const size_t width = utf8_console_width(*text);
        // The width if this text joins the line, with its blank: for 10 columns, 5 and then 4 make
        // 5 + 4 + 1 = 10 and fit, while one more text starts a new line.
        size_t together = SIZE_MAX;
        if (add_fits(used, width, &together) && !add_fits<size_t>(together, 1, &together))
            together = SIZE_MAX;
        const bool begins = text == texts, fits = !begins && together <= columns;
        if (result.add(begins ? "" : fits ? " " : "\n") < 0 || result.add(*text) < 0)
            return nullptr;
        // A text wider than the column gets a line of its own, which is cut when it is printed.
        used = fits ? together : width;
    }
    return OwnedString(result.release());
}

static OwnedString make_text(const TableData *d, bool uppercase) {
    if (d->type == TABLE_STRV)
        return strv_join(list_of(d), "\n");
    const char *text = d->value;
    OwnedString name;
    // If no file name can be taken from the path, the whole path is shown.
    if (d->type == TABLE_PATH_BASENAME && path_extract_filename(text, Out(name)) >= 0)
        text = name.get();
    OwnedString result = strjoin(text, d->type == TABLE_FIELD ? ":" : "");
    if (result && uppercase)
        ascii_strupper(result.get());
    return result;
}

static const char *keep_text(TableData *d, OwnedString text) {
    // This frees the text handed out before. Without memory the new one is null, and so is the
    // result.
    d->formatted = static_cast<OwnedString &&>(text);
    return d->formatted.get();
}

const char *table_data_format(Table *t, TableData *d, bool avoid_uppercasing, size_t column_width,
                              bool *have_soft) {
    check(t && d);
    const bool uppercase = d->layout.uppercase && !avoid_uppercasing;
    const bool wrapped = d->type == TABLE_STRV_WRAPPED;
    if (holds_list(d->type) && strv_is_empty(list_of(d)))
        return ersatz_text(t);
    // Set before the kept text is looked at, so that a cell formatted earlier reports it too.
    if (wrapped && have_soft)
        *have_soft = true;
    // The width matters to wrapped lists and the case to texts; other values keep their first
    // text. A relative time is therefore printed with the same words that were measured.
    if (d->formatted && (!wrapped || d->formatted_for_width == column_width) &&
        (!holds_text(d->type) || d->formatted_uppercase == uppercase))
        return d->formatted.get();

    // Some of the ways out below return a text that the cell doesn't keep, so the old one must not
    // stay behind.
    d->formatted.reset();
    d->formatted_for_width = column_width;
    d->formatted_uppercase = uppercase;
    if (wrapped)
        return keep_text(d, wrap(list_of(d), column_width));
    if (holds_text(d->type) || holds_list(d->type)) {
        const bool as_it_is = !uppercase && d->type != TABLE_FIELD && d->type != TABLE_PATH_BASENAME;
        return as_it_is && !holds_list(d->type) ? d->value : keep_text(d, make_text(d, uppercase));
    }
    const ValueKind &kind = value_kind(d->type);
    char buffer[CELL_TEXT_MAX];
    const char *text = kind.text ? kind.text(d->value, buffer) : nullptr;
    if (!text)
        return ersatz_text(t);
    // The buffer ends with this call, so text in it is copied. Other results are constants, such
    // as those of yes_no().
    return text == buffer ? keep_text(d, copy_text(text)) : text;
}

const char *table_data_color(TableData *d) {
    check(d);
    if (d->color)
        return d->color;
    if (d->type == TABLE_EMPTY || (holds_list(d->type) && strv_is_empty(list_of(d))))
        return ansi_grey();
    if (d->type == TABLE_FIELD)
        return ANSI_BRIGHT_BLUE;
    return d->type == TABLE_HEADER ? ansi_underline() : nullptr;
}

// ---- The order of rows ----

int table_data_compare(const size_t *a, const size_t *b, Table *t) {
    check(a && b && t);
    // With 3 columns, offsets 0 to 2 lie in the header row, and the first data row begins at 3.
    const int by_position = *a < *b ? -1 : *a > *b;
    if (*a < t->n_columns || *b < t->n_columns) // the headers stay above
        return by_position;
    for (size_t i = 0; i < t->sort.count; i++) {
        const size_t column = t->sort.columns[i];
        const TableData *left = t->cells[*a + column], *right = t->cells[*b + column];
        // Values of different types have no common order, so such rows go by position, as do types
        // without an order.
        const auto order = left->type == right->type ? value_kind(left->type).order : nullptr;
        const int r = order ? order(left->value, right->value) : by_position;
        if (r != 0)
            return t->reverse && t->reverse[column] ? -r : r;
    }
    // qsort_r() promises nothing about equal elements; the position keeps such rows in the order
    // of their addition.
    return by_position;
}

int table_sorted_rows(Table *t, OwnedBlock<size_t> *ret) {
    check(t->n_cells > 0 && t->n_cells % t->n_columns == 0);
    const size_t n = table_get_rows(t);
    OwnedBlock<size_t> rows = TRY_NEW(OwnedBlock<size_t>(allocate<size_t>(n)));
    for (size_t i = 0; i < n; i++)
        rows[i] = i * t->n_columns;
    if (t->sort.count)
        qsort_r(
            rows.get(), n, sizeof(size_t),
            [](const void *a, const void *b, void *table) {
                return table_data_compare(static_cast<const size_t *>(a), static_cast<const size_t *>(b),
                                          static_cast<Table *>(table));
            },
            t);
    *ret = static_cast<OwnedBlock<size_t> &&>(rows);
    return 0;
}
