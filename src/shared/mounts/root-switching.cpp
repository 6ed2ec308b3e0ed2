/*
 * Makes another directory the root of the mount namespace, either for process 1 with switch_root()
 * or for a process with its own namespace with mount_switch_root_full(). The long way binds /dev,
 * /proc and the like into the new root, finds a place for the old one, changes over and may then
 * delete the old root's files; the short way only changes over and sets the propagation. Both try
 * pivot_root() first and otherwise move the new mount onto "/" and chroot into it. The new root is
 * entered by descriptor and then named ".", since paths change their meaning on the way.
 */
#include "shared/mounts/root-switching.h"

#include "basic/files/file-kinds.h"
#include "basic/files/mount-ids.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"
#include "shared/files/tree-removal.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/base-filesystem.h"
#include "shared/mounts/mounting.h"

#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

static int pivot_root(const char *new_root, const char *put_old) {
    return syscall(SYS_pivot_root, new_root, put_old) < 0 ? -errno : 0;
}

// ---- What comes along ----

static constexpr struct {
    const char *path;
    // With all of /run bound recursively, whatever is mounted below it arrives too, hence the
    // zeros for the last three. A parent has to stand before what lies below it: take_all_along()
    // looks back at parents only, and a later bind of /run would cover those made inside it.
    unsigned long flags, flags_with_all_of_run; // 0: it doesn't
} companions[] = {
    {"/dev", MS_BIND | MS_REC, MS_BIND | MS_REC},
    {"/sys", MS_BIND | MS_REC, MS_BIND | MS_REC},
    {"/proc", MS_BIND | MS_REC, MS_BIND | MS_REC},
    {"/run", MS_BIND, MS_BIND | MS_REC},
    {"/run/credentials/@system", MS_BIND, 0},
    {"/run/credentials/@encrypted", MS_BIND, 0},
    {"/run/host", MS_BIND | MS_REC, 0},
};

