#pragma once
// Disk quotas by device number or by a path on the file system, where the kernel wants the device's own path.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
int quotactl_devnum(int command, dev_t device, int id, void *data);
int quotactl_path(int command, const char *path, int id, void *data); // -ENODEV without a block device
CV_API_END
