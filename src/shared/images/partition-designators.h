#pragma once
// What a partition of a disk image is for.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <errno.h>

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

CV_API_BEGIN
DECLARE_NAMES(partition_designator, PartitionDesignator);
CV_API_END
