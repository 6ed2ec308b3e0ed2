#pragma once
// Pools of equally sized tiles for objects that come and go often. They serve the main thread only.
#include "fundamental/api.h"

#include <stddef.h>

struct TilePoolBlock;

struct TilePool {
    TilePoolBlock *newest;
    void *free_tiles; // linked through their first word
    size_t tile_size;
    size_t at_least; // tiles of a first block
};

CV_API_BEGIN
void *mempool_alloc_tile(TilePool *pool);
void *mempool_alloc0_tile(TilePool *pool);
void *mempool_free_tile(TilePool *pool, void *tile); // returns NULL
// Frees the blocks that have no tile in use.
void mempool_trim(TilePool *pool);
// Whether new objects of this thread may come from pools.
bool mempool_enabled(void);
CV_API_END
