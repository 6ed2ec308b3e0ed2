/*
 * Prints a unit's control group settings as one "name: value" line after another.
 * cgroup_context_dump takes the unit's CGroupContext and goes through it in a fixed order: plain
 * values first, then the optional ones, then the lists, which give a line per entry. Most lines go
 * through Lines, which holds the stream and the prefix. Memory settings take a detour through
 * dump_memory_setting, which also asks the kernel for its value and adds a note when the two
 * disagree. Nothing here changes the unit, and failed conversions or reads don't stop the dump.
 */
#include "core/control-groups/cgroup-dump.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/net/ip-address.h"
#include "basic/net/protocol-names.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/kernel-names.h"
#include "basic/text/string-vector.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/memory-settings.h"
#include "core/manager/manager-state.h"
#include "core/units/dump-lines.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/confinement/bpf-programs.h"
#include "shared/net/address-prefixes.h"

#include <utility>

// ---- Whether the kernel holds the values ----

namespace {

// Protections come from the slices above, too.
uint64_t value_in_force(Unit *u, const MemorySetting &setting) {
    // The setting is recognised by its member pointer, not by its name. For the three protections
    // the comparison must use the result of the ancestor lookup, since the unit's own field alone
    // may differ from what was written for it. Other settings are compared as they stand in the
    // context.
    return setting.value == &CGroupContext::memory_min           ? unit_get_ancestor_memory_min(u)
           : setting.value == &CGroupContext::memory_low         ? unit_get_ancestor_memory_low(u)
           : setting.value == &CGroupContext::startup_memory_low ? unit_get_ancestor_startup_memory_low(u)
                                                                 : unit_get_cgroup_context(u)->*setting.value;
}

// 1: the kernel has another value, 0: it has this one or none is expected there.
int compare_with_kernel(Unit *u, const MemorySetting &setting, uint64_t *ret_kernel) {
    // Besides 1 and 0 a negative errno can come back, and dump_memory_setting tells the three
    // apart. The kernel's value is filled in by the read further down, so the caller may use it
    // after a positive result but not after an early return.
    const int unified = cg_all_unified();
    if (unified < 0)
        return log_debug_errno(unified, "Failed to determine cgroup hierarchy version: %m");
    // On a layout that is not fully unified, for the root slice, or when the memory controller is
    // not among the unit's targets, there is no file worth reading. Returning 0 prints the plain
    // value without a note.
    if (unified == 0 || unit_has_name(u, SPECIAL_ROOT_SLICE) ||
        !(unit_get_target_mask(u) & CGROUP_MASK_MEMORY))
        return 0;
    // Startup values apply while the manager is initializing, starting or stopping. At other times
    // the file holds the regular value, so a comparison would report a false difference; -EINVAL
    // is returned before anything is read.
    if (setting.at_startup && !(u->manager && IN_SET(manager_state(u->manager), MANAGER_INITIALIZING,
                                                     MANAGER_STARTING, MANAGER_STOPPING)))
        return -EINVAL;
    // Without a realized group there is no file yet. The caller knows -EOWNERDEAD and prints no
    // error for it.
    if (!u->cgroup_realized)
        return log_unit_debug_errno(u, EOWNERDEAD, "Failed to parse %s: %m", setting.attribute);
    const int r = cg_get_attribute_as_uint64("memory", u->cgroup_path, setting.attribute, ret_kernel);
    if (r < 0)
        return log_unit_debug_errno(u, r, "Failed to parse %s: %m", setting.attribute);
    // The kernel keeps these limits in whole pages, so a value may read back rounded down. With
    // pages of 4096 bytes, 10000 becomes 10000 / 4096 * 4096 = 8192, and both 10000 and 8192 count
    // as equal. CGROUP_LIMIT_MAX means no limit and must not be rounded.
    const uint64_t value = value_in_force(u, setting);
    const uint64_t whole_pages = value == CGROUP_LIMIT_MAX ? value : value / page_size() * page_size();
    return *ret_kernel != value && *ret_kernel != whole_pages;
}

void dump_memory_setting(Unit *u, FILE *f, const char *prefix, const MemorySetting &setting) {
    uint64_t kernel = 0;
    const int r = compare_with_kernel(u, setting, &kernel);
    fprintf(f, "%s%s: %lu", prefix, setting.name, unit_get_cgroup_context(u)->*setting.value);
    // The line shows the configured value first, and the note comes after it. Missing data, an
    // unrealized group and a missing swap file are ordinary states, the last one on kernels
    // without swap accounting, so they add no note. Other errors do.
    if (r > 0)
        fprintf(f, " (different value in kernel: %lu)", kernel);
    else if (r < 0 && !IN_SET(r, -ENODATA, -EOWNERDEAD) &&
             !(r == -ENOENT && setting.kind == MemoryKind::Swap)) {
        // The %m in the format reads errno, while r carries the error as a negative number, so
        // errno has to be set right before the call.
        errno = -r;
        fprintf(f, " (error getting kernel value: %m)");
    }
    fputc('\n', f);
}

// ---- Values as text ----

class Lines : public DumpLines {
public:
    using DumpLines::DumpLines;
    // INET6_ADDRSTRLEN already counts the closing zero byte, and the 4 extra bytes hold the
    // longest prefix length, "/128". The buffer starts as an empty string because the result of
    // the conversion is ignored.
    void addresses(const char *name, const Set *prefixes) const {
        for (const InAddrPrefix *p : values<InAddrPrefix>(prefixes)) {
            char text[INET6_ADDRSTRLEN + 4] = "";
            (void) in_addr_prefix_to_string(p->family, &p->address, p->prefixlen, text, sizeof text);
            (*this)(name, "%s", text);
        }
    }
};

// A non-empty controller mask wins and is shown as its names. With an empty mask, "(none)" means
// delegation is on without controllers, and "no" means it is off.
const char *delegated(const CGroupContext *c, const char *controllers) {
    return c->delegate_controllers ? or_empty(controllers) : c->delegate ? "(none)" : "no";
}

} // namespace

