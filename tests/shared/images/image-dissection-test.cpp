/*
 * Writes small partitioned disks and bare file systems into files, dissects them and compares what
 * was found with the layout that was asked for. Dissected does the work in its constructor: it
 * parses a policy if there is one, runs the dissection and keeps both the image and the result, so
 * that refusals can be tested in one line. Its index operator reaches into the image, so tests
 * that go on to look at partitions first insist on the result 0. Tests are skipped where the tools
 * can't make the images.
 */
#include "shared/images/dissected-images.h"

#include "libcorvane/cv-id128/identifier.h"
#include "tests/support/disk-image.h"
#include "tests/support/scratch-folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

constexpr char GENERIC[] = "linux-generic", ROOT_UUID[] = "11111111-2222-3333-4444-555555555555",
               TREE_UUID[] = "66666666-7777-8888-9999-aaaaaaaaaaaa";
constexpr uint64_t MEGABYTE = 1 << 20;

namespace {

struct Dissected {
    OwnedDissectedImage image;
    int result;

    // Without policy_text the policy stays null and is passed on like that. The policy is released
    // when the constructor ends, while verity remains the caller's.
    Dissected(const std::string &path, DissectImageFlags flags, const VeritySettings *verity = nullptr,
              const char *policy_text = nullptr) {
        OwnedImagePolicy policy;
        EXPECT_GE(policy_text ? image_policy_from_string(policy_text, Out(policy)) : 0, 0);
        result = dissect_image_file(path.c_str(), verity, nullptr, policy.get(), flags, Out(image));
    }
    // Uses the image without a check, so the result has to be known to be 0 before.
    const DissectedPartition &operator[](PartitionDesignator d) const { return image->partitions[d]; }
};

// Lets a missing string compare as "" where std::string couldn't be made from null.
std::string text(const char *value) { return value ? value : ""; }

} // namespace

TEST(ImageDissection, FindsWhatPartitionsAreFor) {
    // Three roots compete. As versions 12 is newer than 7, though as plain text "os_12" sorts
    // before "os_7", and "_empty" marks a slot without content. The attribute bits are checked
    // below: 59 lets the file system grow, 60 makes a partition read-only, 63 keeps it from being
    // used.
    const DiskImage disk({{.type = "root", .label = "os_7"},
                          {.type = "root", .label = "os_12", .attributes = "GUID:59"},
                          {.type = "root", .label = "_empty", .file_system = ""},
                          {.type = "home", .attributes = "GUID:60"},
                          {.type = "srv", .attributes = "GUID:63"},
                          {.type = "esp", .file_system = "vfat"},
                          {.type = "swap", .file_system = "", .megabytes = 1}});
    if (!disk)
        GTEST_SKIP() << disk.problem();
    const Dissected found(disk.path(), DISSECT_IMAGE_REQUIRE_ROOT);
    ASSERT_EQ(found.result, 0);
    EXPECT_EQ(text(found.image->image_name), "disk");
    EXPECT_FALSE(found.image->encrypted || found.image->single_file_system || found.image->verity_ready);

    const DissectedPartition &root = found[PARTITION_ROOT]; // the newest
    EXPECT_EQ(text(root.label), "os_12");
    EXPECT_EQ(root.partno, 2);
    EXPECT_EQ(text(root.node), disk.path() + "2");
    EXPECT_EQ(text(root.fstype), "ext4");
    // The first partition starts at 1 MB and takes 8 MB, so the second starts at 9 MB.
    EXPECT_EQ(root.offset, 9 * MEGABYTE);
    EXPECT_EQ(root.size, 8 * MEGABYTE);
    EXPECT_TRUE(root.found && root.rw && root.growfs);
    EXPECT_TRUE(found[PARTITION_HOME].found && !found[PARTITION_HOME].rw);
    EXPECT_FALSE(found[PARTITION_SRV].found); // its attribute says that nobody is to use it by itself
    EXPECT_EQ(text(found[PARTITION_ESP].fstype), "vfat");
    EXPECT_TRUE(found[PARTITION_SWAP].found);
    EXPECT_EQ(dissected_image_architecture(found.image.get()), uname_architecture());

    // A policy decides which of them may be used.
    EXPECT_EQ(Dissected(disk.path(), {}, nullptr, "root=encrypted").result, -ERFKILL);
    // The home partition exists, which "absent" forbids, even though the rule for the rest is
    // "open".
    EXPECT_EQ(Dissected(disk.path(), {}, nullptr, "home=absent:=open").result, -ERFKILL);
    // Here the rule for the rest is "ignore": the home partition is treated as not found instead
    // of failing the whole image.
    const Dissected some(disk.path(), {}, nullptr, "root=unprotected:=ignore");
    ASSERT_EQ(some.result, 0);
    EXPECT_TRUE(some[PARTITION_ROOT].found && !some[PARTITION_HOME].found);
}

