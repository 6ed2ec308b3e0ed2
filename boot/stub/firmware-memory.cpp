#include "boot/stub/firmware-memory.h"

#include "boot/stub/stub-log.h"

ProtectionServices protection_services;

namespace {

constexpr Guid MEMORY_MAP_TABLE{0x800f683f, 0xd08b, 0x423a, {0xa2, 0x93, 0x96, 0x5c, 0x3c, 0x6f, 0xe2, 0xb4}};

// Taking memory for the map may itself add descriptors to it.
constexpr uint64_t SPARE_DESCRIPTORS = 32;

uint64_t page_count(uint64_t size) { return size / FIRMWARE_PAGE + (size % FIRMWARE_PAGE != 0); }

// Free memory in which a block of a size can lie at several aligned places.
class Places {
public:
    Places(const RandomPlace &wanted)
        : size_(round_up(wanted.size, FIRMWARE_PAGE)),
          alignment_(wanted.alignment > FIRMWARE_PAGE ? wanted.alignment : FIRMWARE_PAGE),
          lowest_(wanted.lowest ? wanted.lowest : alignment_), highest_(wanted.highest) {}

    uint64_t size() const { return size_; }
    uint64_t first(const EfiMemoryDescriptor &memory) const {
        return round_up(memory.PhysicalStart > lowest_ ? memory.PhysicalStart : lowest_, alignment_);
    }
    uint64_t address(const EfiMemoryDescriptor &memory, uint64_t index) const {
        return first(memory) + index * alignment_;
    }

    uint64_t count(const EfiMemoryDescriptor &memory) const {
        if (memory.Type != EFI_CONVENTIONAL_MEMORY || memory.Attribute & EFI_MEMORY_HOT_PLUGGABLE)
            return 0;
        const uint64_t memory_end = memory.PhysicalStart + memory.NumberOfPages * FIRMWARE_PAGE - 1;
        const uint64_t end = memory_end < highest_ ? memory_end : highest_;
        if (end < size_)
            return 0;
        const uint64_t last = round_down(end - (size_ - 1), alignment_);
        return first(memory) > last ? 0 : (last - first(memory)) / alignment_ + 1;
    }

private:
    uint64_t size_, alignment_, lowest_, highest_;
};

EfiStatus protect_with_attributes(EfiMemoryAttributes *protocol, uint64_t start, uint64_t end) {
    EfiStatus status = protocol->SetMemoryAttributes(protocol, start, end - start, EFI_MEMORY_RO);
    if (status != EFI_SUCCESS) {
        stub_log(STUB_WARNING "Failed to set EFI_MEMORY_RO attribute\n");
        return status;
    }
    status = protocol->ClearMemoryAttributes(protocol, start, end - start, EFI_MEMORY_XP);
    if (status != EFI_SUCCESS)
        stub_log(STUB_WARNING "Failed to clear EFI_MEMORY_XP attribute\n");
    return status;
}

// Older firmware can only lift all protection off a piece of memory.
void unprotect_with_dxe(EfiDxeServices *dxe, uint64_t start, uint64_t size) {
    const uint64_t first = round_down(start, FIRMWARE_PAGE), last = round_up(start + size, FIRMWARE_PAGE);
    GcdMemorySpace space;
    for (uint64_t next = start; next < start + size; next = space.BaseAddress + space.Length) {
        if (dxe->GetMemorySpaceDescriptor(next, &space) != EFI_SUCCESS)
            return;
        const bool is_memory =
            space.GcdMemoryType == GCD_SYSTEM_MEMORY || space.GcdMemoryType == GCD_MORE_RELIABLE_MEMORY;
        if (!is_memory || !(space.Attributes & (EFI_MEMORY_XP | EFI_MEMORY_RO)))
            continue;
        const uint64_t space_end = space.BaseAddress + space.Length;
        const uint64_t from = space.BaseAddress > first ? space.BaseAddress : first;
        const uint64_t to = space_end < last ? space_end : last;
        if (const EfiStatus status = dxe->SetMemorySpaceAttributes(from, to - from, EFI_MEMORY_WB);
            status != EFI_SUCCESS)
            stub_log(STUB_WARNING "Unable to unprotect memory range [%08lx,%08lx]: %lx\n", from, to, status);
    }
}

} // namespace

void stub_pool_free(void *block) {
    if (block)
        boot_services()->FreePool(block);
}

