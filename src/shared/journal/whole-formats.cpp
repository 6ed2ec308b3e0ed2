/*
 * Writes a single journal entry to a stream: format_verbose gives a head line with time and cursor
 * and then the fields with their names, format_cat only the bare values. Both read through the
 * reader in the EntryView, which has to stand on the entry already. Field data comes as a name,
 * "=" and a value with a total size, so the code splits it by byte counts and not by a closing
 * NUL. print_catalog adds the explanation that belongs to an entry and is the last step of the
 * verbose form.
 */
#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "libcorvane/cv-journal/entry-times.h"
#include "shared/journal/entry-formatters.h"
#include "shared/journal/message-layout.h"
#include "shared/tools/hyperlinks.h"

#include <string.h>

constexpr char GREY[] = "\033[0;38;5;245m";
constexpr char GREEN[] = "\033[0;32m";

// The explanation stands in a block of its own, behind a grey edge.
void print_catalog(FILE *f, cv_journal *j) {
    OwnedString text;
    const int r = cv_journal_get_catalog(j, Out(text));
    if (r < 0) {
        // An entry without an explanation is the plain case and stays silent. Other failures are
        // logged, but the caller learns of neither.
        if (r != -ENOENT)
            (void) log_error_errno(r, "Failed to find catalog entry: %m");
        return;
    }
    const char *grey = if_colored(ansi_grey()), *green = if_colored(GREEN), *normal = if_colored(ANSI_NORMAL);
    const char *edge = special_glyph(GLYPH_SHADE_LIGHT);
    (void) fprintf(f, "%s%s%s %s%s", grey, edge, edge, normal, green);
    // The edge for a further line goes out only once a newline is found. "a\nb" gives two lines,
    // and an empty text still one, with nothing after its edge.
    for (const char *line = strstrip(text.get());;) {
        const size_t length = strcspn(line, "\n");
        put_field(f, line, length); // it may quote the entry
        line += length;
        // Tests the character that ended the line and steps over it at once: after a newline the
        // next line follows, a NUL ends the loop.
        if (!*line++)
            break;
        (void) fprintf(f, "%s\n%s%s%s%s %s", normal, grey, edge, edge, normal, green);
    }
    (void) fprintf(f, "%s\n", normal);
}

// Both failures come before the first output, so they leave no half-written head behind.
static int print_verbose_head(const EntryView &view) {
    if (!valid_realtime(view.time.realtime))
        return log_error_errno(synthetic_errno(EINVAL), "No valid realtime timestamp available");
    OwnedString cursor;
    if (const int r = cv_journal_get_cursor(view.j, Out(cursor)); r < 0)
        return log_error_errno(r, "Failed to get cursor: %m");
    char buffer[FORMAT_TIMESTAMP_MAX];
    // May give no text, in which case the placeholder is printed without the underline.
    const char *time = format_timestamp_style(buffer, sizeof buffer, view.time.realtime,
                                              view.flags & OUTPUT_IN_UTC ? TIMESTAMP_US_UTC : TIMESTAMP_US);
    const bool colors = view.flags & OUTPUT_COLORS;
    (void) fprintf(view.f, "%s%s%s %s[%s]%s\n", colors && time ? ANSI_UNDERLINE : "",
                   time ? time : "(no timestamp)", colors && time ? ANSI_NORMAL : "", colors ? GREY : "",
                   cursor.get(), colors ? ANSI_NORMAL : "");
    return 0;
}

// data holds the name, "=" and the value: "PRIORITY=6" has size 10 and name_length 8, which leaves
// 10 - 8 - 1 = 1 byte of value.
static void print_verbose_field(const EntryView &view, const char *data, size_t size, size_t name_length) {
    const char *on = "", *off = "";
    MessageText value = {.text = data + name_length + 1, .length = size - name_length - 1};
    // Declared outside the branch below because value.link points into link until the value is
    // printed.
    OwnedString path, link;
    if (view.flags & OUTPUT_COLORS) {
        // At most one of these applies. A link gets no colour, so off stays empty for it.
        if (startswith(data, "MESSAGE="))
            on = ANSI_HIGHLIGHT;
        else if (*data == '_')
            on = GREEN;
        else if (startswith(data, "CONFIG_FILE=") &&
                 utf8_is_printable_newline(value.text, value.length, false)) {
            // The value is given by its length, while the link needs a string with an end, hence
            // the copy. If the copy or the link fails, the value is printed without one.
            path.reset(strndup(value.text, value.length));
            if (path && terminal_urlify_path(path.get(), nullptr, Out(link)) >= 0) {
                value.link = link.get();
                value.link_length = value.length;
            }
        }
        off = *on ? ANSI_NORMAL : "";
    }

    // OUTPUT_NO_LIMITS lets even unprintable bytes through. Otherwise the data must be printable
    // and, unless OUTPUT_WIDE is set, shorter than the threshold. What fails this shows only its
    // size.
    const bool whole =
        view.flags & OUTPUT_NO_LIMITS ||
        ((view.flags & OUTPUT_WIDE || size < PRINT_CHAR_THRESHOLD) && utf8_is_printable(data, size));
    const int name = static_cast<int>(name_length);
    if (!whole) {
        (void) fprintf(view.f, "    %s%.*s=[%s blob data]%s\n", on, name, data,
                       format_bytes(value.length).text, off);
        return;
    }
    (void) fprintf(view.f, "    %s%.*s=", on, name, data);
    // The column at which the value starts: 4 + 8 + 1 = 13 for "PRIORITY".
    const size_t prefix = strlen("    ") + name_length + strlen("=");
    (void) print_multiline(view.f, {prefix, 0, OUTPUT_WIDE, LOG_INFO, false}, value);
    (void) fputs(off, view.f);
}

