/*
 * Checks how images are found in the system's directories, which names and file types count, and
 * what is recorded about them. Tests lay out files in emptied directories, then either list a
 * whole class with image_discover or look for one image with image_find or by its path. The two
 * ways differ in their rules for names, so both are tried on the same files. Sizes, limits and
 * read-only state are checked on plain files as well as on a btrfs file system with a subvolume
 * and a device node.
 */
#include "shared/images/discovered-images.h"

#include "basic/files/subvolumes.h"
#include "basic/io/descriptor.h"
#include "basic/system/system-facts.h"
#include "fundamental/memory-blocks.h"
#include "shared/files/btrfs-quota-groups.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/json/json-write.h"
#include "tests/support/device-tree.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {

// The mount namespace and the empty directories keep the machine's own images out of the expected
// lists, which are compared in full.
void with_empty_directories(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/var/lib"}, .writable = {"/etc", "/usr/lib"}},
                 body);
}

// Names and places of all images of a class: "web /etc/machines/web, …".
std::string discovered(ImageClass image_class, const char *root = nullptr) {
    const OwnedHashmap images(hashmap_new(&image_hash_ops));
    EXPECT_EQ(image_discover(image_class, root, images.get()), 0);
    // A hash table has no fixed order, so the images are sorted by name to make the text
    // comparable.
    std::map<std::string, std::string> sorted;
    for (const Image *image : values<Image>(images)) {
        EXPECT_TRUE(image->discoverable);
        sorted[image->name] = std::string(image_type_to_string(image->type)) + " " + image->path;
    }
    std::string text;
    for (const auto &[name, place] : sorted)
        text += name + ": " + place + "\n";
    return text;
}

OwnedImage find(ImageClass image_class, const char *name) {
    OwnedImage image;
    // A hit is reported as 1, not 0; a miss is -ENOENT.
    EXPECT_EQ(image_find(image_class, name, nullptr, Out(image)), 1) << name;
    return image;
}

} // namespace

TEST(DiscoveredImages, AreWhatLooksLikeOne) {
    with_empty_directories([] {
        // Paths ending in "/x" make their parent a directory image. "foo" exists twice, and
        // /etc/extensions wins over /run/extensions. "data.img" lacks the .raw suffix and
        // ".#temporary" is a temporary name, so both are left out, while ".hidden" counts despite
        // its dot.
        for (const char *file :
             {"/etc/extensions/foo.sysext/x", "/run/extensions/bar.sysext.raw", "/run/extensions/data.img",
              "/run/extensions/.#temporary/x", "/run/extensions/.hidden/x", "/run/extensions/foo/x",
              "/var/lib/extensions/masked/x", "/run/root/.extra/sysext/early.raw"})
            put_file(file, "");
        // A link to /dev/null is no image, and it doesn't hide the directory of the same name in
        // /var/lib/extensions either.
        ASSERT_EQ(symlink("/dev/null", "/etc/extensions/masked"), 0);
        EXPECT_EQ(discovered(IMAGE_SYSEXT), ".hidden: directory /run/extensions/.hidden\n"
                                            "bar: raw /run/extensions/bar.sysext.raw\n"
                                            "foo: directory /etc/extensions/foo.sysext\n"
                                            "masked: directory /var/lib/extensions/masked\n");
        EXPECT_EQ(discovered(IMAGE_SYSEXT, "/run/root"), "");
        // The .extra directory is only searched in the initrd, so the same call that found nothing
        // before now finds "early". The setting is turned off again for the lookups below.
        in_initrd_force(true);
        EXPECT_EQ(discovered(IMAGE_SYSEXT, "/run/root"), "early: raw /run/root/.extra/sysext/early.raw\n");
        in_initrd_force(false);

        // By its name one is only found where it bears no suffix.
        EXPECT_STREQ(find(IMAGE_SYSEXT, "foo")->path, "/run/extensions/foo");
        // Discovery did list "bar", but from "bar.sysext.raw", and the lookup tries no such name.
        EXPECT_EQ(image_find(IMAGE_SYSEXT, "bar", nullptr, nullptr), -ENOENT);
        // The path would lead to an existing directory, but a name with slashes is not accepted as
        // an image name.
        EXPECT_EQ(image_find(IMAGE_SYSEXT, "../extensions/foo", nullptr, nullptr), -ENOENT);
    });
}

