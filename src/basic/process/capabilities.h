#pragma once
// The capabilities of this process: its effective, permitted and inheritable ones, those that programs get
// without asking (ambient), and the bounding set, which nobody leaves again.
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/types.h>

typedef struct _cap_struct *cap_t; // as in <sys/capability.h>

constexpr uint64_t CAP_MASK_UNSET = UINT64_MAX; // leave a set as it is

// Sets have a bit for each capability.
struct CapabilityQuintet {
    uint64_t effective;
    uint64_t bounding;
    uint64_t inheritable;
    uint64_t permitted;
    uint64_t ambient;
};

CV_API_BEGIN
// 1 or 0.
int have_effective_cap(int capability);
// In the effective, permitted and inheritable sets.
int drop_capability(int capability);
int keep_capability(int capability);

bool ambient_capabilities_supported(void);
int capability_get_ambient(uint64_t *ret); // 1, or 0 where the kernel has none
int capability_update_inherited_set(cap_t capabilities, uint64_t set);
// Those that the bounding set lacks are left out.
int capability_ambient_set_apply(uint64_t set, bool also_inherit);

// Makes CAP_SETPCAP effective if it can. The optional result is how things were before.
int capability_gain_cap_setpcap(cap_t *ret_before_caps);
// Keeps only these in the bounding and inheritable sets, and if asked in those in force now.
int capability_bounding_set_drop(uint64_t keep, bool right_now);
// The same for programs that the kernel starts by itself.
int capability_bounding_set_drop_usermode(uint64_t keep);

// Becomes another user with no groups and no more than these capabilities. Failures are logged.
int drop_privileges(uid_t uid, gid_t gid, uint64_t keep_capabilities);

// Takes out what the bounding set lacks; whether there was any.
bool capability_quintet_mangle(CapabilityQuintet *q);
int capability_quintet_enforce(const CapabilityQuintet *q);
CV_API_END
