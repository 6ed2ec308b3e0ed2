#pragma once
// Seals a secret for a chip that isn't here, from nothing but the public key of its storage root key.
// tpm2_unseal() opens it on the machine that has the chip.
#include "fundamental/api.h"
#include "shared/tpm2/tpm2-structures.h"

#include <stddef.h>

CV_API_BEGIN
// Either a secret is given or a new one is wanted. Parent handle 0: the storage root key. The blob and the
// serialized parent are what tpm2_unseal() takes as blob and srk_buf.
int tpm2_calculate_seal(TPM2_HANDLE parent_handle, const TPM2B_PUBLIC *parent_public,
                        const TPMA_OBJECT *attributes, const void *secret, size_t secret_size,
                        const TPM2B_DIGEST *policy, const char *pin, void **ret_secret,
                        size_t *ret_secret_size, void **ret_blob, size_t *ret_blob_size,
                        void **ret_serialized_parent, size_t *ret_serialized_parent_size);
CV_API_END
