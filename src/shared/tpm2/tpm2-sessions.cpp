/*
 * Opens sessions with the chip and submits policy steps to them. An encryption session comes
 * first, as tpm2_make_policy_session() insists on one to protect its own start. Each step function
 * then sends one policy command, which changes the digest that the chip keeps for the session, and
 * ends in tpm2_get_policy_digest() to read the result. A step works on the digest that the former
 * one left, so the order must be the one used when the expected policy was calculated.
 */
#include "shared/tpm2/tpm2-sessions.h"

#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-digests.h"
#include "shared/tpm2/tpm2-policy-digests.h"

static constexpr TPMT_SYM_DEF session_cipher = {
    .algorithm = TPM2_ALG_AES, .keyBits = {.aes = 128}, .mode = {.aes = TPM2_ALG_CFB}};
// Named from the chip's side: DECRYPT has it decrypt the first parameter of a command, ENCRYPT has
// it encrypt the first one of a response.
static constexpr TPMA_SESSION ENCRYPTS_BOTH_WAYS = TPMA_SESSION_DECRYPT | TPMA_SESSION_ENCRYPT;

static int start_session(Tpm2Context *c, TPM2_SE type, const Tpm2Handle *primary, const Tpm2Handle *bind_key,
                         const Tpm2Handle *encryption_session, OwnedTpm2Handle &ret) {
    // The wrapper has to exist first, since the session's handle is written right into it.
    TRY(tpm2_handle_new(c, Out(ret)));
    // The salt for the session key is encrypted to primary, so that the chip can recover it. The
    // session hashes with SHA-256, and expected policy digests must use the same.
    const TSS2_RC code = sym_Esys_StartAuthSession(
        c->esys_context, primary->esys_handle, session_or_none(bind_key), session_or_none(encryption_session),
        ESYS_TR_NONE, ESYS_TR_NONE, nullptr, type, &session_cipher, TPM2_ALG_SHA256, &ret->esys_handle);
    // Lockout has its own error code, so that callers can tell a chip that refuses for a while
    // from other failures.
    if (code == TPM2_RC_LOCKOUT)
        return log_debug_errno(synthetic_errno(ENOLCK), "TPM2 device is in dictionary attack lockout mode.");
    return code == TSS2_RC_SUCCESS ? 0 : log_tpm2_failure(code, "Failed to open session in TPM");
}

int tpm2_make_encryption_session(Tpm2Context *c, const Tpm2Handle *primary, const Tpm2Handle *bind_key,
                                 Tpm2Handle **ret_session) {
    check(c && primary && ret_session);
    log_debug("Starting HMAC encryption session.");
    OwnedTpm2Handle session;
    TRY(start_session(c, TPM2_SE_HMAC, primary, bind_key, nullptr, session));
    // The mask 0xff sets all attributes at once. Without CONTINUESESSION the chip would close the
    // session after the first command that uses it.
    TRY_TPM2(sym_Esys_TRSess_SetAttributes(c->esys_context, session->esys_handle,
                                           TPMA_SESSION_CONTINUESESSION | ENCRYPTS_BOTH_WAYS, 0xff),
             "Failed to configure TPM session");
    *ret_session = session.release();
    return 0;
}

int tpm2_make_policy_session(Tpm2Context *c, const Tpm2Handle *primary, const Tpm2Handle *encryption_session,
                             Tpm2Handle **ret_session) {
    check(c && primary && encryption_session && ret_session);
    TPMA_SESSION attributes;
    // If the attributes can't be read, the second test is skipped and the unset variable isn't
    // used. Both bits are required, so a session with DECRYPT alone is refused.
    if (sym_Esys_TRSess_GetAttributes(c->esys_context, encryption_session->esys_handle, &attributes) !=
            TSS2_RC_SUCCESS ||
        (attributes & ENCRYPTS_BOTH_WAYS) != ENCRYPTS_BOTH_WAYS)
        return log_debug_errno(synthetic_errno(EINVAL), "Missing encryption session");
    log_debug("Starting policy session.");
    OwnedTpm2Handle session;
    TRY(start_session(c, TPM2_SE_POLICY, primary, nullptr, encryption_session, session));
    *ret_session = session.release();
    return 0;
}

