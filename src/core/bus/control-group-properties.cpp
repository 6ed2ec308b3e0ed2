// What a unit's control group may use, as clients see it.
#include "basic/collections/linked-list.h"
#include "basic/net/ip-address.h"
#include "core/bus/field-properties.h"
#include "core/bus/object-tables.h"
#include "core/bus/property-helpers.h"
#include "core/control-groups/cgroup-settings.h"
#include "fundamental/result.h"
#include "shared/confinement/bpf-programs.h"
#include "shared/net/address-prefixes.h"

#include <span>

// ---- Controllers ----

static int append_controllers(const CGroupMask *mask, cv_bus_message *reply) {
    // An empty mask gives an empty array and not an error, so clients always find the property.
    TRY(cv_bus_message_open_container(reply, 'a', "s"));
    for (const CGroupController controller : each_controller(*mask))
        TRY(cv_bus_message_append(reply, "s", cgroup_controller_to_string(controller)));
    return cv_bus_message_close_container(reply);
}
// With delegation off the stored mask is not shown, even if it still has controllers in it:
// clients get an empty list.
static int append_delegated_controllers(const CGroupContext *c, cv_bus_message *reply) {
    const CGroupMask delegated = c->delegate ? c->delegate_controllers : CGroupMask{};
    return append_controllers(&delegated, reply);
}

// userdata is the address of the field itself, since the table gives its offset, and not of the
// whole CGroupContext. A value without a name is shown as an empty string.
CV_PROPERTY_GETTER(bus_property_get_cgroup_pressure_watch) {
    const CGroupPressureWatch watch = *static_cast<CGroupPressureWatch *>(userdata);
    return cv_bus_message_append(reply, "s", or_empty(cgroup_pressure_watch_to_string(watch)));
}
// The setting is resolved to a plain number here, so clients needn't know in which form the limit
// was given.
CV_PROPERTY_GETTER(bus_property_get_tasks_max) {
    return cv_bus_message_append(reply, "t",
                                 cgroup_tasks_max_resolve(static_cast<const CGroupTasksMax *>(userdata)));
}

// ---- Devices ----

// The number that each device of a list has.
enum class Numbers { All, OnlySet };
// Makes a getter for any list of devices at compile time: list is the head within the context,
// links the member that chains its items, and number_of picks the number to show. The head is null
// for an empty list, which gives an empty array.
template <auto list, auto links, auto number_of, Numbers shown>
static int append_devices(const CGroupContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(st)"));
    // One item can hold several limits, of which only some are set. With OnlySet, a device with a
    // read limit of 1000 and a write limit of CGROUP_LIMIT_MAX is listed for reading as (path,
    // 1000) and left out for writing. Lists with a single number per item show All.
    for (const auto *item : each_in_list<links>(c->*list))
        if (const uint64_t number = number_of(*item); shown == Numbers::All || number != CGROUP_LIMIT_MAX)
            TRY(cv_bus_message_append(reply, "(st)", item->path, number));
    return cv_bus_message_close_container(reply);
}
// The lambda is a template argument, so each use gets a getter of its own and nothing is looked up
// at run time. No offset is given, as the getter finds the list from the whole context.
#define DEVICES(name, list, Item, links, number, shown)                                                      \
    bus_property(name, "a(st)",                                                                              \
                 bus_getter<append_devices<&CGroupContext::list, &Item::links,                               \
                                           [](const Item &item) { return item.number; }, Numbers::shown>>)
// The last part is pasted behind "item.", so IO_LIMIT with CGROUP_IO_RBPS_MAX reads
// item.limits[CGROUP_IO_RBPS_MAX]. The four limits thus come from one list, each with its own view
// of it.
#define IO_LIMIT(name, type)                                                                                 \
    DEVICES(name, io_device_limits, CGroupIODeviceLimit, device_limits, limits[type], OnlySet)

// The permissions are kept as flags but shown as a string, next to the path or pattern of the
// device.
static int append_allowed_devices(const CGroupContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(ss)"));
    for (const CGroupDeviceAllow *a : each_in_list<&CGroupDeviceAllow::device_allow>(c->device_allow))
        TRY(cv_bus_message_append(reply, "(ss)", a->path,
                                  cgroup_device_permissions_to_string(a->permissions)));
    return cv_bus_message_close_container(reply);
}

// ---- The network ----

static int append_prefixes(Set *const *prefixes, cv_bus_message *reply) {
    // The parameter is a pointer to the field, and the field is itself a pointer, hence the two
    // levels. A set has no order of its own, so clients can't rely on the order of the entries.
    TRY(cv_bus_message_open_container(reply, 'a', "(iayu)"));
    for (const InAddrPrefix *prefix : values<InAddrPrefix>(*prefixes)) {
        TRY(cv_bus_message_open_container(reply, 'r', "iayu"));
        TRY(cv_bus_message_append(reply, "i", prefix->family));
        TRY(cv_bus_message_append_array(reply, 'y', &prefix->address, FAMILY_ADDRESS_SIZE(prefix->family)));
        // "u" takes 32 bits from the argument list, while the field is narrower.
        TRY(cv_bus_message_append(reply, "u", uint32_t{prefix->prefixlen}));
        TRY(cv_bus_message_close_container(reply));
    }
    return cv_bus_message_close_container(reply);
}

