/*
 * Hands out tiles of one size from large blocks, which are chained from the newest to the oldest.
 * A request takes a tile from the free list first, then an untouched one of the newest block, and
 * adds a block when that is used up. Freed tiles go back to the list, and their memory returns to
 * the system allocator when mempool_trim() finds a block idle. Nothing here takes a lock.
 */
#include "basic/collections/tile-pool.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-identity.h"
#include "basic/text/environment-block.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"

#include <stdint.h>
#include <stdlib.h>
#include <string.h>

struct TilePoolBlock {
    TilePoolBlock *older;
    size_t n_tiles;
    size_t n_used; // those that were ever handed out; they come first
};

// Rounded up so that the first tile is aligned for any ordinary type: a header of 24 bytes takes
// 32 where the alignment is 16.
constexpr size_t HEADER_SIZE =
    (sizeof(TilePoolBlock) + alignof(max_align_t) - 1) / alignof(max_align_t) * alignof(max_align_t);

static uint8_t *tiles_of(TilePoolBlock *block) { return reinterpret_cast<uint8_t *>(block) + HEADER_SIZE; }
// The link overwrites the start of a freed tile, so a tile must be able to hold a pointer.
static void *&next_free(void *tile) { return *static_cast<void **>(tile); }

static TilePoolBlock *add_block(TilePool *pool) {
    const size_t n_tiles = pool->newest && pool->newest->n_tiles * 2 > pool->at_least
                               ? pool->newest->n_tiles * 2
                               : pool->at_least;
    // Whole pages, and the tile count is taken from the rounded size: 8 tiles of 100 bytes with a
    // header of 32 need 832 bytes, get a page of 4096, and become 40 tiles.
    const size_t size = ALIGN_TO(HEADER_SIZE + n_tiles * pool->tile_size, page_size());
    auto *block = static_cast<TilePoolBlock *>(malloc(size));
    if (block)
        pool->newest = new (block) TilePoolBlock{pool->newest, (size - HEADER_SIZE) / pool->tile_size, 0};
    return block;
}

void *mempool_alloc_tile(TilePool *pool) {
    check(pool->tile_size >= sizeof(void *));
    check(pool->at_least > 0);
    if (void *tile = pool->free_tiles) {
        pool->free_tiles = next_free(tile);
        return tile;
    }
    // Asking the newest is enough: a block is added only when the one before it is used up.
    TilePoolBlock *block = pool->newest;
    if (!block || block->n_used == block->n_tiles)
        block = add_block(pool);
    return block ? tiles_of(block) + block->n_used++ * pool->tile_size : nullptr;
}

void *mempool_alloc0_tile(TilePool *pool) {
    void *tile = mempool_alloc_tile(pool);
    return tile ? memset(tile, 0, pool->tile_size) : nullptr;
}

void *mempool_free_tile(TilePool *pool, void *tile) {
    if (tile) {
        next_free(tile) = pool->free_tiles;
        pool->free_tiles = tile;
    }
    return nullptr;
}

// Goes through the free tiles of a block; with `unlink` they leave the list.
static size_t count_free_tiles(TilePool *pool, TilePoolBlock *block, bool unlink) {
    uint8_t *begin = tiles_of(block), *end = begin + block->n_tiles * pool->tile_size;
    size_t count = 0;
    // Holds the pointer that leads to a tile, so unlinking needs no previous tile.
    for (void **link = &pool->free_tiles; *link;) {
        const bool inside = *link >= begin && *link < end;
        count += inside;
        if (inside && unlink)
            *link = next_free(*link);
        else
            link = &next_free(*link);
    }
    return count;
}

void mempool_trim(TilePool *pool) {
    size_t trimmed = 0, left = 0;
    for (TilePoolBlock **link = &pool->newest; *link;) {
        TilePoolBlock *block = *link;
        const size_t size = block->n_tiles * pool->tile_size;
        // Idle means that as many tiles are free as were ever handed out: with 12 handed out and
        // 11 free, one is in use and the block stays.
        if (block->n_used > 0 && count_free_tiles(pool, block, false) < block->n_used) {
            left += size;
            link = &block->older;
            continue;
        }
        // Must come before free(), or the list would lead into released memory.
        count_free_tiles(pool, block, true);
        *link = block->older;
        free(block);
        trimmed += size;
    }
    log_debug("Trimmed %s from memory pool %p. (%s left)", format_bytes(trimmed).text,
              static_cast<void *>(pool), format_bytes(left).text);
}

bool mempool_enabled(void) {
    static int cache = -1;
    if (!is_main_thread())
        return false;
    // Asked once and then kept. Only a result of 0 turns the pools off.
    if (cache < 0)
        cache = getenv_bool("CORVANE_MEMPOOL") != 0;
    return cache;
}
