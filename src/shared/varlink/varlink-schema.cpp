/*
 * Works on interface descriptions that are already built: frees them, looks up symbols and fields,
 * writes them as definition text and validates JSON values against them. A nested symbol belongs
 * to its field, while the symbol of a named field is borrowed from the interface; freeing and
 * writing therefore stop at named fields. Validation does follow them, so named types must be
 * resolved first. It descends through symbol and value together and reports the offending name
 * beside a negative error.
 */
#include "shared/varlink/varlink-schema.h"

#include "basic/log/log.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/text-stream.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/json/json-value.h"

#include <stdlib.h>

// Frees the strings and nested symbols of the fields, then the block that holds the fields
// themselves. The walk stops at the end marker, so a field under construction needs another type
// by the time it owns something.
VarlinkSymbol *varlink_symbol_free(VarlinkSymbol *symbol) {
    if (!symbol)
        return nullptr;
    for (const VarlinkField &field : each_field(symbol)) {
        free(const_cast<char *>(field.name));
        free(const_cast<char *>(field.named_type));
        // The interface frees the symbols of named fields through its own list. Following them
        // here would free them twice, and a type that contains itself would recurse without end.
        if (field.field_type != VARLINK_FIELD_NAMED)
            varlink_symbol_free(const_cast<VarlinkSymbol *>(field.symbol));
    }
    free(const_cast<char *>(symbol->name));
    free(symbol);
    return nullptr;
}

VarlinkInterface *varlink_interface_free(VarlinkInterface *interface) {
    if (!interface)
        return nullptr;
    for (const VarlinkSymbol *symbol : each_symbol(interface))
        varlink_symbol_free(const_cast<VarlinkSymbol *>(symbol));
    free(const_cast<char *>(interface->name));
    free(interface);
    return nullptr;
}

// A negative type matches every kind of symbol. The first match wins, and a null or empty name
// finds nothing.
const VarlinkSymbol *varlink_idl_find_symbol(const VarlinkInterface *interface, VarlinkSymbolType type,
                                             const char *name) {
    check(interface);
    check(type < _VARLINK_SYMBOL_TYPE_MAX);
    if (is_empty(name))
        return nullptr;
    for (const VarlinkSymbol *symbol : each_symbol(interface))
        if ((type < 0 || symbol->symbol_type == type) && streq(symbol->name, name))
            return symbol;
    return nullptr;
}

// Also answers whether a string is a value of an enum, since the values are stored as the names of
// its fields.
const VarlinkField *varlink_idl_find_field(const VarlinkSymbol *symbol, const char *name) {
    check(symbol);
    if (is_empty(name))
        return nullptr;
    for (const VarlinkField &field : each_field(symbol))
        if (streq(field.name, name))
            return &field;
    return nullptr;
}

namespace {

struct IdlColors {
    const char *keyword, *type, *identifier, *marks, *reset;
};
constexpr IdlColors plain{"", "", "", "", ""};
constexpr IdlColors colored{"\033[0;1;32m", "\033[0;1;34m", "\033[0m", "\033[0;1;35m", "\033[0m"};

// Indexed by field type, so the words must keep the order of the enumeration. The null entries
// belong to types that field_type() writes in another way or refuses; they must not reach fputs().
constexpr const char *type_keywords[_VARLINK_FIELD_TYPE_MAX] = {
    nullptr, nullptr, nullptr, nullptr, "bool", "int", "float", "string", "object", nullptr,
};

struct IdlWriter {
    FILE *f;
    const IdlColors &colors;

    // The comma fold writes the texts in the order given. None may be null, as fputs() needs a
    // string.
    template <typename... Texts> void write(Texts... texts) const { (fputs(texts, f), ...); }

    void indent(unsigned depth) const {
        while (depth-- > 0)
            putc('\t', f);
    }

