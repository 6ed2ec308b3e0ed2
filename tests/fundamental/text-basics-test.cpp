/*
 * Checks the small text helpers: prefix and suffix tests, the ordering of version strings, copies
 * into bounded buffers, table lookup and character classes. Most cases are tables run through one
 * loop. The bounded copies are run twice, once through plain copying and once through formatting,
 * and both must agree on contents, space left and truncation.
 */
#include "fundamental/text-basics.h"

#include <errno.h>
#include <gtest/gtest.h>

namespace {

TEST(TextBasics, PrefixesAndSuffixes) {
    const char *text = "abc";
    EXPECT_EQ(startswith(text, ""), text);
    // A match returns the position behind the prefix, which lets a caller go on parsing from
    // there.
    EXPECT_EQ(startswith(text, "ab"), text + 2);
    EXPECT_EQ(startswith(text, "abcd"), nullptr);
    EXPECT_EQ(startswith(text, "AB"), nullptr);
    EXPECT_EQ(startswith_no_case(text, "AB"), text + 2);
    EXPECT_EQ(endswith(text, ""), text + 3);
    EXPECT_EQ(endswith(text, "bc"), text + 1);
    EXPECT_EQ(endswith("c", "abc"), nullptr);
    EXPECT_EQ(endswith_no_case(text, "BC"), text + 1);

    EXPECT_TRUE(line_begins("AUTH EXT", 8, "AUTH"));
    EXPECT_TRUE(line_begins("AUTH", 4, "AUTH"));
    // The given length ends the line, so a longer word cannot match.
    EXPECT_FALSE(line_begins("AUTH EXT", 8, "AUTH EXTERNAL"));
    // The word must be followed by a space or by the end of the line.
    EXPECT_FALSE(line_begins("AUTHX", 5, "AUTH"));
}

TEST(VersionOrder, OlderBeforeNewer) {
    // The first of each pair is the older. Digits compare as numbers, so 9 comes before 10, and a
    // tilde sorts even before the end of the text, so 1~rc1 comes before 1.
    const char *ordered[][2] = {
        {"1~rc1", "1"},
        {"1", "1.0"},
        {"1.0", "1.0.1"},
        {"1-1", "1.1"},
        {"1.0", "1.0^1"},
        {"1a", "1b"},
        {"abc", "abcd"},
        {"1.a", "1.5"},
        {"9", "10"},
        {"1.0~a", "1.0~b"},
        {"1.0^1", "1.0.1"},
        {"1.0-1", "1.0^1"},
        {"122.1", "123~rc1-1"},
        {"", "1"},
        {"~", ""},
        {"1-", "1-1"},
        {"1.", "1.a"},
        {"009", "10"},
        {"20240101", "20240102"},
    };
    for (const auto &[older, newer] : ordered) {
        EXPECT_EQ(strverscmp_improved(older, newer), -1) << older << " " << newer;
        EXPECT_EQ(strverscmp_improved(newer, older), 1) << older << " " << newer;
    }
    // Leading zeros do not count, null is the same as empty, and a character outside the version
    // alphabet, such as the underscore, is skipped.
    const char *equal[][2] = {
        {"00123", "123"}, {nullptr, ""}, {"1_.2", "1.2"}, {"1.0-2^3", "1.0-2^3"}, {"0", "00"}};
    for (const auto &[a, b] : equal)
        EXPECT_EQ(strverscmp_improved(a, b), 0) << a << " " << b;
}

TEST(BoundedCopy, TellsWhatIsLeftAndWhatWasCut) {
    // The space left includes the terminating zero: 4 bytes minus the 3 of "abc" leave 1. A cut
    // copy leaves 0. With size 0 not even a terminator may be written, so the filler stays.
    struct {
        size_t size;
        const char *source, *copied;
        size_t left;
        bool truncated;
    } cases[] = {
        {4, "abc", "abc", 1, false}, {4, "abcd", "abc", 0, true}, {1, "a", "", 0, true},
        {1, "", "", 1, false},       {0, "a", "####", 0, true},   {0, "", "####", 0, false},
    };
    for (const auto &c : cases) {
        char buffer[5] = "####";
        // Starting with the opposite value shows that the flag is written in both cases.
        bool truncated = !c.truncated;
        EXPECT_EQ(strscpy_full(buffer, c.size, c.source, &truncated), c.left) << c.source;
        EXPECT_STREQ(buffer, c.copied);
        EXPECT_EQ(truncated, c.truncated);

        strcpy(buffer, "####");
        char *cursor = buffer;
        truncated = !c.truncated;
        EXPECT_EQ(strpcpyf_full(&cursor, c.size, &truncated, "%s", c.source), c.left) << c.source;
        EXPECT_STREQ(buffer, c.copied);
        EXPECT_EQ(truncated, c.truncated);
    }

    char buffer[4];
    bool truncated = false;
    // Of "abcd" three characters and the terminator fit. The null pointer ends the list of
    // sources.
    EXPECT_EQ(strscpyl_full(buffer, sizeof(buffer), &truncated, "ab", "cd", "", nullptr), 0u);
    EXPECT_STREQ(buffer, "abc");
    EXPECT_TRUE(truncated);

    char *cursor = buffer;
    // The cursor moves on and the return value is the next size: 4, then 3, then 2.
    size_t left = strpcpy(&cursor, sizeof(buffer), "a");
    left = strpcpy(&cursor, left, "b");
    EXPECT_EQ(left, 2u);
    EXPECT_STREQ(buffer, "ab");
}

TEST(TextBasics, TableLookup) {
    const char *const table[] = {"a", nullptr, "c"};
    EXPECT_EQ(string_table_lookup(table, 3, "c"), 2);
    EXPECT_EQ(string_table_lookup(table, 3, "C"), -EINVAL);
    EXPECT_EQ(string_table_lookup(table, 3, nullptr), -EINVAL);
}

TEST(TextBasics, CharacterClassesAreAscii) {
    for (int byte = 0; byte < 256; byte++) {
        const char c = static_cast<char>(byte);
        EXPECT_EQ(is_control(c), byte < 32 || byte == 127) << byte;
        // Zero is excluded by hand because strchr also finds the terminator of its text.
        EXPECT_EQ(is_valid_version_char(c), byte != 0 && strchr(DIGITS LETTERS "~-^.", byte) != nullptr)
            << byte;
    }
}

} // namespace
