#include "basic/files/mount-ids.h"

#include "basic/files/file-identity.h"
#include "basic/files/file-opening.h"
#include "basic/files/file-reading.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <limits.h>
#include <stdio.h>
#include <sys/stat.h>

static bool statx_refused(int error) {
    return ERRNO_IS_NOT_SUPPORTED(error) || ERRNO_IS_PRIVILEGE(error) || error == EINVAL;
}

bool is_name_to_handle_at_fatal_error(int error) {
    check(error < 0);
    switch (error) {
    case -EOPNOTSUPP:
    case -ENOSYS:
    case -EACCES:
    case -EPERM:
    case -EOVERFLOW:
    case -EINVAL:
        return false;
    default:
        return true;
    }
}

int name_to_handle_at_loop(int dir_fd, const char *path, struct file_handle **ret_handle, int *ret_mount_id,
                           int flags) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    check(!(flags & ~(AT_SYMLINK_FOLLOW | AT_EMPTY_PATH)));

    for (unsigned size = 128;;) {
        OwnedBlock<struct file_handle> handle(
            static_cast<struct file_handle *>(calloc(1, sizeof(struct file_handle) + size)));
        if (!handle)
            return -ENOMEM;
        handle->handle_bytes = size;
        int mount_id = -1;
        const bool got_handle =
            name_to_handle_at(dir_fd, path ? path : "", handle.get(), &mount_id, flags) >= 0;
        if (!got_handle && errno != EOVERFLOW)
            return -errno;
        // The kernel tells the mount also when the handle doesn't fit.
        if (got_handle || (!ret_handle && ret_mount_id && mount_id >= 0)) {
            if (ret_handle)
                *ret_handle = handle.release();
            if (ret_mount_id)
                *ret_mount_id = mount_id;
            return 0;
        }
        if (handle->handle_bytes <= size || handle->handle_bytes > UINT_MAX - sizeof(struct file_handle))
            return -EOVERFLOW;
        size = handle->handle_bytes;
    }
}

static int fdinfo_mount_id(int dir_fd, const char *path, int flags, int *ret) {
    OwnedFd opened;
    int fd = dir_fd;
    if (!is_empty(path) || !(flags & AT_EMPTY_PATH)) {
        opened.reset(openat(dir_fd, path, O_PATH | O_CLOEXEC | (flags & AT_SYMLINK_FOLLOW ? 0 : O_NOFOLLOW)));
        if (!opened)
            return -errno;
        fd = opened.get();
    }

    char name[sizeof("/proc/self/fdinfo/") + 12];
    snprintf(name, sizeof(name), "/proc/self/fdinfo/%i", fd);
    OwnedString info;
    const int r = read_full_virtual_file(name, Out(info), nullptr);
    if (r == -ENOENT)
        return proc_mounted() > 0 ? -EOPNOTSUPP : -ENOSYS;
    TRY(r);

    const char *field = find_line_startswith(info.get(), "mnt_id:");
    if (!field)
        return -EOPNOTSUPP;
    field = skip_whitespace(field);
    return safe_atoi(TRY_NEW(OwnedString(strdupcspn(field, WHITESPACE))).get(), ret);
}

namespace {

// A directory or what a name in it stands for, and what holds it: the two sides that each method compares.
struct Object {
    int dir_fd;
    const char *name; // "" for the directory itself
    int flags;

    bool is_directory_itself() const { return flags & AT_EMPTY_PATH; }
    const char *parent_name() const { return is_directory_itself() ? ".." : ""; }
    int parent_flags() const { return is_directory_itself() ? 0 : AT_EMPTY_PATH; }
    int stat_flags() const {
        return (flags & AT_EMPTY_PATH) | (flags & AT_SYMLINK_FOLLOW ? 0 : AT_SYMLINK_NOFOLLOW);
    }
};

constexpr int NO_ANSWER = 2; // this method can't tell, ask the next one

bool same_handle(const struct file_handle &a, const struct file_handle &b) {
    return a.handle_bytes == b.handle_bytes && a.handle_type == b.handle_type &&
           memcmp(a.f_handle, b.f_handle, a.handle_bytes) == 0;
}

int ask_statx(const Object &object) {
    struct statx status;
    if (statx(object.dir_fd, object.name, object.stat_flags() | AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC,
              STATX_TYPE, &status) < 0)
        return statx_refused(errno) ? NO_ANSWER : -errno;
    if (status.stx_attributes_mask & STATX_ATTR_MOUNT_ROOT)
        return (status.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
    if ((status.stx_mask & STATX_TYPE) && S_ISLNK(status.stx_mode))
        return 0;
    return NO_ANSWER;
}

int ask_handles(const Object &object) {
    OwnedBlock<struct file_handle> handle, parent_handle;
    int mount_id = -1, parent_mount_id = -1;

    const int r = name_to_handle_at_loop(object.dir_fd, object.name, Out(handle), &mount_id, object.flags);
    if (r < 0 && is_name_to_handle_at_fatal_error(r))
        return r;
    if (r < 0 && r != -EOPNOTSUPP)
        return NO_ANSWER;

    const int p = name_to_handle_at_loop(object.dir_fd, object.parent_name(), Out(parent_handle),
                                         &parent_mount_id, object.parent_flags());
    if (p < 0 && is_name_to_handle_at_fatal_error(p))
        return p;
    // Only one of them lies on a file system with handles: these are two mounts.
    if (p == -EOPNOTSUPP)
        return r >= 0 ? 1 : NO_ANSWER;
    if (p < 0)
        return NO_ANSWER;
    if (r < 0)
        return 1;
    return same_handle(*handle, *parent_handle) || mount_id != parent_mount_id;
}

int ask_fdinfo(const Object &object, bool *ret_compare_devices) {
    int mount_id, parent_mount_id;
    const int r = fdinfo_mount_id(object.dir_fd, object.name, object.flags, &mount_id);
    if (r == -EOPNOTSUPP || r == -EACCES || r == -EPERM || r == -ENOSYS) {
        *ret_compare_devices = true;
        return NO_ANSWER;
    }
    TRY(r);
    TRY(fdinfo_mount_id(object.dir_fd, object.parent_name(), object.parent_flags(), &parent_mount_id));
    if (mount_id != parent_mount_id)
        return 1;
    *ret_compare_devices = false;
    return NO_ANSWER;
}

int ask_stat(const Object &object, bool compare_devices) {
    struct stat status, parent;
    if (fstatat(object.dir_fd, object.name, &status, object.stat_flags()) < 0)
        return -errno;
    if (S_ISLNK(status.st_mode))
        return 0;
    if (fstatat(object.dir_fd, object.parent_name(), &parent, object.parent_flags()) < 0)
        return -errno;
    return stat_inode_same(&status, &parent) || (compare_devices && status.st_dev != parent.st_dev);
}

} // namespace

int fd_is_mount_point(int dir_fd, const char *filename, int flags) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    check(!(flags & ~AT_SYMLINK_FOLLOW));
    if (filename && !filename_possibly_with_slash_suffix(filename))
        return -EINVAL;

