#include "boot/stub/memory-table.h"

#include <iterator>

#include "boot/stub/setup-data.h"

namespace {

// The map may still grow before the firmware is left.
constexpr uint64_t SLACK = 32;
constexpr uint64_t TABLE_ENTRIES = sizeof(boot_params::e820_table) / sizeof(e820_entry);

enum : uint32_t { RAM = E820_RAM, RESERVED = 2, ACPI = 3, NVS = 4, UNUSABLE = 5, PERSISTENT = 7 };

constexpr uint32_t entry_types[] = {
    RESERVED, // reserved
    RAM,      // loader code
    RAM,      // loader data
    RAM,      // boot services code
    RAM,      // boot services data
    RESERVED, // runtime services code
    RESERVED, // runtime services data
    RAM,      // conventional
    UNUSABLE,
    ACPI,     // ACPI reclaim
    NVS,      // ACPI NVS
    RESERVED, // memory-mapped I/O
    RESERVED, // memory-mapped I/O port space
    RESERVED, // PAL code
    PERSISTENT,
};
static_assert(std::size(entry_types) == EFI_PERSISTENT_MEMORY + 1);

constexpr uint64_t extension_size(uint64_t entries) {
    return sizeof(setup_data_node) + entries * sizeof(e820_entry);
}

// Writes entries into the boot parameters first and then into the extension.
class TableWriter {
public:
    TableWriter(boot_params &parameters, MemoryTableExtension &extension)
        : parameters_(parameters), extension_(extension) {}

    // False when there is no room. The descriptors left say how much the extension may have to take.
    bool add(const e820_entry &entry, uint64_t descriptors_left) {
        if (last_ && last_->type == entry.type && last_->addr + last_->size == entry.addr) {
            last_->size += entry.size;
            return true;
        }
        if (count_ == TABLE_ENTRIES &&
            (!extension_.node || extension_.size < extension_size(descriptors_left)))
            return false;
        last_ = count_ < TABLE_ENTRIES ? &parameters_.e820_table[count_] : spilled(count_ - TABLE_ENTRIES);
        *last_ = entry;
        count_++;
        return true;
    }

    void finish() {
        parameters_.e820_entries = static_cast<uint8_t>(count_ < TABLE_ENTRIES ? count_ : TABLE_ENTRIES);
        if (count_ <= TABLE_ENTRIES)
            return;
        setup_data_node &node = *extension_.node.release();
        node = {.next = 0,
                .type = SETUP_E820_EXT,
                .len = static_cast<uint32_t>((count_ - TABLE_ENTRIES) * sizeof(e820_entry))};
        SetupDataTail(parameters_).append(node);
    }

private:
    e820_entry *spilled(uint64_t index) {
        return reinterpret_cast<e820_entry *>(extension_.node.get() + 1) + index;
    }

    boot_params &parameters_;
    MemoryTableExtension &extension_;
    e820_entry *last_ = nullptr;
    uint64_t count_ = 0;
};

} // namespace

EfiStatus stub_memory_table_reserve(MemoryTableExtension &extension) {
    OwnedPool<StubMemoryMap> map;
    TRY_EFI(stub_memory_map_get(map, PublishMap::No));
    if (map->count() <= TABLE_ENTRIES - SLACK)
        return EFI_SUCCESS;

    const uint64_t size = extension_size(map->count() - (TABLE_ENTRIES - SLACK));
    extension.size = 0;
    TRY_EFI(stub_pool_alloc(size, extension.node));
    extension.size = size;
    return EFI_SUCCESS;
}

EfiStatus stub_memory_table_fill(boot_params &parameters, MemoryTableExtension &extension) {
    constexpr uint32_t SOME_HIGH_MEMORY = 0x8000; // KiB; the table says the rest
    parameters.alt_mem_k = SOME_HIGH_MEMORY;

    const efi_info info = parameters.efi_info;
    const uint64_t map = joined(info.efi_memmap, info.efi_memmap_hi);
    const uint64_t count = info.efi_memmap_size / info.efi_memdesc_size;
    TableWriter table(parameters, extension);
    for (uint64_t i = 0; i < count; i++) {
        const auto &memory = *at_address<const EfiMemoryDescriptor>(map + i * info.efi_memdesc_size);
        if (memory.Type >= std::size(entry_types))
            continue;
        const e820_entry entry{memory.PhysicalStart, memory.NumberOfPages * FIRMWARE_PAGE,
                               entry_types[memory.Type]};
        if (!table.add(entry, count - i))
            return EFI_BUFFER_TOO_SMALL;
    }
    table.finish();
    return EFI_SUCCESS;
}
