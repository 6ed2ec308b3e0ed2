// Copies single files with what belongs to them: times, rights, attributes.
#include "basic/files/extended-attributes.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-opening.h"
#include "basic/files/inode-flags.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/regular-files.h"
#include "basic/files/syncing.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/files/copying.h"
#include "shared/files/tree-removal.h"
#include "shared/labels/selinux-labels.h"

#include <linux/fs.h>
#include <string.h>
#include <sys/xattr.h>
#include <unistd.h>

// ---- What belongs to a file ----

int copy_times(int fdf, int fdt, CopyFlags flags) {
    struct stat status;
    if (fstat(fdf, &status) < 0)
        return -errno;
    const timespec times[] = {status.st_atim, status.st_mtim};
    if (futimens(fdt, times) < 0)
        return -errno;
    usec_t created;
    if (flags & COPY_CRTIME && fd_getcrtime_at(fdf, nullptr, AT_EMPTY_PATH, &created) >= 0)
        (void) fd_setcrtime(fdt, created);
    return 0;
}

// What runs with its owner's rights must not get those of somebody else.
static bool may_have_set_id_bits(const struct stat &from, const struct stat &to) {
    return S_ISDIR(from.st_mode) || (from.st_uid == to.st_uid && from.st_gid == to.st_gid);
}

int copy_access(int fdf, int fdt) {
    struct stat from, to;
    if (fstat(fdf, &from) < 0 || fstat(fdt, &to) < 0)
        return -errno;
    return fchmod(fdt, from.st_mode & (may_have_set_id_bits(from, to) ? 07777 : 01777)) < 0 ? -errno : 0;
}

int copy_rights_with_fallback(int fdf, int fdt, const char *patht) {
    struct stat status;
    if (fstat(fdf, &status) < 0)
        return -errno;
    return fchmod_and_chown_with_fallback(fdt, patht, status.st_mode & 07777, status.st_uid, status.st_gid);
}

int copy_xattr(int df, const char *from, int dt, const char *to, CopyFlags copy_flags) {
    const int from_flags = from ? 0 : AT_EMPTY_PATH, to_flags = to ? 0 : AT_EMPTY_PATH;
    OwnedString names;
    const int length = TRY(listxattr_at_malloc(df, from, from_flags, Out(names)));
    int result = 0;
    for (const char *name = names.get(), *end = name + length; name < end; name += strlen(name) + 1) {
        if (!(copy_flags & COPY_ALL_XATTRS) && strncmp(name, "user.", 5) != 0)
            continue;
        OwnedString value;
        const int size = getxattr_at_malloc(df, from, name, from_flags, Out(value));
        if (size == -ENODATA)
            continue;
        TRY(size);
        const int r = xsetxattr(dt, to, name, value.get(), static_cast<size_t>(size), to_flags);
        if (r < 0)
            result = r;
    }
    return result;
}

// ---- Files ----

static int open_source(int dir_fd, const char *path, OwnedFd &ret) {
    const OwnedFd place(openat(dir_fd, path, O_PATH | O_CLOEXEC));
    if (!place)
        return -errno;
    ret.reset(TRY(reopen_regular(place.get())));
    return 0;
}

static int sync_file(int fd) { return fsync(fd) < 0 ? -errno : 0; }

int copy_file_fd_at_full(int dir_fdf, const char *from, int fdt, CopyFlags copy_flags,
                         copy_progress_bytes_t progress, void *userdata) {
    check(from && fdt >= 0 && !(copy_flags & COPY_LOCK_BSD));
    OwnedFd source;
    TRY(open_source(dir_fdf, from, source));
    struct stat target;
    if (fstat(fdt, &target) < 0)
        return -errno;
    TRY(copy_bytes_full(source.get(), fdt, UINT64_MAX, copy_flags, nullptr, nullptr, progress, userdata));
    if (S_ISREG(target.st_mode)) {
        (void) copy_times(source.get(), fdt, copy_flags);
        (void) copy_xattr(source.get(), nullptr, fdt, nullptr, copy_flags);
    }
    return copy_flags & COPY_FSYNC_FULL ? fsync_full(fdt) : copy_flags & COPY_FSYNC ? sync_file(fdt) : 0;
}

// These must be set before there is any data.
static constexpr unsigned EARLY_ATTRIBUTES =
    FS_NOCOW_FL | FS_COMPR_FL | FS_NOCOMP_FL | FS_NOATIME_FL | FS_PROJINHERIT_FL;

static void set_attributes(int fd, unsigned value, unsigned mask) {
    if (mask != 0)
        (void) chattr_full(fd, nullptr, value, mask, nullptr, nullptr, CHATTR_FALLBACK_BITWISE);
}

// Where a folder says which rights its new files have, the mask has no say.
static bool has_default_rights(int dir_fd, const char *path) {
    const OwnedFd folder(open_parent_at(dir_fd, path, O_PATH | O_CLOEXEC, 0));
    return folder && getxattr(ProcFdPath(folder.get()), "system.posix_acl_default", nullptr, 0) > 0;
}

