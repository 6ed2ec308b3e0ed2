/*
 * Keeps one translation table per address family in nf_tables and changes its contents over the
 * netlink connection that a FirewallContext owns. Setup sends the table, its chains, a set of
 * sources, a port map and fixed rules as one batch. After that, masquerading and port forwarding
 * only add or delete elements, which the rules look up as packets pass. The entry points that take
 * a pointer to a context pointer create the context on first use, then pick the NatFamily and send
 * the change through call_batch(). If the kernel answers -ENOENT, they build the table again and
 * retry once.
 */
#include "shared/packet-filter/firewall-context.h"

#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/time/time-units.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-netlink/netfilter-netlink.h"

#include <arpa/inet.h>
#include <initializer_list>
#include <net/if.h>
#include <string.h>

#include <linux/netfilter.h>
#include <linux/netfilter/nf_tables.h>
#include <linux/rtnetlink.h>

// The table that holds all address translation, with the same names for IPv4 and IPv6.
#define NAT_TABLE "io.corvane.nat"
#define MASQUERADED_SOURCES "masq_saddr"
#define PORT_MAP "map_port_ipport"

constexpr usec_t BATCH_TIMEOUT = USEC_PER_SEC;

static constexpr NameTable<FirewallBackend, _FW_BACKEND_MAX> backends{{
    {FW_BACKEND_NONE, "none"},
    {FW_BACKEND_NFTABLES, "nftables"},
}};
DEFINE_NAMES(firewall_backend, FirewallBackend, backends);

struct FirewallContext {
    // Only firewall_backend_probe() sets this. The fw_nftables_init functions fill nfnl and leave
    // it as it is, so a context set up through them alone is still turned away by need_nftables().
    FirewallBackend backend = _FW_BACKEND_INVALID;
    OwnedNetlink nfnl; // as long as nftables works
};

// What differs between the two address families.
struct NatFamily {
    int family; // means the same to sockets and to netfilter
    uint32_t address_size;
    uint32_t source_offset, destination_offset; // in the packet's header
    uint32_t address_type, endpoint_type;       // as the nft tool names them when it lists the sets
    // Registers here are four bytes wide and the found address starts in NFT_REG32_01. An IPv4
    // address fills that one register, so the port follows in 02; an IPv6 address fills 01 to 04,
    // so the port follows in 05.
    uint32_t port_register;                     // behind the address that a lookup has found
};
constexpr uint32_t INET_PROTOCOL_TYPE = 12, INET_SERVICE_TYPE = 13;
// Packs two type numbers into one, six bits for the second. Protocol and port give 12 << 6 | 13 =
// 781; an IPv4 address and port give 7 << 6 | 13 = 461.
constexpr uint32_t concatenation(uint32_t first, uint32_t second) { return first << 6 | second; }
static constexpr NatFamily ipv4 = {AF_INET, 4, 12, 16, 7, concatenation(7, INET_SERVICE_TYPE), NFT_REG32_02};
static constexpr NatFamily ipv6 = {AF_INET6, 16, 8, 24, 8, concatenation(8, INET_SERVICE_TYPE), NFT_REG32_05};

// Keys and data of the port map; every part of a concatenation is padded to four bytes.
struct LocalPort {
    // The layout has to match the registers that append_translation() fills: protocol in the first
    // four bytes, port in the next four. TCP port 8080 is 06 00 00 00 1f 90 00 00. The padding is
    // part of the key and must stay zero, or lookups would miss.
    uint8_t protocol;
    uint8_t padding1[3];
    uint16_t port;
    uint16_t padding2;
};
struct Endpoint {
    // Room for the larger family: 16 bytes of address and 4 for the padded port. IPv4 uses only
    // the first 8, and size says how many count.
    uint8_t bytes[sizeof(in6_addr) + 4];
    size_t size;
};

static Endpoint endpoint_of(const NatFamily &nat, const in_addr_union &address, uint16_t port) {
    Endpoint endpoint = {{}, nat.address_size + 4};
    const uint16_t wire_port = htons(port);
    memcpy(endpoint.bytes, &address, nat.address_size);
    memcpy(endpoint.bytes + nat.address_size, &wire_port, sizeof wire_port);
    return endpoint;
}

