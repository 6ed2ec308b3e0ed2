/*
 * Turns a PCR argument in text form into a list of register values, an extension of an earlier
 * list, or a bit mask of registers. The three entry points share one path: parse, give entries
 * without a bank a default, sort, then check the list as a whole. Results are handed over only
 * after the last step that can fail, so a failed call leaves the caller's earlier list or mask as
 * it was.
 */
#include "shared/tpm2/tpm2-pcr-values.h"

#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <algorithm>
#include <span>

void tpm2_pcr_values_apply_default_hash_alg(Tpm2PCRValue *pcr_values, size_t n) {
    check(pcr_values || n == 0);
    const std::span values(pcr_values, n);
    const auto first =
        std::ranges::find_if(values, [](const Tpm2PCRValue &value) { return value.hash != 0; });
    // If no entry names a bank, all of them keep 0; entries with a bank of their own are not
    // touched.
    for (Tpm2PCRValue &value : values)
        if (value.hash == 0 && first != values.end())
            value.hash = first->hash;
}

// Makes what was read a valid list, if it can be one.
static int settle(Tpm2PCRValue *values, size_t n) {
    tpm2_pcr_values_apply_default_hash_alg(values, n);
    tpm2_sort_pcr_values(values, n);
    if (!tpm2_pcr_values_valid(values, n))
        return log_error_errno(synthetic_errno(EINVAL), "Parsed PCR values are not valid.");
    return 0;
}

int tpm2_parse_pcr_argument(const char *arg, Tpm2PCRValue **ret_pcr_values, size_t *ret_n_pcr_values) {
    check(arg && ret_pcr_values && ret_n_pcr_values);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n;
    const int r = tpm2_pcr_values_from_string(arg, Out(values), &n);
    if (r < 0)
        return log_error_errno(r, "Could not parse PCR values from '%s': %m", arg);
    TRY(settle(values.get(), n));
    *ret_pcr_values = values.release();
    *ret_n_pcr_values = n;
    return 0;
}

int tpm2_parse_pcr_argument_append(const char *arg, Tpm2PCRValue **pcr_values, size_t *n_pcr_values) {
    check(pcr_values && n_pcr_values);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n;
    TRY(tpm2_parse_pcr_argument(arg, Out(values), &n));
    // The older entries go behind the new ones, then the joined list is settled again, because a
    // bank named in one part also becomes the default for the other.
    if (*n_pcr_values > 0 && !greedy_realloc_append(*InOut(values), n, *pcr_values, *n_pcr_values))
        return log_oom();
    TRY(settle(values.get(), n));
    free(*pcr_values);
    *pcr_values = values.release();
    *n_pcr_values = n;
    return 0;
}

int tpm2_parse_pcr_argument_to_mask(const char *arg, uint32_t *mask) {
    check(mask);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n, n_banks;
    TRY(tpm2_parse_pcr_argument(arg, Out(values), &n));
    if (n == 0) {
        *mask = 0;
        return 0;
    }
    int r = tpm2_pcr_values_hash_count(values.get(), n, &n_banks);
    if (r < 0)
        return log_error_errno(r, "Could not get hash count from pcr values: %m");
    // A mask can't say which bank its bits belong to, so the registers must share one;
    // values[0].hash then stands for all.
    if (n_banks > 1)
        return log_error_errno(synthetic_errno(EINVAL), "Multiple PCR hash banks selected.");
    uint32_t added;
    // UINT32_MAX marks a mask that is not set yet and is replaced. Any other mask is extended:
    // 0x80 with registers 0 and 2 becomes 0x85.
    r = tpm2_pcr_values_to_mask(values.get(), n, values[0].hash, &added);
    if (r < 0)
        return log_error_errno(r, "Could not get pcr values mask: %m");
    *mask = *mask == UINT32_MAX ? added : *mask | added;
    return 0;
}
