#pragma once
// The services of the BIOS, and memory outside of the one segment in which this program runs.
#include <stdint.h>

struct BiosRegisters {
    uint32_t eax, ebx, ecx, edx, esi, edi;
    uint16_t es, flags;

    bool failed() const { return flags & 1; } // the carry flag
    uint8_t al() const { return static_cast<uint8_t>(eax); }
    uint8_t ah() const { return static_cast<uint8_t>(eax >> 8); }
    uint16_t ax() const { return static_cast<uint16_t>(eax); }
};

enum : uint8_t { BIOS_VIDEO = 0x10, BIOS_SYSTEM = 0x15, BIOS_KEYBOARD = 0x16, BIOS_CLOCK = 0x1a };
BiosRegisters bios(uint8_t interrupt, BiosRegisters registers);

uint16_t data_segment();
uint32_t linear_address(const void *object);

void copy_from_linear(void *to, uint32_t address, uint16_t size);
template <typename T> T read_linear(uint32_t address) {
    T value;
    copy_from_linear(&value, address, sizeof value);
    return value;
}
