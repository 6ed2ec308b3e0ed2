/*
 * Reads registers from the chip and judges by their contents which banks are in use. Every read
 * goes through tpm2_pcr_read, which repeats its request until the whole selection is answered or
 * the chip returns no more. tpm2_pcr_mask_good turns the values of one bank into a verdict, and
 * the functions that pick banks apply it to the banks listed in the context's capability_pcrs,
 * after dropping those without all 24 registers enabled. A failed read ends the picking with an
 * error instead of counting as a bad bank.
 */
#include "shared/tpm2/tpm2-pcr-reading.h"

#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-libraries.h"
#include "shared/tpm2/tpm2-names.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-pcr-values.h"

#include <algorithm>
#include <bit>
#include <limits.h>
#include <openssl/evp.h>
#include <span>

// Pairs the digests of an answer with the registers that it names, which come in the same order.
static int append_answer(const TPML_PCR_SELECTION &selection, const TPML_DIGEST &digests,
                         Tpm2PCRValue *&values, size_t &n) {
    // The loop below takes one digest for each selected bit without looking at the count again, so
    // both numbers must agree first.
    if (digests.count != tpm2_tpml_pcr_selection_weight(&selection))
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                               "TPM returned %u digests for another number of PCRs.", digests.count);
    const TPM2B_DIGEST *digest = digests.digests;
    // Registers come out lowest first within each bank, since mask &= mask - 1 clears the lowest
    // set bit. Mask 0x81 gives index 0, becomes 0x80, gives index 7 and ends at 0.
    for (const TPMS_PCR_SELECTION &bank : std::span(selection.pcrSelections, selection.count))
        for (uint32_t mask = tpm2_tpms_pcr_selection_to_mask(&bank); mask != 0; mask &= mask - 1) {
            const Tpm2PCRValue value = {.index = static_cast<uint32_t>(std::countr_zero(mask)),
                                        .hash = bank.hash,
                                        .value = *digest++};
            tpm2_log_debug_pcr_value(&value, nullptr);
            if (!greedy_append(values, n, value))
                return log_oom_debug();
        }
    return 0;
}

// Each round asks for what is still missing and subtracts what came back. With 24 registers and
// eight in each answer, 24, 16 and 8 remain in turn, then the loop ends. An empty selection never
// reaches the chip. The caller gets the array only on success and then owns it.
int tpm2_pcr_read(Tpm2Context *c, const TPML_PCR_SELECTION *selection, Tpm2PCRValue **ret_values,
                  size_t *ret_n) {
    check(c && selection && ret_values && ret_n);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n = 0;
    TPML_PCR_SELECTION remaining = *selection;
    while (const uint32_t wanted = tpm2_tpml_pcr_selection_weight(&remaining)) { // an answer holds only a few
        tpm2_log_debug_tpml_pcr_selection(&remaining, "Reading PCR selection");
        FromChip<TPML_PCR_SELECTION> read;
        FromChip<TPML_DIGEST> digests;
        TRY_TPM2(sym_Esys_PCR_Read(c->esys_context, ESYS_TR_NONE, ESYS_TR_NONE, ESYS_TR_NONE, &remaining,
                                   nullptr, Out(read), Out(digests)),
                 "Failed to read TPM2 PCRs");
        tpm2_log_debug_tpml_pcr_selection(read.get(), "Read PCR selection");
        // An empty answer means that the chip serves none of the rest. What was read before is
        // kept and returned.
        if (tpm2_tpml_pcr_selection_weight(read.get()) == 0) {
            log_debug("TPM2 refused to read possibly unimplemented PCRs, ignoring.");
            break;
        }
        TRY(append_answer(*read, *digests, *InOut(values), n));
        tpm2_tpml_pcr_selection_sub(&remaining, read.get());
        // If the subtraction changed nothing, the next request would be the same again, and the
        // loop might never end.
        if (tpm2_tpml_pcr_selection_weight(&remaining) == wanted)
            return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                                   "TPM returned PCRs that nobody asked for.");
    }
    tpm2_sort_pcr_values(values.get(), n);
    if (!tpm2_pcr_values_valid(values.get(), n))
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "PCR values read from TPM are not valid.");
    *ret_values = values.release();
    *ret_n = n;
    return 0;
}

// A register that the chip lacks is silently left out by tpm2_pcr_read, so here the count and
// identity are checked and its absence becomes an error. Only the digest is written to the entry.
static int read_one(Tpm2Context *c, Tpm2PCRValue &value) {
    TPML_PCR_SELECTION selection;
    tpm2_tpml_pcr_selection_from_mask(1u << value.index, value.hash, &selection);
    OwnedBlock<Tpm2PCRValue> read;
    size_t n;
    TRY(tpm2_pcr_read(c, &selection, Out(read), &n));
    if (n != 1 || read[0].hash != value.hash || read[0].index != value.index)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "Could not read PCR hash 0x%x index %u.",
                               value.hash, value.index);
    value.value = read[0].value;
    return 0;
}

