/*
 * Checks how bytes are split into lines, how many bytes a line is said to take, and what is made
 * of a file's first line. Most cases read from memory through all_lines(), which calls the reader
 * until nothing is left. A terminal is used where a look at the next byte would block.
 */
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

using namespace std::string_literals;

// The number of bytes read for a line, its end included, and the text without that end.
struct Line {
    int taken;
    std::string text;
    bool operator==(const Line &) const = default;
};

std::ostream &operator<<(std::ostream &out, const Line &line) {
    return out << line.taken << " '" << line.text << "'";
}

std::vector<Line> all_lines(const std::string &bytes, ReadLineFlags flags = {}) {
    const OwnedStream f(fmemopen_unlocked(const_cast<char *>(bytes.data()), bytes.size(), "r"));
    std::vector<Line> lines;
    for (;;) {
        OwnedString text;
        const int taken = read_line_full(f.get(), LONG_LINE_MAX, flags, Out(text));
        // Zero is the end of the input. An error stops here too and shows up as missing lines.
        if (taken <= 0)
            return lines;
        lines.push_back({taken, text.get()});
    }
}

TEST(LineEnds, EveryKindOnceMakesOneEnd) {
    // The suffix keeps the zero bytes, at which a plain literal would be cut off.
    for (const std::string &end :
         {"\n"s, "\r"s, "\0"s, "\r\n"s, "\n\r"s, "\n\0"s, "\r\0"s, "\n\r\0"s, "\r\n\0"s}) {
        const int size = static_cast<int>(end.size());
        // For "\r\n" the size is 2, so "a" takes 3 bytes.
        EXPECT_EQ(all_lines("a" + end + "b" + end), (std::vector<Line>{{1 + size, "a"}, {1 + size, "b"}}));
        // A character that comes again starts a new end, so "\n\r\n\r" is two empty lines of 2
        // bytes each.
        EXPECT_EQ(all_lines(end + end), (std::vector<Line>{{size, ""}, {size, ""}}));
    }
    EXPECT_EQ(all_lines("a\r\nb\n\n"), (std::vector<Line>{{3, "a"}, {2, "b"}, {1, ""}}));
    // A zero byte closes its end, so "\n\r" after it is the end of another line.
    EXPECT_EQ(all_lines("\0\n\r"s), (std::vector<Line>{{1, ""}, {2, ""}}));
    EXPECT_EQ(all_lines("no end"), (std::vector<Line>{{6, "no end"}}));
    EXPECT_EQ(all_lines("a\nb\0c"s, READ_LINE_NUL_ONLY), (std::vector<Line>{{4, "a\nb"}, {1, "c"}}));
}

TEST(LineLimits, CountTheWholeLine) {
    const auto length = [](const std::string &bytes, size_t limit) {
        const OwnedStream f(fmemopen_unlocked(const_cast<char *>(bytes.data()), bytes.size(), "r"));
        OwnedString text;
        return read_line(f.get(), limit, Out(text));
    };
    // The end counts against the limit: "ab\n" just fits into 3, "abc\n" needs 4.
    EXPECT_EQ(length("ab\n", 3), 3);
    EXPECT_EQ(length("abc\n", 3), -ENOBUFS);
    EXPECT_EQ(length("\n", 0), -ENOBUFS);
    const std::string several_pieces(1000, 'x');
    EXPECT_EQ(all_lines(several_pieces + "\n"), (std::vector<Line>{{1001, several_pieces}}));
}

TEST(LinesOfATerminal, ComeWithoutWaitingForMore) {
    PseudoTerminal terminal;
    // The stream closes its own copy, and the terminal keeps its descriptor.
    const OwnedStream f(fdopen(dup(terminal.terminal()), "r"));
    terminal.type("one\ntwo\n"); // a second "\r" may still come, but nobody types it
    OwnedString line;
    EXPECT_EQ(read_line(f.get(), LONG_LINE_MAX, Out(line)), 4);
    EXPECT_STREQ(line.get(), "one");
    // Nothing follows "two\n", so a reader that waited for the rest of the end would hang here.
    // Without a place for the text it still counts the 4 bytes.
    EXPECT_EQ(read_line(f.get(), LONG_LINE_MAX, nullptr), 4);
}

TEST(OneLineFiles, GiveTextsTimesAndInterpreters) {
    const ScratchFolder folder;
    OwnedString text;
    EXPECT_GT(read_one_line_file(folder.file("a", "first\nsecond").c_str(), Out(text)), 0);
    EXPECT_STREQ(text.get(), "first");
    EXPECT_EQ(read_one_line_file(folder.path("none").c_str(), Out(text)), -ENOENT);
    const OwnedStream f(fopen(folder.file("b", "  in the middle\t \n").c_str(), "re"));
    // Counted before stripping: 2 spaces, 13 letters and spaces, then tab, space and newline make
    // 18.
    EXPECT_EQ(read_stripped_line(f.get(), LONG_LINE_MAX, Out(text)), 18);
    EXPECT_STREQ(text.get(), "in the middle");

    usec_t time;
    EXPECT_EQ(read_timestamp_file(folder.file("t", "1234\n").c_str(), &time), 0);
    EXPECT_EQ(time, 1234u);
    // Zero and the largest 64-bit number are readable but not accepted as times.
    for (const char *bad : {"0\n", "18446744073709551615\n"})
        EXPECT_EQ(read_timestamp_file(folder.file("t", bad).c_str(), &time), -ERANGE) << bad;

    const struct {
        std::string text;
        int result;
        const char *interpreter;
    } scripts[] = {
        {"#!  /bin/sh -e\n", 1, "/bin/sh"},
        {"#!/bin/sh", 1, "/bin/sh"},
        {"#! \n", 0, nullptr},
        {"echo\n", 0, nullptr},
        {"", 0, nullptr},
        {std::string(2 << 20, 'x'), 0, nullptr},
    };
    for (const auto &[script, result, interpreter] : scripts) {
        OwnedString found;
        EXPECT_EQ(executable_is_script(folder.file("s", script).c_str(), Out(found)), result);
        EXPECT_STREQ(found.get(), interpreter);
    }
}

} // namespace
