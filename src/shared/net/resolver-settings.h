#pragma once
// Settings of name resolution: how much of each protocol to use, and which servers make sense.
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "shared/config/config-files.h"

union in_addr_union;

enum ResolveSupport : int {
    RESOLVE_SUPPORT_NO,
    RESOLVE_SUPPORT_RESOLVE, // ask, but don't answer
    RESOLVE_SUPPORT_YES,
    _RESOLVE_SUPPORT_MAX,
};

enum DnssecMode : int {
    DNSSEC_NO,
    DNSSEC_ALLOW_DOWNGRADE, // where the server can't, do without
    DNSSEC_YES,
    _DNSSEC_MODE_MAX,
};

enum DnsOverTlsMode : int {
    DNS_OVER_TLS_NO,
    DNS_OVER_TLS_OPPORTUNISTIC,
    DNS_OVER_TLS_YES,
    _DNS_OVER_TLS_MODE_MAX,
};

enum DnsCacheMode : int {
    DNS_CACHE_MODE_NO,
    DNS_CACHE_MODE_YES,
    DNS_CACHE_MODE_NO_NEGATIVE, // forget what doesn't exist
    _DNS_CACHE_MODE_MAX,
};

CV_API_BEGIN
DECLARE_NAMES(resolve_support, ResolveSupport);
DECLARE_NAMES(dnssec_mode, DnssecMode);
DECLARE_NAMES(dns_over_tls_mode, DnsOverTlsMode);
DECLARE_NAMES(dns_cache_mode, DnsCacheMode);
CONFIG_PARSER(config_parse_resolve_support);
CONFIG_PARSER(config_parse_dnssec_mode);
CONFIG_PARSER(config_parse_dns_over_tls_mode);
CONFIG_PARSER(config_parse_dns_cache_mode);

// False for no address, and for the local resolver's own ones, which would ask itself.
bool dns_server_address_valid(int family, const in_addr_union *address);
CV_API_END
