/*
 * Opens, wraps and closes stdio streams and directory streams. The take_ functions pass a
 * descriptor to a stream and blank the caller's variable only on success, so an OwnedFd around it
 * closes it exactly when no stream took it. xfopenat_full() tries an ordinary open first and may
 * fall back to connecting to a socket. Functions returning int give negative errno values, except
 * fputs_with_space(), which returns what fputs() does.
 */
#include "basic/io/streams.h"

#include "basic/files/proc-descriptor.h"
#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <stdio_ext.h>
#include <string.h>
#include <sys/socket.h>

int fclose_nointr(FILE *f) {
    check(f);
    // Cleared so that a failure which sets no errno is reported as EIO and not as some older
    // error.
    errno = 0;
    if (fclose(f) == 0 || errno == EINTR)
        return 0;
    return errno > 0 ? -errno : -EIO;
}

FILE *safe_fclose(FILE *f) {
    if (f) {
        const int saved_errno = errno;
        check(fclose_nointr(f) != -EBADF);
        errno = saved_errno;
    }
    return nullptr;
}

DIR *safe_closedir(DIR *directory) {
    if (directory) {
        const int saved_errno = errno;
        check(closedir(directory) >= 0 || errno != EBADF);
        errno = saved_errno;
    }
    return nullptr;
}

int fopen_mode_to_flags(const char *mode) {
    check(mode);
    static constexpr struct {
        const char *start;
        int flags;
    } kinds[] = {
        {"r+", O_RDWR},
        {"r", O_RDONLY},
        {"w+", O_RDWR | O_CREAT | O_TRUNC},
        {"w", O_WRONLY | O_CREAT | O_TRUNC},
        {"a+", O_RDWR | O_CREAT | O_APPEND},
        {"a", O_WRONLY | O_CREAT | O_APPEND},
    };
    // The longer spellings must come first in the table: "r" would also match "r+" and then fail
    // on the plus sign. For example, "w+xe" matches "w+", and the rest adds O_EXCL and O_CLOEXEC.
    // An "m" is accepted but adds no flag.
    for (const auto &kind : kinds) {
        const char *rest = startswith(mode, kind.start);
        if (!rest)
            continue;
        int flags = kind.flags;
        for (; *rest; rest++)
            if (*rest == 'x')
                flags |= O_EXCL;
            else if (*rest == 'e')
                flags |= O_CLOEXEC;
            else if (*rest != 'm')
                return -EINVAL;
        return flags;
    }
    return -EINVAL;
}

// Turns off stdio's implicit locking, so threads that share the stream must lock it themselves.
// NULL passes through with errno untouched, which callers rely on.
static FILE *without_locking(FILE *f) {
    if (f)
        (void) __fsetlocking(f, FSETLOCKING_BYCALLER);
    return f;
}

FILE *take_fdopen(int *fd, const char *mode) {
    check(fd);
    FILE *f = fdopen(*fd, mode);
    if (f)
        *fd = -EBADF;
    return f;
}

DIR *take_fdopendir(int *dir_fd) {
    check(dir_fd);
    DIR *directory = fdopendir(*dir_fd);
    if (directory)
        *dir_fd = -EBADF;
    return directory;
}

int take_fdopen_unlocked(int *fd, const char *mode, FILE **ret) {
    check(ret);
    FILE *f = without_locking(take_fdopen(fd, mode));
    if (!f)
        return -errno;
    *ret = f;
    return 0;
}

// On success the stream owns fd, though the caller's variable still holds the number; on failure
// the caller keeps it.
int fdopen_unlocked(int fd, const char *mode, FILE **ret) { return take_fdopen_unlocked(&fd, mode, ret); }

int fdopen_independent(int fd, const char *mode, FILE **ret) {
    check(fd >= 0 && ret);
    const int flags = TRY(fopen_mode_to_flags(mode));
    // The stream gets the reopened descriptor, and fd itself stays with the caller. O_CREAT is
    // dropped because the file exists already.
    OwnedFd reopened(TRY(fd_reopen(fd, flags & ~O_CREAT)));
    FILE *f = take_fdopen(InOut(reopened), mode);
    if (!f)
        return -errno;
    *ret = f;
    return 0;
}

