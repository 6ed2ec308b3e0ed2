/*
 * Reads what a unit's control group has used of memory, tasks, processor time, disks and network,
 * and freezes or thaws the group. The getters first ask whether accounting is on, and most then
 * check that the controller is realized; -ENODATA means there is no figure, as opposed to a failed
 * read. Processor and disk counters are never reset in the kernel: a reset stores the current
 * reading as a base, and later readings have it subtracted. The last results are kept in the unit,
 * so that some figures can still be given once the group is gone. Network counters are reset in
 * their maps instead.
 */
#include "core/control-groups/cgroup-accounting.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/files/file-writing.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/system-facts.h"
#include "basic/text/word-split.h"
#include "core/bus/unit-signals.h"
#include "core/control-groups/bpf-firewall.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/manager/manager.h"
#include "core/units/unit-dependencies.h"
#include "core/units/unit-freezer.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <algorithm>

// Marks a cached figure that was never read, since 0 is a valid result.
static constexpr uint64_t UNSET = UINT64_MAX;
// Stops at 0 instead of wrapping around: 700 less 500 gives 200, but 500 less 700 gives 0, as when
// a counter has started anew below its base.
static uint64_t less(uint64_t value, uint64_t base) { return value > base ? value - base : 0; }

// What counts, where the kernel has counted it: else there is no data, which isn't a failure.
static bool accounts(const Unit *u, bool CGroupContext::*accounting) {
    const CGroupContext *c = unit_get_cgroup_context(u);
    return c && c->*accounting;
}
// True if every bit of the mask is realized, so an empty mask always passes.
static bool is_realized(const Unit *u, CGroupMask mask) { return !(mask & ~u->cgroup_realized_mask); }

// Turns a cached value into a result. The pointer may be null for callers who want just the cache
// refreshed or tested.
static int known(uint64_t value, uint64_t *ret) {
    if (value == UNSET)
        return -ENODATA;
    if (ret)
        *ret = value;
    return 0;
}

// ---- Memory ----

int unit_get_memory_current(Unit *u, uint64_t *ret) {
    check(u);
    check(ret);
    if (!accounts(u, &CGroupContext::memory_accounting) || !u->cgroup_path)
        return -ENODATA;
    // The root group's figure comes from the whole system's numbers in procfs, whatever
    // controllers are realized.
    if (unit_has_host_root_cgroup(u))
        return procfs_memory_get(nullptr, ret);
    if (!is_realized(u, CGROUP_MASK_MEMORY))
        return -ENODATA;
    // The file's name depends on the hierarchy: the first is for a fully unified one, the second
    // for the older layout.
    return cg_get_attribute_as_uint64("memory", u->cgroup_path,
                                      TRY(cg_all_unified()) > 0 ? "memory.current" : "memory.usage_in_bytes",
                                      ret);
}

// The tightest limit above it decides.
int unit_get_memory_available(Unit *u, uint64_t *ret) {
    // Walks from the unit up through its slices and keeps the smallest remainder. With a limit of
    // 400 and 150 used, 250 are left; if the slice above has just 100 left, the result is 100. The
    // walk ends early at 0, as nothing can be tighter.
    check(u);
    check(ret);
    uint64_t available = UINT64_MAX, current = 0;
    for (; u && available > 0; u = UNIT_GET_SLICE(u)) {
        const CGroupContext *c = unit_get_cgroup_context(u);
        if (!c)
            return -ENODATA;
        if (!u->cgroup_path)
            continue;
        (void) unit_get_memory_current(u, &current);
        // Whichever of the two limits is lower counts. The root slice is also capped by the
        // machine's memory, while other levels without a limit are skipped.
        uint64_t limit = std::min(c->memory_max, c->memory_high);
        if (unit_has_name(u, SPECIAL_ROOT_SLICE))
            limit = std::min(limit, physical_memory());
        else if (limit == CGROUP_LIMIT_MAX)
            continue;
        available = std::min(available, less(limit, current));
    }
    *ret = available;
    return 0;
}

