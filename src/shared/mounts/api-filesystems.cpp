/*
 * Mounts the kernel's file systems from one ordered table and prepares the folders around them.
 * mount_setup_early does the first few entries; mount_setup later walks the whole table, where
 * places that are already mounted are skipped, then relabels what is older than the security
 * policy. mount_cgroup_controllers comes after that, because it puts its folders and links into
 * the tmpfs that the table mounts on /sys/fs/cgroup for the legacy layout. The path tests at the
 * top read the same table, so a new entry changes their answers too.
 */
#include "shared/mounts/api-filesystems.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/collections/hash-containers.h"
#include "basic/files/config-lists.h"
#include "basic/files/directory-making.h"
#include "basic/files/line-reading.h"
#include "basic/files/making-and-removing.h"
#include "basic/files/mount-ids.h"
#include "basic/files/mount-points.h"
#include "basic/files/tree-walk.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/system/firmware-variables.h"
#include "basic/system/virtualization.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"
#include "shared/labels/security-modules.h"
#include "shared/machine/device-folder.h"
#include "shared/mounts/mounting.h"

#include <initializer_list>
#include <string.h>
#include <sys/mount.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>
#include <unistd.h>

enum ApiMountMode : unsigned {
    API_MOUNT_FATAL = 1u << 0,          // nothing works without it
    API_MOUNT_IN_CONTAINER = 1u << 1,   // where the container's manager hasn't done it
    API_MOUNT_CHECK_WRITABLE = 1u << 2, // useless otherwise
    API_MOUNT_FOLLOW_SYMLINK = 1u << 3,
};
CV_FLAGS(ApiMountMode);

namespace {
struct ApiMountEntry {
    const char *what, *where, *type, *options;
    unsigned long flags;
    // Null means that the entry applies to every machine.
    bool (*condition)();
    ApiMountMode mode;
};
} // namespace

// A false answer skips the table entry with this option, and the plainer cgroup2 entry after it
// gets its turn. An error counts as false, since the mount could fail over an option the kernel
// doesn't know.
static bool check_recursiveprot_supported() {
    if (!cg_is_unified_wanted())
        return false;
    const int r = mount_option_supported("cgroup2", "memory_recursiveprot", nullptr);
    if (r < 0)
        log_debug_errno(r,
                        "Failed to determiner whether the 'memory_recursiveprot' mount option is supported, "
                        "assuming not: %m");
    else if (r == 0)
        log_debug("This kernel version does not support 'memory_recursiveprot', not using mount option.");
    return r > 0;
}

static constexpr unsigned long LOCKED = MS_NOSUID | MS_NODEV | MS_NOEXEC;
// GROUPS isn't fatal: a failed attempt must leave the next entry for the same place its chance.
static constexpr ApiMountMode ALWAYS = API_MOUNT_FATAL | API_MOUNT_IN_CONTAINER,
                              GROUPS = API_MOUNT_IN_CONTAINER | API_MOUNT_CHECK_WRITABLE;
// Counts from the top of the table: proc, sysfs, devtmpfs, securityfs and smackfs. An entry put
// among them needs a new number here. Parents also have to stay before their children, as /sys
// before /sys/fs/cgroup, or the later parent mount would hide the child.
static constexpr size_t EARLY_MOUNTS = 5; // those that loading a security policy needs

