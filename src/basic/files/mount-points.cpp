#include "basic/files/mount-points.h"

#include "basic/files/filesystem-names.h"
#include "basic/files/line-reading.h"
#include "basic/files/mount-ids.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <stdio.h>
#include <sys/mount.h>
#include <sys/syscall.h>
#include <unistd.h>

int dev_is_devtmpfs(void) {
    int dev_mount;
    TRY(path_get_mnt_id_at(AT_FDCWD, "/dev", &dev_mount));

    const OwnedStream mounts(fopen("/proc/self/mountinfo", "re"));
    if (!mounts) {
        if (errno != ENOENT)
            return -errno;
        return proc_mounted() > 0 ? -ENOENT : -ENOSYS;
    }
    for (;;) {
        OwnedString line;
        if (TRY(read_line(mounts.get(), LONG_LINE_MAX, Out(line))) == 0)
            return 0;
        int mount;
        const char *separator = strstr(line.get(), " - ");
        if (separator && sscanf(line.get(), "%i", &mount) == 1 && mount == dev_mount &&
            startswith(separator + 3, "devtmpfs"))
            return 1;
    }
}

int mount_fd(const char *source, int target_fd, const char *type, unsigned long flags, const void *data) {
    if (mount(source, ProcFdPath(target_fd), type, flags, data) >= 0)
        return 0;
    const int error = errno == ENOENT ? proc_fd_enoent_errno() : -errno;
    // When the target is there, it is the source that isn't.
    return error == -EBADF && fcntl(target_fd, F_GETFD) >= 0 ? -ENOENT : error;
}

int mount_nofollow(const char *source, const char *target, const char *type, unsigned long flags,
                   const void *data) {
    const OwnedFd fd(open(target, O_PATH | O_NOFOLLOW | O_CLOEXEC));
    return fd ? mount_fd(source, fd.get(), type, flags, data) : -errno;
}

static constexpr struct {
    unsigned long flag;
    const char *name;
} propagation_flags[] = {{0, ""}, {MS_SHARED, "shared"}, {MS_SLAVE, "slave"}, {MS_PRIVATE, "private"}};

const char *mount_propagation_flag_to_string(unsigned long flags) {
    for (const auto &known : propagation_flags)
        if ((flags & (MS_SHARED | MS_SLAVE | MS_PRIVATE)) == known.flag)
            return known.name;
    return nullptr;
}

int mount_propagation_flag_from_string(const char *name, unsigned long *ret) {
    for (const auto &known : propagation_flags)
        if (streq(or_empty(name), known.name)) {
            *ret = known.flag;
            return 0;
        }
    return -EINVAL;
}

bool mount_propagation_flag_is_valid(unsigned long flag) {
    return IN_SET(flag, 0UL, static_cast<unsigned long>(MS_SHARED), static_cast<unsigned long>(MS_SLAVE),
                  static_cast<unsigned long>(MS_PRIVATE));
}

enum Known : int { KNOWN_NOT_YET, KNOWN_NO, KNOWN_YES };

static bool remember(Known *known, bool answer) {
    *known = answer ? KNOWN_YES : KNOWN_NO;
    return answer;
}

bool mount_new_api_supported(void) {
    static Known known = KNOWN_NOT_YET;
    if (known != KNOWN_NOT_YET)
        return known == KNOWN_YES;
    // A kernel that knows the call complains about the descriptor.
    const bool answered = syscall(SYS_mount_setattr, -EBADF, nullptr, 0, nullptr, 0) < 0;
    return remember(&known, answered && !ERRNO_IS_NOT_SUPPORTED(errno));
}

