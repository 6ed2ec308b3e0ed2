// Copies directories with everything below them.
#include "basic/files/directory-entries.h"
#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-opening.h"
#include "basic/files/link-targets.h"
#include "basic/files/mount-ids.h"
#include "basic/files/ownership.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/syncing.h"
#include "basic/files/temporary-names.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/signal-names.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/files/copying.h"
#include "shared/files/tree-removal.h"
#include "shared/labels/selinux-labels.h"

#include <inttypes.h>
#include <stdio.h>
#include <sys/sysmacros.h>
#include <unistd.h>

// The top directory starts with this value and each level below gets one less, so 1024 nested
// directories are copied and the next one ends with -ENAMETOOLONG. copy_directory() comes back to
// itself through copy_entries() and holds descriptors at every level, so the limit bounds both
// stack and descriptors. Equality with it also marks the top.
static constexpr unsigned COPY_DEPTH_MAX = 1024;

// ---- Files with several names ----

namespace {
// Names an inode within the store as major:minor:inode, for example 8:1:4242, so equal inode
// numbers of different devices can't be mixed up. The longest text has 10 + 10 + 20 digits, two
// colons and the final NUL: 43 of the 64 bytes.
struct InodeName {
    char text[64];
    explicit InodeName(const struct stat *st) {
        snprintf(text, sizeof(text), "%u:%u:%" PRIu64, major(st->st_dev), minor(st->st_dev),
                 static_cast<uint64_t>(st->st_ino));
    }
};
} // namespace

// Returns 1 if the target became another name of a copy that memorize_hardlink() stored, 0 if the
// contents still have to be copied. Errors aren't returned, because a separate copy can stand in
// for the link. A negative dir_fd means that nothing was stored yet.
int try_hardlink(HardlinkContext *c, const struct stat *st, int dt, const char *to) {
    if (!c || st->st_nlink <= 1 || c->dir_fd < 0)
        return 0;
    const InodeName name(st);
    if (linkat(c->dir_fd, name.text, dt, to, 0) >= 0)
        return 1;
    if (errno != ENOENT) // otherwise it is the first of them
        log_debug_errno(errno, "Failed to hardlink %s to %s, ignoring: %m", name.text, to);
    return 0;
}

// Has to run after the copy was made under its name: it gives that copy a second name in the
// store, where try_hardlink() finds it for the next name of the same source inode. A failure costs
// only the link between the copies, not their contents.
int memorize_hardlink(HardlinkContext *c, const struct stat *st, int dt, const char *to) {
    if (!c || st->st_nlink <= 1)
        return 0;
    // The store directory is made when the first file with several names turns up, so other trees
    // never get one. AT_FDCWD is negative too and has to be told apart from a parent that was not
    // set.
    if (c->dir_fd < 0 && (c->parent_fd >= 0 || c->parent_fd == AT_FDCWD))
        c->dir_fd = open_mkdir_at(c->parent_fd, c->subdir, O_EXCL | O_CLOEXEC, 0700);
    if (c->dir_fd < 0)
        return 0;
    const InodeName name(st);
    if (linkat(dt, to, c->dir_fd, name.text, 0) >= 0)
        return 1;
    log_debug_errno(errno, "Failed to hardlink %s to %s, ignoring: %m", to, name.text);
    return 0;
}

// Set-ID bits come last, and only with the owner that they belong to.
static int own(int fd, const struct stat *st, uid_t uid, gid_t gid) {
    const int owned = fchownat(fd, "", uid, gid, AT_EMPTY_PATH) < 0 ? -errno : 0;
    if (S_ISLNK(st->st_mode)) // links have no mode
        return owned;
    // This follows the chown because the kernel may clear set-ID bits when the owner changes. If
    // the chown failed, 06000 is masked out: 04755 becomes 0755, and the program won't run with
    // the rights of whoever made the copy. The chown's error is still returned, after the mode was
    // set.
    TRY(fchmod_opath(fd, st->st_mode & (owned < 0 ? 01777 : 07777)));
    return owned;
}

