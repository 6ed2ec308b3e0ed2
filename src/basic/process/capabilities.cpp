/*
 * Reads and edits the capability sets of the calling process through libcap and prctl(). For the
 * effective, permitted and inheritable sets, functions fetch the current state into an owned
 * cap_t, flip flags in that copy and hand it to the kernel with apply(); until then nothing
 * changes. The ambient and bounding sets aren't in a cap_t: they change at once, one prctl() for
 * each capability. That makes the order matter, as raising ambient capabilities needs them
 * inheritable and permitted first, and shrinking the bounding set needs an effective CAP_SETPCAP
 * until the end.
 */
#include "basic/process/capabilities.h"

#include "basic/files/file-writing.h"
#include "basic/files/line-reading.h"
#include "basic/log/log.h"
#include "basic/process/last-capability.h"
#include "basic/system/kernel-names.h"
#include "basic/users/user-identity.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <sys/capability.h>
#include <sys/prctl.h>
#include <unistd.h>

using OwnedCapabilities = Owned<struct _cap_struct, cap_free>;

constexpr cap_flag_t all_sets[] = {CAP_INHERITABLE, CAP_PERMITTED, CAP_EFFECTIVE};

// The shift binds tighter than the mask: for the set 0x28, capability 5 gives 0x28 >> 5 = 1, so
// true, and capability 4 gives 2 & 1 = 0. The capability has to be below 64, or the shift is
// undefined.
static bool has(uint64_t set, unsigned capability) { return set >> capability & 1; }

static int read_own(OwnedCapabilities *ret) {
    ret->reset(cap_get_proc());
    return *ret ? 0 : -errno;
}

// Replaces all three sets in one call. The kernel refuses the whole with -EPERM when the permitted
// set would gain something that the process doesn't hold.
static int apply(const OwnedCapabilities &capabilities) {
    return cap_set_proc(capabilities.get()) < 0 ? -errno : 0;
}

// 1, 0 or a negative error. A capability that the library doesn't know gives -EINVAL, which
// change_sets() relies on.
static int get_flag(cap_t capabilities, unsigned capability, cap_flag_t set) {
    cap_flag_value_t value;
    return cap_get_flag(capabilities, static_cast<cap_value_t>(capability), set, &value) < 0
               ? -errno
               : value == CAP_SET;
}

static int set_flag(cap_t capabilities, unsigned capability, cap_flag_t set, bool on) {
    const cap_value_t value = static_cast<cap_value_t>(capability);
    return cap_set_flag(capabilities, set, 1, &value, on ? CAP_SET : CAP_CLEAR) < 0 ? -errno : 0;
}

// Single capabilities

int have_effective_cap(int capability) {
    OwnedCapabilities own;
    TRY(read_own(&own));
    return get_flag(own.get(), static_cast<unsigned>(capability), CAP_EFFECTIVE);
}

// Turning a capability on works only if it is still permitted; otherwise apply() fails and all
// sets stay as they were.
static int change_capability(int capability, bool on) {
    OwnedCapabilities own;
    TRY(read_own(&own));
    for (const cap_flag_t set : all_sets)
        TRY(set_flag(own.get(), static_cast<unsigned>(capability), set, on));
    return apply(own);
}

int drop_capability(int capability) { return change_capability(capability, false); }
int keep_capability(int capability) { return change_capability(capability, true); }

// The ambient set

static int is_ambient(unsigned capability) {
    // The kernel insists on zeros in the unused arguments and answers -EINVAL to anything else.
    const int r = prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_IS_SET, capability, 0, 0);
    return r < 0 ? -errno : r > 0;
}

bool ambient_capabilities_supported(void) {
    // -1 means not asked yet. CAP_KILL is known to every kernel, so -EINVAL can only be about the
    // ambient operation itself. Errors other than the three listed count as supported.
    static int cached = -1;
    if (cached < 0)
        cached = !IN_SET(is_ambient(CAP_KILL), -EINVAL, -EOPNOTSUPP, -ENOSYS);
    return cached;
}

