/*
 * Seals small data below a primary key by commands to the chip, and opens it again. Sealing has
 * the chip create an object and returns its public and private parts in marshalled form. Unsealing
 * reads both parts back, loads the object below the primary key and asks the chip for the data,
 * which the policy session may have to authorize. The same primary key is needed both times, as
 * the private part is encrypted for it.
 */
#include "shared/tpm2/tpm2-sealed-data.h"

#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-keys.h"
#include "shared/tpm2/tpm2-marshalling.h"

static constexpr size_t DATA_SIZE_MAX = 255;

static int marshal_private(const TPM2B_PRIVATE *private_part, OwnedBlock<uint8_t> &ret, size_t &ret_size) {
    // The marshalled form is no longer than the structure, so the structure's size is enough.
    ret.reset(allocate_zeroed<uint8_t>(sizeof *private_part));
    if (!ret)
        return log_oom_debug();
    // Marshalling starts at this offset and moves it on, so it has to begin at 0 to end as the
    // length.
    ret_size = 0;
    TRY_TPM2(sym_Tss2_MU_TPM2B_PRIVATE_Marshal(private_part, ret.get(), sizeof *private_part, &ret_size),
             "Failed to marshal private key");
    return 0;
}

int tpm2_seal_data(Tpm2Context *c, const struct iovec *data, const Tpm2Handle *primary_handle,
                   const Tpm2Handle *encryption_session, const TPM2B_DIGEST *policy, struct iovec *ret_public,
                   struct iovec *ret_private) {
    check(c && data && primary_handle);
    // Checked before the length is cut to 16 bits and the bytes are copied.
    if (data->iov_len > DATA_SIZE_MAX)
        return -E2BIG;
    TPMS_SENSITIVE_CREATE sealed = {};
    const OnExit erase([&] { explicit_bzero(&sealed, sizeof sealed); });
    sealed.data.size = static_cast<UINT16>(data->iov_len);
    memcpy_safe(sealed.data.buffer, data->iov_base, data->iov_len);

    const TPMT_PUBLIC wanted = sealed_object_template(policy);
    FromChip<TPM2B_PUBLIC> public_part;
    FromChip<TPM2B_PRIVATE> private_part;
    TRY(tpm2_create(c, primary_handle, encryption_session, &wanted, &sealed, Out(public_part),
                    Out(private_part)));
    // Both parts are marshalled before either output is set, so a failure hands out nothing. A
    // part that the caller doesn't want is freed on return.
    OwnedBlock<uint8_t> private_bytes;
    OwnedBlock<void> public_bytes;
    size_t private_size, public_size;
    TRY(marshal_private(private_part.get(), private_bytes, private_size));
    TRY(tpm2_marshal_public(public_part.get(), Out(public_bytes), &public_size));
    if (ret_public)
        *ret_public = {public_bytes.release(), public_size};
    if (ret_private)
        *ret_private = {private_bytes.release(), private_size};
    return 0;
}

int tpm2_unseal_data(Tpm2Context *c, const struct iovec *public_blob, const struct iovec *private_blob,
                     const Tpm2Handle *primary_handle, const Tpm2Handle *policy_session,
                     const Tpm2Handle *encryption_session, struct iovec *ret_data) {
    check(c && public_blob && private_blob && primary_handle && ret_data);
    TPM2B_PUBLIC public_part = {};
    TPM2B_PRIVATE private_part = {};
    size_t read = 0;
    TRY_TPM2(sym_Tss2_MU_TPM2B_PUBLIC_Unmarshal(static_cast<const uint8_t *>(public_blob->iov_base),
                                                public_blob->iov_len, &read, &public_part),
             "Failed to unmarshal public key");
    // Unmarshalling stops at the end of the structure and ignores what follows, so leftover bytes
    // have to be caught here.
    if (read != public_blob->iov_len)
        return log_error_errno(synthetic_errno(ENOTRECOVERABLE),
                               "Garbage at end of public key marshal data.");
    // The count left from the public part would make reading start in the middle of the private
    // one.
    read = 0;
    TRY_TPM2(sym_Tss2_MU_TPM2B_PRIVATE_Unmarshal(static_cast<const uint8_t *>(private_blob->iov_base),
                                                 private_blob->iov_len, &read, &private_part),
             "Failed to unmarshal private key");
    if (read != private_blob->iov_len)
        return log_error_errno(synthetic_errno(ENOTRECOVERABLE),
                               "Garbage at end of private key marshal data.");

    OwnedTpm2Handle object;
    TRY(tpm2_load(c, primary_handle, nullptr, &public_part, &private_part, Out(object)));
    SecretFromChip secret;
    const TSS2_RC code =
        sym_Esys_Unseal(c->esys_context, object->esys_handle, session_or_none(policy_session),
                        session_or_none(encryption_session), ESYS_TR_NONE, Out(secret));
    // The chip reports this when registers were extended after the policy session took them in.
    // That session can't be used for another try, hence an error code of its own.
    if (code == TPM2_RC_PCR_CHANGED)
        return log_debug_errno(synthetic_errno(ESTALE), "PCR changed while unsealing.");
    if (code != TSS2_RC_SUCCESS)
        return log_tpm2_failure(code, "Failed to unseal data");
    // The caller gets a block of its own, as secret goes away with this method.
    void *copy = memdup(secret->buffer, secret->size);
    if (!copy)
        return log_oom_debug();
    *ret_data = {copy, secret->size};
    return 0;
}
