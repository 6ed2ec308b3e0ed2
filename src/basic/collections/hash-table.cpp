#include "basic/collections/hash-table.h"

#include "basic/collections/sip-words.h"
#include "basic/collections/tile-pool.h"
#include "basic/log/log.h"
#include "basic/process/memory-checker.h"
#include "basic/process/process-facts.h"
#include "basic/process/process-identity.h"
#include "basic/random/random-source.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"

#include <bit>
#include <emmintrin.h>
#include <errno.h>
#include <initializer_list>
#include <pthread.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>

// The mark of a bucket: one more than the distance of its entry in the upper half, some bits of the key's
// hash, the tag, in the lower one. Most other keys are told apart without a look at them.
constexpr uint8_t MARK_FREE = 0;
constexpr uint8_t MARK_STEP = 1u << 4; // between two distances
constexpr uint8_t MARK_FAR = 0xf0;     // FAR or more: the key's hash tells
constexpr uint32_t FAR = 14;

// The depth is the distance with the tag behind it.
static uint8_t mark_of(uint64_t depth) {
    return depth < FAR * MARK_STEP ? depth + MARK_STEP : MARK_FAR | depth % MARK_STEP;
}

struct Kind {
    uint8_t entry_size;
    uint8_t n_direct; // buckets inside the object
};
constexpr Kind kinds[] = {{sizeof(MapEntry), 2}, {sizeof(OrderedEntry), 1}, {sizeof(SetEntry), 4}};
constexpr const Kind &kind_of(HashmapType type) { return kinds[static_cast<size_t>(type)]; }

static_assert(sizeof(Hashmap) == sizeof(Set));

// A pool serves the main thread only. Its maps that end in other threads wait until it has no free ones left.
struct MapPool : TilePool {
    void *returned; // linked through their first word
};
static MapPool plain_map_pool = {{nullptr, nullptr, sizeof(Hashmap), 8}, nullptr};
static MapPool ordered_map_pool = {{nullptr, nullptr, sizeof(OrderedHashmap), 8}, nullptr};

// Small maps of a process share a key. A map that grows takes the thread's current one, and each further time
// it grows a new one: what others learn about the order of entries is of no use for long.
constexpr size_t HASH_KEY_SIZE = 16;
static uint8_t shared_key[HASH_KEY_SIZE];
static thread_local const uint8_t *current_key;

// Takes several from the kernel at once: a system call costs as much as moving a hundred entries.
static void renew_current_key() {
    static thread_local uint8_t keys[16][HASH_KEY_SIZE];
    if (!current_key || current_key == keys[0]) {
        random_bytes(keys, sizeof keys);
        current_key = keys[0] + sizeof keys;
    }
    current_key -= HASH_KEY_SIZE;
}

static void shared_hash_key_initialize() { random_bytes(shared_key, sizeof shared_key); }

static bool is_direct(const HashmapHead *map) { return map->buckets == map->direct; }

static uint8_t *marks_of(const HashmapHead *map) {
    return map->buckets + size_t(map->n_buckets) * map->entry_size;
}

struct Home {
    uint64_t bucket;
    uint64_t tag;
};

static const uint8_t *secret_of(const HashmapHead *map) {
    return is_direct(map) ? shared_key : map->indirect.hash_key;
}

[[gnu::always_inline]] static inline Home home_of_hash(const HashmapHead *map, uint64_t hash) {
    if (is_direct(map))
        return {hash & (map->n_buckets - 1), hash >> 60};
    // The hash modulo n_buckets, without a division: the quotient comes out right or one too small.
    const uint64_t quotient = static_cast<unsigned __int128>(hash) * map->indirect.reciprocal >> 64;
    const uint64_t rest = hash - quotient * map->n_buckets;
    return {rest < map->n_buckets ? rest : rest - map->n_buckets, hash >> 60};
}

[[gnu::always_inline]] static inline Home home_of_pointer(const HashmapHead *map, const void *key) {
    return home_of_hash(map, siphash24_one_word(reinterpret_cast<uintptr_t>(key), secret_of(map)));
}

