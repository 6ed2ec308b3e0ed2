/*
 * Makes btrfs snapshots, copies ordinary directories into new subvolumes, and removes subvolumes,
 * if asked with those nested inside. The kernel snapshots one subvolume at a time and leaves an
 * empty directory where a nested one was, so nested ones are found in the root tree, kept on a
 * stack in NestedSubvolumes and dealt with one by one. The walks hold descriptors that go down by
 * name and back by "..", and compare the numbers of subvolumes on the way, since names may come to
 * mean something else meanwhile. Quota groups are joined on the way down and limits copied on the
 * way back.
 */
#include "shared/files/btrfs-snapshots.h"

#include "basic/files/file-opening.h"
#include "basic/files/inode-flags.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/subvolumes.h"
#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "shared/files/btrfs-quota-groups.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/files/btrfs-trees.h"
#include "shared/files/tree-removal.h"

#include <algorithm>
#include <linux/fs.h>
#include <string.h>
#include <sys/file.h>
#include <unistd.h>

constexpr int OPEN_DIRECTORY = O_RDONLY | O_CLOEXEC | O_NOCTTY | O_DIRECTORY;

int btrfs_validate_subvolume_name(const char *name) {
    if (name && strlen(name) > BTRFS_SUBVOL_NAME_MAX)
        return -E2BIG;
    return filename_is_valid(name) ? 0 : -EINVAL;
}

// ---- Subvolumes inside of subvolumes ----

namespace {

struct Nested {
    // copy is 0 until enter_nested() has made the snapshot of this one; in removals both copies
    // stay 0.
    uint64_t id, outer, copy, outer_copy; // the copies: in a snapshot
    char *directory, *name;               // relative to the top of the outer one; the directory may be ""
    bool entered;                         // those inside of it follow it
};

// What a walk still has to deal with. Whoever may make subvolumes chooses their depth: it takes neither stack
// nor descriptors, for the way back is "..".
class NestedSubvolumes {
public:
    ~NestedSubvolumes() {
        while (last())
            pop();
        free(all_);
    }
    // Points into an array that add_those_in() may move, so callers fetch it again after adding.
    Nested *last() const { return n_ > 0 ? &all_[n_ - 1] : nullptr; }
    void pop() {
        n_--;
        free(all_[n_].directory);
        free(all_[n_].name);
    }
    int add_those_in(int fd, uint64_t subvol_id, uint64_t copy = 0);

private:
    Nested *all_ = nullptr;
    size_t n_ = 0;
};

} // namespace

// Puts the subvolumes directly inside subvol_id on the stack; deeper ones follow when these are
// entered. copy is the number of the snapshot of subvol_id. If it fails halfway, the entries made
// so far stay on the stack.
int NestedSubvolumes::add_those_in(int fd, uint64_t subvol_id, uint64_t copy) {
    return btrfs_search(
        fd, BTRFS_ROOT_TREE_OBJECTID, subvol_id, BTRFS_ROOT_REF_KEY, BTRFS_ANY_SUBVOLUME,
        [&](const BtrfsItem &item) {
            if (item.object != subvol_id || item.type != BTRFS_ROOT_REF_KEY)
                return 0;
            const auto reference = item.read<struct btrfs_root_ref>(0);
            // The name follows the fixed part without a final zero. The size is tested first, or
            // the subtraction could wrap and let a length past the end of the item through.
            if (item.size < sizeof reference || reference.name_len > item.size - sizeof reference)
                return -EBADMSG;
            OwnedString name(TRY_NEW(
                static_cast<char *>(memdup_suffix0(item.data + sizeof reference, reference.name_len))));
            struct btrfs_ioctl_ino_lookup_args place = {};
            place.treeid = subvol_id;
            place.objectid = reference.dirid;
            if (ioctl(fd, BTRFS_IOC_INO_LOOKUP, &place) < 0)
                return -errno;
            OwnedString directory = TRY_NEW(copy_text(place.name));
            // The strings stay owned here until the entry is in; on failure they are freed here,
            // afterwards by pop().
            if (!greedy_append(all_, n_,
                               {item.offset, subvol_id, 0, copy, directory.get(), name.get(), false}))
                return -ENOMEM;
            (void) directory.release();
            (void) name.release();
            return 0;
        });
}

static int open_directory_in(int fd, const char *name) {
    return xopenat(fd, name, OPEN_DIRECTORY | O_NOFOLLOW, {}, 0);
}

