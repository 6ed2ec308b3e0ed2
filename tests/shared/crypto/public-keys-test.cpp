#include "fundamental/owned-bytes.h"
#include "fundamental/sha256-digest.h"
#include "shared/crypto/openssl-objects.h"
#include "shared/crypto/public-keys.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <openssl/obj_mac.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <unistd.h>

namespace {

std::string text_of(const PlainBytes &bytes) { return {static_cast<char *>(bytes.data.get()), bytes.size}; }

std::string pem_of(EVP_PKEY *key) {
    char *text = nullptr;
    size_t size = 0;
    FILE *stream = open_memstream(&text, &size);
    EXPECT_EQ(PEM_write_PUBKEY(stream, key), 1);
    fclose(stream);
    const OwnedString owned(text);
    return {text, size};
}

std::string fingerprint(EVP_PKEY *key) {
    PlainBytes digest;
    EXPECT_EQ(pubkey_fingerprint(key, EVP_sha256(), Out(digest.data), &digest.size), 0);
    return text_of(digest);
}

TEST(PublicKeys, NobodyIsAskedForAPassPhrase) {
    const std::string text = "-----BEGIN PUBLIC KEY-----\nProc-Type: 4,ENCRYPTED\n"
                             "DEK-Info: AES-128-CBC,00112233445566778899AABBCCDDEEFF\n\n"
                             "AAAAAAAAAAAAAAAAAAAAAA==\n-----END PUBLIC KEY-----\n";
    run_in_child([&] {
        setsid(); // without a terminal the question would go to the standard streams
        testing::internal::CaptureStderr();
        OwnedKey key;
        EXPECT_LT(openssl_pkey_from_pem(text.data(), text.size(), Out(key)), 0);
        EXPECT_EQ(testing::internal::GetCapturedStderr().find("pass phrase"), std::string::npos);
    });
}

TEST(PublicKeys, Rsa) {
    OwnedKey key, rebuilt, read;
    ASSERT_EQ(rsa_pkey_new(2048, Out(key)), 0);
    PlainBytes n, e, again, same_e;
    ASSERT_EQ(rsa_pkey_to_n_e(key.get(), Out(n.data), &n.size, Out(e.data), &e.size), 0);
    EXPECT_EQ(text_of(e), std::string("\1\0\1", 3));
    const std::string padded = std::string(1, '\0') + text_of(n);
    ASSERT_EQ(rsa_pkey_from_n_e(padded.data(), padded.size(), e.data.get(), e.size, Out(rebuilt)), 0);
    ASSERT_EQ(rsa_pkey_to_n_e(rebuilt.get(), Out(again.data), &again.size, Out(same_e.data), &same_e.size),
              0);
    EXPECT_EQ(text_of(again), text_of(n));

    const std::string pem = pem_of(key.get());
    ASSERT_EQ(openssl_pkey_from_pem(pem.data(), pem.size(), Out(read)), 0);
    EXPECT_EQ(fingerprint(read.get()), fingerprint(rebuilt.get()));
    EXPECT_EQ(openssl_pkey_from_pem(pem.data(), pem.size() / 2, Out(read)), -EIO);

    size_t size = 0;
    EXPECT_EQ(rsa_pkey_to_suitable_key_size(key.get(), &size), 0);
    EXPECT_EQ(size, 128u);

    for (const char *label : {"DUPLICATE", static_cast<const char *>(nullptr)}) {
        PlainBytes encrypted;
        ASSERT_EQ(label ? rsa_oaep_encrypt_bytes(rebuilt.get(), "sha256", label, "secret", 6,
                                                 Out(encrypted.data), &encrypted.size)
                        : rsa_encrypt_bytes(rebuilt.get(), "secret", 6, Out(encrypted.data), &encrypted.size),
                  0);
        const OwnedKeyContext context(EVP_PKEY_CTX_new(key.get(), nullptr));
        ASSERT_EQ(EVP_PKEY_decrypt_init(context.get()), 1);
        ASSERT_EQ(
            EVP_PKEY_CTX_set_rsa_padding(context.get(), label ? RSA_PKCS1_OAEP_PADDING : RSA_PKCS1_PADDING),
            1);
        if (label) {
            ASSERT_EQ(EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), EVP_sha256()), 1);
            ASSERT_EQ(EVP_PKEY_CTX_set0_rsa_oaep_label(context.get(), OPENSSL_memdup(label, 10), 10), 1);
        }
        unsigned char plain[256];
        size = sizeof plain;
        ASSERT_EQ(EVP_PKEY_decrypt(context.get(), plain, &size,
                                   static_cast<unsigned char *>(encrypted.data.get()), encrypted.size),
                  1);
        EXPECT_EQ(std::string(reinterpret_cast<char *>(plain), size), "secret");
    }
    PlainBytes unused;
    EXPECT_EQ(rsa_oaep_encrypt_bytes(key.get(), "sha257", "", "x", 1, Out(unused.data), &unused.size),
              -EOPNOTSUPP);
}

