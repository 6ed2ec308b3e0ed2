/*
 * Finds out what a disk image holds and fills the slots of a DissectedImage, one for each purpose.
 * run() probes the image and then goes one of two ways: a file system without partitions becomes
 * the root at once, while the entries of a partition table are sorted into slots, checked as a
 * whole and only then probed for their file systems. The order matters: expected_ must be filled
 * before the table is walked, and the walk gathers generic_ for use afterwards. A negative errno
 * ends the work and may leave slots filled. Nothing is decrypted or mounted here.
 */
#include "shared/images/image-dissection.h"

#include "basic/files/mount-points.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/disks/disk-partitions.h"
#include "shared/disks/partition-probe.h"
#include "shared/images/image-probing.h"

#include <algorithm>
#include <initializer_list>
#include <string.h>

// The first is compared with the types of partitions. The second serves is_var_of_this_machine(),
// which derives the expected UUID from it and the ID of the machine.
constexpr cv_id128_t LINUX_GENERIC = CV_ID128("0fc63daf848347728e793d69d8477de4"),
                     VAR = CV_ID128("4d21b016b53445c2a9fb5c16e091fd2d");
constexpr uint64_t SECTOR = 512; // what the prober counts in

namespace {

// A partition as its table describes it.
struct TableEntry {
    int nr;
    uint64_t start, size, flags; // bytes
    cv_id128_t uuid;
    // Belongs to the prober, so it's good only as long as probe_; record() makes a copy for the
    // image.
    const char *label;
};

// Some partition that only calls itself a Linux file system: the root, if it's the only one.
struct GenericPartition {
    int nr = -1;
    bool rw = false, growfs = false, ambiguous = false;
    TableEntry entry = {};
};

class Dissection {
public:
    Dissection(DissectedImage *image, int fd, const char *devname, const VeritySettings *verity,
               const MountOptions *options, const ImagePolicy *policy, DissectImageFlags flags)
        : m_(image), fd_(fd), devname_(devname), verity_(verity), options_(options), policy_(policy),
          flags_(flags) {}

    int run();

private:
    DissectedPartition &partition(PartitionDesignator d) { return m_->partitions[d]; }
    bool found(PartitionDesignator d) { return m_->partitions[d].found; }
    bool wants(PartitionDesignator d) const { // the settings speak of it, or of whatever is there
        // Without settings nothing is wanted, so hash trees and signatures in the table are then
        // noted but not kept.
        return verity_ && (verity_->designator < 0 || verity_->designator == d);
    }
    uint64_t diskseq() const { return m_->loop ? m_->loop->diskseq : 0; }

    int expect_hashed_partitions();
    int probe();
    int take_whole_file_system();
    int walk_table();
    int look_at_gpt(blkid_partition pp, TableEntry *entry);
    int look_at_mbr(blkid_partition pp, const TableEntry &entry);
    int is_var_of_this_machine(cv_id128_t uuid);
    int keep(PartitionDesignator d, Architecture architecture, const TableEntry &entry, const char *fstype,
             bool rw, bool growfs);
    bool replaces(const DissectedPartition &old, PartitionDesignator d, Architecture architecture,
                  const char *label);
    int record(PartitionDesignator d, int nr, const char *fstype, const DissectedPartition &facts,
               const char *label);
    int check_pairs();
    int use_generic_root();
    int apply_verity();
    int apply_policy();
    int probe_file_systems();

    DissectedImage *m_;
    int fd_;
    const char *devname_;
    const VeritySettings *verity_;
    const MountOptions *options_;
    const ImagePolicy *policy_;
    DissectImageFlags flags_;

    PartitionProbe probe_;
    cv_id128_t expected_[_PARTITION_DESIGNATOR_MAX] = {}; // by the root hash; null: any
    GenericPartition generic_;
};

} // namespace