// Family and protocol are left out when they have no name here, which leaves the ports alone. A
// count of 0 stands for every port, and port_min is then ignored. Otherwise the range includes
// both ends: port_min 8080 with nr_ports 10 prints 8080-8089, since 8080 + 10 - 1 = 8089.
void cgroup_context_dump_socket_bind_item(const CGroupSocketBindItem *item, FILE *f) {
    check(item);
    check(f);
    if (const char *family = af_to_ipv4_ipv6(item->address_family))
        fprintf(f, "%s:", family);
    if (const char *protocol = ip_protocol_to_tcp_udp(item->ip_protocol))
        fprintf(f, "%s:", protocol);
    if (item->nr_ports == 0)
        fputs("any", f);
    else if (item->nr_ports == 1)
        fprintf(f, "%u", item->port_min);
    else
        fprintf(f, "%u-%u", item->port_min, item->port_min + item->nr_ports - 1u);
}

// Spaces go between items and not after the last one; an empty list prints nothing. The caller
// supplies the name and the line break.
void cgroup_context_dump_socket_bind_items(const CGroupSocketBindItem *first, FILE *f) {
    for (const CGroupSocketBindItem *item = first; item; item = item->socket_bind_items.next) {
        if (item != first)
            fputc(' ', f);
        cgroup_context_dump_socket_bind_item(item, f);
    }
}

