#pragma once
// JSON values. They never change once they are made and are shared by counting references. A handle is NULL
// (no value), one of nine constants, a constant text of the program, or a value on the heap.
//
//     OwnedJson names;
//     TRY(json_variant_new_array_strv(Out(names), unit->names));
//     for (JsonVariant *name : json_elements(names.get()))
//         puts(json_variant_string(name));
#include "basic/identifier-type.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <errno.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

struct JsonVariant;

enum JsonVariantType : int {
    JSON_VARIANT_STRING,
    JSON_VARIANT_INTEGER,
    JSON_VARIANT_UNSIGNED,
    JSON_VARIANT_REAL,
    JSON_VARIANT_NUMBER, // any of the three above; no value has this type itself
    JSON_VARIANT_BOOLEAN,
    JSON_VARIANT_ARRAY,
    JSON_VARIANT_OBJECT,
    JSON_VARIANT_NULL,
    _JSON_VARIANT_TYPE_MAX,
    _JSON_VARIANT_TYPE_INVALID = -EINVAL,
};

// These handles need neither memory nor references.
#define JSON_VARIANT_CONST_TRUE (reinterpret_cast<JsonVariant *>(1))
#define JSON_VARIANT_CONST_FALSE (reinterpret_cast<JsonVariant *>(2))
#define JSON_VARIANT_CONST_NULL (reinterpret_cast<JsonVariant *>(3))
#define JSON_VARIANT_CONST_ZERO_INTEGER (reinterpret_cast<JsonVariant *>(4))
#define JSON_VARIANT_CONST_ZERO_UNSIGNED (reinterpret_cast<JsonVariant *>(5))
#define JSON_VARIANT_CONST_ZERO_REAL (reinterpret_cast<JsonVariant *>(6))
#define JSON_VARIANT_CONST_EMPTY_STRING (reinterpret_cast<JsonVariant *>(7))
#define JSON_VARIANT_CONST_EMPTY_ARRAY (reinterpret_cast<JsonVariant *>(8))
#define JSON_VARIANT_CONST_EMPTY_OBJECT (reinterpret_cast<JsonVariant *>(9))

// A value that stands for a text literal, without a copy: JSON_VARIANT_STRING_CONST("active")
#define JSON_VARIANT_STRING_CONST(text)                                                                      \
    ({                                                                                                       \
        alignas(2) static constexpr char macro_text[] = text;                                                \
        json_constant_text(macro_text);                                                                      \
    })

CV_API_BEGIN
// Constructors return 0 and a new reference. -EUCLEAN: not valid UTF-8, -ELNRNG: nested too deeply.
int json_variant_new_stringn(JsonVariant **ret, const char *text, size_t length); // SIZE_MAX: up to the NUL
int json_variant_new_base64(JsonVariant **ret, const void *bytes, size_t length);
int json_variant_new_base32hex(JsonVariant **ret, const void *bytes, size_t length);
int json_variant_new_hex(JsonVariant **ret, const void *bytes, size_t length);
int json_variant_new_octescape(JsonVariant **ret, const void *bytes, size_t length);
int json_variant_new_id128(JsonVariant **ret, cv_id128_t id);
int json_variant_new_uuid(JsonVariant **ret, cv_id128_t id);
int json_variant_new_integer(JsonVariant **ret, int64_t value);
int json_variant_new_unsigned(JsonVariant **ret, uint64_t value);
int json_variant_new_real(JsonVariant **ret, double value); // null when it isn't finite
int json_variant_new_boolean(JsonVariant **ret, bool value);
int json_variant_new_null(JsonVariant **ret);
int json_variant_new_array(JsonVariant **ret, JsonVariant *const elements[], size_t n);
int json_variant_new_array_bytes(JsonVariant **ret, const void *bytes, size_t n);
int json_variant_new_array_strv(JsonVariant **ret, const char *const *texts);
int json_variant_new_object(JsonVariant **ret, JsonVariant *const keys_and_values[], size_t n);

JsonVariant *json_variant_ref(JsonVariant *v);
JsonVariant *json_variant_unref(JsonVariant *v);
void json_variant_unref_many(JsonVariant **array, size_t n); // frees the array, too

const char *json_variant_type_to_string(JsonVariantType type);
JsonVariantType json_variant_type_from_string(const char *name);
JsonVariantType json_variant_type(JsonVariant *v);
// A number has every numeric type that can hold it without loss.
bool json_variant_has_type(JsonVariant *v, JsonVariantType type);
// NULL, null, or a container without elements.
bool json_variant_is_blank_object(JsonVariant *v);
bool json_variant_is_blank_array(JsonVariant *v);