int capability_get_ambient(uint64_t *ret) {
    check(ret);
    uint64_t set = 0;
    const bool supported = ambient_capabilities_supported();
    // Without kernel support the loop doesn't run and the result is an empty set. Otherwise
    // capability 5, for one, becomes the bit 0x20.
    for (unsigned capability = 0; supported && capability <= cap_last_cap(); capability++)
        if (TRY(is_ambient(capability)))
            set |= UINT64_C(1) << capability;
    *ret = set;
    return supported;
}

// Edits only the given copy, which the caller has to apply. Inheritable capabilities that aren't
// in the set are cleared, too.
int capability_update_inherited_set(cap_t capabilities, uint64_t set) {
    for (unsigned capability = 0; capability <= cap_last_cap(); capability++)
        TRY(set_flag(capabilities, capability, CAP_INHERITABLE, has(set, capability)));
    return 0;
}

static bool is_in_bounding_set(unsigned capability) { return prctl(PR_CAPBSET_READ, capability) > 0; }

// The part of a set that the bounding set lacks; each one is logged.
static uint64_t find_out_of_bounds(uint64_t set, const char *message) {
    // Bits above the last capability of the kernel aren't looked at, so they are never reported as
    // missing and stay in the caller's set.
    uint64_t missing = 0;
    for (unsigned capability = 0; capability <= cap_last_cap(); capability++) {
        if (!has(set, capability) || is_in_bounding_set(capability))
            continue;
        char buffer[CAPABILITY_TO_STRING_MAX];
        log_debug(message, capability_to_string(static_cast<int>(capability), buffer));
        missing |= UINT64_C(1) << capability;
    }
    return missing;
}

int capability_ambient_set_apply(uint64_t set, bool also_inherit) {
    set &= ~find_out_of_bounds(
        set, "Ambient capability %s requested but missing from bounding set, suppressing automatically.");
    // Where there is no ambient set, only an empty one can be applied. The mask ignores bits that
    // mean nothing to this kernel: with 40 as the last capability, the shift by 23 leaves bits 0
    // to 40.
    if (!ambient_capabilities_supported())
        return set & (UINT64_MAX >> (63 - cap_last_cap())) ? -EOPNOTSUPP : 0;

    // Only what is inheritable can become ambient.
    if (also_inherit) {
        OwnedCapabilities own;
        TRY(read_own(&own));
        TRY(capability_update_inherited_set(own.get(), set));
        TRY(apply(own));
    }
    for (unsigned capability = 0; capability <= cap_last_cap(); capability++) {
        const bool wanted = has(set, capability);
        // Lowering is skipped for what isn't ambient anyway. Raising needs no such test, as doing
        // it twice changes nothing.
        if (!wanted && !TRY(is_ambient(capability)))
            continue;
        if (prctl(PR_CAP_AMBIENT, wanted ? PR_CAP_AMBIENT_RAISE : PR_CAP_AMBIENT_LOWER, capability, 0, 0) < 0)
            return -errno;
    }
    return 0;
}

// The bounding set

int capability_gain_cap_setpcap(cap_t *ret_before_caps) {
    OwnedCapabilities before;
    TRY(read_own(&before));
    if (!TRY(get_flag(before.get(), CAP_SETPCAP, CAP_EFFECTIVE))) {
        // The change is made in a second copy, so that the caller gets the state from before it.
        const OwnedCapabilities raised(cap_dup(before.get()));
        if (!raised)
            return -errno;
        TRY(set_flag(raised.get(), CAP_SETPCAP, CAP_EFFECTIVE, true));
        // A failure here isn't returned: 0 doesn't promise that CAP_SETPCAP is effective, and
        // whatever needs it will fail by itself.
        const int r = apply(raised);
        if (r < 0)
            log_debug_errno(r, "Can't acquire effective CAP_SETPCAP bit, ignoring: %m");
    }
    if (ret_before_caps)
        *ret_before_caps = before.release();
    return 0;
}