// Entries for one place stand for each other: the first that works is the one.
static constexpr ApiMountEntry mount_table[] = {
    {"proc", "/proc", "proc", nullptr, LOCKED, nullptr, ALWAYS | API_MOUNT_FOLLOW_SYMLINK},
    {"sysfs", "/sys", "sysfs", nullptr, LOCKED, nullptr, ALWAYS},
    {"devtmpfs", "/dev", "devtmpfs", "mode=0755,size=4m", MS_NOSUID | MS_STRICTATIME, nullptr, ALWAYS},
    {"securityfs", "/sys/kernel/security", "securityfs", nullptr, LOCKED, nullptr, {}},
    {"smackfs", "/sys/fs/smackfs", "smackfs", "smackfsdef=*", LOCKED, mac_smack_use, API_MOUNT_FATAL},
    {"tmpfs", "/dev/shm", "tmpfs", "mode=01777,smackfsroot=*", MS_NOSUID | MS_NODEV | MS_STRICTATIME,
     mac_smack_use, API_MOUNT_FATAL},
    {"tmpfs", "/dev/shm", "tmpfs", "mode=01777", MS_NOSUID | MS_NODEV | MS_STRICTATIME, nullptr, ALWAYS},
    {"devpts", "/dev/pts", "devpts", "mode=0620,gid=5", MS_NOSUID | MS_NOEXEC, nullptr,
     API_MOUNT_IN_CONTAINER},
    {"tmpfs", "/run", "tmpfs", "mode=0755,smackfsroot=*,size=20%,nr_inodes=800k",
     MS_NOSUID | MS_NODEV | MS_STRICTATIME, mac_smack_use, API_MOUNT_FATAL},
    {"tmpfs", "/run", "tmpfs", "mode=0755,size=20%,nr_inodes=800k", MS_NOSUID | MS_NODEV | MS_STRICTATIME,
     nullptr, ALWAYS},
    {"cgroup2", "/sys/fs/cgroup", "cgroup2", "nsdelegate,memory_recursiveprot", LOCKED,
     check_recursiveprot_supported, GROUPS},
    {"cgroup2", "/sys/fs/cgroup", "cgroup2", "nsdelegate", LOCKED, cg_is_unified_wanted, GROUPS},
    {"cgroup2", "/sys/fs/cgroup", "cgroup2", nullptr, LOCKED, cg_is_unified_wanted, GROUPS},
    {"tmpfs", "/sys/fs/cgroup", "tmpfs", "mode=0755,size=4m,nr_inodes=1k", LOCKED | MS_STRICTATIME,
     cg_is_legacy_wanted, ALWAYS},
    {"cgroup2", "/sys/fs/cgroup/unified", "cgroup2", "nsdelegate", LOCKED, cg_is_hybrid_wanted, GROUPS},
    {"cgroup2", "/sys/fs/cgroup/unified", "cgroup2", nullptr, LOCKED, cg_is_hybrid_wanted, GROUPS},
    {"cgroup", "/sys/fs/cgroup/corvane", "cgroup", "none,name=corvane,xattr", LOCKED, cg_is_legacy_wanted,
     API_MOUNT_IN_CONTAINER},
    {"cgroup", "/sys/fs/cgroup/corvane", "cgroup", "none,name=corvane", LOCKED, cg_is_legacy_wanted, ALWAYS},
    {"pstore", "/sys/fs/pstore", "pstore", nullptr, LOCKED, nullptr, {}},
    {"efivarfs", "/sys/firmware/efi/efivars", "efivarfs", nullptr, LOCKED, is_efi_boot, {}},
    {"bpf", "/sys/fs/bpf", "bpf", "mode=0700", LOCKED, nullptr, {}},
};

bool mount_point_is_api(const char *path) {
    for (const ApiMountEntry &e : mount_table)
        if (path_equal(path, e.where))
            return true;
    // Covers the controllers' mounts, which have no table entry. "/sys/fs/cgroup/memory" leaves
    // "memory" and counts; a path elsewhere leaves nothing.
    return !is_empty(path_startswith(path, "/sys/fs/cgroup"));
}

bool mount_point_ignore(const char *path) {
    // These match as whole paths, so a mount somewhere else below /proc/sys isn't ignored, while
    // everything below /run/host is.
    for (const char *other :
         {"/sys/fs/selinux", "/dev/console", "/proc/kmsg", "/proc/sys", "/proc/sys/kernel/random/boot_id"})
        if (path_equal(path, other))
            return true;
    return path_startswith(path, "/run/host"); // of the container's manager
}

