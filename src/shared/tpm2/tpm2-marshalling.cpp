#include "shared/tpm2/tpm2-marshalling.h"

#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-libraries.h"

int tpm2_marshal_public(const TPM2B_PUBLIC *public_key, void **ret, size_t *ret_size) {
    check(public_key && ret && ret_size);
    TRY(require_tpm2_libraries());
    OwnedBlock<uint8_t> bytes(allocate_zeroed<uint8_t>(sizeof *public_key));
    if (!bytes)
        return log_oom_debug();
    size_t size = 0;
    TRY_TPM2(sym_Tss2_MU_TPM2B_PUBLIC_Marshal(public_key, bytes.get(), sizeof *public_key, &size),
             "Failed to marshal public key");
    *ret = bytes.release();
    *ret_size = size;
    return 0;
}

int tpm2_marshal_nv_public(const TPM2B_NV_PUBLIC *nv_public, void **ret, size_t *ret_size) {
    check(nv_public && ret && ret_size);
    TRY(require_tpm2_libraries());
    OwnedBlock<uint8_t> bytes(allocate_zeroed<uint8_t>(sizeof *nv_public));
    if (!bytes)
        return log_oom_debug();
    size_t size = 0;
    TRY_TPM2(sym_Tss2_MU_TPM2B_NV_PUBLIC_Marshal(nv_public, bytes.get(), sizeof *nv_public, &size),
             "Failed to marshal NV public structure");
    *ret = bytes.release();
    *ret_size = size;
    return 0;
}

int tpm2_unmarshal_nv_public(const void *data, size_t size, TPM2B_NV_PUBLIC *ret_nv_public) {
    check((data || size == 0) && ret_nv_public);
    TRY(require_tpm2_libraries());
    TPM2B_NV_PUBLIC nv_public = {};
    size_t read = 0;
    TRY_TPM2(
        sym_Tss2_MU_TPM2B_NV_PUBLIC_Unmarshal(static_cast<const uint8_t *>(data), size, &read, &nv_public),
        "Failed to unmarshal NV public structure");
    if (read != size)
        return log_error_errno(synthetic_errno(ENOTRECOVERABLE),
                               "Garbage at end of NV public structure marshal data.");
    *ret_nv_public = nv_public;
    return 0;
}

int tpm2_marshal_blob(const TPM2B_PUBLIC *public_part, const TPM2B_PRIVATE *private_part,
                      const TPM2B_ENCRYPTED_SECRET *seed, void **ret_blob, size_t *ret_blob_size) {
    check(public_part && private_part && ret_blob && ret_blob_size);
    TRY(require_tpm2_libraries());
    const size_t size_max = sizeof *private_part + sizeof *public_part + (seed ? sizeof *seed : 0);
    OwnedBlock<uint8_t> blob(allocate<uint8_t>(size_max));
    if (!blob)
        return log_oom_debug();
    size_t size = 0;
    TRY_TPM2(sym_Tss2_MU_TPM2B_PRIVATE_Marshal(private_part, blob.get(), size_max, &size),
             "Failed to marshal private key");
    TRY_TPM2(sym_Tss2_MU_TPM2B_PUBLIC_Marshal(public_part, blob.get(), size_max, &size),
             "Failed to marshal public key");
    if (seed)
        TRY_TPM2(sym_Tss2_MU_TPM2B_ENCRYPTED_SECRET_Marshal(seed, blob.get(), size_max, &size),
                 "Failed to marshal encrypted seed");
    *ret_blob = blob.release();
    *ret_blob_size = size;
    return 0;
}

int tpm2_unmarshal_blob(const void *blob, size_t blob_size, TPM2B_PUBLIC *ret_public,
                        TPM2B_PRIVATE *ret_private, TPM2B_ENCRYPTED_SECRET *ret_seed) {
    check(blob && ret_public && ret_private && ret_seed);
    TRY(require_tpm2_libraries());
    const uint8_t *bytes = static_cast<const uint8_t *>(blob);
    TPM2B_PUBLIC public_part = {};
    TPM2B_PRIVATE private_part = {};
    TPM2B_ENCRYPTED_SECRET seed = {};
    size_t read = 0;
    TRY_TPM2(sym_Tss2_MU_TPM2B_PRIVATE_Unmarshal(bytes, blob_size, &read, &private_part),
             "Failed to unmarshal private key");
    TRY_TPM2(sym_Tss2_MU_TPM2B_PUBLIC_Unmarshal(bytes, blob_size, &read, &public_part),
             "Failed to unmarshal public key");
    if (read < blob_size)
        TRY_TPM2(sym_Tss2_MU_TPM2B_ENCRYPTED_SECRET_Unmarshal(bytes, blob_size, &read, &seed),
                 "Failed to unmarshal encrypted seed");
    *ret_public = public_part;
    *ret_private = private_part;
    *ret_seed = seed;
    return 0;
}