// Everything below writes rules: lists of expressions that hand values on in registers.
struct Number {
    uint16_t attribute;
    uint32_t value;
};

// Opens two nested containers, the list element and the expression's data. Whoever calls this must
// end with close_expression(), which closes both; otherwise the next expression would land inside
// this one.
static int nfnl_open_expr_container(cv_netlink_message *m, const char *name) {
    TRY(cv_netlink_message_open_array(m, NFTA_LIST_ELEM));
    return cv_netlink_message_open_container_union(m, NFTA_EXPR_DATA, name);
}

static int close_expression(cv_netlink_message *m) {
    TRY(cv_netlink_message_close_container(m));
    return cv_netlink_message_close_container(m);
}

// nf_tables expects its numeric attributes in network order, so callers pass plain host numbers
// and the conversion happens here only. Converting earlier as well would swap the bytes back.
static int append_numbers(cv_netlink_message *m, std::initializer_list<Number> numbers) {
    for (const Number &number : numbers)
        TRY(cv_netlink_message_append_u32(m, number.attribute, htonl(number.value)));
    return 0;
}

static int append_expression(cv_netlink_message *m, const char *name, std::initializer_list<Number> numbers) {
    TRY(nfnl_open_expr_container(m, name));
    TRY(append_numbers(m, numbers));
    return close_expression(m);
}

static int append_payload(cv_netlink_message *m, uint32_t to, uint32_t base, uint32_t offset,
                          uint32_t length) {
    return append_expression(m, "payload",
                             {{NFTA_PAYLOAD_DREG, to},
                              {NFTA_PAYLOAD_BASE, base},
                              {NFTA_PAYLOAD_OFFSET, offset},
                              {NFTA_PAYLOAD_LEN, length}});
}

static int append_meta(cv_netlink_message *m, uint32_t key) {
    return append_expression(m, "meta", {{NFTA_META_KEY, key}, {NFTA_META_DREG, NFT_REG32_01}});
}

// Compares the first register with raw bytes, and the rule goes no further for this packet when
// the comparison fails. Data is not converted, so the caller must pass it in the byte order in
// which the register was loaded.
static int append_comparison(cv_netlink_message *m, uint32_t operation, const void *data, size_t length) {
    TRY(nfnl_open_expr_container(m, "cmp"));
    TRY(append_numbers(m, {{NFTA_CMP_OP, operation}, {NFTA_CMP_SREG, NFT_REG32_01}}));
    TRY(cv_netlink_message_append_container_data(m, NFTA_CMP_DATA, NFTA_DATA_VALUE, data, length));
    return close_expression(m);
}

static int append_lookup(cv_netlink_message *m, const char *set) {
    TRY(nfnl_open_expr_container(m, "lookup"));
    TRY(cv_netlink_message_append_string(m, NFTA_LOOKUP_SET, set));
    TRY(append_numbers(m, {{NFTA_LOOKUP_SREG, NFT_REG32_01}}));
    // A set only answers whether the key is in it, while the map also yields data, which needs a
    // destination register. The result overwrites the key from NFT_REG32_01 on, which is fine
    // because the key has served its purpose. Without a match the rule ends here.
    if (streq(set, PORT_MAP))
        TRY(append_numbers(m, {{NFTA_LOOKUP_DREG, NFT_REG32_01}}));
    return close_expression(m);
}

// The kernel computes (register & mask) ^ xor, so the all-zero xor value leaves a plain mask. The
// result goes back into the same register, where append_comparison() looks for it.
static int append_mask(cv_netlink_message *m, const uint8_t (&mask)[4]) {
    constexpr uint8_t nothing[4] = {};
    TRY(nfnl_open_expr_container(m, "bitwise"));
    TRY(append_numbers(m, {{NFTA_BITWISE_SREG, NFT_REG32_01},
                           {NFTA_BITWISE_DREG, NFT_REG32_01},
                           {NFTA_BITWISE_LEN, sizeof mask}}));
    TRY(cv_netlink_message_append_container_data(m, NFTA_BITWISE_MASK, NFTA_DATA_VALUE, mask, sizeof mask));
    TRY(cv_netlink_message_append_container_data(m, NFTA_BITWISE_XOR, NFTA_DATA_VALUE, nothing,
                                                 sizeof nothing));
    return close_expression(m);
}