TEST(DiscoveredImages, ComeFromTheFirstDirectoryAndTheHost) {
    with_empty_directories([] {
        for (const char *file : {"/etc/machines/web/x", "/var/lib/machines/web.raw",
                                 "/usr/lib/machines/base/x", "/var/lib/root/run/machines/inner/x"})
            put_file(file, "");
        // "web" is also in /var/lib/machines as a raw file, but the directory in /etc comes first.
        // ".host" stands for the running system and needs no file.
        EXPECT_EQ(discovered(IMAGE_MACHINE), ".host: directory /\nbase: directory /usr/lib/machines/base\n"
                                             "web: directory /etc/machines/web\n");
        // Another root replaces the searched directories, so "web" and "base" vanish, yet ".host"
        // still means "/".
        EXPECT_EQ(discovered(IMAGE_MACHINE, "/var/lib/root"),
                  ".host: directory /\ninner: directory /var/lib/root/run/machines/inner\n");
        // Images below /usr count as read-only, even though this test has just written there.
        EXPECT_TRUE(find(IMAGE_MACHINE, "base")->read_only);
        EXPECT_FALSE(find(IMAGE_MACHINE, "web")->read_only);
        EXPECT_STREQ(find(IMAGE_MACHINE, ".host")->path, "/");
        EXPECT_EQ(image_find(IMAGE_PORTABLE, ".host", nullptr, nullptr), -ENOENT);

        OwnedImage image;
        // Takes a path as well as a name and returns 0 on success, unlike image_find. The double
        // slash is cleaned up and the suffix is cut from the name. A path alone doesn't tell the
        // class, which therefore stays negative.
        ASSERT_EQ(image_find_harder(IMAGE_MACHINE, "/var/lib//machines/web.raw", nullptr, Out(image)), 0);
        EXPECT_STREQ(image->name, "web");
        EXPECT_STREQ(image->path, "/var/lib/machines/web.raw");
        EXPECT_LT(image->image_class, 0);
        // A regular file without the .raw suffix is no image.
        EXPECT_EQ(image_from_path("/etc/machines/web/x", Out(image)), -EMEDIUMTYPE);
    });
    // The path has to name a direct child of a search directory: a trailing slash is fine, a
    // missing name or a deeper path is not. With a root, the path has to include it, so
    // "/run/machines/a" is outside of "/r".
    for (const auto &[root, path, expected] : {std::tuple{"", "/etc/machines/a", true},
                                               {"/", "/etc/machines/a//", true},
                                               {"", "/etc/machines/", false},
                                               {"", "/etc/machines/a/b", false},
                                               {"/r", "/r/run/machines/a", true},
                                               {"/r", "/run/machines/a", false}})
        EXPECT_EQ(image_in_search_path(IMAGE_MACHINE, root, path), expected) << root << " " << path;
}

TEST(DiscoveredImages, TellTheirSizes) {
    with_empty_directories([] {
        put_file("/run/machines/disk.raw", std::string(1 << 20, 'x'));
        // Makes the file sparse: 1 MiB is written and the other 3 MiB are a hole. So usage is
        // 1048576, the space really taken, while the limit is the apparent size of 4194304.
        std::filesystem::resize_file("/run/machines/disk.raw", 4 << 20);
        // Without write permission bits the image counts as read-only, although the test may still
        // be able to write to it.
        chmod("/run/machines/disk.raw", 0444);
        OwnedImage image = find(IMAGE_MACHINE, "disk");
        OwnedJson json;
        OwnedString text;
        EXPECT_GT(image->mtime, 0u);
        // Fixed times make the JSON text predictable. A creation time of 0 means unknown and is
        // left out of it.
        image->crtime = 0;
        image->mtime = 5;
        ASSERT_EQ(image_to_json(image.get(), Out(json)), 0);
        ASSERT_GE(json_variant_format(json.get(), {}, Out(text)), 0);
        EXPECT_STREQ(text.get(),
                     R"({"Type":"raw","Class":"machine","Name":"disk","Path":"/run/machines/disk.raw",)"
                     R"("ReadOnly":true,"ModificationTimestamp":5,"Usage":1048576,"UsageExclusive":1048576,)"
                     R"("Limit":4194304,"LimitExclusive":4194304})");
    });
}

TEST(DiscoveredImages, MayBeDevicesAndSubvolumes) {
    with_empty_directories([] {
        const FileSystemImage files("btrfs", 120);
        // Skipping returns from this function at once, so nothing below runs without the file
        // system.
        if (!files)
            GTEST_SKIP() << files.problem();
        std::filesystem::create_directories("/var/lib/machines");
        // Puts the file system where machines are searched for.
        ASSERT_EQ(mount(files.path().c_str(), "/var/lib/machines", nullptr, MS_BIND, nullptr), 0);
        ASSERT_EQ(btrfs_subvol_make(AT_FDCWD, "/var/lib/machines/tree"), 0);
        ASSERT_EQ(btrfs_quota_enable("/var/lib/machines", true), 0);
        const OwnedFd fd(open("/var/lib/machines", O_RDONLY | O_CLOEXEC));
        // Enabling quotas starts a scan, which has to be over before limits are set and read.
        ASSERT_EQ(btrfs_quota_scan_wait(fd.get()), 0);
        ASSERT_EQ(btrfs_qgroup_set_limit("/var/lib/machines/tree", 0, 1 << 24), 0);
        ASSERT_EQ(btrfs_subvol_set_read_only_at(fd.get(), "tree", true), 0);
        dev_t device;
        // The device below the file system itself serves as the block image, because it surely
        // exists and its size is known: 120 MiB, the limit expected below.
        ASSERT_EQ(btrfs_get_block_device_at(fd.get(), "", &device), 1);
        ASSERT_EQ(mknodat(fd.get(), "disk", S_IFBLK | 0600, device), 0);

        const OwnedImage tree = find(IMAGE_MACHINE, "tree"), disk = find(IMAGE_MACHINE, "disk");
        EXPECT_EQ(tree->type, IMAGE_SUBVOLUME);
        EXPECT_TRUE(tree->read_only);
        EXPECT_GT(tree->crtime, 0u);
        // The limit is the one of the quota group, 16 MiB, and not the size of the file system.
        EXPECT_EQ(tree->limit, 1u << 24);
        EXPECT_EQ(disk->type, IMAGE_BLOCK);
        EXPECT_EQ(disk->limit, 120u << 20);
        EXPECT_FALSE(disk->read_only);
    });
}
