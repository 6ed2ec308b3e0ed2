#pragma once
// Resolves paths one component at a time, the way the kernel would, but below a root of the caller's choice
// that neither ".." nor an absolute link can leave. The result is what was checked on the way.
//
// All calls return a negative errno value on failure and write their results only on success.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <dirent.h>
#include <stdio.h>
#include <sys/stat.h>

enum ChaseFlags : unsigned {
    CHASE_PREFIX_ROOT = 1u << 0,    // the path lies below the root even when it is absolute
    CHASE_NONEXISTENT = 1u << 1,    // what is missing is appended as it stands; the result is 0 then
    CHASE_REFUSE_AUTOFS = 1u << 2,  // -EREMOTE for an automount point
    CHASE_SAFE_OWNERSHIP = 1u << 3, // -ENOLINK where an ordinary user could have planted the next object
    CHASE_TRAIL_SLASH = 1u << 4,    // keep a slash at the end
    CHASE_STEP = 1u << 5, // one step only: 0 with the path as far as it got, 1 when nothing was left
    CHASE_NOFOLLOW_FINAL = 1u << 6,     // the result may be a link
    CHASE_LOG_WARNINGS = 1u << 7,       // say why a path is refused
    CHASE_AT_RESOLVE_IN_ROOT = 1u << 8, // the directory descriptor is the root
    CHASE_REFUSE_SYMLINKS = 1u << 9,    // -EREMCHG for any link that would be followed; for units: of others
    CHASE_PARENT = 1u << 10,            // the descriptor is the directory that holds the result
    CHASE_MKDIR_0755 = 1u << 11,        // make missing directories on the way
    CHASE_EXTRACT_FILENAME = 1u << 12,  // the path is the last name only
    // For paths of units' settings, by what is done with the result. Process 1 waits for no file system for
    // long, nor at all for those of ordinary users: -EHOSTDOWN. Nobody else looks otherwise than the kernel.
    // Who reads or writes follows somebody else's link only to what that user may read or change himself, and
    // to all in his own folders: otherwise -ENOLINK, and a warning that names the link.
    CHASE_TO_LOOK = 1u << 13,
    CHASE_TO_READ = 1u << 14,
    CHASE_TO_WRITE = 1u << 15,
};
CV_FLAGS(ChaseFlags);

CV_API_BEGIN
// 1 when the object exists, 0 when it doesn't (only with CHASE_NONEXISTENT).
int chaseat(int dir_fd, const char *path, ChaseFlags flags, char **ret_path, int *ret_fd);
int chase(const char *path, const char *root, ChaseFlags flags, char **ret_path, int *ret_fd);

// A result of chaseat() with the root in front; the last name of a result of chase().
int chaseat_prefix_root(const char *path, const char *root, char **ret);
int chase_extract_filename(const char *path, const char *root, char **ret);
int log_unsafe_transition(int from_fd, int to_fd, const char *path, ChaseFlags flags);

// One lookup and one operation on what it found.
int chase_and_open(const char *path, const char *root, ChaseFlags flags, int open_flags, char **ret_path);
int chase_and_openat(int dir_fd, const char *path, ChaseFlags flags, int open_flags, char **ret_path);
int chase_and_opendir(const char *path, const char *root, ChaseFlags flags, char **ret_path, DIR **ret_dir);
int chase_and_opendirat(int dir_fd, const char *path, ChaseFlags flags, char **ret_path, DIR **ret_dir);
int chase_and_stat(const char *path, const char *root, ChaseFlags flags, char **ret_path,
                   struct stat *ret_stat);
int chase_and_statat(int dir_fd, const char *path, ChaseFlags flags, char **ret_path, struct stat *ret_stat);
int chase_and_access(const char *path, const char *root, ChaseFlags flags, int access_mode, char **ret_path);
int chase_and_accessat(int dir_fd, const char *path, ChaseFlags flags, int access_mode, char **ret_path);
int chase_and_fopen_unlocked(const char *path, const char *root, ChaseFlags flags, const char *mode,
                             char **ret_path, FILE **ret_file);
int chase_and_fopenat_unlocked(int dir_fd, const char *path, ChaseFlags flags, const char *mode,
                               char **ret_path, FILE **ret_file);
int chase_and_unlink(const char *path, const char *root, ChaseFlags flags, int unlink_flags, char **ret_path);
int chase_and_unlinkat(int dir_fd, const char *path, ChaseFlags flags, int unlink_flags, char **ret_path);
int chase_and_open_parent(const char *path, const char *root, ChaseFlags flags, char **ret_filename);
int chase_and_open_parent_at(int dir_fd, const char *path, ChaseFlags flags, char **ret_filename);

// For paths of units' settings: open(), and the directory that holds what is to be moved or removed. As not
// all in somebody's folder has to be his, links of others lead to nothing that is meant with all that lies in
// it.
int open_among_others(const char *path, int open_flags, mode_t mode);
int open_parent_among_others(const char *path, char **ret_name);
CV_API_END
