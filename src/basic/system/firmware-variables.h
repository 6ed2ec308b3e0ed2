#pragma once
// Variables that the UEFI firmware keeps.
#include "fundamental/api.h"

CV_API_BEGIN
// The boot loader's addition to the kernel command line; -ENODATA when there is none.
int corvane_efi_options_variable(char **ret);
CV_API_END
