#pragma once
// The chips that the kernel has found.
#include "fundamental/api.h"

CV_API_BEGIN
// The device node of the only one. -ENODEV: there is none, -ENOTUNIQ: there are several.
int tpm2_find_device_auto(char **ret);
int tpm2_list_devices(void); // as a table on standard output
CV_API_END