// The directory that a nested one lies in. Its owner may have put a link into the way since the search.
static int open_place(int fd, const Nested &nested) {
    return is_empty(nested.directory)
               ? open_directory_in(fd, "")
               : chase_and_openat(fd, nested.directory, CHASE_AT_RESOLVE_IN_ROOT | CHASE_REFUSE_SYMLINKS,
                                  OPEN_DIRECTORY, nullptr);
}

// -ESTALE: another one has its name now.
static int verify_subvolume(int fd, uint64_t id) {
    uint64_t found;
    TRY(btrfs_subvol_get_id_fd(fd, &found));
    // A directory inside the subvolume has the same number, so it must also be the top.
    return found == id && btrfs_is_subvol_at(fd, "") > 0 ? 0 : -ESTALE;
}

// From the top of a subvolume to that of the outer one. -ESTALE: somebody moved it meanwhile.
static int open_outer(int fd, const char *directory, uint64_t id) {
    // The first ".." leads from the nested top to the directory it lies in, and one more for each
    // part of the path leads to the outer top. For "a/b/" that makes three steps: b, a, top. The
    // number is compared at the end, as a moved directory leads elsewhere.
    OwnedFd outer(TRY(open_directory_in(fd, "..")));
    for (const char *rest = directory; *(rest += strspn(rest, "/")); rest += strcspn(rest, "/"))
        outer.reset(TRY(open_directory_in(outer.get(), "..")));
    TRY(verify_subvolume(outer.get(), id));
    return outer.release();
}

// ---- Snapshots ----

static int lock_subvolume(int dir_fd, const char *name, bool plain_directory) {
    OwnedFd fd(TRY(xopenat_lock(dir_fd, name, OPEN_DIRECTORY | O_NOFOLLOW, {}, 0, LOCK_TYPE_BSD, LOCK_EX)));
    if (!plain_directory && TRY(btrfs_is_subvol_at(fd.get(), "")) == 0)
        return -EEXIST; // somebody put something else into its place
    return fd.release();
}

// Lets the new subvolume count where the old one did.
static int join_quota_groups(int old_fd, uint64_t old_id, int dir_fd, const char *name, uint64_t new_id) {
    OwnedBlock<uint64_t> groups, groups_above;
    const int n = TRY(btrfs_qgroup_find_parents(old_fd, old_id, Out(groups)));
    uint64_t above;
    const int r = btrfs_subvol_get_parent(old_fd, old_id, &above);
    if (r < 0 && r != -ENXIO)
        return r;
    const int n_above = r < 0 ? 0 : TRY(btrfs_qgroup_find_parents(old_fd, above, Out(groups_above)));
    // A parent with the old subvolume's own id means that it has a group for its tree, so the new
    // one gets such a group too. A group shared with the subvolume above means mere membership,
    // and the new one then joins the groups of the subvolume above itself. With neither, nothing
    // is joined.
    bool own_group = false, shares = false;
    for (int i = 0; i < n && !own_group; i++) {
        uint64_t id;
        btrfs_qgroupid_split(groups[i], nullptr, &id);
        own_group = id == old_id;
        shares = shares || std::find(groups_above.get(), groups_above.get() + n_above, groups[i]) !=
                               groups_above.get() + n_above;
    }
    if (!own_group && !shares)
        return 0;
    const OwnedFd fd(TRY(open_directory_in(dir_fd, name)));
    return btrfs_subvol_auto_qgroup_fd(fd.get(), new_id, own_group);
}

static int make_snapshot(int old_fd, int dir_fd, const char *name, bool read_only) {
    struct btrfs_ioctl_vol_args_v2 args = {};
    args.fd = old_fd;
    args.flags = read_only ? BTRFS_SUBVOL_RDONLY : 0;
    // Must come before strcpy(): the field holds BTRFS_SUBVOL_NAME_MAX characters and the final
    // zero.
    TRY(btrfs_validate_subvolume_name(name));
    strcpy(args.name, name);
    return ioctl(dir_fd, BTRFS_IOC_SNAP_CREATE_V2, &args) < 0 ? -errno : 0;
}

