#pragma once
// Flags of mounts that are there already, mounts that are only a descriptor at first, and the file system for
// credentials.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdio.h>

CV_API_BEGIN
// Of the mount at the path, or of it and everything below but what the list names. Flags outside the mask
// stay.
int bind_remount_one_with_mountinfo(const char *path, unsigned long new_flags, unsigned long flags_mask,
                                    FILE *proc_self_mountinfo);
int bind_remount_recursive_with_mountinfo(const char *prefix, unsigned long new_flags,
                                          unsigned long flags_mask, char **deny_list,
                                          FILE *proc_self_mountinfo);

int make_fsmount(int error_log_level, const char *what, const char *type, unsigned long flags,
                 const char *options, int userns_fd);
// In the place of what is mounted there; nobody sees the place without a mount where the kernel can do that.
int mount_exchange_graceful(int fsmount_fd, const char *dest, bool mount_beneath);

unsigned long credentials_fs_mount_flags(bool ro);
int mount_credentials_fs(const char *path, size_t size, bool ro); // never written to a swap area
CV_API_END

// Adds to a mount that is a descriptor; no namespace: -EBADF.
int add_mount_attributes(int mount_fd, unsigned long ms_flags, int userns_fd);

inline int bind_remount_recursive(const char *prefix, unsigned long new_flags, unsigned long flags_mask,
                                  char **deny_list) {
    return bind_remount_recursive_with_mountinfo(prefix, new_flags, flags_mask, deny_list, nullptr);
}