    // The prefixes come out in the order in which the parser takes them: "?" before "[]" or
    // "[string]".
    void field_type(const VarlinkField &field, unsigned depth) const {
        if (FLAGS_SET(field.field_flags, VARLINK_FIELD_NULLABLE))
            write(colors.marks, "?", colors.reset);
        if (FLAGS_SET(field.field_flags, VARLINK_FIELD_ARRAY))
            write(colors.marks, "[]", colors.reset);
        if (FLAGS_SET(field.field_flags, VARLINK_FIELD_MAP))
            write(colors.marks, "[", colors.type, "string", colors.marks, "]", colors.reset);

        switch (field.field_type) {
        case VARLINK_FIELD_STRUCT:
        case VARLINK_FIELD_ENUM:
            check(field.symbol);
            return list(field.symbol, VARLINK_DIR_REGULAR, depth);
        // Writes the name and leaves the symbol alone, so a type that refers to itself comes to an
        // end and an unresolved one can be written too.
        case VARLINK_FIELD_NAMED:
            check(field.named_type);
            return write(colors.identifier, field.named_type, colors.reset);
        case VARLINK_FIELD_BOOL ... VARLINK_FIELD_OBJECT:
            return write(colors.type, type_keywords[field.field_type], colors.reset);
        default:
            check_not_reached();
        }
    }

    // The names of an enumeration's values, or fields with their types.
    void list(const VarlinkSymbol *symbol, VarlinkFieldDirection direction, unsigned depth) const {
        // Opens the list before the first matching field and separates the later ones. If it still
        // begins with '(' after the loop, no field had the wanted direction. Fields a and b at
        // depth 0 give "(\n\ta: int,\n\tb: bool\n)".
        const char *before = "(\n";
        for (const VarlinkField &field : each_field(symbol)) {
            if (field.field_direction != direction)
                continue;
            write(before);
            before = ",\n";
            indent(depth + 1);
            write(colors.identifier, field.name, colors.reset);
            if (symbol->symbol_type != VARLINK_ENUM_TYPE) {
                write(": ");
                field_type(field, depth + 1);
            }
        }
        if (*before == '(')
            return write("()");
        write("\n");
        indent(depth);
        write(")");
    }

    void symbol(const VarlinkSymbol *symbol) const {
        // Enum and struct share a keyword, because the list behind it tells them apart. The type
        // is used as an index and must be in range, which the loop in varlink_idl_dump() ensures.
        static constexpr const char *keywords[_VARLINK_SYMBOL_TYPE_MAX] = {"type ", "type ", "method ",
                                                                           "error "};
        write("\n", colors.keyword, keywords[symbol->symbol_type], colors.identifier, symbol->name,
              colors.reset);
        if (symbol->symbol_type == VARLINK_METHOD) {
            list(symbol, VARLINK_DIR_INPUT, 0);
            write(colors.marks, " -> ", colors.reset);
            list(symbol, VARLINK_DIR_OUTPUT, 0);
        } else
            list(symbol, VARLINK_DIR_REGULAR, 0);
        write("\n");
    }
};

} // namespace

int varlink_idl_dump(FILE *f, int use_colors, const VarlinkInterface *interface) {
    check(interface);
    // A negative value leaves the choice to colors_enabled(), 0 turns colors off and a positive
    // value forces them.
    const bool color = use_colors < 0 ? colors_enabled() : use_colors > 0;
    const IdlWriter writer{f ? f : stdout, color ? colored : plain};

    writer.write(writer.colors.keyword, "interface ", writer.colors.identifier, interface->name,
                 writer.colors.reset, "\n");
    // Groups symbols by kind, in the order of the enumeration, and keeps their given order within
    // a kind. A symbol whose type is out of range is left out.
    for (int type = 0; type < _VARLINK_SYMBOL_TYPE_MAX; type++)
        for (const VarlinkSymbol *symbol : each_symbol(interface))
            if (symbol->symbol_type == type)
                writer.symbol(symbol);
    return 0;
}

int varlink_idl_format(const VarlinkInterface *interface, char **ret) {
    check(ret);
    MemStream stream;
    // Cleared so that a value left by an earlier call is not taken for the cause. If the failing
    // call sets none, lack of memory is reported.
    errno = 0;
    FILE *f = memstream_init(&stream);
    if (!f)
        return errno > 0 ? -errno : -ENOMEM;
    TRY(varlink_idl_dump(f, 0, interface));
    return memstream_finalize(&stream, ret, nullptr);
}

