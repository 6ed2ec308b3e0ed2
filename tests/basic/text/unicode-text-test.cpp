/*
 * Checks the validation, encoding, measuring and shortening of UTF-8 and its conversion to and
 * from UTF-16. Single characters are tested from a table of good and bad sequences, then a sweep
 * over the code points takes each through both encodings and back. Whole texts follow, with bad
 * bytes at changing places, and display widths with cuts that must not break a character. Some
 * inputs are copied into blocks of their exact size, without a closing NUL.
 */
#include "basic/text/unicode-text.h"

#include "fundamental/memory-blocks.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string>

using std::string;
using std::u16string;

namespace {

// Copies and frees the text. Null gets its own word, so that it differs from an empty result.
string taken(char *text) {
    OwnedString owned(text);
    return owned ? owned.get() : "(null)";
}

TEST(Utf8, ValidCharacters) {
    const std::pair<string, int> cases[] = {
        {"a", 1},
        {string("\0", 1), 1},
        {"\xc3\xa9", 2},
        {"\xe4\xb8\xad", 3},
        {"\xf0\x9f\x98\x80", 4},
        {"\xf4\x8f\xbf\xbd", 4}, // U+10FFFD, the last one
        {"\xc3", -EINVAL},       // cut
        {"\xc3z", -EINVAL},      // no continuation
        {"\xa9", -EINVAL},       // nothing but a continuation
        {"\xc0\x80", -EINVAL},   // longer than needed
        {"\xe0\x9f\xbf", -EINVAL},
        {"\xf0\x8f\xbf\xbf", -EINVAL},
        {"\xed\xa0\x80", -EINVAL}, // half of a pair
        {"\xef\xb7\x90", -EINVAL}, // never a character
        {"\xef\xbf\xbf", -EINVAL},
        {"\xf4\x90\x80\x80", -EINVAL}, // above U+10FFFF
        {"\xf8\x88\x80\x80\x80", -EINVAL},
        {"\xfc\x84\x80\x80\x80\x80", -EINVAL},
        {"\xfe", -EINVAL},
    };
    for (const auto &[text, length] : cases) {
        // The block ends with the last byte, so a memory checker can notice a read past the given
        // length, above all for cut sequences.
        OwnedBlock<char> exact(static_cast<char *>(memdup(text.data(), text.size())));
        EXPECT_EQ(utf8_encoded_valid_unichar(exact.get(), text.size()), length)
            << testing::PrintToString(text);
        // A text beginning with NUL would end the C string at once, so it is left out here.
        if (text[0]) {
            // A valid character makes 8 + 1 + 8 = 17 code points whatever its number of bytes; one
            // bad sequence spoils the whole text.
            const string inside = "12345678" + text + "12345678";
            EXPECT_EQ(utf8_is_valid(inside.c_str()), length > 0) << testing::PrintToString(text);
            EXPECT_EQ(utf8_n_codepoints(inside.c_str()), length > 0 ? 17 : SIZE_MAX);
        }
    }
}

TEST(Utf8, EveryCodePointSurvivesBothEncodings) {
    // Takes every code point below 0x3000, where the encoded length changes from one to three
    // bytes, and then each 61st to keep the test short.
    for (char32_t c = 0; c < 0x110000; c += c < 0x3000 ? 1 : 61) {
        // Room for four bytes and the NUL that later calls rely on.
        char text[5] = {};
        char32_t decoded;
        const size_t length = utf8_encode_unichar(text, c);
        // Without a buffer the length is only measured, and must be the same.
        ASSERT_EQ(utf8_encode_unichar(nullptr, c), length);
        ASSERT_EQ(utf8_encoded_to_unichar(text, &decoded), int(length));
        ASSERT_EQ(decoded, c);
        // Encoding is more lenient than validation: halves of UTF-16 pairs and code points that
        // are never characters can be encoded and decoded, yet don't count as valid.
        ASSERT_EQ(utf8_encoded_valid_unichar(text, SIZE_MAX) > 0, unichar_is_valid(c))
            << std::hex << uint32_t(c);

        char16_t units[3] = {};
        // UTF-16 can't express half of a pair as a character, so just 0xD800 to 0xDFFF may be
        // refused. Zero is left out because it would end the units.
        if (c > 0 && utf16_encode_unichar(units, c) > 0)
            ASSERT_EQ(taken(utf16_to_utf8(units, SIZE_MAX)), text);
        else
            ASSERT_TRUE(c == 0 || (c >= 0xD800 && c < 0xE000));
    }
    char untouched = 'x';
    char16_t unit;
    // 0x200000 needs 22 bits and four bytes of UTF-8 hold 21. The result is 0 and the buffer stays
    // untouched.
    EXPECT_EQ(utf8_encode_unichar(&untouched, 0x200000), 0u);
    EXPECT_EQ(untouched, 'x');
    EXPECT_EQ(utf16_encode_unichar(&unit, 0x110000), 0u);
}

TEST(Utf8, TextsOfAGivenLength) {
    // With a given length a NUL inside is an error; with SIZE_MAX the text ends there and "a" is
    // valid.
    EXPECT_EQ(utf8_is_valid_n("a\0b", 3), nullptr);
    EXPECT_TRUE(utf8_is_valid_n("a\0b", SIZE_MAX));
    EXPECT_TRUE(utf8_is_valid_n("a\xc3\xa9", 3));
    EXPECT_EQ(utf8_is_valid_n("a\xc3\xa9", 2), nullptr);

    // The fast way looks at eight bytes at once.
    for (size_t bad = 0; bad < 20; bad++)
        for (char c : {'\0', '\x80', '\xff'}) {
            // Twenty bytes make two steps of eight and a rest of four, so the bad byte visits each
            // place in both.
            string text(20, 'a');
            text[bad] = c;
            EXPECT_EQ(ascii_is_valid_n(text.data(), 20), nullptr) << bad;
            // The length ends just before the bad byte, which therefore must not be looked at; at
            // 0 the text is empty and valid.
            EXPECT_EQ(ascii_is_valid_n(text.data(), bad), text.data());
            EXPECT_EQ(utf8_is_valid_n(text.data(), 20), nullptr) << bad;
            // As a C string the text ends at a NUL, so only that case is valid.
            EXPECT_EQ(ascii_is_valid(text.c_str()) != nullptr, c == 0);
        }

    EXPECT_TRUE(utf8_is_printable("a\t\n\xc3\xa9", 5));
    EXPECT_FALSE(utf8_is_printable_newline("a\n", 2, false));
    // Escape, delete, the two-byte control character U+0085, and a byte that isn't UTF-8 at all.
    for (const char *text : {"\x1b", "\x7f", "\xc2\x85", "\xff"})
        EXPECT_FALSE(utf8_is_printable(text, strlen(text))) << testing::PrintToString(text);
}

TEST(Utf8, Widths) {
    // Mostly the edges of the wide ranges; the narrow list below has their neighbours, such as
    // 0x115f here and 0x1160 there.
    for (char32_t c : {0x1100, 0x115f, 0x303e, 0x4e2d, 0xfe52, 0x1f567, 0x30000, 0x3fffd})
        EXPECT_TRUE(unichar_iswide(c)) << std::hex << uint32_t(c);
    for (char32_t c : {0x0, 0x10ff, 0x1160, 0x303f, 0xfe53, 0x1f568, 0x3fffe, 0x10ffff})
        EXPECT_FALSE(unichar_iswide(c)) << std::hex << uint32_t(c);
    // Two columns for each of the wide characters and one for the "a". The combining accent in the
    // next line adds none, and invalid UTF-8 has no width.
    EXPECT_EQ(utf8_console_width("中文a"), 5u);
    EXPECT_EQ(utf8_console_width("cafe\u0301"), 4u);
    EXPECT_EQ(utf8_console_width("a\xff"), SIZE_MAX);
}

TEST(Utf8, ReplacesWhatIsNoCharacter) {
    EXPECT_EQ(taken(utf8_escape_invalid("a\xff"
                                        "b\xc3")),
              "a\xef\xbf\xbd"
              "b\xef\xbf\xbd");
    char *text = nullptr;
    // There is one replacement for each character, not for each byte: "é" has two bytes and "中"
    // three, yet both give a single mark.
    EXPECT_EQ(utf8_to_ascii("café中", '?', &text), 0);
    EXPECT_EQ(taken(text), "caf??");
    EXPECT_EQ(utf8_to_ascii("a\xc3", '?', &text), -EINVAL);
}

TEST(SafeDisplay, CutsToTheWidth) {
    struct {
        const char *text;
        // "a中b" is 1 + 2 + 1 = 4 wide. With 3 columns "a中" would fit, but the ellipsis needs one
        // too, so the wide character goes and one column stays unused. The bytes of U+0085 are
        // escaped one by one, four columns each, so 6 columns hold one of them and the ellipsis.
        size_t columns;
        // Adds the ellipsis even if the text fits, and takes its column from the text: "abc" in 3
        // becomes "ab…".
        bool force;
        const char *expected;
    } cases[] = {
        {"a\x07"
         "b",
         10, false, "a\\x07b"},
        {"a\x07"
         "b",
         5, false, "a…"}, // the escape fits, but makes room for the ellipsis
        {"a\x07"
         "b",
         4, false, "a…"},
        {"\xc2\x85", 6, false, "\\xc2…"},
        {"\xc2\x85", 4, false, "…"},
        {"", 5, true, "…"},
        {"abc", 3, false, "abc"},
        {"abc", 3, true, "ab…"},
        {"abcd", 3, false, "ab…"},
        {"a\nb\tc", 9, false, "a\nb\tc"},
        {"a中b", 2, false, "a…"},
        {"a中b", 3, false, "a…"},
        {"a中b", 4, false, "a中b"},
        {"a\xff"
         "b",
         2, false, "a…"},
        {"a\xff", 2, false, "a\xef\xbf\xbd"},
        {"abc", 0, true, ""},
    };
    for (const auto &c : cases)
        EXPECT_EQ(taken(utf8_escape_non_printable_full(c.text, c.columns, c.force)), c.expected)
            << testing::PrintToString(c.text) << " " << c.columns;

    // Every width leaves the block whole, and nothing becomes wider than asked.
    for (size_t columns = 0; columns <= 24; columns++)
        for (bool force : {false, true}) {
            const string shown =
                taken(utf8_escape_non_printable_full("中\x01\xff\xc2\x85x𠀀é\x7f文", columns, force));
            EXPECT_LE(utf8_console_width(shown.c_str()), columns) << shown;
        }
}

TEST(Utf16, Conversions) {
    // Half of a pair without its partner is dropped and reading goes on with the next unit, so a
    // second high half can still begin a whole pair.
    const std::pair<u16string, string> to_utf8[] = {
        {{0xD83D, 0xDE00}, "\xf0\x9f\x98\x80"},
        {{0xD83D, 0x41}, "A"},
        {{0xDE00}, ""},
        {{0x41, 0xD83D}, "A"},
        {{0xD83D, 0xD83D, 0xDE00}, "\xf0\x9f\x98\x80"},
        {{0x20AC, 0x7A}, "€z"},
        {{}, ""},
    };
    for (const auto &[units, text] : to_utf8) {
        EXPECT_EQ(taken(utf16_to_utf8(units.c_str(), SIZE_MAX)), text);
        EXPECT_EQ(taken(utf16_to_utf8(units.c_str(), units.size() * 2 + 1)).substr(0, text.size()), text);
    }

    // Bytes that aren't valid UTF-8 become units of the same value, 0xFF from "\xff". An encoded
    // half of a pair is left out altogether.
    const std::pair<string, u16string> to_utf16[] = {
        {"\xf0\x9f\x98\x80", {0xD83D, 0xDE00}},
        {"a\xc3\xa9", {'a', 0xE9}},
        {"a\xff"
         "b",
         {'a', 0xFF, 'b'}},
        {"\xe4\xb8", {0xE4, 0xB8}},     // cut: unit by unit
        {"a\xed\xa0\x80z", {'a', 'z'}}, // half of a pair
        {"", {}},
    };
    for (const auto &[text, units] : to_utf16) {
        OwnedBlock<char> exact(static_cast<char *>(memdup(text.data(), text.size())));
        OwnedBlock<char16_t> converted(utf8_to_utf16(exact.get(), text.size()));
        // The units are read up to their end mark, so this also shows that the result has one.
        EXPECT_EQ(u16string(converted.get()), units) << testing::PrintToString(text);
        EXPECT_EQ(char16_strlen(converted.get()), units.size());
    }
    // Two bytes for each unit and the end mark would overflow size_t, so the call must give null
    // before it reads that far.
    EXPECT_EQ(utf8_to_utf16("a", SIZE_MAX / 2), nullptr);
}

} // namespace
