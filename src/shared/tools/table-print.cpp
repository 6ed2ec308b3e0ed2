/*
 * Prints a table as aligned text. table_print() first settles the width of the columns, then
 * writes each row line by line for as long as one of its cells has more. Layout measures what the
 * cells want, adds that up, and spreads spare room or squeezes the columns according to their
 * weights and limits. Wrapped lists change with the width they get, so they can need a second
 * round. Both phases take the text from table_data_format(), and Piece cuts and pads one line of
 * it.
 */
#include "shared/tools/table-output.h"

#include "basic/io/streams.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/display-text.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-stream.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "shared/tools/hyperlinks.h"
#include "shared/tools/table-record.h"

#include <algorithm>
#include <unistd.h>

// ---- The width of columns ----

namespace {

struct Column {
    size_t minimum = 1, maximum = SIZE_MAX;
    size_t requested = 0;    // by its widest cell
    size_t width = SIZE_MAX; // what it gets; unlimited while that isn't known
    uint64_t weight = 0;     // its share of spare and missing room
};

// The columns of one print, and the sums over them.
struct Layout {
    Table *t;
    OwnedBlock<Column> columns;
    size_t n;
    size_t minimum, maximum, requested;
    // Used up while room is given out, so add_up() has to run before each spread() or squeeze().
    uint64_t weight;
    bool any_soft; // some text depends on the width of its column

    int settle();

private:
    int measure();
    void add_up();
    size_t wanted_width(bool last_pass) const;
    size_t share_of(size_t room, size_t j) const;
    void spread(size_t room);
    void squeeze(size_t room);
};

} // namespace

// The width of the widest line.
static int text_width(const char *text, size_t *ret) {
    size_t widest = 0;
    for (const char *line = text; *line;) {
        const char *end = strchrnul(line, '\n');
        size_t width;
        // An inner line is copied to get it terminated; the last one ends with the text itself.
        if (*end) {
            const OwnedString copy = TRY_NEW(OwnedString(strndup(line, static_cast<size_t>(end - line))));
            width = utf8_console_width(copy.get());
        } else
            width = utf8_console_width(line);
        // SIZE_MAX is taken as an error, not as a very wide line.
        if (width == SIZE_MAX)
            return -EINVAL;
        widest = std::max(widest, width);
        line = *end ? end + 1 : end;
    }
    *ret = widest;
    return 0;
}

// What a cell wants of its column, which may be wrapped to a width already.
static int wanted_by_cell(Table *t, TableData *d, size_t column_width, bool *any_soft, size_t *ret) {
    const char *text = TRY_NEW(table_data_format(t, d, false, column_width, any_soft));
    const char *shown = text;
    OwnedString first_lines;
    bool cut = false;
    if (t->cell_height_max != SIZE_MAX) {
        cut = TRY(string_truncate_lines(text, t->cell_height_max, Out(first_lines))) > 0;
        shown = first_lines.get();
    }
    size_t width;
    TRY(text_width(shown, &width));
    // The minimum is applied last, so it wins over a smaller maximum.
    width = std::max(std::min(width, d->layout.maximum_width), d->layout.minimum_width);
    if (cut) { // the last line ends in an ellipsis
        OwnedString last;
        (void) TRY(string_extract_line(text, t->cell_height_max - 1, Out(last)));
        size_t last_width;
        TRY(text_width(last ? last.get() : text, &last_width));
        // A last line of 8 with a mark 1 wide asks for 9, even when the lines above it are
        // narrower.
        width = std::max(width, last_width + utf8_console_width(special_glyph(GLYPH_ELLIPSIS)));
    }
    *ret = width;
    return 0;
}

int Layout::measure() {
    for (size_t j = 0; j < n; j++) {
        Column &column = columns[j];
        // Everything starts afresh but the width: in the second round lists are wrapped to what
        // the first one found.
        column = {.width = column.width};
        // A header that isn't shown must not widen its column, so the rows begin after it.
        for (size_t row = t->header ? 0 : t->n_columns; row < t->n_cells; row += t->n_columns) {
            TableData *d = t->cells[row + displayed_column(t, j)];
            size_t wanted;
            TRY(wanted_by_cell(t, d, column.width, &any_soft, &wanted));
            column.requested = std::max(column.requested, wanted);
            column.minimum = std::max(column.minimum, d->layout.minimum_width);
            column.maximum = std::min(column.maximum, d->layout.maximum_width);
            // Weights add up over the rows, so their ratio between columns is what counts: three
            // cells of 100 make 300.
            column.weight += d->layout.weight;
        }
        // squeeze() takes the minimum off the assigned width, which would wrap around if a column
        // requested less.
        column.requested = std::max(column.requested, column.minimum);
    }
    return 0;
}

