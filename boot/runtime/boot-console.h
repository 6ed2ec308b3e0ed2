#pragma once
// Text output without any firmware: the early serial port and the text screen.
#include <stdint.h>

#include "boot/runtime/boot-parameters.h"

// Takes the place and size of the text screen from the boot parameters. Without a call only the serial port is written.
void boot_console_use_screen(const boot_params &parameters);

void boot_console_puts(const char *text);
void boot_console_putnum(uint64_t value, unsigned base, unsigned minimum_digits);
inline void boot_console_puthex(uint64_t value) { boot_console_putnum(value, 16, 16); }
inline void boot_console_putdec(uint64_t value) { boot_console_putnum(value, 10, 1); }

void boot_warn(const char *text);
[[noreturn]] void boot_die(const char *text);
