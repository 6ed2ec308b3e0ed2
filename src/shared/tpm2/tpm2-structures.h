#pragma once
// The chip's structures as its libraries declare them, and our record of a register's value.
#include <stdint.h>
#include <tss2/tss2_tpm2_types.h>

constexpr unsigned TPM2_PCRS_MAX = 24;
constexpr bool TPM2_PCR_MASK_VALID(uint32_t mask) { return mask < 1u << TPM2_PCRS_MAX; }

constexpr TPM2_HANDLE TPM2_SRK_HANDLE = 0x81000001; // where every system expects the storage root key

struct Tpm2PCRValue {
    uint32_t index;
    TPM2_ALG_ID hash;   // 0: not chosen yet
    TPM2B_DIGEST value; // without bytes: not known yet
};
