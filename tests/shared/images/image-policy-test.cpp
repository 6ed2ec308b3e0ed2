/*
 * Works on strings and small structs alone, without any disk. A policy text goes through parse()
 * into a policy and through written() back to text, so the first table proves both directions at
 * once. The second asks what such a policy allows for single partitions. The last test covers the
 * GPT side: types looked up by name or identifier, and the limits for labels and headers. A null
 * policy is tested too and equals the one that allows everything.
 */
#include "shared/images/image-policy.h"

#include <gtest/gtest.h>

namespace {

int parse(const char *text, OwnedImagePolicy &policy) { return image_policy_from_string(text, Out(policy)); }

// With simplify the shortest form comes out; without it the flags and the default for unnamed
// partitions are spelled out. A failure to print is recorded, but the test goes on.
std::string written(const ImagePolicy *policy, bool simplify = true) {
    OwnedString text;
    EXPECT_EQ(image_policy_to_string(policy, simplify, Out(text)), 0);
    return text.get();
}

} // namespace

TEST(ImagePolicy, IsReadAndWrittenInItsShortestForm) {
    // Simplifying drops what says nothing new. In the last row root=absent equals the default and
    // goes, but usr-verity=absent stays, because usr=signed alone would imply a verity partition.
    // Naming both read-only values is the same as naming neither. The partitions come out in a
    // fixed order, so var before root in the text is turned round, and blanks around names are
    // ignored.
    const struct {
        const char *text, *simple, *full;
    } cases[] = {
        {"", "-", "=unused+absent"},
        {"*", "*", "=verity+signed+encrypted+unprotected+unused+absent"},
        {"~", "~", "=absent"},
        {"=open", "*", "=verity+signed+encrypted+unprotected+unused+absent"},
        {"=unused+absent", "-", "=unused+absent"},
        {"root=verity+signed:=ignore", "root=verity+signed", "root=verity+signed:=unused+absent"},
        {"var=open : root = open", "root=open:var=open",
         "root=verity+signed+encrypted+unprotected+unused+absent:"
         "var=verity+signed+encrypted+unprotected+unused+absent:=unused+absent"},
        {"usr=read-only-on+read-only-off+growfs-on", "usr=growfs-on",
         "usr=read-only-on+read-only-off+growfs-on:=unused+absent"},
        {"root=", "root=-", "root=-:=unused+absent"},
        {"root=absent:usr=signed:usr-verity=absent:=absent", "usr=signed:usr-verity=absent:=absent",
         "root=absent:usr=signed:usr-verity=absent:=absent"},
    };
    for (const auto &[text, simple, full] : cases) {
        OwnedImagePolicy policy, again;
        ASSERT_EQ(parse(text, policy), 0) << text;
        EXPECT_EQ(written(policy.get()), simple) << text;
        EXPECT_EQ(written(policy.get(), false), full) << text;
        // Reading the full form again must give an equal policy, which shows that printing loses
        // nothing.
        ASSERT_EQ(parse(full, again), 0);
        EXPECT_TRUE(image_policy_equal(policy.get(), again.get())) << text;
    }
    EXPECT_EQ(written(nullptr), "*");
    EXPECT_EQ(written(&image_policy_sysext_strict, false),
              "root=signed+absent:usr=signed+absent:=unused+absent");

    // The error tells the kind of mistake: a partition or default given twice, an unknown
    // partition, an unknown flag, or broken syntax. Blanks are fine between parts, yet "* " fails,
    // as the short form has to be the whole text.
    const std::pair<const char *, int> refused[] = {
        {"root=verity:root=signed", -ENOTUNIQ},
        {"=open:=ignore", -ENOTUNIQ},
        {"boot=open", -EBADSLT},
        {"root=safe", -EBADRQC},
        {"root", -EINVAL},
        {"root=verity::usr=verity", -EINVAL},
        {"* ", -EINVAL},
    };
    for (const auto &[text, error] : refused) {
        OwnedImagePolicy policy;
        EXPECT_EQ(parse(text, policy), error) << text;
    }
}

