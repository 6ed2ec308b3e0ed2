/*
 * Turns a table into a JSON value and writes it to a stream, or hands over to the text output when
 * the flags ask for that. A vertical table becomes one object, named by its first column; another
 * table becomes an array of objects that share the names made from the header row. Each value is
 * converted by its type, not from its text. Lists that are still being filled own what they hold,
 * so an early return through TRY releases it.
 */
#include "shared/tools/table-output.h"

#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/tools/table-record.h"

namespace {

// The keys and values of an object, or the elements of an array, while they are gathered.
struct JsonList {
    JsonVariant **values = nullptr;
    size_t n = 0;

    JsonList() = default;
    JsonList(const JsonList &) = delete;
    ~JsonList() { json_variant_unref_many(values, n); }
    // Takes the value over.
    int add(OwnedJson value) {
        // Until the append has succeeded the argument still owns the value, so it is released when
        // there is no memory.
        TRY_NEW(greedy_append(values, n, value.get()));
        (void) value.release();
        return 0;
    }
};

} // namespace

int table_data_to_json(TableData *d, JsonVariant **ret) {
    check(d && ret);
    // value_kind() indexes its array without a test, so the range is checked here.
    if (d->type < 0 || d->type >= _TABLE_DATA_TYPE_MAX)
        return -EINVAL;
    return value_kind(d->type).json(d->value, ret);
}

int table_make_json_field_name(Table *t, TableData *d, char **ret) {
    check(t && d && ret);
    // Headers and fields give their stored text, which keeps the colon that table_data_format()
    // adds to a field out of the name. Other cells are formatted without uppercasing or a width
    // limit.
    const bool names_itself = d->type == TABLE_HEADER || d->type == TABLE_FIELD;
    const char *text = TRY_NEW(names_itself ? static_cast<const char *>(d->value)
                                            : table_data_format(t, d, true, SIZE_MAX, nullptr));
    // The text belongs to the cell, so blanks are replaced in a copy: "Main PID" becomes
    // "Main_PID".
    OwnedString name = TRY_NEW(copy_text(text));
    for (char *c = name.get(); *c; c++)
        if (strchr(WHITESPACE "\v\f", *c))
            *c = '_';
    *ret = name.release();
    return 0;
}

// The name of a column or, in a vertical table, of a row: the one that was set, else what its cell says.
static int field_name(Table *t, size_t index, TableData *d, OwnedJson *ret) {
    if (index < t->n_json_fields && t->json_fields[index])
        return json_variant_new_string(Out(*ret), t->json_fields[index]);
    OwnedString name;
    TRY(table_make_json_field_name(t, d, Out(name)));
    return json_variant_new_string(Out(*ret), name.get());
}

static int add_cell(JsonList &members, TableData *d) {
    OwnedJson value;
    TRY(table_data_to_json(d, Out(value)));
    return members.add(static_cast<OwnedJson &&>(value));
}

static int table_to_json_vertical(Table *t, JsonVariant **ret) {
    if (t->n_columns != 2)
        return -EINVAL;
    JsonList members;
    for (size_t row = 1; row < table_get_rows(t); row++) {
        OwnedJson name;
        // Set names are counted without the header, so row 1 has index 0.
        TRY(field_name(t, row - 1, t->cells[row * 2], &name));
        TRY(members.add(static_cast<OwnedJson &&>(name)));
        TRY(add_cell(members, t->cells[row * 2 + 1]));
    }
    return json_variant_new_object(ret, members.values, members.n);
}

static int table_to_json_regular(Table *t, JsonVariant **ret) {
    OwnedBlock<size_t> rows;
    TRY(table_sorted_rows(t, &rows));
    const size_t n = n_displayed(t);
    check(n > 0);
    JsonList names, objects;
    for (size_t j = 0; j < n; j++) {
        const size_t column = displayed_column(t, j);
        OwnedJson name;
        // The index is the column's place in the table, not on display, so a set name stays with
        // its column when others are hidden or moved.
        TRY(field_name(t, column, t->cells[column], &name));
        TRY(names.add(static_cast<OwnedJson &&>(name)));
    }
    for (size_t i = 1; i < table_get_rows(t); i++) {
        JsonList members;
        for (size_t j = 0; j < n; j++) {
            // The member list drops its references when it goes, so each object takes one more of
            // the shared name.
            TRY(members.add(OwnedJson(json_variant_ref(names.values[j]))));
            TRY(add_cell(members, t->cells[rows[i] + displayed_column(t, j)]));
        }
        OwnedJson object;
        TRY(json_variant_new_object(Out(object), members.values, members.n));
        TRY(objects.add(static_cast<OwnedJson &&>(object)));
    }
    return json_variant_new_array(ret, objects.values, objects.n);
}

int table_to_json(Table *t, JsonVariant **ret) {
    check(t && ret);
    check(t->n_cells > 0 && t->n_cells % t->n_columns == 0);
    return t->vertical ? table_to_json_vertical(t, ret) : table_to_json_regular(t, ret);
}

int table_print_json(Table *t, FILE *f, JsonFormatFlags flags) {
    check(t);
    if (flags & JSON_FORMAT_OFF)
        return table_print(t, f);
    OwnedJson json;
    TRY(table_to_json(t, Out(json)));
    if (!f)
        f = stdout;
    TRY(json_variant_dump(json.get(), flags, f, nullptr));
    return fflush_and_check(f);
}

int table_print_with_pager(Table *t, JsonFormatFlags json_format_flags, PagerFlags pager_flags,
                           bool show_header) {
    check(t);
    if (json_format_flags & (JSON_FORMAT_OFF | JSON_FORMAT_PRETTY | JSON_FORMAT_PRETTY_AUTO))
        pager_open(pager_flags);
    const bool had_header = t->header;
    // The flag is changed for one print and put back before the result is looked at, so a failure
    // leaves the table as it was.
    t->header = show_header;
    const int r = table_print_json(t, stdout, json_format_flags);
    t->header = had_header;
    return r < 0 ? log_error_errno(r, "Failed to print table: %m") : 0;
}

int table_set_json_field_name(Table *t, size_t index, const char *name) {
    check(t);
    if (!name) {
        if (index >= t->n_json_fields)
            return 0;
        free(t->json_fields[index]);
        t->json_fields[index] = nullptr;
        return 1;
    }
    if (index >= t->n_json_fields) {
        TRY_NEW(greedy_realloc(t->json_fields, index + 1));
        // Setting index 4 in an empty list makes five entries. The first four have to be NULL for
        // their columns to keep their own headers, the last because free_and_strdup() works on
        // what it finds there.
        while (t->n_json_fields <= index)
            t->json_fields[t->n_json_fields++] = nullptr;
    }
    return free_and_strdup(&t->json_fields[index], name);
}
