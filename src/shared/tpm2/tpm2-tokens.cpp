/*
 * Converts between the data needed to unseal a volume's secret and the JSON token stored with the
 * volume. tpm2_make_luks2_json() writes the object and tpm2_parse_luks2_json() reads it back, both
 * turning register masks into arrays of indexes or back through the two array functions. Some
 * fields are optional and get a default on reading, so writer and parser must agree on names,
 * encodings and defaults. The names mix "tpm2-" and "tpm2_" and have to be spelled alike on both
 * sides.
 */
#include "shared/tpm2/tpm2-tokens.h"

#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/disks/disk-encryption.h"
#include "shared/json/json-build.h"
#include "shared/json/json-edit.h"
#include "shared/json/json-value.h"
#include "shared/tpm2/tpm2-names.h"
#include "shared/tpm2/tpm2-structures.h"

int tpm2_make_pcr_json_array(uint32_t mask, JsonVariant **ret) {
    check(ret);
    OwnedJson registers;
    // Starting from an empty array makes a mask of 0 come out as [] and not as a null variant.
    // 0x85 gives [0, 2, 7], since the bits are visited upwards.
    TRY(json_build(Out(registers), JSON_BUILD_ARRAY()));
    for (unsigned index = 0; index < TPM2_PCRS_MAX; index++)
        if (mask & 1u << index)
            TRY(json_variant_append_arrayb(InOut(registers), JSON_BUILD_INTEGER(index)));
    *ret = registers.release();
    return 0;
}

// Lets a check log its reason and return -EINVAL in one statement.
static int refuse(const char *reason) { return log_debug_errno(synthetic_errno(EINVAL), "%s", reason); }

int tpm2_parse_pcr_json_array(JsonVariant *v, uint32_t *ret_mask) {
    if (!json_variant_is_array(v))
        return refuse("TPM2 PCR array is not a JSON array.");
    uint32_t mask = 0;
    for (JsonVariant *element : json_elements(v)) {
        if (!json_variant_is_unsigned(element))
            return refuse("TPM2 PCR is not an unsigned integer.");
        const uint64_t index = json_variant_unsigned(element);
        // Has to come before the shift, which is undefined from 32 up. The index is 64 bits wide
        // because the JSON may hold such large numbers.
        if (index >= TPM2_PCRS_MAX)
            return log_debug_errno(synthetic_errno(EINVAL), "TPM2 PCR number out of range: %lu", index);
        // Order and duplicates make no difference: [7, 0, 7] gives 0x81. An empty array gives 0.
        mask |= 1u << index;
    }
    // Without an output the call just validates the array.
    if (ret_mask)
        *ret_mask = mask;
    return 0;
}

int tpm2_make_luks2_json(int keyslot, uint32_t hash_pcr_mask, uint16_t pcr_bank, const void *pubkey,
                         size_t pubkey_size, uint32_t pubkey_pcr_mask, uint16_t primary_alg, const void *blob,
                         size_t blob_size, const void *policy_hash, size_t policy_hash_size, const void *salt,
                         size_t salt_size, const void *srk_buf, size_t srk_buf_size, Tpm2TokenFlags flags,
                         JsonVariant **ret) {
    check((blob || blob_size == 0) && (policy_hash || policy_hash_size == 0) && (pubkey || pubkey_size == 0));
    // LUKS2 tokens list their key slots as strings, so slot 3 is written as ["3"].
    const OwnedString keyslot_text = TRY_NEW(format_text("%i", keyslot));
    OwnedJson hash_pcrs, signed_pcrs, token;
    TRY(tpm2_make_pcr_json_array(hash_pcr_mask, Out(hash_pcrs)));
    // With a mask of 0 signed_pcrs stays null, which also keeps the public key out of the token,
    // even if one was passed.
    if (pubkey_pcr_mask != 0)
        TRY(tpm2_make_pcr_json_array(pubkey_pcr_mask, Out(signed_pcrs)));
    // Either name may be null. Its field is then left out, and the parser falls back to its
    // default.
    const char *bank = tpm2_hash_alg_to_string(pcr_bank), *algorithm = tpm2_asym_alg_to_string(primary_alg);
    TRY(json_build(
        Out(token),
        JSON_BUILD_OBJECT(
            JSON_BUILD_PAIR_STRING("type", "corvane-tpm2"),
            JSON_BUILD_PAIR("keyslots", JSON_BUILD_ARRAY(JSON_BUILD_STRING(keyslot_text.get()))),
            JSON_BUILD_PAIR("tpm2-blob", JSON_BUILD_BASE64(blob, blob_size)),
            JSON_BUILD_PAIR_VARIANT("tpm2-pcrs", hash_pcrs.get()),
            JSON_BUILD_PAIR_IF(bank, "tpm2-pcr-bank", JSON_BUILD_STRING(bank)),
            JSON_BUILD_PAIR_IF(algorithm, "tpm2-primary-alg", JSON_BUILD_STRING(algorithm)),
            JSON_BUILD_PAIR("tpm2-policy-hash", JSON_BUILD_HEX(policy_hash, policy_hash_size)),
            JSON_BUILD_PAIR_BOOLEAN("tpm2-pin", flags & TPM2_FLAGS_USE_PIN),
            JSON_BUILD_PAIR_BOOLEAN("tpm2_pcrlock", flags & TPM2_FLAGS_USE_PCRLOCK),
            JSON_BUILD_PAIR_IF(signed_pcrs, "tpm2_pubkey_pcrs", JSON_BUILD_VARIANT(signed_pcrs.get())),
            JSON_BUILD_PAIR_IF(signed_pcrs, "tpm2_pubkey", JSON_BUILD_BASE64(pubkey, pubkey_size)),
            JSON_BUILD_PAIR_IF(salt, "tpm2_salt", JSON_BUILD_BASE64(salt, salt_size)),
            JSON_BUILD_PAIR_IF(srk_buf, "tpm2_srk", JSON_BUILD_BASE64(srk_buf, srk_buf_size)))));
    if (ret)
        *ret = token.release();
    return keyslot;
}

