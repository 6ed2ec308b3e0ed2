#include "boot/runtime/ports.h"

namespace {

uint8_t in_byte(uint16_t port) {
    uint8_t value;
    asm volatile("inb %1, %0" : "=a"(value) : "Nd"(port));
    return value;
}

void out_byte(uint8_t value, uint16_t port) { asm volatile("outb %0, %1" ::"a"(value), "Nd"(port)); }

void out_word(uint16_t value, uint16_t port) { asm volatile("outw %0, %1" ::"a"(value), "Nd"(port)); }

} // namespace

constexpr PortOperations processor_ports{in_byte, out_byte, out_word};
constinit PortOperations ports = processor_ports;
