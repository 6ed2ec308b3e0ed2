/*
 * Checks the path functions, from the two component iterators up to validity, ordering, prefixes,
 * joining, simplifying, relative paths and the current directory. Most tests run a table of inputs
 * through one function or a few related ones, with a null expected text standing for a result that
 * must not exist. Results that the functions allocate are received by an OwnedString, which
 * releases them. The last test changes the working directory of the whole process, so code that
 * runs after it cannot count on the one it started with.
 */
#include "basic/text/paths.h"

#include "tests/support/failing-allocations.h"

#include <algorithm>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

using std::string;
using Strings = std::vector<string>;

// 255 bytes is the longest component accepted, and 256 is the first length refused. The tests
// below use the pair to probe both sides of that limit.
const string long_name(255, 'x'), too_long_name(256, 'x');

// Collects the components by moving the cursor through the path until the length is 0. A negative
// length turns the whole result into the one word "invalid", so a bad path can sit in the same
// table as good ones.
Strings forwards(const char *path) {
    Strings names;
    const char *name;
    for (int length; (length = path_find_first_component(&path, true, &name));) {
        if (length < 0)
            return {"invalid"};
        // The name points into the path and runs on past the component, so the length must be used
        // to cut it.
        names.emplace_back(name, length);
    }
    // At the end the name is reset to null rather than left at the last component.
    EXPECT_EQ(name, nullptr);
    return names;
}

// Does the same from the end. The cursor starts as null, which means the end of the path, and the
// path itself is passed unchanged on each call.
Strings backwards(const char *path) {
    Strings names;
    const char *name, *next = nullptr;
    for (int length; (length = path_find_last_component(path, true, &next, &name));) {
        if (length < 0)
            return {"invalid"};
        // Components arrive last first, so inserting at the front restores the order that
        // forwards() gives.
        names.insert(names.begin(), string(name, length));
    }
    EXPECT_EQ(name, nullptr);
    // A finished walk leaves the cursor at the start of the path, even if separators or "." parts
    // come before the first name.
    EXPECT_EQ(next, path);
    return names;
}

// Both directions must agree on what a component is: repeated slashes and "." vanish, while names
// such as "..." and, as the iterators are called here, ".." stay.
TEST(PathComponents, SameBothWays) {
    for (const auto &[path, names] : std::initializer_list<std::pair<string, Strings>>{
             {"", {}},
             {"/", {}},
             {".", {}},
             {"./", {}},
             {"//.//./", {}},
             {"a", {"a"}},
             {"./a/.", {"a"}},
             {"/.a./..b/...", {".a.", "..b", "..."}},
             {"//.//aaa///bbbbb/cc//././", {"aaa", "bbbbb", "cc"}},
             {"a/../b", {"a", "..", "b"}},
             {"/" + long_name, {long_name}},
             {"/" + too_long_name, {"invalid"}}}) {
        EXPECT_EQ(forwards(path.c_str()), names) << path;
        EXPECT_EQ(backwards(path.c_str()), names) << path;
    }
    EXPECT_EQ(forwards(nullptr), Strings());
}

TEST(PathComponents, CursorsStandAtSeparators) {
    const char *path = "//.//aaa///bbbbb/cc", *at = path, *name;
    // The leading "//.//" is skipped before the name, and the three slashes after it as well, so
    // the cursor is already at the next component.
    EXPECT_EQ(path_find_first_component(&at, false, &name), 3);
    EXPECT_STREQ(name, "aaa///bbbbb/cc");
    EXPECT_STREQ(at, "bbbbb/cc");
    at = path = "a/..";
    EXPECT_EQ(path_find_first_component(&at, false, &name), 1);
    // With false as the second argument ".." is refused, and the cursor stays in front of it
    // instead of moving on.
    EXPECT_EQ(path_find_first_component(&at, false, &name), -EINVAL);
    EXPECT_STREQ(at, "..");

    path = "//.//aaa///bbbbb/cc//././";
    const char *next = nullptr;
    // Backwards, the trailing "//././" is skipped and the cursor stops at the separator before the
    // name. Where several slashes stand together, as before "bbbbb", it stops at the first of
    // them.
    EXPECT_EQ(path_find_last_component(path, false, &next, &name), 2);
    EXPECT_STREQ(name, "cc//././");
    EXPECT_STREQ(next, "/cc//././");
    EXPECT_EQ(path_find_last_component(path, false, &next, &name), 5);
    EXPECT_STREQ(next, "///bbbbb/cc//././");
    EXPECT_EQ(path_find_last_component(path, false, &next, &name), 3);
    // Only "//.//" is left before "aaa", which holds no component, so the cursor goes straight to
    // the start.
    EXPECT_EQ(next, path);
    // This puts the cursor on the fourth "b" of "bbbbb". A cursor inside a component is refused,
    // because the walk could otherwise return part of a name.
    next = strstr(path, "bb/");
    EXPECT_EQ(path_find_last_component(path, false, &next, &name), -EINVAL);
}

