/*
 * Collects a host's addresses and default gateways from the kernel through rtnetlink, and finds
 * the source address used towards each gateway. The address and route lookups send a dump request,
 * filter each object in the reply and append what fits to an AddressList. The outbound lookup
 * builds on the gateway lookup: it connects a datagram socket to each gateway and reads back the
 * local address that the kernel chose. Results leave through one function that sorts them, drops
 * duplicates and passes ownership of the array to the caller.
 */
#include "shared/net/local-addresses.h"

#include "basic/collections/hash-containers.h"
#include "basic/collections/priority-queue.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/link-helpers.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "libcorvane/cv-netlink/route-messages.h"

#include <algorithm>
#include <string.h>

constexpr uint16_t DNS_PORT = 53; // any would do: nothing is sent

struct AddressList {
    OwnedBlock<LocalAddress> items;
    size_t count = 0;
};

// Gives the order of the results and also decides what a duplicate is: entries that differ only in
// priority both stay. For two IPv4 gateways with scope 0 and metrics 100 and 1024, the one with
// 100 comes first, whatever their interfaces.
static int address_compare(const LocalAddress &a, const LocalAddress &b) {
    if (a.family != b.family) // IPv4 first
        return a.family == AF_INET ? -1 : b.family == AF_INET ? 1 : compare_values(a.family, b.family);
    for (const int r : {compare_values(a.scope, b.scope), compare_values(a.priority, b.priority),
                        compare_values(a.ifindex, b.ifindex)})
        if (r != 0)
            return r;
    return memcmp(&a.address, &b.address, FAMILY_ADDRESS_SIZE(a.family));
}

// std::unique compares neighbours only, so the list must already be sorted by the same comparison.
static void suppress_duplicates(AddressList *list) {
    LocalAddress *first = list->items.get();
    LocalAddress *end =
        std::unique(first, first + list->count,
                    [](const LocalAddress &a, const LocalAddress &b) { return address_compare(a, b) == 0; });
    list->count = static_cast<size_t>(end - first);
}

static int add_address(AddressList *list, const LocalAddress &address) {
    TRY_NEW(greedy_append(*InOut(list->items), list->count, address));
    return 0;
}

// The list for the caller, or only its length.
static int hand_over(AddressList *list, LocalAddress **ret) {
    // Sorting and dropping duplicates happen only for a caller who takes the list. Two equal
    // entries therefore count as 2 without ret, but as 1 with it.
    if (ret) {
        LocalAddress *first = list->items.get();
        std::sort(first, first + list->count,
                  [](const LocalAddress &a, const LocalAddress &b) { return address_compare(a, b) < 0; });
        suppress_duplicates(list);
        *ret = list->items.release();
    }
    return static_cast<int>(list->count);
}

// Sends a request for all objects of a kind and looks at each in the reply.
template <typename Look> static int dump(cv_netlink *nl, cv_netlink_message *question, Look look) {
    // With the dump flag the kernel lists all matching objects instead of looking up a single one.
    TRY(cv_netlink_message_set_request_dump(question, true));
    OwnedNetlinkMessage reply;
    TRY(cv_netlink_call(nl, question, 0, Out(reply)));
    // The reply is a chain with one message for each object. An error in a message, or a negative
    // result from look, ends the walk and goes to the caller.
    for (cv_netlink_message *m = reply.get(); m; m = cv_netlink_message_next(m)) {
        TRY(cv_netlink_message_get_errno(m));
        uint16_t type;
        TRY(cv_netlink_message_get_type(m, &type));
        TRY(look(m, type));
    }
    return 0;
}

// Leaves the caller with one reference to drop in both cases: a new connection's own, or an extra
// one on the connection passed in, which so outlives the call.
static int connect_or_keep(cv_netlink *nl, OwnedNetlink *ret) {
    if (!nl)
        return cv_netlink_open(Out(*ret));
    ret->reset(cv_netlink_ref(nl));
    return 0;
}

constexpr bool is_wanted(int wanted, int family) { return wanted == AF_UNSPEC || wanted == family; }
constexpr bool is_ip(int family) { return family == AF_INET || family == AF_INET6; }

// Returns 0 both for an address it added and for one it passed over; only a negative value stops
// the dump.
static int look_at_address(cv_netlink_message *m, int ifindex, int family, AddressList *list) {
    LocalAddress found = {};
    uint8_t flags;
    TRY(cv_rtnl_message_addr_get_ifindex(m, &found.ifindex));
    TRY(cv_rtnl_message_addr_get_family(m, &found.family));
    TRY(cv_rtnl_message_addr_get_flags(m, &flags));
    TRY(cv_rtnl_message_addr_get_scope(m, &found.scope));
    // The reply is checked against interface and family even though the request names them, so the
    // result doesn't depend on how strictly the kernel filters a dump. Deprecated addresses are
    // past their preferred lifetime and shouldn't serve new connections.
    if ((ifindex > 0 && found.ifindex != ifindex) || !is_wanted(family, found.family) ||
        !is_ip(found.family) || (flags & IFA_F_DEPRECATED))
        return 0;
    // Only who asks for an interface hears of addresses that no other host can reach.
    if (ifindex <= 0 && (found.scope == RT_SCOPE_HOST || found.scope == RT_SCOPE_NOWHERE))
        return 0;
    // IFA_LOCAL has to be tried first. IPv6 addresses usually come without it and are then found
    // in IFA_ADDRESS.
    int r = netlink_message_read_in_addr_union(m, IFA_LOCAL, found.family, &found.address);
    if (r == -ENODATA) // with a peer, IFA_ADDRESS is the peer's
        r = netlink_message_read_in_addr_union(m, IFA_ADDRESS, found.family, &found.address);
    // A message with neither attribute is skipped, not treated as a failure.
    if (r < 0)
        return r == -ENODATA ? 0 : r;
    return add_address(list, found);
}

