/*
 * Tests the text form of varlink interfaces in both directions, and the rules that a description
 * must keep. Built-in and parsed interfaces are written out and compared as text, while faulty
 * texts are matched against the expected result and a part of the captured log. What text can't
 * express is put together by hand and given straight to the consistency check. The parser is also
 * run with failing allocations.
 */
#include "shared/varlink/varlink-schema.h"

#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "shared/varlink/varlink-catalog.h"
#include "shared/varlink/varlink-schema-read.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"

#include <gtest/gtest.h>

namespace {

const VarlinkInterface *const catalog[] = {
    &vl_interface_io_corvane,
    &vl_interface_org_varlink_service,
    &vl_interface_io_corvane_service,
    &vl_interface_io_corvane_UserDatabase,
    &vl_interface_io_corvane_ManagedOOM,
    &vl_interface_io_corvane_oom,
    &vl_interface_io_corvane_Journal,
    &vl_interface_io_corvane_PCRExtend,
    &vl_interface_io_corvane_sysext,
    &vl_interface_io_corvane_Resolve,
    &vl_interface_io_corvane_Resolve_Monitor,
};

// The text is copied into the returned string, because the buffer is released on return.
std::string text_of(const VarlinkInterface *interface) {
    OwnedString text;
    EXPECT_EQ(varlink_idl_format(interface, Out(text)), 0);
    return text.get();
}

// A failed parse is recorded as a test failure together with the text, but the caller still gets
// the handle back.
OwnedVarlinkInterface parsed(const std::string &text) {
    OwnedVarlinkInterface interface;
    EXPECT_EQ(varlink_idl_parse(text.c_str(), nullptr, nullptr, Out(interface)), 0) << text;
    return interface;
}

// Each interface is written, parsed and written again. Comparing the two texts shows that nothing
// was lost on the way, without a need to compare the structures field by field.
TEST(VarlinkCatalog, EveryDescriptionIsConsistentAndSurvivesItsText) {
    for (const VarlinkInterface *interface : catalog) {
        EXPECT_EQ(varlink_idl_consistent(interface, LOG_ERR), 0) << interface->name;
        const std::string text = text_of(interface);
        const OwnedVarlinkInterface copy = parsed(text);
        EXPECT_EQ(text_of(copy.get()), text);
        EXPECT_EQ(varlink_idl_consistent(copy.get(), LOG_ERR), 0) << text;
    }
}

// The order is enum types, struct types, methods, then errors, whatever the order of the source.
// That is why Mode comes before Point below, and why Late, which is first in the source, is
// written last. Symbols of the same kind keep their order, as the four errors of io.corvane show.
TEST(VarlinkSchema, WritesKindsInTheirOrder) {
    EXPECT_EQ(text_of(&vl_interface_io_corvane), "interface io.corvane\n"
                                                 "\nerror Disconnected()\n"
                                                 "\nerror TimedOut()\n"
                                                 "\nerror Protocol()\n"
                                                 "\nerror System(\n\terrno: int\n)\n");
    EXPECT_EQ(text_of(parsed("interface a\n"
                             "error Late(why: (code: int, texts: ?[]string))\n"
                             "method Do(all: [string]object) -> (one: ?Mode, x: (a, b))\n"
                             "type Point(x: float, y: ?float)\n"
                             "type Mode(on, off)\n")
                          .get()),
              "interface a\n"
              "\ntype Mode(\n\ton,\n\toff\n)\n"
              "\ntype Point(\n\tx: float,\n\ty: ?float\n)\n"
              "\nmethod Do(\n\tall: [string]object\n) -> (\n\tone: ?Mode,\n\tx: (\n\t\ta,\n\t\tb\n\t)\n)\n"
              "\nerror Late(\n\twhy: (\n\t\tcode: int,\n\t\ttexts: ?[]string\n\t)\n)\n");
}

TEST(VarlinkSchema, ColoursEveryItem) {
    const OwnedVarlinkInterface interface =
        parsed("interface a method M(t: ?[]T) -> (m: [string]int) type T(v)");
    char *text = nullptr;
    size_t size = 0;
    // The buffer and its size are only dependable after a flush or close, so the stream is closed
    // before text is read. The buffer then belongs to the caller and has to be freed.
    FILE *f = open_memstream(&text, &size);
    EXPECT_EQ(varlink_idl_dump(f, 1, interface.get()), 0);
    fclose(f);
    std::string readable = text;
    free(text);
    // Escape sequences become readable marks, which keeps the expected text legible. The inner
    // loop ends because no mark contains a sequence, and the order of the pairs doesn't matter
    // because no sequence is part of another.
    for (const auto &[sequence, name] : {std::pair{"\033[0;1;32m", "{key}"},
                                         {"\033[0;1;34m", "{type}"},
                                         {"\033[0;1;35m", "{mark}"},
                                         {"\033[0m", "~"}})
        for (size_t at; (at = readable.find(sequence)) != std::string::npos;)
            readable.replace(at, strlen(sequence), name);
    // Built-in types such as int get a colour of their own, while the named type T stands between
    // two resets.
    EXPECT_EQ(readable, "{key}interface ~a~\n"
                        "\n{key}type ~T~(\n\t~v~\n)\n"
                        "\n{key}method ~M~(\n\t~t~: {mark}?~{mark}[]~~T~\n){mark} -> ~(\n"
                        "\t~m~: {mark}[{type}string{mark}]~{type}int~\n)\n");
}

TEST(VarlinkSchemaRead, TellsWhatIsWrongAndWhere) {
    // Builds the given number of anonymous structs inside the list of T. For levels = 1 the loop
    // adds nothing and the text is "interface a type T(f: (f: int))". The innermost struct closes
    // itself, so the closing brackets added at the end belong to the other structs and to T.
    const auto nested = [](int levels) {
        std::string text = "interface a type T(f: ";
        for (int i = 1; i < levels; i++)
            text += "(f: ";
        return text + "(f: int)" + std::string(static_cast<size_t>(levels), ')');
    };
    // Positions are line:column, with lines counted from 0 and columns from 1, and point behind
    // what was read. "module" has six characters and gives 0:7, and the eleven characters of "#
    // only this" give 0:12. Empty brackets are fine for methods and errors, but a type could then
    // be either enum or struct. Sixty-four nested levels pass and one more is refused.
    for (const auto &[text, result, message] :
         std::initializer_list<std::tuple<std::string, int, const char *>>{
             {"interface a", 0, ""},
             {"# first\ninterface a # here, too\nmethod M()->()\n# and here\nerror E()\ntype T(x)", 0, ""},
             {"interface a type T(f:?[]string,g:[string]int, h : ?T)", 0, ""},
             {nested(64), 0, ""},
             {nested(65), -EBADMSG, "Maximum nesting depth reached (64)."},
             {"", -EBADMSG, "0:1: Premature EOF."},
             {"# only this", -EBADMSG, "0:12: Premature EOF."},
             {"interface ", -EBADMSG, "0:11: Premature EOF."},
             {"module a", -EBADMSG, "0:7: Unexpected token 'module'."},
             {"interface a\nstruct T()", -EBADMSG, "1:7: Unexpected token 'struct'."},
             {"interface a\ntype T()", -EBADMSG, "1:9: Ambiguous empty () enum/struct is not permitted."},
             {"interface a\ntype T(a, b,)", -EBADMSG, "Couldn't find token"},
             {"interface a\ntype T(a: int,)", -EBADMSG, "Couldn't find token"},
             {"interface a\ntype T(a: boolean)", -EBADMSG, "Couldn't find token"},
             {"interface a\ntype T(a, # no\nb)", -EBADMSG, "Couldn't find token"},
             {"interface a\ntype T(a: int, b)", -EBADMSG, "1:18: Struct with enum fields, refusing."},
             {"interface a\ntype T(a, b: int)", -EBADMSG, "1:13: Enum with struct fields, refusing."},
             {"interface a\nerror T(a)", -EBADMSG, "1:11: Struct with enum fields, refusing."},
             {"interface a\nmethod T() >- ()", -EBADMSG, "1:14: Unexpected token '>-'."},
             {"interface a\nmethod T() -> (a: int", -EBADMSG, "1:22: Premature EOF."},
             {"interface a type T(a: U)", -ENETUNREACH, "Failed to find type 'U'."},
             {"interface a type T(a: (b: U))", -ENETUNREACH, "Failed to find type 'U'."},
             {"interface a type T(a: E) error E()", -ENETUNREACH,
              "Symbol 'E' is referenced as type but is not a type."},
         }) {
        OwnedVarlinkInterface interface;
        // At debug level messages of all priorities reach the captured log, including those that
        // the parser gives low priority. Afterwards the level goes back to LOG_INFO.
        log_set_max_level(LOG_DEBUG);
        const std::string log = errors_of(
            [&] { EXPECT_EQ(varlink_idl_parse(text.c_str(), nullptr, nullptr, Out(interface)), result); });
        log_set_max_level(LOG_INFO);
        // The handle must be filled exactly when parsing succeeds, so a refused text leaves
        // nothing half-built behind.
        EXPECT_EQ(static_cast<bool>(interface), result == 0) << text;
        // An empty message is found in any log, so the rows that succeed pass here too.
        EXPECT_NE(log.find(message), std::string::npos) << text << "\n" << log;
    }

    // Given counters go on from where they are.
    unsigned line = 10, column = 5;
    OwnedVarlinkInterface interface;
    EXPECT_EQ(varlink_idl_parse("\n x", &line, &column, Out(interface)), -EBADMSG);
    EXPECT_EQ(line, 11u);
    EXPECT_EQ(column, 3u);
}

// Each turn repeats the parse under the allocation guard. The text has an anonymous struct, an
// enum, a type that refers to itself and a method, so that failures strike different parts of the
// parser. A failed allocation must come back as -ENOMEM and not as a syntax error or a success.
TEST(VarlinkSchemaRead, LivesThroughShortMemory) {
    for (FailingAllocation nth; nth.again();) {
        OwnedVarlinkInterface interface;
        const int r = varlink_idl_parse("interface a type T(a: (b: T), c: (d, e)) method M(t: T) -> ()",
                                        nullptr, nullptr, Out(interface));
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
    }
}

// The three kinds of names follow different rules. Interface names are parts joined by dots and
// may have hyphens inside a part, but no underscores. Symbol names start with a capital and have
// no underscores. Field names may have single underscores between other characters, but not at
// either end.
TEST(VarlinkSchemaRead, KnowsGoodNames) {
    for (const char *name : {"a", "io.corvane.UserDatabase", "x-y.z9"})
        EXPECT_TRUE(varlink_idl_interface_name_is_valid(name)) << name;
    for (const char *name : {"", "9a", "a..b", "a.-b", "a.", ".a", "a_b"})
        EXPECT_FALSE(varlink_idl_interface_name_is_valid(name)) << name;
    for (const char *name : {"T", "Thing9"})
        EXPECT_TRUE(varlink_idl_symbol_name_is_valid(name)) << name;
    for (const char *name : {"", "thing", "string", "A_b", "9A"})
        EXPECT_FALSE(varlink_idl_symbol_name_is_valid(name)) << name;
    for (const char *name : {"a", "Class", "horiz_pre", "a9"})
        EXPECT_TRUE(varlink_idl_field_name_is_valid(name)) << name;
    for (const char *name : {"", "a__b", "a_", "_a", "9a", "a-b"})
        EXPECT_FALSE(varlink_idl_field_name_is_valid(name)) << name;
    // A missing name is refused like a bad one.
    EXPECT_FALSE(varlink_idl_symbol_name_is_valid(nullptr));
}

// Each text parses but breaks one rule.
TEST(VarlinkSchemaRead, FindsInconsistencies) {
    // The row without a message shows that a method may use one name for both an input and an
    // output. Only a repetition within the same direction counts as a duplicate. Anonymous structs
    // are checked as well and appear as '<anonymous>'.
    for (const auto &[text, result, message] :
         std::initializer_list<std::tuple<const char *, int, const char *>>{
             {"interface a. type T(a)", -EUCLEAN, "Interface name 'a.' is not valid"},
             {"interface a type t(a)", -EUCLEAN, "Symbol name 't' is not valid"},
             {"interface a type T(a) error T()", -ENOTUNIQ, "Symbol 'T' defined twice"},
             {"interface a type T(a_)", -EUCLEAN, "Field name 'a_' in symbol 'T' not valid"},
             {"interface a type T(a, a)", -ENOTUNIQ, "Field 'a' defined twice in symbol 'T'"},
             {"interface a method M(a: int) -> (a: int)", 0, ""},
             {"interface a method M() -> (a: int, a: int)", -ENOTUNIQ,
              "Field 'a' defined twice in symbol 'M'"},
             {"interface a type T(a: (b, b))", -ENOTUNIQ, "Field 'b' defined twice in symbol '<anonymous>'"},
         }) {
        // The helper expects parsing to succeed, so each of these mistakes has to be left for the
        // consistency check to find.
        const OwnedVarlinkInterface interface = parsed(text);
        const std::string log =
            errors_of([&] { EXPECT_EQ(varlink_idl_consistent(interface.get(), LOG_ERR), result) << text; });
        EXPECT_NE(log.find(message), std::string::npos) << text << "\n" << log;
    }
}

// These can't come from text, only from descriptions made by hand.
TEST(VarlinkSchemaRead, FindsImpossibleFields) {
    // This symbol is never put into the interface built below, so a field that points to it refers
    // to something outside.
    const VarlinkSymbol other = {"Other", VARLINK_STRUCT_TYPE};
    const VarlinkSymbol *const stranger = &other;
    constexpr auto regular = VARLINK_DIR_REGULAR;
    // The first row is a valid error with one int field, and its null message stands for success.
    // The last rows go one check further each: a named type without target, a target without a
    // name, a name that differs from the target's, and finally a matching pair whose target isn't
    // in the interface.
    for (const auto &[type, field, message] :
         std::initializer_list<std::tuple<int, VarlinkField, const char *>>{
             {VARLINK_ERROR, {"f", VARLINK_FIELD_INT, {}, regular}, nullptr},
             {7, {"f", VARLINK_FIELD_INT, {}, regular}, "Symbol type for 'S' is not valid"},
             {VARLINK_STRUCT_TYPE, {}, "Symbol 'S' is empty"},
             {VARLINK_ERROR, {"f", VarlinkFieldType{12}, {}, regular}, "Field type for 'f'"},
             {VARLINK_ERROR, {"f", VARLINK_ENUM_VALUE, {}, regular}, "Enum field type for 'f' in non-enum"},
             {VARLINK_ENUM_TYPE,
              {"f", VARLINK_ENUM_VALUE, VARLINK_FIELD_ARRAY, regular},
              "has non-zero flags"},
             {VARLINK_ENUM_TYPE, {"f", VARLINK_FIELD_INT, {}, regular}, "Non-enum field type for 'f'"},
             {VARLINK_ERROR,
              {"f", VARLINK_FIELD_INT, VARLINK_FIELD_ARRAY | VARLINK_FIELD_MAP, regular},
              "Flags of"},
             {VARLINK_ERROR, {"f", VARLINK_FIELD_INT, {}, VARLINK_DIR_INPUT}, "not regular"},
             {VARLINK_METHOD, {"f", VARLINK_FIELD_INT, {}, regular}, "is not input or output"},
             {VARLINK_ERROR, {"f", VARLINK_FIELD_INT, {}, regular, stranger}, "Target symbol for field 'f'"},
             {VARLINK_ERROR,
              {"f", VARLINK_FIELD_INT, {}, regular, nullptr, "T"},
              "Unresolved symbol in field 'f'"},
             {VARLINK_ERROR,
              {"f", VARLINK_FIELD_NAMED, {}, regular, nullptr, "T"},
              "No target symbol for field 'f'"},
             {VARLINK_ERROR, {"f", VARLINK_FIELD_NAMED, {}, regular, stranger}, "No named type set"},
             {VARLINK_ERROR, {"f", VARLINK_FIELD_NAMED, {}, regular, stranger, "T"}, "do do not match"},
             {VARLINK_ERROR, {"f", VARLINK_FIELD_NAMED, {}, regular, stranger, "Other"}, "is not part of"},
         }) {
        // An empty entry after the field ends the list. When the field itself is empty, the list
        // ends at once and the symbol counts as empty.
        const struct {
            VarlinkSymbol head;
            VarlinkField fields[2];
        } symbol = {{"S", VarlinkSymbolType{type}}, {field, {}}};
        // The symbol list ends with a null pointer. It points into the structure above, which
        // therefore has to live until the check is done.
        const struct {
            VarlinkInterface head;
            const VarlinkSymbol *symbols[2];
        } interface = {{"a"}, {&symbol.head, nullptr}};
        const std::string log = errors_of([&] {
            EXPECT_EQ(varlink_idl_consistent(&interface.head, LOG_ERR), message ? -EUCLEAN : 0) << message;
        });
        // For the valid row an empty text is searched for, which is always found.
        EXPECT_NE(log.find(message ? message : ""), std::string::npos) << message << "\n" << log;
    }
}

} // namespace