// The three checks grow stricter: ".." is valid but not safe, and "." parts or doubled slashes are
// safe but not normalized. A single trailing slash passes all three.
TEST(Paths, Validity) {
    struct {
        string path;
        bool valid, safe, normalized;
    } cases[] = {
        {"", false, false, false},    {"/", true, true, true},       {".", true, true, false},
        {"a/b/", true, true, true},   {"./a", true, true, false},    {"a/.", true, true, false},
        {"a/./b", true, true, false}, {"a//b", true, true, false},   {"a/../b", true, false, false},
        {"a/..b", true, true, true},  {long_name, true, true, true}, {too_long_name, false, false, false},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(path_is_valid(c.path.c_str()), c.valid) << c.path;
        EXPECT_EQ(path_is_safe(c.path.c_str()), c.safe) << c.path;
        EXPECT_EQ(path_is_normalized(c.path.c_str()), c.normalized) << c.path;
    }
    string path;
    // Builds the longest valid path from components below the name limit. Sixteen rounds add 255
    // characters each, which gives 4080, and the last adds a slash and 14 more to reach 4095. One
    // further "x" then fails for the total length alone, since its component is still short.
    while (path.size() < 4095)
        path += "/" + string(std::min<size_t>(254, 4094 - path.size()), 'x');
    EXPECT_EQ(path.size(), 4095u);
    EXPECT_TRUE(path_is_valid(path.c_str()));
    EXPECT_FALSE(path_is_valid((path + "x").c_str()));
    EXPECT_FALSE(path_is_valid(nullptr));
}

// A part may later be joined to other text to form a name, so "", "." and ".." are allowed for it
// but not for a whole name. A slash, an overlong text and null fail both checks.
TEST(Paths, FileNames) {
    for (const char *name : {"", ".", ".."}) {
        EXPECT_FALSE(filename_is_valid(name));
        EXPECT_TRUE(filename_part_is_valid(name));
    }
    EXPECT_TRUE(filename_is_valid(long_name.c_str()));
    for (const char *name : {too_long_name.c_str(), "a/", static_cast<const char *>(nullptr)}) {
        EXPECT_FALSE(filename_is_valid(name));
        EXPECT_FALSE(filename_part_is_valid(name));
    }
    // Null counts as empty, and "/./" is still the root. A lone "." is relative and therefore
    // neither.
    for (const char *path : {"", "/", "//", "/./", static_cast<const char *>(nullptr)})
        EXPECT_TRUE(empty_or_root(path));
    EXPECT_FALSE(empty_or_root("."));
    EXPECT_FALSE(empty_or_root("/a"));
}

TEST(PathOrder, IsTotal) {
    // Both texts hold an overlong component and differ at the end, which shows that paths that
    // cannot be split still have a fixed order.
    const string invalid = "/foo/" + too_long_name, later_invalid = invalid + "y";
    // Null comes first, then relative paths, then absolute ones. Comparison goes by component, so
    // "/foo/bar" stands before "/foo-x", although "-" sorts before "/" as a byte.
    const char *ordered[] = {nullptr,    "a",          "/",        "/foo",          "/foo/a",
                             "/foo/aaa", "/foo/aaa/b", "/foo/bar", invalid.c_str(), later_invalid.c_str(),
                             "/foo-x",   "/fop"};
    for (size_t i = 0; i < std::size(ordered); i++)
        for (size_t j = 0; j < std::size(ordered); j++) {
            const int r = path_compare(ordered[i], ordered[j]);
            // Reduces the result to -1, 0 or 1 and compares it with the order of the indexes.
            // Since every pair is tried both ways, this also covers symmetry and equality with
            // itself.
            EXPECT_EQ((r > 0) - (r < 0), (i > j) - (i < j)) << ordered[i] << " " << ordered[j];
        }
    EXPECT_TRUE(path_equal("a//b/", "a/./b"));
    // The ".." is compared as an ordinary component and not resolved.
    EXPECT_FALSE(path_equal("a/../a", "a"));

    // The entries carry "-" and "+" before the path. The plain search compares them as they stand
    // and finds nothing, while the prefixed one skips these characters first.
    const char *const list[] = {"-+/a/", "+/b", nullptr};
    EXPECT_FALSE(path_strv_contains(list, "/a"));
    EXPECT_TRUE(prefixed_path_strv_contains(list, "/a"));
    EXPECT_TRUE(prefixed_path_strv_contains(list, "/b"));
}

