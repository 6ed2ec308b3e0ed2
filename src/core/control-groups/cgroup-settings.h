/*
 * Defines the record that holds a unit's control-group settings, the items of its lists and the
 * functions that fill, free and question it. A setting that nobody made is marked in one of
 * several ways: by a special value, by a _set bit that stays false, or by a start value that has
 * no effect. Because of these marks a record filled with zeros isn't an empty one, and
 * cgroup_context_init has to come first.
 */
#pragma once
// Every setting of a unit that its control group carries out: accounting, limits, devices, addresses and
// memory pressure.
#include "basic/cgroup/group-names.h"
#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "basic/text/name-table.h"
#include "basic/time/time-values.h"
#include "core/units/unit.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "shared/collections/bit-sets.h"
#include "shared/machine/control-group-making.h"
#include "shared/packet-filter/firewall-sets.h"

#include <stdint.h>

// The fixed underlying type makes this enum usable in cgroup_context_cpu_weight without the
// manager's header.
enum ManagerState : int;

constexpr uint64_t CGROUP_WEIGHT_DEFAULT = 100;
constexpr uint64_t CGROUP_CPU_SHARES_DEFAULT = 1024;
constexpr uint64_t CGROUP_BLKIO_WEIGHT_DEFAULT = 500;
constexpr uint64_t CGROUP_BFQ_WEIGHT_MIN = 1, CGROUP_BFQ_WEIGHT_DEFAULT = 100, CGROUP_BFQ_WEIGHT_MAX = 1000;

// The ends of the range are also the start values: MIN for protections, MAX for limits, so that
// neither does anything until it is set.
constexpr uint64_t CGROUP_LIMIT_MIN = 0, CGROUP_LIMIT_MAX = UINT64_MAX;
constexpr uint64_t CGROUP_CPU_QUOTA_DEFAULT_PERIOD_USEC = 100 * USEC_PER_MSEC;

// A number of tasks, or a share of what the system allows when scale isn't 0.
struct CGroupTasksMax {
    uint64_t value, scale;
};
// Only this exact pair means unset, so UINT64_MAX can't serve as a plain count.
constexpr CGroupTasksMax CGROUP_TASKS_MAX_UNSET = {UINT64_MAX, 0};
// Gives false for {UINT64_MAX, 0} alone. {0, 0} counts as set and is a limit of no tasks, and {15,
// 100} is set because of its scale.
constexpr bool cgroup_tasks_max_isset(const CGroupTasksMax *t) {
    return t->value != UINT64_MAX || t->scale != 0;
}

// In this enum and the next two, _MAX gives the size of the name table in the source file, so a
// new value goes before it and needs a row there. The invalid value is a negative error number and
// can't collide with a real one.
enum CGroupDevicePolicy : int {
    CGROUP_DEVICE_POLICY_AUTO,
    CGROUP_DEVICE_POLICY_CLOSED,
    CGROUP_DEVICE_POLICY_STRICT,
    _CGROUP_DEVICE_POLICY_MAX,
    _CGROUP_DEVICE_POLICY_INVALID = -EINVAL,
};
enum FreezerAction : int {
    FREEZER_FREEZE,
    FREEZER_THAW,
    _FREEZER_ACTION_MAX,
    _FREEZER_ACTION_INVALID = -EINVAL
};
// Off is 0, so a record without a choice holds the invalid value instead.
enum CGroupPressureWatch : int {
    CGROUP_PRESSURE_WATCH_OFF,
    CGROUP_PRESSURE_WATCH_AUTO,
    CGROUP_PRESSURE_WATCH_ON,
    CGROUP_PRESSURE_WATCH_SKIP,
    _CGROUP_PRESSURE_WATCH_MAX,
    _CGROUP_PRESSURE_WATCH_INVALID = -EINVAL,
};
// The values are bits that can be combined, which makes _MAX, 8, one more than the largest
// combination, 7. cgroup_device_permissions_to_string uses the combination as an index.
enum CGroupDevicePermissions : int {
    CGROUP_DEVICE_MKNOD = 1 << 0,
    CGROUP_DEVICE_READ = 1 << 1,
    CGROUP_DEVICE_WRITE = 1 << 2,
    _CGROUP_DEVICE_PERMISSIONS_MAX = 1 << 3,
    _CGROUP_DEVICE_PERMISSIONS_ALL = _CGROUP_DEVICE_PERMISSIONS_MAX - 1,
    _CGROUP_DEVICE_PERMISSIONS_INVALID = -EINVAL,
};
// Parsing joins the bits with |=, which a plain enum doesn't support in C++ without operators of
// its own.
CV_FLAGS(CGroupDevicePermissions);

