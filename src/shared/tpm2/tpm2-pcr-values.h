#pragma once
// Lists of registers (PCRs) with the bank and value of each, as far as they are known. Where a list has to be
// valid, it is sorted by bank and index and has nothing twice.
#include "fundamental/api.h"
#include "shared/tpm2/tpm2-structures.h"

#include <stddef.h>

CV_API_BEGIN
bool tpm2_pcr_value_valid(const Tpm2PCRValue *value);
bool tpm2_pcr_values_valid(const Tpm2PCRValue *values, size_t n);
bool tpm2_pcr_values_has_any_values(const Tpm2PCRValue *values, size_t n);
bool tpm2_pcr_values_has_all_values(const Tpm2PCRValue *values, size_t n);
void tpm2_sort_pcr_values(Tpm2PCRValue *values, size_t n);

// The text of one is "7", "7:sha256" or "7:sha256=0a1b…"; in lists "+" stands between them, when read also
// ",". What is read isn't checked against the rules of a valid list. -EINVAL: bad syntax.
int tpm2_pcr_value_from_string(const char *arg, Tpm2PCRValue *ret);
int tpm2_pcr_values_from_string(const char *arg, Tpm2PCRValue **ret_values, size_t *ret_n);
char *tpm2_pcr_value_to_string(const Tpm2PCRValue *value);
char *tpm2_pcr_values_to_string(const Tpm2PCRValue *values, size_t n);
void tpm2_log_debug_pcr_value(const Tpm2PCRValue *value, const char *msg);

// These take valid lists.
int tpm2_pcr_values_from_mask(uint32_t mask, TPMI_ALG_HASH hash, Tpm2PCRValue **ret_values, size_t *ret_n);
int tpm2_pcr_values_to_mask(const Tpm2PCRValue *values, size_t n, TPMI_ALG_HASH hash, uint32_t *ret_mask);
int tpm2_tpml_pcr_selection_from_pcr_values(const Tpm2PCRValue *values, size_t n,
                                            TPML_PCR_SELECTION *ret_selection, TPM2B_DIGEST **ret_values,
                                            size_t *ret_n_values);
int tpm2_pcr_values_hash_count(const Tpm2PCRValue *values, size_t n, size_t *ret_count); // of banks

// Arguments of command lines, in the same syntax. They give valid lists, in which registers without a bank
// have got the first one that is named. What goes wrong is logged as an error.
int tpm2_parse_pcr_argument(const char *arg, Tpm2PCRValue **ret_pcr_values, size_t *ret_n_pcr_values);
int tpm2_parse_pcr_argument_append(const char *arg, Tpm2PCRValue **pcr_values, size_t *n_pcr_values);
int tpm2_parse_pcr_argument_to_mask(const char *arg, uint32_t *mask); // adds; UINT32_MAX: nothing yet
void tpm2_pcr_values_apply_default_hash_alg(Tpm2PCRValue *pcr_values, size_t n);
CV_API_END
