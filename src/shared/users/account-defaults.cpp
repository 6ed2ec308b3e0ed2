/*
 * Answers what applies to an account: the record's own setting if there is one, otherwise a value
 * derived from other settings or a built-in default. Unset is null for texts, UINT64_MAX for
 * 64-bit numbers and negative for switches. Several answers build on others: the image path
 * follows storage and home directory, and the discard and removable answers follow the image path,
 * so that a changed default spreads to them. The later functions judge the record against the
 * real-time clock, and the last ones compare two records.
 */
#include "shared/users/account-defaults.h"

#include "basic/system/kernel-names.h"
#include "basic/text/paths.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"
#include "shared/json/json-edit.h"
#include "shared/users/account-sections.h"

#include <sys/mount.h>

static const char *first_set(const OwnedString &text, const char *otherwise) {
    return text ? text.get() : otherwise;
}
// UINT64_MAX is the mark for unset, so 0 is a setting like others and is returned as it is.
static uint64_t first_set(uint64_t number, uint64_t otherwise) {
    return number != UINT64_MAX ? number : otherwise;
}
static bool is_root(UserRecord *h) { return streq(h->user_name.get(), "root"); }

const char *user_record_file_system_type(UserRecord *h) { return first_set(h->file_system_type, "btrfs"); }
const char *user_record_skeleton_directory(UserRecord *h) {
    return first_set(h->skeleton_directory, "/etc/skel");
}
mode_t user_record_access_mode(UserRecord *h) {
    // By default nobody but the owner gets in.
    return h->access_mode != static_cast<mode_t>(-1) ? h->access_mode : 0700;
}

const char *user_record_home_directory(UserRecord *h) {
    // Three levels: the explicit directory, the one determined automatically, then a fixed
    // fallback that depends on the name.
    return first_set(h->home_directory, first_set(h->home_directory_auto, is_root(h) ? "/root" : "/"));
}

const char *user_record_image_path(UserRecord *h) {
    // With these kinds of storage the home directory itself holds the data. With others, null is
    // the answer when neither path is set.
    const bool home_is_image =
        IN_SET(user_record_storage(h), USER_CLASSIC, USER_DIRECTORY, USER_SUBVOLUME, USER_FSCRYPT);
    return first_set(h->image_path,
                     first_set(h->image_path_auto, home_is_image ? user_record_home_directory(h) : nullptr));
}

const char *user_record_cifs_user_name(UserRecord *h) {
    return first_set(h->cifs_user_name, h->user_name.get());
}
const char *user_record_real_name(UserRecord *h) { return first_set(h->real_name, h->user_name.get()); }
// Without a valid group the number of the user serves as the group's too.
gid_t user_record_gid(UserRecord *h) { return gid_is_valid(h->gid) ? h->gid : h->uid; }

unsigned long user_record_mount_flags(UserRecord *h) {
    unsigned long flags = 0;
    if (h->mount_no_suid)
        flags |= MS_NOSUID;
    if (h->mount_no_devices)
        flags |= MS_NODEV;
    if (h->mount_no_execute)
        flags |= MS_NOEXEC;
    return flags;
}

const char *user_record_shell(UserRecord *h) {
    // The name is asked first, so root gets its shell whatever its disposition is. Accounts that
    // aren't regular can't log in interactively by default.
    return first_set(h->shell, is_root(h)                                   ? "/bin/sh"
                               : user_record_disposition(h) == USER_REGULAR ? "/usr/bin/bash"
                                                                            : "/usr/sbin/nologin");
}

