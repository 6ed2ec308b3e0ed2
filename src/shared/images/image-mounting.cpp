/*
 * Mounts the partitions of a dissected image, either below a directory or as detached mounts that
 * are kept with the partitions for a later call. The root, or an empty tmpfs for it, comes first,
 * then "/usr", then the validation of the tree, and after that the other partitions with the boot
 * ones last. For each partition a place is found, type and policy are checked, fsck may run and
 * options are picked; a file system already mounted the other way around is shared instead.
 * Failures travel up as distinct error codes, which the warning variant turns into messages.
 */
#include "basic/files/directory-entries.h"
#include "basic/files/directory-making.h"
#include "basic/files/executable-search.h"
#include "basic/files/mount-points.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/release-files.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/disks/file-system-resizing.h"
#include "shared/images/dissected-images.h"
#include "shared/images/extension-release.h"
#include "shared/mounts/mapped-mounts.h"
#include "shared/mounts/mount-attributes.h"
#include "shared/mounts/mount-descriptors.h"
#include "shared/mounts/mounting.h"

#include <endian.h>
#include <fcntl.h>
#include <initializer_list>
#include <limits.h>
#include <linux/fs.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

// What fsck says with its exit status.
constexpr int FSCK_REBOOT = 2, FSCK_UNCORRECTED = 4, FSCK_OPERATION_FAILED = 8;

// ---- Types and options ----

int dissect_fstype_ok(const char *fstype) {
    check(fstype);
    const char *allowed = secure_getenv("CORVANE_DISSECT_FILE_SYSTEMS");
    // The environment variable replaces the built-in list as a whole. The colons at both ends let
    // every entry be found as a whole word: ":ext:" does not match inside ":ext4:".
    const OwnedString list =
        TRY_NEW(strjoin(":", allowed ? allowed : "btrfs:erofs:ext4:f2fs:squashfs:vfat:xfs", ":"));
    const OwnedString word = TRY_NEW(strjoin(":", fstype, ":"));
    // An empty type, or one with a colon such as "ext4:f2fs", could match across entries, so both
    // are ruled out before the search.
    const bool ok = *fstype && !strchr(fstype, ':') && strstr(list.get(), word.get());
    if (!ok)
        log_debug("File system type '%s' is not allowed to be mounted as result of automatic dissection.",
                  fstype);
    return ok;
}

int partition_pick_mount_options(PartitionDesignator d, const char *fstype, bool rw, bool discard,
                                 char **ret_options, unsigned long *ret_ms_flags) {
    check(ret_options);
    const bool is_boot = d == PARTITION_ESP || d == PARTITION_XBOOTLDR;
    // Device nodes in an image are not honoured on any partition.
    unsigned long flags = MS_NODEV | (rw ? 0 : MS_RDONLY);
    if (is_boot)
        flags |= MS_NOSUID | MS_NOEXEC | (ms_nosymfollow_supported() ? MS_NOSYMFOLLOW : 0);
    else if (d == PARTITION_TMP)
        flags |= MS_NOSUID;

    OwnedString options;
    const auto add = [&](const char *option) {
        return strextend_with_separator(InOut(options), ",", option) ? 0 : -ENOMEM;
    };
    // The boot loader's files are nobody else's business.
    if (is_boot && (!fstype || fstype_can_umask(fstype)))
        TRY(add("umask=0077"));
    // A read-only mount alone may still replay the journal and so write to the disk.
    if (!rw && fstype && fstype_can_norecovery(fstype))
        TRY(add("norecovery"));
    if (discard && fstype && fstype_can_discard(fstype))
        TRY(add("discard"));
    // Without a place for the flags, they all go into the text. A writable PARTITION_TMP without
    // discard gives "rw,nodev,nosuid,exec". With a place for them, the text holds only what has no
    // flag, and may be null.
    if (!ret_ms_flags) {
        TRY(add(flags & MS_RDONLY ? "ro" : "rw"));
        TRY(add("nodev"));
        TRY(add(flags & MS_NOSUID ? "nosuid" : "suid"));
        TRY(add(flags & MS_NOEXEC ? "noexec" : "exec"));
        if (flags & MS_NOSYMFOLLOW)
            TRY(add("nosymfollow"));
    } else
        *ret_ms_flags = flags;
    *ret_options = options.release();
    return 0;
}

