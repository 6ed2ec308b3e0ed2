#pragma once
// Variables that the UEFI firmware keeps, by their name, "-" and the UUID of their owner, and what they say
// about the boot: whether it was secured and measured.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

CV_API_BEGIN
// Any output may be left out; without outputs this tells whether the variable can be read. Behind the value
// are NULs.
int efi_get_variable(const char *variable, uint32_t *ret_attribute, void **ret_value, size_t *ret_size);
int efi_get_variable_string(const char *variable, char **ret);

// The boot loader's addition to the kernel command line; -ENODATA when there is none.
int corvane_efi_options_variable(char **ret);

bool is_efi_boot(void);
bool is_efi_secure_boot(void);
bool efi_has_tpm2(void);
// 1 when the boot stub measured the kernel where we expect it, 0 when it didn't. Errors are logged at the
// level.
int efi_measured_uki(int log_level);
CV_API_END
