/*
 * Checks copies of bytes, single files and whole trees by making small sources on a real file
 * system, copying them and reading the outcome back. Every case works in a fresh folder of its
 * own, and the helpers turn short names into paths there. Errors come back as negative numbers,
 * while a byte copy tells by 1 or 0 whether its limit or the end of the input stopped it. Refused
 * system calls, other users and mounts are confined to a child or an isolated run, because they
 * would spoil the cases that follow.
 */
#include "shared/files/copying.h"

#include "basic/files/file-kinds.h"
#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "shared/files/tree-removal.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"

#include <atomic>
#include <filesystem>
#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <string>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/xattr.h>
#include <thread>
#include <unistd.h>

class Copying : public testing::Test {
protected:
    // mkdtemp() replaces the X's in place, so path() and all that builds on it give usable names
    // only after SetUp().
    std::string folder = "/var/tmp/copying-XXXXXX";
    void SetUp() override { ASSERT_TRUE(mkdtemp(folder.data())); }
    void TearDown() override {
        (void) rm_rf_at(AT_FDCWD, folder.c_str(), REMOVE_TOP | REMOVE_ON_DISK | REMOVE_FIX_MODE);
    }
    std::string path(const char *name) const { return folder + "/" + name; }
    // The mode counts only when the file is new. One that exists is emptied and written through
    // the same inode, so its other hard links show the new text as well.
    void write_text(const char *name, const std::string &text) const {
        const OwnedFd fd(open(path(name).c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0640));
        ASSERT_EQ(write(fd.get(), text.data(), text.size()), static_cast<ssize_t>(text.size()));
    }
    // Any failure to read gives "(missing)", not only an absent file. The size is passed on
    // because the text may hold zero bytes, which would otherwise end the string early.
    std::string text_of(const char *name) const {
        OwnedString text;
        size_t size = 0;
        return read_full_file(path(name).c_str(), Out(text), &size) < 0 ? "(missing)"
                                                                        : std::string(text.get(), size);
    }
    // Links are not followed, so that a copied link is judged itself. After a failure the caller
    // gets zeros and the test goes on.
    struct stat status_of(const char *name) const {
        struct stat status {};
        EXPECT_EQ(lstat(path(name).c_str(), &status), 0) << name;
        return status;
    }
    // No other owner is asked for, so the copies are to belong to whoever owns the originals.
    int copy_tree(const char *from, const char *to, CopyFlags flags, Hashmap *denied = nullptr) const {
        return copy_tree_at_full(AT_FDCWD, path(from).c_str(), AT_FDCWD, path(to).c_str(), UID_INVALID,
                                 GID_INVALID, flags, denied, nullptr, nullptr, nullptr, nullptr);
    }
};