TEST(PathOrder, ByFileName) {
    const string invalid = "/" + too_long_name;
    // The last component decides: "a", "aa", "b", then the path that cannot be split. "/" and "//"
    // have no file name but are still told apart.
    const char *ordered[] = {nullptr, "/", "//", "/z/a", "aa", "/a/b/", invalid.c_str()};
    for (size_t i = 0; i < std::size(ordered); i++)
        for (size_t j = 0; j < std::size(ordered); j++) {
            const int r = path_compare_filename(ordered[i], ordered[j]);
            EXPECT_EQ((r > 0) - (r < 0), (i > j) - (i < j)) << ordered[i] << " " << ordered[j];
        }
    EXPECT_EQ(path_compare_filename("/x/a", "a/"), 0);
}

TEST(Paths, StartsWith) {
    // The rest is what follows the prefix, and null means no match. Keeping the slash needs one to
    // be there: "/foo" against "/foo" leaves "" normally but null in that mode. The last column
    // also refuses a rest that holds ".." at any place, as in "bar/../..".
    struct {
        const char *path, *prefix, *rest, *with_slash, *no_dotdot;
    } cases[] = {
        {"/foo/bar", "/foo", "bar", "/bar", "bar"},
        {"/foo//./bar/", "//foo/.", "bar/", "/bar/", "bar/"},
        {"/foo", "/foo", "", nullptr, ""},
        {"/foo/", "/foo", "", "/", ""},
        {"/foobar", "/foo", nullptr, nullptr, nullptr},
        {"foo", "/foo", nullptr, nullptr, nullptr},
        {"foo/bar", "", "foo/bar", nullptr, "foo/bar"},
        {"/foo/bar", "/", "foo/bar", "/foo/bar", "foo/bar"},
        {"/foo", "/foo/bar", nullptr, nullptr, nullptr},
        {"/foo/../bar", "/foo", "../bar", "/../bar", nullptr},
        {"/foo/bar/../..", "/foo", "bar/../..", "/bar/../..", nullptr},
    };
    for (const auto &c : cases) {
        EXPECT_STREQ(path_startswith(c.path, c.prefix), c.rest) << c.path << " " << c.prefix;
        EXPECT_STREQ(path_startswith_full(c.path, c.prefix, PATH_STARTSWITH_KEEP_SLASH), c.with_slash)
            << c.path;
        EXPECT_STREQ(path_startswith_full(c.path, c.prefix, PATH_STARTSWITH_NO_DOTDOT), c.no_dotdot)
            << c.path;
    }
    const char *const list[] = {"/x", "/a", nullptr};
    EXPECT_STREQ(path_startswith_strv("/a/b", list), "b");
    EXPECT_EQ(path_startswith_strv("/b", list), nullptr);
}

TEST(Paths, GlobCanMatch) {
    // The pattern is matched component by component against the prefix, and what remains of the
    // pattern is appended: "*" takes "baz", then "bar" follows. A prefix with more components than
    // the pattern gives 0, and ".." in the pattern is an error.
    for (const auto &[pattern, prefix, result, rest] :
         std::initializer_list<std::tuple<const char *, const char *, int, const char *>>{
             {"/foo/*/bar", "/foo/baz", 1, "/foo/baz/bar"},
             {"/foo/x*", "/foo/y", 0, nullptr},
             {"/foo/*", "/foo/y", 1, "/foo/y"},
             {"/foo/[a-c]?", "/foo/b1", 1, "/foo/b1"},
             {"/foo", "/foo/bar", 0, nullptr},
             {"/a/b", "/a/c", 0, nullptr},
             {"/a/../b", "/a/c", -EINVAL, nullptr}}) {
        OwnedString path;
        EXPECT_EQ(path_glob_can_match(pattern, prefix, Out(path)), result) << pattern;
        EXPECT_STREQ(path.get(), rest) << pattern;
    }
}

