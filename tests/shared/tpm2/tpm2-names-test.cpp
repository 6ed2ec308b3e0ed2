/*
 * Checks the lookups between numbers and names for hash algorithms, key types and registers, where
 * unknown input gives -EINVAL or, for a key type, a null pointer.
 */
#include "fundamental/memory-blocks.h"
#include "shared/tpm2/tpm2-names.h"

#include <errno.h>
#include <gtest/gtest.h>

namespace {

TEST(Tpm2Names, AlgorithmsAndRegisters) {
    EXPECT_EQ(tpm2_hash_alg_from_string("SHA256"), 0x0b);
    EXPECT_EQ(tpm2_hash_alg_from_string("sha-256"), -EINVAL);
    EXPECT_EQ(tpm2_hash_alg_from_string(nullptr), -EINVAL);
    EXPECT_EQ(tpm2_hash_alg_to_size(0x0c), 48);
    EXPECT_EQ(tpm2_hash_alg_to_size(0x12), -EINVAL);
    EXPECT_STREQ(tpm2_asym_alg_to_string(0x23), "ecc");
    EXPECT_EQ(tpm2_asym_alg_to_string(0x0b), nullptr);
    // Registers run from 0 to 23, so 24 is refused; hexadecimal is taken, but digits with other
    // text after them aren't.
    for (const auto &[text, index] : {std::pair{"kernel-boot", 11},
                                      {"application-support", 23},
                                      {"0x7", 7},
                                      {"24", -EINVAL},
                                      {"8x", -EINVAL},
                                      {"", -EINVAL}})
        EXPECT_EQ(tpm2_pcr_index_from_string(text), index) << text;
    // Set bits become numbers in rising order: 0x81 has bits 0 and 7, hence 0+7.
    for (const auto &[mask, text] : {std::pair{0u, ""}, {0x81u, "0+7"}, {0x800001u, "0+23"}})
        EXPECT_STREQ(OwnedString(tpm2_pcr_mask_to_string(mask)).get(), text);
}

} // namespace
