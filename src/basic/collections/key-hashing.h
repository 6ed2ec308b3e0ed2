#pragma once
// Keyed SipHash-2-4, and the records that tell a hash container how to hash, compare and free its keys.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>
#include <string.h>

struct SiphashState {
    uint64_t v0, v1, v2, v3;
    uint64_t pending; // up to 7 bytes that don't fill a word yet
    size_t length;
};

struct hash_ops {
    void (*hash)(const void *key, SiphashState *state); // equal keys feed equal bytes
    int (*compare)(const void *a, const void *b);
    // These two serve when a container is cleared or freed; NULL: nothing to free.
    void (*free_key)(void *key);
    void (*free_value)(void *value);
};

CV_API_BEGIN
void siphash24_init(SiphashState *state, const uint8_t key[16]);
void siphash24_compress(const void *data, size_t size, SiphashState *state);
uint64_t siphash24_finalize(SiphashState *state);
uint64_t siphash24(const void *data, size_t size, const uint8_t key[16]);

void trivial_hash_func(const void *pointer, SiphashState *state); // the pointer itself is the key
int trivial_compare_func(const void *a, const void *b);
void string_hash_func(const char *text, SiphashState *state);
void path_hash_func(const char *path, SiphashState *state); // alike for paths that path_compare() calls equal
void uint64_hash_func(const uint64_t *number, SiphashState *state);
int uint64_compare_func(const uint64_t *a, const uint64_t *b);
int devt_compare_func(const uint64_t *a, const uint64_t *b); // device numbers: by major, then by minor

uint32_t MurmurHash2(const void *data, uint32_t size, uint32_t seed);

// _free frees the keys of a container that goes away, _free_free its values as well.
extern const hash_ops trivial_hash_ops;
extern const hash_ops trivial_hash_ops_free;
extern const hash_ops trivial_hash_ops_free_free;
extern const hash_ops string_hash_ops;
extern const hash_ops string_hash_ops_free;
extern const hash_ops string_hash_ops_free_free;
extern const hash_ops string_hash_ops_free_strv_free;
extern const hash_ops string_strv_hash_ops;
extern const hash_ops path_hash_ops;
extern const hash_ops path_hash_ops_free;
extern const hash_ops path_hash_ops_free_free;
extern const hash_ops uint64_hash_ops;
extern const hash_ops devt_hash_ops;
CV_API_END

// Feeds the bytes of a number or another type without padding.
template <typename T> void siphash24_compress_value(const T &value, SiphashState *state) {
    static_assert(__has_unique_object_representations(T), "padding would enter the hash");
    siphash24_compress(&value, sizeof value, state);
}

// The untyped forms, which containers call, of functions on typed pointers.
template <auto function, typename Key> void call_hash(const void *key, SiphashState *state) {
    function(static_cast<const Key *>(key), state);
}
template <auto function, typename Key> int call_compare(const void *a, const void *b) {
    return function(static_cast<const Key *>(a), static_cast<const Key *>(b));
}
template <auto function, typename Object> void call_free(void *object) {
    (void) function(static_cast<Object *>(object));
}
template <auto function>
constexpr auto untyped_hash =
    []<typename Key>(void (*)(const Key *, SiphashState *)) { return call_hash<function, Key>; }(function);
template <auto function>
constexpr auto untyped_compare =
    []<typename Key>(int (*)(const Key *, const Key *)) { return call_compare<function, Key>; }(function);
template <auto function>
constexpr void (*untyped_free)(void *) = []<typename Result, typename Object>(Result (*)(Object *)) {
    return call_free<function, Object>;
}(function);
template <> inline constexpr void (*untyped_free<nullptr>)(void *) = nullptr;

// A record for keys of one type, made of typed functions; the last two free keys and values and may be left
// out:
//     const hash_ops unit_hash_ops = typed_hash_ops<unit_hash_func, unit_compare_func, unit_free>;
template <auto hash, auto compare, auto free_key = nullptr, auto free_value = nullptr>
constexpr hash_ops typed_hash_ops = {untyped_hash<hash>, untyped_compare<compare>, untyped_free<free_key>,
                                     untyped_free<free_value>};

// Numbers as keys or values of a container with trivial_hash_ops: hashmap_get<Unit>(map,
// number_pointer(pid)). They are stored as they are: 0 as a value can't be told from an absent one.
template <typename Number> void *number_pointer(Number number) {
    static_assert(sizeof(Number) <= sizeof(void *));
    return reinterpret_cast<void *>(static_cast<uintptr_t>(number));
}
template <typename Number> Number pointer_number(const void *pointer) {
    return static_cast<Number>(reinterpret_cast<uintptr_t>(pointer));
}
