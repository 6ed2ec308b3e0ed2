/*
 * Removes, renames, clones and write-protects disk images, and limits the size of those that are
 * subvolumes. Removing and renaming refuse images of the vendor or the running system, list the
 * files that go with the image by its old name, take the locks, change the image itself as its
 * type demands, and treat the side files last. Cloning locks just the new name. Once the image
 * itself has changed, trouble with a side file is only logged and the call still succeeds. The
 * locks belong to local owners, so they last until the function that took them returns.
 */
#include "shared/images/image-changes.h"

#include "basic/files/inode-flags.h"
#include "basic/files/renaming.h"
#include "basic/files/syncing.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/files/btrfs-quota-groups.h"
#include "shared/files/btrfs-snapshots.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/files/copying.h"
#include "shared/files/tree-removal.h"
#include "shared/images/image-locks.h"

#include <initializer_list>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <unistd.h>

static bool belongs_to_others(const Image *i) {
    return path_startswith(i->path, "/usr") || streq(i->name, ".host") || path_equal(i->path, "/");
}

static int set_immutable(const char *path, bool on) {
    return chattr_full(AT_FDCWD, path, on ? FS_IMMUTABLE_FL : 0, FS_IMMUTABLE_FL, nullptr, nullptr, {});
}

static int remove_tree(const char *path) {
    return rm_rf_at(AT_FDCWD, path, REMOVE_TOP | REMOVE_ON_DISK | REMOVE_SUBVOLUMES);
}

// ---- Files that belong to an image ----

#define SETTINGS ".pellux"
#define ROOT_HASH ".roothash"

static int list_side_files(const Image *i, strv *ret) {
    const OwnedString settings = TRY_NEW(strjoin(i->name, SETTINGS)),
                      hash = TRY_NEW(strjoin(i->name, ROOT_HASH));
    OwnedStrings files;
    for (const char *directory : {"/etc/corvane/pellux", "/run/corvane/pellux"})
        TRY(strv_take(InOut(files), path_join(directory, settings.get())));
    for (const char *name : {settings.get(), hash.get()}) {
        OwnedString path;
        const int r = file_in_same_dir(i->path, name, Out(path));
        if (r == -ENOMEM)
            return r;
        if (r >= 0)
            TRY(strv_take(InOut(files), static_cast<OwnedString &&>(path)));
        else if (name == settings.get())
            log_debug_errno(r, "Failed to generate " SETTINGS " settings path from image path, ignoring: %m");
    }
    *ret = strv_uniq(files.release());
    return 0;
}

static void remove_side_files(const OwnedStrings &files) {
    for (const char *path : each_string(files))
        if (unlink(path) < 0 && errno != ENOENT)
            log_debug_errno(errno, "Failed to unlink %s, ignoring: %m", path);
}

// Calls the function with the path of each and that of its namesake for another image.
static void change_side_files(const OwnedStrings &files, const char *new_name,
                              int change(const char *, const char *), const char *action_on_settings,
                              const char *action_on_hash) {
    for (const char *path : each_string(files)) {
        // The folder and the ending are kept, so for the new name db a file
        // /etc/corvane/pellux/web.pellux is paired with /etc/corvane/pellux/db.pellux.
        const bool is_hash = endswith(path, ROOT_HASH);
        const OwnedString name = strjoin(new_name, is_hash ? ROOT_HASH : SETTINGS);
        OwnedString new_path;
        int r = name ? file_in_same_dir(path, name.get(), Out(new_path)) : -ENOMEM;
        if (r >= 0)
            r = change(path, new_path.get());
        if (r < 0 && r != -ENOENT)
            log_debug_errno(r, "Failed to %s %s, ignoring: %m", is_hash ? action_on_hash : action_on_settings,
                            path);
    }
}

// ---- Removing ----

static int remove_subvolume(const char *path) {
    // unlink() fails for a directory, and a subvolume is one, so a real subvolume gets to the call
    // below.
    if (unlink(path) >= 0) // a link to one
        return 0;
    return btrfs_subvol_remove_at(AT_FDCWD, path, BTRFS_REMOVE_RECURSIVE | BTRFS_REMOVE_QUOTA);
}

static int remove_itself(const Image *i) {
    switch (i->type) {
    // An immutable directory wouldn't let go of its entries, so the flag has to go first.
    case IMAGE_DIRECTORY:
        (void) set_immutable(i->path, false);
        return remove_tree(i->path);
    case IMAGE_SUBVOLUME:
        return remove_subvolume(i->path);
    case IMAGE_BLOCK:
        if (path_startswith(i->path, "/dev"))
            return 0; // whoever made the node removes it
        [[fallthrough]];
    case IMAGE_RAW:
        return unlink(i->path) < 0 ? -errno : 0;
    default:
        return -EOPNOTSUPP;
    }
}

