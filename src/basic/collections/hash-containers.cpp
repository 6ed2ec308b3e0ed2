/*
 * Implements maps and sets of pointers on top of one hash table, where a find gives a bucket and a
 * seek gives a spot that an add can fill. Ordered sets are ordered maps whose member serves as
 * both key and value; plain sets store a key alone. The ensure, strdup and consume variants wrap
 * hashmap_put and set_put with creation, copying and ownership. Single entries leave through take,
 * which frees nothing, and clearing frees what it gets that way. The map's changed flag ties
 * writers to the iterated cache, which refills its arrays when the flag is set and then resets it.
 */
#include "basic/collections/hash-containers.h"

#include "basic/io/streams.h"
#include "basic/text/string-vector.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <errno.h>
#include <fnmatch.h>
#include <stdlib.h>
#include <string.h>

// Holds the entries of one map as two parallel arrays. The cache owns the arrays, but neither the
// map nor what the entries point to.
struct IteratedCache {
    struct Column {
        const void **items;
        // Says whether the last iterated_cache_get wanted this column. A column that was left out
        // misses refills, so it must be filled when it is wanted again.
        bool active; // kept up to date
    };
    HashmapHead *map;
    Column keys, values;
};

// Both ordered kinds are created as HashmapType::Ordered, so one table can be handled as either.
// Casting the outer pointer lets a newly created container land in the caller's own variable.
static OrderedHashmap **as_map(OrderedSet **set) { return reinterpret_cast<OrderedHashmap **>(set); }

// A container that exists keeps the ops it was created with; the ones passed here are then
// ignored.
template <typename Map> static int ensure_allocated(Map **map, HashmapType type, const hash_ops *ops) {
    check(map);
    if (*map)
        return 0;
    *map = static_cast<Map *>(table_new(type, ops));
    return *map ? 1 : -ENOMEM;
}

Hashmap *_hashmap_new(const hash_ops *ops) {
    return static_cast<Hashmap *>(table_new(HashmapType::Plain, ops));
}
OrderedHashmap *_ordered_hashmap_new(const hash_ops *ops) {
    return static_cast<OrderedHashmap *>(table_new(HashmapType::Ordered, ops));
}
Set *_set_new(const hash_ops *ops) { return static_cast<Set *>(table_new(HashmapType::Set, ops)); }

int _hashmap_ensure_allocated(Hashmap **map, const hash_ops *ops) {
    return ensure_allocated(map, HashmapType::Plain, ops);
}
int _ordered_hashmap_ensure_allocated(OrderedHashmap **map, const hash_ops *ops) {
    return ensure_allocated(map, HashmapType::Ordered, ops);
}
int _set_ensure_allocated(Set **set, const hash_ops *ops) {
    return ensure_allocated(set, HashmapType::Set, ops);
}
int _ordered_set_ensure_allocated(OrderedSet **set, const hash_ops *ops) {
    TRY(ensure_allocated(set, HashmapType::Ordered, ops));
    return 0;
}

void _hashmap_clear(HashmapHead *map, void (*free_key)(void *), void (*free_value)(void *)) {
    if (!map)
        return;
    // The container's own functions win over the arguments. A set hands out its member as key and
    // as value, so at most one of the two may be in force there, or the member would be freed
    // twice.
    free_key = map->ops->free_key ? map->ops->free_key : free_key;
    free_value = map->ops->free_value ? map->ops->free_value : free_value;
    // An entry has left the map before it is freed: what frees it may look into the map, and take out others.
    while ((free_key || free_value) && map->n_entries > 0) {
        void *key, *value = _hashmap_first_key_and_value(map, true, &key);
        if (free_key)
            free_key(key);
        if (free_value)
            free_value(value);
    }
    // With no freeing function the loop above is skipped and this alone empties the table, leaving
    // keys and values to their owners.
    table_reset(map);
}

HashmapHead *_hashmap_free(HashmapHead *map, void (*free_key)(void *), void (*free_value)(void *)) {
    if (map) {
        _hashmap_clear(map, free_key, free_value);
        table_free(map);
    }
    return nullptr;
}

