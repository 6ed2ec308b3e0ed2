/*
 * Removes directory trees without recursion: empty_directory() loops over a stack of levels,
 * deletes what it can in the last one, pushes the directories it meets and removes each after its
 * contents. Most failures are noted and the walk goes on, so the first error is returned once the
 * rest was tried. Unless REMOVE_ON_DISK is set, each directory that is entered has to lie on a
 * file system that is_disk() doesn't count as a disk. With REMOVE_FIX_MODE, calls that are refused
 * are repeated after the owner's access was added to the directory.
 */
#include "shared/files/tree-removal.h"

#include "basic/files/directory-entries.h"
#include "basic/files/file-kinds.h"
#include "basic/files/mount-ids.h"
#include "basic/files/ownership.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/system/system-facts.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"
#include "shared/files/btrfs-snapshots.h"
#include "shared/files/btrfs-subvolumes.h"

#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

// Permissions with the set-ID and sticky bits, but without the file type, which st_mode holds as
// well.
static constexpr mode_t MODE_BITS = 07777;

// The two contradict each other: a subvolume goes together with the files in it, which
// REMOVE_DIRS_ONLY is to keep.
static bool valid_flags(RemoveFlags flags) { return !FLAGS_SET(flags, REMOVE_DIRS_ONLY | REMOVE_SUBVOLUMES); }

static void keep_first(int *first_error, int r) {
    if (r < 0 && *first_error == 0)
        *first_error = r;
}

// Files that only live in memory are gone after a reboot anyway; on disks a mistake would last.
static bool is_disk(const struct statfs *status) { return !is_temporary_fs(status) && !is_cgroup_fs(status); }

// 1: the owner got the access that was missing, 0: it was there, or the directory is another's, and
// privileges will do or not.
static int patch_dirfd_mode(int dir_fd, mode_t *ret_old_mode) {
    struct stat status;
    if (fstat(dir_fd, &status) < 0)
        return -errno;
    if (!S_ISDIR(status.st_mode))
        return -ENOTDIR;
    // Only a directory of our own with an incomplete rwx for its owner is changed: 0500 becomes
    // 0700, and 0500 is handed back as the old mode.
    const bool patch = !FLAGS_SET(status.st_mode, static_cast<mode_t>(S_IRWXU)) && status.st_uid == geteuid();
    if (patch)
        TRY(fchmod_opath(dir_fd, (status.st_mode & MODE_BITS) | S_IRWXU));
    *ret_old_mode = status.st_mode & MODE_BITS;
    return patch;
}

// Runs a call on an entry of the directory, and once more after the directory was made accessible.
template <typename Call> static int call_harder(int dir_fd, RemoveFlags flags, const Call &call) {
    // The usual case costs one call; the mode is looked at only after a refusal.
    if (call() >= 0)
        return 0;
    if (errno != EACCES || !FLAGS_SET(flags, REMOVE_FIX_MODE))
        return -errno;
    mode_t old_mode;
    if (TRY(patch_dirfd_mode(dir_fd, &old_mode)) == 0)
        return -EACCES; // the refusal has another reason
    const int r = call() < 0 ? -errno : 0;
    // After a second failure the change was of no use and is undone. After success the wider mode
    // stays, which spares the next entries the detour, unless REMOVE_RESTORE_MODE asks for the old
    // one.
    if (r < 0)
        (void) fchmod_opath(dir_fd, old_mode);
    else if (FLAGS_SET(flags, REMOVE_RESTORE_MODE))
        return fchmod_opath(dir_fd, old_mode);
    return r;
}

int unlinkat_harder(int dir_fd, const char *name, int unlink_flags, RemoveFlags flags) {
    return call_harder(dir_fd, flags, [&] { return unlinkat(dir_fd, name, unlink_flags); });
}

int fstatat_harder(int dir_fd, const char *name, struct stat *ret, int stat_flags, RemoveFlags flags) {
    return call_harder(dir_fd, flags, [&] { return fstatat(dir_fd, name, ret, stat_flags); });
}

