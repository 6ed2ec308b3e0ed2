#pragma once
// Whether two descriptors or records stand for the same file, the same unchanged file or the same mount.
#include "fundamental/api.h"

#include <sys/stat.h>

CV_API_BEGIN
bool stat_inode_same(const struct stat *a, const struct stat *b);
// The same file with the same time of change; for files the same size, for devices the same number.
bool stat_inode_unmodified(const struct stat *a, const struct stat *b);
bool statx_inode_same(const struct statx *a, const struct statx *b);
bool statx_mount_same(const struct statx *a, const struct statx *b);
int inode_compare_func(const struct stat *a, const struct stat *b);
const char *inode_type_to_string(mode_t mode);

// Like fstat(), from what the kernel remembers: a file system that no longer answers isn't asked.
int fd_stat_cached(int fd, struct stat *ret);

// 1 when both refer to the same open file description.
int same_fd(int a, int b);

// statx(), emulated where the kernel or a sandbox refuses it. The emulation reports the basic fields only.
int statx_fallback(int dir_fd, const char *path, int flags, unsigned mask, struct statx *ret);

// Whether an unprivileged owner of the first object could have put the second there for somebody else.
bool unsafe_transition(const struct stat *from, const struct stat *to);
CV_API_END
