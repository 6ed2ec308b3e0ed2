/*
 * Converts between plain bit masks, where bit n is register n, and the chip's selection
 * structures, and does set arithmetic on them. The operations on a single bank turn it into a
 * mask, combine, and write it back. Those on a list find the bank's entry and pass the work on to
 * them. A list may name a bank more than once: reading a mask joins such entries, and adding or
 * subtracting merges them first.
 */
#include "shared/tpm2/tpm2-pcr-selections.h"

#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "shared/tpm2/tpm2-names.h"

#include <algorithm>
#include <bit>
#include <span>

// Byte 0 holds registers 0 to 7, byte 1 the next eight, and so on: the bytes 0x81, 0x00, 0x01 give
// 0x010081, registers 0, 7 and 16. The cast comes before the shift so that a high byte can't run
// into the sign bit of an int.
uint32_t tpm2_tpms_pcr_selection_to_mask(const TPMS_PCR_SELECTION *s) {
    check(s && s->sizeofSelect <= sizeof s->pcrSelect);
    uint32_t mask = 0;
    for (unsigned i = 0; i < s->sizeofSelect; i++)
        mask |= static_cast<uint32_t>(s->pcrSelect[i]) << 8 * i;
    return mask;
}

// Writes three bytes, whatever size the selection had before; bits from 24 up are logged and
// dropped. Mask and bank are passed by value, so callers may derive them from the very object that
// is overwritten.
void tpm2_tpms_pcr_selection_from_mask(uint32_t mask, TPMI_ALG_HASH hash, TPMS_PCR_SELECTION *ret) {
    check(ret);
    if (!TPM2_PCR_MASK_VALID(mask))
        log_debug("PCR mask selections (%x) out of range, ignoring.", mask & ~0u << TPM2_PCRS_MAX);
    *ret = {
        .hash = hash,
        .sizeofSelect = TPM2_PCRS_MAX / 8,
        .pcrSelect = {static_cast<BYTE>(mask), static_cast<BYTE>(mask >> 8), static_cast<BYTE>(mask >> 16)}};
}

// An empty mask is contained in any selection.
bool tpm2_tpms_pcr_selection_has_mask(const TPMS_PCR_SELECTION *s, uint32_t mask) {
    return (tpm2_tpms_pcr_selection_to_mask(s) & mask) == mask;
}
void tpm2_tpms_pcr_selection_add_mask(TPMS_PCR_SELECTION *s, uint32_t mask) {
    tpm2_tpms_pcr_selection_from_mask(tpm2_tpms_pcr_selection_to_mask(s) | mask, s->hash, s);
}
void tpm2_tpms_pcr_selection_sub_mask(TPMS_PCR_SELECTION *s, uint32_t mask) {
    tpm2_tpms_pcr_selection_from_mask(tpm2_tpms_pcr_selection_to_mask(s) & ~mask, s->hash, s);
}
void tpm2_tpms_pcr_selection_add(TPMS_PCR_SELECTION *a, const TPMS_PCR_SELECTION *b) {
    check(a && b && a->hash == b->hash);
    tpm2_tpms_pcr_selection_add_mask(a, tpm2_tpms_pcr_selection_to_mask(b));
}
void tpm2_tpms_pcr_selection_sub(TPMS_PCR_SELECTION *a, const TPMS_PCR_SELECTION *b) {
    check(a && b && a->hash == b->hash);
    tpm2_tpms_pcr_selection_sub_mask(a, tpm2_tpms_pcr_selection_to_mask(b));
}
void tpm2_tpms_pcr_selection_move(TPMS_PCR_SELECTION *a, TPMS_PCR_SELECTION *b) {
    // Without this test, moving a selection onto itself would end by clearing it.
    if (a == b)
        return;
    tpm2_tpms_pcr_selection_add(a, b);
    tpm2_tpms_pcr_selection_from_mask(0, b->hash, b);
}
size_t tpm2_tpms_pcr_selection_weight(const TPMS_PCR_SELECTION *s) {
    return static_cast<size_t>(std::popcount(tpm2_tpms_pcr_selection_to_mask(s)));
}

char *tpm2_tpms_pcr_selection_to_string(const TPMS_PCR_SELECTION *s) {
    const OwnedString registers(tpm2_pcr_mask_to_string(tpm2_tpms_pcr_selection_to_mask(s)));
    if (!registers)
        return nullptr;
    return strjoin(or_none(tpm2_hash_alg_to_string(s->hash)), "(", registers.get(), ")").release();
}

static std::span<TPMS_PCR_SELECTION> banks_of(TPML_PCR_SELECTION *l) {
    check(l && l->count <= TPM2_NUM_PCR_BANKS);
    return {l->pcrSelections, l->count};
}
static std::span<const TPMS_PCR_SELECTION> banks_of(const TPML_PCR_SELECTION *l) {
    check(l && l->count <= TPM2_NUM_PCR_BANKS);
    return {l->pcrSelections, l->count};
}

// Makes everything that the list has of a bank one entry. NULL: it has nothing of it.
static TPMS_PCR_SELECTION *merged_bank(TPML_PCR_SELECTION *l, TPMI_ALG_HASH hash) {
    const std::span<TPMS_PCR_SELECTION> banks = banks_of(l);
    const auto first = std::ranges::find(banks, hash, &TPMS_PCR_SELECTION::hash);
    if (first == banks.end())
        return nullptr;
    // The search for duplicates starts behind the first entry, so that one stays in place while
    // the others are folded into it and removed. A:0x01, B:0x02, A:0x80 becomes A:0x81, B:0x02,
    // and the count drops from 3 to 2.
    const auto end = std::remove_if(first + 1, banks.end(), [&](const TPMS_PCR_SELECTION &other) {
        if (other.hash != hash)
            return false;
        tpm2_tpms_pcr_selection_add(&*first, &other);
        return true;
    });
    l->count -= static_cast<uint32_t>(banks.end() - end);
    return &*first;
}