const char *user_record_luks_cipher(UserRecord *h) { return first_set(h->luks_cipher, "aes"); }
const char *user_record_luks_cipher_mode(UserRecord *h) {
    return first_set(h->luks_cipher_mode, "xts-plain64");
}
uint64_t user_record_luks_volume_key_size(UserRecord *h) {
    // 32 bytes. With XTS, the default mode, the key is split in two halves, so that AES runs with
    // 128 bits.
    return first_set(h->luks_volume_key_size, 256 / 8);
}
const char *user_record_luks_pbkdf_type(UserRecord *h) { return first_set(h->luks_pbkdf_type, "argon2id"); }
const char *user_record_luks_pbkdf_hash_algorithm(UserRecord *h) {
    return first_set(h->luks_pbkdf_hash_algorithm, "sha512");
}

// The disk's header holds these values in 32 bits.
static uint64_t fitted(uint64_t value) { return value < UINT32_MAX ? value : UINT32_MAX; }
// The value in whole units, still in its own one.
static uint64_t in_units(uint64_t value, uint64_t unit) {
    // Rounds up, so that a small cost doesn't become 0: 1500 µs in units of 1000 give 1 + 1 = 2
    // units, thus 2000 µs. The limit applies to the number of units, as that is what gets stored;
    // multiplying it back by 1000 or 1024 stays within 64 bits.
    return fitted(value / unit + (value % unit != 0)) * unit;
}
// PBKDF2 has neither a memory nor a thread parameter, so both default to 0 for it.
static bool uses_memory(UserRecord *h) { return !streq(user_record_luks_pbkdf_type(h), "pbkdf2"); }

uint64_t user_record_luks_pbkdf_force_iterations(UserRecord *h) {
    const uint64_t iterations = h->luks_pbkdf_force_iterations;
    // Unset is passed on for the caller to see, while 0 becomes 1, since a derivation needs at
    // least one pass.
    return iterations == UINT64_MAX ? iterations : iterations == 0 ? 1 : fitted(iterations);
}
uint64_t user_record_luks_pbkdf_time_cost_usec(UserRecord *h) {
    const uint64_t cost = h->luks_pbkdf_time_cost_usec;
    return cost == UINT64_MAX ? 500 * USEC_PER_MSEC : in_units(cost, USEC_PER_MSEC);
}
uint64_t user_record_luks_pbkdf_memory_cost(UserRecord *h) {
    const uint64_t cost = h->luks_pbkdf_memory_cost;
    // 64 MiB unless the record says otherwise. An explicit cost is returned even for PBKDF2.
    return cost != UINT64_MAX ? in_units(cost, 1024) : uses_memory(h) ? 64 * 1024 * 1024 : 0;
}
uint64_t user_record_luks_pbkdf_parallel_threads(UserRecord *h) {
    const uint64_t threads = h->luks_pbkdf_parallel_threads;
    return threads != UINT64_MAX ? fitted(threads) : uses_memory(h) ? 1 : 0;
}

uint64_t user_record_luks_sector_size(UserRecord *h) {
    const uint64_t size = h->luks_sector_size;
    // Rounds down to a power of two from 512 to 4096: 3000 gives 2048, 1000 gives 512, 10000 gives
    // 4096.
    if (size == UINT64_MAX || size < 1024)
        return 512;
    return size >= 4096 ? 4096 : size >= 2048 ? 2048 : 1024;
}

// The storage is a disk or a partition of its own.
static bool is_on_device(const char *image_path) {
    // The rest after the prefix must not be empty: "/dev/sdb1" leaves "sdb1" and counts, "/dev"
    // alone doesn't. Whole components are compared, so "/device/x" doesn't count either.
    return image_path && !is_empty(path_startswith(image_path, "/dev"));
}

bool user_record_luks_discard(UserRecord *h) {
    // Elsewhere a file is the disk, whose blocks have to stay reserved.
    return h->luks_discard >= 0 ? h->luks_discard : is_on_device(user_record_image_path(h));
}

bool user_record_luks_offline_discard(UserRecord *h) {
    if (h->luks_offline_discard >= 0)
        return h->luks_offline_discard;
    const char *image_path = user_record_image_path(h);
    // Without a setting, an image file is trimmed offline although it isn't while in use. A device
    // follows the online answer: luks_discard = 0 turns both off there.
    return image_path && (!is_on_device(image_path) || user_record_luks_discard(h));
}

