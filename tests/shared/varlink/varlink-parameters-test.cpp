/*
 * Checks which JSON parameters a parsed varlink description accepts. One interface text is parsed,
 * its method and error symbols are looked up, and tables of JSON texts go through the validators
 * for calls, replies and errors. A helper turns each outcome into one comparable value made of the
 * result and the name that was complained about. A symbol built by hand covers what the parser
 * wouldn't produce.
 */
#include "fundamental/memory-blocks.h"
#include "shared/json/json-read.h"
#include "shared/varlink/varlink-schema-read.h"
#include "shared/varlink/varlink-schema.h"

#include <gtest/gtest.h>

namespace {

// What a description makes of parameters: the result and the name that it complains about.
struct Checked {
    int result;
    std::string bad_field;
    bool operator==(const Checked &) const = default;
    friend std::ostream &operator<<(std::ostream &out, const Checked &c) {
        return out << c.result << " (" << c.bad_field << ")";
    }
};
// With a null json nothing is parsed, so the validator gets an empty handle. The reported name is
// copied into the result before v is released, which keeps it readable even if it points into the
// JSON.
Checked check_against(decltype(varlink_idl_validate_error) *validate, const VarlinkSymbol *symbol,
                      const char *json) {
    OwnedJson v;
    if (json) {
        EXPECT_EQ(json_parse(json, {}, Out(v)), 0) << json;
    }
    const char *bad_field = nullptr;
    const int r = validate(symbol, v.get(), &bad_field);
    return {r, bad_field ? bad_field : ""};
}

TEST(VarlinkSchema, ChecksParameters) {
    OwnedVarlinkInterface interface;
    // Of the inputs of Do only s is not optional, which is why the accepted calls below all carry
    // it.
    ASSERT_EQ(
        varlink_idl_parse(
            "interface a\n"
            "type Mode(on, off)\n"
            "type Tree(name: string, children: ?[]Tree)\n"
            "method Do(mode: ?Mode, n: ?int, f: ?float, flag: ?bool, o: ?object, list: ?[]int, map: "
            "?[string]Mode,\n"
            "          tree: ?Tree, nested: ?(a: int), kind: ?(x, y), s: string) -> (n: ?int, out: string)\n"
            "error Bad(why: string)\n",
            nullptr, nullptr, Out(interface)),
        0);
    const VarlinkSymbol *call = varlink_idl_find_symbol(interface.get(), VARLINK_METHOD, "Do");
    const VarlinkSymbol *error = varlink_idl_find_symbol(interface.get(), VARLINK_ERROR, "Bad");
    ASSERT_TRUE(call && error);
    // The kind counts as well as the name: Bad exists, but as an error.
    EXPECT_FALSE(varlink_idl_find_symbol(interface.get(), VARLINK_METHOD, "Bad"));
    EXPECT_FALSE(varlink_idl_find_field(call, ""));

    // Refusals differ by cause: -EMEDIUMTYPE for a wrong type, -ENOANO for a missing or null
    // required field, -EBUSY for an unknown one. The largest unsigned 64-bit number still passes
    // as int, and the integer 1 as float. A wrong enum string is reported by its value, "maybe",
    // but a number in its place by the type, "Mode".
    for (const auto &[json, expected] : std::initializer_list<std::pair<const char *, Checked>>{
             {R"({"s": ""})", {1}},
             {R"({"s": "", "mode": null, "n": 18446744073709551615, "f": 1, "flag": false, "o": {"any": 1}})",
              {1}},
             {R"({"s": "", "list": [1, 2], "map": {"a": "on"}, "nested": {"a": 1}, "kind": "y"})", {1}},
             {R"({"s": "", "tree": {"name": "", "children": [{"name": "", "children": []}]}})", {1}},
             {R"({"s": "", "out": 1})", {1}}, // only a name of the other direction
             {nullptr, {-EMEDIUMTYPE}},
             {"[]", {-EMEDIUMTYPE, "Do"}},
             {"{}", {-ENOANO, "s"}},
             {R"({"s": null})", {-ENOANO, "s"}},
             {R"({"s": 1})", {-EMEDIUMTYPE, "s"}},
             {R"({"s": "", "n": 1.5})", {-EMEDIUMTYPE, "n"}},
             {R"({"s": "", "flag": 1})", {-EMEDIUMTYPE, "flag"}},
             {R"({"s": "", "f": "1"})", {-EMEDIUMTYPE, "f"}},
             {R"({"s": "", "o": []})", {-EMEDIUMTYPE, "o"}},
             {R"({"s": "", "list": 1})", {-EMEDIUMTYPE, "list"}},
             {R"({"s": "", "list": [1, null]})", {-EMEDIUMTYPE, "list"}},
             {R"({"s": "", "map": []})", {-EMEDIUMTYPE, "map"}},
             {R"({"s": "", "map": {"a": "on", "b": "maybe"}})", {-EMEDIUMTYPE, "maybe"}},
             {R"({"s": "", "mode": 1})", {-EMEDIUMTYPE, "Mode"}},
             {R"({"s": "", "nested": 1})", {-EMEDIUMTYPE, "nested"}},
             {R"({"s": "", "nested": {}})", {-ENOANO, "a"}},
             {R"({"s": "", "tree": {"name": "", "children": [{}]}})", {-ENOANO, "name"}},
             {R"({"s": "", "more": 1})", {-EBUSY, "more"}},
         })
        EXPECT_EQ(check_against(varlink_idl_validate_method_call, call, json), expected)
            << (json ? json : "NULL");

    // Only outputs are checked in a reply, so the number in s passes although s is declared as a
    // string.
    EXPECT_EQ(check_against(varlink_idl_validate_method_reply, call, R"({"out": "", "s": 1})"), (Checked{1}));
    EXPECT_EQ(check_against(varlink_idl_validate_method_reply, call, R"({"s": ""})"),
              (Checked{-ENOANO, "out"}));
    EXPECT_EQ(check_against(varlink_idl_validate_error, error, R"({"why": ""})"), (Checked{1}));
    // A symbol of the wrong kind gives -EBADMSG, no symbol at all gives 0.
    EXPECT_EQ(check_against(varlink_idl_validate_error, call, "{}"), (Checked{-EBADMSG}));
    EXPECT_EQ(check_against(varlink_idl_validate_method_call, error, "{}"), (Checked{-EBADMSG}));
    EXPECT_EQ(check_against(varlink_idl_validate_method_reply, nullptr, "{}"), (Checked{0}));

    // A type that nobody resolved is no reason to follow its missing target.
    const struct {
        VarlinkSymbol head;
        // The fields directly follow their symbol in memory, and the empty second entry ends the
        // list.
        VarlinkField fields[2];
    } unresolved = {{"E", VARLINK_ERROR},
                    {{"f", VARLINK_FIELD_NAMED, {}, VARLINK_DIR_REGULAR, nullptr, "T"}, {}}};
    EXPECT_EQ(check_against(varlink_idl_validate_error, &unresolved.head, R"({"f": 1})"),
              (Checked{-EBADMSG, "f"}));
}

} // namespace
