#pragma once
// Removes trees of files, without ever entering other mounts, following links or touching the root directory.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <sys/stat.h>

enum RemoveFlags : unsigned {
    REMOVE_DIRS_ONLY = 1u << 0,
    REMOVE_TOP = 1u << 1,     // the path itself, too
    REMOVE_ON_DISK = 1u << 2, // not just in RAM-based and control-group file systems
    REMOVE_SUBVOLUMES = 1u << 3,
    REMOVE_IGNORE_MISSING = 1u << 4,
    REMOVE_FIX_MODE = 1u << 5, // give the owner access where that is missing
    REMOVE_RESTORE_MODE = 1u << 6,
    REMOVE_SYNC_FS = 1u << 7,
};
CV_FLAGS(RemoveFlags);

CV_API_BEGIN
// Goes on after a failure and returns the first one.
int rm_rf_at(int dir_fd, const char *path, RemoveFlags flags);
// Empties a directory and takes its descriptor over. With a device, directories on others are skipped.
int rm_rf_children(int fd, RemoveFlags flags, const dev_t *root_device);
// 1: removed, 0: skipped.
int rm_rf_child(int fd, const char *name, RemoveFlags flags);

// These two get past missing rights to the directory when the flags say so.
int unlinkat_harder(int dir_fd, const char *filename, int unlink_flags, RemoveFlags remove_flags);
int fstatat_harder(int dir_fd, const char *filename, struct stat *ret, int stat_flags,
                   RemoveFlags remove_flags);
CV_API_END
