#pragma once
// What this system has of a TPM 2.0 chip (the firmware's word for it, the kernel's driver, our own
// libraries), and what it does with one: secrets are sealed so that only this chip opens them, and only while
// its registers (PCRs) hold the right values.
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"
#include "shared/security/tpm2-structures.h"

#include <stddef.h>

struct JsonVariant;
struct Tpm2Context;
struct Tpm2PCRLockPolicy;

enum Tpm2Support : unsigned {
    TPM2_SUPPORT_NONE = 0,
    TPM2_SUPPORT_FIRMWARE = 1u << 0,
    TPM2_SUPPORT_DRIVER = 1u << 1,
    TPM2_SUPPORT_SYSTEM = 1u << 2, // this build can use one
    TPM2_SUPPORT_SUBSYSTEM = 1u << 3,
    TPM2_SUPPORT_LIBRARIES = 1u << 4,
    TPM2_SUPPORT_FULL = (1u << 5) - 1,
};
CV_FLAGS(Tpm2Support);

CV_API_BEGIN
Tpm2Support tpm2_support(void);

// A connection to the chip; NULL: the usual device.
int tpm2_context_new(const char *device, Tpm2Context **ret_context);
Tpm2Context *tpm2_context_unref(Tpm2Context *c);

int tpm2_get_best_pcr_bank(Tpm2Context *c, uint32_t mask, uint16_t *ret_bank);
void tpm2_tpml_pcr_selection_from_mask(uint32_t mask, uint16_t hash, TPML_PCR_SELECTION *ret);
int tpm2_pcr_read(Tpm2Context *c, const TPML_PCR_SELECTION *selection, Tpm2PCRValue **ret_values,
                  size_t *ret_n);

// The key that signs register values in advance, and its signatures; NULL: the usual files.
int tpm2_load_pcr_public_key(const char *path, void **ret_pubkey, size_t *ret_pubkey_size);
int tpm2_load_pcr_signature(const char *path, JsonVariant **ret);
int tpm2_tpm2b_public_from_pem(const void *pem, size_t pem_size, TPM2B_PUBLIC *ret);

int tpm2_calculate_sealing_policy(const Tpm2PCRValue *pcr_values, size_t n_pcr_values,
                                  const TPM2B_PUBLIC *public_key, bool use_pin,
                                  const Tpm2PCRLockPolicy *pcrlock_policy, TPM2B_DIGEST *digest);
int tpm2_seal(Tpm2Context *c, uint32_t seal_key_handle, const TPM2B_DIGEST *policy, const char *pin,
              void **ret_secret, size_t *ret_secret_size, void **ret_blob, size_t *ret_blob_size,
              uint16_t *ret_primary_alg, void **ret_srk_buf, size_t *ret_srk_buf_size);
int tpm2_unseal(Tpm2Context *c, uint32_t hash_pcr_mask, uint16_t pcr_bank, const void *pubkey,
                size_t pubkey_size, uint32_t pubkey_pcr_mask, JsonVariant *signature, const char *pin,
                const Tpm2PCRLockPolicy *pcrlock_policy, uint16_t primary_alg, const void *blob,
                size_t blob_size, const void *known_policy_hash, size_t known_policy_hash_size,
                const void *srk_buf, size_t srk_buf_size, void **ret_secret, size_t *ret_secret_size);
CV_API_END

using OwnedTpm2 = Owned<Tpm2Context, tpm2_context_unref>;
