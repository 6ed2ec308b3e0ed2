/*
 * Opens the encrypted and verified partitions of a dissected image as mapped devices, and keeps
 * track of these devices until they can go. dissected_image_decrypt() walks the partitions,
 * unlocks LUKS ones with the passphrase, leaves file systems with a hash tree to
 * activate_verity(), and probes what the mapped devices hold. The devices gather in one
 * reference-counted DecryptedImage, which the image gets only if all went well; otherwise the
 * partitions go back to their own nodes. The last decrypted_image_unref() deactivates the devices
 * that dissected_image_relinquish() hasn't left to the kernel.
 */
#include "shared/images/image-decryption.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/images/image-probing.h"
#include "shared/passwords/password-questions.h"

#include <fcntl.h>
#include <limits.h>
#include <span>
#include <string.h>

// ---- Devices of an image ----

DecryptedImage *decrypted_image_ref(DecryptedImage *d) {
    if (d) {
        check(d->n_ref > 0 && d->n_ref < UINT_MAX);
        d->n_ref++;
    }
    return d;
}

// Without a context the device is found by its name alone. Removal is deferred, so those who still
// have it open can go on.
int mark_for_removal(const char *name) {
    return sym_crypt_deactivate_by_name(nullptr, name, CRYPT_DEACTIVATE_DEFERRED);
}

static void deactivate(const DecryptedPartition &p) {
    const OwnedString node = path_join("/dev/mapper", p.name);
    // Comes before the deactivation, while the node that btrfs may know still exists. Errors are
    // only logged, as the caller is freeing its data and can't stop.
    int r = node ? btrfs_forget_device(node.get()) : -ENOMEM;
    if (r < 0 && r != -ENOENT)
        log_debug_errno(r, "Failed to forget btrfs device %s, ignoring: %m", p.name);
    r = sym_crypt_deactivate_by_name(p.device, p.name, CRYPT_DEACTIVATE_DEFERRED);
    if (r < 0)
        log_debug_errno(r, "Failed to deactivate encrypted partition %s", p.name);
}

DecryptedImage *decrypted_image_unref(DecryptedImage *d) {
    if (!d)
        return nullptr;
    check(d->n_ref > 0);
    if (--d->n_ref > 0)
        return nullptr;
    for (const DecryptedPartition &p : std::span(d->partitions, d->n_partitions)) {
        if (!p.relinquished)
            deactivate(p);
        sym_crypt_free(p.device);
        free(p.name);
    }
    free(d->partitions);
    free(d);
    return nullptr;
}

int open_mapped_node(const char *node) {
    const int fd = open(node, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY);
    return fd < 0 ? -errno : fd;
}

int use_mapped_device(DecryptedImage *d, MappedDevice &mapped, OwnedFd fd, DissectedPartition *p,
                      int protection) {
    // The list takes plain pointers, and mapped gives up its ownership only after there was room
    // for them. If memory runs out, mapped still frees both and the partition is unchanged.
    if (!greedy_append(d->partitions, d->n_partitions,
                       DecryptedPartition{
                           .device = mapped.device.get(), .name = mapped.name.get(), .relinquished = false}))
        return -ENOMEM;
    (void) mapped.device.release();
    (void) mapped.name.release();
    free(p->decrypted_node);
    p->decrypted_node = mapped.node.release();
    safe_close(p->mount_node_fd);
    p->mount_node_fd = fd.release();
    p->protection = static_cast<PartitionPolicyFlags>(p->protection | protection);
    return 0;
}

// The partition is as it was found then.
static void leave_mapped_device(DissectedPartition *p, const LoopDevice *loop) {
    // Only a partition with a decrypted node was switched to a mapped device by
    // use_mapped_device(); for others the descriptor is still the first one.
    if (!p->decrypted_node)
        return;
    free(p->decrypted_node);
    free(p->decrypted_fstype);
    p->decrypted_node = p->decrypted_fstype = nullptr;
    p->protection = {};
    safe_close(p->mount_node_fd);
    p->mount_node_fd = loop ? open_partition(p->node, p->partno > 0, loop) : -EBADF;
}

