#include "shared/files/file-installing.h"

#include "basic/files/inode-flags.h"
#include "basic/io/descriptor.h"
#include "shared/files/tree-ownership.h"
#include "shared/files/tree-removal.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"

#include <fstream>
#include <gtest/gtest.h>
#include <linux/fs.h>
#include <string>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <tuple>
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
        OwnedFd(openat(fd.get(), name, O_CREAT | O_WRONLY | O_CLOEXEC, 0644)).reset();
    }
    bool exists(const char *name) const { return faccessat(fd.get(), name, F_OK, 0) == 0; }
    int install(const char *from, const char *to, InstallFileFlags flags) const {
        return install_file(fd.get(), from, fd.get(), to, flags);
    }
};

TEST_F(FileInstalling, NothingIsReplacedUnasked) {
    EXPECT_EQ(install("file", "tree", InstallFileFlags()), -EEXIST);
    EXPECT_TRUE(exists("file") && exists("tree/inside"));
    EXPECT_EQ(install("file", "new", INSTALL_FILE_SYNC_FULL), 0);
    EXPECT_TRUE(exists("new") && !exists("file"));
}

TEST_F(FileInstalling, FilesAndTreesReplaceEachOther) {
    EXPECT_EQ(install("tree", "file", INSTALL_FILE_REPLACE), 0);
    EXPECT_TRUE(exists("file/inside") && !exists("tree"));
    make_file("other");
    EXPECT_EQ(install("other", "file", INSTALL_FILE_REPLACE | INSTALL_FILE_READ_ONLY), 0);
    EXPECT_FALSE(exists("other"));
    struct stat status;
    ASSERT_EQ(fstatat(fd.get(), "file", &status, 0), 0);
    EXPECT_EQ(status.st_mode, S_IFREG | 0444u);
}

TEST_F(FileInstalling, ATreeChangesHandsFromTheBottomUp) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to give files away";
    const std::string tree = folder + "/tree";
    struct stat status;
    EXPECT_EQ(chmod((tree + "/inside").c_str(), 04755), 0);
    EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 07777, 0), 1);
    ASSERT_EQ(fstatat(fd.get(), "tree/inside", &status, 0), 0);
    EXPECT_EQ(status.st_mode & 07777, 0755u) << "the old owner could run it as the new one";
    EXPECT_EQ(status.st_uid, 1234u);
    EXPECT_EQ(status.st_gid, 1235u);
    EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 0755, 0), 0);
    // As people do for shared folders, and as an owner might who wants what others have in there.
    for (const mode_t mode : {06775u, 0755u | TREE_IS_HALFWAY}) {
        EXPECT_EQ(chmod(tree.c_str(), mode), 0);
        EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 07777, 0), 0);
    }
    EXPECT_EQ(fd_chown_recursive(openat(fd.get(), "file", O_RDONLY | O_CLOEXEC), 0, 0, 07777), -ENOTDIR);
}

TEST_F(FileInstalling, ATreeGoesBackToItsOwnerFromHalfway) {
    const std::string tree = folder + "/tree", part = tree + "/part";
    ASSERT_EQ(mkdir(part.c_str(), 0755), 0);
    const OwnedFd file(openat(fd.get(), "tree/part/file", O_CREAT | O_RDONLY | O_CLOEXEC, 0644));
    const auto pin = [&](unsigned flags) {
        return chattr_full(AT_FDCWD, part.c_str(), flags, FS_IMMUTABLE_FL, nullptr, nullptr, ChattrFlags());
    };
    if (geteuid() != 0 || path_chown_recursive(tree.c_str(), 1234, 1235, 07777, 0) < 0 ||
        chmod(tree.c_str(), 0770) < 0 || pin(FS_IMMUTABLE_FL) < 0)
        GTEST_SKIP() << "no right to give files away and to pin them";
    for (const auto &[uid, gid] : {std::pair{1u, 1u}, {1u, 1235u}, {0u, 0u}}) {
        struct stat status;
        EXPECT_GE(pin(FS_IMMUTABLE_FL), 0);
        EXPECT_EQ(path_chown_recursive(tree.c_str(), uid, gid, 07777, 0), -EPERM);
        ASSERT_EQ(stat(tree.c_str(), &status), 0);
        if (gid == 1235) { // who shares it by that works on meanwhile
            EXPECT_EQ(status.st_gid, gid);
            EXPECT_EQ(status.st_mode & 01777, 0770u);
        }
        EXPECT_GE(pin(0), 0);
        if (uid == 0) {
            EXPECT_EQ(link((part + "/file").c_str(), (part + "/link").c_str()), 0);
        }
        EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 07777, 0), 1);
        ASSERT_EQ(fstat(file.get(), &status), 0);
        EXPECT_EQ(status.st_uid, 1234u) << uid << " " << gid;
        EXPECT_EQ(chmod(tree.c_str(), 0770), 0);
    }
}

TEST_F(FileInstalling, ATreeOfAnyDepthChangesHands) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to give files away";
    const std::string tree = folder + "/tree";
    struct stat status;
    run_in_child([&] {
        OwnedFd place(openat(fd.get(), "tree", O_RDONLY | O_CLOEXEC));
        for (int i = 0; i < 100; i++) {
            ASSERT_EQ(mkdirat(place.get(), "a", 0755), 0);
            place.reset(openat(place.get(), "a", O_RDONLY | O_CLOEXEC));
        }
        const struct rlimit few = {40, 40};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
        EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 07777, 0), 1);
        ASSERT_EQ(fstat(place.get(), &status), 0);
        EXPECT_EQ(status.st_uid, 1234u);
    });
}

// A backup in it has files of others, who keep them. Only where the tree was left halfway they may be those
// that somebody else was given, unless the old owner could link them there himself, or they are root's.
TEST_F(FileInstalling, ATreeChangesHandsWithoutTheFilesOfOthers) {
    const std::string tree = folder + "/tree", setting = folder + "/setting", file = folder + "/file";
    ASSERT_EQ(link(file.c_str(), (tree + "/li\nnk").c_str()), 0);
    const struct {
        char protects;
        mode_t mode;
        gid_t group;
        uid_t before, after;
    } cases[] = {{'1', 0755, 1000, 4321, 4321},
                 {'0', 0755 | TREE_IS_HALFWAY, 0, 4321, 4321},
                 {'1', 0755 | TREE_IS_HALFWAY, 0, 4321, 1234},
                 {'1', 0755 | TREE_IS_HALFWAY, 0, 0, 0},
                 {'1', 0755 | TREE_IS_HALFWAY, 1000, 4321, 4321}};
    for (const auto &c : cases)
        run_isolated({.namespaces = CLONE_NEWNS}, [&] {
            std::ofstream(setting) << c.protects;
            if (mount(setting.c_str(), "/proc/sys/fs/protected_hardlinks", nullptr, MS_BIND, nullptr) < 0 ||
                chown(tree.c_str(), 1000, c.group) < 0 || chown(file.c_str(), c.before, 0) < 0)
                GTEST_SKIP() << "no right to change settings and to give files away";
            ASSERT_EQ(chmod(tree.c_str(), c.mode), 0);
            const std::string warning =
                errors_of([&] { EXPECT_EQ(path_chown_recursive(tree.c_str(), 1234, 1235, 07777, 0), 1); });
            EXPECT_EQ(warning.find("li\nnk"), std::string::npos) << "names begin no lines of the log";
            struct stat status;
            ASSERT_EQ(fstatat(fd.get(), "file", &status, 0), 0);
            EXPECT_EQ(status.st_uid, c.after) << c.protects << " " << c.mode << " " << c.group;
        });
}
