/*
 * Checks how the colour mode, the log colours and the terminal size follow from the environment
 * and from the descriptors behind standard output and error. Answers can be remembered within a
 * process, so a change of variables or descriptors has to be followed by a cache reset before the
 * next question; both helpers at the top do this. Colour cases swap descriptors inside the test
 * process and restore them, while width cases run in a child that reports by exit status.
 */
#include "basic/io/descriptor.h"
#include "basic/terminal/terminal-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/pseudo-terminal.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/ioctl.h>
#include <syslog.h>
#include <unistd.h>

namespace {

struct Variables {
    // A null member means that the variable is unset, which differs from an empty string: an empty
    // NO_COLOR still turns colours off.
    const char *corvane_colors = nullptr, *no_color = nullptr, *term = nullptr, *colorterm = nullptr;

    void set() const {
        const std::pair<const char *, const char *> all[] = {{"CORVANE_COLORS", corvane_colors},
                                                             {"NO_COLOR", no_color},
                                                             {"TERM", term},
                                                             {"COLORTERM", colorterm}};
        // Members left null are actively unset, so nothing inherited or left by an earlier case
        // reaches this one.
        for (const auto &[name, value] : all)
            value ? setenv(name, value, true) : unsetenv(name);
        reset_terminal_feature_caches();
    }
};

// Standard output and error are replaced, so failures are told by the exit status.
template <typename Body> void with_output_to(int fd, Body body) {
    run_in_child([&] {
        const int saved = dup(STDERR_FILENO);
        dup2(fd, STDOUT_FILENO);
        dup2(fd, STDERR_FILENO);
        reset_terminal_feature_caches();
        body();
        // Text still buffered in stdout has to leave while fd is in place, or it would end up in
        // the restored descriptor.
        fflush(stdout);
        dup2(saved, STDOUT_FILENO);
        dup2(saved, STDERR_FILENO);
    });
}

// CORVANE_COLORS wins over the rest, even in a pipe and against NO_COLOR. A value that makes no
// sense, such as "many", is passed over and TERM decides: 256 colours on the terminal and
// /dev/null, none in the pipe. The in_file column is measured on the write end of a pipe.
TEST(Colors, WhatDecides) {
    const struct {
        Variables variables;
        ColorMode on_terminal, on_null, in_file;
    } cases[] = {
        {{.term = "xterm"}, COLOR_MODE_256, COLOR_MODE_256, COLOR_MODE_OFF},
        {{.term = "xterm", .colorterm = "truecolor"}, COLOR_MODE_24BIT, COLOR_MODE_24BIT, COLOR_MODE_OFF},
        {{}, COLOR_MODE_OFF, COLOR_MODE_OFF, COLOR_MODE_OFF},
        {{.term = "dumb"}, COLOR_MODE_OFF, COLOR_MODE_OFF, COLOR_MODE_OFF},
        {{.no_color = "", .term = "xterm"}, COLOR_MODE_OFF, COLOR_MODE_OFF, COLOR_MODE_OFF},
        {{.corvane_colors = "16", .no_color = "1"}, COLOR_MODE_16, COLOR_MODE_16, COLOR_MODE_16},
        {{.corvane_colors = "256"}, COLOR_MODE_256, COLOR_MODE_256, COLOR_MODE_256},
        {{.corvane_colors = "yes"}, COLOR_MODE_ON, COLOR_MODE_ON, COLOR_MODE_ON},
        {{.corvane_colors = "0", .term = "xterm"}, COLOR_MODE_OFF, COLOR_MODE_OFF, COLOR_MODE_OFF},
        {{.corvane_colors = "many", .term = "xterm"}, COLOR_MODE_256, COLOR_MODE_256, COLOR_MODE_OFF},
    };
    const PseudoTerminal terminal;
    const OwnedFd null(open("/dev/null", O_RDWR | O_CLOEXEC));
    OwnedFdPair pipe_ends;
    ASSERT_EQ(pipe2(pipe_ends.fds, O_CLOEXEC), 0);
    for (const auto &expected : cases) {
        const auto mode = [&](int fd) {
            ColorMode found = _COLOR_MODE_INVALID;
            const int out = dup(STDOUT_FILENO), error = dup(STDERR_FILENO);
            dup2(fd, STDOUT_FILENO);
            dup2(fd, STDERR_FILENO);
            // Set after the redirection, so that the emptied caches are filled from fd and not
            // from the old output.
            expected.variables.set();
            found = get_color_mode();
            // Restored before the caller compares, so that a failure message reaches the real
            // output.
            dup2(out, STDOUT_FILENO);
            dup2(error, STDERR_FILENO);
            safe_close(out);
            safe_close(error);
            return found;
        };
        const auto index = &expected - cases;
        EXPECT_EQ(mode(terminal.terminal()), expected.on_terminal) << index;
        EXPECT_EQ(mode(null.get()), expected.on_null) << index;
        EXPECT_EQ(mode(pipe_ends[1]), expected.in_file) << index;
    }
}

// The text "as it was" marks outputs that must not be written. LOG_INFO leaves the caller's
// strings alone even with colours off, whereas LOG_ERR with mode "0" stores empty strings.
TEST(Colors, OfLogLevels) {
    const struct {
        const char *mode;
        int priority;
        const char *on, *off, *highlight;
    } cases[] = {
        {"256", LOG_ERR, "\033[0;1;31m", "\033[0m", "\033[0;1;39m"},
        {"256", LOG_WARNING, "\033[0;1;38;5;185m", "\033[0m", "\033[0;1;39m"},
        {"16", LOG_WARNING, "\033[0;1;33m", "\033[0m", "\033[0;1;39m"},
        {"256", LOG_NOTICE, "\033[0;1;39m", "\033[0m", "\033[0;1;31m"},
        {"256", LOG_INFO, "as it was", "as it was", "as it was"},
        {"16", LOG_DEBUG, "\033[0;90m", "\033[0m", "\033[0;1;31m"},
        {"0", LOG_ERR, "", "", ""},
        {"0", LOG_INFO, "as it was", "as it was", "as it was"},
    };
    for (const auto &[mode, priority, on, off, highlight] : cases) {
        Variables{.corvane_colors = mode}.set();
        const char *got[3] = {"as it was", "as it was", "as it was"};
        get_log_colors(priority, &got[0], &got[1], &got[2]);
        EXPECT_STREQ(got[0], on) << mode << " " << priority;
        EXPECT_STREQ(got[1], off) << mode << " " << priority;
        EXPECT_STREQ(got[2], highlight) << mode << " " << priority;
        // Each output is optional.
        get_log_colors(priority, nullptr, nullptr, nullptr);
    }
}

TEST(TerminalSize, FromTheEnvironmentOrTheTerminal) {
    const PseudoTerminal terminal;
    const struct winsize size = {.ws_row = 33, .ws_col = 132, .ws_xpixel = 0, .ws_ypixel = 0};
    ASSERT_EQ(ioctl(terminal.terminal(), TIOCSWINSZ, &size), 0);
    EXPECT_EQ(fd_columns(terminal.terminal()), 132);
    EXPECT_EQ(fd_lines(terminal.terminal()), 33);
    EXPECT_EQ(fd_columns(-1), -EBADF);
    // This second terminal gets no size from the test, and the answer is an error instead of a
    // width of zero.
    EXPECT_EQ(fd_columns(PseudoTerminal().terminal()), -EIO);

    // Zero, text and 70000, which is more than the 16 bits of ws_col can hold, are refused, and
    // the terminal's 132 columns count instead.
    const std::pair<const char *, unsigned> cases[] = {
        {nullptr, 132}, {"100", 100}, {"0", 132}, {"70000", 132}, {"x", 132}};
    for (const auto &[variable, expected] : cases)
        with_output_to(terminal.terminal(), [&, variable = variable, expected = expected] {
            variable ? setenv("COLUMNS", variable, true) : unsetenv("COLUMNS");
            // Asked twice, so that a remembered answer is compared as well as the first.
            if (columns() != expected || columns() != expected)
                _exit(1);
        });
    const OwnedFd null(open("/dev/null", O_RDWR | O_CLOEXEC));
    // Without variables or a terminal, the size falls back to 80 by 24.
    with_output_to(null.get(), [] {
        unsetenv("COLUMNS");
        unsetenv("LINES");
        if (columns() != 80 || lines() != 24 || on_tty())
            _exit(1);
    });
}

} // namespace
