#pragma once
// Security keys that are plugged in. This system is built without support for them.
#include "fundamental/api.h"

CV_API_BEGIN
int fido2_list_devices(void);
int fido2_find_device_auto(char **ret);
int fido2_have_device(const char *device);
CV_API_END
