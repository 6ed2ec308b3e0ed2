/*
 * Checks the ordered folder lists built for the system, global and user scopes, and the searches
 * for generators and portable profiles. The fixture clears the variables that steer the lookup
 * before each of its tests, so that a test sees just what it sets itself. Where only the list
 * matters, search_path() turns the C string array into a vector, and one comparison covers order,
 * content and length. Tests that need other fields, a root directory or an error code call
 * lookup_paths_init() directly. The profile test needs files at fixed absolute places and
 * therefore runs in a mount namespace of its own.
 */
#include "basic/units/unit-search-paths.h"

#include "basic/log/log.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

using std::string;
using std::vector;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// Copies the strings, so the result stays usable after the owner of the array has freed it.
vector<string> list_of(char **paths) {
    vector<string> list;
    for (const char *path : each_string(paths))
        list.push_back(path);
    return list;
}

// The environment belongs to the whole process, so a value set by one test would still be there
// for the next. SetUp() therefore returns it to a known state each time instead of relying on
// tests to tidy up.
class UnitSearchPaths : public testing::Test {
protected:
    void SetUp() override {
        for (const char *variable :
             {"CORVANE_UNIT_PATH", "CORVANE_GENERATOR_PATH", "CORVANE_ENVIRONMENT_GENERATOR_PATH",
              "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CONFIG_DIRS", "XDG_DATA_DIRS", "XDG_RUNTIME_DIR"})
            unsetenv(variable);
        // With the XDG variables unset, the user scope falls back to folders below this home, such
        // as /home/u/.config and /home/u/.local/share.
        setenv("HOME", "/home/u", true);
    }
    vector<string> search_path(RuntimeScope scope, LookupPathsFlags flags = {}) {
        // The array dies with this object at the end of the call, which is why a copy is returned.
        // The null root directory leaves the paths without a prefix.
        OwnedLookupPaths paths;
        EXPECT_EQ(lookup_paths_init(&paths, scope, flags, nullptr), 0);
        return list_of(paths.search_path);
    }
};