TEST(ImageDissection, TakesTheOnlyOrdinaryPartitionForTheRoot) {
    const DiskPartition read_only = {.type = GENERIC, .attributes = "GUID:60"};
    const DiskImage one({read_only}), two({{.type = GENERIC}, {.type = GENERIC}});
    if (!one || !two)
        GTEST_SKIP() << one.problem() + two.problem();
    const Dissected found(one.path(), DISSECT_IMAGE_GENERIC_ROOT | DISSECT_IMAGE_REQUIRE_ROOT);
    ASSERT_EQ(found.result, 0);
    EXPECT_EQ(text(found[PARTITION_ROOT].fstype), "ext4");
    EXPECT_EQ(found[PARTITION_ROOT].offset, MEGABYTE);
    // The policy wants the read-only attribute off, but bit 60 sets it on this partition.
    EXPECT_EQ(
        Dissected(one.path(), DISSECT_IMAGE_GENERIC_ROOT, nullptr, "root=unprotected+read-only-off").result,
        -ERFKILL);
    // With two candidates none is picked. The next checks leave out the flag for generic roots:
    // then the lone partition is no root, which is an error of its own if a root is required, and
    // another if nothing usable is found and emptiness wasn't allowed.
    EXPECT_EQ(Dissected(two.path(), DISSECT_IMAGE_GENERIC_ROOT).result, -ENOTUNIQ);
    EXPECT_EQ(Dissected(one.path(), DISSECT_IMAGE_REQUIRE_ROOT).result, -ENXIO);
    EXPECT_EQ(Dissected(one.path(), {}).result, -ENOMSG);
    EXPECT_EQ(Dissected(one.path(), DISSECT_IMAGE_ALLOW_EMPTY).result, 0);
}

TEST(ImageDissection, TakesABareFileSystem) {
    const ScratchFolder scratch;
    // Filled with letters, so it has neither a partition table nor a file system, despite its
    // name.
    const std::string image = scratch.file("extension.raw"),
                      empty = scratch.file("empty.raw", std::string(65536, 'x'));
    if (system(("mkfs.ext4 -q -F " + image + " 8M >/dev/null 2>&1").c_str()) != 0)
        GTEST_SKIP() << "mkfs.ext4 is missing";
    const Dissected found(image, DISSECT_IMAGE_GENERIC_ROOT);
    ASSERT_EQ(found.result, 0);
    EXPECT_TRUE(found.image->single_file_system);
    // There is no partition to number, and the node is the image file itself.
    EXPECT_EQ(found[PARTITION_ROOT].partno, -1);
    EXPECT_EQ(text(found[PARTITION_ROOT].node), image);
    EXPECT_EQ(Dissected(image, DISSECT_IMAGE_GPT_ONLY).result, -ENOPKG);
    EXPECT_EQ(Dissected(empty, DISSECT_IMAGE_GENERIC_ROOT).result, -ENOPKG);

    uint8_t hash[] = "0123456789abcdef";
    VeritySettings verity = {.root_hash = hash, .root_hash_size = 16, .designator = PARTITION_ROOT};
    // A root hash is of no use without a hash tree, and a bare file system has no partition for
    // one.
    EXPECT_EQ(Dissected(image, DISSECT_IMAGE_GENERIC_ROOT, &verity).result, -EADDRNOTAVAIL);
    char tree[] = "/tree";
    // A tree outside the image settles that. The test makes no such file: at this stage it is
    // enough that a path was named.
    verity.data_path = tree;
    EXPECT_EQ(Dissected(image, DISSECT_IMAGE_GENERIC_ROOT, &verity).result, 0);
}

// The hash of the root names the partitions that go with it.
TEST(ImageDissection, FollowsTheRootHash) {
    // By version "os_9" would win. The hash has to lead to "os_1" instead.
    const DiskImage disk({{.type = "root", .label = "os_9"},
                          {.type = "root", .label = "os_1", .uuid = ROOT_UUID},
                          {.type = "root-verity", .file_system = "", .uuid = TREE_UUID, .megabytes = 1}});
    const DiskImage alone({{.type = "root-verity", .file_system = "", .megabytes = 1}});
    if (!disk || !alone)
        GTEST_SKIP() << disk.problem() + alone.problem();
    uint8_t hash[32];
    // The first 16 bytes of the hash are the identifier of the root, the last 16 that of its tree.
    // Bytes 0 to 3 become 0x11, bytes 4 and 5 0x22, and so on up to 0x11 * 10 = 0xaa for bytes 26
    // to 31.
    for (size_t i = 0; i < sizeof hash; i++) // as in the identifiers above
        hash[i] = static_cast<uint8_t>(0x11 * (i < 4    ? 1
                                               : i < 6  ? 2
                                               : i < 8  ? 3
                                               : i < 10 ? 4
                                               : i < 16 ? 5
                                               : i < 20 ? 6
                                               : i < 22 ? 7
                                               : i < 24 ? 8
                                               : i < 26 ? 9
                                                        : 10));
    VeritySettings verity = {.root_hash = hash, .root_hash_size = sizeof hash, .designator = PARTITION_ROOT};
    const Dissected found(disk.path(), {}, &verity);
    ASSERT_EQ(found.result, 0);
    EXPECT_EQ(text(found[PARTITION_ROOT].label), "os_1");
    // Data covered by a hash tree can't be written, although no attribute says so.
    EXPECT_FALSE(found[PARTITION_ROOT].rw);
    EXPECT_TRUE(found.image->verity_ready && !found.image->verity_sig_ready);
    EXPECT_TRUE(dissected_image_verity_ready(found.image.get(), PARTITION_ROOT));

    // Now the hash asks for a root whose identifier begins with 00, which isn't on the disk.
    hash[0] = 0;
    EXPECT_EQ(Dissected(disk.path(), {}, &verity).result, -EADDRNOTAVAIL);
    // Fifteen bytes can't even hold one identifier, so the hash is refused as such.
    verity.root_hash_size = 15;
    EXPECT_EQ(Dissected(disk.path(), {}, &verity).result, -EINVAL);
    // The assignment also clears the hash and its size. What remains is a disk with a hash tree
    // but no root that it could belong to.
    verity = {.designator = _PARTITION_DESIGNATOR_INVALID};
    EXPECT_EQ(Dissected(alone.path(), {}, &verity).result, -EADDRNOTAVAIL);
}
