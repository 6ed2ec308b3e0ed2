#pragma once
// How JSON values lie in memory, for those who make many of them at once.
//
// A record describes one value. A container is followed by the records of its elements in the same block; in
// an object keys and values take turns. Small values lie in their elements, others are referred to.
#include "fundamental/memory-blocks.h"
#include "shared/json/json-value.h"

#include <limits.h>
#include <string.h>

// The text that values were read from.
struct JsonSource {
    unsigned n_ref;
    unsigned max_line, max_column; // the largest position of a value: annotations are aligned by it
    char name[4];                  // as long as it needs to be
};

struct JsonVariant {
    union {
        unsigned n_ref; // of a value that stands alone
        unsigned index; // of an element: how many others lie between it and its container
    };
    unsigned line, column; // 0 when they aren't known
    uint16_t depth;        // 0 for everything but a container with elements
    JsonVariantType type : 8;
    bool is_embedded : 1;  // an element
    bool is_reference : 1; // stands for another value, which isn't a reference itself
    bool sensitive : 1;    // of a reference: not used, the value itself says so
    bool sorted : 1;
    bool normalized : 1;
    JsonSource *source;
    union {
        bool boolean;
        int64_t integer;
        uint64_t unsigned_integer;
        double real;
        size_t n_elements;
        JsonVariant *reference;
        char short_text[8]; // goes on behind the record when the value stands alone
    };

    char *text() { return reinterpret_cast<char *>(this) + offsetof(JsonVariant, short_text); }
    JsonVariant *elements() { return this + 1; }
    bool is_container() const { return type == JSON_VARIANT_ARRAY || type == JSON_VARIANT_OBJECT; }
    bool has_position() const { return source || line || column; }
};
static_assert(sizeof(JsonVariant) == 32);

constexpr size_t JSON_SHORT_TEXT_MAX = 7;
constexpr unsigned JSON_DEPTH_MAX = 2048;

// Whether there is a record on the heap.
inline bool json_variant_is_regular(const JsonVariant *v) {
    const uintptr_t handle = reinterpret_cast<uintptr_t>(v);
    return handle >= 10 && !(handle & 1);
}
// A text of the program, which is followed by the byte that the handle points to.
inline bool json_variant_is_constant_text(const JsonVariant *v) {
    const uintptr_t handle = reinterpret_cast<uintptr_t>(v);
    return handle >= 10 && handle & 1;
}
inline unsigned json_variant_n_ref(const JsonVariant *v) {
    return json_variant_is_regular(v) && !v->is_embedded ? v->n_ref : 0;
}
// The value that a reference stands for.
inline JsonVariant *json_variant_followed(JsonVariant *v) {
    return json_variant_is_regular(v) && v->is_reference ? v->reference : v;
}
// The one handle that stands for a value: a constant where there is one.
JsonVariant *json_variant_formalize(JsonVariant *v);

// Conversions that keep the value. The range comes first: outside of it they would be undefined.
inline bool json_real_fits_integer(double value) {
    return value >= -0x1p63 && value < 0x1p63 && static_cast<double>(static_cast<int64_t>(value)) == value;
}
inline bool json_real_fits_unsigned(double value) {
    return value >= 0 && value < 0x1p64 && static_cast<double>(static_cast<uint64_t>(value)) == value;
}
inline bool json_real_is_whole(double value) {
    return json_real_fits_integer(value) || json_real_fits_unsigned(value);
}

// Records that stand for plain values.
constexpr JsonVariant json_record(JsonVariantType type) {
    return {.type = type, .sorted = true, .normalized = true, .integer = 0};
}
inline JsonVariant json_record(int64_t value) {
    return {.type = JSON_VARIANT_INTEGER, .sorted = true, .normalized = true, .integer = value};
}
inline JsonVariant json_record(uint64_t value) {
    return {.type = JSON_VARIANT_UNSIGNED, .sorted = true, .normalized = true, .unsigned_integer = value};
}
inline JsonVariant json_record(bool value) {
    return {.type = JSON_VARIANT_BOOLEAN, .sorted = true, .normalized = true, .boolean = value};
}
// Null when the number isn't finite.
inline JsonVariant json_record(double value) {
    if (!__builtin_isfinite(value))
        return json_record(JSON_VARIANT_NULL);
    return {
        .type = JSON_VARIANT_REAL, .sorted = true, .normalized = json_real_is_whole(value), .real = value};
}
// Makes a record of a text that is known to be valid; a long one is stored on the heap.
int json_text_record(JsonVariant *ret, const char *text, size_t length);
// A record that refers to a value, whose reference it takes over.
JsonVariant json_reference_record(JsonVariant *v);
// A record of any value, with a reference of its own where it needs one.
JsonVariant json_variant_record(JsonVariant *v);
// Gives up what a record holds.
void json_record_release(JsonVariant *record);

// Lets a container know of an element that was written into it, and of the end.
inline void json_container_count(JsonVariant *container, JsonVariant *element, size_t index) {
    element->is_embedded = true;
    element->index = static_cast<unsigned>(index);
    if (element->depth >= container->depth)
        container->depth = static_cast<uint16_t>(element->depth + 1);
    if (!element->normalized)
        container->normalized = false;
}
int json_container_complete(JsonVariant *container); // -ELNRNG: it is nested too deeply

// Makes a value that stands alone, which takes over what the record holds.
int json_variant_from_record(JsonVariant **ret, JsonVariant *record);
// Adds an element to an array that nobody else holds. The array moves when it has to grow.
int json_array_take(JsonVariant **array, JsonVariant *record);

JsonSource *json_source_new(const char *name);
JsonSource *json_source_ref(JsonSource *source);
JsonSource *json_source_unref(JsonSource *source);
using OwnedJsonSource = Owned<JsonSource, json_source_unref>;

void json_variant_copy_source(JsonVariant *to, JsonVariant *from);
