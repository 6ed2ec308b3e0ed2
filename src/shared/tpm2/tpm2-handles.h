#pragma once
// Objects on the chip: keys, sessions and storage indexes, by their handles.
#include "shared/tpm2/tpm2-context.h"
#include "shared/tpm2/tpm2-libraries.h"

struct Tpm2Handle {
    Tpm2Context *tpm2_context;
    ESYS_TR esys_handle;
    bool flush; // it lives on the chip only as long as here
};

CV_API_BEGIN
int tpm2_handle_new(Tpm2Context *c, Tpm2Handle **ret_handle); // with no object yet
Tpm2Handle *tpm2_handle_free(Tpm2Handle *handle);
void tpm2_handle_freep(Tpm2Handle **handle);

// Opens what the chip has at an index, which may be a key or a storage index. 1: it is there, 0: it isn't.
// Each output may be NULL; all but the handle are freed with Esys_Freep().
int tpm2_index_to_handle(Tpm2Context *c, TPM2_HANDLE index, const Tpm2Handle *session,
                         TPM2B_PUBLIC **ret_public, TPM2B_NAME **ret_name, TPM2B_NAME **ret_qname,
                         Tpm2Handle **ret_handle);
int tpm2_index_from_handle(Tpm2Context *c, const Tpm2Handle *handle, TPM2_HANDLE *ret_index);

// A lasting object in the form that is stored beside what it has sealed. The first result is freed with
// Esys_Freep(). The last one makes that form without a chip.
int tpm2_serialize(Tpm2Context *c, const Tpm2Handle *handle, void **ret_serialized,
                   size_t *ret_serialized_size);
int tpm2_deserialize(Tpm2Context *c, const void *serialized, size_t serialized_size, Tpm2Handle **ret_handle);
int tpm2_calculate_serialize(TPM2_HANDLE handle, const TPM2B_NAME *name, const TPM2B_PUBLIC *public_key,
                             void **ret_serialized, size_t *ret_serialized_size);
CV_API_END

using OwnedTpm2Handle = Owned<Tpm2Handle, tpm2_handle_free>;

// A handle for an object that stays on the chip.
int lasting_handle_new(Tpm2Context *c, OwnedTpm2Handle &ret);

// What a command gets in place of an absent session, where one is needed for authorization and where it
// isn't.
inline ESYS_TR session_or_password(const Tpm2Handle *session) {
    return session ? session->esys_handle : ESYS_TR_PASSWORD;
}
inline ESYS_TR session_or_none(const Tpm2Handle *session) {
    return session ? session->esys_handle : ESYS_TR_NONE;
}
