/*
 * Turns interface-definition text into a heap-allocated description, and separately checks a
 * description against the rules for names and structure. One cursor walks the text and cuts tokens
 * that point into it; a list grows its symbol item by item, and a bracketed type inside it is read
 * as a further list. After the last symbol a second pass links named types to their symbols, so a
 * type may be used before it is defined. Parsing judges grammar but not duplicates or the shape of
 * names, so a caller who needs those rules must run the consistency check on the result.
 */
#include "shared/varlink/varlink-schema-read.h"

#include "basic/collections/hash-containers.h"
#include "basic/collections/key-hashing.h"
#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/varlink/varlink-schema.h"

#include <stddef.h>

// Bounds the recursion between list() and field_type(), so that deep nesting ends in an error and
// not in an exhausted stack. Outermost lists have depth 0, so 64 levels inside them are accepted
// and depth 65 is refused.
constexpr unsigned DEPTH_MAX = 64;

#define NAME_CHARACTERS LETTERS DIGITS "_"

// Grows a description so that it holds n items and the zeroed one that ends them.
template <typename Record, auto r>
static int make_room(Owned<Record, r> &record, size_t offset, size_t n, size_t item_size) {
    // For n = 2 this gives offset + 3 * item_size, the third item being the end marker. Every step
    // is tested for overflow, since a wrapped size would yield a block smaller than what is
    // written to it later.
    size_t size;
    if (!add_fits<size_t>(n, 1, &size) || !multiply_fits(size, item_size, &size) ||
        !add_fits(size, offset, &size))
        return -ENOMEM;
    // The block may move, so the owner lets go of it for the call and afterwards takes back
    // whatever pointer is left, on failure too. References to items taken before the call must not
    // be used after it.
    void *block = record.release();
    const bool grown = greedy_realloc0(&block, size, 1);
    record.reset(static_cast<Record *>(block));
    return grown ? 0 : -ENOMEM;
}

static int varlink_interface_realloc(OwnedVarlinkInterface &interface, size_t n_symbols) {
    return make_room(interface, offsetof(VarlinkInterface, symbols), n_symbols,
                     sizeof(interface->symbols[0]));
}

static int varlink_symbol_realloc(OwnedVarlinkSymbol &symbol, size_t n_fields) {
    return make_room(symbol, offsetof(VarlinkSymbol, fields), n_fields, sizeof(VarlinkField));
}

namespace {

// A stretch of the text being read. It has no null byte at its end and lives no longer than that
// text, so names that go into the description are taken with copy().
struct Token {
    const char *text;
    int length;

    bool is(const char *word) const {
        // The second test rejects a mere prefix: "typ" agrees with "type" for 3 characters, but
        // word[3] is 'e' and not the end. It runs only after the characters agree, so word has at
        // least length of them and the access stays inside it.
        return strncmp(text, word, static_cast<size_t>(length)) == 0 && word[length] == 0;
    }
    char *copy() const { return strndup(text, static_cast<size_t>(length)); }
};

// The counters are references to variables of the caller, so they follow the cursor at each step
// and need no copying back when reading fails.
class IdlReader {
public:
    IdlReader(const char *text, unsigned &line, unsigned &column) : at_(text), line_(line), column_(column) {}

    int interface(OwnedVarlinkInterface &interface);

private:
    // The cursor moves nowhere else, which keeps the counters in step with it. n must not reach
    // past the null byte that ends the text; callers pass lengths measured from the cursor.
    // Columns count bytes.
    void advance(size_t n) {
        for (; n > 0; n--, at_++)
            if (*at_ == '\n') {
                line_++;
                column_ = 1;
            } else
                column_++;
    }
    void skip_blanks() { advance(strspn(at_, WHITESPACE)); }

    // Leaves the cursor alone when the text differs, so callers can try one alternative after
    // another.
    bool skip(const char *text) {
        if (!startswith(at_, text))
            return false;
        advance(strlen(text));
        return true;
    }

    int fail(const char *what) const {
        return log_debug_errno(synthetic_errno(EBADMSG), "%u:%u: %s", line_, column_, what);
    }
    int unexpected(const Token &token) const {
        return log_debug_errno(synthetic_errno(EBADMSG), "%u:%u: Unexpected token '%.*s'.", line_, column_,
                               token.length, token.text);
    }

