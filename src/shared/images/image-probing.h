#pragma once
// What there is to find out about a disk image and its partitions, and whether a policy allows it.
#include "fundamental/api.h"
#include "shared/images/image-policy.h"

#include <stdint.h>

struct LoopDevice;

// Attributes in partition tables.
constexpr uint64_t GPT_NO_BLOCK_IO = uint64_t{1} << 1, GPT_GROW_FILE_SYSTEM = uint64_t{1} << 59,
                   GPT_READ_ONLY = uint64_t{1} << 60, GPT_NO_AUTO = uint64_t{1} << 63;

CV_API_BEGIN
// 1: by the place of the partition table, 0: there is none, and it is 512.
int probe_sector_size(int fd, uint32_t *ret);
int probe_sector_size_prefer_ioctl(int fd, uint32_t *ret);
// The type of the file system in a part of a file or device: 1 with a name, 0 without, -EUCLEAN: it could be
// several.
int probe_filesystem_full(int fd, const char *path, uint64_t offset, uint64_t size, char **ret_fstype);
CV_API_END

int open_partition(const char *node, bool is_partition, const LoopDevice *loop); // of this very device
// Unexpected ones are logged.
void check_partition_flags(const char *node, uint64_t gpt_flags, uint64_t allowed);

// -ERFKILL: the policy refuses it.
int image_policy_may_use(const ImagePolicy *policy, PartitionDesignator designator); // 0: it is to be ignored
int image_policy_check_protection(const ImagePolicy *policy, PartitionDesignator designator,
                                  PartitionPolicyFlags found_flags);
int image_policy_check_partition_flags(const ImagePolicy *policy, PartitionDesignator designator,
                                       uint64_t gpt_flags);
