/*
 * Covers the handling of fstab option strings, the choice of mounts that are left to others, and
 * the translation of tags such as LABEL= to device paths. Most tests are tables whose rows go
 * through one function; the filter is called twice for each row, once for a single value and once
 * for a list of them. One test changes a process-wide setting and has to put it back.
 */
#include "basic/files/device-paths.h"
#include "basic/system/system-facts.h"
#include "basic/text/string-vector.h"
#include "shared/mounts/fstab-options.h"

#include <errno.h>
#include <gtest/gtest.h>

namespace {

TEST(FstabOptions, Filter) {
    // The columns up to filtered belong to the first call, the last two to the second. For
    // "pri=1,pri,pri=2,x" the first call takes the last value, 2, and drops every pri; the second
    // collects "1 2" and leaves the bare pri in place, as it has no value. An escaped comma loses
    // its backslash in the value but keeps it in the filtered text.
    const struct {
        const char *options;
        int found;
        const char *name, *value, *filtered, *values, *filtered_by_value;
    } cases[] = {
        {"ro,pri=5,discard", 1, "pri", "5", "ro,discard", "5", "ro,discard"},
        {"pri=1,pri,pri=2,x", 1, "pri", "2", "x", "1 2", "pri,x"},
        {"pri=1,prior", 1, "prior", nullptr, "", "1", "prior"},
        {"private,price=3", 0, nullptr, nullptr, "private,price=3", "", "private,price=3"},
        {"pri=a\\,b,x\\,y", 1, "pri", "a,b", "x\\,y", "a,b", "x\\,y"},
        {"x=a\\x2db,pri=a\\x2db,noauto\\", 1, "pri", "a\\x2db", "x=a\\x2db,noauto\\", "a\\x2db",
         "x=a\\x2db,noauto\\"},
        {nullptr, 0, nullptr, nullptr, "", "", ""},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.options ? c.options : "none");
        // A mark that has to become null when nothing is found.
        const char *name = "?";
        OwnedString value, filtered;
        OwnedStrings values;
        // The names stand in one string, each ended by a zero byte; the literal's own final zero
        // ends the list.
        EXPECT_EQ(fstab_filter_options(c.options, "pri\0prior\0", &name, Out(value), nullptr, Out(filtered)),
                  c.found);
        EXPECT_STREQ(name, c.name);
        EXPECT_STREQ(value.get(), c.value);
        EXPECT_STREQ(filtered.get(), c.filtered);
        ASSERT_GE(
            fstab_filter_options(c.options, "pri\0prior\0", nullptr, nullptr, Out(values), Out(filtered)), 0);
        EXPECT_STREQ(strv_join(values.get(), " ").get(), c.values);
        EXPECT_STREQ(filtered.get(), c.filtered_by_value);
    }
    // No number or a bad one must leave the 7 alone.
    int priority = 7;
    EXPECT_EQ(fstab_find_pri("pri", &priority), 0);
    EXPECT_EQ(fstab_find_pri("pri=x", &priority), -EINVAL);
    EXPECT_EQ(priority, 7);
    EXPECT_EQ(fstab_find_pri("pri=-2", &priority), 1);
    EXPECT_EQ(priority, -2);
}

TEST(FstabOptions, MountsOfOthers) {
    // Paths match by whole components, so /processes isn't below /proc. For /usr just the
    // directory itself counts, not what lies under it.
    const struct {
        const char *path, *options;
        bool extrinsic;
    } cases[] = {{"/", nullptr, true},       {"/usr/", nullptr, true},         {"/usr/local", nullptr, false},
                 {"/proc", nullptr, true},   {"/proc/sys/fs/x", "rw", true},   {"/processes", nullptr, false},
                 {"/home", "nofail", false}, {"/home", "x-initrd.mount", true}};
    for (const auto &[path, options, extrinsic] : cases)
        EXPECT_EQ(fstab_is_extrinsic(path, options), extrinsic) << path;
    // Inside the initrd the x-initrd.mount option no longer makes a mount foreign. The setting
    // holds for the process, hence the reset below.
    in_initrd_force(true);
    EXPECT_FALSE(fstab_is_extrinsic("/home", "x-initrd.mount"));
    in_initrd_force(false);
}

TEST(FstabOptions, DeviceNodes) {
    // One matching pair of quotes is removed, so '' leaves an empty name, while a lone quote is
    // part of the name and gets encoded. Tags are case-sensitive, and what isn't a tag comes back
    // unchanged.
    const struct {
        const char *device, *node;
    } cases[] = {{"LABEL=\"my disk\"", "/dev/disk/by-label/my\\x20disk"},
                 {"LABEL=a/b\\c\u00e9", "/dev/disk/by-label/a\\x2fb\\x5cc\u00e9"},
                 {"LABEL='", "/dev/disk/by-label/\\x27"},
                 {"UUID=12-ab", "/dev/disk/by-uuid/12-ab"},
                 {"PARTUUID=1", "/dev/disk/by-partuuid/1"},
                 {"PARTLABEL=''", "/dev/disk/by-partlabel/"},
                 {"label=x", "label=x"},
                 {"/dev/sda1", "/dev/sda1"}};
    for (const auto &[device, node] : cases)
        EXPECT_STREQ(OwnedString(fstab_node_to_vorn_node(device)).get(), node);
    // The slash becomes \x2f, so "a/" needs 1 + 4 bytes and the final zero: exactly 6. Six plain
    // letters would need 7.
    char buffer[6];
    EXPECT_EQ(encode_devnode_name("a/", buffer, 6), 0);
    EXPECT_EQ(encode_devnode_name("a/", buffer, 5), -EINVAL);
    EXPECT_EQ(encode_devnode_name("abcdef", buffer, 6), -EINVAL);
}

} // namespace
