/*
 * Declares the command numbers, the functions that take them as variadic arguments, and the macros
 * that write them. A macro stands for a command followed by its arguments, each plain one cast to
 * the type that is read for it, so nested macros unfold into one flat list. Begin and end commands
 * mark the containers in that list, and the nesting is found again from them. The arguments of a
 * command are thus fixed twice, in its macro and in the code that reads them, and the two have to
 * change together.
 */
#pragma once
// Builds a whole JSON value in one call:
//
//     OwnedJson reply;
//     TRY(json_build(Out(reply), JSON_BUILD_OBJECT(
//             JSON_BUILD_PAIR("name", JSON_BUILD_STRING(unit->id)),
//             JSON_BUILD_PAIR_IF(unit->pid > 0, "pid", JSON_BUILD_INTEGER(unit->pid)),
//             JSON_BUILD_PAIR_STRV_NONEMPTY("aliases", unit->aliases))));
//
// The calls read numbers without a type and arguments of varying width, so always write the macros below,
// which bring every argument to the width that is read.
#include "shared/json/json-value.h"

#include <stdarg.h>

// Declared by name only, as the macros do no more than cast pointers to these types.
struct Set;
struct ether_addr;
struct hw_addr_data;
struct in6_addr;
struct in_addr;
struct iovec;
union in_addr_union;

// Makes the value itself. The name is that of the pair it belongs to, or NULL.
typedef int (*JsonBuildCallback)(JsonVariant **ret, const char *name, void *userdata);

// The macros below share these names. A name is not expanded again inside its own macro, so there
// it means the number. The fixed type int is the one in which commands are read back. The order
// counts: numbers from JSON_BUILD_PAIR_UNSIGNED_NONZERO on are handled as whole pairs, so a new
// single value belongs before it.
enum JsonBuildCommand : int {
    // Text must be valid UTF-8, or the build fails with -EUCLEAN.
    JSON_BUILD_STRING,
    JSON_BUILD_INTEGER,
    JSON_BUILD_UNSIGNED,
    JSON_BUILD_REAL,
    JSON_BUILD_BOOLEAN,
    // Elements follow until the matching end. JSON_BUILD_ARRAY() without arguments gives just the
    // two commands, with no stray comma between them.
    JSON_BUILD_ARRAY_BEGIN,
    JSON_BUILD_ARRAY_END,
    // Only pairs may stand up to the matching end; a bare value there gives -EINVAL.
    JSON_BUILD_OBJECT_BEGIN,
    JSON_BUILD_OBJECT_END,
    // Takes the name, after which exactly one value has to follow. A container counts as one.
    JSON_BUILD_PAIR,
    // Takes the condition ahead of the name. The value's arguments are evaluated and read even if
    // the condition is false, so an expression such as unit->id must be valid in that case too.
    JSON_BUILD_PAIR_IF,
    // Has no arguments and so no macro; it is written bare.
    JSON_BUILD_NULL,
    JSON_BUILD_VARIANT,
    JSON_BUILD_VARIANT_ARRAY,
    // The text is parsed even in a pair that is left out, and an error in it ends the build.
    JSON_BUILD_LITERAL,
    JSON_BUILD_STRV,
    // A flat list of names and values in turn, which becomes an array of "NAME=value" strings.
    JSON_BUILD_STRV_ENV_PAIRS,
    JSON_BUILD_BASE64,
    // The vector must not be NULL, even behind a false condition, since it is read in any case.
    JSON_BUILD_IOVEC_BASE64,
    JSON_BUILD_BASE32HEX,
    JSON_BUILD_HEX,
    JSON_BUILD_OCTESCAPE,
    // Takes a pointer to the id, which must not be NULL even in a pair that is left out.
    JSON_BUILD_ID128,
    JSON_BUILD_UUID,
    JSON_BUILD_BYTE_ARRAY,
    JSON_BUILD_HW_ADDR,
    // Gives an array in sorted order, whatever order the set has.
    JSON_BUILD_STRING_SET,
    // Not called when its pair is left out. A callback that fails ends the whole build with its
    // error.
    JSON_BUILD_CALLBACK,
    // From here on a command carries name and value together and leaves the pair out by looking at
    // the value: here 0 is left out.
    JSON_BUILD_PAIR_UNSIGNED_NONZERO,
    // Leaves out UINT64_MAX and keeps 0.
    JSON_BUILD_PAIR_FINITE_USEC,
    JSON_BUILD_PAIR_STRING_NONEMPTY,
    JSON_BUILD_PAIR_STRV_NONEMPTY,
    JSON_BUILD_PAIR_VARIANT_NONNULL,
    // Set by hand, so 33 stays free after JSON_BUILD_PAIR_VARIANT_NONNULL at 32; that number is
    // passed over when read.
    JSON_BUILD_PAIR_IN4_ADDR_NONNULL = 34,
    JSON_BUILD_PAIR_IN6_ADDR_NONNULL,
    // The address comes before the family, in the macro as in the reading code.
    JSON_BUILD_PAIR_IN_ADDR_NONNULL,
    JSON_BUILD_PAIR_ETHER_ADDR_NONNULL,
    // Marks the upper end of the known commands. Greater numbers are ignored together with their
    // meaning, so a command added after this one needs that bound moved and a case of its own.
    JSON_BUILD_PAIR_HW_ADDR_NONNULL,
};

