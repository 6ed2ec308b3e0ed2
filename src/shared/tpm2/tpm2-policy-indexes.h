#pragma once
// Storage indexes on the chip that hold a policy's digest: what is sealed with the index in its policy opens
// for whatever digest is in there at the time. They stay until they are removed.
#include "shared/tpm2/tpm2-handles.h"

CV_API_BEGIN
// Index 0: a free one. Who may write is said by the write policy, and by the PIN or its ready value, of which
// one is given. -EEXIST: the index is taken.
int tpm2_define_policy_nv_index(Tpm2Context *c, const Tpm2Handle *session, TPM2_HANDLE requested_nv_index,
                                const TPM2B_DIGEST *write_policy, const char *pin, const TPM2B_AUTH *auth,
                                TPM2_HANDLE *ret_nv_index, Tpm2Handle **ret_nv_handle,
                                TPM2B_NV_PUBLIC *ret_nv_public);
int tpm2_write_policy_nv_index(Tpm2Context *c, const Tpm2Handle *policy_session, TPM2_HANDLE nv_index,
                               const Tpm2Handle *nv_handle, const TPM2B_DIGEST *policy_digest);
int tpm2_undefine_policy_nv_index(Tpm2Context *c, const Tpm2Handle *session, TPM2_HANDLE nv_index,
                                  const Tpm2Handle *nv_handle);
CV_API_END
