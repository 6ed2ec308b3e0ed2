#pragma once
// What kind of file a path or descriptor is, and on what kind of file system it lies.
// Questions answer 1 for yes, 0 for no, or a negative errno value when the file can't be looked at.
#include "fundamental/api.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/vfs.h>

struct hash_ops;

CV_API_BEGIN
int is_symlink(const char *path);
int is_dir_full(int dir_fd, const char *path, bool follow);
int is_device_node(const char *path);

// An empty file or a device, which is taken for /dev/null.
bool null_or_empty(const struct stat *status);
int null_or_empty_path_with_root(const char *path, const char *root);

// 0, or what is wrong: -EISDIR, -ELOOP for a link, -EBADFD for other kinds; -ENOTDIR for no directory.
int stat_verify_regular(const struct stat *status);
int fd_verify_regular(int fd);
int verify_regular_at(int dir_fd, const char *path, bool follow);
int stat_verify_directory(const struct stat *status);
int fd_verify_directory(int fd);

int inode_same_at(int dir_fd_a, const char *path_a, int dir_fd_b, const char *path_b, int flags);

int xstatfsat(int dir_fd, const char *path, struct statfs *ret);
int is_fs_type_at(int dir_fd, const char *path, __fsword_t magic);
bool is_temporary_fs(const struct statfs *status);
int fd_is_temporary_fs(int fd);
int path_is_temporary_fs(const char *path);
bool is_network_fs(const struct statfs *status);
int fd_is_network_fs(int fd);
int path_is_network_fs(const char *path);
int path_is_read_only_fs(const char *path);

// Hash containers keyed by device and inode number.
extern const hash_ops inode_hash_ops;
CV_API_END

inline bool is_fs_type(const struct statfs *status, __fsword_t magic) { return status->f_type == magic; }
inline int is_dir(const char *path, bool follow) { return is_dir_full(AT_FDCWD, path, follow); }
inline int null_or_empty_path(const char *path) { return null_or_empty_path_with_root(path, nullptr); }
