/*
 * Checks, sorts, reads and prints lists of registers, and converts them to and from bit masks and
 * into the selection structure that the chip's commands take. An entry whose value has size 0 is a
 * register with no known value, and text that names no bank leaves the bank at 0. Reading keeps
 * entries in the order of the text, so such a list may need sorting before the conversions accept
 * it. Those that take a list run tpm2_pcr_values_valid() first and rely on it when they shift by
 * an index. Lists and texts handed out belong to the caller.
 */
#include "shared/tpm2/tpm2-pcr-values.h"

#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-names.h"
#include "shared/tpm2/tpm2-pcr-selections.h"

#include <algorithm>
#include <bit>
#include <span>
#include <tuple>

bool tpm2_pcr_value_valid(const Tpm2PCRValue *value) {
    check(value);
    // The bound keeps 1u << index inside the 32 bits of a mask, which the conversions below depend
    // on.
    if (value->index >= TPM2_PCRS_MAX) {
        log_debug("PCR index %u invalid.", value->index);
        return false;
    }
    if (value->value.size == 0)
        return true;
    // A known bank needs its exact size, 32 bytes for sha256. A bank without a known size gives a
    // negative number, which can't equal the unsigned size, so it ends in false too, only without
    // the message about sizes.
    const int expected = tpm2_hash_alg_to_size(value->hash);
    if (expected == value->value.size)
        return true;
    if (expected >= 0)
        log_debug("PCR hash 0x%x expected size %d does not match actual size %u.", value->hash, expected,
                  value->value.size);
    return false;
}

// The bank's number counts before the index, so register 7 of sha1 (4) comes before register 0 of
// sha256 (11). The order is strict: an equal pair fails as well, which is how duplicates are
// found.
static bool is_in_order(const Tpm2PCRValue &previous, const Tpm2PCRValue &value) {
    if (previous.hash > value.hash)
        log_debug("PCR values not in ascending order, hash %u is after %u.", value.hash, previous.hash);
    else if (previous.hash == value.hash && previous.index > value.index)
        log_debug("PCR values not in ascending order, hash %u index %u is after %u.", value.hash, value.index,
                  previous.index);
    else if (previous.hash == value.hash && previous.index == value.index)
        log_debug("PCR values contain duplicates for hash %u index %u.", value.hash, value.index);
    else
        return true;
    return false;
}

bool tpm2_pcr_values_valid(const Tpm2PCRValue *values, size_t n) {
    if (!values)
        return n == 0;
    // Comparing neighbours is enough. If each entry is strictly above the one before it, no
    // duplicate can be hidden further apart.
    for (size_t i = 0; i < n; i++)
        if (!tpm2_pcr_value_valid(&values[i]) || (i > 0 && !is_in_order(values[i - 1], values[i])))
            return false;
    return true;
}

static bool has_value(const Tpm2PCRValue &value) { return value.value.size > 0; }
bool tpm2_pcr_values_has_any_values(const Tpm2PCRValue *values, size_t n) {
    check(values || n == 0);
    return std::ranges::any_of(std::span(values, n), has_value);
}
bool tpm2_pcr_values_has_all_values(const Tpm2PCRValue *values, size_t n) {
    check(values || n == 0);
    // An empty list gives true here, but false from tpm2_pcr_values_has_any_values().
    return std::ranges::all_of(std::span(values, n), has_value);
}

void tpm2_sort_pcr_values(Tpm2PCRValue *values, size_t n) {
    check(values || n == 0);
    // The key is the same that is_in_order() compares. Duplicates end up side by side but stay in
    // the list, which is then still invalid.
    std::ranges::sort(std::span(values, n), {},
                      [](const Tpm2PCRValue &value) { return std::tuple(value.hash, value.index); });
}

