/*
 * Tests hash maps, sets and their ordered kinds, largely by comparing them with something simpler.
 * Twins takes random steps on a container and on a plain vector, expects the same outcome from
 * both and regularly compares all entries; it runs for three kinds of container, with spread and
 * with colliding hashes. The later tests look at one promise at a time: growth, speed of emptying,
 * null containers, removal inside loops, ownership of strings, failing allocations, order and
 * caches.
 */
#include "basic/collections/hash-containers.h"

#include "basic/text/string-vector.h"
#include "basic/text/word-split.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/failing-allocations.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <random>
#include <set>

namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Equal numbers are equal keys; the copy tells which of them a container holds.
struct Key {
    int number, copy;
};
// The numbers run from 0 to 399, so the difference cannot overflow.
int compare_numbers(const Key *a, const Key *b) { return a->number - b->number; }
void hash_number(const Key *key, SiphashState *state) { siphash24_compress_value(key->number, state); }
void hash_nothing(const Key *, SiphashState *) {} // every key has the same home

const hash_ops by_number = typed_hash_ops<hash_number, compare_numbers>;
const hash_ops colliding = typed_hash_ops<hash_nothing, compare_numbers>;

// Few enough keys that random picks often meet one that is already there. With three values, a
// random one equals the stored one about every third time.
constexpr int N_KEYS = 400;
constexpr int N_VALUES = 3;

// A container beside a plain list that does the same. After each step both hold the same entries, in an
// ordered container in the same order.
class Twins {
public:
    Twins(HashmapType type, const hash_ops *ops, unsigned seed) : type_(type), ops_(ops), random_(seed) {
        // Each number exists at two addresses, so a comparison of pointers shows whether a
        // container kept its first key or took the new one.
        for (int copy = 0; copy < 2; copy++)
            for (int number = 0; number < N_KEYS; number++)
                keys_[copy][number] = {number, copy};
        map_ = create();
        other_ = create();
    }
    ~Twins() {
        hashmap_free(map_);
        hashmap_free(other_);
    }

    void run(int n_steps) {
        for (int i = 0; i < n_steps; i++) {
            step();
            ASSERT_EQ(hashmap_size(map_), list_.size());
            if (i % 16 == 0 || i > n_steps - 100) {
                ASSERT_NO_FATAL_FAILURE(compare());
            }
        }
    }

private:
    struct Entry {
        const Key *key;
        void *value;
        // Equality compares addresses and so tells the two copies of a number apart. The order
        // goes by number alone, which is enough for sorting, as a container holds each number
        // once.
        bool operator==(const Entry &) const = default;
        bool operator<(const Entry &other) const { return key->number < other.key->number; }
    };

    HashmapHead *create() {
        switch (type_) {
        case HashmapType::Plain:
            return hashmap_new(ops_);
        case HashmapType::Ordered:
            return ordered_hashmap_new(ops_);
        default:
            return set_new(ops_);
        }
    }
    bool is_set() const { return type_ == HashmapType::Set; }
    // end must be at least 1, so an empty list has to be dealt with before a random entry is drawn
    // from it.
    int below(int end) { return std::uniform_int_distribution<int>(0, end - 1)(random_); }
    Key *any_key() { return &keys_[below(2)][below(N_KEYS)]; }
    // The values are 1 to 3 and not 0, so that null can only mean a missing key. In a set the
    // member is its own value.
    void *any_value(Key *key) { return is_set() ? key : number_pointer(below(N_VALUES) + 1); }

    std::vector<Entry>::iterator find(const Key *key) {
        return std::find_if(list_.begin(), list_.end(),
                            [=](const Entry &e) { return e.key->number == key->number; });
    }

