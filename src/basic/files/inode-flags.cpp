#include "basic/files/inode-flags.h"

#include "basic/files/file-opening.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

// A pipe that somebody put in the place of a file must not hold the caller up.
constexpr int OPEN_FLAGS = O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW | O_NONBLOCK;

// Other kinds of files would take the request for one of their own.
static int verify_kind(int fd) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    return S_ISDIR(status.st_mode) || S_ISREG(status.st_mode) ? 0 : -ENOTTY;
}

int read_attr_fd(int fd, unsigned *ret) {
    check(fd >= 0);
    TRY(verify_kind(fd));
    return ioctl(fd, FS_IOC_GETFLAGS, ret) < 0 ? -errno : 0;
}

int read_attr_path(const char *path, unsigned *ret) {
    const OwnedFd fd(open(path, OPEN_FLAGS));
    return fd ? read_attr_fd(fd.get(), ret) : -errno;
}

static bool bits_refused(int error) { return error == -EINVAL || ERRNO_IS_NOT_SUPPORTED(error); }

// Sets the flags; -EINVAL also when the file system drops some without a word.
static int set_flags(int fd, unsigned wanted) {
    unsigned now;
    if (ioctl(fd, FS_IOC_SETFLAGS, &wanted) < 0 || ioctl(fd, FS_IOC_GETFLAGS, &now) < 0)
        return -errno;
    return now == wanted ? 0 : -EINVAL;
}

int chattr_full(int dir_fd, const char *path, unsigned value, unsigned mask, unsigned *ret_previous,
                unsigned *ret_final, ChattrFlags flags) {
    const OwnedFd fd(TRY(xopenat(dir_fd, path, OPEN_FLAGS, XOpenFlags{}, 0)));
    TRY(verify_kind(fd.get()));
    if (mask == 0 && !ret_previous && !ret_final)
        return 0;

    unsigned previous;
    if (ioctl(fd.get(), FS_IOC_GETFLAGS, &previous) < 0)
        return -errno;
    const unsigned wanted = (previous & ~mask) | (value & mask);
    const auto report = [&](unsigned final_flags) {
        if (ret_previous)
            *ret_previous = previous;
        if (ret_final)
            *ret_final = final_flags;
    };
    if (wanted == previous) {
        report(previous);
        return 0;
    }

    const int all = set_flags(fd.get(), wanted);
    if (all >= 0) {
        report(wanted);
        return 1;
    }
    if (!bits_refused(all) || !(flags & CHATTR_FALLBACK_BITWISE))
        return all;

    unsigned current;
    if (ioctl(fd.get(), FS_IOC_GETFLAGS, &current) < 0)
        return -errno;
    int error = 0;
    for (unsigned bit = 1; bit; bit <<= 1) {
        if (!(mask & bit) || (current & bit) == (wanted & bit))
            continue;
        const int r = set_flags(fd.get(), current ^ bit);
        if (r < 0 && !bits_refused(r))
            return r;
        if (r < 0) {
            log_full_errno(flags & CHATTR_WARN_UNSUPPORTED ? LOG_WARNING : LOG_DEBUG, r,
                           "Unable to set file attribute 0x%x on %s, ignoring: %m", bit, or_none(path));
            if (error == 0 || r == -EINVAL)
                error = r;
        }
        if (ioctl(fd.get(), FS_IOC_GETFLAGS, &current) < 0)
            return -errno;
    }
    report(current);
    if (current == wanted)
        return 1;
    return error < 0 && ERRNO_IS_NOT_SUPPORTED(error) ? error : -ENOANO;
}
