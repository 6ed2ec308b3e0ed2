/*
 * Checks the functions that turn container keys into hashes and orderings. The SipHash test
 * establishes that siphash24 matches a table and that feeding a state in pieces changes nothing.
 * The key tests build on that: they start a state with a fixed secret, let a key function feed it,
 * and compare the finished numbers. Since a container needs equal keys to hash alike, the path
 * test ties path_hash_func to path_equal over many spellings. Comparison functions and MurmurHash2
 * are checked against fixed values.
 */
#include "basic/collections/key-hashing.h"

#include "basic/text/paths.h"

#include <gtest/gtest.h>
#include <string>
#include <sys/sysmacros.h>

namespace {

// The published results for the key 0, 1, … 15 and the inputs "", 0, 0 1, 0 1 2, …
constexpr uint64_t published[64] = {
    0x726fdb47dd0e0e31, 0x74f839c593dc67fd, 0x0d6c8009d9a94f5a, 0x85676696d7fb7e2d, 0xcf2794e0277187b7,
    0x18765564cd99a68d, 0xcbc9466e58fee3ce, 0xab0200f58b01d137, 0x93f5f5799a932462, 0x9e0082df0ba9e4b0,
    0x7a5dbbc594ddb9f3, 0xf4b32f46226bada7, 0x751e8fbc860ee5fb, 0x14ea5627c0843d90, 0xf723ca908e7af2ee,
    0xa129ca6149be45e5, 0x3f2acc7f57c29bdb, 0x699ae9f52cbe4794, 0x4bc1b3f0968dd39c, 0xbb6dc91da77961bd,
    0xbed65cf21aa2ee98, 0xd0f2cbb02e3b67c7, 0x93536795e3a33e88, 0xa80c038ccd5ccec8, 0xb8ad50c6f649af94,
    0xbce192de8a85b8ea, 0x17d835b85bbb15f3, 0x2f2e6163076bcfad, 0xde4daaaca71dc9a5, 0xa6a2506687956571,
    0xad87a3535c49ef28, 0x32d892fad841c342, 0x7127512f72f27cce, 0xa7f32346f95978e3, 0x12e0b01abb051238,
    0x15e034d40fa197ae, 0x314dffbe0815a3b4, 0x027990f029623981, 0xcadcd4e59ef40c4d, 0x9abfd8766a33735c,
    0x0e3ea96b5304a7d0, 0xad0c42d6fc585992, 0x187306c89bc215a9, 0xd4a60abcf3792b95, 0xf935451de4f21df2,
    0xa9538f0419755787, 0xdb9acddff56ca510, 0xd06c98cd5c0975eb, 0xe612a3cb9ecba951, 0xc766e62cfcadaf96,
    0xee64435a9752fe72, 0xa192d576b245165a, 0x0a8787bf8ecb74b2, 0x81b3e73d20b49b6f, 0x7fa8220ba3b2ecea,
    0x245731c13ca42499, 0xb78dbfaf3a8d83bd, 0xea1ad565322a1a0b, 0x60e61c23a3795013, 0x6606d7e446282b93,
    0x6ca4ecb15c5f91e1, 0x9f626da15c9625f3, 0xe51b38608ef25f57, 0x958a324ceb064572};

// Hashes the first size bytes of 0, 1, 2, … for sizes 0 to 63, once in a single call and then in
// pieces of each length up to the whole. With size 10 and step 4 the pieces are 4, 4 and 2 bytes,
// so partial words have to be carried over from one call to the next. Size 0 has no pieces, and
// there the state sees just the empty call.
TEST(SipHash, GivesThePublishedResultsHoweverTheInputIsSplit) {
    uint8_t bytes[64], key[16];
    for (uint8_t i = 0; i < 64; i++)
        bytes[i] = i;
    // The table's key is the bytes 0 to 15, which are also the first 16 bytes of the input.
    memcpy(key, bytes, sizeof key);

    for (size_t size = 0; size < 64; size++) {
        EXPECT_EQ(siphash24(bytes, size, key), published[size]) << size;
        for (size_t step = 1; step <= size; step++) {
            SiphashState state;
            siphash24_init(&state, key);
            for (size_t at = 0; at < size; at += step)
                siphash24_compress(bytes + at, std::min(step, size - at), &state);
            // An empty piece must leave the state as it is, even while an incomplete word is
            // waiting in it.
            siphash24_compress(bytes, 0, &state);
            EXPECT_EQ(siphash24_finalize(&state), published[size]) << size << " in steps of " << step;
        }
    }
}

// Runs one key function on a fresh state. The secret is the same in each call, so two results
// differ only if the functions fed different bytes.
template <typename Key> uint64_t hash(void (*function)(const Key *, SiphashState *), const Key *key) {
    constexpr uint8_t secret[16] = {1, 2, 3};
    SiphashState state;
    siphash24_init(&state, secret);
    function(key, &state);
    return siphash24_finalize(&state);
}

TEST(KeyHashing, TextsEndWithTheirNul) {
    // Feeds both texts into one state. Without the NUL after each, both pairs below would feed the
    // same "abc"; with it they are "ab", NUL, "c", NUL and "a", NUL, "bc", NUL.
    const auto two_texts = [](const char *a, const char *b) {
        constexpr uint8_t secret[16] = {};
        SiphashState state;
        siphash24_init(&state, secret);
        string_hash_func(a, &state);
        string_hash_func(b, &state);
        return siphash24_finalize(&state);
    };
    EXPECT_NE(two_texts("ab", "c"), two_texts("a", "bc"));
    // An empty text must still feed something, so it is compared with a function that feeds
    // nothing. The plus sign turns the lambda into a function pointer, from which the template can
    // deduce Key.
    EXPECT_NE(hash(string_hash_func, ""), hash(
                                              +[](const char *, SiphashState *) {}, ""));
}

TEST(KeyHashing, EqualPathsHashAlike) {
    const std::string long_name(300, 'x');
    // Each row spells one path in four ways, and no two rows mean the same path. Repeated slashes,
    // "." and a trailing slash don't count, while ".." and a leading slash do.
    const std::string groups[][4] = {
        {"/a/b", "/a//b/", "/a/./b", "//a/b/."},
        {"a/b", "a//b/", "./a/b", "a/./b"},
        {"/a/../b", "//a/..//b", "/a/./../b", "/a/../b/"},
        {"/", "//", "/.", "/./"},
        {"a/" + long_name, "a//" + long_name, "a/./" + long_name, "./a/" + long_name},
    };
    for (const auto &group : groups)
        for (const auto &path : group)
            for (const auto &other_group : groups)
                for (const auto &other : other_group) {
                    const bool equal = path_equal(path.c_str(), other.c_str());
                    // The rows are compared by address, which works because both loops bind them
                    // by reference. Each pair comes up in both orders, so path_equal has to be
                    // symmetric too.
                    EXPECT_EQ(equal, &group == &other_group) << path << " " << other;
                    EXPECT_EQ(hash(path_hash_func, path.c_str()) == hash(path_hash_func, other.c_str()),
                              equal)
                        << path << " " << other;
                }
}

TEST(KeyHashing, Order) {
    // Read as signed numbers, the high address would be -1 and come before 1, so these values
    // require an unsigned comparison.
    const auto low = reinterpret_cast<void *>(1), high = reinterpret_cast<void *>(UINTPTR_MAX);
    EXPECT_EQ(trivial_compare_func(low, high), -1);
    EXPECT_EQ(trivial_compare_func(high, low), 1);
    EXPECT_EQ(trivial_compare_func(low, low), 0);

    // The first device has the larger minor but the smaller major, and the major has to decide.
    const uint64_t small = 1, large = UINT64_MAX, first = makedev(1, 200), second = makedev(2, 0);
    EXPECT_EQ(uint64_compare_func(&small, &large), -1);
    EXPECT_EQ(devt_compare_func(&first, &second), -1);
    EXPECT_EQ(devt_compare_func(&second, &first), 1);
    EXPECT_EQ(devt_compare_func(&first, &first), 0);
}

// The hash takes four bytes at a time and treats the rest separately. These lengths leave rests of
// 0, 1, 2 and 3 bytes, and 11 bytes combine two full blocks with a rest of 3.
TEST(MurmurHash2, AllTailLengths) {
    EXPECT_EQ(MurmurHash2("", 0, 0), 0u);
    EXPECT_EQ(MurmurHash2("a", 1, 0), 0x92685f5eu);
    EXPECT_EQ(MurmurHash2("ab", 2, 0), 0x1aa14063u);
    EXPECT_EQ(MurmurHash2("abc", 3, 0), 0x13577c9bu);
    EXPECT_EQ(MurmurHash2("abcd", 4, 1), 0xc93f7a16u);
    EXPECT_EQ(MurmurHash2("hello world", 11, 1), 0x83ea5deeu);
}

} // namespace
