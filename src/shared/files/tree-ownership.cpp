#include "shared/files/tree-ownership.h"

#include "basic/files/directory-entries.h"
#include "basic/files/file-kinds.h"
#include "basic/files/ownership.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <initializer_list>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {
struct Change {
    uid_t uid;
    gid_t gid;
    mode_t mask;

    bool has_owner(const struct stat &status) const {
        return (!uid_is_valid(uid) || status.st_uid == uid) && (!gid_is_valid(gid) || status.st_gid == gid);
    }
    int apply(int fd, const struct stat &status) const;
    int walk(OwnedFd directory, const struct stat &status) const;
    int start(OwnedFd top) const;
};
} // namespace

int Change::apply(int fd, const struct stat &status) const {
    for (const char *list : {"system.posix_acl_access", "system.posix_acl_default"})
        if (removexattr(ProcFdPath(fd), list) < 0 && errno != ENODATA && !ERRNO_IS_NOT_SUPPORTED(errno))
            return -errno;
    mode_t mode = status.st_mode & mask;
    // The old owner must not get the new one's rights from a program that he left there.
    if (!S_ISDIR(status.st_mode) && !has_owner(status))
        mode &= ~(S_ISUID | S_ISGID);
    return fchmod_and_chown_with_fallback(fd, nullptr, mode, uid, gid);
}

// Directories come after what is in them: a walk that was cut short starts again next time.
int Change::walk(OwnedFd top, const struct stat &status) const {
    const OwnedDirectory directory(take_fdopendir(InOut(top)));
    if (!directory)
        return -errno;
    for (const dirent *entry; errno = 0, (entry = readdir_ensure_type(directory.get()));) {
        if (streq_any(entry->d_name, ".", ".."))
            continue;
        const OwnedFd fd(openat(dirfd(directory.get()), entry->d_name, O_PATH | O_CLOEXEC | O_NOFOLLOW));
        struct stat below;
        if (!fd || fstat(fd.get(), &below) < 0)
            return -errno;
        if (S_ISDIR(below.st_mode))
            TRY(walk(OwnedFd(TRY(fd_reopen(fd.get(), O_RDONLY | O_CLOEXEC | O_NOATIME))), below));
        else
            TRY(apply(fd.get(), below));
    }
    if (errno > 0)
        return -errno;
    TRY(apply(dirfd(directory.get()), status));
    return 1;
}

int Change::start(OwnedFd top) const {
    struct stat status;
    if (fstat(top.get(), &status) < 0)
        return -errno;
    if (has_owner(status) && (status.st_mode & ~mask & 07777) == 0)
        return 0;
    return walk(static_cast<OwnedFd &&>(top), status);
}

int path_chown_recursive(const char *path, uid_t uid, gid_t gid, mode_t mask, int flags) {
    check(path);
    check((flags & ~AT_SYMLINK_FOLLOW) == 0);
    OwnedFd top(open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOATIME |
                               (flags & AT_SYMLINK_FOLLOW ? 0 : O_NOFOLLOW)));
    return top ? Change{uid, gid, mask}.start(static_cast<OwnedFd &&>(top)) : -errno;
}

int fd_chown_recursive(int fd, uid_t uid, gid_t gid, mode_t mask) {
    TRY(fd_verify_directory(fd));
    OwnedFd top(fcntl(fd, F_DUPFD_CLOEXEC, 3));
    // The caller may have read it already.
    return top && lseek(top.get(), 0, SEEK_SET) >= 0
               ? Change{uid, gid, mask}.start(static_cast<OwnedFd &&>(top))
               : -errno;
}
