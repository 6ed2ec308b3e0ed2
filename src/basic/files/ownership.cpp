#include "basic/files/ownership.h"

#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/process-identity.h"
#include "fundamental/result.h"

#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#ifndef SYS_fchmodat2
#define SYS_fchmodat2 452
#endif

// ENOENT of a path below /proc/self/fd speaks of /proc, not of the file.
static int proc_fd_errno(int when_mounted) {
    if (errno != ENOENT)
        return -errno;
    return proc_mounted() == 0 ? -ENOSYS : when_mounted;
}

int fchmod_opath(int fd, mode_t mode) {
    check(fd >= 0);
    if (syscall(SYS_fchmodat2, fd, "", mode, AT_EMPTY_PATH) >= 0)
        return 0;
    if (errno != EPERM && errno != ENOSYS)
        return -errno;
    return chmod(ProcFdPath(fd), mode) < 0 ? proc_fd_errno(-ENOENT) : 0;
}

int futimens_opath(int fd, const struct timespec times[2]) {
    check(fd >= 0);
    return utimensat(AT_FDCWD, ProcFdPath(fd), times, 0) < 0 ? proc_fd_errno(-ENOENT) : 0;
}

int access_fd(int fd, int mode) {
    check(fd >= 0);
    return access(ProcFdPath(fd), mode) < 0 ? proc_fd_errno(-EBADF) : 0;
}

static int set_permissions(int fd, const char *path, mode_t mode) {
    const int r = fchmod_opath(fd, mode & 07777);
    if (r != -ENOSYS || !path)
        return r;
    return chmod(path, mode & 07777) < 0 ? -errno : 0;
}

int fchmod_and_chown_with_fallback(int fd, const char *path, mode_t mode, uid_t uid, gid_t gid) {
    check(fd >= 0);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;

    const bool chown_needed = (uid != static_cast<uid_t>(-1) && status.st_uid != uid) ||
                              (gid != static_cast<gid_t>(-1) && status.st_gid != gid);
    // The kernel takes the set-id bits away when the owner changes, so the mode is set again then.
    const bool chmod_needed = !S_ISLNK(status.st_mode) &&
                              ((mode != MODE_INVALID && ((status.st_mode ^ mode) & 07777)) || chown_needed);
    if (mode == MODE_INVALID)
        mode = status.st_mode;
    else if ((mode & S_IFMT) && ((mode ^ status.st_mode) & S_IFMT))
        return -EINVAL;

    if (chown_needed && chmod_needed) {
        // In between, allow only what both the old and the new mode allow.
        const mode_t minimal = status.st_mode & mode;
        if ((minimal ^ status.st_mode) & 07777)
            TRY(set_permissions(fd, path, minimal));
    }
    if (chown_needed && fchownat(fd, "", uid, gid, AT_EMPTY_PATH) < 0)
        return -errno;
    if (chmod_needed)
        TRY(set_permissions(fd, path, mode));
    return chown_needed || chmod_needed;
}

int chmod_and_chown_at(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    if (!path && dir_fd >= 0)
        return fchmod_and_chown(dir_fd, mode, uid, gid);
    const OwnedFd fd(
        openat(dir_fd, path ? path : ".", O_PATH | O_CLOEXEC | O_NOFOLLOW | (path ? 0 : O_DIRECTORY)));
    if (!fd)
        return -errno;
    return fchmod_and_chown(fd.get(), mode, uid, gid);
}

int stat_warn_permissions(const char *path, const struct stat *status) {
    if (!S_ISREG(status->st_mode))
        return 0;
    if (status->st_mode & 0111)
        log_warning("Configuration file %s is marked executable. Please remove executable permission bits. "
                    "Proceeding anyway.",
                    path);
    if (status->st_mode & 0002)
        log_warning(
            "Configuration file %s is marked world-writable. Please remove world writability permission "
            "bits. Proceeding anyway.",
            path);
    if (getpid_cached() == 1 && (status->st_mode & 0044) != 0044)
        log_warning(
            "Configuration file %s is marked world-inaccessible. This has no effect as configuration data "
            "is accessible via APIs without restrictions. Proceeding anyway.",
            path);
    return 0;
}

int fd_warn_permissions(const char *path, int fd) {
    struct stat status;
    return fstat(fd, &status) < 0 ? -errno : stat_warn_permissions(path, &status);
}
