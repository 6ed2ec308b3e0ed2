#pragma once
// Makes links, nodes and empty files, and removes files and the folders that they leave empty.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <fcntl.h>
#include <sys/types.h>

enum UnlinkDeallocateFlags : unsigned {
    UNLINK_REMOVEDIR = 1u << 0,
    UNLINK_ERASE = 1u << 1, // overwrite the data of the last link first
};
CV_FLAGS(UnlinkDeallocateFlags);

CV_API_BEGIN
// Makes the file if it is missing and sets what is given; a stamp of USEC_INFINITY means now.
int touch_file(const char *path, bool parents, usec_t stamp, uid_t uid, gid_t gid, mode_t mode);
// 0 also when the same link is there already.
int symlink_idempotent(const char *from, const char *to, bool make_relative);
// These replace what bears the name; readers see the old or the new object.
int symlinkat_atomic_full(const char *from, int dir_fd, const char *to, bool make_relative);
int mknodat_atomic(int dir_fd, const char *path, mode_t mode, dev_t device);
int mkfifoat_atomic(int dir_fd, const char *path, mode_t mode);

int unlink_or_warn(const char *path);
// Removes the empty folders above the path, up to stop.
int rmdir_parents(const char *path, const char *stop);
// Frees the space on disk at once, also while others hold the file open.
int unlinkat_deallocate(int dir_fd, const char *name, UnlinkDeallocateFlags flags);
// Scope-exit clean-up for a heap path: remove what it names, then free it.
void unlink_and_freep(char **path);
void rmdir_and_freep(char **path);

int posix_fallocate_loop(int fd, uint64_t offset, uint64_t size);
CV_API_END

inline int touch(const char *path) {
    return touch_file(path, false, USEC_INFINITY, static_cast<uid_t>(-1), static_cast<gid_t>(-1), 0);
}
inline int symlink_atomic(const char *from, const char *to) {
    return symlinkat_atomic_full(from, AT_FDCWD, to, false);
}
