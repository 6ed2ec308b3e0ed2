/*
 * Fills, changes and frees the CGroupContext record of a unit, and works out which of its values
 * count at a given moment. A record goes through cgroup_context_init before any other use and
 * through cgroup_context_done at the end; in between, the adding functions put items that own
 * copies of their paths at the head of its lists. The questions about memory protection look
 * beyond one record: they climb from the unit through its slices, so their answers change when a
 * slice changes. The name tables at the top turn the enums into text and back.
 */
#include "core/control-groups/cgroup-settings.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/log/log.h"
#include "basic/system/system-facts.h"
#include "basic/system/virtualization.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "core/control-groups/memory-settings.h"
#include "core/manager/manager.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <algorithm>
#include <initializer_list>
#include <optional>

static constexpr NameTable<CGroupDevicePolicy, _CGROUP_DEVICE_POLICY_MAX> device_policies{{
    {CGROUP_DEVICE_POLICY_AUTO, "auto"},
    {CGROUP_DEVICE_POLICY_CLOSED, "closed"},
    {CGROUP_DEVICE_POLICY_STRICT, "strict"},
}};
DEFINE_NAMES(cgroup_device_policy, CGroupDevicePolicy, device_policies);

static constexpr NameTable<FreezerAction, _FREEZER_ACTION_MAX> freezer_actions{{
    {FREEZER_FREEZE, "freeze"},
    {FREEZER_THAW, "thaw"},
}};
DEFINE_NAMES(freezer_action, FreezerAction, freezer_actions);

static constexpr NameTable<CGroupPressureWatch, _CGROUP_PRESSURE_WATCH_MAX> pressure_watches{{
    {CGROUP_PRESSURE_WATCH_OFF, "off"},
    {CGROUP_PRESSURE_WATCH_AUTO, "auto"},
    {CGROUP_PRESSURE_WATCH_ON, "on"},
    {CGROUP_PRESSURE_WATCH_SKIP, "skip"},
}};
DEFINE_NAMES_OR_BOOLEAN(cgroup_pressure_watch, CGroupPressureWatch, pressure_watches,
                        CGROUP_PRESSURE_WATCH_ON);

static constexpr NameTable<CGroupIPAccountingMetric, _CGROUP_IP_ACCOUNTING_METRIC_MAX> ip_metrics{{
    {CGROUP_IP_INGRESS_BYTES, "IPIngressBytes"},
    {CGROUP_IP_INGRESS_PACKETS, "IPIngressPackets"},
    {CGROUP_IP_EGRESS_BYTES, "IPEgressBytes"},
    {CGROUP_IP_EGRESS_PACKETS, "IPEgressPackets"},
}};
DEFINE_NAMES(cgroup_ip_accounting_metric, CGroupIPAccountingMetric, ip_metrics);

static constexpr NameTable<CGroupIOAccountingMetric, _CGROUP_IO_ACCOUNTING_METRIC_MAX> io_metrics{{
    {CGROUP_IO_READ_BYTES, "IOReadBytes"},
    {CGROUP_IO_WRITE_BYTES, "IOWriteBytes"},
    {CGROUP_IO_READ_OPERATIONS, "IOReadOperations"},
    {CGROUP_IO_WRITE_OPERATIONS, "IOWriteOperations"},
}};
DEFINE_NAMES(cgroup_io_accounting_metric, CGroupIOAccountingMetric, io_metrics);

static constexpr NameTable<CGroupMemoryAccountingMetric, _CGROUP_MEMORY_ACCOUNTING_METRIC_MAX> memory_metrics{
    {
        {CGROUP_MEMORY_PEAK, "MemoryPeak"},
        {CGROUP_MEMORY_SWAP_PEAK, "MemorySwapPeak"},
        {CGROUP_MEMORY_SWAP_CURRENT, "MemorySwapCurrent"},
        {CGROUP_MEMORY_ZSWAP_CURRENT, "MemoryZSwapCurrent"},
    }};
DEFINE_NAMES(cgroup_memory_accounting_metric, CGroupMemoryAccountingMetric, memory_metrics);

