#pragma once
// What is listed in /etc/fstab, unless the kernel command line turns it off.
#include "fundamental/api.h"

CV_API_BEGIN
bool fstab_enabled_full(int enabled); // negative asks, everything else decides
int fstab_has_fstype(const char *fstype);
// 1 when an entry has this mount point and this device, however that is named there. One of both may be NULL.
int fstab_is_mount_point_full(const char *where, const char *path);
CV_API_END

inline bool fstab_enabled() { return fstab_enabled_full(-1); }
