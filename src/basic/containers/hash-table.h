#pragma once
// The storage under all hash containers: open addressing with Robin Hood insertion and backward-shift
// removal. Programs use the operations in hash-containers.h; those are built from the steps here.
#include "basic/containers/key-hashing.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

enum class HashmapType : uint8_t { Plain, Ordered, Set };

// What all kinds have in common. Each bucket has room for an entry; one byte per bucket behind all of them
// tells how far the entry lies from the bucket that its hash names. The first few entries live inside the
// object.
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

// The position of an iteration: the entry due next. The one returned last may be removed meanwhile.
struct Iterator {
    unsigned idx;
    const void *next_key;
};
constexpr Iterator ITERATOR_START = {UINT32_MAX - 1, nullptr};

constexpr uint32_t NO_BUCKET = UINT32_MAX;

struct SetEntry {
    const void *key;
};
struct MapEntry : SetEntry {
    void *value;
};
struct OrderedEntry : MapEntry {
    uint32_t next, previous; // buckets, in order of insertion
};

HashmapHead *table_new(HashmapType type, const hash_ops *ops);
void table_free(HashmapHead *map);  // whatever it holds
void table_reset(HashmapHead *map); // as new

// The bucket that the key's hash names; finding and inserting begin there.
uint32_t table_home(const HashmapHead *map, const void *key);
uint32_t table_find_from(const HashmapHead *map, uint32_t home, const void *key);
uint32_t table_find(const HashmapHead *map, const void *key);
// Makes room. 1: the table was rebuilt, and every key has another home.
int table_reserve(HashmapHead *map, uint32_t n_more);
// The key isn't there, and there is room.
void table_insert(HashmapHead *map, uint32_t home, const void *key, void *value);
void table_remove(HashmapHead *map, uint32_t bucket);
uint32_t table_next(const HashmapHead *map, Iterator *at);

inline SetEntry *table_entry(const HashmapHead *map, uint32_t bucket) {
    return reinterpret_cast<SetEntry *>(map->buckets + size_t(bucket) * map->entry_size);
}
// A set's members are their own values.
inline void *table_value(const HashmapHead *map, uint32_t bucket) {
    SetEntry *entry = table_entry(map, bucket);
    return map->type == HashmapType::Set ? const_cast<void *>(entry->key)
                                         : static_cast<MapEntry *>(entry)->value;
}

CV_API_BEGIN
// Gives memory of freed containers back to the system, where that is safe.
void hashmap_trim_pools(void);
CV_API_END