// The value itself is the index, since the three bits make every number from 0 to 7: m is 1, r is
// 2, w is 4, so 6 gives "rw" and 7 "rwm". Changing a bit in the enum means reordering this table.
// Numbers outside the range, such as the negative invalid value, give null.
const char *cgroup_device_permissions_to_string(CGroupDevicePermissions permissions) {
    static constexpr const char *names[_CGROUP_DEVICE_PERMISSIONS_MAX] = {"",  "m",  "r",  "rm",
                                                                          "w", "wm", "rw", "rwm"};
    return permissions >= 0 && permissions < _CGROUP_DEVICE_PERMISSIONS_MAX ? names[permissions] : nullptr;
}

// Letters may come in any order and more than once, as each only sets its bit: "wr" and "rwr" both
// give 6. An empty text gives 0 and not an error, and the adding functions below read 0 as all
// permissions. One unknown letter rejects the whole text.
CGroupDevicePermissions cgroup_device_permissions_from_string(const char *text) {
    if (!text)
        return _CGROUP_DEVICE_PERMISSIONS_INVALID;
    CGroupDevicePermissions permissions = {};
    for (const char *c = text; *c; c++)
        switch (*c) {
        case 'r':
            permissions |= CGROUP_DEVICE_READ;
            break;
        case 'w':
            permissions |= CGROUP_DEVICE_WRITE;
            break;
        case 'm':
            permissions |= CGROUP_DEVICE_MKNOD;
            break;
        default:
            return _CGROUP_DEVICE_PERMISSIONS_INVALID;
        }
    return permissions;
}

// ---- The record ----

void cgroup_context_init(CGroupContext *c) {
    // Nothing is freed here, so a record that already holds lists or sets has to pass through
    // cgroup_context_done first, or they leak. The zeroing comes before the rest because the lines
    // after it only touch fields for which zero would be a real setting.
    check(c);
    *c = {};
    // A weight of its own kind for "not set" lets cgroup_context_cpu_weight tell silence from a
    // chosen number.
    for (uint64_t *weight : {&c->cpu_weight, &c->startup_cpu_weight, &c->io_weight, &c->startup_io_weight})
        *weight = CGROUP_WEIGHT_INVALID;
    c->cpu_shares = c->startup_cpu_shares = CGROUP_CPU_SHARES_INVALID;
    c->blockio_weight = c->startup_blockio_weight = CGROUP_BLKIO_WEIGHT_INVALID;
    c->cpu_quota_per_sec_usec = c->cpu_quota_period_usec = c->memory_pressure_threshold_usec = USEC_INFINITY;
    // A protection starts at 0, which protects nothing, and a limit at UINT64_MAX, which limits
    // nothing. Zero in a limit would forbid all memory, so the zeroing above isn't enough. Going
    // through the table means that a setting added there gets its start value here too.
    for (const MemorySetting &memory : memory_settings)
        c->*memory.value = memory.kind == MemoryKind::Protection ? CGROUP_LIMIT_MIN : CGROUP_LIMIT_MAX;
    c->tasks_max = CGROUP_TASKS_MAX_UNSET;
    // Zero would read as CGROUP_PRESSURE_WATCH_OFF, a choice that nobody made.
    c->memory_pressure_watch = _CGROUP_PRESSURE_WATCH_INVALID;
}

// Every item of these lists owns one path besides its numbers.
template <auto links, auto path, typename Item> static void free_item(Item *&head, Item *item) {
    // The item leaves the list before it is freed, since unlinking works on the links stored
    // inside it. It must be in the list that head belongs to.
    check(item);
    list_remove<links>(head, item);
    free(item->*path);
    free(item);
}
// The head is passed twice: by reference, so that unlinking moves it on to the next item, and by
// value, so that the function still knows the old first item and frees that one. The loop ends
// once the last removal leaves the head null.
template <auto links, auto path, typename Item> static void free_items(Item *&head) {
    while (head)
        free_item<links, path>(head, head);
}

// Makes one public function for each kind of item. The links and path members are template
// arguments, so a wrong pairing of list and item type fails to compile.
#define DEFINE_FREE_ITEM(function, Item, list, links, path)                                                  \
    void function(CGroupContext *c, Item *item) {                                                            \
        check(c);                                                                                            \
        free_item<&Item::links, &Item::path>(c->list, item);                                                 \
    }
