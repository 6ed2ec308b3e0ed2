#pragma once
// The partitions of a disk as the kernel knows them, which needn't be those of the table on it.
#include "fundamental/api.h"

#include <stdint.h>

struct cv_device;
struct cv_device_enumerator;

CV_API_BEGIN
int partition_enumerator_new(cv_device *dev, cv_device_enumerator **ret);
int block_device_has_partitions(cv_device *dev);
int blockdev_partscan_enabled(int fd);               // whether the kernel looks for a table
int blockdev_reread_partition_table(cv_device *dev); // -EWOULDBLOCK: somebody holds a lock on the disk

// The descriptor is of the whole disk; places and sizes are bytes.
int block_device_add_partition(int fd, const char *name, int nr, uint64_t start, uint64_t size);
int block_device_remove_partition(int fd, const char *name, int nr);
int block_device_resize_partition(int fd, int nr, uint64_t start, uint64_t size);
int block_device_remove_all_partitions(cv_device *dev, int fd); // one of both is enough. 1: there were some
CV_API_END
