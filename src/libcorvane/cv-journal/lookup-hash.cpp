/*
 * Hashes words or bytes into two 32-bit values through a state of three words. The public
 * functions seed it with the length in bytes and the caller's start values, hash() feeds it 12
 * bytes at a time, and c is the result, with b as the second where there is one. Stored hashes are
 * compared with these, so neither the constants nor the order of the steps may change.
 */
#include "libcorvane/cv-journal/lookup-hash.h"

#include <string.h>

// The count must be from 1 to 31, as 0 would shift by the full width. rotate(0x80000001, 4) is
// 0x18.
static constexpr uint32_t rotate(uint32_t x, unsigned bits) { return x << bits | x >> (32 - bits); }

namespace {

struct Lookup3 {
    uint32_t a, b, c;

    // b and c can start from a because members are initialised in the order of their declaration.
    explicit Lookup3(uint32_t seed) : a(0xdeadbeef + seed), b(a), c(a) {}

    void add(const uint32_t (&words)[3]) {
        a += words[0];
        b += words[1];
        c += words[2];
    }
    void mix() {
        a = (a - c) ^ rotate(c, 4), c += b;
        b = (b - a) ^ rotate(a, 6), a += c;
        c = (c - b) ^ rotate(b, 8), b += a;
        a = (a - c) ^ rotate(c, 16), c += b;
        b = (b - a) ^ rotate(a, 19), a += c;
        c = (c - b) ^ rotate(b, 4), b += a;
    }
    void finish() {
        c = (c ^ b) - rotate(b, 14);
        a = (a ^ c) - rotate(c, 11);
        b = (b ^ a) - rotate(a, 25);
        c = (c ^ b) - rotate(b, 16);
        a = (a ^ c) - rotate(c, 4);
        b = (b ^ a) - rotate(a, 14);
        c = (c ^ b) - rotate(b, 24);
    }

    // Missing bytes at the end count as zeros.
    template <bool big_endian = false> void hash(const void *data, size_t length) {
        const char *bytes = static_cast<const char *>(data);
        const auto add_bytes = [&](size_t n) {
            // Copying allows data at any alignment and leaves zeros behind a short last block.
            uint32_t words[3] = {};
            memcpy(words, bytes, n);
            if (big_endian)
                for (uint32_t &word : words)
                    word = __builtin_bswap32(word);
            add(words);
        };
        // A last block of full 12 bytes is left for finish(): 24 bytes take one mix() and one
        // finish(). Empty input takes neither, and the seeded state is the result.
        for (; length > 12; length -= 12, bytes += 12) {
            add_bytes(12);
            mix();
        }
        if (length > 0) {
            add_bytes(length);
            finish();
        }
    }
};

} // namespace

uint32_t jenkins_hashword(const uint32_t *k, size_t length, uint32_t initval) {
    uint32_t second = 0;
    jenkins_hashword2(k, length, &initval, &second);
    return initval;
}

void jenkins_hashword2(const uint32_t *k, size_t length, uint32_t *pc, uint32_t *pb) {
    // The length goes in as bytes, so three words hash like the same 12 bytes in
    // jenkins_hashlittle2().
    Lookup3 state(static_cast<uint32_t>(length << 2) + *pc);
    state.c += *pb;
    state.hash(k, length * sizeof *k);
    *pc = state.c;
    *pb = state.b;
}

uint32_t jenkins_hashlittle(const void *key, size_t length, uint32_t initval) {
    uint32_t second = 0;
    jenkins_hashlittle2(key, length, &initval, &second);
    return initval;
}

void jenkins_hashlittle2(const void *key, size_t length, uint32_t *pc, uint32_t *pb) {
    Lookup3 state(static_cast<uint32_t>(length) + *pc);
    state.c += *pb;
    state.hash(key, length);
    *pc = state.c;
    *pb = state.b;
}

uint32_t jenkins_hashbig(const void *key, size_t length, uint32_t initval) {
    Lookup3 state(static_cast<uint32_t>(length) + initval);
    state.hash<true>(key, length);
    return state.c;
}
