#include "shared/tpm2/tpm2-context.h"

#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-libraries.h"

#include <algorithm>
#include <span>

int tpm2_get_capability(Tpm2Context *c, TPM2_CAP capability, uint32_t property, uint32_t count,
                        TPMU_CAPABILITIES *ret_capability_data) {
    log_debug("Getting TPM2 capability 0x%04x property 0x%04x count %u.", capability, property, count);
    FromChip<TPMS_CAPABILITY_DATA> data;
    TPMI_YES_NO more;
    const TSS2_RC code = sym_Esys_GetCapability(c->esys_context, ESYS_TR_NONE, ESYS_TR_NONE, ESYS_TR_NONE,
                                                capability, property, count, &more, Out(data));
    if (code != TSS2_RC_SUCCESS)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                               "Failed to get TPM2 capability 0x%04x property 0x%04x: %s", capability,
                               property, sym_Tss2_RC_Decode(code));
    if (data->capability != capability)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                               "TPM provided wrong capability: 0x%04x instead of 0x%04x.", data->capability,
                               capability);
    *ret_capability_data = data->data;
    return more == TPM2_YES;
}

namespace {

// A list that the chip hands out in pages: where a page has its entries, and where the next one begins.
template <typename Item> struct List {
    TPM2_CAP capability;
    uint32_t first, page_size;
    std::span<const Item> (*page)(const TPMU_CAPABILITIES &data);
    uint32_t (*number)(Item item);
};

constexpr List<TPMS_ALG_PROPERTY> algorithms = {TPM2_CAP_ALGS, 1, TPM2_MAX_CAP_ALGS,
                                                [](const TPMU_CAPABILITIES &data) {
                                                    return std::span(data.algorithms.algProperties,
                                                                     data.algorithms.count);
                                                },
                                                [](TPMS_ALG_PROPERTY item) -> uint32_t { return item.alg; }};
constexpr List<TPMA_CC> commands = {
    TPM2_CAP_COMMANDS, TPM2_CC_FIRST, TPM2_MAX_CAP_CC,
    [](const TPMU_CAPABILITIES &data) {
        return std::span(data.command.commandAttributes, data.command.count);
    },
    // Vendors number their own commands from 0 again, and these stand last.
    [](TPMA_CC item) -> uint32_t { return item & (TPMA_CC_COMMANDINDEX_MASK | TPMA_CC_V); }};
constexpr List<TPM2_ECC_CURVE> curves = {
    TPM2_CAP_ECC_CURVES, 0, TPM2_MAX_ECC_CURVES,
    [](const TPMU_CAPABILITIES &data) { return std::span(data.eccCurves.eccCurves, data.eccCurves.count); },
    [](TPM2_ECC_CURVE item) -> uint32_t { return item; }};

} // namespace

// An empty page ends a list in any case: a chip that promises more after it would keep us asking.
template <typename Item>
static int read_list(Tpm2Context *c, const List<Item> &list, Item *&items, size_t &n) {
    uint32_t next = list.first;
    for (;;) {
        TPMU_CAPABILITIES data;
        const int more = TRY(tpm2_get_capability(c, list.capability, next, list.page_size, &data));
        const std::span<const Item> page = list.page(data);
        if (page.empty())
            return 0;
        if (list.number(page.back()) < next)
            return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                                   "TPM repeats a page of capability 0x%04x.", list.capability);
        if (!greedy_realloc_append(items, n, page.data(), page.size()))
            return log_oom_debug();
        if (!more)
            return 0;
        next = list.number(page.back()) + 1;
    }
}

int tpm2_cache_capabilities(Tpm2Context *c) {
    TRY(read_list(c, algorithms, c->capability_algorithms, c->n_capability_algorithms));
    TRY(read_list(c, commands, c->capability_commands, c->n_capability_commands));
    TRY(read_list(c, curves, c->capability_ecc_curves, c->n_capability_ecc_curves));
    TPMU_CAPABILITIES data;
    if (TRY(tpm2_get_capability(c, TPM2_CAP_PCRS, 0, 1, &data)) > 0)
        log_debug("TPM bug: reported multiple PCR sets; using only first set.");
    c->capability_pcrs = data.assignedPCR;
    return 0;
}

template <typename Item>
static bool has(const List<Item> &list, const Item *items, size_t n, uint32_t number) {
    return std::ranges::any_of(std::span(items, n), [&](Item item) { return list.number(item) == number; });
}

bool tpm2_supports_alg(Tpm2Context *c, TPM2_ALG_ID alg) {
    check(c);
    if (has(algorithms, c->capability_algorithms, c->n_capability_algorithms, alg))
        return true;
    log_debug("TPM does not support alg 0x%02x.", alg);
    return false;
}

bool tpm2_supports_command(Tpm2Context *c, TPM2_CC command) {
    check(c);
    if (has(commands, c->capability_commands, c->n_capability_commands, command))
        return true;
    log_debug("TPM does not support command 0x%04x.", command);
    return false;
}

bool tpm2_supports_ecc_curve(Tpm2Context *c, TPM2_ECC_CURVE curve) {
    check(c);
    if (has(curves, c->capability_ecc_curves, c->n_capability_ecc_curves, curve))
        return true;
    log_debug("TPM does not support ECC curve 0x%x.", curve);
    return false;
}

bool tpm2_test_parms(Tpm2Context *c, TPMI_ALG_PUBLIC alg, const TPMU_PUBLIC_PARMS *parms) {
    check(c && parms);
    const TPMT_PUBLIC_PARMS parameters = {.type = alg, .parameters = *parms};
    const TSS2_RC code =
        sym_Esys_TestParms(c->esys_context, ESYS_TR_NONE, ESYS_TR_NONE, ESYS_TR_NONE, &parameters);
    if (code == TSS2_RC_SUCCESS)
        return true;
    log_debug("TPM does not support tested parms: %s", sym_Tss2_RC_Decode(code));
    return false;
}
