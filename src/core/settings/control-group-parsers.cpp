/*
 * Turns the text of resource control settings into numbers, masks and device lists, and stores
 * them in a CGroupContext or in the single field that is the target. The larger parsers work out
 * and check a value before they store it, so a rejected one leaves the earlier setting in force.
 * Rejection goes through ignore_setting(), which warns and gives 0, while running out of memory is
 * returned as an error. The device settings share split_device_setting() for the path, then parse
 * the amount themselves before they touch the list. What an empty value resets to differs from
 * setting to setting.
 */
#include "basic/numbers/number-parse.h"
#include "basic/system/system-facts.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-parse.h"
#include "basic/units/unit-names.h"
#include "core/control-groups/device-lists.h"
#include "core/control-groups/memory-settings.h"
#include "core/manager/manager.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "fundamental/result.h"

constexpr uint64_t PERMYRIAD = 10000;

CONFIG_PARSER(config_parse_memory_pressure_watch) {
    TARGET(CGroupPressureWatch, target);
    const CGroupPressureWatch watch = cgroup_pressure_watch_from_string(rvalue);
    // Only the empty value may store a negative result; an unknown name leaves the target as it
    // was.
    if (watch < 0 && !is_empty(rvalue))
        return ignore_setting(watch, "Failed to parse memory pressure watch setting, ignoring: %s", rvalue);
    *target = watch; // without a value it is the manager's business
    return 0;
}

// ---- Processors ----

// The functions take the empty value for an unset one.
#define WEIGHT_PARSER(parser, parse, message)                                                                \
    CONFIG_PARSER(config_parse_##parser) {                                                                   \
        TARGET(uint64_t, weight);                                                                            \
        const int r = parse(rvalue, weight);                                                                 \
        return r < 0 ? ignore_setting(r, message, rvalue) : 0;                                               \
    }
WEIGHT_PARSER(cg_cpu_weight, cg_cpu_weight_parse, "Invalid CPU weight, ignoring: %s")
WEIGHT_PARSER(cg_weight, cg_weight_parse, "Invalid weight, ignoring: %s")
WEIGHT_PARSER(blockio_weight, cg_blkio_weight_parse, "Invalid block IO weight, ignoring: %s")

CONFIG_PARSER(config_parse_cpu_shares) {
    TARGET(uint64_t, shares);
    // The result is dropped because this call only warns; the value is still parsed and used
    // below.
    ignore_setting(0, "Unit uses %s=; please use CPUWeight= instead. Support for %s= will be removed soon.",
                   lvalue, lvalue);
    const int r = cg_cpu_shares_parse(rvalue, shares);
    return r < 0 ? ignore_setting(r, "Invalid CPU shares, ignoring: %s", rvalue) : 0;
}

CONFIG_PARSER(config_parse_cpu_quota) {
    TARGET(CGroupContext, c);
    if (is_empty(rvalue)) {
        c->cpu_quota_per_sec_usec = USEC_INFINITY;
        return 0;
    }
    // The unbounded form lets a quota go past 100%, as a unit on several processors may need:
    // "250%" gives 25000. Zero is refused along with the errors.
    const int share = parse_permyriad_unbounded(rvalue);
    if (share <= 0)
        return ignore_setting(share, "Invalid CPU quota '%s', ignoring.", rvalue);
    // The result is CPU time per second in microseconds: "20%" is 2000, and 2000 * 1000000 / 10000
    // = 200000. The cast widens the share before the product, and even the largest int times a
    // million fits 64 bits.
    c->cpu_quota_per_sec_usec = static_cast<usec_t>(share) * USEC_PER_SEC / PERMYRIAD;
    return 0;
}

CONFIG_PARSER(config_parse_allowed_cpuset) {
    TARGET(CPUSet, set);
    (void) parse_cpu_set_extend(rvalue, set, true, unit, filename, line, lvalue);
    // The outcome of the parse is dropped, so a bad CPU list doesn't reach the caller as an error.
    return 0;
}

// ---- Memory and tasks ----

