/*
 * Checks how files and trees are moved to their final names, and how whole trees are given to
 * another owner. Every case starts with a file and a tree with one file inside, and names are
 * resolved against the descriptor of their folder. Installing takes the source away, so the cases
 * look at both names afterwards. Changing owners returns 1 if something had to be changed and 0 if
 * all was right already.
 */
#include "shared/files/file-installing.h"

#include "basic/io/descriptor.h"
#include "shared/files/tree-ownership.h"
#include "shared/files/tree-removal.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <string>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

class FileInstalling : public testing::Test {
protected:
    std::string folder = "/var/tmp/installing-XXXXXX";
    OwnedFd fd;
    void SetUp() override {
        ASSERT_TRUE(mkdtemp(folder.data()));
        fd.reset(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        make_file("file");
        ASSERT_EQ(mkdirat(fd.get(), "tree", 0755), 0);
        make_file("tree/inside");
    }
    void TearDown() override {
        (void) rm_rf_at(AT_FDCWD, folder.c_str(), REMOVE_TOP | REMOVE_ON_DISK | REMOVE_FIX_MODE);
    }
    void make_file(const char *name) const {
        // The descriptor is closed at once. An existing file keeps its content and mode.
        OwnedFd(openat(fd.get(), name, O_CREAT | O_WRONLY | O_CLOEXEC, 0644)).reset();
    }
    bool exists(const char *name) const { return faccessat(fd.get(), name, F_OK, 0) == 0; }
    int install(const char *from, const char *to, InstallFileFlags flags) const {
        return install_file(fd.get(), from, fd.get(), to, flags);
    }
};

TEST_F(FileInstalling, NothingIsReplacedUnasked) {
    // The target is a folder with a file in it. Both sides have to be untouched after the refusal.
    EXPECT_EQ(install("file", "tree", InstallFileFlags()), -EEXIST);
    EXPECT_TRUE(exists("file") && exists("tree/inside"));
    EXPECT_EQ(install("file", "new", INSTALL_FILE_SYNC_FULL), 0);
    EXPECT_TRUE(exists("new") && !exists("file"));
}

TEST_F(FileInstalling, FilesAndTreesReplaceEachOther) {
    // A plain rename() refuses to put a folder over a file or the reverse, so in both directions
    // the old one has to be got out of the way.
    EXPECT_EQ(install("tree", "file", INSTALL_FILE_REPLACE), 0);
    EXPECT_TRUE(exists("file/inside") && !exists("tree"));
    make_file("other");
    EXPECT_EQ(install("other", "file", INSTALL_FILE_REPLACE | INSTALL_FILE_READ_ONLY), 0);
    EXPECT_FALSE(exists("other"));
    struct stat status;
    ASSERT_EQ(fstatat(fd.get(), "file", &status, 0), 0);
    // Taking the write bits from 0644 leaves 0444. The type is compared as well, since the name
    // belonged to a folder just before.
    EXPECT_EQ(status.st_mode, S_IFREG | 0444u);
}

TEST_F(FileInstalling, ATreeChangesHandsFromTheBottomUp) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to give files away";
    const std::string tree = folder + "/tree";
    struct stat status;
    EXPECT_EQ(chmod((tree + "/inside").c_str(), 04755), 0);
    // The mask allows every bit, and still the set-user-ID bit of the file has to go when the
    // owner changes.
    EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 07777, 0), 1);
    ASSERT_EQ(fstatat(fd.get(), "tree/inside", &status, 0), 0);
    EXPECT_EQ(status.st_mode & 07777, 0755u) << "the old owner could run it as the new one";
    EXPECT_EQ(status.st_uid, 1234u);
    EXPECT_EQ(status.st_gid, 1235u);
    EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 0755, 0), 0);
    EXPECT_EQ(chmod(tree.c_str(), 06775), 0); // as people do for shared folders
    // The owner is right already, so nothing changes hands and the special bits of the folder may
    // stay.
    EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 07777, 0), 0);
    EXPECT_EQ(fd_chown_recursive(openat(fd.get(), "file", O_RDONLY | O_CLOEXEC), 0, 0, 07777), -ENOTDIR);
}

TEST_F(FileInstalling, ATreeOfAnyDepthWithoutTheFilesOfOthers) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to give files away";
    const std::string tree = folder + "/tree";
    ASSERT_EQ(chown(tree.c_str(), 1000, 1000), 0);
    // Both names lead to the same inode. Giving away what is found in the tree would hand over
    // root's file outside it as well.
    ASSERT_EQ(link((folder + "/file").c_str(), (tree + "/link").c_str()), 0); // as its owner might
    struct stat status;
    run_in_child([&] {
        OwnedFd place(openat(fd.get(), "tree", O_RDONLY | O_CLOEXEC));
        for (int i = 0; i < 100; i++) {
            ASSERT_EQ(mkdirat(place.get(), "a", 0755), 0);
            // The new folder is opened before reset() closes the one it is opened from.
            place.reset(openat(place.get(), "a", O_RDONLY | O_CLOEXEC));
        }
        // 100 levels with 40 descriptors: a walk that keeps one open for each level would fail
        // halfway. The limit is set in the child, so it doesn't bind later cases.
        const struct rlimit few = {40, 40};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
        EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 07777, 0), 1);
        // The descriptor still leads to the deepest folder, which shows that the walk got to the
        // bottom.
        ASSERT_EQ(fstat(place.get(), &status), 0);
        EXPECT_EQ(status.st_uid, 1234u);
    });
    ASSERT_EQ(fstatat(fd.get(), "file", &status, 0), 0);
    EXPECT_EQ(status.st_uid, 0u);
}