void Layout::add_up() {
    // There has to be a column, or n - 1 would wrap around; table_print() checks that.
    minimum = maximum = requested = n - 1; // the blanks in between
    weight = 0;
    for (size_t j = 0; j < n; j++) {
        minimum += columns[j].minimum;
        requested += columns[j].requested;
        // One column without a limit makes the whole table unlimited.
        if (!add_fits(maximum, columns[j].maximum, &maximum))
            maximum = SIZE_MAX;
        weight += columns[j].weight;
    }
}

size_t Layout::wanted_width(bool last_pass) const {
    // Zero asks for the full width of the contents; SIZE_MAX leaves the choice to where the output
    // goes.
    if (t->width == 0)
        return requested;
    if (t->width != SIZE_MAX)
        return t->width;
    // What a pager or another program reads needs no limit, except that wrapped texts need one to begin with.
    if ((last_pass || !any_soft) && (pager_have() || !isatty(STDOUT_FILENO)))
        return requested;
    return std::min<size_t>(requested, ::columns());
}

// A column's part of the room that it and those after it share.
size_t Layout::share_of(size_t room, size_t j) const {
    // Callers take off the room and the weight of a column once it is served, so nothing is lost
    // to rounding: 10 blanks for weights of 100 and 300 give 10 * 100 / 400 = 2, then 8 * 300 /
    // 300 = 8. Without any weight the room is split evenly among the columns from j on.
    return weight ? room * columns[j].weight / weight : room / (n - j);
}

void Layout::spread(size_t room) {
    for (size_t j = 0; j < n; j++) {
        Column &column = columns[j];
        column.width =
            std::max(std::min(column.requested + share_of(room, j), column.maximum), column.minimum);
        // A column stopped by its maximum takes less than its share, and the rest goes to those
        // after it.
        if (column.width > column.requested)
            room -= column.width - column.requested;
        weight -= column.weight;
    }
}

// Columns whose share covers what they want get that, and what they leave is for the others.
void Layout::squeeze(size_t room) {
    // Here SIZE_MAX marks a column that has no width yet.
    for (size_t j = 0; j < n; j++)
        columns[j].width = SIZE_MAX;
    const auto assign = [&](size_t j, size_t width) {
        columns[j].width = width;
        room -= width - columns[j].minimum;
        weight -= columns[j].weight;
    };
    // Each assignment changes the shares of the others, so the search starts again from the first
    // column. Take a width of 21, minima of 1, equal weights, and requests of 3 and 30: the room
    // is 21 - 3 = 18. The first column's 1 + 9 covers its 3, which leaves 16, and the second ends
    // up with 1 + 16 = 17.
    for (bool satisfied = true; satisfied;) {
        satisfied = false;
        for (size_t j = 0; j < n && !satisfied; j++)
            if (columns[j].width == SIZE_MAX &&
                columns[j].minimum + share_of(room, j) >= columns[j].requested) {
                assign(j, columns[j].requested);
                satisfied = true;
            }
    }
    for (size_t j = 0; j < n; j++)
        if (columns[j].width == SIZE_MAX)
            assign(j, std::min(columns[j].minimum + share_of(room, j), columns[j].requested));
}

int Layout::settle() {
    for (const bool last_pass : {false, true}) {
        TRY(measure());
        add_up();
        // The minimum wins over the width of the terminal, which also keeps the subtraction for
        // squeeze() from wrapping around.
        const size_t width = std::max(std::min(wanted_width(last_pass), maximum), minimum);
        if (width >= requested) {
            spread(width - requested);
            return 0;
        }
        squeeze(width - minimum);
        // Lists wrapped to the new widths may want less than before, so they are measured once
        // more and the room is given out again.
        if (!any_soft)
            return 0;
    }
    return 0;
}

// ---- Printing ----

namespace {

// One line of a cell, and the blanks that align it.
struct Piece {
    const char *text;
    size_t length = 0;
    OwnedString own_text{};
    size_t before = 0, after = 0;
    bool more = false; // the cell has further lines to show

    int cut(const Table *t, TableData *d, size_t line, size_t width);
    void drop_blanks_at_end();
};

} // namespace

