// The settings of a unit's control group as lines of the stream to the executor program.
#include "basic/net/ip-address.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "core/control-groups/cgroup-dump.h"
#include "core/control-groups/device-lists.h"
#include "core/execution/invocation-stream.h"
#include "core/state/stream-lines.h"
#include "shared/config/setting-checks.h"
#include "shared/net/address-prefixes.h"

namespace {

// Turns a control group's settings into key=value lines and reads them back into such a context.
// One table pairs each key with an expression that writes and one that reads, and both entry
// points at the end walk this same table. Plain values use the row kinds FLAG, NUMBER and the
// like, while lists go through the helpers here: a writer emits one line per item, and its reader
// adds or updates one item per line. Several writers leave out unset values, so the receiving
// context has to start with its defaults and with empty lists.
int write_controllers(CGroupMask mask, const char *key, FILE *f) {
    if (!mask)
        return 0;
    OwnedString names;
    TRY(cg_mask_to_string(mask, Out(names)));
    return serialize_item(f, key, names.get());
}

// A negative watch means that none was chosen; no line is written then, and the receiver keeps the
// value it started with.
int write_watch(const CGroupContext &c, const char *key, FILE *f) {
    return c.memory_pressure_watch < 0
               ? 0
               : serialize_item(f, key, cgroup_pressure_watch_to_string(c.memory_pressure_watch));
}

// ---- Lists of devices: PATH NUMBER ----

// Paths may have blanks, and "=", which separates the first words of some lines.
OwnedString escape_path(const char *path) {
    // The order matters: "=" is replaced last, so that the backslash of "\x3d" isn't itself
    // escaped. "/dev/a=b" becomes "/dev/a\x3db". Null means out of memory, which the callers turn
    // into an error with TRY_NEW.
    const OwnedString escaped = escape_piece(path, "");
    return escaped ? OwnedString(strreplace(escaped.get(), "=", "\\x3d")) : OwnedString();
}
// The counterpart of escape_path: words are split first at bare separators, and an escaped blank
// or "=" comes back as part of the path.
constexpr ExtractFlags WITH_PATHS = EXTRACT_CUNESCAPE | EXTRACT_UNESCAPE_SEPARATORS;

// The link member and the number member are parameters, so one loop serves weights, latencies and
// bandwidths. With all set to false, items whose number is CGROUP_LIMIT_MAX are skipped;
// BANDWIDTHS needs this, as its items carry two numbers of which one may be unset.
template <auto links, typename Item>
int write_devices(Item *head, uint64_t Item::*number, const char *key, FILE *f, bool all = true) {
    for (const Item *item : each_in_list<links>(head))
        if (all || item->*number != CGROUP_LIMIT_MAX) {
            // An error here or in the next step ends the loop, with the lines of earlier items
            // already in the stream.
            const OwnedString path = TRY_NEW(escape_path(item->path));
            TRY(serialize_item_format(f, key, "%s %lu", path.get(), item->*number));
        }
    return 0;
}

// Defaults fill the fields of a new item that this line doesn't set. It matters where one item is
// described by several lines, as with the read and write bandwidths of a device.
template <auto links, typename Item>
int read_device(Item *&head, uint64_t Item::*number, const char *value, Item defaults = {}) {
    OwnedString path, text;
    // Exactly two words and nothing behind them: "/dev/sda 500" is taken, while "/dev/sda" and
    // "/dev/sda 500 x" give -EINVAL.
    if (TRY(extract_many_words(&value, nullptr, WITH_PATHS, Out(path), Out(text), nullptr)) != 2 ||
        !is_empty(value))
        return -EINVAL;
    uint64_t parsed;
    // Parsed before the list is touched, so a bad number doesn't leave a new item with default
    // values behind.
    TRY(safe_atollu(text.get(), &parsed));
    TRY_NEW(ensure_device<links>(head, path.get(), defaults))->*number = parsed;
    return 0;
}

// The type is part of the key here, not of the value: family is the start of the key, and the name
// of the type is appended to it. A device with two limits set gives two lines, and one with
// nothing but defaults gives none.
int write_limits(const CGroupContext &c, const char *family, FILE *f) {
    for (const CGroupIODeviceLimit *item :
         each_in_list<&CGroupIODeviceLimit::device_limits>(c.io_device_limits))
        for (int type = 0; type < _CGROUP_IO_LIMIT_TYPE_MAX; type++) {
            if (item->limits[type] == cgroup_io_limit_defaults[type])
                continue;
            const OwnedString key = TRY_NEW(
                strjoin(family, cgroup_io_limit_type_to_string(static_cast<CGroupIOLimitType>(type))));
            const OwnedString path = TRY_NEW(escape_path(item->path));
            TRY(serialize_item_format(f, key.get(), "%s %lu", path.get(), item->limits[type]));
        }
    return 0;
}

// The table's key ends before the name of the type, so the value still starts with it, in the form
// TYPE=PATH NUMBER.
int read_limit(CGroupContext &c, const char *value) {
    OwnedString name, path, text;
    // Splitting at "=" as well as at blanks is why paths have their "=" escaped. A bare "/dev/a=b
    // 500" after the type would yield the path "/dev/a" and the text "b", with "500" left over,
    // and so -EINVAL.
    if (TRY(extract_many_words(&value, "= ", WITH_PATHS, Out(name), Out(path), Out(text), nullptr)) != 3 ||
        !is_empty(value))
        return -EINVAL;
    const CGroupIOLimitType type = cgroup_io_limit_type_from_string(name.get());
    // An unknown name gives a negative type, which has to be caught before it is used as an index
    // into limits.
    TRY(type);
    uint64_t limit;
    TRY(safe_atollu(text.get(), &limit));
    constexpr auto links = &CGroupIODeviceLimit::device_limits;
    // Each line sets one type. The others of a new item come from no_io_limits(), and further
    // lines for the same path fill them in.
    TRY_NEW(ensure_device<links>(c.io_device_limits, path.get(), no_io_limits()))->limits[type] = limit;
    return 0;
}

int write_device_access(const CGroupContext &c, const char *key, FILE *f) {
    for (const CGroupDeviceAllow *item : each_in_list<&CGroupDeviceAllow::device_allow>(c.device_allow)) {
        const OwnedString path = TRY_NEW(escape_path(item->path));
        TRY(serialize_item_format(f, key, "%s %s", path.get(),
                                  cgroup_device_permissions_to_string(item->permissions)));
    }
    return 0;
}
// The letters may be missing, as an item without permissions is written as its path and a blank.
// Just a line without a path is refused.
int read_device_access(CGroupContext &c, const char *value) {
    OwnedString path, letters;
    if (TRY(extract_many_words(&value, nullptr, WITH_PATHS, Out(path), Out(letters), nullptr)) == 0)
        return -EINVAL;
    // Stays empty when there are no letters; the device is then still listed, but with no access
    // granted.
    CGroupDevicePermissions permissions = {};
    if (!is_empty(letters.get())) {
        permissions = cgroup_device_permissions_from_string(letters.get());
        TRY(permissions);
    }
    return cgroup_context_add_or_update_device_allow(&c, path.get(), permissions);
}

// ---- The network ----

int write_prefixes(const Set *prefixes, const char *key, FILE *f) {
    for (const InAddrPrefix *p : values<InAddrPrefix>(prefixes)) {
        // INET6_ADDRSTRLEN is 46 with the final null byte, and the longest suffix, "/128", adds 4
        // characters: 50 bytes in all.
        char text[INET6_ADDRSTRLEN + 4];
        TRY(in_addr_prefix_to_string(p->family, &p->address, p->prefixlen, text, sizeof text));
        TRY(serialize_item(f, key, text));
    }
    return 0;
}
// Takes the address of the set's pointer, so that adding the first prefix can create the set.
int read_prefix(Set **prefixes, const char *value) {
    InAddrPrefix prefix = {};
    TRY(in_addr_prefix_from_string_auto(value, &prefix.family, &prefix.address, &prefix.prefixlen));
    return in_addr_prefix_add(prefixes, &prefix);
}

// The attach type goes as its number and comes first, in contrast to the device lines.
// read_program expects the words in this order.
int write_programs(const CGroupContext &c, const char *key, FILE *f) {
    for (const CGroupBPFForeignProgram *program :
         each_in_list<&CGroupBPFForeignProgram::programs>(c.bpf_foreign_programs)) {
        const OwnedString path = TRY_NEW(escape_path(program->bpffs_path));
        TRY(serialize_item_format(f, key, "%u %s", static_cast<unsigned>(program->attach_type), path.get()));
    }
    return 0;
}
int read_program(CGroupContext &c, const char *value) {
    OwnedString type_text, path;
    if (TRY(extract_many_words(&value, nullptr, WITH_PATHS, Out(type_text), Out(path), nullptr)) != 2 ||
        !is_empty(value))
        return -EINVAL;
    unsigned type;
    TRY(safe_atou(type_text.get(), &type));
    // The path is already unescaped here, and the program is added from the plain number, without
    // a table of names.
    return cgroup_context_add_bpf_foreign_program(&c, type, path.get());
}

int write_bind_rules(const CGroupSocketBindItem *head, const char *key, FILE *f) {
    for (const CGroupSocketBindItem *item : each_in_list<&CGroupSocketBindItem::socket_bind_items>(head)) {
        // The dump function prints straight to the stream, so the key, "=" and the line end are
        // put around it by hand. They must match the form of the lines that serialize_item writes.
        fprintf(f, "%s=", key);
        cgroup_context_dump_socket_bind_item(item, f);
        fputc('\n', f);
    }
    return 0;
}
int read_bind_rule(CGroupSocketBindItem *&head, const char *value) {
    CGroupSocketBindItem rule = {};
    // Parsed into a local rule, so a malformed line neither allocates anything nor changes the
    // list.
    TRY(parse_socket_bind_item(value, &rule.address_family, &rule.ip_protocol, &rule.nr_ports,
                               &rule.port_min));
    // The assignment below overwrites the list links too, so it has to come before the item is
    // linked in.
    CGroupSocketBindItem *item = TRY_NEW(allocate<CGroupSocketBindItem>(1));
    *item = rule;
    // Each rule goes to the head, so the list ends up in the reverse order of the lines.
    list_prepend<&CGroupSocketBindItem::socket_bind_items>(head, item);
    return 0;
}

// ---- The table ----

#define LIMITED(key_end, field) NUMBER_IF(key_end, field, r.field != CGROUP_LIMIT_MAX)
// Zero is the unset value for these fields, as CGROUP_LIMIT_MAX is for those of LIMITED. Choosing
// the wrong kind for a new field would drop a value that was set on purpose.
#define PROTECTED(key_end, field) NUMBER_IF(key_end, field, r.field != 0)
// The expressions in this and the following macros rely on the names r, key, f and value, which
// LINE has to provide.
#define CONTROLLERS(key_end, field)                                                                          \
    LINE(key_end, write_controllers(r.field, key, f), cg_mask_from_string(value, &r.field))
#define PREFIXES(key_end, field) LINE(key_end, write_prefixes(r.field, key, f), read_prefix(&r.field, value))
#define BIND_RULES(key_end, field)                                                                           \
    LINE(key_end, write_bind_rules(r.field, key, f), read_bind_rule(r.field, value))
// Leaves all at true, so an item is written even if its number is CGROUP_LIMIT_MAX.
#define DEVICES(key_end, field, Item, links, number)                                                         \
    LINE(key_end, write_devices<&Item::links>(r.field, &Item::number, key, f),                               \
         read_device<&Item::links>(r.field, &Item::number, value))
// Two keys share one list. A device with rbps 1000 and unlimited wbps gives just the read line;
// reading it starts from no_bandwidths and sets rbps alone.
#define BANDWIDTHS(key_end, number)                                                                          \
    LINE(key_end,                                                                                            \
         write_devices<&CGroupBlockIODeviceBandwidth::device_bandwidths>(                                    \
             r.blockio_device_bandwidths, &CGroupBlockIODeviceBandwidth::number, key, f, false),             \
         read_device<&CGroupBlockIODeviceBandwidth::device_bandwidths>(                                      \
             r.blockio_device_bandwidths, &CGroupBlockIODeviceBandwidth::number, value, no_bandwidths))

using StreamRecord = CGroupContext;
// Put before the key ends below, so "cpu-weight" stands in the stream as
// "exec-cgroup-context-cpu-weight".
#define KEY "exec-cgroup-context-"
// A new setting needs a row here to reach the executor. The "-set" flags have rows of their own
// because PROTECTED and LIMITED leave out some values: a memory_min of 0 gives no line, and
// memory_min_set still tells that it was chosen.
constexpr StreamLine<CGroupContext> lines[] = {
    FLAG("cpu-accounting", cpu_accounting),
    FLAG("io-accounting", io_accounting),
    FLAG("block-io-accounting", blockio_accounting),
    FLAG("memory-accounting", memory_accounting),
    FLAG("tasks-accounting", tasks_accounting),
    FLAG("ip-accounting", ip_accounting),
    FLAG("memory-oom-group", memory_oom_group),
    LIMITED("cpu-weight", cpu_weight),
    LIMITED("startup-cpu-weight", startup_cpu_weight),
    LIMITED("cpu-shares", cpu_shares),
    LIMITED("startup-cpu-shares", startup_cpu_shares),
    TIME_SPAN("cpu-quota-per-sec-usec", cpu_quota_per_sec_usec),
    TIME_SPAN("cpu-quota-period-usec", cpu_quota_period_usec),
    RANGES("allowed-cpus", allowed_cpus),
    RANGES("startup-allowed-cpus", startup_allowed_cpus),
    RANGES("allowed-memory-nodes", allowed_memory_nodes),
    RANGES("startup-allowed-memory-nodes", startup_allowed_memory_nodes),
    LIMITED("io-weight", io_weight),
    LIMITED("startup-io-weight", startup_io_weight),
    LIMITED("block-io-weight", blockio_weight),
    LIMITED("startup-block-io-weight", startup_blockio_weight),
    PROTECTED("default-memory-min", default_memory_min),
    PROTECTED("default-memory-low", default_memory_low),
    PROTECTED("memory-min", memory_min),
    PROTECTED("memory-low", memory_low),
    PROTECTED("startup-memory-low", startup_memory_low),
    LIMITED("memory-high", memory_high),
    LIMITED("startup-memory-high", startup_memory_high),
    LIMITED("memory-max", memory_max),
    LIMITED("startup-memory-max", startup_memory_max),
    LIMITED("memory-swap-max", memory_swap_max),
    LIMITED("startup-memory-swap-max", startup_memory_swap_max),
    LIMITED("memory-zswap-max", memory_zswap_max),
    LIMITED("startup-memory-zswap-max", startup_memory_zswap_max),
    LIMITED("memory-limit", memory_limit),
    LIMITED("tasks-max-value", tasks_max.value),
    PROTECTED("tasks-max-scale", tasks_max.scale),
    FLAG("default-memory-min-set", default_memory_min_set),
    FLAG("default-memory-low-set", default_memory_low_set),
    FLAG("default-startup-memory-low-set", default_startup_memory_low_set),
    FLAG("memory-min-set", memory_min_set),
    FLAG("memory-low-set", memory_low_set),
    FLAG("startup-memory-low-set", startup_memory_low_set),
    FLAG("startup-memory-high-set", startup_memory_high_set),
    FLAG("startup-memory-max-set", startup_memory_max_set),
    FLAG("startup-memory-swap-max-set", startup_memory_swap_max_set),
    FLAG("startup-memory-zswap-max-set", startup_memory_zswap_max_set),
    NAME("device-policy", device_policy, cgroup_device_policy),
    CONTROLLERS("disable-controllers", disable_controllers),
    CONTROLLERS("delegate-controllers", delegate_controllers),
    FLAG("delegate", delegate),
    NAME("managed-oom-swap", managed_oom_swap, managed_oom_mode),
    NAME("managed-oom-memory-pressure", managed_oom_memory_pressure, managed_oom_mode),
    NUMBER("managed-oom-memory-pressure-limit", managed_oom_memory_pressure_limit),
    NAME("managed-oom-preference", managed_oom_preference, managed_oom_preference),
    LINE("memory-pressure-watch", write_watch(r, key, f),
         STORE(r.memory_pressure_watch, cgroup_pressure_watch_from_string(value))),
    TEXT("delegate-subgroup", delegate_subgroup),
    TIME_SPAN("memory-pressure-threshold-usec", memory_pressure_threshold_usec),
    LINE("device-allow", write_device_access(r, key, f), read_device_access(r, value)),
    DEVICES("io-device-weight", io_device_weights, CGroupIODeviceWeight, device_weights, weight),
    DEVICES("io-device-latency-target-usec", io_device_latencies, CGroupIODeviceLatency, device_latencies,
            target_usec),
    LINE("io-device-limit-", write_limits(r, key, f), read_limit(r, value)),
    DEVICES("block-io-device-weight", blockio_device_weights, CGroupBlockIODeviceWeight, device_weights,
            weight),
    BANDWIDTHS("block-io-read-bandwidth", rbps),
    BANDWIDTHS("block-io-write-bandwidth", wbps),
    PREFIXES("ip-address-allow", ip_address_allow),
    PREFIXES("ip-address-deny", ip_address_deny),
    FLAG("ip-address-allow-reduced", ip_address_allow_reduced),
    FLAG("ip-address-deny-reduced", ip_address_deny_reduced),
    TEXTS("ip-ingress-filter-path", ip_ingress_filter_paths),
    TEXTS("ip-egress-filter-path", ip_egress_filter_paths),
    LINE("bpf-program", write_programs(r, key, f), read_program(r, value)),
    BIND_RULES("socket-bind-allow", socket_bind_allow),
    BIND_RULES("socket-bind-deny", socket_bind_deny),
    TEXT_SET("restrict-network-interfaces", restrict_network_interfaces),
    FLAG("restrict-network-interfaces-is-allow-list", restrict_network_interfaces_is_allow_list),
};
#undef KEY

} // namespace

// Without a context nothing at all is written, not even an empty section.
int exec_cgroup_context_serialize(const CGroupContext *c, FILE *f) {
    return c ? write_section(lines, *c, f, nullptr) : 0;
}
// Null must be passed here exactly when it was passed for writing; otherwise the section's lines
// stay in the stream, or lines that follow are taken for it.
int exec_cgroup_context_deserialize(CGroupContext *c, FILE *f) {
    return c ? read_section(lines, *c, f, nullptr) : 0;
}