// ---- Mounting ----

static int fix_label(const char *path, LabelFixFlags flags = {}) {
    return label_fix_full(AT_FDCWD, path, path, flags);
}

// Takes a mount away again so that the place is free for the next entry in the table.
static int undo_unwritable(const ApiMountEntry &e, int level) {
    // Saved first, because umount2() and rmdir() may overwrite the reason that access() gave.
    const int error = errno;
    (void) umount2(e.where, UMOUNT_NOFOLLOW);
    (void) rmdir(e.where);
    return log_full_errno(level, error, "Mount point %s not writable after mounting, undoing: %m", e.where);
}

// 1: mounted, 0: skipped. Negative only where the boot can't go on.
static int mount_one(const ApiMountEntry &e, bool relabel) {
    const bool fatal = e.mode & API_MOUNT_FATAL;
    const int level = fatal ? LOG_ERR : LOG_DEBUG;
    // Turns the failure of an optional entry into 0, "skipped", so callers see an error only from
    // entries marked as fatal.
    const auto failure = [&](int r) { return fatal ? r : 0; };
    if (e.condition && !e.condition())
        return 0;
    // Labels the folder below, which can't be reached by this path once something is mounted on
    // it.
    if (relabel)
        (void) fix_label(e.where, LABEL_IGNORE_ENOENT | LABEL_IGNORE_EROFS);
    // A missing folder is no error here, as it is made further down.
    int r = path_is_mount_point(e.where, nullptr, AT_SYMLINK_FOLLOW);
    if (r < 0 && r != -ENOENT)
        return failure(
            log_full_errno(level, r, "Failed to determine whether %s is a mount point: %m", e.where));
    // This makes alternatives work: once the first cgroup2 entry is mounted, the others find a
    // mount point and do nothing. It also lets mount_setup pass over what mount_setup_early has
    // done.
    if (r > 0 || (!(e.mode & API_MOUNT_IN_CONTAINER) && detect_container() > 0))
        return 0;
    (void) (relabel ? mkdir_p_label(e.where, 0755) : mkdir_p(e.where, 0755));
    log_debug("Mounting %s to %s of type %s with options %s.", e.what, e.where, e.type, or_none(e.options));
    r = mount_verbose_full(level, e.what, e.where, e.type, e.flags, e.options,
                           e.mode & API_MOUNT_FOLLOW_SYMLINK);
    // Many containers may mount nothing, and their folders do as well. So do the control groups that they have.
    if ((ERRNO_IS_PRIVILEGE(r) || r == -ENOENT) && detect_container() > 0 &&
        (streq(e.type, "cgroup") || (streq(e.type, "tmpfs") && access(e.where, W_OK) >= 0)))
        return 0;
    if (r < 0)
        return failure(r);
    // The path now leads to the root of the new file system, which needs a label of its own.
    if (relabel)
        (void) fix_label(e.where);
    // A mount can succeed and still be of no use, for instance when it is read-only. For the
    // GROUPS entries, undoing it gives 0, and the loop goes on to the next alternative.
    if (e.mode & API_MOUNT_CHECK_WRITABLE && access(e.where, W_OK) < 0)
        return failure(undo_unwritable(e, level));
    return 1;
}

// Goes through all n entries even after a failure, so that as much as possible is mounted. The
// first error is kept: results of 1, 0, -EPERM and 1 give -EPERM. Without an error, 1 says that
// something was mounted.
static int mount_points_setup(size_t n, bool relabel) {
    int result = 0;
    for (size_t i = 0; i < n; i++) {
        const int r = mount_one(mount_table[i], relabel);
        if (r != 0 && result >= 0)
            result = r;
    }
    return result;
}

// Nothing is labelled yet, since there is no policy to take labels from; mount_setup makes up for
// that.
int mount_setup_early() { return mount_points_setup(EARLY_MOUNTS, false); }

// ---- Labels of what was there before the policy ----

