#include "tests/boot/bare-machine/bare-machine.h"

#include "boot/runtime/boot-console.h"
#include "boot/runtime/heap.h"
#include "boot/runtime/machine.h"
#include "boot/runtime/ports.h"
#include "boot/runtime/processor-features.h"
#include "boot/runtime/serial-port.h"
#include "boot/unpack/library-call.h"
#include "boot/unpack/paging-depth.h"

BareMachine *bare_machine;
PayloadFacts test_payload;

BareMachine::BareMachine() : low_memory(0x110000) {
    bare_machine = this;
    boot_parameters = &parameters;
    ports = {.in_byte = in_byte, .out_byte = out_byte, .out_word = nullptr};
    serial_base = 0;
    text_screen = {};
    paging_l5_active = 0;
    cpu_facts = {};
    boot_heap_use_own_area();
}

BareMachine::~BareMachine() {
    bare_machine = nullptr;
    boot_parameters = nullptr;
}

void BareMachine::set_command_line(const std::string &text) {
    command_line_ = text;
    const uint64_t address = address_of(command_line_.c_str());
    parameters.hdr.cmd_line_ptr = static_cast<uint32_t>(address);
    parameters.ext_cmd_line_ptr = static_cast<uint32_t>(address >> 32);
}

void BareMachine::use_serial_console() {
    serial_ports[0x3f8];
    serial_base = 0x3f8;
}

uint8_t BareMachine::in_byte(uint16_t port) {
    constexpr uint8_t TRANSMITTER_EMPTY = 0x20;
    BareMachine &machine = *bare_machine;
    if (port == 0x40) {
        const uint8_t answer = machine.timer_answers.at(0);
        machine.timer_answers.erase(machine.timer_answers.begin());
        return answer;
    }
    const auto serial = machine.serial_ports.find(port & ~7);
    if (serial == machine.serial_ports.end())
        return 0xff;
    const bool divisor = serial->second.line_control & 0x80;
    switch (port & 7) {
    case 0:
        return divisor ? static_cast<uint8_t>(serial->second.divisor) : 0;
    case 1:
        return divisor ? static_cast<uint8_t>(serial->second.divisor >> 8) : 0;
    case 3:
        return serial->second.line_control;
    case 5:
        return TRANSMITTER_EMPTY;
    default:
        return 0;
    }
}

void BareMachine::out_byte(uint8_t value, uint16_t port) {
    BareMachine &machine = *bare_machine;
    if (port == 0x3d4)
        machine.display_index_ = value;
    if (port == 0x3d5)
        machine.display_registers[machine.display_index_] = value;
    const auto serial = machine.serial_ports.find(port & ~7);
    if (serial == machine.serial_ports.end())
        return;
    const bool divisor = serial->second.line_control & 0x80;
    switch (port & 7) {
    case 0:
        if (divisor)
            serial->second.divisor = static_cast<uint16_t>((serial->second.divisor & 0xff00) | value);
        else
            serial->second.text += static_cast<char>(value);
        break;
    case 1:
        if (divisor)
            serial->second.divisor = static_cast<uint16_t>((serial->second.divisor & 0xff) | value << 8);
        break;
    case 3:
        serial->second.line_control = value;
        break;
    }
}

void machine_halt() { throw Halted{}; }
bool machine_start_fpu() { return true; }
uint64_t machine_read_cr2() { return 0; }
uint64_t machine_read_cr3() { return bare_machine->cr3; }
uint64_t machine_read_cr4() { return bare_machine->cr4; }
void machine_write_cr3(uint64_t value) { bare_machine->cr3 = value; }
uint8_t *machine_low_memory(uint32_t address) { return bare_machine->low_memory.data() + address; }

// An ordinary program may call the library as it is.
LibraryCall::LibraryCall() = default;
LibraryCall::~LibraryCall() = default;
