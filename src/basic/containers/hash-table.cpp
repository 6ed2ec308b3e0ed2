/*
 * Hash tables with open addressing, where an entry far from its home bucket takes the place of one
 * that is nearer to its own. One array holds the buckets and, behind them, a distance byte for
 * each; it starts inside the map object and moves to the heap when table_reserve() needs more. To
 * add a key, a caller reserves room, takes table_home(), looks with table_find_from() and then
 * calls table_insert(), which itself neither grows the table nor looks for duplicates. Plain maps,
 * ordered maps and sets share this code through Buckets, which knows their entry types.
 */
#include "basic/containers/hash-table.h"

#include "basic/containers/sip-words.h"
#include "basic/containers/tile-pool.h"
#include "basic/log/log.h"
#include "basic/process/process-facts.h"
#include "basic/process/process-identity.h"
#include "basic/random/random-source.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"

#include <bit>
#include <errno.h>
#include <pthread.h>
#include <stdlib.h>
#include <string.h>

// The byte of a bucket is the distance, or one of these.
constexpr uint8_t DISTANCE_LONG = 253;   // that far or farther: the hash tells
// This and the next are the two highest values, so place() recognises a bucket that it may take
// with one comparison.
constexpr uint8_t DISTANCE_REHASH = 254; // an entry that a growing table hasn't placed yet
constexpr uint8_t DISTANCE_FREE = 255;

// While an entry is being placed it lies in one of two slots beside the buckets.
constexpr uint32_t CARRIED = UINT32_MAX - 3;
// The links of an ordered map name these slots for a while, so they mustn't be bucket numbers; the
// size limit in table_reserve() keeps those far lower.
constexpr uint32_t DISPLACED = UINT32_MAX - 2;

struct Kind {
    uint8_t entry_size;
    uint8_t n_direct; // buckets inside the object
};
// Indexed by HashmapType, so the rows follow the order of its values. The direct counts have to be
// powers of two, because home_of() masks with n_buckets - 1.
constexpr Kind kinds[] = {{sizeof(MapEntry), 2}, {sizeof(OrderedEntry), 1}, {sizeof(SetEntry), 4}};
constexpr const Kind &kind_of(HashmapType type) { return kinds[static_cast<size_t>(type)]; }

// Lets plain maps and sets share a pool, as pool_of() does.
static_assert(sizeof(Hashmap) == sizeof(Set));
static TilePool plain_map_pool = {nullptr, nullptr, sizeof(Hashmap), 8};
static TilePool ordered_map_pool = {nullptr, nullptr, sizeof(OrderedHashmap), 8};

// Small maps of a process share a key. A map that grows takes the thread's current one, and each further time
// it grows a new one: what others learn about the order of entries is of no use for long.
static uint8_t shared_key[16];
static thread_local uint8_t current_key[16];
static thread_local bool current_key_made;

static void shared_hash_key_initialize() { random_bytes(shared_key, sizeof shared_key); }

static bool is_direct(const HashmapHead *map) { return map->buckets == map->direct; }

// The position depends on n_buckets: whoever changes that has to move or refill the bytes.
static uint8_t *distances(const HashmapHead *map) {
    return map->buckets + size_t(map->n_buckets) * map->entry_size;
}

// The two shortcuts give the same hash as the general way below, without a call through a pointer
// or a stored state.
static uint64_t hash_of(const hash_ops *ops, const void *key, const uint8_t secret[16]) {
    if (ops->hash == trivial_hash_func)
        return siphash24_one_word(reinterpret_cast<uintptr_t>(key), secret);
    if (ops->hash == string_hash_ops.hash)
        return siphash24_whole(key, strlen(static_cast<const char *>(key)) + 1, secret);
    SiphashState state;
    siphash24_init(&state, secret);
    ops->hash(key, &state);
    return siphash24_finalize(&state);
}

