/*
 * Creates temporary files and directories and moves finished files to their targets. A linkable
 * file is either unnamed, made with O_TMPFILE, or has a random name beside its target, and a null
 * path tells the first kind from the second. The caller hands that path back to link_tmpfile_at(),
 * which links the unnamed kind and renames the named one. With LINK_TMPFILE_SYNC the content goes
 * to disk before the move and the directory after it.
 */
#include "basic/files/temporary-files.h"

#include "basic/files/file-kinds.h"
#include "basic/files/file-opening.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/renaming.h"
#include "basic/files/syncing.h"
#include "basic/files/temporary-names.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"

#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

// The X's at the end of the pattern are overwritten with the name that was chosen, so it must be
// writable memory.
int mkostemp_safe(char *pattern) {
    check(pattern);
    const int fd = mkostemp(pattern, O_CLOEXEC); // with the mode 0600
    return fd < 0 ? -errno : fd;
}

int fmkostemp_safe(char *pattern, const char *mode, FILE **ret) {
    OwnedFd fd(TRY(mkostemp_safe(pattern)));
    FILE *file = take_fdopen(InOut(fd), mode);
    if (!file)
        return -errno;
    *ret = file;
    return 0;
}

int open_tmpfile_unlinkable(const char *directory, int flags) {
    if (!directory)
        TRY(tmp_dir(&directory));
    else if (is_empty(directory))
        return -EINVAL;

    // With O_TMPFILE, O_EXCL means that the file can never be given a name later.
    const int fd = open(directory, flags | O_TMPFILE | O_EXCL, 0600);
    if (fd >= 0)
        return fd;

    // After any failure above, a named file is made and its name removed at once; it lives on
    // through the descriptor. If this fails too, its error is the one returned.
    const OwnedString path = TRY_NEW(path_join(directory, "corvane-tmp-XXXXXX"));
    const int named_fd = TRY(mkostemp_safe(path.get()));
    (void) unlink(path.get());
    return named_fd;
}

int open_tmpfile_linkable_at(int dir_fd, const char *target, int flags, char **ret_path) {
    check(target);
    check(ret_path);
    check(!(flags & O_EXCL)); // the file would stay without a name for ever

    // Made in the directory of the target, because neither a link nor a rename can cross file
    // systems.
    int fd = open_parent_at(dir_fd, target, flags | O_TMPFILE, 0640);
    if (fd >= 0) {
        *ret_path = nullptr;
        return fd;
    }
    log_debug_errno(fd, "Failed to use O_TMPFILE for %s: %m", target);

    OwnedString path;
    TRY(tempfn_random(target, nullptr, Out(path)));
    // O_EXCL makes an existing file of that name an error instead of opening it.
    fd = openat(dir_fd, path.get(), flags | O_CREAT | O_EXCL | O_NOFOLLOW | O_NOCTTY, 0640);
    if (fd < 0)
        return -errno;
    *ret_path = path.release();
    return fd;
}

int fopen_tmpfile_linkable(const char *target, int flags, char **ret_path, FILE **ret_file) {
    OwnedString path;
    OwnedFd fd(TRY(open_tmpfile_linkable_at(AT_FDCWD, target, flags, Out(path))));
    FILE *file = take_fdopen(InOut(fd), "w");
    if (!file) {
        // Saved first, as unlink() may overwrite errno. An unnamed file has no path and vanishes
        // with its descriptor.
        const int error = errno;
        if (path)
            (void) unlink(path.get());
        return -error;
    }
    *ret_path = path.release();
    *ret_file = file;
    return 0;
}