// Works in place, with a separate request for each missing value. Entries that already have a
// digest keep it, and those filled before a failure stay filled.
int tpm2_pcr_read_missing_values(Tpm2Context *c, Tpm2PCRValue *values, size_t n) {
    check(c && (values || n == 0));
    if (n == 0)
        return 0;
    size_t n_banks;
    const int r = tpm2_pcr_values_hash_count(values, n, &n_banks);
    if (r < 0)
        return log_debug_errno(r, "Could not get hash count from pcr values: %m");
    TPMI_ALG_HASH best = 0;
    // A single bank that is 0 means that no entry names one. Only then is the best bank looked up,
    // judged by just the registers in the list.
    if (n_banks == 1 && values[0].hash == 0) {
        uint32_t mask;
        TRY(tpm2_pcr_values_to_mask(values, n, 0, &mask));
        TRY(tpm2_get_best_pcr_bank(c, mask, &best));
    }
    for (Tpm2PCRValue &value : std::span(values, n)) {
        if (value.hash == 0)
            value.hash = best;
        if (value.value.size == 0)
            TRY(read_one(c, value));
    }
    return 0;
}

static bool tpm2_bank_has24(const TPMS_PCR_SELECTION &bank) {
    const char *name = tpm2_hash_alg_to_string(bank.hash);
    // The mask test would reject a short bank as well; this branch gives it a log message of its
    // own.
    if (bank.sizeofSelect < TPM2_PCRS_MAX / 8)
        log_debug("Skipping TPM2 PCR bank %s with fewer than 24 PCRs.", or_none(name));
    else if (!tpm2_tpms_pcr_selection_has_mask(&bank, (1u << TPM2_PCRS_MAX) - 1))
        log_debug("TPM2 PCR bank %s has fewer than 24 PCR bits enabled, ignoring.", or_none(name));
    else
        return true;
    return false;
}

// One register that is neither all 0x00 nor all 0xff is enough: with mask 0x81, register 0
// untouched and register 7 extended, the result is 1. The result is 0 if no register qualifies or
// none could be read, and negative if the reading failed.
int tpm2_pcr_mask_good(Tpm2Context *c, TPMI_ALG_HASH bank, uint32_t mask) {
    check(c);
    TPML_PCR_SELECTION selection;
    tpm2_tpml_pcr_selection_from_mask(mask, bank, &selection);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n;
    TRY(tpm2_pcr_read(c, &selection, Out(values), &n));
    // Registers begin with one of these values, which depends on the register.
    return std::ranges::any_of(std::span(values.get(), n), [](const Tpm2PCRValue &value) {
        return !memeqbyte(0x00, value.value.buffer, value.value.size) &&
               !memeqbyte(0xff, value.value.buffer, value.value.size);
    });
}

// A view into the context, not a copy, so it must not outlive it.
static std::span<const TPMS_PCR_SELECTION> banks_of(const Tpm2Context *c) {
    return {c->capability_pcrs.pcrSelections, c->capability_pcrs.count};
}

