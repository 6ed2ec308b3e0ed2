#pragma once
// Sets of IP address prefixes, as access lists are written.
#include "basic/net/ip-address.h"
#include "fundamental/api.h"
#include "shared/config/config-files.h"

struct Set;

struct InAddrPrefix {
    int family;
    uint8_t prefixlen;
    in_addr_union address; // without host bits once it is in a set
};

// A word for a prefix of each family: "any", "localhost".
struct NamedPrefixes {
    const char *name, *ipv4, *ipv6;
};

CV_API_BEGIN
extern const hash_ops in_addr_prefix_hash_ops;
extern const hash_ops in_addr_prefix_hash_ops_free;
int in_addr_prefix_add(Set **set, const InAddrPrefix *prefix); // 0: it was there
int in_addr_prefixes_merge(Set **target, const Set *source);
bool in_addr_prefixes_is_any(const Set *set);
int in_addr_prefixes_reduce(Set *set); // drops what another prefix covers
const NamedPrefixes *in_addr_prefixes_by_name(const char *name);
CONFIG_PARSER(config_parse_in_addr_prefixes); // Set *, for the family that the ltype names
CV_API_END