    // A delimiter is a token by itself; of the other characters a token takes as many as follow each other.
    size_t match(const char *delimiters, const char *characters) const {
        // strchr() also finds the null byte that ends its string, so without the first test the
        // end of the text would count as a delimiter.
        return *at_ && strchr(delimiters, *at_) ? 1 : strspn(at_, characters);
    }

    // 0 at the end of the text.
    int token(const char *delimiters, const char *characters, Token &ret) {
        if (!*at_)
            return 0;
        size_t length = match(delimiters, characters);
        // Blanks are skipped when nothing matches at the cursor, so "a :" and "a:" give the same
        // tokens. Blanks may be all that was left, hence the second test for the end.
        if (length == 0) {
            skip_blanks();
            if (!*at_)
                return 0;
            length = match(delimiters, characters);
        }
        if (length == 0)
            return log_debug_errno(synthetic_errno(EBADMSG),
                                   "Couldn't find token of allowed chars '%s' or allowed delimiters '%s'.",
                                   characters, delimiters);
        ret = {at_, static_cast<int>(length)};
        advance(length);
        return 1;
    }
    // Turns the 0 of token() into an error, for places where the grammar cannot end yet.
    int needed_token(const char *delimiters, const char *characters, Token &ret) {
        return TRY(token(delimiters, characters, ret)) > 0 ? 1 : fail("Premature EOF.");
    }

    // The next word outside of lists and comments; 0 at the end of the text.
    int keyword(const char *characters, Token &ret) {
        for (;;) {
            const int r = TRY(token("#", characters, ret));
            if (r == 0 || !ret.is("#"))
                return r;
            // Stops at the line break, which the next token() skips as a blank; a further comment
            // then simply starts another round.
            advance(strcspn(at_, NEWLINE));
        }
    }

    int symbol(const Token &kind, OwnedVarlinkSymbol &symbol);
    int list(OwnedVarlinkSymbol &symbol, size_t &n_fields, VarlinkFieldDirection direction, unsigned depth);
    int field_type(VarlinkField &field, unsigned depth);

