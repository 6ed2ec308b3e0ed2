// Hash maps with keys that an outsider may choose: all three use the same keyed hash.
#include "basic/collections/hash-containers.h"

#include <absl/container/flat_hash_map.h>
#include <algorithm>
#include <benchmark/benchmark.h>
#include <memory>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

namespace {

// Measures our hash map, std::unordered_map and Abseil's flat_hash_map at six kinds of work, with
// keys compared by address or by text. Ours and Peer give the maps the same methods, so each kind
// of work is one template. KeyStore owns the texts, while the maps hold only pointers to them.
// main registers all combinations: 2 kinds of keys, 2 sizes, 3 maps and 6 kinds of work make 72
// benchmarks.
constexpr uint8_t secret[16] = {7, 1, 8, 2, 8, 1, 8, 2, 8, 4, 5, 9, 0, 4, 5, 2};

struct Pointers {
    static constexpr const char *name = "pointers";
    static constexpr const hash_ops *ops = &trivial_hash_ops;
    struct Hash {
        // Hashes the address itself and not the characters behind it. The same text at another
        // address is therefore a different key.
        size_t operator()(const char *key) const { return siphash24(&key, sizeof key, secret); }
    };
    using Equal = std::equal_to<const char *>;
};

struct Texts {
    static constexpr const char *name = "texts";
    static constexpr const hash_ops *ops = &string_hash_ops;
    struct Hash {
        // The closing zero is hashed, too. Texts that strcmp calls equal have the same bytes up to
        // there, and so the same hash.
        size_t operator()(const char *key) const { return siphash24(key, strlen(key) + 1, secret); }
    };
    struct Equal {
        bool operator()(const char *a, const char *b) const { return strcmp(a, b) == 0; }
    };
};

template <typename Keys> class Ours {
public:
    static constexpr const char *name = "ours";
    void reserve(size_t n) { hashmap_reserve(map_.get(), n); }
    // The key is stored as its own value. It is never null, so contains can take the pointer that
    // hashmap_get returns as its answer.
    void insert(const char *key) { hashmap_put(map_.get(), key, const_cast<char *>(key)); }
    bool contains(const char *key) const { return hashmap_get(map_.get(), key); }
    void remove(const char *key) { hashmap_remove(map_.get(), key); }
    template <typename Action> void each(Action action) const {
        for (const char *value : values<const char>(map_))
            action(value);
    }

private:
    OwnedHashmap map_{hashmap_new(Keys::ops)};
};

template <typename Map> class Peer {
public:
    void reserve(size_t n) { map_.reserve(n); }
    void insert(const char *key) { map_.emplace(key, key); }
    bool contains(const char *key) const { return map_.find(key) != map_.end(); }
    void remove(const char *key) { map_.erase(key); }
    template <typename Action> void each(Action action) const {
        for (const auto &[key, value] : map_)
            action(value);
    }

private:
    Map map_;
};
template <typename Keys>
struct Std : Peer<std::unordered_map<const char *, const char *, typename Keys::Hash, typename Keys::Equal>> {
    static constexpr const char *name = "std";
};
template <typename Keys>
struct Abseil
    : Peer<absl::flat_hash_map<const char *, const char *, typename Keys::Hash, typename Keys::Equal>> {
    static constexpr const char *name = "abseil";
};

// Names as units have them, in random order. The second half is never put into a map.
class KeyStore {
public:
    explicit KeyStore(size_t n) {
        for (size_t i = 0; i < 2 * n; i++)
            texts_.push_back("some-service-" + std::to_string(i) + ".service");
        // Pointers are taken only after the last text was added, because a growing vector moves
        // its strings.
        for (const std::string &text : texts_)
            keys_.push_back(text.c_str());
        std::shuffle(keys_.begin(), keys_.end(), std::mt19937(1));
        present = {keys_.begin(), keys_.begin() + n};
        absent = {keys_.begin() + n, keys_.end()};
        // The same keys in another order, so that find and remove don't simply follow the order of
        // insertion. The fixed seeds make each run repeat the same orders.
        wanted = present;
        std::shuffle(wanted.begin(), wanted.end(), std::mt19937(2));
    }

