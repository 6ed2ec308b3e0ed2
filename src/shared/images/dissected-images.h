#pragma once
// Disk images taken apart: which partitions they hold, and how these are opened and mounted.
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"
#include "shared/images/loop-devices.h"
#include "shared/images/verity-settings.h"

#include <sys/types.h>

struct DissectedImage;
struct ImagePolicy;
struct MountOptions;

enum DissectImageFlags : unsigned {
    DISSECT_IMAGE_DEVICE_READ_ONLY = 1u << 0,
    DISSECT_IMAGE_DISCARD_ON_LOOP = 1u << 1,
    DISSECT_IMAGE_DISCARD = 1u << 2,
    DISSECT_IMAGE_DISCARD_ON_CRYPTO = 1u << 3,
    DISSECT_IMAGE_GPT_ONLY = 1u << 4,
    DISSECT_IMAGE_GENERIC_ROOT = 1u << 5, // a lone file system is the root
    DISSECT_IMAGE_MOUNT_ROOT_ONLY = 1u << 6,
    DISSECT_IMAGE_MOUNT_NON_ROOT_ONLY = 1u << 7,
    DISSECT_IMAGE_VALIDATE_OS = 1u << 8,
    DISSECT_IMAGE_VALIDATE_OS_EXT = 1u << 9,
    DISSECT_IMAGE_RELAX_VAR_CHECK = 1u << 10, // /var of another system will do
    DISSECT_IMAGE_FSCK = 1u << 11,
    DISSECT_IMAGE_NO_PARTITION_TABLE = 1u << 12,
    DISSECT_IMAGE_VERITY_SHARE = 1u << 13,
    DISSECT_IMAGE_MKDIR = 1u << 14,
    DISSECT_IMAGE_USR_NO_ROOT = 1u << 15,
    DISSECT_IMAGE_REQUIRE_ROOT = 1u << 16,
    DISSECT_IMAGE_MOUNT_READ_ONLY = 1u << 17,
    DISSECT_IMAGE_READ_ONLY = DISSECT_IMAGE_DEVICE_READ_ONLY | DISSECT_IMAGE_MOUNT_READ_ONLY,
    DISSECT_IMAGE_GROWFS = 1u << 18,
    DISSECT_IMAGE_MOUNT_IDMAPPED = 1u << 19,
    DISSECT_IMAGE_ADD_PARTITION_DEVICES = 1u << 20,
    DISSECT_IMAGE_PIN_PARTITION_DEVICES = 1u << 21,
    DISSECT_IMAGE_RELAX_SYSEXT_CHECK = 1u << 22, // an extension may have another name than its image
    DISSECT_IMAGE_DISKSEQ_DEVNODE = 1u << 23,
    DISSECT_IMAGE_ALLOW_EMPTY = 1u << 24,
    DISSECT_IMAGE_TRY_ATOMIC_MOUNT_EXCHANGE = 1u << 25,
};
CV_FLAGS(DissectImageFlags);

CV_API_BEGIN
int dissect_loop_device(LoopDevice *loop, const VeritySettings *verity, const MountOptions *mount_options,
                        const ImagePolicy *image_policy, DissectImageFlags flags, DissectedImage **ret);
DissectedImage *dissected_image_unref(DissectedImage *m);

int dissected_image_load_verity_sig_partition(DissectedImage *m, int fd, VeritySettings *verity);
int dissected_image_decrypt(DissectedImage *m, const char *passphrase, const VeritySettings *verity,
                            DissectImageFlags flags);
int dissected_image_mount(DissectedImage *m, const char *where, uid_t uid_shift, uid_t uid_range,
                          int userns_fd, DissectImageFlags flags);
int dissected_image_relinquish(DissectedImage *m); // its devices outlive the process

// All of it at once. -ESTALE: the image is an extension of another system than the one described.
int verity_dissect_and_mount(int src_fd, const char *src, const char *dest, const MountOptions *options,
                             const ImagePolicy *image_policy, const char *required_host_os_release_id,
                             const char *required_host_os_release_version_id,
                             const char *required_host_os_release_sysext_level,
                             const char *required_host_os_release_confext_level,
                             const char *required_sysext_scope, DissectedImage **ret_image);
CV_API_END

using OwnedDissectedImage = Owned<DissectedImage, dissected_image_unref>;