    const char *at_;
    unsigned &line_, &column_;
};

// Reads an optional "?", then an optional "[]" or "[string]", then the type itself: "?[]int" sets
// NULLABLE and ARRAY and the type INT. Flags are added to those present, so the field must come in
// zeroed, as list() provides it.
int IdlReader::field_type(VarlinkField &field, unsigned depth) {
    static constexpr struct {
        const char *word;
        VarlinkFieldType type;
    } elementary[] = {
        {"bool", VARLINK_FIELD_BOOL},     {"int", VARLINK_FIELD_INT},       {"float", VARLINK_FIELD_FLOAT},
        {"string", VARLINK_FIELD_STRING}, {"object", VARLINK_FIELD_OBJECT},
    };

    skip_blanks();
    if (skip("?"))
        field.field_flags |= VARLINK_FIELD_NULLABLE;
    if (skip("[]"))
        field.field_flags |= VARLINK_FIELD_ARRAY;
    else if (skip("[string]"))
        field.field_flags |= VARLINK_FIELD_MAP;

    for (const auto &[word, type] : elementary)
        if (skip(word)) {
            field.field_type = type;
            return 0;
        }

    // Without a bracket this is the name of a type. It is kept as text because its symbol may come
    // later; varlink_idl_resolve_symbol_types() fills in the pointer.
    if (*at_ != '(') {
        Token name;
        TRY(needed_token("", NAME_CHARACTERS, name));
        field.field_type = VARLINK_FIELD_NAMED;
        field.named_type = TRY_NEW(name.copy());
        return 0;
    }

    // A bracket opens a nameless enum or struct that belongs to this field. Its type stays invalid
    // until list() sees the first item. The field takes it over once the whole list is read; on an
    // earlier failure the local owner frees it.
    OwnedVarlinkSymbol nested;
    TRY(varlink_symbol_realloc(nested, 0));
    nested->symbol_type = _VARLINK_SYMBOL_TYPE_INVALID;
    size_t n_fields = 0;
    TRY(list(nested, n_fields, VARLINK_DIR_REGULAR, depth + 1));
    field.field_type = nested->symbol_type == VARLINK_ENUM_TYPE ? VARLINK_FIELD_ENUM : VARLINK_FIELD_STRUCT;
    field.symbol = nested.release();
    return 0;
}

// Appends the items of one bracketed list to the symbol, starting at index n_fields. What follows
// a name decides the kind: "(a, b)" makes an enum, "(a: int)" a struct.
int IdlReader::list(OwnedVarlinkSymbol &symbol, size_t &n_fields, VarlinkFieldDirection direction,
                    unsigned depth) {
    if (depth > DEPTH_MAX)
        return log_debug_errno(synthetic_errno(EBADMSG), "%u:%u: Maximum nesting depth reached (%u).", line_,
                               column_, DEPTH_MAX);
    Token token;
    TRY(needed_token("(", "", token));

    // Only an empty list ends where a name could stand.
    for (const char *end = ")"; !token.is(")"); end = "") {
        Token name;
        TRY(needed_token(end, NAME_CHARACTERS, name));
        if (name.is(")"))
            break;
        TRY(needed_token(":,)", "", token));

        const bool is_enum = !token.is(":");
        // Methods and errors arrive with their type set, so they accept "name: type" items alone.
        // An invalid type is settled by the first item, and the later ones have to agree with it.
        const VarlinkSymbolType type = symbol->symbol_type;
        if (is_enum && type != _VARLINK_SYMBOL_TYPE_INVALID && type != VARLINK_ENUM_TYPE)
            return fail("Struct with enum fields, refusing.");
        if (!is_enum && type == VARLINK_ENUM_TYPE)
            return fail("Enum with struct fields, refusing.");
        if (type == _VARLINK_SYMBOL_TYPE_INVALID)
            symbol->symbol_type = is_enum ? VARLINK_ENUM_TYPE : VARLINK_STRUCT_TYPE;

        // This may move the symbol, so the reference to the new item is taken afterwards. It stays
        // valid during field_type(), because nested lists grow symbols of their own.
        TRY(varlink_symbol_realloc(symbol, n_fields + 1));
        VarlinkField &field = symbol->fields[n_fields];
        field.name = TRY_NEW(name.copy());
        field.field_type = VARLINK_ENUM_VALUE; // until the type is known; no end, so that the name is freed
        n_fields++;
        // The ',' or ')' after an enum value has been read already, and the loop condition looks
        // at it.
        if (is_enum)
            continue;
        field.field_direction = direction;
        TRY(field_type(field, depth));
        // Replaces the ':' held so far, so that the loop condition sees what follows the type.
        TRY(needed_token(",)", "", token));
    }
    // A type that is still invalid means that no item came, so nothing tells enum from struct.
    // Methods and errors have their type from the start and may be empty, as in "method Ping() ->
    // ()".
    if (symbol->symbol_type == _VARLINK_SYMBOL_TYPE_INVALID)
        return fail("Ambiguous empty () enum/struct is not permitted.");
    return 0;
}

int IdlReader::symbol(const Token &kind, OwnedVarlinkSymbol &symbol) {
    // The word "type" keeps the invalid type, which is negative, and leaves the choice between
    // enum and struct to list().
    const VarlinkSymbolType type = kind.is("method")  ? VARLINK_METHOD
                                   : kind.is("error") ? VARLINK_ERROR
                                                      : _VARLINK_SYMBOL_TYPE_INVALID;
    if (type < 0 && !kind.is("type"))
        return unexpected(kind);
    Token name;
    TRY(needed_token("#", NAME_CHARACTERS, name));
    TRY(varlink_symbol_realloc(symbol, 0));
    symbol->symbol_type = type;
    symbol->name = TRY_NEW(name.copy());

    // Both lists of a method share this count, so the outputs land behind the inputs and the
    // direction tells them apart.
    size_t n_fields = 0;
    if (type != VARLINK_METHOD)
        return list(symbol, n_fields, VARLINK_DIR_REGULAR, 0);
    TRY(list(symbol, n_fields, VARLINK_DIR_INPUT, 0));
    Token arrow;
    // A token takes '-' and '>' in any order and number, so ">-" would arrive here as well; the
    // comparison sorts it out.
    TRY(needed_token("#", "->", arrow));
    if (!arrow.is("->"))
        return unexpected(arrow);
    return list(symbol, n_fields, VARLINK_DIR_OUTPUT, 0);
}

int IdlReader::interface(OwnedVarlinkInterface &interface) {
    Token token;
    if (TRY(keyword(LOWERCASE_LETTERS, token)) == 0)
        return fail("Premature EOF.");
    if (!token.is("interface"))
        return unexpected(token);
    TRY(needed_token("", LETTERS DIGITS ".-", token));
    TRY(varlink_interface_realloc(interface, 0));
    interface->name = TRY_NEW(token.copy());

    // Each symbol is read into an owner of its own, and room is made before that owner releases
    // it, so a failure in either step frees the symbol. n is both the count so far and the index
    // of the new slot.
    for (size_t n = 0; TRY(keyword(n == 0 ? LOWERCASE_LETTERS : LOWERCASE_LETTERS "#", token)) > 0; n++) {
        OwnedVarlinkSymbol next;
        TRY(symbol(token, next));
        TRY(varlink_interface_realloc(interface, n + 1));
        interface->symbols[n] = next.release();
    }
    return 0;
}

} // namespace

