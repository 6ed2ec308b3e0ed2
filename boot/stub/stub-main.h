#pragma once
// Starts the kernel from the firmware: as an application of its own, or on behalf of a boot loader.
#include "boot/runtime/boot-parameters.h"
#include "boot/stub/firmware.h"

// A boot loader passes boot parameters that it has filled; the firmware passes none.
// Ends the image with a status when the kernel can't be started.
[[noreturn]] void efi_stub_entry(EfiHandle image, EfiSystemTable *table, boot_params *parameters);