// A wrong order of commands gives -EINVAL, as does a NULL name in a pair that is kept.
CV_API_BEGIN
int json_build(JsonVariant **ret, ...);
// Reads from a copy of the list, so the caller's stays where it was and is still the caller's to
// end.
int json_buildv(JsonVariant **ret, va_list arguments);

// Build a value and edit the one in a variable with it: see json-edit.h.
int json_variant_set_fieldb(JsonVariant **v, const char *field, ...);
// The arguments have to form one complete value, as in json_build, and not a loose row of pairs.
int json_variant_merge_objectb(JsonVariant **v, ...);
// Takes one value as well; several commands in a row without an array around them would be read
// only up to the end of the first.
int json_variant_append_arrayb(JsonVariant **v, ...);
CV_API_END

// Values.
#define JSON_BUILD_STRING(text) JSON_BUILD_STRING, static_cast<const char *>(text) // NULL gives null
#define JSON_BUILD_INTEGER(number) JSON_BUILD_INTEGER, static_cast<int64_t>(number)
#define JSON_BUILD_UNSIGNED(number) JSON_BUILD_UNSIGNED, static_cast<uint64_t>(number)
#define JSON_BUILD_REAL(number) JSON_BUILD_REAL, static_cast<double>(number)
#define JSON_BUILD_BOOLEAN(value) JSON_BUILD_BOOLEAN, static_cast<int>(static_cast<bool>(value))
#define JSON_BUILD_VARIANT(value) JSON_BUILD_VARIANT, static_cast<JsonVariant *>(value)
#define JSON_BUILD_VARIANT_ARRAY(values, n)                                                                  \
    JSON_BUILD_VARIANT_ARRAY, static_cast<JsonVariant **>(values), static_cast<size_t>(n)
#define JSON_BUILD_LITERAL(json) JSON_BUILD_LITERAL, static_cast<const char *>(json)
#define JSON_BUILD_STRV(texts) JSON_BUILD_STRV, static_cast<const char *const *>(texts)
#define JSON_BUILD_STRV_ENV_PAIRS(texts) JSON_BUILD_STRV_ENV_PAIRS, static_cast<const char *const *>(texts)
#define JSON_BUILD_BASE64(bytes, n)                                                                          \
    JSON_BUILD_BASE64, static_cast<const void *>(bytes), static_cast<size_t>(n)
#define JSON_BUILD_IOVEC_BASE64(vector) JSON_BUILD_IOVEC_BASE64, static_cast<const struct iovec *>(vector)
#define JSON_BUILD_BASE32HEX(bytes, n)                                                                       \
    JSON_BUILD_BASE32HEX, static_cast<const void *>(bytes), static_cast<size_t>(n)
#define JSON_BUILD_HEX(bytes, n) JSON_BUILD_HEX, static_cast<const void *>(bytes), static_cast<size_t>(n)
#define JSON_BUILD_OCTESCAPE(bytes, n)                                                                       \
    JSON_BUILD_OCTESCAPE, static_cast<const void *>(bytes), static_cast<size_t>(n)
#define JSON_BUILD_ID128(id) JSON_BUILD_ID128, static_cast<const cv_id128_t *>(id)
#define JSON_BUILD_UUID(id) JSON_BUILD_UUID, static_cast<const cv_id128_t *>(id)
#define JSON_BUILD_BYTE_ARRAY(bytes, n)                                                                      \
    JSON_BUILD_BYTE_ARRAY, static_cast<const void *>(bytes), static_cast<size_t>(n)
