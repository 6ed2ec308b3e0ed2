#include "basic/files/file-opening.h"

#include "basic/files/label-hooks.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/subvolumes.h"
#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <sys/stat.h>
#include <unistd.h>

// 1 when the directory was made, 0 when it was there. The second hook also follows a failure: the label is
// set for whatever this thread makes next.
static int make_directory(int dir_fd, const char *path, bool exclusive, XOpenFlags flags, mode_t mode) {
    int r;
    if (flags & XOPEN_SUBVOLUME)
        r = btrfs_subvol_make_fallback(dir_fd, path, mode);
    else
        r = mkdirat(dir_fd, path, mode) < 0 ? -errno : 0;
    if (r == -EEXIST && !exclusive)
        r = 0;
    else if (r >= 0)
        r = 1;
    const int labelled = flags & XOPEN_LABEL ? label_ops_post(dir_fd, r > 0 ? path : nullptr) : 0;
    return r >= 0 && labelled < 0 ? labelled : r;
}

int xopenat(int dir_fd, const char *path, int open_flags, XOpenFlags flags, mode_t mode) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    if (is_empty(path)) {
        check((open_flags & (O_CREAT | O_EXCL)) != (O_CREAT | O_EXCL));
        return fd_reopen(dir_fd, open_flags & ~(O_NOFOLLOW | O_CREAT)); // it exists
    }

    const bool labels = (open_flags & O_CREAT) && (flags & XOPEN_LABEL);
    if (labels)
        TRY(label_ops_pre(dir_fd, path, open_flags & O_DIRECTORY ? S_IFDIR : S_IFREG));

    bool made = false, label_later = labels;
    if ((open_flags & O_CREAT) && (open_flags & O_DIRECTORY)) {
        made = TRY(make_directory(dir_fd, path, open_flags & O_EXCL, flags, mode)) > 0;
        open_flags &= ~(O_CREAT | O_EXCL);
        label_later = false;
    }

    OwnedFd fd(openat(dir_fd, path, open_flags, mode));
    const int error = errno, labelled = label_later ? label_ops_post(dir_fd, fd ? path : nullptr) : 0;
    if (!fd) {
        // With the first three somebody else has replaced the directory meanwhile: it isn't ours to remove.
        if (made && error != ENOENT && error != ELOOP && error != ENOTDIR)
            (void) unlinkat(dir_fd, path, AT_REMOVEDIR);
        return -error;
    }
    TRY(labelled);
    return fd.release();
}

int xopenat_lock(int dir_fd, const char *path, int open_flags, XOpenFlags flags, mode_t mode, LockType type,
                 int operation) {
    check((operation & ~LOCK_NB) == LOCK_EX || (operation & ~LOCK_NB) == LOCK_SH);
    if ((open_flags & O_DIRECTORY) && type != LOCK_TYPE_NONE && type != LOCK_TYPE_BSD)
        return -EBADF;
    for (;;) {
        OwnedFd fd(TRY(xopenat(dir_fd, path, open_flags, flags, mode)));
        TRY(lock_generic(fd.get(), type, operation));
        struct stat status;
        if (fstat(fd.get(), &status) < 0)
            return -errno;
        // Somebody removed the file while we waited for the lock: the next one needs the name.
        if (status.st_nlink > 0)
            return fd.release();
        if (is_empty(path))
            return -ENOENT;
    }
}

int open_mkdir_at(int dir_fd, const char *path, int open_flags, mode_t mode) {
    check(path);
    if (open_flags & ~(O_EXCL | O_CLOEXEC | O_NOFOLLOW | O_PATH | O_DIRECTORY | O_NOATIME))
        return -EINVAL;

    OwnedString parent, name;
    OwnedFd parent_fd;
    int r = path_extract_directory(path, Out(parent));
    if (r >= 0) {
        parent_fd.reset(openat(dir_fd, parent.get(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!parent_fd)
            return -errno;
        TRY(path_extract_filename(path, Out(name)));
        dir_fd = parent_fd.get();
        path = name.get();
    } else if (r != -EDESTADDRREQ && r != -EADDRNOTAVAIL) {
        return r;
    }
    r = xopenat(dir_fd, path, open_flags | O_CREAT | O_DIRECTORY | O_NOFOLLOW, XOpenFlags{}, mode);
    return r == -ELOOP || r == -ENOTDIR ? -EEXIST : r;
}

int open_parent_at(int dir_fd, const char *path, int open_flags, mode_t mode) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    check(path);
    OwnedString parent;
    const int r = path_extract_directory(path, Out(parent));
    if (r < 0 && r != -EDESTADDRREQ && r != -EADDRNOTAVAIL)
        return r;
    // An unnamed temporary file is made in the parent, everything else opens the parent itself.
    if ((open_flags & O_PATH) || (open_flags & O_TMPFILE) != O_TMPFILE)
        open_flags |= O_DIRECTORY;
    const int fd = openat(dir_fd, r >= 0 ? parent.get() : r == -EDESTADDRREQ ? "." : path, open_flags, mode);
    return fd < 0 ? -errno : fd;
}
