/*
 * Checks the random number functions while their sources are taken away one by one. random_bytes()
 * returns no error and must fill the buffer whatever happens, whereas crypto_random_bytes()
 * reports a failure when no proper source is left. System calls are refused in child processes
 * only, so each test starts with all sources.
 */
#include "basic/random/random-source.h"

#include "basic/io/descriptor.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"

#include <algorithm>
#include <errno.h>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

// Fills buffers of many sizes; none comes twice, no byte beyond the end changes.
void expect_random_bytes() {
    std::set<std::vector<uint8_t>> seen;
    for (size_t size = 8; size < 200; size++) {
        // The extra byte at the end is a guard that shows a write past the requested size.
        std::vector<uint8_t> bytes(size + 1, 0x5a);
        random_bytes(bytes.data(), size);
        EXPECT_EQ(bytes.back(), 0x5a);
        bytes.resize(8);
        EXPECT_TRUE(seen.insert(bytes).second);
        // Each half of a long output differs from the other, too.
        if (size >= 64) {
            random_bytes(bytes.data(), 8);
            EXPECT_TRUE(seen.insert(bytes).second);
        }
    }
}

TEST(RandomBytes, EveryKernelWillDo) {
    expect_random_bytes();
    random_bytes(nullptr, 0);
    // Each of these errors from getrandom() must lead on to another source, not to a missing
    // result.
    for (const int error : {ENOSYS, EINVAL, EAGAIN})
        run_in_child([error] {
            refuse_calls({{SYS_getrandom, error}});
            expect_random_bytes();
        });
}

TEST(RandomBytes, NoSourceAtAll) {
    // Neither the system call nor the devices are left here, so only the last resort can fill the
    // buffers.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/dev"}}, [] {
        refuse_calls({{SYS_getrandom, ENOSYS}});
        expect_random_bytes();
        // Secrets never come from the last resort.
        uint8_t secret[16];
        EXPECT_EQ(crypto_random_bytes(secret, sizeof secret), -ENOENT);
    });
}

TEST(CryptoRandomBytes, FailsRatherThanGuess) {
    uint8_t a[32] = {}, b[32] = {};
    EXPECT_EQ(crypto_random_bytes(a, sizeof a), 0);
    EXPECT_EQ(crypto_random_bytes(a, 0), 0);
    EXPECT_FALSE(std::equal(a, a + 32, b));
    run_in_child([&] {
        refuse_calls({{SYS_getrandom, ENOSYS}});
        EXPECT_EQ(crypto_random_bytes(b, sizeof b), 0);
        EXPECT_FALSE(std::equal(a, a + 32, b));
    });
    // Unlike ENOSYS above, this error does not mean that the call is missing, so it is passed on
    // without trying another source.
    run_in_child([&] {
        refuse_calls({{SYS_getrandom, EFAULT}});
        EXPECT_EQ(crypto_random_bytes(b, sizeof b), -EFAULT);
    });
}

TEST(RandomRange, EveryValueComesAndNoneBeyond) {
    EXPECT_EQ(random_u64_range(1), 0u);
    EXPECT_NE(random_u64(), random_u64());
    // 3000 draws give about 1000 for each value, with a standard deviation of about 26, so a count
    // of 800 or less points to a skewed range.
    unsigned counts[3] = {};
    for (int i = 0; i < 3000; i++) {
        const uint64_t value = random_u64_range(3);
        ASSERT_LT(value, 3u);
        counts[value]++;
    }
    for (const unsigned count : counts)
        EXPECT_GT(count, 800u); // more than seven standard deviations away
    // Half of all draws lie beyond the last whole multiple and are repeated.
    for (int i = 0; i < 100; i++)
        ASSERT_LE(random_u64_range((uint64_t(1) << 63) + 1), uint64_t(1) << 63);
}

TEST(RandomPool, SizeAndSeeds) {
    EXPECT_GE(random_pool_size(), 32u);
    EXPECT_LE(random_pool_size(), 10u * 1024 * 1024);

    OwnedFdPair ends;
    // Non-blocking, so that reading the empty pipe fails at once and does not hang.
    ASSERT_EQ(pipe2(ends.fds, O_CLOEXEC | O_NONBLOCK), 0);
    char read_back[8] = {};
    EXPECT_EQ(random_write_entropy(ends[1], nullptr, 0, true), 0);
    // 256 MiB are 2^31 bits, one more than an int can hold. The size must be refused before the
    // data is touched, as the text here is far shorter.
    EXPECT_EQ(random_write_entropy(ends[1], "seed", 256 * 1024 * 1024, true), -EOVERFLOW);
    // Crediting entropy takes a request that a pipe does not know. The read after it shows that
    // nothing was written either.
    EXPECT_EQ(random_write_entropy(ends[1], "seed", 4, true), -ENOTTY);
    EXPECT_EQ(read(ends[0], read_back, sizeof read_back), -1);
    EXPECT_EQ(random_write_entropy(ends[1], "seed", 4, false), 1);
    EXPECT_EQ(read(ends[0], read_back, sizeof read_back), 4);
    EXPECT_STREQ(read_back, "seed");
    // Without a descriptor the function finds its target itself.
    EXPECT_EQ(random_write_entropy(-1, "seed", 4, false), 1);
}

} // namespace
