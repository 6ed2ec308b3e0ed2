// From the path of an image to its mounted file systems.
#include "basic/files/proc-descriptor.h"
#include "basic/files/release-files.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/namespace-entry.h"
#include "basic/text/string-vector.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/images/attached-image.h"
#include "shared/images/extension-release.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/fstab-options.h"
#include "shared/mounts/mounting.h"

#include <fcntl.h>
#include <string.h>
#include <sys/mount.h>

constexpr char PRIVATE_ROOT[] = "/run/corvane/mount-rootfs";

// ---- For units ----

namespace {
// The system that an extension is for.
struct HostRelease {
    const char *id, *version_id, *sysext_level, *confext_level, *scope;
};
} // namespace

// The option counts wherever it stands: among those for the root partition, those for /usr or the
// general ones. The names passed to fstab_test_option form a list that ends with an empty string,
// hence the written \0 before the implicit one.
static bool relaxes_release_check(const MountOptions *options) {
    if (!options)
        return false;
    const char *texts[] = {mount_options_from_designator(options, PARTITION_ROOT),
                           mount_options_from_designator(options, PARTITION_USR), options->options};
    for (const char *text : texts)
        if (text && fstab_test_option(text, "x-corvane.relax-extension-release-check\0"))
            return true;
    return false;
}

static int empty_destination(const char *dest) {
    int r = mkdir_p_label(dest, 0755);
    if (r < 0)
        return log_debug_errno(r, "Failed to create destination directory %s: %m", dest);
    // Mounts left from an earlier use would otherwise stay underneath the new ones.
    r = umount_recursive_full(dest, 0, nullptr);
    return r < 0 ? log_debug_errno(r, "Failed to umount under destination directory %s: %m", dest) : 0;
}

// Compares the release data in the tree mounted at root with the host's. A mismatch, which the
// validation reports as 0, becomes -ESTALE here, so that 0 means a fitting extension.
static int check_extension(const char *root, const char *name, const HostRelease &host, bool relaxed) {
    if (!name)
        return log_debug_errno(synthetic_errno(EINVAL),
                               "An image without a valid name can't be an extension.");
    OwnedStrings release;
    ImageClass kind = IMAGE_SYSEXT;
    int r = load_extension_release_pairs(root, kind, name, relaxed, Out(release));
    // Only when there is no sysext data is the image tried as a confext; other errors end the
    // search. The assignment inside the call matters later: kind decides whether sysext_level or
    // confext_level of the host is compared.
    if (r == -ENOENT)
        r = load_extension_release_pairs(root, kind = IMAGE_CONFEXT, name, relaxed, Out(release));
    if (r < 0)
        return log_debug_errno(r, "Failed to parse image %s extension-release metadata: %m", name);
    r = extension_release_validate(name, host.id, host.version_id,
                                   kind == IMAGE_SYSEXT ? host.sysext_level : host.confext_level, host.scope,
                                   release.get(), kind);
    if (r == 0)
        return log_debug_errno(synthetic_errno(ESTALE),
                               "Image %s extension-release metadata does not match the root's", name);
    return r < 0 ? log_debug_errno(
                       r,
                       "Failed to compare image %s extension-release metadata with the root's os-release: %m",
                       name)
                 : 0;
}

