// The suites lean on these helpers: each must notice what it is there to notice.
#include "tests/support/failing-allocations.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/log-daemon.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/private-bus.h"
#include "tests/support/pseudo-terminal.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <string.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

TEST(Support, AFailureInAnIsolatedCaseFailsTheTest) {
    EXPECT_NONFATAL_FAILURE(run_in_child([] { _exit(3); }), "the isolated part failed");
    // A shell reports death by a signal as 128 plus its number, here 128 + 9.
    EXPECT_NONFATAL_FAILURE(run_in_child([] { raise(SIGKILL); }), "137");
    // A part that simply returns must not count as a failure.
    run_in_child([] {});
}

TEST(Support, AnIsolatedCaseLeavesTheMachineAlone) {
    run_isolated(
        {.namespaces = CLONE_NEWNS | CLONE_NEWPID | CLONE_NEWUTS, .empty = {"/run"}, .writable = {"/etc"}},
        [] {
            // The first process in a new PID namespace has number 1.
            EXPECT_EQ(getpid(), 1);
            EXPECT_EQ(sethostname("isolated", 8), 0);
            EXPECT_EQ(mkdir("/run/only-here", 0755), 0);
            // The writable directory still shows the machine's own files, while the new entry
            // below must not reach the real one.
            EXPECT_EQ(access("/etc/passwd", R_OK), 0);
            EXPECT_EQ(mkdir("/etc/only-here", 0755), 0);
        });
    char name[65];
    // Linux host names have at most 64 characters, plus the terminating zero.
    EXPECT_EQ(gethostname(name, sizeof name), 0);
    EXPECT_STRNE(name, "isolated");
    EXPECT_NE(access("/run/only-here", F_OK), 0);
    EXPECT_NE(access("/etc/only-here", F_OK), 0);
}

TEST(Support, RefusedCalls) {
    run_in_child([] {
        refuse_calls({{SYS_getrandom, ENOSYS}, {SYS_mkdir, EROFS}});
        char byte;
        EXPECT_EQ(getrandom(&byte, 1, 0), -1);
        EXPECT_EQ(errno, ENOSYS);
        EXPECT_EQ(mkdir("/tmp/never", 0755), -1);
        EXPECT_EQ(errno, EROFS);
        // A call that is not in the list goes on working.
        EXPECT_GT(getppid(), 0);
    });
}

TEST(Support, EveryAllocationFailsOnce) {
    int runs = 0, complete = 0;
    for (FailingAllocation nth; nth.again();) {
        // Without volatile the compiler may drop an allocation whose result is just tested and
        // freed.
        char *volatile first = static_cast<char *>(malloc(1)), *volatile second = strdup("x");
        complete += first && second;
        EXPECT_EQ(nth.failed(), !first || !second);
        free(first);
        free(second);
        runs++;
    }
    // The first run fails in malloc, the second in strdup, and the third completes and ends the
    // loop.
    EXPECT_EQ(runs, 3);
    EXPECT_EQ(complete, 1);
}

TEST(Support, OpenDescriptorsShowALeak) {
    const auto before = open_descriptors();
    // Taking the list must not show up in the list.
    EXPECT_EQ(open_descriptors(), before);
    const int fd = open("/dev/null", O_RDONLY | O_CLOEXEC);
    EXPECT_NE(open_descriptors(), before);
    close(fd);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(Support, PseudoTerminal) {
    PseudoTerminal terminal;
    EXPECT_TRUE(isatty(terminal.terminal()));
    EXPECT_EQ(write(terminal.terminal(), "hello\n", 6), 6);
    // The terminal turns the line feed into carriage return and line feed on output.
    EXPECT_EQ(terminal.output(), "hello\r\n");
    terminal.type("yes\n");
    char answer[8];
    // Reading returns once a line is complete, here 4 bytes with its line feed, although 8 are
    // asked for.
    EXPECT_EQ(read(terminal.terminal(), answer, sizeof answer), 4);
}

TEST(Support, JournalRecordInBothForms) {
    // The length is given because the text contains zero bytes. B uses the binary form: its name,
    // a 64-bit little-endian length of 3, then the value, which may itself contain a line feed.
    // That makes 4 + 2 + 8 + 3 + 1 + 4 = 22 bytes.
    const JournalRecord record(std::string("A=1\nB\n\3\0\0\0\0\0\0\0x\ny\nA=2\n", 22));
    EXPECT_EQ(record["A"], "1");
    EXPECT_EQ(record["B"], "x\ny");
    EXPECT_EQ(record.count("A"), 2u);
}

TEST(Support, PrivateBus) {
    PrivateBus bus;
    if (!bus.runs())
        GTEST_SKIP() << "no broker is installed";
    EXPECT_EQ(access(bus.address().substr(strlen("unix:path=")).c_str(), F_OK), 0);
}

} // namespace
