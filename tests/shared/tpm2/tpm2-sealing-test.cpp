/*
 * Seals secrets and opens them again on a software chip, under policies made of registers, a PIN
 * and signed register values. SealedSecret keeps what sealing produced and passes it to opening,
 * so that a test only changes one condition in between and looks at the error. Further tests
 * disturb the registers while a secret is being opened, seal without the chip, and use sessions
 * that the caller provides. -EPERM comes from comparing the policy digest beforehand,
 * -ENOTRECOVERABLE from a refusal by the chip.
 */
#include "fundamental/owned-bytes.h"
#include "shared/json/json-read.h"
#include "shared/tpm2/tpm2-keys.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-policy-digests.h"
#include "shared/tpm2/tpm2-public-keys.h"
#include "shared/tpm2/tpm2-remote-sealing.h"
#include "shared/tpm2/tpm2-sealed-data.h"
#include "shared/tpm2/tpm2-sealing.h"
#include "shared/tpm2/tpm2-sessions.h"
#include "tests/shared/tpm2/register-signer.h"
#include "tests/support/captured-output.h"
#include "tests/support/software-chip.h"

#include <sys/stat.h>
#include <tss2/tss2_tcti.h>
#include <unistd.h>

namespace {

std::string text_of(const void *bytes, size_t size) {
    return std::string(static_cast<const char *>(bytes), size);
}
template <typename Bytes> std::string text_of(const Bytes &bytes) {
    return text_of(bytes.data.get(), bytes.size);
}

// Seals with the registers as they are, and whatever else is asked for; opens with the same.
struct SealedSecret {
    const ChipConnection &chip;
    // The first mask is used for sealing and for opening. The second is used only for opening,
    // since sealing binds to the public key and not to the values that will be signed.
    uint32_t hash_mask = 0, signed_mask = 0;
    const char *pin = nullptr;
    std::string public_key{}; // PEM
    OwnedJson signature{};
    // Written by seal(), and used in open() as the digest that is expected.
    TPM2B_DIGEST policy = empty_policy();
    PlainBytes blob{}, parent{};
    uint16_t primary_alg = 0;
    std::string secret{};

    // Reads the registers first, because the policy is calculated from their present values, and
    // then seals under that policy. Without the root key no parent is stored, and opening has to
    // go by primary_alg instead.
    void seal(bool below_root_key = true) {
        TPML_PCR_SELECTION selection;
        tpm2_tpml_pcr_selection_from_mask(hash_mask, TPM2_ALG_SHA256, &selection);
        OwnedBlock<Tpm2PCRValue> values;
        size_t n;
        TPM2B_PUBLIC key;
        ASSERT_EQ(tpm2_pcr_read(chip, &selection, Out(values), &n), 0);
        // The key is filled only if there is one; otherwise the policy gets a null pointer in its
        // place.
        if (!public_key.empty()) {
            ASSERT_EQ(tpm2_tpm2b_public_from_pem(public_key.data(), public_key.size(), &key), 0);
        }
        ASSERT_EQ(tpm2_calculate_sealing_policy(values.get(), n, public_key.empty() ? nullptr : &key, pin,
                                                nullptr, &policy),
                  0);
        SecretBytes made;
        ASSERT_EQ(tpm2_seal(chip, 0, &policy, pin, Out(made.data), &made.size, Out(blob.data), &blob.size,
                            &primary_alg, below_root_key ? Out(parent.data) : nullptr,
                            below_root_key ? &parent.size : nullptr),
                  0);
        EXPECT_EQ(made.size, 32u);
        // The secret must not appear in the clear in the blob that gets stored.
        EXPECT_EQ(text_of(blob).find(text_of(made)), std::string::npos);
        secret = text_of(made);
    }

