#include "shared/mounts/mount-attributes.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/mount-ids.h"
#include "basic/files/mount-points.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/mounts/mount-table.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <unistd.h>

// ---- The kernel's call for attributes ----

static constexpr struct {
    unsigned long flag;
    uint64_t attribute;
} attributes[] = {{MS_RDONLY, MOUNT_ATTR_RDONLY},
                  {MS_NOSUID, MOUNT_ATTR_NOSUID},
                  {MS_NODEV, MOUNT_ATTR_NODEV},
                  {MS_NOEXEC, MOUNT_ATTR_NOEXEC},
                  {MS_NOSYMFOLLOW, MOUNT_ATTR_NOSYMFOLLOW}};

static uint64_t ms_flags_to_mount_attr(unsigned long flags) {
    uint64_t all = 0;
    for (const auto &known : attributes)
        if (flags & known.flag)
            all |= known.attribute;
    return all;
}

static bool mount_setattr_unsupported;

// 1: done, 0: it has to be done the old way.
static int set_attributes(const char *path, unsigned long new_flags, unsigned long mask, unsigned call_flags,
                          const char *message) {
    constexpr unsigned long settable = MS_RDONLY | MS_NOSUID | MS_NODEV | MS_NOEXEC | MS_NOSYMFOLLOW;
    if (mask & ~settable || mount_setattr_unsupported)
        return 0;
    mount_attr change = {};
    change.attr_set = ms_flags_to_mount_attr(new_flags & mask);
    change.attr_clr = ms_flags_to_mount_attr(~new_flags & mask);
    if (mount_setattr(AT_FDCWD, path, AT_SYMLINK_NOFOLLOW | call_flags, &change, sizeof(change)) >= 0)
        return 1;
    log_debug_errno(errno, "%s: %m", message);
    if (ERRNO_IS_NOT_SUPPORTED(errno))
        mount_setattr_unsupported = true;
    return 0;
}

// ---- One mount after the other ----

static unsigned long current_flags(libmnt_fs *fs, const char *path) {
    const char *options = mnt_fs_get_vfs_options(fs);
    unsigned long flags = 0;
    const int r = options ? mnt_optstr_get_flags(options, &flags, mnt_get_builtin_optmap(MNT_LINUX_MAP)) : 0;
    if (r >= 0)
        return flags;
    log_debug_errno(r, "Could not get flags for '%s', ignoring: %m", path);
    return 0;
}

static int remount(const char *path, unsigned long old_flags, unsigned long new_flags, unsigned long mask) {
    const unsigned long flags =
        ((new_flags & mask) | (old_flags & ~mask)) & ~static_cast<unsigned long>(MS_RELATIME);
    return mount_nofollow(nullptr, path, nullptr, flags | MS_BIND | MS_REMOUNT, nullptr);
}

static bool is_right_already(unsigned long old_flags, unsigned long new_flags, unsigned long mask) {
    return ((old_flags ^ new_flags) & mask & ~static_cast<unsigned long>(MS_RELATIME)) == 0;
}

static int remount_if_there(const char *path, unsigned long old_flags, unsigned long new_flags,
                            unsigned long mask) {
    if (is_right_already(old_flags, new_flags, mask) ||
        set_attributes(path, new_flags, mask, 0,
                       "mount_setattr() didn't work, falling back to classic remounting") > 0)
        return 0;
    const int r = remount(path, old_flags, new_flags, mask);
    if (r >= 0)
        return 0;
    const int still_there = path_is_mount_point(path, nullptr, 0);
    if (still_there == 0 || still_there == -ENOENT) {
        log_debug_errno(
            r, "Mount point '%s' to remount is not a mount point anymore, ignoring remount failure: %m",
            path);
        return 0;
    }
    if (still_there < 0)
        log_debug_errno(still_there, "Failed to determine whether '%s' is a mount point or not, ignoring: %m",
                        path);
    return r;
}

int remount_listed(libmnt_fs *fs, unsigned long new_flags, unsigned long flags_mask) {
    check(fs);
    const char *path = mnt_fs_get_target(fs), *type = mnt_fs_get_fstype(fs);
    if (!path || streq(type, "autofs")) // touching it would mount what is behind it
        return 0;
    return remount_if_there(path, current_flags(fs, path), new_flags, flags_mask);
}

int bind_remount_one_with_mountinfo(const char *path, unsigned long new_flags, unsigned long flags_mask,
                                    FILE *proc_self_mountinfo) {
    check(path && proc_self_mountinfo);
    if (set_attributes(path, new_flags, flags_mask, 0,
                       "mount_setattr() didn't work, falling back to classic remounting") > 0)
        return 0;
    rewind(proc_self_mountinfo);
    OwnedMountTable table;
    OwnedMountIterator iterator;
    TRY(libmount_parse("/proc/self/mountinfo", proc_self_mountinfo, Out(table), Out(iterator)));
    libmnt_fs *fs = mnt_table_find_target(table.get(), path, MNT_ITER_FORWARD);
    if (!fs)
        return faccessat(AT_FDCWD, path, F_OK, AT_SYMLINK_NOFOLLOW) < 0 ? -errno : -EINVAL;
    const unsigned long old_flags = current_flags(fs, path);
    const int r = remount(path, old_flags, new_flags, flags_mask);
    if (r >= 0 || !is_right_already(old_flags, new_flags, flags_mask))
        return r < 0 ? r : 0;
    log_debug_errno(r, "Failed to remount '%s' but flags already match what we want, ignoring: %m", path);
    return 0;
}

