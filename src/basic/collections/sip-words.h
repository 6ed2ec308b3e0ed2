#pragma once
// The arithmetic of SipHash-2-4, for callers that keep the whole state in registers.
#include <stddef.h>
#include <stdint.h>
#include <string.h>

inline uint64_t load_word(const void *bytes) {
    uint64_t word;
    memcpy(&word, bytes, sizeof word);
    return word;
}

// Up to 7 bytes as the low end of a word.
inline uint64_t load_partial_word(const uint8_t *bytes, size_t size) {
    uint64_t word = 0;
    if (size & 4) {
        uint32_t low;
        memcpy(&low, bytes, sizeof low);
        word = low;
    }
    if (size & 2) {
        uint16_t next;
        memcpy(&next, bytes + (size & 4), sizeof next);
        word |= static_cast<uint64_t>(next) << 8 * (size & 4);
    }
    if (size & 1)
        word |= static_cast<uint64_t>(bytes[size - 1]) << 8 * (size - 1);
    return word;
}

struct SipWords {
    uint64_t v0, v1, v2, v3;

    static SipWords begin(const uint8_t key[16]) {
        const uint64_t k0 = load_word(key), k1 = load_word(key + 8);
        return {k0 ^ 0x736f6d6570736575, k1 ^ 0x646f72616e646f6d, k0 ^ 0x6c7967656e657261,
                k1 ^ 0x7465646279746573};
    }

    static uint64_t rotate(uint64_t word, int bits) { return word << bits | word >> (64 - bits); }
    void round() {
        v0 += v1, v2 += v3;
        v1 = rotate(v1, 13) ^ v0, v3 = rotate(v3, 16) ^ v2;
        v0 = rotate(v0, 32);
        v2 += v1, v0 += v3;
        v1 = rotate(v1, 17) ^ v2, v3 = rotate(v3, 21) ^ v0;
        v2 = rotate(v2, 32);
    }
    void absorb(uint64_t word) {
        v3 ^= word;
        round(), round();
        v0 ^= word;
    }
    // The last word holds the rest of the input and, in its top byte, the input's length.
    uint64_t finish(uint64_t last) {
        absorb(last);
        v2 ^= 0xff;
        round(), round(), round(), round();
        return v0 ^ v1 ^ v2 ^ v3;
    }
};

inline uint64_t siphash24_one_word(uint64_t word, const uint8_t key[16]) {
    SipWords words = SipWords::begin(key);
    words.absorb(word);
    return words.finish(uint64_t(sizeof word) << 56);
}

inline uint64_t siphash24_whole(const void *data, size_t size, const uint8_t key[16]) {
    SipWords words = SipWords::begin(key);
    const uint8_t *at = static_cast<const uint8_t *>(data), *last = at + size / 8 * 8;
    for (; at != last; at += 8)
        words.absorb(load_word(at));
    // Where there are eight bytes, a word that ends with the input spares the branches.
    const uint64_t rest =
        size < 8 ? load_partial_word(at, size) : load_word(last + size % 8 - 8) >> 8 * (7 - size % 8) >> 8;
    return words.finish(rest | static_cast<uint64_t>(size) << 56);
}
