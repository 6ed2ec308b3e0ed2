/*
 * Checks which names are accepted as time zones, where the list of them is read and how the local
 * zone follows from the link /etc/localtime. Tests that replace zone files or that link run in a
 * mount namespace of their own, so the machine keeps its files. There they build the directory up
 * step by step, and each check depends on the files written before it.
 */
#include "basic/time/time-zones.h"

#include "basic/log/log.h"
#include "tests/support/isolated-case.h"

#include <algorithm>
#include <errno.h>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

std::vector<std::string> zones() {
    OwnedStrings list;
    EXPECT_EQ(get_timezones(Out(list)), 0);
    std::vector<std::string> all;
    // The names are copied, as the list frees its strings when the function returns.
    for (const char *zone : each_string(list))
        all.push_back(zone);
    return all;
}

// Malformed names give EINVAL, while well-formed ones fail with what the file system says. The
// 5000 letters exceed the longest path Linux takes.
TEST(TimeZones, OnlyZoneFilesAreZones) {
    const std::pair<std::string, int> cases[] = {
        {"UTC", 0},
        {"Europe/Berlin", 0},
        {"", -EINVAL},
        {"/Europe/Berlin", -EINVAL},
        {"Europe//Berlin", -EINVAL},
        {"Europe/", -EINVAL},
        {"../passwd", -EINVAL},
        {"Europe/Nowhere", -ENOENT},
        {"Europe", -EISDIR},
        {std::string(5000, 'a'), -ENAMETOOLONG},
    };
    for (const auto &[name, result] : cases)
        EXPECT_EQ(verify_timezone(name.c_str(), LOG_DEBUG), result) << name;
    EXPECT_EQ(verify_timezone(nullptr, LOG_DEBUG), -EINVAL);
}

TEST(TimeZones, WhereTheNamesComeFrom) {
    const auto all = zones();
    EXPECT_TRUE(std::is_sorted(all.begin(), all.end()));
    for (const char *zone : {"Europe/Berlin", "Arctic/Longyearbyen", "UTC"})
        EXPECT_EQ(std::count(all.begin(), all.end(), zone), 1) << zone;

    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/usr/share/zoneinfo"}}, [] {
        const auto write = [](const char *name, const char *text) {
            std::ofstream("/usr/share/zoneinfo/" + std::string(name)) << text;
        };
        // UTC is in the list even when no file names it.
        EXPECT_EQ(zones(), std::vector<std::string>{"UTC"});
        // The name is the third column between tabs. The comment and the row that ends after two
        // columns must add nothing.
        write("zone1970.tab", "# comment with words\nDE\t+5230+01322\tEurope/Berlin\tmost\nAD\t+4230\n");
        EXPECT_EQ(zones(), (std::vector<std::string>{"Europe/Berlin", "UTC"}));
        // Once this file exists the table above is no longer used, so Berlin disappears. "Z" lines
        // name a zone in the second field and "L" lines an alias in the third; the link without an
        // alias is skipped.
        write("tzdata.zi",
              "# v\nR A 1 2\nZ Europe/Paris 0:9 - LMT\n1 E CE%sT\nL Europe/Paris Monaco\nL Europe/Paris\n");
        EXPECT_EQ(zones(), (std::vector<std::string>{"Europe/Paris", "Monaco", "UTC"}));

        // Zone files start with the four bytes "TZif". Three bytes are too short to tell, which is
        // EIO; four wrong ones are EBADMSG.
        write("Short", "TZi");
        write("Other", "TZig");
        EXPECT_EQ(verify_timezone("Short", LOG_DEBUG), -EIO);
        EXPECT_EQ(verify_timezone("Other", LOG_DEBUG), -EBADMSG);
    });
}

TEST(TimeZones, TheLocalOne) {
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/etc"}}, [] {
        const auto local = [](const char *target) {
            // symlink() doesn't replace an existing name, so the link of the previous check has to
            // go first.
            unlink("/etc/localtime");
            if (target && symlink(target, "/etc/localtime") < 0)
                ADD_FAILURE() << target;
            OwnedString zone;
            const int r = get_timezone(Out(zone));
            return r < 0 ? strerrorname_np(-r) : std::string(zone.get());
        };
        EXPECT_EQ(local(nullptr), "UTC");
        EXPECT_EQ(local("/usr/share/zoneinfo/Europe/Berlin"), "Europe/Berlin");
        EXPECT_EQ(local("../usr/share/zoneinfo/Europe/Berlin"), "Europe/Berlin");
        // The target must be an existing zone below the zone directory: a missing file, the
        // directory itself and a file elsewhere are refused alike.
        EXPECT_EQ(local("/usr/share/zoneinfo/Europe/Nowhere"), "EINVAL");
        EXPECT_EQ(local("/usr/share/zoneinfo"), "EINVAL");
        EXPECT_EQ(local("/etc/passwd"), "EINVAL");
    });
}

} // namespace
