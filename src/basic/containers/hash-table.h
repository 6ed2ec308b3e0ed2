#pragma once
// The storage under all hash containers: open addressing with Robin Hood insertion and backward-shift
// removal. The first few entries live inside the object. The operations stand in hash-containers.h.
#include "basic/containers/key-hashing.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

enum class HashmapType : uint8_t { Plain, Ordered, Set };

// What all kinds have in common. A bucket holds an entry, whose key comes first; one byte per bucket behind
// them tells how far the entry lies from where its hash would put it.
struct HashmapHead {
    const hash_ops *ops;
    uint8_t *buckets; // `direct`, or a heap block
    uint32_t n_entries;
    uint32_t n_buckets;
    uint32_t lowest; // no entry lies in a bucket below
    HashmapType type;
    uint8_t entry_size;
    bool from_pool : 1;
    bool changed : 1; // since the cache of an iteration was filled
    bool cached : 1;
    union {
        alignas(8) uint8_t direct[40];
        struct {
            uint8_t hash_key[16];
            uint64_t reciprocal; // of n_buckets
        } indirect;
    };
};

struct Hashmap : HashmapHead {};

// Remembers the order in which its entries came in.
struct OrderedHashmap : Hashmap {
    uint32_t first, last; // buckets
};

struct Set : HashmapHead {};

// Its members are keys and values at once.
struct OrderedSet : OrderedHashmap {};

// The position of an iteration. The entry returned last may be removed meanwhile, and nothing else changed.
struct Iterator {
    unsigned idx;
    const void *next_key;
};
constexpr Iterator ITERATOR_START = {UINT32_MAX - 1, nullptr};

CV_API_BEGIN
// Gives memory of freed containers back to the system, where that is safe.
void hashmap_trim_pools(void);
CV_API_END
