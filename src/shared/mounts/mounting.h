#pragma once
// Mounting and unmounting with messages, and what mount points need before.
#include "basic/log/log.h"
#include "fundamental/api.h"

#include <sys/mount.h>
#include <sys/types.h>

struct stat;

CV_API_BEGIN
// Options that are flags of the kernel count as such.
int mount_verbose_full(int error_log_level, const char *what, const char *where, const char *type,
                       unsigned long flags, const char *options, bool follow_symlink);
int umount_verbose(int error_log_level, const char *what, int flags);
int mount_option_mangle(const char *options, unsigned long mount_flags, unsigned long *ret_mount_flags,
                        char **ret_remaining_options);
int mount_flags_to_string(unsigned long flags, char **ret); // "MS_RDONLY|MS_NOSUID"

int repeat_unmount(const char *path, int flags); // 1: something was mounted there
// Everything at or below the prefix but what the list keeps; the result is their number.
int umount_recursive_full(const char *prefix, int flags, char *const *keep);

int make_mount_point(const char *path); // 1: it wasn't one
int fd_make_mount_point(int fd);
int make_mount_point_inode_from_stat(const struct stat *st, const char *dest, mode_t mode);
int make_mount_point_inode_from_path(const char *source, const char *dest, mode_t mode);
int mode_to_inaccessible_node(const char *runtime_dir, mode_t mode, char **ret);
int trigger_automount_at(int dir_fd, const char *path);
CV_API_END

// A link at the end of the target isn't followed.
inline int mount_nofollow_verbose(int error_log_level, const char *what, const char *where, const char *type,
                                  unsigned long flags, const char *options) {
    return mount_verbose_full(error_log_level, what, where, type, flags, options, false);
}