// Sends the packet where the port map says, if it knows the protocol and port.
static int append_translation(cv_netlink_message *m, const NatFamily &nat) {
    // Protocol and port go into neighbouring registers, 01 and 02, because the lookup reads its
    // eight-byte key from NFT_REG32_01 onwards. Changing either register or the order breaks the
    // match with LocalPort.
    TRY(append_meta(m, NFT_META_L4PROTO));
    // Both TCP and UDP have the destination port in bytes 2 and 3 of their header, so one load
    // serves both protocols.
    TRY(append_payload(m, NFT_REG32_02, NFT_PAYLOAD_TRANSPORT_HEADER, 2, sizeof(uint16_t)));
    TRY(append_lookup(m, PORT_MAP));
    // Only the lower ends of the address and port ranges are given, so the target is exactly the
    // one address and port that the lookup has left in the registers.
    return append_expression(m, "nat",
                             {{NFTA_NAT_TYPE, NFT_NAT_DNAT},
                              {NFTA_NAT_FAMILY, static_cast<uint32_t>(nat.family)},
                              {NFTA_NAT_REG_ADDR_MIN, NFT_REG32_01},
                              {NFTA_NAT_REG_PROTO_MIN, nat.port_register}});
}

// Packets from elsewhere to any address of this host
static int write_prerouting_rule(cv_netlink_message *m, const NatFamily &nat) {
    // The fib expression yields the address type as a number in host order, so this is compared
    // without htonl().
    constexpr uint32_t local = RTN_LOCAL;
    TRY(append_expression(m, "fib",
                          {{NFTA_FIB_FLAGS, NFTA_FIB_F_DADDR},
                           {NFTA_FIB_RESULT, NFT_FIB_RESULT_ADDRTYPE},
                           {NFTA_FIB_DREG, NFT_REG32_01}}));
    TRY(append_comparison(m, NFT_CMP_EQ, &local, sizeof local));
    return append_translation(m, nat);
}

// The host's own packets to one of its addresses, but for the loopback ones
static int write_output_rule(cv_netlink_message *m, const NatFamily &nat) {
    // The loopback interface has index 1 in every network namespace. Packets that the host sends
    // to one of its own addresses leave through it, whichever interface carries the address. The
    // index is in host order, as the register holds it.
    constexpr uint32_t loopback_ifindex = 1;
    TRY(append_payload(m, NFT_REG32_01, NFT_PAYLOAD_NETWORK_HEADER, nat.destination_offset,
                       nat.address_size));
    if (nat.family == AF_INET) {
        constexpr uint8_t mask[4] = {0xff}, loopback[4] = {127};
        TRY(append_mask(m, mask));
        TRY(append_comparison(m, NFT_CMP_NEQ, loopback, sizeof loopback));
    } else {
        TRY(append_comparison(m, NFT_CMP_NEQ, &in6addr_loopback, sizeof in6addr_loopback));
    }
    // This overwrites the address in NFT_REG32_01, so it has to come after the comparison with the
    // loopback address.
    TRY(append_meta(m, NFT_META_OIF));
    TRY(append_comparison(m, NFT_CMP_EQ, &loopback_ifindex, sizeof loopback_ifindex));
    return append_translation(m, nat);
}

// Packets that leave with a source that others don't know
static int write_postrouting_rule(cv_netlink_message *m, const NatFamily &nat) {
    TRY(append_payload(m, NFT_REG32_01, NFT_PAYLOAD_NETWORK_HEADER, nat.source_offset, nat.address_size));
    TRY(append_lookup(m, MASQUERADED_SOURCES));
    return append_expression(m, "masq", {});
}

using RuleWriter = int(cv_netlink_message *m, const NatFamily &nat);

