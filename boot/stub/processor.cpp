#include "boot/stub/processor.h"

#include "boot/unpack/paging-depth.h"

namespace {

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

} // namespace

void processor_change_paging_depth(uint64_t code, uint64_t new_top_table) {
    const TablePointer pointer{sizeof segments - 1, segments};
    asm volatile("cli; lgdt %0" : : "m"(pointer)); // the firmware's interrupt handlers need its own segments
    reinterpret_cast<PagingSwitch>(code)(new_top_table);
}

void processor_enter_kernel(uint64_t entry, boot_params *parameters) {
    asm volatile("cli; cld; jmp *%0" : : "r"(entry), "S"(parameters) : "memory");
    __builtin_unreachable();
}