// Leaves NULL in the caller's variable, so a second call does nothing. The callers below pass free
// for the keys of a plain set but for the values of an ordered one; either way it reaches the
// member once.
template <typename Map>
static void free_and_forget(Map **map, void (*free_key)(void *) = nullptr,
                            void (*free_value)(void *) = nullptr) {
    *map = static_cast<Map *>(_hashmap_free(*map, free_key, free_value));
}
void set_freep(Set **set) { free_and_forget(set); }
void set_free_freep(Set **set) { free_and_forget(set, free); }
void hashmap_freep(Hashmap **map) { free_and_forget(map); }
void hashmap_free_freep(Hashmap **map) { free_and_forget(map, nullptr, free); }
void ordered_hashmap_freep(OrderedHashmap **map) { free_and_forget(map); }
void ordered_set_freep(OrderedSet **set) { free_and_forget(set); }
void ordered_set_free_freep(OrderedSet **set) { free_and_forget(set, nullptr, free); }

// Returns a reference, so callers can assign through it. It must not be used on a plain set, whose
// entries have no value field.
static void *&value_at(Hashmap *map, uint32_t bucket) {
    return static_cast<MapEntry *>(table_entry(map, bucket))->value;
}

int hashmap_put(Hashmap *map, const void *key, void *value) {
    check(map);
    const Spot spot = table_seek(map, key);
    if (!spot.found())
        return table_add(map, spot, key, value);
    // Values are compared as pointers, not by content: an equal text at another address counts as
    // a different value and gives -EEXIST.
    return value_at(map, spot.bucket) == value ? 0 : -EEXIST;
}

// A member equal to a stored one gives 0 even if its address differs; the stored pointer stays and
// the new one remains the caller's.
int set_put(Set *set, const void *member) {
    check(set);
    const Spot spot = table_seek(set, member);
    return spot.found() ? 0 : table_add(set, spot, member, nullptr);
}

int hashmap_replace(Hashmap *map, const void *key, void *value) {
    check(map);
    const Spot spot = table_seek(map, key);
    if (!spot.found())
        return table_add(map, spot, key, value);
    // The key pointer is swapped too, since it may lie inside the old value, as unit->id does in
    // its unit. The old key and value are not freed here.
    table_entry(map, spot.bucket)->key = key;
    value_at(map, spot.bucket) = value;
    // This write bypasses table_add and table_remove, so the flag is set by hand; without it an
    // iterated cache would go on giving the old pointers.
    map->changed = true;
    return 0;
}

// Keeps the stored key pointer, unlike hashmap_replace. If that key lies inside the old value, the
// old value has to outlive the entry.
int hashmap_update(Hashmap *map, const void *key, void *value) {
    check(map);
    const uint32_t bucket = table_find(map, key);
    if (bucket == NO_BUCKET)
        return -ENOENT;
    value_at(map, bucket) = value;
    map->changed = true;
    return 0;
}

int _hashmap_ensure_put(Hashmap **map, const hash_ops *ops, const void *key, void *value) {
    TRY(_hashmap_ensure_allocated(map, ops));
    return hashmap_put(*map, key, value);
}

int _ordered_hashmap_ensure_put(OrderedHashmap **map, const hash_ops *ops, const void *key, void *value) {
    TRY(_ordered_hashmap_ensure_allocated(map, ops));
    return hashmap_put(*map, key, value);
}

int _set_ensure_put(Set **set, const hash_ops *ops, const void *member) {
    TRY(_set_ensure_allocated(set, ops));
    return set_put(*set, member);
}

// Stores the member as key and value, so adding the same pointer again gives 0, while an equal
// member at another address gives -EEXIST.
int _ordered_set_ensure_put(OrderedSet **set, const hash_ops *ops, void *member) {
    return _ordered_hashmap_ensure_put(as_map(set), ops, member, member);
}

