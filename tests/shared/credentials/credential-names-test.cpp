/*
 * Checks which names and patterns credentials may have, and how their contents are read from the
 * folder in CREDENTIALS_DIRECTORY. The reading happens in a child, because it changes the
 * environment, while the files are laid out beforehand.
 */
#include "fundamental/memory-blocks.h"
#include "shared/credentials/credential-names.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <errno.h>
#include <gtest/gtest.h>

namespace {

TEST(CredentialNames, NamesAndPatterns) {
    // A name may have 255 characters, like a file name, but not 256. A star is an ordinary
    // character in a name; in a pattern it may only stand once, at the end.
    const struct {
        std::string text;
        bool name, pattern;
    } cases[] = {{"disk.key", true, true},
                 {std::string(255, 'a'), true, true},
                 {std::string(256, 'a'), false, false},
                 {"", false, false},
                 {"..", false, false},
                 {"a/b", false, false},
                 {"a:b", false, false},
                 {"a\x7f", false, false},
                 {"*", true, true},
                 {"disk.*", true, true},
                 {"disk*key", true, false},
                 {"disk**", true, false},
                 {"disk?", true, false},
                 {"a:*", false, false}};
    for (const auto &[text, name, pattern] : cases) {
        EXPECT_EQ(credential_name_valid(text.c_str()), name) << text;
        EXPECT_EQ(credential_glob_valid(text.c_str()), pattern) << text;
    }
    EXPECT_FALSE(credential_glob_valid(nullptr));
}

TEST(CredentialNames, Reading) {
    const ScratchFolder folder;
    // The length is given because a plain literal would end at the zero byte.
    folder.file("binary", std::string("ab\0cd", 5));
    folder.file("on", "yes");
    folder.file("odd", "perhaps");
    run_in_child([&] {
        void *content = nullptr;
        unsetenv("CREDENTIALS_DIRECTORY");
        EXPECT_EQ(read_credential("on", &content, nullptr), -ENXIO);
        // Without a folder, a yes-or-no credential counts as no instead of failing.
        EXPECT_EQ(read_credential_bool("on"), 0);
        for (const std::string &bad : {std::string("relative"), folder.path() + "/../x"}) {
            setenv("CREDENTIALS_DIRECTORY", bad.c_str(), 1);
            EXPECT_EQ(read_credential("on", &content, nullptr), -EINVAL) << bad;
        }
        setenv("CREDENTIALS_DIRECTORY", folder.path().c_str(), 1);
        EXPECT_EQ(read_credential("../on", &content, nullptr), -EINVAL);
        // A caller that doesn't ask for the size would see only "ab", so contents with a zero byte
        // are refused.
        EXPECT_EQ(read_credential("binary", &content, nullptr), -EBADMSG);
        size_t size = 0;
        ASSERT_EQ(read_credential("binary", &content, &size), 0);
        // The size is 5, and the sixth byte is a zero that the reader adds.
        EXPECT_EQ(std::string(static_cast<char *>(content), size + 1), std::string("ab\0cd\0", 6));
        free(content);
        EXPECT_EQ(read_credential_bool("on"), 1);
        EXPECT_EQ(read_credential_bool("odd"), -EINVAL);
        // A missing file means no, but a word that is neither yes nor no is an error.
        EXPECT_EQ(read_credential_bool("missing"), 0);
    });
}

} // namespace
