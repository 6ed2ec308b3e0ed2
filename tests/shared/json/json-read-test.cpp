/*
 * Checks the JSON reader from whole texts down to single tokens. Most tests parse a text and look
 * at the value's text, type or position, or at the error and the place where reading stopped.
 * Others follow a text pointer that moves on past each value, read from files, or make allocations
 * fail. The tokenizer comes last, driven by hand with the state that the caller keeps between
 * calls.
 */
#include "shared/json/json-read.h"

#include "tests/shared/json/json-text.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <math.h>
#include <string.h>

namespace {

std::string repeated(const char *text, int n) {
    std::string all;
    for (int i = 0; i < n; i++)
        all += text;
    return all;
}

TEST(JsonParse, ReadsValues) {
    // The two-byte character follows 640 plain bytes, so a reader that takes plain text in blocks
    // has to change its way in the middle of a long string.
    const std::string long_text = repeated("0123456789abcdef", 40) + "é" + repeated("x", 5000);
    const struct {
        std::string json, written;
    } cases[] = {
        {" \t\r\n[ 1 , -2,true ,false,null ]\n ", "[1,-2,true,false,null]"},
        {R"({"a":{"b":[{}]},"a":[]})", R"({"a":{"b":[{}]},"a":[]})"},
        {"\"" + long_text + "\"", "\"" + long_text + "\""},
        {R"("\"\\\/\b\f\n\r\t")", R"("\"\\/\b\f\n\r\t")"},
        {R"("\u00e9\uD83D\ude00\u0041")", "\"é😀A\""},
        {R"("plain, then \u0041, then plain again and quite long")",
         R"("plain, then A, then plain again and quite long")"},
        {"\"é€😀\"", "\"é€😀\""},
        {R"("a character \u007f that is written as it is")", "\"a character \x7f that is written as it is\""},
        {"\"a character \x7f that is written as it is\"", "\"a character \x7f that is written as it is\""},
        {"1e400", "null"},
    };
    for (const auto &[json, written] : cases) {
        EXPECT_EQ(text_of(parsed(json.c_str())), written);
        // The text may end with its buffer.
        const OwnedString exact(strdup(json.c_str()));
        // The copy has no spare bytes behind its terminator, so a memory checker can see a read
        // that goes too far.
        EXPECT_EQ(text_of(parsed(exact.get())), written);
    }
}

// Columns start at 1 and count characters, not bytes: the x after "é€" is at column 7, where bytes
// would give 10. A token that cannot be read is reported where it begins, and a readable one in
// the wrong place where it ends: the bracket at column 4 of [1,] gives 5.
TEST(JsonParse, RefusesBadText) {
    const struct {
        std::string json;
        int result;
        unsigned line, column;
    } cases[] = {
        {"", -EINVAL, 1, 1},
        {" \n ", -EINVAL, 2, 2},
        {"01", -EINVAL, 1, 2},
        {"1.", -EINVAL, 1, 1},
        {".5", -EINVAL, 1, 1},
        {"+1", -EINVAL, 1, 1},
        {"1e", -EINVAL, 1, 1},
        {"1e+", -EINVAL, 1, 1},
        {"-", -EINVAL, 1, 1},
        {"--1", -EINVAL, 1, 1},
        {"1 2", -EINVAL, 1, 3},
        {"truex", -EINVAL, 1, 5},
        {"tru", -EINVAL, 1, 1},
        {"[1,]", -EINVAL, 1, 5},
        {"{\"a\":1,}", -EINVAL, 1, 9},
        {"[1", -EINVAL, 1, 3},
        {"[1}", -EINVAL, 1, 4},
        {"{1:2}", -EINVAL, 1, 3},
        {"{\"a\" 1}", -EINVAL, 1, 6},
        {"{\"a\"}", -EINVAL, 1, 6},
        {"[\"é\",\n \"é€\",x]", -EINVAL, 2, 7},
        {"\"\t\"", -EINVAL, 1, 1},
        {"\"\x1f\"", -EINVAL, 1, 1},
        {"\"abc", -EINVAL, 1, 1},
        {"\"abc\\", -EINVAL, 1, 1},
        {"\"\\x\"", -EINVAL, 1, 1},
        {"\"\\u12g4\"", -EINVAL, 1, 1},
        {"\"\\u0000\"", -EINVAL, 1, 1},
        {"\"\\ude00\"", -EINVAL, 1, 1},
        {"\"\\ud83d\"", -EINVAL, 1, 1},
        {"\"\\ud83d\\u0041\"", -EINVAL, 1, 1},
        {"[\"é\\x\"]", -EINVAL, 1, 2},
        {"\"\xc3\x28\"", -EINVAL, 1, 1},
        {"\"\xef\xbf\xbe\"", -EINVAL, 1, 1},
        {"\"\\ufffe\"", -EUCLEAN, 1, 9},
        {repeated("[", 2049) + "1" + repeated("]", 2049), -ELNRNG, 1, 4100},
        {repeated("[", 100000), -ELNRNG, 1, 2051},
    };
    for (const auto &[json, result, at_line, at_column] : cases) {
        // Starts as null so that the last check can tell that a failed parse handed out nothing.
        JsonVariant *v = nullptr;
        unsigned line = 0, column = 0;
        EXPECT_EQ(json_parse(json.c_str(), {}, &v, &line, &column), result) << json.substr(0, 99);
        EXPECT_EQ(line, at_line) << json.substr(0, 99);
        EXPECT_EQ(column, at_column) << json.substr(0, 99);
        EXPECT_EQ(v, nullptr);
    }
    // 2048 arrays may surround a value, and one more is allowed if the innermost is empty. That is
    // why 2049 around a 1 fail only at the last closing bracket, just before column 4100, while
    // endless opening brackets stop at the 2050th, before column 2051.
    parsed((repeated("[", 2048) + "1" + repeated("]", 2048)).c_str());
    parsed(repeated("[", 2049).append(repeated("]", 2049)).c_str());
}

// A minus sign makes a whole number an integer, otherwise it is unsigned. A fraction, an exponent
// or a size beyond 64 bits makes it real. Leading zeros and long exponents must cancel exactly: 1
// in the 400th decimal place times 10^400 is 1. Too small gives 0, too large gives null.
TEST(JsonParse, Numbers) {
    const struct {
        std::string json;
        JsonVariantType type;
        double value;
    } cases[] = {
        {"0", JSON_VARIANT_UNSIGNED, 0},
        {"-0", JSON_VARIANT_INTEGER, 0},
        {"1e2", JSON_VARIANT_REAL, 100},
        {"18446744073709551615", JSON_VARIANT_UNSIGNED, 0x1p64},
        {"18446744073709551616", JSON_VARIANT_REAL, 0x1p64},
        {"99999999999999999999", JSON_VARIANT_REAL, 1e20},
        {"-9223372036854775808", JSON_VARIANT_INTEGER, -0x1p63},
        {"-9223372036854775809", JSON_VARIANT_REAL, -0x1p63},
        {"123.456", JSON_VARIANT_REAL, 123.456},
        {"-1.5E-3", JSON_VARIANT_REAL, -1.5e-3},
        {"0.1234567890123456789012", JSON_VARIANT_REAL, 0.1234567890123456789012},
        {"5e-324", JSON_VARIANT_REAL, 5e-324},
        {"0e400", JSON_VARIANT_REAL, 0},
        {"1e-400", JSON_VARIANT_REAL, 0},
        {"1e-99999999999999999999", JSON_VARIANT_REAL, 0},
        {"0." + repeated("0", 400), JSON_VARIANT_REAL, 0},
        {"0." + repeated("0", 399) + "1e400", JSON_VARIANT_REAL, 1},
        {"1" + repeated("0", 399) + "e-395", JSON_VARIANT_REAL, 1e4},
        {"1." + repeated("1", 400), JSON_VARIANT_REAL, 1.1111111111111111111},
        {"1e400", JSON_VARIANT_NULL, 0},
        {"-1" + repeated("0", 400), JSON_VARIANT_NULL, 0},
    };
    for (const auto &[json, type, value] : cases) {
        const OwnedJson v = parsed(json.c_str());
        EXPECT_EQ(json_variant_type(v.get()), type) << json;
        // Each type is read through its own accessor before the conversion to double, which rounds
        // 18446744073709551615 up to 2^64. The comparison allows no tolerance, so real numbers
        // must be rounded correctly.
        const double read = type == JSON_VARIANT_INTEGER ? static_cast<double>(json_variant_integer(v.get()))
                            : type == JSON_VARIANT_UNSIGNED
                                ? static_cast<double>(json_variant_unsigned(v.get()))
                                : json_variant_real(v.get());
        EXPECT_EQ(read, value) << json;
    }
}

TEST(JsonParse, KnowsWhereValuesBegan) {
    OwnedJson v;
    const char json[] = "  [1, -2, 3.5, true, null, \"x\"]\n,";
    const char *rest = json;
    EXPECT_EQ(json_parse_with_source_continue(&rest, "some.json", {}, Out(v), nullptr, nullptr), 0);
    // Reading stops right after the closing bracket, so the comma that follows is no error here.
    EXPECT_STREQ(rest, "\n,");
    const struct {
        JsonVariantType type;
        unsigned column;
    } elements[] = {{JSON_VARIANT_UNSIGNED, 4}, {JSON_VARIANT_INTEGER, 7}, {JSON_VARIANT_REAL, 11},
                    {JSON_VARIANT_BOOLEAN, 16}, {JSON_VARIANT_NULL, 22},   {JSON_VARIANT_STRING, 28}};
    size_t i = 0;
    for (const auto &[type, at_column] : elements) {
        JsonVariant *element = json_variant_by_index(v.get(), i++);
        const char *source;
        unsigned line, column;
        EXPECT_EQ(json_variant_get_source(element, &source, &line, &column), 0);
        EXPECT_STREQ(source, "some.json");
        EXPECT_EQ(line, 1u);
        EXPECT_EQ(column, at_column);
        EXPECT_EQ(json_variant_type(element), type);
    }

    // Even values without content need a position of their own, which one constant shared by all
    // of them could not hold.
    for (const char *text : {"\n\n{}", "\n\n[]", "\n\n0", "\n\n[1]", "\n\n\"rather long\"", "\n\n\"\""}) {
        unsigned line, column;
        const OwnedJson alone = parsed(text);
        json_variant_get_source(alone.get(), nullptr, &line, &column);
        EXPECT_EQ(line, 3u) << text;
        EXPECT_EQ(column, 1u) << text;
    }
}

// Values may touch each other, and the space before "a" is left for the next call to skip. At the
// end of the text there is no value to read, which is an error.
TEST(JsonParse, TakesOneValueAfterTheOther) {
    const char *text = "{}{}1 \"a\"";
    for (const char *rest : {"{}1 \"a\"", "1 \"a\"", " \"a\"", ""}) {
        OwnedJson v;
        EXPECT_EQ(json_parse_with_source_continue(&text, nullptr, {}, Out(v), nullptr, nullptr), 0);
        EXPECT_STREQ(text, rest);
    }
    JsonVariant *v;
    EXPECT_EQ(json_parse_with_source_continue(&text, nullptr, {}, &v, nullptr, nullptr), -EINVAL);
}

TEST(JsonParse, MarksSecrets) {
    const char json[] = R"({"a long name":["a long secret","short",17,[],{"a long name":1.5}]})";
    OwnedJson v;
    ASSERT_EQ(json_parse(json, JSON_PARSE_SENSITIVE, Out(v)), 0);
    EXPECT_EQ(
        text_of(v),
        R"({"a long name":["a long secret","short",17,[],{"a long name":1.500000000000000000000e+00}]})");
    EXPECT_TRUE(json_variant_is_sensitive(v.get()));
    JsonVariant *array = json_variant_by_key(v.get(), "a long name");
    EXPECT_TRUE(json_variant_is_sensitive(array));
    // The mark has to reach the short text, the number and the nested object as well. Index 3, the
    // empty array, is left out of the check.
    for (const size_t i : {0, 1, 2, 4})
        EXPECT_TRUE(json_variant_is_sensitive(json_variant_by_index(array, i))) << i;
}

// Both modes run with allocations failing in turn. The text brings nested values, an escape and
// longer strings, so that a failure can strike with parts already built. Lost parts show only
// under a leak checker.
TEST(JsonParse, FreesEverythingOnFailure) {
    for (const JsonParseFlags flags : {JsonParseFlags{}, JSON_PARSE_SENSITIVE})
        for (FailingAllocation nth; nth.again();) {
            OwnedJson v;
            const int r = json_parse_with_source(
                R"([{"a long name":"a \u0041 long text","b":[1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17]},"another long text"])",
                "source", flags, Out(v), nullptr, nullptr);
            EXPECT_TRUE(r == 0 || (nth.failed() && r == -ENOMEM)) << r; // giving memory back may fail, too
        }
}

TEST(JsonParse, Files) {
    const ScratchFolder folder;
    const std::string good = folder.file("good", "[\n 1]"), empty = folder.file("empty");
    OwnedJson v;
    EXPECT_EQ(json_parse_file_at(nullptr, AT_FDCWD, good.c_str(), {}, Out(v), nullptr, nullptr), 0);
    const char *source;
    EXPECT_EQ(json_variant_get_source(json_variant_by_index(v.get(), 0), &source, nullptr, nullptr), 0);
    EXPECT_EQ(source, good);
    FILE *f = fopen(good.c_str(), "re");
    // The open stream is read without a path and still belongs to the test, which closes it.
    EXPECT_EQ(json_parse_file_at(f, AT_FDCWD, nullptr, JSON_PARSE_SENSITIVE, Out(v), nullptr, nullptr), 0);
    fclose(f);
    EXPECT_EQ(text_of(v), "[1]");
    // An empty file has an error of its own, unlike an empty text, which gives -EINVAL.
    EXPECT_EQ(json_parse_file_at(nullptr, AT_FDCWD, empty.c_str(), {}, Out(v), nullptr, nullptr), -ENODATA);
    EXPECT_EQ(
        json_parse_file_at(nullptr, AT_FDCWD, folder.path("none").c_str(), {}, Out(v), nullptr, nullptr),
        -ENOENT);
    EXPECT_EQ(json_parse_file_at(nullptr, AT_FDCWD, nullptr, {}, Out(v), nullptr, nullptr), -EINVAL);
}

TEST(JsonTokenize, GivesOneTokenAtATime) {
    const char *text = "{\"é\\n\" :\n -5,[2.5]} x";
    const struct {
        int token;
        unsigned line, column;
    } tokens[] = {
        {JSON_TOKEN_OBJECT_OPEN, 1, 1}, {JSON_TOKEN_STRING, 1, 2},      {JSON_TOKEN_COLON, 1, 8},
        {JSON_TOKEN_INTEGER, 2, 2},     {JSON_TOKEN_COMMA, 2, 4},       {JSON_TOKEN_ARRAY_OPEN, 2, 5},
        {JSON_TOKEN_REAL, 2, 6},        {JSON_TOKEN_ARRAY_CLOSE, 2, 9}, {JSON_TOKEN_OBJECT_CLOSE, 2, 10},
    };
    // A null state begins a new text, and the first call then sets line and column, which hold
    // nothing yet. The same three variables must go into each later call, as they carry the
    // reading position.
    void *state = nullptr;
    unsigned line, column, token_line, token_column;
    JsonValue value;
    OwnedString string;
    for (const auto &[token, at_line, at_column] : tokens) {
        EXPECT_EQ(
            json_tokenize(&text, Out(string), &value, &token_line, &token_column, &state, &line, &column),
            token);
        EXPECT_EQ(token_line, at_line);
        EXPECT_EQ(token_column, at_column);
        EXPECT_STREQ(string.get(), token == JSON_TOKEN_STRING ? "é\n" : nullptr);
        // For 2.5 this reads the bits of the double: 1.25 times 2^1 has the exponent field 0x400
        // and the fraction 0x4 followed by zeros.
        EXPECT_EQ(value.integer, token == JSON_TOKEN_INTEGER ? -5
                                 : token == JSON_TOKEN_REAL  ? 0x4004000000000000
                                                             : 0);
    }
    const char *const before = text;
    EXPECT_EQ(json_tokenize(&text, Out(string), &value, &token_line, &token_column, &state, &line, &column),
              -EINVAL);
    // A failed call leaves the text pointer before the space, while the column already points at
    // the x.
    EXPECT_EQ(text, before);
    EXPECT_EQ(column, 12u);
}

} // namespace