EfiStatus stub_pages_alloc_below(uint64_t size, uint64_t *ret_address, uint64_t highest) {
    uint64_t address = round_down(highest + 1, FIRMWARE_PAGE) - 1;
    TRY_EFI(boot_services()->AllocatePages(EFI_ALLOCATE_MAX_ADDRESS, EFI_LOADER_DATA, page_count(size),
                                           &address));
    *ret_address = address;
    return EFI_SUCCESS;
}

void stub_pages_free(uint64_t size, uint64_t address) {
    if (size > 0)
        boot_services()->FreePages(address, page_count(size));
}

EfiStatus stub_pages_alloc_random(const RandomPlace &wanted, uint64_t *ret_address) {
    OwnedPool<StubMemoryMap> map;
    TRY_EFI(stub_memory_map_get(map, PublishMap::No));

    const Places places(wanted);
    uint64_t all = 0, reliable = 0;
    for (uint64_t i = 0; i < map->count(); i++) {
        const EfiMemoryDescriptor &memory = (*map)[i];
        const uint64_t count = places.count(memory);
        all += count;
        if (memory.Attribute & EFI_MEMORY_MORE_RELIABLE)
            reliable += count;
    }

    // Mirrored memory, where there is any, is the only place for the kernel.
    const uint64_t total = reliable ? reliable : all;
    uint64_t target = wanted.random * total >> 32;
    for (uint64_t i = 0; i < map->count(); i++) {
        const EfiMemoryDescriptor &memory = (*map)[i];
        if (reliable && !(memory.Attribute & EFI_MEMORY_MORE_RELIABLE))
            continue;
        const uint64_t count = places.count(memory);
        if (target >= count) {
            target -= count;
            continue;
        }
        uint64_t address = places.address(memory, target);
        TRY_EFI(boot_services()->AllocatePages(EFI_ALLOCATE_ADDRESS, wanted.type, page_count(places.size()),
                                               &address));
        *ret_address = address;
        return EFI_SUCCESS;
    }
    return EFI_OUT_OF_RESOURCES;
}

void *stub_config_table_find(const Guid &guid) {
    const auto count = static_cast<uint32_t>(system_table->NumberOfTableEntries);
    for (uint32_t i = 0; i < count; i++)
        if (system_table->ConfigurationTable[i].VendorGuid == guid)
            return system_table->ConfigurationTable[i].VendorTable;
    return nullptr;
}

EfiStatus stub_memory_map_refresh(StubMemoryMap &map) {
    map.map_size = map.buff_size;
    return boot_services()->GetMemoryMap(&map.map_size, map.map, &map.map_key, &map.desc_size, &map.desc_ver);
}

void stub_memory_map_unpublish() { boot_services()->InstallConfigurationTable(&MEMORY_MAP_TABLE, nullptr); }

EfiStatus stub_memory_map_get(OwnedPool<StubMemoryMap> &ret, PublishMap publish) {
    StubMemoryMap needed{};
    if (stub_memory_map_refresh(needed) != EFI_BUFFER_TOO_SMALL)
        return EFI_LOAD_ERROR;

    const uint64_t capacity = needed.map_size + SPARE_DESCRIPTORS * needed.desc_size;
    OwnedPool<StubMemoryMap> map;
    const EfiMemoryType type = publish == PublishMap::Yes ? EFI_ACPI_RECLAIM_MEMORY : EFI_LOADER_DATA;
    TRY_EFI(stub_pool_alloc(sizeof(StubMemoryMap) + capacity, map, type));
    if (publish == PublishMap::Yes)
        TRY_EFI(boot_services()->InstallConfigurationTable(&MEMORY_MAP_TABLE, map.get()));

    map->buff_size = capacity;
    if (const EfiStatus status = stub_memory_map_refresh(*map); status != EFI_SUCCESS) {
        if (publish == PublishMap::Yes)
            stub_memory_map_unpublish();
        return status;
    }
    ret.reset(map.release());
    return EFI_SUCCESS;
}

EfiStatus stub_adjust_memory_attributes(uint64_t start, uint64_t size) {
    if (protection_services.attributes)
        return protect_with_attributes(protection_services.attributes, round_down(start, FIRMWARE_PAGE),
                                       round_up(start + size, FIRMWARE_PAGE));
    if (protection_services.dxe)
        unprotect_with_dxe(protection_services.dxe, start, size);
    return EFI_SUCCESS;
}

void stub_restore_memory_attributes(uint64_t start, uint64_t size) {
    const uint64_t first = round_down(start, FIRMWARE_PAGE);
    if (EfiMemoryAttributes *protocol = protection_services.attributes)
        protocol->ClearMemoryAttributes(protocol, first, round_up(start + size, FIRMWARE_PAGE) - first,
                                        EFI_MEMORY_RO);
}
