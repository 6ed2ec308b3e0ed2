#include "core/sandbox/private-devices.h"

#include "basic/files/file-kinds.h"
#include "basic/files/mount-ids.h"
#include "basic/files/mount-points.h"
#include "basic/files/temporary-files.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"
#include "shared/labels/selinux-labels.h"
#include "shared/machine/device-folder.h"
#include "shared/mounts/mounting.h"
#include "shared/mounts/submounts.h"

#include <initializer_list>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

static constexpr char DEV_LOG[] = "/run/corvane/journal/dev-log";

int create_temporary_mount_point(RuntimeScope scope, char **ret) {
    check(ret);
    const OwnedString pattern = scope == RUNTIME_SCOPE_USER
                                    ? format_text("/run/user/%u/corvane/namespace-XXXXXX", geteuid())
                                    : copy_text("/run/corvane/namespace-XXXXXX");
    if (!pattern)
        return log_oom_debug();
    const int r = mkdtemp_malloc(pattern.get(), ret);
    return r < 0 ? log_debug_errno(r, "Failed to create temporary directory '%s': %m", pattern.get()) : 0;
}

static int bind(const char *what, const char *where, unsigned long recursive = 0) {
    return mount_nofollow_verbose(LOG_DEBUG, what, where, nullptr, MS_BIND | recursive, nullptr);
}

// With everything in it. What is mounted only below gets covered.
static void unmount(const char *path) {
    const int r = repeat_unmount(path, MNT_DETACH | UMOUNT_NOFOLLOW);
    if (r < 0)
        log_debug_errno(r, "Failed to unmount '%s', ignoring: %m", path);
}

namespace {
// Where a file system is made ready before the unit's own place gets it.
class TemporaryMount {
public:
    TemporaryMount() = default;
    TemporaryMount(const TemporaryMount &) = delete;
    ~TemporaryMount() {
        const int error = errno;
        if (mounted_)
            (void) umount_verbose(LOG_DEBUG, mounted_, MNT_DETACH | UMOUNT_NOFOLLOW);
        if (dev_)
            (void) rmdir(dev_.get());
        if (folder_)
            (void) rmdir(folder_.get());
        errno = error;
    }

    int make(RuntimeScope scope) { return create_temporary_mount_point(scope, Out(folder_)); }
    int make_dev() {
        dev_ = TRY_NEW(path_join(folder_.get(), "dev"));
        return mkdir(dev_.get(), 0755) < 0 ? -errno : 0;
    }
    int mount(const char *type, unsigned long flags, const char *options) {
        const char *where = dev_ ? dev_.get() : folder_.get();
        TRY(mount_nofollow_verbose(LOG_DEBUG, type, where, type, flags, options));
        mounted_ = where;
        return 0;
    }
    int move_to(const char *path) {
        unmount(path);
        TRY(mount_nofollow_verbose(LOG_DEBUG, mounted_, path, nullptr, MS_MOVE, nullptr));
        mounted_ = nullptr;
        return 0;
    }
    const char *folder() const { return folder_.get(); }
    const char *dev() const { return dev_.get(); }

private:
    OwnedString folder_, dev_;
    const char *mounted_ = nullptr;
};
} // namespace

// ---- A private /dev ----

static int make_node(const char *like, const struct stat &status, const char *path) {
    TRY(mac_selinux_create_file_prepare_at(AT_FDCWD, like, status.st_mode));
    const int r = mknod(path, status.st_mode, status.st_rdev) < 0 ? -errno : 0;
    mac_selinux_create_file_clear();
    return r;
}

static int bind_node(const char *node, const char *path) {
    if (mknod(path, S_IFREG, 0) < 0 && errno != EEXIST)
        return log_debug_errno(errno, "mknod() fallback failed for '%s': %m", path);
    return bind(node, path);
}

static void link_by_number(const char *name, const struct stat &status, const char *temporary_mount) {
    const OwnedString link =
        format_text("%s/dev/%s/%u:%u", temporary_mount, S_ISCHR(status.st_mode) ? "char" : "block",
                    major(status.st_rdev), minor(status.st_rdev));
    const OwnedString target = strjoin("../", name);
    if (!link || !target) {
        log_oom_debug();
        return;
    }
    (void) mkdirat_parents(AT_FDCWD, link.get(), 0755);
    if (symlink(target.get(), link.get()) < 0)
        log_debug_errno(errno, "Failed to symlink '%s' to '%s', ignoring: %m", link.get(), target.get());
}