    // With check_policy off, the expected digest is passed with size 0. Nothing is compared
    // beforehand then, and a refusal must come from the chip itself.
    int open(const char *with_pin, bool check_policy = true) {
        SecretBytes opened;
        const int r =
            tpm2_unseal(chip, hash_mask, TPM2_ALG_SHA256, public_key.empty() ? nullptr : public_key.data(),
                        public_key.size(), signed_mask, signature.get(), with_pin, nullptr, primary_alg,
                        blob.data.get(), blob.size, policy.buffer, check_policy ? policy.size : 0,
                        parent.data.get(), parent.size, Out(opened.data), &opened.size);
        // A failed attempt must hand out no bytes at all.
        EXPECT_EQ(text_of(opened), r >= 0 ? secret : "");
        // Checked after failures as well, because an error path must also give back what it loaded
        // into the chip.
        EXPECT_EQ(chip.left_behind(), 0u);
        return r;
    }
    int open() { return open(pin); }
};

TEST(Tpm2Sealing, Registers) {
    run_with_chip([] {
        const ChipConnection c;
        // The marker file checked at the end of the test goes into this directory.
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        c.extend(7, "firmware");
        // The second round starts with the registers as the first one left them. That doesn't
        // matter, since seal() reads them anew.
        for (const bool below_root_key : {true, false}) {
            // 0x880 selects registers 7 and 11, so the change of 12 below has no effect.
            SealedSecret sealed{.chip = c, .hash_mask = 0x880};
            sealed.seal(below_root_key);
            EXPECT_EQ(sealed.primary_alg, TPM2_ALG_ECC);
            EXPECT_EQ(sealed.open(), 0);
            c.extend(12, "of no concern");
            EXPECT_EQ(sealed.open(), 0);
            c.extend(11, "something else");
            EXPECT_EQ(sealed.open(), -EPERM);
            EXPECT_EQ(sealed.open(nullptr, false), -ENOTRECOVERABLE); // the chip says so, too
            // Leaving the registers out of the session doesn't help, as its digest then lacks the
            // step that the secret was sealed with.
            sealed.hash_mask = 0;
            EXPECT_EQ(sealed.open(nullptr, false), -ENOTRECOVERABLE);
        }
        EXPECT_EQ(access("/run/corvane/tpm-rng-credited", F_OK), 0);
    });
}

TEST(Tpm2Sealing, Pin) {
    run_with_chip([] {
        const ChipConnection c;
        SealedSecret sealed{.chip = c, .pin = "right"};
        log_set_max_level(LOG_DEBUG);
        // Everything is logged here, so that the checks below can show that the secret isn't in
        // the log even at this level.
        const std::string log = errors_of([&] {
            sealed.seal(false);
            EXPECT_EQ(sealed.open(), 0);
        });
        log_set_max_level(LOG_INFO);
        // Proves that the messages were captured; without it, the searches that must find nothing
        // would mean little.
        EXPECT_NE(log.find("Completed TPM2 key unsealing"), std::string::npos);
        EXPECT_EQ(log.find("Failed to flush"), std::string::npos) << log;
        EXPECT_EQ(log.find(OwnedString(hexmem(sealed.secret.data(), 32)).get()), std::string::npos);
        EXPECT_EQ(c.failed_authorizations(), 0u);
        // Each wrong PIN counts once, until the chip has had enough. None at all isn't a wrong one.
        SealedSecret without_pin{.chip = c}, with_pin{.chip = c, .pin = "right"};
        without_pin.seal();
        with_pin.seal();
        // Only the wrong PIN reaches the chip as a failed proof. Without a PIN the policy already
        // differs, so the count stays at 1.
        EXPECT_EQ(sealed.open("wrong"), -ENOTRECOVERABLE);
        EXPECT_EQ(sealed.open(nullptr), -EPERM);
        EXPECT_EQ(sealed.open(nullptr, false), -ENOTRECOVERABLE); // the chip says so, too
        EXPECT_EQ(c.failed_authorizations(), 1u);
        EXPECT_EQ(sealed.open(), 0);
        // The right PIN in between doesn't help: with the earlier failure these two make three,
        // and then the right PIN is refused as well.
        EXPECT_EQ(sealed.open("wrong"), -ENOTRECOVERABLE);
        EXPECT_EQ(sealed.open("wrong"), -ENOTRECOVERABLE);
        EXPECT_EQ(sealed.open(), -ENOLCK);
        // The lock holds for the chip and not for one secret, so this one is refused without a
        // wrong attempt of its own. A secret without a PIN isn't affected.
        EXPECT_EQ(with_pin.open(), -ENOLCK);
        EXPECT_EQ(without_pin.open(), 0);
    });
}

TEST(Tpm2Sealing, SignedRegisters) {
    run_with_chip([] {
        const ChipConnection c;
        c.extend(11, "first kernel");
        const RegisterSigner signer;
        SealedSecret sealed{
            .chip = c, .signed_mask = 1u << 11, .pin = "1234", .public_key = signer.public_key()};
        sealed.seal();
        EXPECT_EQ(sealed.open(), -ENOTRECOVERABLE); // without a signature

        // The value signed is that of register 11, while the signature may name another register.
        const auto sign = [&](unsigned said) {
            ASSERT_EQ(json_parse(signer.sign(c, 11, said).c_str(), {}, Out(sealed.signature)), 0);
        };
        sign(11);
        EXPECT_EQ(sealed.open(), 0);
        // The signature was for the old value, and none fits the new one. A new signature is
        // enough to open the same blob; nothing is sealed again.
        c.extend(11, "second kernel");
        EXPECT_EQ(sealed.open(), -ENXIO);
        sign(11);
        EXPECT_EQ(sealed.open(), 0);
        // Opening looks for register 11, and a signature that names 12 is no match.
        sign(12);
        EXPECT_EQ(sealed.open(), -ENXIO);
    });
}

// Puts itself before the way to the chip: while it has something left, a register that the secret isn't bound
// to is extended right before each attempt to open it.
struct Meddler {
    // Swaps the function that sends commands in the connection's context and remembers the real
    // one. That function is a plain C pointer and can't capture anything, so the state is static
    // and serves one connection at a time.
    explicit Meddler(const ChipConnection &c) {
        TSS2_TCTI_CONTEXT_COMMON_V1 *way =
            static_cast<TSS2_TCTI_CONTEXT_COMMON_V1 *>(c.context->tcti_context);
        transmit = way->transmit;
        way->transmit = [](TSS2_TCTI_CONTEXT *tcti, size_t size, const uint8_t *command) {
            // A command starts with a tag of two bytes and a size of four, so its code is at
            // offset 6. 0x15e is the code for unsealing.
            constexpr uint8_t unseal[] = {0, 0, 1, 0x5e};
            if (memcmp(command + 6, unseal, sizeof unseal) == 0 && left > 0) {
                left--;
                // The command and the register, an empty password, and one digest of zeros in the SHA-256
                // bank.
                const uint8_t extend[65] = {0x80, 2,    0, 0, 0, 65, 0, 0, 1, 0x82, 0, 0, 0, 12, 0, 0,   0,
                                            9,    0x40, 0, 0, 9, 0,  0, 0, 0, 0,    0, 0, 0, 1,  0, 0x0b};
                uint8_t answer[4096];
                size_t answer_size = sizeof answer;
                EXPECT_EQ(transmit(tcti, sizeof extend, extend), TSS2_RC_SUCCESS);
                // The answer has to be fetched before the command that was held back can be sent,
                // since the connection handles one at a time.
                EXPECT_EQ(Tss2_Tcti_Receive(tcti, &answer_size, answer, TSS2_TCTI_TIMEOUT_BLOCK),
                          TSS2_RC_SUCCESS);
                // The response code has the same place in an answer, and zero means success.
                EXPECT_TRUE(memeqbyte(0, answer + 6, 4)) << "refused";
            }
            return transmit(tcti, size, command);
        };
    }
    static inline TSS2_TCTI_TRANSMIT_FCN transmit;
    // The number of attempts still to be disturbed; each one uses up one.
    static inline int left;
};

TEST(Tpm2Sealing, RegistersThatChangeMeanwhile) {
    run_with_chip([] {
        const ChipConnection c;
        SealedSecret sealed{.chip = c, .hash_mask = 1u << 7};
        sealed.seal();
        const Meddler meddler(c);
        // The chip refuses a session with a register policy once any register has changed since
        // that step, even one outside the policy. Opening then starts over: after 30 disturbances
        // the 31st attempt succeeds, while 31 disturbances spoil that one too.
        for (const auto &[changes, expected] : {std::pair{1, 0}, {30, 0}, {31, -ENOTRECOVERABLE}}) {
            Meddler::left = changes;
            EXPECT_EQ(sealed.open(), expected) << changes;
            EXPECT_EQ(Meddler::left, 0);
        }
    });
}

TEST(Tpm2Sealing, Handles) {
    run_with_chip([] {
        const ChipConnection c;
        void *secret, *blob, *parent;
        size_t secret_size, blob_size, parent_size;
        // The first handle is of a storage index, which can't be a parent. The second is in the
        // range for persistent keys, but no key is there.
        for (const auto &[handle, expected] : {std::pair{0x01000000u, -EINVAL}, {0x81000002u, -ENOENT}})
            EXPECT_EQ(tpm2_seal(c, handle, nullptr, nullptr, &secret, &secret_size, &blob, &blob_size,
                                nullptr, &parent, &parent_size),
                      expected);
        SealedSecret sealed{.chip = c};
        sealed.seal();
        // The stored parent is enough without the algorithm. Once both are gone, nothing tells
        // which key to use.
        sealed.primary_alg = 0;
        EXPECT_EQ(sealed.open(), 0);
        sealed.parent.data.reset();
        EXPECT_EQ(sealed.open(), -EINVAL);
    });
}

TEST(Tpm2Sealing, WithoutTheChip) {
    run_with_chip([] {
        const ChipConnection c;
        c.extend(7, "firmware");
        OwnedTpm2Handle root_key;
        TPM2B_PUBLIC *root = nullptr;
        ASSERT_EQ(tpm2_get_or_create_srk(c, nullptr, &root, nullptr, nullptr, Out(root_key)), 1);
        // A second parent, of the other kind.
        TPM2B_PUBLIC rsa_template = {.size = sizeof(TPMT_PUBLIC), .publicArea = {}};
        ASSERT_EQ(tpm2_get_srk_template(TPM2_ALG_RSA, &rsa_template.publicArea), 0);
        TPM2B_PUBLIC *rsa = nullptr;
        OwnedTpm2Handle rsa_key;
        // This key must stay loaded during the loop below, because the sealed data refers to it by
        // its handle number.
        ASSERT_EQ(tpm2_create_primary(c, nullptr, &rsa_template, nullptr, &rsa, Out(rsa_key)), 0);
        TPM2_HANDLE rsa_index;
        ASSERT_EQ(tpm2_index_from_handle(c, rsa_key.get(), &rsa_index), 0);

        // Handle 0 stands for the root key, and the second pair names its parent explicitly. Each
        // is tried with and without a PIN.
        for (const auto &[handle, area] : {std::pair{0u, root}, {rsa_index, rsa}})
            for (const char *pin : {static_cast<const char *>(nullptr), "1234"}) {
                TPM2B_DIGEST policy = empty_policy();
                OwnedBlock<Tpm2PCRValue> values;
                size_t n;
                TPML_PCR_SELECTION selection;
                tpm2_tpml_pcr_selection_from_mask(0x80, TPM2_ALG_SHA256, &selection);
                ASSERT_EQ(tpm2_pcr_read(c, &selection, Out(values), &n), 0);
                ASSERT_EQ(tpm2_calculate_sealing_policy(values.get(), n, nullptr, pin, nullptr, &policy), 0);
                SecretBytes secret, opened;
                PlainBytes blob, parent;
                // Needs only the public area of the parent. The chip must then accept the result
                // as if it had sealed the secret itself.
                ASSERT_EQ(tpm2_calculate_seal(handle, area, nullptr, nullptr, 0, &policy, pin,
                                              Out(secret.data), &secret.size, Out(blob.data), &blob.size,
                                              Out(parent.data), &parent.size),
                          0);
                EXPECT_EQ(secret.size, 32u);
                ASSERT_EQ(tpm2_unseal(c, 0x80, TPM2_ALG_SHA256, nullptr, 0, 0, nullptr, pin, nullptr, 0,
                                      blob.data.get(), blob.size, policy.buffer, policy.size,
                                      parent.data.get(), parent.size, Out(opened.data), &opened.size),
                          0)
                    << handle;
                EXPECT_EQ(text_of(opened), text_of(secret));
            }

        SecretBytes nothing;
        // An empty blob is refused as malformed.
        EXPECT_EQ(tpm2_unseal(c, 0, TPM2_ALG_SHA256, nullptr, 0, 0, nullptr, nullptr, nullptr, 0, "", 0,
                              nullptr, 0, nullptr, 0, Out(nothing.data), &nothing.size),
                  -EBADMSG);

        PlainBytes blob, parent;
        const std::string secret(129, 'x');
        // 128 bytes is the most that can be sealed, so 129 is too much. The last handle belongs to
        // the chip's owner hierarchy and can't be a parent here.
        for (const auto &[handle, size, expected] :
             {std::tuple{0u, 128u, 0}, {0u, 129u, -EOVERFLOW}, {0x40000001u, 128u, -EINVAL}})
            EXPECT_EQ(tpm2_calculate_seal(handle, root, nullptr, secret.data(), size, nullptr, nullptr,
                                          nullptr, nullptr, Out(blob.data), &blob.size, Out(parent.data),
                                          &parent.size),
                      expected);
        Esys_Freep(&root);
        Esys_Freep(&rsa);
    });
}

TEST(Tpm2SealedData, InSessionsOfTheCallers) {
    run_with_chip([] {
        const ChipConnection c;
        OwnedTpm2Handle key, encryption, session;
        ASSERT_EQ(tpm2_get_or_create_srk(c, nullptr, nullptr, nullptr, nullptr, Out(key)), 1);
        ASSERT_EQ(tpm2_make_encryption_session(c, key.get(), nullptr, Out(encryption)), 0);
        const std::string text(256, 'x');
        struct iovec data = {const_cast<char *>(text.data()), 256}, public_part = {}, private_part = {},
                     opened = {};
        // 256 bytes are over the limit, which gives another error here than in the calculation
        // without the chip.
        EXPECT_EQ(tpm2_seal_data(c, &data, key.get(), encryption.get(), nullptr, nullptr, nullptr), -E2BIG);
        data.iov_len = 100;
        ASSERT_EQ(tpm2_seal_data(c, &data, key.get(), encryption.get(), nullptr, &public_part, &private_part),
                  0);
        // No policy was given for sealing, so a fresh session that has taken no step is enough.
        ASSERT_EQ(tpm2_make_policy_session(c, key.get(), encryption.get(), Out(session)), 0);
        // One byte more than the public part has must be refused and not ignored. The size is put
        // right again before the good attempt.
        public_part.iov_len++;
        EXPECT_EQ(tpm2_unseal_data(c, &public_part, &private_part, key.get(), session.get(), encryption.get(),
                                   &opened),
                  -ENOTRECOVERABLE);
        public_part.iov_len--;
        ASSERT_EQ(tpm2_unseal_data(c, &public_part, &private_part, key.get(), session.get(), encryption.get(),
                                   &opened),
                  0);
        EXPECT_EQ(text_of(opened.iov_base, opened.iov_len), text.substr(0, 100));
        // The buffers in all three results belong to the caller.
        free(opened.iov_base);
        free(public_part.iov_base);
        free(private_part.iov_base);
    });
}

} // namespace
