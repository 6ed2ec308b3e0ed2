/*
 * Puts dm-verity over a partition of an image, so that its data is checked against a root hash. If
 * asked to, activate_verity() first tries a device named after the hash, which users of the same
 * image share, and then one named after the partition. For each name, a VerityDevice is prepared
 * once and opened in several attempts, as other processes may create or remove the device
 * meanwhile. An attempt reuses an existing device or activates one, and its Step tells open()
 * whether to retry, finish or drop this name.
 */
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-parse.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-device/device-manager.h"
#include "shared/images/image-decryption.h"
#include "shared/images/verity-signature.h"

#include <fcntl.h>
#include <linux/dm-ioctl.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <time.h>

constexpr int ATTEMPTS = 10;
// 2 ms, so ten attempts sleep for about 20 ms in all, besides what they wait for a device link.
constexpr timespec BETWEEN_ATTEMPTS = {0, 2'000'000};
constexpr usec_t DEFAULT_TIMEOUT = 100 * USEC_PER_MSEC;

int dm_deferred_remove_cancel(const char *name) {
    struct Request {
        dm_ioctl header;
        uint64_t sector;
        char text[24];
    } request = {};
    // The kernel looks for the message at data_start: the header takes 312 bytes, the sector 8 and
    // the text 24, which are 23 characters and the zero byte.
    static_assert(sizeof(Request) == 344 && offsetof(Request, sector) == 312);
    // No device can have such a long name, so it counts as missing. The strcpy() below relies on
    // this check.
    if (strlen(name) >= sizeof request.header.name)
        return -ENODEV;
    request.header.version[0] = 4;
    request.header.version[1] = 27;
    request.header.data_size = sizeof request;
    request.header.data_start = offsetof(Request, sector);
    strcpy(request.header.name, name);
    strcpy(request.text, "@cancel_deferred_remove");
    const OwnedFd fd(open("/dev/mapper/control", O_RDWR | O_CLOEXEC));
    // errno is read before the destructor of fd closes the descriptor, which could change it.
    return !fd || ioctl(fd.get(), DM_TARGET_MSG, &request) < 0 ? -errno : 0;
}

static usec_t verity_timeout() {
    const char *text = secure_getenv("CORVANE_DISSECT_VERITY_TIMEOUT_SEC");
    usec_t timeout = DEFAULT_TIMEOUT;
    if (text && parse_sec(text, &timeout) < 0) {
        log_debug("Failed to parse timeout specified in $CORVANE_DISSECT_VERITY_TIMEOUT_SEC, using the "
                  "default timeout (%s).",
                  timespan_text(DEFAULT_TIMEOUT, USEC_PER_MSEC).text);
        return DEFAULT_TIMEOUT;
    }
    return timeout;
}

namespace {

// One way of naming the device: after the hash, so that several users of an image share it, or after the
// partition.
class VerityDevice {
public:
    VerityDevice(const VeritySettings *verity, bool shared) : verity_(verity), shared_(shared) {}

    int prepare(const DissectedPartition *data, const DissectedPartition *tree);
    int open(OwnedFd &ret); // -EBUSY when it can't be had under this name

    MappedDevice mapped;

private:
    // None is negative, so attempt() can return a step or an error in one int, and TRY() in open()
    // passes on just the errors.
    enum Step { AGAIN, DONE, HOPELESS };

    int attempt(OwnedFd &fd);
    int activate_signed();
    int activate();
    int take_existing(OwnedFd &fd);
    int find_reusable(OwnedCryptDevice &ret);

    const VeritySettings *verity_;
    bool shared_;
};

} // namespace

int VerityDevice::prepare(const DissectedPartition *data, const DissectedPartition *tree) {
    OwnedString hash;
    if (shared_)
        hash = TRY_NEW(OwnedString(hexmem(verity_->root_hash, verity_->root_hash_size)));
    TRY(make_dm_name_and_node(shared_ ? hash.get() : data->node, "-verity", Out(mapped.name),
                              Out(mapped.node)));
    // The context belongs to the device with the hash tree, where loading reads the parameters;
    // the data device is added last. With a data_path, tree isn't used and may be a partition that
    // wasn't found.
    TRY(sym_crypt_init(Out(mapped.device), verity_->data_path ? verity_->data_path : tree->node));
    cryptsetup_enable_logging(mapped.device.get());
    TRY(sym_crypt_load(mapped.device.get(), CRYPT_VERITY, nullptr));
    return sym_crypt_set_data_device(mapped.device.get(), data->node);
}