int unit_get_memory_accounting(Unit *u, CGroupMemoryAccountingMetric metric, uint64_t *ret) {
    static constexpr const char *attributes[_CGROUP_MEMORY_ACCOUNTING_METRIC_MAX] = {
        "memory.peak", "memory.swap.peak", "memory.swap.current", "memory.zswap.current"};
    check(u);
    check(metric >= 0 && metric < _CGROUP_MEMORY_ACCOUNTING_METRIC_MAX);
    if (!accounts(u, &CGroupContext::memory_accounting))
        return -ENODATA;
    // Metrics up to the cached ones have a slot in the unit that outlives the group. For the
    // others this is null, and they can be read only while the group exists.
    uint64_t *last =
        metric <= _CGROUP_MEMORY_ACCOUNTING_METRIC_CACHED_LAST ? &u->memory_accounting_last[metric] : nullptr;
    uint64_t value = UNSET;
    if (u->cgroup_path) {
        if (unit_has_host_root_cgroup(u) || !is_realized(u, CGROUP_MASK_MEMORY) || TRY(cg_all_unified()) == 0)
            return -ENODATA;
        const int r = cg_get_attribute_as_uint64("memory", u->cgroup_path, attributes[metric], &value);
        // A real error is reported for cached metrics alone; for the rest it becomes "no data".
        // -ENODATA itself goes on to the cached value below.
        if (r < 0 && r != -ENODATA)
            return last ? r : -ENODATA;
        if (r >= 0 && last)
            *last = value;
        if (r >= 0) {
            if (ret)
                *ret = value;
            return 0;
        }
    }
    return known(last ? *last : UNSET, ret);
}

void unit_reset_memory_accounting_last(Unit *u) {
    check(u);
    for (uint64_t &last : u->memory_accounting_last)
        last = UNSET;
}

// ---- Tasks ----

int unit_get_tasks_current(Unit *u, uint64_t *ret) {
    check(u);
    check(ret);
    if (!accounts(u, &CGroupContext::tasks_accounting) || !u->cgroup_path)
        return -ENODATA;
    if (unit_has_host_root_cgroup(u))
        return procfs_tasks_get_current(ret);
    if (!is_realized(u, CGROUP_MASK_PIDS))
        return -ENODATA;
    return cg_get_attribute_as_uint64("pids", u->cgroup_path, "pids.current", ret);
}

// ---- Processor time ----

static int read_cpu_usage(Unit *u, nsec_t *ret) {
    // Gives the raw counter in nanoseconds, without base or cache. Its callers rely on -ENODATA
    // meaning that there is nothing to read, and on other errors being real failures.
    if (!u->cgroup_path)
        return -ENODATA;
    if (unit_has_host_root_cgroup(u))
        return procfs_cpu_get_usage(ret);
    if (!is_realized(u, get_cpu_accounting_mask()))
        return -ENODATA;
    if (TRY(cg_all_unified()) == 0)
        return cg_get_attribute_as_uint64("cpuacct", u->cgroup_path, "cpuacct.usage", ret);

    char *keys[] = {const_cast<char *>("usage_usec"), nullptr}, *found = nullptr;
    const int r = cg_get_keyed_attribute_full("cpu", u->cgroup_path, "cpu.stat", keys, &found, 0);
    // Takes ownership before the result is looked at, so the text is freed on every way out.
    const OwnedString text(found);
    if (IN_SET(r, -ENOENT, -ENXIO))
        return -ENODATA;
    TRY(r);
    // The unified hierarchy counts in microseconds: 1500 there becomes 1500000 here.
    uint64_t usec;
    TRY(safe_atollu(text.get(), &usec));
    *ret = usec * NSEC_PER_USEC;
    return 0;
}

int unit_get_cpu_usage(Unit *u, nsec_t *ret) {
    check(u);
    if (!accounts(u, &CGroupContext::cpu_accounting))
        return -ENODATA;
    nsec_t raw;
    const int r = read_cpu_usage(u, &raw);
    // Without a group the last known figure is given, and -ENODATA only if there never was one.
    if (r == -ENODATA)
        return known(u->cpu_usage_last, ret);
    TRY(r);
    // With a base of 2 s and a raw counter of 9 s, 7 s are cached and returned.
    return known(u->cpu_usage_last = less(raw, u->cpu_usage_base), ret);
}

// The present counter becomes the new base. If it can't be read the base is 0, which fits a group
// that will start counting from nothing. The cached figure is dropped in either case, as it
// belongs to the old base.
int unit_reset_cpu_accounting(Unit *u) {
    check(u);
    u->cpu_usage_last = UNSET;
    const int r = read_cpu_usage(u, &u->cpu_usage_base);
    if (r < 0)
        u->cpu_usage_base = 0;
    return r;
}

// ---- Disks ----

