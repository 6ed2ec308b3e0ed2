#include "shared/files/data-descriptors.h"

#include "basic/files/memory-files.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <limits.h>
#include <unistd.h>

static int write_whole(int fd, const void *data, size_t size) {
    const ssize_t n = write(fd, data, size);
    return n < 0 ? -errno : static_cast<size_t>(n) != size ? -EIO : 0;
}

static int pipe_size(int fd) {
    const int size = fcntl(fd, F_GETPIPE_SZ);
    return size < 0 ? -errno : size;
}

// -ENOBUFS: the kernel allows no pipe as large as that.
static int acquire_pipe(const void *data, size_t size) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) < 0)
        return -errno;
    OwnedFd output(ends[0]), input(ends[1]);
    if (static_cast<size_t>(TRY(pipe_size(input.get()))) < size) {
        if (size > INT_MAX)
            return -E2BIG;
        (void) fcntl(input.get(), F_SETPIPE_SZ, static_cast<int>(size));
        if (static_cast<size_t>(TRY(pipe_size(input.get()))) < size)
            return -ENOBUFS;
    }
    TRY(write_whole(input.get(), data, size));
    TRY(fd_nonblock(output.get(), false));
    return output.release();
}

static int acquire_named_file(const void *data, size_t size) {
    char path[] = "/dev/shm/data-fd-XXXXXX";
    const OwnedFd file(TRY(mkostemp_safe(path)));
    int r = write_whole(file.get(), data, size);
    if (r >= 0)
        r = fd_reopen(file.get(), O_RDONLY | O_CLOEXEC);
    (void) unlink(path);
    return r;
}

int acquire_data_fd(const void *data, size_t size, AcquireDataFdFlags flags) {
    check(data || size == 0);
    if (size == 0 && !(flags & ACQUIRE_NO_DEV_NULL)) {
        const int fd = open("/dev/null", O_RDONLY | O_CLOEXEC | O_NOCTTY);
        return fd < 0 ? -errno : fd;
    }
    if (!(flags & ACQUIRE_NO_MEMFD)) {
        const int fd = memfd_new_and_seal("data-fd", data, size);
        if (!ERRNO_IS_NOT_SUPPORTED(fd))
            return fd;
    }
    if (!(flags & ACQUIRE_NO_PIPE)) {
        const int fd = acquire_pipe(data, size);
        if (fd != -ENOBUFS)
            return fd;
    }
    if (!(flags & ACQUIRE_NO_TMPFILE)) {
        const OwnedFd file(open("/dev/shm", O_TMPFILE | O_RDWR | O_CLOEXEC, 0500));
        if (file) {
            TRY(write_whole(file.get(), data, size));
            return fd_reopen(file.get(), O_RDONLY | O_CLOEXEC);
        }
    }
    return flags & ACQUIRE_NO_REGULAR ? -EOPNOTSUPP : acquire_named_file(data, size);
}
