#include "boot/setup/setup-console.h"

#include <stdarg.h>

#include "boot/runtime/bytes.h"
#include "boot/runtime/serial-port.h"
#include "boot/setup/bios.h"

namespace {

void put(char character) {
    if (character == '\n')
        put('\r');
    if (serial_base)
        serial_put_byte(static_cast<uint8_t>(character));
    bios(BIOS_VIDEO, {.eax = 0x0e00u | static_cast<uint8_t>(character), .ebx = 0x0007, .ecx = 1});
}

void put_padded(const char *text, int width, bool left, char padding) {
    const int missing = width - static_cast<int>(strlen(text));
    for (int i = 0; i < missing && !left; i++)
        put(padding);
    put_text(text);
    for (int i = 0; i < missing && left; i++)
        put(' ');
}

const char *digits_of(uint32_t value, unsigned base, bool capitals, char *end) {
    const char *digits = capitals ? "0123456789ABCDEF" : "0123456789abcdef";
    *end = 0;
    do
        *--end = digits[value % base];
    while (value /= base);
    return end;
}

bool key_waits() {
    constexpr uint16_t ZERO_FLAG = 0x40;
    return !(bios(BIOS_KEYBOARD, {.eax = 0x0100}).flags & ZERO_FLAG);
}

} // namespace

void put_text(const char *text) {
    while (*text)
        put(*text++);
}

void print(const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    for (; *format; format++) {
        if (*format != '%') {
            put(*format);
            continue;
        }
        const bool left = *++format == '-';
        if (left)
            format++;
        const char padding = *format == '0' ? '0' : ' ';
        int width = 0;
        for (; *format >= '0' && *format <= '9'; format++)
            width = width * 10 + *format - '0';

        char buffer[12];
        char *end = buffer + sizeof buffer - 1;
        switch (*format) {
        case 'c':
            put(static_cast<char>(va_arg(arguments, int)));
            break;
        case 's':
            put_padded(va_arg(arguments, const char *), width, left, ' ');
            break;
        case 'd':
            put_padded(digits_of(va_arg(arguments, unsigned), 10, false, end), width, left, padding);
            break;
        case 'x':
        case 'X':
            put_padded(digits_of(va_arg(arguments, unsigned), 16, *format == 'X', end), width, left, padding);
            break;
        }
    }
    va_end(arguments);
}

char read_key() { return static_cast<char>(bios(BIOS_KEYBOARD, {}).al()); }

char read_key_for(unsigned seconds) {
    // The clock's seconds are in decimal digits; only their change counts.
    const auto current_second = [] {
        return static_cast<uint8_t>(bios(BIOS_CLOCK, {.eax = 0x0200}).edx >> 8);
    };
    for (uint8_t second = current_second(); seconds;) {
        if (key_waits())
            return read_key();
        if (const uint8_t now = current_second(); now != second) {
            second = now;
            seconds--;
        }
    }
    return 0;
}

void halt() {
    for (;;)
        asm volatile("hlt");
}