    void step() {
        Key *key = any_key(), *new_key = any_key();
        void *value = any_value(key), *new_value = is_set() ? new_key : value;
        const auto at = find(key);
        const bool there = at != list_.end();
        auto *map = static_cast<Hashmap *>(map_);
        auto *set = static_cast<Set *>(map_);
        // Phases in which the container mostly grows or mostly shrinks.
        const int kind = below(100), n_puts = n_steps_++ / 1000 % 2 ? 25 : 55;

        if (kind < n_puts) {
            // A new key gives 1. For a key that is there, a map gives 0 with the same value and
            // -EEXIST with another, and a set gives 0 whichever copy it holds. In these cases the
            // first entry stays as it was.
            const int expected = !there ? 1 : at->value == value || is_set() ? 0 : -EEXIST;
            ASSERT_EQ(is_set() ? set_put(set, key) : hashmap_put(map, key, value), expected);
            if (!there)
                list_.push_back({key, value});
        } else if (kind < n_puts + 25) {
            void *stored_key;
            // The key handed out is the stored one, which may be the other copy than the one asked
            // for.
            ASSERT_EQ(hashmap_remove2(map_, key, &stored_key), there ? at->value : nullptr);
            ASSERT_EQ(stored_key, there ? at->key : nullptr);
            if (there)
                list_.erase(at);
        } else if (kind < n_puts + 30) {
            // In a set the value is the key's address, so nothing is removed when the other copy
            // is stored.
            const bool same = there && at->value == value;
            ASSERT_EQ(hashmap_remove_value(map_, key, value), same ? value : nullptr);
            if (same)
                list_.erase(at);
        } else if (kind < n_puts + 35) {
            // Two keys with the same number count as taken, too, as the old entry is still in
            // place. A missing old key is reported first, whether or not the new one is taken.
            const bool taken = find(new_key) != list_.end();
            ASSERT_EQ(is_set() ? set_remove_and_put(set, key, new_key)
                               : hashmap_remove_and_put(map, key, new_key, new_value),
                      !there  ? -ENOENT
                      : taken ? -EEXIST
                              : 0);
            if (there && !taken) {
                list_.erase(at);
                list_.push_back({new_key, new_value});
            }
        } else if (kind < n_puts + 37)
            take_every_other();
        else if (kind < n_puts + 39)
            move_there_and_back();
        else if (!is_set())
            change_values(map, key, new_key, value);
    }

    void change_values(Hashmap *map, Key *key, Key *new_key, void *value) {
        const auto at = find(key);
        const bool there = at != list_.end();
        switch (below(3)) {
        case 0:
            ASSERT_EQ(hashmap_update(map, key, value), there ? 0 : -ENOENT);
            if (there)
                at->value = value;
            return;
        case 1:
            // Replacing also takes over the address of the given key but keeps the entry's place,
            // while the update above keeps the stored key. A result of 1 means that the entry was
            // added.
            ASSERT_EQ(hashmap_replace(map, key, value), there ? 0 : 1);
            if (there)
                *at = {key, value};
            else
                list_.push_back({key, value});
            return;
        default:
            ASSERT_EQ(hashmap_remove_and_replace(map, key, new_key, value), there ? 0 : -ENOENT);
            if (there) {
                // The old entry goes first, then any other with the new number. If both keys have
                // the same number, the second search finds nothing more to remove. It has to be a
                // fresh search, as the erase may have moved the entries.
                list_.erase(at);
                if (const auto other = find(new_key); other != list_.end())
                    list_.erase(other);
                list_.push_back({new_key, value});
            }
        }
    }

    // Removing the entry that a loop is at skips nothing and repeats nothing.
    void take_every_other() {
        // The count shows an entry that was left out, and the failing insert below shows one that
        // came twice.
        const size_t n_before = list_.size();
        std::set<const Key *> seen;
        for (const auto &[key, value] : entries<const Key, void>(map_)) {
            ASSERT_TRUE(seen.insert(key).second);
            if (key->number % 2) {
                const auto at = find(key);
                ASSERT_NE(at, list_.end());
                ASSERT_EQ(hashmap_remove(map_, key), at->value);
                list_.erase(at);
            }
        }
        ASSERT_EQ(seen.size(), n_before);
    }