// The beginning of the hash is the identifier of the data, its end that of the hash tree.
int Dissection::expect_hashed_partitions() {
    if (!verity_ || !verity_->root_hash)
        return 0;
    const size_t size = verity_->root_hash_size;
    // With a hash of 32 bytes, bytes 0 to 15 name the data and bytes 16 to 31 the tree. A hash
    // below the minimum is refused before the copies read from either end.
    if (size < VERITY_ROOT_HASH_MIN)
        return -EINVAL;
    cv_id128_t data, tree;
    memcpy(&data, verity_->root_hash, sizeof data);
    memcpy(&tree, verity_->root_hash + size - sizeof tree, sizeof tree);
    // Null stands for any partition in expected_, so such an identifier would switch the
    // comparison off instead of matching nothing.
    if (cv_id128_is_null(data) || cv_id128_is_null(tree))
        return -EINVAL;
    // An open designator counts as the root, and apply_verity() has to decide the same way.
    const bool usr = verity_->designator == PARTITION_USR;
    expected_[usr ? PARTITION_USR : PARTITION_ROOT] = data;
    expected_[usr ? PARTITION_USR_VERITY : PARTITION_ROOT_VERITY] = tree;
    return 0;
}

int Dissection::probe() {
    TRY(probe_.open(fd_));
    // blkid may fail without setting errno, and a value left from before would then be taken for
    // the reason.
    errno = 0;
    if (blkid_probe_set_sectorsize(probe_.get(), m_->sector_size) != 0)
        return errno > 0 ? -errno : -EIO;
    if (!(flags_ & DISSECT_IMAGE_GPT_ONLY))
        probe_.look_for_file_systems(BLKID_SUBLKS_TYPE | BLKID_SUBLKS_USAGE | BLKID_SUBLKS_UUID);
    probe_.look_for_partitions();
    const int r = probe_.run();
    // A result of 0 would pass for success in run(), so it's turned into -ENOPKG, as is -EUCLEAN.
    return r == 0 || r == -EUCLEAN
               ? log_debug_errno(synthetic_errno(ENOPKG), "Failed to identify any partition table.")
               : r;
}

// ---- An image without partitions ----

int Dissection::take_whole_file_system() {
    if (TRY(image_policy_may_use(policy_, PARTITION_ROOT)) == 0)
        return -ENOPKG;
    const char *type = probe_.value("TYPE"), *uuid = probe_.value("UUID");
    const bool encrypted = type && streq(type, "crypto_LUKS");
    // There is no partition that could hold the hash tree, so it has to come from data_path, and a
    // signature from the settings.
    const bool verified = verity_ && verity_->data_path && verity_->root_hash && wants(PARTITION_ROOT);
    if (verity_ && verity_->root_hash && !verified) // else whoever can change the image gets around the hash
        return -EADDRNOTAVAIL;
    const bool is_signed = verified && verity_->root_hash_sig;
    // Here the type is already known, so just one state is checked, and a hash goes before
    // encryption.
    TRY(image_policy_check_protection(policy_, PARTITION_ROOT,
                                      is_signed   ? PARTITION_POLICY_SIGNED
                                      : verified  ? PARTITION_POLICY_VERITY
                                      : encrypted ? PARTITION_POLICY_ENCRYPTED
                                                  : PARTITION_POLICY_UNPROTECTED));
    TRY(image_policy_check_partition_flags(policy_, PARTITION_ROOT, 0));

    if (uuid) {
        const int r = cv_id128_from_string(uuid, &m_->image_uuid);
        if (r < 0)
            log_debug_errno(r, "Failed to parse file system UUID '%s', ignoring: %m", uuid);
    }
    DissectedPartition facts = DISSECTED_PARTITION_NULL;
    // Writes would no longer fit the hashes, so verified data is read-only whatever its type.
    facts.rw = !verified && !(type && fstype_is_ro(type));
    facts.size = UINT64_MAX;
    TRY(record(PARTITION_ROOT, -1, type, facts, nullptr));
    m_->single_file_system = true;
    m_->encrypted = encrypted;
    m_->has_verity = verity_ && verity_->data_path;
    m_->verity_ready = verified;
    m_->verity_sig_ready = is_signed;
    return 0;
}

// ---- Partitions ----

