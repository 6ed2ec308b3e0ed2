/*
 * Checks that TPM2 settings survive the way into the JSON of a LUKS2 token and back, and how the
 * parser judges tokens that lack fields or hold bad ones. The first test builds a token, compares
 * its exact text, parses it and builds a second token from what came out; equal texts then show
 * that nothing was lost. The second test parses short handwritten tokens and looks at the error
 * codes and at the values filled in for absent fields.
 */
#include "fundamental/memory-blocks.h"
#include "shared/json/json-edit.h"
#include "shared/json/json-read.h"
#include "shared/json/json-value.h"
#include "shared/json/json-write.h"
#include "shared/tpm2/tpm2-tokens.h"

#include <errno.h>
#include <gtest/gtest.h>

namespace {

std::string text_of(JsonVariant *v) {
    OwnedString text;
    EXPECT_GT(json_variant_format(v, {}, Out(text)), 0);
    return text.get();
}

TEST(Tpm2Tokens, WrittenAndRead) {
    OwnedJson token;
    // The keyslot is also the result. Register masks turn into lists of bit numbers: 0x81 has bits
    // 0 and 7 set and gives [0,7], and 1u << 11 gives [11]. The blob, key, salt and srk are
    // written in base64, the policy hash in hex.
    ASSERT_EQ(tpm2_make_luks2_json(3, 0x81, 0x0b, "PEM", 3, 1u << 11, 0x01, "blob", 4, "\x01\xff", 2, "salt",
                                   4, "srk", 3, TPM2_FLAGS_USE_PIN, Out(token)),
              3);
    EXPECT_EQ(
        text_of(token.get()),
        R"({"type":"corvane-tpm2","keyslots":["3"],"tpm2-blob":"YmxvYg==","tpm2-pcrs":[0,7],)"
        R"("tpm2-pcr-bank":"sha256","tpm2-primary-alg":"rsa","tpm2-policy-hash":"01ff","tpm2-pin":true,)"
        R"("tpm2_pcrlock":false,"tpm2_pubkey_pcrs":[11],"tpm2_pubkey":"UEVN","tpm2_salt":"c2FsdA==",)"
        R"("tpm2_srk":"c3Jr"})");
    int keyslot;
    uint32_t hash_mask, signed_mask;
    uint16_t bank, algorithm;
    void *key, *blob, *policy, *salt, *srk;
    size_t key_size, blob_size, policy_size, salt_size, srk_size;
    Tpm2TokenFlags flags;
    ASSERT_EQ(tpm2_parse_luks2_json(token.get(), &keyslot, &hash_mask, &bank, &key, &key_size, &signed_mask,
                                    &algorithm, &blob, &blob_size, &policy, &policy_size, &salt, &salt_size,
                                    &srk, &srk_size, &flags),
              0);
    OwnedJson again;
    ASSERT_EQ(tpm2_make_luks2_json(keyslot, hash_mask, bank, key, key_size, signed_mask, algorithm, blob,
                                   blob_size, policy, policy_size, salt, salt_size, srk, srk_size, flags,
                                   Out(again)),
              3);
    EXPECT_EQ(text_of(again.get()), text_of(token.get()));
    // The parser leaves these five buffers to its caller, and they can go only now, after the
    // second token was built from them.
    for (void *buffer : {key, blob, policy, salt, srk})
        free(buffer);

    // Without registers that are signed, no key is needed.
    ASSERT_EQ(
        tpm2_make_luks2_json(0, 0, 0, "PEM", 3, 0, 0, "", 0, "", 0, nullptr, 0, nullptr, 0, {}, Out(again)),
        0);
    // A zero bank or algorithm and null buffers leave their keys out, while an empty blob and
    // policy hash are still written as empty strings.
    EXPECT_EQ(text_of(again.get()),
              R"({"type":"corvane-tpm2","keyslots":["0"],"tpm2-blob":"","tpm2-pcrs":[],)"
              R"("tpm2-policy-hash":"","tpm2-pin":false,"tpm2_pcrlock":false})");
}

TEST(Tpm2Tokens, OldAndBrokenOnes) {
    // The closing brace is missing so that the cases can append further fields.
    const std::string whole = R"({"tpm2-pcrs":[7],"tpm2-blob":"","tpm2-policy-hash":"")";
    for (const auto &[text, expected] : std::initializer_list<std::pair<std::string, int>>{
             {whole + "}", 0},
             {R"({"tpm2-blob":"","tpm2-policy-hash":""})", -EINVAL},
             {R"({"tpm2-pcrs":[24],"tpm2-blob":"","tpm2-policy-hash":""})", -EINVAL},
             {R"({"tpm2-pcrs":[-1],"tpm2-blob":"","tpm2-policy-hash":""})", -EINVAL},
             {R"({"tpm2-pcrs":[7],"tpm2-policy-hash":""})", -EINVAL},
             {R"({"tpm2-pcrs":[7],"tpm2-blob":""})", -EINVAL},
             {whole + R"(,"tpm2-pcr-bank":"md5"})", -EINVAL},
             {whole + R"(,"tpm2-primary-alg":1})", -EINVAL},
             {whole + R"(,"tpm2-pin":1})", -EINVAL},
             {whole + R"(,"tpm2_pubkey_pcrs":[11]})", -EINVAL},
             {whole + R"(,"tpm2_pubkey_pcrs":[]})", 0}}) {
        OwnedJson token;
        ASSERT_EQ(json_parse(text.c_str(), {}, Out(token)), 0) << text;
        // Neither default is 0, so the check below can tell a value the parser filled in from an
        // untouched variable.
        uint16_t bank = 0, algorithm = 0;
        EXPECT_EQ(tpm2_parse_luks2_json(token.get(), nullptr, nullptr, &bank, nullptr, nullptr, nullptr,
                                        &algorithm, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                        nullptr, nullptr, nullptr),
                  expected)
            << text;
        EXPECT_TRUE(expected < 0 || (bank == 0xffff && algorithm == 0x23));
        int keyslot;
        // No text here names a keyslot. That passes while the caller gives null for it, as above,
        // but asking for it gives -EUCLEAN.
        if (expected == 0) {
            EXPECT_EQ(tpm2_parse_luks2_json(token.get(), &keyslot, nullptr, nullptr, nullptr, nullptr,
                                            nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                            nullptr, nullptr, nullptr, nullptr),
                      -EUCLEAN);
        }
    }
}

} // namespace
