/*
 * Forwards between the process's own standard input and output and a second pseudo-terminal, and
 * checks what arrives, when it ends and what is left behind. OtherTerminal holds both ends of the
 * second terminal; Forwarding joins its master side to an event loop and records the end. Text
 * from print() goes through the master to standard output, and local input goes the other way to
 * typed(). Data moves while run() turns the loop, so tests call it before they look. The
 * OtherTerminal has to be made before the Forwarding and outlive it, since only the descriptor's
 * number is passed on.
 */
#include "shared/tools/pty-forwarding.h"

#include "basic/terminal/terminal-device.h"
#include "basic/time/time-units.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-event/event-loop.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <functional>
#include <gtest/gtest.h>
#include <limits.h>
#include <signal.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

namespace {

// The terminal that programs use, with its master side in our hand.
struct OtherTerminal {
    OwnedString path;
    // The order of the members matters: opening the master fills in path, which the next member
    // then opens.
    OwnedFd master{openpt_allocate(O_RDWR | O_NOCTTY | O_CLOEXEC, Out(path))};
    OwnedFd programs{open(path.get(), O_RDWR | O_NOCTTY | O_CLOEXEC)};

    std::string size() const {
        winsize size = {};
        EXPECT_EQ(ioctl(master.get(), TIOCGWINSZ, &size), 0);
        return std::to_string(size.ws_col) + "x" + std::to_string(size.ws_row);
    }
    void print(const std::string &text) const {
        EXPECT_EQ(write(programs.get(), text.data(), text.size()), static_cast<ssize_t>(text.size()));
    }
    std::string typed() const {
        char keys[100] = "";
        // The read waits until a whole line has been typed, so call this once the text is known to
        // have arrived. One byte is kept back so that keys stays terminated.
        EXPECT_GT(read(programs.get(), keys, sizeof keys - 1), 0);
        return keys;
    }
};

class Forwarding {
public:
    explicit Forwarding(const OtherTerminal &other, PTYForwardFlags flags = {}) {
        // The handler is set before the loop first turns, so an end in the very first round is
        // noted too. It keeps the address of this object, which therefore must not move.
        EXPECT_GE(cv_event_new(Out(loop_)), 0);
        EXPECT_EQ(pty_forward_new(loop_.get(), other.master.get(), flags, Out(f_)), 0);
        pty_forward_set_handler(f_.get(), note_end, this);
        run();
    }
    operator PTYForward *() const { return f_.get(); }
    // Until nothing moves for a moment. On a busy machine what was typed or printed may still be on its way
    // then, so who expects something of it says what.
    void run(const std::function<bool()> &has_come = [] { return true; }) {
        wait_until([&] {
            // Events are handled until cv_event_run reports none within 20 ms, or an error. Only
            // then is has_come asked.
            while (cv_event_run(loop_.get(), 20 * USEC_PER_MSEC) > 0)
                ;
            return has_come();
        });
    }
    int result = 1; // until the end
    // Counted so that a second report of the end would be noticed.
    int ends = 0;

private:
    static int note_end(PTYForward *, int rcode, void *userdata) {
        auto *self = static_cast<Forwarding *>(userdata);
        self->result = rcode;
        self->ends++;
        return 0;
    }
    // Members are destroyed in reverse order, so the forwarder goes while its loop still exists.
    OwnedEvent loop_;
    OwnedPTYForward f_;
};

// Gives the body a terminal for its standard input and output.
void at_terminal(const std::function<void(PseudoTerminal &local)> &body) {
    run_in_child([&] {
        PseudoTerminal local;
        const winsize size = {.ws_row = 30, .ws_col = 90};
        ASSERT_EQ(ioctl(local.terminal(), TIOCSWINSZ, &size), 0);
        for (int fd : {STDIN_FILENO, STDOUT_FILENO})
            ASSERT_EQ(dup2(local.terminal(), fd), fd);
        body(local);
        // Test failures are printed to standard output, which is the local terminal here, so they
        // are read back and passed to standard error.
        fputs(local.output().c_str(), stderr); // what failed
    });
}

// Covers the terminal settings and the non-blocking flag, both of which must be as before once
// forwarding is over. Returned as raw bytes, for comparison only.
std::string settings_of(int fd) {
    termios settings = {};
    EXPECT_EQ(tcgetattr(fd, &settings), 0);
    return std::string(reinterpret_cast<const char *>(&settings), sizeof settings) +
           (fcntl(fd, F_GETFL) & O_NONBLOCK ? "non-blocking" : "");
}

TEST(PTYForward, ConnectsTwoTerminals) {
    at_terminal([](PseudoTerminal &local) {
        const std::string before = settings_of(STDIN_FILENO);
        const OtherTerminal other;
        const auto descriptors = open_descriptors();
        {
            // The inner block destroys the forwarding before the settings and descriptors are
            // compared with those from the start.
            Forwarding f(other);
            EXPECT_EQ(other.size(), "90x30");
            char last;
            EXPECT_EQ(pty_forward_get_last_char(f, &last), -ENXIO);
            other.print("hello");
            local.type("ls\r");
            std::string shown;
            // Output may come in pieces, so each look adds to shown. The other terminal turns the
            // typed \r into \n and echoes it as \r\n, which gives "hellols\r\n".
            f.run([&] { return (shown += local.output()).ends_with('\n'); });
            EXPECT_EQ(shown, "hellols\r\n"); // with the other terminal's echo
            EXPECT_EQ(other.typed(), "ls\n");
            EXPECT_EQ(pty_forward_get_last_char(f, &last), 0);
            EXPECT_EQ(last, '\n');

            const winsize wider = {.ws_row = 31, .ws_col = 91};
            ASSERT_EQ(ioctl(STDOUT_FILENO, TIOCSWINSZ, &wider), 0);
            // The new size is passed on when the loop handles this signal.
            raise(SIGWINCH);
            f.run();
            EXPECT_EQ(other.size(), "91x31");
            // UINT_MAX leaves a dimension alone, so 31 rows remain. Zero is refused, and so is
            // 70000, since a winsize field has 16 bits and ends at 65535. A refused call changes
            // neither dimension, hence still 100x31.
            EXPECT_EQ(pty_forward_set_width_height(f, 100, UINT_MAX), 0);
            EXPECT_EQ(pty_forward_set_width_height(f, 0, 1), -ERANGE);
            EXPECT_EQ(pty_forward_set_width_height(f, 1, 70000), -ERANGE);
            EXPECT_EQ(other.size(), "100x31");
            EXPECT_EQ(pty_forward_set_priority(f, 5), 0);

            // Ctrl-] three times in a row ends the forwarding. The underscore breaks the first
            // run, so there are two and again two; the single one typed later completes three.
            local.type("\x1d\x1d_\x1d\x1d");
            f.run();
            EXPECT_FALSE(pty_forward_is_done(f));
            EXPECT_NE(settings_of(STDIN_FILENO), before);
            local.type("\x1d");
            f.run([&] { return f.ends > 0; });
            EXPECT_TRUE(pty_forward_is_done(f));
            EXPECT_EQ(f.result, -ECANCELED);
            EXPECT_EQ(f.ends, 1);
        }
        EXPECT_EQ(settings_of(STDIN_FILENO), before);
        EXPECT_EQ(open_descriptors(), descriptors);
    });
}

TEST(PTYForward, EndsWhenTheOtherSideIsClosed) {
    at_terminal([](PseudoTerminal &) {
        OtherTerminal other;
        Forwarding f(other, PTY_FORWARD_IGNORE_VHANGUP);
        other.print("a");
        // This closes the only descriptor on the programs' side, which the master sees as a
        // hangup. With the flag set the forwarding carries on.
        other.programs.reset();
        f.run();
        EXPECT_EQ(f.result, 1);
        // Taking the flag away ends the forwarding within this call, without another turn of the
        // loop. Changing it afterwards must not report the end again.
        EXPECT_EQ(pty_forward_set_ignore_vhangup(f, false), 0);
        EXPECT_EQ(f.result, 0);
        EXPECT_EQ(pty_forward_set_ignore_vhangup(f, true), 0);
        EXPECT_EQ(pty_forward_set_ignore_vhangup(f, false), 0);
        EXPECT_EQ(f.ends, 1);
    });
}

TEST(PTYForward, WaitsForTheFirstProgram) {
    at_terminal([](PseudoTerminal &local) {
        OtherTerminal other;
        // No program has the terminal open when forwarding starts. That first hangup is tolerated,
        // but once a program has come and written something, the next one ends the forwarding with
        // 0.
        other.programs.reset();
        Forwarding f(other, PTY_FORWARD_READ_ONLY | PTY_FORWARD_IGNORE_INITIAL_VHANGUP);
        EXPECT_EQ(f.result, 1);
        other.programs.reset(open(other.path.get(), O_RDWR | O_NOCTTY | O_CLOEXEC));
        other.print("x");
        std::string shown;
        f.run([&] { return !(shown = local.output()).empty(); });
        EXPECT_EQ(f.result, 1);
        EXPECT_EQ(shown, "x");
        other.programs.reset();
        f.run();
        EXPECT_EQ(f.result, 0);
    });
}

TEST(PTYForward, AddsToAFile) {
    ScratchFolder folder;
    const std::string path = folder.file("output");
    run_in_child([&] {
        const OwnedFd null(open("/dev/null", O_RDWR | O_CLOEXEC)),
            file(open(path.c_str(), O_WRONLY | O_CLOEXEC));
        ASSERT_GE(dup2(null.get(), STDIN_FILENO), 0);
        ASSERT_GE(dup2(file.get(), STDOUT_FILENO), 0);
        // This moves the file offset to 7. Forwarded text has to go on from there, and "after"
        // behind it, though the file was not opened for appending.
        ASSERT_EQ(write(STDOUT_FILENO, "before\n", 7), 7);
        {
            const OtherTerminal other;
            Forwarding f(other);
            // Nobody reads until the loop runs, so the text must fit into the terminal's own
            // buffer or print() would block.
            other.print(std::string(3000, 'x'));
            f.run();
            // True means that everything has been passed on already. Draining does not report the
            // end by itself: that comes in the next turns of the loop, after "y" is copied,
            // although the programs' side is still open.
            EXPECT_TRUE(pty_forward_drain(f));
            EXPECT_EQ(f.result, 1);
            other.print("y");
            f.run([&] { return f.ends > 0; });
            EXPECT_EQ(f.result, 0);
        }
        ASSERT_EQ(write(STDOUT_FILENO, "after\n", 6), 6);
    });
    EXPECT_EQ(text_of_file(path), "before\n" + std::string(3000, 'x') + "yafter\n");
}

// In scripts the input ends first, and only then does a program like this one say anything.
TEST(PTYForward, TheProgramMayOutliveItsInput) {
    const ScratchFolder folder;
    const std::string file = folder.file("lines", "b\na"), output = folder.file("output");
    struct Case {
        const char *name, *path, *text;
        bool piped;
    };
    // Pipes and plain files are both tried because epoll can watch the former but not the latter.
    // All cases write to the same output, which is truncated when opened.
    for (const Case &c : std::initializer_list<Case>{{"a pipe", file.c_str(), "a\r\nb\r\n", true},
                                                     {"an empty pipe", "/dev/null", "", true},
                                                     {"a file", file.c_str(), "a\r\nb\r\n", false},
                                                     {"nothing", "/dev/null", "", false}}) {
        SCOPED_TRACE(c.name);
        run_in_child([&] {
            OwnedFd from(open(c.path, O_RDONLY | O_CLOEXEC)), to(open(output.c_str(), O_WRONLY | O_TRUNC));
            if (c.piped)
                from.reset(dup(fileno(popen(("cat " + std::string(c.path)).c_str(), "re"))));
            const OtherTerminal other;
            termios settings;
            ASSERT_EQ(tcgetattr(other.programs.get(), &settings), 0);
            // With echo on, the input would appear in the output next to the sorted lines. It is
            // off before anything is forwarded.
            settings.c_lflag &= ~ECHO;
            ASSERT_EQ(tcsetattr(other.programs.get(), TCSANOW, &settings), 0);
            const pid_t program = fork();
            if (program == 0) {
                dup2(other.programs.get(), STDIN_FILENO);
                dup2(other.programs.get(), STDOUT_FILENO);
                // sort prints nothing until its input ends, so the end of standard input has to
                // reach it through the terminal. The last line, "a", has no newline and must
                // arrive all the same.
                execlp("sort", "sort", nullptr);
                _exit(1);
            }
            ASSERT_GE(dup2(from.get(), STDIN_FILENO), 0);
            ASSERT_GE(dup2(to.get(), STDOUT_FILENO), 0);
            Forwarding f(other);
            // waitpid gives 0 as long as sort runs. If asked again after that it gives -1, which
            // also counts as finished. The extra run() below fetches output still on its way.
            f.run([=] { return waitpid(program, nullptr, WNOHANG) != 0; });
            f.run();
            EXPECT_EQ(f.result, 1); // this side of the terminal is still open
        });
        EXPECT_EQ(text_of_file(output), c.text);
    }
}

} // namespace