int image_remove(Image *i) {
    check(i);
    if (belongs_to_others(i))
        return -EROFS;
    OwnedStrings files;
    OwnedLockFile global, local;
    // The list comes first, so that a lack of memory ends the call while the image is still whole.
    TRY(list_side_files(i, Out(files)));
    TRY(image_path_lock(i->path, LOCK_EX | LOCK_NB, &global, &local));
    TRY(remove_itself(i));
    remove_side_files(files);
    return 0;
}

// ---- Renaming ----

// The lock on the name keeps others from taking it afterwards.
static int claim_name(const char *name, LockFile *ret) {
    OwnedLockFile lock;
    TRY(image_name_lock(name, LOCK_EX | LOCK_NB, &lock));
    // Looked up under the lock, or somebody could take the name between the search and the lock.
    // Only -ENOENT means that it's free; a hit becomes -EEXIST.
    const int r = image_find(IMAGE_MACHINE, name, nullptr, nullptr);
    if (r != -ENOENT)
        return r < 0 ? r : -EEXIST;
    *ret = lock.release();
    return 0;
}

// An existing target makes this fail rather than be overwritten, which matters as claim_name()
// only looks for machines.
static int move_file(const char *from, const char *to) {
    return rename_noreplace(AT_FDCWD, from, AT_FDCWD, to);
}

static int move_directory(const char *from, const char *to) {
    unsigned flags = 0;
    (void) read_attr_path(from, &flags);
    if (!(flags & FS_IMMUTABLE_FL))
        return move_file(from, to);
    TRY(set_immutable(from, false)); // else it can't be moved
    // The directory lies at the old path if the move failed and at the new one otherwise, and gets
    // its flag back there. The caller learns of the move only.
    const int r = move_file(from, to);
    (void) set_immutable(r < 0 ? from : to, true);
    return r;
}

int image_rename(Image *i, const char *new_name) {
    check(i);
    if (!image_name_is_valid(new_name))
        return -EINVAL;
    if (belongs_to_others(i))
        return -EROFS;
    OwnedStrings files;
    OwnedLockFile global, local, name_lock;
    TRY(list_side_files(i, Out(files)));
    TRY(image_path_lock(i->path, LOCK_EX | LOCK_NB, &global, &local));
    TRY(claim_name(new_name, &name_lock));
    if (i->type < 0 || i->type >= _IMAGE_TYPE_MAX)
        return -EOPNOTSUPP;
    if (i->type == IMAGE_BLOCK && path_startswith(i->path, "/dev"))
        return -EROFS;

    // What needs memory is made before the move, so afterwards the image can take its new path and
    // name without failing halfway.
    OwnedString name = TRY_NEW(copy_text(new_name)), new_path;
    // A raw image renamed to db becomes db.raw, one of another type just db.
    const OwnedString file_name = TRY_NEW(strjoin(new_name, i->type == IMAGE_RAW ? ".raw" : ""));
    TRY(file_in_same_dir(i->path, file_name.get(), Out(new_path)));
    TRY(i->type == IMAGE_DIRECTORY ? move_directory(i->path, new_path.get())
                                   : move_file(i->path, new_path.get()));
    free(i->path);
    i->path = new_path.release();
    free(i->name);
    i->name = name.release();
    // Works from the list made at the beginning, as i->name is already the new one.
    change_side_files(files, new_name, move_file, "rename settings file", "rename roothash file");
    return 0;
}

// ---- Cloning ----

// Whoever may not read the original may not read its copy either. He may remove it as soon as there is one.
static int copy_file(const char *from, const char *to, mode_t mode, CopyFlags flags) {
    struct stat status;
    if (stat(from, &status) < 0)
        return -errno;
    // The owner's read and write bits pass even if the original lacks them, as far as mode has
    // them. With mode 0644, an original of 0640 gives 0640; with 0664, one of 0400 gives 0664 &
    // 0600 = 0600.
    return copy_file_atomic_at_full(AT_FDCWD, from, AT_FDCWD, to, mode & (status.st_mode | 0600), 0, 0,
                                    flags | COPY_REFLINK | COPY_HOLES | COPY_FSYNC_FULL, nullptr, nullptr);
}

static int copy_side_file(const char *from, const char *to) { return copy_file(from, to, 0664, {}); }