// Fills the slot of a designator. The facts give what isn't a text or descriptor.
int Dissection::record(PartitionDesignator d, int nr, const char *fstype, const DissectedPartition &facts,
                       const char *label) {
    // What can fail is done first, in locals that clean up after themselves. The slot changes only
    // below, so an error leaves its former partition in place.
    OwnedString node, type, own_label, options;
    TRY(make_partition_devname(devname_, diskseq(), nr, flags_, Out(node)));
    if (fstype)
        type.reset(TRY_NEW(strdup(fstype)));
    if (label)
        own_label.reset(TRY_NEW(strdup(label)));
    if (const char *o = mount_options_from_designator(options_, d))
        options.reset(TRY_NEW(strdup(o)));
    OwnedFd pinned;
    if (flags_ & DISSECT_IMAGE_PIN_PARTITION_DEVICES && d != PARTITION_SWAP) {
        OwnedString kernel_node; // the device manager may not have made the other one yet
        TRY(make_partition_devname(devname_, 0, nr, {}, Out(kernel_node)));
        pinned.reset(TRY(open_partition(kernel_node.get(), nr > 0, m_->loop)));
    }

    const PartitionPolicyFlags allowed = image_policy_get_exhaustively(policy_, d);
    DissectedPartition &p = partition(d);
    // The assignment overwrites the pointers and the descriptor, so those of the former partition
    // are freed first. The facts must own nothing, as their texts and descriptor are replaced
    // below.
    dissected_partition_done(&p);
    p = facts;
    // If the policy allows just verity and signed, for example, demanded gets these two. If it
    // allows unprotected use, demanded keeps the value from the facts.
    if (!(allowed & PARTITION_POLICY_UNPROTECTED))
        p.demanded = static_cast<PartitionPolicyFlags>(allowed & _PARTITION_POLICY_PROTECTED_MASK);
    p.found = true;
    p.partno = nr;
    p.node = node.release();
    p.fstype = type.release();
    p.label = own_label.release();
    p.mount_options = options.release();
    p.mount_node_fd = pinned.release();
    return 0;
}

// Of two partitions for the same purpose, the one for this machine counts, then the one of the higher
// version.
bool Dissection::replaces(const DissectedPartition &old, PartitionDesignator d, Architecture architecture,
                          const char *label) {
    // x86-64 replaces 32-bit x86 and not the other way round, and both replace a third
    // architecture. Only if neither partition has one of the two, or both have the same, do the
    // versions decide. Equal versions leave the first one.
    if (old.architecture != architecture)
        for (const Architecture preferred : {ARCHITECTURE_X86_64, ARCHITECTURE_X86}) {
            if (architecture == preferred)
                return true;
            if (old.architecture == preferred)
                return false;
        }
    return partition_designator_is_versioned(d) && strverscmp_improved(label, old.label) > 0;
}

int Dissection::keep(PartitionDesignator d, Architecture architecture, const TableEntry &entry,
                     const char *fstype, bool rw, bool growfs) {
    // Remembered as ignored, so that apply_policy() counts the partition as unused and not as
    // absent.
    if (TRY(image_policy_may_use(policy_, d)) == 0) {
        partition(d).ignored = !found(d);
        return 0;
    }
    if (found(d) && !replaces(partition(d), d, architecture, entry.label))
        return 0;
    DissectedPartition facts = DISSECTED_PARTITION_NULL;
    facts.rw = rw;
    facts.growfs = growfs;
    facts.architecture = architecture;
    facts.uuid = entry.uuid;
    facts.offset = entry.start;
    facts.size = entry.size;
    facts.gpt_flags = entry.flags;
    return record(d, entry.nr, fstype, facts, entry.label);
}

int Dissection::is_var_of_this_machine(cv_id128_t uuid) {
    if (flags_ & DISSECT_IMAGE_RELAX_VAR_CHECK)
        return 1;
    // The UUID is derived from the machine ID, so /var/ of another installation isn't taken for
    // that of this one. An error in deriving it ends the dissection, while a mismatch only skips
    // the partition.
    cv_id128_t expected;
    TRY(cv_id128_get_machine_app_specific(VAR, &expected));
    if (cv_id128_equal(uuid, expected))
        return 1;
    char a[CV_ID128_UUID_STRING_MAX], b[CV_ID128_UUID_STRING_MAX];
    log_debug("Found a /var/ partition, but its UUID didn't match our expectations (found: %s, expected: "
              "%s), ignoring.",
              cv_id128_to_uuid_string(uuid, a), cv_id128_to_uuid_string(expected, b));
    return 0;
}