int local_addresses(cv_netlink *nl, int ifindex, int family, LocalAddress **ret) {
    OwnedNetlink connection;
    TRY(connect_or_keep(nl, &connection));
    OwnedNetlinkMessage question;
    TRY(cv_rtnl_message_new_addr(connection.get(), Out(question), RTM_GETADDR, ifindex > 0 ? ifindex : 0,
                                 family));
    AddressList list;
    TRY(dump(connection.get(), question.get(), [&](cv_netlink_message *m, uint16_t type) {
        return type == RTM_NEWADDR ? look_at_address(m, ifindex, family, &list) : 0;
    }));
    return hand_over(&list, ret);
}

// A default route that is being looked at.
struct DefaultRoute {
    // The family of the route itself. That of its gateway may differ, as when an IPv4 route goes
    // through an IPv6 router.
    int family;
    uint32_t priority;
    // What the caller asked for; an interface of 0 or less and AF_UNSPEC match everything.
    int wanted_ifindex, wanted_family;
    AddressList *list;
};

// Filters by the gateway's family, not the route's, because that is the family the caller gets to
// see.
static int add_local_gateway(const DefaultRoute &route, int ifindex, int family,
                             const in_addr_union &address) {
    if (!is_wanted(route.wanted_family, family))
        return 0;
    return add_address(route.list, {family, ifindex, 0, route.priority, address});
}

// 1: the route has one next hop
static int look_at_single_gateway(cv_netlink_message *m, const DefaultRoute &route) {
    uint32_t ifindex;
    // Without an outgoing interface on the route itself, 0 sends the caller on to the list of next
    // hops.
    int r = cv_netlink_message_read_u32(m, RTA_OIF, &ifindex);
    if (r < 0)
        return r == -ENODATA ? 0 : r;
    if (ifindex == 0)
        return -EINVAL;
    // The route is settled although nothing was added, so 1 keeps the caller from looking for
    // further hops.
    if (route.wanted_ifindex > 0 && ifindex != static_cast<uint32_t>(route.wanted_ifindex))
        return 1;

    in_addr_union address;
    r = netlink_message_read_in_addr_union(m, RTA_GATEWAY, route.family, &address);
    // Anything but "no such attribute" is final here: TRY passes on a real error, and otherwise
    // the gateway is added.
    if (r != -ENODATA) {
        TRY(r);
        TRY(add_local_gateway(route, static_cast<int>(ifindex), route.family, address));
        return 1;
    }
    // RTA_VIA names a gateway of another family and is looked for on IPv4 routes only.
    if (route.family != AF_INET)
        return 1;
    GatewayAddress via = {};
    r = cv_netlink_message_read(m, RTA_VIA, sizeof via, &via);
    if (r < 0)
        return r == -ENODATA ? 0 : r;
    const int family = via.family;
    // r is the length that was read. It must be the family field plus exactly 4 bytes for IPv4 or
    // 16 for IPv6, otherwise the address would be cut off or followed by something unknown.
    if (!is_ip(family) || static_cast<size_t>(r) != sizeof via.family + FAMILY_ADDRESS_SIZE(family))
        return -EBADMSG;
    TRY(add_local_gateway(route, static_cast<int>(ifindex), family, via.address));
    return 1;
}

// Handles routes that spread traffic over several next hops. Each hop has its own interface and
// gateway, but all share the route's metric.
static int look_at_next_hops(cv_netlink_message *m, const DefaultRoute &route) {
    size_t size;
    OwnedBlock<void> records;
    const int r = cv_netlink_message_read_data(m, RTA_MULTIPATH, &size, Out(records));
    if (r < 0)
        return r == -ENODATA ? 0 : r;
    OwnedOrderedSet hops;
    TRY(rtattr_read_nexthop(static_cast<const rtnexthop *>(records.get()), size, route.family, Out(hops)));
    // Hops without a gateway lead straight onto a link and have no address to report.
    for (const MultipathNexthop *hop : values<MultipathNexthop>(hops))
        if (hop->gateway.family != AF_UNSPEC &&
            (route.wanted_ifindex <= 0 || hop->ifindex == route.wanted_ifindex))
            TRY(add_local_gateway(route, hop->ifindex, hop->gateway.family, hop->gateway.address));
    return 0;
}

