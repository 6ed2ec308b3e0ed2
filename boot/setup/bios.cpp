#include "boot/setup/bios.h"

extern "C" {
BiosRegisters bios_registers;
void bios_interrupt(uint8_t number);
}

BiosRegisters bios(uint8_t interrupt, BiosRegisters registers) {
    bios_registers = registers;
    if (!registers.es)
        bios_registers.es = data_segment();
    bios_interrupt(interrupt);
    return bios_registers;
}

uint16_t data_segment() {
    uint16_t segment;
    asm("mov %%ds, %0" : "=r"(segment));
    return segment;
}

uint32_t linear_address(const void *object) {
    return data_segment() * 16u + reinterpret_cast<uintptr_t>(object);
}

void copy_from_linear(void *to, uint32_t address, uint16_t size) {
    auto *target = static_cast<uint8_t *>(to);
    for (; size; size--, address++) {
        asm volatile("mov %1, %%fs\n\tmovb %%fs:(%2), %0"
                     : "=q"(*target)
                     : "r"(static_cast<uint16_t>(address >> 4)), "r"(address & 0xf));
        target++;
    }
}
