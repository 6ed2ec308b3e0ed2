/*
 * Checks the operations that change images: clone, rename, remove, read-only and limit, and the
 * locks that guard them. Machines are put on a real ext4 or btrfs file system mounted at
 * /var/lib/machines, because flags, sparse files and subvolumes depend on it. Tests look an image
 * up, change it through its object and then check both the object and the files. Settings in /etc
 * and root hashes beside the image have to follow it through these changes.
 */
#include "shared/images/image-changes.h"

#include "basic/files/inode-flags.h"
#include "basic/files/subvolumes.h"
#include "shared/files/btrfs-quota-groups.h"
#include "shared/images/image-locks.h"
#include "tests/support/device-tree.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/stat.h>

namespace {

using std::filesystem::exists;

// The machines lie on a file system of the given type.
void with_machines(const char *type, const std::function<void()> &body) {
    // The mount has to come after /var/lib has been emptied, or it would be hidden. Where the file
    // system can't be made, the skip returns before the body runs.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/var/lib"}, .writable = {"/etc"}}, [&] {
        const FileSystemImage files(type, 120);
        if (!files)
            GTEST_SKIP() << files.problem();
        std::filesystem::create_directory("/var/lib/machines");
        ASSERT_EQ(mount(files.path().c_str(), "/var/lib/machines", nullptr, MS_BIND, nullptr), 0);
        body();
    });
}

OwnedImage find(const char *name) {
    OwnedImage image;
    EXPECT_EQ(image_find(IMAGE_MACHINE, name, nullptr, Out(image)), 1) << name;
    return image;
}

bool immutable(const char *path) {
    // Stays 0 if the flags can't be read, so that a failed read counts as not immutable and is
    // reported besides.
    unsigned flags = 0;
    EXPECT_EQ(read_attr_path(path, &flags), 0) << path;
    return flags & FS_IMMUTABLE_FL;
}

// The name decides where settings and root hash go, the file decides the kind of image: "disk.raw"
// gives a raw image, "tree/file" a directory.
void put_machine(const std::string &name, const std::string &file) {
    put_file("/var/lib/machines/" + file, "content");
    put_file("/etc/corvane/pellux/" + name + ".pellux", "settings");
    put_file("/var/lib/machines/" + name + ".roothash", "hash");
}

} // namespace

TEST(ImageChanges, TakeWhatBelongsToTheImageAlong) {
    with_machines("ext4", [] {
        put_machine("disk", "disk.raw");
        put_machine("tree", "tree/file");
        OwnedImage disk = find("disk"), tree = find("tree");
        // Raw file and directory go through the same steps, though they are made read-only in
        // different ways.
        for (Image *image : {disk.get(), tree.get()}) {
            const std::string old_name = image->name, name = "new-" + old_name;
            // Set first, so that cloning and renaming have to cope with a read-only source.
            ASSERT_EQ(image_read_only(image, true), 0);
            EXPECT_EQ(image_clone(image, (old_name + "-copy").c_str(), true), 0);
            // The copy already has this name, and a rename must not replace it.
            EXPECT_EQ(image_rename(image, (old_name + "-copy").c_str()), -EEXIST);
            ASSERT_EQ(image_rename(image, name.c_str()), 0);
            // A rename also updates the object, which can therefore be used for further changes.
            EXPECT_EQ(image->name, name);
            EXPECT_FALSE(exists("/etc/corvane/pellux/" + old_name + ".pellux"));
            for (const std::string &same : {name, old_name + "-copy"}) {
                EXPECT_TRUE(find(same.c_str())->read_only) << same;
                EXPECT_EQ(text_of_file("/etc/corvane/pellux/" + same + ".pellux"), "settings");
                EXPECT_EQ(text_of_file("/var/lib/machines/" + same + ".roothash"), "hash");
            }
            // Neither kind has a quota group on ext4, so there is nothing that could hold a limit.
            EXPECT_EQ(image_set_limit(image, 1 << 20), -EOPNOTSUPP);
        }
        // A directory is read-only by its immutable flag, whereas a raw file just loses its write
        // permissions, as the mode 0444 below shows.
        EXPECT_TRUE(immutable("/var/lib/machines/new-tree") && immutable("/var/lib/machines/tree-copy"));
        EXPECT_EQ(text_of_file("/var/lib/machines/tree-copy/file"), "content");
        struct stat status;
        ASSERT_EQ(stat("/var/lib/machines/disk-copy.raw", &status), 0);
        EXPECT_EQ(status.st_mode & 07777, 0444u);
        ASSERT_EQ(image_read_only(disk.get(), false), 0);
        EXPECT_FALSE(find("new-disk")->read_only);
        // A copy must not be open to more users than its source, so the mode 0600 has to carry
        // over.
        ASSERT_EQ(chmod(disk->path, 0600), 0);
        ASSERT_EQ(image_clone(disk.get(), "secret", false), 0);
        ASSERT_EQ(stat("/var/lib/machines/secret.raw", &status), 0);
        EXPECT_EQ(status.st_mode & 07777, 0600u);

        // Three of these are still read-only; removal has to lift the immutable flag of the trees
        // itself.
        for (const char *name : {"new-disk", "disk-copy", "secret", "new-tree", "tree-copy"})
            EXPECT_EQ(image_remove(find(name).get()), 0) << name;
        // Nothing may be left behind, neither settings, root hashes nor lock files. Only
        // "lost+found" belongs to ext4 itself.
        for (const char *folder : {"/var/lib/machines", "/etc/corvane/pellux", "/run/corvane/pellux/locks"})
            for (const auto &left : std::filesystem::directory_iterator(folder))
                EXPECT_EQ(left.path().filename(), "lost+found");
    });
}