// The items of the lists below. Each owns its path; the newest comes first.
struct CGroupDeviceAllow {
    ListLinks<CGroupDeviceAllow> device_allow;
    char *path;
    // The adding functions store 7 when they are given 0.
    CGroupDevicePermissions permissions;
};
struct CGroupIODeviceWeight {
    ListLinks<CGroupIODeviceWeight> device_weights;
    char *path;
    uint64_t weight;
};
struct CGroupIODeviceLimit {
    ListLinks<CGroupIODeviceLimit> device_limits;
    char *path;
    uint64_t limits[_CGROUP_IO_LIMIT_TYPE_MAX];
};
struct CGroupIODeviceLatency {
    ListLinks<CGroupIODeviceLatency> device_latencies;
    char *path;
    usec_t target_usec;
};
struct CGroupBlockIODeviceWeight {
    ListLinks<CGroupBlockIODeviceWeight> device_weights;
    char *path;
    uint64_t weight;
};
struct CGroupBlockIODeviceBandwidth {
    ListLinks<CGroupBlockIODeviceBandwidth> device_bandwidths;
    char *path;
    uint64_t rbps, wbps;
};
struct CGroupBPFForeignProgram {
    ListLinks<CGroupBPFForeignProgram> programs;
    int attach_type;
    // Absolute and normalized, as cgroup_context_add_bpf_foreign_program turns other paths away.
    char *bpffs_path;
};
// Unlike the items above it owns no path, so whole lists of it are freed by
// cgroup_context_remove_socket_bind without the helper for the others.
struct CGroupSocketBindItem {
    ListLinks<CGroupSocketBindItem> socket_bind_items;
    int address_family, ip_protocol;
    uint16_t nr_ports; // 0: any port
    uint16_t port_min;
};

// The record owns its lists, sets and strings until cgroup_context_done frees them. A plain
// assignment copies only the pointers, and finishing both records would then free everything
// twice.
struct CGroupContext {
    bool cpu_accounting, io_accounting, blockio_accounting, memory_accounting, tasks_accounting,
        ip_accounting;
    bool memory_oom_group;

    bool delegate;
    CGroupMask delegate_controllers, disable_controllers;
    char *delegate_subgroup;

    // CGROUP_WEIGHT_INVALID means not set. The startup weight takes over while the manager starts
    // or stops.
    uint64_t cpu_weight, startup_cpu_weight;
    // USEC_INFINITY in either field means that nothing was set.
    usec_t cpu_quota_per_sec_usec, cpu_quota_period_usec;
    CPUSet allowed_cpus, startup_allowed_cpus, allowed_memory_nodes, startup_allowed_memory_nodes;

    uint64_t io_weight, startup_io_weight;
    CGroupIODeviceWeight *io_device_weights;
    CGroupIODeviceLimit *io_device_limits;
    CGroupIODeviceLatency *io_device_latencies;

    // What a slice gives to the units below it. The slice itself isn't protected by these values.
    uint64_t default_memory_min, default_memory_low, default_startup_memory_low;
    uint64_t memory_min, memory_low, startup_memory_low;
    uint64_t memory_high, startup_memory_high, memory_max, startup_memory_max;
    uint64_t memory_swap_max, startup_memory_swap_max, memory_zswap_max, startup_memory_zswap_max;
    // These bits tell a chosen 0 from silence. With memory_min_set, a memory_min of 0 ends the
    // search; without it the search goes on through the slices. PROTECTION_IN_FORCE forms the
    // names, so they have to follow those of the values.
    bool default_memory_min_set : 1;
    bool default_memory_low_set : 1;
    bool default_startup_memory_low_set : 1;
    bool memory_min_set : 1;
    bool memory_low_set : 1;
    bool startup_memory_low_set : 1;
    bool startup_memory_high_set : 1;
    bool startup_memory_max_set : 1;
    bool startup_memory_swap_max_set : 1;
    bool startup_memory_zswap_max_set : 1;

