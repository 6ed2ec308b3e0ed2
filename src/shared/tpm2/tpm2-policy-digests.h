#pragma once
// The names of keys and storage indexes, and the digests of policies, calculated without a chip. A policy
// session on the chip that takes the same steps ends with the same digest, and only then the chip opens what
// was sealed with it. A policy begins as 32 zero bytes; each step changes the digest in place.
#include "fundamental/api.h"
#include "shared/tpm2/tpm2-structures.h"

#include <stddef.h>

struct Tpm2PCRLockPolicy;

CV_API_BEGIN
int tpm2_calculate_pubkey_name(const TPMT_PUBLIC *public_key, TPM2B_NAME *ret_name);
int tpm2_calculate_nv_index_name(const TPMS_NV_PUBLIC *nvpublic, TPM2B_NAME *ret_name);

int tpm2_calculate_policy_auth_value(TPM2B_DIGEST *digest);
int tpm2_calculate_policy_authorize_nv(const TPM2B_NV_PUBLIC *public_info, TPM2B_DIGEST *digest);
int tpm2_calculate_policy_pcr(const Tpm2PCRValue *pcr_values, size_t n_pcr_values, TPM2B_DIGEST *digest);
// These two forget what came before them.
int tpm2_calculate_policy_authorize(const TPM2B_PUBLIC *public_key, const TPM2B_DIGEST *policy_ref,
                                    TPM2B_DIGEST *digest);
int tpm2_calculate_policy_or(const TPM2B_DIGEST *branches, size_t n_branches, TPM2B_DIGEST *digest);

// All that a sealed secret can be bound to, as tpm2_unseal() will ask for it.
int tpm2_calculate_sealing_policy(const Tpm2PCRValue *pcr_values, size_t n_pcr_values,
                                  const TPM2B_PUBLIC *public_key, bool use_pin,
                                  const Tpm2PCRLockPolicy *pcrlock_policy, TPM2B_DIGEST *digest);
CV_API_END

// A policy without steps.
constexpr TPM2B_DIGEST empty_policy() { return {.size = TPM2_SHA256_DIGEST_SIZE, .buffer = {}}; }
constexpr size_t TPM2_POLICY_BRANCHES_MAX = 8; // of one PolicyOR

void log_policy_branch(const char *what, size_t number, const TPM2B_DIGEST &digest);