// Points every named type at its symbol, once no symbol moves any more.
static int varlink_idl_resolve_symbol_types(const VarlinkInterface *interface, const VarlinkSymbol *symbol) {
    for (const VarlinkField &field : each_field(symbol)) {
        if (field.field_type != VARLINK_FIELD_NAMED) {
            // Nested lists can contain named types too. The target of a named field is not
            // followed: varlink_idl_parse() visits it as a symbol of the interface, and a type
            // that refers to itself would recurse without end.
            if (field.symbol)
                TRY(varlink_idl_resolve_symbol_types(interface, field.symbol));
            continue;
        }
        if (field.symbol)
            continue;
        if (!field.named_type)
            return log_debug_errno(synthetic_errno(ENETUNREACH), "Named type field lacking a type name.");
        // The invalid type matches symbols of every kind, so the name of a method is found and
        // gets the more exact message below.
        const VarlinkSymbol *found =
            varlink_idl_find_symbol(interface, _VARLINK_SYMBOL_TYPE_INVALID, field.named_type);
        if (!found)
            return log_debug_errno(synthetic_errno(ENETUNREACH), "Failed to find type '%s'.",
                                   field.named_type);
        if (!IN_SET(found->symbol_type, VARLINK_ENUM_TYPE, VARLINK_STRUCT_TYPE))
            return log_debug_errno(synthetic_errno(ENETUNREACH),
                                   "Symbol '%s' is referenced as type but is not a type.", field.named_type);
        // The pointer is borrowed: varlink_symbol_free() leaves the symbol of a named field alone,
        // and it is valid as long as the interface lives.
        const_cast<VarlinkField &>(field).symbol = found;
    }
    return 0;
}

int varlink_idl_parse(const char *text, unsigned *line, unsigned *column, VarlinkInterface **ret) {
    check(text);
    check(ret);
    unsigned own_line = 0, own_column = 1;
    OwnedVarlinkInterface interface;
    TRY(IdlReader(text, line ? *line : own_line, column ? *column : own_column).interface(interface));
    // Has to wait until the whole text is read, or references to later symbols would fail. The
    // result is handed out after the last check; on any earlier return the local owner frees it.
    for (const VarlinkSymbol *symbol : each_symbol(interface.get()))
        TRY(varlink_idl_resolve_symbol_types(interface.get(), symbol));
    *ret = interface.release();
    return 0;
}

// Letters and digits, where separators stand only singly between others.
static bool is_separated_name(const char *name, const char *separators) {
    // With ".-" as separators "a.b-c" passes, "a..b" fails at the second dot and "a-" after the
    // loop. Null, empty names and those that begin with a digit or separator end here.
    if (is_empty(name) || !is_letter(*name))
        return false;
    bool after_separator = false;
    for (const char *c = name; *c; c++) {
        const bool separator = strchr(separators, *c);
        if (separator ? after_separator : !is_letter(*c) && !is_digit(*c))
            return false;
        after_separator = separator;
    }
    return !after_separator;
}

bool varlink_idl_interface_name_is_valid(const char *name) { return is_separated_name(name, ".-"); }
bool varlink_idl_field_name_is_valid(const char *name) { return is_separated_name(name, "_"); }

