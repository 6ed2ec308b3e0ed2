/*
 * Feeds keys into SipHash-2-4 and pairs each hash function with the comparison that agrees with
 * it. A streamed hash runs through siphash24_init, some calls of siphash24_compress and
 * siphash24_finalize; the state carries unfinished words from call to call, so the way the input
 * is cut up doesn't change the result. The hash functions for keys merely feed bytes: starting and
 * finishing the state is up to their caller. MurmurHash2 stands apart and uses none of that state.
 */
#include "basic/collections/key-hashing.h"

#include "basic/collections/priority-queue.h"
#include "basic/collections/sip-words.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"

#include <stdlib.h>
#include <sys/sysmacros.h>

// Names its functions directly, as hash_of() and find_from() in the hash table recognise them by
// address and take a shorter way.
const hash_ops trivial_hash_ops = {trivial_hash_func, trivial_compare_func, nullptr, nullptr};
const hash_ops trivial_hash_ops_free = {trivial_hash_func, trivial_compare_func, untyped_free<free>, nullptr};
const hash_ops trivial_hash_ops_free_free = {trivial_hash_func, trivial_compare_func, untyped_free<free>,
                                             untyped_free<free>};
// The string records share one wrapper around string_hash_func; hash_of() compares with its
// address to hash a string in one go.
const hash_ops string_hash_ops = typed_hash_ops<string_hash_func, strcmp>;
const hash_ops string_hash_ops_free = typed_hash_ops<string_hash_func, strcmp, free>;
const hash_ops string_hash_ops_free_free = typed_hash_ops<string_hash_func, strcmp, free, free>;
const hash_ops string_hash_ops_free_strv_free = typed_hash_ops<string_hash_func, strcmp, free, strv_free>;
// Frees keys and string vectors too, just like the record above, though its name doesn't say so.
const hash_ops string_strv_hash_ops = typed_hash_ops<string_hash_func, strcmp, free, strv_free>;
const hash_ops path_hash_ops = typed_hash_ops<path_hash_func, path_compare>;
const hash_ops path_hash_ops_free = typed_hash_ops<path_hash_func, path_compare, free>;
const hash_ops path_hash_ops_free_free = typed_hash_ops<path_hash_func, path_compare, free, free>;
const hash_ops uint64_hash_ops = typed_hash_ops<uint64_hash_func, uint64_compare_func>;
const hash_ops devt_hash_ops = typed_hash_ops<uint64_hash_func, devt_compare_func>;

void siphash24_init(SiphashState *state, const uint8_t key[16]) {
    check(state);
    check(key);
    const SipWords words = SipWords::begin(key);
    *state = {words.v0, words.v1, words.v2, words.v3, 0, 0};
}

void siphash24_compress(const void *data, size_t size, SiphashState *state) {
    check(data);
    check(state);
    const uint8_t *at = static_cast<const uint8_t *>(data), *end = at + size;
    size_t n_pending = state->length % 8;
    state->length += size;

    // Fills up the word that the last call left open. After 13 bytes n_pending is 5, so the next
    // three go to bits 40 to 63.
    if (n_pending > 0) {
        for (; at != end && n_pending < 8; at++, n_pending++)
            state->pending |= static_cast<uint64_t>(*at) << 8 * n_pending;
        // The input ran out first: the bytes wait in pending, and the length already counts them.
        if (n_pending < 8)
            return;
    }

    SipWords words = {state->v0, state->v1, state->v2, state->v3};
    if (n_pending > 0)
        words.absorb(state->pending);
    for (; end - at >= 8; at += 8)
        words.absorb(load_word(at));
    *state = {words.v0, words.v1, words.v2, words.v3, load_partial_word(at, end - at), state->length};
}

uint64_t siphash24_finalize(SiphashState *state) {
    check(state);
    SipWords words = {state->v0, state->v1, state->v2, state->v3};
    // At most 7 bytes are pending, so the top byte is free for the length modulo 256: 300 gives
    // 44. The state itself stays as it was.
    return words.finish(state->pending | static_cast<uint64_t>(state->length) << 56);
}

uint64_t siphash24(const void *data, size_t size, const uint8_t key[16]) {
    check(data);
    check(key);
    return siphash24_whole(data, size, key);
}

void trivial_hash_func(const void *pointer, SiphashState *state) {
    // Takes the address of the parameter, so the pointer's own bytes are hashed and not what it
    // points to.
    siphash24_compress(&pointer, sizeof pointer, state);
}

int trivial_compare_func(const void *a, const void *b) {
    return compare_values(reinterpret_cast<uintptr_t>(a), reinterpret_cast<uintptr_t>(b));
}

// The NUL belongs to the key: two texts fed one after the other stay apart.
void string_hash_func(const char *text, SiphashState *state) {
    siphash24_compress(text, strlen(text) + 1, state);
}

void path_hash_func(const char *path, SiphashState *state) {
    check(path);
    // Keeps an absolute path apart from a relative one with the same components.
    if (*path == '/')
        siphash24_compress("/", 1, state);
    for (bool first = true;; first = false) {
        const char *component;
        const int length = path_find_first_component(&path, true, &component);
        if (length == 0)
            return;
        // Fed once another component is known to follow, or an invalid rest, so the end of a path
        // adds no slash. Without it "a/bc" and "ab/c" would feed the same bytes.
        if (!first)
            siphash24_compress("/", 1, state);
        if (length < 0) // not a path that the system could have: as it stands
            return string_hash_func(path, state);
        siphash24_compress(component, length, state);
    }
}

void uint64_hash_func(const uint64_t *number, SiphashState *state) {
    siphash24_compress(number, sizeof *number, state);
}

int uint64_compare_func(const uint64_t *a, const uint64_t *b) { return compare_values(*a, *b); }

int devt_compare_func(const uint64_t *a, const uint64_t *b) {
    const int by_major = compare_values(major(*a), major(*b));
    return by_major ? by_major : compare_values(minor(*a), minor(*b));
}

uint32_t MurmurHash2(const void *data, uint32_t size, uint32_t seed) {
    constexpr uint32_t multiplier = 0x5bd1e995;
    const uint8_t *at = static_cast<const uint8_t *>(data);
    uint32_t hash = seed ^ size;

    for (; size >= 4; at += 4, size -= 4) {
        uint32_t block;
        memcpy(&block, at, sizeof block);
        block *= multiplier;
        block ^= block >> 24;
        hash = hash * multiplier ^ block * multiplier;
    }
    // The last 1 to 3 bytes enter as the low end of a word. A size divisible by 4 skips the
    // multiplication too.
    if (size > 0)
        hash = (hash ^ static_cast<uint32_t>(load_partial_word(at, size))) * multiplier;

    hash = (hash ^ hash >> 13) * multiplier;
    return hash ^ hash >> 15;
}
