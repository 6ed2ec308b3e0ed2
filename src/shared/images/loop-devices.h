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
// Attach a file to a new device. Open flags of -1: writable where that is possible. A sector size of
// UINT32_MAX: what the image says. The device keeps the lock of the given kind.
int loop_device_make(int fd, int open_flags, uint64_t offset, uint64_t size, uint32_t sector_size,
                     uint32_t loop_flags, int lock_op, LoopDevice **ret);
int loop_device_make_by_path_at(int dir_fd, const char *path, int open_flags, uint32_t sector_size,
                                uint32_t loop_flags, int lock_op, LoopDevice **ret);
// A copy in memory: nothing is ever written to the file.
int loop_device_make_by_path_memory(const char *path, int open_flags, uint32_t sector_size,
                                    uint32_t loop_flags, int lock_op, LoopDevice **ret);

// Block devices that are there already, and stay.
int loop_device_open(cv_device *dev, int open_flags, int lock_op, LoopDevice **ret);
int loop_device_open_from_fd(int fd, int open_flags, int lock_op, LoopDevice **ret);
int loop_device_open_from_path(const char *path, int open_flags, int lock_op, LoopDevice **ret);

LoopDevice *loop_device_ref(LoopDevice *loop);
LoopDevice *loop_device_unref(LoopDevice *loop);
void loop_device_relinquish(LoopDevice *loop); // the kernel detaches it after its last user
void loop_device_unrelinquish(LoopDevice *loop);

int loop_device_flock(LoopDevice *loop, int operation); // LOCK_UN gives the lock back
int loop_device_sync(LoopDevice *loop);
// 1 when it was something else.
int loop_device_set_autoclear(LoopDevice *loop, bool autoclear);
int loop_device_set_filename(LoopDevice *loop, const char *name);
// UINT64_MAX keeps a value. Of a partition the kernel's idea is changed, not the table.
int loop_device_refresh_size(LoopDevice *loop, uint64_t offset, uint64_t size);
CV_API_END

using OwnedLoopDevice = Owned<LoopDevice, loop_device_unref>;

int loop_open_lock_fd(int fd, int operation); // a descriptor of its own that holds the lock