// Opens a directory for reading, never through a symbolic link as its last part, and hands back
// the mode from before any change. Returns the descriptor, which the caller owns, or a negative
// errno.
static int openat_harder(int dir_fd, const char *path, RemoveFlags flags, mode_t *ret_old_mode) {
    constexpr int open_flags = O_RDONLY | O_CLOEXEC | O_DIRECTORY | O_NONBLOCK;
    if (!FLAGS_SET(flags, REMOVE_FIX_MODE)) {
        OwnedFd fd(openat(dir_fd, path, open_flags | O_NOATIME | O_NOFOLLOW));
        if (!fd && errno == EPERM) // only the owner may leave the access time alone
            fd.reset(openat(dir_fd, path, open_flags | O_NOFOLLOW));
        struct stat status;
        if (!fd || fstat(fd.get(), &status) < 0)
            return -errno;
        *ret_old_mode = status.st_mode & MODE_BITS;
        return fd.release();
    }
    // O_PATH works without read permission on the directory itself, so the mode can be repaired
    // through this descriptor first. Reopening it, and not the name, makes sure that the same
    // directory is read.
    const OwnedFd place(openat(dir_fd, path, O_PATH | O_CLOEXEC | O_DIRECTORY | O_NOFOLLOW));
    if (!place)
        return -errno;
    const int patched = TRY(patch_dirfd_mode(place.get(), ret_old_mode));
    int fd = fd_reopen(place.get(), open_flags | O_NOATIME);
    if (fd == -EPERM)
        fd = fd_reopen(place.get(), open_flags);
    // Nothing was gained by the wider mode, so it is taken back before the error is returned.
    if (fd < 0 && patched > 0)
        (void) fchmod_opath(place.get(), *ret_old_mode);
    return fd;
}

namespace {

// A directory that is being emptied, under the name that it has in the level above.
struct Level {
    DIR *entries; // NULL while it is closed
    // Owned by the level. It is NULL for the first directory, whose removal is left to the caller.
    char *name;
    mode_t old_mode;
    dev_t device; // these two are known while it is closed
    ino_t inode;
    Set *staying; // directories in it that couldn't be removed
};

// The levels from the first directory down to where the walk is. Trees may be deeper than the process may
// have descriptors: only the last levels are open.
class Levels {
public:
    ~Levels() {
        while (!empty())
            drop();
        free(levels_);
    }
    bool empty() const { return n_ == 0; }
    // Valid only until the next push(), which may move the array.
    Level &last() const { return levels_[n_ - 1]; }
    int fd() const { return dirfd(last().entries); }

    // Takes the descriptor over.
    int push(OwnedFd fd, OwnedString name, mode_t old_mode) {
        // The room is made first, so nothing can fail between opening the stream and storing it.
        // At the 65th level the first one is closed, at the 66th the second, which leaves the last
        // 64 open.
        if (!greedy_realloc(levels_, n_ + 1))
            return log_oom();
        DIR *entries = take_fdopendir(InOut(fd));
        if (!entries)
            return -errno;
        levels_[n_++] = {entries, name.release(), old_mode, 0, 0, nullptr};
        return n_ > MAX_OPEN ? close(levels_[n_ - 1 - MAX_OPEN]) : 0;
    }
    // After a failure the level above can't be used.
    int pop() {
        // Has to come before drop(), since the level above is reached by ".." from the one that is
        // about to be closed.
        const int r = n_ > 1 && !levels_[n_ - 2].entries ? reopen(levels_[n_ - 2]) : 0;
        drop();
        return r;
    }

private:
    static constexpr size_t MAX_OPEN = 64;

    void drop() {
        safe_closedir(last().entries);
        free(last().name);
        set_free(last().staying);
        n_--;
    }

    static int close(Level &level) {
        struct stat status;
        // Already closed on an earlier way down; its recorded identity still holds.
        if (!level.entries)
            return 0;
        if (fstat(dirfd(level.entries), &status) < 0)
            return -errno;
        // The identity is recorded before closing, for reopen() to compare with.
        level.device = status.st_dev;
        level.inode = status.st_ino;
        level.entries = safe_closedir(level.entries);
        return 0;
    }
    // From the last level. Somebody may have moved that meanwhile.
    int reopen(Level &level) const {
        mode_t mode;
        OwnedFd above(TRY(openat_harder(fd(), "..", RemoveFlags(), &mode)));
        struct stat status;
        if (fstat(above.get(), &status) < 0)
            return -errno;
        // Without this check the walk would go on deleting in whatever directory the moved one
        // lies in now.
        if (status.st_dev != level.device || status.st_ino != level.inode)
            return -ESTALE;
        level.entries = take_fdopendir(InOut(above));
        return level.entries ? 0 : -errno;
    }

    Level *levels_ = nullptr;
    size_t n_ = 0;
};

} // namespace

// Asked for the top and again for each directory below it, because a tree in memory may contain
// one that is on disk.
static int refuse_disk(int fd, RemoveFlags flags) {
    if (FLAGS_SET(flags, REMOVE_ON_DISK))
        return 0;
    struct statfs status;
    if (fstatfs(fd, &status) < 0)
        return -errno;
    if (!is_disk(&status))
        return 0;
    OwnedString path;
    (void) fd_get_path(fd, Out(path));
    return log_error_errno(synthetic_errno(EPERM),
                           "Attempted to remove disk file system under \"%s\", and we can't allow that.",
                           or_none(path.get()));
}

