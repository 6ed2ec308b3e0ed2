/*
 * Tests predictions of register values, and policies kept in a storage index of the chip so that
 * they can change after a secret was sealed. A prediction is read from JSON, turned into a digest
 * and written to the index; a policy file then describes the index and is loaded again. Sealing
 * binds the secret to the index, and opening succeeds while the registers match what the index
 * permits at that time. Reading predictions and refusing malformed files is tested without a chip.
 */
#include "basic/text/binary-text.h"
#include "fundamental/owned-bytes.h"
#include "shared/json/json-edit.h"
#include "shared/json/json-read.h"
#include "shared/json/json-write.h"
#include "shared/tpm2/tpm2-keys.h"
#include "shared/tpm2/tpm2-marshalling.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-pcrlock-policies.h"
#include "shared/tpm2/tpm2-policy-digests.h"
#include "shared/tpm2/tpm2-policy-indexes.h"
#include "shared/tpm2/tpm2-sealing.h"
#include "shared/tpm2/tpm2-sessions.h"
#include "tests/shared/tpm2/chip-connection.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/software-chip.h"

namespace {

// Text that isn't JSON fails the test here; the return value tells only how the conversion to a
// prediction went.
int read_prediction(Tpm2PCRPrediction &prediction, const std::string &text) {
    OwnedJson json;
    EXPECT_EQ(json_parse(text.c_str(), {}, Out(json)), 0) << text;
    return tpm2_pcr_prediction_from_json(&prediction, TPM2_ALG_SHA256, json.get());
}

// Owns a prediction that starts out zeroed. The destructor releases it after a failed read too, so
// that rows with an expected error can use the same type.
struct Prediction : Tpm2PCRPrediction {
    explicit Prediction(const std::string &text) : Tpm2PCRPrediction{} {
        result = read_prediction(*this, text);
    }
    ~Prediction() { tpm2_pcr_prediction_done(this); }
    int result;
};

TEST(PcrPredictions, ReadAndCompared) {
    // The same register may come twice and the same value may be repeated. A wrong shape or
    // register number gives -EBADMSG, while a value that can't be a digest gives -EINVAL.
    for (const auto &[text, expected] :
         {std::pair{R"([{"pcr":7,"values":["aa"]},{"pcr":7,"values":["bb","aa"]},{"pcr":8,"values":[]}])", 0},
          {R"([])", 0},
          {R"({})", -EBADMSG},
          {R"([{"values":[]}])", -EBADMSG},
          {R"([{"pcr":24,"values":[]}])", -EBADMSG},
          {R"([{"pcr":7}])", -EBADMSG},
          {R"([{"pcr":7,"values":"aa"}])", -EBADMSG},
          {R"([{"pcr":7,"values":[""]}])", -EINVAL}})
        EXPECT_EQ(Prediction(text).result, expected) << text;
    // 130 digits are 65 bytes, one more than the largest digest, that of SHA-512, has.
    EXPECT_EQ(Prediction(R"([{"pcr":7,"values":[")" + std::string(130, 'a') + R"("]}])").result, -EINVAL);

    // Predictions are compared as sets: "aa" followed by "bb","aa" is the same as "bb","aa", and
    // the order of the registers doesn't matter either.
    const Prediction a(R"([{"pcr":7,"values":["aa"]},{"pcr":7,"values":["bb","aa"]},{"pcr":8,"values":[]}])"),
        same(R"([{"pcr":8,"values":[]},{"pcr":7,"values":["bb","aa"]}])"),
        more(R"([{"pcr":8,"values":[]},{"pcr":7,"values":["bb","aa","cc"]}])");
    EXPECT_TRUE(tpm2_pcr_prediction_equal(&a, &same, TPM2_ALG_SHA256));
    EXPECT_FALSE(tpm2_pcr_prediction_equal(&a, &more, TPM2_ALG_SHA256));
    EXPECT_FALSE(tpm2_pcr_prediction_equal(&a, nullptr, TPM2_ALG_SHA256));

    // Values come out sorted and once each. Register 8 has none and is left out, and a bank that
    // wasn't read gives an empty list.
    for (const auto &[bank, expected] :
         {std::pair{TPM2_ALG_SHA256, R"([{"pcr":7,"values":["aa","bb"]}])"}, {TPM2_ALG_SHA1, "[]"}}) {
        OwnedJson json;
        OwnedString text;
        ASSERT_EQ(tpm2_pcr_prediction_to_json(&a, bank, Out(json)), 0);
        ASSERT_GT(json_variant_format(json.get(), {}, Out(text)), 0);
        EXPECT_STREQ(text.get(), expected);
    }
}

// Reads one register of the SHA-256 bank as hexadecimal digits, the form in which predictions take
// their values.
std::string value_of(const ChipConnection &c, unsigned index) {
    TPML_PCR_SELECTION selection;
    tpm2_tpml_pcr_selection_from_mask(1u << index, TPM2_ALG_SHA256, &selection);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n;
    EXPECT_EQ(tpm2_pcr_read(c, &selection, Out(values), &n), 0);
    return OwnedString(hexmem(values[0].value.buffer, values[0].value.size)).get();
}

std::string in_base64(const void *bytes, size_t size) {
    OwnedString text;
    EXPECT_GT(base64mem(bytes, size, Out(text)), 0);
    return text.get();
}

// A storage index that holds the policy for a prediction, and the file that says so.
class LockedPolicy {
public:
    // Creates the index with a write policy that asks for its PIN. The same PIN is then set on the
    // handle, because the write in permit() has to prove that it knows it.
    explicit LockedPolicy(const ChipConnection &c) : chip(c) {
        TPM2B_DIGEST write_policy = empty_policy();
        EXPECT_EQ(tpm2_calculate_policy_auth_value(&write_policy), 0);
        EXPECT_EQ(tpm2_get_or_create_srk(c, nullptr, nullptr, nullptr, nullptr, Out(key_)), 1);
        EXPECT_EQ(tpm2_define_policy_nv_index(c, nullptr, 0, &write_policy, "pin", nullptr, &number_,
                                              Out(index_), &area_),
                  0);
        EXPECT_EQ(tpm2_set_auth(c, index_.get(), "pin"), 0);
    }
    ~LockedPolicy() { tpm2_pcrlock_policy_done(&policy); }