// 1: activated, 0: the signature was found good without the kernel, or nobody wants it checked.
int VerityDevice::activate_signed() {
    const int wanted = getenv_bool_secure("CORVANE_DISSECT_VERITY_SIGNATURE");
    if (wanted == 0)
        return 0;
    if (wanted < 0 && wanted != -ENXIO)
        log_debug_errno(wanted, "Failed to parse $CORVANE_DISSECT_VERITY_SIGNATURE");
    const int r = sym_crypt_activate_by_signed_key(
        mapped.device.get(), mapped.name.get(), reinterpret_cast<const char *>(verity_->root_hash),
        verity_->root_hash_size, reinterpret_cast<const char *>(verity_->root_hash_sig),
        verity_->root_hash_sig_size, CRYPT_ACTIVATE_READONLY);
    if (r >= 0)
        return 1;
    log_debug_errno(
        r,
        "Validation of dm-verity signature failed via the kernel, trying userspace validation instead: %m");
    const int trusted = verity_signature_is_trusted(verity_);
    if (trusted == 0)
        log_debug("Activation of signed Verity volume worked neither via the kernel nor in userspace, can't "
                  "activate.");
    // The kernel's error is returned even when the check here failed with its own, because
    // attempt() has to recognize -EEXIST, -EBUSY, -ENODEV and -EINVAL.
    return trusted > 0 ? 0 : r;
}

int VerityDevice::activate() {
    // After 0 the device is activated by the root hash alone, without telling the kernel about a
    // signature.
    if (verity_->root_hash_sig && TRY(activate_signed()) > 0)
        return 0;
    return sym_crypt_activate_by_volume_key(mapped.device.get(), mapped.name.get(),
                                            reinterpret_cast<const char *>(verity_->root_hash),
                                            verity_->root_hash_size, CRYPT_ACTIVATE_READONLY);
}

// -EINVAL: the device verifies something else, or in another way.
int VerityDevice::find_reusable(OwnedCryptDevice &ret) {
    int r = sym_crypt_init_by_name(Out(ret), mapped.name.get());
    if (r < 0)
        return log_debug_errno(r, "Error opening verity device, crypt_init_by_name failed: %m");
    cryptsetup_enable_logging(ret.get());
    struct crypt_params_verity parameters = {};
    r = sym_crypt_get_verity_info(ret.get(), &parameters);
    if (r < 0)
        return log_debug_errno(r, "Error opening verity device, crypt_get_verity_info failed: %m");
    size_t size = verity_->root_hash_size;
    const OwnedString hash = TRY_NEW(OwnedString(static_cast<char *>(calloc(size, 1))));
    r = sym_crypt_volume_key_get(ret.get(), CRYPT_ANY_SLOT, hash.get(), &size, nullptr, 0);
    if (r < 0)
        return log_debug_errno(r, "Error opening verity device, crypt_volume_key_get failed: %m");
    // size went in as the room in the buffer and comes back as the length of the hash, so it is
    // compared before the bytes.
    if (size != verity_->root_hash_size || memcmp(hash.get(), verity_->root_hash, size) != 0)
        return log_debug_errno(
            synthetic_errno(EINVAL),
            "Error opening verity device, it already exists but root hashes are different.");
    // Both sides are negated to compare yes with yes. A device whose signature was checked without
    // the kernel lacks the flag, so a user with a signature doesn't reuse it.
    if (!(parameters.flags & CRYPT_VERITY_ROOT_HASH_SIGNATURE) != !verity_->root_hash_sig)
        return log_debug_errno(
            synthetic_errno(EINVAL),
            "Error opening verity device, it already exists but signature settings are not the same.");
    return 0;
}

