/*
 * Tests the stub's own printf-style formatting and its way to the firmware's console. The first
 * tests format into plain buffers and compare text and returned length. The later ones call
 * stub_log() and stub_puts() and read what the fake console received, so they also cover log
 * levels, prefixes, line ends and the step from UTF-8 to UTF-16.
 */
#include <gtest/gtest.h>

#include "boot/stub/stub-log.h"
#include "tests/boot/fake-firmware/fake-firmware.h"

namespace {

// Also checks that the returned length matches the text, so results must stay below 200 bytes and
// contain no zero byte.
std::string formatted(const char *format, ...) {
    char buffer[200];
    va_list arguments;
    va_start(arguments, format);
    const int length = stub_vformat(buffer, sizeof buffer, format, arguments);
    va_end(arguments);
    EXPECT_EQ(length, static_cast<int>(strlen(buffer))) << format;
    return buffer;
}

TEST(StubFormat, Conversions) {
    const char *none = nullptr;
    // Some less obvious rules in these rows: a precision switches off zero padding, so %05.3d
    // gives "  007"; zero with precision 0 prints nothing; hh and h keep the low bits, so 0x1ff
    // becomes -1 and 0x18000 becomes -32768. "(null)" is printed whole or not at all, hence
    // nothing at precision 5. A negative * width aligns left, and a negative * precision counts as
    // none.
    const struct {
        std::string text, expected;
    } cases[] = {
        {formatted("%d %i %u", -5, 7, 4000000000u), "-5 7 4000000000"},
        {formatted("%5d|%-5d|%05d|%+d|% d", 42, 42, -42, 42, 42), "   42|42   |-0042|+42| 42"},
        {formatted("%05.3d|%.0d|%.0hhu|%d", 7, 0, 0, 0), "  007|||0"},
        {formatted("%hhd %hhu %hd %ld", 0x1ff, 0x1ff, 0x18000, INT64_MIN),
         "-1 255 -32768 -9223372036854775808"},
        {formatted("%x %X %#x %#X %#x %08lx", 0xabc, 0xabc, 0xabc, 0xabc, 0, 0x12345ul),
         "abc ABC 0xabc 0XABC 0 00012345"},
        {formatted("%#08x|%o|%#o|%#o|%#.3o", 0x1f, 8, 8, 0, 8), "0x00001f|10|010|0|010"},
        {formatted("%p", reinterpret_cast<void *>(0xabcdef)), "0000000000abcdef"},
        {formatted("%c%3c%-3c|%lc", 'a', 'b', 'c', 0x20ac), "a  bc  |€"},
        {formatted("%s|%5s|%-5s|%.2s", "text", "ab", "ab", "text"), "text|   ab|ab   |te"},
        {formatted("%s|%.5s|%.6s", none, none, none), "(null)||(null)"},
        {formatted("%*d|%*d|%.*d|%.*d", 4, 1, -4, 1, 3, 1, -1, 1), "   1|1   |001|1"},
        {formatted("100%%"), "100%"},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(text, expected);

    EXPECT_EQ(formatted("one %y two"), "one ") << "an unknown conversion ends the text";
}

TEST(StubFormat, WritesNoMoreThanTheBufferHolds) {
    char buffer[6] = "?????";
    // Three characters and the end fit into 4 bytes, and the fifth byte must keep its question
    // mark. The result is the length of the full text, 6, which also lets a call without a buffer
    // measure.
    EXPECT_EQ(stub_format(buffer, 4, "%s", "abcdef"), 6);
    EXPECT_EQ(std::string(buffer, 5), std::string("abc\0?", 5));
    EXPECT_EQ(stub_format(nullptr, 0, "%d", 12345), 5);
}

TEST(StubFormat, Utf16KeepsCharactersWhole) {
    const struct {
        std::u16string text;
        // Counts UTF-8 bytes, not UTF-16 units. "aé€" takes 1 + 2 + 3, so 5 has no room for the
        // last character and drops it whole. A lone surrogate is written as three bytes.
        int precision;
        std::string expected;
    } cases[] = {
        {u"aé€", 5, "aé"},
        {u"aé€", 6, "aé€"},
        {u"😀x", -1, "😀x"},
        {u"😀x", 3, ""},
        {u"\xd800x", 4, "\xed\xa0\x80x"},
        {u"\xdc00", 3, "\xed\xb0\x80"},
    };
    for (const auto &[text, precision, expected] : cases)
        EXPECT_EQ(formatted("%.*ls", precision, utf16_argument(text.c_str())), expected) << expected;

    // The text need not end: reading behind the last unit that counts would show here.
    const std::vector<char16_t> exact{u'a', u'é'};
    EXPECT_EQ(formatted("%.*ls", 3, utf16_argument(exact.data())), "aé");
}

TEST(StubLog, LevelsPrefixesAndLength) {
    const struct {
        int level;
        const char *message, *printed;
        // Counts the message with "ERROR: " or "DEBUG: ", but neither "EFI stub: " nor the added
        // carriage return: 7 + 3 gives 10 in the first row. A suppressed message gives 0.
        int result;
    } cases[] = {
        {STUB_LOG_DEFAULT, STUB_ERROR "no\n", "EFI stub: ERROR: no\r\n", 10},
        {STUB_LOG_DEFAULT, STUB_INFO "yes\n", "", 0},
        {STUB_LOG_DEBUG, STUB_INFO "yes\n", "EFI stub: yes\r\n", 4},
        {STUB_LOG_DEBUG, STUB_DEBUG "a", "EFI stub: DEBUG: a", 8},
        {STUB_LOG_QUIET, STUB_WARNING "a", "", 0},
        {0, "plain", "plain", 5},
        {0, "\001cplain", "plain", 5},
    };
    for (const auto &[level, message, printed, result] : cases) {
        FakeFirmware firmware;
        stub_log_level = level;
        // The message itself is the format, so no row may contain a percent sign.
        EXPECT_EQ(stub_log(message, 0), result) << message;
        EXPECT_EQ(firmware.console, printed) << message;
    }

    FakeFirmware firmware;
    // 255 characters are printed, then a notice, and -1 reports the cut.
    EXPECT_EQ(stub_log("%s", std::string(300, 'x').c_str()), -1);
    EXPECT_EQ(firmware.console, std::string(255, 'x') + "[Message truncated]\r\n");
}

TEST(StubPuts, TurnsUtf8IntoUtf16) {
    FakeFirmware firmware;
    // The console double prints what arrives as UTF-8 again: bytes that are no character arrive as
    // themselves.
    const std::string long_text = std::string(124, 'x') + "😀" + std::string(200, 'y');
    const struct {
        std::string text, printed;
    } cases[] = {
        {"aé€😀\n", "aé€😀\r\n"},
        {long_text, long_text},
        {"\xff\xc3", "ÿÃ"},                          // cut off
        {"\xc0\xaf", "À¯"},                          // overlong
        {"\xed\xa0\x80", "í\u00a0\u0080"},           // a surrogate
        {"\xf4\x90\x80\x80", "ô\u0090\u0080\u0080"}, // above the last character
    };
    for (const auto &[text, printed] : cases) {
        // One firmware serves all rows, so the console is emptied before each.
        firmware.console.clear();
        stub_puts(text.c_str());
        EXPECT_EQ(firmware.console, printed);
    }
}

} // namespace