// In "7:sha256=0a1b" the word up to ":" is the index, the one up to "=" the bank, and the rest the
// digits of the value. Parts left out stay zero, so "7" gives bank 0 and size 0. The two bytes of
// the example are accepted here, although tpm2_pcr_value_valid() wants 32 for sha256. *ret is
// written only on success.
int tpm2_pcr_value_from_string(const char *arg, Tpm2PCRValue *ret) {
    check(arg && ret);
    Tpm2PCRValue result = {};
    const char *rest = arg;
    OwnedString index, bank;
    int r = extract_first_word(&rest, Out(index), ":");
    if (r <= 0)
        return log_debug_errno(r < 0 ? r : -EINVAL, "Could not parse pcr value '%s': %m", or_empty(rest));
    r = tpm2_pcr_index_from_string(index.get());
    if (r < 0)
        return log_debug_errno(r, "Invalid pcr index '%s': %m", index.get());
    result.index = static_cast<uint32_t>(r);

    if (!is_empty(rest)) {
        r = extract_first_word(&rest, Out(bank), "=");
        if (r <= 0)
            return log_debug_errno(r < 0 ? r : -EINVAL, "Could not parse pcr hash algorithm '%s': %m",
                                   or_empty(rest));
        r = tpm2_hash_alg_from_string(bank.get());
        if (r < 0)
            return log_debug_errno(r, "Invalid pcr hash algorithm '%s': %m", bank.get());
        result.hash = static_cast<TPM2_ALG_ID>(r);
    }
    if (!is_empty(rest)) {
        const char *digits = startswith_no_case(rest, "0x");
        PlainBytes value;
        r = unhexmem(digits ? digits : rest, Out(value.data), &value.size);
        if (r < 0)
            return log_debug_errno(r, "Invalid pcr hash value '%s': %m", rest);
        // This has to come before the size is narrowed to 16 bits and the bytes are copied, as the
        // text may have more digits than the buffer holds.
        if (value.size > sizeof result.value.buffer) {
            log_debug("Size %zu larger than TPM2B_DIGEST buffer size %zu.", value.size,
                      sizeof result.value.buffer);
            return log_debug_errno(synthetic_errno(EINVAL), "PCR hash value size %zu too large.", value.size);
        }
        result.value.size = static_cast<uint16_t>(value.size);
        memcpy_safe(result.value.buffer, value.data.get(), value.size);
    }
    *ret = result;
    return 0;
}

int tpm2_pcr_values_from_string(const char *arg, Tpm2PCRValue **ret_values, size_t *ret_n) {
    check(arg && ret_values && ret_n);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n = 0;
    for (const char *rest = arg;;) {
        OwnedString word;
        const int r = extract_first_word(&rest, Out(word), ",+");
        if (r < 0)
            return log_debug_errno(r, "Could not parse pcr values '%s': %m", or_empty(rest));
        // The text is used up. If it had no words at all, the result is an empty list and still
        // success.
        if (r == 0)
            break;
        Tpm2PCRValue value;
        TRY(tpm2_pcr_value_from_string(word.get(), &value));
        if (!greedy_append(*InOut(values), n, value))
            return log_oom_debug();
    }
    *ret_values = values.release();
    *ret_n = n;
    return 0;
}

char *tpm2_pcr_value_to_string(const Tpm2PCRValue *value) {
    check(value);
    // Without a bank, or with one that has no name, only the index is printed, even if the entry
    // holds a value. Reading that text back gives less than went in.
    const char *bank = value->hash ? tpm2_hash_alg_to_string(value->hash) : nullptr;
    if (!bank)
        return format_text("%u", value->index).release();
    if (!has_value(*value))
        return format_text("%u:%s", value->index, bank).release();
    const OwnedString digits(hexmem(value->value.buffer, value->value.size));
    return digits ? format_text("%u:%s=%s", value->index, bank, digits.get()).release() : nullptr;
}

