/*
 * Prints an entry in the style of a log file: time, host, identifier with process ID, then the
 * message. ShortLine first reads the fields it knows into fields_, then writes the head from left
 * to right while columns_ counts what it takes. The message comes last because its further lines
 * are indented by that count. Values other than the message pass is_shown() before they are
 * printed as items of the head, so an odd one is left out instead of breaking the line.
 */
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/display-text.h"
#include "basic/text/label-text.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "libcorvane/cv-journal/entry-times.h"
#include "shared/journal/entry-formatters.h"
#include "shared/journal/message-layout.h"
#include "shared/tools/hyperlinks.h"

#include <string.h>

namespace {

// The values index prefixes, the slots in read_fields() and fields_ alike. The assertion below
// compares the counts but not the order, so a new field has to go to the same place in both lists.
enum Field : size_t {
    PID,
    COMM,
    MESSAGE,
    PRIORITY,
    TRANSPORT,
    HOSTNAME,
    SYSLOG_PID,
    SYSLOG_IDENTIFIER,
    CONFIG_FILE,
    UNIT,
    USER_UNIT,
    DOCUMENTATION,
    FIELD_MAX,
};
// In the order above.
constexpr const char *prefixes[] = {
    "_PID=",
    "_COMM=",
    "MESSAGE=",
    "PRIORITY=",
    "_TRANSPORT=",
    "_HOSTNAME=",
    "SYSLOG_PID=",
    "SYSLOG_IDENTIFIER=",
    "CONFIG_FILE=",
    "_CORVANE_UNIT=",
    "_CORVANE_USER_UNIT=",
    "DOCUMENTATION=",
};
static_assert(ELEMENTSOF(prefixes) == FIELD_MAX);

// The length is kept because a value may contain zero bytes; print_item() writes by it and doesn't
// stop at the first of them.
struct Value {
    OwnedString text;
    size_t length = 0;

    explicit operator bool() const { return static_cast<bool>(text); }
    bool is(const char *other) const { return streq(text.get(), other); }
    // A single line that does nothing but show characters.
    bool is_plain() const { return text && utf8_is_printable_newline(text.get(), length, false); }
};

// The line that is being written, with the columns it takes so far.
class ShortLine {
public:
    // Serves a single entry: columns_ only grows, and print_link() may move a value out of
    // fields_. The view is held by reference and has to outlive the object.
    explicit ShortLine(const EntryView &view) : view_(view) {}
    int print();

private:
    int read_fields();
    int print_time();
    int print_realtime();
    int print_monotonic();
    void print_distance();
    bool is_shown(Field field) const;
    void print_item(const char *before, Field field, const char *after = "");
    void print_identifier();
    int print_link();
    int print_head();
    int print_message();

    const EntryView &view_;
    Value fields_[FIELD_MAX];
    size_t columns_ = 0;
};

} // namespace

int ShortLine::read_fields() {
    FieldSlot slots[FIELD_MAX];
    // Each slot refers to the text and length in fields_ at its own index, so parsing fills them
    // directly. A field that the entry lacks leaves its text null.
    for (size_t i = 0; i < FIELD_MAX; i++)
        slots[i] = {prefixes[i], InOut(fields_[i].text), &fields_[i].length};
    const void *data;
    size_t size;
    int r;
    cv_journal_restart_data(view_.j);
    while ((r = cv_journal_enumerate_data(view_.j, &data, &size)) > 0)
        TRY(parse_fieldv(data, size, slots, FIELD_MAX));
    return r;
}

// Identifiers are taken from the processes: a line end in one would pass for the next entry.
bool ShortLine::is_shown(Field field) const {
    const Value &value = fields_[field];
    // With OUTPUT_NO_LIMITS it is enough that the field exists. Otherwise it has to be shorter
    // than 300 bytes and plain.
    return value &&
           (view_.flags & OUTPUT_NO_LIMITS || (value.length < PRINT_CHAR_THRESHOLD && value.is_plain()));
}

void ShortLine::print_item(const char *before, Field field, const char *after) {
    (void) fputs(before, view_.f);
    (void) fwrite(fields_[field].text.get(), 1, fields_[field].length, view_.f);
    (void) fputs(after, view_.f);
    columns_ += strlen(before) + fields_[field].length + strlen(after);
}

