/*
 * Checks the lookup of exit statuses by number, class and name, and the rule that decides whether
 * a process ended cleanly. The second test puts one accepted status and one accepted signal into a
 * set. It then judges each case as a daemon, as a command and with that set, which is why the set
 * is freed only after the loop.
 */
#include "shared/process/exit-codes.h"

#include <algorithm>
#include <errno.h>
#include <gtest/gtest.h>
#include <signal.h>

namespace {

TEST(ExitCodes, Names) {
    const struct {
        int code;
        const char *name, *owner;
        ExitStatusClass classes;
    } cases[] = {{0, "SUCCESS", "libc", EXIT_CLASS_LIBC},
                 {3, "NOTIMPLEMENTED", "LSB", EXIT_CLASS_LSB},
                 {77, "NOPERM", "BSD", EXIT_CLASS_BSD},
                 {203, "EXEC", "corvane", EXIT_CLASS_MANAGER},
                 {255, "EXCEPTION", "corvane", EXIT_CLASS_MANAGER}};
    for (const auto &[code, name, owner, classes] : cases) {
        EXPECT_STREQ(exit_status_to_string(code, classes), name);
        EXPECT_STREQ(exit_status_to_string(code, EXIT_CLASS_ALL), name);
        // With its own class masked out the code must not be found: 77 is named under BSD and
        // gives null under the other classes.
        EXPECT_EQ(exit_status_to_string(code, EXIT_CLASS_ALL & ~classes), nullptr);
        EXPECT_STREQ(exit_status_class(code), owner);
        EXPECT_EQ(exit_status_from_string(name), code);
    }
    // -1 and 256 lie just outside the 0 to 255 of an exit status; the rest are gaps between named
    // codes.
    for (const int code : {-1, 8, 63, 79, 199, 223, 234, 246, 254, 256}) {
        EXPECT_EQ(exit_status_to_string(code, EXIT_CLASS_ALL), nullptr) << code;
        EXPECT_EQ(exit_status_class(code), nullptr) << code;
    }
    EXPECT_EQ(std::ranges::count_if(exit_status_mappings, [](const auto &mapping) { return mapping.name; }),
              68);
    EXPECT_EQ(exit_status_from_string("42"), 42);
    EXPECT_EQ(exit_status_from_string("300"), -ERANGE);
    EXPECT_EQ(exit_status_from_string("noperm"), -EINVAL);
}

TEST(ExitCodes, CleanEnds) {
    ExitStatusSet set = {};
    EXPECT_TRUE(exit_status_set_is_empty(nullptr));
    EXPECT_TRUE(exit_status_set_is_empty(&set));
    ASSERT_GE(bitmap_set(&set.status, 7), 0);
    ASSERT_GE(bitmap_set(&set.signal, SIGUSR1), 0);
    EXPECT_FALSE(exit_status_set_is_empty(&set));

    // Status 7 and SIGUSR1 are also tried the other way round, as signal 7 and as an exit with
    // SIGUSR1's number, to show that the two bitmaps of the set aren't mixed up.
    const struct {
        int code, status;
        bool daemon, command, with_set, member;
    } cases[] = {
        {CLD_EXITED, 0, true, true, true, false},          {CLD_EXITED, 7, false, false, true, true},
        {CLD_EXITED, SIGUSR1, false, false, false, false}, {CLD_KILLED, SIGPIPE, true, false, false, false},
        {CLD_KILLED, SIGKILL, false, false, false, false}, {CLD_KILLED, SIGUSR1, false, false, true, true},
        {CLD_KILLED, 7, false, false, false, false},       {CLD_DUMPED, SIGUSR1, false, false, false, true},
        {CLD_STOPPED, SIGUSR1, false, false, false, false}};
    for (const auto &[code, status, daemon, command, with_set, member] : cases) {
        EXPECT_EQ(is_clean_exit(code, status, EXIT_CLEAN_AS_DAEMON, nullptr), daemon)
            << code << " " << status;
        EXPECT_EQ(is_clean_exit(code, status, EXIT_CLEAN_AS_COMMAND, nullptr), command)
            << code << " " << status;
        EXPECT_EQ(is_clean_exit(code, status, EXIT_CLEAN_AS_COMMAND, &set), with_set)
            << code << " " << status;
        // Membership alone isn't enough: a core dump by SIGUSR1 is in the set and still isn't
        // clean.
        EXPECT_EQ(exit_status_set_test(&set, code, status), member) << code << " " << status;
    }
    exit_status_set_free(&set);
    EXPECT_TRUE(exit_status_set_is_empty(&set));
}

} // namespace