static int relabel_entry(RecurseDirEvent event, const char *path, int, int, const struct dirent64 *,
                         const struct statx *, void *) {
    // Directories got their label on entering, so leaving them needs nothing. Other mounts are
    // left to walks of their own.
    if (event == RECURSE_DIR_LEAVE || event == RECURSE_DIR_SKIP_MOUNT)
        return RECURSE_DIR_CONTINUE;
    // Other systems' trees are waiting there.
    if (event == RECURSE_DIR_ENTER &&
        (path_startswith(path, "/run/initramfs") || path_startswith(path, "/run/nextroot")))
        return RECURSE_DIR_SKIP_ENTRY;
    (void) fix_label(path);
    return RECURSE_DIR_CONTINUE;
}

// Stays within one mount, so each file system to be labelled needs its own call. Errors go to the
// debug log, and the callers here carry on regardless.
static int relabel_tree(const char *path) {
    const int r = recurse_dir_at(AT_FDCWD, path, 0, UINT_MAX,
                                 RECURSE_DIR_ENSURE_TYPE | RECURSE_DIR_SAME_MOUNT, relabel_entry, nullptr);
    return r < 0 ? log_debug_errno(r, "Failed to recursively relabel '%s': %m", path) : 0;
}

// Only for layouts with a tmpfs on /sys/fs/cgroup. If that is read-only, labels can't be written,
// so it is made writable for the walk and read-only again afterwards.
static void relabel_cgroup_filesystems() {
    const int unified = cg_all_unified();
    // Nothing is done in the unified layout, nor when the layout can't be determined.
    if (unified != 0) {
        if (unified < 0)
            log_error_errno(unified, "Failed to determine whether we are in all unified mode: %m");
        return;
    }
    struct statfs status;
    if (statfs("/sys/fs/cgroup", &status) < 0) {
        log_error_errno(errno, "Failed to determine mount flags for /sys/fs/cgroup: %m");
        return;
    }
    // Kept for the end, so that a tmpfs which was writable before isn't locked by this function.
    const bool read_only = status.f_flags & ST_RDONLY;
    // A remount keeps the handling of access times, and nothing else.
    const unsigned long flags =
        MS_REMOUNT | (static_cast<unsigned long>(status.f_flags) & (MS_NOSUID | MS_NODEV | MS_NOEXEC));
    if (read_only)
        (void) mount_nofollow(nullptr, "/sys/fs/cgroup", nullptr, flags, nullptr);
    (void) fix_label("/sys/fs/cgroup");
    (void) relabel_tree("/sys/fs/cgroup");
    if (read_only)
        (void) mount_nofollow(nullptr, "/sys/fs/cgroup", nullptr, flags | MS_RDONLY, nullptr);
}

// Files that somebody listed before the policy was there. The number of entries.
static int relabel_listed(const char *path) {
    const OwnedStream f(fopen(path, "re"));
    // A list that can't be opened counts as empty, and the remaining lists are still read.
    if (!f) {
        log_warning_errno(errno, "Failed to open %s, ignoring: %m", path);
        return 0;
    }
    int count = 0;
    for (;;) {
        OwnedString line;
        // The limit of 1 MiB keeps a file without line breaks from filling the memory. Zero marks
        // the end of the file.
        const int r = read_line_full(f.get(), 1024 * 1024, ReadLineFlags(), Out(line));
        if (r < 0)
            log_warning_errno(r, "Failed to read %s, ignoring: %m", path);
        if (r <= 0)
            break;
        // Tidied before the checks, so that doubled slashes alone don't get a path refused. One
        // with ".." in it is refused, because labels are chosen by path.
        path_simplify(line.get());
        if (!path_is_normalized(line.get()))
            log_warning("Path to relabel is not normalized, ignoring: %s", line.get());
        else if (!path_is_absolute(line.get()))
            log_warning("Path to relabel is not absolute, ignoring: %s", line.get());
        else {
            // The first call is enough for a plain file; the walk is there for what lies below a
            // directory.
            log_debug("Relabelling additional file/directory '%s'.", line.get());
            (void) fix_label(line.get());
            (void) relabel_tree(line.get());
            // Counts accepted entries, whether or not the labelling worked.
            count++;
        }
    }
    // Each list is used once. Removing it also empties the directory, which relabel_extra then
    // deletes.
    if (unlink(path) < 0)
        log_warning_errno(errno, "Failed to remove %s, ignoring: %m", path);
    return count;
}

