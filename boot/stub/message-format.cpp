#include "boot/stub/message-format.h"

#include <stdint.h>

namespace {

// Counts everything that it is given and keeps what fits.
class BoundedText {
public:
    BoundedText(char *buffer, size_t size) : buffer_(buffer), size_(size) {}
    ~BoundedText() {
        if (size_ > 0)
            buffer_[length_ < size_ ? length_ : size_ - 1] = 0;
    }

    void put(char character) {
        if (length_ + 1 < size_)
            buffer_[length_] = character;
        length_++;
    }
    void put(const char *characters, size_t count) {
        while (count-- > 0)
            put(*characters++);
    }
    void repeat(char character, int count) {
        while (count-- > 0)
            put(character);
    }
    int length() const { return static_cast<int>(length_); }

private:
    char *buffer_;
    size_t size_;
    size_t length_ = 0;
};

struct Arguments {
    va_list list;
};

enum class Width { Byte, Short, Int, Long };

constexpr int NO_PRECISION = -1;

struct Conversion {
    bool left, plus, space, alternate, zero;
    int width;
    int precision = NO_PRECISION;
    Width size = Width::Int;
    char kind;

    bool has_room(int used, int more) const { return precision < 0 || more <= precision - used; }
};

int number_or_argument(const char *&format, Arguments &arguments) {
    if (*format == '*') {
        format++;
        return va_arg(arguments.list, int);
    }
    int number = 0;
    while (*format >= '0' && *format <= '9')
        number = number * 10 + (*format++ - '0');
    return number;
}

Width parse_size(const char *&format) {
    if (*format == 'h') {
        format++;
        if (*format != 'h')
            return Width::Short;
        format++;
        return Width::Byte;
    }
    if (*format != 'l')
        return Width::Int;
    while (*format == 'l')
        format++;
    return Width::Long;
}

Conversion parse_conversion(const char *&format, Arguments &arguments) {
    Conversion conversion{};
    for (;; format++)
        switch (*format) {
        case '-':
            conversion.left = true;
            continue;
        case '+':
            conversion.plus = true;
            continue;
        case ' ':
            conversion.space = true;
            continue;
        case '#':
            conversion.alternate = true;
            continue;
        case '0':
            conversion.zero = true;
            continue;
        default:
            goto flags_done;
        }
flags_done:
    conversion.width = number_or_argument(format, arguments);
    if (conversion.width < 0) {
        conversion.left = true;
        conversion.width = -conversion.width;
    }
    if (*format == '.') {
        format++;
        conversion.precision = number_or_argument(format, arguments);
    }
    if (conversion.left || conversion.precision >= 0)
        conversion.zero = false;
    conversion.size = parse_size(format);
    conversion.kind = *format;
    if (conversion.kind)
        format++;
    return conversion;
}

// Load options may begin at an odd address.
char16_t unit_at(const char16_t *text) {
    char16_t unit;
    __builtin_memcpy(&unit, text, sizeof unit);
    return unit;
}

struct Utf8Character {
    char bytes[4];
    int length;
};

Utf8Character encode(uint32_t value) {
    const auto tail = [value](int shift) { return static_cast<char>(0x80 | (value >> shift & 0x3f)); };
    if (value < 0x80)
        return {{static_cast<char>(value)}, 1};
    if (value < 0x800)
        return {{static_cast<char>(0xc0 | value >> 6), tail(0)}, 2};
    if (value < 0x10000)
        return {{static_cast<char>(0xe0 | value >> 12), tail(6), tail(0)}, 3};
    return {{static_cast<char>(0xf0 | value >> 18), tail(12), tail(6), tail(0)}, 4};
}

// Takes one character off the text. A surrogate without its other half stands for itself.
Utf8Character next_character(const char16_t *&text) {
    const uint32_t unit = unit_at(text++);
    if ((unit & 0xfc00) == 0xd800)
        if (const uint32_t low = unit_at(text); (low & 0xfc00) == 0xdc00) {
            text++;
            return encode(0x10000 + ((unit & 0x3ff) << 10 | (low & 0x3ff)));
        }
    return encode(unit);
}

// Calls put(bytes, count) for each character up to the precision and returns the length of them all.
// Nothing behind the last character that counts is read: the text need not end with a zero.
template <typename Put> int each_character(const char16_t *text, const Conversion &conversion, Put put) {
    int used = 0;
    while (conversion.has_room(used, 1) && unit_at(text)) {
        const Utf8Character character = next_character(text);
        if (!conversion.has_room(used, character.length))
            break;
        put(character.bytes, character.length);
        used += character.length;
    }
    return used;
}

template <typename Write>
void put_padded(BoundedText &output, const Conversion &conversion, int length, Write write) {
    const int padding = conversion.width - length;
    if (!conversion.left)
        output.repeat(' ', padding);
    write();
    if (conversion.left)
        output.repeat(' ', padding);
}

void put_text(BoundedText &output, const Conversion &conversion, const char *text) {
    int length = 0;
    while (conversion.has_room(length, 1) && text[length])
        length++;
    put_padded(output, conversion, length, [&] { output.put(text, length); });
}

void put_text(BoundedText &output, const Conversion &conversion, const char16_t *text) {
    const int length = each_character(text, conversion, [](const char *, int) {});
    put_padded(output, conversion, length, [&] {
        each_character(text, conversion, [&](const char *bytes, int count) { output.put(bytes, count); });
    });
}

void put_string(BoundedText &output, const Conversion &conversion, const void *text) {
    if (!text)
        put_text(output, conversion, conversion.has_room(0, sizeof "(null)" - 1) ? "(null)" : "");
    else if (conversion.size == Width::Long)
        put_text(output, conversion, static_cast<const char16_t *>(text));
    else
        put_text(output, conversion, static_cast<const char *>(text));
}

void put_character(BoundedText &output, const Conversion &conversion, int value) {
    const Utf8Character character = conversion.size == Width::Long
                                        ? encode(static_cast<char16_t>(value))
                                        : Utf8Character{{static_cast<char>(value)}, 1};
    put_padded(output, conversion, character.length, [&] { output.put(character.bytes, character.length); });
}

int64_t signed_argument(Width size, Arguments &arguments) {
    switch (size) {
    case Width::Byte:
        return static_cast<int8_t>(va_arg(arguments.list, int));
    case Width::Short:
        return static_cast<int16_t>(va_arg(arguments.list, int));
    case Width::Int:
        return va_arg(arguments.list, int);
    default:
        return va_arg(arguments.list, int64_t);
    }
}

uint64_t unsigned_argument(Width size, Arguments &arguments) {
    switch (size) {
    case Width::Byte:
        return static_cast<uint8_t>(va_arg(arguments.list, unsigned));
    case Width::Short:
        return static_cast<uint16_t>(va_arg(arguments.list, unsigned));
    case Width::Int:
        return va_arg(arguments.list, unsigned);
    default:
        return va_arg(arguments.list, uint64_t);
    }
}

// A number is its sign or base prefix, zeros up to the precision or width, and its digits.
void put_number(BoundedText &output, const Conversion &conversion, uint64_t value, unsigned base,
                const char *prefix) {
    const char *alphabet = conversion.kind == 'X' ? "0123456789ABCDEF" : "0123456789abcdef";
    char digits[22]; // 2^64 in octal
    char *first = digits + sizeof digits;
    for (; value; value /= base)
        *--first = alphabet[value % base];
    const int count = static_cast<int>(digits + sizeof digits - first);
    const int prefix_length = static_cast<int>(__builtin_strlen(prefix));

    int wanted = conversion.precision < 0 ? 1 : conversion.precision;
    if (base == 8 && conversion.alternate && wanted <= count)
        wanted = count + 1;
    if (conversion.zero && wanted < conversion.width - prefix_length)
        wanted = conversion.width - prefix_length;
    const int zeros = wanted > count ? wanted - count : 0;

    put_padded(output, conversion, prefix_length + zeros + count, [&] {
        output.put(prefix, prefix_length);
        output.repeat('0', zeros);
        output.put(first, count);
    });
}

void put_signed(BoundedText &output, const Conversion &conversion, int64_t value) {
    const char *sign = value < 0 ? "-" : conversion.plus ? "+" : conversion.space ? " " : "";
    put_number(output, conversion, value < 0 ? -static_cast<uint64_t>(value) : static_cast<uint64_t>(value),
               10, sign);
}

void put_hexadecimal(BoundedText &output, const Conversion &conversion, uint64_t value) {
    const char *prefix = !conversion.alternate || value == 0 ? "" : conversion.kind == 'X' ? "0X" : "0x";
    put_number(output, conversion, value, 16, prefix);
}

// False for a conversion that doesn't exist.
bool put_conversion(BoundedText &output, Conversion conversion, Arguments &arguments) {
    switch (conversion.kind) {
    case '%':
        output.put('%');
        return true;
    case 'c':
        put_character(output, conversion, va_arg(arguments.list, int));
        return true;
    case 's':
        put_string(output, conversion, va_arg(arguments.list, const void *));
        return true;
    case 'd':
    case 'i':
        put_signed(output, conversion, signed_argument(conversion.size, arguments));
        return true;
    case 'u':
        put_number(output, conversion, unsigned_argument(conversion.size, arguments), 10, "");
        return true;
    case 'o':
        put_number(output, conversion, unsigned_argument(conversion.size, arguments), 8, "");
        return true;
    case 'x':
    case 'X':
        put_hexadecimal(output, conversion, unsigned_argument(conversion.size, arguments));
        return true;
    case 'p':
        if (conversion.precision < 0)
            conversion.precision = 16;
        conversion.zero = false;
        put_number(output, conversion, va_arg(arguments.list, uint64_t), 16, "");
        return true;
    default:
        return false;
    }
}

} // namespace

int stub_vformat(char *buffer, size_t size, const char *format, va_list list) {
    Arguments arguments;
    va_copy(arguments.list, list);
    BoundedText output(buffer, size);
    while (*format) {
        if (*format != '%') {
            output.put(*format++);
            continue;
        }
        format++;
        if (!put_conversion(output, parse_conversion(format, arguments), arguments))
            break;
    }
    va_end(arguments.list);
    return output.length();
}

int stub_format(char *buffer, size_t size, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = stub_vformat(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}
