#include "shared/config/config-values.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log-names.h"
#include "basic/net/ip-address.h"
#include "basic/net/link-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-facts.h"
#include "basic/process/signal-names.h"
#include "basic/system/host-names.h"
#include "basic/system/resource-limits.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/unicode-text.h"
#include "basic/text/word-split.h"
#include "basic/time/time-parse.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/config/setting-checks.h"
#include "shared/config/setting-parsers.h"
#include "shared/dns/dns-names.h"

#include <stdint.h>

// For readers that return the value.
template <typename Number> static int store(int value, Number *target) {
    if (value >= 0)
        *target = static_cast<Number>(value);
    return value;
}

// The parsers that do no more than read one value. The message names the value.
#define PLAIN_PARSER(name, Type, read_into_target, message)                                                  \
    CONFIG_PARSER(config_parse_##name) {                                                                     \
        TARGET(Type, target);                                                                                \
        const int r = read_into_target;                                                                      \
        return r < 0 ? ignore_setting(r, message, rvalue) : 0;                                               \
    }

PLAIN_PARSER(int, int, safe_atoi(rvalue, target), "Failed to parse int value, ignoring: %s")
PLAIN_PARSER(int32, int32_t, safe_atoi(rvalue, target), "Failed to parse int32 value, ignoring: %s")
PLAIN_PARSER(long, int64_t, safe_atolli(rvalue, target), "Failed to parse long value, ignoring: %s")
PLAIN_PARSER(uint8, uint8_t, safe_atou8(rvalue, target), "Failed to parse uint8 value, ignoring: %s")
PLAIN_PARSER(uint16, uint16_t, safe_atou16(rvalue, target), "Failed to parse uint16 value, ignoring: %s")
PLAIN_PARSER(uint32, uint32_t, safe_atou(rvalue, target), "Failed to parse uint32 value, ignoring: %s")
PLAIN_PARSER(uint64, uint64_t, safe_atollu(rvalue, target), "Failed to parse uint64 value, ignoring: %s")
PLAIN_PARSER(unsigned, unsigned, safe_atou(rvalue, target), "Failed to parse unsigned value, ignoring: %s")
PLAIN_PARSER(double, double, safe_atod(rvalue, target), "Failed to parse double value, ignoring: %s")
PLAIN_PARSER(iec_size, size_t, parse_size(rvalue, 1024, target),
             "Failed to parse size value '%s', ignoring: %m")
PLAIN_PARSER(si_uint64, uint64_t, parse_size(rvalue, 1000, target),
             "Failed to parse size value '%s', ignoring: %m")
PLAIN_PARSER(iec_uint64, uint64_t, parse_size(rvalue, 1024, target),
             "Failed to parse size value, ignoring: %s")
PLAIN_PARSER(permille, unsigned, store(parse_permille(rvalue), target),
             "Failed to parse permille value, ignoring: %s")
PLAIN_PARSER(percent, int, store(parse_percent(rvalue), target),
             "Failed to parse percent value, ignoring: %s")
PLAIN_PARSER(permyriad, int, store(parse_permyriad(rvalue), target),
             "Failed to parse permyriad value, ignoring: %s")
PLAIN_PARSER(nsec, nsec_t, parse_nsec(rvalue, target), "Failed to parse nsec value, ignoring: %s")
PLAIN_PARSER(sec, usec_t, parse_sec(rvalue, target), "Failed to parse sec value, ignoring: %s")
PLAIN_PARSER(sec_def_infinity, usec_t, parse_sec_def_infinity(rvalue, target),
             "Failed to parse sec_def_infinity value, ignoring: %s")
PLAIN_PARSER(sec_fix_0, usec_t, parse_sec_fix_0(rvalue, target), "Failed to parse time value, ignoring: %s")
PLAIN_PARSER(mode, mode_t, parse_mode(rvalue, target), "Failed to parse mode value, ignoring: %s")
PLAIN_PARSER(pid, pid_t, parse_pid(rvalue, target), "Failed to parse pid value, ignoring: %s")

CONFIG_PARSER(config_parse_iec_uint64_infinity) {
    TARGET(uint64_t, target);
    if (!streq(rvalue, "infinity"))
        return config_parse_iec_uint64(unit, filename, line, section, section_line, lvalue, ltype, rvalue,
                                       data, userdata);
    *target = UINT64_MAX;
    return 0;
}