static Home home_of_text(const HashmapHead *map, const void *key) {
    return home_of_hash(map,
                        siphash24_whole(key, strlen(static_cast<const char *>(key)) + 1, secret_of(map)));
}

[[gnu::noinline]] static Home home_of_other(const HashmapHead *map, const void *key) {
    SiphashState state;
    siphash24_init(&state, secret_of(map));
    map->ops->hash(key, &state);
    return home_of_hash(map, siphash24_finalize(&state));
}

static Home home_of(const HashmapHead *map, const void *key) {
    return map->keys == KeyKind::Pointer ? home_of_pointer(map, key)
           : map->keys == KeyKind::Text  ? home_of_text(map, key)
                                         : home_of_other(map, key);
}

static KeyKind kind_of_keys(const hash_ops *ops) {
    if (ops->hash == trivial_hash_func && ops->compare == trivial_compare_func)
        return KeyKind::Pointer;
    return ops->hash == string_hash_ops.hash ? KeyKind::Text : KeyKind::Other;
}

static uint32_t next_bucket(const HashmapHead *map, uint32_t bucket) {
    return ++bucket == map->n_buckets ? 0 : bucket;
}
static uint32_t previous_bucket(const HashmapHead *map, uint32_t bucket) {
    return (bucket == 0 ? map->n_buckets : bucket) - 1;
}

// The distance of an entry whose mark says no more than that it is far.
[[gnu::noinline]] static uint32_t far_distance_at(const HashmapHead *map, uint32_t bucket) {
    const auto home = static_cast<uint32_t>(home_of(map, table_entry(map, bucket)->key).bucket);
    return bucket >= home ? bucket - home : map->n_buckets - home + bucket;
}
static uint32_t distance_at(const HashmapHead *map, uint32_t bucket) {
    const uint8_t mark = marks_of(map)[bucket];
    return mark < MARK_FAR ? mark / MARK_STEP - 1 : far_distance_at(map, bucket);
}

// A bit for each of the 64 buckets from this one on, set where there is an entry.
static uint64_t used_buckets(const HashmapHead *map, uint32_t bucket) {
    const uint8_t *marks = marks_of(map) + bucket;
    const uint32_t n = map->n_buckets - bucket;
    const auto free_of_16 = [marks](uint32_t i) -> uint64_t {
        const __m128i chunk = _mm_loadu_si128(reinterpret_cast<const __m128i *>(marks + i));
        return static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(chunk, _mm_setzero_si128())));
    };
    static_assert(MARK_FREE == 0);
    if (n >= 64) [[likely]]
        return ~(free_of_16(0) | free_of_16(16) << 16 | free_of_16(32) << 32 | free_of_16(48) << 48);

    uint64_t used = 0;
    uint32_t i = 0;
    for (; n - i >= 16; i += 16)
        used |= (free_of_16(i) ^ 0xffff) << i;
    for (; i < n; i++)
        used |= uint64_t(marks[i] != MARK_FREE) << i;
    return used;
}

// The first bucket in use from the given one on.
static uint32_t occupied_from(const HashmapHead *map, uint32_t bucket) {
    for (; bucket < map->n_buckets; bucket += 64)
        if (const uint64_t used = used_buckets(map, bucket))
            return bucket + std::countr_zero(used);
    return NO_BUCKET;
}

// Whether an entry of the last buckets found no room there and went on at the beginning. Such entries fill
// the first buckets without a gap, and loops come to them last: there a removal brings them back to the end.
static bool is_wrapped(const HashmapHead *map, uint32_t bucket) {
    return marks_of(map)[bucket] != MARK_FREE && distance_at(map, bucket) > bucket;
}

static uint32_t first_occupied(HashmapHead *map) {
    uint32_t bucket = map->lowest;
    while (is_wrapped(map, bucket))
        bucket++;
    return map->lowest = occupied_from(map, bucket);
}

static uint32_t occupied_after(const HashmapHead *map, uint32_t bucket) {
    if (!is_wrapped(map, bucket))
        if (const uint32_t next = occupied_from(map, bucket + 1); next != NO_BUCKET)
            return next;
    bucket = next_bucket(map, bucket);
    return is_wrapped(map, bucket) ? bucket : NO_BUCKET;
}