TEST_F(UnitSearchPaths, OfEachScope) {
    // Order is priority, highest first, so a swapped pair is a failure. The next check picks
    // entries by position: 3, 8 and 11 are the generator folders.
    const vector<string> system = {
        "/etc/corvane/system.control",   "/run/corvane/system.control",  "/run/corvane/transient",
        "/run/corvane/generator.early",  "/etc/corvane/system",          "/etc/corvane/system.attached",
        "/run/corvane/system",           "/run/corvane/system.attached", "/run/corvane/generator",
        "/usr/local/lib/corvane/system", "/usr/lib/corvane/system",      "/run/corvane/generator.late"};
    EXPECT_EQ(search_path(RUNTIME_SCOPE_SYSTEM), system);
    // Leaving out generated folders drops positions 3, 8 and 11, and the legacy flag appends
    // /lib/corvane/system at the lowest priority: 12 - 3 + 1 = 10 entries.
    EXPECT_THAT(search_path(RUNTIME_SCOPE_SYSTEM, LOOKUP_PATHS_EXCLUDE_GENERATED | LOOKUP_PATHS_LEGACY_LIB),
                ElementsAre(system[0], system[1], system[2], system[4], system[5], system[6], system[7],
                            system[9], system[10], "/lib/corvane/system"));
    // This scope belongs to no particular user or session, so it has no home, control, transient
    // or generator folders.
    const vector<string> global = {
        "/etc/corvane/user",       "/run/corvane/user",           "/usr/local/share/corvane/user",
        "/usr/share/corvane/user", "/usr/local/lib/corvane/user", "/usr/lib/corvane/user"};
    EXPECT_EQ(search_path(RUNTIME_SCOPE_GLOBAL), global);

    // The runtime directory is what brings in the transient and generator folders and the second
    // user.control folder of the user scope.
    setenv("XDG_RUNTIME_DIR", "/run/user/7", true);
    EXPECT_THAT(search_path(RUNTIME_SCOPE_USER),
                ElementsAre("/home/u/.config/corvane/user.control", "/run/user/7/corvane/user.control",
                            "/run/user/7/corvane/transient", "/run/user/7/corvane/generator.early",
                            "/home/u/.config/corvane/user", "/etc/xdg/corvane/user", "/etc/corvane/user",
                            "/run/user/7/corvane/user", "/run/corvane/user", "/run/user/7/corvane/generator",
                            "/home/u/.local/share/corvane/user", "/usr/local/share/corvane/user",
                            "/usr/share/corvane/user", "/usr/local/lib/corvane/user", "/usr/lib/corvane/user",
                            "/run/user/7/corvane/generator.late"));

    // Without a session there is less, and the user's own settings are followed.
    unsetenv("XDG_RUNTIME_DIR");
    setenv("XDG_CONFIG_HOME", "/c", true);
    setenv("XDG_DATA_HOME", "/d", true);
    // The empty item between the two colons is skipped: only /c1 and /c2 reach the list.
    setenv("XDG_CONFIG_DIRS", "/c1::/c2", true);
    // /usr/share is named here and is also a built-in folder, yet it must be listed once, at its
    // first place. /usr/local/share is no longer named by the variable, so it moves down behind
    // /usr/local/lib.
    setenv("XDG_DATA_DIRS", "/d1:/usr/share", true);
    EXPECT_THAT(search_path(RUNTIME_SCOPE_USER),
                ElementsAre("/c/corvane/user.control", "/c/corvane/user", "/c1/corvane/user",
                            "/c2/corvane/user", "/etc/corvane/user", "/run/corvane/user", "/d/corvane/user",
                            "/d1/corvane/user", "/usr/share/corvane/user", "/usr/local/lib/corvane/user",
                            "/usr/local/share/corvane/user", "/usr/lib/corvane/user"));
}

TEST_F(UnitSearchPaths, FollowTheVariable) {
    // Must be read before the loop sets CORVANE_UNIT_PATH, since afterwards the same call would no
    // longer return the defaults.
    const vector<string> defaults = search_path(RUNTIME_SCOPE_GLOBAL);
    // Expected for "/a:/etc/corvane/user:". The trailing colon appends the defaults, but a folder
    // already named keeps its earlier place and is not repeated.
    vector<string> extended = {"/a", "/etc/corvane/user"};
    for (const string &path : defaults)
        if (path != "/etc/corvane/user")
            extended.push_back(path);
    // With a null buffer, getcwd() allocates the result, so it needs an owner that frees it.
    const OwnedString here(getcwd(nullptr, 0));
    // A value replaces the defaults unless it ends in a colon. A lone ":" thus gives exactly the
    // defaults, while an empty value gives no folders at all, unlike an unset variable. In the
    // last case /a// counts as a repeat of /a, and rel is made absolute from the current folder.
    for (const auto &[value, list] : std::initializer_list<std::pair<const char *, vector<string>>>{
             {"/a:/b", {"/a", "/b"}},
             {"/a:/etc/corvane/user:", extended},
             {":", defaults},
             {"", {}},
             {"/a:/a//:rel", {"/a", string(here.get()) + "/rel"}}}) {
        setenv("CORVANE_UNIT_PATH", value, true);
        EXPECT_EQ(search_path(RUNTIME_SCOPE_GLOBAL), list) << value;
    }

    // Lets debug messages through, and the next line sends them to the console, where errors_of()
    // can capture them.
    log_set_max_level(LOG_DEBUG);
    log_set_target(LOG_TARGET_CONSOLE);
    OwnedLookupPaths paths;
    // The variable still holds the last value of the loop, "/a:/a//:rel", which is why the log is
    // expected to start with /a followed by another absolute path.
    EXPECT_EQ(lookup_paths_init(&paths, RUNTIME_SCOPE_SYSTEM, {}, nullptr), 0);
    EXPECT_THAT(errors_of([&] { lookup_paths_log(&paths); }),
                HasSubstr("Looking for unit files in (higher priority first):\n\t/a\n\t/"));
    setenv("CORVANE_UNIT_PATH", "", true);
    OwnedLookupPaths none;
    EXPECT_EQ(lookup_paths_init(&none, RUNTIME_SCOPE_SYSTEM, {}, nullptr), 0);
    EXPECT_THAT(errors_of([&] { lookup_paths_log(&none); }), HasSubstr("Ignoring unit files."));
    // An empty list is stored as a null pointer, not as an array with no strings, so users of the
    // field must cope with null.
    EXPECT_EQ(none.search_path, nullptr);
}

