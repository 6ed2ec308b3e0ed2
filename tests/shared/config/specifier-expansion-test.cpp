/*
 * Checks how percent specifiers in a text are replaced through a table that maps a letter to a
 * callback and its data. expand() runs one expansion and returns either the text or the name of
 * the error, so that both fit the same comparison. The tests move from plain replacement and
 * length limits to identifiers, paths, system facts and users, with a scratch root, an isolated
 * run or a child process where the real system would get in the way.
 */
#include "shared/config/specifier-expansion.h"

#include "basic/identifier-type.h"
#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/utsname.h>
#include <unistd.h>

using std::string;

namespace {

string expand(const string &text, const Specifier table[], const char *root = nullptr, size_t max = 4096,
              const void *userdata = nullptr) {
    // The text is copied into the returned string before result frees it.
    OwnedString result;
    const int r = specifier_printf(text.c_str(), max, table, root, userdata, Out(result));
    return r < 0 ? strerrorname_np(-r) : result.get();
}

// A callback that prints what it was given, to prove that the specifier, table data, root and user
// data arrive. It needs the three pointers to be non-null, which the "%c" check provides.
int context(char specifier, const void *data, const char *root, const void *userdata, char **ret) {
    return asprintf(ret, "%c,%s,%s,%s", specifier, static_cast<const char *>(data), root,
                    static_cast<const char *>(userdata)) < 0
               ? -ENOMEM
               : 0;
}

TEST(Specifiers, AreReplaced) {
    const string long_value(10000, 'v');
    const uint64_t number = UINT64_MAX;
    // The first entry for a letter wins, so "hidden" is never seen. An empty and a null string
    // both expand to nothing. The empty entry at the end stops the search, and the long value
    // makes the result outgrow its source by far.
    const Specifier table[] = {{'i', specifier_string, "value"},
                               {'e', specifier_string, ""},
                               {'n', specifier_string, nullptr},
                               {'i', specifier_string, "hidden"},
                               {'c', context, "data"},
                               {'8', specifier_uint64, &number},
                               {'l', specifier_string, long_value.c_str()},
                               {}};
    // max bounds the expanded text, not the source: with 5, "%i" gives the 5 letters of "value"
    // and passes, "%ix" needs 6 and fails, and "%i%e" passes because %e adds nothing. A percent
    // sign that stays in the text counts too, as in "abcde%". An unknown letter such as %z is an
    // error, but a percent before a dash, a space or "ö" is kept.
    struct Case {
        string text, result;
        size_t max = 100000;
    };
    for (const auto &[text, result, max] :
         std::initializer_list<Case>{{"", ""},
                                     {"x%iy%i", "xvalueyvalue"},
                                     {"x%ey%n", "xy"},
                                     {"100%%", "100%"},
                                     {"%%i", "%i"},
                                     {"%", "%"},
                                     {"a%-b% ", "a%-b% "},
                                     {"%ö", "%ö"},
                                     {"%z", "EBADSLT"},
                                     {"%8", "18446744073709551615"},
                                     {"a%lb%lc", "a" + long_value + "b" + long_value + "c"},
                                     {"abcde", "abcde", 5},
                                     {"abcdef", "ENAMETOOLONG", 5},
                                     {"%i", "value", 5},
                                     {"%i%e", "value", 5},
                                     {"%ix", "ENAMETOOLONG", 5},
                                     {"x%i", "ENAMETOOLONG", 5},
                                     {"abcde%", "ENAMETOOLONG", 5},
                                     {"abcde%%", "ENAMETOOLONG", 5},
                                     {"abcd%-", "ENAMETOOLONG", 5}})
        EXPECT_EQ(expand(text, table, nullptr, max), result) << text;
    EXPECT_EQ(expand("%c", table, "root", 100, "user"), "c,data,root,user");
}

TEST(Specifiers, OfIdentifiersAndPaths) {
    ScratchFolder root;
    root.file("dir/file");
    // The link target is absolute, so it leads to root's own dir/file only if it is resolved
    // inside the root; the result then carries the root's path in front.
    root.link("link", "/dir/file");
    const string link = root.path("link");
    const cv_id128_t id = {
        {0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef, 0xfe, 0xdc, 0xba, 0x98, 0x76, 0x54, 0x32, 0x10}};
    const Specifier table[] = {{'1', specifier_id128, &id},
                               {'2', specifier_uuid, &id},
                               {'f', specifier_real_path, link.c_str()},
                               {'d', specifier_real_directory, link.c_str()},
                               {'n', specifier_real_path, nullptr},
                               {}};
    EXPECT_EQ(expand("%1", table), "0123456789abcdeffedcba9876543210");
    EXPECT_EQ(expand("%2", table), "01234567-89ab-cdef-fedc-ba9876543210");
    EXPECT_EQ(expand("%f", table, root.path().c_str()), root.path("dir/file"));
    EXPECT_EQ(expand("%d", table, root.path().c_str()), root.path("dir"));
    EXPECT_EQ(expand("%n", table), "ENOENT");
}

TEST(Specifiers, OfTheSystem) {
    ScratchFolder root;
    const char *path = root.path().c_str();
    const auto *table = system_and_tmp_specifier_table;
    string letters;
    // The order of the letters is part of the check; the table ends at an entry whose specifier is
    // 0.
    for (const Specifier *entry = table; entry->specifier; entry++)
        letters += entry->specifier;
    EXPECT_EQ(letters, "aAbBHlqmMovwWTV");

    // Has to run before the files below are created: a missing os-release or machine-id is an
    // error, whereas a missing field in an existing os-release expands to nothing, as "<%W>"
    // shows.
    EXPECT_EQ(expand("%o", table, path), "EUNATCH");
    EXPECT_EQ(expand("%m", table, path), "EUNATCH");
    root.file("etc/os-release",
              "ID=one\nVERSION_ID=2\nVARIANT_ID=three\nBUILD_ID=4\nIMAGE_ID=five\nIMAGE_VERSION=6\n");
    root.file("etc/machine-id", "0123456789abcdeffedcba9876543210\n");
    EXPECT_EQ(expand("%o %w %W %B %M %A", table, path), "one 2 three 4 five 6");
    EXPECT_EQ(expand("%m", table, path), "0123456789abcdeffedcba9876543210");
    root.file("etc/os-release", "ID=one\n");
    EXPECT_EQ(expand("<%W>", table, path), "<>");

    // A UTS namespace of its own keeps sethostname() from renaming the real machine. %H is the
    // full name and %l the part before the first dot.
    run_isolated({.namespaces = CLONE_NEWUTS}, [&] {
        const string name = "machine.example.org";
        ASSERT_EQ(sethostname(name.c_str(), name.size()), 0);
        EXPECT_EQ(expand("%H %l", table), "machine.example.org machine");
        ASSERT_EQ(sethostname("localhost", 9), 0);
        EXPECT_EQ(expand("%H", table), "localhost");
    });
    struct utsname system;
    ASSERT_EQ(uname(&system), 0);
    EXPECT_EQ(expand("%v", table), system.release);
    EXPECT_EQ(expand("%b", table).size(), 32u);

    // TMPDIR counts only when no root is given; with a root, %T is the fixed "/tmp".
    setenv("TMPDIR", path, true);
    EXPECT_EQ(expand("%T", table), path);
    EXPECT_EQ(expand("%T %V", table, path), "/tmp /var/tmp");
}

TEST(Specifiers, OfUsers) {
    // System scope gives root no matter who runs the code, which the child below confirms as
    // another user. User scope follows the current IDs, and global scope has no user to name, so
    // it fails.
    const Specifier system[] = {USER_SPECIFIERS(RUNTIME_SCOPE_SYSTEM), {}};
    const Specifier user[] = {USER_SPECIFIERS(RUNTIME_SCOPE_USER), {}};
    const Specifier global[] = {USER_SPECIFIERS(RUNTIME_SCOPE_GLOBAL), {}};
    EXPECT_EQ(expand("%u %U %g %G", system), "root 0 root 0");
    for (const char *text : {"%u", "%U", "%g", "%G"})
        EXPECT_EQ(expand(text, global), "EINVAL");
    // The change of IDs can't be undone, so it happens in a child process.
    run_in_child([&] {
        // The group goes first, because without root's user ID the process could no longer change
        // its groups.
        if (setresgid(12345, 12345, 12345) < 0 || setresuid(54321, 54321, 54321) < 0)
            GTEST_SKIP() << "can't become another user";
        EXPECT_EQ(expand("%u %U %g %G", user), "54321 54321 12345 12345");
        EXPECT_EQ(expand("%u %G", system), "root 0");
    });
}

// Escaping doubles each percent sign, so "%%" becomes four, and a null list clears the output left
// from the first call.
TEST(Specifiers, AreEscapedInLists) {
    OwnedStrings escaped;
    EXPECT_EQ(specifier_escape_strv(strv_new("a%b", "%%", "").get(), Out(escaped)), 0);
    EXPECT_TRUE(strv_equal(escaped.get(), strv_new("a%%b", "%%%%", "").get()));
    EXPECT_EQ(specifier_escape_strv(nullptr, Out(escaped)), 0);
    EXPECT_FALSE(escaped);
}

} // namespace