    // Replaces what the index permits and loads a file that describes it anew. This can be
    // repeated, since the index itself stays the same and only its content changes.
    void permit(const std::string &values) {
        const Prediction prediction(values);
        TPM2B_DIGEST digest = empty_policy();
        ASSERT_EQ(tpm2_calculate_policy_super_pcr(&prediction, TPM2_ALG_SHA256, &digest), 0);
        OwnedTpm2Handle encryption, session;
        // The policy session is built with the encryption session, which therefore comes first.
        // Both are local, so each call starts with fresh ones.
        ASSERT_EQ(tpm2_make_encryption_session(chip, key_.get(), nullptr, Out(encryption)), 0);
        ASSERT_EQ(tpm2_make_policy_session(chip, key_.get(), encryption.get(), Out(session)), 0);
        // Fulfils the write policy from the constructor; without this step the session's digest
        // would not match it and the chip would refuse the write.
        ASSERT_EQ(tpm2_policy_auth_value(chip, session.get(), nullptr), 0);
        ASSERT_EQ(tpm2_write_policy_nv_index(chip, session.get(), number_, index_.get(), &digest), 0);

        void *handle, *area;
        size_t handle_size, area_size;
        // Taken after the write, because the first write marks an index as written and thereby
        // changes its name.
        ASSERT_EQ(tpm2_serialize(chip, index_.get(), &handle, &handle_size), 0);
        ASSERT_EQ(tpm2_marshal_nv_public(&area_, &area, &area_size), 0);
        const std::string path = folder_.file(
            "policy", R"({"pcrBank":"SHA256","pcrValues":)" + values + R"(,"nvIndex":)" +
                          std::to_string(number_) + R"(,"nvHandle":")" + in_base64(handle, handle_size) +
                          R"(","nvPublic":")" + in_base64(area, area_size) +
                          R"(","srkHandle":"","pinPublic":"","pinPrivate":""})");
        Esys_Freep(&handle);
        free(area);
        // Releases the policy of an earlier call before the load fills the struct again. On the
        // first call it is still all zeros.
        tpm2_pcrlock_policy_done(&policy);
        ASSERT_EQ(tpm2_pcrlock_policy_load(path.c_str(), &policy), 1);
        EXPECT_EQ(policy.nv_index, number_);
    }

    // Only a reference: the connection must outlive this object.
    const ChipConnection &chip;
    Tpm2PCRLockPolicy policy = {};