CONFIG_PARSER(config_parse_memory_limit) {
    TARGET(CGroupContext, c);
    // The name of the setting picks the table entry, which decides what field is written and what
    // empty and zero mean.
    const MemorySetting *setting = nullptr;
    for (const MemorySetting &known : memory_settings)
        if (streq(known.name, lvalue))
            setting = &known;
    if (!setting)
        return -EINVAL;

    // This start value serves "infinity" for any kind and the empty value of a limit. An emptied
    // protection goes to the minimum instead, since there the maximum would ask for the most
    // protection.
    uint64_t bytes = CGROUP_LIMIT_MAX;
    if (is_empty(rvalue)) {
        if (setting->kind == MemoryKind::Protection)
            bytes = CGROUP_LIMIT_MIN;
    } else if (!streq(rvalue, "infinity")) {
        // A percentage is tried first and taken of the physical memory: "25%" is 2500 of 10000, so
        // a quarter of it. Anything else must be a size in steps of 1024, so "2K" is 2048.
        const int share = parse_permyriad(rvalue);
        if (share >= 0)
            bytes = physical_memory_scale(static_cast<uint64_t>(share), PERMYRIAD);
        else if (const int r = parse_size(rvalue, 1024, &bytes); r < 0)
            return ignore_setting(r, "Invalid memory limit '%s', ignoring: %m", rvalue);
        // Only explicit values can fail here. UINT64_MAX is refused for every kind, but 0 only for
        // a limit, so a protection can be set to 0 by hand.
        if (bytes == UINT64_MAX || (bytes == 0 && setting->kind == MemoryKind::Limit))
            return ignore_setting(0, "Memory limit '%s' out of range, ignoring.", rvalue);
    }
    if (streq(lvalue, "MemoryLimit"))
        ignore_setting(0, "Unit uses MemoryLimit=; please use MemoryMax= instead. Support for MemoryLimit= "
                          "will be removed soon.");
    // The table holds a pointer to member, so this one store serves all the memory settings.
    // mark_set() runs after an empty value too, but not after a rejected one.
    c->*setting->value = bytes;
    setting->mark_set(c);
    return 0;
}

CONFIG_PARSER(config_parse_tasks_max) {
    TARGET(CGroupTasksMax, tasks_max);
    const Unit *const u = static_cast<const Unit *>(userdata);
    if (is_empty(rvalue)) {
        *tasks_max = u ? u->manager->defaults.tasks_max : CGROUP_TASKS_MAX_UNSET;
        return 0;
    }
    if (streq(rvalue, "infinity")) {
        *tasks_max = CGROUP_TASKS_MAX_UNSET;
        return 0;
    }
    const int share = parse_permyriad(rvalue);
    // A percentage is kept as a fraction and not worked out here: "25%" becomes {2500, 10000}. A
    // plain number gets 0 as its second part, so "512" becomes {512, 0}.
    if (share >= 0) {
        *tasks_max = {static_cast<uint64_t>(share), PERMYRIAD};
        return 0;
    }
    uint64_t number;
    const int r = safe_atollu(rvalue, &number);
    if (r < 0)
        return ignore_setting(r, "Invalid maximum tasks value '%s', ignoring: %m", rvalue);
    if (number == 0 || number == UINT64_MAX)
        return ignore_setting(0, "Maximum tasks value '%s' out of range, ignoring.", rvalue);
    *tasks_max = {number, 0};
    return 0;
}

// ---- Controllers ----

static bool can_delegate(const char *unit) {
    const UnitType type = unit_name_to_type(unit);
    check(type >= 0);
    return unit_vtable[type]->can_delegate;
}

// Three forms of value are told apart in this order: empty, boolean, list of controllers. Empty
// turns delegation on without naming controllers, "yes" turns it on with all, and "no" turns it
// off with none. A list turns it on and adds to the controllers already there, so "cpu" followed
// by "memory" gives both.
CONFIG_PARSER(config_parse_delegate) {
    TARGET(CGroupContext, c);
    if (!can_delegate(unit))
        return ignore_setting(0, "Delegate= setting not supported for this unit type, ignoring.");
    if (is_empty(rvalue)) {
        c->delegate = true;
        c->delegate_controllers = {};
        return 0;
    }
    const int all = parse_boolean(rvalue);
    if (all >= 0) {
        c->delegate = all;
        c->delegate_controllers = all ? CGROUP_MASK_ALL : CGroupMask{};
        return 0;
    }
    // The names are gathered here first, so a syntax error further on in the list changes nothing
    // in the context. An unknown name is only skipped, with a warning.
    CGroupMask controllers = {};
    SettingWords words(rvalue, EXTRACT_UNQUOTE);
    while (words.next()) {
        const CGroupController controller = cgroup_controller_from_string(words.word.get());
        if (controller < 0)
            ignore_setting(controller, "Invalid controller name '%s', ignoring", words.word.get());
        else
            controllers |= static_cast<CGroupMask>(controller_bit(controller));
    }
    if (words.result < 0)
        return finish_words(words, "Invalid syntax, ignoring: %s", rvalue);
    c->delegate = true;
    c->delegate_controllers |= controllers;
    return 0;
}

