#include "shared/mounts/mapped-mounts.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/namespace-entry.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/mounts/mount-attributes.h"
#include "shared/mounts/mounting.h"

constexpr uid_t MAPPED_HOST_ROOT = INT32_MAX - 1; // the last that every program takes for a user

int make_userns(uid_t shift, uid_t range, uid_t owner, RemountIdmapping idmapping) {
    if (range == 0 || shift > UINT32_MAX - range)
        return -EINVAL;
    OwnedString map;
    switch (idmapping) {
    case REMOUNT_IDMAP_SHIFT:
        map = format_text("%u %u %u\n", 0u, shift, range);
        break;
    case REMOUNT_IDMAP_SHIFT_HOST_ROOT:
        map = format_text("%u %u %u\n%u %u %u\n", 0u, shift, range, MAPPED_HOST_ROOT, 0u, 1u);
        break;
    case REMOUNT_IDMAP_OWNER:
        map = format_text("%u %u %u\n", owner, shift, 1u);
        break;
    default:
        check_not_reached();
    }
    if (!map)
        return log_oom_debug();
    const int fd = userns_acquire(map.get(), map.get());
    return fd < 0 ? log_debug_errno(fd, "Failed to acquire new userns: %m") : fd;
}

static int clone_mapped(const char *path, int userns_fd) {
    OwnedFd clone(open_tree(AT_FDCWD, path, OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC));
    if (!clone)
        return log_debug_errno(errno, "Failed to open tree of mounted filesystem '%s': %m", path);
    const int r = add_mount_attributes(clone.get(), 0, userns_fd);
    return r < 0 ? log_debug_errno(r, "Failed to change bind mount attributes for clone of '%s': %m", path)
                 : clone.release();
}

int remount_idmap_fd(char **paths, int userns_fd) {
    check(userns_fd >= 0);
    const size_t n = strv_length(paths);
    size_t n_cloned = 0;
    int *clones = TRY_NEW(allocate<int>(n));
    const OnExit close_all([&] { close_many_and_free(clones, n_cloned); });
    for (; n_cloned < n; n_cloned++)
        clones[n_cloned] = TRY(clone_mapped(paths[n_cloned], userns_fd));

    // What lies deeper goes first and comes back last.
    for (size_t i = n; i > 0; i--)
        TRY(umount_verbose(LOG_DEBUG, paths[i - 1], UMOUNT_NOFOLLOW));
    for (size_t i = 0; i < n; i++) {
        log_debug("Mounting idmapped fs to '%s'", paths[i]);
        if (move_mount(clones[i], "", AT_FDCWD, paths[i], MOVE_MOUNT_F_EMPTY_PATH) < 0)
            return log_debug_errno(errno, "Failed to attach UID mapped mount to '%s': %m", paths[i]);
    }
    return 0;
}

int remount_idmap(char **paths, uid_t shift, uid_t range, uid_t owner, RemountIdmapping idmapping) {
    const OwnedFd userns(TRY(make_userns(shift, range, owner, idmapping)));
    return remount_idmap_fd(paths, userns.get());
}
