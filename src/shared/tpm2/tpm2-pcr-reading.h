#pragma once
// What the chip's registers (PCRs) hold, and which of its banks the firmware has filled.
#include "shared/tpm2/tpm2-context.h"

CV_API_BEGIN
// Registers that the chip doesn't have are left out. The list is valid in the sense of tpm2-pcr-values.h.
int tpm2_pcr_read(Tpm2Context *c, const TPML_PCR_SELECTION *selection, Tpm2PCRValue **ret_values,
                  size_t *ret_n);
// Fills in values, and the best bank where none is named at all.
int tpm2_pcr_read_missing_values(Tpm2Context *c, Tpm2PCRValue *values, size_t n);

// The bank to bind secrets to: SHA-256, or SHA-1 where the firmware serves only that one.
int tpm2_get_best_pcr_bank(Tpm2Context *c, uint32_t mask, TPMI_ALG_HASH *ret_bank);
// The banks to measure into; returns how many.
int tpm2_get_good_pcr_banks(Tpm2Context *c, uint32_t mask, TPMI_ALG_HASH **ret_banks);
// By OpenSSL's names, in lower case.
int tpm2_get_good_pcr_banks_strv(Tpm2Context *c, uint32_t mask, char ***ret);
CV_API_END

// 1: the firmware has measured something into one of the registers.
int tpm2_pcr_mask_good(Tpm2Context *c, TPMI_ALG_HASH bank, uint32_t mask);