// Writes the wall-clock time in the style of the mode and returns the number of characters, which
// print_time() adds to columns_.
int ShortLine::print_realtime() {
    const bool utc = view_.flags & OUTPUT_IN_UTC;
    const usec_t time = view_.time.realtime;
    if (!valid_realtime(time))
        return log_error_errno(synthetic_errno(EINVAL), "No valid realtime timestamp available");
    // 1700000000123456 is split into 1700000000 seconds and 123456 microseconds, which
    // OUTPUT_SHORT_UNIX shows as "1700000000.123456".
    const time_t seconds = static_cast<time_t>(time / USEC_PER_SEC);
    const usec_t microseconds = time % USEC_PER_SEC;
    char text[64];
    struct tm tm;
    size_t length;

    switch (view_.mode) {
    case OUTPUT_SHORT_FULL:
    case OUTPUT_WITH_UNIT:
        if (!format_timestamp_style(text, sizeof text, time, utc ? TIMESTAMP_UTC : TIMESTAMP_PRETTY))
            return log_error_errno(synthetic_errno(EINVAL), "Failed to format timestamp: %lu", time);
        break;
    case OUTPUT_SHORT_UNIX:
        (void) snprintf(text, sizeof text, "%10li.%06lu", seconds, microseconds);
        break;
    case OUTPUT_SHORT_ISO:
    case OUTPUT_SHORT_ISO_PRECISE:
        // A length of 0 stands for both failures, of the conversion and of strftime(), as this
        // format never gives an empty text.
        length = localtime_or_gmtime_r(&seconds, &tm, utc)
                     ? strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", &tm)
                     : 0;
        if (length == 0)
            return log_error_errno(synthetic_errno(EINVAL), "Failed to format ISO time");
        if (view_.mode == OUTPUT_SHORT_ISO_PRECISE)
            length +=
                static_cast<size_t>(snprintf(text + length, sizeof text - length, ".%06lu", microseconds));
        (void) snprintf(text + length, sizeof text - length, "%c%02li:%02li", tm.tm_gmtoff < 0 ? '-' : '+',
                        labs(tm.tm_gmtoff) / 3600, labs(tm.tm_gmtoff) / 60 % 60);
        break;
    default:
        // The remaining modes get the syslog style, such as "Nov 14 22:13:20". The name of the
        // month comes from month_names, not from strftime(), whose names depend on the locale.
        if (!localtime_or_gmtime_r(&seconds, &tm, utc))
            return log_error_errno(synthetic_errno(EINVAL), "Failed to format syslog time");
        length = static_cast<size_t>(snprintf(text, sizeof text, "%.3s %02i %02i:%02i:%02i",
                                              month_names[tm.tm_mon], tm.tm_mday, tm.tm_hour, tm.tm_min,
                                              tm.tm_sec));
        if (view_.mode == OUTPUT_SHORT_PRECISE &&
            !snprintf_ok(text + length, sizeof text - length, ".%06lu", microseconds))
            return log_error_errno(synthetic_errno(EINVAL), "Failed to format precise time");
    }
    return fprintf(view_.f, "%s", text);
}

// Within one boot by the clock that nobody sets.
void ShortLine::print_distance() {
    usec_t distance;
    const char *mark;
    // The monotonic clock starts anew with each boot, so its values can be compared only when both
    // entries have the same boot ID. Otherwise the wall clock has to do, and a "*" tells the
    // reader so.
    if (valid_monotonic(view_.previous_time.monotonic) &&
        cv_id128_equal(view_.boot_id, view_.previous_boot_id)) {
        distance = usec_sub(view_.time.monotonic, view_.previous_time.monotonic);
        mark = " ";
    } else if (valid_realtime(view_.time.realtime) && valid_realtime(view_.previous_time.realtime)) {
        distance = usec_sub(view_.time.realtime, view_.previous_time.realtime);
        mark = "*";
    } else {
        // As wide as the text below with its five places for seconds: 1 + 1 + 5 + 1 + 6 + 1 + 1 =
        // 16. The messages thus stay aligned when there is nothing to compare with, as for a first
        // entry.
        columns_ += static_cast<size_t>(fprintf(view_.f, "%16s", ""));
        return;
    }
    columns_ += static_cast<size_t>(
        fprintf(view_.f, " <%5lu.%06lu%s>", distance / USEC_PER_SEC, distance % USEC_PER_SEC, mark));
}

