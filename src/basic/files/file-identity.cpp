#include "basic/files/file-identity.h"

#include "basic/log/log.h"
#include "basic/process/process-identity.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <linux/kcmp.h>
#include <stdint.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <unistd.h>

static bool same_type(mode_t a, mode_t b) { return (a & S_IFMT) != 0 && (a & S_IFMT) == (b & S_IFMT); }

bool stat_inode_same(const struct stat *a, const struct stat *b) {
    return a && b && same_type(a->st_mode, b->st_mode) && a->st_dev == b->st_dev && a->st_ino == b->st_ino;
}

bool stat_inode_unmodified(const struct stat *a, const struct stat *b) {
    if (!stat_inode_same(a, b) || a->st_mtim.tv_sec != b->st_mtim.tv_sec ||
        a->st_mtim.tv_nsec != b->st_mtim.tv_nsec)
        return false;
    if (S_ISREG(a->st_mode))
        return a->st_size == b->st_size;
    if (S_ISCHR(a->st_mode) || S_ISBLK(a->st_mode))
        return a->st_rdev == b->st_rdev;
    return true;
}

static bool same_device(const struct statx *a, const struct statx *b) {
    return a->stx_dev_major == b->stx_dev_major && a->stx_dev_minor == b->stx_dev_minor;
}

bool statx_inode_same(const struct statx *a, const struct statx *b) {
    constexpr unsigned needed = STATX_TYPE | STATX_INO;
    return a && b && (a->stx_mask & b->stx_mask & needed) == needed && same_type(a->stx_mode, b->stx_mode) &&
           same_device(a, b) && a->stx_ino == b->stx_ino;
}

bool statx_mount_same(const struct statx *a, const struct statx *b) {
    if (!a || !b)
        return false;
    if (a->stx_mask & b->stx_mask & STATX_MNT_ID)
        return a->stx_mnt_id == b->stx_mnt_id;
    return same_device(a, b);
}

int inode_compare_func(const struct stat *a, const struct stat *b) {
    if (a->st_dev != b->st_dev)
        return a->st_dev < b->st_dev ? -1 : 1;
    return (a->st_ino > b->st_ino) - (a->st_ino < b->st_ino);
}

const char *inode_type_to_string(mode_t mode) {
    switch (mode & S_IFMT) {
    case S_IFREG:
        return "reg";
    case S_IFDIR:
        return "dir";
    case S_IFLNK:
        return "lnk";
    case S_IFCHR:
        return "chr";
    case S_IFBLK:
        return "blk";
    case S_IFIFO:
        return "fifo";
    case S_IFSOCK:
        return "sock";
    default:
        return nullptr;
    }
}

int fd_stat_cached(int fd, struct stat *ret) {
    check(fd >= 0 && ret);
    struct statx known;
    TRY(statx_fallback(fd, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, STATX_BASIC_STATS, &known));
    const auto time = [](const struct statx_timestamp &t) {
        return timespec{static_cast<time_t>(t.tv_sec), static_cast<long>(t.tv_nsec)};
    };
    struct stat status = {};
    status.st_dev = makedev(known.stx_dev_major, known.stx_dev_minor);
    status.st_ino = known.stx_ino;
    status.st_mode = known.stx_mode;
    status.st_nlink = known.stx_nlink;
    status.st_uid = known.stx_uid;
    status.st_gid = known.stx_gid;
    status.st_rdev = makedev(known.stx_rdev_major, known.stx_rdev_minor);
    status.st_size = static_cast<off_t>(known.stx_size);
    status.st_blksize = static_cast<blksize_t>(known.stx_blksize);
    status.st_blocks = static_cast<blkcnt_t>(known.stx_blocks);
    status.st_atim = time(known.stx_atime);
    status.st_mtim = time(known.stx_mtime);
    status.st_ctim = time(known.stx_ctime);
    *ret = status;
    return 0;
}

// Without kcmp() two descriptors of one file can't be told from two of one opening, except by their flags.
static int same_fd_by_hand(int a, int b) {
    struct stat status_a, status_b;
    TRY(fd_stat_cached(a, &status_a));
    TRY(fd_stat_cached(b, &status_b));
    if (!stat_inode_same(&status_a, &status_b) || S_ISCHR(status_a.st_mode) || S_ISBLK(status_a.st_mode))
        return 0;
    const int flags_a = fcntl(a, F_GETFL), flags_b = fcntl(b, F_GETFL);
    if (flags_a < 0 || flags_b < 0)
        return -errno;
    return flags_a == flags_b;
}

int same_fd(int a, int b) {
    check(a >= 0);
    check(b >= 0);
    if (a == b)
        return 1;

    const pid_t pid = getpid_cached();
    const long order = syscall(SYS_kcmp, pid, pid, KCMP_FILE, a, b);
    if (order >= 0)
        return order == 0;
    if (ERRNO_IS_NOT_SUPPORTED(errno) || ERRNO_IS_PRIVILEGE(errno))
        return same_fd_by_hand(a, b);
    return -errno;
}

static bool statx_missing = false;

static statx_timestamp statx_time(const timespec &time) {
    return {.tv_sec = time.tv_sec, .tv_nsec = static_cast<uint32_t>(time.tv_nsec)};
}

static int statx_emulated(int dir_fd, const char *path, int flags, struct statx *ret) {
    constexpr int stat_flags = AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT | AT_EMPTY_PATH;
    if (flags & ~(stat_flags | AT_STATX_SYNC_TYPE))
        return -EOPNOTSUPP;

    struct stat status;
    if (fstatat(dir_fd, path, &status, flags & stat_flags) < 0)
        return -errno;

    *ret = {};
    ret->stx_mask = STATX_BASIC_STATS;
    ret->stx_blksize = static_cast<uint32_t>(status.st_blksize);
    ret->stx_nlink = static_cast<uint32_t>(status.st_nlink);
    ret->stx_uid = status.st_uid;
    ret->stx_gid = status.st_gid;
    ret->stx_mode = static_cast<uint16_t>(status.st_mode);
    ret->stx_ino = status.st_ino;
    ret->stx_size = static_cast<uint64_t>(status.st_size);
    ret->stx_blocks = static_cast<uint64_t>(status.st_blocks);
    ret->stx_atime = statx_time(status.st_atim);
    ret->stx_ctime = statx_time(status.st_ctim);
    ret->stx_mtime = statx_time(status.st_mtim);
    ret->stx_rdev_major = major(status.st_rdev);
    ret->stx_rdev_minor = minor(status.st_rdev);
    ret->stx_dev_major = major(status.st_dev);
    ret->stx_dev_minor = minor(status.st_dev);
    return 0;
}

int statx_fallback(int dir_fd, const char *path, int flags, unsigned mask, struct statx *ret) {
    if (!statx_missing) {
        if (statx(dir_fd, path, flags, mask, ret) == 0)
            return 0;
        // Old sandboxes answer EINVAL where they mean that they don't know the call.
        const bool plain_flags = (flags & ~(AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT | AT_EMPTY_PATH)) == 0;
        if (!ERRNO_IS_NOT_SUPPORTED(errno) && errno != EPERM && (errno != EINVAL || plain_flags))
            return -errno;
        statx_missing = true;
    }
    return statx_emulated(dir_fd, path, flags, ret);
}

bool unsafe_transition(const struct stat *from, const struct stat *to) {
    return from->st_uid != 0 && from->st_uid != to->st_uid;
}
