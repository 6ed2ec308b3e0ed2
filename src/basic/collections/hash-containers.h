#pragma once
// Hash maps and sets of pointers: Hashmap, Set, and their ordered kinds, which iterate in order of insertion.
// NULL is an empty container wherever one is only read or taken from.
//
//     TRY(hashmap_ensure_put(&manager->units, &string_hash_ops, unit->id, unit));
//     Unit *unit = hashmap_get<Unit>(manager->units, "boot.mount");
//     for (auto &[name, unit] : entries<const char, Unit>(manager->units))
//     for (auto *unit : values<Unit>(manager->units))      // for a set: its members
//
// The entry that a loop is at may be removed; any other change ends the loop's validity.
#include "basic/collections/hash-table.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

enum ExtractFlags : unsigned;
struct IteratedCache;

CV_API_BEGIN
// New, empty containers; without a record the pointers themselves are the keys.
Hashmap *_hashmap_new(const hash_ops *ops);
OrderedHashmap *_ordered_hashmap_new(const hash_ops *ops);
Set *_set_new(const hash_ops *ops);
// 1: created, 0: there was one already. For ordered sets 0 in both cases.
int _hashmap_ensure_allocated(Hashmap **map, const hash_ops *ops);
int _ordered_hashmap_ensure_allocated(OrderedHashmap **map, const hash_ops *ops);
int _set_ensure_allocated(Set **set, const hash_ops *ops);
int _ordered_set_ensure_allocated(OrderedSet **set, const hash_ops *ops);

// The given functions free keys and values where the container's own record names none.
void _hashmap_clear(HashmapHead *map, void (*free_key)(void *), void (*free_value)(void *));
HashmapHead *_hashmap_free(HashmapHead *map, void (*free_key)(void *), void (*free_value)(void *));
void set_freep(Set **set);
void set_free_freep(Set **set);
void hashmap_freep(Hashmap **map);
void hashmap_free_freep(Hashmap **map);
void ordered_hashmap_freep(OrderedHashmap **map);
void ordered_set_freep(OrderedSet **set);
void ordered_set_free_freep(OrderedSet **set);

// 1: added, 0: the same entry was there already, -EEXIST: the key has another value.
int hashmap_put(Hashmap *map, const void *key, void *value);
int set_put(Set *set, const void *member);
// 1: added, 0: took the place of the old key and value.
int hashmap_replace(Hashmap *map, const void *key, void *value);
// Changes the value of a key that is there; -ENOENT when it isn't.
int hashmap_update(Hashmap *map, const void *key, void *value);
int _hashmap_ensure_put(Hashmap **map, const hash_ops *ops, const void *key, void *value);
int _ordered_hashmap_ensure_put(OrderedHashmap **map, const hash_ops *ops, const void *key, void *value);
int _set_ensure_put(Set **set, const hash_ops *ops, const void *member);
int _ordered_set_ensure_put(OrderedSet **set, const hash_ops *ops, void *member);
// Take the member over in any case: it is freed when it wasn't added.
int set_consume(Set *set, void *member);
int _set_ensure_consume(Set **set, const hash_ops *ops, void *member);
int ordered_set_consume(OrderedSet *set, void *member);
// Store copies; those for several texts return how many were new.
int _hashmap_put_strdup_full(Hashmap **map, const hash_ops *ops, const char *key, const char *value);
int _set_put_strndup_full(Set **set, const hash_ops *ops, const char *text, size_t length);
int _set_put_strdupv_full(Set **set, const hash_ops *ops, const char *const *texts);
int _ordered_set_put_strdup(OrderedSet **set, const char *text);
int _ordered_set_put_strdupv(OrderedSet **set, const char *const *texts);
int ordered_set_put_string_set(OrderedSet **set, const Set *texts);
int set_put_strsplit(Set *set, const char *text, const char *separators, ExtractFlags flags);

// The value or, from a set, the stored member; NULL when the key is absent.
void *_hashmap_get(const HashmapHead *map, const void *key);
void *hashmap_get2(const HashmapHead *map, const void *key, void **ret_key);
bool _hashmap_contains(const HashmapHead *map, const void *key);
void *ordered_hashmap_next(const OrderedHashmap *map, const void *key);
void *_hashmap_first_key_and_value(HashmapHead *map, bool remove, void **ret_key);
unsigned _hashmap_size(const HashmapHead *map);
unsigned _hashmap_buckets(const HashmapHead *map);

// Take entries out without freeing anything.
void *_hashmap_remove(HashmapHead *map, const void *key);
void *hashmap_remove2(HashmapHead *map, const void *key, void **ret_key);
void *_hashmap_remove_value(HashmapHead *map, const void *key, const void *value);
// These put one entry in another's place and need no memory. -ENOENT: no old key, -EEXIST: the new key is
// taken.
int hashmap_remove_and_put(Hashmap *map, const void *old_key, const void *new_key, void *value);
int hashmap_remove_and_replace(Hashmap *map, const void *old_key, const void *new_key, void *value);
int set_remove_and_put(Set *set, const void *old_member, const void *new_member);