int config_parse_unsigned_bounded(const char *unit, const char *filename, unsigned line, const char *,
                                  unsigned, const char *name, const char *value, unsigned min, unsigned max,
                                  bool ignoring, unsigned *ret) {
    check(filename && name && value && ret);
    const char *const suffix = ignoring ? ", ignoring" : "";
    const int r = safe_atou_bounded(value, min, max, ret);
    if (r >= 0)
        return 1;
    if (r == -ERANGE)
        log_syntax(unit, LOG_WARNING, filename, line, r, "Invalid '%s=%s', allowed range is %u..%u%s.", name,
                   value, min, max, suffix);
    else
        log_syntax(unit, LOG_WARNING, filename, line, r, "Failed to parse '%s=%s'%s: %m", name, value,
                   suffix);
    return ignoring ? 0 : r;
}

CONFIG_PARSER(config_parse_bool) {
    TARGET(bool, target);
    const bool fatal = ltype;
    const int r = store(parse_boolean(rvalue), target);
    if (r >= 0)
        return 0;
    log_syntax(unit, fatal ? LOG_ERR : LOG_WARNING, filename, line, r, "Failed to parse boolean value%s: %s",
               fatal ? "" : ", ignoring", rvalue);
    return fatal ? -ENOEXEC : 0;
}

CONFIG_PARSER(config_parse_tristate) {
    TARGET(int, target);
    const int r = parse_tristate(rvalue, target);
    return r < 0 ? ignore_setting(r, "Failed to parse boolean value for %s=, ignoring: %s", lvalue, rvalue)
                 : 0;
}

CONFIG_PARSER(config_parse_id128) {
    TARGET(cv_id128_t, target);
    const int r = id128_from_string_nonzero(rvalue, target);
    if (r == -ENXIO)
        return ignore_setting(r, "128-bit ID/UUID is all 0, ignoring: %s", rvalue);
    return r < 0 ? ignore_setting(r, "Failed to parse 128-bit ID/UUID, ignoring: %s", rvalue) : 0;
}

// 1: the text changed, 0: it was the same already. An empty value is stored as NULL.
static int store_text(const char *value, char **target) {
    const int r = free_and_strdup(target, is_empty(value) ? nullptr : value);
    return r < 0 ? log_oom() : r;
}

CONFIG_PARSER(config_parse_string) {
    TARGET(char *, target);
    const char *complaint = nullptr;
    if ((ltype & CONFIG_PARSE_STRING_SAFE) && !string_is_safe(rvalue))
        complaint = "unsafe characters";
    else if ((ltype & CONFIG_PARSE_STRING_ASCII) && !ascii_is_valid(rvalue))
        complaint = "invalid ASCII characters";
    if (!complaint)
        return store_text(rvalue, target);
    const OwnedString escaped(cescape(rvalue));
    return ignore_setting(0, "Specified string contains %s, ignoring: %s", complaint, or_none(escaped.get()));
}

CONFIG_PARSER(config_parse_dns_name) {
    TARGET(char *, target);
    const int r = is_empty(rvalue) ? 0 : dns_name_concat(rvalue, nullptr, DnsLabelFlags{}, nullptr);
    if (r == -EINVAL)
        return ignore_setting(r, "Specified invalid DNS domain name, ignoring assignment: %s", rvalue);
    if (r < 0)
        return ignore_setting(r, "Failed to check validity of DNS domain name '%s', ignoring assignment: %m",
                              rvalue);
    return store_text(rvalue, target);
}

CONFIG_PARSER(config_parse_hostname) {
    check(filename && lvalue && rvalue && data);
    if (!is_empty(rvalue) && !hostname_is_valid(rvalue, HostnameValidFlags{}))
        return ignore_setting(0, "Specified invalid hostname, ignoring assignment: %s", rvalue);
    return config_parse_dns_name(unit, filename, line, section, section_line, lvalue, ltype, rvalue, data,
                                 userdata);
}

CONFIG_PARSER(config_parse_path) {
    TARGET(char *, target);
    if (is_empty(rvalue))
        return store_text(nullptr, target);
    OwnedString path = copy_text(rvalue);
    if (!path)
        return log_oom();
    const bool fatal = ltype;
    if (path_simplify_and_warn(path.get(), PATH_CHECK_ABSOLUTE | flag_if(fatal, PATH_CHECK_FATAL), unit,
                               filename, line, lvalue) < 0)
        return fatal ? -ENOEXEC : 0;
    free(*target);
    *target = path.release();
    return 0;
}

CONFIG_PARSER(config_parse_path_or_ignore) {
    TARGET(char *, target);
    if (streq(rvalue, "-"))
        return store_text(rvalue, target);
    return config_parse_path(unit, filename, line, section, section_line, lvalue, ltype, rvalue, data,
                             userdata);
}