// A new file gets the mode without the mask. That belongs to all threads, so it stays.
static int open_target(int dir_fd, const char *path, int open_flags, mode_t mode, CopyFlags copy_flags,
                       OwnedFd &ret) {
    const auto open_with = [&](int flags) {
        return xopenat_lock(dir_fd, path, open_flags | flags | O_WRONLY | O_CREAT | O_CLOEXEC | O_NOCTTY,
                            copy_flags & COPY_LABEL ? XOPEN_LABEL : XOpenFlags(), mode,
                            copy_flags & COPY_LOCK_BSD ? LOCK_TYPE_BSD : LOCK_TYPE_NONE, LOCK_EX);
    };
    const int fd = is_empty(path) ? -EEXIST : open_with(O_EXCL);
    if (fd >= 0 && !has_default_rights(dir_fd, path))
        (void) fchmod(fd, mode);
    ret.reset(TRY(fd == -EEXIST && !(open_flags & O_EXCL) ? open_with(0) : fd));
    return 0;
}

int copy_file_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to, int open_flags, mode_t mode,
                      unsigned chattr_flags, unsigned chattr_mask, CopyFlags copy_flags,
                      copy_progress_bytes_t progress, void *userdata) {
    check(from && to);
    OwnedFd source, target;
    TRY(open_source(dir_fdf, from, source));
    struct stat status;
    if (fstat(source.get(), &status) < 0)
        return -errno;
    TRY(open_target(dir_fdt, to, open_flags, mode == MODE_INVALID ? status.st_mode & 07777 : mode, copy_flags,
                    target));
    OnExit remove_half([&] {
        if (open_flags & O_EXCL) // nobody else can have it yet
            (void) unlinkat(dir_fdt, to, 0);
    });
    struct stat made;
    if (fstat(target.get(), &made) < 0)
        return -errno;
    TRY(stat_verify_regular(&made));
    if (mode == MODE_INVALID && made.st_mode & (S_ISUID | S_ISGID) && !may_have_set_id_bits(status, made) &&
        fchmod(target.get(), made.st_mode & 01777) < 0)
        return -errno;
    set_attributes(target.get(), chattr_flags, chattr_mask & EARLY_ATTRIBUTES);
    TRY(copy_bytes_full(source.get(), target.get(), UINT64_MAX, copy_flags & ~COPY_LOCK_BSD, nullptr, nullptr,
                        progress, userdata));
    (void) copy_times(source.get(), target.get(), copy_flags);
    (void) copy_xattr(source.get(), nullptr, target.get(), nullptr, copy_flags);
    set_attributes(target.get(), chattr_flags, chattr_mask & ~EARLY_ATTRIBUTES);

    if (copy_flags & (COPY_FSYNC | COPY_FSYNC_FULL))
        TRY(sync_file(target.get()));
    if (!(copy_flags & COPY_LOCK_BSD))
        TRY(close_nointr(target.release())); // some file systems tell of a full disk only now
    if (copy_flags & COPY_FSYNC_FULL)
        TRY(fsync_parent_at(dir_fdt, to));
    remove_half.dismiss();
    return copy_flags & COPY_LOCK_BSD ? target.release() : 0;
}

// ---- Files that appear whole or not at all ----

static int open_temporary(int dir_fd, const char *to, CopyFlags copy_flags, OwnedString &ret_path,
                          OwnedFd &ret) {
    if (copy_flags & COPY_LABEL)
        TRY(mac_selinux_create_file_prepare_at(dir_fd, to, S_IFREG));
    const int fd = open_tmpfile_linkable_at(dir_fd, to, O_WRONLY | O_CLOEXEC, Out(ret_path));
    if (copy_flags & COPY_LABEL)
        mac_selinux_create_file_clear();
    ret.reset(TRY(fd));
    return 0;
}

int copy_file_atomic_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to, mode_t mode,
                             unsigned chattr_flags, unsigned chattr_mask, CopyFlags copy_flags,
                             copy_progress_bytes_t progress, void *userdata) {
    check(from && to && !(copy_flags & COPY_LOCK_BSD));
    OwnedString temporary;
    OwnedFd target;
    TRY(open_temporary(dir_fdt, to, copy_flags, temporary, target));
    const char *made = temporary.get();
    OnExit remove_made([&] {
        if (made)
            (void) unlinkat(dir_fdt, made, 0);
    });
    set_attributes(target.get(), chattr_flags, chattr_mask & EARLY_ATTRIBUTES);
    TRY(copy_file_fd_at_full(dir_fdf, from, target.get(), copy_flags, progress, userdata));
    if (fchmod(target.get(), mode) < 0)
        return -errno;
    if (copy_flags & (COPY_FSYNC | COPY_FSYNC_FULL))
        TRY(sync_file(target.get()));
    TRY(link_tmpfile_at(target.get(), dir_fdt, temporary.get(), to,
                        copy_flags & COPY_REPLACE ? LINK_TMPFILE_REPLACE : LinkTmpfileFlags()));
    made = copy_flags & COPY_REPLACE ? nullptr : to; // what was there before is gone, so the new one stays
    set_attributes(target.get(), chattr_flags, chattr_mask & ~EARLY_ATTRIBUTES);
    TRY(close_nointr(target.release()));
    if (copy_flags & COPY_FSYNC_FULL)
        TRY(fsync_parent_at(dir_fdt, to));
    remove_made.dismiss();
    return 0;
}

void rm_rf_physical_and_freep(char **path) {
    if (!*path)
        return;
    const int error = errno;
    (void) rm_rf_at(AT_FDCWD, *path, REMOVE_TOP | REMOVE_ON_DISK | REMOVE_IGNORE_MISSING | REMOVE_FIX_MODE);
    free(*path);
    *path = nullptr;
    errno = error;
}