// Drives both the creation of the chains and that of their single rules. Lower priorities run
// first, and the usual places for destination and source translation are -100 and 100, so these
// chains come just behind others that sit there.
static constexpr struct {
    const char *name;
    uint8_t hook;
    int priority;
    RuleWriter *write_rule;
} chains[] = {
    {"prerouting", NF_INET_PRE_ROUTING, -99, write_prerouting_rule},
    {"output", NF_INET_LOCAL_OUT, -99, write_output_rule},
    {"postrouting", NF_INET_POST_ROUTING, 101, write_postrouting_rule},
};

static int new_rule(cv_netlink *nfnl, const NatFamily &nat, const char *chain, RuleWriter *write,
                    cv_netlink_message **ret) {
    // The message is owned here until it is complete; when any step fails, it is freed and the
    // caller's pointer stays untouched.
    OwnedNetlinkMessage m;
    TRY(cv_nfnl_nft_message_new_rule(nfnl, Out(m), nat.family, NAT_TABLE, chain));
    TRY(cv_netlink_message_open_container(m.get(), NFTA_RULE_EXPRESSIONS));
    TRY(write(m.get(), nat));
    TRY(cv_netlink_message_close_container(m.get()));
    *ret = m.release();
    return 0;
}

static int new_source_set(cv_netlink *nfnl, const NatFamily &nat, cv_netlink_message **ret) {
    OwnedNetlinkMessage m;
    TRY(cv_nfnl_nft_message_new_set(nfnl, Out(m), nat.family, NAT_TABLE, MASQUERADED_SOURCES, 1,
                                    nat.address_size));
    // With the interval flag, elements mark the starts and ends of ranges, which is how
    // nft_set_element_modify_iprange() enters a whole prefix with two elements.
    TRY(append_numbers(m.get(), {{NFTA_SET_FLAGS, NFT_SET_INTERVAL}, {NFTA_SET_KEY_TYPE, nat.address_type}}));
    *ret = m.release();
    return 0;
}

static int new_port_map(cv_netlink *nfnl, const NatFamily &nat, cv_netlink_message **ret) {
    OwnedNetlinkMessage m;
    TRY(cv_nfnl_nft_message_new_set(nfnl, Out(m), nat.family, NAT_TABLE, PORT_MAP, 2, sizeof(LocalPort)));
    // The key length given above and the data length here must agree with LocalPort and with what
    // endpoint_of() produces: 8 bytes of data for IPv4, 20 for IPv6.
    TRY(append_numbers(m.get(), {{NFTA_SET_FLAGS, NFT_SET_MAP},
                                 {NFTA_SET_KEY_TYPE, concatenation(INET_PROTOCOL_TYPE, INET_SERVICE_TYPE)},
                                 {NFTA_SET_DATA_TYPE, nat.endpoint_type},
                                 {NFTA_SET_DATA_LEN, nat.address_size + 4}}));
    *ret = m.release();
    return 0;
}

// Lends the messages to the library as plain pointers; the caller's array keeps owning them. The
// limit of nine is what fw_nftables_init_family() needs, so a further chain or set there means a
// larger array here.
static int call_batch(cv_netlink *nfnl, const OwnedNetlinkMessage *messages, size_t count) {
    cv_netlink_message *plain[9];
    check(count <= ELEMENTSOF(plain));
    for (size_t i = 0; i < count; i++)
        plain[i] = messages[i].get();
    return cv_nfnl_call_batch(nfnl, plain, count, BATCH_TIMEOUT, nullptr);
}

static int fw_nftables_init_family(cv_netlink *nfnl, const NatFamily &nat) {
    // One table, three chains, two sets and three rules make nine. The order matters: chains and
    // sets need their table, and rules need both their chain and the sets that they look up.
    OwnedNetlinkMessage messages[9], *next = messages;
    TRY(cv_nfnl_nft_message_new_table(nfnl, Out(*next++), nat.family, NAT_TABLE));
    for (const auto &chain : chains)
        TRY(cv_nfnl_nft_message_new_basechain(nfnl, Out(*next++), nat.family, NAT_TABLE, chain.name, "nat",
                                              chain.hook, chain.priority));
    TRY(new_source_set(nfnl, nat, Out(*next++)));
    TRY(new_port_map(nfnl, nat, Out(*next++)));
    for (const auto &chain : chains)
        TRY(new_rule(nfnl, nat, chain.name, chain.write_rule, Out(*next++)));
    const int r = call_batch(nfnl, messages, ELEMENTSOF(messages));
    // An existing table is as good as a new one, so setup can be repeated, which the retries after
    // -ENOENT rely on.
    return r == -EEXIST ? 0 : r;
}