int user_record_removable(UserRecord *h) {
    if (h->removable >= 0)
        return h->removable;
    const UserStorage storage = user_record_storage(h);
    // A classic home directory gives no hint of the medium it is on, hence the third answer.
    if (storage == USER_CLASSIC)
        return -1;
    return storage == USER_LUKS && is_on_device(user_record_image_path(h));
}

bool user_record_drop_caches(UserRecord *h) {
    // Encrypted directories stay readable in the cache after the key is gone.
    return h->drop_caches >= 0 ? h->drop_caches : user_record_storage(h) == USER_FSCRYPT;
}

AutoResizeMode user_record_auto_resize_mode(UserRecord *h) {
    if (h->auto_resize_mode >= 0)
        return h->auto_resize_mode;
    return user_record_storage(h) == USER_LUKS ? AUTO_RESIZE_SHRINK_AND_GROW : AUTO_RESIZE_OFF;
}

uint64_t user_record_rebalance_weight(UserRecord *h) {
    return first_set(h->rebalance_weight, REBALANCE_WEIGHT_DEFAULT);
}

static uint64_t capability_mask(const OwnedStrings &names) {
    uint64_t mask = 0;
    for (const char *name : each_string(names)) {
        const int capability = capability_from_name(name);
        // An unknown name is dropped and the others still count. Names 0 and 5, CAP_CHOWN and
        // CAP_KILL, give 1 + 32 = 33. The shift needs the 64-bit type, as there are capabilities
        // above 31.
        if (capability < 0)
            log_debug_errno(capability, "Don't know capability '%s', ignoring: %m", name);
        else
            mask |= uint64_t(1) << capability;
    }
    return mask;
}

uint64_t user_record_capability_bounding_set(UserRecord *h) {
    return h->capability_bounding_set ? capability_mask(h->capability_bounding_set) : UINT64_MAX;
}
uint64_t user_record_capability_ambient_set(UserRecord *h) {
    // Limited to the bounding set. If that one is unset, its mask is all ones and takes nothing
    // away. A list with no known name gives 0, which differs from the unset UINT64_MAX.
    return h->capability_ambient_set
               ? capability_mask(h->capability_ambient_set) & user_record_capability_bounding_set(h)
               : UINT64_MAX;
}

bool user_record_can_authenticate(UserRecord *h) {
    // One means is enough: a PKCS#11 key, a FIDO2 salt or a hashed password.
    return h->pkcs11_encrypted_key.size() > 0 || h->fido2_hmac_salt.size() > 0 ||
           !strv_is_empty(h->hashed_password.get());
}

uint64_t user_record_ratelimit_interval_usec(UserRecord *h) {
    return first_set(h->ratelimit_interval_usec, USEC_PER_MINUTE);
}
uint64_t user_record_ratelimit_burst(UserRecord *h) { return first_set(h->ratelimit_burst, 30); }

usec_t user_record_ratelimit_next_try(UserRecord *h) {
    const usec_t begin = h->ratelimit_begin_usec;
    // A beginning in the future points to a wrong clock, so the counter isn't used to hold anybody
    // off.
    if (begin == UINT64_MAX || h->ratelimit_count == UINT64_MAX || begin > now(CLOCK_REALTIME))
        return USEC_INFINITY;
    // With the defaults, 29 attempts give 0, and the 30th moves the next one to a minute after the
    // beginning. That time may already have passed, so callers have to compare it with the clock.
    return h->ratelimit_count < user_record_ratelimit_burst(h)
               ? 0
               : usec_add(begin, user_record_ratelimit_interval_usec(h));
}

