/*
 * Checks the words that describe a file system or the machine for a measurement, which are a
 * prefix and fields parted by colons. The cases mount and write in a mount namespace of their own.
 */
#include "fundamental/memory-blocks.h"
#include "shared/tpm2/measured-words.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>

namespace {

TEST(MeasuredWords, FileSystems) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        OwnedString word, path;
        ASSERT_EQ(mkdir("/run/a:b", 0755), 0);
        // Still a plain folder, and only the root of a mount is accepted.
        EXPECT_EQ(pcrextend_file_system_word("/run/a:b", Out(word), nullptr), -ENOTDIR);
        ASSERT_EQ(mount("x", "/run/a:b", "tmpfs", 0, nullptr), 0);
        ASSERT_EQ(pcrextend_file_system_word("/run/./a:b/", Out(word), Out(path)), 0);
        // A colon within the path is escaped, as it would otherwise part two fields. Empty fields
        // keep their colons.
        EXPECT_STREQ(word.get(), "file-system:/run/a\\x3ab::::::");
        EXPECT_STREQ(path.get(), "/run/a:b");
        EXPECT_EQ(pcrextend_file_system_word("/run/none", Out(word), nullptr), -ENOENT);

        // Unlike tmpfs, this one has a type and a UUID to show.
        const FileSystemImage image("ext4", 20);
        if (!image)
            GTEST_SKIP() << image.problem();
        ASSERT_EQ(pcrextend_file_system_word(image.path().c_str(), Out(word), nullptr), 0);
        EXPECT_THAT(word.get(),
                    testing::MatchesRegex("file-system:" + image.path() + ":ext4:[0-9a-f-]{36}::::"));
    });
}

TEST(MeasuredWords, Machine) {
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/etc"}}, [] {
        OwnedString word;
        // The newline must not get into the word.
        std::ofstream("/etc/machine-id") << "b61fdac612e94b9182285b998843061f\n";
        ASSERT_EQ(pcrextend_machine_id_word(Out(word)), 0);
        EXPECT_STREQ(word.get(), "machine-id:b61fdac612e94b9182285b998843061f");
    });
}

} // namespace
