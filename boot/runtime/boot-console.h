#pragma once
// Text output without any firmware: the early serial port and the text screen.
#include <stdint.h>

#include "boot/runtime/boot-parameters.h"

// Without lines or columns only the serial port is written.
struct TextScreen {
    uint8_t *memory;     // a character and its attribute, alternating
    uint16_t index_port; // of the display controller; its data port follows
    uint8_t lines, columns;
};
extern TextScreen text_screen;
void boot_console_use_screen(const boot_params &parameters);

void boot_console_puts(const char *text);
void boot_console_putnum(uint64_t value, unsigned base, unsigned minimum_digits);
inline void boot_console_puthex(uint64_t value) { boot_console_putnum(value, 16, 16); }
inline void boot_console_putdec(uint64_t value) { boot_console_putnum(value, 10, 1); }

void boot_warn(const char *text);
[[noreturn]] void boot_die(const char *text);