// The count of ports comes before the first port, in the order in which set_bind_rules() reads
// them. A TCP rule for the ports 8000 to 8009 over IPv4 is thus AF_INET, IPPROTO_TCP, 10, 8000. As
// the list is filled from the front, the newest rule comes first.
static int append_bind_rules(CGroupSocketBindItem *const *rules, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(iiqq)"));
    for (const CGroupSocketBindItem *rule : each_in_list<&CGroupSocketBindItem::socket_bind_items>(*rules))
        TRY(cv_bus_message_append(reply, "(iiqq)", rule->address_family, rule->ip_protocol, rule->nr_ports,
                                  rule->port_min));
    return cv_bus_message_close_container(reply);
}

// The flag tells how to read the names: true for allowed, false for denied. After a reset by
// set_interfaces() it is false and the array is empty. "b" takes an int, so the bool is widened.
static int append_interfaces(const CGroupContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'r', "bas"));
    TRY(cv_bus_message_append(reply, "b", int{c->restrict_network_interfaces_is_allow_list}));
    TRY(bus_message_append_string_set(reply, c->restrict_network_interfaces));
    return cv_bus_message_close_container(reply);
}

// Shows type and path as two strings, the same pair that set_programs() accepts, though that one
// joins them with a colon for the setting's text.
static int append_programs(const CGroupContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(ss)"));
    for (const CGroupBPFForeignProgram *p :
         each_in_list<&CGroupBPFForeignProgram::programs>(c->bpf_foreign_programs))
        TRY(cv_bus_message_append(reply, "(ss)", bpf_cgroup_attach_type_to_string(p->attach_type),
                                  p->bpffs_path));
    return cv_bus_message_close_container(reply);
}

// The sets are kept in an array with a count, not in a linked list, so a span is made to walk
// them. Source and protocol go out as numbers, as set_firewall_sets() reads them, and not as the
// names that it writes into the unit's lines.
static int append_firewall_sets(const NFTSetContext *sets, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(iiss)"));
    for (const NFTSet &set : std::span(sets->sets, sets->n_sets))
        TRY(cv_bus_message_append(reply, "(iiss)", int{set.source}, set.nfproto, set.table, set.set));
    return cv_bus_message_close_container(reply);
}

// ---- The table ----

#define FIELD(name, field) BUS_FIELD(CGroupContext, name, field, 0)
// For enums: clients see the name that to_string gives and not the number, so the numbers can
// change without their noticing.
#define NAME(name, field, to_string) BUS_NAME(CGroupContext, name, field, to_string, 0)
// For getters that take a pointer to one field and not the whole context. The field must have the
// type that append expects, so that one function can serve several entries: append_prefixes() does
// so for allowed and denied addresses.
#define APPENDED(name, signature, field, append)                                                             \
    bus_property(name, signature, bus_getter<append>, offsetof(CGroupContext, field))

