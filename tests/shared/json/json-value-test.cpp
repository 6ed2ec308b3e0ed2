/*
 * Exercises JSON values through their handles: how numbers, texts and containers are made, what
 * their getters say, who keeps whom alive and how secrecy spreads. Small makers build the values
 * and report a failed call to the running test; contents are mostly compared as text. Where a
 * value has a constant of its own, the handles themselves are compared, since no new value may be
 * made for it. Two cases go to the limits, one of memory and one of depth.
 */
#include "shared/json/json-value.h"

#include "shared/json/json-value-internal.h"
#include "tests/shared/json/json-text.h"
#include "tests/support/failing-allocations.h"

#include <math.h>
#include <string.h>

namespace {

// The three overloads differ only in the type of their argument. A plain int would fit them all
// equally well and not compile, hence int64_t{0} in the cases below.
OwnedJson number(int64_t value) {
    OwnedJson v;
    EXPECT_EQ(json_variant_new_integer(Out(v), value), 0);
    return v;
}
OwnedJson number(uint64_t value) {
    OwnedJson v;
    EXPECT_EQ(json_variant_new_unsigned(Out(v), value), 0);
    return v;
}
OwnedJson number(double value) {
    OwnedJson v;
    EXPECT_EQ(json_variant_new_real(Out(v), value), 0);
    return v;
}
OwnedJson string(const char *text) {
    OwnedJson v;
    EXPECT_EQ(json_variant_new_string(Out(v), text), 0);
    return v;
}
// Elements are passed as bare handles and stay with the caller, while the new array holds on to
// them by itself. The nullptr at the end keeps handles[] from being empty when there are no
// elements and isn't counted; a nullptr among the arguments is counted.
template <typename... Handles> OwnedJson array(Handles... elements) {
    JsonVariant *handles[] = {elements..., nullptr};
    OwnedJson v;
    EXPECT_EQ(json_variant_new_array(Out(v), handles, sizeof...(elements)), 0);
    return v;
}

TEST(JsonNumbers, HaveEveryTypeThatHoldsThem) {
    // The first integer above INT64_MAX. As a power of two it is also exact as a double, unlike
    // UINT64_MAX.
    constexpr uint64_t big = uint64_t{1} << 63;
    const struct {
        const char *name;
        OwnedJson value;
        // A letter stands here for each type that can hold the number without loss, and the getter
        // of a type that can't has to return 0. So 2^53 + 1 is "iu" with a real of 0, for the
        // nearest doubles are 2^53 and 2^53 + 2, while 2.0 is "iur" and reads as 2 in all three.
        const char *types; // integer, unsigned, real
        int64_t integer;
        uint64_t unsigned_integer;
        double real;
    } cases[] = {
        {"0", number(int64_t{0}), "iur", 0, 0, 0},
        {"-1", number(int64_t{-1}), "ir", -1, 0, -1},
        {"2^53 + 1", number((int64_t{1} << 53) + 1), "iu", (int64_t{1} << 53) + 1, (uint64_t{1} << 53) + 1,
         0},
        {"INT64_MAX", number(INT64_MAX), "iu", INT64_MAX, INT64_MAX, 0},
        {"2^63", number(big), "ur", 0, big, 0x1p63},
        {"UINT64_MAX", number(UINT64_MAX), "u", 0, UINT64_MAX, 0},
        {"2.0", number(2.0), "iur", 2, 2, 2},
        {"1.5", number(1.5), "r", 0, 0, 1.5},
        {"-1.0", number(-1.0), "ir", -1, 0, -1},
        {"-2^63", number(-0x1p63), "ir", INT64_MIN, 0, -0x1p63},
        {"2^64", number(0x1p64), "r", 0, 0, 0x1p64},
        {"1e300", number(1e300), "r", 0, 0, 1e300},
        {"-0.0", number(-0.0), "iur", 0, 0, 0},
    };
    for (const auto &[name, value, types, integer, unsigned_integer, real] : cases) {
        JsonVariant *v = value.get();
        EXPECT_EQ(json_variant_is_integer(v), !!strchr(types, 'i')) << name;
        EXPECT_EQ(json_variant_is_unsigned(v), !!strchr(types, 'u')) << name;
        EXPECT_EQ(json_variant_has_type(v, JSON_VARIANT_REAL), !!strchr(types, 'r')) << name;
        EXPECT_TRUE(json_variant_is_number(v)) << name;
        EXPECT_FALSE(json_variant_is_string(v)) << name;
        EXPECT_EQ(json_variant_integer(v), integer) << name;
        EXPECT_EQ(json_variant_unsigned(v), unsigned_integer) << name;
        EXPECT_EQ(json_variant_real(v), real) << name;
        // The name starts with the sign, so it tells what to expect, but for -0.0, which doesn't
        // count as negative.
        EXPECT_EQ(json_variant_is_negative(v), *name == '-' && strcmp(name, "-0.0") != 0) << name;
    }
    // Zeros come back as shared constants, one for integers and one for reals, where -0.0 loses
    // its sign. JSON has no way to write NaN or infinity, so both become null.
    EXPECT_EQ(number(int64_t{0}).get(), JSON_VARIANT_CONST_ZERO_INTEGER);
    EXPECT_EQ(number(-0.0).get(), JSON_VARIANT_CONST_ZERO_REAL);
    EXPECT_EQ(number(NAN).get(), JSON_VARIANT_CONST_NULL);
    EXPECT_EQ(number(HUGE_VAL).get(), JSON_VARIANT_CONST_NULL);
}

TEST(JsonStrings, AreValidText) {
    OwnedJson v;
    EXPECT_EQ(json_variant_new_stringn(Out(v), "ab\0c", 4), -EINVAL);
    EXPECT_EQ(json_variant_new_stringn(Out(v), "\xc3\x28", 2), -EUCLEAN);
    EXPECT_EQ(json_variant_new_stringn(Out(v), nullptr, 3), -EINVAL);
    EXPECT_EQ(json_variant_new_stringn(nullptr, "a", 1), -EINVAL);
    EXPECT_EQ(string("").get(), JSON_VARIANT_CONST_EMPTY_STRING);
    // No text at all is null, not an empty string.
    EXPECT_EQ(string(nullptr).get(), JSON_VARIANT_CONST_NULL);
    // Only three bytes are taken, and the value still ends in a zero byte of its own, as the
    // comparison of C strings needs.
    EXPECT_EQ(json_variant_new_stringn(Out(v), "abcdef", 3), 0);
    EXPECT_STREQ(json_variant_string(v.get()), "abc");
    EXPECT_STREQ(json_variant_string(JSON_VARIANT_CONST_EMPTY_STRING), "");
    EXPECT_EQ(json_variant_string(JSON_VARIANT_CONST_TRUE), nullptr);
}

TEST(JsonStrings, HoldEncodedBytes) {
    const uint8_t bytes[] = {'a', '"', 0xff};
    const cv_id128_t id = CV_ID128("b61fdac612e94b9182285b998843061f");
    OwnedJson v;
    // The argument is evaluated first, so v already holds the new value when the body reads it. A
    // failed call gives a text that matches none of the expected ones.
    auto text = [&](int r) { return r == 0 ? json_variant_string(v.get()) : "failed"; };
    EXPECT_STREQ(text(json_variant_new_base64(Out(v), bytes, 3)), "YSL/");
    // Three bytes are 24 bits, which five digits of 5 bits hold with one bit to spare: C4HFU. The
    // three '=' that would fill up a group of eight are left out.
    EXPECT_STREQ(text(json_variant_new_base32hex(Out(v), bytes, 3)), "C4HFU");
    EXPECT_STREQ(text(json_variant_new_hex(Out(v), bytes, 3)), "6122ff");
    // Only the quote and 0xff are escaped: 0x22 is 042 in octal, 0xff is 377. The backslashes are
    // characters of the value itself.
    EXPECT_STREQ(text(json_variant_new_octescape(Out(v), bytes, 3)), "a\\042\\377");
    EXPECT_STREQ(text(json_variant_new_id128(Out(v), id)), "b61fdac612e94b9182285b998843061f");
    EXPECT_STREQ(text(json_variant_new_uuid(Out(v), id)), "b61fdac6-12e9-4b91-8228-5b998843061f");

    OwnedBlock<void> decoded;
    size_t size;
    EXPECT_EQ(json_variant_unhex(string("6122ff").get(), Out(decoded), &size), 0);
    EXPECT_TRUE(size == 3 && memcmp(decoded.get(), bytes, 3) == 0);
    EXPECT_EQ(json_variant_unbase64(string("YSL/").get(), Out(decoded), &size), 0);
    EXPECT_TRUE(size == 3 && memcmp(decoded.get(), bytes, 3) == 0);
    EXPECT_EQ(json_variant_unbase64(JSON_VARIANT_CONST_NULL, Out(decoded), &size), -EINVAL);
}

TEST(JsonContainers, KeepWhatTheyAreGiven) {
    const OwnedJson seven = string("1234567"), eight = string("12345678"), inner = array(seven.get());
    // The fourth element is a nullptr and has to be written as null. The others mix counted values
    // with constants, which the array must take alike.
    const OwnedJson all =
        array(seven.get(), eight.get(), inner.get(), nullptr, JSON_VARIANT_CONST_TRUE,
              JSON_VARIANT_STRING_CONST("a text of the program"), JSON_VARIANT_CONST_EMPTY_OBJECT,
              JSON_VARIANT_CONST_ZERO_REAL, JSON_VARIANT_CONST_EMPTY_STRING);
    EXPECT_EQ(text_of(all), R"(["1234567","12345678",["1234567"],null,true,"a text of the program",{},)"
                            R"(0.000000000000000000000e+00,""])");
    // A constant comes out of an array as the very handle that went in. Nine elements have the
    // indexes 0 to 8, so 9 is past the end.
    EXPECT_EQ(json_variant_by_index(all.get(), 4), JSON_VARIANT_CONST_TRUE);
    EXPECT_EQ(json_variant_by_index(all.get(), 6), JSON_VARIANT_CONST_EMPTY_OBJECT);
    EXPECT_EQ(json_variant_by_index(all.get(), 9), nullptr);

    OwnedJson v;
    // The count covers the zero byte, which is a number like the others here.
    EXPECT_EQ(json_variant_new_array_bytes(Out(v), "\x00\xff", 2), 0);
    EXPECT_EQ(text_of(v), "[0,255]");
    const char *const texts[] = {"short", "rather long", nullptr}, *const bad[] = {"\xff", nullptr};
    EXPECT_EQ(json_variant_new_array_strv(Out(v), texts), 0);
    EXPECT_EQ(text_of(v), R"(["short","rather long"])");
    // One bad text fails the whole array. No list at all, on the other hand, is an empty array.
    EXPECT_EQ(json_variant_new_array_strv(Out(v), bad), -EUCLEAN);
    EXPECT_EQ(json_variant_new_array_strv(Out(v), nullptr), 0);
    EXPECT_EQ(v.get(), JSON_VARIANT_CONST_EMPTY_ARRAY);

    // Objects take keys and values in turn. Three handles leave a key without a value; with four,
    // the second key is true, which isn't a string.
    JsonVariant *members[] = {seven.get(), JSON_VARIANT_CONST_NULL, JSON_VARIANT_CONST_TRUE, nullptr};
    EXPECT_EQ(json_variant_new_object(Out(v), members, 3), -EINVAL);
    EXPECT_EQ(json_variant_new_object(Out(v), members, 4), -EINVAL) << "a key is no text";
    EXPECT_EQ(json_variant_new_array(Out(v), nullptr, 1), -EINVAL);
}

TEST(JsonContainers, AreFreedOnFailure) {
    const OwnedJson text = string("a text of some length");
    // Runs the same calls again and again with an allocation failing in them, until a run gets
    // through without a failure. The text is made before the loop, so its own allocation is not
    // among those that fail.
    for (FailingAllocation nth; nth.again();) {
        OwnedJson v;
        const char *const texts[] = {"rather long", "also rather long", nullptr};
        // One value may be key and value at once, as a key only has to be a string.
        JsonVariant *members[] = {text.get(), text.get()};
        int r = json_variant_new_array_strv(Out(v), texts);
        // Going on only after success keeps the first error in r; a later call that succeeds would
        // hide the -ENOMEM.
        if (r == 0)
            r = json_variant_new_object(Out(v), members, 2);
        if (r == 0)
            r = json_variant_new_real(Out(v), 1.5);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
    }
}

TEST(JsonContainers, HaveALimitOfDepth) {
    for (const auto &[innermost, limit] :
         {std::pair{JSON_VARIANT_CONST_TRUE, 2048}, {JSON_VARIANT_CONST_EMPTY_ARRAY, 2048}}) {
        OwnedJson v(innermost);
        int n = 0, r;
        // Each round wraps v into a new array and n counts the rounds that worked. The new array
        // holds its element, so v may let go of the old one when it takes over next. After 2048
        // arrays the next one is refused; an empty array in the middle doesn't count as a level,
        // as the limit is the same as around true.
        for (JsonVariant *next; JsonVariant *element = v.get(); v = OwnedJson(next), n++)
            if ((r = json_variant_new_array(&next, &element, 1)) < 0)
                break;
        EXPECT_EQ(r, -ELNRNG);
        EXPECT_EQ(n, limit);
    }
}

TEST(JsonContainers, FindKeys) {
    const struct {
        const char *json, *key;
        bool sorted, normalized;
        // An empty text here means that the key isn't found, since text_of() gives "" for a
        // missing value; a null that is found reads "null".
        const char *value;
    } cases[] = {
        {R"({"a":1,"bee":2,"c is longer":3,"d":4})", "c is longer", true, true, "3"},
        {R"({"a":1,"bee":2,"c is longer":3,"d":4})", "a", true, true, "1"},
        {R"({"a":1,"bee":2,"c is longer":3,"d":4})", "cc", true, true, ""},
        {R"({"b":1,"a":2})", "a", false, false, "2"},
        {R"({"a":1,"a":2})", "a", false, false, "1"},
        {R"({"a":{"c":1,"b":2}})", "a", true, false, R"({"c":1,"b":2})"},
        {R"({"a":[1.5]})", "a", true, false, "[1.500000000000000000000e+00]"},
        {R"({"":null})", "", true, true, "null"},
    };
    // Sorted looks at the keys of the object itself, normalized also at what lies inside:
    // {"a":{"c":1,"b":2}} is only sorted, and so is an object holding 1.5. Of two equal keys the
    // first is found, and they make the object unsorted. The missing "cc" would stand between "c
    // is longer" and "d", so the search can't just stop at an end.
    for (const auto &[json, key, sorted, normalized, value] : cases) {
        const OwnedJson v = parsed(json);
        EXPECT_EQ(json_variant_is_sorted(v.get()), sorted) << json;
        EXPECT_EQ(json_variant_is_normalized(v.get()), normalized) << json;
        JsonVariant *found_key;
        JsonVariant *found = json_variant_by_key_full(v.get(), key, &found_key);
        EXPECT_EQ(text_of(found), value) << json;
        EXPECT_STREQ(json_variant_string(found_key), *value ? key : nullptr) << json;
    }
    EXPECT_EQ(json_variant_by_key(JSON_VARIANT_CONST_EMPTY_ARRAY, "a"), nullptr);
    EXPECT_EQ(json_variant_by_key(parsed("{}").get(), nullptr), nullptr);
}

TEST(JsonContainers, LiveAsLongAsTheirElements) {
    OwnedJson array = parsed(R"([1,"short","rather long",{"a":[2]}])");
    // What json_variant_by_index() returns is borrowed from the array, so a reference is taken
    // before a handle may own it. Both elements are then read after the array's own handle is
    // gone.
    const OwnedJson text(json_variant_ref(json_variant_by_index(array.get(), 1)));
    const OwnedJson object(json_variant_ref(json_variant_by_index(array.get(), 3)));
    array.reset();
    EXPECT_EQ(text_of(text), "\"short\"");
    EXPECT_EQ(text_of(object), R"({"a":[2]})");
}

TEST(JsonValues, AreWhatTheirHandleSays) {
    EXPECT_EQ(json_variant_type(nullptr), -EINVAL);
    EXPECT_EQ(json_variant_type(JSON_VARIANT_STRING_CONST("x")), JSON_VARIANT_STRING);
    EXPECT_FALSE(json_variant_has_type(nullptr, JSON_VARIANT_NULL));
    EXPECT_FALSE(json_variant_has_type(JSON_VARIANT_CONST_TRUE, JSON_VARIANT_NUMBER));
    EXPECT_STREQ(json_variant_type_to_string(JSON_VARIANT_NUMBER), "number");
    EXPECT_EQ(json_variant_type_from_string("reel"), -EINVAL);
    // Blank means null or empty: "[]" is a blank array but no blank object, and "0" is neither.
    for (const char *json : {"null", "[]", "[1]", "{}", "{\"a\":1}", "0"}) {
        EXPECT_EQ(json_variant_is_blank_array(parsed(json).get()),
                  !strcmp(json, "null") || !strcmp(json, "[]"));
        EXPECT_EQ(json_variant_is_blank_object(parsed(json).get()),
                  !strcmp(json, "null") || !strcmp(json, "{}"));
    }
    EXPECT_TRUE(json_variant_is_blank_array(nullptr));
    // The three start out set, which shows that a value without a source clears them and doesn't
    // merely leave them alone.
    const char *source = "x";
    unsigned line = 1, column = 1;
    EXPECT_EQ(json_variant_get_source(JSON_VARIANT_CONST_NULL, &source, &line, &column), 0);
    EXPECT_TRUE(!source && !line && !column);
    EXPECT_EQ(json_variant_get_source(nullptr, nullptr, nullptr, nullptr), -EINVAL);
}

TEST(JsonSecrets, AreErasedWithTheirContainer) {
    // Other references keep the memory readable after the container is gone.
    const OwnedJson secret = string("a long password"), other = string("an ordinary text");
    OwnedJson inner = array(secret.get());
    JsonVariant *const text = secret.get();
    OwnedJson outer = array(inner.get(), JSON_VARIANT_CONST_TRUE);
    // Now only outer holds the inner array, so freeing outer frees both, and the mark has to pass
    // through inner to reach the text.
    inner.reset();
    EXPECT_FALSE(json_variant_holds_secrets(outer.get()));
    json_variant_sensitive(outer.get());
    EXPECT_TRUE(json_variant_is_sensitive(outer.get()));
    outer.reset();
    EXPECT_TRUE(json_variant_is_sensitive(text)) << "it is still held, and erased later";
    EXPECT_FALSE(json_variant_is_sensitive(other.get()));

    // Being sensitive is a mark on the value itself, holding secrets a search through what it
    // contains. The wrapper has no mark, yet the marked text two levels down is found.
    const OwnedJson wrapper = array(array(secret.get()).get(), other.get());
    EXPECT_FALSE(json_variant_is_sensitive(wrapper.get()));
    EXPECT_TRUE(json_variant_holds_secrets(wrapper.get()));

    // A short text lies in the element itself, which has to know, too.
    const OwnedJson pin = string("1234");
    json_variant_sensitive(pin.get());
    const OwnedJson pins = array(pin.get());
    EXPECT_TRUE(json_variant_is_sensitive(json_variant_by_index(pins.get(), 0)));
}

} // namespace
