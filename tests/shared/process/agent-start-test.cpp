/*
 * Starts a shell through fork_agent() and checks that it writes to the caller's controlling
 * terminal even if the caller's output goes elsewhere, and that it starts without a terminal too.
 * Both tests run in a child because setsid() changes the whole process.
 */
#include "shared/process/agent-start.h"
#include "tests/support/isolated-case.h"
#include "tests/support/pseudo-terminal.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

int start_and_wait(const char *commands) {
    pid_t pid = 0;
    if (fork_agent("(agent)", nullptr, 0, &pid, "/bin/sh", "sh", "-c", commands, nullptr) != 0)
        return -1;
    int status = -1;
    // Exit statuses aren't negative, so -1 stands for a failed start or a death by signal.
    return waitpid(pid, &status, 0) == pid && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

TEST(ForkAgent, TalksToTheTerminalOfItsCaller) {
    run_in_child([] {
        signal(SIGHUP, SIG_IGN); // comes when the terminal is closed at the end
        PseudoTerminal terminal;
        // Only the leader of a session without a terminal can take one with TIOCSCTTY.
        ASSERT_GE(setsid(), 0);
        ASSERT_EQ(ioctl(terminal.terminal(), TIOCSCTTY, 0), 0);
        const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC), output = dup(STDOUT_FILENO),
                  errors = dup(STDERR_FILENO);
        dup2(nowhere, STDOUT_FILENO);
        dup2(nowhere, STDERR_FILENO);
        const int status = start_and_wait("echo word; echo complaint >&2; exit 3");
        dup2(output, STDOUT_FILENO);
        dup2(errors, STDERR_FILENO);
        EXPECT_EQ(status, 3);
        // The terminal turns each line feed into "\r\n".
        EXPECT_EQ(terminal.output(), "word\r\ncomplaint\r\n");
    });
}

TEST(ForkAgent, RunsWithoutTerminalToo) {
    run_in_child([] {
        ASSERT_GE(setsid(), 0);
        EXPECT_EQ(start_and_wait("exit 4"), 4);
    });
}

} // namespace
