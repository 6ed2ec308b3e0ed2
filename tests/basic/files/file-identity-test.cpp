/*
 * Checks how files, filesystems and devices are told apart and named. The identity questions are
 * asked twice, the second time with newer system calls refused, and the answers must agree.
 * Filesystem names and device numbers are converted in both directions, so that a value has to
 * survive the round trip. The last test checks that looking into a folder doesn't disturb someone
 * else who is reading it.
 */
#include "basic/files/file-identity.h"

#include "basic/files/device-paths.h"
#include "basic/files/directory-entries.h"
#include "basic/files/file-kinds.h"
#include "basic/files/filesystem-names.h"
#include "basic/files/mount-ids.h"
#include "basic/files/mount-points.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {

TEST(FileIdentity, WithAndWithoutTheNewerCalls) {
    // The mount below stays inside the case's own mount namespace.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/mnt"}}, [] {
        mkdir("/mnt/plain", 0755);
        // The bind mount gives /mnt the same device and inode numbers as /, so only the identity
        // of the mount can show that it isn't the root.
        ASSERT_EQ(mount("/", "/mnt", nullptr, MS_BIND, nullptr), 0); // here ".." is the same folder, too
        OwnedFdPair ends;
        ASSERT_EQ(pipe2(ends.fds, O_CLOEXEC), 0);
        // A duplicate shares its open file with the original and counts as the same. The two ends
        // of a pipe share an inode but are different open files, so comparing inodes wouldn't be
        // enough.
        const OwnedFd copy(dup(ends[0]));
        const auto ask = [&](const char *round) {
            EXPECT_EQ(path_is_root_at(AT_FDCWD, "/"), 1) << round;
            EXPECT_EQ(path_is_root_at(AT_FDCWD, "/mnt"), 0) << round;
            EXPECT_EQ(path_is_root_at(AT_FDCWD, "/proc/self/status"), 0) << round;
            EXPECT_EQ(same_fd(ends[0], copy.get()), 1) << round;
            EXPECT_EQ(same_fd(ends[0], ends[1]), 0) << round;
        };
        ask("as it is");
        // Errors differ on purpose: ENOSYS is what a kernel without the call returns, EPERM what a
        // sandbox may answer. The unrestricted round comes first because everything after this
        // line relies on the refusal.
        refuse_calls({{SYS_statx, ENOSYS}, {SYS_kcmp, EPERM}});
        ask("without statx() and kcmp()");
        struct statx status;
        EXPECT_EQ(statx_fallback(AT_FDCWD, "/", AT_STATX_FORCE_SYNC, STATX_MNT_ID, &status), 0);
        // Asking for the mount's ID succeeds without delivering it, so callers have to look at
        // stx_mask before using that field.
        EXPECT_EQ(status.stx_mask, STATX_BASIC_STATS) << "mounts can't be told";
        // A flag that the fallback can't honour is refused rather than ignored.
        EXPECT_EQ(statx_fallback(AT_FDCWD, "/", AT_SYMLINK_FOLLOW, STATX_MNT_ID, &status), -EOPNOTSUPP);
    });
}

TEST(FilesystemNames, ThereAndBack) {
    int known = 0;
    // The value is a run of names, each ended by a NUL, with an empty name at the end; strlen plus
    // one steps to the next.
    for (const char *name = filesystem_set_find("@known")->value; *name; name += strlen(name) + 1, known++) {
        const statfs_f_type_t *magics, *back;
        ASSERT_EQ(fs_type_from_string(name, &magics), 0) << name;
        // A name can stand for several magic numbers, and a zero ends the list early.
        for (int i = 0; i < 10 && magics[i]; i++) {
            const char *usual = fs_type_to_string(magics[i]);
            ASSERT_TRUE(usual) << name;
            ASSERT_EQ(fs_type_from_string(usual, &back), 0);
            // The usual name may differ from the one asked for, but its list must contain the same
            // number, and only once. All ten places are searched, unused ones included.
            EXPECT_EQ(std::count(back, back + 10, magics[i]), 1) << name << " and " << usual;
        }
    }
    // Guards against the loop ending early, and has to change along with the list of known names.
    EXPECT_EQ(known, 96);
    // Several names can share a magic number, and only one of them can come back: "ext2" gives a
    // number that reads as "ext4".
    for (const auto &[name, usual] :
         std::initializer_list<std::pair<const char *, const char *>>{{"ext2", "ext4"},
                                                                      {"nfs", "nfs4"},
                                                                      {"ncp", "ncpfs"},
                                                                      {"gfs", "gfs2"},
                                                                      {"fuseblk", "fuse"},
                                                                      {"devtmpfs", "tmpfs"},
                                                                      {"cpuset", "cgroup"},
                                                                      {"msdos", "vfat"},
                                                                      {"pvfs2", "orangefs"},
                                                                      {"smb3", "cifs"}}) {
        const statfs_f_type_t *magics;
        ASSERT_EQ(fs_type_from_string(name, &magics), 0);
        EXPECT_STREQ(fs_type_to_string(magics[0]), usual);
    }
    // Sets are found by their name with the "@", as in "@known" above.
    EXPECT_EQ(filesystem_set_find("network"), nullptr);
    EXPECT_EQ(path_is_network_fs("/proc"), 0);
    EXPECT_TRUE(fstype_is_network("fuse.sshfs"));
    EXPECT_TRUE(fstype_is_blockdev_backed("ext4"));
    EXPECT_FALSE(fstype_is_blockdev_backed("9p"));
}

