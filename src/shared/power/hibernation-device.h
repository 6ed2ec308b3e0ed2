#pragma once
// Where a hibernated system is written to, and what tells the kernel to find it there again. Only active swap
// areas count.
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/types.h>

struct fiemap;

struct HibernationDevice {
    dev_t devno;
    uint64_t offset; // of a swap file on its device, in pages
    char *path;
};

CV_API_BEGIN
// 1: on the device that the kernel resumes from, 0: no such device is set, and this is the best area.
// -ENOSPC: there is none. Sizes are kB and asked for together.
int find_suitable_hibernation_device_full(HibernationDevice *ret_device, uint64_t *ret_size,
                                          uint64_t *ret_used);
void hibernation_device_done(HibernationDevice *device);
// The same, and the memory in use has to fit in. -ENOTRECOVERABLE: nothing would find the image again.
int hibernation_is_safe(void);
int write_resume_config(dev_t devno, uint64_t offset, const char *device);
int read_fiemap(int fd, struct fiemap **ret); // all extents of a file
CV_API_END