    void move_there_and_back() {
        // other_ is empty between steps, so the move cannot meet a key that is already there.
        // After the swap map_ names the container with the entries again.
        ASSERT_EQ(hashmap_move(other_, map_), 0);
        ASSERT_TRUE(hashmap_isempty(map_));
        std::swap(map_, other_);
        if (list_.empty())
            return;
        const Key *key = list_[below(list_.size())].key;
        const auto at = find(key);
        ASSERT_EQ(hashmap_move_one(other_, map_, key), 0);
        // The key has left map_ by now, but the target is looked at first, and there it exists.
        ASSERT_EQ(hashmap_move_one(other_, map_, key), -EEXIST);
        ASSERT_EQ(hashmap_move_one(map_, other_, key), 0);
        ASSERT_EQ(hashmap_move_one(map_, other_, key), -EEXIST);
        // An entry that leaves and comes back is last in an ordered container. The rotation does
        // the same to the list and keeps the others in order.
        std::rotate(at, at + 1, list_.end());
    }

    void compare() {
        std::vector<Entry> found;
        for (const auto &[key, value] : entries<const Key, void>(map_))
            found.push_back({key, value});
        std::vector<Entry> expected = list_;
        if (type_ != HashmapType::Ordered) {
            std::sort(found.begin(), found.end());
            std::sort(expected.begin(), expected.end());
        }
        ASSERT_EQ(found, expected);
        // Looks up all the numbers by their first copy, present or not, whichever copy is stored.
        for (const Key &key : keys_[0]) {
            const auto at = find(&key);
            ASSERT_EQ(hashmap_get(map_, &key), at == list_.end() ? nullptr : at->value);
        }
    }

    HashmapType type_;
    const hash_ops *ops_;
    std::mt19937 random_;
    Key keys_[2][N_KEYS];
    HashmapHead *map_, *other_;
    std::vector<Entry> list_;
    int n_steps_ = 0;
};

TEST(HashContainers, DoWhatAPlainListDoes) {
    for (const HashmapType type : {HashmapType::Plain, HashmapType::Ordered, HashmapType::Set})
        for (const hash_ops *ops : {&by_number, &colliding})
            for (unsigned seed = 0; seed < 3; seed++) {
                SCOPED_TRACE(testing::Message() << "type " << static_cast<int>(type) << ", seed " << seed
                                                << (ops == &colliding ? ", all keys collide" : ""));
                // The colliding case takes fewer steps, but 1500 still reach the shrinking phase
                // that starts at step 1000.
                Twins(type, ops, seed).run(ops == &colliding ? 1500 : 12000);
                // A fatal assertion leaves only the function it is in, so the loops have to be
                // stopped here.
                if (HasFatalFailure())
                    return;
            }
}

template <typename Map> std::vector<std::string> texts(const Map &map) {
    std::vector<std::string> all;
    for (const char *text : values<const char>(map))
        all.push_back(text);
    return all;
}

TEST(HashContainers, StorageGrowsInSteps) {
    const auto buckets_after = [](HashmapHead *map, auto put, std::initializer_list<unsigned> counts) {
        std::vector<unsigned> buckets;
        uintptr_t next = 1;
        for (const unsigned count : counts) {
            while (hashmap_size(map) < count)
                EXPECT_EQ(put(number_pointer(next++)), 1);
            buckets.push_back(_hashmap_buckets(map));
        }
        return buckets;
    };
    OwnedHashmap plain(hashmap_new(nullptr));
    // The first storage is filled completely: 2 buckets hold 2 entries. After that n entries want
    // n + n / 4 buckets, rounded down, so 6 fit into 7, while 7 want 8 and get 15.
    EXPECT_THAT(
        buckets_after(plain.get(), [&](void *p) { return hashmap_put(plain.get(), p, p); }, {0, 2, 3, 6, 7}),
        ElementsAre(2, 2, 7, 7, 15));
    OwnedOrderedHashmap ordered(ordered_hashmap_new(nullptr));
    EXPECT_THAT(
        buckets_after(ordered.get(), [&](void *p) { return hashmap_put(ordered.get(), p, p); }, {1, 2, 4, 5}),
        ElementsAre(1, 5, 5, 10));
    OwnedSet set(set_new(nullptr));
    EXPECT_THAT(buckets_after(set.get(), [&](void *p) { return set_put(set.get(), p); }, {4, 5, 11, 12}),
                ElementsAre(4, 14, 14, 28));

    hashmap_clear(set.get());
    EXPECT_EQ(_hashmap_buckets(set.get()), 4u);
    // With the share of free buckets added, this number no longer fits into 32 bits. It has to
    // fail instead of wrapping to a small size.
    EXPECT_EQ(_hashmap_reserve(set.get(), UINT32_MAX), -ENOMEM);
    EXPECT_EQ(_hashmap_reserve(set.get(), 1000), 0);
    EXPECT_GE(_hashmap_buckets(set.get()), 1250u);
}

