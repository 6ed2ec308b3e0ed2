#pragma once
// Digests and derived keys, calculated here exactly as the chip does it. Digests are SHA-256; -EOPNOTSUPP for
// another algorithm.
#include "fundamental/api.h"
#include "shared/tpm2/tpm2-structures.h"

#include <stddef.h>
#include <sys/uio.h>

CV_API_BEGIN
// With "extend" the digest itself comes before the data, as in a register.
int tpm2_digest_many(TPMI_ALG_HASH alg, TPM2B_DIGEST *digest, const struct iovec data[], size_t n_data,
                     bool extend);
int tpm2_digest_many_digests(TPMI_ALG_HASH alg, TPM2B_DIGEST *digest, const TPM2B_DIGEST data[],
                             size_t n_data, bool extend);

// What the chip knows a PIN by. The caller erases it.
int tpm2_get_pin_auth(TPMI_ALG_HASH alg, const char *pin, TPM2B_AUTH *ret_auth);
// The chip's key derivation, with any of its hash algorithms.
int tpm2_kdfa(TPMI_ALG_HASH hash_alg, const void *key, size_t key_len, const char *label, const void *context,
              size_t context_len, size_t bits, void **ret_key, size_t *ret_key_len);
// Derives a key from a PIN and its salt, slowly.
int tpm2_util_pbkdf2_hmac_sha256(const void *pass, size_t passlen, const void *salt, size_t saltlen,
                                 uint8_t ret_key[32]);

// In hexadecimal; nothing is logged for NULL. Never for secrets.
void tpm2_log_debug_buffer(const void *buffer, size_t size, const char *msg);
void tpm2_log_debug_digest(const TPM2B_DIGEST *digest, const char *msg);
void tpm2_log_debug_name(const TPM2B_NAME *name, const char *msg);
CV_API_END
