#pragma once
// Removes trees of files, without ever entering other mounts, following links or touching the root directory.
// A removal goes on past what can't be removed and returns the first error.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <sys/types.h>

struct stat;

enum RemoveFlags : unsigned {
    REMOVE_DIRS_ONLY = 1u << 0,
    REMOVE_TOP = 1u << 1,     // the path itself, too
    REMOVE_ON_DISK = 1u << 2, // not just in RAM-based and control-group file systems
    REMOVE_SUBVOLUMES = 1u << 3,
    REMOVE_IGNORE_MISSING = 1u << 4,
    REMOVE_FIX_MODE = 1u << 5,     // give the owner access where that is missing
    REMOVE_RESTORE_MODE = 1u << 6, // and take it back from directories that stay
    REMOVE_SYNC_FS = 1u << 7,
};
CV_FLAGS(RemoveFlags);

CV_API_BEGIN
int rm_rf_at(int dir_fd, const char *path, RemoveFlags flags);
// Empties the directory and closes its descriptor. With a device, other devices are left alone.
int rm_rf_children(int fd, RemoveFlags flags, const dev_t *device);
// One entry of a directory. 1: removed, 0: left alone.
int rm_rf_child(int fd, const char *name, RemoveFlags flags);

// The calls without "_harder", tried again with more rights on the directory when REMOVE_FIX_MODE is given.
int unlinkat_harder(int dir_fd, const char *name, int unlink_flags, RemoveFlags flags);
int fstatat_harder(int dir_fd, const char *name, struct stat *ret, int stat_flags, RemoveFlags flags);
CV_API_END
