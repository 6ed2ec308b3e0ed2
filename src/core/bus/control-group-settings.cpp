// What a unit's control group may use, set over the bus: limits at any time, the rest while the unit is made.
#include "core/bus/control-group-settings.h"

#include "basic/files/device-paths.h"
#include "basic/system/system-facts.h"
#include "core/bus/unit-settings.h"
#include "core/bus/varlink-services.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/control-groups/device-lists.h"
#include "core/control-groups/memory-settings.h"

#include <utility>

// Passes on what a setter said. When it stored a value, the kernel has to learn of it.
static int notify(const TransientSetting &setting, int result, auto invalidate) {
    if (result > 0 && setting.applies())
        invalidate(setting.unit);
    return result;
}
template <CGroupMask stale> static void invalidate(Unit *u) { unit_invalidate_cgroup(u, stale); }

static int set_accounting(const TransientSetting &set) {
    return notify(set, set.flag("CPUAccounting"),
                  [](Unit *u) { unit_invalidate_cgroup(u, get_cpu_accounting_mask()); })
        ?: notify(set, set.flag("IOAccounting"), invalidate<CGROUP_MASK_IO>)
        ?: notify(set, set.flag("BlockIOAccounting"), invalidate<CGROUP_MASK_BLKIO>)
        ?: notify(set, set.flag("MemoryAccounting"), invalidate<CGROUP_MASK_MEMORY>)
        ?: notify(set, set.flag("TasksAccounting"), invalidate<CGROUP_MASK_PIDS>)
        ?: notify(set, set.flag("IPAccounting"), unit_invalidate_cgroup_bpf);
}

// ---- Weights and memory ----

// A number within bounds, or UINT64_MAX for none.
struct NumberSetting {
    const char *name;
    CGroupMask stale; // the controllers that have to learn the new value
    uint64_t lowest, highest;
    const char *unset, *zero = "0"; // what stands for these two in the unit's file
    bool has_scale = false;         // it can be given as a share of all memory, too
};

#define CPU_WEIGHT(name)                                                                                     \
    { name, CGROUP_MASK_CPU, CGROUP_WEIGHT_IDLE, CGROUP_WEIGHT_MAX, "", "idle" }
