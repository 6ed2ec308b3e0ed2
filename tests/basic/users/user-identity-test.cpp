/*
 * Checks how user and group names and numbers are validated, parsed and looked up, and how the
 * home, shell and groups of the caller are found. Lookups run through with_users(), which gives
 * the body its own /etc with a small user database, so the accounts of the machine do not matter.
 * Tests that change the user ID, groups or log settings do so in a child or an isolated case, away
 * from the other tests. Many tables start outputs with marker values, to show that a failed call
 * leaves them alone.
 */
#include "basic/log/log.h"
#include "basic/users/user-identity.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <grp.h>
#include <gtest/gtest.h>
#include <optional>
#include <unistd.h>

namespace {

// A std::string cannot be made from a null pointer, so null becomes a word that can be compared.
std::string text_or_null(const char *text) { return text ? text : "NULL"; }
// Takes ownership of the text. The temporary owner frees it only after the returned string has
// copied it.
std::string taken(char *text) { return text_or_null(OwnedString(text).get()); }

TEST(UserNames, Valid) {
    constexpr ValidUserFlags STRICT{}, RELAX = VALID_USER_RELAX, NUMERIC = VALID_USER_ALLOW_NUMERIC;
    // 31 characters is the longest strict name; the relaxed rules also accept 32.
    const std::string at_limit(31, 'a'), too_long(32, 'a');
    // Strict names start with a letter or an underscore. Relaxed ones may contain dots, inner
    // spaces and UTF-8, but still nothing that reads as a number, looks like a path or breaks a
    // line of the user database.
    const struct {
        const char *name;
        bool strict, relaxed;
    } cases[] = {
        {"root", true, true},           {"_some-name7", true, true},
        {at_limit.c_str(), true, true}, {too_long.c_str(), false, true},
        {"7eleven", false, true},       {"-dash", false, true},
        {"first.last", false, true},    {"machine$", false, true},
        {"J\xc3\xb6rg M", false, true}, {"", false, false},
        {"42", false, false},           {"65535", false, false},
        {"99999999999", false, false},  {"-", false, false},
        {"-42", false, false},          {".", false, false},
        {"..", false, false},           {" a", false, false},
        {"a ", false, false},           {"a:b", false, false},
        {"a/b", false, false},          {"a\nb", false, false},
        {"a\xff", false, false},
    };
    for (const auto &[name, strict, relaxed] : cases) {
        EXPECT_EQ(valid_user_group_name(name, STRICT), strict) << name;
        EXPECT_EQ(valid_user_group_name(name, RELAX), relaxed) << name;
    }
    EXPECT_FALSE(valid_user_group_name(nullptr, RELAX | NUMERIC));
    EXPECT_TRUE(valid_user_group_name("42", NUMERIC));
    // Allowing numbers does not help here: 65535 is no valid user ID, as the parsing test below
    // shows.
    EXPECT_FALSE(valid_user_group_name("65535", RELAX | NUMERIC));
}

TEST(UserNames, RelaxedOnesAreNoticed) {
    // The log target is changed here, and the child keeps that change from the other tests.
    run_in_child([] {
        log_set_target(LOG_TARGET_CONSOLE);
        const auto said = [](const char *name) {
            return errors_of(
                [&] { EXPECT_TRUE(valid_user_group_name(name, VALID_USER_RELAX | VALID_USER_WARN)); });
        };
        EXPECT_NE(said("a.b").find("Accepting user/group name 'a.b'"), std::string::npos);
        // A name that also passes the strict rules is accepted without a message.
        EXPECT_EQ(said("ab"), "");
    });
}

TEST(UserIds, Parsed) {
    // 4294967295 and 65535 are -1 in 32 and 16 bits and mean "no user", hence -ENXIO. 4294967296
    // does not fit at all, hence -ERANGE. Signs, spaces, leading zeros and hexadecimal are
    // refused, so each ID has one spelling.
    const struct {
        const char *text;
        int result;
    } cases[] = {
        {"0", 0},        {"1000", 0},      {"4294967294", 0},      {"4294967295", -ENXIO}, {"65535", -ENXIO},
        {"+5", -EINVAL}, {"-5", -EINVAL},  {"05", -EINVAL},        {" 5", -EINVAL},        {"5 ", -EINVAL},
        {"", -EINVAL},   {"0x5", -EINVAL}, {"4294967296", -ERANGE}};
    for (const auto &[text, result] : cases) {
        uid_t uid = 7;
        EXPECT_EQ(parse_uid(text, &uid), result) << text;
        EXPECT_EQ(uid, result == 0 ? strtoul(text, nullptr, 10) : 7) << text;
        // The output may be null when only the validity matters.
        EXPECT_EQ(parse_uid(text, nullptr), result) << text;
    }
}

TEST(UserIds, ParsedRanges) {
    // A single number is both ends of its range, and ends may be equal but not reversed. Each end
    // must be a valid ID itself, which rules out "0-65535". After a failure the outputs keep 1 and
    // 2.
    const struct {
        const char *text;
        int result;
        uid_t lower, upper;
    } cases[] = {{"7", 0, 7, 7},         {"0-7", 0, 0, 7},         {"7-7", 0, 7, 7},
                 {"8-7", -EINVAL, 1, 2}, {"7-", -EINVAL, 1, 2},    {"-7", -EINVAL, 1, 2},
                 {"", -EINVAL, 1, 2},    {"7-8-9", -EINVAL, 1, 2}, {"0-65535", -ENXIO, 1, 2}};
    for (const auto &[text, result, lower, upper] : cases) {
        uid_t low = 1, high = 2;
        EXPECT_EQ(parse_uid_range(text, &low, &high), result) << text;
        EXPECT_EQ(low, lower) << text;
        EXPECT_EQ(high, upper) << text;
    }
}

// A system of its own with these users.
void with_users(const std::function<void()> &body, const char *more = "") {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc", "/run"}}, [&] {
        // Limits lookups to the files written here. Each temporary stream closes at the end of its
        // statement, so the text is on disk before the body runs.
        std::ofstream("/etc/nsswitch.conf") << "passwd: files\ngroup: files\n";
        // The odd entries have a purpose: root differs from the built-in answer, 4711 is a name
        // made of digits with UID 99, and broken has an invalid UID and a relative home.
        std::ofstream("/etc/passwd") << "root:x:0:0::/database/root:/bin/database\n"
                                        "ann:x:1234:1234:Ann:/home//ann/:/bin/zsh\n"
                                        "daemon:x:7:7::/:/usr/sbin/nologin\n"
                                        "4711:x:99:99::/home/number:/bin/sh\n"
                                        "broken:x:65535:7::relative:\n"
                                     << more;
        std::ofstream("/etc/group") << "root:x:0:\nanns:x:1234:\nmore:x:44:ann\n";
        body();
    });
}