static int fopen_new(int dir_fd, OwnedString path, FILE **ret_file, char **ret_path) {
    OwnedFd fd(openat(dir_fd, path.get(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC | O_NOCTTY, 0600));
    if (!fd)
        return -errno;
    // On failure the caller never learns the name, so the file is removed here.
    const int r = take_fdopen_unlocked(InOut(fd), "w", ret_file);
    if (r < 0) {
        (void) unlinkat(dir_fd, path.get(), 0);
        return r;
    }
    if (ret_path)
        *ret_path = path.release();
    return 0;
}

int fopen_temporary_at(int dir_fd, const char *target, FILE **ret_file, char **ret_path) {
    OwnedString path;
    TRY(tempfn_random(target, nullptr, Out(path)));
    return fopen_new(dir_fd, static_cast<OwnedString &&>(path), ret_file, ret_path);
}

int fopen_temporary_child_at(int dir_fd, const char *directory, FILE **ret_file, char **ret_path) {
    OwnedString path;
    TRY(tempfn_random_child(directory, nullptr, Out(path)));
    return fopen_new(dir_fd, static_cast<OwnedString &&>(path), ret_file, ret_path);
}

int mkdtemp_malloc(const char *pattern, char **ret) {
    check(ret);
    OwnedString path;
    // mkdtemp() writes the name into its argument, so a given pattern is copied and stays as it
    // was.
    if (pattern) {
        path = TRY_NEW(OwnedString(strdup(pattern)));
    } else {
        const char *directory;
        TRY(tmp_dir(&directory));
        path = TRY_NEW(path_join(directory, "XXXXXX"));
    }
    if (!mkdtemp(path.get()))
        return -errno;
    *ret = path.release();
    return 0;
}

int mkdtemp_open(const char *pattern, int flags, char **ret) {
    OwnedString path;
    TRY(mkdtemp_malloc(pattern, Out(path)));
    const int fd = open(path.get(), flags | O_CLOEXEC | O_DIRECTORY);
    if (fd < 0) {
        // rmdir() may change errno, and the caller should hear why the open failed.
        const int error = errno;
        (void) rmdir(path.get());
        return -error;
    }
    if (ret)
        *ret = path.release();
    return fd;
}

// Gives the open file a further name by following its link in /proc.
int link_fd(int fd, int new_dir_fd, const char *new_path) {
    check(fd >= 0);
    check(new_path);
    if (linkat(AT_FDCWD, ProcFdPath(fd), new_dir_fd, new_path, AT_SYMLINK_FOLLOW) >= 0)
        return 0;
    if (errno != ENOENT)
        return -errno;
    // ENOENT can also come from the new path. Only when /proc is surely not mounted is the file
    // linked by its descriptor alone, which asks for more privileges.
    if (proc_mounted() != 0)
        return -ENOENT;
    return linkat(fd, "", new_dir_fd, new_path, AT_EMPTY_PATH) < 0 ? -errno : 0;
}

static int move_into_place(int fd, int dir_fd, const char *path, const char *target, bool replace) {
    if (path) {
        if (!replace)
            return rename_noreplace(dir_fd, path, dir_fd, target);
        return renameat(dir_fd, path, dir_fd, target) < 0 ? -errno : 0;
    }
    // Tried first even when replacing: if there is no target yet, one link is enough.
    const int r = link_fd(fd, dir_fd, target);
    if (r != -EEXIST || !replace)
        return r;

    // A link never replaces a file, a rename does.
    OwnedString temporary;
    TRY(tempfn_random(target, nullptr, Out(temporary)));
    // Whatever stops this second link, the caller gets the -EEXIST of the first.
    if (link_fd(fd, dir_fd, temporary.get()) < 0)
        return -EEXIST;
    if (renameat(dir_fd, temporary.get(), dir_fd, target) < 0) {
        const int error = errno;
        (void) unlinkat(dir_fd, temporary.get(), 0);
        return -error;
    }
    return 0;
}

int link_tmpfile_at(int fd, int dir_fd, const char *path, const char *target, LinkTmpfileFlags flags) {
    check(fd >= 0);
    check(target);
    // If the kind of file system can't be determined, the result is negative and the file is
    // synced all the same.
    const bool sync = flags & LINK_TMPFILE_SYNC && fd_is_temporary_fs(fd) <= 0;
    // Must come before the move: otherwise the target's name could survive a power cut without the
    // content.
    if (sync && fsync(fd) < 0)
        return -errno;
    TRY(move_into_place(fd, dir_fd, path, target, flags & LINK_TMPFILE_REPLACE));
    const int r = sync ? fsync_directory_of_file(fd) : 0;
    // Who may write to a folder can't always open it, or the way to it, and some file systems sync only
    // files. With the file they keep its last name.
    return !IN_SET(r, -EACCES, -EINVAL) ? r : fsync(fd) < 0 ? -errno : 0;
}

int flink_tmpfile_at(FILE *f, int dir_fd, const char *path, const char *target, LinkTmpfileFlags flags) {
    const int fd = fileno(f);
    if (fd < 0)
        return -EBADF;
    // What still lies in the stream's buffer would be missing from the sync and the move, which
    // know only the descriptor.
    TRY(fflush_and_check(f));
    return link_tmpfile_at(fd, dir_fd, path, target, flags);
}

int flink_tmpfile(FILE *f, const char *path, const char *target, LinkTmpfileFlags flags) {
    return flink_tmpfile_at(f, AT_FDCWD, path, target, flags);
}

void unlink_tempfilep(char (*path)[]) {
    // A pattern that still has its X's was never turned into a file, so there is nothing to
    // remove.
    if (!endswith(*path, ".XXXXXX"))
        (void) unlink(*path);
}