// 1: the path is there now, 0: the new root keeps its own.
static int take_along(const char *path, unsigned long flags, const char *new_root) {
    // A path that the running system lacks gives 1 and not 0, as 0 would mark it as the new root's
    // own in take_all_along().
    if (access(path, F_OK) < 0) {
        log_debug_errno(errno, "Path '%s' to move to target root directory, not found, ignoring: %m", path);
        return 1;
    }
    OwnedString target;
    int r = chase(path, new_root, CHASE_PREFIX_ROOT, Out(target), nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to resolve %s/%s: %m", new_root, path);
    // A mount that the new root already has at this place wins over ours.
    r = path_is_mount_point(target.get(), nullptr, 0);
    if (r < 0)
        return log_error_errno(r, "Failed to determine whether %s is a mount point: %m", target.get());
    if (r > 0)
        return 0;
    TRY(mount_verbose_full(LOG_ERR, path, target.get(), nullptr, flags, nullptr, false));
    return 1;
}

static int take_all_along(const char *new_root, bool all_of_run) {
    // If the new root has its own mount at /run, take_along() gives 0 for it and "/run" is kept
    // here. /run/host and the credentials are then skipped, or they would be bound into a /run
    // that isn't ours.
    const char *kept = nullptr; // a place that is the new root's own, with all below it
    for (const auto &companion : companions) {
        const unsigned long flags = all_of_run ? companion.flags_with_all_of_run : companion.flags;
        if (flags != 0 && !(kept && path_startswith(companion.path, kept)) &&
            TRY(take_along(companion.path, flags, new_root)) == 0)
            kept = companion.path;
    }
    return 0;
}

// ---- The switch ----

static int open_new_root(const char *new_root, int old_root, OwnedFd &ret) {
    // Gives 1 to go on, 0 if there is nothing to switch, or a negative error.
    ret.reset(open(new_root, O_DIRECTORY | O_CLOEXEC));
    if (!ret)
        return log_error_errno(errno, "Failed to open target directory '%s': %m", new_root);
    int r = inode_same_at(old_root, "", ret.get(), "", AT_EMPTY_PATH);
    if (r < 0)
        return log_error_errno(r, "Failed to determine if old and new root directory are the same: %m");
    if (r > 0) {
        log_debug("Skipping switch root, as old and new root directory are the same.");
        return 0;
    }
    // Both pivot_root() and MS_MOVE work on mounts and refuse a plain directory, so one that isn't
    // a mount point is turned into one first.
    r = fd_make_mount_point(ret.get());
    if (r < 0)
        return log_error_errno(r, "Failed to make new root directory a mount point: %m");
    if (r > 0) { // our descriptor is below the new mount
        ret.reset(open(new_root, O_DIRECTORY | O_CLOEXEC));
        if (!ret)
            return log_error_errno(errno, "Failed to reopen target directory '%s': %m", new_root);
    }
    return 1;
}

// Only in memory, and when nothing of it goes on in the new root, where it would be deleted as well.
static int can_be_emptied(int old_root, int new_root) {
    // Has to run after take_all_along(), because it looks at what the new root shows once the
    // companions are bound.
    struct stat old_status, status;
    const int in_memory = fd_is_temporary_fs(old_root);
    if (in_memory < 0 || fstat(old_root, &old_status) < 0 || fstat(new_root, &status) < 0)
        return log_error_errno(in_memory < 0 ? in_memory : errno, "Failed to stat root directory: %m");
    if (in_memory == 0)
        return 0;
    // Equal device numbers mean the same file system. If /run was a mere folder of the old root,
    // its bind in the new root still has the old st_dev, and emptying the old root would empty it
    // too; a /run with its own tmpfs has another number. The + 1 turns "/run" into "run", as an
    // absolute path would make fstatat() ignore new_root.
    bool shared = status.st_dev == old_status.st_dev;
    for (const auto &companion : companions)
        shared = shared || (fstatat(new_root, companion.path + 1, &status, 0) >= 0 &&
                            status.st_dev == old_status.st_dev);
    log_debug(shared ? "The new root needs files of the old one, won't clean up."
                     : "Root directory is on tmpfs, will do cleanup later.");
    return !shared;
}

static int prepare_old_root_place(const char *new_root, const char *old_root_after, OwnedString &ret) {
    // Without a place, ret stays null, which enter_new_root() takes as the order to drop the old
    // root.
    if (!old_root_after)
        return 0;
    const int r = chase(old_root_after, new_root, CHASE_PREFIX_ROOT | CHASE_NONEXISTENT, Out(ret), nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to resolve %s/%s: %m", new_root, old_root_after);
    // 0 means that the place doesn't exist yet, which CHASE_NONEXISTENT allows.
    if (r == 0)
        (void) mkdir_p_label(ret.get(), 0755);
    return 0;
}

static int move_to_root(const char *new_root, const char *old_root_place) {
    // Expects the working directory to be the new root already. The old root is bound to its place
    // first, while "/" still means the old one.
    if (old_root_place)
        TRY(mount_verbose_full(LOG_ERR, "/", old_root_place, nullptr, MS_BIND | MS_REC, nullptr, false));
    char *const keep[] = {const_cast<char *>(new_root), nullptr};
    (void) umount_recursive_full(nullptr, MNT_DETACH, keep);
    // The move leaves the root directory of this process as it was. Only the working directory is
    // on the moved mount, so chroot(".") is what gets us there.
    if (mount(".", "/", nullptr, MS_MOVE, nullptr) < 0)
        return log_error_errno(errno, "Failed to move %s to /: %m", new_root);
    if (chroot(".") < 0)
        return log_error_errno(errno, "Failed to change root: %m");
    return chdir(".") < 0 ? log_error_errno(errno, "Failed to change directory: %m") : 0;
}

static int enter_new_root(int fd, const char *new_root, const char *old_root_place) {
    if (fchdir(fd) < 0)
        return log_error_errno(errno, "Failed to change directory to %s: %m", new_root);
    // The kernel refuses to pivot away from its initial rootfs, as in an initramfs, so a failure
    // here is expected and leads to the move. With "." for both arguments the old root needs no
    // folder of its own: it is stacked on the new one, and the umount2() below takes it off again.
    // MNT_DETACH is needed as the old root is still in use, if only by the descriptor of
    // switch_root().
    const int r = pivot_root(".", old_root_place ?: ".");
    if (r < 0) {
        log_debug_errno(r, "Pivoting root file system failed, moving mounts instead: %m");
        return move_to_root(new_root, old_root_place);
    }
    if (!old_root_place && umount2(".", MNT_DETACH) < 0) // the old root lies on top of the new one
        return log_error_errno(errno, "Failed to unmount the old root: %m");
    return 0;
}

// It came along with the folder that it was in, and would stay there when the next root takes over.
static void remove_copy_of_root(const char *new_root) {
    // By now new_root is looked up inside the new root. With "/run/next" and a recursive bind of
    // /run, for example, /run/next shows the root once more; the mount is detached and the empty
    // folder removed. If the path is missing or is another inode, nothing happens.
    if (inode_same_at(AT_FDCWD, "/", AT_FDCWD, new_root, 0) > 0 &&
        umount2(new_root, MNT_DETACH | UMOUNT_NOFOLLOW) >= 0)
        (void) rmdir(new_root); // unless the root's files lie right there
}

static int empty_old_root(OwnedFd old_root) {
    struct stat status;
    // The descriptor is the only way left to these files, as no path leads to them after the
    // switch. Its device number goes along to keep the deletion to that one file system. A failure
    // to delete is ignored, since the switch itself is done.
    if (fstat(old_root.get(), &status) < 0)
        return log_error_errno(errno, "Failed to stat old root directory: %m");
    (void) rm_rf_children(old_root.release(), RemoveFlags(), &status.st_dev);
    return 0;
}

// Gives 0 as well when the directory is the root already. Nothing is undone on failure: mounts
// made up to then stay.
int switch_root(const char *directory, const char *old_root_after, SwitchRootFlags flags) {
    check(directory);
    // Opened before anything moves, since "/" means the new root later on, while the comparison
    // and the cleanup need the old one.
    OwnedFd old_fd(open("/", O_DIRECTORY | O_CLOEXEC)), new_fd;
    if (!old_fd)
        return log_error_errno(errno, "Failed to open root directory: %m");
    OwnedString path; // as the table of mounts names it
    const int r = chase(directory, nullptr, ChaseFlags(), Out(path), nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to open target directory '%s': %m", directory);
    const char *const new_root = path.get();
    if (TRY(open_new_root(new_root, old_fd.get(), new_fd)) == 0)
        return 0;

    // The private propagation set after the sync is also a condition for the switch: pivot_root()
    // and MS_MOVE fail with EINVAL where the mounts concerned are shared.
    if (!(flags & SWITCH_ROOT_NO_SYNC))
        sync();
    // Nobody else should see what follows.
    if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) < 0)
        return log_error_errno(errno, "Failed to set \"/\" mount propagation to private: %m");
    (void) base_filesystem_create_fd(new_fd.get(), new_root, UID_INVALID, GID_INVALID);
    TRY(take_all_along(new_root, flags & SWITCH_ROOT_RUN_RECURSIVE));
    // Decided before the switch, so that an error in the check still leaves the old root in place.
    const bool clean =
        flags & SWITCH_ROOT_CLEAN_OLD_ROOT && TRY(can_be_emptied(old_fd.get(), new_fd.get())) > 0;
    OwnedString old_root_place; // may be below what came along
    TRY(prepare_old_root_place(new_root, old_root_after, old_root_place));
    TRY(enter_new_root(new_fd.get(), new_root, old_root_place.get()));
    remove_copy_of_root(new_root);
    return clean ? empty_old_root(static_cast<OwnedFd &&>(old_fd)) : 0;
}

// ---- Namespaces of units ----

static int pivot_into(int fd, const char *path) {
    // Here the old root isn't kept anywhere: it is stacked on the new one and detached at once.
    if (fchdir(fd) < 0)
        return log_debug_errno(errno, "Failed to chdir into new rootfs '%s': %m", path);
    const int r = pivot_root(".", ".");
    if (r < 0)
        return log_debug_errno(r, "Failed to pivot root to new rootfs '%s': %m", path);
    return umount2(".", MNT_DETACH) < 0 ? log_debug_errno(errno, "Failed to unmount old rootfs: %m") : 0;
}

static int move_onto_root(int fd, const char *path) {
    // Enters the directory by itself, as with force_move pivot_into() hasn't run.
    if (fchdir(fd) < 0)
        return log_debug_errno(errno, "Failed to chdir into new rootfs '%s': %m", path);
    if (mount(".", "/", nullptr, MS_MOVE, nullptr) < 0)
        return log_debug_errno(errno, "Failed to move new rootfs '%s': %m", path);
    return chroot(".") < 0 ? log_debug_errno(errno, "Failed to chroot to new rootfs '%s': %m", path) : 0;
}

// Unlike switch_root(), this doesn't make the path a mount point, so it has to be one already. A
// link as its last part is refused by O_NOFOLLOW.
int mount_switch_root_full(const char *path, unsigned long propagation, bool force_move) {
    check(path);
    check(propagation == 0 || propagation == MS_SHARED || propagation == MS_SLAVE ||
          propagation == MS_PRIVATE);
    const OwnedFd fd(open(path, O_PATH | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
    if (!fd)
        return log_debug_errno(errno, "Failed to open new rootfs '%s': %m", path);
    // The made-up error leads straight into the branch for MS_MOVE, without a try at pivoting.
    int r = force_move ? -EOPNOTSUPP : pivot_into(fd.get(), path);
    if (r < 0) {
        if (!force_move)
            log_debug_errno(r, "Failed to pivot into new rootfs '%s', will try to use MS_MOVE instead: %m",
                            path);
        r = move_onto_root(fd.get(), path);
        if (r < 0)
            return log_debug_errno(r, "Failed to switch to new rootfs '%s' with MS_MOVE: %m", path);
    }
    // After either way "." is the new root. MS_REC changes the mounts below it too, and 0 leaves
    // the propagation as it is.
    if (propagation != 0 && mount(nullptr, ".", nullptr, propagation | MS_REC, nullptr) < 0)
        return log_debug_errno(errno, "Failed to turn new rootfs '%s' into %s mount: %m", path,
                               propagation == MS_SHARED  ? "shared"
                               : propagation == MS_SLAVE ? "slave"
                                                         : "private");
    return 0;
}