namespace {
// Their copies have names of their own beside the target for the time of the copy.
struct HardlinkStore : HardlinkContext {
    HardlinkStore() : HardlinkContext{-EBADF, -EBADF, nullptr} {}
    HardlinkStore(const HardlinkStore &) = delete;
    // Only chooses the name and keeps the parent; memorize_hardlink() makes the directory. The
    // parent is duplicated so that the destructor can close it without touching the caller's
    // descriptor, and numbers below 3 stay free for the standard streams. AT_FDCWD is no real
    // descriptor and is kept as it is.
    int set_up(int dt, const char *to) {
        TRY(tempfn_random_child(to, "hardlink", &subdir));
        parent_fd = dt == AT_FDCWD ? AT_FDCWD : fcntl(dt, F_DUPFD_CLOEXEC, 3);
        return parent_fd < 0 && parent_fd != AT_FDCWD ? -errno : 0;
    }
    // May be called twice: the first call leaves dir_fd negative, and the one from the destructor
    // then returns at once. rm_rf_children() closes the descriptor that it gets, so dir_fd is only
    // reset here, not closed. Removing the stored names doesn't hurt the copies, which keep their
    // names in the target.
    void remove() {
        if (dir_fd < 0)
            return;
        if (lseek(dir_fd, 0, SEEK_SET) < 0) // btrfs lists only what is older than this or the opening
            log_debug_errno(errno, "Failed to lseek on file descriptor, ignoring: %m");
        const int r = rm_rf_children(dir_fd, REMOVE_ON_DISK, nullptr);
        dir_fd = -EBADF;
        if (r < 0)
            log_debug_errno(r, "Failed to remove hardlink store (%s) contents, ignoring: %m", subdir);
        if (unlinkat(parent_fd, subdir, AT_REMOVEDIR) < 0)
            log_debug_errno(errno, "Failed to remove hardlink store (%s) directory, ignoring: %m", subdir);
    }
    // Cleans up for the early returns of copy_directory() as well, which leave before its own call
    // of remove().
    ~HardlinkStore() {
        remove();
        if (parent_fd >= 0)
            safe_close(parent_fd);
        free(subdir);
    }
};

// ---- Entries that are no directories ----

struct Leaf {
    int df;
    const char *from;
    const struct stat *st;
    int dt;
    // The name that is created now. It differs from last_name while TreeCopy::copy() writes a
    // replacement under a temporary name.
    const char *to;
    const char *last_name; // which it gets once it is whole, and which its label depends on
    uid_t uid;
    gid_t gid;
    CopyFlags flags;

    // Access time, then modification time, in the order that futimens() expects.
    timespec times[2];

