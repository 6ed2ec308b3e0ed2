#include "shared/files/data-descriptors.h"

#include "basic/files/memory-files.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/temporary-files.h"
#include "basic/files/temporary-names.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "fundamental/error-classes.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/files/copying.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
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
        if (fd >= 0 || !ERRNO_IS_NOT_SUPPORTED(fd))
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

// ---- From another descriptor ----

constexpr size_t DATA_FD_MEMORY_LIMIT = 64 * 1024; // in memory or in a pipe
constexpr size_t DATA_FD_TMP_LIMIT = 1024 * 1024;  // in the ordinary directory for temporary files

namespace {

// What was read already, while the rest still has to find its place.
struct Carried {
    OwnedFd fd;
    PlainBytes remains; // read, but not in there any more
};

} // namespace

static int rewind_fd(int fd) { return lseek(fd, 0, SEEK_SET) < 0 ? -errno : 0; }

// These return a descriptor when everything fitted, and -EFBIG with what was read so far when it didn't.
static int copy_to_memory(int fd, Carried *carried) {
    carried->fd.reset(memfd_new("data-fd"));
    if (!carried->fd)
        return -EOPNOTSUPP;
    const int r = TRY(copy_bytes(fd, carried->fd.get(), DATA_FD_MEMORY_LIMIT, {}));
    TRY(rewind_fd(carried->fd.get()));
    if (r > 0)
        return -EFBIG;
    TRY(memfd_set_sealed(carried->fd.get()));
    return carried->fd.release();
}

static int copy_to_pipe(int fd, Carried *carried) {
    OwnedFdPair ends;
    if (pipe2(ends.fds, O_CLOEXEC | O_NONBLOCK) < 0)
        return -errno;
    const auto has_room = [&] {
        return static_cast<size_t>(TRY(pipe_size(ends[1]))) >= DATA_FD_MEMORY_LIMIT ? 1 : 0;
    };
    if (TRY(has_room()) == 0) {
        (void) fcntl(ends[1], F_SETPIPE_SZ, static_cast<int>(DATA_FD_MEMORY_LIMIT));
        if (TRY(has_room()) == 0)
            return -EFBIG;
    }
    const int r = copy_bytes_full(fd, ends[1], DATA_FD_MEMORY_LIMIT, {}, Out(carried->remains.data),
                                  &carried->remains.size, nullptr, nullptr);
    if (r < 0 && r != -EAGAIN)
        return r;
    if (r == 0) {
        TRY(fd_nonblock(ends[0], false));
        return ends.release(0);
    }
    carried->fd.reset(ends.release(0));
    return -EFBIG;
}

static int pour(Carried *carried, int file) {
    if (carried->fd)
        TRY(copy_bytes(carried->fd.get(), file, UINT64_MAX, COPY_REFLINK));
    if (carried->remains.size > 0)
        TRY(loop_write(file, carried->remains.data.get(), carried->remains.size));
    return 0;
}

static int copy_to_file(int fd, const char *directory, uint64_t max, Carried *carried) {
    OwnedFd file(TRY(open_tmpfile_unlinkable(directory, O_RDWR | O_CLOEXEC)));
    TRY(pour(carried, file.get()));
    if (TRY(copy_bytes(fd, file.get(), max, COPY_REFLINK)) == 0)
        return fd_reopen(file.get(), O_RDONLY | O_CLOEXEC);
    TRY(rewind_fd(file.get()));
    carried->fd = static_cast<OwnedFd &&>(file);
    carried->remains = {};
    return -EFBIG;
}

int copy_data_fd(int fd) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (S_ISDIR(status.st_mode) || S_ISLNK(status.st_mode))
        return S_ISDIR(status.st_mode) ? -EISDIR : -ELOOP;
    const bool regular = S_ISREG(status.st_mode);
    if (!regular && !S_ISFIFO(status.st_mode) && !S_ISSOCK(status.st_mode) && !S_ISCHR(status.st_mode))
        return -EBADFD;

    Carried carried;
    const auto at_least = [&](size_t limit) {
        return regular && static_cast<uint64_t>(status.st_size) >= limit;
    };
    if (!at_least(DATA_FD_MEMORY_LIMIT)) {
        int copy = copy_to_memory(fd, &carried);
        if (copy == -EOPNOTSUPP)
            copy = copy_to_pipe(fd, &carried);
        if (copy != -EFBIG)
            return copy;
    }
    const size_t so_far = DATA_FD_MEMORY_LIMIT + carried.remains.size;
    if (!at_least(DATA_FD_TMP_LIMIT) && so_far < DATA_FD_TMP_LIMIT) {
        const int copy = copy_to_file(fd, nullptr, DATA_FD_TMP_LIMIT - so_far, &carried);
        if (copy != -EFBIG)
            return copy;
    }
    const char *directory;
    TRY(var_tmp_dir(&directory));
    return copy_to_file(fd, directory, UINT64_MAX, &carried);
}

int memfd_clone_fd(int fd, const char *name, int mode) {
    const int access_mode = mode & O_ACCMODE;
    check(access_mode == O_RDONLY || access_mode == O_RDWR);
    check((mode & ~(O_ACCMODE | O_CLOEXEC)) == 0);
    const bool read_only = access_mode == O_RDONLY;
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    OwnedFd copy(TRY(memfd_create_wrapper(name, (mode & O_CLOEXEC || read_only ? MFD_CLOEXEC : 0) |
                                                    (read_only ? MFD_ALLOW_SEALING : 0) |
                                                    (status.st_mode & 0111 ? MFD_EXEC : MFD_NOEXEC_SEAL))));
    TRY(copy_bytes(fd, copy.get(), UINT64_MAX, COPY_REFLINK));
    if (!read_only)
        return TRY(rewind_fd(copy.get())), copy.release();
    TRY(memfd_set_sealed(copy.get()));
    return fd_reopen(copy.get(), mode);
}