TEST_F(Copying, BytesStopAtTheLimitAndBothPositionsMove) {
    write_text("a", "0123456789");
    const OwnedFd from(open(path("a").c_str(), O_RDONLY | O_CLOEXEC)),
        to(open(path("b").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    // 1 means that the limit came before the end of the file. That holds for a limit of 0, too,
    // which moves nothing, so the next call still starts at the first digit.
    EXPECT_EQ(copy_bytes(from.get(), to.get(), 0, COPY_REFLINK), 1);
    EXPECT_EQ(copy_bytes(from.get(), to.get(), 4, COPY_REFLINK), 1);
    EXPECT_EQ(lseek(from.get(), 0, SEEK_CUR), 4);
    EXPECT_EQ(text_of("b"), "0123");
    // Both descriptors stand at 4 now, so the remaining six digits land behind "0123". The limit
    // is out of reach and the file ends first, hence 0.
    EXPECT_EQ(copy_bytes(from.get(), to.get(), UINT64_MAX, CopyFlags()), 0);
    EXPECT_EQ(text_of("b"), "0123456789");
}

TEST_F(Copying, FilesThatLookEmptyToTheKernelAreRead) {
    const OwnedFd from(open("/proc/self/status", O_RDONLY | O_CLOEXEC)),
        to(open(path("b").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    EXPECT_EQ(copy_bytes(from.get(), to.get(), UINT64_MAX, CopyFlags()), 0);
    EXPECT_NE(text_of("b").find("Threads:"), std::string::npos);

    // As long as they are, when the kernel keeps saying so.
    write_text("long", std::string(100000, 'x'));
    run_in_child([&] {
        // The call seems to succeed with 0 bytes, which looks like the end of the file. A copy
        // that believed it would leave an empty file and report success. The child keeps the
        // refusal away from later cases.
        refuse_calls({{SYS_copy_file_range, 0}});
        EXPECT_EQ(copy_file_at_full(AT_FDCWD, path("long").c_str(), AT_FDCWD, path("copy").c_str(), 0, 0600,
                                    0, 0, CopyFlags(), nullptr, nullptr),
                  0);
    });
    EXPECT_EQ(status_of("copy").st_size, 100000);
}

TEST_F(Copying, AFullPipeGivesBackWhatWasRead) {
    write_text("a", std::string(200000, 'x'));
    const OwnedFd from(open(path("a").c_str(), O_RDONLY | O_CLOEXEC));
    OwnedFdPair ends;
    // Nobody reads from this pipe, and by default it holds 65536 bytes, far fewer than the 200000
    // on offer. Without O_NONBLOCK the copy would wait forever instead of returning -EAGAIN.
    ASSERT_EQ(pipe2(ends.fds, O_NONBLOCK | O_CLOEXEC), 0);
    void *rest = nullptr;
    size_t size = 0;
    // What was read but didn't fit is handed over in rest, which the caller has to free.
    EXPECT_EQ(copy_bytes_full(from.get(), ends[1], UINT64_MAX, CopyFlags(), &rest, &size, nullptr, nullptr),
              -EAGAIN);
    // Every byte that left the file is in the pipe or in the rest.
    const off_t taken = lseek(from.get(), 0, SEEK_CUR);
    // The buffer is larger than the pipe, so a single read empties it.
    std::string piped(1 << 20, 0);
    const ssize_t in_pipe = read(ends[0], piped.data(), piped.size());
    EXPECT_EQ(taken, in_pipe + static_cast<off_t>(size));
    free(rest);
}

TEST_F(Copying, HolesStayHoles) {
    const OwnedFd from(open(path("a").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)),
        to(open(path("b").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    constexpr off_t size = 32 << 20;
    // pwrite() leaves the position at 0, so the copy below starts with the hole in front of the
    // text.
    ASSERT_EQ(pwrite(from.get(), "middle", 6, size / 2), 6);
    // This adds a hole at the end as well. Copying only the data would make the target end right
    // after "middle".
    ASSERT_EQ(ftruncate(from.get(), size), 0);
    EXPECT_EQ(copy_bytes(from.get(), to.get(), UINT64_MAX, COPY_HOLES), 0);
    struct stat status;
    ASSERT_EQ(fstat(to.get(), &status), 0);
    EXPECT_EQ(status.st_size, size);
    // Blocks are counted in units of 512 bytes. Written out in full, 32 MiB would take 65536 of
    // them, and the bound allows fewer than 2048.
    EXPECT_LT(status.st_blocks * 512, 1 << 20);
    char text[7] = {};
    EXPECT_EQ(pread(to.get(), text, 6, size / 2), 6);
    EXPECT_STREQ(text, "middle");

    // Also over other data, where the file system has no holes.
    run_isolated({.namespaces = CLONE_NEWNS}, [&] {
        ASSERT_EQ(mkdir(path("memory").c_str(), 0700), 0);
        ASSERT_EQ(mount("none", path("memory").c_str(), "ramfs", 0, nullptr), 0);
        write_text("memory/b", std::string(100000, 'x'));
        const OwnedFd over(open(path("memory/b").c_str(), O_RDWR | O_CLOEXEC));
        // The first copy left the source at its end. From 0 on, the first 100000 bytes are all
        // hole, as the text begins at 16777216. Merely skipping them in the target would leave the
        // old x's there, so zeros have to be written.
        lseek(from.get(), 0, SEEK_SET);
        EXPECT_EQ(copy_bytes(from.get(), over.get(), 100000, COPY_HOLES), 1);
        EXPECT_EQ(lseek(over.get(), 0, SEEK_CUR), 100000);
        EXPECT_EQ(text_of("memory/b"), std::string(100000, 0));
    });
}

TEST_F(Copying, TreesKeepModesTimesLinksAndAttributes) {
    ASSERT_EQ(mkdir(path("a").c_str(), 0751), 0);
    ASSERT_EQ(mkdir(path("a/below").c_str(), 0700), 0);
    write_text("a/one", "text");
    ASSERT_EQ(link(path("a/one").c_str(), path("a/below/two").c_str()), 0);
    ASSERT_EQ(symlink("nowhere", path("a/link").c_str()), 0);
    ASSERT_EQ(mkfifo(path("a/fifo").c_str(), 0604), 0);
    const bool has_attributes = setxattr(path("a/one").c_str(), "user.note", "x", 1, 0) == 0;
    // The first pair is the access time, the second the modification time. The checks below look
    // for the second, 2000 s and 7 ns.
    const timespec old[] = {{1000, 5}, {2000, 7}};
    // Times are set once all entries exist, since making an entry changes the time of its folder.
    // The copy faces the same order. The link's target doesn't exist, so it mustn't be followed.
    for (const char *name : {"a/one", "a/link", "a"})
        ASSERT_EQ(utimensat(AT_FDCWD, path(name).c_str(), old, AT_SYMLINK_NOFOLLOW), 0);

    EXPECT_EQ(copy_tree("a", "b", COPY_HARDLINKS | COPY_REFLINK), 0);
    EXPECT_EQ(status_of("b").st_mode & 07777, 0751u);
    EXPECT_EQ(text_of("b/one"), "text");
    EXPECT_EQ(status_of("b/one").st_mtim.tv_nsec, 7);
    EXPECT_EQ(status_of("b").st_mtim.tv_sec, 2000);
    EXPECT_EQ(status_of("b/link").st_mtim.tv_sec, 2000);
    EXPECT_EQ(status_of("b/one").st_ino, status_of("b/below/two").st_ino);
    EXPECT_EQ(status_of("b/one").st_nlink, 2u) << "the store of links is still there";
    EXPECT_TRUE(S_ISLNK(status_of("b/link").st_mode));
    EXPECT_EQ(status_of("b/fifo").st_mode, S_IFIFO | 0604u);
    char value[4];
    // Where the file system refuses such attributes, the copy has none either and the call fails.
    EXPECT_EQ(getxattr(path("b/one").c_str(), "user.note", value, sizeof(value)), has_attributes ? 1 : -1);

    // An existing target is an error by default. COPY_MERGE enters it but keeps the files already
    // there, and only COPY_REPLACE on top of that brings back "text".
    EXPECT_EQ(copy_tree("a", "b", CopyFlags()), -EEXIST);
    write_text("b/one", "kept");
    EXPECT_EQ(copy_tree("a", "b", COPY_MERGE), 0);
    EXPECT_EQ(text_of("b/one"), "kept");
    EXPECT_EQ(copy_tree("a", "b", COPY_MERGE | COPY_REPLACE), 0);
    EXPECT_EQ(text_of("b/one"), "text");
    // Were the target removed or emptied first, the source would be gone with it. So this has to
    // be noticed before anything is changed.
    for (const char *itself : {"a/one", "a/link"}) // the first has another name, too
        EXPECT_EQ(copy_tree(itself, itself, COPY_REPLACE), -EEXIST);
    EXPECT_EQ(text_of("a/one"), "text");
}

TEST_F(Copying, TreesEndWithTheCallersError) {
    for (const char *directory : {"a", "a/below"})
        ASSERT_EQ(mkdir(path(directory).c_str(), 0700), 0);
    for (const char *name : {"a/below/one", "a/below/two", "a/three"})
        write_text(name, "text");
    struct Progress {
        int files, calls;
    } progress = {};
    // Folders are let through, or the walk would end before it met a file. The lambdas capture
    // nothing, as they must turn into plain function pointers, so the counters travel through
    // userdata.
    const auto refuse_files = [](const char *, const struct stat *st, void *userdata) {
        static_cast<Progress *>(userdata)->files += S_ISREG(st->st_mode);
        return S_ISREG(st->st_mode) ? -ECANCELED : 0;
    };
    const auto refuse_bytes = [](uint64_t, void *userdata) {
        static_cast<Progress *>(userdata)->calls++;
        return -ECANCELED;
    };
    const OwnedFd read_already(open(path("a").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    char entries[4096];
    // Reading the entries moves the position of the descriptor to the end of the folder. A copy
    // that went on from there would find nothing and return 0.
    ASSERT_GT(syscall(SYS_getdents64, read_already.get(), entries, sizeof(entries)), 0);
    const auto copy = [&](const char *to, copy_progress_path_t each_path, copy_progress_bytes_t bytes) {
        return copy_directory_at_full(read_already.get(), nullptr, AT_FDCWD, path(to).c_str(), CopyFlags(),
                                      each_path, bytes, &progress);
    };
    EXPECT_EQ(copy("b", refuse_files, nullptr), -ECANCELED);
    EXPECT_EQ(copy("c", nullptr, refuse_bytes), -ECANCELED);
    // There are three files, so a count of 1 shows that the first refusal ended the whole walk,
    // including the folders above the one where it happened.
    EXPECT_EQ(progress.files, 1);
    EXPECT_EQ(progress.calls, 1);
}

TEST_F(Copying, DeniedInodesAreLeftOut) {
    for (const char *directory : {"a", "a/empty", "a/full"})
        ASSERT_EQ(mkdir(path(directory).c_str(), 0700), 0);
    write_text("a/full/file", "");
    write_text("a/secret", "");
    // The map gets the addresses of these two as keys. They are declared before it and so outlive
    // it.
    struct stat secret = status_of("a/secret"), full = status_of("a/full");
    OwnedHashmap denied(hashmap_new(&inode_hash_ops));
    ASSERT_GE(hashmap_put(denied.get(), &secret, reinterpret_cast<void *>(DENY_INODE)), 0);
    // This denies only what is inside: the folder itself is made but stays empty, whereas the
    // entry for the secret drops the file altogether.
    ASSERT_GE(hashmap_put(denied.get(), &full, reinterpret_cast<void *>(DENY_CONTENTS)), 0);
    EXPECT_EQ(copy_tree("a", "b", CopyFlags(), denied.get()), 0);
    EXPECT_NE(access(path("b/secret").c_str(), F_OK), 0);
    EXPECT_NE(access(path("b/full/file").c_str(), F_OK), 0);
    EXPECT_EQ(access(path("b/full").c_str(), F_OK), 0);
}

TEST_F(Copying, TreesAreNotCopiedIntoTheirOwnCopies) {
    ASSERT_EQ(mkdir(path("a").c_str(), 0700), 0);
    write_text("a/one", "text");
    ASSERT_EQ(link(path("a/one").c_str(), path("a/two").c_str()), 0);
    // The target shows up among the entries of the source while that is being read, and has to be
    // passed over.
    EXPECT_EQ(copy_tree("a", "a/copy", COPY_HARDLINKS), 0);
    EXPECT_EQ(status_of("a/copy/one").st_nlink, 2u);
    // A folder counts its name and its own dot, and one more for each folder inside. So 2 means
    // that there is none.
    EXPECT_EQ(status_of("a/copy").st_nlink, 2u) << "a directory was copied into itself";
}

TEST_F(Copying, FilesAppearWholeOrNotAtAll) {
    write_text("a", "new");
    write_text("b", "old");
    const auto copy = [&](CopyFlags flags) {
        return copy_file_atomic_at_full(AT_FDCWD, path("a").c_str(), AT_FDCWD, path("b").c_str(), 0600, 0, 0,
                                        flags, nullptr, nullptr);
    };
    EXPECT_EQ(copy(CopyFlags()), -EEXIST);
    EXPECT_EQ(text_of("b"), "old");
    EXPECT_EQ(copy(COPY_REPLACE | COPY_FSYNC_FULL), 0);
    EXPECT_EQ(text_of("b"), "new");

    // The error comes from the progress callback, when the target has been created already. The
    // copy has to remove it again.
    const auto fail = [](uint64_t, void *) { return -EIO; };
    EXPECT_EQ(copy_file_at_full(AT_FDCWD, path("a").c_str(), AT_FDCWD, path("c").c_str(), O_EXCL, 0600, 0, 0,
                                CopyFlags(), fail, nullptr),
              -EIO);
    EXPECT_NE(access(path("c").c_str(), F_OK), 0);

    // When the old one is gone already, the new one stays, whatever fails then.
    write_text("b", "old");
    run_in_child([&] {
        refuse_calls({{SYS_close, EIO}});
        // An error therefore doesn't prove that the old content is still there.
        EXPECT_EQ(copy(COPY_REPLACE), -EIO);
    });
    EXPECT_EQ(text_of("b"), "new");
}

TEST_F(Copying, TheOldFileStaysUntilTheNewOneIsWhole) {
    for (const char *name : {"a", "b"})
        ASSERT_EQ(mkdir(path(name).c_str(), 0700), 0);
    write_text("a/file", "new");
    write_text("b/file", "old");
    const auto copy = [&](copy_progress_bytes_t progress) {
        return copy_tree_at_full(AT_FDCWD, path("a").c_str(), AT_FDCWD, path("b").c_str(), UID_INVALID,
                                 GID_INVALID, COPY_REPLACE | COPY_MERGE, nullptr, nullptr, nullptr, progress,
                                 nullptr);
    };
    // The failure strikes while the content is being copied. The old file must not have been
    // removed or truncated by then.
    EXPECT_EQ(copy([](uint64_t, void *) { return -ENOSPC; }), -ENOSPC);
    EXPECT_EQ(text_of("b/file"), "old");
    EXPECT_EQ(copy(nullptr), 0);
    EXPECT_EQ(text_of("b/file"), "new");
    // One entry means that neither the failed run nor the good one left a temporary file behind.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path("b")), {}), 1);
}

// An ordinary user can't give his copies away, and keeps them.
TEST_F(Copying, UsersReplaceFilesByThoseOfOthers) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to become somebody else";
    for (const char *name : {"a", "b"})
        ASSERT_EQ(mkdir(path(name).c_str(), 0755), 0);
    write_text("a/file", "new");
    write_text("b/file", "old");
    ASSERT_EQ(symlink("new", path("a/link").c_str()), 0);
    ASSERT_EQ(symlink("old", path("b/link").c_str()), 0);
    // Only the folder is given away. Its owner may replace the names in it, though the old files
    // still belong to root and he couldn't write to them.
    ASSERT_EQ(chown(path("b").c_str(), 1234, 1234), 0);
    // mkdtemp() makes folders with mode 0700, which would keep the other user out.
    ASSERT_EQ(chmod(path("").c_str(), 0755), 0);
    run_in_child([&] {
        // The group isn't changed, and through it the child can still read a/file, whose mode is
        // 0640.
        ASSERT_EQ(setresuid(1234, 1234, 1234), 0);
        EXPECT_EQ(copy_tree("a", "b", COPY_REPLACE | COPY_MERGE), -EPERM);
    });
    EXPECT_EQ(text_of("b/file"), "new");
    EXPECT_EQ(std::filesystem::read_symlink(path("b/link")), "new");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path("b")), {}), 2);
}

// Whoever owns the directory gives the name to one file after the other while root copies it.
TEST_F(Copying, WhatIsReadDecidesWhoMayReadTheCopy) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to give files away";
    ASSERT_EQ(mkdir(path("a").c_str(), 0755), 0);
    write_text("a/mine", "mine");
    write_text("a/secret", "secret");
    ASSERT_EQ(chown(path("a/mine").c_str(), 1234, 1234), 0);
    ASSERT_EQ(chmod(path("a/secret").c_str(), 0600), 0);
    ASSERT_EQ(mkfifo(path("a/fifo").c_str(), 0600), 0);
    std::atomic<bool> ends = false;
    std::thread enemy([&] {
        // Two exchanges in a row restore the names, so each round starts from the same state.
        // Swapping with the fifo changes the type of the file between a look at it and its
        // opening.
        for (const char *other = "a/secret"; !ends; other = streq(other, "a/fifo") ? "a/secret" : "a/fifo")
            for (int i = 0; i < 2; i++)
                renameat2(AT_FDCWD, path("a/mine").c_str(), AT_FDCWD, path(other).c_str(), RENAME_EXCHANGE);
    });
    // Only some rounds hit the moment between two steps of the copy, hence so many. A copy may
    // fail when names change under it, so its result doesn't matter here.
    for (int i = 0; i < 500; i++) {
        (void) copy_tree("a", "b", {});
        for (const char *name : {"b/mine", "b/secret", "b/fifo"}) {
            struct stat status;
            if (lstat(path(name).c_str(), &status) < 0 || !S_ISREG(status.st_mode))
                continue;
            // Content and owner have to come from the same inode. "secret" in a file of user 1234
            // would mean that the owner was looked up under the name before it was exchanged.
            EXPECT_EQ(status.st_uid, text_of(name) == "secret" ? 0u : 1234u);
        }
        // The next round needs a free name, or it would end with -EEXIST and check nothing.
        EXPECT_EQ(rm_rf_at(AT_FDCWD, path("b").c_str(), REMOVE_TOP | REMOVE_ON_DISK), 0);
    }
    ends = true;
    enemy.join();
}

TEST_F(Copying, AnotherOwnersRightsAreNotCopied) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to give files away";
    const auto copy = [&](const char *from, const char *to) {
        return copy_file_at_full(AT_FDCWD, path(from).c_str(), AT_FDCWD, path(to).c_str(), 0, MODE_INVALID, 0,
                                 0, CopyFlags(), nullptr, nullptr);
    };
    for (const char *name : {"own", "foreign"}) {
        write_text(name, "program");
        ASSERT_EQ(chown(path(name).c_str(), *name == 'o' ? 0 : 1234, 0), 0);
        // This has to follow the chown(), which clears the set-user-ID bit of a program.
        ASSERT_EQ(chmod(path(name).c_str(), 04755), 0);
    }
    EXPECT_EQ(copy("own", "a"), 0);
    EXPECT_EQ(status_of("a").st_mode & 07777, 04755u);
    EXPECT_EQ(copy("foreign", "b"), 0);
    // The copy belongs to root. With 04755 it would let everybody run a stranger's program as
    // root, so the bit is dropped and 0755 remains.
    EXPECT_EQ(status_of("b").st_mode & 07777, 0755u);
    ASSERT_EQ(mkfifo(path("fifo").c_str(), 0600), 0);
    EXPECT_LT(copy("fifo", "c"), 0);

    // Trees keep them with the owner, where the copy may be given to that one.
    ASSERT_EQ(mkdir(path("tree").c_str(), 0755), 0);
    ASSERT_EQ(rename(path("foreign").c_str(), path("tree/foreign").c_str()), 0);
    ASSERT_EQ(mkfifo(path("tree/fifo").c_str(), 0600), 0);
    ASSERT_EQ(chown(path("tree/fifo").c_str(), 1234, 0), 0);
    ASSERT_EQ(chmod(path("tree/fifo").c_str(), 06644), 0);
    EXPECT_EQ(copy_tree("tree", "same", CopyFlags()), 0);
    EXPECT_EQ(status_of("same/foreign").st_mode & 07777, 04755u);
    run_in_child([&] {
        // With these refused, the copies stay with root as if they couldn't be given away. The
        // special bits have to go then: 04755 becomes 0755, and 06644 becomes 0644.
        refuse_calls({{SYS_fchown, EPERM}, {SYS_fchownat, EPERM}});
        EXPECT_EQ(copy_tree("tree", "own-tree", CopyFlags()), -EPERM);
    });
    EXPECT_EQ(status_of("own-tree/foreign").st_mode & 07777, 0755u);
    EXPECT_EQ(status_of("own-tree/fifo").st_mode & 07777, 0644u);
}

TEST_F(Copying, ALockedCopyIsTheCallers) {
    write_text("a", "text");
    // On success the result is the descriptor that holds the lock, and the caller has to close it.
    const OwnedFd fd(copy_file_at_full(AT_FDCWD, path("a").c_str(), AT_FDCWD, path("b").c_str(), O_EXCL,
                                       MODE_INVALID, 0, 0, COPY_LOCK_BSD, nullptr, nullptr));
    ASSERT_TRUE(fd);
    // Such locks belong to the open file, not to the process. A second open() therefore conflicts
    // even here, while a duplicate of the first wouldn't.
    const OwnedFd other(open(path("b").c_str(), O_RDONLY | O_CLOEXEC));
    EXPECT_LT(flock(other.get(), LOCK_EX | LOCK_NB), 0);
    EXPECT_EQ(status_of("b").st_mode & 0777, 0640u);
}

// Its list of rights gives others none. The file's own mode mustn't bring them back.
TEST_F(Copying, AFolderMayLimitTheRightsOfItsFiles) {
    // This is the form in which the kernel takes the list: the version, then the entries in the
    // order of their tags. 7 gives the owner everything, 5 lets the group read and execute.
    constexpr struct {
        posix_acl_xattr_header header;
        posix_acl_xattr_entry lines[3];
    } list = {{POSIX_ACL_XATTR_VERSION}, {{ACL_USER_OBJ, 7}, {ACL_GROUP_OBJ, 5}, {ACL_OTHER, 0}}};
    write_text("a", "text");
    const auto copy_to = [&](int dir_fd, const std::string &to) {
        return copy_file_at_full(AT_FDCWD, path("a").c_str(), dir_fd, to.c_str(), 0, 0664, 0, 0, CopyFlags(),
                                 nullptr, nullptr);
    };
    EXPECT_EQ(copy_to(AT_FDCWD, path("b")), 0);
    EXPECT_EQ(status_of("b").st_mode & 0777, 0664u);
    const OwnedFd open_file(open(path("b").c_str(), O_RDWR | O_TRUNC | O_CLOEXEC));
    // An empty name stands for the open file itself, which O_TRUNC has just emptied, so the text
    // found afterwards is from this copy.
    EXPECT_EQ(copy_to(open_file.get(), ""), 0);
    EXPECT_EQ(text_of("b"), "text");
    if (setxattr(folder.c_str(), "system.posix_acl_default", &list, sizeof list, 0) < 0)
        GTEST_SKIP() << "this file system has no such lists";
    EXPECT_EQ(copy_to(AT_FDCWD, path("c")), 0);
    // The list cuts each part of 0664: 6 and 7 give 6, 6 and 5 give 4, 4 and 0 give 0. A chmod()
    // to 0664 after creation would undo that.
    EXPECT_EQ(status_of("c").st_mode & 0777, 0640u);
}

TEST_F(Copying, OtherThreadsMakeTheirFilesAsUsual) {
    write_text("a", "text");
    // The mask belongs to the whole process. If the library changed it for a moment to get the
    // mode it wants, a file made by another thread just then would get wrong rights.
    const mode_t mask = umask(022);
    std::atomic<bool> stop = false;
    std::thread writer([&] {
        while (!stop) {
            std::string temporary = path("temporary-XXXXXX");
            const OwnedFd fd(mkostemp_safe(temporary.data()));
            (void) copy_file_at_full(AT_FDCWD, path("a").c_str(), AT_FDCWD, path("b").c_str(), 0, 0644, 0, 0,
                                     CopyFlags(), nullptr, nullptr);
            (void) write_string_file(path("c").c_str(), "text",
                                     WRITE_STRING_FILE_CREATE | WRITE_STRING_FILE_VIA_TEMPORARY);
            (void) unlink(temporary.c_str());
            (void) unlink(path("b").c_str());
        }
    });
    int n_wrong = 0;
    for (int i = 0; i < 2000; i++) {
        const OwnedFd fd(open(path("own").c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0666));
        // 0666 without 022 is 0644. Anything else means that another mask was in force.
        n_wrong += (status_of("own").st_mode & 07777) != 0644;
        (void) unlink(path("own").c_str());
    }
    stop = true;
    writer.join();
    EXPECT_EQ(n_wrong, 0);
    // umask() returns the mask it replaces, so this restores the old one and also shows that 022
    // was still set. It has to wait until the writer has ended.
    EXPECT_EQ(umask(mask), 022u);
}