private:
    OwnedTpm2Handle key_, index_;
    TPM2_HANDLE number_;
    TPM2B_NV_PUBLIC area_;
    ScratchFolder folder_;
};

TEST(PcrlockPolicies, PermitForeseenValues) {
    run_with_chip([] {
        const ChipConnection c;
        c.extend(7, "firmware");
        c.extend(11, "kernel");
        const std::string firmware = value_of(c, 7), kernel = value_of(c, 11), other(64, 'a');
        // Builds a prediction in which only register 11 has alternatives; 7 is fixed to the value
        // read above, and 12 is read at each call.
        const auto prediction = [&](const std::string &values) {
            return R"([{"pcr":7,"values":[")" + firmware + R"("]},{"pcr":11,"values":[)" + values +
                   R"(]},{"pcr":12,"values":[")" + value_of(c, 12) + R"("]}])";
        };
        LockedPolicy locked(c);
        locked.permit(prediction('"' + other + R"(",")" + kernel + '"'));

        TPM2B_DIGEST digest = empty_policy();
        // The digest depends on the index and not on what the index holds, so this one secret can
        // be opened under both predictions below. The policy must have been loaded by permit()
        // before.
        ASSERT_EQ(tpm2_calculate_sealing_policy(nullptr, 0, nullptr, false, &locked.policy, &digest), 0);
        SecretBytes secret;
        PlainBytes blob, parent;
        ASSERT_EQ(tpm2_seal(c, 0, &digest, nullptr, Out(secret.data), &secret.size, Out(blob.data),
                            &blob.size, nullptr, Out(parent.data), &parent.size),
                  0);
        const auto open = [&] {
            SecretBytes opened;
            return tpm2_unseal(c, 0, TPM2_ALG_SHA256, nullptr, 0, 0, nullptr, nullptr, &locked.policy, 0,
                               blob.data.get(), blob.size, digest.buffer, digest.size, parent.data.get(),
                               parent.size, Out(opened.data), &opened.size);
        };
        EXPECT_EQ(open(), 0);
        // Register 11 now has a value that is neither of the two permitted ones. Permitting it
        // makes the same sealed blob usable again.
        c.extend(11, "new kernel");
        EXPECT_EQ(open(), -ENOTRECOVERABLE);
        locked.permit(prediction('"' + value_of(c, 11) + R"(",")" + kernel + '"'));
        EXPECT_EQ(open(), 0);

        std::string many;
        // Nine alternatives for one register, one more than the eight branches that the chip takes
        // in one step.
        for (char digit = '1'; digit <= '9'; digit++)
            many += std::string(many.empty() ? "\"" : ",\"") + std::string(64, digit) + '"';
        const Prediction too_many(prediction(many));
        EXPECT_EQ(tpm2_calculate_policy_super_pcr(&too_many, TPM2_ALG_SHA256, &digest), -E2BIG);
    });
}

TEST(PcrlockPolicies, Files) {
    const ScratchFolder folder;
    Tpm2PCRLockPolicy policy;
    // Filled with ones first, so that the zeros below prove that loading clears the struct even
    // when there is no file.
    memset(&policy, 1, sizeof policy);
    EXPECT_EQ(tpm2_pcrlock_policy_load(folder.path("none").c_str(), &policy), 0);
    EXPECT_TRUE(memeqbyte(0, &policy, sizeof policy));
    // Has no closing brace. The rows below complete it, and the empty one leaves broken JSON,
    // hence -EINVAL.
    const std::string start =
        R"({"pcrBank":"sha256","pcrValues":[],"nvIndex":1,"nvHandle":"","nvPublic":"","srkHandle":"")";
    // A missing field gives -ENXIO and an unknown one -EADDRNOTAVAIL, so the two can be told
    // apart.
    for (const auto &[rest, expected] : {std::pair{R"(,"pinPublic":"","pinPrivate":"QQ=="})", 1},
                                         {R"(,"pinPublic":""})", -ENXIO},
                                         {R"(,"pinPublic":"","pinPrivate":"","x":1})", -EADDRNOTAVAIL},
                                         {"", -EINVAL}}) {
        EXPECT_EQ(tpm2_pcrlock_policy_load(folder.file("policy", start + rest).c_str(), &policy), expected)
            << rest;
        if (expected > 0)
            tpm2_pcrlock_policy_done(&policy);
    }
}

} // namespace
