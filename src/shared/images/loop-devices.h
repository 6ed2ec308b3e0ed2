#pragma once
// Files that serve as block devices. A device goes away with its last reference, unless it was relinquished.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stdint.h>
#include <sys/types.h>

struct cv_device;

struct LoopDevice {
    uint32_t n_ref;
    int fd, lock_fd;
    int nr; // of /dev/loopN; -1 for another block device
    dev_t devno;
    char *node;
    cv_device *dev;
    char *backing_file;
    bool relinquished;
    dev_t backing_devno;
    ino_t backing_inode;
    uint64_t diskseq;                     // 0: the kernel has none
    uint64_t uevent_seqnum_before_attach; // UINT64_MAX: there is none
    usec_t time_before_attach;            // monotonic
    uint32_t sector_size;
};

CV_API_BEGIN
// Open flags of -1: writable where that is possible. A sector size of UINT32_MAX: what the image says.
int loop_device_make_by_path_at(int dir_fd, const char *path, int open_flags, uint32_t sector_size,
                                uint32_t loop_flags, int lock_op, LoopDevice **ret);
LoopDevice *loop_device_unref(LoopDevice *loop);
int loop_device_flock(LoopDevice *loop, int operation); // LOCK_UN gives the lock back
CV_API_END

using OwnedLoopDevice = Owned<LoopDevice, loop_device_unref>;