TEST(ImageChanges, ClonesAreAsSmallAndOnTheDisk) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/var/lib"}, .writable = {"/etc"}}, [&] {
        // Made here and not by with_machines, because the test needs the object to look at the
        // disk later.
        FileSystemImage files("ext4", 60);
        if (!files)
            GTEST_SKIP() << files.problem();
        std::filesystem::create_directory("/var/lib/machines");
        ASSERT_EQ(mount(files.path().c_str(), "/var/lib/machines", nullptr, MS_BIND, nullptr), 0);
        put_machine("disk", "disk.raw");
        put_machine("tree", "tree/file");
        // The raw image seems to be 1 GiB large on a file system of 60 MiB. Cloning can only
        // succeed if the holes are kept as holes.
        std::filesystem::resize_file("/var/lib/machines/disk.raw", 1 << 30);
        for (const char *name : {"disk", "tree"})
            ASSERT_EQ(image_clone(find(name).get(), (std::string(name) + "-copy").c_str(), false), 0);
        // The copies are read from the state after a power cut, so content, root hash and size
        // have to be on the disk by the time image_clone returns.
        const std::string after = files.after_power_cut();
        EXPECT_EQ(text_of_file(after + "/tree-copy/file"), "content");
        EXPECT_EQ(text_of_file(after + "/disk-copy.roothash"), "hash");
        EXPECT_EQ(std::filesystem::file_size(after + "/disk-copy.raw"), 1u << 30);
    });
}

TEST(ImageChanges, KeepToSubvolumes) {
    with_machines("btrfs", [] {
        ASSERT_EQ(btrfs_subvol_make(AT_FDCWD, "/var/lib/machines/a"), 0);
        // A subvolume within the image, which a plain removal of the directory tree would stumble
        // over.
        ASSERT_EQ(btrfs_subvol_make(AT_FDCWD, "/var/lib/machines/a/inner"), 0);
        ASSERT_EQ(btrfs_quota_enable("/var/lib/machines", true), 0);
        const OwnedImage a = find("a");
        EXPECT_EQ(image_set_limit(a.get(), 1 << 24), 0);
        // The clone of a subvolume is one too, not a directory with copied files.
        EXPECT_EQ(image_clone(a.get(), "b", true), 0);
        const OwnedImage b = find("b");
        EXPECT_EQ(b->type, IMAGE_SUBVOLUME);
        EXPECT_TRUE(b->read_only);
        EXPECT_EQ(image_read_only(b.get(), false), 0);
        EXPECT_EQ(image_rename(b.get(), "c"), 0);
        EXPECT_FALSE(find("c")->read_only);
        // Changing the clone must not touch the limit of its source.
        EXPECT_EQ(find("a")->limit, 1u << 24);
        // The object follows its rename, so this removes "c".
        EXPECT_EQ(image_remove(b.get()), 0);
        EXPECT_EQ(image_remove(a.get()), 0);
        EXPECT_FALSE(exists("/var/lib/machines/a") || exists("/var/lib/machines/c"));
    });
}

