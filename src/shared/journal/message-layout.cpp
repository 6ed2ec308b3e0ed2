/*
 * Prints a message line by line, either whole or cut to the width of the terminal.
 * print_multiline() splits the text at its line ends and decides for each line whether
 * print_line() shows it with highlight and link, or print_cut_line() shortens it as plain text.
 * Both take the line as a range of the one message, so the offsets of highlight and link apply
 * without conversion.
 */
#include "shared/journal/message-layout.h"

#include "basic/terminal/terminal-output.h"
#include "basic/text/display-text.h"
#include "fundamental/memory-blocks.h"
#include "shared/journal/entry-formatters.h"

#include <algorithm>
#include <string.h>

constexpr unsigned LINES_MAX = 3;
constexpr size_t DOTS = 3; // "..."

namespace {

// Without OUTPUT_COLORS the three stay empty strings, so the printing code can write them
// unconditionally. Audit messages get their own colour but keep the highlight of their priority.
struct LineColors {
    const char *on = "", *off = "", *highlight = "";

    explicit LineColors(const MessageLayout &layout) {
        if (!(layout.flags & OUTPUT_COLORS))
            return;
        get_log_colors(layout.priority, &on, &off, &highlight);
        if (layout.audit) {
            on = ANSI_BLUE;
            off = ANSI_NORMAL;
        }
    }
};

// One line of the message, as a range of it.
struct Line {
    size_t start, end;
    size_t indent;
    size_t length() const { return end - start; }
};

} // namespace

// A range that begins within the linked bytes gets the link in their place. It has to reach at
// least to link_length, or end - start would wrap around; that is why no highlight may begin
// inside the link.
static void put_range(FILE *f, const MessageText &message, size_t start, size_t end) {
    if (message.link && start < message.link_length) {
        (void) fputs(message.link, f);
        start = message.link_length;
    }
    (void) fwrite(message.text + start, 1, end - start, f);
}

static void print_line(FILE *f, const MessageText &message, const Line &line, const LineColors &colors) {
    (void) fprintf(f, "%*s%s", static_cast<int>(line.indent), "", colors.on);
    // The part of the highlight that lies in this line: 5 to 20 on a line from 10 to 30 gives 10
    // to 20.
    const size_t from = std::max(line.start, message.highlight[0]),
                 to = std::min(line.end, message.highlight[1]);
    if (from < to) {
        put_range(f, message, line.start, from);
        (void) fputs(colors.highlight, f);
        put_range(f, message, from, to);
        if (to < line.end)
            (void) fputs(colors.on, f);
        put_range(f, message, to, line.end);
    } else
        put_range(f, message, line.start, line.end);
    (void) fprintf(f, "%s\n", colors.off);
}

static void print_cut_line(FILE *f, const MessageLayout &layout, const MessageText &message, const Line &line,
                           bool last, const LineColors &colors) {
    // Not even the dots fit behind the prefix. Leaving here also keeps the subtraction below from
    // wrapping around.
    if (layout.prefix + DOTS > layout.n_columns) {
        (void) fputs("...\n", f);
        return;
    }
    (void) fprintf(f, "%*s%s", static_cast<int>(line.indent), "", colors.on);
    const size_t room = layout.n_columns - layout.prefix;
    // Of the lines that come here, only a last one can be this short; the others have length + 1
    // >= room. With a prefix of 40 in 80 columns, 36 bytes get dots appended and 37 are
    // ellipsized.
    if (line.length() + DOTS < room) {
        (void) fwrite(message.text + line.start, 1, line.length(), f);
        (void) fprintf(f, "...%s\n", colors.off);
        return;
    }
    const OwnedString cut(ellipsize_mem(message.text + line.start, line.length(), room, last ? 100 : 90));
    // If no shortened copy could be made, the line goes out whole rather than getting lost.
    if (cut)
        (void) fwrite(cut.get(), 1, strlen(cut.get()), f);
    else
        (void) fwrite(message.text + line.start, 1, line.length(), f);
    (void) fprintf(f, "%s\n", colors.off);
}

bool print_multiline(FILE *f, const MessageLayout &layout, const MessageText &message) {
    if (message.length == 0)
        (void) fputc('\n', f);
    const LineColors colors(layout);
    bool cut = false;
    unsigned n = 0;
    for (size_t start = 0; start < message.length; n++) {
        const void *newline = memchr(message.text + start, '\n', message.length - start);
        const size_t end =
            newline ? static_cast<size_t>(static_cast<const char *>(newline) - message.text) : message.length;
        // The first line continues behind what the caller has printed, so it gets no indent.
        const Line line = {start, end, n > 0 ? layout.prefix : 0};
        // The third line is the last one, and so is a line that ends at byte 299 of the message or
        // later.
        const bool last = n + 1 == LINES_MAX || end + 1 >= PRINT_CHAR_THRESHOLD;
        // Steps over the line end. One at the very end of the message therefore starts no further,
        // empty line.
        start = end + 1;

        if (layout.flags & (OUTPUT_WIDE | OUTPUT_NO_LIMITS) ||
            (!last && layout.prefix + line.length() + 1 < layout.n_columns)) {
            print_line(f, message, line, colors);
            continue;
        }
        cut = true;
        print_cut_line(f, layout, message, line, last, colors);
        if (last)
            break;
    }
    return cut;
}