// Distances grow by one from the home on. A gap, or an entry nearer to its own home than this one would be,
// ends the search. This goes from bucket to bucket, on from the given distance.
template <typename Equal>
static Spot seek_singly(const HashmapHead *map, Home home, uint32_t bucket, uint64_t distance, Equal equal) {
    const uint8_t *marks = marks_of(map);
    for (;; distance++, bucket = next_bucket(map, bucket)) {
        const uint64_t depth = distance * MARK_STEP | home.tag;
        const uint8_t mark = marks[bucket], wanted = mark_of(depth);
        if (mark == wanted && equal(table_entry(map, bucket)->key))
            return {bucket, Spot::FOUND};
        if (mark < (wanted & MARK_FAR) || (mark >= MARK_FAR && far_distance_at(map, bucket) < distance))
            return {bucket, depth};
    }
}

// The same for all distances that marks tell, in one go.
template <typename Equal> static Spot seek(const HashmapHead *map, Home home, Equal equal) {
    const auto bucket = static_cast<uint32_t>(home.bucket);
    if (map->n_buckets - bucket < 16) [[unlikely]]
        return seek_singly(map, home, bucket, 0, equal);

    __builtin_prefetch(table_entry(map, bucket), 1);
    const __m128i steps = _mm_setr_epi8(0x10, 0x20, 0x30, 0x40, 0x50, 0x60, 0x70, char(0x80), char(0x90),
                                        char(0xa0), char(0xb0), char(0xc0), char(0xd0), char(0xe0), 0, 0);
    const __m128i marks = _mm_loadu_si128(reinterpret_cast<const __m128i *>(marks_of(map) + bucket));
    const __m128i wanted = _mm_or_si128(steps, _mm_set1_epi8(static_cast<char>(home.tag)));
    const __m128i reaching = _mm_cmpeq_epi8(_mm_max_epu8(marks, steps), marks);
    for (unsigned alike = _mm_movemask_epi8(_mm_cmpeq_epi8(marks, wanted)) & ((1u << FAR) - 1); alike > 0;
         alike &= alike - 1)
        if (const uint32_t at = bucket + std::countr_zero(alike); equal(table_entry(map, at)->key))
            return {at, Spot::FOUND};
    if (const unsigned ends = ~_mm_movemask_epi8(reaching) & ((1u << FAR) - 1)) {
        const uint64_t distance = std::countr_zero(ends);
        return {bucket + distance, distance * MARK_STEP | home.tag};
    }
    return seek_singly(map, home, bucket + FAR, FAR, equal);
}