    template <typename Creation> int make(mode_t mode, const Creation &create) const;
    int skip(int error, const char *kind) const;
    int own_by_name() const;
    int copy_regular(int source, copy_progress_bytes_t progress, void *userdata) const;
    int copy_symlink() const;
    int copy_node(const char *kind) const;
};

// Runs the creating call with the label for last_name prepared. errno is saved before the label is
// cleared, since that may change it, and the result is the call's own value or a negative errno.
template <typename Creation> int Leaf::make(mode_t mode, const Creation &create) const {
    if (flags & COPY_LABEL)
        TRY(mac_selinux_create_file_prepare_at(dt, last_name, mode));
    const int r = create(), error = errno;
    if (flags & COPY_LABEL)
        mac_selinux_create_file_clear();
    return r < 0 ? -error : r;
}

// Turns a refusal for lack of privileges or support into success if COPY_SKIP_UNSUPPORTED is set,
// and passes other errors on. Symbolic links and nodes use it; regular files don't.
int Leaf::skip(int error, const char *kind) const {
    if (!(flags & COPY_SKIP_UNSUPPORTED) || (!ERRNO_IS_PRIVILEGE(-error) && !ERRNO_IS_NOT_SUPPORTED(-error)))
        return error;
    log_notice_errno(error, "Failed to copy %s '%s', ignoring: %m", kind, from);
    return 0;
}

// symlinkat() and mknodat() return no descriptor, so the new entry has to be opened by name once
// more. O_PATH with O_NOFOLLOW gets the link itself and doesn't trigger a device or wait at a
// fifo.
int Leaf::own_by_name() const {
    const OwnedFd copy(openat(dt, to, O_PATH | O_CLOEXEC | O_NOFOLLOW));
    struct stat made;
    if (!copy || fstat(copy.get(), &made) < 0)
        return -errno;
    // The exclusive or leaves only type bits that differ: a link (0120000) against a regular file
    // (0100000) gives 0020000, so the entry was exchanged after it was made.
    if (((made.st_mode ^ st->st_mode) & S_IFMT) != 0) // somebody else's file isn't to be given away
        return -ESTALE;
    const int r = own(copy.get(), st, uid, gid);
    (void) futimens_opath(copy.get(), times);
    return r;
}

// The file starts with the owner's bits only, 0644 as 0600, so nobody else can open it while it is
// half written. Owner, attributes and times follow the contents, with the times last because
// writing changes them. A failed chown doesn't remove the file: it stays whole and the error is
// returned at the end.
int Leaf::copy_regular(int source, copy_progress_bytes_t progress, void *userdata) const {
    OwnedFd target(TRY(make(S_IFREG, [&] {
        return openat(dt, to, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW,
                      st->st_mode & S_IRWXU);
    })));
    // Removes the file on each early return below. It is dismissed only after the close, which may
    // be the first call to report that data couldn't be written.
    OnExit remove_half([&] { (void) unlinkat(dt, to, 0); });
    TRY(copy_bytes_full(source, target.get(), UINT64_MAX, flags, nullptr, nullptr, progress, userdata));
    const int r = own(target.get(), st, uid, gid);
    (void) copy_xattr(source, nullptr, target.get(), nullptr, flags);
    (void) futimens(target.get(), times);
    if (flags & COPY_FSYNC && fsync(target.get()) < 0)
        return -errno;
    TRY(close_nointr(target.release()));
    remove_half.dismiss();
    return r;
}

// Copies the text of the link as it stands, without resolving it, so a relative link may point
// elsewhere from its new place.
int Leaf::copy_symlink() const {
    OwnedString target;
    TRY(readlinkat_malloc(df, from, Out(target)));
    const int r = make(S_IFLNK, [&] { return symlinkat(target.get(), dt, to); });
    if (r < 0)
        return skip(r, "symlink");
    const int owned = own_by_name();
    (void) copy_xattr(df, from, dt, to, flags);
    return owned;
}

// Made with the owner's permission bits only; own_by_name() sets the full mode once the owner is
// right. If skip() turned the refusal into 0, there is no entry to give an owner to.
int Leaf::copy_node(const char *kind) const {
    const int r =
        make(st->st_mode, [&] { return mknodat(dt, to, st->st_mode & (S_IFMT | S_IRWXU), st->st_rdev); });
    return r < 0 ? skip(r, kind) : own_by_name();
}
} // namespace

