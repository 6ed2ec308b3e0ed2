/*
 * Creates, fills and frees the record of a disk image, and derives names for the device nodes that
 * belong to it. A file or a loop device takes the same path: an empty record named after the
 * image, then the sector size, then dissect_image(), which fills in the rest. Until the last step
 * the record belongs to a local owner, so a failure on the way frees it and the caller's pointer
 * stays untouched. The variants that warn send the result through dissect_log_error(), which turns
 * error codes into messages and lets success pass.
 */
#include "shared/images/dissected-images.h"

#include "basic/files/file-kinds.h"
#include "basic/files/release-files.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/disks/disk-encryption.h"
#include "shared/images/image-dissection.h"
#include "shared/images/image-probing.h"
#include "shared/images/import-names.h"

#include <fcntl.h>
#include <initializer_list>
#include <limits.h>

// ---- Records ----

void dissected_partition_done(DissectedPartition *p) {
    // Only the texts and the two descriptors are owned. Resetting the record afterwards leaves no
    // stale pointer or descriptor number behind, so it can be filled again or released a second
    // time.
    for (char *text :
         {p->fstype, p->node, p->label, p->decrypted_node, p->decrypted_fstype, p->mount_options})
        free(text);
    safe_close(p->mount_node_fd);
    safe_close(p->fsmount_fd);
    *p = DISSECTED_PARTITION_NULL;
}

// Without a path the image has no name. A name that is not valid is dropped and the image is used
// without one, but failing to get a file name out of the path is an error.
int dissected_image_new(const char *path, DissectedImage **ret) {
    check(ret);
    OwnedString name;
    if (path) {
        OwnedString filename;
        TRY(path_extract_filename(path, Out(filename)));
        TRY(raw_strip_suffixes(filename.get(), Out(name)));
        if (!image_name_is_valid(name.get())) {
            log_debug("Image name %s is not valid, ignoring.", name.get());
            name.reset();
        }
    }
    // Nothing after this allocation can fail, so the plain pointer can't leak.
    DissectedImage *m = TRY_NEW(allocate_zeroed<DissectedImage>());
    m->image_name = name.release();
    // Zero would claim that there is no init system, while nobody has looked yet.
    m->has_init_system = -1;
    // Zeroed memory isn't an empty partition: descriptor 0 is a real one, which
    // dissected_partition_done() would close, and partno must be -1.
    for (DissectedPartition &p : m->partitions)
        p = DISSECTED_PARTITION_NULL;
    *ret = m;
    return 0;
}

// Returns null so that a caller can clear its pointer in the same statement. The partitions go
// first because their descriptors keep devices in use; then the decrypted devices, and last the
// loop device that lies beneath them.
DissectedImage *dissected_image_unref(DissectedImage *m) {
    if (!m)
        return nullptr;
    for (DissectedPartition &p : m->partitions)
        dissected_partition_done(&p);
    decrypted_image_unref(m->decrypted_image);
    loop_device_unref(m->loop);
    free(m->image_name);
    free(m->hostname);
    for (strv list :
         {m->machine_info, m->os_release, m->initrd_release, m->confext_release, m->sysext_release})
        strv_free(list);
    free(m);
    return nullptr;
}

// The root partition is asked before /usr. A partition that was found but whose architecture is
// unknown (negative) is passed over, so /usr can still answer for it.
Architecture dissected_image_architecture(const DissectedImage *m) {
    for (const PartitionDesignator d : {PARTITION_ROOT, PARTITION_USR})
        if (m->partitions[d].found && m->partitions[d].architecture >= 0)
            return m->partitions[d].architecture;
    return _ARCHITECTURE_INVALID;
}

// ---- Names ----

int make_partition_devname(const char *whole_devname, uint64_t diskseq, int nr, DissectImageFlags flags,
                           char **ret) {
    // Partitions count from 1 and a negative number means the whole device, so 0 can only be a
    // caller's mistake.
    check(whole_devname && nr != 0 && ret);
    if (is_empty(whole_devname))
        return -EINVAL;
    // With the flag and sequence number 7, partition 2 becomes /dev/disk/by-diskseq/7-part2 and
    // the whole device /dev/disk/by-diskseq/7. A sequence number of 0 means there is none, and the
    // plain name is used. There a "p" parts the number from a name ending in a digit: partition 3
    // is /dev/sda3 but /dev/loop0p3. Looking at the last character relies on the name not being
    // empty.
    OwnedString name;
    if (flags & DISSECT_IMAGE_DISKSEQ_DEVNODE && diskseq != 0)
        name = nr < 0 ? format_text("/dev/disk/by-diskseq/%lu", diskseq)
                      : format_text("/dev/disk/by-diskseq/%lu-part%i", diskseq, nr);
    else if (nr < 0)
        name.reset(strdup(whole_devname));
    else
        name = format_text("%s%s%i", whole_devname,
                           is_digit(whole_devname[strlen(whole_devname) - 1]) ? "p" : "", nr);
    *ret = TRY_NEW(static_cast<OwnedString &&>(name)).release();
    return 0;
}