uint32_t tpm2_tpml_pcr_selection_to_mask(const TPML_PCR_SELECTION *l, TPMI_ALG_HASH hash) {
    uint32_t mask = 0;
    for (const TPMS_PCR_SELECTION &bank : banks_of(l))
        if (bank.hash == hash)
            mask |= tpm2_tpms_pcr_selection_to_mask(&bank);
    return mask;
}

// The list has one entry even for an empty mask, so its weight, not its count, tells whether
// anything is selected.
void tpm2_tpml_pcr_selection_from_mask(uint32_t mask, TPMI_ALG_HASH hash, TPML_PCR_SELECTION *ret) {
    check(ret);
    *ret = {.count = 1, .pcrSelections = {}};
    tpm2_tpms_pcr_selection_from_mask(mask, hash, &ret->pcrSelections[0]);
}

bool tpm2_tpml_pcr_selection_has_mask(const TPML_PCR_SELECTION *l, TPMI_ALG_HASH hash, uint32_t mask) {
    return (tpm2_tpml_pcr_selection_to_mask(l, hash) & mask) == mask;
}

// An empty selection is ignored, so it neither takes up a slot nor merges anything.
void tpm2_tpml_pcr_selection_add_tpms_pcr_selection(TPML_PCR_SELECTION *l, const TPMS_PCR_SELECTION *s) {
    if (tpm2_tpms_pcr_selection_weight(s) == 0)
        return;
    if (TPMS_PCR_SELECTION *bank = merged_bank(l, s->hash))
        return tpm2_tpms_pcr_selection_add(bank, s);
    // A full list may still have room once duplicates are merged. Merging removes only entries
    // behind the current one, so the index stays right while the count shrinks. A list full of
    // different banks fails the check below.
    if (l->count == TPM2_NUM_PCR_BANKS)
        for (uint32_t i = 0; i < l->count; i++)
            merged_bank(l, l->pcrSelections[i].hash);
    check(l->count < TPM2_NUM_PCR_BANKS);
    l->pcrSelections[l->count++] = *s;
}

// The bank's entry stays in the list even when its last register is gone, and a bank that isn't
// listed changes nothing.
void tpm2_tpml_pcr_selection_sub_tpms_pcr_selection(TPML_PCR_SELECTION *l, const TPMS_PCR_SELECTION *s) {
    if (tpm2_tpms_pcr_selection_weight(s) == 0)
        return;
    if (TPMS_PCR_SELECTION *bank = merged_bank(l, s->hash))
        tpm2_tpms_pcr_selection_sub(bank, s);
}

void tpm2_tpml_pcr_selection_add_mask(TPML_PCR_SELECTION *l, TPMI_ALG_HASH hash, uint32_t mask) {
    TPMS_PCR_SELECTION s;
    tpm2_tpms_pcr_selection_from_mask(mask, hash, &s);
    tpm2_tpml_pcr_selection_add_tpms_pcr_selection(l, &s);
}
void tpm2_tpml_pcr_selection_sub_mask(TPML_PCR_SELECTION *l, TPMI_ALG_HASH hash, uint32_t mask) {
    TPMS_PCR_SELECTION s;
    tpm2_tpms_pcr_selection_from_mask(mask, hash, &s);
    tpm2_tpml_pcr_selection_sub_tpms_pcr_selection(l, &s);
}
void tpm2_tpml_pcr_selection_add(TPML_PCR_SELECTION *a, const TPML_PCR_SELECTION *b) {
    for (const TPMS_PCR_SELECTION &bank : banks_of(b))
        tpm2_tpml_pcr_selection_add_tpms_pcr_selection(a, &bank);
}
void tpm2_tpml_pcr_selection_sub(TPML_PCR_SELECTION *a, const TPML_PCR_SELECTION *b) {
    for (const TPMS_PCR_SELECTION &bank : banks_of(b))
        tpm2_tpml_pcr_selection_sub_tpms_pcr_selection(a, &bank);
}

// Registers named by two entries of the same bank count twice, which matches append_answer, where
// each entry takes its own digests.
size_t tpm2_tpml_pcr_selection_weight(const TPML_PCR_SELECTION *l) {
    size_t weight = 0;
    for (const TPMS_PCR_SELECTION &bank : banks_of(l))
        weight += tpm2_tpms_pcr_selection_weight(&bank);
    return weight;
}

char *tpm2_tpml_pcr_selection_to_string(const TPML_PCR_SELECTION *l) {
    OwnedString banks;
    for (const TPMS_PCR_SELECTION &bank : banks_of(l)) {
        if (tpm2_tpms_pcr_selection_weight(&bank) == 0)
            continue;
        const OwnedString text(tpm2_tpms_pcr_selection_to_string(&bank));
        if (!text || !strextend_with_separator(InOut(banks), ",", text.get()))
            return nullptr;
    }
    return strjoin("[", banks.get(), "]").release();
}

void tpm2_log_debug_tpml_pcr_selection(const TPML_PCR_SELECTION *l, const char *msg) {
    // Leaves before the text is built, since that allocates memory for a message that nobody would
    // see.
    if (log_get_max_level() < LOG_DEBUG)
        return;
    const OwnedString text(tpm2_tpml_pcr_selection_to_string(l));
    log_debug("%s: %s", msg ? msg : "PCR selection", or_none(text.get()));
}