// Needs a context without a connection. The socket stays in a local owner until all setup has
// succeeded, so a failure closes it and leaves the context without one. Without init_tables it
// only connects, which is enough for changing sets that others have made.
int fw_nftables_init_full(FirewallContext *ctx, bool init_tables) {
    check(ctx && !ctx->nfnl);
    OwnedNetlink nfnl;
    TRY(cv_nfnl_socket_open(Out(nfnl)));
    if (init_tables) {
        TRY(fw_nftables_init_family(nfnl.get(), ipv4));
        // A host without IPv6 is no failure: the context then serves IPv4 only, and nat_family()
        // turns away later IPv6 requests.
        const int r = socket_ipv6_is_supported() ? fw_nftables_init_family(nfnl.get(), ipv6) : 0;
        if (r < 0)
            return log_error_errno(r, "Failed to init ipv6 NAT: %m");
    }
    ctx->nfnl.reset(nfnl.release());
    return 0;
}

int fw_nftables_init(FirewallContext *ctx) { return fw_nftables_init_full(ctx, true); }

// Harmless without a connection. Afterwards the element functions return -EOPNOTSUPP, and
// fw_nftables_init_full() may be called again.
void fw_nftables_exit(FirewallContext *ctx) {
    check(ctx);
    ctx->nfnl.reset();
}

// The environment variable affects only what is logged, since nftables is the only backend and is
// tried in any case. Errors end here as well: they turn into FW_BACKEND_NONE.
static void firewall_backend_probe(FirewallContext *ctx, bool init_tables) {
    const char *wanted = secure_getenv("CORVANE_FIREWALL_BACKEND");
    if (streq(wanted, "iptables"))
        log_debug("Unsupported firewall backend requested, ignoring: %s", wanted);
    else if (wanted && !streq(wanted, "nftables"))
        log_debug("Unrecognized $CORVANE_FIREWALL_BACKEND value, ignoring: %s", wanted);

    ctx->backend = fw_nftables_init_full(ctx, init_tables) >= 0 ? FW_BACKEND_NFTABLES : FW_BACKEND_NONE;
    if (ctx->backend == FW_BACKEND_NONE)
        log_debug("No firewall backend found.");
    else
        log_debug("Using %s as firewall backend.", firewall_backend_to_string(ctx->backend));
}

int fw_ctx_new_full(FirewallContext **ret, bool init_tables) {
    check(ret);
    FirewallContext *ctx = TRY_NEW(make_object(FirewallContext{}));
    firewall_backend_probe(ctx, init_tables);
    *ret = ctx;
    return 0;
}

int fw_ctx_new(FirewallContext **ret) { return fw_ctx_new_full(ret, true); }

FirewallContext *fw_ctx_free(FirewallContext *ctx) { return destroy_object(ctx); }

size_t fw_ctx_get_reply_callback_count(FirewallContext *ctx) {
    return ctx && ctx->nfnl ? netlink_get_reply_callback_count(ctx->nfnl.get()) : 0;
}

// One entry of a set or map. Plain sets have no data, so data is null and data_size is 0.
struct Element {
    const void *key;
    size_t key_size;
    const void *data;
    size_t data_size;
    uint32_t flags;
};

// Takes any table and set, not just the ones above. Elements are numbered from 0 within the
// message, and all of them are added or all deleted, as one flag covers the message.
static int new_elements(cv_netlink *nfnl, bool add, int nfproto, const char *table, const char *set,
                        std::initializer_list<Element> elements, cv_netlink_message **ret) {
    OwnedNetlinkMessage m;
    TRY(cv_nfnl_nft_message_new_setelems(nfnl, Out(m), add, nfproto, table, set));
    TRY(cv_netlink_message_open_container(m.get(), NFTA_SET_ELEM_LIST_ELEMENTS));
    uint32_t index = 0;
    for (const Element &e : elements)
        TRY(cv_nfnl_nft_message_append_setelem(m.get(), index++, e.key, e.key_size, e.data, e.data_size,
                                               e.flags));
    TRY(cv_netlink_message_close_container(m.get()));
    *ret = m.release();
    return 0;
}