static int xfopenat_regular(int dir_fd, const char *path, const char *mode, int open_flags, FILE **ret) {
    FILE *f;
    if (dir_fd == AT_FDCWD && open_flags == 0)
        f = fopen(path, mode);
    else {
        const int flags = TRY(fopen_mode_to_flags(mode));
        // If fdopen() fails, the destructor closes the descriptor before errno is read below; that
        // works because safe_close() preserves errno.
        OwnedFd fd(openat(dir_fd, path, flags | open_flags, 0666));
        f = fd ? take_fdopen(InOut(fd), mode) : nullptr;
    }
    if (!f)
        return -errno;
    *ret = f;
    return 0;
}

static int connect_for_reading(int dir_fd, const char *path, const char *bind_name, FILE **ret) {
    OwnedFd socket_fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket_fd)
        return -errno;
    // Binding comes before connecting, so that the peer can see the name as the address of this
    // end.
    if (bind_name) {
        sockaddr_union address;
        const int length = TRY(sockaddr_un_set_path(&address.un, bind_name));
        if (bind(socket_fd.get(), &address.sa, static_cast<socklen_t>(length)) < 0)
            return -errno;
    }
    TRY(connect_unix_path(socket_fd.get(), dir_fd, path));
    // The stream is only for reading, and shutting down the other direction lets the peer see end
    // of file at once.
    if (shutdown(socket_fd.get(), SHUT_WR) < 0)
        return -errno;
    FILE *f = take_fdopen(InOut(socket_fd), "r");
    if (!f)
        return -errno;
    *ret = f;
    return 0;
}

int xfopenat_full(int dir_fd, const char *path, const char *mode, int open_flags, StreamOpenFlags flags,
                  const char *bind_name, FILE **ret) {
    check(path && mode && ret);
    OwnedStream f;
    int r = xfopenat_regular(dir_fd, path, mode, open_flags, Out(f));
    // Opening a socket's path fails with ENXIO, but so can other files, such as a FIFO without a
    // reader. If connecting shows that it was no socket, the caller gets the first error back.
    if (r == -ENXIO && (flags & XFOPEN_CONNECT_UNIX)) {
        r = connect_for_reading(dir_fd, path, bind_name, Out(f));
        if (r == -ENOTSOCK || r == -EINVAL)
            return -ENXIO;
    }
    TRY(r);
    if (flags & XFOPEN_NO_LOCKING)
        without_locking(f.get());
    *ret = f.release();
    return 0;
}

DIR *xopendirat(int dir_fd, const char *name, int flags) {
    // openat() would need a mode argument with O_CREAT, and none is passed below.
    check(!(flags & O_CREAT));
    if (dir_fd == AT_FDCWD && flags == 0)
        return opendir(name);
    OwnedFd fd(openat(dir_fd, name, O_RDONLY | O_NONBLOCK | O_DIRECTORY | O_CLOEXEC | flags));
    return fd ? take_fdopendir(InOut(fd)) : nullptr;
}

FILE *open_memstream_unlocked(char **text, size_t *size) {
    return without_locking(open_memstream(text, size));
}

FILE *fmemopen_unlocked(void *buffer, size_t size, const char *mode) {
    return without_locking(fmemopen(buffer, size, mode));
}

int fflush_and_check(FILE *f) {
    check(f);
    errno = 0;
    (void) fflush(f);
    // The error flag of a stream is sticky, so this also catches writes that failed before the
    // flush. Their errno is gone by then, and EIO stands in.
    if (ferror(f))
        return errno > 0 ? -errno : -EIO;
    return 0;
}

// With space starting as false, "a", "b" and "c" come out as "a b c": the first call only sets it,
// later ones put the separator in front. A NULL space means no separator, a NULL f standard
// output.
int fputs_with_space(FILE *f, const char *s, const char *separator, bool *space) {
    check(s);
    if (!f)
        f = stdout;
    if (space) {
        if (*space) {
            const int r = fputs(separator ? separator : " ", f);
            if (r < 0)
                return r;
        }
        *space = true;
    }
    return fputs(s, f);
}
