#pragma once
// Memory that the firmware hands out, its map of all memory, and the protection of the pages that hold the
// kernel.
#include "boot/stub/firmware-protocols.h"
#include "fundamental/ownership.h"

constexpr uint64_t FIRMWARE_PAGE = 4096;
constexpr uint64_t NO_MEMORY_LIMIT = ~0ull;

constexpr uint64_t round_down(uint64_t value, uint64_t unit) { return value / unit * unit; }
constexpr uint64_t round_up(uint64_t value, uint64_t unit) { return round_down(value + unit - 1, unit); }

void stub_pool_free(void *block);
template <typename T> using OwnedPool = Owned<T, stub_pool_free>;

template <typename T>
EfiStatus stub_pool_alloc(size_t size, OwnedPool<T> &ret, EfiMemoryType type = EFI_LOADER_DATA) {
    return boot_services()->AllocatePool(type, size, reinterpret_cast<void **>(Out(ret)));
}

EfiStatus stub_pages_alloc_below(uint64_t size, uint64_t *ret_address, uint64_t highest);
void stub_pages_free(uint64_t size, uint64_t address);

// Picks one of the aligned places in free memory that can hold the size; the random value says which, 0 is
// the lowest.
struct RandomPlace {
    uint64_t size;
    uint64_t alignment;
    uint32_t random;
    EfiMemoryType type;
    uint64_t lowest, highest;
};
EfiStatus stub_pages_alloc_random(const RandomPlace &place, uint64_t *ret_address);

void *stub_config_table_find(const Guid &guid);

// The firmware's memory map as the kernel gets it.
struct StubMemoryMap {
    uint64_t map_size;
    uint64_t desc_size;
    uint32_t desc_ver;
    uint64_t map_key;
    uint64_t buff_size;
    uint8_t map[];

    uint64_t count() const { return map_size / desc_size; }
    // Firmware may use larger descriptors than this program knows.
    EfiMemoryDescriptor &operator[](uint64_t index) {
        return *reinterpret_cast<EfiMemoryDescriptor *>(map + index * desc_size);
    }
};
static_assert(offsetof(StubMemoryMap, map_key) == 24 && sizeof(StubMemoryMap) == 40);

enum class PublishMap : bool { No, Yes }; // Yes: the kernel finds it among the configuration tables
EfiStatus stub_memory_map_get(OwnedPool<StubMemoryMap> &ret, PublishMap publish);
EfiStatus stub_memory_map_refresh(StubMemoryMap &map);
void stub_memory_map_unpublish();

// The two ways to change the protection of pages. Either may be missing.
struct ProtectionServices {
    EfiMemoryAttributes *attributes;
    EfiDxeServices *dxe;
};
extern ProtectionServices protection_services;

// Makes pages that hold code executable and, where the firmware can, read-only.
EfiStatus stub_adjust_memory_attributes(uint64_t start, uint64_t size);
// Makes them writable again, for the next owner.
void stub_restore_memory_attributes(uint64_t start, uint64_t size);