static int modify_elements(FirewallContext *ctx, bool add, int nfproto, const char *table, const char *set,
                           std::initializer_list<Element> elements) {
    check(ctx && table && set);
    if (!ctx->nfnl) // there is no packet filter
        return -EOPNOTSUPP;
    OwnedNetlinkMessage m;
    TRY(new_elements(ctx->nfnl.get(), add, nfproto, table, set, elements, Out(m)));
    // All elements travel in one batch, so a range never ends up in the set with a start but no
    // end.
    return call_batch(ctx->nfnl.get(), &m, 1);
}

int nft_set_element_modify_any(FirewallContext *ctx, bool add, int nfproto, const char *table,
                               const char *set, const void *element, size_t size) {
    check(element);
    return modify_elements(ctx, add, nfproto, table, set, {{element, size, nullptr, 0, 0}});
}

int nft_set_element_modify_ip(FirewallContext *ctx, bool add, int nfproto, int af, const char *table,
                              const char *set, const in_addr_union *address) {
    if (!address)
        return -EINVAL;
    return nft_set_element_modify_any(ctx, add, nfproto, table, set, address, FAMILY_ADDRESS_SIZE(af));
}

// The first address of the prefix, and the first one behind it.
static int interval_of(int af, const in_addr_union *source, unsigned prefixlen, in_addr_union *ret_start,
                       in_addr_union *ret_end) {
    // This also keeps the shift below defined: a prefix length of 0 would shift a 32-bit number by
    // 32.
    if (!source || prefixlen == 0)
        return -EINVAL;
    if (af == AF_INET6)
        return prefixlen < 8 ? -EINVAL : in_addr_prefix_range(af, source, prefixlen, ret_start, ret_end);
    if (prefixlen > 32)
        return -EINVAL;
    const uint32_t size = 1u << (32 - prefixlen), start = ntohl(source->in.s_addr) & ~(size - 1);
    ret_start->in.s_addr = htonl(start);
    ret_end->in.s_addr = htonl(start + size); // 0 behind the last address
    return 0;
}

int nft_set_element_modify_iprange(FirewallContext *ctx, bool add, int nfproto, int af, const char *table,
                                   const char *set, const in_addr_union *source, unsigned prefixlen) {
    check(af == AF_INET || af == AF_INET6);
    in_addr_union start, end;
    TRY(interval_of(af, source, prefixlen, &start, &end));
    const size_t size = FAMILY_ADDRESS_SIZE(af);
    // The second element marks where the range stops and is not part of it, so it has to be the
    // first address after the prefix.
    return modify_elements(
        ctx, add, nfproto, table, set,
        {{&start, size, nullptr, 0, 0}, {&end, size, nullptr, 0, NFT_SET_ELEM_INTERVAL_END}});
}

// Null stands for a family that can't be translated, either unknown or IPv6 on a host without it;
// callers turn that into -EOPNOTSUPP.
static const NatFamily *nat_family(int af) {
    if (af == AF_INET6)
        return socket_ipv6_is_supported() ? &ipv6 : nullptr;
    return af == AF_INET ? &ipv4 : nullptr;
}

int fw_nftables_add_masquerade(FirewallContext *ctx, bool add, int af, const in_addr_union *source,
                               unsigned prefixlen) {
    const NatFamily *nat = nat_family(af);
    if (!nat)
        return -EOPNOTSUPP;
    const auto modify = [&] {
        return nft_set_element_modify_iprange(ctx, add, af, af, NAT_TABLE, MASQUERADED_SOURCES, source,
                                              prefixlen);
    };
    const int r = modify();
    if (r != -ENOENT)
        return r;
    // Reaching this line means that ctx->nfnl exists, since without it modify() returns
    // -EOPNOTSUPP instead. One retry is all there is: if the table vanishes again, the caller gets
    // the error.
    TRY(fw_nftables_init_family(ctx->nfnl.get(), *nat)); // somebody has flushed all rules
    return modify();
}