TEST(HashContainers, HoldMoreThanAMillion) {
    constexpr uintptr_t n = 1600000;
    const OwnedSet set(set_new(nullptr));
    for (uintptr_t i = 1; i <= n; i++)
        ASSERT_EQ(set_put(set.get(), number_pointer(i)), 1);
    for (uintptr_t i = 1; i <= n; i++)
        ASSERT_TRUE(set_contains(set.get(), number_pointer(i))) << i;
    EXPECT_FALSE(set_contains(set.get(), number_pointer(n + 1)));
    // 1600000 entries want 2000000 buckets, and growing in steps may take up to 8000000.
    EXPECT_GE(_hashmap_buckets(set.get()), n + n / 4);
    EXPECT_LE(_hashmap_buckets(set.get()), 5 * n);
}

// Entries that wrapped round from the last buckets to the first ones must not stand in the way.
TEST(HashContainers, AreEmptiedAsFastAsFilled) {
    constexpr size_t n = 200000;
    clock_t filling = 0, emptying = 0;
    for (int round = 0; round < 8; round++) {
        Hashmap *map = nullptr;
        const clock_t start = clock();
        for (size_t i = 1; i <= n; i++)
            ASSERT_EQ(hashmap_ensure_put(&map, nullptr, reinterpret_cast<void *>(i), &map), 1);
        const clock_t full = clock();
        // The stored values are the address of map, so null can only mean that the container is
        // empty.
        while (hashmap_steal_first(map))
            ;
        filling += full - start;
        emptying += clock() - full;
        hashmap_free(map);
    }
    // The limit is relative to the time of filling, so the speed of the machine hardly matters. A
    // cost that grew with the square of the size would break it.
    EXPECT_LT(emptying, 5 * filling);
}

TEST(HashContainers, NothingIsAnEmptyContainer) {
    Hashmap *map = nullptr;
    EXPECT_EQ(hashmap_get(map, "a"), nullptr);
    EXPECT_EQ(hashmap_remove(map, "a"), nullptr);
    EXPECT_EQ(hashmap_remove_and_put(map, "a", "b", nullptr), -ENOENT);
    EXPECT_EQ(hashmap_steal_first(map), nullptr);
    EXPECT_EQ(_hashmap_buckets(map), 0u);
    EXPECT_EQ(hashmap_free(map), nullptr);
    for ([[maybe_unused]] void *value : values<void>(map))
        ADD_FAILURE();
    // Even without a container there is an array, holding just the null at its end.
    OwnedBlock<char *> vector(_hashmap_get_strv(map));
    ASSERT_TRUE(vector);
    EXPECT_EQ(vector[0], nullptr);
}

TEST(HashContainers, KeysOfZeroMoveWhileALoopRemovesThem) {
    OwnedSet set(set_new(nullptr));
    for (uintptr_t number = 0; number < 200; number++)
        ASSERT_EQ(set_put(set.get(), number_pointer(number)), 1);
    unsigned n_seen = 0;
    // The number 0 is a null pointer and still a member, so the loop must not take a null value
    // for its end.
    for (void *number : values<void>(set)) {
        set_remove(set.get(), number);
        n_seen++;
    }
    EXPECT_EQ(n_seen, 200u);
    EXPECT_TRUE(set_isempty(set.get()));
}

