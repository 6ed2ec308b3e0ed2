#pragma once
// Policies that permit several values for each register (PCR), so that a secret still opens after an update
// that was foreseen. Their digest is kept in a storage index on the chip, where it can be replaced without
// sealing the secret again; a file says which index, and what it permits.
#include "fundamental/api.h"
#include "shared/tpm2/tpm2-pcr-predictions.h"

#include <stdio.h>
#include <sys/uio.h>

struct Tpm2Context;
struct Tpm2Handle;

struct Tpm2PCRLockPolicy {
    uint16_t algorithm; // the bank
    uint32_t nv_index;
    struct iovec nv_handle, nv_public,
        srk_handle;                       // as tpm2_serialize() and tpm2_marshal_nv_public() write them
    struct iovec pin_public, pin_private; // carried for the tools that write the file
    JsonVariant *prediction_json;
    Tpm2PCRPrediction prediction;
};

CV_API_BEGIN
// NULL: the usual file. Each output may be NULL.
int tpm2_pcrlock_search_file(const char *path, FILE **ret_file, char **ret_path);
// 1: loaded, 0: there is none.
int tpm2_pcrlock_policy_load(const char *path, Tpm2PCRLockPolicy *ret_policy);
void tpm2_pcrlock_policy_done(Tpm2PCRLockPolicy *policy);

// The combined policy over all registers of a prediction: its digest, which continues the given one, and the
// same steps in a session, which the chip accepts if each register holds one of its values. At most 8 values
// for a register: -E2BIG, -EBADMSG.
int tpm2_calculate_policy_super_pcr(const Tpm2PCRPrediction *prediction, uint16_t alg,
                                    TPM2B_DIGEST *pcr_policy);
int tpm2_policy_super_pcr(Tpm2Context *c, const Tpm2Handle *session, const Tpm2PCRPrediction *prediction,
                          uint16_t alg);
CV_API_END
