#pragma once
// Copies data, files and whole trees by the fastest means that the kernel offers.
#include "basic/collections/hash-containers.h"
#include "basic/files/ownership.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <fcntl.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/stat.h>
#include <sys/types.h>

enum CopyFlags : unsigned {
    COPY_REFLINK = 1u << 0,     // share the data where the file system can
    COPY_MERGE = 1u << 1,       // into directories that exist; what exists in them stays
    COPY_REPLACE = 1u << 2,     // what exists goes
    COPY_SAME_MOUNT = 1u << 3,  // not into other file systems
    COPY_MERGE_EMPTY = 1u << 4, // into directories that exist and are empty
    COPY_CRTIME = 1u << 5,      // the time of creation, too
    COPY_SIGINT = 1u << 6,      // a waiting signal ends the copy with -EINTR
    COPY_SIGTERM = 1u << 7,
    COPY_LABEL = 1u << 8, // as the security policy labels the new paths
    COPY_HARDLINKS = 1u << 9,
    COPY_FSYNC = 1u << 10,      // each file
    COPY_FSYNC_FULL = 1u << 11, // and the directories
    COPY_SYNCFS = 1u << 12,
    COPY_ALL_XATTRS = 1u << 13, // not only those of users
    COPY_HOLES = 1u << 14,
    COPY_SKIP_UNSUPPORTED = 1u << 15, // links and nodes that can't be made are left out
    COPY_TRUNCATE = 1u << 16,         // the target ends where the copy ends
    COPY_LOCK_BSD = 1u << 17,         // the result is the descriptor of the target, locked
};
CV_FLAGS(CopyFlags);

// What is left out of a tree, by the file's device and inode number.
enum DenyType : int {
    DENY_DONT,
    DENY_INODE,    // all of it
    DENY_CONTENTS, // what is in the directory
    _DENY_TYPE_MAX
};

// A negative result ends the copy and is its result.
typedef int (*copy_progress_bytes_t)(uint64_t n_bytes, void *userdata);
typedef int (*copy_progress_path_t)(const char *path, const struct stat *st, void *userdata);

// Copies of files with several names, so that their other names can be links.
struct HardlinkContext {
    int dir_fd, parent_fd;
    char *subdir;
};

CV_API_BEGIN
// From the positions of both on. 1: as many bytes as allowed, 0: to the end. What was read and couldn't be
// written is given back.
int copy_bytes_full(int fdf, int fdt, uint64_t max_bytes, CopyFlags copy_flags, void **ret_remains,
                    size_t *ret_remains_size, copy_progress_bytes_t progress, void *userdata);
int reflink(int infd, int outfd);
int reflink_range(int infd, uint64_t in_offset, int outfd, uint64_t out_offset, uint64_t size);

int copy_file_fd_at_full(int dir_fdf, const char *from, int fdt, CopyFlags copy_flags,
                         copy_progress_bytes_t progress, void *userdata);
// MODE_INVALID: the source's.
int copy_file_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to, int open_flags, mode_t mode,
                      unsigned chattr_flags, unsigned chattr_mask, CopyFlags copy_flags,
                      copy_progress_bytes_t progress, void *userdata);
int copy_file_atomic_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to, mode_t mode,
                             unsigned chattr_flags, unsigned chattr_mask, CopyFlags copy_flags,
                             copy_progress_bytes_t progress, void *userdata);

int copy_times(int fdf, int fdt, CopyFlags flags);
int copy_access(int fdf, int fdt);
int copy_rights_with_fallback(int fdf, int fdt, const char *patht);
int copy_xattr(int df, const char *from, int dt, const char *to, CopyFlags copy_flags);

// An invalid owner keeps the source's. Directories in the set of subvolumes become ones.
int copy_tree_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to, uid_t override_uid,
                      gid_t override_gid, CopyFlags copy_flags, Hashmap *denylist, Set *subvolumes,
                      copy_progress_path_t progress_path, copy_progress_bytes_t progress_bytes,
                      void *userdata);
int copy_directory_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to, CopyFlags copy_flags,
                           copy_progress_path_t progress_path, copy_progress_bytes_t progress_bytes,
                           void *userdata);

// One entry that is no directory.
int fd_copy_leaf(int df, const char *from, const struct stat *st, int dt, const char *to, uid_t override_uid,
                 gid_t override_gid, CopyFlags copy_flags, HardlinkContext *hardlinks,
                 copy_progress_bytes_t progress, void *userdata);
int try_hardlink(HardlinkContext *c, const struct stat *st, int dt, const char *to); // 1: it is a link now
int memorize_hardlink(HardlinkContext *c, const struct stat *st, int dt, const char *to);

void rm_rf_physical_and_freep(char **path); // removes a temporary tree and forgets its path
CV_API_END

inline int copy_bytes(int fdf, int fdt, uint64_t max_bytes, CopyFlags flags) {
    return copy_bytes_full(fdf, fdt, max_bytes, flags, nullptr, nullptr, nullptr, nullptr);
}
inline int copy_file_fd(const char *from, int fdt, CopyFlags flags) {
    return copy_file_fd_at_full(AT_FDCWD, from, fdt, flags, nullptr, nullptr);
}
