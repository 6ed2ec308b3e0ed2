#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/text/unicode-text.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "shared/journal/entry-formatters.h"
#include "shared/journal/entry-output.h"
#include "shared/json/json-edit.h"
#include "shared/json/json-write.h"

#include <algorithm>
#include <string.h>

// A field of this size, with its name, is left out.
constexpr size_t JSON_THRESHOLD = 4096;

namespace {

// All values of one field of the entry.
struct JsonFieldData {
    OwnedJson name, values;
};

} // namespace

static void *free_field(JsonFieldData *field) { return destroy_object(field); }

// The keys lie in the names.
const hash_ops json_data_hash_ops_free = typed_hash_ops<string_hash_func, strcmp, nullptr, free_field>;

static int json_value(const char *value, size_t length, JsonVariant **ret) {
    return utf8_is_printable(value, length) ? json_variant_new_stringn(ret, value, length)
                                            : json_variant_new_array_bytes(ret, value, length);
}

static int update_json_data(Hashmap *fields, OutputFlags flags, const char *name, const char *value,
                            size_t length) {
    OwnedJson v;
    int r = !(flags & OUTPUT_NO_LIMITS) && strlen(name) + 1 + length >= JSON_THRESHOLD
                ? json_variant_new_null(Out(v))
                : json_value(value, length, Out(v));
    if (r < 0)
        return log_error_errno(r, "Failed to allocate JSON data: %m");
    if (JsonFieldData *known = hashmap_get<JsonFieldData>(fields, name)) {
        r = json_variant_append_array(InOut(known->values), v.get());
        return r < 0 ? log_error_errno(r, "Failed to append JSON value into array: %m") : 0;
    }

    Owned<JsonFieldData, free_field> field(make_object<JsonFieldData>());
    if (!field)
        return log_oom();
    r = json_variant_new_string(Out(field->name), name);
    if (r < 0)
        return log_error_errno(r, "Failed to allocate JSON name variant: %m");
    r = json_variant_append_array(InOut(field->values), v.get());
    if (r < 0)
        return log_error_errno(r, "Failed to create JSON value array: %m");
    r = hashmap_put(fields, json_variant_string(field->name.get()), field.get());
    if (r < 0)
        return log_error_errno(r, "Failed to insert JSON data into hashmap: %m");
    (void) field.release();
    return 0;
}

static int update_json_data_split(const EntryView &view, Hashmap *fields, const char *data, size_t size) {
    const char *equals = static_cast<const char *>(memchr(data, '=', std::min(size, JSON_THRESHOLD)));
    if (is_boot_id(data, size) || !equals)
        return 0;
    size_t name_length;
    TRY(field_name_length(data, size, &name_length));
    if (!field_set_test(view.output_fields, data, name_length))
        return 0;
    char name[FIELD_NAME_MAX + 1];
    (void) strnscpy_full(name, sizeof name, data, name_length, nullptr);
    return update_json_data(fields, view.flags, name, equals + 1, size - name_length - 1);
}

static int add_header(const EntryView &view, Hashmap *fields) {
    EntryHeader header;
    TRY(read_entry_header(view.j, &header));
    const auto add = [&](const char *name, const char *value) {
        return update_json_data(fields, view.flags, name, value, strlen(value));
    };
    const auto add_number = [&](const char *name, uint64_t number) {
        char text[21];
        (void) snprintf(text, sizeof text, "%lu", number);
        return add(name, text);
    };
    TRY(add("__CURSOR", header.cursor.get()));
    TRY(add_number("__REALTIME_TIMESTAMP", header.realtime));
    TRY(add_number("__MONOTONIC_TIMESTAMP", header.monotonic));
    TRY(add("_BOOT_ID", id128_text(header.boot_id).text));
    TRY(add_number("__SEQNUM", header.seqnum));
    return add("__SEQNUM_ID", id128_text(header.seqnum_id).text);
}

static int build_object(const Hashmap *fields, JsonVariant **ret) {
    const OwnedBlock<JsonVariant *> members(allocate<JsonVariant *>(2 * hashmap_size(fields)));
    if (!members)
        return log_oom();
    size_t n = 0;
    for (const JsonFieldData *field : values<JsonFieldData>(fields)) {
        JsonVariant *const all = field->values.get();
        members[n++] = field->name.get();
        members[n++] = json_variant_elements(all) == 1 ? json_variant_by_index(all, 0) : all;
    }
    const int r = json_variant_new_object(ret, members.get(), n);
    return r < 0 ? log_error_errno(r, "Failed to allocate JSON object: %m") : 0;
}

int format_json(const EntryView &view) {
    (void) cv_journal_set_data_threshold(view.j, view.flags & OUTPUT_NO_LIMITS ? 0 : JSON_THRESHOLD);
    const OwnedHashmap fields(hashmap_new(&json_data_hash_ops_free));
    if (!fields)
        return log_oom();
    TRY(add_header(view, fields.get()));

    const void *data;
    size_t size;
    int r;
    cv_journal_restart_data(view.j);
    while ((r = cv_journal_enumerate_data(view.j, &data, &size)) > 0)
        TRY(update_json_data_split(view, fields.get(), static_cast<const char *>(data), size));
    if (r < 0)
        return skip_unreadable(r, "Failed to read journal");

    OwnedJson object;
    TRY(build_object(fields.get(), Out(object)));
    return json_variant_dump(object.get(),
                             output_mode_to_json_format_flags(view.mode) |
                                 flag_if(view.flags & OUTPUT_COLORS, JSON_FORMAT_COLOR),
                             view.f, nullptr);
}

void json_escape(FILE *f, const char *value, size_t length, OutputFlags flags) {
    check(f);
    check(value);
    if (!(flags & OUTPUT_NO_LIMITS)) {
        if (length >= JSON_THRESHOLD) {
            (void) fputs("null", f);
            return;
        }
        if (!utf8_is_printable(value, length)) {
            for (size_t i = 0; i < length; i++)
                (void) fprintf(f, "%s%u", i == 0 ? "[ " : ", ", static_cast<uint8_t>(value[i]));
            (void) fputs(" ]", f);
            return;
        }
    }
    (void) fputc('"', f);
    size_t plain = 0; // where the bytes begin that need no escape and aren't written yet
    for (size_t i = 0; i < length; i++) {
        const uint8_t c = static_cast<uint8_t>(value[i]);
        if (c >= ' ' && c != '"' && c != '\\')
            continue;
        (void) fwrite(value + plain, 1, i - plain, f);
        plain = i + 1;
        if (c == '\n')
            (void) fputs("\\n", f);
        else if (c < ' ')
            (void) fprintf(f, "\\u%04x", c);
        else
            (void) fprintf(f, "\\%c", c);
    }
    (void) fwrite(value + plain, 1, length - plain, f);
    (void) fputc('"', f);
}
