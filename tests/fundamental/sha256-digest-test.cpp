/*
 * Checks SHA-256 and HMAC-SHA-256 against known digests, compared as hexadecimal text so that a
 * failure is readable. The digest made in one call then serves as the reference for the same bytes
 * fed in pieces, which exercises the buffering between calls.
 */
#include "fundamental/sha256-digest.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>

namespace {

std::string hex(const uint8_t digest[SHA256_DIGEST_SIZE]) {
    std::string text;
    for (size_t i = 0; i < SHA256_DIGEST_SIZE; i++) {
        // Two digits and the terminating zero.
        char pair[3];
        snprintf(pair, sizeof pair, "%02x", digest[i]);
        text += pair;
    }
    return text;
}

TEST(Sha256, PublishedDigests) {
    const std::pair<std::string, const char *> cases[] = {
        {"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
        {"abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq", // its padding needs a second block
         "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
        {std::string(1000000, 'a'), "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
    };
    for (const auto &[message, digest] : cases) {
        uint8_t result[32];
        EXPECT_EQ(hex(sha256_direct(message.data(), message.size(), result)), digest)
            << message.substr(0, 10);
    }
}

TEST(Sha256, TheInputMayComeInPieces) {
    std::string message(1000, 0);
    // The bytes go up by 7 modulo 256. As 7 is odd, 256 bytes pass before the pattern repeats, so
    // a block swapped with its neighbour changes the digest.
    std::generate(message.begin(), message.end(), [n = 0]() mutable { return n += 7; });
    // Lengths below 200 are all tried, then 200, 297 and so on up to 976.
    for (size_t size = 0; size < message.size(); size += size < 200 ? 1 : 97) {
        uint8_t whole[32];
        sha256_direct(message.data(), size, whole);
        // The pieces lie around the block size of 64. A tail of 55 bytes is the longest whose
        // padding fits its own block: 55 + 1 + 8 = 64.
        for (const size_t piece : {1, 7, 55, 63, 64, 65, 128, 200}) {
            sha256_ctx context;
            sha256_init_ctx(&context);
            // With size 0 the loop feeds nothing, and finishing must still give the digest of
            // empty input.
            for (size_t at = 0; at < size; at += piece)
                sha256_process_bytes(message.data() + at, std::min(piece, size - at), &context);
            uint8_t result[32];
            ASSERT_EQ(hex(sha256_finish_ctx(&context, result)), hex(whole))
                << size << " in pieces of " << piece;
        }
    }
}

TEST(HmacSha256, PublishedDigests) {
    const auto repeated = [](uint8_t byte, size_t n) { return std::string(n, static_cast<char>(byte)); };
    // The keys lie on both sides of the 64-byte block. Shorter ones are filled up with zeros, 64
    // bytes are used as they are, and 131 bytes are hashed first.
    const struct {
        std::string key, data;
        const char *digest;
    } cases[] = {
        {repeated(0x0b, 20), "Hi There", "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7"},
        {"Jefe", "what do ya want for nothing?",
         "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
        {repeated(0xaa, 20), repeated(0xdd, 50),
         "773ea91e36800e46854db8ebd09181a72959098b3ef8c122d9635514ced565fe"},
        {repeated(0xaa, 131), "Test Using Larger Than Block-Size Key - Hash Key First",
         "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54"},
        {repeated('k', 64), "a key of one block is used as it is",
         "1a98520a1ca2e5a9b7367b17204e9fc44578cc4333bd64945a355217c2e05040"},
    };
    for (const auto &[key, data, digest] : cases) {
        uint8_t result[32];
        hmac_sha256(key.data(), key.size(), data.data(), data.size(), result);
        EXPECT_EQ(hex(result), digest) << data;
    }
}

TEST(HmacSha256, AnEmptyKeyIsAMistake) {
    uint8_t result[32];
    // The pattern is matched against what the dying process prints, so it has to follow the text
    // of the assertion.
    EXPECT_DEATH(hmac_sha256("", 0, "", 0, result), "key_size > 0");
}

} // namespace