// Checks recurse through named types as deep as the value is nested, which the JSON code limits.
static int validate_symbol(const VarlinkSymbol *symbol, JsonVariant *v, VarlinkFieldDirection direction,
                           const char **ret_bad_field);

namespace {
struct ElementType {
    JsonVariantType json_type;
    const char *article_and_name;
};
} // namespace

static int validate_element(const VarlinkField &field, JsonVariant *v, const char **ret_bad_field) {
    // Indexed by the distance from VARLINK_FIELD_BOOL, so the entries must follow the enumeration
    // from there on.
    static constexpr ElementType elements[] = {
        {JSON_VARIANT_BOOLEAN, "a bool"},   {JSON_VARIANT_INTEGER, "an int"},
        {JSON_VARIANT_NUMBER, "a float"},   {JSON_VARIANT_STRING, "a string"},
        {JSON_VARIANT_OBJECT, "an object"},
    };
    switch (field.field_type) {
    case VARLINK_FIELD_STRUCT:
    case VARLINK_FIELD_ENUM:
    case VARLINK_FIELD_NAMED: {
        if (!field.symbol) {
            *ret_bad_field = field.name;
            return log_debug_errno(synthetic_errno(EBADMSG),
                                   "Type '%s' of field '%s' is not known, refusing.",
                                   or_none(field.named_type), or_none(field.name));
        }
        // The direction of the outer symbol is not passed on: fields of enums and structs are
        // regular even when a method's input or output leads to them.
        const int r = validate_symbol(field.symbol, v, VARLINK_DIR_REGULAR, ret_bad_field);
        if (r < 0 && !*ret_bad_field) // a nested list has no name of its own
            *ret_bad_field = field.name;
        return r;
    }
    case VARLINK_FIELD_BOOL ... VARLINK_FIELD_OBJECT: {
        const ElementType &expected = elements[field.field_type - VARLINK_FIELD_BOOL];
        // An int field also takes a number that the JSON code holds as unsigned.
        if (json_variant_has_type(v, expected.json_type) ||
            (field.field_type == VARLINK_FIELD_INT && json_variant_has_type(v, JSON_VARIANT_UNSIGNED)))
            return 1;
        *ret_bad_field = field.name;
        return log_debug_errno(synthetic_errno(EMEDIUMTYPE),
                               "Field '%s' should be %s, but it is not, refusing.", or_none(field.name),
                               expected.article_and_name);
    }
    default:
        check_not_reached();
    }
}

static int validate_field(const VarlinkField &field, JsonVariant *v, const char **ret_bad_field) {
    *ret_bad_field = field.name;
    // A missing key and a JSON null count alike. NULLABLE covers the field as a whole and not its
    // elements: "?[]int" accepts null, but [1, null] fails at the second element.
    if (!v || json_variant_is_null(v)) {
        if (FLAGS_SET(field.field_flags, VARLINK_FIELD_NULLABLE))
            return 1;
        return log_debug_errno(synthetic_errno(ENOANO),
                               "Mandatory field '%s' is null or missing on object, refusing.",
                               or_none(field.name));
    }

    const bool array = FLAGS_SET(field.field_flags, VARLINK_FIELD_ARRAY);
    if (!array && !FLAGS_SET(field.field_flags, VARLINK_FIELD_MAP))
        return validate_element(field, v, ret_bad_field);
    if (!json_variant_has_type(v, array ? JSON_VARIANT_ARRAY : JSON_VARIANT_OBJECT))
        return log_debug_errno(synthetic_errno(EMEDIUMTYPE),
                               "Field '%s' should be an %s, but it is not, refusing.", or_none(field.name),
                               array ? "array" : "object");
    // The elements of an array, or the values of a map, must each fit the element type; the keys
    // of a map are free. The first misfit ends the check.
    if (array)
        for (JsonVariant *element : json_elements(v))
            TRY(validate_element(field, element, ret_bad_field));
    else
        for (auto [key, value] : json_members(v))
            TRY(validate_element(field, value, ret_bad_field));
    return 1;
}

