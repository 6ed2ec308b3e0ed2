/*
 * Reads a register through a ChipConnection, works out the policy digest that belongs to its value
 * and signs that digest. The result is a JSON text, to be checked with the PEM text from
 * public_key().
 */
#pragma once
// A key that signs what a register (PCR) holds now, as whoever builds a system does for its coming boots.
#include "basic/text/binary-text.h"
#include "fundamental/owned-bytes.h"
#include "shared/crypto/openssl-objects.h"
#include "shared/crypto/public-keys.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-policy-digests.h"
#include "tests/shared/tpm2/chip-connection.h"

#include <openssl/pem.h>

inline std::string pem_of(EVP_PKEY *key) {
    const Owned<BIO, BIO_free> memory(BIO_new(BIO_s_mem()));
    EXPECT_EQ(PEM_write_bio_PUBKEY(memory.get(), key), 1);
    char *pem;
    // The bytes belong to the BIO and have no final zero, so they are copied by size while it
    // still exists.
    const long size = BIO_get_mem_data(memory.get(), &pem);
    return std::string(pem, static_cast<size_t>(size));
}

// The key is made anew for each instance, so a signature only fits the public_key() of the same
// signer.
class RegisterSigner {
public:
    RegisterSigner() { EXPECT_EQ(rsa_pkey_new(2048, Out(key_)), 0); }

    std::string public_key() const { return pem_of(key_.get()); }

    // The signature document. It can say another register than the one that was signed.
    std::string sign(const ChipConnection &c, unsigned pcr, unsigned said) const {
        TPML_PCR_SELECTION selection;
        // One bit per register: 11 becomes 0x800.
        tpm2_tpml_pcr_selection_from_mask(1u << pcr, TPM2_ALG_SHA256, &selection);
        OwnedBlock<Tpm2PCRValue> values;
        size_t n;
        EXPECT_EQ(tpm2_pcr_read(c, &selection, Out(values), &n), 0);
        // The calculation extends this digest in place. Starting from the empty policy gives the
        // digest of a policy that asks for the register and nothing else.
        TPM2B_DIGEST policy = empty_policy();
        EXPECT_EQ(tpm2_calculate_policy_pcr(values.get(), n, &policy), 0);
        PlainBytes signature, fingerprint;
        // The policy digest is itself hashed again with SHA-256 before it is signed.
        EXPECT_EQ(digest_and_sign(EVP_sha256(), key_.get(), policy.buffer, policy.size, Out(signature.data),
                                  &signature.size),
                  0);
        EXPECT_EQ(pubkey_fingerprint(key_.get(), EVP_sha256(), Out(fingerprint.data), &fingerprint.size), 0);
        OwnedString base64;
        EXPECT_GT(base64mem(signature.data.get(), signature.size, Out(base64)), 0);
        const OwnedString pkfp(hexmem(fingerprint.data.get(), fingerprint.size)),
            pol(hexmem(policy.buffer, policy.size));
        // Hex and base64 contain nothing that JSON needs escaped, so the parts can simply be
        // joined.
        return R"({"sha256":[{"pcrs":[)" + std::to_string(said) + R"(],"pkfp":")" + pkfp.get() +
               R"(","pol":")" + pol.get() + R"(","sig":")" + base64.get() + R"("}]})";
    }

private:
    OwnedKey key_;
};