int Piece::cut(const Table *t, TableData *d, size_t line, size_t width) {
    bool cut_lines = false;
    if (TRY(string_extract_line(text, line, Out(own_text))) > 0) {
        more = t->cell_height_max == SIZE_MAX || line + 1 < t->cell_height_max;
        cut_lines = !more;
    }
    if (own_text)
        text = own_text.get();

    size_t used = utf8_console_width(text);
    if (used == SIZE_MAX)
        return -EINVAL;
    if (used > width || cut_lines) {
        OwnedString marked;
        // A line that fits shows no sign that others were left out, so the mark is added first;
        // ellipsize() then brings the result down to the width.
        if (used <= width)
            marked = TRY_NEW(strjoin(text, special_glyph(GLYPH_ELLIPSIS)));
        // The text may still lie in own_text. The new string is made before the assignment frees
        // the old one.
        own_text = TRY_NEW(OwnedString(
            ellipsize(marked ? marked.get() : text, width, cut_lines ? 100 : d->layout.ellipsize_percent)));
        text = own_text.get();
        used = utf8_console_width(text);
    }
    if (used < width) {
        // A text of 7 in a column of 10, aligned at 50 percent, gets 3 * 50 / 100 = 1 blank before
        // and 2 after it.
        before = (width - used) * d->layout.align_percent / 100;
        after = width - used - before;
    }
    length = strlen(text);
    return 0;
}

void Piece::drop_blanks_at_end() {
    if (before + after == 0) // it fills its column
        return;
    // This shortens the length but not the text. put_piece() makes a link from the whole text, so
    // put_line() calls this for cells without one.
    while (length > 0 && strchr(WHITESPACE, text[length - 1]))
        length--;
    if (length == 0)
        before = 0;
    after = 0;
}

static void put_blanks(FILE *f, size_t n) {
    while (n-- > 0)
        (void) putc(' ', f);
}

static void put_gap(FILE *f, const char *color) {
    if (color)
        (void) fputs(color, f);
    (void) putc(' ', f);
    if (color)
        (void) fputs(ANSI_NORMAL, f);
}

static int put_piece(FILE *f, const Piece &piece, const char *color, const char *url) {
    if (color)
        (void) fputs(color, f);
    put_blanks(f, piece.before);
    if (url) {
        OwnedString link;
        TRY(terminal_urlify(url, piece.text, Out(link)));
        (void) fputs(link.get(), f);
    } else
        (void) fwrite(piece.text, 1, piece.length, f);
    put_blanks(f, piece.after);
    if (color)
        (void) fputs(ANSI_NORMAL, f);
    return 0;
}

static const char *gap_color_after(const TableData *d) {
    if (!colors_enabled())
        return nullptr;
    // The underline of a header goes on through the gap, so that the line below the headers isn't
    // broken.
    return d->rgap_color ? d->rgap_color : d->type == TABLE_HEADER ? ansi_underline() : nullptr;
}

static int put_line(const Layout &layout, size_t row, size_t line, FILE *f, bool *ret_more) {
    Table *t = layout.t;
    const char *gap_color = nullptr;
    *ret_more = false;
    for (size_t j = 0; j < layout.n; j++) {
        TableData *d = t->cells[row + displayed_column(t, j)];
        const size_t width = layout.columns[j].width;
        Piece piece{.text = TRY_NEW(table_data_format(t, d, false, width, nullptr))};
        TRY(piece.cut(t, d, line, width));
        *ret_more = *ret_more || piece.more;

        const char *color = colors_enabled() ? table_data_color(d) : nullptr;
        // A link without a text would show its address.
        const char *url = piece.length > 0 && urlify_enabled() ? d->url.get() : nullptr;
        if (j == layout.n - 1 && !color && !url)
            piece.drop_blanks_at_end();

        if (j > 0)
            put_gap(f, gap_color);
        gap_color = gap_color_after(d);
        TRY(put_piece(f, piece, color, url));
    }
    (void) putc('\n', f);
    return 0;
}

int table_print(Table *t, FILE *f) {
    check(t);
    if (!f)
        f = stdout;
    OwnedBlock<size_t> rows;
    TRY(table_sorted_rows(t, &rows));
    const size_t n = n_displayed(t);
    check(n > 0);
    Layout layout{.t = t, .columns = TRY_NEW(OwnedBlock<Column>(allocate<Column>(n))), .n = n};
    // measure() keeps the width it finds, so it has to be unlimited before the first round.
    for (size_t j = 0; j < n; j++)
        layout.columns[j] = {};
    TRY(layout.settle());

    for (size_t i = t->header ? 0 : 1; i < table_get_rows(t); i++) {
        bool more = true;
        for (size_t line = 0; more; line++)
            TRY(put_line(layout, rows[i], line, f, &more));
    }
    return fflush_and_check(f);
}

// Without a set width, the result still depends on standard output: if that is a terminal, its
// width limits the text here too.
int table_format(Table *t, char **ret) {
    check(ret);
    MemStream stream;
    FILE *f = TRY_NEW(memstream_init(&stream));
    TRY(table_print(t, f));
    return memstream_finalize(&stream, ret, nullptr);
}
