#pragma once
// The file system that holds a unit's credentials, which is never written to a swap area.
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
unsigned long credentials_fs_mount_flags(bool ro);
int mount_credentials_fs(const char *path, size_t size, bool ro);
CV_API_END
