/*
 * Checks the translation between signal numbers and names, and the helpers for signal sets, masks,
 * handlers and forwarding. Whatever changes the mask or the handlers of a process runs in a child,
 * so nothing carries over to the next test.
 */
#include "basic/process/signal-names.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string.h>
#include <unistd.h>

namespace {

TEST(SignalNames, BothWays) {
    for (int signal = 1; signal <= 64; signal++) {
        const std::string name = signal_to_string(signal);
        EXPECT_EQ(signal_from_string(name.c_str()), signal) << name;
    }
    EXPECT_STREQ(signal_to_string(SIGTERM), "TERM");
    EXPECT_STREQ(signal_to_string(SIGRTMIN + 2), "RTMIN+2");
    EXPECT_STREQ(signal_to_string(0), "0");
    EXPECT_STREQ(signal_to_string(65), "65");
    EXPECT_STREQ(signal_to_string(-3), "-3");

    // -ERANGE is for well-formed text whose number does not fit, -EINVAL for text that is no
    // signal at all. In "RTMAX--1" the offset reads as -1 and is out of range; in "RTMIN-1" the
    // separator itself is wrong.
    const std::pair<const char *, int> cases[] = {
        {"SIGTERM", SIGTERM},      {"15", SIGTERM},       {"0", -ERANGE},        {"65", -ERANGE},
        {"99999999999", -ERANGE},  {"RTMIN", SIGRTMIN},   {"RTMIN+0", SIGRTMIN}, {"SIGRTMAX-0", SIGRTMAX},
        {"RTMAX-1", SIGRTMAX - 1}, {"RTMIN+99", -ERANGE}, {"RTMAX--1", -ERANGE}, {"RTMINX", -EINVAL},
        {"RTMIN-1", -EINVAL},      {"RTMIN+", -EINVAL},   {"sigterm", -EINVAL},  {"", -EINVAL},
        {"SIG", -EINVAL},
    };
    for (const auto &[text, signal] : cases)
        EXPECT_EQ(signal_from_string(text), signal) << text;
}

TEST(Signals, ListsSkipZeroAndTryAll) {
    sigset_t set;
    sigemptyset(&set);
    // The -1 ends the list. 1000 causes the error, but SIGTERM after it is still added.
    EXPECT_EQ(sigset_add_many(&set, SIGHUP, 0, 1000, SIGTERM, -1), -EINVAL);
    EXPECT_TRUE(sigismember(&set, SIGHUP) && sigismember(&set, SIGTERM));
}

TEST(Signals, PendingOnesAreTakenWithoutWaiting) {
    run_in_child([] {
        sigset_t old;
        ASSERT_EQ(sigprocmask_many(SIG_BLOCK, &old, SIGUSR1, SIGUSR2, -1), 0);
        EXPECT_EQ(signal_is_blocked(SIGUSR1), 1);
        EXPECT_EQ(signal_is_blocked(SIGHUP), 0);
        EXPECT_LT(signal_is_blocked(1000), 0);
        EXPECT_EQ(pop_pending_signal(SIGUSR1), 0);
        raise(SIGUSR2);
        // Asking for SIGUSR1 must leave the pending SIGUSR2 in place. The next call skips the 0
        // and takes it, so the one after that finds nothing.
        EXPECT_EQ(pop_pending_signal(SIGUSR1), 0);
        EXPECT_EQ(pop_pending_signal(0, SIGUSR1, SIGUSR2), SIGUSR2);
        EXPECT_EQ(pop_pending_signal(SIGUSR2), 0);
        EXPECT_EQ(pop_pending_signal(-5), -EINVAL);
        EXPECT_EQ(reset_signal_mask(), 0);
        EXPECT_EQ(signal_is_blocked(SIGUSR1), 0);
    });
}

TEST(Signals, HandlersGoBackToTheirDefaults) {
    run_in_child([] {
        ASSERT_EQ(ignore_signals(SIGPIPE, SIGTERM, SIGRTMIN), 0);
        EXPECT_LT(ignore_signals(SIGKILL, SIGHUP), 0);
        struct sigaction action;
        sigaction(SIGHUP, nullptr, &action);
        EXPECT_EQ(action.sa_handler, SIG_IGN); // the ones after a failure are set, too
        // Must succeed although the kernel lets nobody change the handling of SIGKILL and SIGSTOP.
        ASSERT_EQ(reset_all_signal_handlers(), 0);
        for (const int signal : {SIGPIPE, SIGTERM, SIGRTMIN, SIGHUP}) {
            sigaction(signal, nullptr, &action);
            EXPECT_EQ(action.sa_handler, SIG_DFL) << signal;
        }
    });
}

// Both handlers write this. Both are done before sigqueue() returns: the first signal is delivered
// at once, and the propagated one, blocked while the first handler runs, follows when that handler
// ends.
siginfo_t seen;

TEST(Signals, PropagatedWithItsOrigin) {
    run_in_child([] {
        struct sigaction action = {};
        action.sa_flags = SA_SIGINFO | SA_RESETHAND;
        action.sa_sigaction = [](int signal, siginfo_t *info, void *) {
            static int calls;
            seen = *info;
            if (calls++ > 0)
                return;
            struct sigaction again = {};
            again.sa_flags = SA_SIGINFO;
            again.sa_sigaction = [](int, siginfo_t *second, void *) { seen = *second; };
            sigaction(signal, &again, nullptr);
            // Emptied after the second handler is in place, so the 42 found at the end can only
            // have come with the propagated signal.
            seen = {};
            propagate_signal(signal, info);
        };
        ASSERT_EQ(sigaction(SIGUSR1, &action, nullptr), 0);
        ASSERT_EQ(sigqueue(getpid(), SIGUSR1, {.sival_int = 42}), 0);
        EXPECT_EQ(seen.si_value.sival_int, 42);
    });
}

} // namespace
