/*
 * Checks a pool that hands out tiles of one size from larger blocks, first directly and then
 * through the sets that live in it. Trimming may release a block only when none of its tiles is in
 * use. The thread tests show that sets made in another thread bypass the pool, while pooled sets
 * may be freed from any thread.
 */
#include "basic/collections/tile-pool.h"

#include "basic/collections/hash-containers.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <set>
#include <stdlib.h>
#include <thread>
#include <vector>

namespace {

TEST(TilePool, BlocksGoWhenAllTheirTilesAreFree) {
    TilePool pool = {nullptr, nullptr, 104, 8};
    std::vector<void *> tiles(200);
    std::generate(tiles.begin(), tiles.end(), [&] { return mempool_alloc0_tile(&pool); });
    // A tile handed out twice would make the set smaller than the vector.
    EXPECT_EQ(std::set<void *>(tiles.begin(), tiles.end()).size(), tiles.size());
    for (void *tile : tiles)
        memset(tile, 0xaa, pool.tile_size);

    const auto *newest = pool.newest;
    mempool_free_tile(&pool, tiles.back());
    mempool_trim(&pool);
    EXPECT_EQ(pool.newest, newest); // others of its tiles are in use
    // The tile freed last is handed out first. Taking it back also leaves all 200 tiles in use for
    // the loop below.
    EXPECT_EQ(mempool_alloc_tile(&pool), tiles.back());

    for (void *tile : tiles)
        mempool_free_tile(&pool, tile);
    mempool_trim(&pool);
    EXPECT_EQ(pool.newest, nullptr);
    // The list of free tiles runs through the blocks themselves, so it must not outlast them.
    EXPECT_EQ(pool.free_tiles, nullptr);
}

TEST(TilePool, ContainersOfOtherThreadsComeFromTheHeap) {
    setenv("CORVANE_MEMPOOL", "1", true);
    OwnedSet set(set_new(nullptr));
    EXPECT_TRUE(set->from_pool);
    std::thread([] {
        OwnedSet set(set_new(nullptr));
        EXPECT_FALSE(set->from_pool);
        hashmap_trim_pools();
    }).join();
    // The set still occupies a tile, so neither trim may take its block; the put and lookup that
    // follow use it again.
    hashmap_trim_pools();
    set_put(set.get(), "a");
    EXPECT_TRUE(set_contains(set.get(), set_first(set.get())));
}

TEST(TilePool, ContainersMayEndInOtherThreads) {
    setenv("CORVANE_MEMPOOL", "1", true);
    std::vector<OwnedSet> sets(1000);
    const auto fill = [&sets] {
        std::set<Set *> made;
        for (auto &set : sets) {
            set.reset(set_new(nullptr));
            made.insert(set.get());
        }
        return made;
    };
    // Addresses are compared as sorted sets, because the order in which tiles come back depends on
    // how the threads run.
    const std::set<Set *> before = fill();
    std::vector<std::thread> threads;
    // Each thread resets every fourth set from its own start, so no two touch the same element and
    // the pool is all they share.
    for (size_t first = 0; first < 4; first++)
        threads.emplace_back([&sets, first] {
            for (size_t i = first; i < sets.size(); i += 4)
                sets[i].reset();
        });
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(fill(), before);
}

TEST(TilePool, AVariableTurnsPoolsOff) {
    // The answer is kept, so that this takes a program that hasn't made a container yet.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    setenv("CORVANE_MEMPOOL", "no", true);
    // In the "threadsafe" style the child process runs the program anew up to this statement, so
    // it sets the variable before making its first set. Exit code 0 means that the set came from
    // the heap.
    EXPECT_EXIT(exit(OwnedSet(set_new(nullptr))->from_pool ? 1 : 0), testing::ExitedWithCode(0), "");
}

} // namespace