#define WEIGHT(name, controller, kind)                                                                       \
    { name, CGROUP_MASK_##controller, CGROUP_##kind##_MIN, CGROUP_##kind##_MAX, "" }
static constexpr NumberSetting numbers[] = {
    CPU_WEIGHT("CPUWeight"),
    CPU_WEIGHT("StartupCPUWeight"),
    WEIGHT("CPUShares", CPU, CPU_SHARES),
    WEIGHT("StartupCPUShares", CPU, CPU_SHARES),
    WEIGHT("IOWeight", IO, WEIGHT),
    WEIGHT("StartupIOWeight", IO, WEIGHT),
    WEIGHT("BlockIOWeight", BLKIO, BLKIO_WEIGHT),
    WEIGHT("StartupBlockIOWeight", BLKIO, BLKIO_WEIGHT),

    {"TasksMax", CGROUP_MASK_PIDS, 1, UINT64_MAX, "infinity"},
};

static int refuse_range(const TransientSetting &setting) {
    return setting.refuse("Value specified in %s is out of range", setting.name);
}

static int take_number(const TransientSetting &setting, const NumberSetting &number, const char *value) {
    TRY(setting.take_line(number.name, value));
    if (setting.applies())
        unit_invalidate_cgroup(setting.unit, number.stale);
    if (setting.applies() && startswith(number.name, "Default")) // holds for all below
        unit_invalidate_cgroup_bpf(setting.unit);
    return 1;
}

static int set_number(const TransientSetting &setting, const NumberSetting &number) {
    uint64_t value;
    TRY(cv_bus_message_read(setting.message, "t", &value));
    return value != UINT64_MAX && (value < number.lowest || value > number.highest)
               ? refuse_range(setting)
               : take_number(setting, number,
                             value == UINT64_MAX ? number.unset
                             : value == 0        ? number.zero
                                                 : TRY_NEW(format_text("%lu", value)).get());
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

static int set_share(const TransientSetting &setting, const NumberSetting &number) {
    uint32_t share;
    TRY(cv_bus_message_read(setting.message, "u", &share));
    const uint64_t value = physical_memory_scale(share, UINT32_MAX);
    if (value < number.lowest || value == UINT64_MAX)
        return refuse_range(setting);
    const ShareText text = share_text(share);
    const bool vanishes = value > 0 && streq(text.text, "0.00%");
    return take_number(setting, number, vanishes ? TRY_NEW(format_text("%lu", value)).get() : text.text);
}

static int set_if_named(const TransientSetting &setting, const NumberSetting &number) {
    const char *const rest = setting.behind(number.name);
    return !rest                                      ? 0
           : !*rest                                   ? set_number(setting, number)
           : number.has_scale && streq(rest, "Scale") ? set_share(setting, number)
                                                      : 0;
}

static int set_any_number(const TransientSetting &setting) {
    for (const NumberSetting &number : numbers)
        if (const int r = set_if_named(setting, number))
            return r;
    for (const MemorySetting &memory : memory_settings)
        if (const int r =
                set_if_named(setting, {memory.name, CGROUP_MASK_MEMORY, memory.kind == MemoryKind::Limit,
                                       UINT64_MAX, "infinity", "0", !memory.at_startup}))
            return r;
    return 0;
}

// ---- Tasks and processors ----

static int set_share_of_tasks(const TransientSetting &setting) {
    if (!setting.is("TasksMaxScale"))
        return 0;
    uint32_t share;
    TRY(cv_bus_message_read(setting.message, "u", &share));
    if (share == 0 || share == UINT32_MAX)
        return refuse_range(setting);
    const ShareText text = share_text(share);
    return notify(setting, setting.take_line("TasksMax", streq(text.text, "0.00%") ? "0.01%" : text.text),
                  invalidate<CGROUP_MASK_PIDS>);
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

static void invalidate_quota(Unit *u) {
    u->cpu_period_clamp_warned = false;
    unit_invalidate_cgroup(u, CGROUP_MASK_CPU);
}

static int set_quota(const TransientSetting &setting, CGroupContext *c) {
    if (!setting.is("CPUQuotaPerSecUSec"))
        return notify(setting, setting.time("CPUQuotaPeriodUSec"), invalidate_quota);
    usec_t value;
    TRY(cv_bus_message_read(setting.message, "t", &value));
    if (value == 0)
        return setting.refuse("CPUQuotaPerSecUSec= value out of range");
    if (setting.applies()) {
        c->cpu_quota_per_sec_usec = value; // finer than its line
        invalidate_quota(setting.unit);
        setting.write_line("CPUQuota", quota_text(value).get());
    }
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
        return setting.word(managed_oom_preference_from_string, "ManagedOOMPreference");
    if (!UNIT_VTABLE(setting.unit)->can_set_managed_oom)
        return setting.refuse("Cannot set %s for this unit type", setting.name);
    if (setting.is("ManagedOOMMemoryPressureLimit")) {
        uint32_t limit;
        TRY(cv_bus_message_read(setting.message, "u", &limit));
        if (setting.applies()) {
            c->managed_oom_memory_pressure_limit = limit; // finer than its line
            setting.write(share_text(limit).text);
        }
        if (c->managed_oom_memory_pressure != MANAGED_OOM_KILL)
            return 1;
    } else
        TRY(setting.word(managed_oom_mode_from_string, "ManagedOOMSwap", "ManagedOOMMemoryPressure"));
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

static int set_delegation(const TransientSetting &setting) {
    if (!setting.is("Delegate", "DelegateControllers", "DelegateSubgroup", "CoredumpReceive"))
        return 0;
    if (!UNIT_VTABLE(setting.unit)->can_delegate)
        return setting.refuse("Delegation not available for unit type");
    if (setting.is("DelegateControllers")) {
        CGroupMask mask;
        TRY(read_controllers(setting, &mask));
        OwnedString names;
        TRY(cg_mask_to_string(mask, Out(names)));
        return setting.take_line("Delegate", or_empty(names.get()));
    }
    if (setting.is("DelegateSubgroup")) {
        const char *name;
        TRY(cv_bus_message_read(setting.message, "s", &name));
        return *name && (cg_needs_escape(name) || !is_setting_text(name))
                   ? setting.refuse("Invalid control group name: %s", name)
                   : setting.take(name);
    }
    return setting.flag("Delegate", "CoredumpReceive");
}

static int set_pressure_watch(const TransientSetting &setting) {
    if (!setting.is("MemoryPressureWatch"))
        return setting.time("MemoryPressureThresholdUSec");
    const char *name;
    TRY(cv_bus_message_read(setting.message, "s", &name));
    const CGroupPressureWatch watch = cgroup_pressure_watch_from_string(name);
    return watch < 0 && *name ? setting.refuse_value(name)
                              : setting.take(or_empty(cgroup_pressure_watch_to_string(watch)));
}

// ---- The whole ----

static int set_at_any_time(const TransientSetting &set, CGroupContext *c) {
    return set_accounting(set) ?: set_any_number(set) ?: set_share_of_tasks(set) ?: set_quota(set, c)
        ?: set_processors(set, "AllowedCPUs", c->allowed_cpus)
        ?: set_processors(set, "StartupAllowedCPUs", c->startup_allowed_cpus)
        ?: set_processors(set, "AllowedMemoryNodes", c->allowed_memory_nodes)
        ?: set_processors(set, "StartupAllowedMemoryNodes", c->startup_allowed_memory_nodes)
        ?: set_io_devices(set, c) ?: set_blockio_devices(set, c)
        ?: notify(set, set.word(cgroup_device_policy_from_string, "DevicePolicy"),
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
    return set_delegation(set) ?: set_network_programs(set) ?: set_pressure_watch(set);
}