int dissected_image_relinquish(DissectedImage *m) {
    check(m);
    if (m->decrypted_image)
        for (DecryptedPartition &p :
             std::span(m->decrypted_image->partitions, m->decrypted_image->n_partitions)) {
            // A second call after a failure goes on with the devices that aren't marked yet. The
            // loop device below is given up only once all of these are.
            if (p.relinquished)
                continue;
            const int r = mark_for_removal(p.name);
            if (r < 0)
                return log_debug_errno(r, "Failed to mark %s for auto-removal: %m", p.name);
            p.relinquished = true;
        }
    if (m->loop)
        loop_device_relinquish(m->loop);
    return 0;
}

// ---- Opening them ----

static int decrypt_partition(DissectedPartition *p, const char *passphrase, DissectImageFlags flags,
                             DecryptedImage *d) {
    if (!p->found || !p->node || !p->fstype || !streq(p->fstype, "crypto_LUKS"))
        return 0;
    // -ENOKEY means that a passphrase is needed, -EKEYREJECTED further down that this one is
    // wrong. dissected_image_decrypt_interactively() asks again after these two and after no other
    // error.
    if (!passphrase)
        return -ENOKEY;
    TRY(dlopen_cryptsetup());
    MappedDevice mapped;
    TRY(make_dm_name_and_node(p->node, "-decrypted", Out(mapped.name), Out(mapped.node)));
    int r = sym_crypt_init(Out(mapped.device), p->node);
    if (r < 0)
        return log_debug_errno(r, "Failed to initialize dm-crypt: %m");
    cryptsetup_enable_logging(mapped.device.get());
    r = sym_crypt_load(mapped.device.get(), CRYPT_LUKS, nullptr);
    if (r < 0)
        return log_debug_errno(r, "Failed to load LUKS metadata: %m");
    const auto activate = [&](const char *name) {
        return sym_crypt_activate_by_passphrase(
            mapped.device.get(), name, CRYPT_ANY_SLOT, passphrase, strlen(passphrase),
            (flags & DISSECT_IMAGE_DEVICE_READ_ONLY ? CRYPT_ACTIVATE_READONLY : 0) |
                (flags & DISSECT_IMAGE_DISCARD_ON_CRYPTO ? CRYPT_ACTIVATE_ALLOW_DISCARDS : 0));
    };
    r = activate(mapped.name.get());
    if (r == -EEXIST) // others use the image, and the passphrase only has to be right
        r = activate(nullptr);
    if (r < 0) {
        log_debug_errno(r, "Failed to activate LUKS device: %m");
        return r == -EPERM ? -EKEYREJECTED : r;
    }
    r = open_mapped_node(mapped.node.get());
    if (r >= 0)
        r = use_mapped_device(d, mapped, OwnedFd(r), p, PARTITION_POLICY_ENCRYPTED);
    else
        log_debug_errno(r, "Failed to open %s: %m", mapped.node.get());
    // After a failure no DecryptedImage knows of the device, so nobody else would remove it.
    if (r < 0)
        (void) mark_for_removal(mapped.name.get());
    return r;
}

