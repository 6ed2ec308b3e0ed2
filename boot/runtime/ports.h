#pragma once
// All access to I/O ports goes through this table, so that it can be replaced.
#include <stdint.h>

struct PortOperations {
    uint8_t (*in_byte)(uint16_t port);
    void (*out_byte)(uint8_t value, uint16_t port);
    void (*out_word)(uint16_t value, uint16_t port);
};
extern const PortOperations processor_ports;
extern PortOperations ports; // the processor's own unless replaced
