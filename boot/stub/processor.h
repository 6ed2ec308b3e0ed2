#pragma once
// The few things that need the processor's privileged instructions, apart from everything that decides about them.
#include "boot/runtime/boot-parameters.h"

bool processor_offers_five_levels();
bool processor_uses_five_levels();
uint64_t processor_top_table();

// Runs the trampoline's code at this place, which changes the paging depth and goes on with the new top-level table.
void processor_change_paging_depth(uint64_t code, uint64_t new_top_table);

// Starts the kernel the way that the boot protocol prescribes for 64-bit mode.
[[noreturn]] void processor_enter_kernel(uint64_t entry, boot_params *parameters);

[[noreturn]] void processor_halt();
