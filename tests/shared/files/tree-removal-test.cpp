/*
 * Checks the removal of trees and single entries: what goes, what has to stay, and which error
 * tells about it. Most cases build a small tree in a scratch folder, remove part of it and compare
 * the names that are left. Two protections run through them: without REMOVE_ON_DISK nothing on a
 * disk may go, and neither links nor mounts lead the removal out of its tree. The last cases deal
 * with trees deeper than the descriptors or path lengths allow, and with one that is moved while
 * it is being emptied.
 */
#include "basic/files/file-kinds.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "shared/files/tree-removal.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <errno.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/inotify.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr RemoveFlags ALL = REMOVE_TOP | REMOVE_ON_DISK;

int rm_rf(const std::string &path, RemoveFlags flags) { return rm_rf_at(AT_FDCWD, path.c_str(), flags); }

// The link leads out of the tree to a folder with a file. If removal followed it, target/kept
// would be gone.
void make_tree(const ScratchFolder &folder) {
    folder.file("tree/a/b/file", "text");
    folder.file("tree/.hidden");
    folder.folder("tree/empty");
    folder.file("target/kept");
    folder.link("tree/a/link", folder.path("target"));
}

TEST(TreeRemoval, WhatGoesAndWhatStays) {
    // Without REMOVE_TOP the named folder is only emptied, and a file stays. With REMOVE_DIRS_ONLY
    // the empty folder goes, while everything that holds a file remains. The combination with
    // REMOVE_SUBVOLUMES is refused before anything is touched, so "empty" is still listed there. A
    // null tree means that there is nothing left to list.
    const struct {
        const char *path;
        RemoveFlags flags;
        int result;
        const char *top, *tree; // what is there afterwards
    } cases[] = {
        {"tree", ALL, 0, "target", nullptr},
        {"tree", REMOVE_ON_DISK, 0, "target tree", ""},
        {"tree", ALL | REMOVE_DIRS_ONLY, -ENOTEMPTY, "target tree", ".hidden a"},
        {"tree", ALL | REMOVE_DIRS_ONLY | REMOVE_SUBVOLUMES, -EINVAL, "target tree", ".hidden a empty"},
        {"tree/a/link", ALL, 0, "target tree", ".hidden a empty"},
        {"tree/.hidden", ALL, 0, "target tree", "a empty"},
        {"tree/.hidden", REMOVE_ON_DISK, 0, "target tree", ".hidden a empty"},
        {"missing", ALL, -ENOENT, "target tree", ".hidden a empty"},
        {"missing", ALL | REMOVE_IGNORE_MISSING, 0, "target tree", ".hidden a empty"},
    };
    for (const auto &[path, flags, result, top, tree] : cases) {
        // Each case gets a new tree, since the one before may have removed its own.
        const ScratchFolder folder;
        make_tree(folder);
        // Compared after the call, this shows descriptors left open, on the paths that fail as
        // well.
        const auto before = open_descriptors();
        EXPECT_EQ(rm_rf(folder.path(path), flags), result) << path << " " << flags;
        EXPECT_EQ(open_descriptors(), before);
        EXPECT_EQ(folder.names(), top) << path << " " << flags;
        EXPECT_EQ(folder.names("target"), "kept");
        if (tree) {
            EXPECT_EQ(folder.names("tree"), tree) << path << " " << flags;
        }
    }
}

TEST(TreeRemoval, NeverTheRootDirectoryOrADiskByMistake) {
    const ScratchFolder folder;
    make_tree(folder);
    // The last two don't look like the root directory but lead there, so comparing the text with
    // "/" wouldn't be enough.
    for (const char *root : {"/", "/proc/..", "//"})
        EXPECT_THAT(errors_of([&] { EXPECT_EQ(rm_rf(root, {}), -EPERM); }),
                    testing::HasSubstr("Attempted to remove entire root file system"));
    // On a file system in memory the removal would be allowed, and there would be nothing to
    // check.
    if (path_is_temporary_fs(folder.path().c_str()) > 0)
        GTEST_SKIP() << "/tmp isn't on a disk";
    errors_of([&] {
        // REMOVE_ON_DISK is left out, so both a folder and a single file have to be refused. The
        // message that goes with it is kept out of the test's output.
        EXPECT_EQ(rm_rf(folder.path("tree"), REMOVE_TOP), -EPERM);
        EXPECT_EQ(rm_rf(folder.path("tree/.hidden"), REMOVE_TOP), -EPERM);
    });
    EXPECT_EQ(folder.names("tree"), ".hidden a empty");
}

