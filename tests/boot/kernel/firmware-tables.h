#pragma once
// Reports what the boot stub has left for the kernel among the tables of UEFI firmware.
#include "boot/runtime/boot-parameters.h"

void report_firmware_tables(const boot_params &parameters);
