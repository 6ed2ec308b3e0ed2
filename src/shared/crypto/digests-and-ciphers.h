#pragma once
// Digests, HMACs, ciphers and keys derived from others, with algorithms chosen by their OpenSSL names. Data
// comes in pieces that count as one message. -EOPNOTSUPP: there is no such algorithm.
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/uio.h>

CV_API_BEGIN
int openssl_digest_size(const char *digest_alg, size_t *ret_digest_size);
int openssl_digest_many(const char *digest_alg, const struct iovec data[], size_t n_data, void **ret_digest,
                        size_t *ret_digest_size);
int openssl_hmac_many(const char *digest_alg, const void *key, size_t key_size, const struct iovec data[],
                      size_t n_data, void **ret_digest, size_t *ret_digest_size);
int string_hashsum(const char *s, size_t len, const char *md_algorithm, char **ret); // in hexadecimal

// Encrypts with "aes", 256, "ctr". More bytes of key and IV than are needed may be given; no IV means zeros.
int openssl_cipher_many(const char *alg, size_t bits, const char *mode, const void *key, size_t key_size,
                        const void *iv, size_t iv_size, const struct iovec data[], size_t n_data, void **ret,
                        size_t *ret_size);

// The single-step derivation with a hash (SP 800-56C), and the one with a keyed hash (SP 800-108), whose mode
// is "COUNTER" or "FEEDBACK". A value that is NULL takes no part; one that is only empty does.
int kdf_ss_derive(const char *digest, const void *key, size_t key_size, const void *salt, size_t salt_size,
                  const void *info, size_t info_size, size_t derive_size, void **ret);
int kdf_kb_hmac_derive(const char *mode, const char *digest, const void *key, size_t key_size,
                       const void *salt, size_t salt_size, const void *info, size_t info_size,
                       const void *seed, size_t seed_size, size_t derive_size, void **ret);
CV_API_END
