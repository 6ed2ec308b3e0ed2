/*
 * Checks a set of file descriptors, above all who has to close what. Most tests list the open
 * descriptors before and after, so that both a leak and a close too many show up. Sets that merely
 * borrow descriptors are freed with the shallow function, which leaves the members open, while an
 * OwnedFDSet closes what is still in it. Tests that close foreign descriptors or change the
 * environment do so in a child process.
 */
#include "shared/collections/descriptor-set.h"

#include "basic/io/descriptor.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <limits.h>
#include <unistd.h>
#include <vector>

namespace {

using testing::Contains;
using testing::IsEmpty;
using testing::Not;
using testing::UnorderedElementsAre;

// Close-on-exec is set unless the caller passes 0, which the test of the filters needs.
int some_descriptor(int flags = O_CLOEXEC) { return open("/dev/null", O_RDWR | flags); }
// Asking for the flags of a closed descriptor fails, and has no side effect on an open one.
bool is_open(int fd) { return fcntl(fd, F_GETFD) >= 0; }

std::vector<int> members(const OwnedFDSet &set) {
    std::vector<int> all;
    for (const int fd : each_descriptor(set.get()))
        all.push_back(fd);
    return all;
}

TEST(DescriptorSet, OwnsWhatIsInIt) {
    const auto before = open_descriptors();
    OwnedFDSet set(fdset_new());
    const int a = some_descriptor(), b = some_descriptor();
    EXPECT_EQ(fdset_put(set.get(), a), 1);
    // A member added again gives 0 instead of 1, with either function.
    EXPECT_EQ(fdset_put(set.get(), a), 0);
    EXPECT_EQ(fdset_consume(set.get(), a), 0);
    EXPECT_EQ(fdset_consume(set.get(), b), 1);
    EXPECT_THAT(members(set), UnorderedElementsAre(a, b));

    // Removal hands the descriptor back without closing it, so from here on the test has to close
    // b itself.
    EXPECT_EQ(fdset_remove(set.get(), b), b);
    EXPECT_EQ(fdset_remove(set.get(), b), -ENOENT);
    EXPECT_TRUE(is_open(b));
    // Only the duplicate belongs to the set. It gets a number above those of the standard streams.
    const int copy = fdset_put_dup(set.get(), b);
    EXPECT_GT(copy, 2);
    EXPECT_NE(copy, b);
    EXPECT_TRUE(fdset_contains(set.get(), copy));
    close(b);

    // The largest number is refused when added, but is simply absent for the other calls.
    EXPECT_EQ(fdset_put(set.get(), INT_MAX), -EINVAL);
    EXPECT_FALSE(fdset_contains(set.get(), INT_MAX));
    EXPECT_EQ(fdset_remove(set.get(), INT_MAX), -ENOENT);
    set.reset();
    EXPECT_EQ(open_descriptors(), before);
}

TEST(DescriptorSet, StandardInputCanBeAMember) {
    OwnedFDSet set(fdset_new());
    EXPECT_EQ(fdset_put(set.get(), 0), 1);
    EXPECT_THAT(members(set), testing::ElementsAre(0));
    // 0 is a real member here, so callers have to test for negative results to find the end.
    // Stealing it also keeps standard input from being closed with the set.
    EXPECT_EQ(fdset_steal_first(set.get()), 0);
    EXPECT_EQ(fdset_steal_first(set.get()), -ENOENT);
    int *none;
    // An empty set succeeds with a null array, so there is nothing to free.
    EXPECT_EQ(fdset_to_array(set.get(), &none), 0);
    EXPECT_EQ(none, nullptr);
}

TEST(DescriptorSet, FilledWithWhatIsOpen) {
    // The two differ only in close-on-exec, which is what the filter looks at: 0 picks those
    // without it, 1 those with it, and -1 takes both.
    const int kept = some_descriptor(0), closing = some_descriptor();
    const auto before = open_descriptors();
    const auto filled = [](int filter) {
        FDSet *set;
        EXPECT_EQ(fdset_new_fill(filter, &set), 0);
        // The set lists descriptors that others in this process use, so freeing it must not close
        // them.
        OnExit free_set([&] { fdset_shallow_freep(&set); });
        std::vector<int> all;
        for (const int fd : each_descriptor(set))
            all.push_back(fd);
        return all;
    };
    EXPECT_THAT(filled(0), testing::AllOf(Contains(kept), Not(Contains(closing))));
    EXPECT_THAT(filled(1), testing::AllOf(Contains(closing), Not(Contains(kept))));
    std::vector<int> expected;
    for (const auto &[fd, path] : before)
        if (fd > 2)
            expected.push_back(fd);
    EXPECT_THAT(filled(-1), testing::UnorderedElementsAreArray(expected));
    EXPECT_EQ(open_descriptors(), before);
    close(kept), close(closing);
}

TEST(DescriptorSet, AFailureLeavesEverythingOpen) {
    int fds[20];
    // Enough members to make the set allocate again while it is being filled.
    std::generate(std::begin(fds), std::end(fds), [] { return some_descriptor(); });
    const auto before = open_descriptors();
    for (FailingAllocation nth; nth.again();) {
        FDSet *set = nullptr;
        int r = fdset_new_array(&set, fds, 20);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        fdset_shallow_freep(&set);
        // Runs only in rounds where the array version got through, so the failures move on from
        // the first call to this one. Afterwards r belongs to the call that ran last.
        if (r >= 0)
            r = fdset_new_fill(1, &set);
        EXPECT_EQ(r < 0, nth.failed());
        fdset_shallow_freep(&set);
    }
    EXPECT_EQ(open_descriptors(), before);

    // A member that can't be added is closed only by the call that takes it over.
    for (FailingAllocation nth; nth.again();) {
        OwnedFDSet set(fdset_new());
        if (!set)
            continue;
        int i = 0, r = 1;
        for (; i < 19 && r > 0; i++)
            r = fdset_put(set.get(), fds[i]);
        if (r < 0) {
            // i was raised after the failed call too: if the very first one fails, i is 1 and the
            // descriptor is fds[0].
            EXPECT_TRUE(is_open(fds[i - 1]));
            // The failure before was a single one, so the set can still be used, and it owns this
            // new descriptor from now on.
            r = fdset_consume(set.get(), some_descriptor());
            EXPECT_EQ(r, 1);
        }
        // Takes out whatever was added, since the set would close it at the end of the round and
        // the next round needs it. For those that were never added the call just fails.
        for (const int fd : fds)
            fdset_remove(set.get(), fd);
    }
    EXPECT_EQ(open_descriptors(), before);
    close_many(fds, 20);
}

TEST(DescriptorSet, ClosesTheOthers) {
    // Closing all others would otherwise hit descriptors of the test program itself.
    run_in_child([] {
        OwnedFDSet set(fdset_new());
        const int kept = some_descriptor(), other = some_descriptor();
        EXPECT_EQ(fdset_put(set.get(), kept), 1);
        EXPECT_EQ(fdset_put(set.get(), fileno(stderr)), 1);
        EXPECT_EQ(fdset_cloexec(set.get(), false), 0);
        // Zero means that close-on-exec, the only such flag, has been cleared.
        EXPECT_EQ(fcntl(kept, F_GETFD), 0);
        for (int fd = 0; fd < 20; fd++) // what reports the results stays
            if (fd != other && is_open(fd))
                fdset_put(set.get(), fd);
        EXPECT_GE(fdset_close_others(set.get()), 0);
        EXPECT_FALSE(is_open(other));
        EXPECT_TRUE(is_open(kept));
        // Empties the set, because its destructor would close standard error and the rest while
        // the child still needs them.
        while (fdset_steal_first(set.get()) >= 0)
            ;
    });
}

TEST(DescriptorSet, TakesWhatTheServiceManagerPassed) {
    run_in_child([] {
        // Passed descriptors are numbered from 3 upwards, so the two stand at 3 and 4.
        ASSERT_EQ(dup2(some_descriptor(), 3), 3);
        ASSERT_EQ(dup2(3, 4), 4);
        // The variables count only for the process named here, hence the child's own number.
        setenv("LISTEN_PID", std::to_string(getpid()).c_str(), true);
        setenv("LISTEN_FDS", "2", true);
        FDSet *set;
        for (const unsigned expected : {2u, 0u}) { // the first call forgets the variables
            ASSERT_EQ(fdset_new_listen_fds(&set, true), 0);
            EXPECT_EQ(fdset_size(set), expected);
            EXPECT_EQ(fdset_contains(set, 4), expected > 0);
            // 3 and 4 stay open, so the empty set in the second round comes from the missing
            // variables and not from closed descriptors.
            fdset_shallow_freep(&set);
        }
    });
}

} // namespace
