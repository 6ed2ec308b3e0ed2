#pragma once
// What the partitions of a disk image may look like before the image is used:
// "root=verity+signed:home=encrypted". Without a policy, everything is fine.
#include "fundamental/api.h"
#include "fundamental/memory-blocks.h"
#include "shared/config/config-files.h"
#include "shared/images/partition-designators.h"

#include <stdio.h>

// In each group the bits are alternatives; none of them set means any. Negative: an error.
enum PartitionPolicyFlags : int {
    PARTITION_POLICY_VERITY = 1 << 0,
    PARTITION_POLICY_SIGNED = 1 << 1, // verity whose root hash is signed
    PARTITION_POLICY_ENCRYPTED = 1 << 2,
    PARTITION_POLICY_UNPROTECTED = 1 << 3,
    PARTITION_POLICY_UNUSED = 1 << 4, // there, but left alone
    PARTITION_POLICY_ABSENT = 1 << 5,
    PARTITION_POLICY_OPEN = (1 << 6) - 1,
    PARTITION_POLICY_IGNORE = PARTITION_POLICY_UNUSED | PARTITION_POLICY_ABSENT,
    _PARTITION_POLICY_USE_MASK = PARTITION_POLICY_OPEN,
    _PARTITION_POLICY_PROTECTED_MASK =
        PARTITION_POLICY_VERITY | PARTITION_POLICY_SIGNED | PARTITION_POLICY_ENCRYPTED,

    PARTITION_POLICY_READ_ONLY_OFF = 1 << 6,
    PARTITION_POLICY_READ_ONLY_ON = 1 << 7,
    _PARTITION_POLICY_READ_ONLY_MASK = PARTITION_POLICY_READ_ONLY_OFF | PARTITION_POLICY_READ_ONLY_ON,

    PARTITION_POLICY_GROWFS_OFF = 1 << 8,
    PARTITION_POLICY_GROWFS_ON = 1 << 9,
    _PARTITION_POLICY_GROWFS_MASK = PARTITION_POLICY_GROWFS_OFF | PARTITION_POLICY_GROWFS_ON,
    _PARTITION_POLICY_FLAGS_INVALID = -EINVAL,
};

struct PartitionPolicy {
    PartitionDesignator designator;
    PartitionPolicyFlags flags;
};

// One block, freed as a whole. The rules rise by designator.
struct ImagePolicy {
    PartitionPolicyFlags default_flags; // of partitions without a rule
    size_t n_policies;
    PartitionPolicy policies[_PARTITION_DESIGNATOR_MAX]; // only as many as there are rules lie in the block
};

using OwnedImagePolicy = OwnedBlock<ImagePolicy>;

CV_API_BEGIN
extern const ImagePolicy image_policy_allow, image_policy_deny, image_policy_ignore, image_policy_sysext,
    image_policy_sysext_strict, image_policy_confext, image_policy_container, image_policy_host,
    image_policy_service;

PartitionPolicyFlags partition_policy_flags_extend(PartitionPolicyFlags flags);
PartitionPolicyFlags partition_policy_normalized_flags(const PartitionPolicy *policy);
PartitionPolicyFlags partition_policy_flags_from_string(const char *text);
int partition_policy_flags_to_string(PartitionPolicyFlags flags, bool simplify, char **ret);
int partition_policy_compare(const PartitionPolicy *a, const PartitionPolicy *b);

// What a policy allows a partition to be; the first one only where it has a rule.
PartitionPolicyFlags image_policy_get(const ImagePolicy *policy, PartitionDesignator designator);
PartitionPolicyFlags image_policy_get_exhaustively(const ImagePolicy *policy, PartitionDesignator designator);

bool image_policy_equal(const ImagePolicy *a, const ImagePolicy *b);     // rule for rule
int image_policy_equivalent(const ImagePolicy *a, const ImagePolicy *b); // in what they allow
bool image_policy_equiv_allow(const ImagePolicy *policy);
bool image_policy_equiv_ignore(const ImagePolicy *policy);
bool image_policy_equiv_deny(const ImagePolicy *policy);

// -ENOTUNIQ: a rule stands twice, -EBADSLT: unknown partition, -EBADRQC: unknown flag.
int image_policy_from_string(const char *text, ImagePolicy **ret);
int image_policy_to_string(const ImagePolicy *policy, bool simplify, char **ret);
CONFIG_PARSER(config_parse_image_policy); // ImagePolicy *
int parse_image_policy_argument(const char *text, ImagePolicy **policy);
// A line of kept state; none without a policy.
int serialize_image_policy(FILE *f, const char *key, const ImagePolicy *policy);
CV_API_END
