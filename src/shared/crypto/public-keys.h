#pragma once
// Asymmetric keys: read, built from their numbers and taken apart, made, and used to encrypt, agree and sign.
// Numbers are big-endian and without leading zeros. -EIO: OpenSSL refused, and the debug log says why.
#include "fundamental/api.h"

#include <openssl/types.h>
#include <stddef.h>
#include <stdint.h>

CV_API_BEGIN
int openssl_pkey_from_pem(const void *pem, size_t size, EVP_PKEY **ret); // a public key, nothing else

int rsa_pkey_new(size_t bits, EVP_PKEY **ret);
int rsa_pkey_from_n_e(const void *n, size_t n_size, const void *e, size_t e_size, EVP_PKEY **ret);
int rsa_pkey_to_n_e(const EVP_PKEY *pkey, void **ret_n, size_t *ret_n_size, void **ret_e, size_t *ret_e_size);
// How long a random secret should be that the key encrypts. -EBADMSG: no RSA key.
int rsa_pkey_to_suitable_key_size(EVP_PKEY *pkey, size_t *ret_suitable_key_size);
// With the paddings PKCS#1 1.5 and OAEP. The label's NUL counts.
int rsa_encrypt_bytes(EVP_PKEY *pkey, const void *decrypted_key, size_t decrypted_key_size,
                      void **ret_encrypt_key, size_t *ret_encrypt_key_size);
int rsa_oaep_encrypt_bytes(const EVP_PKEY *pkey, const char *digest_alg, const char *label,
                           const void *decrypted_key, size_t decrypted_key_size, void **ret_encrypt_key,
                           size_t *ret_encrypt_key_size);

// Curves are named by OpenSSL's numbers (NIDs).
int ecc_pkey_new(int curve, EVP_PKEY **ret);
int ecc_pkey_from_curve_x_y(int curve, const void *x, size_t x_size, const void *y, size_t y_size,
                            EVP_PKEY **ret);
int ecc_pkey_to_curve_x_y(const EVP_PKEY *pkey, int *ret_curve, void **ret_x, size_t *ret_x_size,
                          void **ret_y,
                          size_t *ret_y_size); // each output may be NULL
int ecc_ecdh(const EVP_PKEY *private_pkey, const EVP_PKEY *peer_pkey, void **ret_shared_secret,
             size_t *ret_shared_secret_size);

int pubkey_fingerprint(EVP_PKEY *pk, const EVP_MD *md, void **ret, size_t *ret_size);
int x509_fingerprint(X509 *cert, uint8_t buffer[32]); // SHA-256
// Size SIZE_MAX: the data is a text.
int digest_and_sign(const EVP_MD *md, EVP_PKEY *privkey, const void *data, size_t size, void **ret,
                    size_t *ret_size);
CV_API_END