// What frees an entry looks into the container, and takes another entry with it.
Set *members_left;
void free_with_twin(int *number) {
    EXPECT_FALSE(set_contains(members_left, number));
    // Neighbours form pairs: 4 takes 5 along, and 5 takes 4. The number has to be read before it
    // becomes -1. The twin has left the set, so it is not passed to this function again.
    if (int *twin = set_remove<int>(members_left, number + (*number % 2 ? -1 : 1)))
        *twin = -1;
    *number = -1;
}

TEST(HashContainers, EntriesLeaveBeforeTheyAreFreed) {
    static constexpr hash_ops with_free = {trivial_hash_func, trivial_compare_func,
                                           untyped_free<free_with_twin>, nullptr};
    int numbers[100];
    members_left = set_new(&with_free);
    for (int i = 0; i < 100; i++) {
        numbers[i] = i;
        ASSERT_EQ(set_put(members_left, &numbers[i]), 1);
    }
    set_free(members_left);
    // Each call marks its own number and the twin's, so 50 calls are enough for all 100.
    EXPECT_EQ(std::count(std::begin(numbers), std::end(numbers), -1), 100);
}

TEST(HashContainers, GivenFunctionsFreeWhatTheRecordLeavesOut) {
    OrderedSet *ordered = nullptr;
    ASSERT_EQ(set_ensure_put(&ordered, &string_hash_ops, strdup("a")), 1);
    ordered_set_free_freep(&ordered);
    EXPECT_EQ(ordered, nullptr);

    Set *set = nullptr;
    ASSERT_EQ(set_ensure_put(&set, &string_hash_ops, strdup("a")), 1);
    set_free_freep(&set);

    Hashmap *map = nullptr;
    // The record already frees the key, so only the value is left to hashmap_free_freep.
    ASSERT_EQ(hashmap_ensure_put(&map, &string_hash_ops_free, strdup("key"), strdup("value")), 1);
    hashmap_free_freep(&map);
    EXPECT_EQ(map, nullptr);
}

TEST(HashContainers, ConsumedMembersAreFreedWhenTheyAreNotAdded) {
    OwnedSet set(set_new(&string_hash_ops_free));
    EXPECT_EQ(set_consume(set.get(), strdup("a")), 1);
    // The set takes the string over in any case. When an equal one is there the new one is freed,
    // and the caller has nothing to clean up.
    EXPECT_EQ(set_consume(set.get(), strdup("a")), 0);
    EXPECT_EQ(set_ensure_consume(InOut(set), &string_hash_ops_free, strdup("a")), 0);
    EXPECT_EQ(set_ensure_consume(InOut(set), nullptr, strdup("a")), 0);
    OwnedOrderedSet ordered;
    EXPECT_EQ(set_ensure_allocated(InOut(ordered), &string_hash_ops_free), 0); // also when it is new
    EXPECT_EQ(ordered_set_consume(ordered.get(), strdup("a")), 1);
    EXPECT_EQ(ordered_set_consume(ordered.get(), strdup("a")), -EEXIST); // another address is another value
}

