/*
 * Compares JSON text as written by json_variant_format() into a string and by json_variant_dump()
 * into a stream. The table of texts and the long texts go through both ways and must come out the
 * same. Further cases cover missing values, colors, source positions, and errors of memory and of
 * the stream.
 */
#include "shared/json/json-write.h"

#include "basic/terminal/terminal-output.h"
#include "shared/json/json-build.h"
#include "tests/shared/json/json-text.h"
#include "tests/support/failing-allocations.h"

#include <stdlib.h>

namespace {

std::string formatted(JsonVariant *v, JsonFormatFlags flags) {
    OwnedString text;
    const int length = json_variant_format(v, flags, Out(text));
    // The returned length leaves out the final zero byte, and no other zero byte may lie before
    // it.
    EXPECT_EQ(length, static_cast<int>(strlen(text.get())));
    return text.get();
}

std::string dumped(JsonVariant *v, JsonFormatFlags flags, const char *prefix = nullptr) {
    char *text;
    size_t size;
    FILE *f = open_memstream(&text, &size);
    EXPECT_EQ(json_variant_dump(v, flags, f, prefix), 0);
    // The stream sets text and size for good only when it is flushed or closed, so text is read
    // after this. The buffer is then ours to free, which happens once the returned string has been
    // copied from it.
    fclose(f);
    const OwnedString owned(text);
    return text;
}

TEST(JsonFormat, Texts) {
    const struct {
        const char *json;
        JsonFormatFlags flags;
        const char *text;
    } cases[] = {
        {R"("\"\\\t\u0001é/\u001f\r\n\f\b")", {}, R"("\"\\\t\u0001é/\u001f\r\n\f\b")"},
        {"[0.1,-0.5,1e300]",
         {},
         "[1.000000000000000055511e-01,-5.000000000000000000000e-01,1.000000000000000052505e+300]"},
        {"[-9223372036854775808,18446744073709551615]", {}, "[-9223372036854775808,18446744073709551615]"},
        {"{}", JSON_FORMAT_NEWLINE, "{}\n"},
        {"{}", JSON_FORMAT_SSE, "data: {}\n\n"},
        {"{}", JSON_FORMAT_SEQ, "\x1e{}\n"},
        {"[[]]", JSON_FORMAT_PRETTY, "[\n\t[]\n]\n"},
        {R"({"a":[1,2],"b":{}})", JSON_FORMAT_PRETTY,
         "{\n\t\"a\" : [\n\t\t1,\n\t\t2\n\t],\n\t\"b\" : {}\n}\n"},
    };
    // Control characters are escaped, é and the slash stay as they are, and reals always get 22
    // digits. Empty containers stay on one line even when pretty.
    for (const auto &[json, flags, text] : cases) {
        EXPECT_EQ(formatted(parsed(json).get(), flags), text);
        EXPECT_EQ(dumped(parsed(json).get(), flags), text);
    }
    // The prefix follows each line break inside the value, so the first line goes without it.
    EXPECT_EQ(dumped(parsed("[[1]]").get(), JSON_FORMAT_PRETTY, "> "), "[\n> \t[\n> \t\t1\n> \t]\n> ]\n");
}

TEST(JsonFormat, MissingValues) {
    // A missing value writes nothing, not even the line break asked for, unless the flags turn it
    // into an empty array. Formatting one into a string is an error instead.
    EXPECT_EQ(dumped(nullptr, JSON_FORMAT_EMPTY_ARRAY | JSON_FORMAT_NEWLINE), "[]\n");
    EXPECT_EQ(dumped(nullptr, JSON_FORMAT_NEWLINE), "");
    char *text;
    EXPECT_EQ(json_variant_format(nullptr, {}, &text), -EINVAL);
    EXPECT_EQ(json_variant_format(JSON_VARIANT_CONST_NULL, JSON_FORMAT_OFF, &text), -ENOEXEC);
}

TEST(JsonFormat, Colors) {
    const OwnedJson v = parsed(R"(["a",1,true])");
    setenv("CORVANE_COLORS", "0", 1);
    // The answer about colors is remembered, so it must be forgotten after each change of the
    // variable.
    reset_terminal_feature_caches();
    // With colors off, the explicit flag still writes the bold of true and the resets, while the
    // automatic one writes plain text.
    EXPECT_EQ(formatted(v.get(), JSON_FORMAT_COLOR), "[\"a\033[0m\",1\033[0m,\033[0;1;39mtrue\033[0m]");
    EXPECT_EQ(formatted(v.get(), JSON_FORMAT_COLOR_AUTO), R"(["a",1,true])");
    setenv("CORVANE_COLORS", "16", 1);
    reset_terminal_feature_caches();
    for (const JsonFormatFlags flags : {JSON_FORMAT_COLOR, JSON_FORMAT_COLOR_AUTO})
        EXPECT_EQ(formatted(v.get(), flags),
                  "[\"\033[0;32ma\033[0m\",\033[0;1;34m1\033[0m,\033[0;1;39mtrue\033[0m]");
}

TEST(JsonFormat, Sources) {
    OwnedJson v;
    const std::string json = "[\n    5,\n" + std::string(9, '\n') + std::string(29, ' ') + "[6]]";
    ASSERT_EQ(json_parse_with_source(json.c_str(), "file.json", {}, Out(v), nullptr, nullptr), 0);
    EXPECT_EQ(formatted(v.get(), JSON_FORMAT_SOURCE | JSON_FORMAT_PRETTY), "[file.json: 1: 1] [\n"
                                                                           "[file.json: 2: 5] \t5,\n"
                                                                           "[file.json:12:30] \t[\n"
                                                                           "[file.json:12:31] \t\t6\n"
                                                                           "                  \t]\n"
                                                                           "                  ]\n");
    EXPECT_EQ(formatted(v.get(), JSON_FORMAT_SOURCE), "[5,[6]]");
}

TEST(JsonFormat, LongTexts) {
    std::string text(100000, 'x');
    // Breaks at 0, 977 and so on up to 99654 are 103 in all, so each text grows to 100103
    // characters and the whole result to 200213.
    for (size_t i = 0; i < text.size(); i += 977)
        text[i] = '\n';
    std::string escaped;
    for (const char c : text)
        escaped += c == '\n' ? "\\n" : std::string(1, c);
    OwnedJson v;
    ASSERT_EQ(json_build(Out(v),
                         JSON_BUILD_ARRAY(JSON_BUILD_STRING(text.c_str()), JSON_BUILD_STRING(text.c_str()))),
              0);
    const std::string expected = "[\"" + escaped + "\",\"" + escaped + "\"]";
    EXPECT_EQ(formatted(v.get(), {}), expected);
    EXPECT_EQ(dumped(v.get(), {}), expected);
    // Secret values must give the same text, so both ways are run once more.
    json_variant_sensitive(v.get());
    EXPECT_EQ(formatted(v.get(), {}), expected);
    EXPECT_EQ(dumped(v.get(), {}), expected);
    for (FailingAllocation nth; nth.again();) {
        OwnedString out;
        const int r = json_variant_format(v.get(), {}, Out(out));
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : static_cast<int>(expected.size()));
    }
}

TEST(JsonFormat, ReportsWhatTheStreamSays) {
    FILE *full = fopen("/dev/full", "we");
    // Writes to /dev/full fail with ENOSPC, but four characters would just wait in the stream's
    // buffer. The flush brings the error out while the call can still return it.
    EXPECT_EQ(json_variant_dump(JSON_VARIANT_CONST_TRUE, JSON_FORMAT_FLUSH, full, nullptr), -ENOSPC);
    fclose(full);
}

} // namespace
