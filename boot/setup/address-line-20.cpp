#include "boot/setup/address-line-20.h"

#include "boot/runtime/ports.h"
#include "boot/setup/bios.h"

namespace {

// Whether a word in low memory and the one 1 MiB above it are different ones.
bool is_enabled() {
    constexpr uint16_t UNUSED_VECTOR = 0x200;
    for (uint32_t change = 1; change <= 32; change++) {
        uint32_t before, high;
        asm volatile("push %%ds\n\t"
                     "push %%es\n\t"
                     "xor %%ax, %%ax\n\t"
                     "mov %%ax, %%ds\n\t"
                     "dec %%ax\n\t"
                     "mov %%ax, %%es\n\t"
                     "movl (%%ebx), %0\n\t"
                     "addl %0, %1\n\t"
                     "movl %1, (%%ebx)\n\t"
                     "outb %%al, $0x80\n\t" // takes a moment
                     "xorl %%es:16(%%ebx), %1\n\t"
                     "movl %0, (%%ebx)\n\t"
                     "pop %%es\n\t"
                     "pop %%ds"
                     : "=&c"(before), "=&d"(high)
                     : "b"(uint32_t{UNUSED_VECTOR}), "1"(change)
                     : "eax", "memory", "cc");
        if (high)
            return true;
    }
    return false;
}

constexpr uint16_t KEYBOARD_DATA = 0x60, KEYBOARD_STATUS = 0x64;

bool keyboard_is_ready() {
    constexpr uint8_t OUTPUT_FULL = 0x01, INPUT_FULL = 0x02;
    for (int polls = 100000; polls; polls--) {
        const uint8_t status = ports.in_byte(KEYBOARD_STATUS);
        if (status == 0xff)
            return false; // there is no such controller
        if (status & OUTPUT_FULL)
            ports.in_byte(KEYBOARD_DATA);
        else if (!(status & INPUT_FULL))
            return true;
    }
    return false;
}

void ask_bios() { bios(BIOS_SYSTEM, {.eax = 0x2401}); }

void ask_keyboard_controller() {
    constexpr uint8_t WRITE_OUTPUT_PORT = 0xd1, LINE_ON = 0xdf;
    if (!keyboard_is_ready())
        return;
    ports.out_byte(WRITE_OUTPUT_PORT, KEYBOARD_STATUS);
    keyboard_is_ready();
    ports.out_byte(LINE_ON, KEYBOARD_DATA);
    keyboard_is_ready();
}

void use_fast_gate() {
    constexpr uint16_t SYSTEM_CONTROL = 0x92;
    constexpr uint8_t LINE = 0x02, RESET = 0x01;
    ports.out_byte((ports.in_byte(SYSTEM_CONTROL) | LINE) & ~RESET, SYSTEM_CONTROL);
}

constexpr void (*ways[])() = {ask_bios, ask_keyboard_controller, use_fast_gate};

} // namespace

bool enable_address_line_20() {
    if (is_enabled())
        return true;
    for (const auto try_way : ways) {
        try_way();
        if (is_enabled())
            return true;
    }
    return false;
}
