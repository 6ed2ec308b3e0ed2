#pragma once
// How a record becomes lines of a stream, to the executor program or the next manager, and is read back: one
// table for each record, which the writer and the reader both walk. A line that is missing leaves its field as
// it was.
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/collections/bit-sets.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"

#include <span>
#include <type_traits>

template <typename Record> struct StreamLine {
    const char *key; // with "-" at its end: the first part of a family of keys
    int (*write)(const Record &r, const char *key, FILE *f, FDSet *fds);
    int (*read)(Record &r, const char *value, FDSet *fds);
    const char *what = nullptr; // in complaints, where they don't show the key
};

template <typename Record, size_t n>
const StreamLine<Record> *line_of(const StreamLine<Record> (&lines)[n], const char *key) {
    for (const StreamLine<Record> &line : lines)
        if (streq(line.key, key))
            return &line;
    return nullptr;
}

template <typename Record, size_t n>
int write_section(const StreamLine<Record> (&lines)[n], const Record &r, FILE *f, FDSet *fds) {
    for (const StreamLine<Record> &line : lines)
        TRY(line.write(r, line.key, f, fds));
    fputc('\n', f);
    return 0;
}

// What stands behind the key; for a family, that begins with the rest of the key.
inline const char *value_of_line(const char *line, const char *key) {
    const char *rest = startswith(line, key);
    return !rest || endswith(key, "-") ? rest : *rest == '=' ? rest + 1 : nullptr;
}

template <typename Record, size_t n>
int read_section(const StreamLine<Record> (&lines)[n], Record &r, FILE *f, FDSet *fds) {
    for (;;) {
        OwnedSecret text; // it may hold a credential
        if (TRY(deserialize_read_line(f, Out(text))) == 0)
            return 0;
        const char *value = nullptr;
        for (const StreamLine<Record> &line : lines)
            if ((value = value_of_line(text.get(), line.key))) {
                TRY(line.read(r, value, fds));
                break;
            }
        if (!value) // its value may be a secret
            log_warning("Failed to parse serialized line, ignoring: %.*s",
                        static_cast<int>(strcspn(text.get(), "=")), text.get());
    }
}

// ---- Fields of the common kinds ----

template <typename Number> int write_number(FILE *f, const char *key, Number value) {
    if constexpr (std::is_signed_v<Number>)
        return serialize_item_format(f, key, "%ld", static_cast<long>(value));
    else
        return serialize_item_format(f, key, "%lu", static_cast<unsigned long>(value));
}
inline int read_number(const char *value, int *ret) { return safe_atoi(value, ret); }
inline int read_number(const char *value, unsigned *ret) { return safe_atou(value, ret); }
inline int read_number(const char *value, unsigned long *ret) { return safe_atollu(value, ret); }

int write_ranges(FILE *f, const char *key, const CPUSet &set);
int read_ranges(const char *value, CPUSet *set); // -EINVAL when it has been read before

// Pieces of a line that may hold any character: what separates the pieces, or words, is escaped.
[[nodiscard]] OwnedString escape_piece(const char *text, const char *separators);
int next_piece(const char **cursor, char **ret, const char *separators); // and undoes the escapes

// A line in terms of the record r. Each table names its record StreamRecord and its keys' start KEY.
#define LINE(key_end, write_it, read_it)                                                                     \
    {                                                                                                        \
        KEY key_end,                                                                                         \
            []([[maybe_unused]] const StreamRecord &r, [[maybe_unused]] const char *key,                     \
               [[maybe_unused]] FILE *f, [[maybe_unused]] FDSet *fds) -> int { return write_it; },           \
            []([[maybe_unused]] StreamRecord &r, [[maybe_unused]] const char *value,                         \
               [[maybe_unused]] FDSet *fds) -> int { return read_it; }                                       \
    }
#define CALLED(name, ...)                                                                                    \
    [] {                                                                                                     \
        StreamLine<StreamRecord> line = __VA_ARGS__;                                                         \
        line.what = name;                                                                                    \
        return line;                                                                                         \
    }()
#define STORE(field, result)                                                                                 \
    ({                                                                                                       \
        field = static_cast<std::remove_reference_t<decltype(field)>>(TRY(result));                          \
        0;                                                                                                   \
    })
#define TEXT(key_end, field) LINE(key_end, serialize_item(f, key, r.field), free_and_strdup(&r.field, value))
#define TEXTS(key_end, field)                                                                                \
    LINE(key_end, serialize_strv(f, key, const_cast<strv_view>(r.field)), deserialize_strv(value, &r.field))
#define TEXT_SET(key_end, field)                                                                             \
    LINE(key_end, serialize_string_set(f, key, r.field), set_put_strdup(&r.field, value))
#define FLAG(key_end, field)                                                                                 \
    LINE(key_end, serialize_bool_elide(f, key, r.field), STORE(r.field, parse_boolean(value)))
#define YES_NO(key_end, field)                                                                               \
    LINE(key_end, serialize_item(f, key, yes_no(r.field)), STORE(r.field, parse_boolean(value)))
#define NUMBER_IF(key_end, field, condition)                                                                 \
    LINE(key_end, (condition) ? write_number(f, key, r.field) : 0, read_number(value, &r.field))
#define NUMBER(key_end, field) NUMBER_IF(key_end, field, true)
#define TIME_SPAN(key_end, field)                                                                            \
    LINE(key_end, serialize_usec(f, key, r.field), deserialize_usec(value, &r.field))
#define NAME(key_end, field, names)                                                                          \
    LINE(key_end, serialize_item(f, key, names##_to_string(r.field)),                                        \
         STORE(r.field, names##_from_string(value)))
#define RANGES(key_end, field) LINE(key_end, write_ranges(f, key, r.field), read_ranges(value, &r.field))
