/*
 * Checks reading and writing of the passwd, shadow, group and gshadow formats, the lock on the
 * user database, and the rules for the GECOS and home fields. One template copies a file of any of
 * the four formats through a matching pair of functions, and the copy must equal the source byte
 * for byte. The other tests cover I/O errors, symbolic links around the lock file and text that
 * would damage a colon-separated line.
 */
#include "basic/files/file-locks.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/users/passwd-files.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/scratch-folder.h"

#include <grp.h>
#include <gshadow.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <shadow.h>

namespace {

// Copies a file entry by entry; the result is how the reading ended.
template <typename Entry>
int copy_entries(const std::string &from, const std::string &to, int (*get)(FILE *, Entry **),
                 int (*put)(const Entry *, FILE *)) {
    // Both streams close on return, which flushes the copy before the caller reads it.
    const OwnedStream in(fopen(from.c_str(), "re")), out(fopen(to.c_str(), "we"));
    Entry *entry;
    int r;
    // A positive result brings an entry, 0 is the end of the file and a negative value is an
    // error. In the last two cases the entry must be null.
    while ((r = get(in.get(), &entry)) > 0)
        EXPECT_EQ(put(entry, out.get()), 0);
    EXPECT_EQ(entry, nullptr);
    return r;
}

TEST(PasswdFiles, CopiedEntryByEntry) {
    const ScratchFolder folder;
    const std::string copy = folder.path("copy");
    // The second line leaves the GECOS field and the shell empty, so the comparison also shows
    // that empty fields survive.
    const std::string passwd = "root:x:0:0:root:/root:/bin/sh\nann:x:7:8::/:\n",
                      shadow = "ann:*:19000:0:99999:7:::\n", group = "ann:x:7:bob,eve\n",
                      gshadow = "ann:!:bob:eve\n";
    EXPECT_EQ(copy_entries(folder.file("passwd", passwd), copy, fgetpwent_sane, putpwent_sane), 0);
    EXPECT_EQ(text_of_file(copy), passwd);
    EXPECT_EQ(copy_entries(folder.file("shadow", shadow), copy, fgetspent_sane, putspent_sane), 0);
    EXPECT_EQ(text_of_file(copy), shadow);
    EXPECT_EQ(copy_entries(folder.file("group", group), copy, fgetgrent_sane, putgrent_sane), 0);
    EXPECT_EQ(text_of_file(copy), group);
    EXPECT_EQ(copy_entries(folder.file("gshadow", gshadow), copy, fgetsgent_sane, putsgent_sane), 0);
    EXPECT_EQ(text_of_file(copy), gshadow);
}

TEST(PasswdFiles, FailuresAreReported) {
    const ScratchFolder folder;
    // A directory can be opened for reading, but reading from it fails. That must be reported as
    // an error and not taken for the end of the file.
    const OwnedStream directory(fopen(folder.path().c_str(), "re"));
    struct group *group;
    EXPECT_EQ(fgetgrent_sane(directory.get(), &group), -EISDIR);

    const OwnedStream read_only(fopen(folder.file("group").c_str(), "re"));
    char name[] = "ann";
    char *members[] = {nullptr};
    const struct group entry = {.gr_name = name, .gr_passwd = name, .gr_gid = 7, .gr_mem = members};
    EXPECT_LT(putgrent_sane(&entry, read_only.get()), 0);
}

TEST(PasswdFiles, Lock) {
    const ScratchFolder folder;
    folder.link("root/etc", "/real"); // below the root, not the machine's own
    const std::string root = folder.path("root");
    {
        const OwnedFd lock(take_etc_passwd_lock(root.c_str()));
        ASSERT_GE(lock.get(), 0);
        // A second, independent open of the file the lock should be on; it also proves that the
        // link was resolved to real/ below the root.
        const OwnedFd other(open((root + "/real/.pwd.lock").c_str(), O_WRONLY | O_CLOEXEC));
        ASSERT_GE(other.get(), 0);
        // Both descriptors belong to this process, and classic POSIX locks would not conflict
        // there. The refusal shows that the lock belongs to the open file.
        EXPECT_EQ(unposix_lock(other.get(), LOCK_EX | LOCK_NB), -EAGAIN);
    }
    // Leaving the block closed the first descriptor and so released the lock.
    const OwnedFd again(take_etc_passwd_lock(root.c_str()));
    EXPECT_GE(again.get(), 0);

    // A linked etc folder is followed, but a lock file that is itself a link is refused.
    folder.link("planted/etc/.pwd.lock", "/etc/passwd");
    EXPECT_EQ(take_etc_passwd_lock(folder.path("planted").c_str()), -ELOOP);
}

TEST(PasswdFiles, Fields) {
    // A colon, a control character or a byte that is not valid UTF-8 becomes one space each:
    // "a:b\nc\x7f" turns into "a b c ". Complete sequences such as \xc3\xb6 stay.
    const struct {
        const char *text, *mangled;
    } names[] = {{"Ann B\xc3\xb6hm,,,", "Ann B\xc3\xb6hm,,,"},
                 {"", ""},
                 {"a:b\nc\x7f", "a b c "},
                 {"\xff\xc3\xb6\xc3", " \xc3\xb6 "}};
    for (const auto &[text, mangled] : names) {
        const OwnedString repaired(mangle_gecos(text));
        EXPECT_STREQ(repaired.get(), mangled);
        // Text is valid exactly when mangling would not change it, so mangled text must pass as
        // well.
        EXPECT_EQ(valid_gecos(text), std::string(text) == mangled) << text;
        EXPECT_TRUE(valid_gecos(repaired.get())) << text;
    }
    EXPECT_FALSE(valid_gecos(nullptr));

    for (const char *home : {"/", "/home/ann", "/home/\xc3\xb6"})
        EXPECT_TRUE(valid_home(home)) << home;
    // A home must be absolute, without "." or ".." parts, colons, control characters or broken
    // UTF-8.
    for (const char *home : {"", "home", "/home/../ann", "/home/./ann", "/a:b", "/a\nb", "/\xff"})
        EXPECT_FALSE(valid_home(home)) << home;
}

} // namespace
