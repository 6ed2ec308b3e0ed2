#pragma once
// Mounts that are only a descriptor until they get their place.
#include "fundamental/api.h"

CV_API_BEGIN
int make_fsmount(int error_log_level, const char *what, const char *type, unsigned long flags,
                 const char *options, int userns_fd);
// In the place of what is mounted there; nobody sees the place without a mount where the kernel can do that.
int mount_exchange_graceful(int fsmount_fd, const char *dest, bool mount_beneath);
CV_API_END
