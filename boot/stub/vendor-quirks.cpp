#include "boot/stub/vendor-quirks.h"

#include "boot/runtime/bytes.h"
#include "boot/stub/firmware-memory.h"
#include "boot/stub/machine-identity.h"
#include "boot/stub/setup-data.h"
#include "boot/stub/stub-log.h"

namespace {

constexpr uint64_t PROPERTIES_VERSION = 0x10000;

// The firmware may need more room each time that it is asked.
EfiStatus read_properties(AppleDeviceProperties *protocol, uint32_t size, OwnedPool<setup_data_node> &ret) {
    for (;;) {
        if (stub_pool_alloc(sizeof(setup_data_node) + size, ret) != EFI_SUCCESS) {
            stub_log(STUB_ERROR "Failed to allocate memory for 'properties'\n");
            return EFI_OUT_OF_RESOURCES;
        }
        const EfiStatus status = protocol->GetAll(protocol, ret.get() + 1, &size);
        if (status != EFI_BUFFER_TOO_SMALL) {
            *ret = {.next = 0, .type = SETUP_APPLE_PROPERTIES, .len = size};
            return status;
        }
    }
}

void capture_device_properties(boot_params &parameters) {
    AppleDeviceProperties *protocol;
    if (locate_protocol(&protocol) != EFI_SUCCESS)
        return;
    if (protocol->Version != PROPERTIES_VERSION) {
        stub_log(STUB_ERROR "Unsupported properties proto version\n");
        return;
    }
    uint32_t size = 0;
    protocol->GetAll(protocol, nullptr, &size);
    OwnedPool<setup_data_node> properties;
    if (size > 0 && read_properties(protocol, size, properties) == EFI_SUCCESS)
        SetupDataTail(parameters).append(*properties.release());
}

// These switch their second graphics chip off for every system that doesn't name itself.
constexpr const char *models_that_ask[] = {
    "MacBookPro11,3", "MacBookPro11,5", "MacBookPro13,3", "MacBookPro14,3",
    "MacBookPro15,1", "MacBookPro15,3", "MacBookPro16,1", "MacBookPro16,4",
};

bool model_asks() {
    const SmbiosRecord *system = stub_smbios_record(SMBIOS_SYSTEM);
    if (!system)
        return false;
    const char *product =
        stub_smbios_string(system, reinterpret_cast<const uint8_t *>(system) + SMBIOS_SYSTEM_PRODUCT);
    for (const char *model : models_that_ask)
        if (product && strcmp(product, model) == 0)
            return true;
    return false;
}

void name_operating_system() {
    AppleSetOs *protocol;
    if (!model_asks() || locate_protocol(&protocol) != EFI_SUCCESS)
        return;
    if (protocol->Version >= 2 && protocol->SetVendor("Apple Inc.") != EFI_SUCCESS)
        stub_log(STUB_ERROR "Failed to set OS vendor via apple_set_os\n");
    if (protocol->Version >= 1 && protocol->SetVersion("Mac OS X 10.9") != EFI_SUCCESS)
        stub_log(STUB_ERROR "Failed to set OS version via apple_set_os\n");
}

} // namespace

void stub_apply_vendor_quirks(boot_params &parameters) {
    if (!firmware_vendor_is(u"Apple"))
        return;
    capture_device_properties(parameters);
    name_operating_system();
}
