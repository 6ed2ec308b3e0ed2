#pragma once
// On which mount an object lies, and whether it is a mount point, on every kernel and in every container.
#include "fundamental/api.h"

#include <fcntl.h>

CV_API_BEGIN
// 1 or 0. Without a name the directory itself is meant; the only flag is AT_SYMLINK_FOLLOW.
int fd_is_mount_point(int dir_fd, const char *filename, int flags);
int path_is_mount_point(const char *path, const char *root, int flags);

int path_get_mnt_id_at(int dir_fd, const char *path, int *ret);
int path_get_mnt_id_at_fallback(int dir_fd, const char *path, int *ret); // without statx()
int name_to_handle_at_loop(int dir_fd, const char *path, struct file_handle **ret_handle, int *ret_mount_id,
                           int flags);
// False for errors that only mean that file handles don't serve here.
bool is_name_to_handle_at_fatal_error(int error);
bool filename_possibly_with_slash_suffix(const char *name);

// 1 when the directory is the root directory of this process.
int path_is_root_at(int dir_fd, const char *path);
CV_API_END