// Replaces the empty directory that a snapshot holds where a subvolume was, and goes on inside of both.
static int enter_nested(Nested &nested, OwnedFd &old, OwnedFd &copy, bool with_quota) {
    const OwnedFd old_directory(TRY(open_place(old.get(), nested))),
        directory(TRY(open_place(copy.get(), nested)));
    OwnedFd inner(TRY(open_directory_in(old_directory.get(), nested.name)));
    TRY(verify_subvolume(inner.get(), nested.id));
    // AT_REMOVEDIR takes empty directories alone, so if something was put into this one meanwhile,
    // the call fails and the content stays.
    if (unlinkat(directory.get(), nested.name, AT_REMOVEDIR) < 0)
        return -errno;
    // Writable even for a read-only snapshot, since directories in it may have to be replaced in
    // turn; snapshot_all_nested() closes it on the way back.
    TRY(make_snapshot(inner.get(), directory.get(), nested.name, false));
    OwnedFd inner_copy(TRY(open_directory_in(directory.get(), nested.name)));
    TRY(btrfs_subvol_get_id_fd(inner_copy.get(), &nested.copy));
    if (with_quota)
        (void) join_quota_groups(inner.get(), nested.id, directory.get(), nested.name, nested.copy);
    // Both descriptors move, and entered is set, after the last step that can fail. So an entry
    // that isn't entered finds them still at the outer subvolume and can be dropped without a step
    // back.
    old = static_cast<OwnedFd &&>(inner);
    copy = static_cast<OwnedFd &&>(inner_copy);
    nested.entered = true;
    return 0;
}

static int snapshot_all_nested(int old_fd, uint64_t old_id, int copy_fd, uint64_t copy_id,
                               BtrfsSnapshotFlags flags) {
    NestedSubvolumes left;
    TRY(left.add_those_in(old_fd, old_id, copy_id));
    // Replacing directories needs a writable snapshot. snapshot() makes it read-only again.
    if (left.last() && flags & BTRFS_SNAPSHOT_READ_ONLY)
        TRY(btrfs_subvol_set_read_only_at(copy_fd, "", false));
    OwnedFd old(TRY(open_directory_in(old_fd, ""))), copy(TRY(open_directory_in(copy_fd, "")));
    int result = 0;
    // Depth first: an entry is entered, those inside of it are pushed on top, and when it is last
    // again they are done. old and copy are the tops of the subvolumes around the last entry, or
    // of its own once it is entered.
    while (Nested *nested = left.last()) {
        if (nested->entered) { // and everything in it is done
            if (flags & BTRFS_SNAPSHOT_QUOTA)
                (void) copy_subtree_quota_limits(old.get(), nested->id, nested->copy);
            const int r =
                flags & BTRFS_SNAPSHOT_READ_ONLY ? btrfs_subvol_set_read_only_at(copy.get(), "", true) : 0;
            // The first error is kept, but the walk still climbs out, so that the copies around it
            // become read-only too.
            result = result < 0 ? result : r;
            old.reset(TRY(open_outer(old.get(), nested->directory, nested->outer)));
            copy.reset(TRY(open_outer(copy.get(), nested->directory, nested->outer_copy)));
            left.pop();
        } else if (result < 0 || nested->id == copy_id) { // which was made within its own source
            // After an error, entries not yet entered are dropped unvisited. A snapshot placed
            // inside its source is on the stack as well, because the search ran after it was made.
            left.pop();
        } else {
            result = enter_nested(*nested, old, copy, flags & BTRFS_SNAPSHOT_QUOTA);
            // The arguments are numbers read from the entry before the array can move. If adding
            // fails, the entry counts as entered nonetheless and the way back is taken.
            if (result >= 0)
                result = left.add_those_in(old.get(), nested->id, nested->copy);
        }
    }
    return result;
}

static int snapshot(int old_fd, int dir_fd, const char *name, BtrfsSnapshotFlags flags) {
    const bool read_only = flags & BTRFS_SNAPSHOT_READ_ONLY;
    TRY(make_snapshot(old_fd, dir_fd, name, read_only));
    OwnedFd locked;
    if (flags & BTRFS_SNAPSHOT_LOCK_BSD)
        locked.reset(TRY(lock_subvolume(dir_fd, name, false)));
    // Set up after the lock: if lock_subvolume() finds something else under the name, that isn't
    // removed. From here on an early return takes the snapshot away again, with the nested copies
    // it has by then.
    OnExit remove_half(
        [&] { (void) btrfs_subvol_remove_at(dir_fd, name, BTRFS_REMOVE_RECURSIVE | BTRFS_REMOVE_QUOTA); });

    if (flags & (BTRFS_SNAPSHOT_RECURSIVE | BTRFS_SNAPSHOT_QUOTA)) {
        const OwnedFd copy(TRY(open_directory_in(dir_fd, name)));
        uint64_t old_id, new_id;
        TRY(btrfs_subvol_get_id_fd(old_fd, &old_id));
        TRY(btrfs_subvol_get_id_fd(copy.get(), &new_id));
        // Before the nested ones, for each of them looks for groups at the subvolume above it.
        // Quota errors don't fail the snapshot.
        if (flags & BTRFS_SNAPSHOT_QUOTA)
            (void) join_quota_groups(old_fd, old_id, dir_fd, name, new_id);
        if (flags & BTRFS_SNAPSHOT_RECURSIVE) {
            const int r = snapshot_all_nested(old_fd, old_id, copy.get(), new_id, flags);
            // Made read-only after a failure too, but the earlier error is the one returned.
            const int closed = read_only ? btrfs_subvol_set_read_only_at(copy.get(), "", true) : 0;
            TRY(r < 0 ? r : closed);
        }
        if (flags & BTRFS_SNAPSHOT_QUOTA)
            (void) copy_subtree_quota_limits(old_fd, old_id, new_id);
    }
    remove_half.dismiss();
    // With a lock the caller gets its descriptor and has to close it; 0 is success without one.
    return locked ? locked.release() : 0;
}

