/*
 * Finds the directory where the ESP or the XBOOTLDR partition is mounted and, unless the checks
 * are relaxed, confirms from the partition table that the right partition lies behind it. The
 * public functions go through find_partition(), which takes the caller's path first, then a
 * directory named in the environment, then the usual places. verify() examines a given path or one
 * usual place, from the mount down to the device. Its flags travel down the chain and decide
 * whether a mismatch is an error or just a reason to try the next place. Results gather in a
 * Partition, and callers get them only after everything succeeded.
 */
#include "shared/boot-loader/boot-partitions.h"

#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/mount-ids.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/virtualization.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-device/device-names.h"
#include "libcorvane/cv-device/device.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/disks/block-devices.h"
#include "shared/disks/partition-probe.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/mounts/mounting.h"

#include <algorithm>
#include <fcntl.h>
#include <linux/magic.h>
#include <linux/stat.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

enum VerifyFlags : unsigned {
    VERIFY_SEARCHING = 1u << 0,    // one candidate of several: if it is something else, that's no error
    VERIFY_UNPRIVILEGED = 1u << 1, // ask the device database
    VERIFY_RELAXED = 1u << 2,      // don't look at the device
};
// The code below combines flags with | and |= and needs a VerifyFlags back; the built-in operators
// give a plain number, which doesn't convert to the enum.
CV_FLAGS(VerifyFlags);

namespace {

// is_type() compares these as 128-bit values with the type in a GPT entry. DOS tables have no such
// types; there read_xbootldr() looks for 0xea.
constexpr cv_id128_t ESP_TYPE = CV_ID128("c12a7328f81f11d2ba4b00a0c93ec93b"),
                     XBOOTLDR_TYPE = CV_ID128("bc13c2ff59e64262a352b275fd6f7172");

// What isn't read stays zero: number, start and size are filled for a checked ESP only, and uuid
// also stays null for an XBOOTLDR partition on a DOS table.
struct Partition {
    OwnedString path;
    uint32_t number = 0;
    uint64_t start = 0, size = 0;
    cv_id128_t uuid = {};
    dev_t device = 0;
};

} // namespace

// Logs and yields the error to return. In a search that is -EADDRNOTAVAIL, which is_passed_over()
// recognises, so the next place gets its turn; for a path the caller gave it is -ENODEV.
#define something_else(flags, ...)                                                                           \
    ((flags) &VERIFY_SEARCHING ? log_debug_errno(synthetic_errno(EADDRNOTAVAIL), __VA_ARGS__)                \
                               : log_error_errno(synthetic_errno(ENODEV), __VA_ARGS__))

// Quiet about what is to be expected.
static int level_of(VerifyFlags flags, int error) {
    // A missing place is normal only in a search, and a refusal only for an unprivileged caller.
    // So -EACCES with VERIFY_SEARCHING alone is still logged as an error.
    return (flags & VERIFY_SEARCHING && error == -ENOENT) ||
                   (flags & VERIFY_UNPRIVILEGED && ERRNO_IS_PRIVILEGE(error))
               ? LOG_DEBUG
               : LOG_ERR;
}

// ---- What the partition table says ----

