#include "boot/stub/stub-log.h"

#include "boot/stub/firmware.h"

int stub_log_level = STUB_LOG_DEFAULT;

namespace {

constexpr char LEVEL_MARK = 1;
constexpr int NO_LEVEL = -1;

int level_of(const char *message) {
    return message[0] == LEVEL_MARK && message[1] >= '0' && message[1] <= '7' ? message[1] - '0' : NO_LEVEL;
}

// The length of a well-formed sequence of 2 to 4 bytes, whose value is stored; else 0.
int decode_sequence(const char *text, uint32_t *value) {
    static constexpr struct {
        uint8_t mask, lead;
        uint32_t lowest;
    } forms[] = {{0xe0, 0xc0, 0x80}, {0xf0, 0xe0, 0x800}, {0xf8, 0xf0, 0x10000}};

    const auto *bytes = reinterpret_cast<const uint8_t *>(text);
    for (int tail = 1; const auto &form : forms) {
        if ((bytes[0] & form.mask) == form.lead) {
            uint32_t result = bytes[0] & ~form.mask & 0xff;
            for (int i = 1; i <= tail; i++) {
                if ((bytes[i] & 0xc0) != 0x80)
                    return 0;
                result = result << 6 | (bytes[i] & 0x3f);
            }
            const bool surrogate = result >= 0xd800 && result <= 0xdfff;
            if (result < form.lowest || result > 0x10ffff || surrogate)
                return 0;
            *value = result;
            return tail + 1;
        }
        tail++;
    }
    return 0;
}

// Collects UTF-16 units and hands them to the console in pieces.
class ConsoleWriter {
public:
    ~ConsoleWriter() { flush(); }

    void put(uint32_t character) {
        if (character >= 0x10000) {
            units_[count_++] = static_cast<char16_t>((character >> 10) + 0xd7c0);
            units_[count_++] = static_cast<char16_t>((character & 0x3ff) + 0xdc00);
        } else {
            if (character == '\n')
                units_[count_++] = '\r';
            units_[count_++] = static_cast<char16_t>(character);
        }
        if (count_ > FULL)
            flush();
    }

private:
    static constexpr int FULL = 125; // leaves room for one more pair and the zero

    void flush() {
        if (count_ == 0)
            return;
        units_[count_] = 0;
        stub_con_out(units_);
        count_ = 0;
    }

    char16_t units_[128];
    int count_ = 0;
};

} // namespace

void stub_con_out(const char16_t *text) { system_table->ConOut->OutputString(system_table->ConOut, text); }

void stub_puts(const char *text) {
    ConsoleWriter console;
    while (*text) {
        uint32_t character = static_cast<uint8_t>(*text);
        const int length = decode_sequence(text, &character);
        console.put(character);
        text += length ? length : 1;
    }
}

int stub_log(const char *format, ...) {
    const int level = level_of(format);
    if (level >= stub_log_level)
        return 0;
    if (level != NO_LEVEL)
        stub_puts("EFI stub: ");
    if (format[0] == LEVEL_MARK && format[1])
        format += 2;

    char text[256];
    va_list arguments;
    va_start(arguments, format);
    const int length = stub_vformat(text, sizeof text, format, arguments);
    va_end(arguments);

    stub_puts(text);
    if (length < static_cast<int>(sizeof text))
        return length;
    stub_puts("[Message truncated]\n");
    return -1;
}

void stub_decompress_failed(const char *text) { stub_log(STUB_WARNING "Decompression failed: %s\n", text); }
