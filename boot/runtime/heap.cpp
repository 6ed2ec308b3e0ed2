#include "boot/runtime/heap.h"

namespace {

constexpr uint64_t ALIGNMENT = 8;

alignas(16) uint8_t own_area[0x30000];

uint64_t start, end, position;
uint32_t live_blocks;

} // namespace

void boot_heap_use_own_area() {
    start = reinterpret_cast<uint64_t>(own_area);
    end = start + sizeof own_area;
    position = 0;
    live_blocks = 0;
}

bool boot_heap_is_set() { return start; }

uint64_t boot_heap_start() { return start; }

void *boot_heap_alloc(long size) {
    if (size < 0)
        return nullptr;
    const uint64_t block = ((position ? position : start) + ALIGNMENT - 1) & ~(ALIGNMENT - 1);
    position = block + size;
    if (end && position >= end)
        return nullptr;
    live_blocks++;
    return reinterpret_cast<void *>(block);
}

void boot_heap_release(void *) {
    if (--live_blocks == 0)
        position = start;
}