int tpm2_get_policy_digest(Tpm2Context *c, const Tpm2Handle *session, TPM2B_DIGEST **ret_policy_digest) {
    // Reading the digest takes another exchange with the chip, which is spared when neither the
    // caller nor the debug log wants it.
    if (!ret_policy_digest && log_get_max_level() < LOG_DEBUG)
        return 0;
    log_debug("Acquiring policy digest.");
    FromChip<TPM2B_DIGEST> digest;
    TRY_TPM2(sym_Esys_PolicyGetDigest(c->esys_context, session->esys_handle, ESYS_TR_NONE, ESYS_TR_NONE,
                                      ESYS_TR_NONE, Out(digest)),
             "Failed to get policy digest from TPM");
    tpm2_log_debug_digest(digest.get(), "Session policy digest");
    if (ret_policy_digest)
        *ret_policy_digest = digest.release();
    return 0;
}

int tpm2_policy_pcr(Tpm2Context *c, const Tpm2Handle *session, const TPML_PCR_SELECTION *pcr_selection,
                    TPM2B_DIGEST **ret_policy_digest) {
    check(c && session && pcr_selection);
    log_debug("Submitting PCR hash policy.");
    // The null argument is the expected digest of the registers. Without it the chip takes their
    // current values, so an unexpected value doesn't fail here but leads to another session
    // digest, which is noticed later.
    TRY_TPM2(sym_Esys_PolicyPCR(c->esys_context, session->esys_handle, ESYS_TR_NONE, ESYS_TR_NONE,
                                ESYS_TR_NONE, nullptr, pcr_selection),
             "Failed to add PCR policy to TPM");
    return tpm2_get_policy_digest(c, session, ret_policy_digest);
}

int tpm2_policy_auth_value(Tpm2Context *c, const Tpm2Handle *session, TPM2B_DIGEST **ret_policy_digest) {
    check(c && session);
    log_debug("Submitting AuthValue policy.");
    // Demands the auth value of the object that the session will open, which tpm2_seal() derives
    // from the PIN. The value itself isn't sent here.
    TRY_TPM2(sym_Esys_PolicyAuthValue(c->esys_context, session->esys_handle, ESYS_TR_NONE, ESYS_TR_NONE,
                                      ESYS_TR_NONE),
             "Failed to add authValue policy to TPM");
    return tpm2_get_policy_digest(c, session, ret_policy_digest);
}

int tpm2_policy_authorize_nv(Tpm2Context *c, const Tpm2Handle *session, const Tpm2Handle *nv_handle,
                             TPM2B_DIGEST **ret_policy_digest) {
    check(c && session && nv_handle);
    log_debug("Submitting AuthorizeNV policy.");
    // The chip compares the session's digest with the policy stored in the NV index and, on a
    // match, replaces it with one that depends on the index. The steps of the stored policy must
    // therefore come first.
    TRY_TPM2(sym_Esys_PolicyAuthorizeNV(c->esys_context, ESYS_TR_RH_OWNER, nv_handle->esys_handle,
                                        session->esys_handle, ESYS_TR_PASSWORD, ESYS_TR_NONE, ESYS_TR_NONE),
             "Failed to add AuthorizeNV policy to TPM");
    return tpm2_get_policy_digest(c, session, ret_policy_digest);
}

int tpm2_policy_or(Tpm2Context *c, const Tpm2Handle *session, const TPM2B_DIGEST *branch_digests,
                   size_t n_branch_digests, TPM2B_DIGEST **ret_policy_digest) {
    check(c && session && (branch_digests || n_branch_digests == 0));
    // Has to come before the loop, because the list in TPML_DIGEST has a fixed size.
    if (n_branch_digests > TPM2_POLICY_BRANCHES_MAX)
        return -EOPNOTSUPP;
    log_debug("Submitting OR policy.");
    TPML_DIGEST branches = {.count = static_cast<uint32_t>(n_branch_digests), .digests = {}};
    for (size_t i = 0; i < n_branch_digests; i++) {
        branches.digests[i] = branch_digests[i];
        log_policy_branch("Submitting OR Branch", i, branch_digests[i]);
    }
    // The chip accepts this only if the session's digest is among the branches, and then replaces
    // it with a hash over the whole list. The result is the same whichever branch was met, but it
    // depends on their order.
    const TSS2_RC code = sym_Esys_PolicyOR(c->esys_context, session->esys_handle, ESYS_TR_NONE, ESYS_TR_NONE,
                                           ESYS_TR_NONE, &branches);
    if (code != TSS2_RC_SUCCESS)
        return log_error_errno(synthetic_errno(ENOTRECOVERABLE), "Failed to add OR policy to TPM: %s",
                               sym_Tss2_RC_Decode(code));
    return tpm2_get_policy_digest(c, session, ret_policy_digest);
}