CONFIG_PARSER(config_parse_delegate_subgroup) {
    TARGET(CGroupContext, c);
    if (!can_delegate(unit))
        return ignore_setting(0, "DelegateSubgroup= setting not supported for this unit type, ignoring.");
    if (!is_empty(rvalue) && cg_needs_escape(rvalue))
        return ignore_setting(0, "Invalid control group name, ignoring: %s", rvalue);
    return free_and_strdup(&c->delegate_subgroup, is_empty(rvalue) ? nullptr : rvalue) < 0 ? log_oom() : 0;
}

CONFIG_PARSER(config_parse_disable_controllers) {
    TARGET(CGroupContext, c);
    if (is_empty(rvalue)) {
        c->disable_controllers = {};
        return 0;
    }
    CGroupMask controllers;
    const int r = cg_mask_from_string(rvalue, &controllers);
    // The mask is read only after a successful parse. An empty mask counts as a mistake, since
    // resetting is left to the empty value above.
    if (r < 0 || !controllers)
        return ignore_setting(r, "Invalid cgroup string: %s, ignoring", rvalue);
    c->disable_controllers |= controllers;
    return 0;
}

CONFIG_PARSER(config_parse_cgroup_nft_set) {
    TARGET(CGroupContext, c);
    return config_parse_nft_set(unit, filename, line, section, section_line, lvalue, ltype, rvalue,
                                &c->nft_set_context, userdata);
}

// ---- Devices ----

// Takes "/dev/sda 10M" apart; the names of the two parts are for the messages. 1: both are there, 0: the
// setting is ignored.
static int split_device_setting(const Unit *u, const char *unit, const char *filename, unsigned line,
                                const char *lvalue, const char *rvalue, const char *device,
                                const char *amount, OwnedString &ret_path, const char **ret_value) {
    OwnedString word;
    const char *value = rvalue;
    // This moves value past the first word, so it then points into rvalue, at "10M" for "/dev/sda
    // 10M", and is valid only as long as rvalue is.
    int r = extract_first_word(&value, Out(word), nullptr, EXTRACT_UNQUOTE);
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0)
        return ignore_setting(r, "Failed to extract %s and %s from '%s', ignoring.", device, amount, rvalue);
    if (r == 0 || is_empty(value))
        return ignore_setting(0, "Invalid %s or %s specified in '%s', ignoring.", device, amount, rvalue);
    // Only the device part has its specifiers expanded; the amount goes to the caller as written.
    r = unit_full_printf_full(u, word.get(), SETTING_PATH_MAX, Out(ret_path));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", word.get());
    if (path_simplify_and_warn(ret_path.get(), PathCheckFlags{}, unit, filename, line, lvalue) < 0)
        return 0;
    *ret_value = value;
    return 1;
}

// In a parser: what split_device_setting() finds, or the way out.
#define SPLIT_DEVICE_SETTING(device, amount, path, value)                                                    \
    OwnedString path;                                                                                        \
    const char *value;                                                                                       \
    if (TRY(split_device_setting(static_cast<const Unit *>(userdata), unit, filename, line, lvalue, rvalue,  \
                                 device, amount, path, &value)) == 0)                                        \
    return 0

CONFIG_PARSER(config_parse_io_device_weight) {
    TARGET(CGroupContext, c);
    if (is_empty(rvalue)) {
        // The loop can end only because the function takes the freed entry off the list and so
        // moves the head on.
        while (c->io_device_weights)
            cgroup_context_free_io_device_weight(c, c->io_device_weights);
        return 0;
    }
    SPLIT_DEVICE_SETTING("device path", "weight", path, value);
    uint64_t weight;
    const int r = cg_weight_parse(value, &weight);
    if (r < 0)
        return ignore_setting(r, "IO weight '%s' invalid, ignoring: %m", value);
    // The entry is made only once the weight is known to be good, so a bad one adds nothing. The
    // path is handed over here and must not be used afterwards.
    auto *const item = add_device<&CGroupIODeviceWeight::device_weights>(c->io_device_weights,
                                                                         static_cast<OwnedString &&>(path));
    if (!item)
        return log_oom();
    item->weight = weight;
    return 0;
}