DEFINE_FREE_ITEM(cgroup_context_free_device_allow, CGroupDeviceAllow, device_allow, device_allow, path)
DEFINE_FREE_ITEM(cgroup_context_free_io_device_weight, CGroupIODeviceWeight, io_device_weights,
                 device_weights, path)
DEFINE_FREE_ITEM(cgroup_context_free_io_device_limit, CGroupIODeviceLimit, io_device_limits, device_limits,
                 path)
DEFINE_FREE_ITEM(cgroup_context_free_io_device_latency, CGroupIODeviceLatency, io_device_latencies,
                 device_latencies, path)
DEFINE_FREE_ITEM(cgroup_context_free_blockio_device_weight, CGroupBlockIODeviceWeight, blockio_device_weights,
                 device_weights, path)
DEFINE_FREE_ITEM(cgroup_context_free_blockio_device_bandwidth, CGroupBlockIODeviceBandwidth,
                 blockio_device_bandwidths, device_bandwidths, path)
DEFINE_FREE_ITEM(cgroup_context_remove_bpf_foreign_program, CGroupBPFForeignProgram, bpf_foreign_programs,
                 programs, bpffs_path)

void cgroup_context_remove_socket_bind(CGroupSocketBindItem **head) {
    // These items own no path and all go at once, so nothing is unlinked one by one. The null head
    // at the end leaves an empty list that can be filled or cleared again.
    check(head);
    for (CGroupSocketBindItem *item : each_in_list<&CGroupSocketBindItem::socket_bind_items>(*head))
        free(item);
    *head = nullptr;
}

// Releases what the record owns but leaves its plain numbers and flags as they were. A record that
// is to be used again with default settings therefore needs cgroup_context_init afterwards.
void cgroup_context_done(CGroupContext *c) {
    check(c);
    free_items<&CGroupIODeviceWeight::device_weights, &CGroupIODeviceWeight::path>(c->io_device_weights);
    free_items<&CGroupIODeviceLatency::device_latencies, &CGroupIODeviceLatency::path>(
        c->io_device_latencies);
    free_items<&CGroupIODeviceLimit::device_limits, &CGroupIODeviceLimit::path>(c->io_device_limits);
    free_items<&CGroupBlockIODeviceWeight::device_weights, &CGroupBlockIODeviceWeight::path>(
        c->blockio_device_weights);
    free_items<&CGroupBlockIODeviceBandwidth::device_bandwidths, &CGroupBlockIODeviceBandwidth::path>(
        c->blockio_device_bandwidths);
    free_items<&CGroupDeviceAllow::device_allow, &CGroupDeviceAllow::path>(c->device_allow);
    free_items<&CGroupBPFForeignProgram::programs, &CGroupBPFForeignProgram::bpffs_path>(
        c->bpf_foreign_programs);
    cgroup_context_remove_socket_bind(&c->socket_bind_allow);
    cgroup_context_remove_socket_bind(&c->socket_bind_deny);

    c->ip_address_allow = set_free(c->ip_address_allow);
    c->ip_address_deny = set_free(c->ip_address_deny);
    c->ip_ingress_filter_paths = strv_free(c->ip_ingress_filter_paths);
    c->ip_egress_filter_paths = strv_free(c->ip_egress_filter_paths);
    c->restrict_network_interfaces = set_free(c->restrict_network_interfaces);

    for (CPUSet *set : {&c->allowed_cpus, &c->startup_allowed_cpus, &c->allowed_memory_nodes,
                        &c->startup_allowed_memory_nodes})
        cpu_set_reset(set);
    free(c->delegate_subgroup);
    c->delegate_subgroup = nullptr;
    nft_set_context_clear(&c->nft_set_context);
}

