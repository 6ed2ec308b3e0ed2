#pragma once
// The firmware's view of PCI devices.
#include "boot/stub/device-handles.h"

inline EfiPciIo *pci_device_of(EfiHandle handle) {
    EfiPciIo *device = nullptr;
    return handle_protocol(handle, &device) == EFI_SUCCESS ? device : nullptr;
}

// Reads from the device's configuration space.
inline EfiStatus pci_read_word(EfiPciIo *device, uint32_t offset, uint16_t *ret) {
    return device->PciRead(device, EFI_PCI_WIDTH_16, offset, 1, ret);
}
