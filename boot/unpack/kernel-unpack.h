#pragma once
// Turns the compressed payload into a kernel that can be entered.
#include <stdint.h>

#include "boot/unpack/payload-facts.h"

using UnpackErrorReporter = void (*)(const char *text);
constexpr uint64_t UNPACK_FAILED = ~0ull;

// Unpacks to the output address, which has kernel_room(payload_facts) bytes, and relocates for the virtual
// address, given as an offset from KERNEL_VIRTUAL_BASE. The result is the entry's offset from the output
// address.
uint64_t unpack_kernel_payload(uint64_t output, uint64_t virtual_address, UnpackErrorReporter report);