TEST(HashContainers, CopiesOfTexts) {
    OwnedHashmap map;
    EXPECT_EQ(hashmap_put_strdup(InOut(map), "a", "1"), 1);
    EXPECT_EQ(hashmap_put_strdup(InOut(map), "a", "1"), 0);
    // A missing value is compared like any other: it differs from "1" here and equals itself two
    // lines below.
    EXPECT_EQ(hashmap_put_strdup(InOut(map), "a", nullptr), -EEXIST);
    EXPECT_EQ(hashmap_put_strdup(InOut(map), "b", nullptr), 1);
    EXPECT_EQ(hashmap_put_strdup(InOut(map), "b", nullptr), 0);
    EXPECT_STREQ(hashmap_get<char>(map.get(), "a"), "1");

    OwnedSet set;
    EXPECT_EQ(set_put_strdup(InOut(set), "abcdef"), 1);
    EXPECT_EQ(set_put_strdup(InOut(set), "abcdef"), 0);
    EXPECT_EQ(set_put_strndup(InOut(set), "abcdef", 3), 1);
    const char *const more[] = {"abc", "x", "y", "x", nullptr};
    EXPECT_EQ(set_put_strdupv(InOut(set), more), 2);
    EXPECT_EQ(set_put_strdupv(InOut(set), nullptr), 0);
    EXPECT_THAT(texts(set), UnorderedElementsAre("abcdef", "abc", "x", "y"));

    OwnedOrderedSet ordered;
    EXPECT_EQ(set_put_strdupv(InOut(ordered), more), 3);
    EXPECT_EQ(set_put_strdup(InOut(ordered), "y"), 0);
    EXPECT_THAT(texts(ordered), ElementsAre("abc", "x", "y"));
    EXPECT_EQ(ordered_set_put_string_set(InOut(ordered), set.get()), 1);
}

TEST(HashContainers, MemoryMayRunOut) {
    const char *const more[] = {"a", "b", "c", "d", "e", "f", nullptr};
    // Each round lets an allocation fail, until one gets through without. failed() tells whether
    // that has happened yet, so a step that succeeds must find it false, and a round ends at its
    // first failure.
    for (FailingAllocation nth; nth.again();) {
        OwnedSet set;
        OwnedHashmap map;
        OwnedOrderedSet ordered;
        const int r = set_put_strdupv(InOut(set), more);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 6);
        if (r < 0)
            continue;
        int failure = 0;
        for (const char *text : more)
            if (text && failure == 0)
                failure = std::min(0, hashmap_put_strdup(InOut(map), text, text));
        EXPECT_EQ(failure, nth.failed() ? -ENOMEM : 0);
        if (failure < 0)
            continue;
        failure = ordered_set_put_string_set(InOut(ordered), set.get());
        EXPECT_EQ(failure, nth.failed() ? -ENOMEM : 6);
    }
}

TEST(HashContainers, AFailedStepChangesNothing) {
    int numbers[16]; // larger containers try twice to grow
    for (FailingAllocation nth; nth.again();) {
        OwnedOrderedHashmap map, source, copy;
        if (hashmap_ensure_put(InOut(source), nullptr, &numbers[0], &numbers[0]) < 0)
            continue;
        int r = 0;
        for (int &number : numbers)
            if (r >= 0)
                r = hashmap_ensure_put(InOut(map), nullptr, &number, &number);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 1);
        // Whether or not a put failed, what was added before it is still there and in order.
        unsigned i = 0;
        for (void *value : values<void>(map))
            EXPECT_EQ(value, &numbers[i++]);
        EXPECT_EQ(i, hashmap_size(map.get()));
        if (r < 0)
            continue;

        // source holds this key already, and a move leaves such entries behind. Without it the 15
        // others can all join the one in source, which makes 16, and map ends up empty.
        hashmap_remove(map.get(), &numbers[0]);
        r = hashmap_move(source.get(), map.get());
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        EXPECT_EQ(hashmap_size(source.get()), r < 0 ? 1u : 16u);
        EXPECT_EQ(hashmap_size(map.get()), r < 0 ? 15u : 0u);
        if (r < 0)
            continue;
        copy = OwnedOrderedHashmap(hashmap_copy(source.get()));
        EXPECT_EQ(!copy, nth.failed());
    }
}

