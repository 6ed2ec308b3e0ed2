#include "boot/stub/leave-firmware.h"

#include "boot/stub/pci-devices.h"
#include "boot/stub/stub-log.h"
#include "boot/stub/stub-options.h"

namespace {

constexpr uint32_t PCI_COMMAND = 0x04, PCI_CLASS = 0x0a;
constexpr uint16_t PCI_BUS_MASTER = 0x4;
constexpr uint32_t EFI_LOADER_64 = 0x34364c45; // "EL64"
constexpr uint16_t CLASS_VGA = 0x0300, CLASS_PCI_BRIDGE = 0x0604;

bool read_word(EfiPciIo *device, uint32_t offset, uint16_t *ret) {
    return pci_read_word(device, offset, ret) == EFI_SUCCESS;
}

// Drivers stop their devices when they are taken off them. Devices on the root bus and displays stay as they
// are.
void disconnect_driver(EfiHandle handle) {
    EfiPciIo *device = pci_device_of(handle);
    uint64_t segment, bus, number, function;
    if (!device || device->GetLocation(device, &segment, &bus, &number, &function) != EFI_SUCCESS || bus == 0)
        return;
    uint16_t device_class;
    if (read_word(device, PCI_CLASS, &device_class) && device_class != CLASS_VGA)
        boot_services()->DisconnectController(handle, nullptr, nullptr);
}

void close_bridge(EfiHandle handle) {
    EfiPciIo *device = pci_device_of(handle);
    uint16_t device_class, command;
    if (!device || !read_word(device, PCI_CLASS, &device_class) || device_class != CLASS_PCI_BRIDGE ||
        !read_word(device, PCI_COMMAND, &command) || !(command & PCI_BUS_MASTER))
        return;
    command &= ~PCI_BUS_MASTER;
    if (device->PciWrite(device, EFI_PCI_WIDTH_16, PCI_COMMAND, 1, &command) != EFI_SUCCESS)
        stub_log(STUB_ERROR "Failed to disable PCI busmastering\n");
}

} // namespace

void stub_pci_disable_busmaster() {
    DeviceHandles handles;
    if (handles.find<EfiPciIo>() != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Failed to locate PCI I/O handles\n");
        return;
    }
    for (EfiHandle handle : handles)
        disconnect_driver(handle);
    for (EfiHandle handle : handles)
        close_bridge(handle);
}

EfiStatus stub_record_efi_info(StubMemoryMap &map, void *private_data) {
    const uint64_t table = address_of(system_table), descriptors = address_of(map.map);
    static_cast<boot_params *>(private_data)->efi_info = {
        .efi_loader_signature = EFI_LOADER_64,
        .efi_systab = static_cast<uint32_t>(table),
        .efi_memdesc_size = static_cast<uint32_t>(map.desc_size),
        .efi_memdesc_version = map.desc_ver,
        .efi_memmap = static_cast<uint32_t>(descriptors),
        .efi_memmap_size = static_cast<uint32_t>(map.map_size),
        .efi_systab_hi = static_cast<uint32_t>(table >> 32),
        .efi_memmap_hi = static_cast<uint32_t>(descriptors >> 32),
    };
    return EFI_SUCCESS;
}

EfiStatus exit_boot(EfiHandle image, void *private_data, MapCallback callback) {
    if (stub_options.disable_early_pci_dma)
        stub_pci_disable_busmaster();

    OwnedPool<StubMemoryMap> owned_map;
    TRY_EFI(stub_memory_map_get(owned_map, PublishMap::Yes));
    if (const EfiStatus status = callback(*owned_map, private_data); status != EFI_SUCCESS) {
        stub_memory_map_unpublish();
        return status;
    }

    // From here on the map stays: once an exit was tried, memory services may be gone.
    StubMemoryMap &map = *owned_map.release();
    const EfiStatus status = boot_services()->ExitBootServices(image, map.map_key);
    if (status != EFI_INVALID_PARAMETER)
        return status;

    // A timer or a driver changed the map in between.
    TRY_EFI(stub_memory_map_refresh(map));
    TRY_EFI(callback(map, private_data));
    return boot_services()->ExitBootServices(image, map.map_key);
}
