#pragma once
// Disk images taken apart: which partitions they hold, and how these are opened and mounted. Who wants to use
// an image finds all steps in their order in attached-image.h.
#include "basic/identifier-type.h"
#include "basic/text/string-vector.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"
#include "shared/images/image-policy.h"
#include "shared/images/loop-devices.h"
#include "shared/images/mount-options.h"
#include "shared/images/verity-settings.h"

#include <sys/types.h>

struct DecryptedImage;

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

struct DissectedPartition {
    bool found, ignored;
    bool rw, growfs;
    int partno; // -1: the whole image
    Architecture architecture;
    cv_id128_t uuid;
    char *fstype, *node, *label;
    char *decrypted_node, *decrypted_fstype;
    char *mount_options;
    int mount_node_fd;     // keeps the device; decrypted or verified once that was done
    uint64_t size, offset; // bytes; UINT64_MAX: not known
    uint64_t gpt_flags;
    int fsmount_fd; // a mount that is nowhere yet
    // What the policy insists on, one of which is enough; and what it got from being decrypted or verified.
    PartitionPolicyFlags demanded, protection;
};

struct DissectedImage {
    bool encrypted, has_verity, has_verity_sig;
    bool verity_ready, verity_sig_ready; // will be used
    bool single_file_system;
    LoopDevice *loop;
    DissectedPartition partitions[_PARTITION_DESIGNATOR_MAX];
    DecryptedImage *decrypted_image;
    uint32_t sector_size;
    char *image_name;
    cv_id128_t image_uuid;
    // From the image's files, see dissected_image_acquire_metadata().
    char *hostname;
    cv_id128_t machine_id;
    strv machine_info, os_release, initrd_release, confext_release,
        sysext_release;  // names and values in turn
    int has_init_system; // -1: not known
};

CV_API_BEGIN
int dissected_image_new(const char *path, DissectedImage **ret);
DissectedImage *dissected_image_unref(DissectedImage *m);

int dissect_image_file(const char *path, const VeritySettings *verity, const MountOptions *mount_options,
                       const ImagePolicy *image_policy, DissectImageFlags flags, DissectedImage **ret);
int dissect_image_file_and_warn(const char *path, const VeritySettings *verity,
                                const MountOptions *mount_options, const ImagePolicy *image_policy,
                                DissectImageFlags flags, DissectedImage **ret);
int dissect_loop_device(LoopDevice *loop, const VeritySettings *verity, const MountOptions *mount_options,
                        const ImagePolicy *image_policy, DissectImageFlags flags, DissectedImage **ret);
int dissect_loop_device_and_warn(LoopDevice *loop, const VeritySettings *verity,
                                 const MountOptions *mount_options, const ImagePolicy *image_policy,
                                 DissectImageFlags flags, DissectedImage **ret);
int dissect_log_error(int log_level, int r, const char *name, const VeritySettings *verity);
Architecture dissected_image_architecture(const DissectedImage *m);

// -ENOKEY: a passphrase is needed, -EKEYREJECTED: it's wrong.
int dissected_image_decrypt(DissectedImage *m, const char *passphrase, const VeritySettings *verity,
                            DissectImageFlags flags);
int dissected_image_decrypt_interactively(DissectedImage *m, const char *passphrase,
                                          const VeritySettings *verity, DissectImageFlags flags);
int dissected_image_relinquish(DissectedImage *m); // its devices outlive the process
DecryptedImage *decrypted_image_ref(DecryptedImage *d);
DecryptedImage *decrypted_image_unref(DecryptedImage *d);
bool dissected_image_verity_candidate(const DissectedImage *m, PartitionDesignator d);
bool dissected_image_verity_ready(const DissectedImage *m, PartitionDesignator d);
bool dissected_image_verity_sig_ready(const DissectedImage *m, PartitionDesignator d);
int dm_deferred_remove_cancel(const char *name);

// Without a place, the mounts become descriptors of the partitions.
int dissected_image_mount(DissectedImage *m, const char *where, uid_t uid_shift, uid_t uid_range,
                          int userns_fd, DissectImageFlags flags);
int dissected_image_mount_and_warn(DissectedImage *m, const char *where, uid_t uid_shift, uid_t uid_range,
                                   int userns_fd, DissectImageFlags flags);
int partition_pick_mount_options(PartitionDesignator d, const char *fstype, bool rw, bool discard,
                                 char **ret_options, unsigned long *ret_ms_flags);
int dissect_fstype_ok(const char *fstype);

int dissected_image_acquire_metadata(DissectedImage *m, DissectImageFlags extra_flags);

// All of it at once. -ESTALE: the image is an extension of another system than the one described.
int verity_dissect_and_mount(int src_fd, const char *src, const char *dest, const MountOptions *options,
                             const ImagePolicy *image_policy, const char *required_host_os_release_id,
                             const char *required_host_os_release_version_id,
                             const char *required_host_os_release_sysext_level,
                             const char *required_host_os_release_confext_level,
                             const char *required_sysext_scope, DissectedImage **ret_image);
int mount_image_privately_interactively(const char *image, const ImagePolicy *image_policy,
                                        DissectImageFlags flags, char **ret_directory, int *ret_dir_fd,
                                        LoopDevice **ret_loop_device);

// Names of device nodes; the number is negative for the whole device.
int make_partition_devname(const char *whole_devname, uint64_t diskseq, int nr, DissectImageFlags flags,
                           char **ret);
int make_dm_name_and_node(const char *original_node, const char *suffix, char **ret_name, char **ret_node);
CV_API_END

using OwnedDissectedImage = Owned<DissectedImage, dissected_image_unref>;

constexpr DissectedPartition DISSECTED_PARTITION_NULL = {
    .partno = -1, .architecture = _ARCHITECTURE_INVALID, .mount_node_fd = -EBADF, .fsmount_fd = -EBADF};
void dissected_partition_done(DissectedPartition *p);