// ---- Copies of ordinary directories ----

static int copy_into(int old_fd, int dir_fd, const char *name, BtrfsSnapshotFlags flags, bool plain_directory,
                     copy_progress_path_t progress_path, copy_progress_bytes_t progress_bytes,
                     void *userdata) {
    const CopyFlags copy_flags = COPY_REFLINK | COPY_SAME_MOUNT | COPY_MERGE_EMPTY | COPY_HARDLINKS |
                                 COPY_ALL_XATTRS |
                                 (flags & BTRFS_SNAPSHOT_SIGINT ? COPY_SIGINT : CopyFlags{}) |
                                 (flags & BTRFS_SNAPSHOT_SIGTERM ? COPY_SIGTERM : CopyFlags{});
    TRY(copy_directory_at_full(old_fd, nullptr, dir_fd, name, copy_flags, progress_path, progress_bytes,
                               userdata));
    const OwnedFd top(TRY(open_directory_in(dir_fd, name)));
    // Rights come after the content, so that the new directory stays closed to others while it
    // fills. Failing to set them fails the copy; attributes and times are taken along if possible.
    TRY(copy_rights_with_fallback(old_fd, top.get(), nullptr));
    (void) copy_xattr(old_fd, nullptr, top.get(), nullptr, COPY_ALL_XATTRS);
    (void) copy_times(old_fd, top.get(), {});
    // Last, because nothing in it could be changed afterwards. A subvolume has a read-only
    // property; a plain directory has merely the immutable flag, and failing to set that is
    // ignored.
    if (!(flags & BTRFS_SNAPSHOT_READ_ONLY))
        return 0;
    if (!plain_directory)
        return btrfs_subvol_set_read_only_at(dir_fd, name, true);
    if (flags & BTRFS_SNAPSHOT_FALLBACK_IMMUTABLE)
        (void) chattr_full(dir_fd, name, FS_IMMUTABLE_FL, FS_IMMUTABLE_FL, nullptr, nullptr, {});
    return 0;
}

int btrfs_subvol_snapshot_at_full(int dir_fdf, const char *from, int dir_fdt, const char *to,
                                  BtrfsSnapshotFlags flags, copy_progress_path_t progress_path,
                                  copy_progress_bytes_t progress_bytes, void *userdata) {
    const OwnedFd source(TRY(xopenat(dir_fdf, from, OPEN_DIRECTORY, {}, 0)));
    OwnedString name;
    const OwnedFd target(
        TRY(chase_and_openat(dir_fdt, to, CHASE_PARENT | CHASE_EXTRACT_FILENAME, O_CLOEXEC, Out(name))));
    TRY(btrfs_validate_subvolume_name(name.get()));
    if (TRY(btrfs_is_subvol_at(source.get(), "")) > 0)
        return snapshot(source.get(), target.get(), name.get(), flags);
    if (!(flags & BTRFS_SNAPSHOT_FALLBACK_COPY))
        return -EISDIR;

    const mode_t old_mask = umask(0077); // it gets the source's rights once it is complete
    int r = btrfs_subvol_make(target.get(), name.get());
    const bool plain_directory = ERRNO_IS_NOT_SUPPORTED(r) && flags & BTRFS_SNAPSHOT_FALLBACK_DIRECTORY;
    if (plain_directory)
        r = mkdirat(target.get(), name.get(), 0700) < 0 ? -errno : 0;
    // The mask belongs to the whole process, so it is put back before an error can return.
    umask(old_mask);
    TRY(r);
    OwnedFd locked;
    if (flags & BTRFS_SNAPSHOT_LOCK_BSD)
        locked.reset(TRY(lock_subvolume(target.get(), name.get(), plain_directory)));
    r = copy_into(source.get(), target.get(), name.get(), flags, plain_directory, progress_path,
                  progress_bytes, userdata);
    if (r < 0) {
        (void) rm_rf_at(target.get(), name.get(), REMOVE_TOP | REMOVE_ON_DISK | REMOVE_SUBVOLUMES);
        return r;
    }
    return locked ? locked.release() : 0;
}

