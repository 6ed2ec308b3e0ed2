#include "basic/files/file-locks.h"

#include "fundamental/check.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

static short lock_kind(int operation) {
    switch (operation & ~LOCK_NB) {
    case LOCK_SH:
        return F_RDLCK;
    case LOCK_EX:
        return F_WRLCK;
    case LOCK_UN:
        return F_UNLCK;
    default:
        check_not_reached();
    }
}

static int lock_whole_file(int fd, int operation, int command, int waiting_command) {
    check(fd >= 0);
    struct flock lock = {};
    lock.l_type = lock_kind(operation);
    lock.l_whence = SEEK_SET;
    if (fcntl(fd, operation & LOCK_NB ? command : waiting_command, &lock) >= 0)
        return 0;
    return errno == EACCES ? -EAGAIN : -errno; // a busy lock is reported as flock() does
}

int posix_lock(int fd, int operation) { return lock_whole_file(fd, operation, F_SETLK, F_SETLKW); }
int unposix_lock(int fd, int operation) { return lock_whole_file(fd, operation, F_OFD_SETLK, F_OFD_SETLKW); }

int lock_generic(int fd, LockType type, int operation) {
    check(fd >= 0);
    switch (type) {
    case LOCK_TYPE_NONE:
        return 0;
    case LOCK_TYPE_BSD:
        return flock(fd, operation) < 0 ? -errno : 0;
    case LOCK_TYPE_POSIX:
        return posix_lock(fd, operation);
    case LOCK_TYPE_OFD:
        return unposix_lock(fd, operation);
    }
    check_not_reached();
}

void posix_unlockpp(int **fd) {
    if (*fd && **fd >= 0)
        (void) posix_lock(**fd, LOCK_UN);
    *fd = nullptr;
}

void unposix_unlockpp(int **fd) {
    if (*fd && **fd >= 0)
        (void) unposix_lock(**fd, LOCK_UN);
    *fd = nullptr;
}
