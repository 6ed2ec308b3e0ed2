#pragma once
// The storage under all hash containers: open addressing with Robin Hood insertion and backward-shift
// removal. Programs use the operations in hash-containers.h; those are built from the steps here.
#include "basic/collections/key-hashing.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

enum class HashmapType : uint8_t { Plain, Ordered, Set };
enum class KeyKind : uint8_t {
    Other,
    Pointer,
    Text
}; // the two that are hashed without a call of the record's function

// What all kinds have in common. Each bucket has room for an entry; one byte per bucket behind all of them
// tells how far the entry lies from the bucket that its hash names. The first few entries live inside the
// object.
struct HashmapHead {
    const hash_ops *ops;
    uint8_t *buckets; // `direct`, or a heap block
    uint32_t n_entries;
    uint32_t n_buckets;
    uint32_t capacity; // entries that fit before the table has to grow
    uint32_t lowest;   // only entries that wrapped round lie in buckets below
    HashmapType type;
    KeyKind keys;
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

// Where the search for a key ended: at its entry, or where insertion would put it. Two whole registers:
// packing smaller parts would cost as much as the search.
struct Spot {
    static constexpr uint64_t FOUND = UINT64_MAX;
    uint64_t bucket;
    uint64_t depth; // the distance from the key's home and, in the lowest four bits, the tag; or FOUND
    bool found() const { return depth == FOUND; }
};

HashmapHead *table_new(HashmapType type, const hash_ops *ops);
void table_free(HashmapHead *map);  // whatever it holds
void table_reset(HashmapHead *map); // as new

Spot table_seek(const HashmapHead *map, const void *key);
int table_reserve(HashmapHead *map, uint32_t n_more);
// Adds the key that was sought. Nothing else may have changed since, unless the spot is sought anew.
int table_add(HashmapHead *map, Spot spot, const void *key, void *value);
void table_remove(HashmapHead *map, uint32_t bucket);
uint32_t table_next(const HashmapHead *map, Iterator *at);

// The bucket of a key, or NO_BUCKET.
inline uint32_t table_find(const HashmapHead *map, const void *key) {
    const Spot spot = table_seek(map, key);
    return spot.found() ? static_cast<uint32_t>(spot.bucket) : NO_BUCKET;
}

inline SetEntry *table_entry(const HashmapHead *map, uint32_t bucket) {
    return reinterpret_cast<SetEntry *>(map->buckets + size_t(bucket) * map->entry_size);
}
// A set's members are their own values.
inline void *table_value(const HashmapHead *map, uint32_t bucket) {
    SetEntry *entry = table_entry(map, bucket);
    return map->type == HashmapType::Set ? const_cast<void *>(entry->key)
                                         : static_cast<MapEntry *>(entry)->value;
}

// The position of a loop in the program's own code, which asks the library only once for 64 buckets.
struct HashLoop {
    uint32_t bucket = ITERATOR_START.idx; // the entry that the loop is at
    uint32_t n_entries = 0;               // when the buckets were looked at
    uint32_t first = 0;                   // of these buckets
    bool at_wrapped = false;
    uint64_t used = 0; // a bit for each of them that holds an entry to come
    Iterator ordered = ITERATOR_START;
};

CV_API_BEGIN
bool _hashmap_next_buckets(const HashmapHead *map, HashLoop *loop);

// Gives memory of freed containers back to the system, where that is safe.
void hashmap_trim_pools(void);
CV_API_END

// Goes to the next entry. The one before may have been removed, which moves others.
inline bool table_step(const HashmapHead *map, HashLoop *loop) {
    if (loop->used == 0 || map->n_entries != loop->n_entries) {
        HashLoop next = *loop; // the library sees a copy, so that the position itself stays in registers
        if (!_hashmap_next_buckets(map, &next))
            return false;
        *loop = next;
    }
    loop->bucket = loop->first + __builtin_ctzll(loop->used);
    loop->used &= loop->used - 1;
    return true;
}
