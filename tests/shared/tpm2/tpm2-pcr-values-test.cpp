/*
 * Exercises register selections, which are bit masks packed into the chip's structures, and lists
 * of register values in text form. The selection tests change the same struct step by step, so an
 * expected mask depends on the steps before it. The value tests cover parsing and printing, then
 * the order a valid list must have, then arguments that add to the result of an earlier one. No
 * chip is needed.
 */
#include "fundamental/memory-blocks.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-pcr-values.h"

#include <errno.h>
#include <gtest/gtest.h>

namespace {

// Takes ownership of the text and frees it after copying. A null pointer becomes "(none)", so that
// it can't pass for an empty text.
std::string taken(char *text) {
    const std::string result = text ? text : "(none)";
    free(text);
    return result;
}

TEST(PcrSelections, OneBank) {
    TPMS_PCR_SELECTION s;
    // Three bytes select 3 * 8 = 24 registers, so bit 24 has no place and is dropped.
    tpm2_tpms_pcr_selection_from_mask(1u << 24 | 0x800081, TPM2_ALG_SHA256, &s);
    EXPECT_EQ(s.sizeofSelect, 3);
    EXPECT_EQ(tpm2_tpms_pcr_selection_to_mask(&s), 0x800081u);
    EXPECT_EQ(taken(tpm2_tpms_pcr_selection_to_string(&s)), "sha256(0+7+23)");
    // Without bit 23 and with bit 1, 0x800081 becomes 0x83, which is three registers.
    tpm2_tpms_pcr_selection_sub_mask(&s, 0x800000);
    tpm2_tpms_pcr_selection_add_mask(&s, 2);
    EXPECT_TRUE(tpm2_tpms_pcr_selection_has_mask(&s, 0x83));
    EXPECT_EQ(tpm2_tpms_pcr_selection_weight(&s), 3u);
    TPMS_PCR_SELECTION other;
    tpm2_tpms_pcr_selection_from_mask(4, TPM2_ALG_SHA256, &other);
    // The first selection takes in the second, which is emptied: 0x04 | 0x83 = 0x87. Moving a
    // selection onto itself must not empty it.
    tpm2_tpms_pcr_selection_move(&other, &s);
    tpm2_tpms_pcr_selection_move(&other, &other);
    EXPECT_EQ(tpm2_tpms_pcr_selection_to_mask(&other), 0x87u);
    EXPECT_EQ(tpm2_tpms_pcr_selection_weight(&s), 0u);
}

TEST(PcrSelections, SeveralBanks) {
    TPML_PCR_SELECTION l = {};
    EXPECT_EQ(taken(tpm2_tpml_pcr_selection_to_string(&l)), "[]");
    // A list from elsewhere may have a bank in pieces.
    l.count = TPM2_NUM_PCR_BANKS;
    // Even bits go to SHA-256 and odd ones to SHA-1, one bit an entry, which makes 0x5555 and
    // 0xaaaa.
    for (unsigned i = 0; i < l.count; i++)
        tpm2_tpms_pcr_selection_from_mask(1u << i, i % 2 ? TPM2_ALG_SHA1 : TPM2_ALG_SHA256,
                                          &l.pcrSelections[i]);
    // Reading gathers the pieces of a bank but leaves the list as it was, still with 16 entries.
    EXPECT_EQ(tpm2_tpml_pcr_selection_to_mask(&l, TPM2_ALG_SHA256), 0x5555u);
    EXPECT_EQ(l.count, 16u);
    EXPECT_EQ(tpm2_tpml_pcr_selection_weight(&l), 16u);

    // Adding joins the pieces first, so the full list shrinks to SHA-256, SHA-1 and the new
    // SHA-384.
    tpm2_tpml_pcr_selection_add_mask(&l, TPM2_ALG_SHA384, 1);
    EXPECT_EQ(l.count, 3u);
    EXPECT_TRUE(tpm2_tpml_pcr_selection_has_mask(&l, TPM2_ALG_SHA1, 0xaaaa));
    // A bank left without registers is not printed.
    tpm2_tpml_pcr_selection_sub_mask(&l, TPM2_ALG_SHA1, 0xffff);
    tpm2_tpml_pcr_selection_sub_mask(&l, TPM2_ALG_SHA256, 0x5554);
    EXPECT_EQ(taken(tpm2_tpml_pcr_selection_to_string(&l)), "[sha256(0),sha384(0)]");
}

TEST(PcrValues, Texts) {
    const std::string digits(64, 'a');
    // Errors stand as text beside the results: -22 is -EINVAL and -32 is -EPIPE, here for an odd
    // number of digits. The 130 digits make 65 bytes, one more than a SHA-512 digest has.
    for (const auto &[text, expected] : std::initializer_list<std::pair<std::string, std::string>>{
             {"7", "7"},
             {"kernel-boot:SHA256", "11:sha256"},
             {"0x7:sha256=0X" + digits, "7:sha256=" + digits},
             {"0,7+14", "0+7+14"},
             {"", ""},
             {"24", "-22"},
             {"7:md5", "-22"},
             {"7:sha256=0", "-32"},
             {"7:sha512=" + std::string(130, '0'), "-22"}}) {
        OwnedBlock<Tpm2PCRValue> values;
        size_t n;
        const int r = tpm2_pcr_values_from_string(text.c_str(), Out(values), &n);
        EXPECT_EQ(r < 0 ? std::to_string(r) : taken(tpm2_pcr_values_to_string(values.get(), n)), expected)
            << text;
    }
}

TEST(PcrValues, Validity) {
    const auto valid = [](std::vector<Tpm2PCRValue> values) {
        return tpm2_pcr_values_valid(values.data(), values.size());
    };
    const TPM2B_DIGEST sha256 = {.size = 32, .buffer = {}}, sha1 = {.size = 20, .buffer = {}};
    // Values are sorted by bank, then by register, without duplicates. A digest may be empty,
    // otherwise its size must fit the bank.
    EXPECT_TRUE(valid({{0, TPM2_ALG_SHA1, sha1}, {0, TPM2_ALG_SHA256, {}}, {7, TPM2_ALG_SHA256, sha256}}));
    EXPECT_FALSE(valid({{7, TPM2_ALG_SHA256, {}}, {0, TPM2_ALG_SHA1, {}}}));
    EXPECT_FALSE(valid({{0, TPM2_ALG_SHA256, {}}, {0, TPM2_ALG_SHA256, {}}}));
    EXPECT_FALSE(valid({{9, TPM2_ALG_SHA256, {}}, {7, TPM2_ALG_SHA256, {}}}));
    EXPECT_FALSE(valid({{24, TPM2_ALG_SHA256, {}}}));
    EXPECT_FALSE(valid({{0, TPM2_ALG_SHA256, sha1}}));
    EXPECT_FALSE(valid({{0, 0, sha1}}));
    EXPECT_TRUE(tpm2_pcr_values_valid(nullptr, 0));
    EXPECT_FALSE(tpm2_pcr_values_valid(nullptr, 1));
}

TEST(PcrValues, Arguments) {
    OwnedBlock<Tpm2PCRValue> values;
    size_t n = 0;
    // Register 11 takes the bank that is named for 7, and the appended 4 takes the one already in
    // the list. The result is sorted again.
    EXPECT_EQ(tpm2_parse_pcr_argument("11+7:sha384", Out(values), &n), 0);
    EXPECT_EQ(tpm2_parse_pcr_argument_append("4", InOut(values), &n), 0);
    EXPECT_EQ(taken(tpm2_pcr_values_to_string(values.get(), n)), "4:sha384+7:sha384+11:sha384");
    EXPECT_EQ(tpm2_parse_pcr_argument_append("7", InOut(values), &n), -EINVAL);
    EXPECT_EQ(n, 3u);

    // UINT32_MAX means that there is no mask yet, so the first argument replaces it. Later ones
    // are added: 0x81 | 0x02 = 0x83.
    uint32_t mask = UINT32_MAX;
    EXPECT_EQ(tpm2_parse_pcr_argument_to_mask("7+0", &mask), 0);
    EXPECT_EQ(mask, 0x81u);
    EXPECT_EQ(tpm2_parse_pcr_argument_to_mask("1:sha1", &mask), 0);
    EXPECT_EQ(mask, 0x83u);
    // One mask can't tell two banks apart.
    EXPECT_EQ(tpm2_parse_pcr_argument_to_mask("1:sha1+2:sha256", &mask), -EINVAL);
    // An empty argument sets the mask to zero instead of keeping 0x83.
    EXPECT_EQ(tpm2_parse_pcr_argument_to_mask("", &mask), 0);
    EXPECT_EQ(mask, 0u);
}

} // namespace
