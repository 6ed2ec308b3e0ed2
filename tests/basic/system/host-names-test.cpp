/*
 * Checks hostname validation, cleanup, localhost detection and lookup against tables of inputs and
 * expected results. The cases that handle nothing but strings run directly in the test process.
 * Those that depend on the kernel's hostname or on files in /etc go through run_isolated with a
 * new UTS or mount namespace, so the names and files they set don't reach the host. There the
 * environment variable for the default name takes part too, and the order of the steps decides
 * which source can answer.
 */
#include "basic/system/host-names.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

namespace {

TEST(HostNames, Valid) {
    // The two strings sit on both sides of the length limit: 64 characters pass, 65 don't. They
    // have to outlive the table, which keeps just their c_str() pointers.
    const std::string longest(64, 'a'), too_long(65, 'a');
    const struct {
        const char *name;
        HostnameValidFlags flags;
        bool valid;
    } cases[] = {
        {"foo-bar.baz", {}, true},
        {"a--b", {}, true},
        {"1", {}, true},
        {longest.c_str(), {}, true},
        {too_long.c_str(), {}, false},
        {nullptr, {}, false},
        {"", {}, false},
        {"-a", {}, false},
        {"a-", {}, false},
        {".a", {}, false},
        {"a..b", {}, false},
        {"a.-b", {}, false},
        {"a-.b", {}, false},
        {"a_b", {}, false},
        {"\xc3\xa4", {}, false},
        {"a.b.", {}, false},
        {"a.b.", HOSTNAME_VALID_TRAILING_DOT, true},
        {"a.", HOSTNAME_VALID_TRAILING_DOT, false},
        {".", HOSTNAME_VALID_TRAILING_DOT, false},
        {".host", {}, false},
        {".host", HOSTNAME_VALID_DOT_HOST, true},
    };
    for (const auto &[name, flags, valid] : cases)
        EXPECT_EQ(hostname_is_valid(name, flags), valid) << (name ? name : "NULL") << " " << flags;
}

TEST(HostNames, CleanedUp) {
    // Characters that are not allowed are dropped, and where a dot and a hyphen meet the first of
    // the two stays: "foo.-bar" becomes "foo.bar", but "foo-.bar" becomes "foo-bar". Overlong
    // names are cut to 64 characters.
    const std::pair<std::string, std::string> cases[] = {
        {"foobar", "foobar"},
        {"..foo--bar..", "foo--bar"},
        {"-foo", "foo"},
        {"foo bar!", "foobar"},
        {"foo.-bar", "foo.bar"},
        {"foo-.bar", "foo-bar"},
        {"foo--", "foo-"},
        {"...", ""},
        {std::string(100, 'x'), std::string(64, 'x')},
        {"", ""},
        {"\xc3\xa4.b", "b"},
    };
    for (const auto &[name, cleaned] : cases) {
        // The cleanup edits its argument in place, so it gets a writable copy of the constant
        // table entry.
        std::string text = name;
        EXPECT_EQ(hostname_cleanup(text.data()), cleaned) << name;
    }
}

TEST(HostNames, OfThisMachineForItself) {
    for (const char *name :
         {"localhost", "LOCALHOST", "localhost.", "localhost.localdomain", "localhost.localdomain.",
          "a.localhost", "a.localhost.", "a.b.localhost.localdomain", "a.localhost.localdomain."})
        EXPECT_TRUE(is_localhost(name)) << name;
    // The last label must match as a whole, so a longer word that merely contains "localhost"
    // doesn't count.
    for (const char *name : {"localhost5", "mylocalhost", "localdomain", "", "localhost.com"})
        EXPECT_FALSE(is_localhost(name)) << name;
}

// Folds success and failure into one string, so that a table column can hold either: -ENXIO reads
// "error 6" on Linux.
std::string host_name(GetHostnameFlags flags) {
    OwnedString name;
    const int r = gethostname_full(flags, Out(name));
    return r < 0 ? "error " + std::to_string(-r) : name.get();
}

TEST(HostNames, SetOrDefault) {
    run_isolated({.namespaces = CLONE_NEWUTS}, [] {
        // The default differs from each node name below, so a result shows whether it came from
        // the kernel or from the fallback.
        setenv("CORVANE_DEFAULT_HOSTNAME", "other.name", true);
        const std::string unset = "error " + std::to_string(ENXIO);
        const struct {
            const char *node;
            GetHostnameFlags flags;
            std::string result;
        } cases[] = {
            {"a.b", {}, "a.b"},
            {"a.b", GET_HOSTNAME_FIRST_LABEL, "a"},
            {"(none)", {}, unset},
            {"", {}, unset},
            {"localhost", {}, unset},
            {"localhost", GET_HOSTNAME_ACCEPT_LOCALHOST, "localhost"},
            {"(none)", GET_HOSTNAME_USE_DEFAULT, "other.name"},
            {"(none)", GET_HOSTNAME_USE_DEFAULT | GET_HOSTNAME_FIRST_LABEL, "other"},
            {".a", GET_HOSTNAME_FIRST_LABEL, unset},
        };
        for (const auto &[node, flags, result] : cases) {
            // A failure here has to end the run, or the check would look at the name set by the
            // row before.
            ASSERT_EQ(sethostname(node, strlen(node)), 0);
            EXPECT_EQ(host_name(flags), result) << node << " " << flags;
        }
    });
}

TEST(HostNames, DefaultAndPrettyOnesFromFiles) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc"}}, [] {
        const auto write_file = [](const char *path, const char *text) {
            FILE *f = fopen(path, "w");
            fputs(text, f);
            fclose(f);
        };
        const auto default_name = [] { return std::string(OwnedString(get_default_hostname()).get()); };
        // With the variable gone, the name can only come from os-release or the built-in fallback.
        unsetenv("CORVANE_DEFAULT_HOSTNAME");
        write_file("/etc/os-release", "DEFAULT_HOSTNAME=box\n");
        EXPECT_EQ(default_name(), "box");
        // An invalid name in the variable is passed over and the file still answers. Once the
        // file's name is invalid too, "localhost" is left.
        setenv("CORVANE_DEFAULT_HOSTNAME", "-bad-", true);
        EXPECT_EQ(default_name(), "box");
        write_file("/etc/os-release", "DEFAULT_HOSTNAME=-bad-\n");
        EXPECT_EQ(default_name(), "localhost");

        OwnedString pretty;
        // /etc starts out empty, so the file is missing at first (-ENOENT). A file with an empty
        // value is a different failure, -ENXIO.
        EXPECT_EQ(get_pretty_hostname(Out(pretty)), -ENOENT);
        write_file("/etc/machine-info", "PRETTY_HOSTNAME=\n");
        EXPECT_EQ(get_pretty_hostname(Out(pretty)), -ENXIO);
        write_file("/etc/machine-info", "PRETTY_HOSTNAME=\"Lena's box\"\n");
        EXPECT_EQ(get_pretty_hostname(Out(pretty)), 0);
        EXPECT_STREQ(pretty.get(), "Lena's box");
    });
}

} // namespace