// An optional member in base64.
static int read_base64(JsonVariant *v, const char *name, const char *failure, PlainBytes &ret) {
    // A missing member is no error and leaves ret as it was, so the caller has to test for a field
    // that it can't do without.
    JsonVariant *member = json_variant_by_key(v, name);
    if (!member)
        return 0;
    const int r = json_variant_unbase64(member, Out(ret.data), &ret.size);
    return r < 0 ? log_debug_errno(r, "%s", failure) : 0;
}

// An optional member that names an algorithm.
static int read_algorithm(JsonVariant *v, const char *name, int (*from_string)(const char *),
                          const char *wrong_type, const char *what, uint16_t &algorithm) {
    // If the member is missing, algorithm keeps what the caller put there, which serves as the
    // default.
    JsonVariant *member = json_variant_by_key(v, name);
    if (!member)
        return 0;
    if (!json_variant_is_string(member))
        return refuse(wrong_type);
    const int r = from_string(json_variant_string(member));
    if (r < 0)
        return log_debug_errno(r, "%s invalid or not supported: %s", what, json_variant_string(member));
    // Negative results were errors, and the chip's algorithm identifiers are 16 bits wide, so the
    // cast loses nothing.
    algorithm = static_cast<uint16_t>(r);
    return 0;
}

static int read_flag(JsonVariant *v, const char *name, const char *wrong_type, Tpm2TokenFlags flag,
                     Tpm2TokenFlags &flags) {
    JsonVariant *member = json_variant_by_key(v, name);
    if (!member)
        return 0;
    if (!json_variant_is_boolean(member))
        return refuse(wrong_type);
    // False and a missing member come to the same: the bit stays clear.
    flags |= flag_if(json_variant_boolean(member), flag);
    return 0;
}

static void hand_over(PlainBytes &bytes, void **ret, size_t *ret_size) {
    // The buffer now belongs to the caller. Without an output it stays with bytes and is freed
    // along with it.
    if (ret)
        *ret = bytes.data.release();
    if (ret_size)
        *ret_size = bytes.size;
}
template <typename Value> static void hand_over(Value value, Value *ret) {
    if (ret)
        *ret = value;
}