// The shared test goes first because it refuses null and empty names before *name is read.
bool varlink_idl_symbol_name_is_valid(const char *name) {
    // The names of elementary types begin with small letters, so that none of them passes.
    return is_separated_name(name, "") && *name >= 'A' && *name <= 'Z';
}

// Takes level from the function that uses it, so a variable of that name must be in scope. The
// value is the negative error, ready to be returned.
#define refuse(error, ...) log_full_errno(level, synthetic_errno(error), __VA_ARGS__)

static const char *name_of(const VarlinkSymbol *symbol) {
    return symbol->name ? symbol->name : "<anonymous>";
}

static int varlink_idl_symbol_consistent(const VarlinkInterface *interface, const VarlinkSymbol *symbol,
                                         int level);

// Makes pointer and type name fit the field type: elementary types and enum values have neither,
// nested ones have a symbol alone, named ones have both. Nested symbols are checked from here.
// Named ones are not, since varlink_idl_consistent() reaches them in its loop and types that refer
// to each other would never come to an end.
static int target_consistent(const VarlinkInterface *interface, const VarlinkSymbol *symbol,
                             const VarlinkField *field, int level) {
    const char *name = field->name, *symbol_name = name_of(symbol);
    const VarlinkSymbol *target = field->symbol;

    if (!IN_SET(field->field_type, VARLINK_FIELD_STRUCT, VARLINK_FIELD_ENUM, VARLINK_FIELD_NAMED)) {
        if (target)
            return refuse(
                EUCLEAN, "Target symbol for field '%s' in symbol '%s' defined for elemental field, refusing.",
                name, symbol_name);
        if (field->named_type)
            return refuse(EUCLEAN, "Unresolved symbol in field '%s' in symbol '%s', refusing.", name,
                          symbol_name);
        return 0;
    }
    if (!target)
        return refuse(EUCLEAN,
                      "No target symbol for field '%s' in symbol '%s' defined for elemental field, refusing.",
                      name, symbol_name);
    if (field->field_type != VARLINK_FIELD_NAMED) {
        TRY(varlink_idl_symbol_consistent(interface, target, level));
        if (field->named_type)
            return refuse(
                EUCLEAN, "Named type set for field '%s' in symbol '%s' but not a named type field, refusing.",
                name, symbol_name);
        return 0;
    }

    if (!field->named_type)
        return refuse(
            EUCLEAN,
            "No named type set for field '%s' in symbol '%s' but field is a named type field, refusing.",
            name, symbol_name);
    if (!target->name || !streq(target->name, field->named_type))
        return refuse(
            EUCLEAN,
            "Resolved symbol name and named type of field '%s' in symbol '%s' do do not match, refusing.",
            name, symbol_name);
    const VarlinkSymbol *known =
        varlink_idl_find_symbol(interface, _VARLINK_SYMBOL_TYPE_INVALID, target->name);
    if (!known)
        return refuse(EUCLEAN,
                      "Resolved symbol of named type of field '%s' in symbol '%s' is not part of the "
                      "interface, refusing.",
                      name, symbol_name);
    if (!IN_SET(known->symbol_type, VARLINK_ENUM_TYPE, VARLINK_STRUCT_TYPE))
        return refuse(EUCLEAN,
                      "Resolved symbol of named type of field '%s' in symbol '%s' is not a type, refusing.",
                      name, symbol_name);
    return 0;
}

