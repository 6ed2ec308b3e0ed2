#pragma once
// Stands in for the processor's privileged instructions and for the parts of the image that need the real
// machine.
#include <string>

#include "boot/unpack/kernel-unpack.h"

struct FakeMachine {
    bool offers_five_levels = false, uses_five_levels = false;
    uint64_t top_table = 0;
    uint64_t switched_with = 0, switched_to = 0; // the code and the table of a change of the paging depth
    uint64_t entropy = 0;

    bool payload_is_damaged = false;
    uint64_t kernel_address = 0, kernel_virtual_address = 0; // where the kernel was unpacked
};
extern FakeMachine machine;
constexpr uint64_t FAKE_ENTRY_OFFSET = 0x1230;
