#pragma once
// Options for the partitions of an image that is mounted: a list with an entry for some of them.
#include "basic/collections/linked-list.h"
#include "fundamental/api.h"
#include "fundamental/memory-blocks.h"

enum PartitionDesignator : int;

struct MountOptions {
    PartitionDesignator partition_designator;
    char *options;
    ListLinks<MountOptions> mount_options;
};

CV_API_BEGIN
MountOptions *mount_options_free_all(MountOptions *options);
// NULL: none.
const char *mount_options_from_designator(const MountOptions *options, PartitionDesignator designator);
// Takes the text.
int mount_options_append(MountOptions **head, PartitionDesignator designator, char **options);
CV_API_END

using OwnedMountOptions = Owned<MountOptions, mount_options_free_all>;
