#pragma once
// Small pieces of data sealed below a key that the caller holds, in sessions of the caller's. The two parts
// of a sealed object are buffers that the caller frees.
#include "shared/tpm2/tpm2-handles.h"

#include <sys/uio.h>

CV_API_BEGIN
// At most 255 bytes: -E2BIG.
int tpm2_seal_data(Tpm2Context *c, const struct iovec *data, const Tpm2Handle *primary_handle,
                   const Tpm2Handle *encryption_session, const TPM2B_DIGEST *policy, struct iovec *ret_public,
                   struct iovec *ret_private);
// -ESTALE: a register (PCR) changed on the way; new sessions may succeed. The caller erases the data.
int tpm2_unseal_data(Tpm2Context *c, const struct iovec *public_blob, const struct iovec *private_blob,
                     const Tpm2Handle *primary_handle, const Tpm2Handle *policy_session,
                     const Tpm2Handle *encryption_session, struct iovec *ret_data);
CV_API_END
