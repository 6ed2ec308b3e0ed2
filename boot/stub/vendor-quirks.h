#pragma once
// What the firmware of one vendor has to be asked for, or told, before the kernel can drive its machines.
#include "boot/runtime/boot-parameters.h"

void stub_apply_vendor_quirks(boot_params &parameters);
