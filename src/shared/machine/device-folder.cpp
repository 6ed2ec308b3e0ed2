#include "shared/machine/device-folder.h"

#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/users/user-identity.h"
#include "fundamental/ownership.h"
#include "shared/labels/labelled-files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

static int set_owner(const char *path, uid_t uid, gid_t gid) {
    return (uid_is_valid(uid) || gid_is_valid(gid)) && lchown(path, uid, gid) < 0 ? -errno : 0;
}

int dev_setup(const char *prefix, uid_t uid, gid_t gid) {
    static constexpr struct {
        const char *target, *link;
        bool only_with_target;
    } links[] = {
        {"/proc/kcore", "/dev/core", true},        {"/proc/self/fd", "/dev/fd", false},
        {"/proc/self/fd/0", "/dev/stdin", false},  {"/proc/self/fd/1", "/dev/stdout", false},
        {"/proc/self/fd/2", "/dev/stderr", false},
    };
    for (const auto &[target, link, only_with_target] : links) {
        if (only_with_target && access(target, F_OK) < 0)
            continue;
        const OwnedString path = path_join(prefix, link);
        if (!path)
            return log_oom();
        int r = symlink_label(target, path.get());
        if (r < 0) {
            log_debug_errno(r, "Failed to symlink %s to %s: %m", target, path.get());
            continue;
        }
        r = set_owner(path.get(), uid, gid);
        if (r < 0)
            log_debug_errno(r, "Failed to chown %s: %m", path.get());
    }
    return 0;
}

int make_inaccessible_nodes(const char *directory, uid_t uid, gid_t gid) {
    static constexpr struct {
        const char *name;
        mode_t mode;
    } nodes[] = {
        {"inaccessible", S_IFDIR | 0755}, {"inaccessible/reg", S_IFREG},   {"inaccessible/dir", S_IFDIR},
        {"inaccessible/fifo", S_IFIFO},   {"inaccessible/sock", S_IFSOCK}, {"inaccessible/chr", S_IFCHR},
        {"inaccessible/blk", S_IFBLK},
    };
    const mode_t old_mask = umask(0);
    const OnExit restore([=] { umask(old_mask); });
    for (const auto &[name, mode] : nodes) {
        const OwnedString path = path_join(directory ? directory : "/run/corvane", name);
        if (!path)
            return log_oom();
        int r = S_ISDIR(mode) ? mkdirat_label(AT_FDCWD, path.get(), mode & 07777)
                              : mknod_label(path.get(), mode, 0);
        if (r < 0) {
            log_debug_errno(r, "Failed to create '%s', ignoring: %m", path.get());
            continue;
        }
        r = set_owner(path.get(), uid, gid);
        if (r < 0)
            log_debug_errno(r, "Failed to chown '%s': %m", path.get());
    }
    return 0;
}