int Dissection::look_at_gpt(blkid_partition pp, TableEntry *entry) {
    const char *uuid = blkid_partition_get_uuid(pp), *type_uuid = blkid_partition_get_type_string(pp);
    int r = uuid ? cv_id128_from_string(uuid, &entry->uuid) : -ENXIO;
    // A partition that can't be identified is skipped with 0, and the walk goes on.
    if (r < 0) {
        log_debug_errno(r, "Failed to read partition UUID, ignoring: %m");
        return 0;
    }
    cv_id128_t type_id;
    r = type_uuid ? cv_id128_from_string(type_uuid, &type_id) : -ENXIO;
    if (r < 0) {
        log_debug_errno(r, "Failed to read partition type UUID, ignoring: %m");
        return 0;
    }
    entry->label = blkid_partition_get_name(pp);
    const GptPartitionType type = gpt_partition_type_from_uuid(type_id);
    const PartitionDesignator d = type.designator;
    const uint64_t flags = entry->flags;
    const bool rw = !(flags & GPT_READ_ONLY), growfs = flags & GPT_GROW_FILE_SYSTEM;
    OwnedString node;
    TRY(make_partition_devname(devname_, 0, entry->nr, {}, Out(node)));

    // Its other flags aren't looked at here. As the type is given as vfat, probe_file_systems()
    // doesn't probe it.
    if (d == PARTITION_ESP) // the firmware reads it, whatever Linux should do
        return flags & GPT_NO_BLOCK_IO ? 0 : keep(d, type.arch, *entry, "vfat", true, false);
    if (d < 0 && !cv_id128_equal(type_id, LINUX_GENERIC))
        return 0;
    const bool is_file_system = d < 0 || gpt_partition_type_knows_growfs(type), is_swap = d == PARTITION_SWAP;
    check_partition_flags(node.get(), flags,
                          GPT_NO_AUTO | (is_swap ? 0 : GPT_READ_ONLY) |
                              (is_file_system ? GPT_GROW_FILE_SYSTEM : 0));

    const bool is_tree = partition_verity_to_data(d) >= 0,
               is_signature = partition_verity_sig_to_data(d) >= 0;
    // The image notes that there is such data even if the settings don't want it, so has_verity
    // can be true with no tree in the slots.
    if (is_tree || is_signature) {
        if (flags & GPT_NO_AUTO)
            return 0;
        (is_tree ? m_->has_verity : m_->has_verity_sig) = true;
        if (!wants(is_tree ? partition_verity_to_data(d) : partition_verity_sig_to_data(d)))
            return 0;
    }
    if (flags & GPT_NO_AUTO)
        return 0;
    // Comes before keep(), so of several versions the one that fits the root hash is chosen, even
    // if another has a higher version.
    if (d >= 0 && !cv_id128_is_null(expected_[d]) && !cv_id128_equal(expected_[d], entry->uuid))
        return 0;
    if (d < 0) {
        // The first one is kept and a second makes the choice ambiguous. That isn't an error yet,
        // since use_generic_root() minds it only if there is no proper root or /usr.
        generic_ = generic_.nr < 0 ? GenericPartition{entry->nr, rw, growfs, false, *entry} : generic_;
        generic_.ambiguous = generic_.ambiguous || generic_.nr != entry->nr;
        return 0;
    }
    if (d == PARTITION_VAR && TRY(is_var_of_this_machine(entry->uuid)) == 0)
        return 0;
    // Hash trees and signatures have their type given, so they aren't probed, and they don't
    // become writable. Swap is writable whatever the flag says.
    return keep(d, type.arch, *entry,
                is_tree        ? "DM_verity_hash"
                : is_signature ? "verity_hash_signature"
                               : nullptr,
                is_swap || (is_file_system && rw), is_file_system && growfs);
}

int Dissection::look_at_mbr(blkid_partition pp, const TableEntry &entry) {
    constexpr int TYPE_LINUX = 0x83, TYPE_XBOOTLDR = 0xea;
    constexpr uint64_t ACTIVE = 0x80;
    const int type = blkid_partition_get_type(pp);
    // This table has no type for the root, so a Linux partition counts only if it's marked active.
    // The first is kept and another makes the choice ambiguous.
    if (type == TYPE_LINUX && entry.flags == ACTIVE) {
        generic_.ambiguous = generic_.nr >= 0;
        if (generic_.nr < 0)
            generic_ = {entry.nr, true, false, false, entry};
    } else if (type == TYPE_XBOOTLDR) {
        TableEntry boot = entry;
        // The flags of this table mean something else than those of GPT, for which apply_policy()
        // would take them.
        boot.flags = 0;
        if (const char *uuid = blkid_partition_get_uuid(pp))
            (void) cv_id128_from_string(uuid, &boot.uuid);
        return keep(PARTITION_XBOOTLDR, _ARCHITECTURE_INVALID, boot, nullptr, true, false);
    }
    return 0;
}