// The result of adding a member that the container takes over in any case.
static int consumed(int result, void *member, const hash_ops *ops = nullptr) {
    // A result of 0 means an equal member was there already, so the new one is surplus and is
    // freed just as on an error. The pointer passed in must therefore not be the one the set
    // already stores.
    if (result <= 0)
        (ops && ops->free_key ? ops->free_key : free)(member);
    return result;
}

int set_consume(Set *set, void *member) {
    check(member);
    return consumed(set_put(set, member), member);
}

// The member is also freed when creating the set fails. The ops given here choose the freeing
// function, so they should match those of an existing set.
int _set_ensure_consume(Set **set, const hash_ops *ops, void *member) {
    return consumed(_set_ensure_put(set, ops, member), member, ops);
}

int ordered_set_consume(OrderedSet *set, void *member) { return consumed(set_put(set, member), member); }

int _hashmap_put_strdup_full(Hashmap **map, const hash_ops *ops, const char *key, const char *value) {
    TRY(_hashmap_ensure_allocated(map, ops));
    // Looks before copying, so a key that is present costs no allocation and its value is compared
    // by text. hashmap_put would compare addresses and reject any fresh copy.
    const uint32_t bucket = table_find(*map, key);
    if (bucket != NO_BUCKET)
        return streq(static_cast<char *>(value_at(*map, bucket)), value) ? 0 : -EEXIST;

    OwnedString key_copy(strdup(key)), value_copy(value ? strdup(value) : nullptr);
    if (!key_copy || (value && !value_copy))
        return -ENOMEM;
    // The copies are still owned by this scope here, so a failed put frees them. They are released
    // only once the map holds them.
    TRY(hashmap_put(*map, key_copy.get(), value_copy.get()));
    (void) key_copy.release();
    (void) value_copy.release();
    return 1;
}

int _set_put_strndup_full(Set **set, const hash_ops *ops, const char *text, size_t length) {
    check(text);
    TRY(_set_ensure_allocated(set, ops));
    // SIZE_MAX stands for the whole text, which can be looked up as it is. A shorter length needs
    // its copy first: for "abcdef" and 3 the key is "abc", and if that is present, set_consume
    // frees the copy and gives 0.
    if (length == SIZE_MAX && _hashmap_contains(*set, text))
        return 0;
    char *copy = length == SIZE_MAX ? strdup(text) : strndup(text, length);
    return copy ? set_consume(*set, copy) : -ENOMEM;
}

// Each call adds 1 for a new text and 0 for a known one, so "a", "b", "a" on an empty set gives 2.
// On an error the texts added so far stay in the set.
int _set_put_strdupv_full(Set **set, const hash_ops *ops, const char *const *texts) {
    int n_added = 0;
    for (const char *text : each_string(texts))
        n_added += TRY(_set_put_strndup_full(set, ops, text, SIZE_MAX));
    return n_added;
}

int _ordered_set_put_strdup(OrderedSet **set, const char *text) {
    check(text);
    TRY(_ordered_set_ensure_allocated(set, &string_hash_ops_free));
    // This test is needed for the result 0: the put below compares addresses, so a fresh copy of a
    // known text would give -EEXIST.
    if (_hashmap_contains(*set, text))
        return 0;
    char *copy = strdup(text);
    return copy ? ordered_set_consume(*set, copy) : -ENOMEM;
}

int _ordered_set_put_strdupv(OrderedSet **set, const char *const *texts) {
    int n_added = 0;
    for (const char *text : each_string(texts))
        n_added += TRY(_ordered_set_put_strdup(set, text));
    return n_added;
}

int ordered_set_put_string_set(OrderedSet **set, const Set *texts) {
    int n_added = 0;
    for (const char *text : values<const char>(texts))
        n_added += TRY(_ordered_set_put_strdup(set, text));
    return n_added;
}

int set_put_strsplit(Set *set, const char *text, const char *separators, ExtractFlags flags) {
    check(set);
    check(text);
    for (;;) {
        char *word;
        // The call moves text past the word it extracts, which is what ends the loop. Duplicates
        // are dropped by set_consume, and words stored before an error stay.
        if (TRY(extract_first_word(&text, &word, separators, flags)) == 0)
            return 0;
        TRY(set_consume(set, word));
    }
}