TEST(HashContainers, MergingKeepsWhatIsThere) {
    OwnedHashmap a(hashmap_new(&string_hash_ops)), b(hashmap_new(&string_hash_ops));
    char old_value[] = "old", new_value[] = "new";
    hashmap_put(a.get(), "a", old_value);
    hashmap_put(b.get(), "a", new_value);
    hashmap_put(b.get(), "b", new_value);
    EXPECT_EQ(_hashmap_merge(a.get(), b.get()), 0);
    EXPECT_THAT(texts(a), UnorderedElementsAre("old", "new"));
    EXPECT_EQ(hashmap_size(b.get()), 2u);
    EXPECT_EQ(_hashmap_move_one(a.get(), nullptr, "c"), -ENOENT);
    EXPECT_EQ(_hashmap_move(a.get(), nullptr), 0);
    // Both keys are in the target already, so both entries stay where they are.
    hashmap_move(a.get(), b.get());
    EXPECT_EQ(hashmap_size(b.get()), 2u);
}

TEST(HashContainers, OrderedEntriesFollowEachOther) {
    OwnedOrderedSet set;
    const char *const letters[] = {"c", "a", "b", nullptr};
    set_put_strdupv(InOut(set), letters);
    EXPECT_STREQ(static_cast<char *>(ordered_hashmap_next(set.get(), "a")), "b");
    EXPECT_EQ(ordered_hashmap_next(set.get(), "b"), nullptr);
    EXPECT_EQ(ordered_hashmap_next(set.get(), "x"), nullptr);

    OwnedString first(set_steal_first<char>(set.get()));
    EXPECT_STREQ(first.get(), "c");
    // Ownership of the string goes back to the set, where it is now the last member.
    set_put(set.get(), first.release());
    EXPECT_THAT(texts(set), ElementsAre("a", "b", "c"));
}

TEST(HashContainers, SortedByKey) {
    OwnedHashmap map;
    // The whole text is the key and its tail is the value: "c3" is stored with "3". In the order
    // of the keys the values join to 1234.
    for (const char *pair : {"c3", "a1", "b2", "d4"})
        hashmap_ensure_put(InOut(map), &string_hash_ops, pair, const_cast<char *>(pair + 1));
    OwnedBlock<void *> sorted;
    size_t count;
    ASSERT_EQ(_hashmap_dump_sorted(map.get(), Out(sorted), &count), 0);
    std::string joined;
    for (void **value = sorted.get(); *value; value++)
        joined += static_cast<char *>(*value);
    EXPECT_EQ(joined, "1234");
    EXPECT_EQ(count, 4u);

    ASSERT_EQ(_hashmap_dump_sorted(nullptr, Out(sorted), &count), 0);
    EXPECT_FALSE(sorted);
    EXPECT_EQ(count, 0u);
}

TEST(HashContainers, ACacheFollowsChanges) {
    OwnedOrderedHashmap map(ordered_hashmap_new(&string_hash_ops));
    Owned<IteratedCache, iterated_cache_free> cache(_hashmap_iterated_cache_new(map.get()));
    char one[] = "1", two[] = "2";
    const auto cached = [&] {
        const void **keys, **values;
        unsigned count;
        EXPECT_EQ(iterated_cache_get(cache.get(), &keys, &values, &count), 0);
        std::string all;
        for (unsigned i = 0; i < count; i++)
            all.append(static_cast<const char *>(keys[i])).append(static_cast<const char *>(values[i]));
        return all;
    };
    EXPECT_EQ(cached(), "");
    hashmap_put(map.get(), "a", one);
    hashmap_put(map.get(), "b", one);
    EXPECT_EQ(cached(), "a1b1");
    hashmap_update(map.get(), "b", two);
    EXPECT_EQ(cached(), "a1b2");

    // An array that nobody asked for during a change is filled when it is asked for again.
    hashmap_replace(map.get(), "a", two);
    const void **values;
    EXPECT_EQ(iterated_cache_get(cache.get(), nullptr, &values, nullptr), 0);
    EXPECT_EQ(values[0], two);
    hashmap_remove(map.get(), "a");
    // Only the values are asked for after the removal, so the keys are not yet up to date. Asking
    // for both afterwards has to refill them.
    EXPECT_EQ(iterated_cache_get(cache.get(), nullptr, &values, nullptr), 0);
    EXPECT_EQ(cached(), "b2");
    hashmap_clear(map.get());
    EXPECT_EQ(cached(), "");
}

