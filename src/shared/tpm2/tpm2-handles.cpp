#include "shared/tpm2/tpm2-handles.h"

#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

int tpm2_handle_new(Tpm2Context *c, Tpm2Handle **ret_handle) {
    check(c && ret_handle);
    Tpm2Handle *handle = allocate<Tpm2Handle>(1);
    if (!handle)
        return log_oom_debug();
    *handle = {.tpm2_context = tpm2_context_ref(c), .esys_handle = ESYS_TR_NONE, .flush = true};
    *ret_handle = handle;
    return 0;
}

int lasting_handle_new(Tpm2Context *c, OwnedTpm2Handle &ret) {
    TRY(tpm2_handle_new(c, Out(ret)));
    ret->flush = false;
    return 0;
}

static void flush(const Tpm2Handle &handle) {
    if (!handle.flush || handle.esys_handle == ESYS_TR_NONE || !handle.tpm2_context ||
        !handle.tpm2_context->esys_context)
        return;
    const TSS2_RC code = sym_Esys_FlushContext(handle.tpm2_context->esys_context, handle.esys_handle);
    if (code != TSS2_RC_SUCCESS)
        log_debug("Failed to %s TPM handle, ignoring: %s", "flush", sym_Tss2_RC_Decode(code));
}

Tpm2Handle *tpm2_handle_free(Tpm2Handle *handle) {
    if (!handle)
        return nullptr;
    flush(*handle);
    Tpm2Context *c = handle->tpm2_context;
    free(handle);
    tpm2_context_unref(c);
    return nullptr;
}

void tpm2_handle_freep(Tpm2Handle **handle) { *handle = tpm2_handle_free(*handle); }

// 1: the chip has something at the index.
static int is_populated(Tpm2Context *c, TPM2_HANDLE index) {
    TPMU_CAPABILITIES data;
    TRY(tpm2_get_capability(c, TPM2_CAP_HANDLES, index, 1, &data));
    if (data.handles.count > 0 && data.handles.handle[0] == index)
        return 1;
    log_debug("TPM handle 0x%08x not populated.", index);
    return 0;
}

// 1: the index has to be looked up before it is opened, 0: it can be opened at once.
static int judge_index(TPM2_HANDLE index) {
    const char *range = "unknown";
    switch (index >> TPM2_HR_SHIFT) {
    case TPM2_HT_NV_INDEX:
    case TPM2_HT_PERSISTENT:
        return 1;
    case TPM2_HT_TRANSIENT:
        return 0;
    case TPM2_HT_PCR:
        range = "PCR";
        break;
    case TPM2_HT_HMAC_SESSION:
    case TPM2_HT_POLICY_SESSION:
        range = "session";
        break;
    case TPM2_HT_PERMANENT:
        range = "permanent";
        break;
    }
    return log_debug_errno(synthetic_errno(EINVAL), "Invalid handle 0x%08x (in %s range).", index, range);
}

int tpm2_index_to_handle(Tpm2Context *c, TPM2_HANDLE index, const Tpm2Handle *session,
                         TPM2B_PUBLIC **ret_public, TPM2B_NAME **ret_name, TPM2B_NAME **ret_qname,
                         Tpm2Handle **ret_handle) {
    check(c);
    FromChip<TPM2B_PUBLIC> public_part;
    FromChip<TPM2B_NAME> name, qualified_name;
    OwnedTpm2Handle handle;
    const int found = TRY(judge_index(index)) == 0 || TRY(is_populated(c, index)) > 0;
    if (found) {
        TRY(lasting_handle_new(c, handle));
        TRY_TPM2(sym_Esys_TR_FromTPMPublic(c->esys_context, index, session_or_none(session), ESYS_TR_NONE,
                                           ESYS_TR_NONE, &handle->esys_handle),
                 "Failed to read public info");
        if (ret_public || ret_name || ret_qname)
            TRY_TPM2(sym_Esys_ReadPublic(c->esys_context, handle->esys_handle, session_or_none(session),
                                         ESYS_TR_NONE, ESYS_TR_NONE, Out(public_part), Out(name),
                                         Out(qualified_name)),
                     "Failed to read public info");
    }
    if (ret_public)
        *ret_public = public_part.release();
    if (ret_name)
        *ret_name = name.release();
    if (ret_qname)
        *ret_qname = qualified_name.release();
    if (ret_handle)
        *ret_handle = handle.release();
    return found;
}

int tpm2_index_from_handle(Tpm2Context *c, const Tpm2Handle *handle, TPM2_HANDLE *ret_index) {
    check(c && handle && ret_index);
    if (!sym_Esys_TR_GetTpmHandle)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP),
                               "libtss2-esys too old, does not include Esys_TR_GetTpmHandle.");
    TRY_TPM2(sym_Esys_TR_GetTpmHandle(c->esys_context, handle->esys_handle, ret_index),
             "Failed to get handle index");
    return 0;
}

int tpm2_serialize(Tpm2Context *c, const Tpm2Handle *handle, void **ret_serialized,
                   size_t *ret_serialized_size) {
    check(c && handle && ret_serialized && ret_serialized_size);
    uint8_t *serialized;
    size_t size;
    TRY_TPM2(sym_Esys_TR_Serialize(c->esys_context, handle->esys_handle, &serialized, &size),
             "Failed to serialize");
    *ret_serialized = serialized;
    *ret_serialized_size = size;
    return 0;
}

int tpm2_deserialize(Tpm2Context *c, const void *serialized, size_t serialized_size,
                     Tpm2Handle **ret_handle) {
    check(c && serialized && ret_handle);
    OwnedTpm2Handle handle;
    TRY(lasting_handle_new(c, handle));
    TRY_TPM2(sym_Esys_TR_Deserialize(c->esys_context, static_cast<const uint8_t *>(serialized),
                                     serialized_size, &handle->esys_handle),
             "Failed to deserialize");
    *ret_handle = handle.release();
    return 0;
}

int tpm2_calculate_serialize(TPM2_HANDLE handle, const TPM2B_NAME *name, const TPM2B_PUBLIC *public_key,
                             void **ret_serialized, size_t *ret_serialized_size) {
    check(name && public_key && ret_serialized && ret_serialized_size);
    TRY(require_tpm2_libraries());
    constexpr uint32_t resource_is_key = 1; // as the system library numbers its resources
    constexpr size_t size_max =
        sizeof handle + sizeof(TPM2B_NAME) + sizeof resource_is_key + sizeof(TPM2B_PUBLIC);
    OwnedBlock<uint8_t> serialized(allocate<uint8_t>(size_max));
    if (!serialized)
        return log_oom_debug();
    size_t size = 0;
    TRY_TPM2(sym_Tss2_MU_TPM2_HANDLE_Marshal(handle, serialized.get(), size_max, &size),
             "Failed to marshal tpm handle");
    TRY_TPM2(sym_Tss2_MU_TPM2B_NAME_Marshal(name, serialized.get(), size_max, &size),
             "Failed to marshal name");
    TRY_TPM2(sym_Tss2_MU_UINT32_Marshal(resource_is_key, serialized.get(), size_max, &size),
             "Failed to marshal esys resource id");
    TRY_TPM2(sym_Tss2_MU_TPM2B_PUBLIC_Marshal(public_key, serialized.get(), size_max, &size),
             "Failed to marshal public");
    *ret_serialized = serialized.release();
    *ret_serialized_size = size;
    return 0;
}
