/*
 * Compares digests, keys and policies calculated in software with independent results. The first
 * tests need no chip and use direct hashing, OpenSSL and conversions there and back as their
 * reference. The policy tests take each step twice, once in a session of the chip and once in the
 * calculation, and expect the same digest after it. Both sides must therefore start from the empty
 * policy and go through matching steps.
 */
#include "fundamental/memory-blocks.h"
#include "fundamental/sha256-digest.h"
#include "shared/crypto/openssl-objects.h"
#include "shared/crypto/public-keys.h"
#include "shared/tpm2/tpm2-digests.h"
#include "shared/tpm2/tpm2-keys.h"
#include "shared/tpm2/tpm2-marshalling.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-pcr-values.h"
#include "shared/tpm2/tpm2-pcrlock-policies.h"
#include "shared/tpm2/tpm2-policy-digests.h"
#include "shared/tpm2/tpm2-policy-indexes.h"
#include "shared/tpm2/tpm2-public-keys.h"
#include "shared/tpm2/tpm2-sessions.h"
#include "tests/shared/tpm2/chip-connection.h"
#include "tests/support/software-chip.h"

#include <openssl/obj_mac.h>

namespace {

// Includes the size, so digests of different lengths are unequal even if they begin alike.
std::string bytes_of(const TPM2B_DIGEST &digest) {
    return std::string(reinterpret_cast<const char *>(digest.buffer), digest.size);
}

TEST(Tpm2Digests, SoftwareOnly) {
    TPM2B_DIGEST digest = {.size = 3, .buffer = {1, 2, 3}};
    // Extending continues from the digest that is there, so it must already have the size of the
    // algorithm: 3 bytes aren't the 32 of SHA-256.
    EXPECT_EQ(tpm2_digest_many(TPM2_ALG_SHA256, &digest, nullptr, 0, true), -EOPNOTSUPP);
    EXPECT_EQ(tpm2_digest_many(TPM2_ALG_SHA1, &digest, nullptr, 0, false), -EOPNOTSUPP);
    // Without extending, the old content is dropped and the digest starts as 32 zeros. With no
    // data to add, it stays so.
    EXPECT_EQ(tpm2_digest_many(TPM2_ALG_SHA256, &digest, nullptr, 0, false), 0);
    EXPECT_EQ(bytes_of(digest), std::string(32, '\0'));
    // Extending hashes the old digest even when no data follows, so the result is the hash of 32
    // zeros.
    EXPECT_EQ(tpm2_digest_many(TPM2_ALG_SHA256, &digest, nullptr, 0, true), 0);
    uint8_t zeros[32] = {}, expected[32];
    EXPECT_EQ(memcmp(digest.buffer, sha256_direct(zeros, 32, expected), 32), 0);

    // A PIN whose hash ends in zero.
    TPM2B_AUTH auth;
    // About one hash in 256 ends in a zero byte, so the loop finds one early.
    for (int i = 0; i < 100'000; i++) {
        const std::string pin = std::to_string(i);
        if (sha256_direct(pin.data(), pin.size(), expected)[31] == 0) {
            EXPECT_EQ(tpm2_get_pin_auth(TPM2_ALG_SHA256, pin.c_str(), &auth), 0);
            // Zeros at the end are cut off: one leaves 31 bytes, two leave 30.
            EXPECT_EQ(auth.size, expected[30] ? 31 : 30);
            break;
        }
    }

    uint8_t key[32], reference[32];
    EXPECT_EQ(tpm2_util_pbkdf2_hmac_sha256("pass", 4, "salt", 4, key), 0);
    // OpenSSL gives the reference, with 10000 rounds of HMAC-SHA-256 and 32 bytes of output.
    PKCS5_PBKDF2_HMAC("pass", 4, reinterpret_cast<const uint8_t *>("salt"), 4, 10000, EVP_sha256(), 32,
                      reference);
    EXPECT_EQ(memcmp(key, reference, 32), 0);

    void *derived;
    size_t size;
    // 12 bits need two bytes. The four spare bits at the top are cleared, so the first byte is
    // below 16.
    ASSERT_EQ(tpm2_kdfa(TPM2_ALG_SHA256, "key", 3, "LABEL", nullptr, 0, 12, &derived, &size), 0);
    EXPECT_EQ(size, 2u);
    EXPECT_LT(*static_cast<uint8_t *>(derived), 16);
    free(derived);
}

TEST(Tpm2PublicKeys, ThereAndBack) {
    // The area is handed back so that the caller can look at the form the chip would get, which a
    // comparison of the two OpenSSL keys doesn't show.
    const auto round = [](const OwnedKey &key, TPM2B_PUBLIC &ret) {
        OwnedKey back;
        ASSERT_EQ(tpm2_tpm2b_public_from_openssl_pkey(key.get(), &ret), 0);
        ASSERT_EQ(tpm2_tpm2b_public_to_openssl_pkey(&ret, Out(back)), 0);
        EXPECT_EQ(EVP_PKEY_eq(key.get(), back.get()), 1);
    };
    OwnedKey key;
    TPM2B_PUBLIC area;
    ASSERT_EQ(rsa_pkey_new(1024, Out(key)), 0);
    round(key, area);
    // In a TPM key area, exponent 0 stands for the usual 65537.
    EXPECT_TRUE(area.publicArea.parameters.rsaDetail.exponent == 0 &&
                area.publicArea.parameters.rsaDetail.keyBits == 1024);
    // One key in 128 has a coordinate that begins with zeros, which the chip wants to see.
    for (int i = 0; i < 300; i++) {
        // With 300 keys, the chance to meet at least one such coordinate is about nine in ten.
        // Both must be padded to the full 32 bytes of the curve.
        ASSERT_EQ(ecc_pkey_new(NID_X9_62_prime256v1, Out(key)), 0);
        round(key, area);
        ASSERT_TRUE(area.publicArea.unique.ecc.x.size == 32 && area.publicArea.unique.ecc.y.size == 32);
    }
    // A curve without a counterpart on the other side is refused in both directions.
    ASSERT_EQ(ecc_pkey_new(NID_secp256k1, Out(key)), 0);
    EXPECT_EQ(tpm2_tpm2b_public_from_openssl_pkey(key.get(), &area), -EOPNOTSUPP);
    area.publicArea.parameters.eccDetail.curveID = TPM2_ECC_BN_P256;
    EXPECT_EQ(tpm2_tpm2b_public_to_openssl_pkey(&area, Out(key)), -EOPNOTSUPP);
}

// Takes steps in a session of the chip's and calculates the same ones.
class PolicyComparison {
public:
    // The key comes first, then the encryption session that uses it, then restart(), which needs
    // both.
    explicit PolicyComparison(const ChipConnection &c) : chip(c) {
        EXPECT_GE(tpm2_get_or_create_srk(c, nullptr, nullptr, nullptr, nullptr, Out(key_)), 0);
        EXPECT_EQ(tpm2_make_encryption_session(c, key_.get(), nullptr, Out(encryption)), 0);
        restart();
    }
    // Resets both sides together. If only one went back to the empty policy, the next comparison
    // would fail whatever the step. The encryption session is kept.
    void restart() {
        EXPECT_EQ(tpm2_make_policy_session(chip, key_.get(), encryption.get(), Out(session)), 0);
        calculated = empty_policy();
    }
    // Takes over the chip's digest and frees it. The caller's pointer isn't cleared, so it must
    // not be used again before another call has filled it.
    void expect_equal(TPM2B_DIGEST *of_chip, const char *step) {
        ASSERT_NE(of_chip, nullptr) << step;
        EXPECT_EQ(bytes_of(*of_chip), bytes_of(calculated)) << step;
        Esys_Freep(&of_chip);
    }