// Adds without looking for an entry with the same path, so duplicates are possible;
// cgroup_context_add_or_update_device_allow is the one that avoids them. The permissions must lie
// between 0 and 7, which rules out the invalid value from a failed parse.
int cgroup_context_add_device_allow(CGroupContext *c, const char *device,
                                    CGroupDevicePermissions permissions) {
    check(c);
    check(device);
    check(permissions >= 0 && permissions < _CGROUP_DEVICE_PERMISSIONS_MAX);
    // Both allocations come before the list is touched, so running out of memory leaves the record
    // unchanged. If the second one fails, the owned string frees the copied path.
    OwnedString path(TRY_NEW(strdup(device)));
    CGroupDeviceAllow *item = TRY_NEW(allocate_zeroed<CGroupDeviceAllow>());
    item->path = path.release();
    // No permissions at all stands for all of them: 0 is stored as 7, while 2 stays 2.
    item->permissions = permissions ? permissions : _CGROUP_DEVICE_PERMISSIONS_ALL;
    list_prepend<&CGroupDeviceAllow::device_allow>(c->device_allow, item);
    return 0;
}

// An existing entry gets the new permissions in place of the old, not added to them: an entry with
// r that is updated with w ends up with w alone. Only the first match from the head is changed;
// without one a new entry is made.
int cgroup_context_add_or_update_device_allow(CGroupContext *c, const char *device,
                                              CGroupDevicePermissions permissions) {
    check(c);
    check(device);
    check(permissions >= 0 && permissions < _CGROUP_DEVICE_PERMISSIONS_MAX);
    for (CGroupDeviceAllow *item : each_in_list<&CGroupDeviceAllow::device_allow>(c->device_allow))
        if (path_equal(item->path, device)) {
            item->permissions = permissions ? permissions : _CGROUP_DEVICE_PERMISSIONS_ALL;
            return 0;
        }
    return cgroup_context_add_device_allow(c, device, permissions);
}

int cgroup_context_add_bpf_foreign_program(CGroupContext *c, uint32_t attach_type, const char *bpffs_path) {
    check(c);
    check(bpffs_path);
    // Relative paths and paths with parts such as ".." are refused before anything is allocated.
    if (!path_is_absolute(bpffs_path) || !path_is_normalized(bpffs_path))
        return log_error_errno(EINVAL, "Path is not normalized: %m");
    // A failed copy skips the second allocation and leaves program null, so the one test below
    // covers both failures.
    OwnedString path(strdup(bpffs_path));
    CGroupBPFForeignProgram *program = path ? allocate_zeroed<CGroupBPFForeignProgram>() : nullptr;
    if (!program)
        return log_oom();
    program->attach_type = static_cast<int>(attach_type);
    program->bpffs_path = path.release();
    list_prepend<&CGroupBPFForeignProgram::programs>(c->bpf_foreign_programs, program);
    return 0;
}

// ---- Values in force ----

uint64_t cgroup_context_cpu_weight(const CGroupContext *c, ManagerState state) {
    // The startup weight wins only while the manager is initializing, starting or stopping. With a
    // startup weight of 500 and no normal one, the answer is 500 during start and
    // CGROUP_WEIGHT_DEFAULT, 100, once the system runs.
    check(c);
    if (IN_SET(state, MANAGER_INITIALIZING, MANAGER_STARTING, MANAGER_STOPPING) &&
        c->startup_cpu_weight != CGROUP_WEIGHT_INVALID)
        return c->startup_cpu_weight;
    return c->cpu_weight != CGROUP_WEIGHT_INVALID ? c->cpu_weight : CGROUP_WEIGHT_DEFAULT;
}

// With scale 0 the value is a plain count, so the unset pair comes out as UINT64_MAX. A pair such
// as {15, 100} asks for 15 parts in 100 of what the system allows.
uint64_t cgroup_tasks_max_resolve(const CGroupTasksMax *tasks_max) {
    check(tasks_max);
    return tasks_max->scale == 0 ? tasks_max->value
                                 : system_tasks_max_scale(tasks_max->value, tasks_max->scale);
}