static uint32_t home_of(const HashmapHead *map, const void *key) {
    if (is_direct(map))
        return hash_of(map->ops, key, shared_key) & (map->n_buckets - 1);

    // The hash modulo n_buckets, without a division: the quotient comes out right or one too small.
    const uint64_t hash = hash_of(map->ops, key, map->indirect.hash_key);
    // With 10 buckets and hash 25 the quotient is 2 and the rest 5. With hash 20 the rounded
    // reciprocal yields 1 instead of 2, so the rest is 10 and the last line brings it to 0.
    const uint64_t quotient = static_cast<unsigned __int128>(hash) * map->indirect.reciprocal >> 64;
    const uint64_t rest = hash - quotient * map->n_buckets;
    return rest < map->n_buckets ? rest : rest - map->n_buckets;
}

static uint32_t next_bucket(const HashmapHead *map, uint32_t bucket) {
    return ++bucket == map->n_buckets ? 0 : bucket;
}
static uint32_t previous_bucket(const HashmapHead *map, uint32_t bucket) {
    return (bucket == 0 ? map->n_buckets : bucket) - 1;
}

static uint32_t distance_at(const HashmapHead *map, uint32_t bucket) {
    const uint8_t distance = distances(map)[bucket];
    // Gaps and entries not yet placed have no distance to ask for.
    check(distance <= DISTANCE_LONG);
    if (distance < DISTANCE_LONG)
        return distance;
    // A capped byte means hashing the stored key again. Across the end, home 8 and bucket 1 of 10
    // give 10 - 8 + 1 = 3.
    const uint32_t home = home_of(map, table_entry(map, bucket)->key);
    return bucket >= home ? bucket - home : map->n_buckets - home + bucket;
}

static void set_distance(const HashmapHead *map, uint32_t bucket, uint32_t distance) {
    distances(map)[bucket] = distance < DISTANCE_LONG ? distance : DISTANCE_LONG;
}

// The first bucket in use from the given one on.
static uint32_t occupied_from(const HashmapHead *map, uint32_t bucket) {
    const uint8_t *bytes = distances(map);
    static_assert(DISTANCE_FREE == 0xff);
    // Inverted, a gap becomes a zero byte, so eight gaps are passed at once. In little-endian
    // order the lowest set bit is in the first used byte: bit 16 means two buckets further. A
    // start equal to n_buckets is allowed and finds nothing.
    for (; map->n_buckets - bucket >= 8; bucket += 8)
        if (const uint64_t used = ~load_word(bytes + bucket))
            return bucket + std::countr_zero(used) / 8;
    for (; bucket < map->n_buckets; bucket++)
        if (bytes[bucket] != DISTANCE_FREE)
            return bucket;
    return NO_BUCKET;
}

// Whether an entry of the last buckets found no room there and went on at the beginning. Such entries fill
// the first buckets without a gap, and loops come to them last: there a removal brings them back to the end.
static bool is_wrapped(const HashmapHead *map, uint32_t bucket) {
    // A distance greater than the bucket number reaches back past bucket 0: bucket 1 at distance 3
    // has its home near the end.
    return distances(map)[bucket] != DISTANCE_FREE && distance_at(map, bucket) > bucket;
}

static uint32_t first_occupied(HashmapHead *map) {
    // lowest is a lower bound: place() lowers it, removals leave it, and this search raises it.
    // The map mustn't be empty, or NO_BUCKET would be stored and used as a bucket.
    uint32_t bucket = map->lowest = occupied_from(map, map->lowest);
    while (is_wrapped(map, bucket))
        bucket++;
    return occupied_from(map, bucket);
}

static uint32_t occupied_after(const HashmapHead *map, uint32_t bucket) {
    if (!is_wrapped(map, bucket))
        if (const uint32_t next = occupied_from(map, bucket + 1); next != NO_BUCKET)
            return next;
    // What is left are the wrapped entries. From the last bucket this leads to 0, from a wrapped
    // one to its neighbour; anywhere else the next bucket is a gap and the loop ends.
    bucket = next_bucket(map, bucket);
    return is_wrapped(map, bucket) ? bucket : NO_BUCKET;
}