void *hashmap_get2(const HashmapHead *map, const void *key, void **ret_key) {
    const uint32_t bucket = map ? table_find(map, key) : NO_BUCKET;
    if (bucket == NO_BUCKET)
        return nullptr;
    // An absent key leaves *ret_key untouched, whereas hashmap_remove2 sets it to NULL.
    if (ret_key)
        *ret_key = const_cast<void *>(table_entry(map, bucket)->key);
    return table_value(map, bucket);
}

void *_hashmap_get(const HashmapHead *map, const void *key) { return hashmap_get2(map, key, nullptr); }

bool _hashmap_contains(const HashmapHead *map, const void *key) {
    return map && table_find(map, key) != NO_BUCKET;
}

// NULL can mean that the key is absent or that its entry is the last one. The map must be an
// ordered kind, as plain entries have no next link.
void *ordered_hashmap_next(const OrderedHashmap *map, const void *key) {
    const uint32_t bucket = map ? table_find(map, key) : NO_BUCKET;
    if (bucket == NO_BUCKET)
        return nullptr;
    const uint32_t next = static_cast<OrderedEntry *>(table_entry(map, bucket))->next;
    return next == NO_BUCKET ? nullptr : table_value(map, next);
}

// Takes an entry out and returns its value.
static void *take(HashmapHead *map, uint32_t bucket, void **ret_key = nullptr) {
    // Key and value are read before table_remove, after which the bucket may hold something else.
    // With NO_BUCKET the map is never touched, so callers may pass a null map along with it.
    if (ret_key)
        *ret_key = bucket == NO_BUCKET ? nullptr : const_cast<void *>(table_entry(map, bucket)->key);
    if (bucket == NO_BUCKET)
        return nullptr;
    void *value = table_value(map, bucket);
    table_remove(map, bucket);
    return value;
}

void *_hashmap_first_key_and_value(HashmapHead *map, bool remove, void **ret_key) {
    Iterator at = ITERATOR_START;
    const uint32_t bucket = map ? table_next(map, &at) : NO_BUCKET;
    if (remove)
        return take(map, bucket, ret_key);
    if (ret_key)
        *ret_key = bucket == NO_BUCKET ? nullptr : const_cast<void *>(table_entry(map, bucket)->key);
    return bucket == NO_BUCKET ? nullptr : table_value(map, bucket);
}

unsigned _hashmap_size(const HashmapHead *map) { return map ? map->n_entries : 0; }
unsigned _hashmap_buckets(const HashmapHead *map) { return map ? map->n_buckets : 0; }

void *_hashmap_remove(HashmapHead *map, const void *key) { return hashmap_remove2(map, key, nullptr); }

void *hashmap_remove2(HashmapHead *map, const void *key, void **ret_key) {
    return take(map, map ? table_find(map, key) : NO_BUCKET, ret_key);
}

// Removes only if the stored value is this very pointer, so an entry that has since been given
// another value survives.
void *_hashmap_remove_value(HashmapHead *map, const void *key, const void *value) {
    const uint32_t bucket = map ? table_find(map, key) : NO_BUCKET;
    return bucket != NO_BUCKET && table_value(map, bucket) == value ? take(map, bucket) : nullptr;
}

enum class Taken { Refuse, Replace };

// One entry leaves and another one takes its room. `taken` says what happens when the new key is there
// already.
static int exchange(HashmapHead *map, const void *old_key, const void *new_key, void *value, Taken taken) {
    uint32_t old = map ? table_find(map, old_key) : NO_BUCKET;
    if (old == NO_BUCKET)
        return -ENOENT;
    // Both keys are looked up before anything is removed, so the error returns leave the map as it
    // was. With Refuse, a new key equal to the old one also gives -EEXIST.
    const uint32_t there = table_find(map, new_key);
    if (there != NO_BUCKET && taken == Taken::Refuse)
        return -EEXIST;
    // Replacing a by b with value 3 in {a: 1, b: 2} first removes b, finds a again, removes it and
    // adds b, leaving {b: 3}. If both keys hit the same entry, the single removal below is enough.
    if (there != NO_BUCKET && there != old) {
        table_remove(map, there);
        old = table_find(map, old_key); // that may have moved it
    }
    table_remove(map, old);
    // There is room for as many entries as there were.
    check(table_add(map, table_seek(map, new_key), new_key, value) > 0);
    return 0;
}

