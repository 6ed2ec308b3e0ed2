/*
 * Builds paths below /proc from descriptor numbers and uses them to open the same file again or to
 * learn its path. A missing entry there can mean a closed descriptor or a missing /proc, so on
 * ENOENT both uses ask proc_mounted() which it was. AT_FDCWD has no entry below /proc and goes its
 * own way.
 */
#include "basic/files/proc-descriptor.h"

#include "basic/files/link-targets.h"
#include "basic/io/descriptor.h"
#include "basic/process/process-identity.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"

#include <stdio.h>
#include <sys/statfs.h>

#include <linux/magic.h>

char *format_proc_fd_path(char buffer[PROC_FD_PATH_MAX], int fd) {
    check(buffer && fd >= 0);
    // The longest result still fits: 14 characters, 10 digits for INT_MAX and the NUL make 25 of
    // 26 bytes.
    snprintf(buffer, PROC_FD_PATH_MAX, "/proc/self/fd/%i", fd);
    return buffer;
}

char *format_proc_pid_fd_path(char buffer[PROC_PID_FD_PATH_MAX], pid_t pid, int fd) {
    check(buffer && pid >= 0 && fd >= 0);
    snprintf(buffer, PROC_PID_FD_PATH_MAX, "/proc/%i/fd/%i", pid ? pid : getpid_cached(), fd);
    return buffer;
}

int proc_mounted(void) {
    // Opened here and not with the general helpers, because those ask this function.
    const OwnedFd proc(open("/proc/", O_PATH | O_DIRECTORY | O_CLOEXEC | O_NOCTTY));
    if (!proc)
        return errno == ENOENT ? 0 : -errno;
    struct statfs sfs;
    if (fstatfs(proc.get(), &sfs) < 0)
        return -errno;
    // An ordinary directory can stand at /proc, too, so the type of its file system decides and
    // not that it could be opened.
    return sfs.f_type == PROC_SUPER_MAGIC;
}

int proc_fd_enoent_errno() {
    const int mounted = proc_mounted();
    return mounted < 0 ? -ENOENT : mounted ? -EBADF : -ENOSYS;
}

int fd_reopen(int fd, int flags) {
    check(fd >= 0 || fd == AT_FDCWD);
    check(!(flags & O_CREAT));
    if (flags & O_NOFOLLOW)
        return -ELOOP; // the way leads through a link below /proc
    // Directories are reached through ".", which works without /proc.
    if (fd == AT_FDCWD || (flags & O_DIRECTORY)) {
        const int reopened = openat(fd, ".", flags | O_DIRECTORY);
        return reopened < 0 ? -errno : reopened;
    }
    const int reopened = open(ProcFdPath(fd), flags);
    if (reopened >= 0)
        return reopened;
    return errno == ENOENT ? proc_fd_enoent_errno() : -errno;
}

int fd_reopen_condition(int fd, int flags, int mask, int *ret_new_fd) {
    check(fd >= 0 && ret_new_fd);
    check(!(flags & O_CREAT));
    const int current = fcntl(fd, F_GETFL);
    if (current < 0)
        return -errno;
    // The bits must be equal, not just sufficient: with O_ACCMODE as mask, an O_RDWR descriptor is
    // reopened when O_RDONLY is asked for.
    if ((current & mask) == (flags & mask)) {
        *ret_new_fd = -EBADF;
        return fd;
    }
    const int reopened = fd_reopen(fd, flags);
    if (reopened >= 0)
        *ret_new_fd = reopened;
    return reopened;
}

int fd_get_path(int fd, char **ret) {
    check(fd >= 0 || fd == AT_FDCWD);
    if (fd == AT_FDCWD)
        return safe_getcwd(ret);
    const int r = readlink_malloc(ProcFdPath(fd), ret);
    return r == -ENOENT ? (proc_mounted() == 0 ? -ENOSYS : -EBADF) : r;
}