static int copy_leaf(int df, const char *from, const struct stat *st, int dt, const char *to,
                     const char *last_name, uid_t override_uid, gid_t override_gid, CopyFlags copy_flags,
                     HardlinkContext *hardlinks, copy_progress_bytes_t progress, void *userdata) {
    // Whoever owns the directory may exchange the file meanwhile. The one that is read says who may have its
    // copy.
    OwnedFd source;
    struct stat opened;
    if (S_ISREG(st->st_mode)) {
        // O_NONBLOCK keeps the opening from hanging if a fifo has taken the file's place since it
        // was looked at. The check of the opened file then rejects it.
        source.reset(openat(df, from, O_RDONLY | O_NONBLOCK | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW));
        if (!source || fstat(source.get(), &opened) < 0)
            return -errno;
        TRY(stat_verify_regular(&opened));
        st = &opened;
    }
    const Leaf leaf{df,
                    from,
                    st,
                    dt,
                    to,
                    last_name,
                    uid_is_valid(override_uid) ? override_uid : st->st_uid,
                    gid_is_valid(override_gid) ? override_gid : st->st_gid,
                    copy_flags,
                    {st->st_atim, st->st_mtim}};
    // Links are handled before the store is asked, so a symbolic link with several names becomes
    // separate links.
    if (S_ISLNK(st->st_mode))
        return leaf.copy_symlink();
    // A name taken from the store needs neither contents nor owner, mode or times, because it
    // shares the inode of a copy that already has them.
    if (try_hardlink(hardlinks, st, dt, to) > 0)
        return 0;
    int r;
    if (S_ISREG(st->st_mode))
        r = leaf.copy_regular(source.get(), progress, userdata);
    else if (S_ISFIFO(st->st_mode))
        r = leaf.copy_node("fifo");
    else if (S_ISCHR(st->st_mode) || S_ISBLK(st->st_mode) || S_ISSOCK(st->st_mode))
        r = leaf.copy_node("node");
    else
        return -EOPNOTSUPP;
    TRY(r);
    (void) memorize_hardlink(hardlinks, st, dt, to);
    return 0;
}

// For callers that copy a single entry under its final name, so the label is chosen by the same
// name that is created. The store is the caller's to provide and to remove; NULL means that names
// of one file become separate copies.
int fd_copy_leaf(int df, const char *from, const struct stat *st, int dt, const char *to, uid_t override_uid,
                 gid_t override_gid, CopyFlags copy_flags, HardlinkContext *hardlinks,
                 copy_progress_bytes_t progress, void *userdata) {
    return copy_leaf(df, from, st, dt, to, to, override_uid, override_gid, copy_flags, hardlinks, progress,
                     userdata);
}

// ---- Trees ----

namespace {
// What is the same for all of one copy.
struct TreeCopy {
    CopyFlags flags;
    dev_t device; // of the top
    // Where these two are invalid, each copy gets the owner or group of its source.
    uid_t uid;
    gid_t gid;
    // Looked up by the stat data of a file. The value isn't a pointer to anything but the DenyType
    // itself.
    Hashmap *denylist;
    Set *subvolumes;
    copy_progress_path_t progress_path;
    copy_progress_bytes_t progress_bytes;
    void *userdata;
    struct stat copied_top = {}; // known once it is made; it may lie within the source
    bool ended = false;          // by an error that the rest of the tree doesn't matter for

