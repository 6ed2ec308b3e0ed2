/*
 * Checks that passwords can be hashed and matched again, how hashes are told from placeholder
 * marks, and how new passwords are judged and suggested. The hashing method comes from an
 * environment variable, so the cases that change it run in a child process. The quality checks use
 * libpwquality, which may be absent: one case is skipped without it, and another makes it
 * impossible to load and checks what is returned then.
 */
#include "shared/users/password-hash.h"

#include "fundamental/memory-blocks.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"

#include <algorithm>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

namespace {

TEST(PasswordHash, FitsItsPasswordOnly) {
    run_in_child([] {
        // The empty entry stands for an unset variable and thus the default method; comparing zero
        // characters of the prefix then holds for whatever hash comes out.
        for (const char *method : {"$6$", "$5$", ""}) {
            method[0] ? setenv("CORVANE_CRYPT_PREFIX", method, true) : unsetenv("CORVANE_CRYPT_PREFIX");
            OwnedString hash;
            ASSERT_EQ(hash_password("correct horse", Out(hash)), 0) << method;
            EXPECT_EQ(strncmp(hash.get(), method, strlen(method)), 0) << hash.get();
            EXPECT_EQ(test_password_one(hash.get(), "correct horse"), 1);
            EXPECT_EQ(test_password_one(hash.get(), "correct hors"), 0);
            // With a "!" in front, even the right password doesn't match.
            EXPECT_EQ(test_password_one(("!" + std::string(hash.get())).c_str(), "correct horse"), 0);

            char other[] = "$unknown$x", empty[] = "";
            // The unknown and the empty entry come first, so the search has to pass over them to
            // reach the real hash. Setting the third entry to null then ends the list before it.
            char *hashes[] = {other, empty, hash.get(), nullptr};
            EXPECT_EQ(test_password_many(hashes, "correct horse"), 1);
            hashes[2] = nullptr;
            EXPECT_EQ(test_password_many(hashes, "correct horse"), 0);
        }
        setenv("CORVANE_CRYPT_PREFIX", "$unknown$", true);
        char *hash = nullptr;
        EXPECT_LT(hash_password("x", &hash), 0);
        // A failure leaves the caller's pointer as it was.
        EXPECT_EQ(hash, nullptr);
    });
    EXPECT_EQ(test_password_many(nullptr, "x"), 0);
}

TEST(PasswordHash, KeepsTheCallersMemory) {
    // The first call allocates this working memory, the second finds it large enough and uses it
    // again. It belongs to the caller, who has to erase it before freeing it.
    void *data = nullptr;
    int size = 0;
    OwnedString first, second;
    ASSERT_EQ(hash_password_full("a", &data, &size, Out(first)), 0);
    const void *kept = data;
    EXPECT_GT(size, 0);
    ASSERT_EQ(hash_password_full("a", &data, &size, Out(second)), 0);
    EXPECT_EQ(data, kept);
    EXPECT_STRNE(first.get(), second.get()); // every hash has a salt of its own
    erase_and_free(data);
}

TEST(PasswordHash, TellsHashesFromMarks) {
    // Only a lone "x" or "*" is a mark, and leading "!" don't count: "!!*" is judged as "*" and
    // "!x" as "x". "!!" leaves an empty string, which is treated like a hash, as are "**" and
    // "xx".
    for (const char *hash : {"", "!", "!!", "$6$x", "!$6$x", "**", "xx"})
        EXPECT_TRUE(looks_like_hashed_password(hash)) << hash;
    for (const char *mark : {"x", "*", "!x", "!!*", static_cast<const char *>(nullptr)})
        EXPECT_FALSE(looks_like_hashed_password(mark)) << mark;
}

TEST(PasswordQuality, JudgesAndSuggests) {
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/etc"}}, [] {
        if (dlopen_pwquality() < 0)
            GTEST_SKIP() << "libpwquality is not installed";
        OwnedString reason;
        EXPECT_EQ(check_password_quality("zL8!vq0-Trubel", nullptr, nullptr, Out(reason)), 1);
        // The reason is optional; without a place for it the verdict is the same.
        EXPECT_EQ(check_password_quality("abc", nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(check_password_quality("abc", nullptr, nullptr, Out(reason)), 0);
        EXPECT_NE(strstr(reason.get(), "short"), nullptr) << reason.get();
        // This password passed above, so it is refused only for being equal to the old one. The
        // next one is refused with the user's name in it.
        EXPECT_EQ(check_password_quality("zL8!vq0-Trubel", "zL8!vq0-Trubel", nullptr, Out(reason)), 0);
        EXPECT_EQ(check_password_quality("lena-zL8!vq0-T", nullptr, "lena", Out(reason)), 0);

        // A dictionary that is configured but missing judges nothing.
        const int conf = open("/etc/security/pwquality.conf", O_WRONLY | O_CREAT | O_TRUNC, 0644);
        ASSERT_GE(dprintf(conf, "dictpath = /no/such/words\n"), 0);
        close(conf);
        EXPECT_EQ(check_password_quality("zL8!vq0-Trubel", nullptr, nullptr, Out(reason)), 1);

        testing::internal::CaptureStdout();
        EXPECT_EQ(suggest_passwords(), 1);
        fflush(stdout);
        const std::string line = testing::internal::GetCapturedStdout();
        EXPECT_TRUE(line.starts_with("Password suggestions: ")) << line;
        // Two blanks belong to the heading, one after each of its words, so five are left to
        // separate six suggestions, with none at the end.
        EXPECT_EQ(std::count(line.begin(), line.end(), ' '), 7) << line;
    });
}

TEST(PasswordQuality, IsOptional) {
    run_in_child([] {
        refuse_calls({{SYS_openat, ENOENT}}); // what can't be opened isn't installed
        // Suggesting is a courtesy and quietly does nothing without the library, while a check
        // that can't be made has to say so.
        EXPECT_EQ(suggest_passwords(), 0);
        EXPECT_EQ(check_password_quality("x", nullptr, nullptr, nullptr), -EOPNOTSUPP);
    });
}

} // namespace