    Set *ip_address_allow, *ip_address_deny; // address prefixes
    bool ip_address_allow_reduced, ip_address_deny_reduced;
    char **ip_ingress_filter_paths, **ip_egress_filter_paths;
    CGroupBPFForeignProgram *bpf_foreign_programs;
    Set *restrict_network_interfaces;
    bool restrict_network_interfaces_is_allow_list;

    // For the older layout of control groups.
    uint64_t cpu_shares, startup_cpu_shares;
    uint64_t blockio_weight, startup_blockio_weight;
    CGroupBlockIODeviceWeight *blockio_device_weights;
    CGroupBlockIODeviceBandwidth *blockio_device_bandwidths;
    uint64_t memory_limit;

    CGroupDevicePolicy device_policy;
    CGroupDeviceAllow *device_allow;
    CGroupSocketBindItem *socket_bind_allow, *socket_bind_deny;
    // All zeros would be a limit of no tasks, hence CGROUP_TASKS_MAX_UNSET at the start.
    CGroupTasksMax tasks_max;

    ManagedOOMMode managed_oom_swap, managed_oom_memory_pressure;
    uint32_t managed_oom_memory_pressure_limit; // UINT32_MAX: all of the time
    ManagedOOMPreference managed_oom_preference;

    CGroupPressureWatch memory_pressure_watch;
    usec_t memory_pressure_threshold_usec;
    NFTSetContext nft_set_context;
    bool coredump_receive;
};

CV_API_BEGIN
void cgroup_context_init(CGroupContext *c);
void cgroup_context_done(CGroupContext *c);
int cgroup_context_add_device_allow(CGroupContext *c, const char *device,
                                    CGroupDevicePermissions permissions);
int cgroup_context_add_or_update_device_allow(CGroupContext *c, const char *device,
                                              CGroupDevicePermissions permissions);
int cgroup_context_add_bpf_foreign_program(CGroupContext *c, uint32_t attach_type, const char *bpffs_path);
// Here and in the six functions below, the item must be in the matching list of this very record,
// and it is gone after the call.
void cgroup_context_free_device_allow(CGroupContext *c, CGroupDeviceAllow *a);
void cgroup_context_free_io_device_weight(CGroupContext *c, CGroupIODeviceWeight *w);
void cgroup_context_free_io_device_limit(CGroupContext *c, CGroupIODeviceLimit *l);
void cgroup_context_free_io_device_latency(CGroupContext *c, CGroupIODeviceLatency *l);
void cgroup_context_free_blockio_device_weight(CGroupContext *c, CGroupBlockIODeviceWeight *w);
void cgroup_context_free_blockio_device_bandwidth(CGroupContext *c, CGroupBlockIODeviceBandwidth *b);
void cgroup_context_remove_bpf_foreign_program(CGroupContext *c, CGroupBPFForeignProgram *p);
// Takes the head and not the record, because the record has two such lists, one to allow and one
// to deny.
void cgroup_context_remove_socket_bind(CGroupSocketBindItem **head);

// The caller supplies the state, as a record has no link to its manager.
uint64_t cgroup_context_cpu_weight(const CGroupContext *c, ManagerState state);
uint64_t cgroup_tasks_max_resolve(const CGroupTasksMax *tasks_max);
uint64_t unit_get_ancestor_memory_min(Unit *u);
uint64_t unit_get_ancestor_memory_low(Unit *u);
uint64_t unit_get_ancestor_startup_memory_low(Unit *u);
uint64_t unit_get_memory_low_in_force(Unit *u, bool startup);
bool unit_has_unified_memory_config(Unit *u);
bool manager_owns_host_root_cgroup(Manager *m);
// The name picks the attribute of the cpuset controller to read. -ENODATA says that there is
// nothing to report; other negative values are real failures.
int unit_get_cpuset(Unit *u, CPUSet *cpus, const char *name);

DECLARE_NAMES(cgroup_device_policy, CGroupDevicePolicy);
DECLARE_NAMES(freezer_action, FreezerAction);
DECLARE_NAMES(cgroup_pressure_watch, CGroupPressureWatch);
DECLARE_NAMES(cgroup_ip_accounting_metric, CGroupIPAccountingMetric);
DECLARE_NAMES(cgroup_io_accounting_metric, CGroupIOAccountingMetric);
DECLARE_NAMES(cgroup_memory_accounting_metric, CGroupMemoryAccountingMetric);
DECLARE_NAMES(cgroup_device_permissions, CGroupDevicePermissions);
CV_API_END
