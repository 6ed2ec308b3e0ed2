/*
 * Handles policies in which a register may have one of several predicted values.
 * tpm2_calculate_policy_super_pcr() works out the expected digest without a session, and
 * tpm2_policy_super_pcr() takes a real session through the matching steps. Both put the registers
 * with a single value into one joint step, then take those with several in ascending order, with a
 * PCR step and an OR over the alternatives for each. A change to the steps or their order has to
 * be made in both.
 */
#include "shared/tpm2/tpm2-pcrlock-policies.h"

#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-policy-digests.h"
#include "shared/tpm2/tpm2-sessions.h"

namespace {

// The digests of a policy for each value that one register may have.
struct Branches {
    // add_branches() doesn't check for room, so its callers must first make sure that the register
    // has at most TPM2_POLICY_BRANCHES_MAX values. Only the first n entries are set.
    TPM2B_DIGEST digests[TPM2_POLICY_BRANCHES_MAX];
    size_t n = 0;
};

} // namespace

static unsigned n_values(const Tpm2PCRPrediction *prediction, unsigned index) {
    // Results stored for a register outside the mask count as none.
    return prediction->pcrs & 1u << index ? set_size(prediction->results[index]) : 0;
}

static int add_branches(const Tpm2PCRPrediction *prediction, unsigned index, uint16_t alg,
                        const TPM2B_DIGEST &start, Branches &ret) {
    for (const auto *result : values<Tpm2PCRPredictionResult>(prediction->results[index])) {
        const TPM2B_DIGEST *digest = tpm2_pcr_prediction_result_get_hash(result, alg);
        if (!digest)
            continue;
        const Tpm2PCRValue value = {.index = index, .hash = alg, .value = *digest};
        TPM2B_DIGEST &branch = ret.digests[ret.n++];
        // Each branch starts again from the common digest. Values A and B give start+A and
        // start+B, two alternatives and not a sequence.
        branch = start;
        TRY(tpm2_calculate_policy_pcr(&value, 1, &branch));
        log_debug("Calculated PCR policy variant %zu for PCR %u", ret.n, index);
    }
    return 0;
}

int tpm2_calculate_policy_super_pcr(const Tpm2PCRPrediction *prediction, uint16_t alg,
                                    TPM2B_DIGEST *pcr_policy) {
    check(prediction && pcr_policy);
    // Work is done on a copy, so the caller's digest stays as it was if a step fails.
    TPM2B_DIGEST policy = *pcr_policy;
    Tpm2PCRValue single[TPM2_PCRS_MAX];
    size_t n_single = 0;
    for (unsigned index = 0; index < TPM2_PCRS_MAX; index++) {
        if (n_values(prediction, index) != 1)
            continue;
        log_debug("Including PCR %u in single value PolicyPCR expression", index);
        const auto *result = set_first<Tpm2PCRPredictionResult>(prediction->results[index]);
        if (const TPM2B_DIGEST *digest = tpm2_pcr_prediction_result_get_hash(result, alg))
            single[n_single++] = {.index = index, .hash = alg, .value = *digest};
    }
    // Without such registers the step is left out, as even a PCR step over nothing would change
    // the digest.
    if (n_single > 0)
        TRY(tpm2_calculate_policy_pcr(single, n_single, &policy));

    for (unsigned index = 0; index < TPM2_PCRS_MAX; index++) {
        const unsigned n = n_values(prediction, index);
        if (n <= 1)
            continue;
        if (n > TPM2_POLICY_BRANCHES_MAX)
            return log_error_errno(
                synthetic_errno(E2BIG),
                "PCR policies with more than 8 alternatives per PCR are currently not supported.");
        Branches branches;
        TRY(add_branches(prediction, index, alg, policy, branches));
        // The result is the start for the next register, so every register in the chain has to
        // match with one of its values. Two values for one register and three for another need 5
        // branches for 6 combinations.
        TRY(tpm2_calculate_policy_or(branches.digests, branches.n, &policy));
        log_debug("Combined %zu variants in OR policy.", branches.n);
    }
    *pcr_policy = policy;
    return 0;
}

// Binds the session to what these registers hold now.
static int submit_registers(Tpm2Context *c, const Tpm2Handle *session, uint32_t mask, uint16_t alg,
                            TPM2B_DIGEST **ret_digest) {
    TPML_PCR_SELECTION selection;
    tpm2_tpml_pcr_selection_from_mask(mask, alg, &selection);
    return tpm2_policy_pcr(c, session, &selection, ret_digest);
}

int tpm2_policy_super_pcr(Tpm2Context *c, const Tpm2Handle *session, const Tpm2PCRPrediction *prediction,
                          uint16_t alg) {
    check(c && session && prediction);
    // Follows the session's digest, beginning with that of a new session. No other policy step may
    // have been submitted to it before.
    TPM2B_DIGEST policy = empty_policy();
    uint32_t single = 0;
    for (unsigned index = 0; index < TPM2_PCRS_MAX; index++)
        if (n_values(prediction, index) == 1) {
            log_debug("Including PCR %u in single value PolicyPCR expression", index);
            // Registers 0, 2 and 7 give 1 | 4 | 128 = 0x85.
            single |= 1u << index;
        }
    if (single != 0) {
        FromChip<TPM2B_DIGEST> digest;
        TRY(submit_registers(c, session, single, alg, Out(digest)));
        policy = *digest;
    }
    for (unsigned index = 0; index < TPM2_PCRS_MAX; index++) {
        if (!(prediction->pcrs & 1u << index))
            continue;
        const unsigned n = n_values(prediction, index);
        if (n < 1 || n > TPM2_POLICY_BRANCHES_MAX)
            return log_error_errno(synthetic_errno(EBADMSG), "Number of variants per PCR not in range 1…8");
        if (n == 1)
            continue;
        log_debug("Submitting PCR/OR policy for PCR %u", index);
        // The digest isn't fetched, since it should equal one of the branches calculated next.
        TRY(submit_registers(c, session, 1u << index, alg, nullptr));
        Branches branches;
        TRY(add_branches(prediction, index, alg, policy, branches));
        FromChip<TPM2B_DIGEST> digest;
        // If the register holds none of the predicted values, the chip refuses the OR and the
        // function fails here.
        TRY(tpm2_policy_or(c, session, branches.digests, branches.n, Out(digest)));
        policy = *digest;
    }
    return 0;
}
