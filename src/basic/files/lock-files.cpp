#include "basic/files/lock-files.h"

#include "basic/files/file-opening.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <unistd.h>

int make_lock_file_at(int dir_fd, const char *path, int operation, LockFile *ret) {
    check(IN_SET(operation & ~LOCK_NB, LOCK_EX, LOCK_SH));
    check(ret);
    if (is_empty(path))
        return -EINVAL;

    constexpr int directory_flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    OwnedFd directory(dir_fd == AT_FDCWD ? open(".", directory_flags) : fd_reopen(dir_fd, directory_flags));
    if (!directory)
        return dir_fd == AT_FDCWD ? -errno : directory.get();
    OwnedString path_copy = TRY_NEW(copy_text(path));

    const int fd = xopenat_lock(directory.get(), path, O_CREAT | O_RDWR | O_NOFOLLOW | O_NOCTTY | O_CLOEXEC,
                                XOpenFlags{}, 0600, LOCK_TYPE_OFD, operation);
    if (fd < 0)
        return fd == -EAGAIN ? -EBUSY : fd;
    *ret = {directory.release(), path_copy.release(), fd, operation};
    return 0;
}

int make_lock_file_for(const char *path, int operation, LockFile *ret) {
    check(path);
    OwnedString directory, filename;
    TRY(path_extract_filename(path, Out(filename)));
    TRY(path_extract_directory(path, Out(directory)));
    const OwnedString lock_path = TRY_NEW(strjoin(directory.get(), "/.#", filename.get(), ".lck"));
    return make_lock_file_at(AT_FDCWD, lock_path.get(), operation, ret);
}

void release_lock_file(LockFile *lock) {
    if (!lock)
        return;
    if (lock->path) {
        // Whoever gets the lock for himself alone is the last holder, and removes the file.
        if ((lock->operation & ~LOCK_NB) == LOCK_SH && lock->fd >= 0 &&
            unposix_lock(lock->fd, LOCK_EX | LOCK_NB) >= 0)
            lock->operation = LOCK_EX | LOCK_NB;
        if ((lock->operation & ~LOCK_NB) == LOCK_EX)
            (void) unlinkat(lock->dir_fd, lock->path, 0);
        free(lock->path);
    }
    safe_close(lock->dir_fd);
    safe_close(lock->fd);
    *lock = {};
}