TEST(ImageChanges, LeaveTheHostAndOthersWorkAlone) {
    with_machines("ext4", [] {
        const OwnedImage host = find(".host");
        // The running system is refused by every one of these operations before anything is
        // changed.
        for (const int r : {image_remove(host.get()), image_rename(host.get(), "x"),
                            image_read_only(host.get(), true), image_set_limit(host.get(), 1)})
            EXPECT_EQ(r, -EROFS);
        put_machine("disk", "disk.raw");
        const OwnedImage disk = find("disk");
        EXPECT_EQ(image_rename(disk.get(), "a/b"), -EINVAL);

        OwnedLockFile global, local, name;
        // A shared lock on the image is enough to stop its removal, which needs an exclusive one.
        // The second lock reserves a name that no image has yet.
        ASSERT_EQ(image_path_lock(disk->path, LOCK_SH | LOCK_NB, &global, &local), 0);
        ASSERT_EQ(image_name_lock("taken", LOCK_EX | LOCK_NB, &name), 0);
        // The lock is the process's own, so that somebody else has to try.
        run_in_child([&] {
            EXPECT_EQ(image_remove(disk.get()), -EBUSY);
            // The source could be read, but the new name is locked.
            EXPECT_EQ(image_clone(disk.get(), "taken", false), -EBUSY);
            // A hard link gives the same file a second path. The lock has to be found through the
            // file and not just its path, so an exclusive lock fails here too, while a shared one
            // goes along with the shared lock held outside.
            ASSERT_EQ(link("/var/lib/machines/disk.raw", "/var/lib/machines/other.raw"), 0);
            OwnedLockFile second_global, second_local;
            EXPECT_EQ(image_path_lock("/var/lib/machines/other.raw", LOCK_EX | LOCK_NB, &second_global,
                                      &second_local),
                      -EBUSY);
            EXPECT_EQ(image_path_lock("/var/lib/machines/other.raw", LOCK_SH | LOCK_NB, &second_global,
                                      &second_local),
                      0);
        });
        EXPECT_TRUE(exists(disk->path));
    });
}

TEST(ImageLocks, AreLeftOutWhereNothingCanChange) {
    with_machines("ext4", [] {
        OwnedLockFile global, local;
        // The host can't be locked exclusively, while a shared lock succeeds without creating a
        // lock file, as the empty paths show.
        EXPECT_EQ(image_path_lock("/", LOCK_EX, &global, &local), -EBUSY);
        EXPECT_EQ(image_path_lock("/", LOCK_SH, &global, &local), 0);
        EXPECT_FALSE(global.path || local.path);
        EXPECT_EQ(image_path_lock("relative", LOCK_SH, &global, &local), -EINVAL);
        // LOCK_NB alone doesn't say whether the lock is shared or exclusive.
        EXPECT_EQ(image_path_lock("/run", LOCK_NB, &global, &local), -EINVAL);
        EXPECT_EQ(image_name_lock(".host", LOCK_EX, &local), -EBUSY);

        put_file("/var/lib/machines/disk.raw", "");
        // With MS_BIND the remount makes just this mount read-only, not the file system below it.
        ASSERT_EQ(mount(nullptr, "/var/lib/machines", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
        EXPECT_EQ(image_path_lock("/var/lib/machines/disk.raw", LOCK_EX, &global, &local), -EROFS);
        EXPECT_EQ(image_path_lock("/var/lib/machines/disk.raw", LOCK_SH, &global, &local), 0);
        // The local lock file would lie on the read-only mount and is left out, but the global one
        // is still taken.
        EXPECT_TRUE(global.path && !local.path);
        // Released before the objects are used again, so that the last check sees only what the
        // next call sets.
        release_lock_file(&global);

        // Switches locking off: even the exclusive lock that failed with -EROFS now succeeds, and
        // no lock file is made.
        setenv("CORVANE_PELLUX_LOCK", "0", 1);
        EXPECT_EQ(image_path_lock("/var/lib/machines/disk.raw", LOCK_EX, &global, &local), 0);
        EXPECT_FALSE(global.path || local.path);
    });
}
