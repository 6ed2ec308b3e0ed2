/*
 * Checks which path or list of paths belongs to each known place, given the environment and the
 * user's directory file. A table sets at most one variable per row, asks for the same place once
 * as a string and once as a list, and compares both with one expected text. All of it runs in a
 * child process, because clearing the environment would disturb the other tests.
 */
#include "libcorvane/cv-path/known-paths.h"

#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>

namespace {

TEST(KnownPaths, FollowTheEnvironment) {
    run_in_child([] {
        const ScratchFolder home;
        // The music entry that counts is the absolute one, blanks around its equals sign included;
        // the relative "music" is not used. "$HOMEOWNER" only begins like $HOME and must not be
        // expanded as such, so pictures fall back to the home folder itself.
        home.file(".config/user-dirs.dirs", "XDG_MUSIC_DIR=\"music\"\n  XDG_MUSIC_DIR = \"$HOME/Tunes\"\n"
                                            "XDG_VIDEOS_DIR=\"/films\"\nXDG_PICTURES_DIR=\"$HOMEOWNER\"\n");
        clearenv();
        setenv("HOME", home.path().c_str(), true);
        const std::string h = home.path();
        // A relative path in a variable is treated as if the variable were unset: "d" gives the
        // default below home. The runtime folder has no default, so there both cases end in
        // -ENXIO. In search lists the suffix is added to every entry, and backslashes in PATH stay
        // as they are because only colons separate.
        const struct {
            const char *variable, *value; // set for this row alone
            uint64_t type;
            const char *suffix;
            int result;
            std::string path;
        } cases[] = {
            {nullptr, nullptr, CV_PATH_SYSTEM_CONFIGURATION, "//name", 0, "/etc/name"},
            {nullptr, nullptr, CV_PATH_USER, nullptr, 0, h},
            {nullptr, nullptr, CV_PATH_USER_SHARED, "x", 0, h + "/.local/share/x"},
            {"XDG_DATA_HOME", "/d", CV_PATH_USER_SHARED, "x", 0, "/d/x"},
            {"XDG_DATA_HOME", "d", CV_PATH_USER_SHARED, nullptr, 0, h + "/.local/share"},
            {nullptr, nullptr, CV_PATH_USER_RUNTIME, nullptr, -ENXIO, ""},
            {"XDG_RUNTIME_DIR", "run", CV_PATH_USER_RUNTIME, nullptr, -ENXIO, ""},
            {nullptr, nullptr, CV_PATH_USER_MUSIC, nullptr, 0, h + "/Tunes"},
            {nullptr, nullptr, CV_PATH_USER_VIDEOS, nullptr, 0, "/films"},
            {nullptr, nullptr, CV_PATH_USER_PICTURES, nullptr, 0, h},
            {nullptr, nullptr, CV_PATH_USER_DESKTOP, nullptr, 0, h + "/Desktop"},
            {"PATH", "/a\\b:/c\\", CV_PATH_SEARCH_BINARIES, nullptr, 0, "/a\\b:/c\\"},
            {nullptr, nullptr, CV_PATH_SEARCH_BINARIES, nullptr, 0,
             h + "/.local/bin:/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin"},
            {"XDG_DATA_DIRS", "/a:/b", CV_PATH_SEARCH_SHARED, "s", 0, h + "/.local/share/s:/a/s:/b/s"},
            {nullptr, nullptr, CV_PATH_CORVANE_SEARCH_NETWORK, nullptr, 0,
             "/etc/corvane/network:/run/corvane/network:/usr/local/lib/corvane/network:/usr/lib/corvane/"
             "network"},
            {nullptr, nullptr, 67, nullptr, -EOPNOTSUPP, ""},
        };
        for (const auto &[variable, value, type, suffix, result, path] : cases) {
            if (variable)
                setenv(variable, value, true);
            OwnedString found;
            OwnedStrings list;
            EXPECT_EQ(cv_path_lookup(type, suffix, Out(found)), result) << type;
            // A place with a single path gives a list of one, so joining the list with colons must
            // give the string form in every row.
            EXPECT_EQ(cv_path_lookup_strv(type, suffix, Out(list)), result) << type;
            if (result == 0) {
                EXPECT_EQ(found.get(), path);
                EXPECT_EQ(strv_join(list.get(), ":").get(), path);
            }
            // Without this the value would leak into the next rows, many of which expect the
            // default.
            if (variable)
                unsetenv(variable);
        }
        OwnedStrings units;
        EXPECT_EQ(cv_path_lookup_strv(CV_PATH_CORVANE_SEARCH_SYSTEM_UNIT, nullptr, Out(units)), 0);
        EXPECT_TRUE(strv_contains(units.get(), "/etc/corvane/system"));
    });
}

} // namespace