// ---- Removal ----

static int destroy(int dir_fd, const char *name, uint64_t id) {
    struct btrfs_ioctl_vol_args args = {};
    if (strlen(name) >= sizeof args.name)
        return -E2BIG;
    strcpy(args.name, name);
    // The quota group goes after the subvolume. If removing the group fails, the subvolume is gone
    // nonetheless and the result is 0.
    if (ioctl(dir_fd, BTRFS_IOC_SNAP_DESTROY, &args) < 0)
        return -errno;
    (void) btrfs_qgroup_destroy_recursive(dir_fd, id);
    return 0;
}

// -ENOTEMPTY: there are others in it, which is no longer read-only then.
static int destroy_or_open_up(int dir_fd, const char *name, int fd, uint64_t id) {
    // Trying is how nested subvolumes are noticed. They can't be removed from a read-only
    // subvolume, so it is made writable before the caller goes inside.
    const int r = destroy(dir_fd, name, id);
    if (r == -ENOTEMPTY)
        TRY(btrfs_subvol_set_read_only_at(fd, "", false));
    return r;
}

// Takes the descriptor over, since it moves with the walk. If A holds B and B holds C, removing B
// fails with -ENOTEMPTY, so B is entered and C pushed; C is removed; B is last again, the walk
// goes back to A and removes B. The caller removes A.
static int remove_all_nested(OwnedFd top, uint64_t id) {
    NestedSubvolumes left;
    TRY(left.add_those_in(top.get(), id));
    while (Nested *nested = left.last()) {
        if (nested->entered) // and nothing is left in it
            top.reset(TRY(open_outer(top.get(), nested->directory, nested->outer)));
        const OwnedFd directory(TRY(open_place(top.get(), *nested)));
        OwnedFd fd(TRY(open_directory_in(directory.get(), nested->name)));
        TRY(verify_subvolume(fd.get(), nested->id));
        const int r = destroy_or_open_up(directory.get(), nested->name, fd.get(), nested->id);
        // An entry is entered once. If it still isn't empty at the second visit, the error is
        // returned, so the walk can't go round forever.
        if (r == -ENOTEMPTY && !nested->entered) {
            nested->entered = true;
            top = static_cast<OwnedFd &&>(fd);
            TRY(left.add_those_in(top.get(), nested->id));
            continue;
        }
        TRY(r);
        left.pop();
    }
    return 0;
}

static int remove_subvolume(int dir_fd, const char *name, BtrfsRemoveFlags flags) {
    OwnedFd fd(TRY(open_directory_in(dir_fd, name)));
    if (TRY(btrfs_is_subvol_at(fd.get(), "")) == 0)
        return -ENOTTY;
    // Read now, as destroy() needs it for the quota group when the subvolume is gone.
    uint64_t id;
    TRY(btrfs_subvol_get_id_fd(fd.get(), &id));
    if (!(flags & BTRFS_REMOVE_RECURSIVE))
        return destroy(dir_fd, name, id);
    const int r = destroy_or_open_up(dir_fd, name, fd.get(), id);
    if (r != -ENOTEMPTY)
        return r;
    TRY(remove_all_nested(static_cast<OwnedFd &&>(fd), id));
    return destroy(dir_fd, name, id);
}

int btrfs_subvol_remove_at(int dir_fd, const char *path, BtrfsRemoveFlags flags) {
    OwnedString name;
    const OwnedFd parent(
        TRY(chase_and_openat(dir_fd, path, CHASE_PARENT | CHASE_EXTRACT_FILENAME, O_CLOEXEC, Out(name))));
    TRY(btrfs_validate_subvolume_name(name.get()));
    struct stat status;
    if (fstat(parent.get(), &status) < 0)
        return -errno;
    return S_ISDIR(status.st_mode) ? remove_subvolume(parent.get(), name.get(), flags) : -EINVAL;
}