TEST_F(UnitSearchPaths, LieBelowTheRoot) {
    ScratchFolder root;
    // The temporary folder is made inside the tmp folder of the root, which has to exist first.
    root.folder("tmp");
    OwnedLookupPaths paths;
    // An ASSERT, because the lines below read the fields and would use null pointers after a
    // failure.
    ASSERT_EQ(lookup_paths_init(&paths, RUNTIME_SCOPE_SYSTEM, LOOKUP_PATHS_TEMPORARY_GENERATED,
                                root.path().c_str()),
              0);
    EXPECT_EQ(paths.search_path[0], root.path("etc/corvane/system.control"));
    EXPECT_EQ(paths.persistent_config, root.path("etc/corvane/system"));
    // Kept as a copy, to be compared with the field again after the failing calls below.
    const string temporary = paths.temporary_dir;
    EXPECT_THAT(temporary, StartsWith(root.path("tmp/")));
    EXPECT_EQ(paths.generator, temporary + "/generator");
    EXPECT_EQ(paths.generator_early, temporary + "/generator.early");
    EXPECT_EQ(paths.generator_late, temporary + "/generator.late");
    EXPECT_EQ(paths.transient, temporary + "/transient");
    EXPECT_TRUE(strv_contains(paths.search_path, paths.generator));
    // rmdir() refuses a folder with content, so its success shows that the generator and transient
    // paths were only named, not created.
    EXPECT_EQ(rmdir(temporary.c_str()), 0);

    OwnedLookupPaths whole;
    // A root of "/" must act like no root at all, without a doubled slash at the start.
    EXPECT_EQ(lookup_paths_init(&whole, RUNTIME_SCOPE_SYSTEM, {}, "/"), 0);
    EXPECT_STREQ(whole.search_path[0], "/etc/corvane/system.control");

    const string file = root.file("file");
    // The filled object is used again on purpose: both failures must leave its old content alone.
    // A root that is a regular file gives -ENOTDIR, and the user scope accepts no root.
    EXPECT_EQ(lookup_paths_init(&paths, RUNTIME_SCOPE_SYSTEM, {}, file.c_str()), -ENOTDIR);
    EXPECT_EQ(lookup_paths_init(&paths, RUNTIME_SCOPE_USER, {}, root.path().c_str()), -EINVAL);
    EXPECT_EQ(paths.temporary_dir, temporary) << "a failure changes nothing";
    log_set_target(LOG_TARGET_CONSOLE);
    EXPECT_THAT(
        errors_of([&] {
            EXPECT_EQ(lookup_paths_init_or_warn(&paths, RUNTIME_SCOPE_SYSTEM, {}, "/nowhere"), -ENOENT);
        }),
        HasSubstr("Failed to initialize unit search paths for root directory /nowhere: No such file"));
}