    int copy(int df, const char *from, const struct stat *st, int dt, const char *to, unsigned depth,
             const char *shown, HardlinkContext *hardlinks);
    int copy_directory(int df, const char *from, const struct stat *st, int dt, const char *to,
                       unsigned depth, const char *shown, HardlinkContext *hardlinks, OwnedFd *ret = nullptr);
    int copy_entries(DIR *source, int target, unsigned depth, const char *shown, HardlinkContext *hardlinks);
    int copy_entry(DIR *source, const dirent *entry, int target, unsigned depth, const char *shown,
                   HardlinkContext *hardlinks);
    // Passes the result through and notes a failure in ended. Every level of copy_entries() checks
    // that and stops, while other errors only let the walk go on to the next entry.
    int end_on_error(int r) {
        ended = ended || r < 0;
        return r;
    }
    DenyType deny_type(const struct stat *st) const {
        return static_cast<DenyType>(reinterpret_cast<intptr_t>(hashmap_get(denylist, st)));
    }
};

// Takes a pending signal out of the queue, so it isn't delivered later as well, and reports it as
// -EINTR. Signals that the flags don't name are left pending.
int signal_is_waiting(CopyFlags flags) {
    if (!(flags & (COPY_SIGINT | COPY_SIGTERM)))
        return 0;
    return TRY(pop_pending_signal(flags & COPY_SIGINT ? SIGINT : 0, flags & COPY_SIGTERM ? SIGTERM : 0)) > 0
               ? -EINTR
               : 0;
}

// Tries to create the target directly and turns to a temporary name only if something is there
// that COPY_REPLACE may replace. Directories are never replaced: copy_directory() merges them or
// fails.
int TreeCopy::copy(int df, const char *from, const struct stat *st, int dt, const char *to, unsigned depth,
                   const char *shown, HardlinkContext *hardlinks) {
    if (S_ISDIR(st->st_mode))
        return copy_directory(df, from, st, dt, to, depth, shown, hardlinks);
    const DenyType deny = deny_type(st);
    if (deny == DENY_INODE) {
        log_debug("%s is in the denylist, ignoring", from);
        return 0;
    }
    if (deny == DENY_CONTENTS)
        log_debug("%s is configured to have its contents excluded, but is not a directory", from);
    // Sits between copy_leaf() and the caller's function so that an error from there ends the
    // whole copy and not just this file. It captures nothing, as it has to become a plain function
    // pointer; the tree comes in as its userdata.
    const auto progress = [](uint64_t n, void *tree) {
        auto *t = static_cast<TreeCopy *>(tree);
        return t->end_on_error(t->progress_bytes(n, t->userdata));
    };
    const auto copy_as = [&](const char *name) {
        return copy_leaf(df, from, st, dt, name, to, uid, gid, flags, hardlinks,
                         progress_bytes ? +progress : nullptr, this);
    };
    const int r = copy_as(to);
    struct stat existing;
    if (r != -EEXIST || !(flags & COPY_REPLACE) || fstatat(dt, to, &existing, AT_SYMLINK_NOFOLLOW) < 0 ||
        S_ISDIR(existing.st_mode) || stat_inode_same(&existing, st)) // else the source itself might go
        return r;
    OwnedString temporary; // the disk may be full: the old one stays until the new one is whole
    TRY(tempfn_random(to, nullptr, Out(temporary)));
    const int copied = copy_as(temporary.get());
    // The rename is tried even after an error, because a failed chown leaves a whole file. If
    // writing failed, say with -ENOSPC, copy_regular() has removed the temporary file, the rename
    // fails too, and -ENOSPC is what gets returned.
    if (renameat(dt, temporary.get(), dt, to) >= 0) // it may be whole without having the right owner
        return copied;
    const int error = copied < 0 ? copied : -errno;
    (void) unlinkat(dt, temporary.get(), 0);
    return error;
}

int TreeCopy::copy_entry(DIR *source, const dirent *entry, int target, unsigned depth, const char *shown,
                         HardlinkContext *hardlinks) {
    const char *name = entry->d_name;
    struct stat st;
    if (fstatat(dirfd(source), name, &st, AT_SYMLINK_NOFOLLOW) < 0)
        return -errno;
    // If the target lies within the source, as when /a is copied to /a/b, the walk would meet its
    // own copy and descend into it again and again.
    if (stat_inode_same(&st, &copied_top) || (hardlinks && streq(name, hardlinks->subdir)))
        return 0;
    OwnedString child;
    if (progress_path) {
        // The path starts below the top: "etc" first, then "etc/fstab". It is built only for the
        // progress function, so without one shown stays NULL at every level.
        child = TRY_NEW(is_empty(shown) ? copy_text(name) : OwnedString(path_join(shown, name)));
        TRY(end_on_error(progress_path(child.get(), &st, userdata)));
    }
    if (deny_type(&st) == DENY_INODE) {
        log_debug("%s/%s is in the denylist, ignoring", or_empty(shown), name);
        return 0;
    }
    // The device number is compared first as it costs no call. It can't reveal a bind mount of the
    // same file system, which fd_is_mount_point() is asked for. Neither kind gets even an empty
    // directory in the target.
    if (S_ISDIR(st.st_mode) && flags & COPY_SAME_MOUNT &&
        (st.st_dev != device || TRY(end_on_error(fd_is_mount_point(dirfd(source), name, 0))) > 0))
        return 0;
    const int r = copy(dirfd(source), name, &st, target, name, depth, child.get(), hardlinks);
    // An interruption ends the whole copy. With COPY_MERGE an entry that is there already counts
    // as done, unless the -EEXIST came from a progress function, which ended tells.
    return r == -EINTR ? end_on_error(r) : r == -EEXIST && flags & COPY_MERGE && !ended ? 0 : r;
}

// Goes on after an entry that failed, so as much as possible is copied, and returns the last such
// error. Only a set ended stops it early.
int TreeCopy::copy_entries(DIR *source, int target, unsigned depth, const char *shown,
                           HardlinkContext *hardlinks) {
    int result = 0;
    // readdir returns NULL both at the end and on failure. errno is cleared before each call so
    // that the two can be told apart after the loop.
    for (const dirent *entry; errno = 0, (entry = readdir_ensure_type(source));) {
        if (streq_any(entry->d_name, ".", ".."))
            continue;
        TRY(end_on_error(signal_is_waiting(flags)));
        const int r = copy_entry(source, entry, target, depth, shown, hardlinks);
        if (ended)
            return r;
        if (r < 0)
            result = r;
    }
    return errno > 0 ? -errno : result;
}

// 1: the directory is there and may be used, 0: it has to be made.
int may_merge(int dt, const char *to, CopyFlags flags) {
    const int empty = dir_is_empty_at(dt, to, false);
    if (empty == -ENOENT)
        return 0;
    TRY(empty);
    // COPY_MERGE accepts a directory with entries, COPY_MERGE_EMPTY only one without; anything
    // else is -EEXIST.
    return flags & COPY_MERGE || (empty > 0 && flags & COPY_MERGE_EMPTY) ? 1 : -EEXIST;
}

// An empty name stands for df itself. That is duplicated, because closing the directory stream
// closes its descriptor, and the caller still needs his own.
int open_source(int df, const char *from, OwnedDirectory &ret) {
    OwnedFd fd(is_empty(from) ? fcntl(df, F_DUPFD_CLOEXEC, 3)
                              : openat(df, from, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW));
    if (!fd)
        return -errno;
    ret.reset(take_fdopendir(InOut(fd)));
    if (!ret)
        return -errno;
    rewinddir(ret.get()); // the caller may have read it
    return 0;
}

int TreeCopy::copy_directory(int df, const char *from, const struct stat *st, int dt, const char *to,
                             unsigned depth, const char *shown, HardlinkContext *hardlinks, OwnedFd *ret) {
    if (depth == 0)
        return -ENAMETOOLONG;
    OwnedDirectory source;
    TRY(open_source(df, from, source));
    struct stat opened; // as with files
    if (fstat(dirfd(source.get()), &opened) < 0)
        return -errno;
    // Owner, mode and times are from here on those of the directory that was really opened, not of
    // the one that the caller saw under this name.
    st = &opened;
    HardlinkStore store;
    // Only the top gets here without a store and sets one up; the levels below are handed its
    // address, so links are kept across directories.
    if (!hardlinks && flags & COPY_HARDLINKS) {
        TRY(store.set_up(dt, to));
        hardlinks = &store;
    }
    const bool exists = TRY(may_merge(dt, to, flags)) > 0;
    // A new directory is open to its owner alone until own() gives it the final mode. It is locked
    // only if the caller wants the descriptor, since the lock goes when that is closed.
    OwnedFd target(TRY(xopenat_lock(
        dt, to, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW | (exists ? 0 : O_CREAT | O_EXCL),
        (flags & COPY_LABEL ? XOPEN_LABEL : XOpenFlags()) |
            (set_contains(subvolumes, st) ? XOPEN_SUBVOLUME : XOpenFlags()),
        0700, ret ? LOCK_TYPE_BSD : LOCK_TYPE_NONE, LOCK_EX)));
    if (depth == COPY_DEPTH_MAX && fstat(target.get(), &copied_top) < 0)
        return -errno;

    int result = 0;
    // The directory itself is still made, with its owner, mode and times; only its entries are
    // left out.
    if (deny_type(st) == DENY_CONTENTS)
        log_debug("%s is in the denylist, not recursing", or_empty(from));
    else {
        result = copy_entries(source.get(), target.get(), depth - 1, shown, hardlinks);
        if (ended)
            return result;
    }
    store.remove(); // it lies in the target, whose times are set next
    // A directory that was there before keeps its own owner, mode, attributes and times.
    if (!exists) {
        const int r =
            own(target.get(), st, uid_is_valid(uid) ? uid : st->st_uid, gid_is_valid(gid) ? gid : st->st_gid);
        if (r < 0)
            result = r;
        (void) copy_xattr(dirfd(source.get()), nullptr, target.get(), nullptr, flags);
        const timespec times[] = {st->st_atim, st->st_mtim};
        (void) futimens(target.get(), times);
    }
    // Comes last so that the entries and the metadata set above are covered too.
    if (flags & COPY_FSYNC_FULL && fsync(target.get()) < 0)
        return -errno;
    if (ret)
        *ret = static_cast<OwnedFd &&>(target);
    return result;
}

// A directory's whole file system can be synced through its path. For other files the parent
// directory is synced, so that the new name lasts.
int sync_target(int dir_fd, const char *to, bool is_directory, CopyFlags flags) {
    if (is_directory && flags & COPY_SYNCFS)
        return syncfs_path(dir_fd, to);
    return flags & (COPY_FSYNC_FULL | COPY_SYNCFS) ? fsync_parent_at(dir_fd, to) : 0;
}
} // namespace