static int validate_enum(const VarlinkSymbol *symbol, JsonVariant *v, const char **ret_bad_field) {
    if (!json_variant_has_type(v, JSON_VARIANT_STRING)) {
        *ret_bad_field = symbol->name;
        return log_debug_errno(synthetic_errno(EMEDIUMTYPE),
                               "Passed non-string to enum field '%s', refusing.", or_none(symbol->name));
    }
    const char *value = json_variant_string(v);
    // The lookup finds nothing for an empty string, so that is refused like an unknown value.
    if (varlink_idl_find_field(symbol, value))
        return 1;
    *ret_bad_field = value;
    return log_debug_errno(synthetic_errno(EMEDIUMTYPE),
                           "Passed unrecognized string '%s' to enum field '%s', refusing.", value,
                           or_none(symbol->name));
}

static int validate_symbol(const VarlinkSymbol *symbol, JsonVariant *v, VarlinkFieldDirection direction,
                           const char **ret_bad_field) {
    if (!v) {
        *ret_bad_field = nullptr;
        return log_debug_errno(synthetic_errno(EMEDIUMTYPE), "Null object passed, refusing.");
    }
    if (symbol->symbol_type == VARLINK_ENUM_TYPE)
        return validate_enum(symbol, v, ret_bad_field);
    if (!json_variant_has_type(v, JSON_VARIANT_OBJECT)) {
        *ret_bad_field = symbol->name;
        return log_debug_errno(synthetic_errno(EMEDIUMTYPE), "Passed non-object to field '%s', refusing.",
                               or_none(symbol->name));
    }

    // This pass starts from the definition and catches fields that are missing or of the wrong
    // type. The next starts from the value and catches keys that the definition lacks; neither
    // would notice the other's cases.
    for (const VarlinkField &field : each_field(symbol))
        if (field.field_direction == direction)
            TRY(validate_field(field, json_variant_by_key(v, field.name), ret_bad_field));

    for (auto [key, value] : json_members(v))
        if (!varlink_idl_find_field(symbol, key)) {
            *ret_bad_field = key;
            return log_debug_errno(synthetic_errno(EBUSY), "Field '%s' not defined for object, refusing.",
                                   or_none(key));
        }
    return 1;
}

static int validate(const VarlinkSymbol *symbol, VarlinkSymbolType type, JsonVariant *v,
                    VarlinkFieldDirection direction, const char **ret_bad_field) {
    // 0 tells the caller that there was no definition to check against, as distinct from 1 for a
    // value that fits.
    if (!symbol)
        return 0;
    if (symbol->symbol_type != type)
        return -EBADMSG;
    // validate_field() sets the name before it knows the outcome, so a local takes it and the
    // caller's variable changes on failure alone. The name belongs to the symbol or to the JSON
    // value and must be used while both exist.
    const char *bad_field = nullptr;
    const int r = validate_symbol(symbol, v, direction, &bad_field);
    if (r < 0 && ret_bad_field)
        *ret_bad_field = bad_field;
    return r;
}

int varlink_idl_validate_method_call(const VarlinkSymbol *method, JsonVariant *parameters,
                                     const char **ret_bad_field) {
    return validate(method, VARLINK_METHOD, parameters, VARLINK_DIR_INPUT, ret_bad_field);
}

// Uses the same symbol as the call but looks for the fields of the second list, so a missing input
// is no fault here.
int varlink_idl_validate_method_reply(const VarlinkSymbol *method, JsonVariant *parameters,
                                      const char **ret_bad_field) {
    return validate(method, VARLINK_METHOD, parameters, VARLINK_DIR_OUTPUT, ret_bad_field);
}

// An error has a single list, whose fields are regular.
int varlink_idl_validate_error(const VarlinkSymbol *error, JsonVariant *parameters,
                               const char **ret_bad_field) {
    return validate(error, VARLINK_ERROR, parameters, VARLINK_DIR_REGULAR, ret_bad_field);
}