// From /dev/loop0p1 and the suffix "-verity" come the name loop0p1-verity and the node of that
// name in the device mapper's directory. Both results are set or neither is, as the last step that
// can fail comes before the first assignment.
int make_dm_name_and_node(const char *original_node, const char *suffix, char **ret_name, char **ret_node) {
    check(original_node && suffix && ret_name && ret_node);
    const char *slash = strrchr(original_node, '/'), *base = slash ? slash + 1 : original_node;
    // A path that ends in a slash leaves nothing to build a name from.
    if (is_empty(base))
        return -EINVAL;
    OwnedString name = TRY_NEW(strjoin(base, suffix));
    if (!filename_is_valid(name.get()))
        return -EINVAL;
    *ret_node = TRY_NEW(path_join(sym_crypt_get_dir(), name.get())).release();
    *ret_name = name.release();
    return 0;
}

// ---- From a file or a device ----

int dissect_image_file(const char *path, const VeritySettings *verity, const MountOptions *mount_options,
                       const ImagePolicy *image_policy, DissectImageFlags flags, DissectedImage **ret) {
    check(path);
    // The path may lead to anything. O_NONBLOCK keeps the open from hanging on a FIFO, and
    // O_NOCTTY keeps a terminal from becoming the controlling one, before the next check turns
    // such files away.
    const OwnedFd fd(open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    if (!fd)
        return -errno;
    TRY(fd_verify_regular(fd.get()));
    OwnedDissectedImage m;
    TRY(dissected_image_new(path, Out(m)));
    TRY(probe_sector_size(fd.get(), &m->sector_size));
    TRY(dissect_image(m.get(), fd.get(), path, verity, mount_options, image_policy, flags));
    // A caller that passes no pointer only learns whether the image can be dissected; the record
    // is freed on return.
    if (ret)
        *ret = m.release();
    return 0;
}

int dissect_loop_device(LoopDevice *loop, const VeritySettings *verity, const MountOptions *mount_options,
                        const ImagePolicy *image_policy, DissectImageFlags flags, DissectedImage **ret) {
    check(loop);
    OwnedDissectedImage m;
    // The backing file names the image better than a node such as /dev/loop0, which serves only
    // when no backing file is known.
    TRY(dissected_image_new(loop->backing_file ? loop->backing_file : loop->node, Out(m)));
    // The record takes its own reference, given back in dissected_image_unref(); the caller keeps
    // the one it had.
    m->loop = loop_device_ref(loop);
    m->sector_size = loop->sector_size;
    TRY(dissect_image(m.get(), loop->fd, loop->node, verity, mount_options, image_policy, flags));
    if (ret)
        *ret = m.release();
    return 0;
}

int dissect_image_file_and_warn(const char *path, const VeritySettings *verity,
                                const MountOptions *mount_options, const ImagePolicy *image_policy,
                                DissectImageFlags flags, DissectedImage **ret) {
    return dissect_log_error(
        LOG_ERR, dissect_image_file(path, verity, mount_options, image_policy, flags, ret), path, verity);
}

int dissect_loop_device_and_warn(LoopDevice *loop, const VeritySettings *verity,
                                 const MountOptions *mount_options, const ImagePolicy *image_policy,
                                 DissectImageFlags flags, DissectedImage **ret) {
    return dissect_log_error(LOG_ERR,
                             dissect_loop_device(loop, verity, mount_options, image_policy, flags, ret),
                             loop->backing_file ? loop->backing_file : loop->node, verity);
}

// Success is handed back without a message. The verity settings may be null, as they only add the
// path of the data to one of the messages.
int dissect_log_error(int log_level, int r, const char *name, const VeritySettings *verity) {
    check(log_level >= 0 && log_level <= 7 && name);
    switch (r) {
    case 0 ... INT_MAX:
        return r;
    case -EOPNOTSUPP:
        return log_full_errno(log_level, r,
                              "Dissecting images is not supported, compiled without blkid support.");
    case -ENOPKG:
        return log_full_errno(log_level, r,
                              "%s: Couldn't identify a suitable partition table or file system.", name);
    case -EADDRNOTAVAIL:
        return log_full_errno(log_level, r, "%s: No root partition for specified root hash found.", name);
    case -ENOTUNIQ:
        return log_full_errno(log_level, r, "%s: Multiple suitable root partitions found in image.", name);
    case -ENXIO:
        return log_full_errno(log_level, r, "%s: No suitable root partition found in image.", name);
    case -EPROTONOSUPPORT:
        return log_full_errno(
            log_level, r,
            "Device '%s' is a loopback block device with partition scanning turned off, please turn "
            "it on.",
            name);
    case -ENOTBLK:
        return log_full_errno(log_level, r, "%s: Image is not a block device.", name);
    case -EBADR:
        return log_full_errno(
            log_level, r,
            "Combining partitioned images (such as '%s') with external Verity data (such as '%s') not "
            "supported. (Consider setting $CORVANE_DISSECT_VERITY_SIDECAR=0 to disable automatic "
            "discovery of external Verity data.)",
            name, or_none(verity ? verity->data_path : nullptr));
    case -ERFKILL:
        return log_full_errno(log_level, r, "%s: image does not match image policy.", name);
    case -ENOMSG:
        return log_full_errno(log_level, r, "%s: no suitable partitions found.", name);
    case -ENOMEDIUM:
        return log_full_errno(log_level, r,
                              "%s: The image does not pass os-release/extension-release validation.", name);
    default:
        return log_full_errno(log_level, r, "%s: cannot dissect image: %m", name);
    }
}