int copy_tree_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to, uid_t override_uid,
                      gid_t override_gid, CopyFlags copy_flags, Hashmap *denylist, Set *subvolumes,
                      copy_progress_path_t progress_path, copy_progress_bytes_t progress_bytes,
                      void *userdata) {
    // The lock flag is refused because this function returns no descriptor that could hold the
    // lock.
    check(from && to && !(copy_flags & COPY_LOCK_BSD));
    struct stat st;
    if (fstatat(dir_fdf, from, &st, AT_SYMLINK_NOFOLLOW) < 0)
        return -errno;
    TreeCopy tree{copy_flags, st.st_dev,     override_uid,   override_gid, denylist,
                  subvolumes, progress_path, progress_bytes, userdata};
    TRY(tree.copy(dir_fdf, from, &st, dir_fdt, to, COPY_DEPTH_MAX, nullptr, nullptr));
    return sync_target(dir_fdt, to, S_ISDIR(st.st_mode), copy_flags);
}

int copy_directory_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to, CopyFlags copy_flags,
                           copy_progress_path_t progress_path, copy_progress_bytes_t progress_bytes,
                           void *userdata) {
    check(to);
    struct stat st;
    if (fstatat(dir_fdf, or_empty(from), &st, AT_SYMLINK_NOFOLLOW | (is_empty(from) ? AT_EMPTY_PATH : 0)) < 0)
        return -errno;
    TRY(stat_verify_directory(&st));
    // The lock flag is taken out and expressed by the last argument of copy_directory() instead.
    // The invalid IDs keep the owners of the source.
    TreeCopy tree{copy_flags & ~COPY_LOCK_BSD,
                  st.st_dev,
                  UID_INVALID,
                  GID_INVALID,
                  nullptr,
                  nullptr,
                  progress_path,
                  progress_bytes,
                  userdata};
    OwnedFd target;
    const bool keep = copy_flags & COPY_LOCK_BSD;
    TRY(tree.copy_directory(dir_fdf, from, &st, dir_fdt, to, COPY_DEPTH_MAX, nullptr, nullptr,
                            keep ? &target : nullptr));
    if (copy_flags & COPY_SYNCFS)
        TRY(syncfs_path(dir_fdt, to));
    else if (copy_flags & COPY_FSYNC_FULL)
        TRY(fsync_parent_at(dir_fdt, to));
    // With COPY_LOCK_BSD the caller gets the locked target and has to close it; otherwise success
    // is 0. The earlier returns close it, and the lock goes with it.
    return keep ? target.release() : 0;
}