// ---- A mount and what is below it ----

namespace {
struct Subtree {
    const char *prefix;
    unsigned long new_flags, mask;
    char **deny_list;
    OwnedSet done;      // paths
    OwnedHashmap to_do; // path → its flags, one higher so that none is NULL
    bool has_autofs = false;

    int collect(FILE *mountinfo);
    int remount_all();
    int remount_one(const char *path, unsigned long flags);
    bool is_denied(const char *path) const;
};

bool Subtree::is_denied(const char *path) const {
    if (path_equal(path, prefix))
        return false;
    for (const char *denied : each_string(const_cast<strv_view>(deny_list)))
        if (!path_equal(denied, prefix) && path_startswith(denied, prefix) && path_startswith(path, denied))
            return true;
    return false;
}

int Subtree::collect(FILE *mountinfo) {
    rewind(mountinfo);
    has_autofs = false;
    to_do.reset(hashmap_new(&path_hash_ops_free));
    if (!to_do)
        return -ENOMEM;
    return for_each_mount(mountinfo, LOG_DEBUG, [&](libmnt_fs *fs) {
        const char *path = mnt_fs_get_target(fs), *type = mnt_fs_get_fstype(fs);
        if (!path || !type || !path_startswith(path, prefix))
            return 0;
        if (streq(type, "autofs")) { // touching it would mount what is behind it
            has_autofs |= path_equal(path, prefix);
            return 0;
        }
        if (set_contains(done.get(), path) || is_denied(path))
            return 0;
        void *flags = number_pointer(current_flags(fs, path) + 1);
        if (hashmap_update(to_do.get(), path, flags) >= 0) // mounts on top of each other: the last one counts
            return 0;
        OwnedString copy = TRY_NEW(copy_text(path));
        TRY(hashmap_put(to_do.get(), copy.get(), flags));
        (void) copy.release();
        return 0;
    });
}

int Subtree::remount_one(const char *path, unsigned long flags) {
    const int r = remount_if_there(path, flags, new_flags, mask);
    if (r >= 0 || path_equal(path, prefix))
        return r;
    log_debug_errno(r, "Couldn't remount submount '%s' for unexpected reason, ignoring: %m", path);
    return 0;
}

int Subtree::remount_all() {
    for (const auto &[path, flags] : entries<const char, void>(to_do)) {
        TRY(_set_put_strndup_full(InOut(done), &path_hash_ops_free, path, SIZE_MAX));
        TRY(remount_one(path, pointer_number<unsigned long>(flags) - 1));
    }
    return 0;
}
} // namespace

static bool any_is_below(strv_view paths, const char *prefix) {
    for (const char *path : each_string(paths))
        if (!path_equal(path, prefix) && path_startswith(path, prefix))
            return true;
    return false;
}

int bind_remount_recursive_with_mountinfo(const char *prefix, unsigned long new_flags,
                                          unsigned long flags_mask, char **deny_list,
                                          FILE *proc_self_mountinfo) {
    check(prefix);
    if (!any_is_below(deny_list, prefix) &&
        set_attributes(prefix, new_flags, flags_mask, AT_RECURSIVE,
                       "mount_setattr() failed, falling back to classic remounting") > 0)
        return 0;
    OwnedStream opened;
    if (!proc_self_mountinfo) {
        opened.reset(fopen("/proc/self/mountinfo", "re"));
        if (!opened)
            return -errno;
        proc_self_mountinfo = opened.get();
    }
    Subtree subtree{.prefix = prefix, .new_flags = new_flags, .mask = flags_mask, .deny_list = deny_list};
    // New mounts may come while the old ones change. That has to end some time.
    for (unsigned pass = 0; pass < 32; pass++) {
        TRY(subtree.collect(proc_self_mountinfo));
        if (!subtree.has_autofs && !set_contains(subtree.done.get(), prefix) &&
            !hashmap_contains(subtree.to_do.get(), prefix)) {
            TRY(mount_nofollow(prefix, prefix, nullptr, MS_BIND | MS_REC, nullptr));
            continue;
        }
        if (hashmap_isempty(subtree.to_do.get()))
            return 0;
        TRY(subtree.remount_all());
    }
    return -EBUSY;
}

// ---- Mounts that are a descriptor ----

int add_mount_attributes(int fd, unsigned long flags, int userns_fd) {
    mount_attr change = {};
    change.attr_set = ms_flags_to_mount_attr(flags) | (userns_fd >= 0 ? MOUNT_ATTR_IDMAP : 0);
    if (flags & MS_NODIRATIME)
        change.attr_set |= MOUNT_ATTR_NODIRATIME;
    if (flags & (MS_NOATIME | MS_STRICTATIME)) { // one field with several values
        change.attr_clr = MOUNT_ATTR__ATIME;
        change.attr_set |= flags & MS_STRICTATIME ? MOUNT_ATTR_STRICTATIME : MOUNT_ATTR_NOATIME;
    }
    change.userns_fd = userns_fd >= 0 ? static_cast<uint64_t>(userns_fd) : 0;
    return change.attr_set != 0 &&
                   mount_setattr(fd, "", AT_EMPTY_PATH | AT_RECURSIVE, &change, sizeof(change)) < 0
               ? -errno
               : 0;
}