// With everything in it, in one go. 0: it is none.
static int remove_subvolume(int dir_fd, const char *path) {
    const int r = btrfs_subvol_remove_at(dir_fd, path, BTRFS_REMOVE_RECURSIVE | BTRFS_REMOVE_QUOTA);
    // These three errors are taken to mean that the path is no btrfs subvolume, and the caller
    // then removes it in the ordinary way.
    return r >= 0 ? 1 : r == -ENOTTY || r == -EINVAL || r == -ENOTDIR ? 0 : r;
}

// 1: removed, 0: left alone, -EISDIR: a directory that has to be emptied first.
static int remove_entry(int fd, const char *name, unsigned char type, RemoveFlags flags,
                        const dev_t *device) {
    bool subvolume = false;
    // The type from the directory listing saves a stat. That is needed only if the type is
    // unknown, the device matters, or a directory might be a subvolume, which its inode number
    // shows.
    if (type == DT_UNKNOWN || device || (type == DT_DIR && FLAGS_SET(flags, REMOVE_SUBVOLUMES))) {
        struct stat status;
        TRY(fstatat_harder(fd, name, &status, AT_SYMLINK_NOFOLLOW, flags));
        type = IFTODT(status.st_mode);
        if (type == DT_DIR && device && status.st_dev != *device)
            return 0;
        subvolume =
            type == DT_DIR && FLAGS_SET(flags, REMOVE_SUBVOLUMES) && status.st_ino == BTRFS_SUBVOLUME_INODE;
    }
    // Mount points are left alone whatever the flags say, so what is mounted there isn't emptied.
    if (type == DT_DIR && TRY(fd_is_mount_point(fd, name, 0)) > 0)
        return 0;
    if (subvolume) {
        const int r = remove_subvolume(fd, name);
        if (r != 0)
            return r;
    }
    if (type == DT_DIR)
        return -EISDIR;
    if (FLAGS_SET(flags, REMOVE_DIRS_ONLY))
        return 0;
    TRY(unlinkat_harder(fd, name, 0, flags));
    return 1;
}

// A directory that can't be opened is noted and passed over, and one that has vanished isn't even
// an error. A refused disk, lack of memory or a failed push() ends the walk.
static int enter_directory(Levels *levels, const char *name, RemoveFlags flags, int *first_error) {
    OwnedString copy(strdup(name));
    if (!copy)
        return log_oom();
    mode_t old_mode;
    OwnedFd fd(openat_harder(levels->fd(), name, flags, &old_mode));
    if (!fd) {
        if (fd.get() != -ENOENT)
            keep_first(first_error, fd.get());
        return 0;
    }
    TRY(refuse_disk(fd.get(), flags));
    return levels->push(static_cast<OwnedFd &&>(fd), static_cast<OwnedString &&>(copy), old_mode);
}

// Everything in the last directory was looked at: it goes, and the walk returns to the one above.
static int leave_directory(Levels *levels, RemoveFlags flags, int *first_error) {
    if (FLAGS_SET(flags, REMOVE_SYNC_FS) && syncfs(levels->fd()) < 0)
        keep_first(first_error, -errno);
    const OwnedString name(levels->last().name);
    // The name now belongs to the local variable; without this, pop() would free it a second time.
    levels->last().name = nullptr;
    const mode_t old_mode = levels->last().old_mode;
    // pop() closes the directory, but its mode may have to be put back afterwards if it can't be
    // removed.
    const OwnedFd emptied(FLAGS_SET(flags, REMOVE_RESTORE_MODE) ? fcntl(levels->fd(), F_DUPFD_CLOEXEC, 3)
                                                                : -EBADF);
    TRY(levels->pop());

    int r = 0;
    if (name) {
        // After pop() the last level is the parent, which the name belongs to.
        r = unlinkat_harder(levels->fd(), name.get(), AT_REMOVEDIR, flags);
        if (r == -ENOENT)
            r = 0;
        keep_first(first_error, r);
    }
    if (emptied && (r < 0 || !name)) { // it stays
        r = fchmod_opath(emptied.get(), old_mode);
        if (!name)
            keep_first(first_error, r);
    }
    // The level above may be read once more from its beginning.
    return name && r < 0 ? set_put_strdup(&levels->last().staying, name.get()) : 0;
}

static int empty_directory(OwnedFd fd, RemoveFlags flags, const dev_t *device, mode_t old_mode) {
    Levels levels;
    TRY(refuse_disk(fd.get(), flags));
    TRY(levels.push(static_cast<OwnedFd &&>(fd), nullptr, old_mode));
    int first_error = 0;
    while (!levels.empty()) {
        errno = 0;
        const struct dirent *entry = readdir_no_dot(levels.last().entries);
        if (!entry) {
            if (errno > 0)
                return -errno;
            TRY(leave_directory(&levels, flags, &first_error));
            continue;
        }
        // A level that was closed and opened again is read from its first entry, and a directory
        // recorded as staying would be entered once more.
        if (set_contains(levels.last().staying, entry->d_name))
            continue;
        // -EISDIR is no failure but the order to descend. An entry that somebody else removed in
        // the meantime is as good as removed.
        const int r = remove_entry(levels.fd(), entry->d_name, entry->d_type, flags, device);
        if (r == -EISDIR)
            TRY(enter_directory(&levels, entry->d_name, flags, &first_error));
        else if (r != -ENOENT)
            keep_first(&first_error, r);
    }
    return first_error;
}

