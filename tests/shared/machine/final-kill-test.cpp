#include "shared/machine/final-kill.h"

#include "basic/cgroup/attributes.h"
#include "tests/support/captured-output.h"
#include "tests/support/own-groups.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/silent-file.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/time.h>
#include <unistd.h>

namespace {

using testing::HasSubstr;
using testing::Not;

// All of this happens in PID namespaces, where process 1 is the test: "everybody" are its children.

constexpr usec_t LONG = USEC_PER_MINUTE, SHORT = 300 * USEC_PER_MSEC;

pid_t start_program(const std::string &group, const char *name, uid_t uid = 0) {
    int ready[2];
    EXPECT_EQ(pipe2(ready, O_CLOEXEC), 0);
    const pid_t child = start_in_group(group, [&] {
        if (setresuid(uid, uid, uid) == 0)
            execl("/bin/sleep", name, "60", nullptr);
        _exit(EXIT_FAILURE);
    });
    close(ready[1]); // the other end closes when the program runs
    char byte;
    EXPECT_EQ(read(ready[0], &byte, 1), 0);
    close(ready[0]);
    return child;
}

pid_t start_stubborn() {
    return start_in_group("/stubborn", [] {
        signal(SIGTERM, SIG_IGN);
        raise(SIGSTOP); // until everybody is continued
        for (;;)
            pause();
    });
}

void wait_until_stopped(pid_t child) {
    siginfo_t info;
    EXPECT_EQ(waitid(P_PID, static_cast<id_t>(child), &info, WSTOPPED), 0);
}

TEST(FinalKill, SparesWhoIsMarked) {
    for (const int signal : {SIGTERM, SIGKILL})
        run_in_own_groups([&] {
            const pid_t ordinary = start_program("/a", "sleep"), of_root = start_program("/a", "@sleep"),
                        of_user = start_program("/a", "@sleep", 1234),
                        marked = start_program("/marked", "sleep", 1234),
                        trusted = start_program("/trusted", "sleep");
            ASSERT_EQ(cg_set_xattr("/marked", "user.survive_final_kill_signal", "1", 1, 0), 0);
            ASSERT_EQ(cg_set_xattr("/trusted", "trusted.survive_final_kill_signal", "yes", 3, 0), 0);
            ASSERT_EQ(cg_set_xattr("/a", "user.survive_final_kill_signal", "0", 1, 0), 0);

            const std::string log =
                errors_of([&] { EXPECT_EQ(broadcast_signal(signal, true, false, LONG), 0); });
            for (const pid_t gone : {ordinary, of_user})
                EXPECT_EQ(kill(gone, 0), -1) << "it was waited for";
            for (const pid_t spared : {of_root, marked, trusted})
                EXPECT_EQ(signal_that_ended(spared, false), -1);
            if (signal == SIGKILL) {
                EXPECT_THAT(log,
                            HasSubstr("Sending SIGKILL to PID " + std::to_string(ordinary) + " (sleep)."));
                EXPECT_THAT(log, HasSubstr("Process " + std::to_string(of_root) +
                                           " (sleep) has been marked to be excluded from killing."));
            }
        });
}

TEST(FinalKill, WaitsForTheStubborn) {
    run_in_own_groups([] {
        const pid_t stubborn = start_stubborn(), ordinary = start_program("/a", "sleep");
        wait_until_stopped(stubborn);
        // Another signal that comes meanwhile doesn't end the waiting.
        struct sigaction action = {};
        action.sa_handler = [](int) {};
        ASSERT_EQ(sigaction(SIGALRM, &action, nullptr), 0);
        const itimerval soon = {.it_interval = {}, .it_value = {.tv_sec = 0, .tv_usec = 50000}};
        ASSERT_EQ(setitimer(ITIMER_REAL, &soon, nullptr), 0);
        const std::string name = "Waiting for process: " + std::to_string(stubborn) + " (";
        EXPECT_THAT(errors_of([] { EXPECT_EQ(broadcast_signal(SIGTERM, true, false, SHORT), 1); }),
                    HasSubstr(name));
        EXPECT_EQ(kill(ordinary, 0), -1);

        sigset_t mask;
        ASSERT_EQ(sigprocmask(SIG_SETMASK, nullptr, &mask), 0);
        EXPECT_FALSE(sigismember(&mask, SIGCHLD));

        EXPECT_THAT(errors_of([] { EXPECT_EQ(broadcast_signal(SIGKILL, true, false, LONG), 0); }),
                    Not(HasSubstr("Waiting for process")));
        EXPECT_EQ(broadcast_signal(SIGKILL, true, false, USEC_INFINITY), 0) << "nobody is left";
    });
}

pid_t start_on_terminal(const PseudoTerminal &terminal) {
    const pid_t stubborn = start_in_group("/stubborn", [&] {
        signal(SIGTERM, SIG_IGN);
        if (setsid() > 0 && ioctl(terminal.terminal(), TIOCSCTTY, 0) == 0)
            raise(SIGSTOP);
        for (;;)
            pause();
    });
    wait_until_stopped(stubborn);
    return stubborn;
}

TEST(FinalKill, HangsUpTerminalsAmongManyProcesses) {
    run_in_own_groups([] {
        const PseudoTerminal terminal, other_terminal;
        start_on_terminal(terminal);
        EXPECT_EQ(broadcast_signal(SIGTERM, true, false, SHORT), 1);
        for (int i = 0; i < 500; i++)
            start_in_group("/others");
        start_on_terminal(other_terminal);
        EXPECT_EQ(broadcast_signal(SIGTERM, true, true, LONG), 0);
    });
}

// The kernel keeps facts of a process back while it executes a program. Closing its files is a part of that.
TEST(FinalKill, WaitsForNobodyWhoExecutesForEver) {
    run_in_own_groups([] {
        const ScratchFolder folder;
        const SilentFile silent(folder.path("silent"));
        if (!silent.fd)
            GTEST_SKIP() << "no program can serve a file system here";
        const PseudoTerminal terminal;
        start_in_group("/executing", [] { execl("/bin/sleep", "sleep", "60", nullptr); });
        start_on_terminal(terminal);
        usleep(100'000); // the first one is at closing the file
        EXPECT_EQ(broadcast_signal(SIGTERM, true, true, LONG), 0);
    });
}

TEST(FinalKill, OrJustCounts) {
    run_in_own_groups([] {
        const pid_t stubborn = start_stubborn(), ordinary = start_program("/a", "sleep");
        wait_until_stopped(stubborn);
        EXPECT_EQ(broadcast_signal(SIGTERM, false, false, LONG), 2);
        EXPECT_EQ(signal_that_ended(ordinary), SIGTERM);
        EXPECT_EQ(signal_that_ended(stubborn, false), -1);
        EXPECT_EQ(broadcast_signal(SIGKILL, false, false, 0), 1);
        EXPECT_EQ(signal_that_ended(stubborn), SIGKILL);
    });
}

} // namespace
