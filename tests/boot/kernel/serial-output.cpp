/*
 * Writes text byte by byte to the port and builds numbers and "name=value" lines on top of that.
 */
#include "tests/boot/kernel/serial-output.h"

void put(const char *text) {
    constexpr uint16_t FIRST_PORT = 0x3f8;
    for (; *text; text++)
        asm volatile("outb %0, %1" ::"a"(*text), "Nd"(FIRST_PORT));
}

void put_number(uint64_t value, unsigned base) {
    // Holds the 64 digits of the largest value in base 2 and the final zero. Digits are filled in
    // from the end, the lowest first.
    char text[72];
    char *start = text + sizeof text - 1;
    *start = 0;
    // Tests after the first digit, so that 0 prints as "0".
    do
        *--start = "0123456789abcdef"[value % base];
    while (value /= base);
    put(base == 16 ? "0x" : "");
    put(start);
}

void report(const char *name, const char *value) {
    put(name);
    put("=");
    put(value);
    put("\n");
}

void report(const char *name, uint64_t value, unsigned base) {
    put(name);
    put("=");
    put_number(value, base);
    put("\n");
}
