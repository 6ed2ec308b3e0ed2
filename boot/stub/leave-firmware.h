#pragma once
// The way out of the firmware's boot services. Once through, no service may be called any more.
#include "boot/runtime/boot-parameters.h"
#include "boot/stub/firmware-memory.h"

// Sees the memory map just before the firmware is left; called again when the map had to be read again.
using MapCallback = EfiStatus (*)(StubMemoryMap &map, void *private_data);

EfiStatus exit_boot(EfiHandle image, void *private_data, MapCallback callback);

// Tells the kernel where the system table and the memory map are. The private data are the boot parameters.
EfiStatus stub_record_efi_info(StubMemoryMap &map, void *private_data);

// Keeps devices from writing to memory that the kernel is about to use.
void stub_pci_disable_busmaster();
