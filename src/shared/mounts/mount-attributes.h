#pragma once
// Changes the flags of mounts.
#include "fundamental/api.h"

#include <stdio.h>

struct libmnt_fs;

CV_API_BEGIN
// Of one mount of the table. It is fine when that is gone by now.
int remount_listed(libmnt_fs *fs, unsigned long new_flags, unsigned long flags_mask);
// Of the mount at the path, or of it and everything below but what the list names. Flags outside the mask
// stay.
int bind_remount_one_with_mountinfo(const char *path, unsigned long new_flags, unsigned long flags_mask,
                                    FILE *proc_self_mountinfo);
int bind_remount_recursive_with_mountinfo(const char *prefix, unsigned long new_flags,
                                          unsigned long flags_mask, char **deny_list,
                                          FILE *proc_self_mountinfo);
CV_API_END

// Adds to a mount that is a descriptor; no namespace: -EBADF.
int add_mount_attributes(int mount_fd, unsigned long ms_flags, int userns_fd);

inline int bind_remount_recursive(const char *prefix, unsigned long new_flags, unsigned long flags_mask,
                                  char **deny_list) {
    return bind_remount_recursive_with_mountinfo(prefix, new_flags, flags_mask, deny_list, nullptr);
}
