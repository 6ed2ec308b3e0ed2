#pragma once
// Additions to the kernel command line that the firmware keeps in a variable. The variable can be slow to
// read: readers take a copy in /run that is written once at boot.
#include "fundamental/api.h"

CV_API_BEGIN
// $CORVANE_EFI_OPTIONS or the copy; -ENODATA when there is neither.
int corvane_efi_options_variable(char **ret);
// The variable itself; -ENODATA when there is none, -EPERM when Secure Boot forbids its use.
int read_efi_options_variable(char **ret);
int cache_efi_options_variable(void);
// The variable's value when it was written after the copy, else NULL.
int corvane_efi_options_efivarfs_if_newer(char **ret);
CV_API_END