int clone_device_node(const char *d, const char *temporary_mount, bool *make_devnode) {
    check(d && temporary_mount && make_devnode);
    struct stat status;
    if (stat(d, &status) < 0) {
        if (errno != ENOENT)
            return log_debug_errno(errno, "Failed to stat() device node '%s' to clone, ignoring: %m", d);
        log_debug("Device node '%s' to clone does not exist, ignoring.", d);
        return -ENXIO;
    }
    if (!S_ISCHR(status.st_mode) && !S_ISBLK(status.st_mode))
        return log_debug_errno(synthetic_errno(EINVAL),
                               "Device node '%s' to clone is not a device node, ignoring.", d);
    const OwnedString path = TRY_NEW(path_join(temporary_mount, d));
    if (*make_devnode) {
        const int r = make_node(d, status, path.get());
        if (r < 0 && r != -EPERM)
            return log_debug_errno(r, "mknod failed for %s: %m", d);
        *make_devnode = r >= 0;
    }
    if (!*make_devnode)
        TRY(bind_node(d, path.get()));
    if (const char *name = path_startswith(d, "/dev/"))
        link_by_number(name, status, temporary_mount);
    return 0;
}

static int bind_folder(const char *dev, const char *name) {
    const OwnedString where = TRY_NEW(path_join(dev, name)), host = TRY_NEW(path_join("/dev", name));
    if (mkdir(where.get(), 0755) < 0)
        return log_debug_errno(errno, "Failed to create '%s': %m", where.get());
    return bind(host.get(), where.get());
}

static int add_terminal_maker(const TemporaryMount &place, bool *make_devnode) {
    const int r = is_symlink("/dev/ptmx");
    if (r < 0)
        return log_debug_errno(r, "Failed to detect whether /dev/ptmx is a symlink or not: %m");
    if (r == 0)
        return clone_device_node("/dev/ptmx", place.folder(), make_devnode);
    const OwnedString link = TRY_NEW(path_join(place.dev(), "ptmx"));
    if (symlink("pts/ptmx", link.get()) < 0)
        return log_debug_errno(errno, "Failed to create a symlink '%s' to pts/ptmx: %m", link.get());
    return 0;
}

static int fill_dev(const TemporaryMount &place) {
    bool make_devnode = true;
    TRY(bind_folder(place.dev(), "pts"));
    TRY(add_terminal_maker(place, &make_devnode));
    TRY(bind_folder(place.dev(), "shm"));
    (void) bind_folder(place.dev(), "mqueue");
    (void) bind_folder(place.dev(), "hugepages");

    const OwnedString log = TRY_NEW(path_join(place.dev(), "log"));
    if (symlink(DEV_LOG, log.get()) < 0)
        log_debug_errno(errno, "Failed to create a symlink '%s' to %s, ignoring: %m", log.get(), DEV_LOG);
    for (const char *node :
         {"/dev/null", "/dev/zero", "/dev/full", "/dev/random", "/dev/urandom", "/dev/tty"}) {
        const int r = clone_device_node(node, place.folder(), &make_devnode);
        if (r < 0 && r != -ENXIO)
            return r;
    }
    const int r = dev_setup(place.folder(), static_cast<uid_t>(-1), static_cast<gid_t>(-1));
    if (r < 0)
        log_debug_errno(r, "Failed to set up basic device tree at '%s', ignoring: %m", place.folder());
    return 0;
}

int mount_private_dev(const MountEntry *m, RuntimeScope scope) {
    check(m);
    constexpr unsigned long kept = MS_NOSUID | MS_NOEXEC;
    TemporaryMount place;
    TRY(place.make(scope));
    TRY(place.make_dev());
    TRY(place.mount("tmpfs", kept | MS_STRICTATIME, "mode=0755,size=4m,nr_inodes=64k"));
    const int r = label_fix_full(AT_FDCWD, place.dev(), "/dev", LabelFixFlags{});
    if (r < 0)
        return log_debug_errno(r, "Failed to fix label of '%s' as /dev: %m", place.dev());
    TRY(fill_dev(place));
    (void) mkdir_p_label(mount_entry_path(m), 0755);
    TRY(place.move_to(mount_entry_path(m)));
    return 1;
}