// What a value of another type gives: NULL, false or 0. Results belong to the value.
const char *json_variant_string(JsonVariant *v);
bool json_variant_boolean(JsonVariant *v);
int64_t json_variant_integer(JsonVariant *v);
uint64_t json_variant_unsigned(JsonVariant *v);
double json_variant_real(JsonVariant *v);
bool json_variant_is_negative(JsonVariant *v);
size_t json_variant_elements(JsonVariant *v); // of an object: its keys and values
JsonVariant *json_variant_by_index(JsonVariant *v, size_t index);
JsonVariant *json_variant_by_key(JsonVariant *v, const char *key);
JsonVariant *json_variant_by_key_full(JsonVariant *v, const char *key, JsonVariant **ret_key);

// Decode a text value into a new buffer.
int json_variant_unbase64(JsonVariant *v, void **ret, size_t *ret_size);
int json_variant_unhex(JsonVariant *v, void **ret, size_t *ret_size);

// A sensitive value is erased when it is freed, with everything it holds.
void json_variant_sensitive(JsonVariant *v);
bool json_variant_is_sensitive(JsonVariant *v);
bool json_variant_holds_secrets(JsonVariant *v); // itself or anywhere inside: its text belongs into no log

// Where a value was read from; outputs may be NULL.
int json_variant_get_source(JsonVariant *v, const char **ret_source, unsigned *ret_line,
                            unsigned *ret_column);

// Sorted: the keys of an object rise strictly. Normalized: everything inside is, too, and no real is a
// fraction.
bool json_variant_is_sorted(JsonVariant *v);
bool json_variant_is_normalized(JsonVariant *v);
CV_API_END

using OwnedJson = Owned<JsonVariant, json_variant_unref>;

inline int json_variant_new_string(JsonVariant **ret, const char *text) {
    return json_variant_new_stringn(ret, text, SIZE_MAX);
}
inline bool json_variant_is_string(JsonVariant *v) { return json_variant_has_type(v, JSON_VARIANT_STRING); }
inline bool json_variant_is_integer(JsonVariant *v) { return json_variant_has_type(v, JSON_VARIANT_INTEGER); }
inline bool json_variant_is_unsigned(JsonVariant *v) {
    return json_variant_has_type(v, JSON_VARIANT_UNSIGNED);
}
inline bool json_variant_is_number(JsonVariant *v) { return json_variant_has_type(v, JSON_VARIANT_NUMBER); }
inline bool json_variant_is_boolean(JsonVariant *v) { return json_variant_has_type(v, JSON_VARIANT_BOOLEAN); }
inline bool json_variant_is_array(JsonVariant *v) { return json_variant_has_type(v, JSON_VARIANT_ARRAY); }
inline bool json_variant_is_object(JsonVariant *v) { return json_variant_has_type(v, JSON_VARIANT_OBJECT); }
inline bool json_variant_is_null(JsonVariant *v) { return json_variant_has_type(v, JSON_VARIANT_NULL); }

// The text has to begin at an even address and to live as long as every value that holds it.
inline JsonVariant *json_constant_text(const char *text) {
    return reinterpret_cast<JsonVariant *>(reinterpret_cast<uintptr_t>(text) + 1);
}

// What json_elements() and json_members() loop over. Other values than containers have none.
template <typename Item, size_t step, auto item> class JsonRange {
public:
    class Position {
    public:
        Position(JsonVariant *v, size_t index) : v_(v), index_(index) {}
        Item operator*() const { return item(v_, index_); }
        Position &operator++() { return index_ += step, *this; }
        bool operator!=(const Position &other) const { return index_ != other.index_; }

    private:
        JsonVariant *v_;
        size_t index_;
    };

    explicit JsonRange(JsonVariant *v) : v_(v), end_(json_variant_elements(v)) {}
    Position begin() const { return Position(v_, 0); }
    Position end() const { return Position(v_, end_); }

private:
    JsonVariant *v_;
    size_t end_;
};

// for (JsonVariant *element : json_elements(array))
inline auto json_elements(JsonVariant *array) {
    return JsonRange<JsonVariant *, 1, json_variant_by_index>(array);
}

// for (auto [name, value] : json_members(object))
struct JsonMember {
    const char *name;
    JsonVariant *value;
};
inline JsonMember json_member_at(JsonVariant *object, size_t index) {
    return {json_variant_string(json_variant_by_index(object, index)),
            json_variant_by_index(object, index + 1)};
}
inline auto json_members(JsonVariant *object) { return JsonRange<JsonMember, 2, json_member_at>(object); }
