#pragma once
// The firmware's own boot menu: its entries with the partition and file they start, their order, and the wish
// to see the firmware's setup screen at the next boot. Without UEFI firmware all of it is -EOPNOTSUPP.
#include "basic/identifier-type.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

CV_API_BEGIN
// Firmware keeps the first three groups of a UUID in its own byte order.
cv_id128_t efi_guid_to_id128(const void *guid);
void efi_id128_to_guid(cv_id128_t id, void *ret_guid);

// Any output may be left out. Options that start no file of a partition have a null UUID and path.
int efi_get_boot_option(uint16_t number, char **ret_title, cv_id128_t *ret_partition, char **ret_path,
                        bool *ret_active);
int efi_add_boot_option(uint16_t number, const char *title, uint32_t partition_number, uint64_t first_block,
                        uint64_t blocks, cv_id128_t partition, const char *path);
int efi_remove_boot_option(uint16_t number);

// These two return the count.
int efi_get_boot_options(uint16_t **ret_numbers);
int efi_get_boot_order(uint16_t **ret_numbers);
int efi_set_boot_order(const uint16_t *numbers, size_t count);

int efi_reboot_to_firmware_supported(void); // 0 or -EOPNOTSUPP
int get_os_indications(uint64_t *ret);
int efi_get_reboot_to_firmware(void); // 1 or 0
int efi_set_reboot_to_firmware(bool value);
CV_API_END
