#include "basic/text/binary-text.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/sha256-digest.h"
#include "shared/crypto/digests-and-ciphers.h"

#include <errno.h>
#include <gtest/gtest.h>

namespace {

std::string hex(const void *bytes, size_t size) {
    const OwnedString text(hexmem(bytes, size));
    return text.get();
}
std::string taken(void *bytes, size_t size) {
    const std::string text = hex(bytes, size);
    free(bytes);
    return text;
}
struct iovec piece(const char *text) {
    return {const_cast<char *>(text), strlen(text)};
}

TEST(DigestsAndCiphers, DigestOfPieces) {
    const struct iovec whole[] = {piece("abc")}, split[] = {piece("a"), piece(""), piece("bc")};
    const std::string expected = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
    void *digest;
    size_t size;
    ASSERT_EQ(openssl_digest_many("sha256", whole, 1, &digest, &size), 0);
    EXPECT_EQ(taken(digest, size), expected);
    ASSERT_EQ(openssl_digest_many("sha256", split, 3, &digest, nullptr), 0);
    EXPECT_EQ(taken(digest, 32), expected);

    char *text;
    ASSERT_EQ(string_hashsum(nullptr, 0, "sha256", &text), 0);
    EXPECT_STREQ(text, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    free(text);

    const struct iovec question[] = {piece("what do ya want "), piece("for nothing?")};
    ASSERT_EQ(openssl_hmac_many("sha256", "Jefe", 4, question, 2, &digest, &size), 0);
    EXPECT_EQ(taken(digest, size), "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");

    EXPECT_EQ(openssl_digest_size("sha384", &size), 0);
    EXPECT_EQ(size, 48u);
    EXPECT_EQ(openssl_digest_size("sha257", &size), -EOPNOTSUPP);
    EXPECT_EQ(openssl_digest_many("sha257", whole, 1, &digest, &size), -EOPNOTSUPP);
    EXPECT_EQ(openssl_hmac_many("sha257", "", 0, whole, 1, &digest, &size), -EOPNOTSUPP);
}

TEST(DigestsAndCiphers, Encryption) {
    const unsigned char key[] = {0x2b, 0x7e, 0x15, 0x16, 0x28, 0xae, 0xd2, 0xa6, 0xab,
                                 0xf7, 0x15, 0x88, 0x09, 0xcf, 0x4f, 0x3c, 0xff};
    unsigned char text[] = {0x6b, 0xc1, 0xbe, 0xe2, 0x2e, 0x40, 0x9f, 0x96,
                            0xe9, 0x3d, 0x7e, 0x11, 0x73, 0x93, 0x17, 0x2a};
    unsigned char iv[16], zeros[16] = {};
    for (int i = 0; i < 16; i++)
        iv[i] = static_cast<unsigned char>(i);
    const struct iovec pieces[] = {{text, 3}, {text + 3, 13}};
    const auto encrypt = [&](const char *mode, const void *with_iv, size_t iv_size,
                             size_t key_size = sizeof key) {
        void *output;
        size_t size;
        const int r =
            openssl_cipher_many("aes", 128, mode, key, key_size, with_iv, iv_size, pieces, 2, &output, &size);
        return r < 0 ? std::to_string(r) : taken(output, size);
    };
    EXPECT_EQ(encrypt("cfb", iv, 16), "3b3fd92eb72dad20333449f8e83cfb4a");
    EXPECT_EQ(encrypt("cbc", iv, 16).substr(0, 32), "7649abac8119b246cee98e9b12e9197d");
    EXPECT_EQ(encrypt("cbc", iv, 16).size(), 64u); // a whole block of padding
    EXPECT_EQ(encrypt("ctr", nullptr, 0), encrypt("ctr", zeros, 16));
    EXPECT_EQ(encrypt("cfb", iv, 16, 15), std::to_string(-EINVAL));
    EXPECT_EQ(encrypt("cfb", iv, 15), std::to_string(-EINVAL));
    EXPECT_EQ(encrypt("odd", iv, 16), std::to_string(-EOPNOTSUPP));
}

// The derivations as their standards write them, for one block.
TEST(DigestsAndCiphers, DerivedKeys) {
    uint8_t expected[32];
    void *key;
    ASSERT_EQ(kdf_ss_derive("sha256", "secret", 6, nullptr, 0, "info", 4, 32, &key), 0);
    sha256_direct("\0\0\0\1secretinfo", 14, expected);
    EXPECT_EQ(taken(key, 32), hex(expected, 32));

    for (const char *mode : {"COUNTER", "counter"}) {
        ASSERT_EQ(
            kdf_kb_hmac_derive(mode, "sha256", "secret", 6, "label", 5, "context", 7, nullptr, 0, 32, &key),
            0);
        hmac_sha256("secret", 6, "\0\0\0\1label\0context\0\0\1\0", 21, expected);
        EXPECT_EQ(taken(key, 32), hex(expected, 32));
    }
    EXPECT_EQ(kdf_ss_derive("sha257", "secret", 6, nullptr, 0, nullptr, 0, 32, &key), -EIO);
}

} // namespace
