#pragma once
// Makes directories. One that exists is accepted only when it is no more open than asked for, and never
// changed.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <sys/types.h>

enum MkdirFlags : unsigned {
    MKDIR_FOLLOW_SYMLINK = 1u << 0,  // judge, or make, what a link points to
    MKDIR_IGNORE_EXISTING = 1u << 1, // accept whatever is there
    MKDIR_LOG_WARNING = 1u << 2,     // refusals are warnings
};
CV_FLAGS(MkdirFlags);

// Makes one directory; 0 or a negative errno value. The labelling forms of the functions below pass their
// own.
typedef int (*DirectoryMaker)(int dir_fd, const char *path, mode_t mode);

CV_API_BEGIN
int mkdirat_errno_wrapper(int dir_fd, const char *path, mode_t mode);

int mkdirat_safe_internal(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid, MkdirFlags flags,
                          DirectoryMaker make);
int mkdirat_safe(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid, MkdirFlags flags);

// All that lies above the last component; with a prefix only what lies below that.
int mkdirat_parents_internal(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid,
                             MkdirFlags flags, DirectoryMaker make);
int mkdirat_parents(int dir_fd, const char *path, mode_t mode);
int mkdir_parents_internal(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid,
                           MkdirFlags flags, DirectoryMaker make);
int mkdir_parents_safe(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid,
                       MkdirFlags flags);

// The whole path.
int mkdir_p_internal(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid,
                     MkdirFlags flags, DirectoryMaker make);
int mkdir_p(const char *path, mode_t mode);
int mkdir_p_safe(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid, MkdirFlags flags);
// A path inside a tree with its own root; those in the list become subvolumes. 1 when the last one was made.
int mkdir_p_root(const char *root, const char *path, uid_t uid, gid_t gid, mode_t mode, char **subvolumes);
CV_API_END