TEST(TreeRemoval, MountsAreNotEntered) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/mnt"}}, [] {
        // Each call gives 0 or -1, so the sum is 0 only if all three succeeded.
        ASSERT_EQ(
            mkdir("/mnt/tree", 0755) + mkdir("/mnt/tree/mounted", 0755) + mkdir("/mnt/tree/plain", 0755), 0);
        ASSERT_EQ(mount("t", "/mnt/tree/mounted", "tmpfs", 0, nullptr), 0);
        ASSERT_EQ(mkdir("/mnt/tree/mounted/kept", 0755), 0);
        // The mounted folder can't go, and so its parent can't either. The plain one beside it is
        // removed all the same, before the error is returned.
        EXPECT_EQ(rm_rf("/mnt/tree", REMOVE_TOP), -ENOTEMPTY);
        EXPECT_EQ(access("/mnt/tree/mounted/kept", F_OK), 0);
        EXPECT_LT(access("/mnt/tree/plain", F_OK), 0);
    });
}

TEST(TreeRemoval, MissingRights) {
    const ScratchFolder folder;
    make_tree(folder);
    // Root can remove entries whatever the mode says. The file is put back afterwards for the
    // steps below.
    if (getuid() == 0) { // who needs none, also in other people's trees
        ASSERT_EQ(chown(folder.path("tree/a/b").c_str(), 1, 1), 0);
        ASSERT_EQ(chmod(folder.path("tree/a/b").c_str(), 0555), 0);
        EXPECT_EQ(rm_rf(folder.path("tree/a/b"), REMOVE_ON_DISK | REMOVE_FIX_MODE), 0);
        EXPECT_FALSE(folder.has("tree/a/b/file"));
        folder.file("tree/a/b/file");
    }
    // Without the right to write, the entries of this folder can't be removed. With mode 0 the
    // next one can't even be opened.
    ASSERT_EQ(chmod(folder.path("tree/a").c_str(), 0500), 0);
    ASSERT_EQ(chmod(folder.path("tree/empty").c_str(), 0), 0);
    run_in_child([&] {
        if (getuid() == 0) { // root needs no rights
            // The empty name is the scratch folder itself, without which "tree" couldn't be
            // removed. lchown() gives away the link and not its target.
            for (const char *name :
                 {"", "/tree", "/tree/a", "/tree/a/b", "/tree/a/b/file", "/tree/a/link", "/tree/empty"})
                ASSERT_EQ(lchown((folder.path() + name).c_str(), 1, 1), 0);
            ASSERT_EQ(setresuid(1, 1, 1), 0);
        }
        EXPECT_EQ(rm_rf(folder.path("tree/a"), ALL), -EACCES);
        EXPECT_TRUE(folder.has("tree/a/link"));
        // The missing rights are added to empty the folder. As the folder itself stays, its old
        // mode 0500 is put back.
        EXPECT_EQ(rm_rf(folder.path("tree/a"), REMOVE_ON_DISK | REMOVE_FIX_MODE | REMOVE_RESTORE_MODE), 0);
        EXPECT_EQ(folder.names("tree/a"), "");
        struct stat status = {};
        EXPECT_EQ(stat(folder.path("tree/a").c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 07777, 0500u);
        // Here the folder with mode 0 has to be opened, too, so success depends on its rights
        // being added first.
        EXPECT_EQ(rm_rf(folder.path("tree"), ALL | REMOVE_FIX_MODE), 0);
    });
    EXPECT_EQ(folder.names(), "target");
}

TEST(TreeRemoval, LinksAreJudgedByWhereTheyAre) {
    const ScratchFolder folder;
    if (path_is_temporary_fs(folder.path().c_str()) > 0)
        GTEST_SKIP() << "/tmp isn't on a disk";
    folder.link("into-memory", "/mnt");
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/mnt"}}, [&] {
        // A missing target, a folder and a file. None of them may count, as the link itself is in
        // memory and may go without REMOVE_ON_DISK.
        for (const char *target : {"nowhere", "/usr", "/usr/bin/env"}) {
            ASSERT_EQ(symlink(target, "/mnt/link"), 0);
            EXPECT_EQ(rm_rf("/mnt/link", REMOVE_TOP | REMOVE_IGNORE_MISSING), 0);
            // The result 0 alone proves little, since a missing entry is ignored and gives 0, too.
            // The link mustn't be followed here, or the first one would seem absent even if it
            // were still there.
            EXPECT_NE(faccessat(AT_FDCWD, "/mnt/link", F_OK, AT_SYMLINK_NOFOLLOW), 0) << target;
        }
        // The reverse: the link is on a disk, though it leads into memory, so it has to be
        // refused.
        errors_of([&] { EXPECT_EQ(rm_rf(folder.path("into-memory"), REMOVE_TOP), -EPERM); });
    });
}

