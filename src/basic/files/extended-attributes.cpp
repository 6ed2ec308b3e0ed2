#include "basic/files/extended-attributes.h"

#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/numbers/number-parse.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <endian.h>
#include <limits.h>
#include <malloc.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#define CREATION_TIME "user.crtime_usec"

namespace {

// The object of one call: a path, or a descriptor that may have to be reached through /proc.
class Target {
public:
    int open(int dir_fd, const char *path, int flags) {
        check(dir_fd >= 0 || dir_fd == AT_FDCWD);
        check(!(flags & ~(AT_SYMLINK_FOLLOW | AT_EMPTY_PATH)));
        if (path && !*path && !(flags & AT_EMPTY_PATH))
            return -EINVAL;
        follow_ = flags & AT_SYMLINK_FOLLOW;
        if (is_empty(path)) {
            if (dir_fd == AT_FDCWD)
                path_ = ".";
            else
                fd_ = dir_fd;
            return 0;
        }
        if (dir_fd == AT_FDCWD) {
            path_ = path;
            return 0;
        }
        opened_.reset(openat(dir_fd, path, O_PATH | O_CLOEXEC | (follow_ ? 0 : O_NOFOLLOW)));
        if (!opened_)
            return -errno;
        fd_ = opened_.get();
        return go_through_proc();
    }
    // An O_PATH descriptor answers EBADF; its path below /proc doesn't. False when there is no other way
    // left.
    bool retry_through_proc() { return !path_ && go_through_proc() == 0; }

    ssize_t get(const char *name, char *buffer, size_t size) const {
        return !path_    ? fgetxattr(fd_, name, buffer, size)
               : follow_ ? getxattr(path_, name, buffer, size)
                         : lgetxattr(path_, name, buffer, size);
    }
    ssize_t list(char *buffer, size_t size) const {
        return !path_    ? flistxattr(fd_, buffer, size)
               : follow_ ? listxattr(path_, buffer, size)
                         : llistxattr(path_, buffer, size);
    }
    int set(const char *name, const char *value, size_t size) const {
        return !path_    ? fsetxattr(fd_, name, value, size, 0)
               : follow_ ? setxattr(path_, name, value, size, 0)
                         : lsetxattr(path_, name, value, size, 0);
    }
    bool is_descriptor() const { return !path_; }
    int fd() const { return fd_; }

private:
    int go_through_proc() {
        format_proc_fd_path(proc_path_, fd_);
        path_ = proc_path_;
        follow_ = true;
        return 0;
    }
    const char *path_ = nullptr; // NULL: the descriptor itself
    int fd_ = -EBADF;
    bool follow_ = false;
    OwnedFd opened_;
    char proc_path_[PROC_FD_PATH_MAX];
};

// Calls until the buffer is large enough for what another process may be changing.
template <typename Call> int read_with_growing_buffer(Target &target, Call call, char **ret) {
    check(ret);
    size_t size = 100;
    for (int attempt = 0; attempt < 7; attempt++) {
        OwnedString buffer(allocate<char>(size + 1));
        if (!buffer)
            return -ENOMEM;
        const size_t usable = malloc_usable_size(buffer.get());
        buffer = OwnedString(static_cast<char *>(expand_to_usable(buffer.release(), usable)));

        ssize_t length = call(buffer.get(), usable - 1);
        if (length >= 0) {
            buffer[length] = '\0';
            *ret = buffer.release();
            return static_cast<int>(length);
        }
        if (errno == EBADF && target.retry_through_proc())
            continue;
        if (errno != ERANGE)
            return -errno;
        length = call(nullptr, 0);
        if (length < 0)
            return -errno;
        if (length > INT_MAX)
            return -E2BIG;
        size = static_cast<size_t>(length);
    }
    return -EBUSY;
}

} // namespace

int getxattr_at_malloc(int dir_fd, const char *path, const char *name, int flags, char **ret) {
    check(name);
    Target target;
    TRY(target.open(dir_fd, path, flags));
    return read_with_growing_buffer(
        target, [&](char *buffer, size_t size) { return target.get(name, buffer, size); }, ret);
}

int listxattr_at_malloc(int dir_fd, const char *path, int flags, char **ret) {
    Target target;
    TRY(target.open(dir_fd, path, flags));
    return read_with_growing_buffer(
        target, [&](char *buffer, size_t size) { return target.list(buffer, size); }, ret);
}

int getxattr_at_bool(int dir_fd, const char *path, const char *name, int flags) {
    OwnedString value;
    const int length = TRY(getxattr_at_malloc(dir_fd, path, name, flags, Out(value)));
    return memchr(value.get(), 0, static_cast<size_t>(length)) ? -EINVAL : parse_boolean(value.get());
}

int xsetxattr(int dir_fd, const char *path, const char *name, const char *value, size_t size, int flags) {
    check(name);
    check(value);
    Target target;
    TRY(target.open(dir_fd, path, flags));
    if (target.is_descriptor() && TRY(fd_is_opath(target.fd())))
        target.retry_through_proc();
    return target.set(name, value, size == SIZE_MAX ? strlen(value) : size) < 0 ? -errno : 0;
}

static bool time_is_known(usec_t time) { return time != 0 && time != USEC_INFINITY; }

int fd_getcrtime_at(int dir_fd, const char *path, int flags, usec_t *ret) {
    check(ret);
    usec_t reported = USEC_INFINITY;
    struct statx status;
    const int stat_flags = AT_STATX_DONT_SYNC | (flags & AT_SYMLINK_FOLLOW ? 0 : AT_SYMLINK_NOFOLLOW) |
                           (flags & AT_EMPTY_PATH) | (path ? 0 : AT_EMPTY_PATH);
    if (statx(dir_fd, or_empty(path), stat_flags, STATX_BTIME, &status) >= 0 &&
        (status.stx_mask & STATX_BTIME) && status.stx_btime.tv_sec != 0)
        reported = static_cast<usec_t>(status.stx_btime.tv_sec) * USEC_PER_SEC +
                   status.stx_btime.tv_nsec / NSEC_PER_USEC;

    OwnedString value;
    const int length = getxattr_at_malloc(dir_fd, path, CREATION_TIME, flags, Out(value));
    if (length == sizeof(uint64_t)) {
        uint64_t stored;
        memcpy(&stored, value.get(), sizeof(stored));
        stored = le64toh(stored);
        if (time_is_known(stored)) {
            // A copied file is younger than what it was copied from.
            *ret = stored < reported ? stored : reported;
            return 0;
        }
    }
    if (reported != USEC_INFINITY) {
        *ret = reported;
        return 0;
    }
    return length < 0 ? length : -EIO;
}

int fd_setcrtime(int fd, usec_t time) {
    check(fd >= 0);
    const uint64_t stored = htole64(time_is_known(time) ? time : now(CLOCK_REALTIME));
    return fsetxattr(fd, CREATION_TIME, &stored, sizeof(stored), 0) < 0 ? -errno : 0;
}
