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
    EXPECT_EQ(std::set<void *>(tiles.begin(), tiles.end()).size(), tiles.size());
    for (void *tile : tiles)
        memset(tile, 0xaa, pool.tile_size);

    const auto *newest = pool.newest;
    mempool_free_tile(&pool, tiles.back());
    mempool_trim(&pool);
    EXPECT_EQ(pool.newest, newest); // others of its tiles are in use
    EXPECT_EQ(mempool_alloc_tile(&pool), tiles.back());

    for (void *tile : tiles)
        mempool_free_tile(&pool, tile);
    mempool_trim(&pool);
    EXPECT_EQ(pool.newest, nullptr);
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
    hashmap_trim_pools();
    set_put(set.get(), "a");
    EXPECT_TRUE(set_contains(set.get(), set_first(set.get())));
}

TEST(TilePool, AVariableTurnsPoolsOff) {
    // The answer is kept, so that this takes a program that hasn't made a container yet.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    setenv("CORVANE_MEMPOOL", "no", true);
    EXPECT_EXIT(exit(OwnedSet(set_new(nullptr))->from_pool ? 1 : 0), testing::ExitedWithCode(0), "");
}

} // namespace