static int clone_tree(const char *from, const char *to, bool read_only) {
    // Plain directories come here as well as subvolumes, and the fallbacks are for what can't be a
    // snapshot.
    const auto flags = BTRFS_SNAPSHOT_FALLBACK_COPY | BTRFS_SNAPSHOT_FALLBACK_DIRECTORY |
                       BTRFS_SNAPSHOT_FALLBACK_IMMUTABLE | BTRFS_SNAPSHOT_RECURSIVE | BTRFS_SNAPSHOT_QUOTA;
    TRY(btrfs_subvol_snapshot_at_full(AT_FDCWD, from, AT_FDCWD, to,
                                      read_only ? flags | BTRFS_SNAPSHOT_READ_ONLY : flags, nullptr, nullptr,
                                      nullptr));
    (void) btrfs_subvol_auto_qgroup(to, 0, true);
    // Success is reported only after the file system has been told to write the copy out.
    return syncfs_path(AT_FDCWD, to);
}

// The original is only read, so unlike the other changes this one is open to images of the vendor
// and the running system. The new image goes to /var/lib/machines wherever the original lies.
// Block devices get -EOPNOTSUPP.
int image_clone(Image *i, const char *new_name, bool read_only) {
    check(i);
    if (!image_name_is_valid(new_name))
        return -EINVAL;
    OwnedStrings files;
    OwnedLockFile name_lock;
    TRY(list_side_files(i, Out(files)));
    TRY(claim_name(new_name, &name_lock));

    const OwnedString path =
        TRY_NEW(strjoin("/var/lib/machines/", new_name, i->type == IMAGE_RAW ? ".raw" : ""));
    switch (i->type) {
    case IMAGE_DIRECTORY:
    case IMAGE_SUBVOLUME:
        TRY(clone_tree(i->path, path.get(), read_only));
        break;
    case IMAGE_RAW:
        TRY(copy_file(i->path, path.get(), read_only ? 0444 : 0644, COPY_CRTIME));
        break;
    default:
        return -EOPNOTSUPP;
    }
    change_side_files(files, new_name, copy_side_file, "clone settings", "clone root hash file");
    return 0;
}

// ---- Limits to changes ----

static int set_file_read_only(const char *path, bool b) {
    struct stat status;
    // Keeps the read bits alone and gives the owner his write bit back when b is false: 0664
    // becomes 0444 and then 0644, so write permission for the group and execute bits don't return.
    if (stat(path, &status) < 0 || chmod(path, (status.st_mode & 0444) | (b ? 0 : 0200)) < 0)
        return -errno;
    if (b)
        (void) btrfs_defrag(path); // it won't change any more
    return 0;
}

static int set_device_read_only(const char *path, bool b) {
    const OwnedFd fd(open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    struct stat status;
    if (!fd || fstat(fd.get(), &status) < 0)
        return -errno;
    if (!S_ISBLK(status.st_mode))
        return -ENOTTY;
    const int state = b;
    return ioctl(fd.get(), BLKROSET, &state) < 0 ? -errno : 0;
}

static int set_read_only(const Image *i, bool b) {
    switch (i->type) {
    case IMAGE_DIRECTORY:
        return set_immutable(i->path, b);
    case IMAGE_SUBVOLUME:
        return btrfs_subvol_set_read_only_at(AT_FDCWD, i->path, b);
    case IMAGE_RAW:
        return set_file_read_only(i->path, b);
    case IMAGE_BLOCK:
        return set_device_read_only(i->path, b);
    default:
        return -EOPNOTSUPP;
    }
}

int image_read_only(Image *i, bool b) {
    check(i);
    if (belongs_to_others(i))
        return -EROFS;
    OwnedLockFile global, local;
    TRY(image_path_lock(i->path, LOCK_EX | LOCK_NB, &global, &local));
    TRY(set_read_only(i, b));
    return 0;
}

// Sets the limit twice, first on the subvolume's own quota group and then on that for its whole
// tree. Only the second counts for the result; errors of the first, and of making the group for
// the tree, are dropped.
int image_set_limit(Image *i, uint64_t referenced_max) {
    check(i);
    if (belongs_to_others(i))
        return -EROFS;
    if (i->type != IMAGE_SUBVOLUME)
        return -EOPNOTSUPP;
    // Its own group is the one for the tree until there is another.
    (void) btrfs_qgroup_set_limit(i->path, 0, referenced_max);
    (void) btrfs_subvol_auto_qgroup(i->path, 0, true);
    return btrfs_subvol_set_subtree_quota_limit(i->path, 0, referenced_max);
}
