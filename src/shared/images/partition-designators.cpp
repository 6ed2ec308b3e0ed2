/*
 * Answers questions about a partition's role from two constant tables: one gives its name, the
 * other, indexed by the designator's number, its Verity partners, its mount points and the flags
 * that mean something for it. The lookups keep no state and either pass the designator through
 * is_known() or compare it with fixed values first, so a negative or too large one gets a neutral
 * answer instead of an index outside the table. The rows of properties don't name their
 * designator: a new enumerator needs its row at the same position.
 */
#include "shared/images/partition-designators.h"

static constexpr NameTable<PartitionDesignator, _PARTITION_DESIGNATOR_MAX> designators{{
    {PARTITION_ROOT, "root"},
    {PARTITION_USR, "usr"},
    {PARTITION_HOME, "home"},
    {PARTITION_SRV, "srv"},
    {PARTITION_ESP, "esp"},
    {PARTITION_XBOOTLDR, "xbootldr"},
    {PARTITION_SWAP, "swap"},
    {PARTITION_ROOT_VERITY, "root-verity"},
    {PARTITION_USR_VERITY, "usr-verity"},
    {PARTITION_ROOT_VERITY_SIG, "root-verity-sig"},
    {PARTITION_USR_VERITY_SIG, "usr-verity-sig"},
    {PARTITION_TMP, "tmp"},
    {PARTITION_VAR, "var"},
}};
DEFINE_NAMES(partition_designator, PartitionDesignator, designators);

// Neither _PARTITION_DESIGNATOR_INVALID, which is negative, nor _PARTITION_DESIGNATOR_MAX, which
// is a count, may index properties.
static bool is_known(PartitionDesignator d) { return d >= 0 && d < _PARTITION_DESIGNATOR_MAX; }

// What each partition is like, by designator.
static constexpr struct {
    // Absent partners have to be written as NONE, because a zero would mean PARTITION_ROOT.
    PartitionDesignator verity, signature, data; // data: what this one protects
    // Strings one after another, ended by an empty one, whose zero byte comes from the end of the
    // literal. Null: no mount point.
    const char *mount_points;
    bool read_only, growfs, no_auto;
} properties[_PARTITION_DESIGNATOR_MAX] = {
#define NONE _PARTITION_DESIGNATOR_INVALID
    {PARTITION_ROOT_VERITY, PARTITION_ROOT_VERITY_SIG, NONE, "/\0", true, true, true},
    {PARTITION_USR_VERITY, PARTITION_USR_VERITY_SIG, NONE, "/usr\0", true, true, true},
    {NONE, NONE, NONE, "/home\0", true, true, true},
    {NONE, NONE, NONE, "/srv\0", true, true, true},
    {NONE, NONE, NONE, "/efi\0/boot\0", false, false, false}, // esp
    {NONE, NONE, NONE, "/boot\0", true, true, true},
    {NONE, NONE, NONE, nullptr, false, false, true}, // swap
    {NONE, NONE, PARTITION_ROOT, nullptr, true, false, true},
    {NONE, NONE, PARTITION_USR, nullptr, true, false, true},
    {NONE, NONE, PARTITION_ROOT, nullptr, false, false, false}, // the signatures
    {NONE, NONE, PARTITION_USR, nullptr, false, false, false},
    {NONE, NONE, NONE, "/var/tmp\0", true, true, true},
    {NONE, NONE, NONE, "/var\0", true, true, true},
#undef NONE
};

PartitionDesignator partition_verity_of(PartitionDesignator d) {
    return is_known(d) ? properties[d].verity : _PARTITION_DESIGNATOR_INVALID;
}
PartitionDesignator partition_verity_sig_of(PartitionDesignator d) {
    return is_known(d) ? properties[d].signature : _PARTITION_DESIGNATOR_INVALID;
}
// The signature rows fill data as well, so the designator is compared first: root-verity-sig gives
// nothing here.
PartitionDesignator partition_verity_to_data(PartitionDesignator d) {
    return d == PARTITION_ROOT_VERITY || d == PARTITION_USR_VERITY ? properties[d].data
                                                                   : _PARTITION_DESIGNATOR_INVALID;
}
PartitionDesignator partition_verity_sig_to_data(PartitionDesignator d) {
    return d == PARTITION_ROOT_VERITY_SIG || d == PARTITION_USR_VERITY_SIG ? properties[d].data
                                                                           : _PARTITION_DESIGNATOR_INVALID;
}
bool partition_designator_is_versioned(PartitionDesignator d) {
    // PARTITION_ROOT is 0, so 0 has to count as a partner: root-verity is versioned through its
    // data, root through its verity, while home has neither.
    return is_known(d) && (properties[d].verity >= 0 || properties[d].data >= 0);
}

const char *gpt_partition_type_mountpoint_nulstr(GptPartitionType type) {
    return is_known(type.designator) ? properties[type.designator].mount_points : nullptr;
}
bool gpt_partition_type_knows_read_only(GptPartitionType type) {
    return is_known(type.designator) && properties[type.designator].read_only;
}
bool gpt_partition_type_knows_growfs(GptPartitionType type) {
    return is_known(type.designator) && properties[type.designator].growfs;
}
bool gpt_partition_type_knows_no_auto(GptPartitionType type) {
    return is_known(type.designator) && properties[type.designator].no_auto;
}