static int fw_nftables_add_local_dnat_internal(cv_netlink *nfnl, bool add, const NatFamily &nat, int protocol,
                                               uint16_t local_port, const in_addr_union *remote,
                                               uint16_t remote_port, const in_addr_union *previous_remote) {
    // Shared by all contexts of the process: once the kernel has refused an IPv6 mapping with
    // -EOVERFLOW, later ones fail at once without asking it.
    static constinit bool ipv6_supported = true;
    if (nat.family == AF_INET6 && !ipv6_supported)
        return -EOPNOTSUPP;
    if (protocol != IPPROTO_TCP && protocol != IPPROTO_UDP)
        return -EPROTONOSUPPORT;
    if (local_port == 0)
        return -EINVAL;
    if (!remote)
        return -EOPNOTSUPP;
    if (remote_port == 0)
        return -EINVAL;

    const LocalPort key = {static_cast<uint8_t>(protocol), {}, htons(local_port), 0};
    OwnedNetlinkMessage messages[2];
    size_t count = 0;
    // Appends one message that adds or deletes the mapping of this key to the given address. It
    // uses remote_port for the old address too, so a previous remote must have been mapped with
    // the same port.
    const auto change = [&](bool adds, const in_addr_union &address) {
        const Endpoint to = endpoint_of(nat, address, remote_port);
        return new_elements(nfnl, adds, nat.family, NAT_TABLE, PORT_MAP,
                            {{&key, sizeof key, to.bytes, to.size, 0}}, Out(messages[count++]));
    };
    if (add && previous_remote && in_addr_equal(nat.family, previous_remote, remote) <= 0)
        TRY(change(false, *previous_remote));
    TRY(change(add, *remote));
    const int r = call_batch(nfnl, messages, count);
    if (r == -EOVERFLOW && nat.family == AF_INET6) {
        log_debug_errno(r, "The current implementation of IPv6 DNAT in corvane requires kernel 5.8 or newer, "
                           "ignoring: %m");
        ipv6_supported = false;
        return -EOPNOTSUPP;
    }
    return r > 0 ? 0 : r;
}

int fw_nftables_add_local_dnat(FirewallContext *ctx, bool add, int af, int protocol, uint16_t local_port,
                               const in_addr_union *remote, uint16_t remote_port,
                               const in_addr_union *previous_remote) {
    check(ctx && ctx->nfnl);
    // A previous remote makes sense only when a new one replaces it.
    check(add || !previous_remote);
    const NatFamily *nat = nat_family(af);
    if (!nat)
        return -EOPNOTSUPP;
    const auto modify = [&](const in_addr_union *previous) {
        return fw_nftables_add_local_dnat_internal(ctx->nfnl.get(), add, *nat, protocol, local_port, remote,
                                                   remote_port, previous);
    };
    const int r = modify(previous_remote);
    if (r != -ENOENT)
        return r;
    TRY(fw_nftables_init_family(ctx->nfnl.get(), *nat));
    // The rebuilt map is empty, so deleting the previous remote would fail with -ENOENT again and
    // take the addition in the same batch down with it.
    return modify(nullptr);
}

// Creates the context on first use and leaves it with the caller, who frees it with fw_ctx_free().
// It is kept even when no backend was found, so later calls return -EOPNOTSUPP without probing
// again.
static int need_nftables(FirewallContext **ctx) {
    check(ctx);
    if (!*ctx)
        TRY(fw_ctx_new(ctx));
    return (*ctx)->backend == FW_BACKEND_NFTABLES ? 0 : -EOPNOTSUPP;
}

int fw_add_masquerade(FirewallContext **ctx, bool add, int af, const in_addr_union *source,
                      unsigned prefixlen) {
    TRY(need_nftables(ctx));
    return fw_nftables_add_masquerade(*ctx, add, af, source, prefixlen);
}

int fw_add_local_dnat(FirewallContext **ctx, bool add, int af, int protocol, uint16_t local_port,
                      const in_addr_union *remote, uint16_t remote_port,
                      const in_addr_union *previous_remote) {
    TRY(need_nftables(ctx));
    return fw_nftables_add_local_dnat(*ctx, add, af, protocol, local_port, remote, remote_port,
                                      previous_remote);
}