TEST(UserCreds, Found) {
    constexpr UserCredsFlags CLEAN = USER_CREDS_CLEAN, FIRST = USER_CREDS_PREFER_NSS;
    with_users([] {
        // root and nobody are answered without the database unless FIRST is given, hence /root and
        // not /database/root. CLEAN turns a home of "/" and a nologin shell into null, as for
        // daemon. "4711" is always taken as a number, so the entry of that name is not found.
        // ALLOW_MISSING does not help while home and shell are requested, since a bare number has
        // neither.
        const struct {
            const char *name;
            UserCredsFlags flags;
            int result;
            const char *canonical = "";
            uid_t uid = 0;
            const char *home = "", *shell = "";
        } cases[] = {
            {"root", {}, 0, "root", 0, "/root", default_root_shell(nullptr)},
            {"0", {}, 0, "root", 0, "/root", default_root_shell(nullptr)},
            {"0", FIRST, 0, "root", 0, "/database/root", "/bin/database"},
            {"nobody", {}, 0, "nobody", 65534, "/", "/usr/sbin/nologin"},
            {"65534", CLEAN, 0, "nobody", 65534, "NULL", "NULL"},
            {"nobody", FIRST, 0, "nobody", 65534, "/", "/usr/sbin/nologin"}, // not in the database
            {"ann", CLEAN, 0, "ann", 1234, "/home//ann/", "/bin/zsh"},
            {"1234", {}, 0, "ann", 1234, "/home//ann/", "/bin/zsh"},
            {"daemon", {}, 0, "daemon", 7, "/", "/usr/sbin/nologin"},
            {"daemon", CLEAN, 0, "daemon", 7, "NULL", "NULL"},
            {"broken", CLEAN, -EBADMSG},
            {"bob", {}, -ESRCH},
            {"4711", {}, -ESRCH}, // a number is no name
            {"4711", USER_CREDS_ALLOW_MISSING, -ESRCH},
        };
        for (const auto &c : cases) {
            const char *name = c.name, *home = "", *shell = "";
            uid_t uid = 0;
            EXPECT_EQ(get_user_creds(&name, &uid, nullptr, &home, &shell, c.flags), c.result) << c.name;
            // On success the name pointer moves to the canonical name, "1234" becoming "ann"; on
            // failure it still holds what was asked.
            EXPECT_STREQ(name, c.result < 0 ? c.name : c.canonical);
            EXPECT_EQ(uid, c.uid) << c.name;
            EXPECT_EQ(text_or_null(home), c.home) << c.name;
            EXPECT_EQ(text_or_null(shell), c.shell) << c.name;
        }
        const char *name = "4711", *broken = "broken", *home;
        uid_t uid = 0;
        // The same number succeeds once only the UID is wanted.
        EXPECT_EQ(get_user_creds(&name, &uid, nullptr, nullptr, nullptr, USER_CREDS_ALLOW_MISSING), 0);
        EXPECT_EQ(uid, 4711u);
        // The invalid UID does no harm when it is not asked for, and the relative home is cleaned
        // to null.
        EXPECT_EQ(get_user_creds(&broken, nullptr, nullptr, &home, nullptr, USER_CREDS_CLEAN), 0);
        EXPECT_EQ(home, nullptr);
        EXPECT_EQ(is_this_me("root"), 1);
        // A number needs no entry to be compared with the caller, but an unknown name such as bob
        // is an error.
        EXPECT_EQ(is_this_me("4711"), 0);
        EXPECT_EQ(is_this_me("bob"), -ESRCH);
    });
}