TEST(Paths, Joining) {
    const char *absent = nullptr;
    EXPECT_STREQ(path_join("a", "b").get(), "a/b");
    // Empty and null parts add nothing, not even a slash. The slashes already present in "a/" and
    // "/c" are both kept, because joining does not simplify.
    EXPECT_STREQ(path_join("a/", "", absent, "/c").get(), "a//c");
    EXPECT_STREQ(path_join("/", "a").get(), "/a");
    EXPECT_STREQ(path_join("", "a").get(), "a");
    EXPECT_STREQ(path_join().get(), "");
    // Repeats the extension with allocations made to fail. The failure may hit strdup() itself, in
    // which case there is nothing to extend and the round is skipped.
    for (FailingAllocation nth; nth.again();) {
        OwnedString path(strdup("/run"));
        if (!path)
            continue;
        const bool extended = path_extend(InOut(path), "a", "b");
        EXPECT_EQ(extended, !nth.failed());
        // A failed extension must leave the old text whole, not half extended.
        EXPECT_STREQ(path.get(), extended ? "/run/a/b" : "/run");
    }
    OwnedString path;
    // An owner that holds null is extended as if it were empty, so no slash is put in front.
    EXPECT_TRUE(path_extend(InOut(path), "a"));
    EXPECT_STREQ(path.get(), "a");
}

TEST(Paths, Simplifying) {
    // Simplifying stops at a component it cannot accept. The "//" before it is already reduced,
    // while "//b/." after it stays as written.
    const string too_long = "/a//" + too_long_name + "//b/.";
    // Leading ".." parts after the root are dropped, as the root is its own parent. Other ".."
    // parts stay, because removing them could change the meaning where symbolic links are
    // involved.
    for (const auto &[path, simple, with_slash] : std::initializer_list<std::tuple<string, string, string>>{
             {"///foo//./bar/.", "/foo/bar", "/foo/bar"},
             {".//./foo//./bar/.", "foo/bar", "foo/bar"},
             {"/../foo/bar", "/foo/bar", "/foo/bar"},
             {"/../foo/bar/..", "/foo/bar/..", "/foo/bar/.."},
             {"../foo/", "../foo", "../foo/"},
             {"", "", ""},
             {"/", "/", "/"},
             {"//./", "/", "/"},
             {"./", ".", "./"},
             {".", ".", "."},
             {"/a//", "/a", "/a/"},
             {too_long, "/a/" + too_long_name + "//b/.", "/a/" + too_long_name + "//b/."}}) {
        // The text is changed in its own buffer, hence the copy. The temporary owner lives until
        // the comparison is done, so the returned pointer is still valid there.
        EXPECT_EQ(path_simplify(OwnedString(strdup(path.c_str())).get()), simple) << path;
        EXPECT_EQ(path_simplify_full(OwnedString(strdup(path.c_str())).get(), PATH_SIMPLIFY_TRAILING_SLASH),
                  with_slash)
            << path;
    }
}

TEST(Paths, Relative) {
    // The common start is dropped, each component left in the first path becomes "..", and the
    // rest of the second follows. From "/a/b/c" to "/a/d" that is two steps up, then "d". Both
    // paths must be absolute, and ".." in the starting path is refused.
    for (const auto &[from, to, result] :
         std::initializer_list<std::tuple<const char *, const char *, const char *>>{
             {"/a/b/c", "/a/d", "../../d"},
             {"/a", "/a/", "."},
             {"/a/b", "/a", ".."},
             {"/a/b/c", "/", "../../.."},
             {"/", "/a//b/", "a/b"},
             {"/a", "/a/b/c", "b/c"},
             {"/a/..", "/b", nullptr},
             {"/b/../a", "/b/c", nullptr},
             {"a", "/b", nullptr},
             {"/a", "b", nullptr}}) {
        OwnedString path;
        EXPECT_EQ(path_make_relative(from, to, Out(path)), result ? 0 : -EINVAL) << from << " " << to;
        EXPECT_STREQ(path.get(), result) << from << " " << to;
    }
    OwnedString path;
    // Here the first path names a file, so the way starts in its directory "/a". Starting at
    // "/a/link" itself would give "../b".
    EXPECT_EQ(path_make_relative_parent("/a/link", "/a/b", Out(path)), 0);
    EXPECT_STREQ(path.get(), "b");
}

