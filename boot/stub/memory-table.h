#pragma once
// The memory table that the kernel reads, made from the firmware's memory map.
#include "boot/runtime/boot-parameters.h"
#include "boot/stub/firmware-memory.h"

// Room for the entries that the boot parameters can't hold. Taken while the firmware still gives memory.
struct MemoryTableExtension {
    OwnedPool<setup_data_node> node;
    uint64_t size = 0; // of the node with its entries
};

EfiStatus stub_memory_table_reserve(MemoryTableExtension &extension);

// Converts the map that the boot parameters' efi_info describes. EFI_BUFFER_TOO_SMALL when the extension
// can't hold it.
EfiStatus stub_memory_table_fill(boot_params &parameters, MemoryTableExtension &extension);
