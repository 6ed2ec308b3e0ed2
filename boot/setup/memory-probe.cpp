#include "boot/setup/memory-probe.h"

#include "boot/setup/bios.h"

namespace {

constexpr uint32_t SMAP = 0x534d4150;

void read_memory_table(boot_params &parameters) {
    constexpr unsigned ENTRIES_MAX = sizeof parameters.e820_table / sizeof(e820_entry);
    unsigned count = 0;
    uint32_t continuation = 0;
    do {
        // Some BIOSes write only a part of the entry, so it goes through a buffer that starts empty.
        static e820_entry entry;
        entry = {};
        const BiosRegisters answer = bios(BIOS_SYSTEM, {
                                                           .eax = 0xe820,
                                                           .ebx = continuation,
                                                           .ecx = sizeof entry,
                                                           .edx = SMAP,
                                                           .edi = static_cast<uint32_t>(address_of(&entry)),
                                                       });
        if (answer.failed())
            break;
        if (answer.eax != SMAP) {
            // What it wrote before may be wrong as well.
            count = 0;
            break;
        }
        parameters.e820_table[count++] = entry;
        continuation = answer.ebx;
    } while (continuation && count < ENTRIES_MAX);
    parameters.e820_entries = static_cast<uint8_t>(count);
}

// In KiB from 1 MiB on, without a hole.
uint32_t extended_memory() {
    const BiosRegisters answer = bios(BIOS_SYSTEM, {.eax = 0xe801});
    if (answer.failed())
        return 0;
    const bool in_other_registers = answer.ecx || answer.edx;
    const auto below_16m = static_cast<uint16_t>(in_other_registers ? answer.ecx : answer.eax);
    const auto above_16m = static_cast<uint16_t>(in_other_registers ? answer.edx : answer.ebx);
    constexpr uint16_t UP_TO_16M = 15 * 1024;
    if (below_16m > UP_TO_16M)
        return 0; // it makes no sense
    return below_16m == UP_TO_16M ? UP_TO_16M + above_16m * 64u : below_16m;
}

} // namespace

void probe_memory(boot_params &parameters) {
    read_memory_table(parameters);
    parameters.alt_mem_k = extended_memory();
    parameters.screen_info.ext_mem_k = bios(BIOS_SYSTEM, {.eax = 0x8800}).ax();
}

bool memory_suffices(const boot_params &parameters) {
    constexpr uint32_t FIRST_MEGABYTE = 0x100000;
    constexpr uint32_t LOWEST_OUTPUT = 0x1000000; // as in the core's entry
    const setup_header &header = parameters.hdr;
    const uint32_t output = (header.code32_start + header.kernel_alignment - 1) & -header.kernel_alignment;
    const uint64_t needed = uint64_t{output < LOWEST_OUTPUT ? LOWEST_OUTPUT : output} + header.init_size;
    uint64_t memory_end = 0;
    for (int i = 0; i < parameters.e820_entries; i++)
        if (const e820_entry &entry = parameters.e820_table[i];
            entry.type == E820_RAM && entry.addr + entry.size > memory_end)
            memory_end = entry.addr + entry.size;
    return memory_end <= FIRST_MEGABYTE || memory_end >= needed;
}