char *tpm2_pcr_values_to_string(const Tpm2PCRValue *values, size_t n) {
    check(values || n == 0);
    // Starting from "" makes an empty list print as an empty text, so that NULL is left to mean
    // failure.
    OwnedString text(strdup(""));
    for (const Tpm2PCRValue &value : std::span(values, n)) {
        const OwnedString one(tpm2_pcr_value_to_string(&value));
        if (!text || !one || !strextend_with_separator(InOut(text), "+", one.get()))
            return nullptr;
    }
    return text.release();
}

void tpm2_log_debug_pcr_value(const Tpm2PCRValue *value, const char *msg) {
    if (log_get_max_level() < LOG_DEBUG)
        return;
    const OwnedString text(tpm2_pcr_value_to_string(value));
    log_debug("%s: %s", msg ? msg : "PCR value", or_none(text.get()));
}

int tpm2_pcr_values_from_mask(uint32_t mask, TPMI_ALG_HASH hash, Tpm2PCRValue **ret_values, size_t *ret_n) {
    check(ret_values && ret_n);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n = 0;
    if (mask != 0) {
        values.reset(allocate_zeroed<Tpm2PCRValue>(static_cast<size_t>(std::popcount(mask))));
        if (!values)
            return log_oom_debug();
    }
    // Each round takes the lowest set bit and then clears it. For 0x81 there is room for two
    // entries: the first gets index 0, the mask becomes 0x80, the second gets index 7, and the
    // mask is 0. The indexes therefore rise, as a valid list needs.
    for (; mask != 0; mask &= mask - 1)
        values[n++] = {.index = static_cast<uint32_t>(std::countr_zero(mask)), .hash = hash, .value = {}};
    *ret_values = values.release();
    *ret_n = n;
    return 0;
}

int tpm2_pcr_values_to_mask(const Tpm2PCRValue *values, size_t n, TPMI_ALG_HASH hash, uint32_t *ret_mask) {
    check(ret_mask);
    if (!tpm2_pcr_values_valid(values, n))
        return log_debug_errno(synthetic_errno(EINVAL), "Invalid PCR values.");
    uint32_t mask = 0;
    // Entries of other banks are passed over without an error, so a mask of 0 can also mean that
    // the bank isn't in the list.
    for (const Tpm2PCRValue &value : std::span(values, n))
        if (value.hash == hash)
            mask |= 1u << value.index;
    *ret_mask = mask;
    return 0;
}

// The digests keep the order of the list, by bank and index. tpm2_calculate_policy_pcr() depends
// on that, because it hashes them one after the other. A register without a value goes in as a
// digest of size 0. Each output may be NULL, and none is set unless the whole conversion worked.
int tpm2_tpml_pcr_selection_from_pcr_values(const Tpm2PCRValue *values, size_t n,
                                            TPML_PCR_SELECTION *ret_selection, TPM2B_DIGEST **ret_values,
                                            size_t *ret_n_values) {
    if (!tpm2_pcr_values_valid(values, n))
        return log_debug_errno(synthetic_errno(EINVAL), "PCR values are not valid.");
    TPML_PCR_SELECTION selection = {};
    OwnedBlock<TPM2B_DIGEST> digests(allocate<TPM2B_DIGEST>(n));
    if (!digests)
        return log_oom_debug();
    for (size_t i = 0; i < n; i++) {
        tpm2_tpml_pcr_selection_add_mask(&selection, values[i].hash, 1u << values[i].index);
        digests[i] = values[i].value;
    }
    if (ret_selection)
        *ret_selection = selection;
    if (ret_values)
        *ret_values = digests.release();
    if (ret_n_values)
        *ret_n_values = n;
    return 0;
}

int tpm2_pcr_values_hash_count(const Tpm2PCRValue *values, size_t n, size_t *ret_count) {
    check(ret_count);
    TPML_PCR_SELECTION selection;
    // The selection has one entry for each bank, however many registers are named: 7:sha1,
    // 0:sha256 and 7:sha256 together count as 2.
    TRY(tpm2_tpml_pcr_selection_from_pcr_values(values, n, &selection, nullptr, nullptr));
    *ret_count = selection.count;
    return 0;
}