int hashmap_remove_and_put(Hashmap *map, const void *old_key, const void *new_key, void *value) {
    return exchange(map, old_key, new_key, value, Taken::Refuse);
}
int hashmap_remove_and_replace(Hashmap *map, const void *old_key, const void *new_key, void *value) {
    return exchange(map, old_key, new_key, value, Taken::Replace);
}
int set_remove_and_put(Set *set, const void *old_member, const void *new_member) {
    return exchange(set, old_member, new_member, nullptr, Taken::Refuse);
}

// Ordered sets have the type Ordered and so take the hashmap_put path, which keeps their member in
// both key and value.
static int put_entry(HashmapHead *target, const void *key, void *value) {
    return target->type == HashmapType::Set ? set_put(static_cast<Set *>(target), key)
                                            : hashmap_put(static_cast<Hashmap *>(target), key, value);
}

// A key the target already has keeps its value there, since -EEXIST is passed over. The pointers
// are shared, not duplicated, so just one of the two containers may free them. Another error ends
// the merge with the earlier entries already added.
static int merge(HashmapHead *target, const HashmapHead *source) {
    check(target);
    for (const auto &[key, value] : entries<const void, void>(source))
        if (const int r = put_entry(target, key, value); r < 0 && r != -EEXIST)
            return r;
    return 0;
}
int _hashmap_merge(Hashmap *target, const HashmapHead *source) { return merge(target, source); }
int set_merge(Set *target, const Set *source) { return merge(target, source); }

HashmapHead *_hashmap_copy(const HashmapHead *map) {
    check(map);
    HashmapHead *copy = table_new(map->type, map->ops);
    if (!copy)
        return nullptr;
    // table_free is used on failure rather than _hashmap_free, which would run the ops' freeing
    // functions on entries that the original still holds.
    if (table_reserve(copy, map->n_entries) < 0 || merge(copy, map) < 0) {
        table_free(copy); // the entries stay with the original
        return nullptr;
    }
    return copy;
}

int _hashmap_reserve(HashmapHead *map, unsigned n_more) {
    check(map);
    TRY(table_reserve(map, n_more));
    return 0;
}

int _hashmap_move(HashmapHead *target, HashmapHead *source) {
    check(target);
    if (!source)
        return 0;
    check(target->type == source->type);
    // Reserving room for all source entries up front lets a lack of memory show before any entry
    // has moved.
    TRY(table_reserve(target, source->n_entries));

    Iterator at = ITERATOR_START;
    for (uint32_t bucket; (bucket = table_next(source, &at)) != NO_BUCKET;) {
        const void *key = table_entry(source, bucket)->key;
        const Spot spot = table_seek(target, key);
        if (spot.found())
            continue;
        // Adding before removing means that a failed add leaves the entry in the source. Entries
        // whose key the target has are skipped and stay in the source.
        TRY(table_add(target, spot, key, table_value(source, bucket)));
        table_remove(source, bucket);
    }
    return 0;
}

// The target is tested first, so a key present there gives -EEXIST even when the source is null or
// lacks it.
int _hashmap_move_one(HashmapHead *target, HashmapHead *source, const void *key) {
    check(target);
    const Spot spot = table_seek(target, key);
    if (spot.found())
        return -EEXIST;
    if (!source)
        return -ENOENT;
    check(target->type == source->type);
    const uint32_t bucket = table_find(source, key);
    if (bucket == NO_BUCKET)
        return -ENOENT;
    // Stores the source entry's own key pointer, so the caller's key may be temporary. The spot is
    // still valid because the target has not changed since the seek.
    TRY(table_add(target, spot, table_entry(source, bucket)->key, table_value(source, bucket)));
    table_remove(source, bucket);
    return 0;
}

