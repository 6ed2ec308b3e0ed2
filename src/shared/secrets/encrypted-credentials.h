#pragma once
// Credentials as one sealed blob: encrypted with a secret of this machine, one that its TPM2 chip keeps,
// both, or with none where neither exists. The name and the times that are sealed in are checked at the
// opening.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "libcorvane/cv-id128/identifier.h"

#include <stddef.h>
#include <stdint.h>

// What the key is made of. Every blob begins with one of these.
constexpr cv_id128_t CREDENTIAL_KEY_HOST = CV_ID128("5a1c6a86df9d4096b1d5a65e0862f19a");
constexpr cv_id128_t CREDENTIAL_KEY_TPM2 = CV_ID128("0c7cc07b117645919c4b0bea08bc20fe");
constexpr cv_id128_t CREDENTIAL_KEY_TPM2_PUBKEY = CV_ID128("faf7eb9341e3412ca1a436f95a29362f");
constexpr cv_id128_t CREDENTIAL_KEY_HOST_TPM2 = CV_ID128("93a894094874449090caf2fc93cab553");
constexpr cv_id128_t CREDENTIAL_KEY_HOST_TPM2_PUBKEY = CV_ID128("af4950a849134eb1a73846304ff30c05");
constexpr cv_id128_t CREDENTIAL_KEY_NULL = CV_ID128("058469daf6f54324800549da0f8ea2fb");
// These are only asked for: the writer settles for one of the others.
constexpr cv_id128_t CREDENTIAL_KEY_AUTO = CV_ID128("a219cb0785b24c04b16d18cab9d2ee01");
constexpr cv_id128_t CREDENTIAL_KEY_AUTO_INITRD = CV_ID128("02dc8ede3a0243aba9ec549c05e6a071");

CV_API_BEGIN
// Without a name or time (NULL, USEC_INFINITY) the blob isn't bound to one. Relative paths of the public key
// and the signature are looked up in the system's folders, unless they begin with "./".
int encrypt_credential_and_warn(cv_id128_t with_key, const char *name, usec_t timestamp, usec_t not_after,
                                const char *tpm2_device, uint32_t tpm2_hash_pcr_mask,
                                const char *tpm2_pubkey_path, uint32_t tpm2_pubkey_pcr_mask,
                                const void *input, size_t input_size, void **ret, size_t *ret_size);
// -EREMOTE: sealed under another name, -ESTALE: its time has passed, -EBADMSG: damaged, or the wrong key.
// A NUL lies behind the content, which the size doesn't count.
int decrypt_credential_and_warn(const char *validate_name, usec_t validate_timestamp, const char *tpm2_device,
                                const char *tpm2_signature_path, const void *input, size_t input_size,
                                void **ret, size_t *ret_size);
CV_API_END
