// What a unit's control group may use, set over the bus: limits at any time, the rest while the unit is made.
#include "core/bus/control-group-settings.h"

#include "basic/files/device-paths.h"
#include "basic/system/system-facts.h"
#include "core/bus/unit-settings.h"
#include "core/bus/varlink-services.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/control-groups/device-lists.h"

#include <utility>

// Passes on what a setter said. When it stored a value, the kernel has to learn of it.
static int notify(const TransientSetting &setting, int result, auto invalidate) {
    if (result > 0 && setting.applies())
        invalidate(setting.unit);
    return result;
}
template <CGroupMask stale> static void invalidate(Unit *u) { unit_invalidate_cgroup(u, stale); }

static int set_accounting(const TransientSetting &set, CGroupContext *c) {
    return notify(set, set.flag("CPUAccounting", c->cpu_accounting),
                  [](Unit *u) { unit_invalidate_cgroup(u, get_cpu_accounting_mask()); })
        ?: notify(set, set.flag("IOAccounting", c->io_accounting), invalidate<CGROUP_MASK_IO>)
        ?: notify(set, set.flag("BlockIOAccounting", c->blockio_accounting), invalidate<CGROUP_MASK_BLKIO>)
        ?: notify(set, set.flag("MemoryAccounting", c->memory_accounting), invalidate<CGROUP_MASK_MEMORY>)
        ?: notify(set, set.flag("TasksAccounting", c->tasks_accounting), invalidate<CGROUP_MASK_PIDS>)
        ?: notify(set, set.flag("IPAccounting", c->ip_accounting), unit_invalidate_cgroup_bpf);
}

// ---- Weights and memory ----

// A number within bounds, or UINT64_MAX for none.
struct NumberSetting {
    const char *name;
    uint64_t CGroupContext::*field;
    CGroupMask stale; // the controllers that have to learn the new value
    uint64_t lowest, highest;
    const char *unset, *zero = "0"; // what stands for these two in the unit's file
    bool has_scale = false;         // it can be given as a share of all memory, too
    void (*mark_set)(CGroupContext *c) = nullptr;
};

#define MARKS(field) [](CGroupContext *c) { c->field##_set = true; }
#define MEMORY(name, field, lowest, has_scale, mark)                                                         \
    { name, &CGroupContext::field, CGROUP_MASK_MEMORY, lowest, UINT64_MAX, "infinity", "0", has_scale, mark }
#define CPU_WEIGHT(name, field)                                                                              \
    { name, &CGroupContext::field, CGROUP_MASK_CPU, CGROUP_WEIGHT_IDLE, CGROUP_WEIGHT_MAX, "", "idle" }
