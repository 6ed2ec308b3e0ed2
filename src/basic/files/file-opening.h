#pragma once
// Opens files, and makes what is missing: with its security label, as a subvolume, or locked.
#include "basic/files/file-locks.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <fcntl.h>
#include <sys/types.h>

enum XOpenFlags : unsigned {
    XOPEN_LABEL = 1u << 0,     // label what is made
    XOPEN_SUBVOLUME = 1u << 1, // a new directory becomes a subvolume where the file system has them
};
CV_FLAGS(XOpenFlags);

CV_API_BEGIN
// Like openat(); O_CREAT with O_DIRECTORY makes a directory, an empty path reopens the descriptor.
int xopenat(int dir_fd, const char *path, int open_flags, XOpenFlags flags, mode_t mode);
// The descriptor holds the lock, and the file still has its name.
int xopenat_lock(int dir_fd, const char *path, int open_flags, XOpenFlags flags, mode_t mode, LockType type,
                 int operation);
// Makes one directory if it is missing, and opens it. -EEXIST: something else is in the way.
int open_mkdir_at(int dir_fd, const char *path, int open_flags, mode_t mode);
// The directory that holds the path.
int open_parent_at(int dir_fd, const char *path, int open_flags, mode_t mode);
CV_API_END