static int relabel_extra() {
    static constexpr char directory[] = "/run/corvane/relabel-extra.d/";
    OwnedStrings files;
    // Takes the regular files whose names end in ".relabel".
    const int r = conf_files_list(Out(files), ".relabel", nullptr,
                                  CONF_FILES_FILTER_MASKED | CONF_FILES_REGULAR, directory);
    // The negative result is harmless to relabel_all, which only asks whether the count is above
    // 0.
    if (r < 0)
        return log_error_errno(r, "Failed to enumerate /run/corvane/relabel-extra.d/, ignoring: %m");
    int count = 0;
    for (const char *file : each_string(files.get()))
        count += relabel_listed(file);
    // Fails with a warning when other files remain in there. A directory that never existed is the
    // ordinary case and stays quiet.
    if (rmdir(directory) < 0 && errno != ENOENT)
        log_warning_errno(errno, "Failed to remove /run/corvane/relabel-extra.d/ directory: %m");
    return count;
}

static void relabel_all() {
    // The monotonic clock, because a change of the system time during the walks would spoil the
    // difference.
    const usec_t begin = now(CLOCK_MONOTONIC);
    // /dev/shm is named although it lies below /dev: it is a mount of its own, and the walk of
    // /dev doesn't enter it.
    for (const char *path : {"/dev", "/dev/shm", "/run"})
        (void) relabel_tree(path);
    relabel_cgroup_filesystems();
    const int extra = relabel_extra();
    log_info("Relabeled /dev, /dev/shm, /run, /sys/fs/cgroup%s in %s.", extra > 0 ? ", additional files" : "",
             timespan_text(now(CLOCK_MONOTONIC) - begin, 0).text);
}

// ---- Everything that programs expect of a machine that boots ----

static void make_inaccessible() {
    // In a container whose manager brings these nodes along, a link to them is enough. It is
    // relative to /run/corvane, so it leads to /run/host/inaccessible. An existing link makes
    // symlink() fail, which is ignored.
    if (access("/run/host/inaccessible/", F_OK) >= 0) {
        (void) !symlink("../host/inaccessible", "/run/corvane/inaccessible");
        return;
    }
    // Any other error is only noted, and the nodes are made here as if the manager had none.
    if (errno != ENOENT)
        log_debug_errno(errno, "Failed to check if /run/host/inaccessible exists, ignoring: %m");
    (void) make_inaccessible_nodes("/run/corvane", UID_INVALID, GID_INVALID);
}

int mount_setup(bool loaded_policy, bool leave_propagation) {
    // Only the failure of a fatal entry ends the setup here; what follows relies on /dev and /run
    // being there.
    TRY(mount_points_setup(sizeof(mount_table) / sizeof(*mount_table), loaded_policy));
    // What was created before the policy was loaded carries no proper labels. This has to follow
    // the mounts, since it walks through them.
    if (loaded_policy)
        relabel_all();
    (void) dev_setup(nullptr, UID_INVALID, GID_INVALID);
    // The kernel starts with private mounts. Sharing them from the root down lets namespaces made
    // later receive new mounts. Within a container this is left alone, as it is when the caller
    // asks for that.
    if (detect_container() <= 0 && !leave_propagation &&
        mount(nullptr, "/", nullptr, MS_REC | MS_SHARED, nullptr) < 0)
        log_warning_errno(errno, "Failed to set up the root directory for shared mount propagation: %m");
    (void) mkdir_p_label("/run/corvane", 0755);
    (void) mkdir_p_label("/run/corvane/system", 0755);
    (void) mkdir_p_label("/run/corvane/mount-rootfs", 0555);
    (void) mkdir_p_label("/run/credentials", 0755);
    // Needs /run/corvane, made just above, as the place for the link or the nodes.
    make_inaccessible();
    return 0;
}

