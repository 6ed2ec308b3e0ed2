#pragma once
// Removes trees of files, without ever entering other mounts, following links or touching the root directory.
#include "fundamental/api.h"
#include "fundamental/flags.h"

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
int rm_rf_at(int dir_fd, const char *path, RemoveFlags flags);
CV_API_END