// The return value marks the end; a null *ret_value does not, because a stored value may itself be
// null.
bool _hashmap_iterate(const HashmapHead *map, Iterator *at, void **ret_value, const void **ret_key) {
    const uint32_t bucket = map ? table_next(map, at) : NO_BUCKET;
    const bool found = bucket != NO_BUCKET;
    if (ret_value)
        *ret_value = found ? table_value(map, bucket) : nullptr;
    if (ret_key)
        *ret_key = found ? table_entry(map, bucket)->key : nullptr;
    return found;
}

// Only the array is new; the strings still belong to the map. An empty or null map gives an array
// holding just the ending NULL, while _hashmap_dump_sorted gives no array at all.
char **_hashmap_get_strv(const HashmapHead *map) {
    char **vector = allocate<char *>(size_t(_hashmap_size(map)) + 1);
    if (!vector)
        return nullptr;
    size_t n = 0;
    for (char *value : values<char>(map))
        vector[n++] = value;
    vector[n] = nullptr;
    return vector;
}

int _hashmap_dump_sorted(const HashmapHead *map, void ***ret, size_t *ret_count) {
    check(ret);
    const size_t count = _hashmap_size(map);
    void **sorted = nullptr;
    if (count > 0) {
        // The array first holds entry pointers, because sorting needs the keys, and is then
        // overwritten in place with the values, or the members for a set. The extra slot is for
        // the ending NULL, which *ret_count leaves out.
        sorted = allocate<void *>(count + 1);
        if (!sorted)
            return -ENOMEM;
        size_t n = 0;
        Iterator at = ITERATOR_START;
        for (uint32_t bucket; (bucket = table_next(map, &at)) != NO_BUCKET;)
            sorted[n++] = table_entry(map, bucket);
        const auto by_key = [](const void *a, const void *b, void *ops) {
            return static_cast<const hash_ops *>(ops)->compare((*static_cast<SetEntry *const *>(a))->key,
                                                               (*static_cast<SetEntry *const *>(b))->key);
        };
        qsort_r(sorted, count, sizeof(void *), by_key, const_cast<hash_ops *>(map->ops));
        for (size_t i = 0; i < count; i++) {
            auto *entry = static_cast<SetEntry *>(sorted[i]);
            sorted[i] = map->type == HashmapType::Set ? const_cast<void *>(entry->key)
                                                      : static_cast<MapEntry *>(entry)->value;
        }
        sorted[count] = nullptr;
    }
    *ret = sorted;
    if (ret_count)
        *ret_count = count;
    return 0;
}

IteratedCache *_hashmap_iterated_cache_new(HashmapHead *map) {
    check(map);
    // The cache resets the map's changed flag after a refill, so a second cache on the same map
    // would miss changes.
    check(!map->cached);
    auto *cache = allocate_zeroed<IteratedCache>();
    if (cache) {
        cache->map = map;
        map->cached = true;
    }
    return cache;
}

// The arrays handed out belong to the cache and may move or be rewritten by the next call. They
// have no ending NULL, so the count is needed to read them.
int iterated_cache_get(IteratedCache *cache, const void ***ret_keys, const void ***ret_values,
                       unsigned *ret_count) {
    check(cache);
    const unsigned count = cache->map->n_entries;
    bool fill = false;
    // Makes room for the current count and asks for a refill if the column was not wanted last
    // time. For example, after a call for keys alone, the next one for values refills even if the
    // map is unchanged.
    const auto prepare = [&](IteratedCache::Column &column, bool wanted) {
        if (wanted && count > 0 && !greedy_realloc(column.items, count))
            return -ENOMEM;
        fill = fill || (wanted && !column.active);
        column.active = wanted;
        return 0;
    };
    TRY(prepare(cache->keys, ret_keys));
    TRY(prepare(cache->values, ret_values));

    if (fill || cache->map->changed) {
        unsigned n = 0;
        for (const auto &[key, value] : entries<const void, const void>(cache->map)) {
            if (cache->keys.active)
                cache->keys.items[n] = key;
            if (cache->values.active)
                cache->values.items[n] = value;
            n++;
        }
        check(n == count);
        cache->map->changed = false;
    }
    if (ret_keys)
        *ret_keys = cache->keys.items;
    if (ret_values)
        *ret_values = cache->values.items;
    if (ret_count)
        *ret_count = count;
    return 0;
}

