#pragma once
// What a partition of a disk is for: its role in the system, and the identifiers of partition tables that
// name it, one for each architecture.
#include "basic/system/build-identity.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "libcorvane/cv-id128/identifier.h"

#include <errno.h>
#include <stdint.h>

enum PartitionDesignator : int {
    PARTITION_ROOT,
    PARTITION_USR,
    PARTITION_HOME,
    PARTITION_SRV,
    PARTITION_ESP,
    PARTITION_XBOOTLDR,
    PARTITION_SWAP,
    PARTITION_ROOT_VERITY,
    PARTITION_USR_VERITY,
    PARTITION_ROOT_VERITY_SIG,
    PARTITION_USR_VERITY_SIG,
    PARTITION_TMP,
    PARTITION_VAR,
    _PARTITION_DESIGNATOR_MAX,
    _PARTITION_DESIGNATOR_INVALID = -EINVAL,
};

struct GptPartitionType {
    cv_id128_t uuid;
    const char *name;  // NULL: unknown
    Architecture arch; // negative: all
    PartitionDesignator designator;
};

// The beginning of a partition table.
struct [[gnu::packed]] GptHeader {
    char signature[8];
    uint32_t revision, header_size, crc32, reserved;
    uint64_t my_lba, alternate_lba;
};

CV_API_BEGIN
DECLARE_NAMES(partition_designator, PartitionDesignator);
// Of several such partitions in an image, the one with the highest version in its label counts.
bool partition_designator_is_versioned(PartitionDesignator d);
// From a file system to what protects it, and back; negative where there is nothing.
PartitionDesignator partition_verity_of(PartitionDesignator d);
PartitionDesignator partition_verity_sig_of(PartitionDesignator d);
PartitionDesignator partition_verity_to_data(PartitionDesignator d);
PartitionDesignator partition_verity_sig_to_data(PartitionDesignator d);

// Several names can stand for one identifier; the first is the usual one.
extern const GptPartitionType gpt_partition_type_table[177];
const char *gpt_partition_type_uuid_to_string(cv_id128_t uuid);
const char *gpt_partition_type_uuid_to_string_harder(cv_id128_t uuid, char buffer[CV_ID128_UUID_STRING_MAX]);
Architecture gpt_partition_type_uuid_to_arch(cv_id128_t uuid);
GptPartitionType gpt_partition_type_from_uuid(cv_id128_t uuid);
int gpt_partition_type_from_string(const char *text, GptPartitionType *ret);
GptPartitionType gpt_partition_type_override_architecture(GptPartitionType type, Architecture arch);

const char *gpt_partition_type_mountpoint_nulstr(GptPartitionType type);
// Whether these flags of a partition mean anything for the type.
bool gpt_partition_type_knows_read_only(GptPartitionType type);
bool gpt_partition_type_knows_growfs(GptPartitionType type);
bool gpt_partition_type_knows_no_auto(GptPartitionType type);

int gpt_partition_label_valid(const char *label);
bool gpt_header_has_signature(const GptHeader *header);
CV_API_END
