/*
 * Opens both ends of a pseudo-terminal and keeps them: type() writes to the master end, and
 * output() drains what has arrived there.
 */
#include "tests/support/pseudo-terminal.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <stdlib.h>
#include <unistd.h>

PseudoTerminal::PseudoTerminal() : keyboard_(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC)) {
    char path[64] = "";
    EXPECT_EQ(grantpt(keyboard_.get()), 0);
    EXPECT_EQ(unlockpt(keyboard_.get()), 0);
    EXPECT_EQ(ptsname_r(keyboard_.get(), path, sizeof path), 0);
    path_ = path;
    // As the test holds this end too, reading the other doesn't fail when the program closes its
    // own copy.
    terminal_.reset(open(path, O_RDWR | O_NOCTTY | O_CLOEXEC));
    EXPECT_TRUE(terminal_);
}

void PseudoTerminal::type(const std::string &keys) {
    EXPECT_EQ(write(keyboard_.get(), keys.data(), keys.size()), static_cast<ssize_t>(keys.size()));
}

std::string PseudoTerminal::output() {
    std::string text;
    char piece[4096];
    // A silence of 20 milliseconds counts as the end of the output.
    for (pollfd ready{keyboard_.get(), POLLIN, 0}; poll(&ready, 1, 20) > 0 && (ready.revents & POLLIN);) {
        const ssize_t n = read(keyboard_.get(), piece, sizeof piece);
        if (n <= 0)
            break;
        text.append(piece, static_cast<size_t>(n));
    }
    return text;
}