// Lines such as "8:0 rbytes=1024 wbytes=0 rios=2 wios=0", summed over the devices.
static int read_io_accounting(Unit *u, uint64_t ret[_CGROUP_IO_ACCOUNTING_METRIC_MAX]) {
    // The order must match the metric enumeration, as the position found here is the index into
    // the sums.
    static constexpr const char *prefixes[_CGROUP_IO_ACCOUNTING_METRIC_MAX] = {
        "rbytes=", "wbytes=", "rios=", "wios="};
    if (!u->cgroup_path || unit_has_host_root_cgroup(u))
        return -ENODATA;
    if (TRY(cg_all_unified()) == 0 || !is_realized(u, CGROUP_MASK_IO))
        return -ENODATA;
    OwnedString path;
    TRY(cg_get_path("io", u->cgroup_path, "io.stat", Out(path)));
    const OwnedStream f(fopen(path.get(), "re"));
    if (!f)
        return -errno;
    uint64_t sums[_CGROUP_IO_ACCOUNTING_METRIC_MAX] = {};
    // A read error leaves the function, and the end of the file ends the loop. Words with unknown
    // prefixes are passed over. Two devices with rbytes=1024 and rbytes=512 give 1536 in the first
    // sum.
    for (OwnedString line; TRY(read_line(f.get(), LONG_LINE_MAX, Out(line))) > 0;) {
        const char *rest = line.get();
        OwnedString word;
        if (TRY(extract_first_word(&rest, Out(word))) == 0) // the device's number
            continue;
        while (TRY(extract_first_word(&rest, Out(word))) > 0)
            for (size_t i = 0; i < _CGROUP_IO_ACCOUNTING_METRIC_MAX; i++)
                if (const char *number = startswith(word.get(), prefixes[i])) {
                    uint64_t value;
                    TRY(safe_atollu(number, &value));
                    sums[i] += value;
                    break;
                }
    }
    // Copied once everything has been parsed, so an error halfway leaves the caller's array
    // untouched. That matters when the array is the unit's own base.
    std::copy_n(sums, _CGROUP_IO_ACCOUNTING_METRIC_MAX, ret);
    return 0;
}

int unit_get_io_accounting(Unit *u, CGroupIOAccountingMetric metric, bool allow_cache, uint64_t *ret) {
    check(u);
    check(metric >= 0 && metric < _CGROUP_IO_ACCOUNTING_METRIC_MAX);
    if (!accounts(u, &CGroupContext::io_accounting))
        return -ENODATA;
    // With the cache allowed, a known figure is returned without opening the file, however old it
    // is.
    if (allow_cache && known(u->io_accounting_last[metric], ret) >= 0)
        return 0;
    uint64_t raw[_CGROUP_IO_ACCOUNTING_METRIC_MAX];
    const int r = read_io_accounting(u, raw);
    if (r < 0 && r != -ENODATA)
        return r;
    // One read refreshes all four metrics, so asking for the next one with the cache allowed costs
    // nothing. On -ENODATA the cache is left alone and answers below.
    if (r >= 0)
        for (size_t i = 0; i < _CGROUP_IO_ACCOUNTING_METRIC_MAX; i++)
            u->io_accounting_last[i] = less(raw[i], u->io_accounting_base[i]);
    return known(u->io_accounting_last[metric], ret);
}

void unit_reset_io_accounting_last(Unit *u) {
    check(u);
    for (uint64_t &last : u->io_accounting_last)
        last = UNSET;
}

// The cache is cleared first because its figures were relative to the old base. If the counters
// can't be read, all bases become 0.
int unit_reset_io_accounting(Unit *u) {
    check(u);
    unit_reset_io_accounting_last(u);
    const int r = read_io_accounting(u, u->io_accounting_base);
    if (r < 0)
        std::fill_n(u->io_accounting_base, _CGROUP_IO_ACCOUNTING_METRIC_MAX, 0);
    return r;
}

// ---- Network ----

int unit_get_ip_accounting(Unit *u, CGroupIPAccountingMetric metric, uint64_t *ret) {
    check(u);
    check(metric >= 0 && metric < _CGROUP_IP_ACCOUNTING_METRIC_MAX);
    check(ret);
    if (!accounts(u, &CGroupContext::ip_accounting))
        return -ENODATA;
    const bool ingress = IN_SET(metric, CGROUP_IP_INGRESS_BYTES, CGROUP_IP_INGRESS_PACKETS);
    const bool packets = IN_SET(metric, CGROUP_IP_INGRESS_PACKETS, CGROUP_IP_EGRESS_PACKETS);
    const int fd =
        ingress ? u->programs.ip_accounting_ingress_map_fd : u->programs.ip_accounting_egress_map_fd;
    // No map means no live counter. An extra of 0 can't be told from nothing counted, so it is
    // reported as no data.
    if (fd < 0) // there may be what earlier managers counted
        return known(u->ip_accounting_extra[metric] ?: UNSET, ret);
    uint64_t value;
    // Exactly one of the two pointers is set, so the map's reader fills in just the value wanted.
    // With 300 in the map and an extra of 200 the result is 500.
    TRY(bpf_firewall_read_accounting(fd, packets ? nullptr : &value, packets ? &value : nullptr));
    *ret = value + u->ip_accounting_extra[metric];
    return 0;
}

