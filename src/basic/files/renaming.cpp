/*
 * Renames files with more care than one system call offers. rename_noreplace() tries ever weaker
 * ways to keep an existing file and takes the next only when the file system doesn't support the
 * one before. conservative_renameat() compares both files first and, when they are equal, removes
 * the old name instead, so that the new file keeps its inode and times.
 */
#include "basic/files/renaming.h"

#include "basic/files/file-identity.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/text/paths.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <stdio.h>
#include <unistd.h>

int rename_noreplace(int old_dir_fd, const char *old_path, int new_dir_fd, const char *new_path) {
    if (renameat2(old_dir_fd, old_path, new_dir_fd, new_path, RENAME_NOREPLACE) >= 0)
        return 0;
    if (errno != EINVAL && !ERRNO_IS_NOT_SUPPORTED(errno))
        return -errno;

    // File systems without that flag: a new link never replaces anything.
    if (linkat(old_dir_fd, old_path, new_dir_fd, new_path, 0) >= 0) {
        if (unlinkat(old_dir_fd, old_path, 0) >= 0)
            return 0;
        // Kept because the removal of the new link, which restores the state from before, may
        // change errno.
        const int error = errno;
        (void) unlinkat(new_dir_fd, new_path, 0);
        return -error;
    }
    // EPERM is what linkat() answers for directories and on file systems without hard links.
    if (errno != EINVAL && errno != EPERM && !ERRNO_IS_NOT_SUPPORTED(errno))
        return -errno;

    // Neither flag nor links, as on vfat: look first, which leaves a moment in between.
    if (faccessat(new_dir_fd, new_path, F_OK, AT_SYMLINK_NOFOLLOW) >= 0)
        return -EEXIST;
    if (errno != ENOENT)
        return -errno;
    return renameat(old_dir_fd, old_path, new_dir_fd, new_path) < 0 ? -errno : 0;
}

static bool same_contents(int a, int b) {
    constexpr size_t block = 16 * 1024;
    char from_a[block], from_b[block];
    for (;;) {
        // A file of 20000 bytes comes as 16384 and then 3616. The short block marks the end, so
        // the other file is asked for 3617 and must give 3616, too.
        const ssize_t length = loop_read(a, from_a, block, false);
        if (length < 0)
            return false;
        const bool at_end = static_cast<size_t>(length) < block;
        // At the end ask the other file for one byte more, to see that it ends, too.
        if (loop_read(b, from_b, static_cast<size_t>(length) + at_end, false) != length ||
            memcmp(from_a, from_b, static_cast<size_t>(length)) != 0)
            return false;
        if (at_end)
            return true;
    }
}

// Both names stand for one directory entry, or for the only name of a file.
static bool same_entry(int old_dir_fd, const char *old_path, int new_dir_fd, const char *new_path,
                       const struct stat &status) {
    // Called only when both names lead to one inode. If they are the same entry, removing the old
    // name would lose the file, so hard links are told apart by their last name and parent
    // directory.
    if (status.st_nlink == 1)
        return true;
    OwnedString old_name, new_name, old_parent, new_parent;
    struct stat old_status, new_status;
    return path_extract_filename(old_path, Out(old_name)) >= 0 &&
           path_extract_filename(new_path, Out(new_name)) >= 0 && streq(old_name.get(), new_name.get()) &&
           fstatat(old_dir_fd, path_extract_directory(old_path, Out(old_parent)) < 0 ? "." : old_parent.get(),
                   &old_status, 0) >= 0 &&
           fstatat(new_dir_fd, path_extract_directory(new_path, Out(new_parent)) < 0 ? "." : new_parent.get(),
                   &new_status, 0) >= 0 &&
           stat_inode_same(&old_status, &new_status);
}

int conservative_renameat(int old_dir_fd, const char *old_path, int new_dir_fd, const char *new_path) {
    // O_NONBLOCK keeps a FIFO from holding up the open, and O_NOFOLLOW makes it fail for links,
    // which are then renamed without a comparison.
    constexpr int flags = O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW | O_NONBLOCK;
    const OwnedFd old_fd(openat(old_dir_fd, old_path, flags)), new_fd(openat(new_dir_fd, new_path, flags));
    struct stat old_status, new_status;
    if (old_fd && new_fd && fstat(old_fd.get(), &old_status) >= 0 && fstat(new_fd.get(), &new_status) >= 0 &&
        S_ISREG(old_status.st_mode)) {
        bool same = stat_inode_same(&old_status, &new_status);
        if (same && same_entry(old_dir_fd, old_path, new_dir_fd, new_path, old_status))
            return 0;
        same = same || (old_status.st_mode == new_status.st_mode &&
                        old_status.st_size == new_status.st_size && old_status.st_uid == new_status.st_uid &&
                        old_status.st_gid == new_status.st_gid && same_contents(old_fd.get(), new_fd.get()));
        // Two hard links to one file end here as well, because renameat() would do nothing for
        // them and leave the old name.
        if (same && unlinkat(old_dir_fd, old_path, 0) >= 0)
            return 0;
    }
    // Also reached when a file couldn't be opened, compared or removed: the rename then decides
    // and reports the error.
    return renameat(old_dir_fd, old_path, new_dir_fd, new_path) < 0 ? -errno : 1;
}
