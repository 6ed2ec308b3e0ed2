#pragma once
// What the kernel can mount and how: probes of its mount calls, and what is known of file-system types.
#include "fundamental/api.h"

CV_API_BEGIN
int dev_is_devtmpfs(void);
int mount_fd(const char *source, int target_fd, const char *type, unsigned long flags, const void *data);
// Does not follow a link at the end of the target path.
int mount_nofollow(const char *source, const char *target, const char *type, unsigned long flags,
                   const void *data);
bool mount_new_api_supported(void);
// Whether MS_NOSYMFOLLOW may be added to the flags of a mount.
bool ms_nosymfollow_supported(void);
// 1 or 0, -EAGAIN when it can't be told.
int mount_option_supported(const char *type, const char *key, const char *value);

// Propagation flags by name: "shared", "slave", "private", or "" for none.
const char *mount_propagation_flag_to_string(unsigned long flags);
int mount_propagation_flag_from_string(const char *name, unsigned long *ret);
bool mount_propagation_flag_is_valid(unsigned long flag);

bool fstype_is_network(const char *type);
bool fstype_is_api_vfs(const char *type);
bool fstype_is_blockdev_backed(const char *type);
bool fstype_needs_quota(const char *type);
bool fstype_is_ro(const char *type);
bool fstype_can_discard(const char *type);
bool fstype_can_norecovery(const char *type);
bool fstype_can_umask(const char *type);
bool fstype_can_uid_gid(const char *type);
CV_API_END
