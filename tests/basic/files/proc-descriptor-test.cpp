/*
 * Checks helpers that work on open descriptors, symbolic links, parent folders and directory
 * entries. The tests don't depend on each other: they build what they need in a scratch folder and
 * compare exact results, with failures as negative errno values. The test without /proc runs in
 * its own mount namespace, so hiding that folder doesn't disturb the others.
 */
#include "basic/files/directory-entries.h"
#include "basic/files/file-opening.h"
#include "basic/files/link-targets.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

TEST(ReopeningFiles, GivesNewFlagsAndANewPosition) {
    const ScratchFolder folder;
    const OwnedFd path_only(open(folder.file("file", "text").c_str(), O_PATH | O_CLOEXEC));
    const OwnedFd fd(fd_reopen(path_only.get(), O_RDONLY | O_CLOEXEC));
    char text[5] = {};
    EXPECT_EQ(read(fd.get(), text, 4), 4);
    EXPECT_STREQ(text, "text");
    // The file is no link, yet O_NOFOLLOW gives -ELOOP, so callers can't pass this flag on when
    // they reopen.
    EXPECT_EQ(fd_reopen(fd.get(), O_RDONLY | O_NOFOLLOW), -ELOOP);
    EXPECT_EQ(fd_reopen(9999, O_RDONLY), -EBADF);

    // The mask picks the flags that have to agree. If they do, the old descriptor comes back and
    // new_fd is -EBADF, so there is nothing to close. O_PATH differs in the second call, which
    // opens a descriptor that the caller has to close.
    int new_fd;
    EXPECT_EQ(fd_reopen_condition(fd.get(), O_RDONLY, O_ACCMODE | O_PATH, &new_fd), fd.get());
    EXPECT_EQ(new_fd, -EBADF);
    EXPECT_EQ(fd_reopen_condition(path_only.get(), O_RDONLY | O_CLOEXEC, O_ACCMODE | O_PATH, &new_fd),
              new_fd);
    EXPECT_GE(new_fd, 0);
    safe_close(new_fd);
}

TEST(PathsOfDescriptors, ComeFromProc) {
    const ScratchFolder folder;
    const std::string path = folder.file("file");
    const OwnedFd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    OwnedString found;
    EXPECT_EQ(fd_get_path(fd.get(), Out(found)), 0);
    EXPECT_EQ(found.get(), path);
    EXPECT_EQ(fd_get_path(9999, Out(found)), -EBADF);
    EXPECT_EQ(proc_mounted(), 1);
    char text[PROC_PID_FD_PATH_MAX];
    EXPECT_EQ(format_proc_pid_fd_path(text, 0, 7), "/proc/" + std::to_string(getpid()) + "/fd/7");
    // The largest pid and descriptor have ten digits each, so this is the longest path that the
    // buffer must hold.
    EXPECT_STREQ(format_proc_pid_fd_path(text, INT32_MAX, INT32_MAX), "/proc/2147483647/fd/2147483647");
}

TEST(PathsOfDescriptors, WithoutProc) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc"}}, [] {
        const OwnedFd file(open("/etc/passwd", O_RDONLY)), directory(open("/etc", O_RDONLY));
        OwnedString path;
        EXPECT_EQ(proc_mounted(), 0);
        EXPECT_EQ(fd_get_path(file.get(), Out(path)), -ENOSYS);
        EXPECT_EQ(fd_reopen(file.get(), O_RDONLY), -ENOSYS);
        // Directories and AT_FDCWD can be reopened without /proc, while the plain file above gives
        // -ENOSYS.
        EXPECT_TRUE(OwnedFd(fd_reopen(directory.get(), O_RDONLY | O_DIRECTORY)));
        EXPECT_TRUE(OwnedFd(fd_reopen(AT_FDCWD, O_RDONLY)));
    });
}

TEST(LinkTargets, OfAnyLength) {
    const ScratchFolder folder;
    const std::string link = folder.path("link");
    OwnedString target;
    // Linux takes link targets of up to 4095 bytes, as PATH_MAX of 4096 counts the final NUL.
    for (const size_t length : {size_t{1}, size_t{4094}, size_t{4095}}) {
        const std::string text(length, 'x');
        unlink(link.c_str());
        ASSERT_EQ(symlink(text.c_str(), link.c_str()), 0);
        EXPECT_EQ(readlink_malloc(link.c_str(), Out(target)), 0);
        EXPECT_EQ(target.get(), text);
    }
    EXPECT_EQ(readlink_malloc(folder.file("file").c_str(), Out(target)), -EINVAL);

    unlink(link.c_str());
    ASSERT_EQ(symlink("../a/b", link.c_str()), 0);
    EXPECT_EQ(readlink_value(link.c_str(), Out(target)), 0);
    EXPECT_STREQ(target.get(), "b");
    EXPECT_EQ(readlink_and_make_absolute(link.c_str(), Out(target)), 0);
    // The target is only put behind the folder of the link; its ".." stays as it is.
    EXPECT_EQ(target.get(), folder.path() + "/../a/b");
    unlink(link.c_str());
    ASSERT_EQ(symlink("a/", link.c_str()), 0);
    EXPECT_EQ(readlink_value(link.c_str(), Out(target)), -EINVAL);
}

TEST(ParentFolders, OfAnyPath) {
    const ScratchFolder folder;
    folder.file("a/b");
    const OwnedFd root(open(folder.path().c_str(), O_PATH | O_CLOEXEC));
    const auto opened = [&](const char *path) {
        // The flags apply to the parent, not to the last name, which is why a path to a plain file
        // can be opened here with flags for reading.
        const OwnedFd fd(open_parent_at(root.get(), path, O_RDONLY | O_CLOEXEC, 0));
        OwnedString found;
        return !fd ? std::string("error") : fd_get_path(fd.get(), Out(found)) < 0 ? "none" : found.get();
    };
    EXPECT_EQ(opened("a/b"), folder.path("a"));
    EXPECT_EQ(opened("a"), folder.path());
    EXPECT_EQ(opened("/"), "/");
    EXPECT_EQ(opened("."), folder.path());
    EXPECT_EQ(opened("c/d"), "error");
}

TEST(EntryTypes, AreFilledInWhereTheyAreMissing) {
    const ScratchFolder folder;
    folder.file("file");
    mkdir(folder.path("folder").c_str(), 0700);
    ASSERT_EQ(symlink("file", folder.path("link").c_str()), 0);
    const OwnedDirectory directory(opendir(folder.path().c_str()));
    const struct {
        const char *name;
        unsigned char type;
        int result;
    } cases[] = {{"file", DT_REG, 0},
                 {"folder", DT_DIR, 0},
                 {"link", DT_LNK, 0},
                 {"..", DT_DIR, 0},
                 {"gone", DT_UNKNOWN, -ENOENT}};
    for (const auto &[name, type, result] : cases) {
        // A zeroed entry has DT_UNKNOWN as its type, so the function has to look the name up. For
        // "gone" the type stays that way.
        struct dirent entry = {};
        strcpy(entry.d_name, name);
        EXPECT_EQ(dirent_ensure_type(dirfd(directory.get()), &entry), result) << name;
        EXPECT_EQ(entry.d_type, type) << name;
    }
    int found = 0;
    while (readdir_no_dot(directory.get()))
        found++;
    EXPECT_EQ(found, 3);
    // A null entry means both the end and a failure; errno tells them apart.
    EXPECT_EQ(errno, 0);
}

} // namespace
