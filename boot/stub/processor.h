#pragma once
// The two steps of the stub's way out that only the real processor can take.
#include "boot/runtime/boot-parameters.h"

// Runs the trampoline's code at this place, which changes the paging depth and goes on with the new top-level
// table.
void processor_change_paging_depth(uint64_t code, uint64_t new_top_table);

// Starts the kernel the way that the boot protocol prescribes for 64-bit mode.
[[noreturn]] void processor_enter_kernel(uint64_t entry, boot_params *parameters);
