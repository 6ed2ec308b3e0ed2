/*
 * Checks how text is fitted into a display: shortened with an ellipsis, escaped into a buffer of
 * fixed size, or freed of tabs and escape sequences. Whether the ellipsis is one character or
 * three dots depends on the locale, so those tests run in children, once with UTF-8 and once
 * without. Widths are columns for the shortening but bytes for the escaping. Stripping also has to
 * move a highlighted range along with the text.
 */
#include "basic/text/display-text.h"

#include "basic/text/unicode-text.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <string>

using std::string;

namespace {

// The locale's answer stays for the life of a process.
void with_utf8(bool on, const std::function<void()> &body) {
    run_in_child([&] {
        // Set in the child before the first question about the locale, so that the answer comes
        // from here.
        setenv("CORVANE_UTF8", on ? "1" : "0", 1);
        body();
    });
}

string shortened(const string &text, size_t columns, unsigned percent) {
    // A block of exactly this size, so that reading behind it is noticed.
    OwnedBlock<char> exact(static_cast<char *>(memdup(text.data(), text.size())));
    OwnedString result(ellipsize_mem(exact.get(), text.size(), columns, percent));
    // Null is the result for text that can't be decoded, and the cases expect it as "(null)".
    return result ? result.get() : "(null)";
}

struct Shortening {
    string text;
    size_t columns;
    // Where the ellipsis goes: 0 puts it at the start and 100 at the end. For "0123456789" in 6
    // columns, one is taken by the ellipsis and 5 are left; at 50 percent three characters stand
    // before it and two behind.
    unsigned percent;
    string expected;
};

TEST(Ellipsize, InAUtf8Locale) {
    // The sizes near SIZE_MAX make sure that columns times percent doesn't overflow. A wide
    // character that doesn't fit is dropped whole: 6 columns give "中…码", which takes 5.
    const Shortening cases[] = {
        {"0123456789", 6, 50, "012…89"},
        {"0123456789", 6, 0, "…56789"},
        {"0123456789", 6, 100, "01234…"},
        {"0123456789", 1, 50, "…"},
        {"0123456789", 0, 50, ""},
        {"0123456789", 10, 50, "0123456789"},
        {"0123456789", SIZE_MAX, 50, "0123456789"},
        {"0123456789", SIZE_MAX - 1, 100, "0123456789"},

        {"éabcdefgh", 5, 50, "éa…gh"},
        {"éabcdefgh", 9, 50, "éabcdefgh"},
        {"éabcdefgh", SIZE_MAX - 1, 100, "éabcdefgh"},
        {"中文字符号码", 12, 50, "中文字符号码"},
        {"中文字符号码", 7, 50, "中…号码"}, // no half of a character
        {"中文字符号码", 6, 50, "中…码"},
        {"中文字符号码", 2, 100, "…"},

        // Marks stay with their letters.
        {"e\u0301e\u0301e\u0301", 3, 50, "e\u0301e\u0301e\u0301"},
        {"e\u0301e\u0301e\u0301", 2, 100, "e\u0301…"},
        {"e\u0301e\u0301e\u0301", 2, 0, "…e\u0301"},

        // Colours take no columns, and those that are cut out still count for the rest.
        {"\x1b[31mred\x1b[0m", 3, 50, "\x1b[31mred\x1b[0m"},
        {"ab\x1b[31mcdefgh\x1b[0mij", 5, 50, "ab\x1b[31m…\x1b[0mij"},
        {"abc\x1b[31mdefg\x1b[1mhij", 5, 50, "ab…\x1b[31m\x1b[1mij"},

        {"中\xe6\x96", 2, 100, "(null)"}, // cut within a character
        {"abcdé\xa9", 3, 0, "(null)"},    // a continuation of nothing
        {"\xff"
         "abc",
         2, 50, "(null)"},
    };
    with_utf8(true, [&] {
        for (const auto &c : cases)
            EXPECT_EQ(shortened(c.text, c.columns, c.percent), c.expected) << c.text << " " << c.columns;

        const string mixed = "a中\x1b[1mé文bc\x1b[0m字def";
        for (unsigned percent = 0; percent <= 100; percent++)
            for (size_t columns = 1; columns < 14; columns++) {
                // Sequences have no width on a screen, so they are removed before the width is
                // measured.
                OwnedString plain(strdup(shortened(mixed, columns, percent).c_str()));
                ASSERT_TRUE(strip_tab_ansi(InOut(plain), nullptr, nullptr));
                EXPECT_LE(utf8_console_width(plain.get()), columns) << plain.get();
                // A wide character may leave a column unused on either side of the cut, so the
                // result can be somewhat narrower than asked, but not by more than 3.
                EXPECT_GE(utf8_console_width(plain.get()) + 3, columns) << plain.get();
            }
    });
}

TEST(Ellipsize, InAPlainLocale) {
    // The three dots take 3 of 6 columns here and leave 3 for text; with fewer than 3 columns
    // there are just as many dots as fit. Text that isn't ASCII gets the single character even in
    // this locale.
    const Shortening cases[] = {
        {"0123456789", 6, 50, "01...9"}, {"0123456789", 3, 50, "..."},  {"0123456789", 2, 50, ".."},
        {"0123456789", 1, 50, "."},      {"éabcdefgh", 5, 50, "éa…gh"},
    };
    with_utf8(false, [&] {
        for (const auto &c : cases)
            EXPECT_EQ(shortened(c.text, c.columns, c.percent), c.expected) << c.text << " " << c.columns;
    });
}

TEST(AnsiSequence, LengthWhenComplete) {
    // Zero means that no complete sequence starts at the first byte, either because the end is
    // missing or because the order is wrong: in "\x1b[ 1m" a parameter follows a space, which may
    // only stand before the final byte, as in "\x1b[ q".
    const std::pair<string, size_t> cases[] = {
        {"\x1b[0m", 4},
        {"\x1b[1;31mred", 7},
        {"\x1b[?25l", 6},
        {"\x1b[ q", 4},
        {"\x1bM", 2},
        {"\x1b[[", 3},
        {"\x1b", 0},
        {"\x1b[", 0},
        {"\x1b[1", 0},
        {"\x1b"
         "a",
         0},
        {"a\x1b[0m", 0},
        {"\x1b[ 1m", 0},
    };
    for (const auto &[text, length] : cases)
        EXPECT_EQ(ansi_sequence_length(text.data(), text.size()), length) << testing::PrintToString(text);
}

TEST(CellEscape, NeverSplitsAnEscape) {
    struct {
        const char *text;
        size_t size;
        const char *utf8, *plain;
    } cases[] = {
        {"abc", 4, "abc", "abc"},
        {"abcd", 4, "…", "..."},
        {"abcde", 5, "a…", "a..."},
        {"a\n", 3, "..", ".."},
        {"\n", 3, "\\n", "\\n"},
        {"ab", 2, ".", "."},
        {"a", 1, "", ""},
        {"ab\x01"
         "c",
         7, "ab…", "ab..."},
        {"\x01\x02\x03", 9, "\\001…", "\\001..."},
    };
    for (bool utf8 : {true, false})
        with_utf8(utf8, [&] {
            for (const auto &c : cases) {
                // Allocated with exactly the size that the function is told.
                OwnedString buffer(static_cast<char *>(malloc(c.size)));
                EXPECT_EQ(cellescape(buffer.get(), c.size, c.text), buffer.get());
                EXPECT_STREQ(buffer.get(), utf8 ? c.utf8 : c.plain) << c.text << " " << c.size;
            }
        });
}

TEST(StripTabAnsi, KeepsTheHighlightedPart) {
    // What stands between < and > is highlighted, before and after.
    const string cases[][2] = {
        {"a\t<b>c", "a        <b>c"},
        {"<\t>", "<        >"},
        {"\x1b[1;31m<red>\x1b[0m!", "<red>!"},
        {"a<b\x1b[1mc>\x1b[0m", "a<bc>"},
        {"\x1b]8;;http://a\a<link>\x1b]8;;\a", "<link>"},
        {"x\r\n<y>\r\r\n\r", "x\n<y>\n"},
        {"a\r<x>", "a\r<x>"},
        {"\x1b[?25l<a>", "\x1b[?25l<a>"},
        {"\x1b]8;;\x01\t<a>", "\x1b]8;;\x01        <a>"},
        {"\x1b"
         "7<a>",
         "\x1b"
         "7<a>"},
        {"<a>\x1b", "<a>\x1b"},
        {"<a>\x1b[3", "<a>\x1b[3"},
        {"<>", "<>"},
    };
    for (const auto &[before, after] : cases) {
        // The second position is one less because the "<" before it is removed too. In "a\t<b>c"
        // the marks are at 2 and 4, so the range is 2 to 3, which is the "b" in "a\tbc".
        size_t highlight[2] = {before.find('<'), before.find('>') - 1};
        string text = before;
        std::erase_if(text, [](char c) { return c == '<' || c == '>'; });

        OwnedString heap(static_cast<char *>(memdup(text.data(), text.size())));
        size_t length = text.size();
        // The block has no terminator, so the length has to be passed; it is updated together with
        // the range.
        const char *stripped = strip_tab_ansi(InOut(heap), &length, highlight);
        ASSERT_EQ(stripped, heap.get());
        string result(heap.get(), length);
        EXPECT_EQ(heap[length], 0);
        ASSERT_LE(highlight[0], highlight[1]);
        ASSERT_LE(highlight[1], length);
        // The end is inserted first, since inserting the start would move it.
        result.insert(highlight[1], ">").insert(highlight[0], "<");
        EXPECT_EQ(result, after) << testing::PrintToString(before);
    }

    OwnedString text(strdup("a\tb"));
    char *const old = text.get();
    size_t length = 3, highlight[2] = {2, 3};
    // Repeated until the call succeeds. After each failure the pointer, the length and the range
    // must be the old ones.
    for (FailingAllocation nth; nth.again() && !strip_tab_ansi(InOut(text), &length, highlight);) {
        EXPECT_TRUE(text.get() == old && length == 3 && highlight[0] == 2);
        EXPECT_STREQ(old, "a\tb");
    }
}

} // namespace
