#pragma once
// What the firmware's SMBIOS records tell about the machine.
#include "boot/stub/firmware-protocols.h"

constexpr uint8_t SMBIOS_SYSTEM = 1;
constexpr uint8_t SMBIOS_SYSTEM_PRODUCT = 5; // where the record holds the index of the product's name

// The first record of the type, or none.
const SmbiosRecord *stub_smbios_record(uint8_t type);

// The string that the index byte in the record names, or none.
const char *stub_smbios_string(const SmbiosRecord *record, const uint8_t *index);
