#pragma once
// Finds the firmware's ACPI tables and reads from them which memory can't be taken out of the running
// machine.
#include <stddef.h>
#include <stdint.h>

#include "boot/runtime/boot-parameters.h"

uint64_t acpi_find_rsdp_address(); // 0: none

struct MemoryRegion {
    uint64_t start, size;
};
constexpr size_t IMMOVABLE_REGIONS_MAX = 2048;
extern MemoryRegion immovable_regions[IMMOVABLE_REGIONS_MAX];

// Fills the list above. 0: the firmware doesn't say, so all memory counts as immovable.
size_t srat_count_immovable();