// The buckets of a map as entries of its kind. In each run of buckets the entries are sorted by their homes:
// a new one moves those behind it on by one, a removal moves them back. Moving mends the links of an ordered
// map.
template <typename Entry> class Buckets {
public:
    explicit Buckets(HashmapHead *map)
        : map_(map), entries_(reinterpret_cast<Entry *>(map->buckets)), marks_(marks_of(map)) {}

    void insert(Spot spot, const void *key, void *value) {
        make_room(spot.bucket, free_from(spot.bucket));
        Entry &entry = entries_[spot.bucket];
        entry.key = key;
        if constexpr (!__is_same(Entry, SetEntry))
            entry.value = value;
        if constexpr (ordered) {
            entry.next = NO_BUCKET;
            entry.previous = list().last;
            mend_links(entry);
        }
        marks_[spot.bucket] = mark_of(spot.depth);
    }

    void remove(uint32_t bucket) {
        if constexpr (ordered) {
            const Entry entry = entries_[bucket];
            (entry.next == NO_BUCKET ? list().last : entries_[entry.next].previous) = entry.previous;
            (entry.previous == NO_BUCKET ? list().first : entries_[entry.previous].next) = entry.next;
        }
        const uint32_t removed = bucket;
        // Up to a gap or an entry that lies where it belongs.
        for (uint32_t from = next_bucket(map_, bucket); marks_[from] >= 2 * MARK_STEP;
             bucket = from, from = next_bucket(map_, from)) {
            marks_[bucket] =
                marks_[from] < MARK_FAR
                    ? marks_[from] - MARK_STEP
                    : mark_of((far_distance_at(map_, from) - 1) * MARK_STEP | marks_[from] % MARK_STEP);
            move(entries_[from], entries_[bucket]);
        }
        vacate(bucket);
        if (map_->lowest > 0 && (removed < map_->lowest || bucket < removed))
            map_->lowest--; // the first entry behind the wrapped ones may have moved, too
    }

    // Fills this empty table with the entries of the one that it replaces. Many are hashed before any is put
    // down, so that the accesses to memory overlap.
    void take_over(const Buckets &old) {
        constexpr uint32_t N_AT_ONCE = 64;
        const Entry *batch[N_AT_ONCE];
        Home homes[N_AT_ONCE];
        uint32_t next = 0;
        if constexpr (ordered)
            next = list().first, list().first = list().last = NO_BUCKET;

        for (uint32_t n = 0, n_left = map_->n_entries; n_left > 0; n_left -= n) {
            check(next < old.map_->n_buckets);
            n = 0;
            if constexpr (ordered)
                for (; n < N_AT_ONCE && next != NO_BUCKET; next = batch[n++]->next)
                    batch[n] = &old.entries_[next];
            else {
                for (uint64_t used = used_buckets(old.map_, next); used > 0; used &= used - 1)
                    batch[n++] = &old.entries_[next + std::countr_zero(used)];
                next += N_AT_ONCE;
            }
            if (map_->keys != KeyKind::Pointer)
                for (uint32_t i = 0; i < n; i++)
                    __builtin_prefetch(batch[i]->key);
            for (uint32_t i = 0; i < n; i++) {
                homes[i] = home_of(map_, batch[i]->key);
                __builtin_prefetch(&marks_[homes[i].bucket], 1);
                __builtin_prefetch(&entries_[homes[i].bucket], 1);
            }
            for (uint32_t i = 0; i < n; i++)
                put_down(*batch[i], homes[i]);
        }
    }

private:
    static constexpr bool ordered = __is_same(Entry, OrderedEntry);

    uint32_t free_from(uint32_t bucket) const {
        while (marks_[bucket] != MARK_FREE)
            bucket = next_bucket(map_, bucket);
        return bucket;
    }

    // Moves the entries from a bucket on by one, into the free bucket behind them.
    void make_room(uint32_t bucket, uint32_t free) {
        if (free < map_->lowest)
            map_->lowest = free;
        while (free != bucket) {
            const uint32_t from = previous_bucket(map_, free);
            marks_[free] = marks_[from] < MARK_FAR ? marks_[from] + MARK_STEP : marks_[from];
            move(entries_[from], entries_[free]);
            free = from;
        }
    }

    void put_down(const Entry &entry, Home home) {
        const Spot spot = marks_[home.bucket] == MARK_FREE
                              ? Spot{home.bucket, home.tag}
                              : seek(map_, home, [](const void *) { return false; });
        if constexpr (__is_same(Entry, SetEntry))
            insert(spot, entry.key, nullptr);
        else
            insert(spot, entry.key, entry.value);
    }

    OrderedHashmap &list() { return *static_cast<OrderedHashmap *>(map_); }

    void move(const Entry &from, Entry &to) {
        to = from;
        mend_links(to);
    }
    void mend_links(const Entry &entry) {
        if constexpr (ordered) {
            const auto index = static_cast<uint32_t>(&entry - entries_);
            (entry.previous == NO_BUCKET ? list().first : entries_[entry.previous].next) = index;
            (entry.next == NO_BUCKET ? list().last : entries_[entry.next].previous) = index;
        }
    }
    void vacate(uint32_t bucket) {
        entries_[bucket] = {};
        marks_[bucket] = MARK_FREE;
    }

    HashmapHead *map_;
    Entry *entries_;
    uint8_t *marks_;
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

static MapPool *pool_of(HashmapType type) {
    return type == HashmapType::Ordered ? &ordered_map_pool : &plain_map_pool;
}

static void return_to(MapPool *pool, void *map) {
    void *&next = *static_cast<void **>(map);
    next = __atomic_load_n(&pool->returned, __ATOMIC_RELAXED);
    while (
        !__atomic_compare_exchange_n(&pool->returned, &next, map, true, __ATOMIC_RELEASE, __ATOMIC_RELAXED))
        ;
}

static void take_back_returned(MapPool *pool) {
    void *map = __atomic_exchange_n(&pool->returned, nullptr, __ATOMIC_ACQUIRE);
    while (map) {
        void *next = *static_cast<void **>(map);
        mempool_free_tile(pool, map);
        map = next;
    }
}

HashmapHead *table_new(HashmapType type, const hash_ops *ops) {
    static pthread_once_t once = PTHREAD_ONCE_INIT;
    check(pthread_once(&once, shared_hash_key_initialize) == 0);

    const bool from_pool = mempool_enabled();
    MapPool *pool = pool_of(type);
    if (from_pool && !pool->free_tiles)
        take_back_returned(pool);
    auto *map =
        static_cast<HashmapHead *>(from_pool ? mempool_alloc0_tile(pool) : calloc(1, pool->tile_size));
    if (!map)
        return nullptr;
    map->ops = ops ? ops : &trivial_hash_ops;
    map->type = type;
    map->keys = kind_of_keys(map->ops);
    map->entry_size = kind_of(type).entry_size;
    map->buckets = map->direct;
    map->from_pool = from_pool;
    table_reset(map);
    map->changed = false;
    return map;
}

void table_reset(HashmapHead *map) {
    if (!is_direct(map))
        free(map->buckets);
    map->buckets = map->direct;
    map->n_entries = 0;
    map->n_buckets = map->capacity = kind_of(map->type).n_direct;
    map->lowest = 0;
    map->changed = true;
    memset(marks_of(map), MARK_FREE, map->n_buckets);
    if (map->type == HashmapType::Ordered) {
        auto *ordered = static_cast<OrderedHashmap *>(map);
        ordered->first = ordered->last = NO_BUCKET;
    }
}

void table_free(HashmapHead *map) {
    if (!is_direct(map))
        free(map->buckets);
    MapPool *pool = pool_of(map->type);
    if (!map->from_pool)
        free(map);
    else if (is_main_thread())
        mempool_free_tile(pool, map);
    else
        return_to(pool, map);
}

[[gnu::noinline]] static Spot seek_by_comparing(const HashmapHead *map, const void *key) {
    const auto compare = map->ops->compare;
    return seek(map, home_of(map, key), [=](const void *stored) { return compare(stored, key) == 0; });
}

Spot table_seek(const HashmapHead *map, const void *key) {
    if (map->keys != KeyKind::Pointer)
        return seek_by_comparing(map, key);
    return seek(map, home_of_pointer(map, key), [=](const void *stored) { return stored == key; });
}

// Entries are spread over the whole block from the start: each of its pages costs a fault, so few are better.
static uint8_t *allocate_buckets(size_t size) {
    constexpr size_t HUGE_PAGE = 2u << 20;
    auto *block = static_cast<uint8_t *>(malloc(size));
    if (block && size >= 4 * HUGE_PAGE) {
        const size_t before = -reinterpret_cast<uintptr_t>(block) % HUGE_PAGE;
        (void) madvise(block + before, (size - before) / HUGE_PAGE * HUGE_PAGE, MADV_HUGEPAGE);
    }
    return block;
}

int table_reserve(HashmapHead *map, uint32_t n_more) {
    const bool direct = is_direct(map);
    const size_t bucket_size = map->entry_size + 1;
    uint32_t n_entries, n_wanted;
    if (!add_fits(map->n_entries, n_more, &n_entries))
        return -ENOMEM;
    if (n_entries <= map->capacity)
        return 0;
    if (!add_fits(n_entries, n_entries / 4, &n_wanted) || n_wanted > UINT32_MAX / bucket_size)
        return -ENOMEM;

    const size_t size = std::bit_ceil(n_wanted * bucket_size < 78 ? 78 : n_wanted * bucket_size);
    uint8_t *buckets = allocate_buckets(size);
    if (!buckets)
        return -ENOMEM;
    HashmapHead old = *map;
    if (direct)
        old.buckets = old.direct;
    map->buckets = buckets;
    map->n_buckets = size / bucket_size;
    // There are n + n / 4 buckets for n entries.
    map->capacity = map->n_buckets / 5 * 4 + (map->n_buckets % 5 < 3 ? map->n_buckets % 5 : 3);
    map->lowest = 0;
    map->indirect.reciprocal = UINT64_MAX / map->n_buckets;
    if (!direct || !current_key)
        renew_current_key();
    memcpy(map->indirect.hash_key, current_key, HASH_KEY_SIZE);

    memset(marks_of(map), MARK_FREE, map->n_buckets);
    with_buckets(map, [&old](auto buckets) { buckets.take_over(decltype(buckets)(&old)); });
    if (!direct)
        free(old.buckets);
    return 1;
}

int table_add(HashmapHead *map, Spot spot, const void *key, void *value) {
    if (map->n_entries >= map->capacity) {
        // Small tables are many and huge ones dear in memory: they double. Those between grow fourfold if
        // they can, since moving the entries takes most of the time.
        const bool doubles = map->n_entries < 16 || map->n_entries > 1u << 20;
        if (doubles || table_reserve(map, 2 * map->n_entries) < 0)
            TRY(table_reserve(map, 1));
        spot = table_seek(map, key);
    }
    with_buckets(map, [=](auto buckets) { buckets.insert(spot, key, value); });
    map->n_entries++;
    map->changed = true;
    return 1;
}

void table_remove(HashmapHead *map, uint32_t bucket) {
    with_buckets(map, [=](auto buckets) { buckets.remove(bucket); });
    map->n_entries--;
    map->changed = true;
}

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
            return marks_of(map)[bucket] != MARK_FREE && table_entry(map, bucket)->key == at->next_key;
        };
        if (!is_here()) {
            bucket = previous_bucket(map, bucket);
            check(is_here());
        }
    }
    if (bucket == NO_BUCKET) {
        *at = {NO_BUCKET, nullptr};
        return NO_BUCKET;
    }

    const uint32_t next =
        ordered ? static_cast<OrderedEntry *>(table_entry(map, bucket))->next : occupied_after(map, bucket);
    *at = {next, next == NO_BUCKET ? nullptr : table_entry(map, next)->key};
    return bucket;
}