int Dissection::walk_table() {
    const char *table = probe_.value("PTTYPE");
    const bool gpt = table && streq(table, "gpt");
    if (!gpt && (flags_ & DISSECT_IMAGE_GPT_ONLY || !table || !streq(table, "dos")))
        return -ENOPKG;
    if (verity_ && verity_->data_path)
        return -EBADR;
    if (flags_ & DISSECT_IMAGE_ADD_PARTITION_DEVICES && TRY(blockdev_partscan_enabled(fd_)) == 0)
        return -EPROTONOSUPPORT;
    if (const char *uuid = probe_.value("PTUUID")) {
        const int r = cv_id128_from_string(uuid, &m_->image_uuid);
        if (r < 0)
            log_debug_errno(r, "Failed to parse partition table UUID '%s', ignoring: %m", uuid);
    }

    errno = 0;
    blkid_partlist list = blkid_probe_get_partitions(probe_.get());
    if (!list)
        return errno > 0 ? -errno : -ENOMEM;
    const int n = blkid_partlist_numof_partitions(list);
    for (int i = 0; i < n; i++) {
        errno = 0;
        blkid_partition pp = blkid_partlist_get_partition(list, i);
        const int nr = pp ? blkid_partition_get_partno(pp) : -1;
        const blkid_loff_t start = pp ? blkid_partition_get_start(pp) : -1,
                           size = pp ? blkid_partition_get_size(pp) : -1;
        // Keeps the products below from overflowing. A start at sector 2048 becomes 1048576 bytes.
        if (nr < 0 || start < 0 || size < 0 || static_cast<uint64_t>(start) >= UINT64_MAX / SECTOR ||
            static_cast<uint64_t>(size) >= UINT64_MAX / SECTOR)
            return errno > 0 ? -errno : -EIO;
        TableEntry entry = {nr,
                            static_cast<uint64_t>(start) * SECTOR,
                            static_cast<uint64_t>(size) * SECTOR,
                            blkid_partition_get_flags(pp),
                            {},
                            nullptr};
        if (flags_ & DISSECT_IMAGE_ADD_PARTITION_DEVICES) {
            // The kernel may look at the table at the same time.
            OwnedString node;
            TRY(make_partition_devname(devname_, 0, nr, {}, Out(node)));
            // Of an extended partition it shows the beginning only: those within would be in the way of it.
            const uint64_t shown = blkid_partition_is_extended(pp)
                                       ? std::min(entry.size, std::max<uint64_t>(m_->sector_size, 2 * SECTOR))
                                       : entry.size;
            // With sectors of 512 bytes, 1024 bytes of an extended partition are shown, and with
            // sectors of 4096 bytes 4096, unless it's smaller itself. -EBUSY means that the kernel
            // has added the partition already, which is as good.
            const int r = block_device_add_partition(fd_, node.get(), nr, entry.start, shown);
            if (r < 0 && r != -EBUSY)
                return log_debug_errno(r, "BLKPG_ADD_PARTITION failed: %m");
            log_debug(r < 0 ? "Kernel was quicker than us in adding partition %i."
                            : "We were quicker than kernel in adding partition %i.",
                      nr);
        }
        TRY(gpt ? look_at_gpt(pp, &entry) : look_at_mbr(pp, entry));
    }
    return 0;
}

// ---- Whether they make up a system ----

// -EADDRNOTAVAIL: what protects a file system is there without it.
int Dissection::check_pairs() {
    // A signature needs a hash tree and a tree needs its data. This runs before
    // use_generic_root(), so a generic partition can't stand in for the root that a tree belongs
    // to.
    for (const PartitionDesignator d : {PARTITION_ROOT, PARTITION_USR}) {
        const bool tree = found(partition_verity_of(d)), signature = found(partition_verity_sig_of(d));
        if (((tree || signature) && !found(d)) || (signature && !tree))
            return -EADDRNOTAVAIL;
    }
    const Architecture root = partition(PARTITION_ROOT).architecture,
                       usr = partition(PARTITION_USR).architecture;
    return found(PARTITION_ROOT) && found(PARTITION_USR) && root >= 0 && usr >= 0 && root != usr
               ? -EADDRNOTAVAIL
               : 0;
}