CONFIG_PARSER(config_parse_strv) {
    TARGET(strv, target);
    if (is_empty(rvalue)) {
        *target = strv_free(*target);
        return 0;
    }
    size_t length = SIZE_MAX;
    for (const char *rest = rvalue;;) {
        OwnedString word;
        const int r = extract_first_word(&rest, Out(word), nullptr, EXTRACT_UNQUOTE | EXTRACT_RETAIN_ESCAPE);
        if (r == 0)
            return 0;
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0)
            return ignore_setting(r, "Invalid syntax, ignoring: %s", rvalue);
        if (strv_consume_with_size(target, &length, word.release()) < 0)
            return log_oom();
    }
}

CONFIG_PARSER(config_parse_log_facility) {
    TARGET(int, target);
    const int facility = log_facility_unshifted_from_string(rvalue);
    if (facility < 0)
        return ignore_setting(facility, "Failed to parse log facility, ignoring: %s", rvalue);
    *target = facility << 3 | LOG_PRI(*target);
    return 0;
}

CONFIG_PARSER(config_parse_log_level) {
    TARGET(int, target);
    const int level = log_level_from_string(rvalue);
    if (level < 0)
        return ignore_setting(level, "Failed to parse log level, ignoring: %s", rvalue);
    *target = *target < 0 ? level : (*target & LOG_FACMASK) | level;
    return 0;
}

CONFIG_PARSER(config_parse_signal) {
    TARGET(int, target);
    const int signal = signal_from_string(rvalue);
    if (signal <= 0)
        return ignore_setting(signal, "Failed to parse signal name, ignoring: %s", rvalue);
    *target = signal;
    return 0;
}

CONFIG_PARSER(config_parse_personality) {
    TARGET(unsigned long, target);
    const unsigned long personality =
        is_empty(rvalue) ? PERSONALITY_INVALID : personality_from_string(rvalue);
    if (personality == PERSONALITY_INVALID && !is_empty(rvalue))
        return ignore_setting(0, "Failed to parse personality, ignoring: %s", rvalue);
    *target = personality;
    return 0;
}

CONFIG_PARSER(config_parse_rlimit) {
    TARGET(struct rlimit *, limits);
    check(ltype >= 0 && ltype < static_cast<int>(RLIMIT_NLIMITS));
    struct rlimit limit = {};
    const int r = rlimit_parse(ltype, rvalue, &limit);
    if (r == -EILSEQ)
        return ignore_setting(r, "Soft resource limit chosen higher than hard limit, ignoring: %s", rvalue);
    if (r < 0)
        return ignore_setting(r, "Failed to parse resource value, ignoring: %s", rvalue);
    if (!limits[ltype] && !(limits[ltype] = allocate<struct rlimit>(1)))
        return log_oom();
    *limits[ltype] = limit;
    return 0;
}

CONFIG_PARSER(config_parse_ifname) {
    TARGET(char *, target);
    if (!is_empty(rvalue) && !ifname_valid(rvalue))
        return ignore_setting(0, "Interface name is not valid or too long, ignoring assignment: %s", rvalue);
    return store_text(rvalue, target);
}

CONFIG_PARSER(config_parse_ifnames) {
    TARGET(strv, target);
    if (is_empty(rvalue)) {
        *target = strv_free(*target);
        return 0;
    }
    OwnedStrings names;
    for (const char *rest = rvalue;;) {
        OwnedString word;
        const int r = extract_first_word(&rest, Out(word));
        if (r == 0)
            break;
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0)
            return ignore_setting(r, "Failed to extract interface name, ignoring assignment: %s", rvalue);
        if (!ifname_valid_full(word.get(), static_cast<IfnameValidFlags>(ltype)))
            ignore_setting(0, "Interface name is not valid or too long, ignoring assignment: %s", word.get());
        else if (strv_consume(InOut(names), word.release()) < 0)
            return log_oom();
    }
    return strv_extend_strv(target, names.get(), true) < 0 ? log_oom() : 0;
}

CONFIG_PARSER(config_parse_ip_port) {
    TARGET(uint16_t, target);
    if (is_empty(rvalue)) {
        *target = 0;
        return 0;
    }
    const int r = parse_ip_port(rvalue, target);
    return r < 0 ? ignore_setting(r, "Failed to parse port '%s'.", rvalue) : 0;
}

CONFIG_PARSER(config_parse_mtu) {
    TARGET(uint32_t, target);
    const int r = parse_mtu(ltype, rvalue, target);
    if (r == -ERANGE)
        return ignore_setting(
            r, "Maximum transfer unit (MTU) value out of range. Permitted range is %u…%u, ignoring: %s",
            ltype == AF_INET6 ? 1280u : 68u, UINT32_MAX, rvalue);
    return r < 0 ? ignore_setting(r, "Failed to parse MTU value '%s', ignoring: %m", rvalue) : 0;
}

