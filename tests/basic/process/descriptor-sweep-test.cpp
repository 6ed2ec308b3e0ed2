/*
 * Checks the functions that close all descriptors but the listed ones. check_all_lists() feeds a
 * table of lists to left_after(), which fills the numbers, sweeps and looks at what is still open.
 * The tests repeat this with close_range() refused, with a low limit and without /proc. All of it
 * runs in child processes, because open descriptors, limits and refused calls belong to the whole
 * process.
 */
#include "basic/process/descriptor-sweep.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <limits.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

using Numbers = std::vector<int>;

constexpr int LAST = 90;

// Opens 0 to LAST, sweeps, and tells what is left.
Numbers left_after(int (*sweep)(const int *, size_t), const Numbers &except, int *result) {
    // 0 to 2 are taken to be open already. dup2() replaces whatever had one of the other numbers.
    for (int fd = 3; fd <= LAST; fd++)
        dup2(STDERR_FILENO, fd);
    *result = sweep(except.data(), except.size());
    Numbers left;
    // Looks ten numbers past LAST, so that a descriptor left behind by the sweep itself would show
    // up too.
    for (int fd = 0; fd <= LAST + 10; fd++)
        if (fcntl(fd, F_GETFD) >= 0)
            left.push_back(fd);
    return left;
}

void check_all_lists(int (*sweep)(const int *, size_t)) {
    // The 44 even numbers from 4 to 90, each followed by an invalid -1, make 88 entries.
    Numbers every_second; // more than fit on the stack
    for (int fd = 4; fd <= LAST; fd += 2)
        every_second.insert(every_second.end(), {fd, -1});
    const struct {
        Numbers except, left;
    } cases[] = {
        {{}, {0, 1, 2}},
        {{-1}, {0, 1, 2}},
        {{1}, {0, 1, 2}},
        {{3}, {0, 1, 2, 3}},
        {{7}, {0, 1, 2, 7}},
        {{INT_MAX}, {0, 1, 2}},
        {{7, 5}, {0, 1, 2, 5, 7}},
        {{9, 3, 9, -EBADF, 4, 0}, {0, 1, 2, 3, 4, 9}},
        {{INT_MAX, 5, INT_MAX}, {0, 1, 2, 5}},
        {every_second, {}},
    };
    for (const auto &[except, left] : cases) {
        int r;
        const Numbers found = left_after(sweep, except, &r);
        EXPECT_EQ(r, 0);
        // No real result is empty, since 0 to 2 stay open, so an empty list marks the long case.
        // There 88 / 2 = 44 kept numbers and the first three make 47.
        if (left.empty()) {
            EXPECT_EQ(found.size(), 3 + except.size() / 2);
        } else {
            EXPECT_EQ(found, left) << testing::PrintToString(except);
        }
    }
}

TEST(ClosingAllDescriptors, KeepsTheListedOnes) {
    run_in_child([] { check_all_lists(close_all_fds); });
    run_in_child([] { check_all_lists(close_all_fds_without_malloc); });
}

TEST(ClosingAllDescriptors, OnKernelsWithoutCloseRange) {
    for (const int error : {ENOSYS, EPERM})
        run_in_child([=] {
            refuse_calls({{SYS_close_range, error}});
            check_all_lists(close_all_fds);
            // The limit is one above the highest number allowed, so 91 still lets dup2() make
            // descriptor 90.
            const struct rlimit few = {LAST + 1, LAST + 1};
            ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
            check_all_lists(close_all_fds_without_malloc);
        });
}

TEST(ClosingAllDescriptors, WithoutProcOnlyUpToASaneLimit) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc"}}, [] {
        refuse_calls({{SYS_close_range, ENOSYS}});
        const struct rlimit few = {LAST + 1, LAST + 1};
        // Has to come before the limit is lowered, as afterwards there are few enough numbers to
        // try and the refusal would not be seen.
        if (get_max_fd() > 1024 * 1024) {
            EXPECT_EQ(close_all_fds(nullptr, 0), -EPERM);
        }
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
        check_all_lists(close_all_fds);
    });
}

TEST(DescriptorLimits, ReadFromTheSystem) {
    run_in_child([] {
        EXPECT_GE(read_nr_open(), 1024);
        const struct rlimit few = {512, 512};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
        // Not 511: descriptors opened before a limit was lowered stay open above it, so a small
        // limit doesn't tell the highest number in use.
        EXPECT_EQ(get_max_fd(), 1023);
    });
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc"}},
                 [] { EXPECT_EQ(read_nr_open(), 1024 * 1024); });
}

} // namespace