// The buckets of a map as entries of its kind. Moving one mends the links of an ordered map.
template <typename Entry> class Buckets {
public:
    explicit Buckets(HashmapHead *map) : map_(map) {}

    // Builds the entry in the carried slot. The home has to fit the table's present size and key,
    // and the key mustn't be in it yet.
    void insert(uint32_t home, const void *key, void *value) {
        carried_.key = key;
        if constexpr (!is_same<Entry, SetEntry>)
            carried_.value = value;
        if constexpr (ordered) {
            // Appends the entry to the list under the number of the carried slot; move() replaces
            // that with the real bucket as soon as it is put down.
            carried_.next = NO_BUCKET;
            carried_.previous = list().last;
            (list().last == NO_BUCKET ? list().first : at(list().last).next) = CARRIED;
            list().last = CARRIED;
        }
        // True would mean that an entry awaiting a rehash was lifted, and outside rehash() there
        // is none.
        check(!place(home));
    }

    void remove(uint32_t bucket) {
        if constexpr (ordered) {
            const Entry &entry = at(bucket);
            (entry.next == NO_BUCKET ? list().last : at(entry.next).previous) = entry.previous;
            (entry.previous == NO_BUCKET ? list().first : at(entry.previous).next) = entry.next;
        }
        // Those behind move back by one, up to a gap or an entry that lies where it belongs.
        uint8_t *bytes = distances(map_);
        // Say buckets 4 and 5 hold entries with home 4, bucket 6 one with home 5, and bucket 7 one
        // that is at home. Removing bucket 4 moves 5 to 4 and 6 to 5; 7 stays, and 6 becomes the
        // gap. Without this, searches would end at the hole and miss the entries behind it.
        for (uint32_t from = next_bucket(map_, bucket); bytes[from] != DISTANCE_FREE && bytes[from] != 0;
             bucket = from, from = next_bucket(map_, from)) {
            // Lowering the byte itself wouldn't do, as 253 also stands for more: 300 has to become
            // 299, which is stored as 253 again.
            const uint32_t distance = distance_at(map_, from);
            move(from, bucket);
            set_distance(map_, bucket, distance - 1);
        }
        vacate(bucket);
    }

    // After the table has grown: gives every entry of the first buckets its new place.
    void rehash(uint32_t n_old_buckets) {
        uint8_t *bytes = distances(map_);
        uint32_t n_placed = 0;
        for (uint32_t bucket = 0; bucket < n_old_buckets; bucket++) {
            // Either a gap or an entry that an earlier round has put here for good.
            if (bytes[bucket] != DISTANCE_REHASH)
                continue;
            uint32_t home = home_of(map_, at(bucket).key);
            if (home == bucket) {
                bytes[bucket] = 0;
                n_placed++;
                continue;
            }
            // Lifting the entry opens a gap. Placing it may push out another unplaced entry, which
            // is then carried in turn, until one of them lands in a gap.
            move(bucket, CARRIED);
            vacate(bucket);
            for (n_placed++; place(home); n_placed++)
                home = home_of(map_, carried_.key);
        }
        // Each entry was placed exactly once, none lost on the way.
        check(n_placed == map_->n_entries);
    }

private:
    template <typename A, typename B> static constexpr bool is_same = __is_same(A, B);
    static constexpr bool ordered = is_same<Entry, OrderedEntry>;

    // Puts the carried entry down. True when another one that still has to be placed made room, and is
    // carried now.
    bool place(uint32_t bucket) {
        // Expects the home of the carried entry, since distances are counted from 0 here. It stops
        // only at a gap or an unplaced entry, so a table without either would keep it going round.
        uint8_t *bytes = distances(map_);
        for (uint32_t distance = 0;; distance++, bucket = next_bucket(map_, bucket)) {
            // Kept in a variable, because set_distance() overwrites the byte before the last two
            // questions about it.
            const uint8_t found = bytes[bucket];
            if (found >= DISTANCE_REHASH) {
                if (found == DISTANCE_REHASH)
                    move(bucket, DISPLACED);
                move(CARRIED, bucket);
                set_distance(map_, bucket, distance);
                // Otherwise a loop could start behind the new entry and miss it.
                if (bucket < map_->lowest)
                    map_->lowest = bucket;
                if (found == DISTANCE_REHASH)
                    move(DISPLACED, CARRIED);
                return found == DISTANCE_REHASH;
            }
            // Who is nearer to home gives way.
            if (found < distance)
                if (const uint32_t theirs = distance_at(map_, bucket); theirs < distance) {
                    // An entry carried for 3 buckets that meets one at distance 1 stays here with
                    // 3; the other is carried on and tries the next bucket at distance 2. Equal
                    // distances don't swap. This order is what lets find_from() stop early.
                    move(bucket, DISPLACED);
                    move(CARRIED, bucket);
                    move(DISPLACED, CARRIED);
                    set_distance(map_, bucket, distance);
                    distance = theirs;
                }
        }
    }

    Entry &at(uint32_t bucket) {
        return bucket == CARRIED     ? carried_
               : bucket == DISPLACED ? displaced_
                                     : reinterpret_cast<Entry *>(map_->buckets)[bucket];
    }
    OrderedHashmap &list() { return *static_cast<OrderedHashmap *>(map_); }

    void move(uint32_t from, uint32_t to) {
        // The source keeps a stale copy that no link leads to; the caller overwrites or vacates it
        // and sets the distance bytes. Neighbours are reached through at(), as they may be carried
        // or displaced themselves.
        Entry &entry = at(to) = at(from);
        if constexpr (ordered) {
            (entry.previous == NO_BUCKET ? list().first : at(entry.previous).next) = to;
            (entry.next == NO_BUCKET ? list().last : at(entry.next).previous) = to;
        }
    }
    void vacate(uint32_t bucket) {
        at(bucket) = {};
        distances(map_)[bucket] = DISTANCE_FREE;
    }

    HashmapHead *map_;
    Entry carried_, displaced_;
};