static int look_at_route(cv_netlink_message *m, int ifindex, int family, AddressList *list) {
    uint8_t destination_length, source_length, table;
    TRY(cv_rtnl_message_route_get_dst_prefixlen(m, &destination_length));
    TRY(cv_rtnl_message_route_get_src_prefixlen(m, &source_length));
    TRY(cv_rtnl_message_route_get_table(m, &table));
    DefaultRoute route = {AF_UNSPEC, 0, ifindex, family, list};
    TRY(cv_rtnl_message_route_get_family(m, &route.family));
    // A default route has a destination prefix of length 0. One that holds only for a certain
    // source prefix doesn't count, nor does one from another table.
    if (destination_length != 0 || source_length != 0 || table != RT_TABLE_MAIN || !is_ip(route.family))
        return 0;
    // A route without this attribute keeps the priority 0 set above.
    const int r = cv_netlink_message_read_u32(m, RTA_PRIORITY, &route.priority);
    if (r < 0 && r != -ENODATA)
        return r;
    // The single gateway goes first: 1 ends the work on this route, 0 leads to the next hops, and
    // an error is returned by TRY.
    return TRY(look_at_single_gateway(m, route)) > 0 ? 0 : look_at_next_hops(m, route);
}

int local_gateways(cv_netlink *nl, int ifindex, int family, LocalAddress **ret) {
    OwnedNetlink connection;
    TRY(connect_or_keep(nl, &connection));
    OwnedNetlinkMessage question;
    TRY(cv_rtnl_message_new_route(connection.get(), Out(question), RTM_GETROUTE, family, RTPROT_UNSPEC));
    TRY(cv_rtnl_message_route_set_type(question.get(), RTN_UNICAST));
    TRY(cv_rtnl_message_route_set_table(question.get(), RT_TABLE_MAIN));
    AddressList list;
    const int r = dump(connection.get(), question.get(), [&](cv_netlink_message *m, uint16_t type) {
        return type == RTM_NEWROUTE ? look_at_route(m, ifindex, family, &list) : 0;
    });
    // With no routes at all this leaves the list empty, and the caller gets 0 instead of an error.
    if (r < 0 && r != -ENOENT) // the table is made with its first route
        return r;
    return hand_over(&list, ret);
}

// Lets the kernel choose the local address as it would for real traffic.
static int look_at_outbound(const LocalAddress &gateway, AddressList *list) {
    const OwnedFd fd(socket(gateway.family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!fd)
        return -errno;
    // This and the binding below only steer the choice of route towards the gateway's interface,
    // so a failure is logged and the lookup goes on.
    int r = socket_set_unicast_if(fd.get(), gateway.family, gateway.ifindex);
    if (r < 0)
        log_debug_errno(r, "Failed to set unicast interface index %i, ignoring: %m", gateway.ifindex);
    r = socket_bind_to_ifindex(fd.get(), gateway.ifindex);
    if (r < 0)
        log_debug_errno(r, "Failed to bind socket to interface %i, ignoring: %m", gateway.ifindex);

    sockaddr_union address = {};
    TRY(sockaddr_set_in_addr(&address, gateway.family, &gateway.address, DNS_PORT));
    // A link-local gateway such as fe80::1 may exist on several links; the scope id says which one
    // is meant.
    if (gateway.family == AF_INET6)
        address.in6.sin6_scope_id = static_cast<uint32_t>(gateway.ifindex);
    socklen_t length = gateway.family == AF_INET ? sizeof address.in : sizeof address.in6;
    // Connecting a datagram socket sends no packet, but makes the kernel pick a route and with it
    // a source address, which getsockname() then reads.
    if (connect(fd.get(), &address.sa, length) < 0)
        log_debug_errno(errno, "Failed to connect SOCK_DGRAM socket to gateway, ignoring: %m");
    length = sizeof address;
    if (getsockname(fd.get(), &address.sa, &length) < 0)
        return -errno;

    // Scope and priority stay 0, so two gateways reached from the same address on the same
    // interface give one entry in the final list.
    LocalAddress found = {gateway.family, gateway.ifindex, 0, 0, {}};
    memcpy(&found.address, sockaddr_in_addr(&address.sa), FAMILY_ADDRESS_SIZE(gateway.family));
    // If connect() failed, the socket may still have the null address, which is no answer and is
    // left out.
    return in_addr_is_null(found.family, &found.address) > 0 ? 0 : add_address(list, found);
}

// Interface and family are applied while the gateways are looked up, so each one found here is
// already wanted. No gateways give an empty result.
int local_outbounds(cv_netlink *nl, int ifindex, int family, LocalAddress **ret) {
    OwnedBlock<LocalAddress> gateways;
    const int count = TRY(local_gateways(nl, ifindex, family, Out(gateways)));
    AddressList list;
    for (int i = 0; i < count; i++)
        TRY(look_at_outbound(gateways[i], &list));
    return hand_over(&list, ret);
}