CONFIG_PARSER(config_parse_vlanprotocol) {
    TARGET(int, target);
    if (is_empty(rvalue))
        *target = -1;
    else if (streq_any(rvalue, "802.1ad", "802.1AD"))
        *target = 0x88a8;
    else if (streq_any(rvalue, "802.1q", "802.1Q"))
        *target = 0x8100;
    else
        return ignore_setting(0, "Failed to parse VLAN protocol value, ignoring: %s", rvalue);
    return 0;
}

CONFIG_PARSER(config_parse_hw_addr) {
    TARGET(hw_addr_data, target);
    if (is_empty(rvalue)) {
        *target = {};
        return 0;
    }
    const int r = parse_hw_addr_full(rvalue, static_cast<size_t>(ltype), target);
    return r < 0 ? ignore_setting(r, "Not a valid hardware address, ignoring assignment: %s", rvalue) : 0;
}

CONFIG_PARSER(config_parse_ether_addr) {
    TARGET(ether_addr *, target);
    ether_addr address;
    if (is_empty(rvalue)) {
        free(*target);
        *target = nullptr;
        return 0;
    }
    const int r = parse_ether_addr(rvalue, &address);
    if (r < 0)
        return ignore_setting(r, "Not a valid MAC address, ignoring assignment: %s", rvalue);
    if (!*target && !(*target = allocate<ether_addr>(1)))
        return log_oom();
    **target = address;
    return 0;
}

// Adds the words of a value to a set of addresses. Those that aren't valid are left out.
template <typename Address>
static int add_addresses(const char *unit, const char *filename, unsigned line, const char *rvalue, Set **set,
                         const hash_ops *ops, const char *complaint, auto read) {
    if (is_empty(rvalue)) {
        *set = set_free(*set);
        return 0;
    }
    for (const char *rest = rvalue;;) {
        OwnedString word;
        int r = extract_first_word(&rest, Out(word));
        if (r == 0)
            return 0;
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0)
            return ignore_setting(r, "Invalid syntax, ignoring: %s", rvalue);
        Address address = {};
        r = read(word.get(), &address);
        if (r < 0) {
            ignore_setting(r, complaint, word.get());
            continue;
        }
        void *copy = memdup(&address, sizeof address);
        if (!copy || set_ensure_consume(set, ops, copy) < 0)
            return log_oom();
    }
}

CONFIG_PARSER(config_parse_hw_addrs) {
    TARGET(Set *, target);
    return add_addresses<hw_addr_data>(unit, filename, line, rvalue, target, &hw_addr_hash_ops_free,
                                       "Not a valid hardware address, ignoring: %s",
                                       [&](const char *word, hw_addr_data *ret) {
                                           return parse_hw_addr_full(word, static_cast<size_t>(ltype), ret);
                                       });
}

CONFIG_PARSER(config_parse_ether_addrs) {
    TARGET(Set *, target);
    return add_addresses<ether_addr>(unit, filename, line, rvalue, target, &ether_addr_hash_ops_free,
                                     "Not a valid MAC address, ignoring: %s", parse_ether_addr);
}

CONFIG_PARSER(config_parse_in_addr_non_null) {
    TARGET(void, target);
    check(IN_SET(ltype, AF_INET, AF_INET6));
    in_addr_union address = {};
    const int r = is_empty(rvalue) ? 0 : in_addr_from_string(ltype, rvalue, &address);
    if (r < 0)
        return ignore_setting(r, "Failed to parse %s=, ignoring assignment: %s", lvalue, rvalue);
    if (!is_empty(rvalue) && in_addr_is_null(ltype, &address))
        return ignore_setting(0, "%s= cannot be the ANY address, ignoring: %s", lvalue, rvalue);
    memcpy(target, &address, FAMILY_ADDRESS_SIZE(ltype));
    return 0;
}

CONFIG_PARSER(config_parse_warn_compat) {
    switch (ltype) {
    case DISABLED_CONFIGURATION:
        log_syntax(unit, LOG_DEBUG, filename, line, 0,
                   "Support for option %s= has been disabled at compile time and it is ignored", lvalue);
        break;
    case DISABLED_LEGACY:
        log_syntax(unit, LOG_INFO, filename, line, 0,
                   "Support for option %s= has been removed and it is ignored", lvalue);
        break;
    case DISABLED_EXPERIMENTAL:
        log_syntax(unit, LOG_INFO, filename, line, 0,
                   "Support for option %s= has not yet been enabled and it is ignored", lvalue);
        break;
    }
    return 0;
}
