#include "boot/stub/paging-choice.h"

#include "boot/runtime/bytes.h"
#include "boot/runtime/machine.h"
#include "boot/runtime/processor-features.h"
#include "boot/stub/firmware-memory.h"
#include "boot/stub/processor.h"
#include "boot/stub/stub-options.h"
#include "boot/unpack/paging-depth.h"

namespace {

constexpr uint64_t FOUR_GIB = 1ull << 32;
constexpr uint64_t TABLE_ADDRESS = 0x000ffffffffff000;
constexpr uint64_t TABLE_ENTRY = 0x67; // present, writable, user, accessed, dirty
constexpr uint8_t NO_OPERATION = 0x90;

// One page of code, then one for the new top-level table. 0 on a processor without five levels.
uint64_t switch_pages;

uint64_t *table_at(uint64_t address) { return at_address<uint64_t>(address & TABLE_ADDRESS); }

// The switch runs in 32-bit mode: its table must lie where that can reach.
uint64_t *shallower_table(uint64_t *spare) {
    uint64_t *table = table_at(table_at(machine_read_cr3())[0]);
    if (address_of(table) < FOUR_GIB)
        return table;
    memcpy(spare, table, FIRMWARE_PAGE);
    return spare;
}

uint64_t *deeper_table(uint64_t *spare) {
    memset(spare, 0, FIRMWARE_PAGE);
    spare[0] = (machine_read_cr3() & TABLE_ADDRESS) | TABLE_ENTRY;
    return spare;
}

} // namespace

EfiStatus efi_setup_5level_paging() {
    switch_pages = 0;
    if (!cpu_has_five_levels())
        return EFI_SUCCESS;
    uint64_t pages;
    TRY_EFI(stub_pages_alloc_below(2 * FIRMWARE_PAGE, &pages, FOUR_GIB - 1));

    auto *code = at_address<uint8_t>(pages);
    memset(code, NO_OPERATION, FIRMWARE_PAGE);
    memcpy(code, paging_trampoline.code, sizeof paging_trampoline.code);
    uint32_t target;
    memcpy(&target, code + paging_trampoline.patch_offset, sizeof target);
    target += static_cast<uint32_t>(pages);
    memcpy(code + paging_trampoline.patch_offset, &target, sizeof target);

    switch_pages = pages;
    return stub_adjust_memory_attributes(pages, FIRMWARE_PAGE);
}

void stub_paging_give_up() {
    if (!switch_pages)
        return;
    stub_restore_memory_attributes(switch_pages, FIRMWARE_PAGE);
    stub_pages_free(2 * FIRMWARE_PAGE, switch_pages);
    switch_pages = 0;
}

void stub_paging_switch() {
    const bool has_five_levels = machine_read_cr4() & CR4_LA57, want_five_levels = !stub_options.no5lvl;
    if (!switch_pages || has_five_levels == want_five_levels)
        return;
    auto *spare = at_address<uint64_t>(switch_pages + FIRMWARE_PAGE);
    uint64_t *top = want_five_levels ? deeper_table(spare) : shallower_table(spare);
    processor_change_paging_depth(switch_pages, address_of(top));
}
