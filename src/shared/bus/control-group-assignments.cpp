// Settings of control groups: what the processes of a unit may use, and whom they may talk to.
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-parse.h"
#include "fundamental/result.h"
#include "shared/bus/setting-encoders.h"
#include "shared/config/setting-checks.h"
#include "shared/net/address-prefixes.h"
#include "shared/packet-filter/firewall-sets.h"

// Returns the error it was given, so callers can log and leave in one expression.
static int refuse_value(int error, const char *name, const char *value) {
    return log_error_errno(error, "Failed to parse %s value: %s", name, value);
}

// ---- Processors, memory and tasks ----

static int append_processors(cv_bus_message *m, const char *name, const char *value) {
    return append_number_list(m, name, value, "CPUSet");
}

static int append_delegation(cv_bus_message *m, const char *name, const char *value) {
    // What isn't a boolean is taken for a list of controllers and goes out under another name:
    // "yes" sets Delegate to true, while "cpu memory" becomes two words in DelegateControllers.
    const int delegate = parse_boolean(value);
    return delegate < 0 ? append_words(m, "DelegateControllers", value)
                        : append_setting(m, name, "b", delegate);
}

static int append_pressure_limit(cv_bus_message *m, const char *name, const char *value) {
    // The share is counted in ten-thousandths, so "50%" gives 5000, and is then scaled to the
    // 32-bit range that the "u" type carries.
    const int share = parse_permyriad(value);
    return share < 0 ? refuse_value(share, name, value)
                     : append_setting(m, name, "u", permyriad_to_uint32(share));
}

// A share is sent as such: how much there is to share, the manager knows.
static int append_limit(cv_bus_message *m, const char *name, const char *value) {
    // An empty value lifts the limit, just as "infinity" does. Both send the highest 64-bit
    // number.
    if (!*value || streq(value, "infinity"))
        return append_setting(m, name, "t", UINT64_MAX);
    // A negative result only means that this isn't a share, so the value is tried as an absolute
    // amount below. MemoryMax with "25%" is sent as MemoryMaxScale, with a "u" instead of a "t".
    if (const int share = parse_permyriad(value); share >= 0) {
        const OwnedString scale = strjoin(name, "Scale");
        return scale ? append_setting(m, scale.get(), "u", permyriad_to_uint32(share)) : log_oom();
    }
    // TasksMax counts tasks and is read as a plain number; the other settings are amounts of
    // memory and are read as sizes.
    return streq(name, "TasksMax") ? bus_append_safe_atou64(m, name, value)
                                   : bus_append_parse_size(m, name, value);
}
// For a guaranteed minimum an empty value has to mean 0. append_limit() would turn it into the
// highest number and so protect everything.
static int append_protection(cv_bus_message *m, const char *name, const char *value) {
    return *value ? append_limit(m, name, value) : append_setting(m, name, "t", uint64_t{0});
}

// Turns a share of one processor into the microseconds of processor time allowed per second. "20%"
// is 2000 ten-thousandths, and 2000 * 1000000 / 10000 gives 200000. Shares above 100% are
// accepted, for units that use several processors: "150%" gives 1500000. An empty value leaves
// USEC_INFINITY, which means no quota.
static int append_quota(cv_bus_message *m, const char *, const char *value) {
    usec_t per_second = USEC_INFINITY;
    if (*value) {
        const int share = parse_permyriad_unbounded(value);
        // Zero parses without error but would allow no processor time at all, so it is refused
        // separately.
        if (share == 0)
            return log_error_errno(-ERANGE, "CPU quota too small.");
        if (share < 0)
            return log_error_errno(share, "CPU quota '%s' invalid.", value);
        per_second = usec_t(share) * USEC_PER_SEC / 10000;
    }
    return append_setting(m, "CPUQuotaPerSecUSec", "t", per_second);
}

static int append_quota_period(cv_bus_message *m, const char *, const char *value) {
    usec_t period;
    const int r = parse_sec_def_infinity(value, &period);
    // The setting is called CPUQuotaPeriodSec by the user, but is sent in microseconds under the
    // USec name.
    return r < 0 ? log_error_errno(r, "CPU quota period '%s' invalid.", value)
                 : append_setting(m, "CPUQuotaPeriodUSec", "t", period);
}

// ---- Devices ----

static int append_device_access(cv_bus_message *m, const char *name, const char *value) {
    // Splits at the first space. "/dev/null rw" has length 9, and skipping the space leaves "rw".
    // Without a space, value + length is the end of the string, so the permissions are empty and
    // nothing beyond the terminator is read.
    const size_t length = strcspn(value, " ");
    const OwnedString device(strndup(value, length));
    return device ? append_element_if(*value, m, name, "a(ss)", device.get(),
                                      value + length + (value[length] == ' '))
                  : log_oom();
}

static int parse_rate(const char *text, uint64_t *ret) {
    // Suffixes count in thousands here, so "5M" is 5000000.
    if (!streq(text, "infinity"))
        return parse_size(text, 1000, ret);
    *ret = UINT64_MAX;
    return 0;
}