static int drop_from_bounding_set(unsigned capability, cap_t capabilities, bool right_now) {
    if (prctl(PR_CAPBSET_DROP, capability) < 0) {
        // The next prctl() may overwrite errno. The first error counts unless the capability reads
        // as 0, gone already; so an unprivileged process can drop what it lacks.
        const int error = -errno;
        if (prctl(PR_CAPBSET_READ, capability) != 0)
            return error;
    }
    // The bounding set doesn't limit what is inheritable already, and a program file with that
    // inheritable capability could still bring it back.
    TRY(set_flag(capabilities, capability, CAP_INHERITABLE, false));
    if (right_now) {
        TRY(set_flag(capabilities, capability, CAP_PERMITTED, false));
        TRY(set_flag(capabilities, capability, CAP_EFFECTIVE, false));
    }
    return 0;
}

int capability_bounding_set_drop(uint64_t keep, bool right_now) {
    OwnedCapabilities before;
    TRY(capability_gain_cap_setpcap(Out(before)));
    // Removals are gathered in this copy, while CAP_SETPCAP stays in force for every prctl() of
    // the loop, even when it is itself among those to go.
    const OwnedCapabilities after(cap_dup(before.get()));
    if (!after)
        return -errno;
    int r = 0;
    for (unsigned capability = 0; capability <= cap_last_cap() && r >= 0; capability++)
        if (!has(keep, capability))
            r = drop_from_bounding_set(capability, after.get(), right_now);
    // This gives up CAP_SETPCAP again, too, so it has to be done whatever happened.
    const int applied = apply(after);
    // If both states are equal, there was nothing to change and a refused apply() doesn't matter.
    // Otherwise its error goes before that of the loop.
    return applied < 0 && cap_compare(after.get(), before.get()) != 0 ? applied : r;
}

static int restrict_usermode_set(const char *path, uint64_t keep) {
    OwnedString line;
    TRY(read_one_line_file(path, Out(line)));
    unsigned low, high;
    if (sscanf(line.get(), "%u %u", &low, &high) != 2)
        return -EIO;
    // The file holds two decimal words of 32 bits, the lower one first. To keep 0x100000020 means
    // to mask them with 0x20 and 0x1. Masking only clears bits, and an unchanged pair isn't
    // written, so that case needs no write access.
    const unsigned new_low = low & static_cast<unsigned>(keep),
                   new_high = high & static_cast<unsigned>(keep >> 32);
    return new_low == low && new_high == high ? 0 : write_string_filef(path, {}, "%u %u", new_low, new_high);
}

int capability_bounding_set_drop_usermode(uint64_t keep) {
    TRY(restrict_usermode_set("/proc/sys/kernel/usermodehelper/inheritable", keep));
    return restrict_usermode_set("/proc/sys/kernel/usermodehelper/bset", keep);
}

// Another user