int Dissection::use_generic_root() {
    const bool hash_is_for_usr = verity_ && verity_->root_hash && verity_->designator == PARTITION_USR;
    // One is taken only if the flag allows it and there is neither a typed root nor /usr. With a
    // hash meant for /usr nothing is guessed either, as that hash wouldn't cover the root.
    if (found(PARTITION_ROOT) || found(PARTITION_USR) || !(flags_ & DISSECT_IMAGE_GENERIC_ROOT) ||
        hash_is_for_usr || generic_.nr < 0)
        return 0;
    if (generic_.ambiguous)
        return -ENOTUNIQ;
    if (TRY(image_policy_may_use(policy_, PARTITION_ROOT)) == 0) {
        partition(PARTITION_ROOT).ignored = true;
        return 0;
    }
    DissectedPartition facts = DISSECTED_PARTITION_NULL;
    facts.rw = generic_.rw;
    facts.growfs = generic_.growfs;
    facts.uuid = generic_.entry.uuid;
    facts.offset = generic_.entry.start;
    facts.size = generic_.entry.size;
    facts.gpt_flags = generic_.entry.flags;
    return record(PARTITION_ROOT, generic_.nr, nullptr, facts, nullptr);
}

int Dissection::apply_verity() {
    if (!verity_)
        return 0;
    const PartitionDesignator wanted = verity_->designator;
    if (wanted >= 0 && !found(wanted))
        return -EADDRNOTAVAIL;
    const bool usr_signed = found(PARTITION_USR_VERITY_SIG), root_signed = found(PARTITION_ROOT_VERITY_SIG);
    // With an open designator either signature will do. There can't be both, as run() refuses
    // images with two hash trees and check_pairs() signatures without one.
    const bool has_signature = wanted == PARTITION_USR    ? usr_signed
                               : wanted == PARTITION_ROOT ? root_signed
                                                          : usr_signed || root_signed;
    if (verity_->root_hash) {
        // The slots were filled by way of expected_, so a pair found here has the UUIDs from the
        // hash. A generic root ends in the error, as it has no tree.
        const PartitionDesignator data = wanted == PARTITION_USR ? PARTITION_USR : PARTITION_ROOT;
        if (!found(data) || !found(partition_verity_of(data)))
            return -EADDRNOTAVAIL;
        partition(data).rw = false;
        m_->verity_ready = true;
        m_->verity_sig_ready = verity_->root_hash_sig || has_signature;
    } else if (has_signature) { // which holds the hash, too
        partition(wanted == PARTITION_USR || (wanted < 0 && usr_signed) ? PARTITION_USR : PARTITION_ROOT).rw =
            false;
        m_->verity_ready = m_->verity_sig_ready = true;
    }
    return 0;
}

int Dissection::apply_policy() {
    bool any = false;
    for (int i = 0; i < _PARTITION_DESIGNATOR_MAX; i++) {
        const auto d = static_cast<PartitionDesignator>(i);
        const PartitionDesignator tree = partition_verity_of(d), signature = partition_verity_sig_of(d);
        const bool verified = tree >= 0 && found(tree),
                   is_signed = verified && signature >= 0 && found(signature);
        // Empty slots are checked as well, since a policy may demand a partition that isn't there.
        // The state names what is still possible, and probe_file_systems() checks again once the
        // type is known.
        const int state =
            !found(d)   ? partition(d).ignored ? PARTITION_POLICY_UNUSED : PARTITION_POLICY_ABSENT
            : is_signed ? PARTITION_POLICY_SIGNED
            : verified  ? PARTITION_POLICY_VERITY
                        : PARTITION_POLICY_ENCRYPTED | PARTITION_POLICY_UNPROTECTED; // the type will tell
        TRY(image_policy_check_protection(policy_, d, static_cast<PartitionPolicyFlags>(state)));
        if (found(d))
            TRY(image_policy_check_partition_flags(policy_, d, partition(d).gpt_flags));
        any = any || found(d);
    }
    return any || flags_ & DISSECT_IMAGE_ALLOW_EMPTY ? 0 : -ENOMSG;
}