TEST(UserCreds, GroupsFound) {
    with_users([] {
        // ALLOW_MISSING lets an unknown number such as 55 through as its own name, but not an
        // unknown name, which has no number to return. The 7 in the failing rows is the untouched
        // start value.
        const struct {
            const char *name;
            UserCredsFlags flags;
            int result;
            const char *canonical;
            gid_t gid;
        } cases[] = {{"0", {}, 0, "root", 0},
                     {"nobody", {}, 0, "nobody", 65534},
                     {"anns", {}, 0, "anns", 1234},
                     {"1234", {}, 0, "anns", 1234},
                     {"55", USER_CREDS_ALLOW_MISSING, 0, "55", 55},
                     {"55", {}, -ESRCH, "55", 7},
                     {"bobs", USER_CREDS_ALLOW_MISSING, -ESRCH, "bobs", 7}};
        for (const auto &[asked, flags, result, canonical, expected] : cases) {
            const char *name = asked;
            gid_t gid = 7;
            EXPECT_EQ(get_group_creds(&name, &gid, flags), result) << asked;
            EXPECT_STREQ(name, canonical);
            EXPECT_EQ(gid, expected) << asked;
        }
    });
}

TEST(UserCreds, NobodyCanBeLeftToTheDatabase) {
    with_users(
        [] {
            std::filesystem::create_directories("/etc/corvane");
            // The existence of this file is enough to switch off the built-in nobody. The name
            // then leads to the entry with UID 99, and 65534 has neither a name nor an entry.
            std::ofstream("/etc/corvane/dont-synthesize-nobody").flush();
            const char *name = "nobody", *home;
            uid_t uid;
            EXPECT_EQ(get_user_creds(&name, &uid, nullptr, &home, nullptr, {}), 0);
            EXPECT_EQ(uid, 99u);
            EXPECT_STREQ(home, "/no");
            EXPECT_EQ(taken(uid_to_name(65534)), "65534");
            name = "65534";
            EXPECT_EQ(get_user_creds(&name, &uid, nullptr, nullptr, nullptr, {}), -ESRCH);
        },
        "nobody:x:99:99::/no:/bin/sh\n");
}

