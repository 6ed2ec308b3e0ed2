#include "boot/runtime/machine.h"

void machine_halt() {
    for (;;)
        asm volatile("cli; hlt");
}

bool machine_start_fpu() {
    uint64_t cr0;
    asm volatile("mov %%cr0, %0" : "=r"(cr0));
    if (cr0 & (CR0_EMULATION | CR0_TASK_SWITCHED))
        asm volatile("mov %0, %%cr0" ::"r"(cr0 & ~(CR0_EMULATION | CR0_TASK_SWITCHED)));

    uint16_t status = 0xffff, control = 0xffff;
    asm volatile("fninit; fnstsw %0; fnstcw %1" : "+m"(status), "+m"(control));
    return status == 0 && (control & 0x103f) == 0x3f;
}

uint64_t machine_read_cr2() {
    uint64_t value;
    asm volatile("mov %%cr2, %0" : "=r"(value));
    return value;
}

uint64_t machine_read_cr3() {
    uint64_t value;
    asm volatile("mov %%cr3, %0" : "=r"(value));
    return value;
}

uint64_t machine_read_cr4() {
    uint64_t value;
    asm volatile("mov %%cr4, %0" : "=r"(value));
    return value;
}

void machine_write_cr3(uint64_t value) { asm volatile("mov %0, %%cr3" ::"r"(value) : "memory"); }

uint8_t *machine_low_memory(uint32_t address) {
    auto *memory = reinterpret_cast<uint8_t *>(uintptr_t{address});
    asm("" : "+r"(memory)); // compilers take objects at such addresses for mistakes
    return memory;
}