    const ChipConnection &chip;
    OwnedTpm2Handle encryption, session;
    TPM2B_DIGEST calculated;

private:
    OwnedTpm2Handle key_;
};

TEST(PolicyDigests, AsTheChipCalculatesThem) {
    run_with_chip([] {
        const ChipConnection c;
        // Gives register 7 a value of its own, so that not all values read below are the initial
        // ones.
        c.extend(7, "boot");
        PolicyComparison policy(c);
        TPM2B_DIGEST *digest = nullptr;
        OwnedBlock<Tpm2PCRValue> values;
        size_t n;
        TPML_PCR_SELECTION selection;
        // 0x83 selects registers 0, 1 and 7.
        tpm2_tpml_pcr_selection_from_mask(0x83, TPM2_ALG_SHA256, &selection);
        ASSERT_EQ(tpm2_pcr_read(c, &selection, Out(values), &n), 0);

        EXPECT_EQ(tpm2_policy_pcr(c, policy.session.get(), &selection, &digest), 0);
        EXPECT_EQ(tpm2_calculate_policy_pcr(values.get(), n, &policy.calculated), 0);
        policy.expect_equal(digest, "registers");
        // Copies the digest after the register step, before the PIN step changes it. The other
        // branch is one that the session doesn't fulfil.
        const TPM2B_DIGEST branches[] = {{.size = 32, .buffer = {1}}, policy.calculated};
        EXPECT_EQ(tpm2_policy_auth_value(c, policy.session.get(), &digest), 0);
        EXPECT_EQ(tpm2_calculate_policy_auth_value(&policy.calculated), 0);
        policy.expect_equal(digest, "PIN");

        policy.restart();
        // The chip accepts the alternatives only if the session's digest is already one of them,
        // so the register step is repeated. The calculation can leave it out, because this policy
        // starts again from zeros and mixes in only the branches.
        EXPECT_EQ(tpm2_policy_pcr(c, policy.session.get(), &selection, nullptr), 0);
        EXPECT_EQ(tpm2_policy_or(c, policy.session.get(), branches, 2, &digest), 0);
        EXPECT_EQ(tpm2_calculate_policy_or(branches, 2, &policy.calculated), 0);
        policy.expect_equal(digest, "alternatives");

        // Registers 1, 0, 7 are out of order, which the calculation refuses.
        std::swap(values[0], values[1]);
        EXPECT_EQ(tpm2_calculate_policy_pcr(values.get(), n, &policy.calculated), -EINVAL);
        EXPECT_EQ(tpm2_calculate_policy_or(branches, 0, &policy.calculated), -EINVAL);
        // The count alone must lead to the refusal, since the array has only two branches to read.
        EXPECT_EQ(tpm2_calculate_policy_or(branches, 9, &policy.calculated), -E2BIG);
    });
}

TEST(PolicyDigests, InStorageIndexes) {
    run_with_chip([] {
        const ChipConnection c;
        PolicyComparison policy(c);
        // Whoever knows the PIN may write.
        TPM2B_DIGEST write_policy = empty_policy();
        ASSERT_EQ(tpm2_calculate_policy_auth_value(&write_policy), 0);
        TPM2_HANDLE index;
        OwnedTpm2Handle handle, second;
        TPM2B_NV_PUBLIC area;
        ASSERT_EQ(tpm2_define_policy_nv_index(c, nullptr, 0, &write_policy, "1234", nullptr, &index,
                                              Out(handle), &area),
                  0);
        // The top byte of a handle tells its kind, and 1 is a storage index.
        EXPECT_EQ(index >> 24, 1u);
        // Asking for a number that is taken must fail and not replace the index.
        EXPECT_EQ(tpm2_define_policy_nv_index(c, nullptr, index, &write_policy, "1234", nullptr, nullptr,
                                              Out(second), nullptr),
                  -EEXIST);

        // Writing needs both: the PIN on the handle and the step in the session that says it will
        // be proved.
        ASSERT_EQ(tpm2_set_auth(c, handle.get(), "1234"), 0);
        ASSERT_EQ(tpm2_policy_auth_value(c, policy.session.get(), nullptr), 0);
        // A session that has taken no step has the empty policy, so permitting that lets the
        // authorization below succeed right after restart(). A digest of 20 bytes doesn't fit the
        // index.
        const TPM2B_DIGEST permitted = empty_policy(), wrong = {.size = 20, .buffer = {}};
        EXPECT_EQ(tpm2_write_policy_nv_index(c, policy.session.get(), index, handle.get(), &wrong), -EINVAL);
        ASSERT_EQ(tpm2_write_policy_nv_index(c, policy.session.get(), index, handle.get(), &permitted), 0);

        // The old session carries the PIN step, which the digest in the index doesn't include.
        policy.restart();
        TPM2B_DIGEST *digest = nullptr;
        EXPECT_EQ(tpm2_policy_authorize_nv(c, policy.session.get(), handle.get(), &digest), 0);
        void *bytes;
        size_t size;
        ASSERT_EQ(tpm2_marshal_nv_public(&area, &bytes, &size), 0);
        // The given size must be used up exactly; one byte more is refused. The good call then
        // refills the area, so the calculation below works on what came back from the bytes.
        EXPECT_EQ(tpm2_unmarshal_nv_public(bytes, size + 1, &area), -ENOTRECOVERABLE);
        EXPECT_EQ(tpm2_unmarshal_nv_public(bytes, size, &area), 0);
        free(bytes);
        EXPECT_EQ(tpm2_calculate_policy_authorize_nv(&area, &policy.calculated), 0);
        policy.expect_equal(digest, "index");

        EXPECT_EQ(tpm2_undefine_policy_nv_index(c, nullptr, index, handle.get()), 0);
        // Zero means that there is no such index any more.
        EXPECT_EQ(tpm2_index_to_handle(c, index, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
    });
}

} // namespace