TEST(UserIds, Names) {
    const std::string long_name(9000, 'x'); // longer than the first buffer
    with_users(
        [&] {
            // An ID without a name comes back as its decimal number, even if it is no valid ID, so
            // the caller gets text to show in each of these cases.
            EXPECT_EQ(taken(uid_to_name(0)), "root");
            EXPECT_EQ(taken(uid_to_name(65534)), "nobody");
            EXPECT_EQ(taken(uid_to_name(1234)), "ann");
            EXPECT_EQ(taken(uid_to_name(55)), "55");
            EXPECT_EQ(taken(uid_to_name(65535)), "65535");
            EXPECT_EQ(taken(uid_to_name(UID_INVALID)), "4294967295");
            EXPECT_EQ(taken(uid_to_name(77)), long_name);
            EXPECT_EQ(taken(gid_to_name(1234)), "anns");
            EXPECT_EQ(taken(gid_to_name(55)), "55");
        },
        (long_name + ":x:77:77::/:/bin/sh\n").c_str());
}

TEST(Caller, HomeAndShell) {
    // One row serves both home and shell. A null shell stands for the default shell of root, which
    // depends on the machine.
    struct Case {
        uid_t uid;
        const char *variable; // for both; "" unsets them
        int result;
        const char *home, *shell;
    };
    for (const Case &c :
         {Case{0, "/x//y/", 0, "/x/y", "/x/y"}, Case{0, "relative", 0, "/root", nullptr},
          Case{0, "", 0, "/root", nullptr}, Case{65534, "", 0, "/", "/usr/sbin/nologin"},
          Case{1234, "", 0, "/home/ann", "/bin/zsh"}, Case{1234, "/a/\n/", 0, "/a/\n", "/a/\n"},
          Case{65533, "", -ESRCH, "", ""}, Case{88, "", -EINVAL, "", ""}})
        with_users(
            [&] {
                // An absolute value wins and is simplified, "/x//y/" to "/x/y", while a relative
                // one is ignored in favour of the user's entry. UID 65533 has no entry, and 88 has
                // one with relative paths, which gives -EINVAL.
                for (const char *name : {"HOME", "SHELL"})
                    *c.variable ? setenv(name, c.variable, 1) : unsetenv(name);
                const char *root_shell = default_root_shell(nullptr);
                // Sets the real, effective and saved ID alike, so it does not matter which one the
                // lookup goes by. It comes after the files in /etc are written, as that needs
                // root.
                ASSERT_EQ(setresuid(c.uid, c.uid, c.uid), 0);
                OwnedString home, shell;
                EXPECT_EQ(get_home_dir(Out(home)), c.result) << c.uid;
                EXPECT_EQ(get_shell(Out(shell)), c.result) << c.uid;
                if (c.result == 0) {
                    EXPECT_STREQ(home.get(), c.home);
                    EXPECT_STREQ(shell.get(), c.shell ? c.shell : root_shell);
                }
            },
            "odd:x:88:88::home:sh\n");
}

