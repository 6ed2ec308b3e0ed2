#include "boot/runtime/serial-port.h"

#include "boot/runtime/bytes.h"
#include "boot/runtime/command-line.h"
#include "boot/runtime/ports.h"

uint16_t serial_base;

namespace {

enum : uint16_t {
    DATA = 0,
    INTERRUPT_ENABLE = 1,
    FIFO_CONTROL = 2,
    LINE_CONTROL = 3,
    MODEM_CONTROL = 4,
    LINE_STATUS = 5
};
constexpr uint8_t EIGHT_BITS = 0x03, DIVISOR_LATCH = 0x80, READY_AND_REQUEST = 0x03, TRANSMITTER_EMPTY = 0x20;
constexpr uint16_t FIRST_PORT = 0x3f8, SECOND_PORT = 0x2f8;
constexpr uint32_t FASTEST = 115200, DEFAULT_BAUD = 9600;

bool skip(const char *&text, const char *prefix) {
    const size_t length = strlen(prefix);
    if (strncmp(text, prefix, length) != 0)
        return false;
    text += length;
    return true;
}

uint32_t read_baud(const char *text) {
    const auto baud = static_cast<uint32_t>(parse_number(text, nullptr, 0));
    return baud ? baud : DEFAULT_BAUD;
}

// "serial", "serial,0x2e8,57600", "ttyS1,115200", "serial,ttyS0"
void configure_from_earlyprintk(const char *text) {
    uint16_t port = 0;
    const bool serial = skip(text, "serial");
    if (serial)
        port = FIRST_PORT;
    const bool item_follows = skip(text, ",");

    if (serial && item_follows && strncmp(text, "0x", 2) == 0) {
        port = static_cast<uint16_t>(parse_number(text, &text, 16));
        if (!port)
            port = FIRST_PORT;
    } else if (skip(text, "ttyS")) {
        port = *text == '1' ? SECOND_PORT : FIRST_PORT;
        if (*text)
            text++;
    }
    skip(text, ",");
    if (port)
        early_uart_init(port, read_baud(text));
}

uint32_t current_baud(uint16_t port) {
    const uint8_t line_control = ports.in_byte(port + LINE_CONTROL);
    ports.out_byte(line_control | DIVISOR_LATCH, port + LINE_CONTROL);
    const uint8_t low = ports.in_byte(port + DATA);
    const uint32_t divisor = low | ports.in_byte(port + INTERRUPT_ENABLE) << 8;
    ports.out_byte(line_control, port + LINE_CONTROL);
    return divisor ? FASTEST / divisor : DEFAULT_BAUD;
}

// "uart8250,io,0x3f8,115200n8"
void configure_from_console(const char *text) {
    if (!skip(text, "uart8250,io,") && !skip(text, "uart,io,"))
        return;
    const auto port = static_cast<uint16_t>(parse_number(text, &text, 0));
    if (port)
        early_uart_init(port, skip(text, ",") ? read_baud(text) : current_baud(port));
}

} // namespace

void early_uart_configure() {
    char value[64];
    if (boot_cmdline_find_value("earlyprintk", value, 32) > 0)
        configure_from_earlyprintk(value);
    if (!serial_base && boot_cmdline_find_value("console", value, sizeof value) > 0)
        configure_from_console(value);
}

void early_uart_init(uint16_t port, uint32_t baud) {
    const uint32_t divisor = baud < FASTEST ? FASTEST / baud : 1;
    ports.out_byte(EIGHT_BITS, port + LINE_CONTROL);
    ports.out_byte(0, port + INTERRUPT_ENABLE);
    ports.out_byte(0, port + FIFO_CONTROL);
    ports.out_byte(READY_AND_REQUEST, port + MODEM_CONTROL);

    const uint8_t line_control = ports.in_byte(port + LINE_CONTROL);
    ports.out_byte(line_control | DIVISOR_LATCH, port + LINE_CONTROL);
    ports.out_byte(static_cast<uint8_t>(divisor), port + DATA);
    ports.out_byte(static_cast<uint8_t>(divisor >> 8), port + INTERRUPT_ENABLE);
    ports.out_byte(line_control & ~DIVISOR_LATCH, port + LINE_CONTROL);
    serial_base = port;
}

void serial_put_byte(uint8_t byte) {
    for (int polls = 0xffff; polls && !(ports.in_byte(serial_base + LINE_STATUS) & TRANSMITTER_EMPTY);
         polls--)
        __builtin_ia32_pause();
    ports.out_byte(byte, serial_base + DATA);
}
