#pragma once
// Public keys between the chip's form and OpenSSL's, and the files that hold them.
#include "fundamental/api.h"
#include "shared/tpm2/tpm2-structures.h"

#include <openssl/types.h>
#include <stddef.h>

struct JsonVariant;

CV_API_BEGIN
int tpm2_tpm2b_public_to_openssl_pkey(const TPM2B_PUBLIC *public_key, EVP_PKEY **ret);
int tpm2_tpm2b_public_from_openssl_pkey(const EVP_PKEY *pkey, TPM2B_PUBLIC *ret);
int tpm2_tpm2b_public_from_pem(const void *pem, size_t pem_size, TPM2B_PUBLIC *ret);
int tpm2_tpm2b_public_to_fingerprint(const TPM2B_PUBLIC *public_key, void **ret_fingerprint,
                                     size_t *ret_fingerprint_size);

// The key that signs register values in advance (PEM), and its signatures; NULL: the usual files. A relative
// path is looked up in the system's folders, unless it begins with "./".
int tpm2_load_pcr_public_key(const char *path, void **ret_pubkey, size_t *ret_pubkey_size);
int tpm2_load_pcr_signature(const char *path, JsonVariant **ret);
// A file with one key in the chip's form.
int tpm2_load_public_key_file(const char *path, TPM2B_PUBLIC *ret);
CV_API_END

// The curve of a key, and its point with coordinates of full width, as the chip wants them.
int ecc_point_of_key(const EVP_PKEY *pkey, TPM2_ECC_CURVE &ret_curve, TPMS_ECC_POINT &ret_point);
