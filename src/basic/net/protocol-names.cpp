/*
 * Translates protocol numbers to names and back by walking one table from its start, so the first
 * match wins. The TCP and UDP functions narrow that down to these two, and parse_ip_protocol_full
 * accepts numbers as well. The names are literals and must not be freed.
 */
#include "basic/net/protocol-names.h"

#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"

#include <netinet/in.h>

namespace {

struct Protocol {
    int number;
    const char *name;
};

} // namespace

// 0 is in here twice: as a number it gives "ip", the first entry, while "hopopts" is still read as
// 0. So "hopopts" has to stay behind "ip".
static constexpr Protocol protocols[] = {
    {0, "ip"},       {1, "icmp"},       {2, "igmp"},     {4, "ipip"},    {6, "tcp"},     {8, "egp"},
    {12, "pup"},     {17, "udp"},       {22, "idp"},     {29, "tp"},     {33, "dccp"},   {41, "ipv6"},
    {43, "routing"}, {44, "fragment"},  {46, "rsvp"},    {47, "gre"},    {50, "esp"},    {51, "ah"},
    {58, "icmpv6"},  {59, "none"},      {60, "dstopts"}, {92, "mtp"},    {94, "beetph"}, {98, "encap"},
    {103, "pim"},    {108, "comp"},     {115, "l2tp"},   {132, "sctp"},  {135, "mh"},    {136, "udplite"},
    {137, "mpls"},   {143, "ethernet"}, {255, "raw"},    {262, "mptcp"}, {0, "hopopts"},
};

const char *ip_protocol_to_name(int number) {
    for (const Protocol &protocol : protocols)
        if (protocol.number == number)
            return protocol.name;
    return nullptr;
}

int ip_protocol_from_name(const char *name) {
    check(name);
    for (const Protocol &protocol : protocols)
        if (strcaseeq(name, protocol.name))
            return protocol.number;
    return -EINVAL;
}

const char *ip_protocol_to_tcp_udp(int number) {
    return IN_SET(number, IPPROTO_TCP, IPPROTO_UDP) ? ip_protocol_to_name(number) : nullptr;
}

int ip_protocol_from_tcp_udp(const char *name) {
    const int number = ip_protocol_from_name(name);
    // An unknown name arrives here as a negative number, which is not in the set either.
    return IN_SET(number, IPPROTO_TCP, IPPROTO_UDP) ? number : -EINVAL;
}

int parse_ip_protocol_full(const char *text, bool relaxed) {
    check(text);
    if (!*text)
        return 0;
    int number = ip_protocol_from_name(text);
    if (number >= 0)
        return number;
    TRY(safe_atoi(text, &number));
    if (number < 0)
        return -ERANGE;
    // 200 has no name, so it passes only when relaxed.
    return relaxed || ip_protocol_to_name(number) ? number : -EPROTONOSUPPORT;
}
