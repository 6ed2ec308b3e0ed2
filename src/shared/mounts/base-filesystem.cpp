/*
 * Completes the top level of a system tree from a fixed table of directories and links. Each entry
 * is looked up below an open root directory, skipped if its name is taken, and otherwise made and
 * given its owner. base_filesystem_create only opens the root and passes it on. Links are made
 * only to targets that exist, so a tree with an empty usr gets none.
 */
#include "shared/mounts/base-filesystem.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {
struct Entry {
    const char *name;
    // Zero marks the entry as a link.
    mode_t mode;            // of a directory
    const char *targets[3]; // of a link: the first one that is there
    const char *needs;      // and has this file
    // The tree is still of use without it, so a failure is only a debug message.
    bool may_fail;
};
} // namespace

static constexpr Entry entries[] = {
    {"bin", 0, {"usr/bin"}, nullptr, false},
    {"lib", 0, {"usr/lib"}, nullptr, false},
    {"root", 0750, {}, nullptr, true},
    {"sbin", 0, {"usr/sbin"}, nullptr, false},
    {"usr", 0755, {}, nullptr, false},
    {"var", 0755, {}, nullptr, false},
    {"etc", 0755, {}, nullptr, false},
    {"proc", 0555, {}, nullptr, true},
    {"sys", 0555, {}, nullptr, true},
    {"dev", 0555, {}, nullptr, true},
    {"run", 0555, {}, nullptr, true},
    {"lib64", 0, {"usr/lib/x86_64-linux-gnu", "usr/lib64", "usr/lib"}, "ld-linux-x86-64.so.2", false},
};

// Doesn't follow links: a dangling one counts as present and is left alone.
static bool exists(int fd, const char *path) { return faccessat(fd, path, F_OK, AT_SYMLINK_NOFOLLOW) >= 0; }

// For lib64, a usr/lib/x86_64-linux-gnu without the loader is passed over, and usr/lib64 is chosen
// if the loader is there.
static const char *find_target(int fd, const Entry &e) {
    for (const char *target : e.targets)
        if (target && exists(fd, target) && (!e.needs || exists(fd, strjoin(target, "/", e.needs).get())))
            return target;
    return nullptr;
}

static int make(int fd, const Entry &e, const char *target) {
    if (target)
        return symlinkat(target, fd, e.name) < 0 ? -errno : 0;
    // With a mask of 077, a mode of 0755 would end up as 0700. The mask belongs to the whole
    // process, so it is restored right after.
    const mode_t old_mask = umask(0);
    const int r = mkdirat(fd, e.name, e.mode) < 0 ? -errno : 0;
    umask(old_mask);
    return r;
}

int base_filesystem_create_fd(int fd, const char *root, uid_t uid, gid_t gid) {
    check(fd >= 0 && root);
    for (const Entry &e : entries) {
        const char *target = e.mode == 0 ? find_target(fd, e) : nullptr;
        if (exists(fd, e.name) || (e.mode == 0 && !target))
            continue;
        const int r = make(fd, e, target);
        if (r < 0) {
            // The name may have appeared since the check, and a read-only tree has to do as it is.
            const bool ignore = e.may_fail || r == -EEXIST || r == -EROFS;
            log_full_errno(ignore ? LOG_DEBUG : LOG_ERR, r, "Failed to create %s/%s: %m", root, e.name);
            if (ignore)
                continue;
            return r;
        }
        // One valid id is enough, as -1 leaves the other unchanged. A link itself gets the owner,
        // not its target.
        if ((uid_is_valid(uid) || gid_is_valid(gid)) &&
            fchownat(fd, e.name, uid, gid, AT_SYMLINK_NOFOLLOW) < 0)
            return log_error_errno(errno, "Failed to chown %s/%s: %m", root, e.name);
    }
    return 0;
}

int base_filesystem_create(const char *root, uid_t uid, gid_t gid) {
    check(root);
    const OwnedFd fd(open(root, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return fd ? base_filesystem_create_fd(fd.get(), root, uid, gid)
              : log_error_errno(errno, "Failed to open root file system: %m");
}