#define WEIGHT(name, field, controller, kind)                                                                \
    { name, &CGroupContext::field, CGROUP_MASK_##controller, CGROUP_##kind##_MIN, CGROUP_##kind##_MAX, "" }
static constexpr NumberSetting numbers[] = {
    CPU_WEIGHT("CPUWeight", cpu_weight),
    CPU_WEIGHT("StartupCPUWeight", startup_cpu_weight),
    WEIGHT("CPUShares", cpu_shares, CPU, CPU_SHARES),
    WEIGHT("StartupCPUShares", startup_cpu_shares, CPU, CPU_SHARES),
    WEIGHT("IOWeight", io_weight, IO, WEIGHT),
    WEIGHT("StartupIOWeight", startup_io_weight, IO, WEIGHT),
    WEIGHT("BlockIOWeight", blockio_weight, BLKIO, BLKIO_WEIGHT),
    WEIGHT("StartupBlockIOWeight", startup_blockio_weight, BLKIO, BLKIO_WEIGHT),

    MEMORY("MemoryMin", memory_min, 0, true, MARKS(memory_min)),
    MEMORY("MemoryLow", memory_low, 0, true, MARKS(memory_low)),
    MEMORY("StartupMemoryLow", startup_memory_low, 0, false, MARKS(startup_memory_low)),
    MEMORY("DefaultMemoryMin", default_memory_min, 0, true, MARKS(default_memory_min)),
    MEMORY("DefaultMemoryLow", default_memory_low, 0, true, MARKS(default_memory_low)),
    MEMORY("DefaultStartupMemoryLow", default_startup_memory_low, 0, false,
           MARKS(default_startup_memory_low)),
    MEMORY("MemoryHigh", memory_high, 1, true, nullptr),
    MEMORY("StartupMemoryHigh", startup_memory_high, 1, false, MARKS(startup_memory_high)),
    MEMORY("MemoryMax", memory_max, 1, true, nullptr),
    MEMORY("StartupMemoryMax", startup_memory_max, 1, false, MARKS(startup_memory_max)),
    MEMORY("MemoryLimit", memory_limit, 1, true, nullptr),
    MEMORY("MemorySwapMax", memory_swap_max, 0, true, nullptr),
    MEMORY("StartupMemorySwapMax", startup_memory_swap_max, 0, false, MARKS(startup_memory_swap_max)),
    MEMORY("MemoryZSwapMax", memory_zswap_max, 0, true, nullptr),
    MEMORY("StartupMemoryZSwapMax", startup_memory_zswap_max, 0, false, MARKS(startup_memory_zswap_max)),
};

static int refuse_range(const TransientSetting &setting) {
    return setting.refuse("Value specified in %s is out of range", setting.name);
}

// The key also names the drop-in, so that the share of a resource and its amount replace each other there.
static void write_limit(const TransientSetting &setting, const char *key, const char *value) {
    (void) unit_write_settingf(setting.unit, setting.flags, key, "%s=%s", key, value);
}

static void store_number(const TransientSetting &setting, CGroupContext *c, const NumberSetting &number,
                         uint64_t value) {
    c->*number.field = value;
    if (number.mark_set)
        number.mark_set(c);
    unit_invalidate_cgroup(setting.unit, number.stale);
    if (startswith(number.name, "Default")) // holds for all below
        unit_invalidate_cgroup_bpf(setting.unit);
}

static int set_number(const TransientSetting &setting, CGroupContext *c, const NumberSetting &number) {
    uint64_t value;
    TRY(cv_bus_message_read(setting.message, "t", &value));
    if (value != UINT64_MAX && (value < number.lowest || value > number.highest))
        return refuse_range(setting);
    if (setting.applies()) {
        store_number(setting, c, number, value);
        write_limit(setting, number.name,
                    value == UINT64_MAX ? number.unset
                    : value == 0        ? number.zero
                                        : format_text("%lu", value).get());
    }
    return 1;
}

struct ShareText {
    char text[32];
};
static ShareText share_text(uint32_t value) { // to hundredths of a percent
    const uint64_t share = (uint64_t{value} * 10000 + UINT32_MAX / 2) / UINT32_MAX;
    ShareText result;
    snprintf(result.text, sizeof result.text, "%lu.%02lu%%", share / 100, share % 100);
    return result;
}

static int set_share(const TransientSetting &setting, CGroupContext *c, const NumberSetting &number) {
    uint32_t share;
    TRY(cv_bus_message_read(setting.message, "u", &share));
    const uint64_t value = physical_memory_scale(share, UINT32_MAX);
    if (value < number.lowest || value == UINT64_MAX)
        return refuse_range(setting);
    if (setting.applies()) {
        store_number(setting, c, number, value);
        const ShareText text = share_text(share);
        const bool vanishes = value > 0 && streq(text.text, "0.00%");
        write_limit(setting, number.name, vanishes ? format_text("%lu", value).get() : text.text);
    }
    return 1;
}

static int set_any_number(const TransientSetting &setting, CGroupContext *c) {
    for (const NumberSetting &number : numbers)
        if (const char *rest = startswith(setting.name, number.name)) {
            if (!*rest)
                return set_number(setting, c, number);
            if (number.has_scale && streq(rest, "Scale"))
                return set_share(setting, c, number);
        }
    return 0;
}

// ---- Tasks and processors ----

static void store_tasks_max(const TransientSetting &setting, CGroupContext *c, CGroupTasksMax limit,
                            const char *text) {
    c->tasks_max = limit;
    unit_invalidate_cgroup(setting.unit, CGROUP_MASK_PIDS);
    write_limit(setting, "TasksMax", text);
}

static int set_tasks_max(const TransientSetting &setting, CGroupContext *c) {
    if (setting.is("TasksMax")) {
        uint64_t limit;
        TRY(cv_bus_message_read(setting.message, "t", &limit));
        if (limit == 0)
            return refuse_range(setting);
        if (setting.applies())
            store_tasks_max(setting, c, {limit, 0},
                            limit == UINT64_MAX ? "infinity" : format_text("%lu", limit).get());
        return 1;
    }
    if (!setting.is("TasksMaxScale"))
        return 0;
    uint32_t share;
    TRY(cv_bus_message_read(setting.message, "u", &share));
    if (share == 0 || share == UINT32_MAX)
        return refuse_range(setting);
    if (setting.applies()) {
        const uint64_t permille = (uint64_t{share} * 1000 + UINT32_MAX - 1) / UINT32_MAX;
        store_tasks_max(setting, c, {share, UINT32_MAX},
                        format_text("%lu.%lu%%", permille / 10, permille % 10).get());
    }
    return 1;
}

// In hundredths of a percent, which is as fine as unit files have it, and never none at all.
static OwnedString quota_text(usec_t quota) {
    if (quota == USEC_INFINITY)
        return copy_text("");
    constexpr usec_t percent = USEC_PER_SEC / 100, step = percent / 100;
    if (quota % percent == 0)
        return format_text("%lu%%", quota / percent);
    const usec_t steps = quota < step ? 1 : quota / step;
    return format_text("%lu.%02lu%%", steps / 100, steps % 100);
}

static int set_quota(const TransientSetting &setting, CGroupContext *c) {
    const bool is_period = setting.is("CPUQuotaPeriodUSec");
    if (!is_period && !setting.is("CPUQuotaPerSecUSec"))
        return 0;
    usec_t value;
    TRY(cv_bus_message_read(setting.message, "t", &value));
    if (!is_period && value == 0)
        return setting.refuse("CPUQuotaPerSecUSec= value out of range");
    if (!setting.applies())
        return 1;
    (is_period ? c->cpu_quota_period_usec : c->cpu_quota_per_sec_usec) = value;
    setting.unit->cpu_period_clamp_warned = false;
    unit_invalidate_cgroup(setting.unit, CGROUP_MASK_CPU);
    if (is_period)
        write_limit(setting, "CPUQuotaPeriodSec", value == USEC_INFINITY ? "" : timespan_text(value, 1).text);
    else
        write_limit(setting, "CPUQuota", quota_text(value).get());
    return 1;
}

static int set_processors(const TransientSetting &setting, const char *own, CPUSet &field) {
    if (!setting.is(own))
        return 0;
    const void *bits;
    size_t size;
    TRY(cv_bus_message_read_array(setting.message, 'y', &bits, &size));
    CPUSet set = {};
    TRY(cpu_set_from_dbus(static_cast<const uint8_t *>(bits), size, &set));
    const OnExit clean([&] { cpu_set_reset(&set); });
    if (!setting.applies())
        return 1;
    const OwnedString ranges(TRY_NEW(cpu_set_to_range_string(&set)));
    SettingLines lines(setting, own);
    TRY(lines.add(ranges.get()));
    std::swap(field, set);
    unit_invalidate_cgroup(setting.unit, CGROUP_MASK_CPUSET);
    TRY(lines.write());
    return 1;
}

// ---- Devices ----

// What a device has for itself. Some lists keep several numbers of a device, which are set one by one.
template <typename Item> struct DeviceSetting {
    const char *name, *key; // on the bus and in the unit's file
    CGroupMask stale;
    uint64_t lowest, highest;
    const char *out_of_range;
    uint64_t &(*number)(Item *item);
    void (*remove)(CGroupContext *c, Item *item); // NULL: only the number is unset, which makes it UINT64_MAX
    bool is_time = false;
};

static int check_device(const TransientSetting &setting, const char *path) {
    return path_is_normalized(path) && is_one_line(path)
               ? 0
               : setting.refuse("Path '%s' specified in %s= is not normalized.", path, setting.name);
}

template <auto links, typename Item>
static int write_devices(const TransientSetting &setting, Item *head, const DeviceSetting<Item> &device) {
    SettingLines lines(setting, device.key);
    for (Item *item : each_in_list<links>(head)) {
        const uint64_t number = device.number(item);
        if (number == CGROUP_LIMIT_MAX && !device.remove)
            continue;
        const OwnedString path(TRY_NEW(setting_word(item->path)));
        const OwnedString value =
            TRY_NEW(device.is_time ? copy_text(timespan_text(number, 1).text) : format_text("%lu", number));
        TRY(lines.add(path.get(), " ", value.get()));
    }
    return lines.write();
}

template <auto links, typename Item>
static int set_devices(const TransientSetting &setting, CGroupContext *c, Item *&head, const Item &fresh,
                       const DeviceSetting<Item> &device) {
    if (!setting.is(device.name))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(st)"));
    bool any = false;
    const char *path;
    uint64_t number;
    while (TRY(cv_bus_message_read(setting.message, "(st)", &path, &number)) > 0) {
        any = true;
        TRY(check_device(setting, path));
        if (number < device.lowest || number > device.highest)
            return setting.refuse(device.out_of_range);
        if (setting.applies())
            device.number(TRY_NEW(ensure_device<links>(head, path, fresh))) = number;
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!setting.applies())
        return 1;
    for (Item *item : each_in_list<links>(any ? nullptr : head)) // nothing was given, so nothing stays
        if (device.remove)
            device.remove(c, item);
        else
            device.number(item) = CGROUP_LIMIT_MAX;
    unit_invalidate_cgroup(setting.unit, device.stale);
    TRY(write_devices<links>(setting, head, device));
    return 1;
}

#define NUMBER(Item, field) [](Item *item) -> uint64_t & { return item->field; }

// Neither the kernel nor a unit's file takes a bandwidth of nothing.
#define BANDWIDTH(name, controller, Item, field)                                                             \
    {                                                                                                        \
        name, name, CGROUP_MASK_##controller, 1, UINT64_MAX, name "= value out of range",                    \
            NUMBER(Item, field), nullptr                                                                     \
    }

static int set_io_devices(const TransientSetting &setting, CGroupContext *c) {
    static constexpr DeviceSetting<CGroupIODeviceLimit> limits[] = {
        BANDWIDTH("IOReadBandwidthMax", IO, CGroupIODeviceLimit, limits[CGROUP_IO_RBPS_MAX]),
        BANDWIDTH("IOWriteBandwidthMax", IO, CGroupIODeviceLimit, limits[CGROUP_IO_WBPS_MAX]),
        BANDWIDTH("IOReadIOPSMax", IO, CGroupIODeviceLimit, limits[CGROUP_IO_RIOPS_MAX]),
        BANDWIDTH("IOWriteIOPSMax", IO, CGroupIODeviceLimit, limits[CGROUP_IO_WIOPS_MAX]),
    };
    static constexpr DeviceSetting<CGroupIODeviceWeight> weight = {
        "IODeviceWeight",
        "IODeviceWeight",
        CGROUP_MASK_IO,
        CGROUP_WEIGHT_MIN,
        CGROUP_WEIGHT_MAX,
        "IODeviceWeight= value out of range",
        NUMBER(CGroupIODeviceWeight, weight),
        cgroup_context_free_io_device_weight,
    };
    static constexpr DeviceSetting<CGroupIODeviceLatency> latency = {
        "IODeviceLatencyTargetUSec",
        "IODeviceLatencyTargetSec",
        CGROUP_MASK_IO,
        0,
        UINT64_MAX,
        nullptr,
        NUMBER(CGroupIODeviceLatency, target_usec),
        cgroup_context_free_io_device_latency,
        true,
    };
    for (const auto &limit : limits)
        if (const int r = set_devices<&CGroupIODeviceLimit::device_limits>(setting, c, c->io_device_limits,
                                                                           no_io_limits(), limit))
            return r;
    return set_devices<&CGroupIODeviceWeight::device_weights>(setting, c, c->io_device_weights, {}, weight)
               ?: set_devices<&CGroupIODeviceLatency::device_latencies>(setting, c, c->io_device_latencies,
                                                                        {}, latency);
}

static int set_blockio_devices(const TransientSetting &setting, CGroupContext *c) {
    static constexpr DeviceSetting<CGroupBlockIODeviceBandwidth> bandwidths[] = {
        BANDWIDTH("BlockIOReadBandwidth", BLKIO, CGroupBlockIODeviceBandwidth, rbps),
        BANDWIDTH("BlockIOWriteBandwidth", BLKIO, CGroupBlockIODeviceBandwidth, wbps),
    };
    static constexpr DeviceSetting<CGroupBlockIODeviceWeight> weight = {
        "BlockIODeviceWeight",
        "BlockIODeviceWeight",
        CGROUP_MASK_BLKIO,
        CGROUP_BLKIO_WEIGHT_MIN,
        CGROUP_BLKIO_WEIGHT_MAX,
        "BlockIODeviceWeight= out of range",
        NUMBER(CGroupBlockIODeviceWeight, weight),
        cgroup_context_free_blockio_device_weight,
    };
    for (const auto &bandwidth : bandwidths)
        if (const int r = set_devices<&CGroupBlockIODeviceBandwidth::device_bandwidths>(
                setting, c, c->blockio_device_bandwidths, no_bandwidths, bandwidth))
            return r;
    return set_devices<&CGroupBlockIODeviceWeight::device_weights>(setting, c, c->blockio_device_weights, {},
                                                                   weight);
}

static int set_allowed_devices(const TransientSetting &setting, CGroupContext *c) {
    if (!setting.is("DeviceAllow"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ss)"));
    bool any = false;
    const char *path, *rights;
    while (TRY(cv_bus_message_read(setting.message, "(ss)", &path, &rights)) > 0) {
        any = true;
        if (!valid_device_allow_pattern(path) || strpbrk(path, WHITESPACE))
            return setting.refuse("DeviceAllow= requires device node or pattern");
        const CGroupDevicePermissions permissions = cgroup_device_permissions_from_string(rights);
        if (permissions < 0)
            return setting.refuse("DeviceAllow= requires combination of rwm flags");
        if (setting.applies())
            TRY(cgroup_context_add_or_update_device_allow(c, path, permissions));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!setting.applies())
        return 1;
    while (!any && c->device_allow)
        cgroup_context_free_device_allow(c, c->device_allow);
    unit_invalidate_cgroup(setting.unit, CGROUP_MASK_DEVICES);
    SettingLines lines(setting, "DeviceAllow");
    for (const CGroupDeviceAllow *a : each_in_list<&CGroupDeviceAllow::device_allow>(c->device_allow)) {
        const OwnedString word(TRY_NEW(setting_word(a->path)));
        TRY(lines.add(word.get(), " ", cgroup_device_permissions_to_string(a->permissions)));
    }
    TRY(lines.write());
    return 1;
}

// ---- When memory runs out ----

static bool tells_about_memory(const TransientSetting &setting) {
    return setting.is("ManagedOOMSwap") || setting.is("ManagedOOMMemoryPressure") ||
           setting.is("ManagedOOMMemoryPressureLimit");
}

static int set_managed_oom(const TransientSetting &setting, CGroupContext *c) {
    if (!tells_about_memory(setting))
        return setting.word("ManagedOOMPreference", c->managed_oom_preference,
                            managed_oom_preference_from_string);
    if (!UNIT_VTABLE(setting.unit)->can_set_managed_oom)
        return setting.refuse("Cannot set %s for this unit type", setting.name);
    if (setting.is("ManagedOOMMemoryPressureLimit")) {
        uint32_t limit;
        TRY(cv_bus_message_read(setting.message, "u", &limit));
        if (setting.applies()) {
            c->managed_oom_memory_pressure_limit = limit;
            setting.write(share_text(limit).text);
        }
        if (c->managed_oom_memory_pressure != MANAGED_OOM_KILL)
            return 1;
    } else
        TRY(setting.word("ManagedOOMSwap", c->managed_oom_swap, managed_oom_mode_from_string)
                ?: setting.word("ManagedOOMMemoryPressure", c->managed_oom_memory_pressure,
                                managed_oom_mode_from_string));
    if (setting.applies())
        (void) manager_varlink_send_managed_oom_update(setting.unit);
    return 1;
}

// ---- While a unit is made ----

static int read_controllers(const TransientSetting &setting, CGroupMask *ret) {
    TRY(cv_bus_message_enter_container(setting.message, 'a', "s"));
    CGroupMask mask = {};
    const char *name;
    while (TRY(cv_bus_message_read(setting.message, "s", &name)) > 0) {
        const CGroupController controller = cgroup_controller_from_string(name);
        if (controller < 0)
            return setting.refuse("Unknown cgroup controller '%s'", name);
        mask |= controller_mask(controller);
    }
    *ret = mask;
    return cv_bus_message_exit_container(setting.message);
}

static int set_disabled_controllers(const TransientSetting &setting, CGroupContext *c) {
    CGroupMask mask;
    TRY(read_controllers(setting, &mask));
    if (!setting.applies())
        return 1;
    c->disable_controllers = mask ? c->disable_controllers | mask : mask;
    OwnedString names;
    TRY(cg_mask_to_string(c->disable_controllers, Out(names)));
    SettingLines lines(setting, setting.name);
    if (names)
        TRY(lines.add(names.get()));
    TRY(lines.write());
    return 1;
}

static int set_delegation(const TransientSetting &setting, CGroupContext *c) {
    if (!setting.is("Delegate") && !setting.is("DelegateControllers") && !setting.is("DelegateSubgroup") &&
        !setting.is("CoredumpReceive"))
        return 0;
    if (!UNIT_VTABLE(setting.unit)->can_delegate)
        return setting.refuse("Delegation not available for unit type");

    if (setting.is("DelegateControllers")) {
        CGroupMask mask;
        TRY(read_controllers(setting, &mask));
        if (!setting.applies())
            return 1;
        OwnedString names;
        TRY(cg_mask_to_string(mask, Out(names)));
        c->delegate = true;
        c->delegate_controllers = mask ? c->delegate_controllers | mask : mask;
        setting.write_line("Delegate", or_empty(names.get()));
        return 1;
    }
    if (setting.is("DelegateSubgroup")) {
        const char *name;
        TRY(cv_bus_message_read(setting.message, "s", &name));
        if (*name && (cg_needs_escape(name) || !is_setting_text(name)))
            return setting.refuse("Invalid control group name: %s", name);
        if (setting.applies()) {
            TRY(free_and_strdup(&c->delegate_subgroup, null_if_empty(name)));
            setting.write(name);
        }
        return 1;
    }
    const int r =
        setting.flag("CoredumpReceive", c->coredump_receive) ?: setting.flag("Delegate", c->delegate);
    if (r > 0 && setting.applies() && setting.is("Delegate"))
        c->delegate_controllers = c->delegate ? CGROUP_MASK_ALL : CGroupMask{};
    return r;
}

static int set_pressure_watch(const TransientSetting &setting, CGroupContext *c) {
    if (setting.is("MemoryPressureThresholdUSec")) {
        usec_t threshold;
        TRY(cv_bus_message_read(setting.message, "t", &threshold));
        if (setting.applies()) {
            c->memory_pressure_threshold_usec = threshold;
            setting.write_line("MemoryPressureThresholdSec", timespan_text(threshold, 1).text);
        }
        return 1;
    }
    if (!setting.is("MemoryPressureWatch"))
        return 0;
    const char *name;
    TRY(cv_bus_message_read(setting.message, "s", &name));
    const CGroupPressureWatch watch = cgroup_pressure_watch_from_string(name);
    if (watch < 0 && *name)
        return setting.refuse("Invalid %s setting: %s", setting.name, name);
    if (setting.applies()) {
        c->memory_pressure_watch = watch;
        setting.write(or_empty(cgroup_pressure_watch_to_string(watch)));
    }
    return 1;
}

// ---- The whole ----

static int set_at_any_time(const TransientSetting &set, CGroupContext *c) {
    return set_accounting(set, c) ?: set_any_number(set, c) ?: set_tasks_max(set, c) ?: set_quota(set, c)
        ?: set_processors(set, "AllowedCPUs", c->allowed_cpus)
        ?: set_processors(set, "StartupAllowedCPUs", c->startup_allowed_cpus)
        ?: set_processors(set, "AllowedMemoryNodes", c->allowed_memory_nodes)
        ?: set_processors(set, "StartupAllowedMemoryNodes", c->startup_allowed_memory_nodes)
        ?: set_io_devices(set, c) ?: set_blockio_devices(set, c)
        ?: notify(set, set.word("DevicePolicy", c->device_policy, cgroup_device_policy_from_string),
                  invalidate<CGROUP_MASK_DEVICES>)
        ?: set_allowed_devices(set, c)
        ?: set_network_access(set, c) ?: set_managed_oom(set, c);
}

int bus_cgroup_set_property(Unit *u, CGroupContext *c, const char *name, cv_bus_message *message,
                            unsigned flags, cv_bus_error *error) {
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    if (const int r = set_at_any_time(set, c))
        return r;
    if (set.is("DisableControllers"))
        return set_disabled_controllers(set, c);
    if (!u->transient || u->load_state != UNIT_STUB)
        return 0;
    return set_delegation(set, c) ?: set_network_programs(set, c) ?: set_pressure_watch(set, c);
}
