/*
 * Reads host name, machine ID and release data out of an image and stores them in its Image
 * object. A shared lock is held throughout, and the type of the image decides whether its files
 * are read directly or the disk is dissected first. Both ways gather everything in a separate
 * object and swap it in as the last step, so a failure leaves the earlier metadata as it was.
 */
#include "shared/images/image-metadata.h"

#include "basic/files/environment-files.h"
#include "basic/files/regular-files.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/images/attached-image.h"
#include "shared/images/extension-release.h"
#include "shared/images/image-locks.h"
#include "shared/machine/host-name.h"

#include <fcntl.h>
#include <utility>

// The other one gets what was known before, and frees it.
template <typename Found> static void take_metadata(Image *i, Found *found) {
    std::swap(i->hostname, found->hostname);
    std::swap(i->machine_id, found->machine_id);
    std::swap(i->machine_info, found->machine_info);
    std::swap(i->os_release, found->os_release);
    std::swap(i->sysext_release, found->sysext_release);
    std::swap(i->confext_release, found->confext_release);
}

// ---- Trees of files: whatever is missing stays empty ----

static void read_file(const Image *i, const char *path, auto read, const char *problem) {
    // The path is resolved with the image as root, so a symlink in it can't lead to the host's
    // file. A missing file is passed over silently, and other failures are only logged, so one bad
    // file doesn't spoil the rest.
    OwnedStream f;
    int r = fopen_regular(path, i->path, CHASE_PREFIX_ROOT, nullptr, Out(f));
    if (r == -ENOENT)
        return;
    if (r < 0)
        log_debug_errno(r, "Failed to chase %s in image %s: %m", path, i->name);
    else if ((r = read(f.get())) < 0)
        log_debug_errno(r, "Failed to %s %s: %m", problem, i->name);
}

// A negative class asks for the release file of a whole system, which has no extension name to
// match. For the extension classes the name of the image is passed along.
static void read_release(const Image *i, ImageClass image_class, const char *file, strv *ret) {
    const char *extension = image_class < 0 ? nullptr : i->name;
    const int r = load_extension_release_pairs(i->path, image_class, extension, false, ret);
    if (r < 0)
        log_debug_errno(r, "Failed to read %s in image, ignoring: %m", file);
}

static int read_tree(Image *i) {
    // Only system extensions are tested for content that belongs to the host, and this happens
    // before anything is read.
    if (i->image_class == IMAGE_SYSEXT && TRY(extension_has_forbidden_content(i->path)) > 0)
        return log_debug_errno(synthetic_errno(ENOMEDIUM), "Conflicting content found in image %s, refusing.",
                               i->name);

    // The scratch object holds one reference, its owner's. After the swap it carries the old
    // values and takes them along when it goes.
    const OwnedImage found(TRY_NEW(allocate_zeroed<Image>()));
    found->n_ref = 1;
    read_file(
        i, "/etc/hostname", [&](FILE *f) { return read_etc_hostname_stream(f, &found->hostname); },
        "read /etc/hostname of image");
    const int r = id128_get_machine(i->path, &found->machine_id);
    if (r < 0)
        log_debug_errno(r, "Failed to read machine ID in image %s, ignoring: %m", i->name);
    read_file(
        i, "/etc/machine-info",
        [&](FILE *f) { return load_env_file_pairs(f, "machine-info", &found->machine_info); },
        "parse machine-info data of");
    read_release(i, _IMAGE_CLASS_INVALID, "os-release", &found->os_release);
    read_release(i, IMAGE_SYSEXT, "sysext-release", &found->sysext_release);
    read_release(i, IMAGE_CONFEXT, "confext-release", &found->confext_release);
    // Empty fields are swapped in too, so a host name that has vanished from the tree doesn't
    // linger from an earlier read.
    take_metadata(i, found.get());
    return 0;
}

// ---- Disk images ----

static int read_disk(Image *i, const ImagePolicy *policy) {
    AttachedImage disk{
        .path = i->path,
        .open_flags = O_RDONLY,
        .lock_op = LOCK_SH, // nothing is checked
        .policy = policy,
        .flags = DISSECT_IMAGE_READ_ONLY | DISSECT_IMAGE_GENERIC_ROOT | DISSECT_IMAGE_REQUIRE_ROOT |
                 DISSECT_IMAGE_USR_NO_ROOT | DISSECT_IMAGE_RELAX_VAR_CHECK,
    };
    // Dissecting fills disk.image, which the next step needs. The metadata is then taken only from
    // an image that validates as a system or an extension.
    TRY(attached_image_dissect(&disk));
    TRY(dissected_image_acquire_metadata(disk.image.get(),
                                         DISSECT_IMAGE_VALIDATE_OS | DISSECT_IMAGE_VALIDATE_OS_EXT));
    take_metadata(i, disk.image.get());
    return 0;
}

int image_read_metadata(Image *i, const ImagePolicy *image_policy) {
    check(i);
    OwnedLockFile global, local;
    // With LOCK_NB, an image that somebody else is changing makes this fail at once instead of
    // waiting. Both locks last until the function returns.
    TRY(image_path_lock(i->path, LOCK_SH | LOCK_NB, &global, &local));
    switch (i->type) {
    case IMAGE_DIRECTORY:
    case IMAGE_SUBVOLUME:
        TRY(read_tree(i));
        break;
    case IMAGE_RAW:
    case IMAGE_BLOCK:
        TRY(read_disk(i, image_policy));
        break;
    default:
        return -EOPNOTSUPP;
    }
    // Reached only after a complete read; after an error the flag keeps its former value, as the
    // fields do.
    i->metadata_valid = true;
    return 0;
}
