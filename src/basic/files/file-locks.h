#pragma once
// Advisory locks over whole files, of all kinds that the kernel has. Operations are those of flock().
#include "fundamental/api.h"

#include <sys/file.h>

enum LockType : int {
    LOCK_TYPE_NONE,
    LOCK_TYPE_BSD,   // flock()
    LOCK_TYPE_POSIX, // belongs to the process: closing any descriptor of the file gives it up
    LOCK_TYPE_OFD,   // belongs to the opening
};

CV_API_BEGIN
int posix_lock(int fd, int operation);
int unposix_lock(int fd, int operation);
int lock_generic(int fd, LockType type, int operation);
// Scope-exit clean-up.
void posix_unlockpp(int **fd);
void unposix_unlockpp(int **fd);
CV_API_END
