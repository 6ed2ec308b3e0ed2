#include "boot/runtime/boot-console.h"

#include "boot/runtime/bytes.h"
#include "boot/runtime/machine.h"
#include "boot/runtime/ports.h"
#include "boot/runtime/serial-port.h"

TextScreen text_screen;

namespace {

constexpr uint8_t CURSOR_HIGH = 14, CURSOR_LOW = 15;

class Cursor {
public:
    Cursor() : info_(boot_parameters->screen_info) {
        // The boot loader's values are taken over unchecked.
        x_ = info_.orig_x < text_screen.columns ? info_.orig_x : text_screen.columns - 1;
        y_ = info_.orig_y < text_screen.lines ? info_.orig_y : text_screen.lines - 1;
    }

    void put(char character) {
        if (character == '\n') {
            start_line();
            return;
        }
        text_screen.memory[2 * position()] = static_cast<uint8_t>(character);
        if (++x_ == text_screen.columns)
            start_line();
    }

    void store() {
        info_.orig_x = static_cast<uint8_t>(x_);
        info_.orig_y = static_cast<uint8_t>(y_);
        set_register(CURSOR_HIGH, static_cast<uint8_t>(position() >> 8));
        set_register(CURSOR_LOW, static_cast<uint8_t>(position()));
    }

private:
    int position() const { return y_ * text_screen.columns + x_; }

    void start_line() {
        x_ = 0;
        if (++y_ < text_screen.lines)
            return;
        y_--;
        const int line_size = 2 * text_screen.columns;
        uint8_t *last_line = text_screen.memory + y_ * line_size;
        memmove(text_screen.memory, text_screen.memory + line_size, y_ * line_size);
        for (int i = 0; i < line_size; i += 2)
            last_line[i] = ' ';
    }

    static void set_register(uint8_t number, uint8_t value) {
        ports.out_byte(number, text_screen.index_port);
        ports.out_byte(value, text_screen.index_port + 1);
    }

    screen_info &info_;
    int x_, y_;
};

} // namespace

void boot_console_use_screen(const boot_params &parameters) {
    constexpr uint8_t MONOCHROME = 7;
    const screen_info &info = parameters.screen_info;
    const bool monochrome = info.orig_video_mode == MONOCHROME;
    text_screen = {
        .memory = machine_low_memory(monochrome ? 0xb0000 : 0xb8000),
        .index_port = static_cast<uint16_t>(monochrome ? 0x3b4 : 0x3d4),
        .lines = info.orig_video_lines,
        .columns = info.orig_video_cols,
    };
}

void boot_console_puts(const char *text) {
    if (serial_base)
        for (const char *next = text; *next; next++) {
            if (*next == '\n')
                serial_put_byte('\r');
            serial_put_byte(static_cast<uint8_t>(*next));
        }
    if (!text_screen.lines || !text_screen.columns)
        return;
    Cursor cursor;
    while (*text)
        cursor.put(*text++);
    cursor.store();
}

void boot_console_putnum(uint64_t value, unsigned base, unsigned minimum_digits) {
    char text[65];
    char *start = text + sizeof text - 1;
    *start = 0;
    for (unsigned digits = 0; value || digits < minimum_digits; digits++, value /= base)
        *--start = "0123456789abcdef"[value % base];
    boot_console_puts(start);
}

void boot_warn(const char *text) {
    boot_console_puts("\n\n");
    boot_console_puts(text);
    boot_console_puts("\n\n");
}

void boot_die(const char *text) {
    boot_warn(text);
    boot_console_puts(" -- System halted");
    machine_halt();
}