// Frees the arrays and the cache itself; keys, values and the map are left alone.
IteratedCache *iterated_cache_free(IteratedCache *cache) {
    if (cache) {
        free(cache->keys.items);
        free(cache->values.items);
        free(cache);
    }
    return nullptr;
}

int set_strjoin(const Set *set, const char *separator, bool wrap_with_separator, char **ret) {
    check(ret);
    // An empty set gives NULL, but a set holding nothing but empty texts still gives a string.
    if (set_isempty(set)) {
        *ret = nullptr;
        return 0;
    }
    separator = or_empty(separator);
    const size_t separator_length = strlen(separator);
    const size_t wrap_length = wrap_with_separator ? separator_length : 0;

    // For "a" and "bc" with separator ", " and wrapping, the length runs 2, 3, 7 and finally 9, as
    // in ", a, bc, ". A length above wrap_length shows that a text was counted before, which holds
    // because empty texts are skipped.
    size_t length = wrap_length;
    for (const char *text : values<const char>(set))
        if (!is_empty(text))
            length += (length > wrap_length ? separator_length : 0) + strlen(text);
    length += wrap_length;

    char *joined = allocate<char>(length + 1);
    if (!joined)
        return -ENOMEM;
    char *first = static_cast<char *>(mempcpy(joined, separator, wrap_length)), *end = first;
    // Has to skip the same texts and place separators by the same rule as the counting loop, or
    // the buffer would not fit.
    for (const char *text : values<const char>(set)) {
        if (is_empty(text))
            continue;
        if (end != first)
            end = static_cast<char *>(mempcpy(end, separator, separator_length));
        end = stpcpy(end, text);
    }
    *static_cast<char *>(mempcpy(end, separator, wrap_length)) = 0;
    *ret = joined;
    return 0;
}

// Membership is judged by the ops of the set that is searched, so the direction matters when the
// two differ.
static bool is_subset(const Set *set, const Set *of) {
    for (const void *member : values<const void>(set))
        if (!_hashmap_contains(of, member))
            return false;
    return true;
}

// With equal sizes and the same ops one direction is enough. With different ops it is not: if a
// compares addresses and holds two copies of "x", and b compares texts and holds "x" and "y", then
// a passes as a subset of b, and only the reverse test finds "y" missing. The emptiness test comes
// first because a may be null when both are empty.
bool set_equal(const Set *a, const Set *b) {
    if (a == b)
        return true;
    if (set_size(a) != set_size(b))
        return false;
    // Each set may have its own idea of which members are the same.
    return set_isempty(a) || (is_subset(a, b) && (a->ops == b->ops || is_subset(b, a)));
}

// With flags 0 a "*" also matches slashes. An fnmatch error is not 0 and so counts as no match.
static bool any_pattern_matches(const Set *patterns, const char *name) {
    for (const char *pattern : values<const char>(patterns))
        if (fnmatch(pattern, name, 0) == 0)
            return true;
    return false;
}

// Exclusion wins, and an empty or null include set admits all other names. With include "*.mount"
// and exclude "boot*", "home.mount" passes and "boot.mount" does not.
bool set_fnmatch(const Set *include, const Set *exclude, const char *name) {
    check(name);
    return !any_pattern_matches(exclude, name) &&
           (set_isempty(include) || any_pattern_matches(include, name));
}

// Writes the field, the texts in order of insertion and a newline, or nothing at all for an empty
// set. Output errors are not reported.
void ordered_set_print(FILE *stream, const char *field, const OrderedSet *set) {
    if (set_isempty(set))
        return;
    fputs(field, stream);
    bool space = false;
    for (const char *text : values<const char>(set))
        (void) fputs_with_space(stream, text, nullptr, &space);
    fputc('\n', stream);
}
