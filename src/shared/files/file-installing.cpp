#include "shared/files/file-installing.h"

#include "basic/files/file-kinds.h"
#include "basic/files/inode-flags.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/renaming.h"
#include "basic/files/syncing.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/files/tree-removal.h"

#include <linux/fs.h>
#include <stdio.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

int unlinkat_maybe_dir(int dfd, const char *path) {
    if (unlinkat(dfd, path, 0) >= 0)
        return 0;
    if (errno != EISDIR && errno != EPERM)
        return -errno;
    return unlinkat(dfd, path, AT_REMOVEDIR) < 0 ? -errno : 0;
}

static int make_directory_read_only(int fd, const struct stat &status) {
    if (status.st_ino == BTRFS_SUBVOLUME_INODE) {
        const int r = btrfs_subvol_set_read_only_at(fd, nullptr, true);
        if (r >= 0)
            return 0;
        if (!ERRNO_IS_NOT_SUPPORTED(-r) && r != -EINVAL)
            return r;
    }
    return chattr_full(fd, nullptr, FS_IMMUTABLE_FL, FS_IMMUTABLE_FL, nullptr, nullptr, ChattrFlags());
}

int fs_make_very_read_only(int fd) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (S_ISBLK(status.st_mode)) {
        const int on = 1;
        return ioctl(fd, BLKROSET, &on) < 0 ? -errno : 0;
    }
    if (S_ISREG(status.st_mode))
        return status.st_mode & 0222 && fchmod(fd, status.st_mode & 07555) < 0 ? -errno : 0;
    return S_ISDIR(status.st_mode) ? TRY(make_directory_read_only(fd, status)), 0 : -EBADFD;
}

// ---- Before the move ----

static int sync_source(int fd, bool is_directory, InstallFileFlags flags) {
    if (is_directory && flags & INSTALL_FILE_SYNC_FS)
        return syncfs(fd) < 0 ? -errno : 0;
    if (flags & (INSTALL_FILE_SYNC_FULL | INSTALL_FILE_SYNC_FS))
        return fsync_full(fd);
    return flags & INSTALL_FILE_SYNC && fsync(fd) < 0 ? -errno : 0;
}

// Keeps the source open where it has to become read-only.
static int prepare_source(int dir_fd, const char *name, bool moves, InstallFileFlags flags, OwnedFd &ret) {
    const OwnedFd found(openat(dir_fd, name, O_PATH | O_CLOEXEC | O_NOFOLLOW));
    struct stat status;
    if (!found || fstat(found.get(), &status) < 0)
        return -errno;
    const bool is_directory = S_ISDIR(status.st_mode);
    if (!is_directory && !S_ISREG(status.st_mode))
        return moves && flags & (INSTALL_FILE_SYNC_FULL | INSTALL_FILE_SYNC_FS)
                   ? fsync_parent_at(dir_fd, name)
                   : 0;
    OwnedFd fd(TRY(fd_reopen(found.get(), O_RDONLY | O_CLOEXEC | (is_directory ? O_DIRECTORY : 0))));
    TRY(sync_source(fd.get(), is_directory, flags));
    if (flags & INSTALL_FILE_READ_ONLY)
        ret = static_cast<OwnedFd &&>(fd);
    return 0;
}

// ---- The move ----

static int remove_old(int dir_fd, const char *name, OwnedFd directory, const char *message) {
    if (directory)
        (void) rm_rf_children(directory.release(), REMOVE_ON_DISK | REMOVE_SUBVOLUMES | REMOVE_FIX_MODE,
                              nullptr);
    const int r = unlinkat_maybe_dir(dir_fd, name);
    return r < 0 ? log_debug_errno(r, "Failed to remove %s: %m", message) : 0;
}

static int replace(int source_dir, const char *source, int target_dir, const char *target) {
    if (renameat(source_dir, source, target_dir, target) >= 0)
        return 0;
    if (errno != EBUSY && errno != EEXIST && errno != ENOTDIR && errno != EISDIR && errno != ENOTEMPTY)
        return -errno;
    OwnedFd old(openat(target_dir, target, O_RDONLY | O_CLOEXEC | O_DIRECTORY | O_NOFOLLOW));
    if (!old && errno != ENOTDIR)
        return -errno;
    // The new one takes the place first; the old one goes from where the new one was.
    if (renameat2(source_dir, source, target_dir, target, RENAME_EXCHANGE) >= 0)
        return remove_old(source_dir, source, static_cast<OwnedFd &&>(old), "replaced target directory");
    if (!ERRNO_IS_NOT_SUPPORTED(errno) && errno != EINVAL)
        return -errno;
    TRY(remove_old(target_dir, target, static_cast<OwnedFd &&>(old), "target directory"));
    return renameat(source_dir, source, target_dir, target) < 0 ? -errno : 0;
}

int install_file(int source_atfd, const char *source_name, int target_atfd, const char *target_name,
                 InstallFileFlags flags) {
    check(source_name);
    OwnedFd to_protect;
    if (flags & (INSTALL_FILE_READ_ONLY | INSTALL_FILE_SYNC | INSTALL_FILE_SYNC_FULL | INSTALL_FILE_SYNC_FS))
        TRY(prepare_source(source_atfd, source_name, target_name, flags, to_protect));
    if (target_name)
        TRY(flags & INSTALL_FILE_REPLACE
                ? replace(source_atfd, source_name, target_atfd, target_name)
                : rename_noreplace(source_atfd, source_name, target_atfd, target_name));
    if (to_protect)
        TRY(fs_make_very_read_only(to_protect.get()));
    if (flags & (INSTALL_FILE_SYNC_FULL | INSTALL_FILE_SYNC_FS))
        TRY(fsync_parent_at(target_name ? target_atfd : source_atfd, target_name ?: source_name));
    return 0;
}