bool ms_nosymfollow_supported(void) {
    static Known known = KNOWN_NOT_YET;
    if (known != KNOWN_NOT_YET)
        return known == KNOWN_YES;
    if (!mount_new_api_supported())
        return remember(&known, false);
    struct mount_attr attributes = {};
    attributes.attr_set = MOUNT_ATTR_NOSYMFOLLOW;
    if (mount_setattr(-EBADF, "", AT_EMPTY_PATH, &attributes, sizeof(attributes)) < 0 &&
        IN_SET(errno, EBADF, EINVAL))
        return remember(&known, errno == EBADF);
    log_debug_errno(errno, "Failed to find out whether mounts can refuse to follow links: %m");
    return false; // a later call tries again
}

int mount_option_supported(const char *type, const char *key, const char *value) {
    check(type);
    check(key);
    const OwnedFd context(fsopen(type, FSOPEN_CLOEXEC));
    if (!context)
        return ERRNO_IS_NOT_SUPPORTED(errno)
                   ? -EAGAIN
                   : log_debug_errno(-errno, "Failed to open superblock context for '%s': %m", type);

    // Only file systems that were converted to the new calls refuse options one by one.
    if (fsconfig(context.get(), FSCONFIG_SET_FD, "adefinitelynotexistingmountoption", nullptr,
                 context.get()) >= 0) {
        log_debug("FSCONFIG_SET_FD worked unexpectedly for '%s', whoa!", type);
        return -EAGAIN;
    }
    if (errno == EOPNOTSUPP)
        return -EAGAIN;
    if (errno != EINVAL)
        return log_debug_errno(-errno,
                               "Failed to check if file system has been converted to new mount API: %m");

    if (fsconfig(context.get(), value ? FSCONFIG_SET_STRING : FSCONFIG_SET_FLAG, key, value, 0) >= 0)
        return 1;
    if (errno == EINVAL)
        return 0;
    return log_debug_errno(-errno, "Failed to set '%s%s%s' on '%s' superblock context: %m", key,
                           value ? "=" : "", or_empty(value), type);
}

static const char *without_fuse(const char *type) {
    const char *inner = startswith(type, "fuse.");
    return inner ? inner : type;
}

static bool in_set(const char *type, FileSystemSetIndex set) {
    return nulstr_get(filesystem_sets[set].value, type);
}

bool fstype_is_network(const char *type) {
    type = without_fuse(type);
    return in_set(type, FILESYSTEM_SET_NETWORK) || streq_any(type, "davfs", "glusterfs", "lustre", "sshfs");
}

bool fstype_is_api_vfs(const char *type) {
    return in_set(type, FILESYSTEM_SET_BASIC_API) || in_set(type, FILESYSTEM_SET_AUXILIARY_API) ||
           in_set(type, FILESYSTEM_SET_PRIVILEGED_API) || in_set(type, FILESYSTEM_SET_TEMPORARY) ||
           streq_any(type, "autofs", "cpuset", "devtmpfs");
}

bool fstype_is_blockdev_backed(const char *type) {
    type = without_fuse(type);
    return !streq(type, "9p") && !fstype_is_network(type) && !fstype_is_api_vfs(type);
}

bool fstype_needs_quota(const char *type) {
    return streq_any(type, "ext2", "ext3", "ext4", "reiserfs", "jfs", "f2fs");
}

bool fstype_is_ro(const char *type) {
    return streq_any(type, "DM_verity_hash", "cramfs", "erofs", "iso9660", "squashfs");
}

bool fstype_can_discard(const char *type) {
    return streq_any(type, "btrfs", "f2fs", "ext4", "vfat", "xfs") ||
           mount_option_supported(type, "discard", nullptr) > 0;
}

bool fstype_can_norecovery(const char *type) {
    return streq_any(type, "ext3", "ext4", "xfs", "btrfs") ||
           mount_option_supported(type, "norecovery", nullptr) > 0;
}

bool fstype_can_umask(const char *type) {
    return streq(type, "vfat") || mount_option_supported(type, "umask", "0077") > 0;
}

bool fstype_can_uid_gid(const char *type) {
    return streq_any(type, "adfs", "exfat", "fat", "hfs", "hpfs", "iso9660", "msdos", "ntfs", "vfat");
}