// "/dev/sda 5"
static int append_device_number(cv_bus_message *m, const char *name, const char *sent_name, const char *value,
                                int (*parse)(const char *text, uint64_t *ret)) {
    // An empty value sends an array with no elements. The 0 here and the 1 at the end are element
    // counts, each followed by that many pairs of device and number.
    if (!*value)
        return append_setting(m, sent_name, "a(st)", 0);
    // The first space ends the device, so a path that contains a space can't be given.
    const char *space = strchr(value, ' ');
    if (!space)
        return log_error_errno(-EINVAL, "Failed to parse %s value %s.", name, value);
    const OwnedString device(strndup(value, size_t(space - value)));
    if (!device)
        return log_oom();
    uint64_t number;
    const int r = parse(space + 1, &number);
    // The parser passed in also decides the wording: only rates are reported as byte values.
    if (r < 0)
        return parse == parse_rate ? log_error_errno(r, "Failed to parse byte value %s: %m", space + 1)
                                   : log_error_errno(r, "Failed to parse %s value %s: %m", name, space + 1);
    return append_setting(m, sent_name, "a(st)", 1, device.get(), number);
}

static int append_device_rate(cv_bus_message *m, const char *name, const char *value) {
    return append_device_number(m, name, name, value, parse_rate);
}
static int append_device_weight(cv_bus_message *m, const char *name, const char *value) {
    return append_device_number(m, name, name, value, safe_atollu);
}
static int append_device_latency(cv_bus_message *m, const char *name, const char *value) {
    // parse_sec() gives microseconds, hence the different name for sending: "25ms" becomes 25000.
    return append_device_number(m, name, "IODeviceLatencyTargetUSec", value, parse_sec);
}

// ---- The network ----

static int bus_append_ip_address_access(SettingRecord &record, const char *text) {
    int family;
    in_addr_union address;
    uint8_t length;
    const int r = in_addr_prefix_from_string_auto(text, &family, &address, &length);
    if (r < 0)
        return log_error_errno(r, "Failed to parse IP address prefix: %s", text);
    record.open('r', "iayu").add("i", family);
    record.add_array('y', &address, FAMILY_ADDRESS_SIZE(family)).add("u", unsigned{length}).close();
    return 0;
}

static int append_addresses(cv_bus_message *m, const char *name, const char *value) {
    SettingRecord record(m, name, "a(iayu)");
    record.open('a', "(iayu)");
    // A name is recognised only when it is the whole value, and it stands for one IPv4 and one
    // IPv6 prefix. In a list of several words each one must be an address.
    if (const NamedPrefixes *named = in_addr_prefixes_by_name(value)) {
        TRY(bus_append_ip_address_access(record, named->ipv4));
        TRY(bus_append_ip_address_access(record, named->ipv6));
        return record.done();
    }
    OwnedStrings words;
    const int r = strv_split(Out(words), value);
    if (r < 0)
        return r == -ENOMEM ? log_oom() : log_error_errno(r, "Failed to parse %s: %s", name, value);
    for (const char *word : each_string(words))
        TRY(bus_append_ip_address_access(record, word));
    // Reached only when every word could be parsed; the first bad one ends the function with its
    // error.
    return record.done();
}

static int append_socket_rule(cv_bus_message *m, const char *name, const char *value) {
    int family = 0, protocol = 0;
    uint16_t count = 0, first = 0;
    // An empty value isn't parsed at all; the zeros above are then passed along with a false
    // condition.
    const int r = *value ? parse_socket_bind_item(value, &family, &protocol, &count, &first) : 0;
    if (r < 0)
        return r == -ENOMEM ? log_oom() : log_error_errno(r, "Failed to parse %s", name);
    return append_element_if(*value, m, name, "a(iiqq)", family, protocol, int{count}, int{first});
}

// ---- Programs and sets of the packet filter ----

static int append_filter_path(cv_bus_message *m, const char *name, const char *value) {
    return append_element_if(*value, m, name, "as", value);
}

static int append_program(cv_bus_message *m, const char *name, const char *value) {
    OwnedString type;
    const char *path = value;
    // The text before the first colon is the type and the rest is the path, further colons
    // included. As separators aren't merged, a leading colon gives an empty type instead of being
    // skipped. or_empty() covers a value that has no colon and so leaves no path.
    const int r = extract_first_word(&path, Out(type), ":", EXTRACT_DONT_COALESCE_SEPARATORS);
    if (r < 0)
        return r == -ENOMEM ? log_oom() : log_error_errno(r, "Failed to parse %s: %m", name);
    return append_element_if(*value, m, name, "a(ss)", type.get(), or_empty(path));
}