    std::vector<const char *> present, wanted, absent;

private:
    std::vector<std::string> texts_;
    std::vector<const char *> keys_;
};

const KeyStore &keys(size_t n) {
    // Both stores are built at the first call, for either size, and stay until the process ends.
    // The lambdas in add call keys before the timed loop starts, so this work isn't measured. Any
    // n but 1000 gets the large store.
    static const KeyStore few(1000), many(1000000);
    return n == 1000 ? few : many;
}

template <typename Map> std::unique_ptr<Map> filled(const KeyStore &keys) {
    auto map = std::make_unique<Map>();
    for (const char *key : keys.present)
        map->insert(key);
    return map;
}

// Into a map that has room for all of them.
template <typename Map> void insert(benchmark::State &state, const KeyStore &keys) {
    for (auto _ : state) {
        state.PauseTiming();
        auto map = std::make_unique<Map>();
        map->reserve(keys.present.size());
        state.ResumeTiming();
        // Only these insertions are timed: making the map, reserving its room and destroying it
        // all happen while the clock stands.
        for (const char *key : keys.present)
            map->insert(key);
        state.PauseTiming();
        map.reset();
        state.ResumeTiming();
    }
}

// Into an empty map, which grows again and again.
template <typename Map> void grow(benchmark::State &state, const KeyStore &keys) {
    for (auto _ : state) {
        // Making the empty map counts here, destroying it doesn't.
        auto map = filled<Map>(keys);
        state.PauseTiming();
        map.reset();
        state.ResumeTiming();
    }
}

template <typename Map> void find(benchmark::State &state, const KeyStore &keys) {
    const auto map = filled<Map>(keys);
    for (auto _ : state)
        for (const char *key : keys.wanted)
            benchmark::DoNotOptimize(map->contains(key));
}

template <typename Map> void miss(benchmark::State &state, const KeyStore &keys) {
    const auto map = filled<Map>(keys);
    for (auto _ : state)
        for (const char *key : keys.absent)
            benchmark::DoNotOptimize(map->contains(key));
}

template <typename Map> void iterate(benchmark::State &state, const KeyStore &keys) {
    const auto map = filled<Map>(keys);
    for (auto _ : state)
        map->each([](const char *value) { benchmark::DoNotOptimize(value); });
}

template <typename Map> void remove(benchmark::State &state, const KeyStore &keys) {
    for (auto _ : state) {
        state.PauseTiming();
        // Each round empties the map, so the next one needs a full map again, filled while the
        // clock stands.
        auto map = filled<Map>(keys);
        state.ResumeTiming();
        for (const char *key : keys.wanted)
            map->remove(key);
        state.PauseTiming();
        map.reset();
        state.ResumeTiming();
    }
}

template <typename Keys, template <typename> typename Map> void add(size_t n) {
    const std::pair<const char *, void (*)(benchmark::State &, const KeyStore &)> works[] = {
        {"insert", insert<Map<Keys>>}, {"grow", grow<Map<Keys>>},       {"find", find<Map<Keys>>},
        {"miss", miss<Map<Keys>>},     {"iterate", iterate<Map<Keys>>}, {"remove", remove<Map<Keys>>},
    };
    for (const auto &[work, run] : works) {
        const std::string name =
            std::string(work) + "/" + Keys::name + "/" + std::to_string(n) + "/" + Map<Keys>::name;
        // The table works is gone when the benchmark runs, so run is copied into the lambda. Names
        // come out like insert/pointers/1000/ours.
        benchmark::RegisterBenchmark(name.c_str(), [n, run = run](benchmark::State &state) {
            run(state, keys(n));
            state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * n));
        });
    }
}

template <typename Keys> void add_all() {
    for (const size_t n : {1000, 1000000}) {
        add<Keys, Ours>(n);
        add<Keys, Std>(n);
        add<Keys, Abseil>(n);
    }
}

} // namespace

int main(int argc, char **argv) {
    add_all<Pointers>();
    add_all<Texts>();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