// ---- One hierarchy for each controller, as older layouts have it ----

static constexpr const char *joined[][2] = {{"cpu", "cpuacct"}, {"net_cls", "net_prio"}};

// Gives the other half of a pair: "cpu" for "cpuacct" and "cpuacct" for "cpu". A controller such
// as "memory" has no partner and gives null.
static const char *partner_of(const char *controller) {
    for (const auto &pair : joined)
        for (int i = 0; i < 2; i++)
            if (streq(controller, pair[i]))
                return pair[!i];
    return nullptr;
}

// The target is a bare folder name, so the link resolves within /sys/fs/cgroup: "cpu" points to
// "cpu,cpuacct". A failure is logged and doesn't stop the other controllers.
static void link_controller(const char *target, const char *alias) {
    const OwnedString path = strjoin("/sys/fs/cgroup/", alias);
    const int r = path ? symlink_idempotent(target, path.get(), false) : -ENOMEM;
    if (r < 0)
        log_error_errno(r, "Failed to create symlink %s: %m", or_none(path.get()));
}

// Mounts one controller, together with its partner if the kernel has both. It owns the name passed
// in.
static int mount_controller(Set *controllers, OwnedString controller) {
    const char *partner = partner_of(controller.get());
    // Taking the partner out of the set keeps the caller's loop from mounting it a second time.
    // The set's copy of the name now belongs to this function.
    const OwnedString with(partner ? static_cast<char *>(set_remove(controllers, partner)) : nullptr);
    // The set has no fixed order, so the names are sorted: "cpu,cpuacct" comes out whichever of
    // the two was taken first.
    const bool first = with && strcmp(controller.get(), with.get()) < 0;
    const OwnedString name = with ? strjoin(first ? controller.get() : with.get(), ",",
                                            first ? with.get() : controller.get())
                                  : copy_text(controller.get()),
                      where = strjoin("/sys/fs/cgroup/", name.get());
    if (!name || !where)
        return log_oom();
    // The joined name is both the folder and the mount option that selects the controllers. The
    // entry isn't fatal, so after a failed mount the links are still made.
    TRY(mount_one({"cgroup", where.get(), "cgroup", name.get(), LOCKED, nullptr, API_MOUNT_IN_CONTAINER},
                  true));
    // Without a partner the folder already bears the controller's name, and a link would collide
    // with it.
    if (with)
        link_controller(name.get(), controller.get());
    // Also made when the kernel lacks the partner: with "net_cls" alone, "net_prio" still leads to
    // it.
    if (partner)
        link_controller(name.get(), partner);
    return 0;
}

int mount_cgroup_controllers() {
    // The unified layout has no separate hierarchies, so there is nothing to mount.
    if (!cg_is_legacy_wanted())
        return 0;
    OwnedSet controllers;
    const int r = cg_kernel_controllers(Out(controllers));
    if (r < 0)
        return log_error_errno(r, "Failed to enumerate cgroup controllers: %m");
    // Each round takes one name out, and mount_controller may take another, so the loop ends with
    // an empty set. The tmpfs may turn read-only only after this, because every round creates a
    // folder and perhaps links in it.
    while (char *controller = static_cast<char *>(set_steal_first(controllers.get())))
        TRY(mount_controller(controllers.get(), OwnedString(controller)));
    (void) mount_nofollow("tmpfs", "/sys/fs/cgroup", "tmpfs",
                          MS_REMOUNT | MS_RDONLY | LOCKED | MS_STRICTATIME, "mode=0755,size=4m,nr_inodes=1k");
    return 0;
}
