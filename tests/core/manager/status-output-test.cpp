/*
 * Checks how the words of the status setting are parsed, how status lines are laid out on a
 * console and how the moving star is drawn. The layout case binds a pseudo terminal over
 * /dev/console in a mount namespace of its own, so that what status_printf() writes there can be
 * read back. Its calls depend on their order, because an ephemeral line changes what the next call
 * prints.
 */
#include "core/manager/status-output.h"

#include "basic/log/log.h"
#include "shared/tools/progress-animation.h"
#include "tests/support/isolated-case.h"
#include "tests/support/pseudo-terminal.h"

#include <gmock/gmock.h>
#include <sys/ioctl.h>
#include <sys/mount.h>

TEST(StatusOutput, AWordIsAModeOrAnAnswer) {
    for (const auto &[text, mode] :
         std::initializer_list<std::pair<const char *, int>>{{"on", SHOW_STATUS_YES},
                                                             {"no", SHOW_STATUS_NO},
                                                             {"error", SHOW_STATUS_ERROR},
                                                             {"auto", SHOW_STATUS_AUTO},
                                                             {"temporary", -EINVAL},
                                                             {"maybe", -EINVAL},
                                                             {nullptr, -EINVAL}}) {
        ShowStatus parsed = _SHOW_STATUS_INVALID;
        const int r = parse_show_status(text, &parsed);
        // One int column serves both outcomes: the negative errno when parsing fails, the mode
        // otherwise.
        EXPECT_EQ(r < 0 ? r : static_cast<int>(parsed), mode) << (text ? text : "nothing");
    }
}

TEST(StatusOutput, LinesFitTheConsoleAndReplaceWhatPasses) {
    run_isolated({.namespaces = CLONE_NEWNS}, [] {
        PseudoTerminal console;
        ASSERT_EQ(mount(console.path().c_str(), "/dev/console", nullptr, MS_BIND, nullptr), 0);
        const winsize size{.ws_row = 25, .ws_col = 40, .ws_xpixel = 0, .ws_ypixel = 0};
        ASSERT_EQ(ioctl(console.terminal(), TIOCSWINSZ, &size), 0);

        EXPECT_EQ(status_printf("  OK  ", SHOW_STATUS_ELLIPSIZE, "Started %s.", "a"), 0);
        EXPECT_EQ(console.output(), "[  OK  ] Started a.\r\n");
        EXPECT_EQ(status_printf("", SHOW_STATUS_ELLIPSIZE, "Starting a..."), 0);
        EXPECT_EQ(console.output(), "         Starting a...\r\n");

        const std::string text(60, 'x');
        EXPECT_EQ(status_printf(nullptr, SHOW_STATUS_ELLIPSIZE | SHOW_STATUS_EPHEMERAL, "%s", text.c_str()),
                  0);
        // 60 characters don't fit into 40 columns, so the line is cut and no run of 39 x's may be
        // left.
        EXPECT_THAT(console.output(), testing::Not(testing::HasSubstr(std::string(39, 'x'))));
        EXPECT_EQ(status_printf(nullptr, ShowStatusFlags(), "next"), 0);
        // The ephemeral line is erased first, by moving up one line. "next" isn't ephemeral, so
        // "last" comes without these codes.
        EXPECT_EQ(console.output(), "\033M\r\033[Knext\r\n\033[K");
        EXPECT_EQ(status_printf(nullptr, ShowStatusFlags(), "last"), 0);
        EXPECT_EQ(console.output(), "last\r\n");
    });
}

TEST(StatusOutput, TheStarStaysInItsFrame) {
    log_show_color(false);
    char frame[6 + CYLON_OVERHEAD];
    std::string frames;
    for (unsigned position : {0, 1, 3, 6, 7}) {
        draw_cylon(frame, sizeof(frame), 6, position);
        frames += std::string(frame) + "|";
    }
    // The middle star sits in column position - 1, counted from 0: position 3 fills columns 1 to
    // 3, while 0 and 7 leave one star at an edge.
    EXPECT_EQ(frames, "*     |**    | ***  |    **|     *|");
}