// Gives 1 if the partitions were gone through and 0 if there was nothing to open.
int dissected_image_decrypt(DissectedImage *m, const char *passphrase, const VeritySettings *verity,
                            DissectImageFlags flags) {
    check(m);
    if (verity && verity->root_hash && verity->root_hash_size < VERITY_ROOT_HASH_MIN)
        return -EINVAL;
    if (!m->encrypted && !m->verity_ready)
        return 0;

    // Locals are destroyed in reverse order: leave_devices closes the descriptors of the mapped
    // devices first, and only then does d deactivate the devices.
    Owned<DecryptedImage, decrypted_image_unref> d(TRY_NEW(allocate_zeroed<DecryptedImage>()));
    d->n_ref = 1;
    // Another passphrase may follow, and only devices that nobody holds open go away.
    OnExit leave_devices([&] {
        for (DissectedPartition &p : m->partitions)
            leave_mapped_device(&p, m->loop);
    });
    for (int i = 0; i < _PARTITION_DESIGNATOR_MAX; i++) {
        const auto designator = static_cast<PartitionDesignator>(i);
        DissectedPartition *p = &m->partitions[i];
        if (!p->found)
            continue;
        TRY(decrypt_partition(p, passphrase, flags, d.get()));
        const PartitionDesignator tree = partition_verity_of(designator);
        if (tree >= 0)
            TRY(activate_verity(designator, p, &m->partitions[tree], verity,
                                flags | DISSECT_IMAGE_VERITY_SHARE, d.get()));
        // Probes a mapped device unless its type is known already. -EUCLEAN isn't fatal: the image
        // is opened all the same.
        if (!p->decrypted_fstype && p->decrypted_node && p->mount_node_fd >= 0) {
            const int r = probe_filesystem_full(p->mount_node_fd, p->decrypted_node, 0, UINT64_MAX,
                                                &p->decrypted_fstype);
            if (r < 0 && r != -EUCLEAN)
                return r;
        }
    }
    // From here on the partitions keep their mapped nodes, and m holds the one reference to the
    // devices.
    leave_devices.dismiss();
    m->decrypted_image = d.release();
    return 1;
}

int dissected_image_decrypt_interactively(DissectedImage *m, const char *passphrase,
                                          const VeritySettings *verity, DissectImageFlags flags) {
    OwnedSecrets answers;
    // Three passphrases can be tried either way. One that is given counts as the first and leaves
    // 2 questions; with none, the first round ends in -ENOKEY if one is needed, and up to 3
    // questions follow.
    for (int questions = passphrase ? 2 : 3;; questions--) {
        int r = dissected_image_decrypt(m, passphrase, verity, flags);
        if (r >= 0)
            return r;
        if (r == -EKEYREJECTED)
            log_error_errno(r, "Incorrect passphrase, try again!");
        else if (r != -ENOKEY)
            return log_error_errno(r, "Failed to decrypt image: %m");
        if (questions == 0)
            return log_error_errno(synthetic_errno(EKEYREJECTED), "Too many retries.");
        // A stored answer that was wrong would only come again.
        const AskPasswordFlags how = answers ? ASK_PASSWORD_FORBID_CREDENTIAL : AskPasswordFlags{};
        r = ask_password_auto("Please enter image passphrase:", nullptr, "dissect", "dissect",
                              "dissect.passphrase", USEC_INFINITY, how, Out(answers));
        if (r < 0)
            return log_error_errno(r, "Failed to query for passphrase: %m");
        passphrase = answers[0];
    }
}

// ---- What is verified ----

bool dissected_image_verity_candidate(const DissectedImage *m, PartitionDesignator d) {
    check(m);
    // Tells whether d could be verified, ready or not: a lone file system needs a hash tree, while
    // in a partitioned image the designator alone decides.
    return m->single_file_system ? d == PARTITION_ROOT && m->has_verity : partition_verity_of(d) >= 0;
}

static bool is_protected(const DissectedImage *m, bool ready, PartitionDesignator d, PartitionDesignator by) {
    // The flag speaks for the image as a whole. If only /usr has a hash tree, the one for the root
    // isn't found, and the root doesn't count as protected.
    return ready && (m->single_file_system ? d == PARTITION_ROOT : by >= 0 && m->partitions[by].found);
}

bool dissected_image_verity_ready(const DissectedImage *m, PartitionDesignator d) {
    check(m);
    return is_protected(m, m->verity_ready, d, partition_verity_of(d));
}

bool dissected_image_verity_sig_ready(const DissectedImage *m, PartitionDesignator d) {
    check(m);
    return is_protected(m, m->verity_sig_ready, d, partition_verity_sig_of(d));
}
