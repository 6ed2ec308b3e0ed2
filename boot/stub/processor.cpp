#include "boot/stub/processor.h"

#include "boot/runtime/processor-features.h"
#include "boot/unpack/paging-depth.h"

namespace {

constexpr uint64_t CR4_FIVE_LEVELS = 1 << 12;
constexpr uint32_t LEAF_FEATURES = 7, FEATURE_FIVE_LEVELS = 1 << 16;

// The segments that the trampoline needs, at the selectors that it uses.
constexpr uint64_t segments[] = {
    0,
    0x00cf9b000000ffff, // 0x08: 32-bit code
    0x00af9b000000ffff, // 0x10: 64-bit code
};

struct [[gnu::packed]] TablePointer {
    uint16_t limit;
    const uint64_t *base;
};

void load_segments() {
    const TablePointer pointer{sizeof segments - 1, segments};
    asm volatile("lgdt %0" : : "m"(pointer));
}

} // namespace

bool processor_offers_five_levels() {
    return cpuid(0).eax >= LEAF_FEATURES && cpuid(LEAF_FEATURES).ecx & FEATURE_FIVE_LEVELS;
}

bool processor_uses_five_levels() {
    uint64_t cr4;
    asm volatile("mov %%cr4, %0" : "=r"(cr4));
    return cr4 & CR4_FIVE_LEVELS;
}

uint64_t processor_top_table() {
    uint64_t cr3;
    asm volatile("mov %%cr3, %0" : "=r"(cr3));
    return cr3;
}

void processor_change_paging_depth(uint64_t code, uint64_t new_top_table) {
    asm volatile("cli"); // the firmware's handlers can't run in between
    load_segments();
    reinterpret_cast<PagingSwitch>(code)(new_top_table);
}

void processor_enter_kernel(uint64_t entry, boot_params *parameters) {
    asm volatile("cli\n\tcld\n\tjmp *%0" : : "r"(entry), "S"(parameters) : "memory");
    __builtin_unreachable();
}

void processor_halt() {
    for (;;)
        asm volatile("cli\n\thlt");
}
