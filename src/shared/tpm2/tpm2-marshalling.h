#pragma once
// The chip's structures as the bytes that are stored, and back. Results are freed by the caller.
#include "fundamental/api.h"
#include "shared/tpm2/tpm2-structures.h"

#include <stddef.h>

CV_API_BEGIN
int tpm2_marshal_public(const TPM2B_PUBLIC *public_key, void **ret, size_t *ret_size);
int tpm2_marshal_nv_public(const TPM2B_NV_PUBLIC *nv_public, void **ret, size_t *ret_size);
int tpm2_unmarshal_nv_public(const void *data, size_t size, TPM2B_NV_PUBLIC *ret_nv_public);

// A sealed secret. The seed is there only if the secret was sealed without a chip: the chip has to import it.
int tpm2_marshal_blob(const TPM2B_PUBLIC *public_part, const TPM2B_PRIVATE *private_part,
                      const TPM2B_ENCRYPTED_SECRET *seed, void **ret_blob, size_t *ret_blob_size);
int tpm2_unmarshal_blob(const void *blob, size_t blob_size, TPM2B_PUBLIC *ret_public,
                        TPM2B_PRIVATE *ret_private, TPM2B_ENCRYPTED_SECRET *ret_seed);
CV_API_END
