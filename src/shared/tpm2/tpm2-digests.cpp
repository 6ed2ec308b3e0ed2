#include "shared/tpm2/tpm2-digests.h"

#include "basic/io/io-vectors.h"
#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "fundamental/sha256-digest.h"
#include "fundamental/text-basics.h"
#include "shared/crypto/digests-and-ciphers.h"
#include "shared/tpm2/tpm2-names.h"

#include <endian.h>
#include <span>

// Hashes pieces, which the given function names by their number.
template <typename Piece>
static int digest_pieces(TPMI_ALG_HASH alg, TPM2B_DIGEST *digest, size_t n, bool extend, Piece piece) {
    check(digest);
    if (alg != TPM2_ALG_SHA256)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "Hash algorithm not supported: 0x%x", alg);
    if (extend && digest->size != SHA256_DIGEST_SIZE)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "Digest size 0x%x, require 0x%zx", digest->size,
                               SHA256_DIGEST_SIZE);
    if (!extend && n == 0) { // the chip's digest of nothing
        *digest = {.size = SHA256_DIGEST_SIZE, .buffer = {}};
        return 0;
    }
    sha256_ctx hash;
    const OnExit erase([&] { explicit_bzero(&hash, sizeof hash); });
    sha256_init_ctx(&hash);
    if (extend)
        sha256_process_bytes(digest->buffer, digest->size, &hash);
    for (size_t i = 0; i < n; i++) {
        const struct iovec data = piece(i);
        sha256_process_bytes(data.iov_base, data.iov_len, &hash);
    }
    sha256_finish_ctx(&hash, digest->buffer);
    digest->size = SHA256_DIGEST_SIZE;
    return 0;
}

int tpm2_digest_many(TPMI_ALG_HASH alg, TPM2B_DIGEST *digest, const struct iovec data[], size_t n_data,
                     bool extend) {
    check(data || n_data == 0);
    return digest_pieces(alg, digest, n_data, extend, [&](size_t i) { return data[i]; });
}

int tpm2_digest_many_digests(TPMI_ALG_HASH alg, TPM2B_DIGEST *digest, const TPM2B_DIGEST data[],
                             size_t n_data, bool extend) {
    check(data || n_data == 0);
    return digest_pieces(alg, digest, n_data, extend,
                         [&](size_t i) { return iovec_of(data[i].buffer, data[i].size); });
}

int tpm2_get_pin_auth(TPMI_ALG_HASH alg, const char *pin, TPM2B_AUTH *ret_auth) {
    check(pin && ret_auth);
    const struct iovec text = iovec_of(pin);
    TPM2B_AUTH auth = {};
    const OnExit erase([&] { explicit_bzero(&auth, sizeof auth); });
    TRY(tpm2_digest_many(alg, &auth, &text, 1, false));
    const uint16_t full_size = auth.size;
    while (auth.size > 0 && auth.buffer[auth.size - 1] == 0)
        auth.size--;
    if (auth.size < full_size)
        log_debug("authValue ends in 0, trimming as required by the TPM2 specification Part 1 section 'HMAC "
                  "Computation' authValue Note 2.");
    *ret_auth = auth;
    return 0;
}

int tpm2_kdfa(TPMI_ALG_HASH hash_alg, const void *key, size_t key_len, const char *label, const void *context,
              size_t context_len, size_t bits, void **ret_key, size_t *ret_key_len) {
    check(key && label && (context || context_len == 0) && bits > 0 && ret_key && ret_key_len);
    log_debug("Calculating KDFa().");
    const char *digest = tpm2_hash_alg_to_string(hash_alg);
    if (!digest)
        return -EOPNOTSUPP;
    const size_t size = (bits + 7) / 8;
    void *derived;
    TRY(kdf_kb_hmac_derive("COUNTER", digest, key, key_len, label, strlen(label), context, context_len,
                           nullptr, 0, size, &derived));
    if (const size_t first_bits = bits % 8; first_bits > 0)
        static_cast<uint8_t *>(derived)[0] &= static_cast<uint8_t>((1u << first_bits) - 1);
    *ret_key = derived;
    *ret_key_len = size;
    return 0;
}

int tpm2_util_pbkdf2_hmac_sha256(const void *pass, size_t passlen, const void *salt, size_t saltlen,
                                 uint8_t ret_key[32]) {
    check(pass && passlen > 0 && salt && saltlen > 0 && ret_key);
    constexpr unsigned iterations = 10000;
    const uint32_t first_block = htobe32(1);
    const size_t size = saltlen + sizeof first_block;
    const Owned<uint8_t, erase_and_free> start(TRY_NEW(allocate<uint8_t>(size)));
    memcpy(start.get(), salt, saltlen);
    memcpy(start.get() + saltlen, &first_block, sizeof first_block);

    uint8_t key[SHA256_DIGEST_SIZE], step[SHA256_DIGEST_SIZE];
    const OnExit erase([&] {
        explicit_bzero(key, sizeof key);
        explicit_bzero(step, sizeof step);
    });
    hmac_sha256(pass, passlen, start.get(), size, step);
    memcpy(key, step, sizeof key);
    for (unsigned i = 1; i < iterations; i++) {
        hmac_sha256(pass, passlen, step, sizeof step, step);
        for (size_t at = 0; at < sizeof key; at++)
            key[at] ^= step[at];
    }
    memcpy(ret_key, key, sizeof key);
    return 0;
}

void tpm2_log_debug_buffer(const void *buffer, size_t size, const char *msg) {
    if (log_get_max_level() < LOG_DEBUG || !buffer || size == 0)
        return;
    const OwnedString text(hexmem(buffer, size));
    log_debug("%s: %s", msg ? msg : "Buffer", or_none(text.get()));
}
void tpm2_log_debug_digest(const TPM2B_DIGEST *digest, const char *msg) {
    if (digest)
        tpm2_log_debug_buffer(digest->buffer, digest->size, msg ? msg : "Digest");
}
void tpm2_log_debug_name(const TPM2B_NAME *name, const char *msg) {
    if (name)
        tpm2_log_debug_buffer(name->name, name->size, msg ? msg : "Name");
}
