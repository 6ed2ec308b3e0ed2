#pragma once
// Mode, owner and times of files, also of those that are open by O_PATH only.
#include "fundamental/api.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/types.h>

struct timespec;

constexpr mode_t MODE_INVALID = static_cast<mode_t>(-1); // leave the mode as it is

CV_API_BEGIN
int fchmod_opath(int fd, mode_t mode);
int futimens_opath(int fd, const struct timespec times[2]);
int access_fd(int fd, int mode);

// At no moment is the file more open than before and after. 1 when anything was changed.
int fchmod_and_chown_with_fallback(int fd, const char *path, mode_t mode, uid_t uid, gid_t gid);
int chmod_and_chown_at(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid);

// Say what is odd about the mode of a configuration file.
int stat_warn_permissions(const char *path, const struct stat *status);
int fd_warn_permissions(const char *path, int fd);
CV_API_END

inline int fchmod_and_chown(int fd, mode_t mode, uid_t uid, gid_t gid) {
    return fchmod_and_chown_with_fallback(fd, nullptr, mode, uid, gid);
}
inline int chmod_and_chown(const char *path, mode_t mode, uid_t uid, gid_t gid) {
    return chmod_and_chown_at(AT_FDCWD, path, mode, uid, gid);
}
