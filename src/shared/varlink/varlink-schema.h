#pragma once
// Descriptions of Varlink interfaces: the methods, errors and types that peers may use with each other. They
// are written as interface-definition text, and the JSON parameters of calls and answers are checked against
// them.
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"

#include <errno.h>
#include <stdint.h>
#include <stdio.h>

struct JsonVariant;
struct VarlinkSymbol;

enum VarlinkSymbolType : int32_t {
    VARLINK_ENUM_TYPE,
    VARLINK_STRUCT_TYPE,
    VARLINK_METHOD,
    VARLINK_ERROR,
    _VARLINK_SYMBOL_TYPE_MAX,
    _VARLINK_SYMBOL_TYPE_INVALID = -EINVAL, // not known yet; for lookups: any
};

enum VarlinkFieldType : int32_t {
    VARLINK_FIELD_END, // marks the end of a symbol's fields
    VARLINK_FIELD_STRUCT,
    VARLINK_FIELD_ENUM,
    VARLINK_FIELD_NAMED,
    VARLINK_FIELD_BOOL,
    VARLINK_FIELD_INT,
    VARLINK_FIELD_FLOAT,
    VARLINK_FIELD_STRING,
    VARLINK_FIELD_OBJECT,
    VARLINK_ENUM_VALUE,
    _VARLINK_FIELD_TYPE_MAX,
};

enum VarlinkFieldFlags : uint32_t {
    VARLINK_FIELD_ARRAY = 1u << 0,
    VARLINK_FIELD_MAP = 1u << 1, // an object whose members all have the type
    VARLINK_FIELD_NULLABLE = 1u << 2,
};
CV_FLAGS(VarlinkFieldFlags);

enum VarlinkFieldDirection : int32_t {
    VARLINK_DIR_REGULAR,
    VARLINK_DIR_INPUT,
    VARLINK_DIR_OUTPUT,
};

struct VarlinkField {
    const char *name;
    VarlinkFieldType field_type;
    VarlinkFieldFlags field_flags;
    VarlinkFieldDirection field_direction;
    const VarlinkSymbol *symbol; // a nested list, which the field owns, or the named type
    const char *named_type;
};

struct VarlinkSymbol {
    const char *name; // NULL for a nested list
    VarlinkSymbolType symbol_type;
    VarlinkField fields[0]; // as many as there are; those of a method begin with the input
};

struct VarlinkInterface {
    const char *name;
    const VarlinkSymbol *symbols[0]; // ended by NULL
};

CV_API_BEGIN
// Writes the description to the stream, NULL being standard output. Colours: 0 no, 1 yes, -1 where they are
// wanted.
int varlink_idl_dump(FILE *f, int use_colors, const VarlinkInterface *interface);
int varlink_idl_format(const VarlinkInterface *interface, char **ret);

// Only for descriptions on the heap, such as varlink_idl_parse() makes.
VarlinkSymbol *varlink_symbol_free(VarlinkSymbol *symbol);
VarlinkInterface *varlink_interface_free(VarlinkInterface *interface);

const VarlinkSymbol *varlink_idl_find_symbol(const VarlinkInterface *interface, VarlinkSymbolType type,
                                             const char *name);
const VarlinkField *varlink_idl_find_field(const VarlinkSymbol *symbol, const char *name);

// 1: the parameters fit, 0: there is no description to check them against. On failure *ret_bad_field names
// what doesn't fit, as long as the description and the parameters live.
int varlink_idl_validate_method_call(const VarlinkSymbol *method, JsonVariant *parameters,
                                     const char **ret_bad_field);
int varlink_idl_validate_method_reply(const VarlinkSymbol *method, JsonVariant *parameters,
                                      const char **ret_bad_field);
int varlink_idl_validate_error(const VarlinkSymbol *error, JsonVariant *parameters,
                               const char **ret_bad_field);
CV_API_END

using OwnedVarlinkSymbol = Owned<VarlinkSymbol, varlink_symbol_free>;
using OwnedVarlinkInterface = Owned<VarlinkInterface, varlink_interface_free>;

// for (const VarlinkField &field : each_field(symbol))
struct VarlinkFieldRange {
    struct End {};
    struct Position {
        const VarlinkField *at;
        const VarlinkField &operator*() const { return *at; }
        Position &operator++() { return ++at, *this; }
        bool operator!=(End) const { return at->field_type != VARLINK_FIELD_END; }
    };
    const VarlinkField *first;
    Position begin() const { return {first}; }
    End end() const { return {}; }
};
inline VarlinkFieldRange each_field(const VarlinkSymbol *symbol) { return {symbol->fields}; }

// for (const VarlinkSymbol *symbol : each_symbol(interface))
struct VarlinkSymbolRange {
    struct End {};
    struct Position {
        const VarlinkSymbol *const *at;
        const VarlinkSymbol *operator*() const { return *at; }
        Position &operator++() { return ++at, *this; }
        bool operator!=(End) const { return *at; }
    };
    const VarlinkSymbol *const *first;
    Position begin() const { return {first}; }
    End end() const { return {}; }
};
inline VarlinkSymbolRange each_symbol(const VarlinkInterface *interface) { return {interface->symbols}; }
