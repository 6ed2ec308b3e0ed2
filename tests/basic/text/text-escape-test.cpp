/*
 * Checks how bytes are turned into escapes and back, how text is escaped for display in limited
 * columns, and how words are quoted for a shell. The C escapes are tested as a round trip over all
 * pairs of bytes, then by exact spellings and by a table of decodings and errors. The display and
 * shell tests compare whole results from tables. Returned texts mostly pass through taken, which
 * copies and frees them.
 */
#include "basic/text/text-escape.h"

#include "basic/text/string-vector.h"
#include "fundamental/memory-blocks.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string>

using std::string;

namespace {

// Frees the text after copying it and shows null as a word, so a failed call doesn't look like an
// empty result.
string taken(char *text) {
    OwnedString owned(text);
    return owned ? owned.get() : "(null)";
}

TEST(CEscapes, EveryPairOfBytesComesBack) {
    // Pairs show that an escape ends where it should: byte 1 followed by the digit 1 is written
    // \0011 and must come back as two bytes.
    for (int a = 0; a < 256; a++)
        for (int b = 0; b < 256; b++) {
            const char bytes[] = {char(a), char(b)};
            OwnedString escaped(cescape_length(bytes, 2));
            char *text;
            // Zero bytes are among the pairs, so they have to be allowed, and the returned length
            // is needed because strlen would stop at them.
            ASSERT_EQ(cunescape(escaped.get(), UNESCAPE_ACCEPT_NUL, &text), 2) << escaped.get();
            ASSERT_EQ(memcmp(text, bytes, 2), 0) << escaped.get();
            free(text);
        }
    EXPECT_EQ(taken(cescape("\t\"'\\\x01\xc3 ~\x7f")), R"(\t\"\'\\\001\303 ~\177)");
    // Here quotes and backslashes become octal numbers too, where cescape puts a backslash before
    // them.
    EXPECT_EQ(taken(octescape("a\\\"\n~\x7f ", 7)), R"(a\134\042\012~\177 )");
}

TEST(CEscapes, Decodes) {
    struct {
        const char *text;
        UnescapeFlags flags;
        int result; // the length or the error
        string expected;
    } cases[] = {
        {R"(a\sb\x41\u00e9\U0010FFFD\101)",
         {},
         11,
         "a bA\xc3\xa9\xf4\x8f\xbf\xbd"
         "A"},
        {R"(\uD800)", {}, 3, "\xed\xa0\x80"},
        {R"(\U00110000)", {}, -EINVAL, ""},
        {R"(\x00)", {}, -EINVAL, ""},
        {R"(\x00)", UNESCAPE_ACCEPT_NUL, 1, string("\0", 1)},
        {R"(\400)", {}, -EINVAL, ""},
        {R"(\18)", {}, -EINVAL, ""},
        {R"(\xg0)", {}, -EINVAL, ""},
        {R"(\u12)", {}, -EINVAL, ""},
        {R"(a\q)", {}, -EINVAL, ""},
        {R"(a\q\)", UNESCAPE_RELAX, 4, R"(a\q\)"},
        {R"(\\\)", UNESCAPE_RELAX, 2, R"(\\)"},
        {R"(a\)", {}, -EINVAL, ""},
    };
    for (const auto &c : cases) {
        // Stays null after an error, which the comparison below takes as an empty text.
        char *text = nullptr;
        EXPECT_EQ(cunescape(c.text, c.flags, &text), c.result) << c.text;
        EXPECT_EQ(text ? string(text, c.expected.size()) : "", c.expected) << c.text;
        free(text);
    }

    char *text;
    // The length of 4 covers \x41 and leaves out the B. The returned 4 counts the prefix as well:
    // three bytes and the A.
    EXPECT_EQ(cunescape_length_with_prefix(R"(\x41B)", 4, "pre", {}, &text), 4);
    EXPECT_EQ(taken(text), "preA");
    EXPECT_EQ(cunescape_length_with_prefix(R"(\x41)", 3, nullptr, {}, &text),
              -EINVAL); // cut within the escape
}

TEST(DisplayEscapes, CutToTheColumns) {
    struct {
        const char *text;
        // "ab\x1bcd" needs 2 + 4 + 2 = 8 columns. With 7, three go to the dots and four are left;
        // the escape would end at column 6, so it is dropped whole and "ab..." remains. With fewer
        // than three columns the dots themselves are cut.
        size_t columns;
        XEscapeFlags flags;
        const char *expected;
    } cases[] = {
        {"ab\x1b"
         "cd",
         20,
         {},
         R"(ab\x1bcd)"},
        {"ab\x1b"
         "cd",
         8,
         {},
         R"(ab\x1bcd)"},
        {"ab\x1b"
         "cd",
         7,
         {},
         "ab..."},
        {"ab\x1b"
         "cd",
         5,
         {},
         "ab..."},
        {"abcd", 2, {}, ".."},
        {"abcd", 20, XESCAPE_FORCE_ELLIPSIS, "abcd..."},
        {"abcd", 5, XESCAPE_FORCE_ELLIPSIS, "ab..."},
        {"", 9, XESCAPE_FORCE_ELLIPSIS, "..."},
        {"\x01", 9, XESCAPE_FORCE_ELLIPSIS, R"(\x01...)"},
        {"a=\xc3\xa9\\", 99, {}, R"(a\x3d\xc3\xa9\x5c)"},
        {"\xc3\xa9\x7f", 99, XESCAPE_8_BIT, "\xc3\xa9\x7f"},
        {"abc", 0, XESCAPE_FORCE_ELLIPSIS, ""},
    };
    for (const auto &c : cases)
        EXPECT_EQ(taken(xescape_full(c.text, "=", c.columns, c.flags)), c.expected)
            << c.text << " " << c.columns;

    // Tries every width around the escapes, where cutting is most likely to go one column too far.
    for (size_t columns = 0; columns < 30; columns++)
        for (XEscapeFlags flags : {XEscapeFlags{}, XESCAPE_FORCE_ELLIPSIS})
            EXPECT_LE(taken(xescape_full("\x01\x02"
                                         "abc\x03\x04",
                                         "", columns, flags))
                          .size(),
                      columns);

    EXPECT_EQ(taken(escape_non_printable("é\x01")), R"(é\x01)");
    // With XESCAPE_8_BIT each high byte is a column of its own, so the cut may fall inside "é":
    // one byte and three dots fill the four columns.
    EXPECT_EQ(taken(escape_non_printable_full("é\x01", 4, XESCAPE_8_BIT)), "\xc3...");
}

TEST(ShellQuoting, QuotesWhatAShellWouldChange) {
    struct {
        // Between double quotes $, `, " and the backslash need a backslash; in the $'...' form
        // only the backslash and the single quote do. Text that needs no quoting comes back bare
        // in both.
        const char *text, *quoted, *posix;
    } cases[] = {
        {"", "", ""},
        {"abc-é", "abc-é", "abc-é"},
        {"a b", "\"a b\"", "$'a b'"},
        {"a$b`\"\\'", R"("a\$b\`\"\\'")", R"($'a$b`"\\\'')"},
        {"a\nb\x01\xff", R"("a\nb\001\377")", R"($'a\nb\001\377')"},
        {"~#", "~#", "~#"},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(taken(shell_maybe_quote(c.text, {})), c.quoted);
        EXPECT_EQ(taken(shell_maybe_quote(c.text, SHELL_ESCAPE_POSIX)), c.posix);
    }
    // An empty word vanishes from a command line unless it is quoted, which takes this flag.
    EXPECT_EQ(taken(shell_maybe_quote("", SHELL_ESCAPE_EMPTY)), "\"\"");
    // Adds backslashes but no quotes around the text; the colon is escaped because the caller
    // names it.
    EXPECT_EQ(taken(shell_escape("a:b\\c\n", ":")), R"(a\:b\\c\n)");

    const char *command[] = {"ls", "-l", "a b", "", nullptr}, *nothing[] = {nullptr};
    EXPECT_EQ(taken(quote_command_line(command, SHELL_ESCAPE_EMPTY)), R"(ls -l "a b" "")");
    // A command without words gives null, not an empty text.
    EXPECT_EQ(quote_command_line(nothing, {}), nullptr);
}

} // namespace
