#pragma once
// Compares JSON values and edits the one that a variable holds: the variable gets a new value, which is
// sensitive when the old one was. After a failure it has its old one.
//
//     OwnedJson record;
//     TRY(json_variant_set_field_string(InOut(record), "realName", name));
#include "shared/json/json-value.h"

CV_API_BEGIN
// Numbers are equal whatever their types, objects whatever their order.
bool json_variant_equal(JsonVariant *a, JsonVariant *b);
JsonVariant *json_variant_find(JsonVariant *array, JsonVariant *value); // NULL when it isn't there

// In these, NULL and null count as an empty container.
int json_variant_append_array(JsonVariant **v, JsonVariant *element);
int json_variant_append_array_nodup(JsonVariant **v, JsonVariant *element);
// Removes members and returns how many.
int json_variant_filter(JsonVariant **v, const char *const *keys);
// The member goes to the end, in place of every one that has the name. Returns 1.
int json_variant_set_field(JsonVariant **v, const char *field, JsonVariant *value);
int json_variant_set_field_string(JsonVariant **v, const char *field, const char *value);
int json_variant_set_field_integer(JsonVariant **v, const char *field, int64_t value);
int json_variant_set_field_unsigned(JsonVariant **v, const char *field, uint64_t value);
int json_variant_set_field_boolean(JsonVariant **v, const char *field, bool value);
int json_variant_set_field_strv(JsonVariant **v, const char *field, const char *const *values);
// Members of the second object take the place of those with their names. 1: changed, 0: there was nothing to
// add.
int json_variant_merge_object(JsonVariant **v, JsonVariant *more);

// A vector with copies of the texts in an array.
int json_variant_strv(JsonVariant *v, char ***ret);

// Order members by their keys, only of this object or in the whole tree. 1: changed, 0: it was in order,
// -ENOTUNIQ: a key is there twice, -EMEDIUMTYPE: a real with a fraction can't be normalized.
int json_variant_sort(JsonVariant **v);
int json_variant_normalize(JsonVariant **v);
int json_cmp_strings(JsonVariant *const *a, JsonVariant *const *b);
CV_API_END