// ---- File systems of the kernel ----

int mount_private_apivfs(const char *fstype, const char *entry_path, const char *bind_source,
                         const char *opts, RuntimeScope scope) {
    check(fstype && entry_path && bind_source);
    constexpr unsigned long flags = MS_NOSUID | MS_NOEXEC | MS_NODEV;
    (void) mkdir_p_label(entry_path, 0755);
    TemporaryMount place;
    TRY(place.make(scope));
    int r = place.mount(fstype, flags, opts);
    if (r == -EINVAL && opts) // an older kernel
        r = place.mount(fstype, flags, nullptr);
    if (ERRNO_IS_PRIVILEGE(r)) {
        r = path_is_mount_point(entry_path, nullptr, 0);
        if (r < 0)
            return log_debug_errno(r, "Unable to determine whether '%s' is already mounted: %m", entry_path);
        if (r > 0)
            return 0;
        TRY(bind(bind_source, entry_path, MS_REC));
        return 1;
    }
    TRY(r);
    TRY(place.move_to(entry_path));
    (void) bind_mount_submounts(bind_source, entry_path);
    return 1;
}

int mount_private_sysfs(const MountEntry *m, RuntimeScope scope) {
    return mount_private_apivfs("sysfs", mount_entry_path(m), "/sys", nullptr, scope);
}

int mount_procfs(const MountEntry *m, ProtectProc protect, ProcSubset subset, RuntimeScope scope) {
    OwnedString options;
    if (protect != PROTECT_PROC_DEFAULT || subset != PROC_SUBSET_ALL) {
        const char *hidden = protect == PROTECT_PROC_DEFAULT ? "off" : protect_proc_to_string(protect);
        if (mount_option_supported("proc", "hidepid", hidden) != 0)
            options = TRY_NEW(strjoin("hidepid=", hidden));
        if (subset == PROC_SUBSET_PID && mount_option_supported("proc", "subset", "pid") != 0)
            TRY_NEW(strextend_with_separator(InOut(options), ",", "subset=pid"));
    }
    return mount_private_apivfs("proc", mount_entry_path(m), "/proc", options.get(), scope);
}

static int bind_from_host(const MountEntry *m, const char *host) {
    const char *path = mount_entry_path(m);
    (void) mkdir_p_label(path, 0755);
    const int r = path_is_mount_point(path, nullptr, 0);
    if (r < 0)
        return log_debug_errno(r, "Unable to determine whether %s is already mounted: %m", host);
    if (r > 0)
        return 0;
    TRY(bind(host, path, MS_REC));
    return 1;
}

int mount_bind_dev(const MountEntry *m) { return bind_from_host(m, "/dev"); }
int mount_bind_sysfs(const MountEntry *m) { return bind_from_host(m, "/sys"); }

// ---- Empty ones ----

static int mount_afresh(const MountEntry *m, const char *type) {
    const char *path = mount_entry_path(m);
    (void) mkdir_p_label(path, 0755);
    unmount(path);
    return mount_nofollow_verbose(LOG_DEBUG, type, path, type, m->flags, mount_entry_options(m));
}

int mount_tmpfs(const MountEntry *m) {
    check(m);
    TRY(mount_afresh(m, "tmpfs"));
    const char *path = mount_entry_path(m), *known_as = mount_entry_unprefixed_path(m);
    const int r = label_fix_full(AT_FDCWD, path, known_as, LabelFixFlags{});
    return r < 0 ? log_debug_errno(r, "Failed to fix label of '%s' as '%s': %m", path, known_as) : 1;
}

int mount_run(const MountEntry *m) {
    check(m);
    const int r = path_is_mount_point(mount_entry_path(m), nullptr, 0);
    if (r < 0 && r != -ENOENT)
        return log_debug_errno(r, "Unable to determine whether /run is already mounted: %m");
    return r > 0 ? 0 : mount_tmpfs(m);
}

int mount_mqueuefs(const MountEntry *m) {
    check(m);
    TRY(mount_afresh(m, "mqueue"));
    return 1;
}