int unit_reset_ip_accounting(Unit *u) {
    check(u);
    int result = 0;
    // Both maps are tried even if the first fails, and the first error is the one returned. The
    // extras are cleared regardless, or they would be added to the fresh counters.
    for (const int fd : {u->programs.ip_accounting_ingress_map_fd, u->programs.ip_accounting_egress_map_fd}) {
        const int r = fd >= 0 ? bpf_firewall_reset_accounting(fd) : 0;
        if (r < 0 && result >= 0)
            result = r;
    }
    std::fill_n(u->ip_accounting_extra, _CGROUP_IP_ACCOUNTING_METRIC_MAX, 0);
    return result;
}

int unit_reset_accounting(Unit *u) {
    check(u);
    // Every reset runs before any result is looked at, so one failure doesn't leave the others
    // undone. The first error in the order processor, disks, network is returned.
    const int cpu = unit_reset_cpu_accounting(u), io = unit_reset_io_accounting(u),
              ip = unit_reset_ip_accounting(u);
    unit_reset_memory_accounting_last(u);
    return cpu < 0 ? cpu : io < 0 ? io : ip < 0 ? ip : 0;
}

// ---- Freezing ----

int unit_cgroup_freezer_action(Unit *u, FreezerAction action) {
    // Returns 1 when a change is under way and its completion is still to come, 0 when there is
    // nothing to wait for, and a negative error otherwise.
    check(u);
    check(IN_SET(action, FREEZER_FREEZE, FREEZER_THAW));
    const bool freeze = action == FREEZER_FREEZE;
    if (!cg_freezer_supported())
        return 0;
    // Nobody could thaw these.
    if (unit_has_name(u, SPECIAL_ROOT_SLICE) || unit_has_name(u, SPECIAL_INIT_SCOPE))
        return freeze ? -EPERM : 0;
    // What has no group yet would be born frozen in a frozen slice.
    if (Unit *slice = freeze ? nullptr : UNIT_GET_SLICE(u)) {
        // Goes up the slices and thaws from the top down, ending at the root slice, which returns
        // 0. A slice without a realized group answers -EBUSY, which is no obstacle as it has
        // nothing to thaw.
        const int r = unit_cgroup_freezer_action(slice, FREEZER_THAW);
        if (r < 0 && r != -EBUSY)
            return log_unit_error_errno(u, r, "Failed to thaw slice %s of unit: %m", slice->id);
    }
    if (!u->cgroup_realized)
        return -EBUSY;

    const FreezerState target = freeze ? FREEZER_FROZEN : FREEZER_RUNNING;
    // If the state can't be read this stays invalid, which equals neither target, so the request
    // is written anyway.
    FreezerState kernel = _FREEZER_STATE_INVALID;
    const int r = unit_freezer_state_kernel(u, &kernel);
    if (r < 0)
        log_unit_debug_errno(u, r, "Failed to obtain cgroup freezer state: %m");
    const bool already = kernel == target;
    if (already) {
        // The kernel won't tell of a change that this one overtakes: whoever waits for it hears now.
        const bool undone = u->freezer_state == (freeze ? FREEZER_THAWING : FREEZER_FREEZING);
        (void) bus_unit_send_pending_freezer_message(u, undone);
        // A thaw carries on from here and still writes "0", because an earlier freeze may be
        // pending while the kernel reports the unit as running.
        u->freezer_state = target;
        if (freeze)
            return 0;
    }
    OwnedString path;
    TRY(cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, "cgroup.freeze", Out(path)));
    log_unit_debug(u, "%s unit.", freeze ? "Freezing" : "Thawing");
    TRY(write_string_file(path.get(), freeze ? "1" : "0", WRITE_STRING_FILE_UNBUFFERED));
    // Set after the write has succeeded, so a failed write doesn't leave the unit marked as
    // changing.
    if (!already)
        u->freezer_state = freeze ? FREEZER_FREEZING : FREEZER_THAWING;
    return !already;
}