// Between containers of one kind. Entries whose keys the target has already stay where they are.
int _hashmap_merge(Hashmap *target, const HashmapHead *source);
int set_merge(Set *target, const Set *source);
int _hashmap_move(HashmapHead *target, HashmapHead *source);
int _hashmap_move_one(HashmapHead *target, HashmapHead *source, const void *key);
HashmapHead *_hashmap_copy(const HashmapHead *map);
int _hashmap_reserve(HashmapHead *map, unsigned n_more);

bool _hashmap_iterate(const HashmapHead *map, Iterator *at, void **ret_value, const void **ret_key);
// Arrays of the values, ended by NULL; the entries stay with the container.
char **_hashmap_get_strv(const HashmapHead *map);
int _hashmap_dump_sorted(const HashmapHead *map, void ***ret, size_t *ret_count);

// Keeps the entries as arrays, which are filled again only when the map has changed. One for each map.
IteratedCache *_hashmap_iterated_cache_new(HashmapHead *map);
int iterated_cache_get(IteratedCache *cache, const void ***ret_keys, const void ***ret_values,
                       unsigned *ret_count);
IteratedCache *iterated_cache_free(IteratedCache *cache);

int set_strjoin(const Set *set, const char *separator, bool wrap_with_separator, char **ret);
bool set_equal(const Set *a, const Set *b);
bool set_fnmatch(const Set *include, const Set *exclude, const char *name);
void ordered_set_print(FILE *stream, const char *field, const OrderedSet *set);
CV_API_END

// Everything below is the same calls with types: hashmap_... for any kind, set_... for sets and ordered sets.

// With these in place of the plain pointers a scope frees its containers: OwnedSet seen;
// set_ensure_put(InOut(seen), ...
template <typename Map> Map *hashmap_free(Map *map) {
    return static_cast<Map *>(_hashmap_free(map, nullptr, nullptr));
}
template <typename Map> Map *set_free(Map *set) { return hashmap_free(set); }
using OwnedHashmap = Owned<Hashmap, hashmap_free<Hashmap>>;
using OwnedOrderedHashmap = Owned<OrderedHashmap, hashmap_free<OrderedHashmap>>;
using OwnedSet = Owned<Set, hashmap_free<Set>>;
using OwnedOrderedSet = Owned<OrderedSet, hashmap_free<OrderedSet>>;
inline void hashmap_clear(HashmapHead *map) { _hashmap_clear(map, nullptr, nullptr); }

inline Hashmap *hashmap_new(const hash_ops *ops) { return _hashmap_new(ops); }
inline OrderedHashmap *ordered_hashmap_new(const hash_ops *ops) { return _ordered_hashmap_new(ops); }
inline Set *set_new(const hash_ops *ops) { return _set_new(ops); }

inline int hashmap_ensure_allocated(Hashmap **map, const hash_ops *ops) {
    return _hashmap_ensure_allocated(map, ops);
}
inline int hashmap_ensure_allocated(OrderedHashmap **map, const hash_ops *ops) {
    return _ordered_hashmap_ensure_allocated(map, ops);
}
inline int set_ensure_allocated(Set **set, const hash_ops *ops) { return _set_ensure_allocated(set, ops); }
inline int set_ensure_allocated(OrderedSet **set, const hash_ops *ops) {
    return _ordered_set_ensure_allocated(set, ops);
}

inline int hashmap_ensure_put(Hashmap **map, const hash_ops *ops, const void *key, void *value) {
    return _hashmap_ensure_put(map, ops, key, value);
}
inline int hashmap_ensure_put(OrderedHashmap **map, const hash_ops *ops, const void *key, void *value) {
    return _ordered_hashmap_ensure_put(map, ops, key, value);
}
inline int set_ensure_put(Set **set, const hash_ops *ops, const void *member) {
    return _set_ensure_put(set, ops, member);
}
inline int set_ensure_put(OrderedSet **set, const hash_ops *ops, void *member) {
    return _ordered_set_ensure_put(set, ops, member);
}
inline int set_ensure_consume(Set **set, const hash_ops *ops, void *member) {
    return _set_ensure_consume(set, ops, member);
}
inline int set_put(OrderedSet *set, void *member) { return hashmap_put(set, member, member); }

// Containers that own copies of texts.
inline int hashmap_put_strdup(Hashmap **map, const char *key, const char *value) {
    return _hashmap_put_strdup_full(map, &string_hash_ops_free_free, key, value);
}
inline int set_put_strdup(Set **set, const char *text) {
    return _set_put_strndup_full(set, &string_hash_ops_free, text, SIZE_MAX);
}
inline int set_put_strndup(Set **set, const char *text, size_t length) {
    return _set_put_strndup_full(set, &string_hash_ops_free, text, length);
}
inline int set_put_strdupv(Set **set, const char *const *texts) {
    return _set_put_strdupv_full(set, &string_hash_ops_free, texts);
}
inline int set_put_strdup(OrderedSet **set, const char *text) { return _ordered_set_put_strdup(set, text); }
inline int set_put_strdupv(OrderedSet **set, const char *const *texts) {
    return _ordered_set_put_strdupv(set, texts);
}

