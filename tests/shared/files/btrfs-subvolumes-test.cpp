// On a real file system in an image.
#include "basic/files/inode-flags.h"
#include "basic/files/subvolumes.h"
#include "basic/io/descriptor.h"
#include "basic/time/time-values.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/files/btrfs-quota-groups.h"
#include "shared/files/btrfs-snapshots.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/files/btrfs-trees.h"
#include "shared/files/tree-removal.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"

#include <atomic>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <thread>
#include <unistd.h>

namespace {

using std::filesystem::exists;

// Runs the test on an empty btrfs; its top is the argument.
void on_btrfs(const std::function<void(const std::string &top, int fd)> &test) {
    run_isolated({.namespaces = CLONE_NEWNS}, [&] {
        const FileSystemImage image("btrfs", 200);
        if (!image)
            GTEST_SKIP() << image.problem();
        // Declared after the image, so the descriptor is closed before the image is destroyed. The
        // tests use it as the base for relative paths.
        const OwnedFd top(open(image.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        test(image.path(), top.get());
    });
}

int is_subvolume(const std::string &path) { return btrfs_is_subvol_at(AT_FDCWD, path.c_str()); }

// Passes on the result unchanged: negative on failure, otherwise 0, or with
// BTRFS_SNAPSHOT_LOCK_BSD a descriptor that the caller has to close.
int snapshot(const std::string &from, const std::string &to, BtrfsSnapshotFlags flags) {
    return btrfs_subvol_snapshot_at_full(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), flags, nullptr,
                                         nullptr, nullptr);
}

int read_only(const std::string &path) {
    const OwnedFd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    return btrfs_subvol_get_read_only_fd(fd.get());
}

} // namespace

TEST(BtrfsSubvolumes, TellWhatTheyAre) {
    on_btrfs([](const std::string &top, int fd) {
        ASSERT_EQ(btrfs_subvol_make(fd, "a"), 0);
        ASSERT_EQ(mkdir((top + "/plain").c_str(), 0755), 0);
        EXPECT_EQ(is_subvolume(top + "/a"), 1);
        EXPECT_EQ(is_subvolume(top + "/plain"), 0);
        EXPECT_EQ(read_only(top + "/plain"), -EINVAL);
        EXPECT_EQ(read_only(top + "/a"), 0);
        EXPECT_EQ(btrfs_subvol_set_read_only_at(fd, "a", true), 0);
        // Asking for the state that is already there succeeds as well.
        EXPECT_EQ(btrfs_subvol_set_read_only_at(fd, "a", true), 0);
        EXPECT_EQ(read_only(top + "/a"), 1);

        uint64_t id, parent;
        BtrfsSubvolInfo info;
        ASSERT_EQ(btrfs_subvol_get_id(fd, "a", &id), 0);
        ASSERT_EQ(btrfs_subvol_get_info_fd(fd, id, &info), 0);
        EXPECT_TRUE(info.read_only);
        EXPECT_FALSE(cv_id128_is_null(info.uuid));
        // A subvolume made empty has no parent UUID, because it isn't a snapshot of another.
        EXPECT_TRUE(cv_id128_is_null(info.parent_uuid));
        // The clock moves on between creation and this line, so the times need only be close. As
        // doubles they can be subtracted in either order without wrapping around.
        EXPECT_NEAR(static_cast<double>(info.otime), static_cast<double>(now(CLOCK_REALTIME)), 60e6);
        EXPECT_EQ(btrfs_subvol_get_parent(fd, id, &parent), 0);
        // The parent of "a" is the top of the file system, and that one has no parent itself.
        EXPECT_EQ(btrfs_subvol_get_parent(fd, parent, &id), -ENXIO);

        dev_t device;
        // The number that stat gives for a file on btrfs is an anonymous one, so the real device
        // has to be asked for separately.
        EXPECT_EQ(btrfs_get_block_device_at(fd, "a", &device), 1);
        EXPECT_EQ(major(device), 7u); // the loop device below
        EXPECT_EQ(btrfs_get_block_device_at(AT_FDCWD, "/proc", &device), -ENOTTY);
        EXPECT_EQ(btrfs_subvol_get_id(AT_FDCWD, "/proc", &id), -ENOTTY);
    });
}

TEST(BtrfsSubvolumes, AreCopiedAndRemovedWithThoseInside) {
    on_btrfs([](const std::string &top, int fd) {
        for (const char *path : {"a", "a/inner", "a/inner/deep"})
            ASSERT_EQ(btrfs_subvol_make(fd, path), 0) << path;
        ASSERT_EQ(mkdir((top + "/a/plain").c_str(), 0755), 0);
        // Lies below an ordinary directory, so copying and removing must also search directories
        // that aren't subvolumes.
        ASSERT_EQ(btrfs_subvol_make(fd, "a/plain/other"), 0);
        std::ofstream(top + "/a/inner/deep/file") << "text";
        std::ofstream(top + "/a/plain/other/file") << "text";

        // A btrfs snapshot stops at inner subvolumes and leaves empty directories in their place,
        // so each one needs a snapshot of its own. They have to be put in before the outer copy
        // becomes read-only.
        const auto all = BTRFS_SNAPSHOT_RECURSIVE | BTRFS_SNAPSHOT_READ_ONLY;
        ASSERT_EQ(snapshot(top + "/a", top + "/copy", all), 0);
        for (const char *path : {"/copy", "/copy/inner", "/copy/inner/deep", "/copy/plain/other"})
            EXPECT_EQ(read_only(top + path), 1) << path;
        EXPECT_TRUE(exists(top + "/copy/inner/deep/file") && exists(top + "/copy/plain/other/file"));
        // One that lies within its own source isn't copied into itself.
        ASSERT_EQ(snapshot(top + "/a", top + "/a/within", BTRFS_SNAPSHOT_RECURSIVE), 0);
        EXPECT_EQ(is_subvolume(top + "/a/within/inner"), 1);
        EXPECT_FALSE(exists(top + "/a/within/within"));

        // What can't be copied whole isn't there at all.
        ASSERT_EQ(btrfs_subvol_make(fd, "fixed"), 0);
        ASSERT_EQ(mkdir((top + "/fixed/plain").c_str(), 0755), 0);
        ASSERT_EQ(btrfs_subvol_make(fd, "fixed/plain/inner"), 0);
        // Sets or clears the immutable flag on the directory in the middle; the second flag
        // argument is the mask, so other flags stay as they are.
        const auto fix = [&](unsigned flag) {
            return chattr_full(fd, "fixed/plain", flag, FS_IMMUTABLE_FL, nullptr, nullptr, {});
        };
        ASSERT_GE(fix(FS_IMMUTABLE_FL), 0);
        // The snapshot inherits the immutable directory, and nothing can be put into that, so the
        // inner copy fails after the outer one was made. The unfinished copy must be gone
        // afterwards.
        EXPECT_EQ(snapshot(top + "/fixed", top + "/half", all), -EPERM);
        EXPECT_FALSE(exists(top + "/half"));
        EXPECT_GE(fix(0), 0);

        // Inner subvolumes keep the copy from being removed unless that is asked for. With the
        // flag it works although all of them are read-only.
        EXPECT_EQ(btrfs_subvol_remove_at(fd, "copy", {}), -ENOTEMPTY);
        EXPECT_EQ(btrfs_subvol_remove_at(fd, "copy", BTRFS_REMOVE_RECURSIVE), 0);
        EXPECT_FALSE(exists(top + "/copy"));
        // An ordinary directory is refused even though there is a subvolume inside it.
        EXPECT_EQ(btrfs_subvol_remove_at(fd, "a/plain", BTRFS_REMOVE_RECURSIVE), -ENOTTY);
        mkdir((top + "/tree").c_str(), 0755);
        ASSERT_EQ(snapshot(top + "/a", top + "/tree/a", all), 0);
        // The removal starts at an ordinary directory and meets read-only subvolumes nested in
        // each other on its way.
        EXPECT_EQ(rm_rf_at(fd, "tree", REMOVE_TOP | REMOVE_ON_DISK | REMOVE_SUBVOLUMES), 0);
        EXPECT_FALSE(exists(top + "/tree"));
    });
}

// Whoever owns the tree exchanges a directory for a link to other people's subvolumes, over and over.
TEST(BtrfsSubvolumes, AreOnlyThoseThatWereFound) {
    on_btrfs([](const std::string &top, int fd) {
        mkdir((top + "/machines").c_str(), 0755);
        ASSERT_EQ(btrfs_subvol_make(fd, "machines/customer"), 0);
        std::ofstream(top + "/machines/customer/secret") << "text";
        std::atomic<bool> ends = false;
        // The exchange swaps both names in one step, so "own/x" is at one moment a directory and
        // at the next a link to "machines". It fails while either name is missing, which is why
        // its result is ignored.
        std::thread enemy([&] {
            while (!ends)
                renameat2(fd, "own/x", fd, "own/link", RENAME_EXCHANGE);
        });
        for (int i = 0; i < 150; i++) { // one that follows links is caught within 100
            ASSERT_EQ(btrfs_subvol_make(fd, "own"), 0);
            ASSERT_EQ(symlink("../machines", (top + "/own/link").c_str()), 0);
            mkdir((top + "/own/x").c_str(), 0755);
            // If "x" is the link just then, the path leads to machines/customer, which exists
            // already. The loop tries again until the call meets the directory.
            while (btrfs_subvol_make(fd, "own/x/customer") == -EEXIST)
                ;
            if (i % 2 == 0) {
                (void) snapshot(top + "/own", top + "/copy", BTRFS_SNAPSHOT_RECURSIVE);
                // The snapshot may fail under the swapping and leave no copy. With an error code
                // the iterator then is simply at its end instead of throwing.
                std::error_code missing;
                // The iterator doesn't follow links, so a file of this name would have been copied
                // into the tree itself.
                for (const auto &entry :
                     std::filesystem::recursive_directory_iterator(top + "/copy", missing))
                    EXPECT_TRUE(entry.path().filename() != "secret");
                (void) btrfs_subvol_remove_at(fd, "copy", BTRFS_REMOVE_RECURSIVE);
            }
            // Removal may fail while the names change places, so it is repeated until "own" is
            // gone; the next round makes it anew. After each failure the other subvolume must
            // still have its file.
            while (btrfs_subvol_remove_at(fd, "own", BTRFS_REMOVE_RECURSIVE) < 0)
                ASSERT_TRUE(exists(top + "/machines/customer/secret")) << i;
        }
        // Has to come before the join, which would otherwise wait for a loop that never ends.
        ends = true;
        enemy.join();
        EXPECT_TRUE(exists(top + "/machines/customer/secret"));
    });
}

TEST(BtrfsSubvolumes, MayLieDeepInEachOther) {
    on_btrfs([](const std::string &top, int fd) {
        OwnedFd place(dup(fd));
        for (int i = 0; i < 60; i++) {
            ASSERT_EQ(btrfs_subvol_make(place.get(), "a"), 0);
            ASSERT_EQ(mkdirat(place.get(), "a/b", 0755), 0);
            // The new directory is opened relative to the old one before reset closes that, so a
            // single descriptor stays open however deep the tree gets.
            place.reset(openat(place.get(), "a/b", O_RDONLY | O_CLOEXEC));
        }
        place.reset();
        // With 60 levels and 40 descriptors, code that keeps one open for each level would run
        // out. The tree is built before this limit applies.
        const struct rlimit few = {40, 40};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
        ASSERT_EQ(snapshot(top + "/a", top + "/copy", BTRFS_SNAPSHOT_RECURSIVE | BTRFS_SNAPSHOT_READ_ONLY),
                  0);
        // The third of the nested subvolumes: the copy itself, then "b/a", then "b/a" once more.
        EXPECT_EQ(read_only(top + "/copy/b/a/b/a"), 1);
        for (const char *name : {"a", "copy"})
            EXPECT_EQ(btrfs_subvol_remove_at(fd, name, BTRFS_REMOVE_RECURSIVE), 0) << name;
        EXPECT_FALSE(exists(top + "/a"));
    });
}

TEST(BtrfsSubvolumes, AreMadeFromOrdinaryDirectoriesOnRequest) {
    on_btrfs([](const std::string &top, int) {
        mkdir((top + "/plain").c_str(), 0700);
        ASSERT_EQ(chown((top + "/plain").c_str(), 1234, 1235), 0);
        std::ofstream(top + "/plain/file") << "text";
        // Two names for one file, so that the copies below can show whether they keep hard links.
        ASSERT_EQ(link((top + "/plain/file").c_str(), (top + "/plain/same").c_str()), 0);
        // An ordinary directory can't be the source of a snapshot; the copy has to be allowed by a
        // flag.
        EXPECT_EQ(snapshot(top + "/plain", top + "/copy", {}), -EISDIR);
        // The result is the descriptor that holds the lock, so the copy stays locked as long as
        // this object lives.
        const OwnedFd locked(
            snapshot(top + "/plain", top + "/copy",
                     BTRFS_SNAPSHOT_FALLBACK_COPY | BTRFS_SNAPSHOT_READ_ONLY | BTRFS_SNAPSHOT_LOCK_BSD));
        ASSERT_TRUE(locked);
        EXPECT_EQ(read_only(top + "/copy"), 1);
        EXPECT_TRUE(exists(top + "/copy/file"));
        // Such locks belong to the open file description, so a second open conflicts even within
        // the same process. LOCK_NB makes it fail at once instead of waiting.
        const OwnedFd second(open((top + "/copy").c_str(), O_RDONLY | O_CLOEXEC));
        EXPECT_EQ(flock(second.get(), LOCK_EX | LOCK_NB), -1);

        // Expects /tmp to be on something other than btrfs, where no subvolume can be made. The
        // copy then needs a second flag that permits an ordinary directory as the target.
        char elsewhere[] = "/tmp/copies-XXXXXX";
        ASSERT_TRUE(mkdtemp(elsewhere));
        const std::string target = std::string(elsewhere) + "/copy";
        EXPECT_EQ(snapshot(top + "/plain", target, BTRFS_SNAPSHOT_FALLBACK_COPY), -ENOTTY);
        EXPECT_EQ(snapshot(top + "/plain", target,
                           BTRFS_SNAPSHOT_FALLBACK_COPY | BTRFS_SNAPSHOT_FALLBACK_DIRECTORY),
                  0);
        EXPECT_TRUE(exists(target + "/file"));
        for (const std::string &copy : {top + "/copy", target}) {
            struct stat status;
            ASSERT_EQ(stat(copy.c_str(), &status), 0);
            // The mask removes the file type and leaves the permission bits; the top directory
            // must keep its mode and owner too.
            EXPECT_EQ(status.st_mode & 07777, 0700u) << copy;
            EXPECT_EQ(status.st_uid, 1234u) << copy;
            ASSERT_EQ(stat((copy + "/file").c_str(), &status), 0);
            // Both names must still lead to one inode. Copied separately, each would have a count
            // of 1.
            EXPECT_EQ(status.st_nlink, 2u) << copy << " still has the store of links";
        }
        std::filesystem::remove_all(elsewhere);
    });
}

TEST(BtrfsQuota, CountsTreesOfSubvolumes) {
    on_btrfs([](const std::string &top, int fd) {
        ASSERT_EQ(btrfs_subvol_make(fd, "a"), 0);
        const OwnedFd a(open((top + "/a").c_str(), O_RDONLY | O_CLOEXEC));
        BtrfsQuotaInfo quota;
        uint64_t id, group;
        ASSERT_EQ(btrfs_subvol_get_id_fd(a.get(), &id), 0);
        EXPECT_EQ(btrfs_qgroup_get_quota_fd(a.get(), 0, &quota), -ENODATA);
        // The id of a group holds its level in the upper 16 bits and a number in the lower 48,
        // here level 1 and number 7.
        EXPECT_EQ(btrfs_qgroup_create(fd, uint64_t{1} << 48 | 7), -ENOTCONN);
        ASSERT_EQ(btrfs_quota_enable_fd(fd, true), 0);
        // Enabling quotas starts a scan of what exists already, and the figures are complete only
        // after it.
        ASSERT_EQ(btrfs_quota_scan_wait(fd), 0);

        // The first call makes the group and returns 1, the second finds nothing to change and
        // returns 0.
        EXPECT_EQ(btrfs_subvol_auto_qgroup_fd(a.get(), 0, true), 1);
        EXPECT_EQ(btrfs_subvol_auto_qgroup_fd(a.get(), 0, true), 0);
        ASSERT_EQ(btrfs_subvol_find_subtree_qgroup(a.get(), 0, &group), 1);
        // Passing 0 stood for the subvolume of the descriptor, since its own id is found in the
        // group, at level 255.
        EXPECT_EQ(group, uint64_t{255} << 48 | id);
        EXPECT_EQ(btrfs_subvol_set_subtree_quota_limit_fd(a.get(), 0, 50 << 20), 0);
        ASSERT_EQ(btrfs_subvol_get_subtree_quota_fd(a.get(), 0, &quota), 0);
        EXPECT_EQ(quota.referenced_max, 50u << 20);
        // A limit that isn't set reads as the largest number.
        EXPECT_EQ(quota.exclusive_max, UINT64_MAX);

        // One below joins the group, and a copy gets a group and limits of its own.
        ASSERT_EQ(btrfs_subvol_make(fd, "a/inner"), 0);
        uint64_t *parents = nullptr, inner;
        ASSERT_EQ(btrfs_subvol_get_id(fd, "a/inner", &inner), 0);
        // Without the last argument the subvolume gets no group for a tree of its own and joins
        // that of "a" above it.
        EXPECT_EQ(btrfs_subvol_auto_qgroup_fd(fd, inner, false), 1);
        ASSERT_EQ(btrfs_qgroup_find_parents(fd, inner, &parents), 1);
        EXPECT_EQ(parents[0], group);
        // The array was allocated for the caller, who has to free it.
        free(parents);
        ASSERT_EQ(snapshot(top + "/a", top + "/copy", BTRFS_SNAPSHOT_QUOTA), 0);
        ASSERT_EQ(btrfs_subvol_get_subtree_quota((top + "/copy").c_str(), 0, &quota), 0);
        EXPECT_EQ(quota.referenced_max, 50u << 20);

        ASSERT_EQ(btrfs_subvol_remove_at(fd, "a", BTRFS_REMOVE_RECURSIVE | BTRFS_REMOVE_QUOTA), 0);
        // The group must go with the subvolume, or its id and limits would stay behind.
        EXPECT_EQ(btrfs_qgroup_get_quota_fd(fd, group, &quota), -ENODATA);
    });
    uint64_t group;
    // The level has to fit 16 bits and the number 48; both values here are the first that don't.
    EXPECT_EQ(btrfs_qgroupid_make(0x10000, 1, &group), -EINVAL);
    EXPECT_EQ(btrfs_qgroupid_make(0, uint64_t{1} << 48, &group), -EINVAL);
}

TEST(BtrfsExtents, LeadToThePlaceOnTheDevice) {
    on_btrfs([](const std::string &top, int fd) {
        const std::string content(1 << 20, 'x');
        const OwnedFd file(open((top + "/swap").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        uint64_t offset;
        int flags = FS_NOCOW_FL;
        // Without the flag against copy-on-write the data could move with the next write, so no
        // place is given. The flag has to be set while the file is empty.
        EXPECT_EQ(btrfs_get_file_physical_offset_fd(file.get(), &offset), -EINVAL);
        ASSERT_EQ(ioctl(file.get(), FS_IOC_SETFLAGS, &flags), 0);
        EXPECT_EQ(btrfs_get_file_physical_offset_fd(file.get(), &offset), -ENODATA);
        ASSERT_EQ(write(file.get(), content.data(), content.size()), static_cast<ssize_t>(content.size()));
        // Btrfs chooses the place only when it writes the data out; until then there is no extent
        // to find.
        ASSERT_EQ(fsync(file.get()), 0);
        ASSERT_EQ(btrfs_get_file_physical_offset_fd(file.get(), &offset), 0);

        dev_t device;
        ASSERT_EQ(btrfs_get_block_device_at(fd, "", &device), 1);
        const OwnedFd disk(open(("/dev/loop" + std::to_string(minor(device))).c_str(), O_RDONLY | O_CLOEXEC));
        ASSERT_TRUE(disk);
        std::string there(4096, 0);
        // Reads past the file system, straight from the device, to show that the offset is right.
        EXPECT_EQ(pread(disk.get(), there.data(), there.size(), static_cast<off_t>(offset)), 4096);
        EXPECT_EQ(there, std::string(4096, 'x'));

        // Of a file that begins within the data of another.
        ASSERT_EQ(pwrite(file.get(), std::string(4096, 'y').data(), 4096, 8192), 4096);
        const OwnedFd part(open((top + "/part").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        // Cloning between the two files requires that both have this flag.
        ASSERT_EQ(ioctl(part.get(), FS_IOC_SETFLAGS, &flags), 0);
        // The new file starts 8192 bytes into the extent of the other. Its offset must include
        // that distance, or the read would find "x" from the start of the extent instead of "y".
        const struct file_clone_range range = {file.get(), 8192, 8192, 0};
        ASSERT_EQ(ioctl(part.get(), FICLONERANGE, &range), 0);
        ASSERT_EQ(fsync(part.get()), 0);
        ASSERT_EQ(btrfs_get_file_physical_offset_fd(part.get(), &offset), 0);
        EXPECT_EQ(pread(disk.get(), there.data(), there.size(), static_cast<off_t>(offset)), 4096);
        EXPECT_EQ(there, std::string(4096, 'y'));
        EXPECT_EQ(btrfs_get_file_physical_offset_fd(fd, &offset), -EISDIR);
    });
}

TEST(BtrfsTrees, EndAtTheLastKey) {
    struct btrfs_ioctl_search_args args = {};
    // The smallest key equals the largest, so the range holds one last key and nothing can follow
    // it.
    args.key.min_objectid = args.key.max_objectid = args.key.min_offset = args.key.max_offset = UINT64_MAX;
    args.key.min_type = args.key.max_type = 255;
    EXPECT_EQ(btrfs_ioctl_search_args_compare(&args), 0);
    EXPECT_FALSE(btrfs_ioctl_search_args_inc(&args));
    args.key.min_type = 254;
    // The key counts like a number whose last part is the offset: that is at its maximum, so it
    // returns to 0 and carries into the type, 254 becoming 255. With offset 0 the smallest key is
    // below the largest again, hence -1.
    EXPECT_TRUE(btrfs_ioctl_search_args_inc(&args));
    EXPECT_EQ(args.key.min_type, 255u);
    EXPECT_EQ(args.key.min_offset, 0u);
    EXPECT_EQ(btrfs_ioctl_search_args_compare(&args), -1);
}
