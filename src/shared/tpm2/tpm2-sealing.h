#pragma once
// Secrets that only this chip opens, and only while its registers (PCRs) hold the right values or a PIN is
// given. A new secret is made when something is sealed; it serves as a key for the real data.
#include "fundamental/api.h"
#include "shared/tpm2/tpm2-structures.h"

#include <stddef.h>

struct JsonVariant;
struct Tpm2Context;
struct Tpm2PCRLockPolicy;

CV_API_BEGIN
// The policy's digest comes from tpm2_calculate_sealing_policy(). The key to seal below is named by its
// handle, 0 being the storage root key, and comes back as srk_buf. Without that output a key is made from a
// template instead, which *ret_primary_alg tells. Secrets are erased by the caller.
int tpm2_seal(Tpm2Context *c, uint32_t seal_key_handle, const TPM2B_DIGEST *policy, const char *pin,
              void **ret_secret, size_t *ret_secret_size, void **ret_blob, size_t *ret_blob_size,
              uint16_t *ret_primary_alg, void **ret_srk_buf, size_t *ret_srk_buf_size);

// Bank 0xffff: the best one. The public key (PEM) and the signature document permit register values that were
// signed in advance. -EPERM: the registers or the kinds of protection aren't those that the secret was sealed
// with, -ENOLCK: the chip refuses everything for a while.
int tpm2_unseal(Tpm2Context *c, uint32_t hash_pcr_mask, uint16_t pcr_bank, const void *pubkey,
                size_t pubkey_size, uint32_t pubkey_pcr_mask, JsonVariant *signature, const char *pin,
                const Tpm2PCRLockPolicy *pcrlock_policy, uint16_t primary_alg, const void *blob,
                size_t blob_size, const void *known_policy_hash, size_t known_policy_hash_size,
                const void *srk_buf, size_t srk_buf_size, void **ret_secret, size_t *ret_secret_size);
CV_API_END