// Calls the action for the buckets of the map's kind.
template <typename Action> static void with_buckets(HashmapHead *map, Action action) {
    switch (map->type) {
    case HashmapType::Plain:
        return action(Buckets<MapEntry>(map));
    case HashmapType::Ordered:
        return action(Buckets<OrderedEntry>(map));
    case HashmapType::Set:
        return action(Buckets<SetEntry>(map));
    }
}

static TilePool *pool_of(HashmapType type) {
    return type == HashmapType::Ordered ? &ordered_map_pool : &plain_map_pool;
}

HashmapHead *table_new(HashmapType type, const hash_ops *ops) {
    static pthread_once_t once = PTHREAD_ONCE_INIT;
    // The shared key has to be there before the first small map hashes anything, whichever thread
    // makes it.
    check(pthread_once(&once, shared_hash_key_initialize) == 0);

    const bool from_pool = mempool_enabled();
    TilePool *pool = pool_of(type);
    auto *map =
        static_cast<HashmapHead *>(from_pool ? mempool_alloc0_tile(pool) : calloc(1, pool->tile_size));
    if (!map)
        return nullptr;
    map->ops = ops ? ops : &trivial_hash_ops;
    map->type = type;
    map->entry_size = kind_of(type).entry_size;
    map->buckets = map->direct;
    // Remembered for table_free(), since a later answer of mempool_enabled() may differ.
    map->from_pool = from_pool;
    // Needs the type, entry size and buckets from above: it would take any other buckets pointer
    // for heap memory and free it.
    table_reset(map);
    // table_reset() has just set this, but a new map counts as unchanged.
    map->changed = false;
    return map;
}

// Drops the entries without freeing keys or values; the hash functions and the kind remain.
void table_reset(HashmapHead *map) {
    if (!is_direct(map))
        free(map->buckets);
    map->buckets = map->direct;
    map->n_entries = 0;
    map->n_buckets = kind_of(map->type).n_direct;
    map->lowest = 0;
    map->changed = true;
    // Comes after n_buckets is set, which decides where the bytes lie.
    memset(distances(map), DISTANCE_FREE, map->n_buckets);
    if (map->type == HashmapType::Ordered) {
        auto *ordered = static_cast<OrderedHashmap *>(map);
        ordered->first = ordered->last = NO_BUCKET;
    }
}

