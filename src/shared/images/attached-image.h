#pragma once
// One life of a disk image in use: attached to a device (or joined, where others use it already), taken
// apart, verified and decrypted, checked and mounted. The device stays locked until the mounts are there:
// somebody else's check would make them fail, or change what they show.
//     AttachedImage image{.path = "/srv/app.raw", .verity = &verity, .policy = policy};
//     TRY(attached_image_open(&image));
//     TRY(attached_image_mount(&image, "/run/app"));
#include "shared/images/dissected-images.h"

#include <sys/file.h>

struct AttachedImage {
    const char *path;
    int open_flags = -1; // writable where that is possible
    int lock_op = LOCK_EX;
    VeritySettings *verity = nullptr;
    const MountOptions *options = nullptr;
    const ImagePolicy *policy = nullptr;
    DissectImageFlags flags = {};
    bool may_lack_table = false; // a lone file system is the root then
    bool has_user = false;       // who hears what is wrong, and is asked for the passphrase

    OwnedLoopDevice loop = nullptr;
    OwnedDissectedImage image = nullptr;
};

CV_API_BEGIN
int attached_image_dissect(AttachedImage *a); // attaches it first
int attached_image_open(AttachedImage *a);    // with that, and verifies and decrypts what needs it
// Without a place, the mounts become descriptors of the partitions. The devices go with the last mount.
int attached_image_mount(AttachedImage *a, const char *where);
CV_API_END