// Each round lets a later allocation fail, until a round gets through without a failure. Every
// failure must come back as -ENOMEM and leave no temporary folder on disk.
TEST_F(UnitSearchPaths, LeaveNothingBehindWhenMemoryIsShort) {
    ScratchFolder root;
    const string tmp = root.path("tmp");
    // The trailing colon makes the call handle both a given folder and the defaults, so
    // allocations on both ways are tried.
    setenv("CORVANE_UNIT_PATH", "/a:", true);
    for (FailingAllocation nth; nth.again();) {
        OwnedLookupPaths paths;
        // Made anew in each round, because the rmdir() at the end of the round removes it.
        ASSERT_EQ(mkdir(tmp.c_str(), 0755), 0);
        const int r = lookup_paths_init(&paths, RUNTIME_SCOPE_SYSTEM, LOOKUP_PATHS_TEMPORARY_GENERATED,
                                        root.path().c_str());
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        // After a success the temporary folder is still there and has to go first. After a failure
        // the field should be null, and a folder left behind would make the rmdir() of tmp below
        // fail.
        if (paths.temporary_dir) {
            EXPECT_EQ(rmdir(paths.temporary_dir), 0);
        }
        EXPECT_EQ(rmdir(tmp.c_str()), 0) << "something is left in it";
    }
}

TEST_F(UnitSearchPaths, OfGenerators) {
    // The temporary OwnedStrings frees the array at the end of the statement; list_of() has copied
    // the strings by then.
    EXPECT_THAT(list_of(OwnedStrings(generator_binary_paths(RUNTIME_SCOPE_GLOBAL)).get()),
                ElementsAre("/run/corvane/user-generators", "/etc/corvane/user-generators",
                            "/usr/local/lib/corvane/user-generators", "/usr/lib/corvane/user-generators"));
    // The trailing colon puts /g in front of the defaults. The two wildcards below leave the
    // middle folders open and fix only their number and the ends of the list.
    setenv("CORVANE_ENVIRONMENT_GENERATOR_PATH", "/g:", true);
    EXPECT_THAT(list_of(OwnedStrings(env_generator_binary_paths(RUNTIME_SCOPE_SYSTEM)).get()),
                ElementsAre("/g", "/run/corvane/system-environment-generators", testing::_, testing::_,
                            EndsWith("/system-environment-generators")));
}

TEST(PortableProfiles, AreFoundInOrder) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc/corvane", "/run/corvane"}}, [] {
        // mkdir() makes one level at a time, so parents come before their children.
        for (const char *folder : {"/run/corvane/portable", "/run/corvane/portable/profile",
                                   "/run/corvane/portable/profile/default", "/etc/corvane/portable",
                                   "/etc/corvane/portable/profile", "/etc/corvane/portable/profile/default"})
            EXPECT_EQ(mkdir(folder, 0755), 0) << folder;
        OwnedString path;
        EXPECT_EQ(find_portable_profile("default", "foo.service", Out(path)), -ENOENT);
        // The link points nowhere and still counts as found, so the search does not need the
        // target to exist. The file name service.conf comes from the suffix of foo.service.
        EXPECT_EQ(symlink("nowhere", "/run/corvane/portable/profile/default/service.conf"), 0);
        EXPECT_EQ(find_portable_profile("default", "foo.service", Out(path)), 0);
        EXPECT_STREQ(path.get(), "/run/corvane/portable/profile/default/service.conf");
        // With a profile in both places, the one in /etc wins over the one in /run.
        EXPECT_EQ(symlink("nowhere", "/etc/corvane/portable/profile/default/service.conf"), 0);
        EXPECT_EQ(find_portable_profile("default", "foo.service", Out(path)), 0);
        EXPECT_STREQ(path.get(), "/etc/corvane/portable/profile/default/service.conf");

        // A profile name must not lead through other folders, even where the path would end at an
        // existing profile. A unit name without a type suffix is refused too, as it names no .conf
        // file.
        EXPECT_EQ(find_portable_profile("../profile/default", "foo.service", Out(path)), -EINVAL);
        EXPECT_EQ(find_portable_profile("default", "foo", Out(path)), -EINVAL);
    });
}

} // namespace