TEST(TreeRemoval, DeepTreesAndSingleEntries) {
    const ScratchFolder folder;
    // Half as many descriptors as there are levels, so the walk can't keep all folders open on its
    // way down.
    const rlimit few = {200, 200};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
    int fd = open(folder.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const int top = dup(fd);
    // Each level adds 21 letters and a slash, about 8800 in all against a PATH_MAX of 4096. So the
    // tree can only be built, and removed, relative to open folders.
    for (int depth = 0; depth < 400; depth++) { // far beyond PATH_MAX
        ASSERT_EQ(mkdirat(fd, "a-name-of-some-length", 0755), 0);
        const int below = openat(fd, "a-name-of-some-length", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        close(fd);
        fd = below;
    }
    close(openat(fd, "file", O_CREAT | O_WRONLY | O_CLOEXEC, 0600));
    close(fd);
    // The file at the bottom keeps every folder above it from being empty, so the whole chain
    // stays for the next call. That one returns 1 because it removed something.
    EXPECT_EQ(rm_rf_child(top, "a-name-of-some-length", REMOVE_ON_DISK | REMOVE_DIRS_ONLY), -ENOTEMPTY);
    EXPECT_EQ(rm_rf_child(top, "a-name-of-some-length", REMOVE_ON_DISK), 1);
    EXPECT_EQ(folder.names(), "");
    // Only the name of a single entry is accepted. ".." or a path with a slash would lead out of
    // the folder.
    for (const char *bad : {"..", ".", "a/b", ""})
        EXPECT_EQ(rm_rf_child(top, bad, REMOVE_ON_DISK), -EINVAL) << bad;
    EXPECT_EQ(rm_rf_child(top, "x", REMOVE_TOP), -EINVAL);
    EXPECT_EQ(rm_rf_child(-1, "x", REMOVE_ON_DISK), -EBADF);

    folder.file("a/b");
    // Folders that aren't on the given device are passed over without an error. This number isn't
    // that of the scratch folder, so "a" stays. With nullptr below it goes.
    const dev_t other_device = 0;
    EXPECT_EQ(rm_rf_children(top, REMOVE_ON_DISK, &other_device), 0);
    EXPECT_EQ(folder.names(), "a");
    fd = open(folder.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    EXPECT_EQ(rm_rf_children(fd, REMOVE_ON_DISK, nullptr), 0);
    EXPECT_EQ(folder.names(), "");
}

// Whoever owns a tree can take a part of it away while it is emptied.
TEST(TreeRemoval, ATreeThatMovesAway) {
    const ScratchFolder folder;
    folder.folder("tree/a/b");
    OwnedFd bottom(open(folder.path("tree/a/b").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    for (int depth = 0; depth < 100; depth++) {
        ASSERT_EQ(mkdirat(bottom.get(), "c", 0755), 0);
        bottom.reset(openat(bottom.get(), "c", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    }
    // So many files keep the removal busy at the bottom long enough for the other thread to move
    // the tree.
    for (int i = 0; i < 5000; i++)
        OwnedFd(openat(bottom.get(), std::to_string(i).c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600));
    const OwnedFd watch(inotify_init1(IN_CLOEXEC));
    // The first deletion down there is the signal that the walk is deep inside the part to be
    // moved.
    ASSERT_GE(inotify_add_watch(watch.get(), ProcFdPath(bottom.get()), IN_DELETE), 0);

    bool moved = false;
    std::thread mover([&] {
        char event[4096];
        // read() blocks until that deletion. The rename can still come too late, when the folder
        // is gone already. Then moved stays false, and an ordinary removal is expected.
        moved = read(watch.get(), event, sizeof event) > 0 &&
                rename(folder.path("tree/a/b").c_str(), folder.path("elsewhere").c_str()) == 0;
    });
    const int r = rm_rf(folder.path("tree"), ALL);
    // Only after this may moved be read, as the other thread writes it without any lock.
    mover.join();
    // On its way back up the walk no longer finds the folder it came from above "b". It has to
    // stop there, or it would go on removing things beside "elsewhere". The rest of the tree stays
    // as well.
    EXPECT_EQ(r, moved ? -ESTALE : 0);
    EXPECT_EQ(folder.names(), moved ? "elsewhere tree" : "");
}

} // namespace
