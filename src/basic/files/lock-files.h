#pragma once
// Lock files: a file beside the one that it guards, removed by the last holder.
#include "fundamental/api.h"

#include <errno.h>

struct LockFile {
    int dir_fd = -EBADF;
    char *path = nullptr; // below the directory
    int fd = -EBADF;
    int operation = 0; // LOCK_EX or LOCK_SH, and LOCK_NB
};

CV_API_BEGIN
// -EBUSY: somebody holds the lock, and LOCK_NB was given.
int make_lock_file_at(int dir_fd, const char *path, int operation, LockFile *ret);
// Guards the given file: "/srv/image" by "/srv/.#image.lck".
int make_lock_file_for(const char *path, int operation, LockFile *ret);
void release_lock_file(LockFile *lock);
CV_API_END

// A lock that is given back on every way out. It passes as a plain one.
struct OwnedLockFile : LockFile {
    OwnedLockFile() = default;
    OwnedLockFile(const OwnedLockFile &) = delete;
    ~OwnedLockFile() { release_lock_file(this); }

    // Hands the lock over: the caller gives it back from now on.
    [[nodiscard]] LockFile release() {
        const LockFile lock = *this;
        static_cast<LockFile &>(*this) = {};
        return lock;
    }
};