template <typename Value = void> Value *hashmap_get(const HashmapHead *map, const void *key) {
    return static_cast<Value *>(_hashmap_get(map, key));
}
template <typename Value = void> Value *hashmap_first(const HashmapHead *map) {
    return static_cast<Value *>(_hashmap_first_key_and_value(const_cast<HashmapHead *>(map), false, nullptr));
}
template <typename Value = void> Value *hashmap_steal_first(HashmapHead *map) {
    return static_cast<Value *>(_hashmap_first_key_and_value(map, true, nullptr));
}
template <typename Value = void> Value *hashmap_remove(HashmapHead *map, const void *key) {
    return static_cast<Value *>(_hashmap_remove(map, key));
}
template <typename Value> Value *hashmap_remove_value(HashmapHead *map, const void *key, Value *value) {
    return static_cast<Value *>(_hashmap_remove_value(map, key, value));
}
inline bool hashmap_contains(const HashmapHead *map, const void *key) { return _hashmap_contains(map, key); }
inline unsigned hashmap_size(const HashmapHead *map) { return map ? map->n_entries : 0; }
inline bool hashmap_isempty(const HashmapHead *map) { return hashmap_size(map) == 0; }
inline int hashmap_reserve(HashmapHead *map, unsigned n_more) { return _hashmap_reserve(map, n_more); }
template <typename Map> int hashmap_move(Map *target, Map *source) { return _hashmap_move(target, source); }
template <typename Map> int hashmap_move_one(Map *target, Map *source, const void *key) {
    return _hashmap_move_one(target, source, key);
}
template <typename Map> Map *hashmap_copy(const Map *map) { return static_cast<Map *>(_hashmap_copy(map)); }

template <typename Member = void> Member *set_get(const HashmapHead *set, const void *member) {
    return static_cast<Member *>(_hashmap_get(set, member));
}
template <typename Member = void> Member *set_first(const HashmapHead *set) {
    return hashmap_first<Member>(set);
}
template <typename Member = void> Member *set_steal_first(HashmapHead *set) {
    return hashmap_steal_first<Member>(set);
}
template <typename Member = void> Member *set_remove(HashmapHead *set, const void *member) {
    return static_cast<Member *>(_hashmap_remove(set, member));
}
inline bool set_contains(const HashmapHead *set, const void *member) {
    return _hashmap_contains(set, member);
}
inline unsigned set_size(const HashmapHead *set) { return hashmap_size(set); }
inline bool set_isempty(const HashmapHead *set) { return hashmap_isempty(set); }

template <typename Key, typename Value> struct HashEntry {
    Key *key;
    Value *value;
};

// What entries(), values() and keys() loop over. Item picks what one step gives.
template <typename Key, typename Value, auto item> class HashRange {
public:
    struct End {};
    class Position {
    public:
        explicit Position(const HashmapHead *map) : map_(map) { ++*this; }
        decltype(auto) operator*() const { return item(entry_); }
        Position &operator++() {
            more_ = map_ && table_step(map_, &loop_);
            if (more_)
                entry_ = {static_cast<Key *>(const_cast<void *>(table_entry(map_, loop_.bucket)->key)),
                          static_cast<Value *>(table_value(map_, loop_.bucket))};
            return *this;
        }
        bool operator!=(End) const { return more_; }

    private:
        const HashmapHead *map_;
        HashLoop loop_;
        HashEntry<Key, Value> entry_ = {};
        bool more_;
    };

    explicit HashRange(const HashmapHead *map) : map_(map) {}
    Position begin() const { return Position(map_); }
    End end() const { return {}; }

private:
    const HashmapHead *map_;
};

template <typename Key, typename Value> auto entries(const HashmapHead *map) {
    return HashRange < Key, Value, [](const HashEntry<Key, Value> &entry) -> auto & { return entry; }
    > (map);
}
template <typename Value> auto values(const HashmapHead *map) {
    return HashRange<void, Value, [](const HashEntry<void, Value> &entry) { return entry.value; }>(map);
}
template <typename Key> auto keys(const HashmapHead *map) {
    return HashRange<Key, void, [](const HashEntry<Key, void> &entry) { return entry.key; }>(map);
}
// Owners are looped over like what they own.
template <typename Key, typename Value, typename Map, auto r> auto entries(const Owned<Map, r> &map) {
    return entries<Key, Value>(map.get());
}
template <typename Value, typename Map, auto r> auto values(const Owned<Map, r> &map) {
    return values<Value>(map.get());
}
template <typename Key, typename Map, auto r> auto keys(const Owned<Map, r> &map) {
    return keys<Key>(map.get());
}
