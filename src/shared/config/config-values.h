#pragma once
// Ready-made parsers of settings, one for each type of value. A value that isn't valid is warned about and
// leaves the target as it was; an empty one resets texts, lists and sets.
#include "fundamental/flags.h"
#include "shared/config/config-files.h"

#include <stdint.h>

// The ltype of config_parse_string().
enum ConfigStringFlags : unsigned {
    CONFIG_PARSE_STRING_SAFE = 1u << 0, // no control characters, quotes or backslashes
    CONFIG_PARSE_STRING_ASCII = 1u << 1,
};
CV_FLAGS(ConfigStringFlags);

// The ltype of config_parse_warn_compat(): why a setting does nothing.
enum DisabledReason {
    DISABLED_CONFIGURATION,
    DISABLED_LEGACY,
    DISABLED_EXPERIMENTAL,
};

CV_API_BEGIN
CONFIG_PARSER(config_parse_int);
CONFIG_PARSER(config_parse_int32);
CONFIG_PARSER(config_parse_long); // int64_t
CONFIG_PARSER(config_parse_uint8);
CONFIG_PARSER(config_parse_uint16);
CONFIG_PARSER(config_parse_uint32);
CONFIG_PARSER(config_parse_uint64);
CONFIG_PARSER(config_parse_unsigned);
CONFIG_PARSER(config_parse_double);
CONFIG_PARSER(config_parse_iec_size);   // size_t, "4K" is 4096
CONFIG_PARSER(config_parse_si_uint64);  // "4K" is 4000
CONFIG_PARSER(config_parse_iec_uint64); // "4K" is 4096
CONFIG_PARSER(config_parse_iec_uint64_infinity);
CONFIG_PARSER(config_parse_permille);  // unsigned
CONFIG_PARSER(config_parse_percent);   // int
CONFIG_PARSER(config_parse_permyriad); // int

CONFIG_PARSER(config_parse_bool);     // ltype 1: a value that isn't valid fails the file
CONFIG_PARSER(config_parse_tristate); // int: -1, 0 or 1

CONFIG_PARSER(config_parse_nsec); // nsec_t
CONFIG_PARSER(config_parse_sec);  // usec_t
CONFIG_PARSER(config_parse_sec_def_infinity);
CONFIG_PARSER(config_parse_sec_fix_0); // 0 means infinity

CONFIG_PARSER(config_parse_string);         // char *, ltype: ConfigStringFlags
CONFIG_PARSER(config_parse_strv);           // char **, appends
CONFIG_PARSER(config_parse_path);           // char *, ltype 1: a value that isn't valid fails the file
CONFIG_PARSER(config_parse_path_or_ignore); // "-" is no path
CONFIG_PARSER(config_parse_hostname);       // char *
CONFIG_PARSER(config_parse_dns_name);       // char *

CONFIG_PARSER(config_parse_mode);         // mode_t
CONFIG_PARSER(config_parse_pid);          // pid_t
CONFIG_PARSER(config_parse_id128);        // cv_id128_t
CONFIG_PARSER(config_parse_signal);       // int
CONFIG_PARSER(config_parse_log_facility); // int: priority, whose level stays
CONFIG_PARSER(config_parse_log_level);    // int: priority, whose facility stays
CONFIG_PARSER(config_parse_personality);  // unsigned long
CONFIG_PARSER(config_parse_rlimit);       // struct rlimit *[RLIMIT_NLIMITS], ltype: the resource

CONFIG_PARSER(config_parse_ifname);       // char *
CONFIG_PARSER(config_parse_ifnames);      // char **, appends; ltype: IfnameValidFlags
CONFIG_PARSER(config_parse_ip_port);      // uint16_t
CONFIG_PARSER(config_parse_mtu);          // uint32_t, ltype: the address family
CONFIG_PARSER(config_parse_vlanprotocol); // int
CONFIG_PARSER(config_parse_hw_addr);      // hw_addr_data, ltype: the length, as parse_hw_addr_full() takes it
CONFIG_PARSER(config_parse_hw_addrs);     // Set *
CONFIG_PARSER(config_parse_ether_addr);   // ether_addr *
CONFIG_PARSER(config_parse_ether_addrs);  // Set *
CONFIG_PARSER(config_parse_in_addr_non_null); // in_addr or in6_addr, ltype: the address family

CONFIG_PARSER(config_parse_warn_compat); // ltype: DisabledReason

// For parsers of numbers within bounds. 1: stored; a failure gives 0 when it is ignored.
int config_parse_unsigned_bounded(const char *unit, const char *filename, unsigned line, const char *section,
                                  unsigned section_line, const char *name, const char *value, unsigned min,
                                  unsigned max, bool ignoring, unsigned *ret);
CV_API_END
