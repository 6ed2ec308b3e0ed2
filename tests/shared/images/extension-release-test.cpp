/*
 * Checks whether the release data of an extension suits a host, and which directories extensions
 * may cover. The first test runs a table of hosts and releases through extension_release_validate.
 * The second reads the hierarchies from environment variables and from the defaults used when
 * these are unset.
 */
#include "shared/images/extension-release.h"

#include "basic/text/string-vector.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>

TEST(ExtensionRelease, DecidesWhetherAnExtensionFits) {
    const struct {
        const char *version, *level, *scope; // of the host, whose ID is "debian"
        // Keys and values in turn, as in a flat string vector.
        std::vector<const char *> release;
        // 1 if it fits, 0 if not; a mismatch is no error.
        int fits;
    } cases[] = {
        {"40", nullptr, nullptr, {}, 0},
        {"40", nullptr, nullptr, {"ID", "_any", "VERSION_ID", "1"}, 1},
        {"40", nullptr, nullptr, {"ID", "_any", "ARCHITECTURE", "s390"}, 0},
        {"40", nullptr, nullptr, {"ID", "_any", "ARCHITECTURE", "_any"}, 1},
        {"40", nullptr, nullptr, {"ID", "other", "VERSION_ID", "40"}, 0},
        {"40", nullptr, nullptr, {"VERSION_ID", "40"}, 0},
        {"40", "1.0", nullptr, {"ID", "debian", "SYSEXT_LEVEL", "1.0", "VERSION_ID", "39"}, 1},
        {"40", "1.0", nullptr, {"ID", "debian", "SYSEXT_LEVEL", "2", "VERSION_ID", "40"}, 0},
        {"40", "1.0", nullptr, {"ID", "debian", "CONFEXT_LEVEL", "1.0", "VERSION_ID", "39"}, 0},
        {"40", nullptr, nullptr, {"ID", "debian", "VERSION_ID", "39"}, 0},
        {"40", nullptr, nullptr, {"ID", "debian", "VERSION_ID", ""}, 0},
        {"40", nullptr, nullptr, {"ID", "debian", "VERSION_ID", "40"}, 1},
        {nullptr, "2", nullptr, {"ID", "debian"}, 1},
        {nullptr, nullptr, nullptr, {"ID", "debian"}, 1},
        {nullptr, nullptr, "portable", {"ID", "debian"}, 1},
        {nullptr, nullptr, "initrd", {"ID", "debian"}, 0},
        {nullptr, nullptr, "portable", {"ID", "debian", "SYSEXT_SCOPE", "initrd system"}, 0},
    };
    // The ID has to be the host's or "_any", which skips the version but not the architecture. If
    // host and extension both have a level, it decides alone: "1.0" fits despite version 39 on a
    // host with 40, and "2" fails despite equal versions. CONFEXT_LEVEL doesn't count here, as a
    // sysext is checked. A host without a version accepts the matching ID. Without SYSEXT_SCOPE an
    // extension fits portable services but not the initrd.
    for (const auto &[version, level, scope, release, fits] : cases) {
        OwnedStrings pairs;
        for (const char *text : release)
            ASSERT_EQ(strv_extend(InOut(pairs), text), 0);
        EXPECT_EQ(extension_release_validate("x", "debian", version, level, scope, pairs.get(), IMAGE_SYSEXT),
                  fits)
            << testing::PrintToString(release);
    }
}

TEST(ExtensionHierarchies, ComeFromTheEnvironmentOrTheDefaults) {
    const auto list = [](const char *variable) {
        OwnedStrings all;
        const int r = parse_env_extension_hierarchies(Out(all), variable);
        // An error becomes its number as text, so one comparison serves both outcomes.
        return r < 0 ? std::to_string(r) : std::string(strv_join(all.get(), ":").get());
    };
    EXPECT_EQ(list("CORVANE_SYSEXT_HIERARCHIES"), "/usr:/opt");
    EXPECT_EQ(list("CORVANE_SYSEXT_AND_CONFEXT_HIERARCHIES"), "/usr:/opt:/etc");
    // Only known variables have defaults; another one that is unset is an error.
    EXPECT_EQ(list("CORVANE_OTHER"), std::to_string(-ENXIO));
    setenv("CORVANE_CONFEXT_HIERARCHIES", "/a:/b", 1);
    EXPECT_EQ(list("CORVANE_CONFEXT_HIERARCHIES"), "/a:/b");
    // Hierarchies have to be absolute paths, so a relative one makes the whole variable invalid.
    setenv("CORVANE_CONFEXT_HIERARCHIES", "a", 1);
    EXPECT_EQ(list("CORVANE_CONFEXT_HIERARCHIES"), std::to_string(-EINVAL));
}