    const Object object{dir_fd, filename ? filename : "", filename ? flags : flags | AT_EMPTY_PATH};
    int r = ask_statx(object);
    if (r == NO_ANSWER)
        r = ask_handles(object);
    bool compare_devices = false;
    if (r == NO_ANSWER)
        r = ask_fdinfo(object, &compare_devices);
    if (r == NO_ANSWER)
        r = ask_stat(object, compare_devices);
    return r;
}

int path_is_mount_point(const char *path, const char *root, int flags) {
    check(path);
    check(!(flags & ~AT_SYMLINK_FOLLOW));
    OwnedString resolved;
    if ((flags & AT_SYMLINK_FOLLOW) && !path_equal(path, "/")) {
        TRY(chase(path, root, CHASE_TRAIL_SLASH, Out(resolved), nullptr));
        path = resolved.get();
    }
    if (path_equal(path, "/"))
        return 1;
    const OwnedFd parent(TRY(open_parent_at(AT_FDCWD, path, O_PATH | O_CLOEXEC, 0)));
    return fd_is_mount_point(parent.get(), last_path_component(path), flags);
}

int path_get_mnt_id_at_fallback(int dir_fd, const char *path, int *ret) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    check(ret);
    const int flags = is_empty(path) ? AT_EMPTY_PATH : 0;
    const int r = name_to_handle_at_loop(dir_fd, path, nullptr, ret, flags);
    return r == 0 || is_name_to_handle_at_fatal_error(r) ? r : fdinfo_mount_id(dir_fd, path, flags, ret);
}

int path_get_mnt_id_at(int dir_fd, const char *path, int *ret) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    check(ret);
    struct statx status;
    const int flags = is_empty(path) ? AT_EMPTY_PATH : AT_SYMLINK_NOFOLLOW;
    if (statx(dir_fd, path ? path : "", flags | AT_STATX_DONT_SYNC | AT_NO_AUTOMOUNT, STATX_MNT_ID, &status) <
        0) {
        if (!statx_refused(errno))
            return -errno;
    } else if (status.stx_mask & STATX_MNT_ID) {
        *ret = static_cast<int>(status.stx_mnt_id);
        return 0;
    }
    return path_get_mnt_id_at_fallback(dir_fd, path, ret);
}

bool filename_possibly_with_slash_suffix(const char *name) {
    check(name);
    const char *slash = strchr(name, '/');
    if (!slash)
        return filename_is_valid(name);
    if (slash[strspn(slash, "/")] != '\0' || slash - name > NAME_MAX)
        return false;
    char bare[NAME_MAX + 1];
    *static_cast<char *>(mempcpy(bare, name, static_cast<size_t>(slash - name))) = '\0';
    return filename_is_valid(bare);
}

// Fills in the mount where statx() didn't tell it. 0 when nothing on this system can.
static int add_mount_id(int dir_fd, const char *path, struct statx *status) {
    if (status->stx_mask & STATX_MNT_ID)
        return 1;
    int mount_id;
    const int r = path_get_mnt_id_at_fallback(dir_fd, path, &mount_id);
    if (r < 0)
        return ERRNO_IS_NOT_SUPPORTED(r) ? 0 : r;
    status->stx_mnt_id = static_cast<uint64_t>(mount_id);
    status->stx_mask |= STATX_MNT_ID;
    return 1;
}

int path_is_root_at(int dir_fd, const char *path) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    OwnedFd opened;
    if (!is_empty(path)) {
        opened.reset(openat(dir_fd, path, O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!opened)
            return errno == ENOTDIR ? 0 : -errno;
        dir_fd = opened.get();
    }

    constexpr unsigned mask = STATX_TYPE | STATX_INO | STATX_MNT_ID;
    struct statx here, above;
    const int r = statx_fallback(dir_fd, ".", 0, mask, &here);
    if (r == -ENOTDIR)
        return 0;
    TRY(r);
    TRY(statx_fallback(dir_fd, "..", 0, mask, &above));
    if (!statx_inode_same(&here, &above))
        return 0;

    if (TRY(add_mount_id(dir_fd, "", &here)) == 0 || TRY(add_mount_id(dir_fd, "..", &above)) == 0)
        return 1;
    return statx_mount_same(&here, &above);
}