void table_free(HashmapHead *map) {
    if (!is_direct(map))
        free(map->buckets);
    if (!map->from_pool)
        return free(map);
    // The pools have no lock, so a map that came from one has to end on the main thread.
    check(is_main_thread());
    mempool_free_tile(pool_of(map->type), map);
}

// The result holds until the table is resized or reset, as both can change the hash key and the
// number of buckets.
uint32_t table_home(const HashmapHead *map, const void *key) { return home_of(map, key); }

// Distances grow by one from the home on. A gap, or an entry nearer to its own home than this one would be,
// ends the search: insertion would have put the key before it.
template <typename Equal> static uint32_t find_from(const HashmapHead *map, uint32_t bucket, Equal equal) {
    const uint8_t *bytes = distances(map);
    uint32_t distance = 0;
    for (; distance < DISTANCE_LONG; distance++, bucket = next_bucket(map, bucket)) {
        const uint8_t theirs = bytes[bucket] + 1; // makes 0 of a gap
        // At distance 2, a gap counts as 0 and an entry at distance 1 as 2, so both end the
        // search. In a full table without gaps, the second case ends it.
        if (theirs <= distance)
            return NO_BUCKET;
        // Only an entry at the same distance has the same home, so others are passed without
        // calling equal().
        if (theirs == distance + 1 && equal(table_entry(map, bucket)->key))
            return bucket;
    }
    for (;; distance++, bucket = next_bucket(map, bucket)) {
        // From here on the bytes no longer tell distances apart. Any other value is a gap or an
        // entry nearer to its home; for 253 the stored key is hashed to find out.
        if (bytes[bucket] != DISTANCE_LONG)
            return NO_BUCKET;
        const uint32_t theirs = distance_at(map, bucket);
        if (theirs < distance)
            return NO_BUCKET;
        if (theirs == distance && equal(table_entry(map, bucket)->key))
            return bucket;
    }
}

uint32_t table_find_from(const HashmapHead *map, uint32_t home, const void *key) {
    check(home < map->n_buckets);
    const auto compare = map->ops->compare;
    if (compare == trivial_compare_func)
        return find_from(map, home, [key](const void *stored) { return stored == key; });
    return find_from(map, home, [key, compare](const void *stored) { return compare(stored, key) == 0; });
}

uint32_t table_find(const HashmapHead *map, const void *key) {
    return table_find_from(map, home_of(map, key), key);
}

// Makes room for n_more further entries: 1 when the table has grown, 0 when they fit already. On
// -ENOMEM the map is as before.
int table_reserve(HashmapHead *map, uint32_t n_more) {
    const bool direct = is_direct(map);
    const size_t bucket_size = map->entry_size + 1;
    uint32_t n_entries, n_wanted;
    if (!add_fits(map->n_entries, n_more, &n_entries))
        return -ENOMEM;
    // Direct buckets may all be filled, while heap tables keep spare ones.
    if (direct && n_entries <= map->n_buckets)
        return 0;
    // A quarter more than the entries: 8 want 10 buckets. The limit keeps the byte size within 32
    // bits.
    if (!add_fits(n_entries, n_entries / 4, &n_wanted) || n_wanted > UINT32_MAX / bucket_size)
        return -ENOMEM;
    if (map->n_buckets >= n_wanted)
        return 0;

    // The rest of the rounded size becomes buckets too: 10 buckets of 17 bytes need 170, get 256
    // and become 15.
    const size_t size = std::bit_ceil(n_wanted * bucket_size < 78 ? 78 : n_wanted * bucket_size);
    // Direct buckets belong to the map object and can't be resized, so they are copied below. A
    // failed realloc() leaves the old array intact.
    auto *buckets = static_cast<uint8_t *>(realloc(direct ? nullptr : map->buckets, size));
    if (!buckets)
        return -ENOMEM;
    const uint32_t n_old = map->n_buckets;
    if (direct)
        memcpy(buckets, map->direct, n_old * bucket_size);
    map->buckets = buckets;
    map->n_buckets = size / bucket_size;
    map->indirect.reciprocal = UINT64_MAX / map->n_buckets;

    if (!direct || !current_key_made) {
        // Maps that grew earlier have their own copy of the previous key and aren't affected.
        random_bytes(current_key, sizeof current_key);
        current_key_made = true;
    }
    memcpy(map->indirect.hash_key, current_key, sizeof current_key);

    uint8_t *bytes = distances(map);
    // With more buckets the distance bytes begin further back. The old and new ranges may overlap,
    // hence memmove().
    memmove(bytes, buckets + size_t(n_old) * map->entry_size, n_old);
    // A new hash key and size make the old distances worthless; all that counts is which buckets
    // are in use.
    for (uint32_t bucket = 0; bucket < n_old; bucket++)
        if (bytes[bucket] != DISTANCE_FREE)
            bytes[bucket] = DISTANCE_REHASH;
    memset(bytes + n_old, DISTANCE_FREE, map->n_buckets - n_old);

    with_buckets(map, [n_old](auto buckets) { buckets.rehash(n_old); });
    // Tells the caller that homes and bucket numbers from before are no longer valid.
    return 1;
}