// The unit's own protection, else what the nearest slice that says so gives to its descendants. Bits of a
// record have no address, so the questions are functions.
template <typename IsSet, typename IsDefaultSet>
static std::optional<uint64_t> protection_in_force(Unit *u, IsSet is_set, uint64_t CGroupContext::*own,
                                                   IsDefaultSet is_default_set,
                                                   uint64_t CGroupContext::*given) {
    // A set bit ends the search even when its value is 0, so a unit or slice can switch off a
    // protection given further up. An empty result means that nobody said anything, which lets the
    // caller choose its own fallback.
    check(u);
    if (const CGroupContext *c = unit_get_cgroup_context(u); c && is_set(c))
        return c->*own;
    // The step up comes before the first test, so the unit's own default_ value is passed over: it
    // is meant for its descendants. A slice's plain protection isn't read here either, only what
    // it gives.
    while ((u = UNIT_GET_SLICE(u)))
        if (const CGroupContext *c = unit_get_cgroup_context(u); c && is_default_set(c))
            return c->*given;
    return {};
}
// Builds all the member names from one: memory_min leads to memory_min_set, default_memory_min_set
// and default_memory_min. Fields of the record that are used with it have to keep this pattern.
#define PROTECTION_IN_FORCE(u, value)                                                                        \
    protection_in_force(                                                                                     \
        u, [](const CGroupContext *c) -> bool { return c->value##_set; }, &CGroupContext::value,             \
        [](const CGroupContext *c) -> bool { return c->default_##value##_set; },                             \
        &CGroupContext::default_##value)

// These three turn "nobody said anything" into 0, so a caller can't tell it from a protection that
// was set to 0.
uint64_t unit_get_ancestor_memory_min(Unit *u) { return PROTECTION_IN_FORCE(u, memory_min).value_or(0); }
uint64_t unit_get_ancestor_memory_low(Unit *u) { return PROTECTION_IN_FORCE(u, memory_low).value_or(0); }
uint64_t unit_get_ancestor_startup_memory_low(Unit *u) {
    return PROTECTION_IN_FORCE(u, startup_memory_low).value_or(0);
}
// During startup a startup value wins even if it is 0, and only silence falls back to memory_low.
// With a memory_low of 1G on the unit and a default startup value of 0 on its slice, the answer is
// 0 during startup and 1G after it.
uint64_t unit_get_memory_low_in_force(Unit *u, bool startup) {
    const uint64_t low = unit_get_ancestor_memory_low(u);
    return startup ? PROTECTION_IN_FORCE(u, startup_memory_low).value_or(low) : low;
}

// Protections count wherever they come from, the unit or a slice above it, but only when greater
// than 0. The unit must have a record, as the check stops the program otherwise.
bool unit_has_unified_memory_config(Unit *u) {
    const CGroupContext *c = unit_get_cgroup_context(u);
    check(c);
    return unit_get_ancestor_memory_min(u) > 0 || unit_get_ancestor_memory_low(u) > 0 ||
           unit_get_ancestor_startup_memory_low(u) > 0 ||
           std::ranges::any_of(memory_settings, [&](const MemorySetting &memory) {
               // Limits aren't inherited, so the unit's own record decides. Protections were
               // handled above, and rows without an attribute are left out.
               return memory.attribute && memory.kind != MemoryKind::Protection && memory.is_set(c);
           });
}

// A negative answer from detect_container, a failure, counts as not being in a container.
bool manager_owns_host_root_cgroup(Manager *m) {
    check(m);
    return MANAGER_IS_SYSTEM(m) && detect_container() <= 0 && empty_or_root(m->cgroup_root);
}

// A group that isn't realized, or is realized without the cpuset controller, has nothing to read,
// and neither has the older layout. All of these give -ENODATA.
int unit_get_cpuset(Unit *u, CPUSet *cpus, const char *name) {
    check(u);
    check(cpus);
    if (!u->cgroup_path || !(u->cgroup_realized_mask & CGROUP_MASK_CPUSET))
        return -ENODATA;
    if (TRY(cg_all_unified()) == 0)
        return -ENODATA;
    OwnedString value;
    const int r = cg_get_attribute("cpuset", u->cgroup_path, name, Out(value));
    // This comes before TRY because TRY would hand -ENOENT to the caller, who expects -ENODATA for
    // a missing attribute.
    if (r == -ENOENT)
        return -ENODATA;
    TRY(r);
    return parse_cpu_set_full(value.get(), cpus, false, nullptr, nullptr, 0, nullptr);
}