int tpm2_parse_luks2_json(JsonVariant *v, int *ret_keyslot, uint32_t *ret_hash_pcr_mask,
                          uint16_t *ret_pcr_bank, void **ret_pubkey, size_t *ret_pubkey_size,
                          uint32_t *ret_pubkey_pcr_mask, uint16_t *ret_primary_alg, void **ret_blob,
                          size_t *ret_blob_size, void **ret_policy_hash, size_t *ret_policy_hash_size,
                          void **ret_salt, size_t *ret_salt_size, void **ret_srk_buf,
                          size_t *ret_srk_buf_size, Tpm2TokenFlags *ret_flags) {
    check(v);
    int keyslot = -1;
    // The key slot is looked up only if wanted, so a token without a usable one can still be read
    // by callers who don't ask for it. For the others -EUCLEAN replaces the original error and
    // marks a token to skip.
    if (ret_keyslot) {
        keyslot = cryptsetup_get_keyslot_from_token(v);
        if (keyslot < 0) {
            log_debug_errno(keyslot,
                            "Failed to extract keyslot index from TPM2 JSON data token, skipping: %m");
            return -EUCLEAN;
        }
    }

    // hash_pcr_mask needs no initial value: its field is required, and the function returns unless
    // the array was parsed.
    uint32_t hash_pcr_mask, pubkey_pcr_mask = 0;
    JsonVariant *member = json_variant_by_key(v, "tpm2-pcrs");
    if (!member)
        return refuse("TPM2 token data lacks 'tpm2-pcrs' field.");
    int r = tpm2_parse_pcr_json_array(member, &hash_pcr_mask);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse TPM2 PCR mask: %m");

    // Tokens were written without these two before there was a choice.
    uint16_t pcr_bank = UINT16_MAX, primary_alg = TPM2_ALG_ECC;
    TRY(read_algorithm(v, "tpm2-pcr-bank", tpm2_hash_alg_from_string, "TPM2 PCR bank is not a string.",
                       "TPM2 PCR bank", pcr_bank));
    TRY(read_algorithm(v, "tpm2-primary-alg", tpm2_asym_alg_from_string,
                       "TPM2 primary key algorithm is not a string.", "TPM2 asymmetric algorithm",
                       primary_alg));

    PlainBytes blob, policy_hash, salt, pubkey, srk;
    // read_base64() passes over a missing member in silence, so this required one is tested first.
    if (!json_variant_by_key(v, "tpm2-blob"))
        return refuse("TPM2 token data lacks 'tpm2-blob' field.");
    TRY(read_base64(v, "tpm2-blob", "Invalid base64 data in 'tpm2-blob' field.", blob));
    member = json_variant_by_key(v, "tpm2-policy-hash");
    if (!member)
        return refuse("TPM2 token data lacks 'tpm2-policy-hash' field.");
    // The policy hash is in hex, unlike the other binary fields, and the writer does the same.
    TRY(json_variant_unhex(member, Out(policy_hash.data), &policy_hash.size));

    Tpm2TokenFlags flags = {};
    TRY(read_flag(v, "tpm2-pin", "TPM2 PIN policy is not a boolean.", TPM2_FLAGS_USE_PIN, flags));
    TRY(read_flag(v, "tpm2_pcrlock", "TPM2 pclock policy is not a boolean.", TPM2_FLAGS_USE_PCRLOCK, flags));
    TRY(read_base64(v, "tpm2_salt", "Invalid base64 data in 'tpm2_salt' field.", salt));

    member = json_variant_by_key(v, "tpm2_pubkey_pcrs");
    // Without this field the mask stays 0, which means that no registers are covered by
    // signatures.
    if (member)
        TRY(tpm2_parse_pcr_json_array(member, &pubkey_pcr_mask));
    TRY(read_base64(v, "tpm2_pubkey", "Failed to decode PCR public key.", pubkey));
    // A mask without a key is of no use, as signatures for those registers couldn't be checked. A
    // key without a mask is accepted.
    if (pubkey_pcr_mask != 0 && !pubkey.data)
        return refuse("Public key PCR mask set, but not public key included in JSON data, refusing.");
    // May be missing, since tpm2_seal() returns a serialized parent only on request. srk then
    // stays without data.
    TRY(read_base64(v, "tpm2_srk", "Invalid base64 data in 'tpm2_srk' field.", srk));

    // Nothing can fail from here on. After an earlier return no output has been touched, and the
    // buffers are freed with the locals.
    hand_over(keyslot, ret_keyslot);
    hand_over(hash_pcr_mask, ret_hash_pcr_mask);
    hand_over(pcr_bank, ret_pcr_bank);
    hand_over(pubkey, ret_pubkey, ret_pubkey_size);
    hand_over(pubkey_pcr_mask, ret_pubkey_pcr_mask);
    hand_over(primary_alg, ret_primary_alg);
    hand_over(blob, ret_blob, ret_blob_size);
    hand_over(policy_hash, ret_policy_hash, ret_policy_hash_size);
    hand_over(salt, ret_salt, ret_salt_size);
    hand_over(srk, ret_srk_buf, ret_srk_buf_size);
    hand_over(flags, ret_flags);
    return 0;
}