int verity_dissect_and_mount(int src_fd, const char *src, const char *dest, const MountOptions *options,
                             const ImagePolicy *image_policy, const char *required_host_os_release_id,
                             const char *required_host_os_release_version_id,
                             const char *required_host_os_release_sysext_level,
                             const char *required_host_os_release_confext_level,
                             const char *required_sysext_scope, DissectedImage **ret_image) {
    check(src);
    // The release check reads files below dest, so asking for it without a destination is a
    // caller's mistake, as is an empty ID.
    check(!required_host_os_release_id || (*required_host_os_release_id && dest));
    const bool relaxed = relaxes_release_check(options);
    OwnedVeritySettings verity;
    const int r = verity_settings_load(&verity, src, nullptr, nullptr);
    if (r < 0)
        return log_debug_errno(r, "Failed to load root hash: %m");

    // The path in attached may point into this buffer, so it has to live as long as attached does.
    char opened[PROC_FD_PATH_MAX];
    AttachedImage attached{
        .path = src_fd >= 0 ? format_proc_fd_path(opened, src_fd) : src,
        // Who has the image open already is the service manager, which must not wait for long.
        .lock_op = src_fd >= 0 ? LOCK_EX | LOCK_NB : LOCK_EX,
        .verity = &verity,
        .options = options,
        .policy = image_policy,
        .flags = (verity.data_path ? DISSECT_IMAGE_NO_PARTITION_TABLE : DissectImageFlags{}) |
                 (relaxed ? DISSECT_IMAGE_RELAX_SYSEXT_CHECK : DissectImageFlags{}),
        .may_lack_table = !verity.data_path,
    };
    // The image is opened before the destination is emptied: if that fails, whatever is mounted at
    // dest stays there.
    TRY(attached_image_open(&attached));
    if (dest)
        TRY(empty_destination(dest));
    // Who doesn't mind that the image can't be used must not find a part of it there.
    OnExit unmount([&] {
        // Detaching works for mounts that are still busy, too. The guard is declared after
        // attached and therefore runs first, while attached still holds the devices. Its result is
        // dropped because the earlier error is the one to return.
        if (dest)
            (void) umount_recursive_full(dest, MNT_DETACH, nullptr);
    });
    TRY(attached_image_mount(&attached, dest));
    // The release files can only be read once the image is mounted. If they don't fit, the guard
    // is still armed and takes the mounts away again.
    if (required_host_os_release_id)
        TRY(check_extension(dest, attached.image->image_name,
                            {required_host_os_release_id, required_host_os_release_version_id,
                             required_host_os_release_sysext_level, required_host_os_release_confext_level,
                             required_sysext_scope},
                            relaxed));
    unmount.dismiss();
    // The image is handed over only after full success. On an error ret_image is left untouched
    // and attached keeps ownership.
    if (ret_image)
        *ret_image = attached.image.release();
    return 0;
}

// ---- For tools ----

int mount_image_privately_interactively(const char *image, const ImagePolicy *image_policy,
                                        DissectImageFlags flags, char **ret_directory, int *ret_dir_fd,
                                        LoopDevice **ret_loop_device) {
    // The path and the descriptor of the mount point are optional results, but the caller must
    // take the loop device, whose ownership passes to it at the end.
    check(image && ret_loop_device);
    OwnedVeritySettings verity;
    int r = verity_settings_load(&verity, image, nullptr, nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to load root hash data: %m");
    AttachedImage attached{
        .path = image,
        .open_flags = flags & DISSECT_IMAGE_DEVICE_READ_ONLY ? O_RDONLY : O_RDWR,
        .verity = &verity,
        .policy = image_policy,
        .flags = flags,
        .has_user = true,
    };
    TRY(attached_image_open(&attached));
    // This has to come before the mount, which would otherwise be made in the namespace the
    // process came from. An image that can't be opened fails earlier and leaves the process in its
    // old namespace.
    r = detach_mount_namespace();
    if (r < 0)
        return log_error_errno(r, "Failed to detach mount namespace: %m");
    r = mkdir_p_label(PRIVATE_ROOT, 0555);
    if (r < 0)
        return log_error_errno(r, "Failed to create mount point: %m");
    TRY(attached_image_mount(&attached, PRIVATE_ROOT));

    OwnedString directory;
    // The copy is made before the descriptor is opened because it can fail. Once the descriptor is
    // handed out nothing can fail any more, so an error never leaves the caller with only some of
    // the results.
    if (ret_directory)
        directory = TRY_NEW(OwnedString(strdup(PRIVATE_ROOT)));
    if (ret_dir_fd) {
        const int fd = open(PRIVATE_ROOT, O_DIRECTORY | O_CLOEXEC);
        if (fd < 0)
            return log_error_errno(errno, "Failed to open mount point directory: %m");
        *ret_dir_fd = fd;
    }
    if (ret_directory)
        *ret_directory = directory.release();
    *ret_loop_device = attached.loop.release();
    return 0;
}