#define JSON_BUILD_HW_ADDR(address) JSON_BUILD_HW_ADDR, static_cast<const hw_addr_data *>(address)
#define JSON_BUILD_STRING_SET(set) JSON_BUILD_STRING_SET, static_cast<Set *>(set)
#define JSON_BUILD_CALLBACK(callback, userdata)                                                              \
    JSON_BUILD_CALLBACK, static_cast<JsonBuildCallback>(callback), static_cast<void *>(userdata)
#define JSON_BUILD_ARRAY(...) JSON_BUILD_ARRAY_BEGIN, __VA_ARGS__ __VA_OPT__(, ) JSON_BUILD_ARRAY_END

// Objects and their pairs. A pair whose condition doesn't hold is left out with its value.
#define JSON_BUILD_OBJECT(...) JSON_BUILD_OBJECT_BEGIN, __VA_ARGS__ __VA_OPT__(, ) JSON_BUILD_OBJECT_END
#define JSON_BUILD_PAIR(name, ...) JSON_BUILD_PAIR, static_cast<const char *>(name), __VA_ARGS__
#define JSON_BUILD_PAIR_IF(condition, name, ...)                                                             \
    JSON_BUILD_PAIR_IF, static_cast<int>(static_cast<bool>(condition)), static_cast<const char *>(name),     \
        __VA_ARGS__
#define JSON_BUILD_PAIR_UNSIGNED_NONZERO(name, number)                                                       \
    JSON_BUILD_PAIR_UNSIGNED_NONZERO, static_cast<const char *>(name), static_cast<uint64_t>(number)
#define JSON_BUILD_PAIR_FINITE_USEC(name, usec)                                                              \
    JSON_BUILD_PAIR_FINITE_USEC, static_cast<const char *>(name), static_cast<uint64_t>(usec)
#define JSON_BUILD_PAIR_STRING_NONEMPTY(name, text)                                                          \
    JSON_BUILD_PAIR_STRING_NONEMPTY, static_cast<const char *>(name), static_cast<const char *>(text)
#define JSON_BUILD_PAIR_STRV_NONEMPTY(name, texts)                                                           \
    JSON_BUILD_PAIR_STRV_NONEMPTY, static_cast<const char *>(name), static_cast<const char *const *>(texts)
#define JSON_BUILD_PAIR_VARIANT_NONNULL(name, value)                                                         \
    JSON_BUILD_PAIR_VARIANT_NONNULL, static_cast<const char *>(name), static_cast<JsonVariant *>(value)
#define JSON_BUILD_PAIR_IN4_ADDR_NONNULL(name, address)                                                      \
    JSON_BUILD_PAIR_IN4_ADDR_NONNULL, static_cast<const char *>(name), static_cast<const in_addr *>(address)
#define JSON_BUILD_PAIR_IN6_ADDR_NONNULL(name, address)                                                      \
    JSON_BUILD_PAIR_IN6_ADDR_NONNULL, static_cast<const char *>(name), static_cast<const in6_addr *>(address)
#define JSON_BUILD_PAIR_IN_ADDR_NONNULL(name, address, family)                                               \
    JSON_BUILD_PAIR_IN_ADDR_NONNULL, static_cast<const char *>(name),                                        \
        static_cast<const in_addr_union *>(address), static_cast<int>(family)
#define JSON_BUILD_PAIR_ETHER_ADDR_NONNULL(name, address)                                                    \
    JSON_BUILD_PAIR_ETHER_ADDR_NONNULL, static_cast<const char *>(name),                                     \
        static_cast<const ether_addr *>(address)
#define JSON_BUILD_PAIR_HW_ADDR_NONNULL(name, address)                                                       \
    JSON_BUILD_PAIR_HW_ADDR_NONNULL, static_cast<const char *>(name),                                        \
        static_cast<const hw_addr_data *>(address)

// Frequent pairs in short.
#define JSON_BUILD_PAIR_STRING(name, text) JSON_BUILD_PAIR(name, JSON_BUILD_STRING(text))
#define JSON_BUILD_PAIR_INTEGER(name, number) JSON_BUILD_PAIR(name, JSON_BUILD_INTEGER(number))
#define JSON_BUILD_PAIR_UNSIGNED(name, number) JSON_BUILD_PAIR(name, JSON_BUILD_UNSIGNED(number))
#define JSON_BUILD_PAIR_BOOLEAN(name, value) JSON_BUILD_PAIR(name, JSON_BUILD_BOOLEAN(value))
#define JSON_BUILD_PAIR_STRV(name, texts) JSON_BUILD_PAIR(name, JSON_BUILD_STRV(texts))
#define JSON_BUILD_PAIR_VARIANT(name, value) JSON_BUILD_PAIR(name, JSON_BUILD_VARIANT(value))
