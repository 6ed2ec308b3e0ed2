/*
 * Computes SHA-256 over data that may arrive in pieces, and an HMAC from two such hashes. A
 * context goes through sha256_init_ctx(), zero or more sha256_process_bytes() calls and one
 * sha256_finish_ctx(); it must be initialised again before the next message, because finishing
 * mixes the padding into its hash. process_blocks() does the mixing and counts the bytes of whole
 * blocks, while a rest shorter than a block waits in pending for the next call.
 */
#include "fundamental/sha256-digest.h"

// A caller's mistake ends the process in every build.
#undef NDEBUG
#include <assert.h>
#include <string.h>

constexpr size_t BLOCK_SIZE = 64;

constexpr uint32_t round_constants[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

// bits must lie between 1 and 31, since a shift by 32 is undefined. rotate(1, 7) gives 0x02000000.
static uint32_t rotate(uint32_t word, int bits) { return word >> bits | word << (32 - bits); }

// The bytes may start at an odd address, so they are copied instead of read through a cast
// pointer. On a little-endian machine the swap turns 00 00 00 01 into 1.
static uint32_t load_big_endian(const uint8_t *bytes) {
    uint32_t word;
    memcpy(&word, bytes, sizeof word);
    return __builtin_bswap32(word);
}

// size must be a multiple of BLOCK_SIZE: the loop stops only when data meets end exactly. A size
// of 0 changes nothing.
static void process_blocks(sha256_ctx *context, const uint8_t *data, size_t size) {
    context->n_processed += size;
    for (const uint8_t *end = data + size; data != end; data += BLOCK_SIZE) {
        uint32_t w[64];
        for (int t = 0; t < 16; t++)
            w[t] = load_big_endian(data + 4 * t);
        // Each further word depends on those 2, 7, 15 and 16 places before it, so they must be
        // filled in rising order.
        for (int t = 16; t < 64; t++) {
            const uint32_t a = w[t - 15], b = w[t - 2];
            w[t] = w[t - 16] + (rotate(a, 7) ^ rotate(a, 18) ^ a >> 3) + w[t - 7] +
                   (rotate(b, 17) ^ rotate(b, 19) ^ b >> 10);
        }

        uint32_t *h = context->hash;
        uint32_t a = h[0], b = h[1], c = h[2], d = h[3], e = h[4], f = h[5], g = h[6], last = h[7];
        for (int t = 0; t < 64; t++) {
            const uint32_t t1 = last + (rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25)) + ((e & f) ^ (~e & g)) +
                                round_constants[t] + w[t];
            const uint32_t t2 =
                (rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22)) + ((a & b) ^ (a & c) ^ (b & c));
            // The order matters: each variable takes its neighbour's value before that neighbour
            // is overwritten.
            last = g, g = f, f = e, e = d + t1, d = c, c = b, b = a, a = t1 + t2;
        }
        h[0] += a, h[1] += b, h[2] += c, h[3] += d, h[4] += e, h[5] += f, h[6] += g, h[7] += last;
    }
}

void sha256_init_ctx(sha256_ctx *context) {
    assert(context);
    constexpr uint32_t initial[8] = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                     0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
    memcpy(context->hash, initial, sizeof initial);
    context->n_processed = 0;
    context->n_pending = 0;
}

void sha256_process_bytes(const void *data, size_t size, sha256_ctx *context) {
    assert(data);
    assert(context);
    const uint8_t *at = static_cast<const uint8_t *>(data);

    if (context->n_pending > 0) {
        // With 60 bytes pending and 10 arriving, n is 4: the block is full and gets processed, and
        // the other 6 go on below, where n_pending is set anew.
        const size_t room = BLOCK_SIZE - context->n_pending, n = size < room ? size : room;
        memcpy(context->pending + context->n_pending, at, n);
        context->n_pending += n;
        at += n, size -= n;
        if (context->n_pending < BLOCK_SIZE)
            return;
        process_blocks(context, context->pending, BLOCK_SIZE);
    }
    // 150 bytes give 128 to process at once and 22 to keep.
    const size_t whole = size / BLOCK_SIZE * BLOCK_SIZE;
    process_blocks(context, at, whole);
    context->n_pending = size - whole;
    memcpy(context->pending, at + whole, context->n_pending);
}

uint8_t *sha256_finish_ctx(sha256_ctx *context, uint8_t result[32]) {
    assert(context);
    assert(result);
    // Taken before the last process_blocks() call, which would add the padding to n_processed and
    // so to the length.
    const uint64_t n_bits = __builtin_bswap64((context->n_processed + context->n_pending) * 8);
    // The mark 0x80 and the 8 length bytes must fit behind the rest: 55 pending bytes fill one
    // block exactly, 56 need a second.
    const size_t padded = context->n_pending + 1 + sizeof n_bits <= BLOCK_SIZE ? BLOCK_SIZE : 2 * BLOCK_SIZE;
    uint8_t *end = context->pending + padded - sizeof n_bits;
    // The zeros come first, since they also cover the places of the mark and the length.
    memset(context->pending + context->n_pending, 0, padded - context->n_pending);
    context->pending[context->n_pending] = 0x80;
    memcpy(end, &n_bits, sizeof n_bits);
    process_blocks(context, context->pending, padded);

    for (int i = 0; i < 8; i++) {
        const uint32_t word = __builtin_bswap32(context->hash[i]);
        memcpy(result + 4 * i, &word, sizeof word);
    }
    return result;
}

uint8_t *sha256_direct(const void *data, size_t size, uint8_t result[32]) {
    sha256_ctx context;
    sha256_init_ctx(&context);
    sha256_process_bytes(data, size, &context);
    return sha256_finish_ctx(&context, result);
}

// One of the two hashes that an HMAC is made of: the key's block, masked, and then the data.
static void hash_keyed(const uint8_t key[BLOCK_SIZE], uint8_t mask, const void *data, size_t size,
                       uint8_t result[32]) {
    uint8_t block[BLOCK_SIZE];
    for (size_t i = 0; i < BLOCK_SIZE; i++)
        block[i] = key[i] ^ mask;
    sha256_ctx context;
    sha256_init_ctx(&context);
    sha256_process_bytes(block, BLOCK_SIZE, &context);
    sha256_process_bytes(data, size, &context);
    // result is written only after data was read to its end, so both may be the same buffer. The
    // second call in hmac_sha256() relies on that.
    sha256_finish_ctx(&context, result);
    // The masked block gives the key away, and the context holds state made from it.
    // explicit_bzero() stays even though the variables are about to die, where a plain memset()
    // could be optimised out.
    explicit_bzero(block, sizeof block);
    explicit_bzero(&context, sizeof context);
}

void hmac_sha256(const void *key, size_t key_size, const void *data, size_t size, uint8_t result[32]) {
    assert(key);
    assert(key_size > 0);
    assert(result);
    // A short key is filled up with zeros; one of 100 bytes becomes its 32-byte digest and 32
    // zeros.
    uint8_t padded_key[BLOCK_SIZE] = {};
    if (key_size > BLOCK_SIZE)
        sha256_direct(key, key_size, padded_key);
    else
        memcpy(padded_key, key, key_size);
    hash_keyed(padded_key, 0x36, data, size, result);
    hash_keyed(padded_key, 0x5c, result, SHA256_DIGEST_SIZE, result);
    explicit_bzero(padded_key, sizeof padded_key);
}
