#pragma once
#include "boot/runtime/boot-parameters.h"

// Asks the BIOS in all ways that it may know how much memory there is.
void probe_memory(boot_params &parameters);
