#pragma once
// Reads whole directories, and walks trees of them: depth first, each folder opened from the one that holds
// it, so that nobody can lead the walk elsewhere.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <dirent.h>
#include <limits.h>
#include <stddef.h>

struct statx;

// One heap block, freed with free().
struct DirectoryEntries {
    size_t n_entries;
    struct dirent64 **entries;
    size_t buffer_size;
    struct dirent64 buffer[];
};

enum RecurseDirFlags : unsigned {
    RECURSE_DIR_SORT = 1u << 0,
    RECURSE_DIR_IGNORE_DOT = 1u << 1, // all names that begin with a dot
    RECURSE_DIR_ENSURE_TYPE = 1u << 2,
    RECURSE_DIR_SAME_MOUNT = 1u << 3,
    RECURSE_DIR_INODE_FD = 1u << 4, // open other entries than directories, too
    RECURSE_DIR_TOPLEVEL = 1u << 5, // tell about the first directory, too
};
CV_FLAGS(RecurseDirFlags);

enum RecurseDirEvent : int {
    RECURSE_DIR_ENTER,
    RECURSE_DIR_LEAVE,
    RECURSE_DIR_ENTRY,
    RECURSE_DIR_SKIP_MOUNT,
    RECURSE_DIR_SKIP_DEPTH,
    // Each of these ranges has the errno value added.
    RECURSE_DIR_SKIP_OPEN_DIR_ERROR_BASE,
    RECURSE_DIR_SKIP_OPEN_DIR_ERROR_MAX = RECURSE_DIR_SKIP_OPEN_DIR_ERROR_BASE + 4095,
    RECURSE_DIR_SKIP_OPEN_INODE_ERROR_BASE,
    RECURSE_DIR_SKIP_OPEN_INODE_ERROR_MAX = RECURSE_DIR_SKIP_OPEN_INODE_ERROR_BASE + 4095,
    RECURSE_DIR_SKIP_STAT_INODE_ERROR_BASE,
    RECURSE_DIR_SKIP_STAT_INODE_ERROR_MAX = RECURSE_DIR_SKIP_STAT_INODE_ERROR_BASE + 4095,
};

// What a callback answers; any other value ends the walk and is its result.
constexpr int RECURSE_DIR_CONTINUE = 0;
constexpr int RECURSE_DIR_LEAVE_DIRECTORY = INT_MIN;
constexpr int RECURSE_DIR_SKIP_ENTRY = INT_MIN + 1;

constexpr unsigned RECURSE_DIR_DEFAULT_DEPTH = UINT_MAX; // 100 levels

// The descriptors belong to the walk. The entry is absent for the first directory, the statx data without a
// mask.
typedef int (*RecurseDirFunc)(RecurseDirEvent event, const char *path, int dir_fd, int inode_fd,
                              const struct dirent64 *entry, const struct statx *status, void *userdata);

CV_API_BEGIN
int readdir_all(int dir_fd, RecurseDirFlags flags, DirectoryEntries **ret);
int recurse_dir(int dir_fd, const char *path, unsigned statx_mask, unsigned max_depth, RecurseDirFlags flags,
                RecurseDirFunc func, void *userdata);
int recurse_dir_at(int dir_fd, const char *path, unsigned statx_mask, unsigned max_depth,
                   RecurseDirFlags flags, RecurseDirFunc func, void *userdata);
CV_API_END
