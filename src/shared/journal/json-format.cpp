/*
 * Writes one journal entry as a JSON object. format_json() puts the header values and then the
 * wanted fields into a JsonMembers, which turns each value into JSON at once and keeps it in one
 * text buffer. Values of equal names are joined into arrays once the whole entry has been read,
 * since a field may come back later in it. write_object() then prints the text as it is, or parses
 * it again for indentation and colours. json_escape() uses the same literal writers for a single
 * value that goes straight to a stream.
 */
#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/text/text-builder.h"
#include "basic/text/unicode-text.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "shared/journal/entry-formatters.h"
#include "shared/journal/entry-output.h"
#include "shared/json/json-read.h"
#include "shared/json/json-write.h"

#include <algorithm>
#include <numeric>
#include <string.h>

// A field of this size, with its name, is left out.
constexpr size_t JSON_THRESHOLD = 4096;

namespace {

// All values of one field, for programs that gather fields themselves.
struct JsonFieldData {
    OwnedJson name, values;
};

} // namespace

static void *free_field(JsonFieldData *field) { return destroy_object(field); }

// The keys lie in the names.
const hash_ops json_data_hash_ops_free = typed_hash_ops<string_hash_func, strcmp, nullptr, free_field>;

// ---- Literals, piece by piece ----

static void put_text(const char *value, size_t length, auto put) {
    // Passes runs of plain bytes on in one piece and stops at quotes, backslashes and control
    // characters. Bytes from 0x80 up go through unchanged, so whether they are good UTF-8 is for
    // the caller to find out.
    put("\"", 1);
    size_t plain = 0; // where the bytes begin that need no escape and aren't put yet
    for (size_t i = 0; i < length; i++) {
        // Without the cast these bytes would be negative where char is signed, and UTF-8 would be
        // taken for control characters.
        const uint8_t c = static_cast<uint8_t>(value[i]);
        if (c >= ' ' && c != '"' && c != '\\')
            continue;
        put(value + plain, i - plain);
        plain = i + 1;
        char escape[sizeof("\\u0000")];
        const int n = c == '\n' ? snprintf(escape, sizeof escape, "\\n")
                      : c < ' ' ? snprintf(escape, sizeof escape, "\\u%04x", c)
                                : snprintf(escape, sizeof escape, "\\%c", c);
        put(escape, static_cast<size_t>(n));
    }
    put(value + plain, length - plain);
    put("\"", 1);
}

// The bytes 0x01 0xff become "[ 1, 255 ]". The opening bracket comes with the first number, so the
// value needs at least one byte.
static void put_bytes(const char *value, size_t length, auto put) {
    for (size_t i = 0; i < length; i++) {
        char number[sizeof(", 255")];
        put(number, static_cast<size_t>(snprintf(number, sizeof number, "%s%u", i == 0 ? "[ " : ", ",
                                                 static_cast<uint8_t>(value[i]))));
    }
    put(" ]", 2);
}

// The value's length alone counts here, while JsonMembers::add() counts the name and the "=" too.
// Unless limits are off, 4095 bytes are still written and 4096 become null.
void json_escape(FILE *f, const char *value, size_t length, OutputFlags flags) {
    check(f);
    check(value);
    const auto put = [&](const char *text, size_t n) { (void) fwrite(text, 1, n, f); };
    if (flags & OUTPUT_NO_LIMITS)
        put_text(value, length, put);
    else if (length >= JSON_THRESHOLD)
        put("null", 4);
    else if (utf8_is_printable(value, length))
        put_text(value, length, put);
    else
        put_bytes(value, length, put);
}

// ---- Entries ----

namespace {

struct Member { // where its name and, as JSON, its value are; the one follows the other
    // Positions in texts_ rather than pointers, so they hold even if that buffer moves while it
    // grows. PID with the value 7, added first, has name 0, value 3 and end 6, because the value
    // is kept with its quotes.
    size_t name, value, end;
    size_t next; // with the same name; 0: none
    bool is_written;
};

// The fields of an entry, which become the members of an object.
class JsonMembers {
public:
    explicit JsonMembers(OutputFlags flags) : flags_(flags) {}

    int add(const char *name, size_t name_length, const char *value, size_t length) {
        bool good = true;
        // After one failed append the later ones are skipped and good stays false, so one test at
        // the end is enough.
        const auto put = [&](const char *text, size_t n) { good = good && texts_.add(text, n) >= 0; };
        Member m = {.name = texts_.length(), .value = 0, .end = 0, .next = 0, .is_written = false};
        put(name, name_length);
        m.value = texts_.length();
        // The sum is the size of the whole field: a name of 7 bytes and a value of 4088 make 4096,
        // which gives null.
        if (!(flags_ & OUTPUT_NO_LIMITS) && name_length + 1 + length >= JSON_THRESHOLD)
            put("null", 4);
        else if (utf8_is_printable(value, length))
            put_text(value, length, put);
        else
            put_bytes(value, length, put);
        m.end = texts_.length();
        if (!good || !greedy_realloc(members_, n_ + 1))
            return log_oom();
        members_.get()[n_++] = m;
        return 0;
    }
    int add(const char *name, const char *value) { return add(name, strlen(name), value, strlen(value)); }
    int add(const char *name, uint64_t number) {
        // Room for the 20 digits of the largest 64-bit number and the terminating null. The number
        // becomes a JSON string, which keeps it exact for readers that hold numbers as doubles.
        char text[21];
        (void) snprintf(text, sizeof text, "%lu", number);
        return add(name, text);
    }

