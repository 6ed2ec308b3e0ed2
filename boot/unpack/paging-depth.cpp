/*
 * Decides whether paging uses four or five levels and changes the depth if CR4 shows the other
 * one. The processor can't change it while in 64-bit mode, so the switch runs through a trampoline
 * copied to two borrowed pages of low memory, whose contents are saved and put back. The first
 * page holds the new top-level table, the second the code.
 */
#include "boot/unpack/paging-depth.h"

#include "boot/runtime/bytes.h"
#include "boot/runtime/command-line.h"
#include "boot/runtime/machine.h"
#include "boot/runtime/processor-features.h"

// All of this is set before the image moves and clears its other variables.
#define KEPT_IN_MOVE [[gnu::section(".data")]]

KEPT_IN_MOVE uint32_t paging_l5_active;

namespace {

constexpr uint64_t PAGE = 4096, TRAMPOLINE_SIZE = 2 * PAGE;
constexpr uint64_t LOW_MEMORY_MIN = 0x20000, LOW_MEMORY_MAX = 0x9f000;
constexpr uint64_t TABLE_ADDRESS = 0x000ffffffffff000;
constexpr uint64_t TABLE_FLAGS = 0x67; // present, writable, user, accessed, dirty

KEPT_IN_MOVE uint8_t borrowed_memory[TRAMPOLINE_SIZE];

uint16_t low_word(uint32_t address) {
    uint16_t value;
    memcpy(&value, machine_low_memory(address), sizeof value);
    return value;
}

uint64_t low_memory_end(const boot_params &parameters) {
    if (efi_kind(parameters) != EfiKind::None)
        return LOW_MEMORY_MAX;
    // The BIOS gives the size in KiB: 639 means 0x9fc00, which is above LOW_MEMORY_MAX and so
    // becomes 0x9f000. The extended data's segment counts only if it lowers that further.
    uint64_t end = low_word(0x413) * 1024u;
    if (end < LOW_MEMORY_MIN || end > LOW_MEMORY_MAX)
        end = LOW_MEMORY_MAX;
    const uint64_t extended_bios_data = low_word(0x40e) * 16u;
    if (extended_bios_data > LOW_MEMORY_MIN && extended_bios_data < end)
        end = extended_bios_data;
    return end;
}

uint64_t *table_at(uint64_t entry) { return at_address<uint64_t>(entry & TABLE_ADDRESS); }

void switch_depth(uint8_t *place, void *spare_page) {
    memcpy(borrowed_memory, place, TRAMPOLINE_SIZE);
    memset(place, 0, TRAMPOLINE_SIZE);

    uint8_t *code = place + PAGE;
    memcpy(code, &paging_trampoline, sizeof paging_trampoline);
    uint32_t target;
    memcpy(&target, code + paging_trampoline.patch_offset, sizeof target);
    target += static_cast<uint32_t>(address_of(code));
    memcpy(code + paging_trampoline.patch_offset, &target, sizeof target);

    auto *top = reinterpret_cast<uint64_t *>(place);
    const uint64_t current = machine_read_cr3();
    // For five levels, the new table's first entry points to the present four-level table, so its
    // addresses stay mapped. For four levels, the table behind the first entry becomes the top
    // itself.
    if (paging_l5_active)
        top[0] = (current & TABLE_ADDRESS) | TABLE_FLAGS;
    else
        memcpy(top, table_at(table_at(current)[0]), PAGE);
    reinterpret_cast<PagingSwitch>(code)(address_of(top));

    // The processor still uses the table in the borrowed page, so it has to move to the copy
    // before the old contents return.
    memcpy(spare_page, top, PAGE);
    machine_write_cr3(address_of(spare_page));
    memcpy(place, borrowed_memory, TRAMPOLINE_SIZE);
}

} // namespace

uint64_t paging_trampoline_place(const boot_params &parameters, uint64_t low_memory_end) {
    uint64_t end = low_memory_end & ~(PAGE - 1);
    // Searches from the last entry down. RAM from 0 to 0x9fc00 with an end of 0x9f000 gives
    // 0x9d000. If no entry has room, the rounded end that was passed in is used.
    for (int i = parameters.e820_entries - 1; i >= 0; i--) {
        const e820_entry &entry = parameters.e820_table[i];
        if (entry.type != E820_RAM || entry.addr >= end)
            continue;
        const uint64_t entry_end = entry.addr + entry.size;
        const uint64_t usable_end = (entry_end < end ? entry_end : end) & ~(PAGE - 1);
        if (usable_end >= entry.addr + TRAMPOLINE_SIZE) {
            end = usable_end;
            break;
        }
    }
    return end - TRAMPOLINE_SIZE;
}

void paging_prepare_levels(boot_params *parameters, void *spare_page) {
    boot_params_keep_trusted(*parameters);
    boot_parameters = parameters;
    paging_l5_active = boot_cmdline_find_word("no5lvl") <= 0 && cpu_has_five_levels();
    const bool in_use = machine_read_cr4() & CR4_LA57;
    if (in_use != bool{paging_l5_active != 0})
        switch_depth(machine_low_memory(paging_trampoline_place(*parameters, low_memory_end(*parameters))),
                     spare_page);
}
