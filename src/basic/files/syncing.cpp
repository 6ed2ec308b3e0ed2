/*
 * Syncs files, the directories that hold them, or whole file systems. The variants that take a
 * path open it through with_opened() and run one of the descriptor calls on the result.
 * fsync_directory_of_file() finds the parent by ".." for a directory and through the path in /proc
 * for other files.
 */
#include "basic/files/syncing.h"

#include "basic/files/file-opening.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"

#include <sys/stat.h>
#include <unistd.h>

// An empty descriptor returns the errno of the open that failed, so nothing may come between that
// open and this call.
static int sync_opened(const OwnedFd &fd, int (*sync)(int)) { return !fd || sync(fd.get()) < 0 ? -errno : 0; }

int fsync_directory_of_file(int fd) {
    check(fd >= 0);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (S_ISDIR(status.st_mode))
        return sync_opened(OwnedFd(openat(fd, "..", O_RDONLY | O_DIRECTORY | O_CLOEXEC)), fsync);
    // A device or socket passes only when opened with O_PATH, which was done by name. Otherwise
    // the answer is -ENOTTY, which fsync_full() counts as success.
    if (!S_ISREG(status.st_mode) && TRY(fd_is_opath(fd)) == 0)
        return -ENOTTY;

    OwnedString path;
    const int r = fd_get_path(fd, Out(path));
    if (r < 0) {
        log_debug_errno(r, "Failed to query /proc/self/fd/%d%s: %m", fd, r == -ENOSYS ? ", ignoring" : "");
        return r == -ENOSYS ? 0 : r;
    }
    if (!path_is_absolute(path.get()))
        return -EINVAL;
    const OwnedFd parent(TRY(open_parent_at(AT_FDCWD, path.get(), O_CLOEXEC | O_NOFOLLOW, 0)));
    return sync_opened(parent, fsync);
}

int fsync_full(int fd) {
    // The directory is synced even when this fails, but the error of the file is the one returned.
    const int file = fsync(fd) < 0 ? -errno : 0;
    const int directory = fsync_directory_of_file(fd);
    if (file < 0)
        return file;
    return directory == -ENOTTY ? 0 : directory; // pipes, sockets and devices have no name to keep
}

// Runs a call on the file below the directory, or on the directory itself.
static int with_opened(int dir_fd, const char *path, int flags, int (*call)(int)) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    if (is_empty(path) && dir_fd >= 0)
        return call(dir_fd);
    const OwnedFd fd(is_empty(path) ? open(".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)
                                    : openat(dir_fd, path, O_RDONLY | O_CLOEXEC | flags));
    return fd ? call(fd.get()) : -errno;
}

static int fsync_errno(int fd) { return fsync(fd) < 0 ? -errno : 0; }
static int syncfs_errno(int fd) { return syncfs(fd) < 0 ? -errno : 0; }

// Without O_NONBLOCK, opening a FIFO for reading would wait for a writer.
int fsync_path_at(int dir_fd, const char *path) { return with_opened(dir_fd, path, O_NONBLOCK, fsync_errno); }

int syncfs_path(int dir_fd, const char *path) { return with_opened(dir_fd, path, O_NONBLOCK, syncfs_errno); }

int fsync_path_and_parent_at(int dir_fd, const char *path) {
    return with_opened(dir_fd, path, O_NOFOLLOW | O_NONBLOCK, fsync_full);
}

int fsync_parent_at(int dir_fd, const char *path) {
    if (is_empty(path) && dir_fd == AT_FDCWD)
        return sync_opened(OwnedFd(open("..", O_RDONLY | O_DIRECTORY | O_CLOEXEC)), fsync);
    // O_PATH needs no right to read the file, and with O_NOFOLLOW a symlink leads to its own
    // directory, not to that of its target.
    return with_opened(dir_fd, path, O_PATH | O_NOFOLLOW, fsync_directory_of_file);
}