    // Members come out in the order in which their names first occur. is_written stays set
    // afterwards, so this works once per collection.
    OwnedString object() {
        if (!link_values())
            return nullptr;
        TextBuilder object;
        bool good = true;
        const auto put = [&](const char *text, size_t n) { good = good && object.add(text, n) >= 0; };
        const auto put_value = [&](Member &m) {
            put(texts_.text() + m.value, m.end - m.value);
            m.is_written = true;
        };
        for (size_t i = 0; i < n_; i++) {
            Member &m = members_.get()[i];
            if (m.is_written)
                continue;
            // The first member can't have been written as part of an earlier one, so the opening
            // brace is put exactly once.
            put(i == 0 ? "{\"" : ",\"", 2);
            put(texts_.text() + m.name, m.value - m.name);
            put("\":", 2);
            const bool is_array = m.next > 0; // the field occurs more than once
            // The flag serves as the length: for a field that occurs once, nothing is put.
            put("[", is_array);
            put_value(m);
            for (size_t next = m.next; next > 0; next = members_.get()[next].next) {
                put(",", 1);
                put_value(members_.get()[next]);
            }
            put("]", is_array);
        }
        put("}", 1);
        return good ? OwnedString(object.release()) : nullptr;
    }

private:
    // Shorter names come first, whatever their letters. That is enough, as equal names only have
    // to end up side by side and this order never shows in the output.
    int compare_names(const Member &a, const Member &b) const {
        const size_t length = a.value - a.name, other = b.value - b.name;
        return length != other ? (length < other ? -1 : 1)
                               : memcmp(texts_.text() + a.name, texts_.text() + b.name, length);
    }
    bool link_values() {
        const OwnedBlock<size_t> sorted(allocate<size_t>(n_));
        if (!sorted)
            return false;
        Member *m = members_.get();
        size_t *order = sorted.get();
        std::iota(order, order + n_, 0);
        // Ties go by index, so a chain leads from each member to a later one, and 0 stays free to
        // mean the end. Names A, B, A, A are sorted as 0, 2, 3, 1, which sets next of 0 to 2 and
        // next of 2 to 3.
        std::sort(order, order + n_, [&](size_t a, size_t b) {
            const int r = compare_names(m[a], m[b]);
            return r != 0 ? r < 0 : a < b;
        });
        for (size_t i = 1; i < n_; i++)
            if (compare_names(m[order[i - 1]], m[order[i]]) == 0)
                m[order[i - 1]].next = order[i];
        return true;
    }

    const OutputFlags flags_;
    TextBuilder texts_;
    OwnedBlock<Member> members_;
    size_t n_ = 0;
};

} // namespace

static int add_header(const EntryView &view, JsonMembers &members) {
    EntryHeader header;
    TRY(read_entry_header(view.j, &header));
    TRY(members.add("__CURSOR", header.cursor.get()));
    TRY(members.add("__REALTIME_TIMESTAMP", header.realtime));
    TRY(members.add("__MONOTONIC_TIMESTAMP", header.monotonic));
    TRY(members.add("_BOOT_ID", id128_text(header.boot_id).text));
    TRY(members.add("__SEQNUM", header.seqnum));
    return members.add("__SEQNUM_ID", id128_text(header.seqnum_id).text);
}

static int add_field(const EntryView &view, JsonMembers &members, const char *data, size_t size) {
    // add_header() has already added the boot ID, and a second one would turn that member into an
    // array. Data without a "=" in its first 4096 bytes is passed over without an error.
    if (is_boot_id(data, size) || !memchr(data, '=', std::min(size, JSON_THRESHOLD)))
        return 0;
    size_t name_length;
    TRY(field_name_length(data, size, &name_length));
    // For "_PID=12" the size is 7 and name_length 4, so the value begins at byte 5 and has 7 - 4 -
    // 1 = 2 bytes.
    return field_set_test(view.output_fields, data, name_length)
               ? members.add(data, name_length, data + name_length + 1, size - name_length - 1)
               : 0;
}

static int write_object(const EntryView &view, const char *text) {
    // The text is compact already, and put_text() escapes line ends in values, so it can go out as
    // it is. An event ends with an empty line, and a record of a sequence begins with 0x1e.
    if (view.mode != OUTPUT_JSON_PRETTY && !(view.flags & OUTPUT_COLORS)) {
        (void) fprintf(view.f,
                       view.mode == OUTPUT_JSON_SSE   ? "data: %s\n\n"
                       : view.mode == OUTPUT_JSON_SEQ ? "\x1e%s\n"
                                                      : "%s\n",
                       text);
        return 0;
    }
    OwnedJson object;
    const int r = json_parse(text, {}, Out(object), nullptr, nullptr);
    return r < 0 ? log_error_errno(r, "Failed to allocate JSON object: %m")
                 : json_variant_dump(object.get(),
                                     output_mode_to_json_format_flags(view.mode) |
                                         flag_if(view.flags & OUTPUT_COLORS, JSON_FORMAT_COLOR),
                                     view.f, nullptr);
}

int format_json(const EntryView &view) {
    (void) cv_journal_set_data_threshold(view.j, view.flags & OUTPUT_NO_LIMITS ? 0 : JSON_THRESHOLD);
    JsonMembers members(view.flags);
    TRY(add_header(view, members));
    const void *data;
    size_t size;
    int r;
    // Starts at the first field again, wherever an earlier reader of this entry stopped.
    cv_journal_restart_data(view.j);
    while ((r = cv_journal_enumerate_data(view.j, &data, &size)) > 0)
        TRY(add_field(view, members, static_cast<const char *>(data), size));
    if (r < 0)
        return skip_unreadable(r, "Failed to read journal");
    // No part of the object has been written to the stream yet, so an entry that fails on the way
    // leaves no half object behind.
    const OwnedString text = members.object();
    return text ? write_object(view, text.get()) : log_oom();
}