int drop_privileges(uid_t uid, gid_t gid, uint64_t keep_capabilities) {
    // Groups go first: the change of user empties the effective set, and then the kernel would
    // refuse these calls.
    if (setresgid(gid, gid, gid) < 0)
        return log_error_errno(errno, "Failed to change group ID: %m");
    int r = maybe_setgroups(0, nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to drop auxiliary groups list: %m");

    // Without this the kernel takes all capabilities with the user.
    if (prctl(PR_SET_KEEPCAPS, 1) < 0)
        return log_error_errno(errno, "Failed to enable keep capabilities flag: %m");
    if (setresuid(uid, uid, uid) < 0)
        return log_error_errno(errno, "Failed to change user ID: %m");
    if (prctl(PR_SET_KEEPCAPS, 0) < 0)
        return log_error_errno(errno, "Failed to disable keep capabilities flag: %m");

    // The permitted set has survived the change of user, so CAP_SETPCAP can be made effective from
    // it. Afterwards only wanted capabilities are left in any of the sets.
    r = capability_bounding_set_drop(keep_capabilities, true);
    if (r < 0)
        return log_error_errno(r, "Failed to drop capabilities: %m");
    if (keep_capabilities == 0)
        return 0;

    // Starts with every flag clear, so nothing stays inheritable. The loop has to set both flags,
    // since the change of user left the wanted ones permitted but not effective.
    const OwnedCapabilities kept(cap_init());
    if (!kept)
        return log_oom();
    for (unsigned capability = 0; capability <= cap_last_cap(); capability++) {
        if (!has(keep_capabilities, capability))
            continue;
        r = set_flag(kept.get(), capability, CAP_PERMITTED, true);
        if (r >= 0)
            r = set_flag(kept.get(), capability, CAP_EFFECTIVE, true);
        if (r < 0)
            return log_error_errno(r, "Failed to enable capabilities bits: %m");
    }
    r = apply(kept);
    return r < 0 ? log_error_errno(r, "Failed to increase capabilities: %m") : 0;
}

// All five sets

bool capability_quintet_mangle(CapabilityQuintet *q) {
    check(q);
    uint64_t *const sets[] = {&q->effective, &q->bounding, &q->inheritable, &q->permitted, &q->ambient};
    // CAP_MASK_UNSET has all bits set. Counted here, it would ask for every capability; masked
    // below, it would turn from "leave alone" into a real set.
    uint64_t combined = 0;
    for (const uint64_t *set : sets)
        if (*set != CAP_MASK_UNSET)
            combined |= *set;
    const uint64_t missing = find_out_of_bounds(combined, "Not in the current bounding set: %s");
    for (uint64_t *set : sets)
        if (*set != CAP_MASK_UNSET)
            *set &= ~missing;
    return missing != 0;
}

// Ambient capabilities have to be inheritable and permitted before.
static int enforce_ambient(uint64_t ambient, const OwnedCapabilities &own) {
    static constexpr cap_flag_t needed[] = {CAP_INHERITABLE, CAP_PERMITTED};
    bool changed = false;
    for (unsigned capability = 0; capability <= cap_last_cap(); capability++)
        for (const cap_flag_t set : needed)
            if (has(ambient, capability) && !TRY(get_flag(own.get(), capability, set))) {
                TRY(set_flag(own.get(), capability, set, true));
                changed = true;
            }
    if (changed)
        TRY(apply(own));
    // No inheriting here: the loop has added what was needed, while the other way would clear all
    // other inheritable capabilities. As it also updated the caller's copy, change_sets() compares
    // with the new state.
    return capability_ambient_set_apply(ambient, false);
}

// 1 when anything differed.
static int change_sets(const CapabilityQuintet *q, const OwnedCapabilities &own) {
    const struct {
        cap_flag_t set;
        uint64_t wanted;
    } sets[] = {
        {CAP_INHERITABLE, q->inheritable}, {CAP_PERMITTED, q->permitted}, {CAP_EFFECTIVE, q->effective}};
    bool changed = false;
    for (unsigned capability = 0; capability <= cap_last_cap(); capability++)
        for (const auto &[set, wanted] : sets) {
            if (wanted == CAP_MASK_UNSET)
                continue;
            // The break leaves only the loop over the three sets; the next capability is still
            // tried.
            const int current = get_flag(own.get(), capability, set);
            if (current == -EINVAL)
                break; // the library is older than the kernel
            if (TRY(current) == has(wanted, capability))
                continue;
            TRY(set_flag(own.get(), capability, set, has(wanted, capability)));
            changed = true;
        }
    return changed;
}

int capability_quintet_enforce(const CapabilityQuintet *q) {
    check(q);
    OwnedCapabilities own;
    TRY(read_own(&own));
    if (q->ambient != CAP_MASK_UNSET)
        TRY(enforce_ambient(q->ambient, own));
    const bool changed = TRY(change_sets(q, own));
    if (q->bounding == CAP_MASK_UNSET)
        return changed ? apply(own) : 0;
    if (!changed)
        return capability_bounding_set_drop(q->bounding, false);

    // Shrinking the bounding set takes CAP_SETPCAP, which the new sets may lack: it goes last.
    const OwnedCapabilities meanwhile(cap_dup(own.get()));
    if (!meanwhile)
        return -errno;
    // For a while the process has the wanted sets plus CAP_SETPCAP. This works only if it is still
    // permitted now.
    TRY(set_flag(meanwhile.get(), CAP_SETPCAP, CAP_PERMITTED, true));
    TRY(set_flag(meanwhile.get(), CAP_SETPCAP, CAP_EFFECTIVE, true));
    TRY(apply(meanwhile));
    TRY(capability_bounding_set_drop(q->bounding, false));
    // When the wanted sets include a permitted and effective CAP_SETPCAP, both copies are equal
    // and there is nothing to take back.
    return cap_compare(meanwhile.get(), own.get()) != 0 ? apply(own) : 0;
}
