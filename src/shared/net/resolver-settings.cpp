/*
 * Ties the name resolution settings to their texts and decides which addresses can serve as a DNS
 * server. Each setting has a table of names, conversion functions made from that table, and a
 * configuration parser that uses the conversion from text.
 */
#include "shared/net/resolver-settings.h"

#include "basic/net/ip-address.h"
#include "fundamental/flags.h"
#include "shared/config/setting-parsers.h"

#include <arpa/inet.h>

// The enum's _MAX value gives the table its size, so a value added to the enum needs its text here
// as well. The same holds for the tables below.
static constexpr NameTable<ResolveSupport, _RESOLVE_SUPPORT_MAX> resolve_supports{
    {{RESOLVE_SUPPORT_NO, "no"}, {RESOLVE_SUPPORT_RESOLVE, "resolve"}, {RESOLVE_SUPPORT_YES, "yes"}}};
DEFINE_NAMES_OR_BOOLEAN(resolve_support, ResolveSupport, resolve_supports, RESOLVE_SUPPORT_YES);

static constexpr NameTable<DnssecMode, _DNSSEC_MODE_MAX> dnssec_modes{
    {{DNSSEC_NO, "no"}, {DNSSEC_ALLOW_DOWNGRADE, "allow-downgrade"}, {DNSSEC_YES, "yes"}}};
DEFINE_NAMES_OR_BOOLEAN(dnssec_mode, DnssecMode, dnssec_modes, DNSSEC_YES);

static constexpr NameTable<DnsOverTlsMode, _DNS_OVER_TLS_MODE_MAX> dns_over_tls_modes{
    {{DNS_OVER_TLS_NO, "no"}, {DNS_OVER_TLS_OPPORTUNISTIC, "opportunistic"}, {DNS_OVER_TLS_YES, "yes"}}};
DEFINE_NAMES_OR_BOOLEAN(dns_over_tls_mode, DnsOverTlsMode, dns_over_tls_modes, DNS_OVER_TLS_YES);

static constexpr NameTable<DnsCacheMode, _DNS_CACHE_MODE_MAX> dns_cache_modes{
    {{DNS_CACHE_MODE_NO, "no"}, {DNS_CACHE_MODE_YES, "yes"}, {DNS_CACHE_MODE_NO_NEGATIVE, "no-negative"}}};
DEFINE_NAMES_OR_BOOLEAN(dns_cache_mode, DnsCacheMode, dns_cache_modes, DNS_CACHE_MODE_YES);

NAME_PARSER(resolve_support, ResolveSupport, resolve_support_from_string,
            "Failed to parse resolve support setting, ignoring: %s")
NAME_PARSER(dnssec_mode, DnssecMode, dnssec_mode_from_string,
            "Failed to parse DNSSEC mode setting, ignoring: %s")
NAME_PARSER(dns_over_tls_mode, DnsOverTlsMode, dns_over_tls_mode_from_string,
            "Failed to parse DNS-over-TLS mode setting, ignoring: %s")
NAME_PARSER(dns_cache_mode, DnsCacheMode, dns_cache_mode_from_string,
            "Failed to parse DNS cache mode setting, ignoring: %s")

bool dns_server_address_valid(int family, const in_addr_union *address) {
    check(address);
    // Written in host byte order, hence the ntohl() below: the last bytes 0x35 and 0x36 are 53 and
    // 54.
    constexpr in_addr_t RESOLVER = 0x7f000035, RESOLVER_PROXY = 0x7f000036; // 127.0.0.53 and .54
    return in_addr_is_null(family, address) == 0 &&
           !(family == AF_INET && IN_SET(ntohl(address->in.s_addr), RESOLVER, RESOLVER_PROXY));
}
