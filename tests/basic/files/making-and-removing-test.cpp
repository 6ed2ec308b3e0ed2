/*
 * Checks functions that make, replace, change and remove files, by looking at what is on the disk
 * afterwards and not only at their results. Many come in pairs of calls, where the first changes
 * something and the second must find nothing left to do. Umask, user and environment belong to the
 * whole process, so the cases that change them do it in a child. Cases that need root or a feature
 * of the file system are skipped where that is missing.
 */
#include "basic/files/making-and-removing.h"

#include "basic/files/extended-attributes.h"
#include "basic/files/file-opening.h"
#include "basic/files/inode-flags.h"
#include "basic/files/link-targets.h"
#include "basic/files/ownership.h"
#include "basic/files/share-names.h"
#include "basic/files/subvolumes.h"
#include "basic/files/temporary-names.h"
#include "basic/io/descriptor.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <linux/fs.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// As for chown(), all bits set means that this owner or group stays as it is.
constexpr uid_t SAME_UID = static_cast<uid_t>(-1);
constexpr gid_t SAME_GID = static_cast<gid_t>(-1);

// The permission bits with set-id and sticky, of a link itself and not its target. A file that
// cannot be read about gives 0.
mode_t mode_of(const std::string &path) {
    struct stat status;
    return lstat(path.c_str(), &status) < 0 ? 0 : status.st_mode & 07777;
}

TEST(Ownership, NeverOpensAFileWiderOnTheWay) {
    if (geteuid() != 0)
        GTEST_SKIP() << "changing owners needs root";
    const ScratchFolder folder;
    const std::string path = folder.file("file");
    ASSERT_EQ(chmod(path.c_str(), 04755), 0);
    // The kernel takes the set-id bit away with the owner.
    EXPECT_EQ(chmod_and_chown(path.c_str(), MODE_INVALID, 65534, SAME_GID), 1);
    // No mode was asked for, so the set-id bit has to be put back after the change of owner.
    EXPECT_EQ(mode_of(path), 04755u);
    EXPECT_EQ(chmod_and_chown(path.c_str(), 0640, SAME_UID, SAME_GID), 1);
    // Mode and owner are already so, hence 0 for nothing changed.
    EXPECT_EQ(chmod_and_chown(path.c_str(), 0640, 65534, SAME_GID), 0);
    // A mode that names a file type must fit the file, and this one is no folder.
    EXPECT_EQ(chmod_and_chown(path.c_str(), S_IFDIR | 0640, SAME_UID, SAME_GID), -EINVAL);
    const OwnedFd fd(open(path.c_str(), O_RDWR | O_CLOEXEC));
    // Changing the user cannot be undone, so a child does it. As the file's owner it may change
    // the mode, but it may not give the file to root.
    run_in_child([&] {
        ASSERT_EQ(setuid(65534), 0);
        EXPECT_EQ(fchmod_and_chown(fd.get(), 0606, 0, SAME_GID), -EPERM);
    });
    // Before the owner changes, the mode is cut to what old and new have in common: 0640 & 0606 is
    // 0600. The refused change of owner leaves it there, so neither side ever had more than it
    // should.
    EXPECT_EQ(mode_of(path), 0600u);
}

TEST(MakingFiles, ReplacesAtOnceAndLeavesNothingBehind) {
    const ScratchFolder folder;
    const std::string link = folder.file("link"), target = folder.path("other/file"),
                      directory = folder.folder("folder");
    // A plain file is in the way, and this function only accepts a link that already says the
    // same.
    EXPECT_EQ(symlink_idempotent("x", link.c_str(), false), -EEXIST);
    // The target is never made, as a link may lead nowhere. The relative form is counted from the
    // folder the link is in, which gives "other/file".
    for (const auto &[from, relative, expected] :
         std::initializer_list<std::tuple<std::string, bool, std::string>>{{target, false, target},
                                                                           {target, true, "other/file"}}) {
        // The first round replaces a plain file, the second the link from the first round.
        EXPECT_EQ(symlinkat_atomic_full(from.c_str(), AT_FDCWD, link.c_str(), relative), 0);
        OwnedString read;
        EXPECT_EQ(readlink_malloc(link.c_str(), Out(read)), 0);
        EXPECT_EQ(read.get(), expected);
        EXPECT_EQ(symlink_idempotent(from.c_str(), link.c_str(), relative), 0);
    }
    // Files, links and pipes are replaced, a folder is not.
    EXPECT_EQ(symlinkat_atomic_full("x", AT_FDCWD, directory.c_str(), false), -EISDIR);
    EXPECT_EQ(mkfifoat_atomic(AT_FDCWD, link.c_str(), 0600), 0);
    EXPECT_GE(touch_file(folder.path("a/b").c_str(), true, 1000000, SAME_UID, SAME_GID, 0), 0);
    // The last argument above was 0, and the new file has 0644 all the same.
    EXPECT_EQ(mode_of(folder.path("a/b")), 0644u);
    EXPECT_EQ(open_mkdir_at(AT_FDCWD, link.c_str(), O_CLOEXEC, 0755), -EEXIST);
    // No temporary name from the replacements is left over.
    EXPECT_EQ(folder.names(), "a folder link");
}

