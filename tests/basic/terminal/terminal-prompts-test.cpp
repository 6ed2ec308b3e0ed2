/*
 * Checks reading single keys and asking questions, with a pseudo terminal or a pipe as the input.
 * On a terminal a key counts at once, which needs its settings changed for the time of the read
 * and put back afterwards; on a pipe a whole line is read instead. The question test joins both
 * prompts in a child whose standard input and output are the terminal.
 */
#include "basic/io/streams.h"
#include "basic/terminal/terminal-prompts.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"
#include "tests/support/pseudo-terminal.h"

#include <gtest/gtest.h>
#include <string.h>
#include <termios.h>
#include <thread>
#include <unistd.h>

namespace {

// Compares the input, output and local flags and the control characters; c_cflag and the speeds
// are left out.
bool same_attributes(const struct termios &a, const struct termios &b) {
    return a.c_iflag == b.c_iflag && a.c_oflag == b.c_oflag && a.c_lflag == b.c_lflag &&
           !memcmp(a.c_cc, b.c_cc, sizeof(a.c_cc));
}

TEST(SingleKeys, LeaveTheTerminalAsItWas) {
    PseudoTerminal terminal;
    // The stream takes over the descriptor it is given, so it gets a duplicate and the terminal
    // keeps its own.
    const OwnedStream f(fdopen(dup(terminal.terminal()), "r"));
    struct termios before, after;
    ASSERT_EQ(tcgetattr(terminal.terminal(), &before), 0);
    const auto unchanged = [&] {
        return tcgetattr(terminal.terminal(), &after) == 0 && same_attributes(before, after);
    };
    char c = 0;
    bool need_newline = false;
    // Nothing has been typed, so the wait runs out; the settings have to be restored on this path
    // too.
    EXPECT_EQ(read_one_char(f.get(), &c, 10 * USEC_PER_MSEC, &need_newline), -ETIMEDOUT);
    EXPECT_TRUE(unchanged());

    // The delay lets the read start waiting first. In line mode a "y" without a return would not
    // be delivered.
    std::thread typist([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        terminal.type("y"); // and no return
    });
    EXPECT_EQ(read_one_char(f.get(), &c, USEC_INFINITY, &need_newline), 0);
    typist.join();
    EXPECT_EQ(c, 'y');
    EXPECT_TRUE(need_newline);
    EXPECT_TRUE(unchanged());
}

TEST(SingleKeys, FromAPipeAreLines) {
    // One character and a line end is the sole valid form. An empty line or a longer word gives
    // -EBADMSG, the end of input -EIO, and a line too long for the buffer -ENOBUFS.
    const struct {
        const char *text;
        int result;
    } cases[] = {
        {"y\n", 0}, {"yes\n", -EBADMSG}, {"\n", -EBADMSG}, {"", -EIO}, {"a very long answer\n", -ENOBUFS}};
    for (const auto &[text, result] : cases) {
        OwnedFdPair ends;
        ASSERT_EQ(pipe2(ends.fds, O_CLOEXEC), 0);
        ASSERT_EQ(write(ends[1], text, strlen(text)), static_cast<ssize_t>(strlen(text)));
        // With the writing end closed, the empty case meets the end of the input instead of
        // waiting for the timeout.
        ends.close(1);
        const OwnedStream f(fdopen(ends.release(0), "r"));
        char c = 0;
        EXPECT_EQ(read_one_char(f.get(), &c, USEC_PER_SEC, nullptr), result) << text;
        EXPECT_EQ(c, result == 0 ? 'y' : 0) << text;
    }
}

TEST(Questions, AreAskedUntilAnAnswerFits) {
    run_in_child([] {
        PseudoTerminal terminal;
        const OwnedStream old_input(fdopen(dup(STDIN_FILENO), "r"));
        const int old_output = dup(STDOUT_FILENO);
        setenv("CORVANE_COLORS", "0", true);
        // The "x" is refused and asked again, "y" answers the first question, and "hello" has to
        // be left over for the second.
        terminal.type("xyhello\n");
        dup2(terminal.terminal(), STDIN_FILENO);
        dup2(terminal.terminal(), STDOUT_FILENO);

        char c = 0;
        OwnedString text;
        const int key = ask_char(&c, "yn", "Go %s? ", "on");
        const int line = ask_string(Out(text), "Name: ");
        fflush(stdout);
        // Put back before the checks, so that their messages don't go into the terminal under
        // test.
        dup2(old_output, STDOUT_FILENO);
        EXPECT_EQ(key, 0);
        EXPECT_EQ(c, 'y');
        EXPECT_GE(line, 0);
        EXPECT_STREQ(text.get(), "hello");
        const std::string output = terminal.output();
        EXPECT_NE(output.find("\rGo on? "), std::string::npos);
        EXPECT_NE(output.find("Read unexpected character, please try again."), std::string::npos);
        EXPECT_NE(output.find("Name: "), std::string::npos);
    });
}

} // namespace