TEST(PublicKeys, EllipticCurves) {
    OwnedKey one, other, rebuilt;
    ASSERT_EQ(ecc_pkey_new(NID_X9_62_prime256v1, Out(one)), 0);
    ASSERT_EQ(ecc_pkey_new(NID_X9_62_prime256v1, Out(other)), 0);
    int curve;
    PlainBytes x, y, here, there;
    ASSERT_EQ(ecc_pkey_to_curve_x_y(one.get(), &curve, Out(x.data), &x.size, Out(y.data), &y.size), 0);
    EXPECT_EQ(curve, NID_X9_62_prime256v1);
    EXPECT_EQ(ecc_pkey_to_curve_x_y(one.get(), nullptr, nullptr, nullptr, nullptr, nullptr), 0);
    ASSERT_EQ(ecc_pkey_from_curve_x_y(curve, x.data.get(), x.size, y.data.get(), y.size, Out(rebuilt)), 0);
    EXPECT_EQ(fingerprint(rebuilt.get()), fingerprint(one.get()));

    ASSERT_EQ(ecc_ecdh(one.get(), other.get(), Out(here.data), &here.size), 0);
    ASSERT_EQ(ecc_ecdh(other.get(), rebuilt.get(), Out(there.data), &there.size), 0);
    EXPECT_EQ(here.size, 32u);
    EXPECT_EQ(text_of(here), text_of(there));

    size_t size;
    EXPECT_EQ(rsa_pkey_to_suitable_key_size(one.get(), &size), -EBADMSG);
    EXPECT_EQ(ecc_pkey_from_curve_x_y(curve, "1", 1, "1", 1, Out(rebuilt)), -EIO);
    EXPECT_EQ(ecc_pkey_from_curve_x_y(-1, "1", 1, "1", 1, Out(rebuilt)), -EIO);
}

TEST(PublicKeys, SignaturesAndCertificates) {
    OwnedKey key;
    ASSERT_EQ(ecc_pkey_new(NID_X9_62_prime256v1, Out(key)), 0);
    for (const auto &[data, size, message] : {std::tuple{static_cast<const char *>(nullptr), size_t(0), ""},
                                              {"a text", SIZE_MAX, "a text"},
                                              {"a text", size_t(1), "a"}}) {
        PlainBytes signature;
        ASSERT_EQ(digest_and_sign(EVP_sha256(), key.get(), data, size, Out(signature.data), &signature.size),
                  0);
        const OwnedDigestContext context(EVP_MD_CTX_new());
        ASSERT_EQ(EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()), 1);
        EXPECT_EQ(EVP_DigestVerify(context.get(), static_cast<unsigned char *>(signature.data.get()),
                                   signature.size, reinterpret_cast<const unsigned char *>(message),
                                   strlen(message)),
                  1)
            << message;
    }

    const Owned<X509, X509_free> certificate(X509_new());
    ASSERT_EQ(X509_set_pubkey(certificate.get(), key.get()), 1);
    ASSERT_GT(X509_sign(certificate.get(), key.get(), EVP_sha256()), 0);
    uint8_t ours[32], expected[32];
    ASSERT_EQ(x509_fingerprint(certificate.get(), ours), 0);
    ASSERT_EQ(X509_digest(certificate.get(), EVP_sha256(), expected, nullptr), 1);
    EXPECT_EQ(memcmp(ours, expected, 32), 0);
}

} // namespace
