#include "shared/files/tree-ownership.h"

#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/ownership.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/tree-walk.h"
#include "basic/io/descriptor.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {

struct Change {
    uid_t uid;
    gid_t gid;
    mode_t mask;

    bool has_owner(const struct stat &status) const {
        return (!uid_is_valid(uid) || status.st_uid == uid) && (!gid_is_valid(gid) || status.st_gid == gid);
    }
    int apply(int fd, const struct stat &status) const;
    int start(OwnedFd top) const;
};

// A directory whose entries are being changed.
struct Level {
    DirectoryEntries *entries;
    size_t next;
    struct stat status;
};

// The old owner chose the depth of the tree: it takes neither stack nor descriptors, for the way back is
// "..".
class Walk {
public:
    explicit Walk(const Change &change) : change_(change) {}
    ~Walk() {
        while (n_ > 0)
            free(levels_[--n_].entries);
        free(levels_);
    }
    int run(OwnedFd top, const struct stat &status);

private:
    int enter(OwnedFd directory, const struct stat &status);
    int leave();
    int change_entry(const char *name);

    const Change &change_;
    OwnedFd fd_; // of the last level
    Level *levels_ = nullptr;
    size_t n_ = 0;
};

} // namespace

int Change::apply(int fd, const struct stat &status) const {
    for (const char *list : {"system.posix_acl_access", "system.posix_acl_default"})
        if (removexattr(ProcFdPath(fd), list) < 0 && errno != ENODATA && !ERRNO_IS_NOT_SUPPORTED(errno))
            return -errno;
    mode_t mode = status.st_mode & mask;
    // The old owner must not get the new one's rights from a program that he left there.
    if (!S_ISDIR(status.st_mode) && !has_owner(status))
        mode &= ~(S_ISUID | S_ISGID);
    return fchmod_and_chown_with_fallback(fd, nullptr, mode, uid, gid);
}

int Walk::enter(OwnedFd directory, const struct stat &status) {
    OwnedBlock<DirectoryEntries> entries;
    TRY(readdir_all(directory.get(), {}, Out(entries)));
    if (!greedy_append(levels_, n_, Level{entries.get(), 0, status}))
        return -ENOMEM;
    (void) entries.release();
    fd_ = static_cast<OwnedFd &&>(directory);
    return 0;
}

// Directories come after what is in them: a walk that was cut short starts again next time.
int Walk::leave() {
    TRY(change_.apply(fd_.get(), levels_[n_ - 1].status));
    free(levels_[--n_].entries);
    if (n_ == 0)
        return 0;
    OwnedFd above(openat(fd_.get(), "..", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat status;
    if (!above || fstat(above.get(), &status) < 0)
        return -errno;
    if (!stat_inode_same(&status, &levels_[n_ - 1].status)) // somebody moved it meanwhile
        return -ESTALE;
    fd_ = static_cast<OwnedFd &&>(above);
    return 0;
}

int Walk::change_entry(const char *name) {
    const OwnedFd fd(openat(fd_.get(), name, O_PATH | O_CLOEXEC | O_NOFOLLOW));
    if (!fd && errno == ENOENT) // it was removed since the directory was read
        return 0;
    struct stat status;
    if (!fd || fstat(fd.get(), &status) < 0)
        return -errno;
    if (S_ISDIR(status.st_mode))
        return enter(OwnedFd(TRY(fd_reopen(fd.get(), O_RDONLY | O_CLOEXEC | O_NOATIME))), status);
    // The old owner may have linked other people's files into the tree.
    if (status.st_nlink > 1 && status.st_uid != levels_[0].status.st_uid)
        return 0;
    return change_.apply(fd.get(), status);
}

int Walk::run(OwnedFd top, const struct stat &status) {
    TRY(enter(static_cast<OwnedFd &&>(top), status));
    while (n_ > 0) {
        Level &level = levels_[n_ - 1];
        TRY(level.next < level.entries->n_entries ? change_entry(level.entries->entries[level.next++]->d_name)
                                                  : leave());
    }
    return 1;
}

int Change::start(OwnedFd top) const {
    struct stat status;
    if (fstat(top.get(), &status) < 0)
        return -errno;
    if (has_owner(status) && (status.st_mode & ~mask & 07777) == 0)
        return 0;
    return Walk(*this).run(static_cast<OwnedFd &&>(top), status);
}

int path_chown_recursive(const char *path, uid_t uid, gid_t gid, mode_t mask, int flags) {
    check(path);
    check((flags & ~AT_SYMLINK_FOLLOW) == 0);
    OwnedFd top(open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOATIME |
                               (flags & AT_SYMLINK_FOLLOW ? 0 : O_NOFOLLOW)));
    return top ? Change{uid, gid, mask}.start(static_cast<OwnedFd &&>(top)) : -errno;
}

int fd_chown_recursive(int fd, uid_t uid, gid_t gid, mode_t mask) {
    TRY(fd_verify_directory(fd));
    OwnedFd top(fcntl(fd, F_DUPFD_CLOEXEC, 3));
    // The caller may have read it already.
    return top && lseek(top.get(), 0, SEEK_SET) >= 0
               ? Change{uid, gid, mask}.start(static_cast<OwnedFd &&>(top))
               : -errno;
}
