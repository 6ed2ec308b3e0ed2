#pragma once
#include "boot/runtime/boot-parameters.h"

// Asks the BIOS in all ways that it may know how much memory there is.
void probe_memory(boot_params &parameters);

// Whether the memory reaches as far as the core will move. True when the BIOS has no table of it.
bool memory_suffices(const boot_params &parameters);