// "cgroup:inet:TABLE:SET"
static int append_firewall_set(SettingRecord &record, const char *name, const char *text) {
    OwnedString source, family, table, set;
    const int r = extract_many_words(&text, ":", EXTRACT_CUNESCAPE, Out(source), Out(family), Out(table),
                                     Out(set), nullptr);
    if (r == -ENOMEM)
        return log_oom();
    // With fewer than four words some of the strings may be unset, so they are looked at only when
    // r is 4. Otherwise nfproto becomes -EINVAL, which stops the condition below before it gets to
    // table and set.
    const NFTSetSource from = r == 4 ? nft_set_source_from_string(source.get()) : _NFT_SET_SOURCE_INVALID;
    const int nfproto = r == 4 ? nfproto_from_string(family.get()) : -EINVAL;
    // Text left over after the fourth word means there were too many parts:
    // "cgroup:inet:filter:web:x" is refused.
    if (!is_empty(text) || nfproto < 0 ||
        !IN_SET(from, NFT_SET_SOURCE_CGROUP, NFT_SET_SOURCE_USER, NFT_SET_SOURCE_GROUP) ||
        !nft_identifier_valid(table.get()) || !nft_identifier_valid(set.get()))
        return log_error_errno(-EINVAL, "Failed to parse %s", name);
    record.add("(iiss)", int(from), nfproto, table.get(), set.get());
    return 0;
}

static int bus_append_nft_set(cv_bus_message *m, const char *name, const char *value) {
    OwnedStrings words;
    // Backslashes stay in the words here because append_firewall_set() resolves them when it
    // splits at the colons. Resolving them in both places would unescape the text twice.
    const int r = strv_split(Out(words), value, nullptr, EXTRACT_UNQUOTE | EXTRACT_RETAIN_ESCAPE);
    if (r < 0)
        return r == -ENOMEM ? log_oom() : log_error_errno(r, "Failed to parse %s: %m", name);
    SettingRecord record(m, name, "a(iiss)");
    record.open('a', "(iiss)");
    for (const char *word : each_string(words))
        TRY(append_firewall_set(record, name, word));
    return record.done();
}

// ---- The whole ----

static constexpr SettingNames group_settings[] = {
    {bus_append_string,
     {"Slice", "DevicePolicy", "DelegateSubgroup", "ManagedOOMSwap", "ManagedOOMMemoryPressure",
      "ManagedOOMPreference", "MemoryPressureWatch"}},
    {bus_append_parse_boolean,
     {"CPUAccounting", "MemoryAccounting", "IOAccounting", "BlockIOAccounting", "TasksAccounting",
      "IPAccounting", "CoredumpReceive"}},
    {append_pressure_limit, {"ManagedOOMMemoryPressureLimit"}},
    {bus_append_parse_sec_rename, {"MemoryPressureThresholdSec"}},

    {bus_append_cg_cpu_weight_parse, {"CPUWeight", "StartupCPUWeight"}},
    {bus_append_cg_weight_parse, {"IOWeight", "StartupIOWeight"}},
    {bus_append_cg_cpu_shares_parse, {"CPUShares", "StartupCPUShares"}},
    {bus_append_cg_blkio_weight_parse, {"BlockIOWeight", "StartupBlockIOWeight"}},
    {append_processors,
     {"AllowedCPUs", "StartupAllowedCPUs", "AllowedMemoryNodes", "StartupAllowedMemoryNodes"}},
    {append_words, {"DisableControllers"}},
    {append_delegation, {"Delegate"}},
    {append_protection, {"MemoryMin", "MemoryLow", "DefaultMemoryMin", "DefaultMemoryLow"}},
    {append_limit, {"MemoryHigh", "MemoryMax", "MemorySwapMax", "MemoryZSwapMax", "MemoryLimit", "TasksMax"}},
    {append_quota, {"CPUQuota"}},
    {append_quota_period, {"CPUQuotaPeriodSec"}},

    {append_device_access, {"DeviceAllow"}},
    {append_device_rate,
     {"IOReadBandwidthMax", "IOWriteBandwidthMax", "IOReadIOPSMax", "IOWriteIOPSMax", "BlockIOReadBandwidth",
      "BlockIOWriteBandwidth"}},
    {append_device_weight, {"IODeviceWeight", "BlockIODeviceWeight"}},
    {append_device_latency, {"IODeviceLatencyTargetSec"}},

    {append_addresses, {"IPAddressAllow", "IPAddressDeny"}},
    {append_socket_rule, {"SocketBindAllow", "SocketBindDeny"}},
    {append_filter_path, {"IPIngressFilterPath", "IPEgressFilterPath"}},
    {append_program, {"BPFProgram"}},
    {bus_append_nft_set, {"NFTSet"}},
};
// The table pairs each function with the settings it serves. The name is passed on to the
// function, which may treat one of its settings differently, as append_limit() does with TasksMax.
// A new setting needs an entry in the row whose function reads its kind of value.
int bus_append_cgroup_property(cv_bus_message *m, const char *name, const char *value) {
    return append_listed(group_settings, m, name, value);
}