static int varlink_idl_field_consistent(const VarlinkInterface *interface, const VarlinkSymbol *symbol,
                                        const VarlinkField *field, int level) {
    const char *name = field->name, *symbol_name = name_of(symbol);

    if (field->field_type <= VARLINK_FIELD_END || field->field_type >= _VARLINK_FIELD_TYPE_MAX)
        return refuse(EUCLEAN, "Field type for '%s' in symbol '%s' is not valid, refusing.", name,
                      symbol_name);

    if (field->field_type == VARLINK_ENUM_VALUE) {
        if (symbol->symbol_type != VARLINK_ENUM_TYPE)
            return refuse(EUCLEAN, "Enum field type for '%s' in non-enum symbol '%s', refusing.", name,
                          symbol_name);
        if (field->field_flags)
            return refuse(EUCLEAN, "Enum field '%s' in symbol '%s' has non-zero flags set, refusing.", name,
                          symbol_name);
    } else {
        if (symbol->symbol_type == VARLINK_ENUM_TYPE)
            return refuse(EUCLEAN, "Non-enum field type for '%s' in enum symbol '%s', refusing.", name,
                          symbol_name);
        // Nullable goes with each of the three, but array and map exclude each other: "?[]"
        // passes, while ARRAY and MAP together match none of them.
        if (!IN_SET(field->field_flags & ~VARLINK_FIELD_NULLABLE, 0u, VARLINK_FIELD_ARRAY, VARLINK_FIELD_MAP))
            return refuse(EUCLEAN, "Flags of field '%s' in symbol '%s' is invalid, refusing.", name,
                          symbol_name);
    }

    // Writing and validation pick fields by direction, so a field with an unfitting one would be
    // passed over there.
    if (symbol->symbol_type != VARLINK_METHOD) {
        if (field->field_direction != VARLINK_DIR_REGULAR)
            return refuse(EUCLEAN, "Direction of '%s' in non-method symbol '%s' not regular, refusing.", name,
                          symbol_name);
    } else if (!IN_SET(field->field_direction, VARLINK_DIR_INPUT, VARLINK_DIR_OUTPUT))
        return refuse(EUCLEAN, "Direction of '%s' in method symbol '%s' is not input or output, refusing.",
                      name, symbol_name);

    return target_consistent(interface, symbol, field, level);
}

static int varlink_idl_symbol_consistent(const VarlinkInterface *interface, const VarlinkSymbol *symbol,
                                         int level) {
    if (symbol->symbol_type < 0 || symbol->symbol_type >= _VARLINK_SYMBOL_TYPE_MAX)
        return refuse(EUCLEAN, "Symbol type for '%s' is not valid, refusing.", name_of(symbol));
    // An end marker in first place means that there are no fields. Methods and errors may be
    // empty.
    if (IN_SET(symbol->symbol_type, VARLINK_ENUM_TYPE, VARLINK_STRUCT_TYPE) &&
        symbol->fields[0].field_type == VARLINK_FIELD_END)
        return refuse(EUCLEAN, "Symbol '%s' is empty, refusing.", name_of(symbol));

    // A method may use one name for what it takes and what it gives.
    OwnedSet input, output;
    for (const VarlinkField &field : each_field(symbol)) {
        if (!varlink_idl_field_name_is_valid(field.name))
            return refuse(EUCLEAN, "Field name '%s' in symbol '%s' not valid, refusing.", or_none(field.name),
                          name_of(symbol));
        // Regular fields share a set with inputs. Symbols other than methods have no outputs, so
        // their field names must be unique throughout.
        OwnedSet &side = field.field_direction == VARLINK_DIR_OUTPUT ? output : input;
        const int r = set_ensure_put(InOut(side), &string_hash_ops, field.name);
        if (r < 0)
            return log_oom();
        if (r == 0)
            return refuse(ENOTUNIQ, "Field '%s' defined twice in symbol '%s', refusing.", field.name,
                          name_of(symbol));
        TRY(varlink_idl_field_consistent(interface, symbol, &field, level));
    }
    return 0;
}

int varlink_idl_consistent(const VarlinkInterface *interface, int level) {
    check(interface);
    if (!varlink_idl_interface_name_is_valid(interface->name))
        return refuse(EUCLEAN, "Interface name '%s' is not valid, refusing.", or_none(interface->name));

    // One set serves all kinds, so a type and a method cannot share a name.
    // varlink_idl_find_symbol() returns the first match, and a duplicate would hide the later
    // symbol. Names are checked before they go in, so null is never hashed.
    OwnedSet names;
    for (const VarlinkSymbol *symbol : each_symbol(interface)) {
        if (!varlink_idl_symbol_name_is_valid(symbol->name))
            return refuse(EUCLEAN, "Symbol name '%s' is not valid, refusing.", or_none(symbol->name));
        const int r = set_ensure_put(InOut(names), &string_hash_ops, symbol->name);
        if (r < 0)
            return log_oom();
        if (r == 0)
            return refuse(ENOTUNIQ, "Symbol '%s' defined twice in interface, refusing.", symbol->name);
        TRY(varlink_idl_symbol_consistent(interface, symbol, level));
    }
    return 0;
}
