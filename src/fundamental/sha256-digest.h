/*
 * Declares a hash context that is started, fed in pieces and finished, and one-call forms for data
 * that is already complete.
 */
#pragma once
// SHA-256 and the keyed HMAC on it.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

constexpr size_t SHA256_DIGEST_SIZE = 32;

struct sha256_ctx {
    uint32_t hash[8];
    uint64_t n_processed; // bytes in whole blocks
    uint32_t n_pending;
    // Two blocks long, because the padding at the end can spill into a second one.
    alignas(8) uint8_t pending[128];
};

CV_API_BEGIN
void sha256_init_ctx(sha256_ctx *context);
void sha256_process_bytes(const void *data, size_t size, sha256_ctx *context);
uint8_t *sha256_finish_ctx(sha256_ctx *context, uint8_t result[32]);
uint8_t *sha256_direct(const void *data, size_t size, uint8_t result[32]);
void hmac_sha256(const void *key, size_t key_size, const void *data, size_t size, uint8_t result[32]);
CV_API_END
