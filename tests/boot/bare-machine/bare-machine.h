#pragma once
// Stands in for a machine without an operating system: low memory, I/O ports, control registers and the
// image's marks.
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "boot/runtime/boot-parameters.h"
#include "boot/unpack/payload-facts.h"

// The end of a machine that stopped, thrown out of the code that stopped it.
struct Halted {};

// Everything starts anew with each machine. There is one at a time.
class BareMachine {
public:
    BareMachine();
    ~BareMachine();
    BareMachine(const BareMachine &) = delete;

    boot_params parameters{};
    void set_command_line(const std::string &text);

    std::vector<uint8_t> low_memory;
    template <typename T> void put(uint32_t address, const T &value) {
        __builtin_memcpy(low_memory.data() + address, &value, sizeof value);
    }

    uint64_t cr3 = 0, cr4 = 0;

    // Serial ports answer at these places and keep what was written.
    struct SerialPort {
        uint8_t line_control = 0;
        uint16_t divisor = 0;
        std::string text;
    };
    std::map<uint16_t, SerialPort> serial_ports;
    std::vector<uint8_t> timer_answers; // what the timer's port will give, in order
    std::map<uint8_t, uint8_t> display_registers;

    // What a piece of code prints before the machine stops; the test fails when it doesn't stop.
    template <typename Code> std::string last_words(Code code) {
        use_serial_console();
        try {
            code();
        } catch (Halted) {
            return serial_ports[0x3f8].text;
        }
        return "still alive";
    }
    void use_serial_console();

private:
    std::string command_line_;
    uint8_t display_index_ = 0;

    static uint8_t in_byte(uint16_t port);
    static void out_byte(uint8_t value, uint16_t port);
};
extern BareMachine *bare_machine;

// The image's constant, which tests may set.
extern PayloadFacts test_payload asm("payload_facts");
