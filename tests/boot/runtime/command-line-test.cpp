/*
 * Checks how the boot code reads the kernel's command line: values, whole words, the split into
 * arguments and lists of options. The first tests put a line into a BareMachine, whose boot
 * parameters lead the search functions to it. One places the line in real memory between forbidden
 * pages to prove where reading stops. The splitting functions get their text directly.
 */
#include "boot/runtime/command-line.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include "tests/boot/bare-machine/bare-machine.h"

namespace {

TEST(CommandLine, FindsValues) {
    BareMachine machine;
    // The last of several settings wins. The length is that of the whole value even when the
    // buffer, its final zero included, holds less: ten digits give 10 and "0123456".
    for (const auto &[line, length, value] :
         std::initializer_list<std::tuple<const char *, int, const char *>>{
             {"console=ttyS0", 5, "ttyS0"},
             {"a console=one b console=two c", 3, "two"},
             {"console=one xconsole=two console", 3, "one"},
             {"console=", 0, ""},
             {"console=0123456789", 10, "0123456"}, // cut off, with the full length
             {"console", -1, "untouched"},
             {"", -1, "untouched"},
         }) {
        machine.set_command_line(line);
        // Fills all eight bytes, so that a write without a match would show.
        char buffer[8] = "untouch";
        EXPECT_EQ(boot_cmdline_find_value("console", buffer, sizeof buffer), length) << line;
        EXPECT_STREQ(buffer, length < 0 ? "untouch" : value) << line;
    }
}

TEST(CommandLine, FindsWords) {
    BareMachine machine;
    // Positions count from 1, since 0 means "not found": in "  a\tnokaslr" the word starts at
    // index 4, which gives 5.
    for (const auto &[line, position] : std::initializer_list<std::pair<const char *, int>>{
             {"nokaslr", 1},
             {"  a\tnokaslr nokaslr", 5},
             {"nokaslr=1 xnokaslr nokaslrx", 0},
             {"", 0},
         }) {
        machine.set_command_line(line);
        EXPECT_EQ(boot_cmdline_find_word("nokaslr"), position) << line;
    }
    // No command line at all is -1, unlike an empty one.
    machine.parameters.hdr.cmd_line_ptr = machine.parameters.ext_cmd_line_ptr = 0;
    EXPECT_EQ(boot_cmdline_find_word("nokaslr"), -1);
    EXPECT_EQ(boot_cmdline_find_value("nokaslr", nullptr, 0), -1);
}

TEST(CommandLine, WithoutAnEndIsReadAsFarAsASegmentReaches) {
    constexpr size_t WINDOW = 0x10000;
    auto *memory =
        static_cast<uint8_t *>(mmap(nullptr, 3 * WINDOW, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_NE(memory, MAP_FAILED);
    // Moves up to the next multiple of 64 KiB, by 1 to WINDOW bytes. With three windows reserved,
    // forbidden pages remain on both sides, and a step over either edge ends the test at once.
    uint8_t *window = memory + (WINDOW - address_of(memory) % WINDOW);
    ASSERT_EQ(mprotect(window, WINDOW, PROT_READ | PROT_WRITE), 0);
    memset(window, 'x', WINDOW);
    // The final zero is left out on purpose: only the end of the segment can stop the search.
    memcpy(window + WINDOW - 5, " last", 5);

    BareMachine machine;
    const uint64_t line = address_of(window) + 7;
    machine.parameters.hdr.cmd_line_ptr = static_cast<uint32_t>(line);
    machine.parameters.ext_cmd_line_ptr = static_cast<uint32_t>(line >> 32);
    EXPECT_EQ(boot_cmdline_find_word("last"), static_cast<int>(WINDOW - 4 - 7 + 1));
    munmap(memory, 3 * WINDOW);
}

TEST(CommandLine, IsSplitIntoArguments) {
    struct Case {
        const char *text, *name, *value, *rest;
    };
    // Quotes count only at the start of the argument or of the value, where they are removed;
    // further inside they stay but still hold spaces together. A missing value is null, an empty
    // one is not.
    for (const auto &[text, name, value, rest] : std::initializer_list<Case>{
             {"a=1  b", "a", "1", "b"},
             {"a", "a", nullptr, ""},
             {"=a=b c", "=a", "b", "c"},
             {"a=\"b c\" d", "a", "b c", "d"},
             {"\"a=b c\" d", "a", "b c", "d"},
             {"\"a b\"", "a b", nullptr, ""},
             {"a=\"", "a", "", ""},
             {"a=b=c", "a", "b=c", ""},
             {"a=b\" c\"d e", "a", "b\" c\"d", "e"},
         }) {
        // The split writes into the text, and name and value point into it, so each case needs a
        // copy that outlives the checks.
        std::string copy = text;
        char *found_name, *found_value;
        EXPECT_STREQ(cmdline_next_arg(copy.data(), &found_name, &found_value), rest) << text;
        EXPECT_STREQ(found_name, name) << text;
        EXPECT_STREQ(found_value, value) << text;
    }
    EXPECT_TRUE(option_list_contains("debug,nochunk", "nochunk"));
    EXPECT_TRUE(option_list_contains("nochunk,debug", "nochunk"));
    // Only whole entries between commas count.
    EXPECT_FALSE(option_list_contains("nochunks,xnochunk", "nochunk"));
}

} // namespace
