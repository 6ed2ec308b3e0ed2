/*
 * Checks the functions that compare, search, change and convert parsed JSON values. The edits take
 * the address of the caller's pointer and may put another value there, so the tests run an edit on
 * a parsed value and compare its text afterwards. Equality comes first, then a table of edits,
 * then appends whose cost and result depend on who else holds the array, and last a chain of edits
 * under failing allocations.
 */
#include "shared/json/json-edit.h"

#include "basic/text/string-vector.h"
#include "tests/shared/json/json-text.h"
#include "tests/support/failing-allocations.h"

#include <functional>

namespace {

// Numbers are equal by value whatever their type, yet -1 must not match 18446744073709551615,
// which has the same 64 bits. Order counts in arrays but not in objects. Fields sharing a name are
// matched one to one, so the values 1,1,2 equal 1,2,1 but not 1,2,2.
TEST(JsonEqual, ComparesWhatValuesMean) {
    const struct {
        const char *a, *b;
        bool equal;
    } cases[] = {
        {"1", "1.0", true},
        {"-1", "18446744073709551615", false},
        {"0", "-0.0", true},
        {"0", "false", false},
        {"null", "[]", false},
        {"\"a rather long text\"", "\"a rather long text\"", true},
        {"\"a\"", "\"b\"", false},
        {"[1,2]", "[2,1]", false},
        {"[1,2]", "[1,2,3]", false},
        {R"({"a":1,"b":2})", R"({"b":2,"a":1})", true},
        {R"({"a":1,"b":2})", R"({"a":1,"b":3})", false},
        {R"({"a":1,"a":1,"a":2})", R"({"a":1,"a":2,"a":2})", false},
        {R"({"a":1,"a":1,"a":2})", R"({"a":1,"a":2,"a":1})", true},
        {R"({"":1})", R"({"":1})", true},
        {R"({"b":{"d":[],"c":{}},"a":1})", R"({"a":1,"b":{"c":{},"d":[]}})", true},
    };
    for (const auto &[a, b, equal] : cases) {
        EXPECT_EQ(json_variant_equal(parsed(a).get(), parsed(b).get()), equal) << a << " and " << b;
        EXPECT_EQ(json_variant_equal(parsed(b).get(), parsed(a).get()), equal) << b << " and " << a;
    }
    std::string twins = "1"; // work that multiplies with each level would never end
    // Sixteen rounds give 2^16 = 65536 leaves. Trying both twins against both at each level could
    // take 4^16, about 4.3 billion, comparisons.
    for (int i = 0; i < 16; i++)
        twins = "{\"a\":" + twins + ",\"a\":" + twins + "}";
    EXPECT_TRUE(json_variant_equal(parsed(twins.c_str()).get(), parsed(twins.c_str()).get()));
    EXPECT_FALSE(json_variant_equal(nullptr, JSON_VARIANT_CONST_NULL));
    const OwnedJson list = parsed(R"([1,"two",[3]])");
    // The search compares by meaning but returns the list's own element. It does not look into
    // nested arrays, so 3 is not found.
    EXPECT_EQ(json_variant_find(list.get(), parsed("[3]").get()), json_variant_by_index(list.get(), 2));
    EXPECT_EQ(json_variant_find(list.get(), parsed("3").get()), nullptr);
}

// Results differ by edit: filter returns the number of fields removed, while set, merge, sort and
// normalize return 1 for a change. The append returns 0 whether it added the element or found an
// equal one. Rows with an error expect the old text.
TEST(JsonEdit, ReplacesTheValue) {
    using Edit = std::function<int(JsonVariant **)>;
    auto append = [](const char *json) -> Edit {
        return [=](JsonVariant **v) { return json_variant_append_array_nodup(v, parsed(json).get()); };
    };
    auto filter = [](const char *key) -> Edit {
        return [=](JsonVariant **v) {
            const char *const keys[] = {key, nullptr};
            return json_variant_filter(v, keys);
        };
    };
    auto set = [](const char *key, int64_t value) -> Edit {
        return [=](JsonVariant **v) { return json_variant_set_field_integer(v, key, value); };
    };
    auto merge = [](const char *json) -> Edit {
        return [=](JsonVariant **v) { return json_variant_merge_object(v, parsed(json).get()); };
    };
    // Setting a field drops its old entries and puts the new one at the end: a:1, b:2, a:3 becomes
    // b:2, a:4. Sorting leaves objects inside an array alone, normalizing reaches them.
    // Normalizing refuses 1.5 but takes 2.0, whose value is whole.
    const struct {
        const char *before;
        Edit edit;
        int result;
        const char *after;
    } cases[] = {
        {"null", append("1"), 0, "[1]"},
        {"[1,2]", append("1.0"), 0, "[1,2]"},
        {"[1,2]", append("[3]"), 0, "[1,2,[3]]"},
        {R"("x")", append("1"), -EINVAL, R"("x")"},
        {R"({"a":1,"b":2,"a":3})", filter("a"), 2, R"({"b":2})"},
        {R"({"a":1})", filter("a"), 1, "{}"},
        {R"({"a":1})", filter("b"), 0, R"({"a":1})"},
        {R"({"a":1})", filter(nullptr), 0, R"({"a":1})"},
        {"[1]", filter("a"), -EINVAL, "[1]"},
        {R"({"a":1,"b":2,"a":3})", set("a", 4), 1, R"({"b":2,"a":4})"},
        {"null", set("a", 4), 1, R"({"a":4})"},
        {"1", set("a", 4), -EINVAL, "1"},
        {R"({"a":1,"b":2})", merge(R"({"b":3,"c":4})"), 1, R"({"a":1,"b":3,"c":4})"},
        {"{}", merge(R"({"b":3})"), 1, R"({"b":3})"},
        {R"({"a":1})", merge("null"), 0, R"({"a":1})"},
        {R"({"a":1})", merge("[1]"), -EINVAL, R"({"a":1})"},
        {"[1]", merge("{}"), -EINVAL, "[1]"},
        {R"({"b":1,"a":2})", json_variant_sort, 1, R"({"a":2,"b":1})"},
        {R"({"a":1,"a":2})", json_variant_sort, -ENOTUNIQ, R"({"a":1,"a":2})"},
        {R"([{"b":1,"a":2}])", json_variant_sort, 0, R"([{"b":1,"a":2}])"},
        {R"([{"b":1,"a":2},{"d":1,"c":2}])", json_variant_normalize, 1, R"([{"a":2,"b":1},{"c":2,"d":1}])"},
        {R"({"a":{"c":1,"b":{}}})", json_variant_normalize, 1, R"({"a":{"b":{},"c":1}})"},
        {R"({"x":1.5})", json_variant_normalize, -EMEDIUMTYPE, R"({"x":1.500000000000000000000e+00})"},
        {R"([{"a":1,"a":2}])", json_variant_normalize, -ENOTUNIQ, R"([{"a":1,"a":2}])"},
        {"[2.0]", json_variant_normalize, 0, "[2.000000000000000000000e+00]"},
    };
    for (const bool sensitive : {false, true})
        for (const auto &[before, edit, result, after] : cases) {
            OwnedJson v = parsed(before);
            if (sensitive)
                json_variant_sensitive(v.get());
            const bool was_sensitive = json_variant_is_sensitive(v.get());
            EXPECT_EQ(edit(InOut(v)), result) << before;
            EXPECT_EQ(text_of(v), after);
            // A mark must survive the edit, even a failed one, unless the result is {}, which is
            // expected to report none.
            EXPECT_EQ(json_variant_is_sensitive(v.get()), was_sensitive && strcmp(after, "{}") != 0)
                << before;
        }
}

TEST(JsonEdit, FieldsOfAllKinds) {
    OwnedJson v;
    const char *const texts[] = {"x", nullptr};
    EXPECT_EQ(json_variant_set_field_string(InOut(v), "a", "text"), 1);
    EXPECT_EQ(json_variant_set_field_string(InOut(v), "b", nullptr), 1);
    EXPECT_EQ(json_variant_set_field_unsigned(InOut(v), "c", UINT64_MAX), 1);
    EXPECT_EQ(json_variant_set_field_boolean(InOut(v), "d", true), 1);
    EXPECT_EQ(json_variant_set_field_strv(InOut(v), "e", texts), 1);
    EXPECT_EQ(json_variant_set_field(InOut(v), "f", nullptr), 1);
    EXPECT_EQ(text_of(v), R"({"a":"text","b":null,"c":18446744073709551615,"d":true,"e":["x"],"f":null})");
}

// An array that nobody else holds has to grow in place, as copying it for each append would move
// about n*n/2, or 5 billion, elements. Holding one element is enough to share the array, which
// happens five times here, first at i = 1 and last at i = 80001.
TEST(JsonAppend, CopiesOnlyWhatOthersHold) {
    constexpr int n = 100000;
    OwnedJson v, held;
    for (int i = 0; i < n; i++) {
        OwnedJson element;
        ASSERT_EQ(json_variant_new_integer(Out(element), i), 0);
        ASSERT_EQ(json_variant_append_array(InOut(v), element.get()), 0);
        if (i % 20000 == 1) // from now on the array is shared, so the next one goes into a copy
            held = OwnedJson(json_variant_ref(json_variant_by_index(v.get(), 1)));
        else if (i % 20000 == 2) {
            EXPECT_EQ(json_variant_integer(held.get()), 1);
        }
    }
    ASSERT_EQ(json_variant_elements(v.get()), static_cast<size_t>(n));
    for (int i = 0; i < n; i++)
        ASSERT_EQ(json_variant_integer(json_variant_by_index(v.get(), static_cast<size_t>(i))), i);
    const OwnedJson first(json_variant_ref(json_variant_by_index(v.get(), 1)));
    v.reset();
    EXPECT_EQ(json_variant_integer(first.get()), 1);
}

// The appended value belongs to the array being changed, so it must stay alive during the edit.
// The array must not end up containing itself either: the first append nests the two-element state
// from before the call.
TEST(JsonAppend, ItselfAndItsElements) {
    OwnedJson v = parsed(R"([1,["a long text"]])");
    EXPECT_EQ(json_variant_append_array(InOut(v), v.get()), 0);
    EXPECT_EQ(json_variant_append_array(InOut(v), json_variant_by_index(v.get(), 1)), 0);
    EXPECT_EQ(json_variant_append_array(InOut(v), json_variant_by_index(v.get(), 0)), 0);
    EXPECT_EQ(text_of(v), R"([1,["a long text"],[1,["a long text"]],["a long text"],1])");

    // The text has 2048 arrays around a value. Inside v that would make 2049, which is refused,
    // and v keeps its five elements.
    const std::string deep = std::string(2048, '[') + "1" + std::string(2048, ']');
    EXPECT_EQ(json_variant_append_array(InOut(v), parsed(deep.c_str()).get()), -ELNRNG);
    EXPECT_EQ(json_variant_elements(v.get()), 5u);
}

TEST(JsonAppend, KeepsSecretsInOnePlace) {
    OwnedJson v;
    for (int i = 0; i < 50; i++) {
        OwnedJson pin;
        json_variant_new_string(Out(pin), "1234");
        json_variant_sensitive(pin.get());
        EXPECT_EQ(json_variant_append_array(InOut(v), pin.get()), 0);
    }
    EXPECT_TRUE(json_variant_holds_secrets(v.get()));
    EXPECT_STREQ(json_variant_string(json_variant_by_index(v.get(), 49)), "1234");
}

TEST(JsonStrv, TakesTextsOnly) {
    OwnedStrings texts;
    EXPECT_EQ(json_variant_strv(parsed(R"(["a","a longer one"])").get(), Out(texts)), 0);
    EXPECT_STREQ(strv_join(texts.get(), "|").get(), "a|a longer one");
    // A null pointer counts as an empty list and gives an array holding just the terminating null,
    // not a null pointer.
    EXPECT_EQ(json_variant_strv(nullptr, Out(texts)), 0);
    EXPECT_TRUE(texts && !texts[0]);
    EXPECT_EQ(json_variant_strv(parsed(R"(["a",1])").get(), Out(texts)), -EINVAL);
    EXPECT_EQ(json_variant_strv(parsed("{}").get(), Out(texts)), -EINVAL);
}

// Each step runs only while r is not negative, so the first error reaches the check at the end.
// The appends bring r back to 0 after edits that return 1.
TEST(JsonEdit, KeepsTheOldValueWithoutMemory) {
    const OwnedJson more = parsed(R"({"a long name":1,"b":[2]})");
    for (FailingAllocation nth; nth.again();) {
        // v shares the object in more, so the edits must build a new one. Changing it in place
        // would spoil the next round.
        OwnedJson v(json_variant_ref(more.get())), list;
        OwnedStrings texts;
        int r = json_variant_set_field_string(InOut(v), "c", "a long text");
        if (r >= 0)
            r = json_variant_merge_object(InOut(v), more.get());
        if (r >= 0)
            r = json_variant_normalize(InOut(v));
        for (int i = 0; i < 4 && r >= 0; i++)
            r = json_variant_append_array(InOut(list), v.get());
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        EXPECT_NE(v.get(), nullptr);
    }
}

} // namespace
