/*
 * Checks that a list of iovec entries stays right through partial transfers, a full list, failed
 * allocations and a buffer that moves. The tests call the functions on small lists and compare
 * pointers, lengths and error codes. texts() copies a list into strings, so that one comparison
 * covers order, content and length of the entries.
 */
#include "basic/io/io-vectors.h"
#include "tests/support/failing-allocations.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

std::vector<std::string> texts(const iovec_wrapper &vectors) {
    std::vector<std::string> found;
    for (size_t i = 0; i < vectors.count; i++)
        found.emplace_back(static_cast<char *>(vectors.iovec[i].iov_base), vectors.iovec[i].iov_len);
    return found;
}

TEST(IoVectors, GoOnAfterAPartialTransfer) {
    char data[] = "abc12345";
    struct iovec vectors[] = {{data, 3}, {nullptr, 0}, {data + 3, 5}};
    EXPECT_EQ(iovec_total_size(vectors, 3), 8u);
    // Four bytes use up "abc" and the first byte of "12345", so the last entry starts at data + 4
    // with 4 bytes left. False means that something is still to be sent.
    EXPECT_FALSE(iovec_increment(vectors, 3, 4));
    EXPECT_EQ(vectors[0].iov_len + vectors[1].iov_len, 0u);
    EXPECT_EQ(vectors[2].iov_base, data + 4);
    EXPECT_FALSE(iovec_increment(vectors, 3, 0));
    EXPECT_TRUE(iovec_increment(vectors, 3, 4));
    EXPECT_TRUE(iovec_increment(nullptr, 0, 0));
    // Everything is used up by now, so even one byte more is a caller's mistake and ends the
    // process.
    EXPECT_DEATH(iovec_increment(vectors, 3, 1), "Aborting");
}

TEST(IoVectors, HoldWhatTheKernelTakes) {
    const OwnedVectors vectors(iovw_new());
    char byte = 'x';
    for (size_t i = 0; i < IOVW_MAX; i++)
        ASSERT_EQ(iovw_put(vectors.get(), &byte, 1), 0);
    EXPECT_EQ(iovw_put(vectors.get(), nullptr, 0), 0);
    EXPECT_EQ(iovw_put(vectors.get(), &byte, 1), -E2BIG);
    // The copy is handed over even though the call fails; nothing here frees it.
    EXPECT_EQ(iovw_put_string_field_free(vectors.get(), "A=", strdup("b")), -E2BIG);
    EXPECT_EQ(iovw_size(vectors.get()), IOVW_MAX);
}

TEST(IoVectors, AFailedAppendChangesNothing) {
    for (FailingAllocation nth; nth.again();) {
        iovec_wrapper source = {}, target = {};
        // The chain stops at the first failed allocation. The result is then set to -ENOMEM below,
        // as if the append had failed.
        const bool ready = iovw_put_string_field(&source, "A=", "1") == 0 &&
                           iovw_put_string_field(&source, "B=", "2") == 0 &&
                           iovw_put_string_field(&target, "C=", "3") == 0 &&
                           iovw_put_string_field(&source, "sent", "") == 0;
        if (ready)
            source.iovec[2].iov_len = 0; // as a transfer leaves it
        const int r = ready ? iovw_append(&target, &source) : -ENOMEM;
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        if (ready) {
            // The used-up entry isn't copied, and a failed append leaves no half of the source
            // behind.
            EXPECT_EQ(texts(target), r < 0 ? std::vector<std::string>({"C=3"})
                                           : std::vector<std::string>({"C=3", "A=1", "B=2"}));
        }
        iovw_free_contents(&source, true);
        iovw_free_contents(&target, true);
    }
}

TEST(IoVectors, FollowABufferThatMoved) {
    char old_place[] = "onetwo", new_place[] = "ONETWO";
    iovec_wrapper vectors = {};
    ASSERT_EQ(iovw_put(&vectors, old_place, 3), 0);
    ASSERT_EQ(iovw_put(&vectors, old_place + 3, 3), 0);
    iovw_rebase(&vectors, old_place, new_place);
    EXPECT_EQ(texts(vectors), std::vector<std::string>({"ONE", "TWO"}));
    // These entries point into arrays on the stack, which must not be freed.
    iovw_free_contents(&vectors, false);
    EXPECT_EQ(vectors.iovec, nullptr);
}

TEST(IoVectors, StringFields) {
    struct iovec vectors[1];
    size_t count = 0;
    char *field = set_iovec_string_field_free(vectors, &count, "MESSAGE=", strdup("hello"));
    EXPECT_STREQ(field, "MESSAGE=hello");
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(vectors[0].iov_len, strlen("MESSAGE=hello"));
    iovec_done(vectors);
    EXPECT_EQ(vectors[0].iov_base, nullptr);
}

} // namespace
