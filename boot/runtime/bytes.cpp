#include "boot/runtime/bytes.h"

void (*copy_warning)(const char *text);

namespace {

int digit_value(char character) {
    if (character >= '0' && character <= '9')
        return character - '0';
    const char lower = character | 0x20;
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : 16;
}

} // namespace

uint64_t parse_number(const char *text, const char **end, unsigned base) {
    const bool hexadecimal = text[0] == '0' && (text[1] | 0x20) == 'x' && digit_value(text[2]) < 16;
    if (base == 0)
        base = hexadecimal ? 16 : text[0] == '0' ? 8 : 10;
    if (base == 16 && hexadecimal)
        text += 2;

    uint64_t value = 0;
    for (; static_cast<unsigned>(digit_value(*text)) < base; text++)
        value = value * base + digit_value(*text);
    if (end)
        *end = text;
    return value;
}

int64_t parse_signed_number(const char *text, const char **end, unsigned base) {
    if (*text == '-')
        return static_cast<int64_t>(-parse_number(text + 1, end, base));
    return static_cast<int64_t>(parse_number(text, end, base));
}
