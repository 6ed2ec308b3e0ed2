#include "basic/files/file-kinds.h"

#include "basic/collections/key-hashing.h"
#include "basic/files/file-identity.h"
#include "basic/files/file-opening.h"
#include "basic/files/filesystem-names.h"
#include "basic/files/ownership.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"

#include <sys/statvfs.h>

int is_symlink(const char *path) {
    struct stat status;
    return lstat(path, &status) < 0 ? -errno : S_ISLNK(status.st_mode);
}

int is_dir_full(int dir_fd, const char *path, bool follow) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    struct stat status;
    const int r =
        path ? fstatat(dir_fd, path, &status, follow ? 0 : AT_SYMLINK_NOFOLLOW) : fstat(dir_fd, &status);
    return r < 0 ? -errno : S_ISDIR(status.st_mode);
}

int is_device_node(const char *path) {
    struct stat status;
    return lstat(path, &status) < 0 ? -errno : S_ISCHR(status.st_mode) || S_ISBLK(status.st_mode);
}

bool null_or_empty(const struct stat *status) {
    return S_ISREG(status->st_mode) ? status->st_size <= 0 : S_ISCHR(status->st_mode);
}

// Search paths below a root directory carry the root already.
static const char *without_root(const char *path, const char *root) {
    const char *inside = empty_or_root(root) ? nullptr : path_startswith(path, root);
    return inside ? inside : path;
}

int null_or_empty_path_with_root(const char *path, const char *root) {
    check(path);
    path = without_root(path, root);
    const char *inside = path_startswith(path, "/");
    if (path_equal(inside ? inside : path, "dev/null"))
        return 1;
    struct stat status;
    TRY(chase_and_stat(path, root, CHASE_PREFIX_ROOT, nullptr, &status));
    return null_or_empty(&status);
}

int stat_verify_regular(const struct stat *status) {
    switch (status->st_mode & S_IFMT) {
    case S_IFREG:
        return 0;
    case S_IFDIR:
        return -EISDIR;
    case S_IFLNK:
        return -ELOOP;
    default:
        return -EBADFD;
    }
}

int fd_verify_regular(int fd) {
    struct stat status;
    return fstat(fd, &status) < 0 ? -errno : stat_verify_regular(&status);
}

int verify_regular_at(int dir_fd, const char *path, bool follow) {
    struct stat status;
    const int flags = (is_empty(path) ? AT_EMPTY_PATH : 0) | (follow ? 0 : AT_SYMLINK_NOFOLLOW);
    return fstatat(dir_fd, or_empty(path), &status, flags) < 0 ? -errno : stat_verify_regular(&status);
}

int stat_verify_directory(const struct stat *status) {
    return S_ISDIR(status->st_mode) ? 0 : S_ISLNK(status->st_mode) ? -ELOOP : -ENOTDIR;
}

int fd_verify_directory(int fd) {
    struct stat status;
    return fstat(fd, &status) < 0 ? -errno : stat_verify_directory(&status);
}

int inode_same_at(int dir_fd_a, const char *path_a, int dir_fd_b, const char *path_b, int flags) {
    struct stat a, b;
    if (fstatat(dir_fd_a, path_a, &a, flags) < 0)
        return log_debug_errno(-errno, "Cannot stat %s: %m", path_a);
    if (fstatat(dir_fd_b, path_b, &b, flags) < 0)
        return log_debug_errno(-errno, "Cannot stat %s: %m", path_b);
    return stat_inode_same(&a, &b);
}

int xstatfsat(int dir_fd, const char *path, struct statfs *ret) {
    const OwnedFd fd(TRY(xopenat(dir_fd, path, O_PATH | O_CLOEXEC | O_NOCTTY, XOpenFlags{}, 0)));
    return fstatfs(fd.get(), ret) < 0 ? -errno : 0;
}

int is_fs_type_at(int dir_fd, const char *path, __fsword_t magic) {
    struct statfs status;
    if (is_empty(path) && dir_fd >= 0) {
        if (fstatfs(dir_fd, &status) < 0)
            return -errno;
    } else {
        TRY(xstatfsat(dir_fd, path, &status));
    }
    return is_fs_type(&status, magic);
}

bool is_temporary_fs(const struct statfs *status) { return fs_in_group(status, FILESYSTEM_SET_TEMPORARY); }

int fd_is_temporary_fs(int fd) {
    struct statfs status;
    return fstatfs(fd, &status) < 0 ? -errno : is_temporary_fs(&status);
}

int path_is_temporary_fs(const char *path) {
    struct statfs status;
    return statfs(path, &status) < 0 ? -errno : is_temporary_fs(&status);
}

bool is_network_fs(const struct statfs *status) { return fs_in_group(status, FILESYSTEM_SET_NETWORK); }

int fd_is_network_fs(int fd) {
    struct statfs status;
    return fstatfs(fd, &status) < 0 ? -errno : is_network_fs(&status);
}

int path_is_network_fs(const char *path) {
    struct statfs status;
    return statfs(path, &status) < 0 ? -errno : is_network_fs(&status);
}

int path_is_read_only_fs(const char *path) {
    const OwnedFd fd(open(path, O_PATH | O_CLOEXEC));
    struct statvfs status;
    if (!fd || fstatvfs(fd.get(), &status) < 0)
        return -errno;
    // Some file systems don't report the flag.
    return (status.f_flag & ST_RDONLY) || access_fd(fd.get(), W_OK) == -EROFS;
}

static void inode_hash_func(const struct stat *key, SiphashState *state) {
    siphash24_compress(&key->st_dev, sizeof(key->st_dev), state);
    siphash24_compress(&key->st_ino, sizeof(key->st_ino), state);
}

const hash_ops inode_hash_ops = typed_hash_ops<inode_hash_func, inode_compare_func>;