int ShortLine::print_monotonic() {
    const usec_t time = view_.time.monotonic;
    if (!valid_monotonic(time))
        return log_error_errno(synthetic_errno(EINVAL), "No valid monotonic timestamp available");
    // This part and the distance are added to columns_ here. Only the length of the closing
    // bracket is returned, for print_time() to add, so nothing counts twice.
    columns_ +=
        static_cast<size_t>(fprintf(view_.f, "[%5lu.%06lu", time / USEC_PER_SEC, time % USEC_PER_SEC));
    if (view_.mode == OUTPUT_SHORT_DELTA)
        print_distance();
    return fprintf(view_.f, "]");
}

int ShortLine::print_time() {
    const bool monotonic = IN_SET(view_.mode, OUTPUT_SHORT_MONOTONIC, OUTPUT_SHORT_DELTA);
    columns_ += static_cast<size_t>(TRY(monotonic ? print_monotonic() : print_realtime()));
    return 0;
}

void ShortLine::print_identifier() {
    const bool unit = is_shown(UNIT), user_unit = is_shown(USER_UNIT);
    // With both units shown this gives " a.service/b.service". An entry without either falls back
    // to the identifier, as in the other modes, then to the command name and at last to "unknown".
    if (view_.mode == OUTPUT_WITH_UNIT && (unit || user_unit)) {
        if (unit)
            print_item(" ", UNIT);
        if (user_unit)
            print_item(unit ? "/" : " ", USER_UNIT);
    } else if (is_shown(SYSLOG_IDENTIFIER))
        print_item(" ", SYSLOG_IDENTIFIER);
    else if (is_shown(COMM))
        print_item(" ", COMM);
    else
        (void) fputs(" unknown", view_.f);

    // _PID= wins over SYSLOG_PID= when an entry has both.
    if (is_shown(PID))
        print_item("[", PID, "]");
    else if (is_shown(SYSLOG_PID))
        print_item("[", SYSLOG_PID, "]");
    (void) fputs(": ", view_.f);
}

// What the explanation of the message names as its documentation.
static OwnedString url_from_catalog(cv_journal *j) {
    OwnedString text;
    const int r = cv_journal_get_catalog(j, Out(text));
    if (r < 0) {
        // Most messages have no explanation, so a missing one is no error worth a log line.
        if (r != -ENOENT)
            (void) log_error_errno(r, "Failed to find catalog entry: %m");
        return nullptr;
    }
    const char *url = find_line_startswith(text.get(), "Documentation:");
    if (!url)
        return nullptr;
    // The address is the first word after the key; anything behind it on the line is dropped.
    url += strspn(url, " \t");
    return OwnedString(strndup(url, strcspn(url, WHITESPACE)));
}

int ShortLine::print_link() {
    if (!urlify_enabled())
        return 0;
    // An address with control characters could leave the link.
    const auto is_valid = [](const char *url) {
        return url && documentation_url_is_valid(url) && utf8_is_printable_newline(url, strlen(url), false);
    };
    OwnedString url, link;
    // The entry's own field goes before the catalog, which is also asked when the field is there
    // but not valid. Moving the text out is fine because nothing reads this field later.
    if (is_shown(DOCUMENTATION) && is_valid(fields_[DOCUMENTATION].text.get()))
        url = static_cast<OwnedString &&>(fields_[DOCUMENTATION].text);
    else
        url = url_from_catalog(view_.j);
    // This tests the address from the catalog too, and catches the null of a failed lookup. An
    // entry without a usable address just gets no link.
    if (!is_valid(url.get()))
        return 0;
    if (terminal_urlify(url.get(), special_glyph(GLYPH_LINK), Out(link)) < 0)
        return log_oom();
    (void) fprintf(view_.f, "%s ", link.get());
    return 0;
}