void cgroup_context_dump(Unit *u, FILE *f, const char *prefix) {
    check(u);
    check(f);
    const CGroupContext *c = unit_get_cgroup_context(u);
    check(c);
    // This has to come before Lines is built, because the same prefix is also handed to plain
    // fprintf calls below, where a null pointer must not reach %s.
    prefix = or_empty(prefix);
    const Lines dump(f, prefix);
    // Both strings own their text until the function ends. The conversion results are ignored, so
    // each use passes through or_empty in case a string was never set.
    OwnedString disabled, delegate;
    (void) cg_mask_to_string(c->disable_controllers, Out(disabled));
    (void) cg_mask_to_string(c->delegate_controllers, Out(delegate));

    dump.flag("CPUAccounting", c->cpu_accounting);
    dump.flag("IOAccounting", c->io_accounting);
    dump.flag("BlockIOAccounting", c->blockio_accounting);
    dump.flag("MemoryAccounting", c->memory_accounting);
    dump.flag("TasksAccounting", c->tasks_accounting);
    dump.flag("IPAccounting", c->ip_accounting);
    dump.number("CPUWeight", c->cpu_weight);
    dump.number("StartupCPUWeight", c->startup_cpu_weight);
    dump.number("CPUShares", c->cpu_shares);
    dump.number("StartupCPUShares", c->startup_cpu_shares);
    dump.span("CPUQuotaPerSecSec", c->cpu_quota_per_sec_usec);
    dump.span("CPUQuotaPeriodSec", c->cpu_quota_period_usec);
    dump.set("AllowedCPUs", c->allowed_cpus);
    dump.set("StartupAllowedCPUs", c->startup_allowed_cpus);
    dump.set("AllowedMemoryNodes", c->allowed_memory_nodes);
    dump.set("StartupAllowedMemoryNodes", c->startup_allowed_memory_nodes);
    dump.number("IOWeight", c->io_weight);
    dump.number("StartupIOWeight", c->startup_io_weight);
    dump.number("BlockIOWeight", c->blockio_weight);
    dump.number("StartupBlockIOWeight", c->startup_blockio_weight);
    dump.number("DefaultMemoryMin", c->default_memory_min);
    dump.number("DefaultMemoryLow", c->default_memory_low);
    // Table entries without an attribute name have no kernel file to compare with and are skipped.
    for (const MemorySetting &setting : memory_settings)
        if (setting.attribute)
            dump_memory_setting(u, f, prefix, setting);
    dump.number("MemoryLimit", c->memory_limit);
    dump.number("TasksMax", cgroup_tasks_max_resolve(&c->tasks_max));
    dump("DevicePolicy", "%s", cgroup_device_policy_to_string(c->device_policy));
    dump("DisableControllers", "%s", or_empty(disabled.get()));
    dump("Delegate", "%s", delegated(c, delegate.get()));
    dump("ManagedOOMSwap", "%s", managed_oom_mode_to_string(c->managed_oom_swap));
    dump("ManagedOOMMemoryPressure", "%s", managed_oom_mode_to_string(c->managed_oom_memory_pressure));
    // The limit is a fraction of UINT32_MAX, turned here into hundredths of a percent. Adding half
    // the divisor rounds to the nearest step, and the 64-bit factor keeps the product from
    // overflowing. A limit of 2576980377 gives 6000, printed as 60.00%; 1205 would print as
    // 12.05%, where %02lu keeps the zero.
    const uint64_t permyriad =
        (uint64_t{c->managed_oom_memory_pressure_limit} * 10000 + UINT32_MAX / 2) / UINT32_MAX;
    dump("ManagedOOMMemoryPressureLimit", "%lu.%02lu%%", permyriad / 100, permyriad % 100);
    dump("ManagedOOMPreference", "%s", managed_oom_preference_to_string(c->managed_oom_preference));
    dump("MemoryPressureWatch", "%s", or_empty(cgroup_pressure_watch_to_string(c->memory_pressure_watch)));
    dump.flag("CoredumpReceive", c->coredump_receive);

    if (c->delegate_subgroup)
        dump("DelegateSubgroup", "%s", c->delegate_subgroup);
    if (c->memory_pressure_threshold_usec != USEC_INFINITY)
        dump.span("MemoryPressureThresholdSec", c->memory_pressure_threshold_usec);

    for (const CGroupDeviceAllow *a : each_in_list<&CGroupDeviceAllow::device_allow>(c->device_allow))
        dump("DeviceAllow", "%s %s", a->path, or_none(cgroup_device_permissions_to_string(a->permissions)));
    for (const CGroupIODeviceWeight *w :
         each_in_list<&CGroupIODeviceWeight::device_weights>(c->io_device_weights))
        dump("IODeviceWeight", "%s %lu", w->path, w->weight);
    for (const CGroupIODeviceLatency *l :
         each_in_list<&CGroupIODeviceLatency::device_latencies>(c->io_device_latencies))
        dump("IODeviceLatencyTargetSec", "%s %s", l->path, timespan_text(l->target_usec, 1).text);
    // The limit type supplies the name of the line, so one device can give several lines. Types
    // still at their default are skipped.
    for (const CGroupIODeviceLimit *l :
         each_in_list<&CGroupIODeviceLimit::device_limits>(c->io_device_limits))
        for (int i = 0; i < _CGROUP_IO_LIMIT_TYPE_MAX; i++)
            if (l->limits[i] != cgroup_io_limit_defaults[i])
                dump(cgroup_io_limit_type_to_string(static_cast<CGroupIOLimitType>(i)), "%s %s", l->path,
                     format_bytes(l->limits[i]).text);
    for (const CGroupBlockIODeviceWeight *w :
         each_in_list<&CGroupBlockIODeviceWeight::device_weights>(c->blockio_device_weights))
        dump("BlockIODeviceWeight", "%s %lu", w->path, w->weight);
    for (const CGroupBlockIODeviceBandwidth *b :
         each_in_list<&CGroupBlockIODeviceBandwidth::device_bandwidths>(c->blockio_device_bandwidths)) {
        // CGROUP_LIMIT_MAX means that this direction has no limit, so an entry with just a read
        // limit prints a single line.
        if (b->rbps != CGROUP_LIMIT_MAX)
            dump("BlockIOReadBandwidth", "%s %s", b->path, format_bytes(b->rbps).text);
        if (b->wbps != CGROUP_LIMIT_MAX)
            dump("BlockIOWriteBandwidth", "%s %s", b->path, format_bytes(b->wbps).text);
    }

    dump.addresses("IPAddressAllow", c->ip_address_allow);
    dump.addresses("IPAddressDeny", c->ip_address_deny);
    for (const char *path : each_string(c->ip_ingress_filter_paths))
        dump("IPIngressFilterPath", "%s", path);
    for (const char *path : each_string(c->ip_egress_filter_paths))
        dump("IPEgressFilterPath", "%s", path);
    for (const CGroupBPFForeignProgram *p :
         each_in_list<&CGroupBPFForeignProgram::programs>(c->bpf_foreign_programs))
        dump("BPFProgram", "%s:%s", bpf_cgroup_attach_type_to_string(p->attach_type), p->bpffs_path);
    // These lines are put together from several writes, so they go straight to the stream and add
    // the prefix themselves. The test for an empty list avoids a name with nothing behind it.
    for (const auto &[name, items] : {std::pair{"SocketBindAllow", c->socket_bind_allow},
                                      std::pair{"SocketBindDeny", c->socket_bind_deny}})
        if (items) {
            fprintf(f, "%s%s: ", prefix, name);
            cgroup_context_dump_socket_bind_items(items, f);
            fputc('\n', f);
        }
    for (const char *name : values<char>(c->restrict_network_interfaces))
        dump("RestrictNetworkInterfaces", "%s", name);
    for (size_t i = 0; i < c->nft_set_context.n_sets; i++) {
        const NFTSet &set = c->nft_set_context.sets[i];
        dump("NFTSet", "%s:%s:%s:%s", nft_set_source_to_string(set.source), nfproto_to_string(set.nfproto),
             set.table, set.set);
    }
}
