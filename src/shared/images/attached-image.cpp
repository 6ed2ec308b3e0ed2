#include "shared/images/attached-image.h"

#include "basic/files/file-kinds.h"
#include "basic/log/log.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"

#include <algorithm>
#include <fcntl.h>
#include <iterator>
#include <linux/loop.h>
#include <linux/magic.h>
#include <unistd.h>

static int level(const AttachedImage *a) { return a->has_user ? LOG_ERR : LOG_DEBUG; }

// The function gets the flags for one way to look at the image after the other.
static int dissect(const AttachedImage *a, auto look) {
    const int r = look(a->flags);
    return r == -ENOPKG && a->may_lack_table ? look(a->flags | DISSECT_IMAGE_NO_PARTITION_TABLE) : r;
}

static bool is_only_read(const AttachedImage *a) {
    OwnedDissectedImage image;
    const int r = dissect(a, [&](DissectImageFlags flags) {
        return dissect_image_file(a->path, a->verity, a->options, a->policy, flags, Out(image));
    });
    return r >= 0 && std::none_of(std::begin(image->partitions), std::end(image->partitions),
                                  [](const DissectedPartition &p) { return p.found && p.rw; });
}

static int make_device(AttachedImage *a, int lock_op) {
    return loop_device_make_by_path_at(AT_FDCWD, a->path, a->open_flags, UINT32_MAX,
                                       a->flags & DISSECT_IMAGE_NO_PARTITION_TABLE ? 0 : LO_FLAGS_PARTSCAN,
                                       lock_op, Out(a->loop));
}

// A check may take long. Who doesn't want to wait for it gives others two seconds to mount.
static int wait_for_others(LoopDevice *loop, int lock_op) {
    constexpr int ATTEMPTS = 100;
    constexpr useconds_t PAUSE = 20'000;
    for (int attempt = 1;; attempt++) {
        const int r = loop_device_flock(loop, lock_op);
        if (r != -EWOULDBLOCK || attempt == ATTEMPTS)
            return r;
        (void) usleep(PAUSE);
    }
}

static int attach(AttachedImage *a) {
    // Opened for writing, an image in the lower layer of an overlay is copied to the upper one. On live
    // systems, that lies in memory.
    if (a->open_flags < 0 && is_fs_type_at(AT_FDCWD, a->path, OVERLAYFS_SUPER_MAGIC) > 0 && is_only_read(a))
        a->open_flags = O_RDONLY;
    int r = make_device(a, a->lock_op | LOCK_NB);
    // Somebody has mounted a part to look into it, and could write there, but this one can't be harmed.
    if (r == -ETXTBSY && a->open_flags < 0 && is_only_read(a)) {
        a->open_flags = O_RDONLY;
        r = make_device(a, a->lock_op | LOCK_NB);
    }
    if (!IN_SET(r, -EWOULDBLOCK, -ETXTBSY))
        return r;
    TRY(make_device(a, LOCK_UN));
    return wait_for_others(a->loop.get(), a->lock_op);
}

int attached_image_dissect(AttachedImage *a) {
    int r = attach(a);
    if (r < 0)
        return log_full_errno(level(a), r, "Failed to set up loopback device for %s: %m", a->path);
    a->flags = a->flags | DISSECT_IMAGE_ADD_PARTITION_DEVICES | DISSECT_IMAGE_PIN_PARTITION_DEVICES;
    r = dissect(a, [&](DissectImageFlags flags) {
        return dissect_loop_device(a->loop.get(), a->verity, a->options, a->policy, flags, Out(a->image));
    });
    return dissect_log_error(level(a), r, a->loop->backing_file ? a->loop->backing_file : a->loop->node,
                             a->verity);
}

int attached_image_open(AttachedImage *a) {
    TRY(attached_image_dissect(a));
    if (a->verity)
        TRY(dissected_image_load_verity_sig_partition(a->image.get(), a->loop->fd, a->verity));
    if (a->has_user)
        return dissected_image_decrypt_interactively(a->image.get(), nullptr, a->verity, a->flags);
    const int r = dissected_image_decrypt(a->image.get(), nullptr, a->verity, a->flags);
    return r < 0 ? log_debug_errno(r, "Failed to decrypt dissected image: %m") : 0;
}

int attached_image_mount(AttachedImage *a, const char *where) {
    // Now already: nobody waits for the devices then if a partition can't be mounted.
    int r = dissected_image_relinquish(a->image.get());
    if (r < 0)
        return log_full_errno(level(a), r, "Failed to relinquish DM and loopback block devices: %m");
    if (a->has_user)
        TRY(dissected_image_mount_and_warn(a->image.get(), where, UID_INVALID, UID_INVALID, -EBADF,
                                           a->flags));
    else {
        r = dissected_image_mount(a->image.get(), where, UID_INVALID, UID_INVALID, -EBADF, a->flags);
        if (r < 0)
            return log_debug_errno(r, "Failed to mount image: %m");
    }
    // What watches devices may look at it now.
    r = loop_device_flock(a->loop.get(), LOCK_UN);
    return r < 0 ? log_debug_errno(r, "Failed to unlock loopback device: %m") : 0;
}