// Takes the descriptor over and closes it on failure too. The directory itself stays. With a
// device given, directories on other devices are skipped.
int rm_rf_children(int fd, RemoveFlags flags, const dev_t *device) {
    check(fd >= 0);
    OwnedFd owned(fd);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    return empty_directory(static_cast<OwnedFd &&>(owned), flags, device, status.st_mode & MODE_BITS);
}

// Returns 1 if the entry is gone and 0 if it was left alone, as a mount point is, or a file with
// REMOVE_DIRS_ONLY. The name must be a single component.
int rm_rf_child(int fd, const char *name, RemoveFlags flags) {
    if (fd < 0)
        return -EBADF;
    if (!filename_is_valid(name) || flags & (REMOVE_TOP | REMOVE_IGNORE_MISSING) || !valid_flags(flags))
        return -EINVAL;
    // The unknown type makes remove_entry() look it up, as there is no directory listing here to
    // take it from.
    const int r = remove_entry(fd, name, DT_UNKNOWN, flags, nullptr);
    if (r != -EISDIR)
        return r;
    mode_t old_mode;
    OwnedFd child(openat_harder(fd, name, flags, &old_mode));
    if (!child)
        return child.get();
    TRY(empty_directory(static_cast<OwnedFd &&>(child), flags | REMOVE_ON_DISK, nullptr, old_mode));
    TRY(unlinkat_harder(fd, name, AT_REMOVEDIR, flags));
    return 1;
}

// For a path that turned out to be no directory. Without REMOVE_TOP only contents were to go, and
// a file has none, so that is success.
static int remove_file(int dir_fd, const char *path, RemoveFlags flags) {
    if (!FLAGS_SET(flags, REMOVE_TOP) || FLAGS_SET(flags, REMOVE_DIRS_ONLY))
        return 0;
    if (!FLAGS_SET(flags, REMOVE_ON_DISK)) {
        const OwnedFd file(openat(dir_fd, path, O_PATH | O_CLOEXEC | O_NOFOLLOW));
        struct statfs status;
        if (!file || fstatfs(file.get(), &status) < 0)
            return -errno;
        if (is_disk(&status))
            return log_error_errno(
                synthetic_errno(EPERM),
                "Attempted to remove files from a disk file system under \"%s\", refusing.", path);
    }
    return unlinkat_harder(dir_fd, path, 0, flags);
}

static int remove_path(int dir_fd, const char *path, RemoveFlags flags) {
    mode_t old_mode;
    OwnedFd fd(openat_harder(dir_fd, path, flags, &old_mode));
    if (!fd)
        return fd.get() == -ENOTDIR || fd.get() == -ELOOP ? remove_file(dir_fd, path, flags) : fd.get();
    const int emptied = empty_directory(static_cast<OwnedFd &&>(fd), flags, nullptr, old_mode);
    if (!FLAGS_SET(flags, REMOVE_TOP))
        return emptied;
    const int removed = unlinkat_harder(dir_fd, path, AT_REMOVEDIR, flags);
    // The error from emptying explains more than the one that follows from it: after -EACCES
    // inside, the directory fails with -ENOTEMPTY, and -EACCES is returned.
    return removed < 0 && emptied < 0 ? emptied : removed < 0 ? removed : emptied;
}

int rm_rf_at(int dir_fd, const char *path, RemoveFlags flags) {
    check(path);
    if (!valid_flags(flags))
        return -EINVAL;
    // May fail for a file or a missing path; remove_path() deals with those.
    const OwnedFd place(openat(dir_fd, path, O_PATH | O_CLOEXEC | O_DIRECTORY | O_NOFOLLOW));
    if (place && path_is_root_at(place.get(), nullptr) > 0)
        return log_error_errno(synthetic_errno(EPERM),
                               "Attempted to remove entire root file system, and we can't allow that.");
    // The short way takes the top and everything in it at once, so all three flags have to allow
    // it. A result of 0 means no subvolume, and the tree is walked instead.
    int r = FLAGS_SET(flags, REMOVE_TOP | REMOVE_ON_DISK | REMOVE_SUBVOLUMES) ? remove_subvolume(dir_fd, path)
                                                                              : 0;
    if (r == 0)
        r = remove_path(dir_fd, path, flags);
    return r > 0 || (r == -ENOENT && FLAGS_SET(flags, REMOVE_IGNORE_MISSING)) ? 0 : r;
}
