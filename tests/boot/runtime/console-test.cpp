/*
 * Checks the early console: which serial port and speed the command line chooses, how the text
 * screen scrolls, and what the printing functions write. A BareMachine takes the place of the
 * hardware and records port settings, screen memory and display registers. The console must first
 * be directed to a screen or port, after which everything printed can be read back there.
 */
#include "boot/runtime/boot-console.h"

#include <gtest/gtest.h>

#include "boot/runtime/serial-port.h"
#include "tests/boot/bare-machine/bare-machine.h"

namespace {

TEST(SerialPort, IsChosenOnTheCommandLine) {
    // Set on every port beforehand, so a case can tell that a divisor was left alone.
    constexpr uint16_t AS_IT_WAS = 7;
    // The divisor is 115200 divided by the speed: 9600 gives 12, 57600 gives 2. A higher speed
    // would give 0 and is held at 1. A missing or zero speed means 9600, except for a console=
    // setting without one, which keeps the port as it was. earlyprintk goes before console.
    for (const auto &[line, port, divisor] :
         std::initializer_list<std::tuple<const char *, uint16_t, uint16_t>>{
             {"earlyprintk=serial", 0x3f8, 12},
             {"earlyprintk=ttyS1,115200", 0x2f8, 1},
             {"earlyprintk=ttyS0,0x2580", 0x3f8, 12},
             {"earlyprintk=ttyS", 0x3f8, 12},
             {"earlyprintk=serial,ttyS1,57600", 0x2f8, 2},
             {"earlyprintk=serial,0x2e8,57600", 0x2e8, 2},
             {"earlyprintk=serial,0x0,57600", 0x3f8, 2},
             {"earlyprintk=ttyS0,1000000", 0x3f8, 1}, // faster than the port can be
             {"earlyprintk=vga", 0, 0},
             {"console=uart8250,io,0x3f8", 0x3f8, AS_IT_WAS},
             {"console=uart,io,0x2f8,9600n8", 0x2f8, 12},
             {"console=uart,io,0x2f8,0", 0x2f8, 12},
             {"console=ttyS0", 0, 0},
             {"console=uart,io,0x2f8 earlyprintk=ttyS0,38400", 0x3f8, 3},
         }) {
        BareMachine machine;
        for (const uint16_t place : {0x3f8, 0x2f8, 0x2e8})
            machine.serial_ports[place].divisor = AS_IT_WAS;
        machine.set_command_line(line);
        early_uart_configure();
        EXPECT_EQ(serial_base, port) << line;
        // Port 0 means that no serial port was chosen.
        if (port) {
            EXPECT_EQ(machine.serial_ports[port].divisor, divisor) << line;
            // Eight data bits, no parity, one stop bit. The bit that opens access to the divisor
            // must be off again, or the port couldn't send.
            EXPECT_EQ(machine.serial_ports[port].line_control, 0x03) << line;
        }
    }
}

// The characters of a screen of 4 x 3, line after line.
std::string text_of(const std::vector<uint8_t> &memory) {
    std::string text;
    // A character takes two bytes, the second being its colour, which is skipped.
    for (size_t i = 0; i < 2 * 4 * 3; i += 2)
        text += static_cast<char>(memory[0xb8000 + i]);
    return text;
}

TEST(TextScreen, ScrollsAndKeepsTheCursor) {
    BareMachine machine;
    screen_info &screen = machine.parameters.screen_info;
    screen = {.orig_x = 0, .orig_y = 1, .orig_video_cols = 4, .orig_video_lines = 3};
    for (int i = 0; i < 2 * 4 * 3; i += 2)
        machine.put(0xb8000 + i, uint16_t{0x0700 | '.'});
    boot_console_use_screen(machine.parameters);

    boot_console_puts("ab");
    EXPECT_EQ(text_of(machine.low_memory), "....ab......");
    // "cd" fills the second line, "12" goes to the third, and the line break there pushes the top
    // line out.
    boot_console_puts("cd12\n");
    EXPECT_EQ(text_of(machine.low_memory), "abcd12..    ");
    EXPECT_EQ(screen.orig_x, 0);
    EXPECT_EQ(screen.orig_y, 2);
    EXPECT_EQ(machine.display_registers, (std::map<uint8_t, uint8_t>{{14, 0}, {15, 8}}));
    EXPECT_EQ(machine.low_memory[0xb8000 + 1], 0x07);

    // A boot loader's position outside of the screen must not lead outside of its memory.
    screen.orig_x = screen.orig_y = 200;
    boot_console_puts("!");
    // The position was drawn in to the last cell. Writing there fills the line, so the screen
    // scrolls and the mark ends up one line higher.
    EXPECT_EQ(text_of(machine.low_memory), "12..   !    ");
}

TEST(Console, PrintsNumbersAndWarnings) {
    BareMachine machine;
    machine.use_serial_console();
    boot_console_puthex(0xc0ffee);
    boot_console_puts(" ");
    boot_console_putdec(0);
    boot_warn("careful");
    // Hexadecimal numbers have all 16 digits, zero still prints one digit, and each line break
    // gets a carriage return.
    EXPECT_EQ(machine.serial_ports[0x3f8].text, "0000000000c0ffee 0\r\n\r\ncareful\r\n\r\n");
    EXPECT_TRUE(
        machine.last_words([] { boot_die("over"); }).ends_with("\r\n\r\nover\r\n\r\n -- System halted"));
}

} // namespace
