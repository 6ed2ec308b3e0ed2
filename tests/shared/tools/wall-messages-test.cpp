/*
 * Sends broadcasts to pseudo terminals and reads at their other ends what arrived. The receivers
 * come from login records or, where there are none, from the session files of the login manager.
 * Seen::note() is handed to wall() as its filter: it writes down which terminals it is asked about
 * and turns one of them away.
 */
#include "shared/tools/wall-messages.h"

#include "tests/support/isolated-case.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string.h>
#include <utmpx.h>

namespace {

// Login records and session files both lie below /run. With an empty one, the messages can't reach
// people who are really logged in.
const Isolation own_run_folder = {.namespaces = CLONE_NEWNS, .empty = {"/run"}};

// Everything but the time. The terminal puts a carriage return before each newline of its own accord.
void expect_message(const std::string &output, const std::string &origin) {
    const size_t opening = output.find(" ("), closing = output.find("):\r\r\n");
    // Must stop here if the end of the heading is missing, since substr() throws for a start of
    // npos.
    ASSERT_NE(closing, output.npos) << output;
    EXPECT_EQ(output.substr(0, opening).find("\r\r\nBroadcast message from me@"), 0u) << output;
    EXPECT_TRUE(output.substr(0, opening).ends_with(origin)) << output;
    EXPECT_EQ(output.substr(closing), "):\r\r\n\r\r\nGoing down\r\r\n\r\r\n");
}

struct Seen {
    std::string text;
    // The answer decides whether the terminal gets the message. One that is turned away has been
    // noted all the same.
    static bool note(const char *tty, bool is_local, void *userdata) {
        static_cast<Seen *>(userdata)->text += std::string(tty) + (is_local ? " local;" : " remote;");
        return !strstr(tty, "/not-me");
    }
};

// An address other than 0 makes the login a remote one. The line needs at least four characters,
// because its last four become the id.
void add_login(const std::string &line, short type, const char *user, int address) {
    utmpx entry = {};
    entry.ut_type = type;
    // strncpy() fills the rest with zeros and leaves out the final one if the text takes the whole
    // field, which these records allow.
    strncpy(entry.ut_line, line.c_str(), sizeof entry.ut_line);
    strncpy(entry.ut_user, user, sizeof entry.ut_user);
    strncpy(entry.ut_id, line.data() + line.size() - 4, sizeof entry.ut_id);
    entry.ut_addr_v6[0] = address;
    ASSERT_TRUE(
        std::ofstream(_PATH_UTMPX, std::ios::app).write(reinterpret_cast<char *>(&entry), sizeof entry));
}

TEST(WallMessages, ReachTheTerminalsOfAllLogins) {
    run_isolated(own_run_folder, [] {
        PseudoTerminal local, remote;
        add_login("null", USER_PROCESS, "a", 0); // no terminal, but the others hear of it
        // Lines are given relative to /dev, so "/dev/" is cut off. The full path in the next
        // record has to work too.
        add_login(local.path().substr(5), USER_PROCESS, "b", 0);
        add_login(remote.path(), USER_PROCESS, "c", 7);
        add_login("pts/../../tmp/file", USER_PROCESS, "e", 0); // not even opened
        add_login("not-me", USER_PROCESS, "d", 0);
        // Neither a waiting login prompt nor a record without a user is a login.
        add_login("tty1", LOGIN_PROCESS, "LOGIN", 0);
        add_login("tty2", USER_PROCESS, "", 0);
        Seen seen;
        // The error comes from /dev/null, the first record, and is still returned after the later
        // terminals have been served.
        EXPECT_EQ(wall("Going down", "me", "tty7", Seen::note, &seen), -ENOTTY);
        EXPECT_EQ(seen.text, "/dev/null local;" + local.path() + " local;" + remote.path() +
                                 " remote;/dev/not-me local;");
        expect_message(local.output(), " on tty7");
        expect_message(remote.output(), " on tty7");
    });
}

TEST(WallMessages, ComeFromTheLoginManagerWithoutRecords) {
    run_isolated(own_run_folder, [] {
        std::filesystem::create_directories("/run/corvane/sessions");
        PseudoTerminal terminal;
        std::ofstream("/run/corvane/sessions/1")
            << "TTY=" << terminal.path().substr(5) << "\nREMOTE_HOST=x\n";
        // A session without a TTY is skipped without an error.
        std::ofstream("/run/corvane/sessions/2") << "ACTIVE=1\n";
        ASSERT_NE(freopen("/dev/null", "r", stdin), nullptr); // a caller without a terminal
        Seen seen;
        EXPECT_EQ(wall("Going down", "me", nullptr, Seen::note, &seen), 0);
        EXPECT_EQ(seen.text, terminal.path() + " remote;");
        expect_message(terminal.output(), "");
    });
}

TEST(WallMessages, DontWaitForStuckTerminals) {
    PseudoTerminal terminal;
    // Nobody reads the other end, so the terminal's buffer fills up long before a million
    // characters and the writer has to give up.
    const std::string much(1'000'000, 'x');
    EXPECT_EQ(write_to_terminal(terminal.path().c_str(), much.c_str()), -ETIME);
    EXPECT_EQ(write_to_terminal("/dev/null", "x"), -ENOTTY);
    EXPECT_EQ(write_to_terminal("/dev/none", "x"), -ENOENT);
}

} // namespace
