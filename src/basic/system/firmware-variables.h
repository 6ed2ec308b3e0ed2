#pragma once
// Variables that the UEFI firmware keeps, by their name, "-" and the UUID of their owner, and what they say
// about the boot: whether it was secured and what the machine has.
#include "fundamental/api.h"

#include <errno.h>
#include <stddef.h>
#include <stdint.h>

#define EFI_VARIABLES "/sys/firmware/efi/efivars/"
#define EFI_GLOBAL_VARIABLE(name) name "-8be4df61-93ca-11d2-aa0d-00e098032b8c" // the firmware's own
#define EFI_LOADER_VARIABLE(name) name "-4a67b082-0a4c-41cf-b6c7-440b29bb8c4f" // of boot loader and boot stub

enum SecureBootMode : int {
    SECURE_BOOT_UNSUPPORTED,
    SECURE_BOOT_DISABLED,
    SECURE_BOOT_UNKNOWN,
    SECURE_BOOT_AUDIT,
    SECURE_BOOT_DEPLOYED,
    SECURE_BOOT_SETUP,
    SECURE_BOOT_USER,
    _SECURE_BOOT_MAX,
    _SECURE_BOOT_INVALID = -EINVAL,
};

CV_API_BEGIN
// Any output may be left out; without outputs this tells whether the variable can be read. Behind the value
// are NULs.
int efi_get_variable(const char *variable, uint32_t *ret_attribute, void **ret_value, size_t *ret_size);
int efi_get_variable_string(const char *variable, char **ret);
// Size 0 deletes the variable. A value that is there already isn't written again.
int efi_set_variable(const char *variable, const void *value, size_t size);
int efi_set_variable_string(const char *variable, const char *value);
// 1 or 0; -EINVAL when the variable isn't a flag.
int read_flag(const char *variable);

bool is_efi_boot(void);
bool is_efi_secure_boot(void);
bool efi_has_tpm2(void);

SecureBootMode efi_get_secure_boot_mode(void);
SecureBootMode decode_secure_boot_mode(bool secure_boot, bool audit_mode, bool deployed_mode,
                                       bool setup_mode);
const char *secure_boot_mode_to_string(SecureBootMode mode);
CV_API_END