TEST(RemovingFiles, FreesWhatNobodyElseNames) {
    const ScratchFolder folder;
    const std::string path = folder.file("a", std::string(100000, 'x')), other = folder.path("b");
    ASSERT_EQ(link(path.c_str(), other.c_str()), 0);
    const OwnedFd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    // Another name still leads to the same file, so erasing must leave the content alone.
    EXPECT_EQ(unlinkat_deallocate(AT_FDCWD, path.c_str(), UNLINK_ERASE), 0);
    EXPECT_EQ(text_of_file(other), std::string(100000, 'x'));
    EXPECT_EQ(unlinkat_deallocate(AT_FDCWD, other.c_str(), UNLINK_ERASE), 0);
    char first = 'x';
    // The open descriptor keeps the file alive after its last name is gone. Either it is now empty
    // or its start reads as zero; an 'x' would mean that the data still takes up space.
    EXPECT_TRUE(pread(fd.get(), &first, 1, 0) == 0 || first == 0) << "space that is still held";

    folder.folder("1/2/3/4");
    folder.file("1/file");
    // The last part of the path need not exist. Folders 4 and 3 go, and 1/2 stays because it is
    // the place to stop.
    EXPECT_EQ(rmdir_parents(folder.path("1/2/3/4/gone").c_str(), folder.path("1/2").c_str()), 0);
    EXPECT_EQ(folder.names("1"), "2 file");
    EXPECT_EQ(folder.names("1/2"), "");
    // Now 1/2 is removed, and then the file in "1" stops the way up.
    EXPECT_EQ(rmdir_parents(folder.path("1/2/gone").c_str(), folder.path().c_str()), -ENOTEMPTY);
    EXPECT_EQ(folder.names("1"), "file");
}

TEST(Subvolumes, OrFoldersWithTheSameMode) {
    run_in_child([] {
        const ScratchFolder folder;
        umask(077);
        EXPECT_GE(btrfs_subvol_make_fallback(AT_FDCWD, folder.path("new").c_str(), 0755), 0);
        // The umask applies to either kind: 0755 without 077 is 0700.
        EXPECT_EQ(mode_of(folder.path("new")), 0700u);
        EXPECT_EQ(btrfs_subvol_make_fallback(AT_FDCWD, folder.path("none/new").c_str(), 0755), -ENOENT);
        // umask() returns the former value, which shows that the calls above left it as it was.
        EXPECT_EQ(umask(0), 077u);
    });
}

TEST(ExtendedAttributes, OfAnyLengthThroughAnyDescriptor) {
    const ScratchFolder folder;
    const std::string path = folder.file("file"), value(2000, 'v');
    // A descriptor from O_PATH is refused by the plain calls for attributes, so both kinds are
    // tried.
    const OwnedFd named(open(path.c_str(), O_PATH | O_CLOEXEC)),
        opened(open(path.c_str(), O_RDWR | O_CLOEXEC));
    // SIZE_MAX stands for the length of the text, which comes back as 2000 below.
    const int r = xsetxattr(named.get(), nullptr, "user.long", value.c_str(), SIZE_MAX, 0);
    if (r == -EOPNOTSUPP)
        GTEST_SKIP() << "this file system has none";
    ASSERT_EQ(r, 0);
    for (const int fd : {named.get(), opened.get()}) {
        OwnedString read;
        EXPECT_EQ(getxattr_at_malloc(fd, nullptr, "user.long", 0, Out(read)), 2000);
        EXPECT_EQ(read.get(), value);
        EXPECT_EQ(getxattr_at_malloc(fd, "", "user.long", 0, Out(read)), -EINVAL);
    }
    // The length is given because the second value holds a zero byte. Read as a C string it would
    // pass for "no", but it has to be refused.
    for (const auto &[text, result] :
         {std::pair{std::string("yes"), 1}, std::pair{std::string("no\0", 3), -EINVAL}}) {
        EXPECT_EQ(xsetxattr(opened.get(), nullptr, "user.bool", text.data(), text.size(), 0), 0);
        EXPECT_EQ(getxattr_at_bool(AT_FDCWD, path.c_str(), "user.bool", 0), result);
    }
    usec_t made;
    EXPECT_EQ(fd_setcrtime(opened.get(), 1234), 0);
    // Set through one descriptor and read through the other, as the time belongs to the file.
    EXPECT_EQ(fd_getcrtime_at(named.get(), nullptr, 0, &made), 0);
    EXPECT_EQ(made, 1234u);
}

