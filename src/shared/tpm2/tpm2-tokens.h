#pragma once
// What is stored with an encrypted volume about the secret that the chip has sealed for it: a JSON object.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>
#include <stdint.h>

struct JsonVariant;

enum Tpm2TokenFlags : uint32_t {
    TPM2_FLAGS_USE_PIN = 1u << 0,
    TPM2_FLAGS_USE_PCRLOCK = 1u << 1,
};
CV_FLAGS(Tpm2TokenFlags);

CV_API_BEGIN
// Registers (PCRs) as an array of their indexes.
int tpm2_make_pcr_json_array(uint32_t mask, JsonVariant **ret);
int tpm2_parse_pcr_json_array(JsonVariant *v, uint32_t *ret_mask);

// Returns the key slot.
int tpm2_make_luks2_json(int keyslot, uint32_t hash_pcr_mask, uint16_t pcr_bank, const void *pubkey,
                         size_t pubkey_size, uint32_t pubkey_pcr_mask, uint16_t primary_alg, const void *blob,
                         size_t blob_size, const void *policy_hash, size_t policy_hash_size, const void *salt,
                         size_t salt_size, const void *srk_buf, size_t srk_buf_size, Tpm2TokenFlags flags,
                         JsonVariant **ret);
// Each output may be NULL. Bank 0xffff: the token names none.
int tpm2_parse_luks2_json(JsonVariant *v, int *ret_keyslot, uint32_t *ret_hash_pcr_mask,
                          uint16_t *ret_pcr_bank, void **ret_pubkey, size_t *ret_pubkey_size,
                          uint32_t *ret_pubkey_pcr_mask, uint16_t *ret_primary_alg, void **ret_blob,
                          size_t *ret_blob_size, void **ret_policy_hash, size_t *ret_policy_hash_size,
                          void **ret_salt, size_t *ret_salt_size, void **ret_srk_buf,
                          size_t *ret_srk_buf_size, Tpm2TokenFlags *ret_flags);
CV_API_END