// The signature of an entry has to match what its getter appends, or reading the property fails.
// An entry without an offset hands its getter the whole CGroupContext, one with offsetof() only
// that field, so the two forms can't be swapped. Several entries can show the same list:
// BlockIOReadBandwidth and BlockIOWriteBandwidth both walk blockio_device_bandwidths, one for rbps
// and one for wbps. For network settings the names and signatures are those that
// set_network_access() and set_network_programs() take, so a change here must be made there too.
constexpr cv_bus_vtable bus_cgroup_vtable[] = {
    bus_vtable_start(),
    FIELD("Delegate", delegate),
    bus_property("DelegateControllers", "as", bus_getter<append_delegated_controllers>),
    FIELD("DelegateSubgroup", delegate_subgroup),
    FIELD("CPUAccounting", cpu_accounting),
    FIELD("CPUWeight", cpu_weight),
    FIELD("StartupCPUWeight", startup_cpu_weight),
    FIELD("CPUShares", cpu_shares),
    FIELD("StartupCPUShares", startup_cpu_shares),
    FIELD("CPUQuotaPerSecUSec", cpu_quota_per_sec_usec),
    FIELD("CPUQuotaPeriodUSec", cpu_quota_period_usec),
    APPENDED("AllowedCPUs", "ay", allowed_cpus, bus_append_bits),
    APPENDED("StartupAllowedCPUs", "ay", startup_allowed_cpus, bus_append_bits),
    APPENDED("AllowedMemoryNodes", "ay", allowed_memory_nodes, bus_append_bits),
    APPENDED("StartupAllowedMemoryNodes", "ay", startup_allowed_memory_nodes, bus_append_bits),
    FIELD("IOAccounting", io_accounting),
    FIELD("IOWeight", io_weight),
    FIELD("StartupIOWeight", startup_io_weight),
    DEVICES("IODeviceWeight", io_device_weights, CGroupIODeviceWeight, device_weights, weight, All),
    IO_LIMIT("IOReadBandwidthMax", CGROUP_IO_RBPS_MAX),
    IO_LIMIT("IOWriteBandwidthMax", CGROUP_IO_WBPS_MAX),
    IO_LIMIT("IOReadIOPSMax", CGROUP_IO_RIOPS_MAX),
    IO_LIMIT("IOWriteIOPSMax", CGROUP_IO_WIOPS_MAX),
    DEVICES("IODeviceLatencyTargetUSec", io_device_latencies, CGroupIODeviceLatency, device_latencies,
            target_usec, All),
    FIELD("BlockIOAccounting", blockio_accounting),
    FIELD("BlockIOWeight", blockio_weight),
    FIELD("StartupBlockIOWeight", startup_blockio_weight),
    DEVICES("BlockIODeviceWeight", blockio_device_weights, CGroupBlockIODeviceWeight, device_weights, weight,
            All),
    DEVICES("BlockIOReadBandwidth", blockio_device_bandwidths, CGroupBlockIODeviceBandwidth,
            device_bandwidths, rbps, OnlySet),
    DEVICES("BlockIOWriteBandwidth", blockio_device_bandwidths, CGroupBlockIODeviceBandwidth,
            device_bandwidths, wbps, OnlySet),
    FIELD("MemoryAccounting", memory_accounting),
    FIELD("DefaultMemoryLow", default_memory_low),
    FIELD("DefaultStartupMemoryLow", default_startup_memory_low),
    FIELD("DefaultMemoryMin", default_memory_min),
    FIELD("MemoryMin", memory_min),
    FIELD("MemoryLow", memory_low),
    FIELD("StartupMemoryLow", startup_memory_low),
    FIELD("MemoryHigh", memory_high),
    FIELD("StartupMemoryHigh", startup_memory_high),
    FIELD("MemoryMax", memory_max),
    FIELD("StartupMemoryMax", startup_memory_max),
    FIELD("MemorySwapMax", memory_swap_max),
    FIELD("StartupMemorySwapMax", startup_memory_swap_max),
    FIELD("MemoryZSwapMax", memory_zswap_max),
    FIELD("StartupMemoryZSwapMax", startup_memory_zswap_max),
    FIELD("MemoryLimit", memory_limit),
    NAME("DevicePolicy", device_policy, cgroup_device_policy_to_string),
    bus_property("DeviceAllow", "a(ss)", bus_getter<append_allowed_devices>),
    FIELD("TasksAccounting", tasks_accounting),
    bus_property("TasksMax", "t", bus_property_get_tasks_max, offsetof(CGroupContext, tasks_max)),
    FIELD("IPAccounting", ip_accounting),
    APPENDED("IPAddressAllow", "a(iayu)", ip_address_allow, append_prefixes),
    APPENDED("IPAddressDeny", "a(iayu)", ip_address_deny, append_prefixes),
    FIELD("IPIngressFilterPath", ip_ingress_filter_paths),
    FIELD("IPEgressFilterPath", ip_egress_filter_paths),
    APPENDED("DisableControllers", "as", disable_controllers, append_controllers),
    NAME("ManagedOOMSwap", managed_oom_swap, managed_oom_mode_to_string),
    NAME("ManagedOOMMemoryPressure", managed_oom_memory_pressure, managed_oom_mode_to_string),
    FIELD("ManagedOOMMemoryPressureLimit", managed_oom_memory_pressure_limit),
    NAME("ManagedOOMPreference", managed_oom_preference, managed_oom_preference_to_string),
    bus_property("BPFProgram", "a(ss)", bus_getter<append_programs>),
    APPENDED("SocketBindAllow", "a(iiqq)", socket_bind_allow, append_bind_rules),
    APPENDED("SocketBindDeny", "a(iiqq)", socket_bind_deny, append_bind_rules),
    bus_property("RestrictNetworkInterfaces", "(bas)", bus_getter<append_interfaces>),
    bus_property("MemoryPressureWatch", "s", bus_property_get_cgroup_pressure_watch,
                 offsetof(CGroupContext, memory_pressure_watch)),
    FIELD("MemoryPressureThresholdUSec", memory_pressure_threshold_usec),
    APPENDED("NFTSet", "a(iiss)", nft_set_context, append_firewall_sets),
    FIELD("CoredumpReceive", coredump_receive),
    bus_vtable_end(),
};