// 1 when it was cut.
int ShortLine::print_message() {
    Value &message = fields_[MESSAGE];
    // A copy, because stripping tabs and escape sequences shifts the text and has to move the
    // range along, while the view is constant.
    size_t highlight[2] = {0, 0};
    if (view_.highlight)
        memcpy(highlight, view_.highlight, sizeof highlight);
    // This has to come before all that looks at the text, as it may change the bytes, the length
    // and the highlight together.
    if (!(view_.flags & OUTPUT_NO_LIMITS) && !strip_tab_ansi(InOut(message.text), &message.length, highlight))
        return log_oom();
    if (view_.flags & OUTPUT_FIRST_LINE_ONLY)
        (void) truncate_nl_full(message.text.get(), &message.length);

    // The head goes out before the message is judged, since a blob notice needs it as well. It
    // also completes columns_, which the layout below depends on.
    TRY(print_head());
    if (!(view_.flags & OUTPUT_NO_LIMITS) && !utf8_is_printable(message.text.get(), message.length)) {
        (void) fprintf(view_.f, "[%s blob data]\n", format_bytes(message.length).text);
        return 0;
    }
    MessageText text = {
        .text = message.text.get(), .length = message.length, .highlight = {highlight[0], highlight[1]}};
    // "/etc/a.conf:7: Unknown setting"
    const Value &file = fields_[CONFIG_FILE];
    // In the example the path has 11 bytes and rest points to ":7: Unknown setting". The character
    // after the path is tested so that "/etc/a.conf.d" isn't linked as "/etc/a.conf". strchr()
    // finds the terminating null too, so a message that is nothing but the path qualifies. A
    // highlight must be empty or begin behind the path, as put_range() requires.
    const char *rest = file.length > 0 && file.is_plain() ? startswith(text.text, file.text.get()) : nullptr;
    OwnedString link;
    if (rest && strchr(": ", *rest) && (highlight[0] == highlight[1] || highlight[0] >= file.length) &&
        terminal_urlify_path(file.text.get(), nullptr, Out(link)) >= 0) {
        text.link = link.get();
        text.link_length = file.length;
    }
    // print_identifier() writes the ": " without counting it, so it is added here. An entry
    // without a priority is coloured like LOG_INFO.
    const MessageLayout layout = {
        .prefix = columns_ + strlen(": "),
        .n_columns = view_.n_columns,
        .flags = view_.flags,
        .priority = fields_[PRIORITY] ? parse_priority(fields_[PRIORITY].text.get(), fields_[PRIORITY].length)
                                      : LOG_INFO,
        .audit = fields_[TRANSPORT].is("audit"),
    };
    return print_multiline(view_.f, layout, text);
}

// All that stands before the message.
int ShortLine::print_head() {
    TRY(print_time());
    if (!(view_.flags & OUTPUT_HIDE_HOSTNAME) && is_shown(HOSTNAME))
        print_item(" ", HOSTNAME);
    print_identifier();
    return print_link();
}

// The threshold is set before the fields are read, as it governs how much of each the journal
// hands out. Returns 1 when the message was cut, 0 when it wasn't or the entry has none.
int ShortLine::print() {
    (void) cv_journal_set_data_threshold(
        view_.j, view_.flags & (OUTPUT_NO_LIMITS | OUTPUT_WIDE) ? 0 : PRINT_CHAR_THRESHOLD + 1);
    const int r = read_fields();
    if (r < 0)
        return skip_unreadable(r, "Failed to get journal fields");
    // Nothing has been printed at this point, so an entry without a message leaves no trace in the
    // output.
    if (!fields_[MESSAGE]) {
        log_debug("Skipping message without MESSAGE= field.");
        return 0;
    }
    const int cut = TRY(print_message());
    // The explanation follows the complete message, on lines of its own, and doesn't affect the
    // result.
    if (view_.flags & OUTPUT_WITH_CATALOG)
        print_catalog(view_.f, view_.j);
    return cut;
}

int format_short(const EntryView &view) { return ShortLine(view).print(); }