TEST(Shells, OfRoot) {
    const ScratchFolder root;
    EXPECT_STREQ(default_root_shell(root.path("none").c_str()), "/bin/sh");
    EXPECT_STREQ(default_root_shell(root.path().c_str()), "/bin/sh");
    // The target does not exist yet, so the link alone is not enough and /bin/sh remains the
    // answer.
    root.link("usr/bin/bash", "/shells/bash"); // an absolute link stays below the root
    EXPECT_STREQ(default_root_shell(root.path().c_str()), "/bin/sh");
    root.file("shells/bash");
    // The result is the path as seen from inside the root, neither prefixed nor resolved to the
    // target.
    EXPECT_STREQ(default_root_shell(root.path().c_str()), "/usr/bin/bash");
}

TEST(Shells, NoLogin) {
    // Doubled and trailing slashes do not matter, but the whole path has to match: a bare
    // "nologin" or a longer name does not count.
    for (const char *shell : {"/sbin/nologin", "/usr//bin/false", "/bin/true/"})
        EXPECT_TRUE(is_nologin_shell(shell)) << shell;
    for (const char *shell : {"/bin/sh", "nologin", "/bin/nologin2"})
        EXPECT_FALSE(is_nologin_shell(shell)) << shell;
}

TEST(Groups, OfTheCaller) {
    run_in_child([] {
        std::vector<gid_t> groups;
        for (gid_t gid = 100; gid < 150; gid++)
            groups.push_back(gid);
        // Changing the supplementary groups needs privileges, and without them the expected list
        // cannot be set up.
        if (setgroups(groups.size(), groups.data()) < 0)
            GTEST_SKIP() << "no right to change groups";
        gid_t *list = nullptr;
        const int n = getgroups_alloc(&list);
        // Takes over the list at once, so it is freed even if the ASSERT below leaves early.
        const OwnedBlock<gid_t> owned(list);
        // The comparison below reads 50 entries from the list and must not run on a shorter one.
        ASSERT_EQ(n, 50);
        EXPECT_TRUE(std::equal(groups.begin(), groups.end(), list));
        EXPECT_EQ(in_gid(149), 1);
        EXPECT_EQ(in_gid(150), 0);
        // The effective group counts too, although it is not among the 50 that were set.
        EXPECT_EQ(in_gid(getegid()), 1);
        EXPECT_EQ(in_gid(GID_INVALID), -EINVAL);
        EXPECT_EQ(in_group("root"), 1);

        // The old block still belongs to owned. Starting from null shows that an empty group list
        // allocates nothing.
        list = nullptr;
        EXPECT_EQ(maybe_setgroups(0, nullptr), 0);
        EXPECT_EQ(getgroups_alloc(&list), 0);
        EXPECT_EQ(list, nullptr);
    });
}

TEST(Groups, MergedLists) {
    // Repeats are dropped within a list as well as between them, and the order of first appearance
    // stays: 5, 0, 2 from the first list, then only 3 from the second.
    const gid_t first[] = {5, 0, 5, 2}, second[] = {2, 3, 0, 3};
    gid_t *merged = nullptr;
    const int n = merge_gid_lists(first, 4, second, 4, &merged);
    const OwnedBlock<gid_t> owned(merged);
    EXPECT_EQ(std::vector<gid_t>(merged, merged + n), (std::vector<gid_t>{5, 0, 2, 3}));
    // The arrays hold just four entries, so sizes like these must be refused before anything is
    // read. The sum is 2147483648, too large for the int result; in the next line it would wrap
    // round to 0.
    EXPECT_EQ(merge_gid_lists(first, INT32_MAX, second, 1, &merged), -ENOBUFS);
    EXPECT_EQ(merge_gid_lists(first, SIZE_MAX, second, 1, &merged), -ENOBUFS);
}

} // namespace