// A failure on the way returns at once and leaves in the stream what has been printed so far.
int format_verbose(const EntryView &view) {
    (void) cv_journal_set_data_threshold(view.j, 0);
    TRY(print_verbose_head(view));
    const void *data;
    size_t size, name_length;
    int r;
    // The reader keeps its place in the list of fields, so it is set back before the loop starts.
    cv_journal_restart_data(view.j);
    while ((r = cv_journal_enumerate_data(view.j, &data, &size)) > 0) {
        const char *field = static_cast<const char *>(data);
        TRY(field_name_length(field, size, &name_length));
        if (field_set_test(view.output_fields, field, name_length))
            print_verbose_field(view, field, size, name_length);
    }
    if (r < 0)
        return skip_unreadable(r, "Failed to get journal fields");
    if (view.flags & OUTPUT_WITH_CATALOG)
        print_catalog(view.f, view.j);
    return 0;
}

// 1 with the value of a field, 0 where the entry lacks it.
static int get_value(cv_journal *j, const char *field, const char **ret, size_t *ret_length) {
    const void *data;
    size_t size;
    const int r = cv_journal_get_data(j, field, &data, &size);
    if (r == -ENOENT)
        return 0;
    if (r < 0)
        return r;
    // One more for the "=", so 9 bytes are passed over for "PRIORITY". The result points into the
    // journal's data and is not a copy.
    const size_t prefix = strlen(field) + 1;
    check(size >= prefix);
    *ret = static_cast<const char *>(data) + prefix;
    *ret_length = size - prefix;
    return 1;
}

// A field that the entry lacks prints nothing, not even an empty line. highlight is null or holds
// two byte offsets into the value, the start and the end just past the part.
static int output_cat_field(const EntryView &view, int priority, const char *field, const size_t *highlight) {
    const char *value;
    size_t length;
    const int r = get_value(view.j, field, &value, &length);
    if (r <= 0)
        return r < 0 ? skip_unreadable(r, "Failed to get data") : 0;

    const char *on = "", *off = "", *highlight_on = "";
    if (view.flags & OUTPUT_COLORS) {
        get_log_colors(priority, &on, &off, &highlight_on);
        (void) fputs(on, view.f);
        // The value goes out in three parts. For "disk full now" with offsets 5 and 9, "disk " is
        // plain, "full" highlighted, and " now" is left for the write at the end.
        if (highlight) {
            // The lengths are unsigned, so offsets out of order or past the end would wrap round
            // to huge sizes.
            check(highlight[0] <= highlight[1]);
            check(highlight[1] <= length);
            (void) fwrite(value, 1, highlight[0], view.f);
            (void) fputs(highlight_on, view.f);
            (void) fwrite(value + highlight[0], 1, highlight[1] - highlight[0], view.f);
            (void) fputs(on, view.f);
            value += highlight[1];
            length -= highlight[1];
        }
    }
    (void) fwrite(value, 1, length, view.f);
    (void) fprintf(view.f, "%s\n", off);
    return 0;
}

int format_cat(const EntryView &view) {
    (void) cv_journal_set_data_threshold(view.j, 0);
    int priority = LOG_INFO;
    // The priority only picks the colours, so it is not looked up without them. An entry that has
    // none keeps LOG_INFO.
    if (view.flags & OUTPUT_COLORS) {
        const char *value;
        size_t length;
        const int r = get_value(view.j, "PRIORITY", &value, &length);
        if (r < 0)
            return skip_unreadable(r, "Failed to get data");
        if (r > 0)
            priority = parse_priority(value, length);
    }
    if (set_isempty(view.output_fields))
        return output_cat_field(view, priority, "MESSAGE", view.highlight);
    // The offsets in view.highlight refer to the message, so they are withheld from the other
    // fields.
    for (const char *field : keys<const char>(view.output_fields))
        TRY(output_cat_field(view, priority, field, streq(field, "MESSAGE") ? view.highlight : nullptr));
    return 0;
}
