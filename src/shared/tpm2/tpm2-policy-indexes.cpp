/*
 * Reserves a storage index on the chip for a policy digest, stores the digest in it and removes it
 * again. Defining hands out the index number, a handle and the public area; writing and undefining
 * act on that handle and use the number just for the log. The index is sized for one SHA-256
 * TPMT_HA, so the layout chosen at definition and the bytes marshalled at writing have to agree.
 */
#include "shared/tpm2/tpm2-policy-indexes.h"

#include "basic/random/random-source.h"
#include "basic/text/binary-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/tpm2/tpm2-digests.h"

static constexpr unsigned ATTEMPTS_MAX = 25;

// The + 1 turns the distance between the first and the last index into a count, so that the last
// one takes part in the draw.
static TPM2_HANDLE random_index() {
    return TPM2_NV_INDEX_FIRST +
           static_cast<TPM2_HANDLE>(random_u64_range(TPM2_NV_INDEX_LAST - TPM2_NV_INDEX_FIRST + 1));
}

static TPM2B_NV_PUBLIC policy_index(TPM2_HANDLE index, const TPM2B_DIGEST *write_policy) {
    // POLICYWRITE lets a policy session authorize writes, WRITEALL makes the chip refuse partial
    // ones, OWNERREAD lets the owner read. The data size is that of a marshalled TPMT_HA: 2 bytes
    // for the algorithm and 32 for the digest make 34.
    return {.size = sizeof(TPMS_NV_PUBLIC),
            .nvPublic = {.nvIndex = index,
                         .nameAlg = TPM2_ALG_SHA256,
                         .attributes = TPMA_NV_POLICYWRITE | TPMA_NV_WRITEALL | TPMA_NV_OWNERREAD |
                                       TPM2_NT_ORDINARY << TPMA_NV_TPM2_NT_SHIFT,
                         .authPolicy = write_policy ? *write_policy : TPM2B_DIGEST{},
                         .dataSize = sizeof(TPMI_ALG_HASH) + TPM2_SHA256_DIGEST_SIZE}};
}

int tpm2_define_policy_nv_index(Tpm2Context *c, const Tpm2Handle *session, TPM2_HANDLE requested_nv_index,
                                const TPM2B_DIGEST *write_policy, const char *pin, const TPM2B_AUTH *auth,
                                TPM2_HANDLE *ret_nv_index, Tpm2Handle **ret_nv_handle,
                                TPM2B_NV_PUBLIC *ret_nv_public) {
    check(c && (pin || auth));
    OwnedTpm2Handle handle;
    TRY(lasting_handle_new(c, handle));
    TPM2B_AUTH value = {};
    // Registered before the value is filled, so that the error returns below erase it too.
    const OnExit erase([&] { explicit_bzero(&value, sizeof value); });
    // A ready value wins if a PIN is given as well.
    if (auth)
        value = *auth;
    else
        TRY(tpm2_get_pin_auth(TPM2_ALG_SHA256, pin, &value));

    // A requested index gets one try. A random one may hit an index that exists, so another is
    // drawn, with 25 tries in all.
    for (unsigned attempts = 1;; attempts++) {
        const TPM2_HANDLE index = requested_nv_index ? requested_nv_index : random_index();
        const TPM2B_NV_PUBLIC nv_public = policy_index(index, write_policy);
        const TSS2_RC code =
            sym_Esys_NV_DefineSpace(c->esys_context, ESYS_TR_RH_OWNER, session_or_password(session),
                                    ESYS_TR_NONE, ESYS_TR_NONE, &value, &nv_public, &handle->esys_handle);
        if (code == TSS2_RC_SUCCESS) {
            log_debug("NV Index 0x%x successfully allocated.", index);
            if (ret_nv_index)
                *ret_nv_index = index;
            if (ret_nv_handle)
                *ret_nv_handle = handle.release();
            if (ret_nv_public)
                *ret_nv_public = nv_public;
            return 0;
        }
        // A taken index is the one failure that can lead to another try.
        if (code != TPM2_RC_NV_DEFINED)
            return log_tpm2_failure(code, "Failed to allocate NV index");
        if (requested_nv_index)
            return log_debug_errno(synthetic_errno(EEXIST), "Requested NV index 0x%x already taken.", index);
        if (attempts == ATTEMPTS_MAX)
            return log_tpm2_failure(code, "Too many attempts trying to allocate NV index");
        log_debug("NV index 0x%x is taken, trying another one.", index);
    }
}

int tpm2_write_policy_nv_index(Tpm2Context *c, const Tpm2Handle *policy_session, TPM2_HANDLE nv_index,
                               const Tpm2Handle *nv_handle, const TPM2B_DIGEST *policy_digest) {
    check(c && policy_session && nv_handle && policy_digest);
    // The copy below relies on this size, and the stored algorithm says SHA-256.
    if (policy_digest->size != TPM2_SHA256_DIGEST_SIZE)
        return log_debug_errno(synthetic_errno(EINVAL), "Policy to store in NV index has wrong size.");
    TPMT_HA content = {.hashAlg = TPM2_ALG_SHA256, .digest = {}};
    memcpy(content.digest.sha256, policy_digest->buffer, policy_digest->size);
    TPM2B_MAX_NV_BUFFER bytes = {};
    size_t size = 0;
    if (sym_Tss2_MU_TPMT_HA_Marshal(&content, bytes.buffer, sizeof bytes.buffer, &size) != TSS2_RC_SUCCESS)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "Failed to marshal policy digest.");
    bytes.size = static_cast<UINT16>(size);
    // The index stands here twice: as the object that authorizes the write and as the one written.
    // The session must already satisfy its write policy. Offset 0 and the full 34 bytes meet the
    // demand of WRITEALL.
    TRY_TPM2(sym_Esys_NV_Write(c->esys_context, nv_handle->esys_handle, nv_handle->esys_handle,
                               policy_session->esys_handle, ESYS_TR_NONE, ESYS_TR_NONE, &bytes, 0),
             "Failed to write NV index");
    if (log_get_max_level() >= LOG_DEBUG) {
        const OwnedString text(hexmem(policy_digest->buffer, policy_digest->size));
        log_debug("Written policy digest %s to NV index 0x%x", or_none(text.get()), nv_index);
    }
    return 0;
}

int tpm2_undefine_policy_nv_index(Tpm2Context *c, const Tpm2Handle *session, TPM2_HANDLE nv_index,
                                  const Tpm2Handle *nv_handle) {
    check(c && nv_handle);
    // The owner's authorization can't be left out.
    TRY_TPM2(sym_Esys_NV_UndefineSpace(c->esys_context, ESYS_TR_RH_OWNER, nv_handle->esys_handle,
                                       session_or_password(session), ESYS_TR_NONE, ESYS_TR_NONE),
             "Failed to undefine NV index");
    log_debug("Undefined NV index 0x%x", nv_index);
    return 0;
}