// Also a partition of one.
static int is_loop_device(const char *path) {
    struct stat status;
    if (stat(path, &status) < 0)
        return -errno;
    if (!S_ISBLK(status.st_mode))
        return -ENOTBLK;
    // In sysfs a loop device has a "loop" directory. The directory of a partition lies inside that
    // of its disk, so for a partition the same directory is found one level up.
    for (const char *place : {"", "../"}) {
        const OwnedString folder = TRY_NEW(
            format_text("/sys/dev/block/%u:%u/%sloop/", major(status.st_rdev), minor(status.st_rdev), place));
        if (access(folder.get(), F_OK) >= 0)
            return 1;
        // Only a missing directory means "no"; other errors are passed on.
        if (errno != ENOENT)
            return -errno;
    }
    return 0;
}

static bool is_writable(int node_fd) {
    int read_only = 0;
    // If the device can't be asked, it counts as writable, and a later step has to find out
    // otherwise.
    return ioctl(node_fd, BLKROGET, &read_only) < 0 || !read_only;
}

// Somewhere, maybe in another mount namespace.
static bool is_mounted(const char *node) {
    // On a block device, O_EXCL without O_CREAT fails with EBUSY while a file system on it is
    // mounted. Other failures to open say nothing about that and count as not mounted.
    const OwnedFd fd(open(node, O_RDONLY | O_EXCL | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    return !fd && errno == EBUSY;
}

static int run_fsck(int node_fd, const char *fstype, const LoopDevice *loop) {
    const ProcFdPath path(node_fd);
    if (is_mounted(path)) // it was checked then, and would be damaged now
        return 0;
    int r = fsck_exists_for_fstype(fstype);
    if (r < 0)
        log_debug_errno(r, "Couldn't determine whether fsck for %s exists, proceeding anyway.", fstype);
    else if (r == 0) {
        log_debug("Not checking partition %s, as fsck for %s does not exist.", path.text, fstype);
        return 0;
    }
    // Should this process end, the device stays locked as long as the check goes on.
    const int kept[] = {node_fd, loop ? loop->lock_fd : -EBADF};
    // The path given to fsck refers to node_fd, so that descriptor has to stay open in the child
    // and across exec, which FORK_CLOEXEC_OFF provides. Without a loop device only the first entry
    // of the array is passed.
    pid_t child = 0;
    r = safe_fork_full("(fsck)", nullptr, kept, kept[1] >= 0 ? 2 : 1,
                       FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_RLIMIT_NOFILE_SAFE |
                           FORK_DEATHSIG_SIGTERM | FORK_REARRANGE_STDIO | FORK_CLOEXEC_OFF,
                       &child);
    if (r == 0) {
        // If fsck can't be started, the child leaves with 8, which the parent logs and ignores, so
        // the mount still goes ahead.
        execlp("fsck", "fsck", "-aT", path.text, nullptr);
        log_debug_errno(errno, "Failed to execl() fsck: %m");
        _exit(FSCK_OPERATION_FAILED);
    }
    if (r > 0)
        r = wait_for_terminate_and_check("fsck", child, {});
    if (r < 0)
        return log_debug_errno(r, "Failed to fork off fsck: %m");
    // The status is a set of bits. 1 passes quietly and 8 is ignored, but 4, or 12 as 8 and 4
    // together, ends in -EUCLEAN.
    if ((r & ~1) != 0) { // 1: everything was put right
        log_debug("fsck failed with exit status %i.", r);
        if (r & (FSCK_REBOOT | FSCK_UNCORRECTED))
            return log_debug_errno(synthetic_errno(EUCLEAN), "File system is corrupted, refusing.");
        log_debug("Ignoring fsck error.");
    }
    return 0;
}

// Whether the journal holds what the file system lacks: after a power cut, or while another machine writes.
// -EOPNOTSUPP: only the kernel can tell.
static int has_full_journal(const char *node, const char *fstype) {
    static constexpr struct {
        const char *fstype;
        off_t place;
        uint64_t bits;
    } marks[] = {{"ext4", 1024 + 96, 4},             // the feature "needs recovery"
                 {"btrfs", 65536 + 96, UINT64_MAX}}; // where the log is
    for (const auto &mark : marks)
        if (streq(fstype, mark.fstype)) {
            // Eight bytes are read for either type and the mask picks what counts: one bit for
            // ext4, the whole number for btrfs. A field of 6 has the ext4 bit set, since 6 & 4 is
            // 4, while 2 does not. A failed open ends in -EIO too, because reading from the
            // invalid descriptor fails.
            uint64_t field;
            const OwnedFd fd(open(node, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
            const ssize_t n = pread(fd.get(), &field, sizeof field, mark.place);
            return n == sizeof field ? (le64toh(field) & mark.bits) != 0 : -EIO;
        }
    return -EOPNOTSUPP;
}

// Others have mounted it for reading only while this one writes, or the other way around. They share the file
// system, for a mount can be read-only by itself.
static int share_file_system(const char *node, const char *fstype, unsigned long flags, const char *options,
                             int userns_fd) {
    OwnedString rest;
    // Options in the text that are really flags, such as "ro", are moved into the flags first, so
    // the test of MS_RDONLY below sees what was finally asked for.
    TRY(mount_option_mangle(options, flags, &flags, Out(rest)));
    // The kernel answers EBUSY when a file system is already mounted with the opposite read-only
    // state. Asking for that opposite state joins the existing one; the wanted state is then set
    // on the new mount.
    OwnedFd mount(TRY(make_fsmount(LOG_DEBUG, node, fstype, flags ^ MS_RDONLY, rest.get(), userns_fd)));
    mount_attr change = {};
    // The file system stays writable for the others, and only this mount is made read-only.
    if (flags & MS_RDONLY)
        change.attr_set = MOUNT_ATTR_RDONLY;
    else {
        // Only a definite yes stops here; a type that can't be judged, or a failed read, goes on
        // to the kernel.
        if (has_full_journal(node, fstype) > 0) // left out, it would overwrite later what is written now
            return log_warning_errno(synthetic_errno(EBUSY), "The disk is mounted for reading, without what "
                                                             "its journal holds since it was cut off. It can "
                                                             "be written to once that mount has gone.");
        // The file system itself is still read-only, so it has to be switched over before clearing
        // the attribute of the mount can have any effect.
        const OwnedFd file_system(fspick(mount.get(), "", FSPICK_CLOEXEC | FSPICK_EMPTY_PATH));
        if (!file_system || fsconfig(file_system.get(), FSCONFIG_SET_FLAG, "rw", nullptr, 0) < 0 ||
            fsconfig(file_system.get(), FSCONFIG_CMD_RECONFIGURE, nullptr, nullptr, 0) < 0)
            return -errno;
        change.attr_clr = MOUNT_ATTR_RDONLY;
    }
    return mount_setattr(mount.get(), "", AT_EMPTY_PATH, &change, sizeof change) < 0 ? -errno
                                                                                     : mount.release();
}

// ---- An image below a directory, or as mounts without a place ----

namespace {

// The settings of one mounting run. The image, the path and a user namespace passed in are
// borrowed and have to outlive the object. run() may point userns_fd_ at a namespace that is
// closed when it returns, so one object serves for one run.
class ImageMount {
public:
    ImageMount(DissectedImage *image, const char *where, uid_t uid_shift, uid_t uid_range, int userns_fd,
               DissectImageFlags flags)
        : m_(image), where_(where), uid_shift_(uid_shift), uid_range_(uid_range), userns_fd_(userns_fd),
          flags_(flags) {}

    int run();

private:
    bool maps_users() const {
        // An invalid shift asks for no mapping, and shift 0 over the full range would map each
        // user to itself. A shift of 65536, or shift 0 with a range of 65536, does need one.
        return uid_is_valid(uid_shift_) && (uid_shift_ != 0 || uid_range_ != UINT32_MAX);
    }
    int uid_gid_options(OwnedString &options) const {
        return strextendf_with_separator(InOut(options), ",", "uid=%u,gid=%u", uid_shift_, uid_shift_);
    }
    int place(const char *directory, OwnedString &ret) const;
    int mount_file_system(PartitionDesignator d, const char *target);
    int mount(PartitionDesignator d, const char *directory); // 1: mounted
    int mount_empty_root();
    int validate();
    int is_available(const char *path, bool missing_ok);
    int mount_boot_partitions();

    DissectedImage *m_;
    const char *where_;
    uid_t uid_shift_, uid_range_;
    int userns_fd_;
    DissectImageFlags flags_;
};

} // namespace

// Where a partition goes; nothing when it is to have no place.
int ImageMount::place(const char *directory, OwnedString &ret) const {
    // The empty result tells mount_file_system() to make a detached mount.
    if (!where_)
        return 0;
    if (directory) {
        // On a read-only tree the directory can't be created but may exist already, so chase()
        // below has the last word.
        const int r = mkdir_p_root(where_, directory, uid_shift_, uid_shift_, 0755, nullptr);
        if (r < 0 && r != -EROFS)
            return r;
        // Resolving below where_ keeps a symlink in the image, say for "/home", from leading the
        // mount to a place on the host.
        return chase(directory, where_, CHASE_PREFIX_ROOT, Out(ret), nullptr);
    }
    if (flags_ & DISSECT_IMAGE_MKDIR)
        TRY(mkdir_p(where_, 0755));
    ret = TRY_NEW(OwnedString(strdup(where_)));
    return 0;
}

int ImageMount::mount_file_system(PartitionDesignator d, const char *target) {
    DissectedPartition &p = m_->partitions[d];
    // Once decrypted, the type of the inner file system counts; "crypto_LUKS" further down
    // therefore means that nobody has unlocked the partition.
    const char *fstype = p.decrypted_node ? p.decrypted_fstype : p.fstype;
    if (!fstype)
        return -EAFNOSUPPORT;
    if (streq(fstype, "crypto_LUKS"))
        return -EUNATCH;
    // One bit in common is enough, and demanded being zero asks for nothing.
    if (p.demanded && !(p.demanded & p.protection))
        return log_debug_errno(
            synthetic_errno(ERFKILL),
            "Partition %s isn't protected the way that the image policy demands, refusing.",
            partition_designator_to_string(d));
    if (TRY(dissect_fstype_ok(fstype)) == 0)
        return -EIDRM;

    const ProcFdPath node(p.mount_node_fd);
    // The image may lie where nobody can write to it.
    const bool writable = p.rw && is_writable(p.mount_node_fd);
    const bool rw = writable && !(flags_ & DISSECT_IMAGE_MOUNT_READ_ONLY);
    const bool discard = flags_ & DISSECT_IMAGE_DISCARD ||
                         (flags_ & DISSECT_IMAGE_DISCARD_ON_LOOP && is_loop_device(p.node) > 0);
    const bool grow = rw && p.growfs && flags_ & DISSECT_IMAGE_GROWFS;
    // This has to come before the mount, as fsck repairs the disk directly. A partition that is
    // only read is not checked.
    if (rw && flags_ & DISSECT_IMAGE_FSCK)
        TRY(run_fsck(p.mount_node_fd, fstype, m_->loop));

    // Who only reads leaves the disk as it is. But those that may write to it later share the file system,
    // and need its journal.
    const bool takes_journal = rw || (writable && has_full_journal(node, fstype) == 0);
    unsigned long ms_flags = 0;
    OwnedString options;
    TRY(partition_pick_mount_options(d, fstype, takes_journal, discard, Out(options), &ms_flags));
    ms_flags |= rw ? 0 : MS_RDONLY;
    int userns_fd = userns_fd_;
    // These file systems take the owner from the options. Mapping the mount as well would shift
    // the users twice, so the namespace is dropped.
    if (maps_users() && fstype_can_uid_gid(fstype)) {
        TRY(uid_gid_options(options));
        userns_fd = -EBADF;
    }
    if (!is_empty(p.mount_options) && !strextend_with_separator(InOut(options), ",", p.mount_options))
        return -ENOMEM;

    const auto share = [&] { return share_file_system(node, fstype, ms_flags, options.get(), userns_fd); };
    // Detached: the descriptor stays in the partition, and a later run with a directory attaches
    // it. Growing is an extra here, and its failure doesn't undo the mount.
    if (!target) {
        const int fd = make_fsmount(LOG_DEBUG, node, fstype, ms_flags, options.get(), userns_fd);
        p.fsmount_fd = TRY(fd == -EBUSY ? share() : fd);
        if (grow)
            fs_grow(node, p.fsmount_fd, nullptr);
        return 1;
    }
    const int r = mount_nofollow_verbose(LOG_DEBUG, node, target, fstype, ms_flags, options.get());
    // The shared mount already has the user namespace applied, so this branch returns before the
    // remapping below. If it can't be attached, the caller still hears of the original -EBUSY.
    if (r == -EBUSY) {
        const OwnedFd shared(TRY(share()));
        return mount_exchange_graceful(shared.get(), target, false) < 0 ? -EBUSY : 1;
    }
    TRY(r);
    if (grow)
        fs_grow(node, -EBADF, target);
    // The mount call above has no way to take a user namespace, so the mapping is applied to the
    // finished mount.
    if (userns_fd >= 0) {
        char *paths[] = {const_cast<char *>(target), nullptr};
        TRY(remount_idmap_fd(paths, userns_fd));
    }
    return 1;
}

int ImageMount::mount(PartitionDesignator d, const char *directory) {
    const DissectedPartition &p = m_->partitions[d];
    // Nothing is left to do for a partition that is absent, that has neither a node nor a mount,
    // or whose detached mount exists while no directory is given. The 0 matters to
    // mount_boot_partitions(), which takes it as "not mounted".
    if (!p.found || (p.fsmount_fd < 0 ? p.mount_node_fd < 0 : !where_))
        return 0;
    OwnedString target;
    if (p.fsmount_fd < 0) {
        TRY(place(directory, target));
        return mount_file_system(d, target.get());
    }
    TRY(place(directory, target));
    // The detached mount may come from an earlier run with other flags, so read-only is added here
    // before it becomes visible at its target.
    int r =
        add_mount_attributes(p.fsmount_fd, flags_ & DISSECT_IMAGE_MOUNT_READ_ONLY ? MS_RDONLY : 0, -EBADF);
    if (r >= 0)
        r = mount_exchange_graceful(p.fsmount_fd, target.get(),
                                    flags_ & DISSECT_IMAGE_TRY_ATOMIC_MOUNT_EXCHANGE);
    return r < 0 ? log_debug_errno(r, "Failed to mount image on '%s': %m", target.get()) : 1;
}

// For a system that is all below "/usr".
int ImageMount::mount_empty_root() {
    OwnedString target, options;
    TRY(place(nullptr, target));
    options = TRY_NEW(copy_text("mode=0755")); // otherwise everybody may write to it
    if (maps_users())
        TRY(uid_gid_options(options));
    return mount_nofollow_verbose(LOG_DEBUG, "rootfs", target.get(), "tmpfs", MS_NODEV, options.get());
}

int ImageMount::validate() {
    // Either kind of tree will do when both flags are set: a full system ends the search,
    // otherwise the extension classes are tried in turn. Without an image name there is nothing to
    // match an extension against, and the result is -ENOMEDIUM.
    if (flags_ & DISSECT_IMAGE_VALIDATE_OS &&
        TRY(path_is_extension_tree(_IMAGE_CLASS_INVALID, where_, nullptr, false)) > 0)
        return 0;
    if (flags_ & DISSECT_IMAGE_VALIDATE_OS_EXT && m_->image_name) {
        if (TRY(extension_has_forbidden_content(where_)) > 0)
            return -ENOMEDIUM;
        for (const ImageClass kind : {IMAGE_SYSEXT, IMAGE_CONFEXT})
            if (TRY(path_is_extension_tree(kind, where_, m_->image_name,
                                           flags_ & DISSECT_IMAGE_RELAX_SYSEXT_CHECK)) > 0)
                return 0;
    }
    return -ENOMEDIUM;
}

// Gives 1 for a directory that can be mounted on without hiding anything, and 0 for one with
// content or for something that is no directory. missing_ok is the answer for a path that doesn't
// exist, which place() would create.
int ImageMount::is_available(const char *path, bool missing_ok) {
    OwnedString found;
    int r = chase(path, where_, CHASE_PREFIX_ROOT, Out(found), nullptr);
    if (r == -ENOENT)
        return missing_ok;
    if (r < 0)
        return log_debug_errno(r, "Failed to chase \"%s\": %m", path);
    r = dir_is_empty_at(AT_FDCWD, found.get(), false);
    if (r == -ENOTDIR)
        return 0;
    return r < 0 ? log_debug_errno(r, "Failed to check directory \"%s\": %m", found.get()) : r;
}

int ImageMount::mount_boot_partitions() {
    bool boot_is_free = !where_ || TRY(is_available("/boot", true)) > 0;
    // From here on the variable also says that no XBOOTLDR partition took "/boot".
    if (boot_is_free)
        boot_is_free = TRY(mount(PARTITION_XBOOTLDR, "/boot")) == 0;
    if (!m_->partitions[PARTITION_ESP].found)
        return 0;
    const char *place = "/boot";
    // The ESP gets "/boot" only if that exists, is empty and is still free. With an XBOOTLDR
    // partition mounted there it moves to "/efi"; with an ESP alone and no "/boot" in the image,
    // it goes to "/efi" as well.
    if (where_ && !(boot_is_free && TRY(is_available("/boot", false)) > 0)) {
        // When "/efi" has content too, the ESP is left out, which is not an error.
        if (TRY(is_available("/efi", true)) == 0)
            return 0;
        place = "/efi";
    }
    TRY(mount(PARTITION_ESP, place));
    return 0;
}

int ImageMount::run() {
    // Validation looks at files below where_, so detached mounts can't be validated.
    const bool validates = flags_ & (DISSECT_IMAGE_VALIDATE_OS | DISSECT_IMAGE_VALIDATE_OS_EXT);
    if (!where_ && validates)
        return -EOPNOTSUPP;
    if (!m_->partitions[PARTITION_ROOT].found &&
        !(m_->partitions[PARTITION_USR].found && flags_ & DISSECT_IMAGE_USR_NO_ROOT))
        return -ENXIO;
    OwnedFd own_userns;
    // A namespace from the caller takes precedence. The one made here lives in this function, long
    // enough for all the mounts below.
    if (userns_fd_ < 0 && maps_users() && flags_ & DISSECT_IMAGE_MOUNT_IDMAPPED) {
        own_userns.reset(
            TRY(make_userns(uid_shift_, uid_range_, UID_INVALID, REMOUNT_IDMAP_SHIFT_HOST_ROOT)));
        userns_fd_ = own_userns.get();
    }

    if (!(flags_ & DISSECT_IMAGE_MOUNT_NON_ROOT_ONLY)) {
        TRY(mount(PARTITION_ROOT, nullptr));
        // The tmpfs has to be there before the next step, which creates "/usr" in it.
        if (!m_->partitions[PARTITION_ROOT].found && where_)
            TRY(mount_empty_root());
        TRY(mount(PARTITION_USR, "/usr"));
        // The release files may lie in "/usr", so validation waits for that mount, and a bad image
        // is turned down before its other partitions are touched.
        if (validates)
            TRY(validate());
    }
    // Together with DISSECT_IMAGE_MOUNT_NON_ROOT_ONLY above, this lets a caller split the work
    // into two calls.
    if (flags_ & DISSECT_IMAGE_MOUNT_ROOT_ONLY)
        return 0;
    TRY(mount(PARTITION_HOME, "/home"));
    TRY(mount(PARTITION_SRV, "/srv"));
    // "/var" goes before "/var/tmp", or it would cover the mount below it.
    TRY(mount(PARTITION_VAR, "/var"));
    TRY(mount(PARTITION_TMP, "/var/tmp"));
    return mount_boot_partitions();
}

int dissected_image_mount(DissectedImage *m, const char *where, uid_t uid_shift, uid_t uid_range,
                          int userns_fd, DissectImageFlags flags) {
    check(m);
    return ImageMount(m, where, uid_shift, uid_range, userns_fd, flags).run();
}

int dissected_image_mount_and_warn(DissectedImage *m, const char *where, uid_t uid_shift, uid_t uid_range,
                                   int userns_fd, DissectImageFlags flags) {
    const int r = dissected_image_mount(m, where, uid_shift, uid_range, userns_fd, flags);
    // The messages rely on the codes the functions above choose: -EIDRM for a type that isn't
    // allowed, -EUNATCH for a locked partition, -ENXIO when there is no usable root. The code
    // itself is handed on unchanged, so callers can still tell the cases apart.
    switch (r) {
    case 0 ... INT_MAX:
        return r;
    case -ENXIO:
        return log_error_errno(r, "Not root file system found in image.");
    case -ENOMEDIUM:
        return log_error_errno(r, "No suitable os-release/extension-release file in image found.");
    case -EUNATCH:
        return log_error_errno(r, "Encrypted file system discovered, but decryption not requested.");
    case -EUCLEAN:
        return log_error_errno(r, "File system check on image failed.");
    case -EBUSY:
        return log_error_errno(r, "File system already mounted elsewhere.");
    case -EAFNOSUPPORT:
        return log_error_errno(r, "File system type not supported or not known.");
    case -ERFKILL:
        return log_error_errno(r, "Image is not protected the way that its policy demands.");
    case -EIDRM:
        return log_error_errno(r, "File system is too uncommon, refused.");
    default:
        return log_error_errno(r, "Failed to mount image: %m");
    }
}
