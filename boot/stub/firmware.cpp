#include "boot/stub/firmware.h"

EfiSystemTable *system_table;

bool firmware_vendor_is(const char16_t *vendor) {
    const char16_t *actual = system_table->FirmwareVendor;
    while (*vendor && *vendor == *actual)
        vendor++, actual++;
    return *vendor == *actual;
}