TEST(ImagePolicy, CoversWhatProtectsAFileSystem) {
    // Where a policy leaves read-only and growfs open, both values of each are set in the result.
    const int flags_of_all = _PARTITION_POLICY_READ_ONLY_MASK | _PARTITION_POLICY_GROWFS_MASK;
    const struct {
        const char *policy;
        PartitionDesignator designator;
        int flags, exhaustive;
    } cases[] = {
        {"root=signed", PARTITION_ROOT, PARTITION_POLICY_SIGNED | flags_of_all, 0},
        {"root=signed", PARTITION_ROOT_VERITY, PARTITION_POLICY_UNPROTECTED | flags_of_all, 0},
        {"root=signed", PARTITION_ROOT_VERITY_SIG, PARTITION_POLICY_UNPROTECTED | flags_of_all, 0},
        {"root=verity", PARTITION_ROOT_VERITY_SIG, -EINVAL, PARTITION_POLICY_IGNORE | flags_of_all},
        {"root=encrypted", PARTITION_ROOT_VERITY, -EINVAL, PARTITION_POLICY_IGNORE | flags_of_all},
        {"home=verity", PARTITION_HOME, flags_of_all, 0},
        {"home=absent", PARTITION_HOME, PARTITION_POLICY_ABSENT, 0},
        {"home=absent", PARTITION_SRV, -EINVAL, PARTITION_POLICY_IGNORE | flags_of_all},
    };
    // A signed root implies its verity and signature partitions, which come out as unprotected.
    // With root=verity no signature is needed, so that lookup gives -EINVAL and only the
    // exhaustive one falls back to the default, ignore. An absent partition carries no read-only
    // or growfs flags.
    for (const auto &[text, designator, flags, exhaustive] : cases) {
        OwnedImagePolicy policy;
        ASSERT_EQ(parse(text, policy), 0);
        EXPECT_EQ(image_policy_get(policy.get(), designator), flags) << text << ' ' << designator;
        EXPECT_EQ(image_policy_get_exhaustively(policy.get(), designator), flags < 0 ? exhaustive : flags)
            << text;
    }
    EXPECT_TRUE(image_policy_equal(nullptr, &image_policy_allow));
    EXPECT_FALSE(image_policy_equal(nullptr, &image_policy_ignore));
}

TEST(PartitionTypes, AreFoundByNameAndIdentifier) {
    // "root" stands for the native architecture and "secondary" for its 32-bit sibling, so these
    // rows hold on x86-64. An identifier that is not in the table is still a success, with a null
    // name and invalid values.
    const struct {
        const char *text, *name;
        Architecture arch;
        PartitionDesignator designator;
    } cases[] = {
        {"root", "root-x86-64", ARCHITECTURE_X86_64, PARTITION_ROOT},
        {"usr-secondary-verity-sig", "usr-x86-verity-sig", ARCHITECTURE_X86, PARTITION_USR_VERITY_SIG},
        {"4F68BCE3-E8CD-4DB1-96E7-FBCAF984B709", "root-x86-64", ARCHITECTURE_X86_64, PARTITION_ROOT},
        {"linux-generic", "linux-generic", _ARCHITECTURE_INVALID, _PARTITION_DESIGNATOR_INVALID},
        {"00000000-0000-0000-0000-000000000001", nullptr, _ARCHITECTURE_INVALID,
         _PARTITION_DESIGNATOR_INVALID},
    };
    for (const auto &[text, name, arch, designator] : cases) {
        GptPartitionType type;
        ASSERT_EQ(gpt_partition_type_from_string(text, &type), 0) << text;
        EXPECT_STREQ(type.name, name);
        EXPECT_EQ(type.arch, arch);
        EXPECT_EQ(type.designator, designator);
    }
    // Names are matched with their case.
    EXPECT_EQ(gpt_partition_type_from_string("Root", nullptr), -EINVAL);
    // The table ends where it should, and each of its types is complete.
    for (const GptPartitionType &type : gpt_partition_type_table)
        EXPECT_TRUE(type.name && !cv_id128_is_null(type.uuid));

    GptPartitionType root, esp;
    gpt_partition_type_from_string("root", &root);
    gpt_partition_type_from_string("esp", &esp);
    // Only a type that belongs to an architecture changes; esp has none and comes back as it was.
    EXPECT_STREQ(gpt_partition_type_override_architecture(root, ARCHITECTURE_ARM64).name, "root-arm64");
    EXPECT_STREQ(gpt_partition_type_override_architecture(esp, ARCHITECTURE_ARM64).name, "esp");
    // A label holds 36 UTF-16 units. The emoji takes two of them, so 35 letters and one emoji make
    // 37 and are refused.
    EXPECT_EQ(gpt_partition_label_valid(std::string(36, 'x').c_str()), 1);
    EXPECT_EQ(gpt_partition_label_valid((std::string(35, 'x') + "\U0001F510").c_str()), 0);

    GptHeader header = {{'E', 'F', 'I', ' ', 'P', 'A', 'R', 'T'}, 0x10000, 92, 0, 0, 1, 0};
    EXPECT_TRUE(gpt_header_has_signature(&header));
    // 92 bytes is the smallest header size that counts, so one less fails despite the right
    // signature.
    header.header_size = 91;
    EXPECT_FALSE(gpt_header_has_signature(&header));
}
