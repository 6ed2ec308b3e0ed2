#include "boot/stub/option-roms.h"

#include "boot/runtime/bytes.h"
#include "boot/stub/pci-devices.h"
#include "boot/stub/setup-data.h"
#include "boot/stub/stub-log.h"

namespace {

constexpr uint64_t LARGEST_ROM = 0x1000000;
constexpr uint32_t PCI_VENDOR = 0, PCI_DEVICE = 2;

struct RomNode {
    setup_data_node head;
    uint16_t vendor;
    uint16_t device_id;
    uint64_t size;
    uint64_t segment;
    uint64_t bus;
    uint64_t device;
    uint64_t function;
    uint8_t image[];
};
static_assert(offsetof(RomNode, size) == 24 && sizeof(RomNode) == 64);

// None when the device has no usable ROM or doesn't say what and where it is.
OwnedPool<RomNode> copy_rom(EfiPciIo *device) {
    const uint64_t size = device->RomSize;
    if (!device->RomImage || size == 0 || size > LARGEST_ROM)
        return {};
    OwnedPool<RomNode> rom;
    if (stub_pool_alloc(sizeof(RomNode) + size, rom) != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Failed to allocate memory for 'rom'\n");
        return {};
    }
    *rom = {
        .head =
            {
                .type = SETUP_PCI,
                .len = static_cast<uint32_t>(sizeof(RomNode) - sizeof(setup_data_node) + size),
            },
        .size = size,
    };
    if (pci_read_word(device, PCI_VENDOR, &rom->vendor) != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Failed to read rom->vendor\n");
        return {};
    }
    if (pci_read_word(device, PCI_DEVICE, &rom->device_id) != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Failed to read rom->devid\n");
        return {};
    }
    if (device->GetLocation(device, &rom->segment, &rom->bus, &rom->device, &rom->function) != EFI_SUCCESS)
        return {};
    memcpy(rom->image, device->RomImage, size);
    return rom;
}

} // namespace

void stub_capture_option_roms(boot_params &parameters) {
    DeviceHandles handles;
    if (handles.find<EfiPciIo>() != EFI_SUCCESS)
        return;
    SetupDataTail tail(parameters);
    for (EfiHandle handle : handles) {
        EfiPciIo *device = pci_device_of(handle);
        if (!device)
            continue;
        if (OwnedPool<RomNode> rom = copy_rom(device))
            tail.append(rom.release()->head);
    }
}
