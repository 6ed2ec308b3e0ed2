#pragma once
// The controllers of control groups, sets of them, and how groups are named.
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <errno.h>
#include <stdint.h>

enum CGroupController : int {
    CGROUP_CONTROLLER_CPU,
    CGROUP_CONTROLLER_CPUACCT,
    CGROUP_CONTROLLER_CPUSET,
    CGROUP_CONTROLLER_IO,
    CGROUP_CONTROLLER_BLKIO,
    CGROUP_CONTROLLER_MEMORY,
    CGROUP_CONTROLLER_DEVICES,
    CGROUP_CONTROLLER_PIDS,
    // What the service manager does with programs that it loads into the kernel.
    CGROUP_CONTROLLER_BPF_FIREWALL,
    CGROUP_CONTROLLER_BPF_DEVICES,
    CGROUP_CONTROLLER_BPF_FOREIGN,
    CGROUP_CONTROLLER_BPF_SOCKET_BIND,
    CGROUP_CONTROLLER_BPF_RESTRICT_NETWORK_INTERFACES,
    _CGROUP_CONTROLLER_MAX,
    _CGROUP_CONTROLLER_INVALID = -EINVAL,
};

constexpr unsigned controller_bit(CGroupController controller) { return 1u << controller; }

enum CGroupMask : unsigned {
    CGROUP_MASK_CPU = controller_bit(CGROUP_CONTROLLER_CPU),
    CGROUP_MASK_CPUACCT = controller_bit(CGROUP_CONTROLLER_CPUACCT),
    CGROUP_MASK_CPUSET = controller_bit(CGROUP_CONTROLLER_CPUSET),
    CGROUP_MASK_IO = controller_bit(CGROUP_CONTROLLER_IO),
    CGROUP_MASK_BLKIO = controller_bit(CGROUP_CONTROLLER_BLKIO),
    CGROUP_MASK_MEMORY = controller_bit(CGROUP_CONTROLLER_MEMORY),
    CGROUP_MASK_DEVICES = controller_bit(CGROUP_CONTROLLER_DEVICES),
    CGROUP_MASK_PIDS = controller_bit(CGROUP_CONTROLLER_PIDS),
    CGROUP_MASK_BPF_FIREWALL = controller_bit(CGROUP_CONTROLLER_BPF_FIREWALL),
    CGROUP_MASK_BPF_DEVICES = controller_bit(CGROUP_CONTROLLER_BPF_DEVICES),
    CGROUP_MASK_BPF_FOREIGN = controller_bit(CGROUP_CONTROLLER_BPF_FOREIGN),
    CGROUP_MASK_BPF_SOCKET_BIND = controller_bit(CGROUP_CONTROLLER_BPF_SOCKET_BIND),
    CGROUP_MASK_BPF_RESTRICT_NETWORK_INTERFACES =
        controller_bit(CGROUP_CONTROLLER_BPF_RESTRICT_NETWORK_INTERFACES),

    // Those that have hierarchies of their own, those of the unified hierarchy, and those that are programs.
    CGROUP_MASK_V1 = CGROUP_MASK_CPU | CGROUP_MASK_CPUACCT | CGROUP_MASK_BLKIO | CGROUP_MASK_MEMORY |
                     CGROUP_MASK_DEVICES | CGROUP_MASK_PIDS,
    CGROUP_MASK_V2 =
        CGROUP_MASK_CPU | CGROUP_MASK_CPUSET | CGROUP_MASK_IO | CGROUP_MASK_MEMORY | CGROUP_MASK_PIDS,
    CGROUP_MASK_BPF = CGROUP_MASK_BPF_FIREWALL | CGROUP_MASK_BPF_DEVICES | CGROUP_MASK_BPF_FOREIGN |
                      CGROUP_MASK_BPF_SOCKET_BIND | CGROUP_MASK_BPF_RESTRICT_NETWORK_INTERFACES,
    CGROUP_MASK_ALL = controller_bit(_CGROUP_CONTROLLER_MAX) - 1,
};
CV_FLAGS(CGroupMask);

constexpr CGroupMask controller_mask(CGroupController controller) {
    return static_cast<CGroupMask>(controller_bit(controller));
}

// Kernels often mount these two as one hierarchy, so whoever means one gets both.
constexpr CGroupMask CGROUP_MASK_JOINED = CGROUP_MASK_CPU | CGROUP_MASK_CPUACCT;
constexpr CGroupMask extend_joined(CGroupMask mask) {
    return mask & CGROUP_MASK_JOINED ? mask | CGROUP_MASK_JOINED : mask;
}

enum CGroupIOLimitType : int {
    CGROUP_IO_RBPS_MAX,
    CGROUP_IO_WBPS_MAX,
    CGROUP_IO_RIOPS_MAX,
    CGROUP_IO_WIOPS_MAX,
    _CGROUP_IO_LIMIT_TYPE_MAX,
    _CGROUP_IO_LIMIT_TYPE_INVALID = -EINVAL,
};

// What happens to the processes of a group when memory runs out.
enum ManagedOOMMode : int {
    MANAGED_OOM_AUTO,
    MANAGED_OOM_KILL,
    _MANAGED_OOM_MODE_MAX,
    _MANAGED_OOM_MODE_INVALID = -EINVAL,
};
enum ManagedOOMPreference : int {
    MANAGED_OOM_PREFERENCE_NONE,
    MANAGED_OOM_PREFERENCE_AVOID,
    MANAGED_OOM_PREFERENCE_OMIT,
    _MANAGED_OOM_PREFERENCE_MAX,
    _MANAGED_OOM_PREFERENCE_INVALID = -EINVAL,
};

CV_API_BEGIN
DECLARE_NAMES(cgroup_controller, CGroupController);
DECLARE_NAMES(cgroup_io_limit_type, CGroupIOLimitType);
DECLARE_NAMES(managed_oom_mode, ManagedOOMMode);
DECLARE_NAMES(managed_oom_preference, ManagedOOMPreference);

extern const uint64_t cgroup_io_limit_defaults[_CGROUP_IO_LIMIT_TYPE_MAX];

// The name of a hierarchy: a controller, "name=" with a name, or "_corvane" for the service manager's own.
bool cg_controller_is_valid(const char *name);

// Names with blanks between them; NULL for the empty set. Unknown names are skipped on reading.
int cg_mask_to_string(CGroupMask mask, char **ret);
int cg_mask_from_string(const char *value, CGroupMask *ret);

// Groups that would be taken for the kernel's own files bear a "_" in front.
bool cg_needs_escape(const char *name);
int cg_escape(const char *name, char **ret);
const char *cg_unescape(const char *name);

// "a-b.slice" lies in "a.slice/a-b.slice".
int cg_slice_to_path(const char *unit, char **ret);
CV_API_END

// for (CGroupController controller : each_controller(mask)), in the order of their numbers.
struct ControllerRange {
    struct End {};
    struct Iterator {
        unsigned left;
        CGroupController operator*() const { return static_cast<CGroupController>(__builtin_ctz(left)); }
        Iterator &operator++() { return left &= left - 1, *this; }
        bool operator!=(End) const { return left != 0; }
    };
    unsigned mask;
    Iterator begin() const { return {mask}; }
    End end() const { return {}; }
};
constexpr ControllerRange each_controller(CGroupMask mask) { return {mask & CGROUP_MASK_ALL}; }