// It may be waiting for its removal, which then has to wait for us.
int VerityDevice::take_existing(OwnedFd &fd) {
    const char *name = mapped.name.get(), *node = mapped.node.get();
    // This comes before the device is examined, as it could otherwise vanish once its last user
    // closes it. -EBUSY means that the removal has begun, -ENXIO that the device is gone.
    int r = dm_deferred_remove_cancel(name);
    if (r == -EBUSY || r == -ENXIO)
        return AGAIN;
    if (r < 0)
        return log_debug_errno(r, "Failed to disable automated deferred removal for verity device %s: %m",
                               node);
    // Each return before dismiss() marks the device for removal again, so one that we don't take
    // doesn't stay behind.
    OnExit give_back([&] { (void) mark_for_removal(name); });

    OwnedCryptDevice existing;
    r = find_reusable(existing);
    // Only a shared name has another one to fall back to; otherwise -EINVAL is reported as an
    // error below.
    if (r == -EINVAL && shared_)
        return HOPELESS;
    if (r == -ENOENT || r == -EBUSY || r == -ENODEV)
        return AGAIN;
    if (r < 0)
        return log_debug_errno(r, "Failed to check if existing verity device %s can be reused: %m", node);
    // There is no descriptor yet when activation found the name taken: the device can exist before
    // its link in /dev does.
    if (!fd) {
        r = device_wait_for_devlink(node, "block", verity_timeout(), nullptr);
        if (r == -ETIMEDOUT && shared_)
            return HOPELESS;
        if (r < 0)
            return log_debug_errno(r, "Failed to wait device node symlink %s: %m", node);
        r = open_mapped_node(node);
        if (r < 0 && ERRNO_IS_DEVICE_ABSENT(r))
            return AGAIN;
        if (r < 0)
            return log_debug_errno(r, "Failed to open verity device %s: %m", node);
        fd.reset(r);
    }
    give_back.dismiss();
    // The context from prepare() never activated anything, so that of the running device replaces
    // it.
    mapped.device = static_cast<OwnedCryptDevice &&>(existing);
    return DONE;
}

int VerityDevice::attempt(OwnedFd &fd) {
    const char *node = mapped.node.get();
    int r = open_mapped_node(node);
    if (r >= 0) {
        fd.reset(r);
        return take_existing(fd);
    }
    if (!ERRNO_IS_DEVICE_ABSENT(r))
        return log_debug_errno(r, "Failed to open verity device %s: %m", node);

    r = activate();
    if (r == -EINVAL && shared_)
        return HOPELESS;
    if (r == -ENODEV) // somebody is removing it
        return AGAIN;
    if (r == -EEXIST || r == -EBUSY) // somebody was quicker
        return take_existing(fd);
    if (r < 0)
        return log_debug_errno(r, "Failed to activate verity device %s: %m", node);
    r = open_mapped_node(node);
    if (r < 0 && ERRNO_IS_DEVICE_ABSENT(r))
        return AGAIN;
    // The device is active but nobody uses it, so it would stay without this.
    if (r < 0) {
        (void) mark_for_removal(mapped.name.get());
        return log_debug_errno(r, "Failed to open verity device %s: %m", node);
    }
    fd.reset(r);
    return DONE;
}

int VerityDevice::open(OwnedFd &ret) {
    for (int i = 0; i < ATTEMPTS; i++) {
        // A descriptor from the last attempt may belong to a device that is gone, and
        // take_existing() would skip the wait for the new one because of it.
        ret.reset();
        const int step = TRY(attempt(ret));
        if (step == DONE)
            return 0;
        if (step == HOPELESS)
            break;
        (void) clock_nanosleep(CLOCK_MONOTONIC, 0, &BETWEEN_ATTEMPTS, nullptr);
    }
    return -EBUSY;
}

// Also returns 0 when there is nothing to do: no root hash, a hash meant for another partition, or
// missing data or tree. Without a valid designator, the hash is taken to be for root.
int activate_verity(PartitionDesignator d, DissectedPartition *data, const DissectedPartition *tree,
                    const VeritySettings *verity, DissectImageFlags flags, DecryptedImage *ret) {
    const PartitionDesignator wanted =
        !verity || verity->designator < 0 ? PARTITION_ROOT : verity->designator;
    if (!verity || !verity->root_hash || wanted != d || !data->found || !data->node || !data->fstype)
        return 0;
    if (!verity->data_path &&
        (!tree->found || !tree->node || !tree->fstype || !streq(tree->fstype, "DM_verity_hash")))
        return 0;
    TRY(dlopen_cryptsetup());

    // Runs twice at most. Only -EBUSY under the shared name leads to the second pass, which starts
    // over with a new VerityDevice; other errors return at once.
    for (bool shared = flags & DISSECT_IMAGE_VERITY_SHARE;; shared = false) {
        VerityDevice device(verity, shared);
        OwnedFd fd;
        TRY(device.prepare(data, tree));
        const int r = device.open(fd);
        if (r >= 0)
            return use_mapped_device(ret, device.mapped, static_cast<OwnedFd &&>(fd), data,
                                     PARTITION_POLICY_VERITY |
                                         (verity->root_hash_sig ? PARTITION_POLICY_SIGNED : 0));
        if (r != -EBUSY)
            return r;
        if (!shared)
            return log_debug_errno(r, "All attempts to activate verity device %s failed.",
                                   device.mapped.node.get());
    }
}