int Dissection::probe_file_systems() {
    for (int i = 0; i < _PARTITION_DESIGNATOR_MAX; i++) {
        const auto d = static_cast<PartitionDesignator>(i);
        DissectedPartition &p = partition(d);
        if (!p.found)
            continue;
        // A type that was given when the slot was filled isn't probed, and its policy check isn't
        // repeated.
        if (!p.fstype) {
            // The partition's own node begins at 0, while in the whole image the partition begins
            // at its offset.
            if (p.mount_node_fd >= 0)
                TRY(probe_filesystem_full(p.mount_node_fd, p.node, 0, UINT64_MAX, &p.fstype));
            else
                TRY(probe_filesystem_full(fd_, p.node, p.offset, p.size, &p.fstype));
            const bool encrypted = p.fstype && streq(p.fstype, "crypto_LUKS");
            m_->encrypted = m_->encrypted || encrypted;
            // Verity and signed stand here, too, because the probing can only rule out encryption;
            // apply_policy() has already dealt with the hash trees.
            constexpr int not_encrypted =
                PARTITION_POLICY_UNPROTECTED | PARTITION_POLICY_VERITY | PARTITION_POLICY_SIGNED;
            TRY(image_policy_check_protection(
                policy_, d,
                static_cast<PartitionPolicyFlags>(encrypted ? int{PARTITION_POLICY_ENCRYPTED}
                                                            : not_encrypted)));
        }
        // Permission is only taken away here: what apply_verity() made read-only stays so. growfs
        // comes second, as it needs the final rw.
        p.rw = p.rw && !(p.fstype && fstype_is_ro(p.fstype));
        p.growfs = p.growfs && p.rw;
    }
    return 0;
}

int Dissection::run() {
    TRY(expect_hashed_partitions());
    TRY(probe());
    const char *usage = probe_.value("USAGE");
    const bool may_be_whole = (flags_ & DISSECT_IMAGE_GENERIC_ROOT && !(flags_ & DISSECT_IMAGE_GPT_ONLY)) ||
                              flags_ & DISSECT_IMAGE_NO_PARTITION_TABLE;
    // If the flags allow it, a file system over the whole image is taken before a partition table
    // is looked at.
    if (may_be_whole && usage && (streq(usage, "filesystem") || streq(usage, "crypto")))
        return take_whole_file_system();

    TRY(walk_table());
    TRY(check_pairs());
    TRY(use_generic_root());
    const bool usr_is_enough = flags_ & DISSECT_IMAGE_USR_NO_ROOT && found(PARTITION_USR);
    // Comes after use_generic_root(), whose partition counts as a root as well.
    if (flags_ & DISSECT_IMAGE_REQUIRE_ROOT && !found(PARTITION_ROOT) && !usr_is_enough)
        return -ENXIO;
    if (found(PARTITION_ROOT_VERITY) && found(PARTITION_USR_VERITY))
        return -ENOTUNIQ;
    if (found(PARTITION_ROOT_VERITY) && found(PARTITION_USR)) // one hash can't cover both
        return -EADDRNOTAVAIL;
    // Follows the checks above, since it relies on there being at most one hash tree. Probing
    // comes last, so that a partition which the policy has already refused isn't read for its
    // type.
    TRY(apply_verity());
    TRY(apply_policy());
    return probe_file_systems();
}

// The caller sets the sector size in m beforehand. Settings must be for the root or /usr or leave
// that open with a negative designator, and a signature needs its root hash. The descriptor, the
// settings and the policy are only borrowed by the Dissection, which lives for this one run.
int dissect_image(DissectedImage *m, int fd, const char *devname, const VeritySettings *verity,
                  const MountOptions *mount_options, const ImagePolicy *policy, DissectImageFlags flags) {
    check(m && fd >= 0 && devname && m->sector_size > 0);
    check(!(flags & DISSECT_IMAGE_GPT_ONLY && flags & DISSECT_IMAGE_NO_PARTITION_TABLE));
    check(!verity || verity->designator < 0 || verity->designator == PARTITION_ROOT ||
          verity->designator == PARTITION_USR);
    check(!verity || verity->root_hash || (!verity->root_hash_sig && verity->root_hash_size == 0));
    return Dissection(m, fd, devname, verity, mount_options, policy, flags).run();
}
