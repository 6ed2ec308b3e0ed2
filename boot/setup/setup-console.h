#pragma once
// Messages on the BIOS's screen and on the early serial port, and keys.
#include <stdint.h>

extern "C" void put_text(const char *text);
// Knows %c, %s, %d, %x and %X with a width, a leading zero and "-".
[[gnu::format(printf, 1, 2)]] void print(const char *format, ...);

char read_key();                     // waits for one
char read_key_for(unsigned seconds); // 0 when none came

[[noreturn]] void halt();