TEST(DeviceNumbers, InTextsAndPaths) {
    // The device is what parsed must hold afterwards; for refused texts that is the 0 it started
    // with.
    struct Case {
        const char *text;
        int result;
        dev_t device;
    };
    // Majors have 12 bits and minors 20, so 4095:1048575 is the largest pair and 4096 is out of
    // range. That is reported differently from texts that are malformed.
    for (const auto &[text, result, device] :
         std::initializer_list<Case>{{"8:1", 0, makedev(8, 1)},
                                     {"4095:1048575", 0, makedev(4095, 1048575)},
                                     {"4096:0", -ERANGE, 0},
                                     {":1", -EINVAL, 0},
                                     {"8", -EINVAL, 0},
                                     {"8 :1", -EINVAL, 0}}) {
        dev_t parsed = 0;
        EXPECT_EQ(parse_devnum(text, &parsed), result) << text;
        EXPECT_EQ(parsed, device) << text;
    }
    // Device 0 selects the function for inaccessible nodes. Its path contains no numbers, yet
    // parsing must still give back the mode and device 0.
    for (const auto &[mode, device, path] : std::initializer_list<std::tuple<mode_t, dev_t, const char *>>{
             {S_IFBLK, makedev(8, 1), "/dev/block/8:1"}, {S_IFCHR, 0, "/run/corvane/inaccessible/chr"}}) {
        OwnedString made;
        EXPECT_EQ(device ? device_path_make_major_minor(mode, device, Out(made))
                         : device_path_make_inaccessible(mode, Out(made)),
                  0);
        EXPECT_STREQ(made.get(), path);
        mode_t parsed_mode;
        dev_t parsed;
        EXPECT_EQ(device_path_parse_major_minor(path, &parsed_mode, &parsed), 0);
        EXPECT_EQ(std::pair(parsed_mode, parsed), std::pair(mode, device));
    }
    // Paths have to be under /dev/ in plain form, without a trailing slash or "..", while "char-x"
    // names a group of devices instead of a path.
    for (const auto &[path, valid] :
         std::initializer_list<std::pair<const char *, bool>>{{"/dev/sda1", true},
                                                              {"/dev/sda1/", false},
                                                              {"/dev/../etc", false},
                                                              {"/etc/x", false},
                                                              {"char-x", true}})
        EXPECT_EQ(valid_device_allow_pattern(path), valid) << path;
}

// A hidden file and a backup file make the folder count as filled or empty, depending on the last
// argument.
TEST(EmptyFolders, AreToldWithoutMovingTheReader) {
    const ScratchFolder folder;
    EXPECT_EQ(dir_is_empty_at(AT_FDCWD, folder.path().c_str(), false), 1);
    folder.file(".hidden");
    folder.file("old.conf~");
    const OwnedDirectory reader(opendir(folder.path().c_str()));
    // The reader has four entries to go through: ".", ".." and the two files. The descriptor
    // passed in is the stream's own, so a check that moved its position would make readdir() end
    // too early or too late. The fifth round, with left at 0, expects the end.
    for (int left = 4; left >= 0; left--) {
        EXPECT_EQ(dir_is_empty_at(dirfd(reader.get()), nullptr, false), 0);
        EXPECT_EQ(dir_is_empty_at(dirfd(reader.get()), nullptr, true), 1);
        EXPECT_EQ(readdir(reader.get()) != nullptr, left > 0);
    }
}

} // namespace
