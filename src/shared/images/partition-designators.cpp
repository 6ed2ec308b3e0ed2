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