namespace {

// The facts about a partition: from the device itself, or from the device database.
class PartitionFacts {
public:
    // Must succeed before any other method is used. Whether record_ is set afterwards tells get()
    // and sector_size() which source to ask. The file system matters to the device probe only, as
    // the database needs no probing.
    int open(dev_t device, VerifyFlags flags, bool with_file_system) {
        return flags & VERIFY_UNPRIVILEGED ? open_record(device) : open_device(device, with_file_system);
    }
    // NULL where it isn't known, with the reason in errno.
    const char *get(const char *name) const {
        const char *value = nullptr;
        if (!record_) {
            // An errno left by an earlier call must not pass for the reason. Where the probe sets
            // none, EIO stands in, because callers print errno and return it.
            errno = 0;
            value = probe_.value(name);
            errno = errno > 0 ? errno : EIO;
            return value;
        }
        char property[32];
        // The database has names of its own: TYPE becomes ID_FS_TYPE, and PART_ENTRY_SCHEME
        // becomes ID_PART_ENTRY_SCHEME. With 20 characters and the NUL, the latter is among the
        // longest asked for here and fits the 32 bytes.
        snprintf(property, sizeof property, "%s%s", streq(name, "TYPE") ? "ID_FS_" : "ID_", name);
        const int r = cv_device_get_property_value(record_.get(), property, &value);
        errno = -r;
        return r < 0 ? nullptr : value;
    }
    const char *node() const { return node_.get(); }
    int sector_size(uint32_t *ret) const {
        if (!record_)
            return blockdev_get_sector_size(fd_.get(), ret);
        // The kernel keeps the queue attributes at the whole disk, not at its partitions.
        cv_device *disk;
        TRY(block_device_get_whole_disk(record_.get(), &disk));
        return device_get_sysattr_unsigned(disk, "queue/logical_block_size", ret);
    }

private:
    int open_record(dev_t device) {
        const char *name;
        int r = cv_device_new_from_devnum(Out(record_), 'b', device);
        if (r < 0)
            return log_error_errno(r, "Failed to get block device for %u:%u: %m", major(device),
                                   minor(device));
        r = cv_device_get_devname(record_.get(), &name);
        if (r < 0)
            return log_error_errno(r, "Failed to get device node: %m");
        // A copy of its own lets node() work alike for both sources.
        node_.reset(strdup(name));
        return node_ ? 0 : log_oom();
    }
    int open_device(dev_t device, bool with_file_system) {
        int r = devname_from_devnum(S_IFBLK, device, Out(node_));
        if (r < 0)
            return log_error_errno(r, "Failed to get device path for %u:%u: %m", major(device),
                                   minor(device));
        // The descriptor is kept as a member because sector_size() asks it again after the
        // probing.
        fd_.reset(::open(node_.get(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
        r = fd_ ? probe_.open(fd_.get()) : -errno;
        if (r < 0)
            return log_error_errno(r, "Failed to open file system \"%s\": %m", node());
        // Only read_esp() wants the file system's type. read_xbootldr() goes by the partition
        // table alone.
        if (with_file_system)
            probe_.look_for_file_systems(BLKID_SUBLKS_TYPE);
        probe_.look_for_partitions();
        r = probe_.run();
        // Only a positive result leaves values for get(). -EUCLEAN stands for contradictory
        // findings and 0 for none; both become -ENODEV, which ends a search too.
        if (r == -EUCLEAN)
            return log_error_errno(synthetic_errno(ENODEV), "File system \"%s\" is ambiguous.", node());
        if (r == 0)
            return log_error_errno(synthetic_errno(ENODEV), "File system \"%s\" does not contain a label.",
                                   node());
        return r < 0 ? log_error_errno(r, "Failed to probe file system \"%s\": %m", node()) : 0;
    }

    PartitionProbe probe_;
    OwnedFd fd_;
    OwnedDevice record_;
    OwnedString node_;
};

} // namespace

// A text that can't be parsed counts as another type, not as a failure of its own.
static bool is_type(const char *text, cv_id128_t type) {
    cv_id128_t id;
    return cv_id128_from_string(text, &id) >= 0 && cv_id128_equal(id, type);
}

// Called once the partition's type has matched. A missing or malformed UUID is therefore logged as
// an error even during a search.
static int read_uuid(const PartitionFacts &facts, cv_id128_t *ret) {
    const char *text = facts.get("PART_ENTRY_UUID");
    if (!text)
        return log_error_errno(errno, "Failed to probe partition entry UUID of \"%s\": %m", facts.node());
    const int r = cv_id128_from_string(text, ret);
    return r < 0 ? log_error_errno(r, "Partition \"%s\" has invalid UUID \"%s\".", facts.node(), text) : 0;
}

static int read_number(const PartitionFacts &facts, const char *name, const char *what, uint64_t max,
                       uint64_t *ret) {
    const char *text = facts.get(name);
    if (!text)
        return log_error_errno(errno, "Failed to probe partition %s of \"%s\": %m", what, facts.node());
    int r = safe_atollu(text, ret);
    // The limit protects the narrowing in read_esp(): a partition number of 4294967296 gives
    // -ERANGE instead of being cut to 0. With UINT64_MAX as the limit this can't fail.
    if (r >= 0 && *ret > max)
        r = -ERANGE;
    return r < 0 ? log_error_errno(r, "Failed to parse %s field.", name) : 0;
}

// First come the questions whether this is an ESP at all, answered through something_else(); then
// the details, where a gap is a real error. The caller must have set esp->device.
static int read_esp(VerifyFlags flags, Partition *esp) {
    PartitionFacts facts;
    TRY(facts.open(esp->device, flags, true));
    const char *node = facts.node(), *value = facts.get("TYPE");
    if (!value)
        return something_else(flags, "No filesystem found on \"%s\": %m", node);
    if (!streq(value, "vfat"))
        return something_else(flags, "File system \"%s\" is not FAT.", node);
    value = facts.get("PART_ENTRY_SCHEME");
    if (!value)
        return something_else(flags, "File system \"%s\" is not located on a partitioned block device.",
                              node);
    if (!streq(value, "gpt"))
        return something_else(flags, "File system \"%s\" is not on a GPT partition table.", node);
    value = facts.get("PART_ENTRY_TYPE");
    // On a GPT every entry has a type, so a missing one is a failure and no sign of another kind
    // of partition.
    if (!value)
        return log_error_errno(errno, "Failed to probe partition type UUID of \"%s\": %m", node);
    if (!is_type(value, ESP_TYPE))
        return something_else(flags, "File system \"%s\" has wrong type for an EFI System Partition (ESP).",
                              node);
    uint64_t number;
    TRY(read_uuid(facts, &esp->uuid));
    TRY(read_number(facts, "PART_ENTRY_NUMBER", "number", UINT32_MAX, &number));
    TRY(read_number(facts, "PART_ENTRY_OFFSET", "offset", UINT64_MAX, &esp->start));
    TRY(read_number(facts, "PART_ENTRY_SIZE", "size", UINT64_MAX, &esp->size));
    esp->number = static_cast<uint32_t>(number);

    // Both sources count units of 512 bytes, whatever the disk's blocks are.
    uint32_t sector_size;
    const int r = facts.sector_size(&sector_size);
    if (r < 0)
        return log_error_errno(r, "Failed to determine sector size of \"%s\": %m", node);
    // With blocks of 4096 bytes units is 8, so a start of 2048 becomes block 256. The lower bound
    // of 1 avoids a division by zero if the size is reported below 512.
    const uint32_t units = std::max(sector_size / 512, 1u);
    esp->start /= units;
    esp->size /= units;
    return 0;
}

static int read_xbootldr(VerifyFlags flags, Partition *xbootldr) {
    PartitionFacts facts;
    TRY(facts.open(xbootldr->device, flags, false));
    const char *node = facts.node(), *scheme = facts.get("PART_ENTRY_SCHEME");
    // For a path the caller gave, the real reason is returned. In a search a device without a
    // partition table is just another candidate to pass over.
    if (!scheme && !(flags & VERIFY_SEARCHING))
        return log_error_errno(errno, "%s: Failed to probe PART_ENTRY_SCHEME: %m", node);
    if (!scheme)
        return something_else(flags, "%s: Failed to probe PART_ENTRY_SCHEME: %m", node);
    const bool gpt = streq(scheme, "gpt");
    if (!gpt && !streq(scheme, "dos"))
        return something_else(flags, "%s: Not on a GPT or DOS partition table (PART_ENTRY_SCHEME=%s).", node,
                              scheme);
    const char *type = facts.get("PART_ENTRY_TYPE");
    if (!type)
        return log_error_errno(errno, "%s: Failed to probe PART_ENTRY_TYPE: %m", node);
    // For a DOS table the type is a short hexadecimal number, compared as text; for GPT it is a
    // UUID.
    if (gpt ? !is_type(type, XBOOTLDR_TYPE) : !streq(type, "0xea"))
        return something_else(flags, "%s: Partition has wrong PART_ENTRY_TYPE=%s for XBOOTLDR partition.",
                              node, type);
    return gpt ? read_uuid(facts, &xbootldr->uuid) : 0; // the old tables have no identifiers
}

// ---- One place ----

static int statx_place(int parent_fd, const char *name, struct statx *ret) {
    // Without a name the descriptor itself is examined, which is how "/" and the parent directory
    // are looked at. A symlink in the last place is not followed.
    return statx_fallback(parent_fd, or_empty(name), AT_SYMLINK_NOFOLLOW | (name ? 0 : AT_EMPTY_PATH),
                          STATX_TYPE | STATX_INO | STATX_MNT_ID, ret);
}

// The directory must be the root of its file system.
static int verify_fsroot_dir(int parent_fd, const char *path, const char *name, VerifyFlags flags,
                             dev_t *ret_device) {
    struct statx place, parent;
    int r = statx_place(parent_fd, name, &place);
    if (r < 0)
        return log_full_errno(level_of(flags, r), r, "Failed to determine block device node of \"%s\": %m",
                              path);
    bool is_root;
    // Kernels that know the attribute answer directly. Otherwise the directory is compared with
    // its parent: a different mount means that something is mounted here, and the same inode means
    // the top of the tree, as for "/", where both calls look at the same directory.
    if (place.stx_attributes_mask & STATX_ATTR_MOUNT_ROOT) {
        is_root = place.stx_attributes & STATX_ATTR_MOUNT_ROOT;
    } else {
        r = statx_place(parent_fd, nullptr, &parent);
        // The place itself was found before, so a missing parent isn't expected even in a search;
        // only the leniency for unprivileged callers stays.
        if (r < 0)
            return log_full_errno(level_of(flags & VERIFY_UNPRIVILEGED, r), r,
                                  "Failed to determine block device node of parent of \"%s\": %m", path);
        is_root = statx_inode_same(&place, &parent) || !statx_mount_same(&place, &parent);
    }
    if (!is_root)
        return something_else(flags, "Directory \"%s\" is not the root of the file system.", path);
    if (!ret_device)
        return 0;
    *ret_device = makedev(place.stx_dev_major, place.stx_dev_minor);
    // A major number of 0 belongs to no block device. btrfs reports such numbers for its
    // subvolumes, so the device behind it is asked for and replaces the number.
    return place.stx_dev_major == 0 ? btrfs_get_block_device_at(parent_fd, or_empty(name), ret_device) : 0;
}

static bool checks_are_relaxed(const char *variable, VerifyFlags flags) {
    const int r = getenv_bool(variable);
    // An unset variable is the normal case and stays silent. An unreadable value is ignored, and
    // then the flag alone decides. A false value doesn't cancel VERIFY_RELAXED.
    if (r < 0 && r != -ENXIO)
        log_debug_errno(r, "Failed to parse $%s, ignoring: %m", variable);
    return r > 0 || flags & VERIFY_RELAXED;
}

static int check_fat(int parent_fd, const char *path, const char *name, VerifyFlags flags) {
    // Until an automount point is triggered, statfs would see autofs there instead of the FAT file
    // system that belongs to it.
    int r = trigger_automount_at(parent_fd, name);
    if (r < 0)
        return log_error_errno(r, "Failed to trigger automount at %s: %m", path);
    struct statfs file_system;
    r = xstatfsat(parent_fd, name, &file_system);
    if (r < 0)
        return log_full_errno(level_of(flags, r), r, "Failed to check file system type of \"%s\": %m", path);
    // The kernel reports this same magic number for vfat and for msdos mounts.
    return is_fs_type(&file_system, MSDOS_SUPER_MAGIC)
               ? 0
               : something_else(
                     flags, "File system \"%s\" is not a FAT EFI System Partition (ESP) file system.", path);
}

// Works on a local Partition and moves it to the caller at the very end, so a rejected candidate
// leaves nothing behind for the next one.
static int verify(int rfd, const char *path, bool esp, VerifyFlags flags, Partition *ret) {
    // The flag counts for the ESP only. For XBOOTLDR nothing but its variable relaxes the checks
    // here.
    bool relaxed = checks_are_relaxed(esp ? "CORVANE_RELAX_ESP_CHECKS" : "CORVANE_RELAX_XBOOTLDR_CHECKS",
                                      esp ? flags : VerifyFlags{});
    Partition found;
    OwnedFd parent;
    // Stops at the parent, since verify_fsroot_dir() may have to compare the directory with it.
    // The lookup treats rfd as the root, so symlinks resolve inside that tree.
    int r = chaseat(rfd, path, CHASE_AT_RESOLVE_IN_ROOT | CHASE_PARENT, Out(found.path), Out(parent));
    if (r < 0)
        return log_full_errno(level_of(flags, r), r, "Failed to open parent directory of \"%s\": %m", path);
    const char *shown = found.path.get();
    OwnedString name; // none for "/"
    r = path_extract_filename(shown, Out(name));
    // This error means that the path has no last component. The name then stays NULL, and the
    // helpers examine the opened directory itself.
    if (r < 0 && r != -EADDRNOTAVAIL)
        return log_error_errno(r, "Failed to extract filename of %s: %m", shown);
    if (esp && !relaxed)
        TRY(check_fat(parent.get(), shown, name.get(), flags));
    // Set only after check_fat(): in a container the file system's type is still checked, as that
    // needs no device, and just the partition table is left out.
    relaxed = relaxed || detect_container() > 0; // the device may not be seen there
    // Even relaxed checks demand the root of a mount. The device is then not asked for and stays
    // 0.
    TRY(verify_fsroot_dir(parent.get(), shown, name.get(), flags, relaxed ? nullptr : &found.device));
    if (!relaxed)
        TRY(esp ? read_esp(flags, &found) : read_xbootldr(flags, &found));
    *ret = static_cast<Partition &&>(found);
    return 0;
}

// ---- The search ----

// 1 with the directory that the variable names.
static int from_environment(int rfd, const char *variable, const char *what, Partition *ret) {
    const char *path = getenv(variable);
    if (!path)
        return 0;
    // A variable that is set but unusable is an error; the usual places are not tried instead.
    if (!path_is_valid(path) || !path_is_absolute(path))
        return log_error_errno(synthetic_errno(EINVAL),
                               "$%s does not refer to an absolute path, refusing to use it: %s", variable,
                               path);
    OwnedFd fd;
    int r = chaseat(rfd, path, CHASE_AT_RESOLVE_IN_ROOT, Out(ret->path), Out(fd));
    if (r < 0)
        return log_error_errno(r, "Failed to resolve path %s: %m", path);
    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return log_error_errno(errno, "Failed to stat '%s': %m", ret->path.get());
    if (!S_ISDIR(status.st_mode))
        return log_error_errno(synthetic_errno(ENOTDIR), "%s path '%s' is not a directory.", what,
                               ret->path.get());
    // This directory doesn't go through verify(), so number, start, size and uuid stay zero.
    ret->device = status.st_dev;
    return 1;
}

// Tells which failures of a candidate lead on to the next place. Anything else, such as -EACCES,
// ends the search, and so does success.
static bool is_passed_over(int error) {
    return error == -EADDRNOTAVAIL || error == -ENOENT || error == -ENOTDIR || error == -ENOTTY;
}

static int find_partition(int rfd, const char *path, bool esp, int unprivileged_mode, Partition *ret) {
    const bool unprivileged = unprivileged_mode < 0 ? geteuid() != 0 : unprivileged_mode > 0;
    VerifyFlags flags = unprivileged ? VERIFY_UNPRIVILEGED : VerifyFlags{};
    // The question is needed only for a descriptor of some directory; AT_FDCWD stands for the
    // running system's own tree.
    if (esp && rfd != AT_FDCWD) {
        const int r = path_is_root_at(rfd, nullptr);
        if (r < 0)
            return log_error_errno(r, "Failed to check if directory file descriptor is root: %m");
        if (r == 0) // the devices behind another tree aren't ours to look at
            flags |= VERIFY_RELAXED;
    }
    // Without VERIFY_SEARCHING a mismatch is reported as an error. The environment isn't consulted
    // when the caller names a path.
    if (path)
        return verify(rfd, path, esp, flags, ret);
    if (TRY(from_environment(rfd, esp ? "CORVANE_ESP_PATH" : "CORVANE_XBOOTLDR_PATH",
                             esp ? "ESP" : "XBOOTLDR", ret)) > 0)
        return 0;
    static constexpr const char *esp_places[] = {"/efi", "/boot", "/boot/efi"},
                                *xbootldr_places[] = {"/boot"};
    const char *const *places = esp ? esp_places : xbootldr_places;
    // The limits must match the lengths of the two arrays. The order matters as well: the first
    // place that passes wins, so /efi comes before /boot.
    for (size_t i = 0; i < (esp ? 3 : 1); i++) {
        const int r = verify(rfd, places[i], esp, flags | VERIFY_SEARCHING, ret);
        if (!is_passed_over(r))
            return r;
    }
    return -ENOKEY;
}

// O_PATH is enough, as the descriptor only serves as a starting point for lookups. No root or an
// empty one means "/". The caller owns the descriptor.
static int open_root(const char *root) {
    const int fd = open(is_empty(root) ? "/" : root, O_PATH | O_DIRECTORY | O_CLOEXEC);
    return fd < 0 ? -errno : fd;
}

// Used where the root came by name. The variants with a descriptor have no name to put in front
// and hand out the path as the lookup gave it.
static int prefix_path(const char *root, Partition *found) {
    OwnedString path;
    TRY(chaseat_prefix_root(found->path.get(), root, Out(path)));
    found->path = static_cast<OwnedString &&>(path);
    return 0;
}

template <typename T> static void hand_out(T *ret, T value) {
    if (ret)
        *ret = value;
}

// Passes ownership of the path to the caller; if it isn't wanted, found still frees it. Nothing
// can fail here, so the outputs are set together or not at all.
static int hand_out(Partition *found, char **ret_path, uint32_t *ret_part, uint64_t *ret_pstart,
                    uint64_t *ret_psize, cv_id128_t *ret_uuid, dev_t *ret_devid) {
    if (ret_path)
        *ret_path = found->path.release();
    hand_out(ret_part, found->number);
    hand_out(ret_pstart, found->start);
    hand_out(ret_psize, found->size);
    hand_out(ret_uuid, found->uuid);
    hand_out(ret_devid, found->device);
    return 0;
}

int find_esp_and_warn_at(int rfd, const char *path, int unprivileged_mode, char **ret_path,
                         uint32_t *ret_part, uint64_t *ret_pstart, uint64_t *ret_psize, cv_id128_t *ret_uuid,
                         dev_t *ret_devid) {
    Partition found;
    TRY(find_partition(rfd, path, true, unprivileged_mode, &found));
    return hand_out(&found, ret_path, ret_part, ret_pstart, ret_psize, ret_uuid, ret_devid);
}

int find_esp_and_warn(const char *root, const char *path, int unprivileged_mode, char **ret_path,
                      uint32_t *ret_part, uint64_t *ret_pstart, uint64_t *ret_psize, cv_id128_t *ret_uuid,
                      dev_t *ret_devid) {
    // Must stay open through the search; it is closed on return, as the result is a path and no
    // descriptor.
    const OwnedFd rfd(TRY(open_root(root)));
    Partition found;
    TRY(find_partition(rfd.get(), path, true, unprivileged_mode, &found));
    // Comes before hand_out(), so that a failure here leaves the outputs untouched.
    TRY(prefix_path(root, &found));
    return hand_out(&found, ret_path, ret_part, ret_pstart, ret_psize, ret_uuid, ret_devid);
}

int find_xbootldr_and_warn_at(int rfd, const char *path, int unprivileged_mode, char **ret_path,
                              cv_id128_t *ret_uuid, dev_t *ret_devid) {
    Partition found;
    TRY(find_partition(rfd, path, false, unprivileged_mode, &found));
    // read_xbootldr() reads no number, start or size, so there are none to offer.
    return hand_out(&found, ret_path, nullptr, nullptr, nullptr, ret_uuid, ret_devid);
}

int find_xbootldr_and_warn(const char *root, const char *path, int unprivileged_mode, char **ret_path,
                           cv_id128_t *ret_uuid, dev_t *ret_devid) {
    const OwnedFd rfd(TRY(open_root(root)));
    Partition found;
    TRY(find_partition(rfd.get(), path, false, unprivileged_mode, &found));
    TRY(prefix_path(root, &found));
    return hand_out(&found, ret_path, nullptr, nullptr, nullptr, ret_uuid, ret_devid);
}
