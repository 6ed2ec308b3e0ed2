#pragma once
// Copies the option ROMs of PCI devices for the kernel, which can't read them later.
#include "boot/runtime/boot-parameters.h"

void stub_capture_option_roms(boot_params &parameters);