void table_insert(HashmapHead *map, uint32_t home, const void *key, void *value) {
    // Without a free bucket, place() would never stop.
    check(map->n_entries < map->n_buckets);
    with_buckets(map, [=](auto buckets) { buckets.insert(home, key, value); });
    map->n_entries++;
    map->changed = true;
}

// Other entries may move back by one, so bucket numbers found earlier can be wrong afterwards.
void table_remove(HashmapHead *map, uint32_t bucket) {
    with_buckets(map, [=](auto buckets) { buckets.remove(bucket); });
    map->n_entries--;
    map->changed = true;
}

// Returns the bucket of the present entry and stores the following one in the iterator beforehand,
// so the caller may remove the entry it was given.
uint32_t table_next(const HashmapHead *map, Iterator *at) {
    const bool ordered = map->type == HashmapType::Ordered;
    uint32_t bucket = at->idx;
    if (bucket == ITERATOR_START.idx) {
        if (map->n_entries == 0)
            bucket = NO_BUCKET;
        else if (ordered)
            bucket = static_cast<const OrderedHashmap *>(map)->first;
        else
            bucket = first_occupied(const_cast<HashmapHead *>(map));
    } else if (bucket != NO_BUCKET) {
        // When the entry before was removed, this one has moved back by one.
        const auto is_here = [&] {
            // Compares the key pointers themselves; the contents don't matter here.
            return distances(map)[bucket] != DISTANCE_FREE && table_entry(map, bucket)->key == at->next_key;
        };
        if (!is_here()) {
            // If bucket 5 was returned and removed, the entry expected at 6 now lies at 5; from
            // bucket 0 this leads to the last one.
            bucket = previous_bucket(map, bucket);
            // Fails when the map was changed in another way during the loop and the entry went
            // elsewhere.
            check(is_here());
        }
    }
    if (bucket == NO_BUCKET) {
        *at = {NO_BUCKET, nullptr};
        return NO_BUCKET;
    }

    // An ordered map follows its links, which is the order of insertion; the others follow the
    // buckets.
    const uint32_t next =
        ordered ? static_cast<OrderedEntry *>(table_entry(map, bucket))->next : occupied_after(map, bucket);
    *at = {next, next == NO_BUCKET ? nullptr : table_entry(map, next)->key};
    return bucket;
}

void hashmap_trim_pools(void) {
    if (!is_main_thread()) {
        log_debug("Not cleaning up memory pools, not in main thread.");
        return;
    }
    const int n_threads = get_process_threads(0);
    if (n_threads < 0)
        log_debug_errno(n_threads, "Failed to determine number of threads, not cleaning up memory pools: %m");
    else if (n_threads != 1)
        log_debug("Not cleaning up memory pools, running in multi-threaded process.");
    else {
        // Two pools cover all three kinds, because sets use the plain one.
        mempool_trim(&plain_map_pool);
        mempool_trim(&ordered_map_pool);
    }
}