int user_record_test_blocked(UserRecord *h) {
    const usec_t n = now(CLOCK_REALTIME);
    // The order decides which reason is reported when several apply; an explicit lock comes before
    // the times.
    if (h->locked > 0)
        return -ENOLCK;
    if (h->not_before_usec != UINT64_MAX && n < h->not_before_usec)
        return -EL2HLT;
    // Needs no test for unset, as no time is greater than UINT64_MAX.
    if (n > h->not_after_usec)
        return -EL3HLT;
    return h->last_change_usec != UINT64_MAX && h->last_change_usec > n ? -ESTALE : 0;
}

int user_record_test_password_change_required(UserRecord *h) {
    const usec_t n = now(CLOCK_REALTIME), last = h->last_password_change_usec,
                 min = h->password_change_min_usec, max = h->password_change_max_usec,
                 warn = h->password_change_warn_usec, inactive = h->password_change_inactive_usec;
    if (h->password_change_now > 0)
        return -EKEYREVOKED;
    // Without a known last change there is nothing to reckon an expiry from; just a minimum age
    // makes that an error.
    if (last == UINT64_MAX)
        return min != UINT64_MAX ? -ENETDOWN : 0;
    if (last > n)
        return min == UINT64_MAX && max == UINT64_MAX && inactive == UINT64_MAX ? 0 : -ESTALE;

    // Sums that reach infinity never come.
    const usec_t expiry = usec_add(last, max), end = usec_add(expiry, inactive);
    // A minimum age that reaches infinity forbids changes for good; the addition after that test
    // can't overflow.
    const bool permitted = min == UINT64_MAX || (usec_add(last, min) != USEC_INFINITY && n >= last + min);
    if (expiry == USEC_INFINITY)
        return permitted ? 0 : -EROFS;
    if (end != USEC_INFINITY && n >= end)
        return -EKEYREJECTED;
    // An expired password that may not be changed yet leaves no way in, so it is reported like one
    // that expired for good.
    if (n >= expiry)
        return permitted ? -EOWNERDEAD : -EKEYREJECTED;
    if (warn != UINT64_MAX && n >= usec_sub(expiry, warn))
        return permitted ? -EKEYEXPIRED : -EROFS;
    return permitted ? 0 : -EROFS;
}

bool user_record_equal(UserRecord *a, UserRecord *b) {
    return json_variant_equal(a->json.get(), b->json.get());
}

// The record with these sections only.
static int masked(UserRecord *h, UserRecordMask mask, OwnedUserRecord *ret) {
    const UserRecordMask others = _USER_RECORD_MASK_MAX & ~mask;
    // With nothing to strip, a further reference to the same record does, and the copy is saved.
    // The caller drops its reference in both cases.
    if (!(h->mask & others)) {
        ret->reset(user_record_ref(h));
        return 0;
    }
    return user_record_clone(h,
                             USER_RECORD_ALLOW(mask) | static_cast<UserRecordLoadFlags>(others << 21) |
                                 USER_RECORD_PERMISSIVE | USER_RECORD_EMPTY_OK,
                             Out(*ret));
}

int user_record_masked_equal(UserRecord *a, UserRecord *b, UserRecordMask mask) {
    OwnedUserRecord masked_a, masked_b;
    TRY(masked(a, mask, &masked_a));
    TRY(masked(b, mask, &masked_b));
    return user_record_equal(masked_a.get(), masked_b.get());
}

bool user_record_compatible(UserRecord *a, UserRecord *b) {
    // Both need the regular section, where the names compared here come from.
    return a->mask & b->mask & USER_RECORD_REGULAR && streq(a->user_name.get(), b->user_name.get()) &&
           streq(a->realm.get(), b->realm.get());
}

int user_record_compare_last_change(UserRecord *a, UserRecord *b) {
    // The unset one, which is the oldest, becomes 0.
    const uint64_t time_a = a->last_change_usec + 1, time_b = b->last_change_usec + 1;
    return time_a < time_b ? -1 : time_a > time_b;
}