// Goes on behind the entry that the loop is at or, when that was removed, with what has moved to its place.
bool _hashmap_next_buckets(const HashmapHead *map, HashLoop *loop) {
    constexpr uint64_t only_first = 1;
    if (map->type == HashmapType::Ordered) {
        loop->first = table_next(map, &loop->ordered);
        loop->used = only_first;
        loop->n_entries = map->n_entries;
        return loop->first != NO_BUCKET;
    }
    if (map->n_entries == 0)
        return false;

    uint32_t bucket = loop->bucket + (map->n_entries >= loop->n_entries);
    if (loop->bucket == ITERATOR_START.idx)
        bucket = first_occupied(const_cast<HashmapHead *>(map));
    loop->n_entries = map->n_entries;
    if (!loop->at_wrapped) {
        for (; bucket < map->n_buckets; bucket += 64)
            if (const uint64_t used = used_buckets(map, bucket)) {
                loop->first = bucket;
                loop->used = used;
                return true;
            }
        loop->at_wrapped = true;
        bucket = 0;
    }
    loop->first = bucket;
    loop->used = only_first;
    return bucket < map->n_buckets && is_wrapped(map, bucket);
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
    else
        for (MapPool *pool : {&plain_map_pool, &ordered_map_pool}) {
            take_back_returned(pool);
            mempool_trim(pool);
        }
}

// A memory checker would report what the pools keep.
[[gnu::destructor]] static void trim_pools_at_exit() {
    if (RUNNING_ON_VALGRIND)
        hashmap_trim_pools();
}