TEST(InodeFlags, ChangeUnderAMask) {
    const ScratchFolder folder;
    const std::string path = folder.file("file"), pipe = folder.path("pipe");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // A pipe has no such flags.
    EXPECT_EQ(chattr_full(AT_FDCWD, pipe.c_str(), 0, FS_NODUMP_FL, nullptr, nullptr, ChattrFlags{}), -ENOTTY);
    unsigned flags, previous, now;
    if (read_attr_path(path.c_str(), &flags) < 0)
        GTEST_SKIP() << "this file system has none";
    // All bits are set in the value, but only the one in the mask may change. Some file systems
    // let flags be read but not set, hence the second way out.
    const int r =
        chattr_full(AT_FDCWD, path.c_str(), ~0u, FS_NODUMP_FL, &previous, &now, CHATTR_FALLBACK_BITWISE);
    if (r < 0)
        GTEST_SKIP() << "this file system keeps none";
    EXPECT_EQ(r, 1);
    EXPECT_EQ(std::pair(previous, now), std::pair(flags, flags | FS_NODUMP_FL));
    // The flag is set already, so the result is 0. Clearing it afterwards gives back the flags
    // from the start.
    EXPECT_EQ(
        chattr_full(AT_FDCWD, path.c_str(), FS_NODUMP_FL, FS_NODUMP_FL, nullptr, nullptr, ChattrFlags{}), 0);
    EXPECT_EQ(chattr_full(AT_FDCWD, path.c_str(), 0, FS_NODUMP_FL, nullptr, &now, ChattrFlags{}), 1);
    EXPECT_EQ(now, flags);
}

TEST(ShareNames, HostServiceAndPath) {
    struct Case {
        const char *text;
        int result;
        const char *host, *service, *path;
    };
    // Both kinds of slash are taken, and doubled or trailing ones vanish from the path. A share
    // alone has no path, but with a slash after it a path must follow.
    for (const auto &[text, result, host, service, path] :
         std::initializer_list<Case>{{"//host/share/a//b/", 0, "host", "share", "a/b"},
                                     {"\\\\host\\share\\a\\b", 0, "host", "share", "a/b"},
                                     {"//host/share", 0, "host", "share", nullptr},
                                     {"//host/share/", -EINVAL, nullptr, nullptr, nullptr},
                                     {"//host/share/../x", -EINVAL, nullptr, nullptr, nullptr},
                                     {"//host", -EINVAL, nullptr, nullptr, nullptr},
                                     {"host/share", -EINVAL, nullptr, nullptr, nullptr}}) {
        // New for each case, so a refused text has to leave all three null.
        OwnedString found[3];
        EXPECT_EQ(parse_cifs_service(text, Out(found[0]), Out(found[1]), Out(found[2])), result) << text;
        EXPECT_STREQ(found[0].get(), host) << text;
        EXPECT_STREQ(found[1].get(), service) << text;
        EXPECT_STREQ(found[2].get(), path) << text;
    }
}

TEST(TemporaryFolder, IsWhatTheEnvironmentSaysIfThatWillDo) {
    run_in_child([] {
        const ScratchFolder folder;
        // A relative path or a missing folder in TMPDIR is no error; /tmp is used instead.
        for (const auto &[value, expected] : std::initializer_list<std::pair<std::string, std::string>>{
                 {folder.path(), folder.path()}, {"relative", "/tmp"}, {folder.path("none"), "/tmp"}}) {
            setenv("TMPDIR", value.c_str(), 1);
            const char *found = nullptr;
            EXPECT_EQ(tmp_dir(&found), 0);
            EXPECT_EQ(found, expected);
        }
    });
}

} // namespace