CONFIG_PARSER(config_parse_io_device_latency) {
    TARGET(CGroupContext, c);
    if (is_empty(rvalue)) {
        while (c->io_device_latencies)
            cgroup_context_free_io_device_latency(c, c->io_device_latencies);
        return 0;
    }
    SPLIT_DEVICE_SETTING("device path", "latency", path, value);
    usec_t target;
    const int r = parse_sec(value, &target);
    if (r < 0)
        return ignore_setting(r, "Failed to parse timer value, ignoring: %s", value);
    auto *const item = add_device<&CGroupIODeviceLatency::device_latencies>(
        c->io_device_latencies, static_cast<OwnedString &&>(path));
    if (!item)
        return log_oom();
    item->target_usec = target;
    return 0;
}

CONFIG_PARSER(config_parse_io_limit) {
    TARGET(CGroupContext, c);
    constexpr auto links = &CGroupIODeviceLimit::device_limits;
    // The name of the setting picks the slot in limits[]. The check guards that index, so a
    // setting bound to this parser needs a name that the lookup knows.
    const CGroupIOLimitType type = cgroup_io_limit_type_from_string(lvalue);
    check(type >= 0);
    if (is_empty(rvalue)) {
        // This resets one type in every entry and keeps the entries themselves, since they may
        // hold limits of other types.
        for (CGroupIODeviceLimit *item : each_in_list<links>(c->io_device_limits))
            item->limits[type] = cgroup_io_limit_defaults[type];
        return 0;
    }
    SPLIT_DEVICE_SETTING("device node", "bandwidth", path, value);
    uint64_t limit = CGROUP_LIMIT_MAX;
    // Sizes go in steps of 1000 here, not 1024 as for memory: "10M" is 10000000. "infinity" skips
    // the parse and keeps the maximum.
    if (!streq(value, "infinity") && (parse_size(value, 1000, &limit) < 0 || limit == 0))
        return ignore_setting(0, "Invalid IO limit '%s', ignoring.", value);
    // The path is only lent, unlike with add_device(). The start values go along so that a new
    // entry has no limits besides the one set below.
    CGroupIODeviceLimit *const item = ensure_device<links>(c->io_device_limits, path.get(), no_io_limits());
    if (!item)
        return log_oom();
    item->limits[type] = limit;
    return 0;
}

#define WARN_OF_BLOCKIO()                                                                                    \
    ignore_setting(0,                                                                                        \
                   "Unit uses %s=; please use IO*= settings instead. Support for %s= will be removed soon.", \
                   lvalue, lvalue)

CONFIG_PARSER(config_parse_blockio_device_weight) {
    TARGET(CGroupContext, c);
    WARN_OF_BLOCKIO();
    if (is_empty(rvalue)) {
        while (c->blockio_device_weights)
            cgroup_context_free_blockio_device_weight(c, c->blockio_device_weights);
        return 0;
    }
    SPLIT_DEVICE_SETTING("device node", "weight", path, value);
    uint64_t weight;
    const int r = cg_blkio_weight_parse(value, &weight);
    if (r < 0)
        return ignore_setting(r, "Invalid block IO weight '%s', ignoring: %m", value);
    auto *const item = add_device<&CGroupBlockIODeviceWeight::device_weights>(
        c->blockio_device_weights, static_cast<OwnedString &&>(path));
    if (!item)
        return log_oom();
    item->weight = weight;
    return 0;
}

CONFIG_PARSER(config_parse_blockio_bandwidth) {
    TARGET(CGroupContext, c);
    constexpr auto links = &CGroupBlockIODeviceBandwidth::device_bandwidths;
    WARN_OF_BLOCKIO();
    // Picks the field by the name of the setting; any name but BlockIOReadBandwidth means writing.
    // It returns a reference, so the assignments below change the entry itself.
    constexpr auto number = [](CGroupBlockIODeviceBandwidth *item, const char *key) -> uint64_t & {
        return streq(key, "BlockIOReadBandwidth") ? item->rbps : item->wbps;
    };
    if (is_empty(rvalue)) {
        for (CGroupBlockIODeviceBandwidth *item : each_in_list<links>(c->blockio_device_bandwidths))
            number(item, lvalue) = CGROUP_LIMIT_MAX;
        return 0;
    }
    SPLIT_DEVICE_SETTING("device node", "bandwidth", path, value);
    uint64_t bytes;
    const int r = parse_size(value, 1000, &bytes);
    // bytes may have no value after a failed parse, so r must be tested first. With base 1000,
    // "5M" is 5000000.
    if (r < 0 || bytes == 0)
        return ignore_setting(r, "Invalid Block IO Bandwidth '%s', ignoring.", value);
    CGroupBlockIODeviceBandwidth *const item =
        ensure_device<links>(c->blockio_device_bandwidths, path.get(), no_bandwidths);
    if (!item)
        return log_oom();
    number(item, lvalue) = bytes;
    return 0;
}