TEST(HashContainers, SetsOfTexts) {
    const auto set_of = [](std::initializer_list<const char *> texts,
                           const hash_ops *ops = &string_hash_ops) {
        OwnedSet set;
        // Without texts the set is not even created, so set_of({}) is null and join answers
        // "none".
        for (const char *text : texts)
            set_ensure_put(InOut(set), ops, text);
        return set;
    };
    const auto join = [&](const OwnedSet &set, const char *separator, bool wrap) {
        OwnedString joined;
        EXPECT_EQ(set_strjoin(set.get(), separator, wrap, Out(joined)), 0);
        return joined ? std::string(joined.get()) : "none";
    };
    EXPECT_EQ(join(set_of({}), ",", true), "none");
    EXPECT_EQ(join(set_of({"a"}), ",", true), ",a,");
    // An empty text adds neither itself nor a separator, but a set of just that gives an empty
    // string and not "none".
    EXPECT_EQ(join(set_of({"a", ""}), ",", false), "a");
    EXPECT_EQ(join(set_of({""}), ",", false), "");
    EXPECT_THAT(join(set_of({"a", "b"}), ", ", false), testing::AnyOf("a, b", "b, a"));
    EXPECT_THAT(join(set_of({"a", "b"}), "/", true), testing::AnyOf("/a/b/", "/b/a/"));
    EXPECT_THAT(join(set_of({"a", "b"}), nullptr, true), testing::AnyOf("ab", "ba"));

    // Two arrays with the same text have different addresses, which equal literals need not have.
    const char a[] = "a", also_a[] = "a", b[] = "b";
    EXPECT_TRUE(set_equal(nullptr, set_of({}).get()));
    EXPECT_FALSE(set_equal(nullptr, set_of({a}).get()));
    EXPECT_TRUE(set_equal(set_of({a, b}).get(), set_of({b, also_a}).get()));
    EXPECT_FALSE(set_equal(set_of({a}).get(), set_of({b}).get()));
    // By text they are alike, by address they are not; whichever comes first.
    EXPECT_FALSE(set_equal(set_of({a}).get(), set_of({also_a}, &trivial_hash_ops).get()));
    EXPECT_FALSE(set_equal(set_of({also_a}, &trivial_hash_ops).get(), set_of({a}).get()));

    // The first set says what may match, the second what must not. Without the first anything may,
    // and the second wins when both match, as a* and *c do for abc.
    EXPECT_TRUE(set_fnmatch(nullptr, set_of({"b*"}).get(), "abc"));
    EXPECT_FALSE(set_fnmatch(nullptr, set_of({"x", "a*"}).get(), "abc"));
    EXPECT_FALSE(set_fnmatch(set_of({"b*"}).get(), nullptr, "abc"));
    EXPECT_FALSE(set_fnmatch(set_of({"a*"}).get(), set_of({"*c"}).get(), "abc"));

    OwnedSet words = set_of({}, nullptr);
    set_ensure_allocated(InOut(words), &string_hash_ops_free);
    // Spaces and colons split this into a, b, a and c. The second a is dropped, and the double
    // space gives no empty member.
    EXPECT_EQ(set_put_strsplit(words.get(), "a b:a  c", " :", {}), 0);
    EXPECT_THAT(texts(words), UnorderedElementsAre("a", "b", "c"));
}

TEST(HashContainers, PrintingAnOrderedSet) {
    OwnedOrderedSet set;
    OwnedString printed;
    size_t size;
    FILE *stream = open_memstream(Out(printed), &size);
    ordered_set_print(stream, "Nothing=", set.get());
    for (const char *text : {"b", "a"})
        set_put_strdup(InOut(set), text);
    ordered_set_print(stream, "Letters=", set.get());
    // The buffer and its size are settled only by a flush or by closing, so this has to come
    // before the comparison.
    fclose(stream);
    // The set that was still empty has printed nothing, not even its label.
    EXPECT_STREQ(printed.get(), "Letters=b a\n");
}

} // namespace