TEST(Paths, TakingApart) {
    // O_DIRECTORY reports that the path ended in a slash or "/." and so must be a directory.
    // -EDESTADDRREQ means a name without a directory part, -EADDRNOTAVAIL a path with no name at
    // all, and -EINVAL a malformed path or one ending in "..". The last column is the raw tail,
    // trailing slashes included.
    struct {
        string path;
        int name_result;
        const char *name;
        int directory_result;
        const char *directory, *last;
    } cases[] = {
        {"/a/b/", O_DIRECTORY, "b", 0, "/a", "b/"},
        {"/a/b", 0, "b", 0, "/a", "b"},
        {"/a", 0, "a", 0, "/", "a"},
        {"a", 0, "a", -EDESTADDRREQ, nullptr, "a"},
        {"./a/.", O_DIRECTORY, "a", -EDESTADDRREQ, nullptr, "."},
        {"a//.//b//", O_DIRECTORY, "b", 0, "a", "b//"},
        {"../a", 0, "a", 0, "..", "a"},
        {"/", -EADDRNOTAVAIL, nullptr, -EADDRNOTAVAIL, nullptr, "/"},
        {"//", -EADDRNOTAVAIL, nullptr, -EADDRNOTAVAIL, nullptr, "/"},
        {".", -EADDRNOTAVAIL, nullptr, -EADDRNOTAVAIL, nullptr, "."},
        {"/a/..", -EINVAL, nullptr, -EINVAL, nullptr, ".."},
        {"", -EINVAL, nullptr, -EINVAL, nullptr, ""},
        {"/" + too_long_name, -EINVAL, nullptr, -EINVAL, nullptr, too_long_name.c_str()},
    };
    for (const auto &c : cases) {
        OwnedString name, directory;
        EXPECT_EQ(path_extract_filename(c.path.c_str(), Out(name)), c.name_result) << c.path;
        EXPECT_STREQ(name.get(), c.name) << c.path;
        EXPECT_EQ(path_extract_directory(c.path.c_str(), Out(directory)), c.directory_result) << c.path;
        EXPECT_STREQ(directory.get(), c.directory) << c.path;
        // The directory may be left out by a caller who wants the verdict alone, and the result
        // code stays the same.
        EXPECT_EQ(path_extract_directory(c.path.c_str(), nullptr), c.directory_result) << c.path;
        EXPECT_STREQ(last_path_component(c.path.c_str()), c.last) << c.path;
    }
    EXPECT_EQ(path_extract_directory(nullptr, nullptr), -EINVAL);
    EXPECT_EQ(last_path_component(nullptr), nullptr);

    // An absolute file name replaces the whole path, and a path without a directory part gives the
    // bare name.
    for (const auto &[path, filename, result] :
         std::initializer_list<std::tuple<const char *, const char *, const char *>>{
             {"/a/b", "c", "/a/c"}, {"/a/b", "/c", "/c"}, {"b", "c", "c"}, {"/b", "c", "/c"}}) {
        OwnedString sibling;
        EXPECT_EQ(file_in_same_dir(path, filename, Out(sibling)), 0) << path;
        EXPECT_STREQ(sibling.get(), result);
    }
    OwnedString sibling;
    EXPECT_EQ(file_in_same_dir("/", "c", Out(sibling)), -EADDRNOTAVAIL);
}

TEST(Paths, CurrentDirectory) {
    OwnedString directory, path;
    // /proc/self is a link to a directory named after the process number, so the test can foresee
    // just the beginning of the answer.
    ASSERT_EQ(chdir("/proc/self"), 0);
    EXPECT_EQ(safe_getcwd(nullptr), 0);
    EXPECT_EQ(safe_getcwd(Out(directory)), 0);
    EXPECT_TRUE(path_startswith(directory.get(), "/proc"));
    EXPECT_EQ(path_make_absolute_cwd("../a", Out(path)), 0);
    // The relative path is appended as it is, with ".." unresolved. An absolute one, as below,
    // passes unchanged.
    EXPECT_EQ(path.get(), string(directory.get()) + "/../a");
    EXPECT_EQ(path_make_absolute_cwd("/a/./b", Out(path)), 0);
    EXPECT_STREQ(path.get(), "/a/./b");

    // A directory that is gone has no name.
    char gone[] = "/tmp/paths-test-XXXXXX";
    ASSERT_TRUE(mkdtemp(gone));
    ASSERT_EQ(chdir(gone), 0);
    // Linux lets a process remove its own working directory. From here on the process has none
    // that can be named, until something calls chdir() again.
    ASSERT_EQ(rmdir(gone), 0);
    EXPECT_EQ(path_make_absolute_cwd("a", Out(path)), -ENOENT);
}

} // namespace
