#pragma once
// Names of the chip's algorithms and of its registers. NULL or -EINVAL for what has none.
#include "fundamental/api.h"

#include <stdint.h>

CV_API_BEGIN
int tpm2_hash_alg_to_size(uint16_t alg);
const char *tpm2_hash_alg_to_string(uint16_t alg);
int tpm2_hash_alg_from_string(const char *name);
const char *tpm2_asym_alg_to_string(uint16_t alg);
int tpm2_asym_alg_from_string(const char *name);
const char *tpm2_sym_alg_to_string(uint16_t alg);
int tpm2_sym_alg_from_string(const char *name);
const char *tpm2_sym_mode_to_string(uint16_t mode);
int tpm2_sym_mode_from_string(const char *name);

const char *tpm2_pcr_index_to_string(unsigned index);
int tpm2_pcr_index_from_string(const char *text); // also a number
char *tpm2_pcr_mask_to_string(uint32_t mask);     // "0+7"
CV_API_END