int tpm2_get_best_pcr_bank(Tpm2Context *c, uint32_t mask, TPMI_ALG_HASH *ret_bank) {
    check(c && ret_bank);
    // Without registers there are no values to judge by, so SHA-256 is chosen without looking at
    // the chip's banks.
    if (mask == 0) {
        log_debug("Asked to pick best PCR bank but no PCRs selected we could derive this from. Defaulting to "
                  "SHA256.");
        *ret_bank = TPM2_ALG_SHA256;
        return 0;
    }
    TPMI_ALG_HASH supported = 0;
    bool sha1_is_good = false;
    for (const TPMS_PCR_SELECTION &bank : banks_of(c)) {
        if ((bank.hash != TPM2_ALG_SHA256 && bank.hash != TPM2_ALG_SHA1) || !tpm2_bank_has24(bank))
            continue;
        const bool good = TRY(tpm2_pcr_mask_good(c, bank.hash, mask)) > 0;
        // A good SHA-256 bank wins at once. Otherwise the loop goes on, and the result doesn't
        // depend on the order of the banks: SHA-256 overwrites a remembered SHA-1, but SHA-1 is
        // remembered only if nothing else was.
        if (bank.hash == TPM2_ALG_SHA256) {
            supported = TPM2_ALG_SHA256;
            if (good) {
                log_debug("TPM2 device supports SHA256 PCR bank and SHA256 PCRs are valid, yay!");
                *ret_bank = TPM2_ALG_SHA256;
                return 0;
            }
        } else {
            if (supported == 0)
                supported = TPM2_ALG_SHA1;
            sha1_is_good |= good;
        }
    }

    if (supported == 0)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP),
                               "TPM2 module supports neither SHA1 nor SHA256 PCR banks, cannot operate.");
    // A good SHA-256 bank has already returned above, so from here on this means enabled but
    // without a good value. A good SHA-1 bank is then preferred to it; if neither is good, SHA-256
    // is taken where it is enabled.
    const bool has_sha256 = supported == TPM2_ALG_SHA256;
    if (sha1_is_good && has_sha256)
        log_notice(
            "TPM2 device supports both SHA1 and SHA256 PCR banks, but only SHA1 PCRs are valid, falling "
            "back to SHA1 bank. This reduces the security level substantially.");
    else if (sha1_is_good)
        log_notice(
            "TPM2 device lacks support for SHA256 PCR bank, but SHA1 bank is supported and SHA1 PCRs are "
            "valid, falling back to SHA1 bank. This reduces the security level substantially.");
    else if (has_sha256)
        log_notice(
            "TPM2 device supports SHA256 PCR bank but none of the selected PCRs are valid! Firmware "
            "apparently did not initialize any of the selected PCRs. Proceeding anyway with SHA256 bank. "
            "PCR policy effectively unenforced!");
    else
        log_notice(
            "TPM2 device lacks support for SHA256 bank, but SHA1 bank is supported, but none of the "
            "selected PCRs are valid! Firmware apparently did not initialize any of the selected PCRs. "
            "Proceeding anyway with SHA1 bank. PCR policy effectively unenforced!");
    *ret_bank = sha1_is_good ? TPM2_ALG_SHA1 : supported;
    return 0;
}

// Good and unused banks are never mixed: if SHA-1 is good and SHA-256 untouched, only SHA-1 is
// returned. The unused ones are returned only if no bank is good.
int tpm2_get_good_pcr_banks(Tpm2Context *c, uint32_t mask, TPMI_ALG_HASH **ret_banks) {
    check(c && ret_banks);
    TPMI_ALG_HASH good[TPM2_NUM_PCR_BANKS], unused[TPM2_NUM_PCR_BANKS];
    size_t n_good = 0, n_unused = 0;
    for (const TPMS_PCR_SELECTION &bank : banks_of(c)) {
        if (!tpm2_bank_has24(bank))
            continue;
        if (TRY(tpm2_pcr_mask_good(c, bank.hash, mask)) > 0)
            good[n_good++] = bank.hash;
        else
            unused[n_unused++] = bank.hash;
    }
    const std::span<const TPMI_ALG_HASH> found =
        n_good > 0 ? std::span(good, n_good) : std::span(unused, n_unused);
    if (n_good > 0)
        log_debug("Found %zu fully initialized TPM2 banks.", n_good);
    else if (n_unused > 0)
        log_debug("Found %zu enabled but un-initialized TPM2 banks.", n_unused);
    // The span points into local arrays, so the caller gets a copy to free. No bank at all is not
    // an error: the result is 0 and the array null.
    TPMI_ALG_HASH *banks = nullptr;
    if (!found.empty()) {
        banks = static_cast<TPMI_ALG_HASH *>(memdup(found.data(), found.size_bytes()));
        if (!banks)
            return log_oom_debug();
    }
    *ret_banks = banks;
    return static_cast<int>(found.size());
}

int tpm2_get_good_pcr_banks_strv(Tpm2Context *c, uint32_t mask, char ***ret) {
    check(c && ret);
    OwnedBlock<TPMI_ALG_HASH> banks;
    const int n = TRY(tpm2_get_good_pcr_banks(c, mask, Out(banks)));
    OwnedStrings names;
    for (const TPMI_ALG_HASH bank : std::span(banks.get(), static_cast<size_t>(n))) {
        const char *name = tpm2_hash_alg_to_string(bank);
        // One bank that can't be named, or that OpenSSL doesn't know, fails the whole call; it
        // isn't skipped.
        if (!name)
            return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                                   "TPM2 operates with unknown PCR algorithm, can't measure.");
        const EVP_MD *digest = EVP_get_digestbyname(name);
        if (!digest)
            return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                                   "TPM2 operates with unsupported PCR algorithm, can't measure.");
        // OpenSSL owns the name that it returns, so it is duplicated before being changed to lower
        // case and handed to the list.
        OwnedString lower(strdup(EVP_MD_get0_name(digest)));
        if (!lower || strv_consume(InOut(names), ascii_strlower(lower.release())) < 0)
            return log_oom_debug();
    }
    *ret = names.release();
    return 0;
}
