/*
 * Builds route-netlink messages and reads or changes the fixed header behind nlmsghdr. Each
 * constructor checks that the type fits its header structure, fills in a zeroed header and hands
 * it to new_message, along with the flags that suit the type. The accessors, most of them made by
 * two macros, go through get_field and set_field, which test the message type before they treat
 * the payload as a given structure. Both sides rest on is_type_of, so a type it doesn't know can
 * be neither built nor accessed here. The only state is the message itself.
 */
#include "libcorvane/cv-netlink/route-messages.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/netlink-object.h"

#include <string.h>

#include <linux/fib_rules.h>
#include <linux/if_addrlabel.h>
#include <linux/if_bridge.h>
#include <linux/neighbour.h>
#include <linux/nexthop.h>

// Which messages begin with each header: of most kinds there are a new, a delete and a get type in a row.
template <typename Header> constexpr uint16_t first_type = 0;
// The kernel gives each kind a block of four numbers, such as 20 for RTM_NEWADDR, 21 for
// RTM_DELADDR and 22 for RTM_GETADDR. A header structure new to this code needs a line here or its
// own is_type_of, since the general value 0 is no route message.
template <> constexpr uint16_t first_type<ifaddrmsg> = RTM_NEWADDR;
template <> constexpr uint16_t first_type<rtmsg> = RTM_NEWROUTE;
template <> constexpr uint16_t first_type<ndmsg> = RTM_NEWNEIGH;
template <> constexpr uint16_t first_type<fib_rule_hdr> = RTM_NEWRULE;
template <> constexpr uint16_t first_type<ifaddrlblmsg> = RTM_NEWADDRLABEL;
template <> constexpr uint16_t first_type<br_port_msg> = RTM_NEWMDB;
template <> constexpr uint16_t first_type<nhmsg> = RTM_NEWNEXTHOP;

// Both ends are included: from RTM_NEWROUTE, 24, the types 24, 25 and 26 match and 27 doesn't.
constexpr bool in_row(uint16_t type, uint16_t first) { return type >= first && type <= first + 2; }
template <typename Header> constexpr bool is_type_of(uint16_t type) {
    return in_row(type, first_type<Header>);
}
// RTM_SETLINK is 19 and so falls just outside the row 16 to 18 that starts at RTM_NEWLINK. The
// link properties, 108 to 110, are a second row with the same header.
template <> constexpr bool is_type_of<ifinfomsg>(uint16_t type) {
    return in_row(type, RTM_NEWLINK) || type == RTM_SETLINK || in_row(type, RTM_NEWLINKPROP);
}
// Disciplines are 36 to 38 and classes 40 to 42. One row over both would let in 39, which is
// neither.
template <> constexpr bool is_type_of<tcmsg>(uint16_t type) {
    return in_row(type, RTM_NEWQDISC) || in_row(type, RTM_NEWTCLASS);
}

// All constructors end here. The message stays owned by m until everything has succeeded, so an
// error on the way leaves *ret as it was, and on success the caller becomes the owner.
template <typename Header>
static int new_message(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, unsigned flags,
                       const Header &header) {
    check_return(ret, -EINVAL);
    OwnedNetlinkMessage m;
    TRY(message_new(nl, Out(m), type));
    // The flags are added, not assigned, to keep those that message_new may have set. They all fit
    // into the 16 bits of the field.
    m->header->nlmsg_flags |= static_cast<uint16_t>(flags);
    // Copying doesn't lengthen the message, so message_new must already have made room for a
    // header of this size. That is why the sizes in route_messages have to match the structures
    // used here.
    memcpy(NLMSG_DATA(m->header), &header, sizeof header);
    *ret = m.release();
    return 0;
}

constexpr bool is_ip(int family) { return family == AF_INET || family == AF_INET6; }

// The index isn't checked, because a link that is yet to be created has none and 0 must pass.
int cv_rtnl_message_new_link(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex) {
    check_return(is_type_of<ifinfomsg>(type), -EINVAL);
    ifinfomsg header = {};
    header.ifi_index = ifindex;
    // A new link must not exist yet, hence NLM_F_EXCL. Properties, such as alternative names, are
    // added to those a link already has, hence NLM_F_APPEND. RTM_SETLINK gets no flags, as it
    // changes a link that is there.
    return new_message(nl, ret, type,
                       type == RTM_NEWLINK       ? NLM_F_CREATE | NLM_F_EXCL
                       : type == RTM_NEWLINKPROP ? NLM_F_CREATE | NLM_F_EXCL | NLM_F_APPEND
                                                 : 0,
                       header);
}

int cv_rtnl_message_new_addr(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex,
                             int family) {
    check_return(is_type_of<ifaddrmsg>(type), -EINVAL);
    // Only a query may leave things open: RTM_GETADDR with index 0 and AF_UNSPEC passes and asks
    // for the addresses of all links and families, while RTM_NEWADDR with either of them gives
    // -EINVAL.
    const bool question = type == RTM_GETADDR;
    check_return(ifindex > 0 || (question && ifindex == 0), -EINVAL);
    check_return(is_ip(family) || (question && family == AF_UNSPEC), -EINVAL);
    ifaddrmsg header = {};
    // Negative indexes were refused above, so the cast to unsigned changes no value.
    header.ifa_index = static_cast<uint32_t>(ifindex);
    header.ifa_family = static_cast<uint8_t>(family);
    return new_message(nl, ret, type, 0, header);
}

int cv_rtnl_message_new_addr_update(cv_netlink *nl, cv_netlink_message **ret, int ifindex, int family) {
    // new_message refuses a null ret and sets *ret only on success, so the message can be used
    // after this line. With NLM_F_REPLACE the kernel changes an address that exists, where it
    // would otherwise answer that it is already there.
    TRY(cv_rtnl_message_new_addr(nl, ret, RTM_NEWADDR, ifindex, family));
    (*ret)->header->nlmsg_flags |= NLM_F_REPLACE;
    return 0;
}

int cv_rtnl_message_new_route(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int family,
                              uint8_t protocol) {
    check_return(is_type_of<rtmsg>(type), -EINVAL);
    check_return(is_ip(family) || (type == RTM_GETROUTE && family == AF_UNSPEC), -EINVAL);
    rtmsg header = {};
    header.rtm_family = static_cast<uint8_t>(family);
    header.rtm_protocol = protocol;
    // With NLM_F_APPEND a route is put beside others to the same destination and doesn't take
    // their place.
    return new_message(nl, ret, type, flag_if(type == RTM_NEWROUTE, NLM_F_CREATE | NLM_F_APPEND), header);
}

int cv_rtnl_message_new_nexthop(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int family,
                                uint8_t protocol) {
    check_return(is_type_of<nhmsg>(type), -EINVAL);
    // A query may name any family. A new next hop takes IPv4, IPv6 or none, the last for one
    // without a gateway, say. For a delete only AF_UNSPEC is left, as the id alone says which next
    // hop is meant.
    check_return(type == RTM_GETNEXTHOP || family == AF_UNSPEC || (type == RTM_NEWNEXTHOP && is_ip(family)),
                 -EINVAL);
    // The protocol records who installed the next hop, so it has a meaning only when one is
    // created.
    check_return(type == RTM_NEWNEXTHOP || protocol == RTPROT_UNSPEC, -EINVAL);
    nhmsg header = {};
    header.nh_family = static_cast<uint8_t>(family);
    header.nh_scope = RT_SCOPE_UNIVERSE;
    header.nh_protocol = protocol;
    return new_message(nl, ret, type, flag_if(type == RTM_NEWNEXTHOP, NLM_F_CREATE | NLM_F_APPEND), header);
}

int cv_rtnl_message_new_neigh(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex,
                              int family) {
    check_return(is_type_of<ndmsg>(type), -EINVAL);
    // AF_BRIDGE stands for the forwarding entries of a bridge, which travel in the same messages
    // as IP neighbours.
    check_return(is_ip(family) || IN_SET(family, AF_UNSPEC, AF_BRIDGE), -EINVAL);
    ndmsg header = {};
    header.ndm_family = static_cast<uint8_t>(family);
    header.ndm_ifindex = ifindex;
    // A bridge may know one address at several ports.
    const int flags = NLM_F_CREATE | (family == AF_BRIDGE ? NLM_F_APPEND : NLM_F_REPLACE);
    // The flags worked out above count only for RTM_NEWNEIGH. With AF_INET they are NLM_F_CREATE
    // and NLM_F_REPLACE, so a neighbour already known is overwritten.
    return new_message(nl, ret, type, flag_if(type == RTM_NEWNEIGH, flags), header);
}

int cv_rtnl_message_new_addrlabel(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex,
                                  int family) {
    check_return(is_type_of<ifaddrlblmsg>(type), -EINVAL);
    ifaddrlblmsg header = {};
    header.ifal_family = static_cast<uint8_t>(family);
    header.ifal_index = static_cast<uint32_t>(ifindex);
    // NLM_F_EXCL makes the kernel refuse a label that exists already, where it would otherwise be
    // changed.
    return new_message(nl, ret, type, flag_if(type == RTM_NEWADDRLABEL, NLM_F_CREATE | NLM_F_EXCL), header);
}

int cv_rtnl_message_new_routing_policy_rule(cv_netlink *nl, cv_netlink_message **ret, uint16_t type,
                                            int family) {
    check_return(is_type_of<fib_rule_hdr>(type), -EINVAL);
    fib_rule_hdr header = {};
    header.family = static_cast<uint8_t>(family);
    // Without NLM_F_EXCL the kernel would add the same rule a second time.
    return new_message(nl, ret, type, flag_if(type == RTM_NEWRULE, NLM_F_CREATE | NLM_F_EXCL), header);
}

int cv_rtnl_message_new_traffic_control(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex,
                                        uint32_t handle, uint32_t parent) {
    check_return(is_type_of<tcmsg>(type), -EINVAL);
    tcmsg header = {};
    header.tcm_ifindex = ifindex;
    header.tcm_handle = handle;
    header.tcm_parent = parent;
    // Both new types need the flags, since a discipline and a class are created alike.
    return new_message(nl, ret, type,
                       flag_if(IN_SET(type, RTM_NEWQDISC, RTM_NEWTCLASS), NLM_F_CREATE | NLM_F_EXCL), header);
}

int cv_rtnl_message_new_mdb(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex) {
    check_return(is_type_of<br_port_msg>(type), -EINVAL);
    br_port_msg header = {};
    // The multicast database belongs to bridges, so the caller isn't asked for a family.
    header.family = AF_BRIDGE;
    header.ifindex = static_cast<uint32_t>(ifindex);
    return new_message(nl, ret, type, flag_if(type == RTM_NEWMDB, NLM_F_CREATE | NLM_F_EXCL), header);
}

int cv_rtnl_message_get_family(cv_netlink_message *m, int *ret) {
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    check(m->header);
    const uint16_t type = m->header->nlmsg_type;
    // Message types are numbered anew in each netlink protocol, so the type says nothing until the
    // protocol is known to be NETLINK_ROUTE. On refusal *ret isn't touched.
    if (m->protocol != NETLINK_ROUTE ||
        !(is_type_of<ifinfomsg>(type) || is_type_of<ifaddrmsg>(type) || is_type_of<rtmsg>(type) ||
          is_type_of<ndmsg>(type) || is_type_of<fib_rule_hdr>(type) || is_type_of<nhmsg>(type)))
        return -EOPNOTSUPP;
    *ret = *static_cast<const uint8_t *>(NLMSG_DATA(m->header)); // the first byte of each of these headers
    return 0;
}

// Nothing is checked here. Callers must have tested the type with is_type_of, or the bytes would
// be read as the wrong structure.
template <typename Header> static Header *header_of(cv_netlink_message *m) {
    return static_cast<Header *>(NLMSG_DATA(m->header));
}

// Header is deduced from the member pointer, so naming a field also settles which message types
// are accepted: &rtmsg::rtm_scope admits only route messages. The value is converted to the
// caller's type, which may be wider, as when an 8-bit family is returned as an int.
template <typename Header, typename Field, typename Value>
static int get_field(cv_netlink_message *m, Field Header::*field, Value *ret) {
    check_return(m && m->header, -EINVAL);
    check_return(is_type_of<Header>(m->header->nlmsg_type), -EINVAL);
    check_return(ret, -EINVAL);
    *ret = static_cast<Value>(header_of<Header>(m)->*field);
    return 0;
}

template <typename Header, typename Field, typename Value>
static int set_field(cv_netlink_message *m, Field Header::*field, Value value) {
    check_return(m && m->header, -EINVAL);
    check_return(is_type_of<Header>(m->header->nlmsg_type), -EINVAL);
    // The cast keeps only the bits the field has: 65537 written to the 16-bit ifi_type becomes 1.
    header_of<Header>(m)->*field = static_cast<Field>(value);
    return 0;
}

template <typename Header>
static int set_prefixlen(cv_netlink_message *m, uint8_t Header::*family, uint8_t Header::*field,
                         uint8_t prefixlen) {
    uint8_t set;
    // The limit depends on the family in the header, so that is read first. This also tests the
    // message and its type before anything is compared.
    TRY(get_field(m, family, &set));
    // For AF_INET 32 passes and 33 gives -ERANGE; for AF_INET6 the last good value is 128. Other
    // families set no limit.
    if ((set == AF_INET && prefixlen > 32) || (set == AF_INET6 && prefixlen > 128))
        return -ERANGE;
    return set_field(m, field, prefixlen);
}

// The field must be written as structure::member, because the macro puts & before it to form a
// member pointer.
#define GETTER(name, field, type)                                                                            \
    int name(cv_netlink_message *m, type *ret) { return get_field(m, &field, ret); }
#define SETTER(name, field, type)                                                                            \
    int name(cv_netlink_message *m, type value) { return set_field(m, &field, value); }

// Family and protocol have no setter, as the constructor fixes them. The prefix setters are
// written out below because they need the family for their check.
GETTER(cv_rtnl_message_route_get_dst_prefixlen, rtmsg::rtm_dst_len, uint8_t)
GETTER(cv_rtnl_message_route_get_src_prefixlen, rtmsg::rtm_src_len, uint8_t)
GETTER(cv_rtnl_message_route_get_scope, rtmsg::rtm_scope, uint8_t)
SETTER(cv_rtnl_message_route_set_scope, rtmsg::rtm_scope, uint8_t)
GETTER(cv_rtnl_message_route_get_flags, rtmsg::rtm_flags, unsigned)
SETTER(cv_rtnl_message_route_set_flags, rtmsg::rtm_flags, unsigned)
GETTER(cv_rtnl_message_route_get_table, rtmsg::rtm_table, uint8_t)
SETTER(cv_rtnl_message_route_set_table, rtmsg::rtm_table, uint8_t)
GETTER(cv_rtnl_message_route_get_type, rtmsg::rtm_type, uint8_t)
SETTER(cv_rtnl_message_route_set_type, rtmsg::rtm_type, uint8_t)
GETTER(cv_rtnl_message_route_get_family, rtmsg::rtm_family, int)
GETTER(cv_rtnl_message_route_get_protocol, rtmsg::rtm_protocol, uint8_t)
GETTER(cv_rtnl_message_route_get_tos, rtmsg::rtm_tos, uint8_t)
int cv_rtnl_message_route_set_dst_prefixlen(cv_netlink_message *m, uint8_t dst_prefixlen) {
    return set_prefixlen(m, &rtmsg::rtm_family, &rtmsg::rtm_dst_len, dst_prefixlen);
}
int cv_rtnl_message_route_set_src_prefixlen(cv_netlink_message *m, uint8_t src_prefixlen) {
    return set_prefixlen(m, &rtmsg::rtm_family, &rtmsg::rtm_src_len, src_prefixlen);
}

GETTER(cv_rtnl_message_nexthop_get_flags, nhmsg::nh_flags, uint8_t)
GETTER(cv_rtnl_message_nexthop_get_family, nhmsg::nh_family, uint8_t)
GETTER(cv_rtnl_message_nexthop_get_protocol, nhmsg::nh_protocol, uint8_t)
int cv_rtnl_message_nexthop_set_flags(cv_netlink_message *m, uint8_t flags) {
    // Stricter than set_field, which would also accept the delete and get types.
    check_return(m && m->header && m->header->nlmsg_type == RTM_NEWNEXTHOP, -EINVAL);
    return set_field(m, &nhmsg::nh_flags, flags);
}

GETTER(cv_rtnl_message_neigh_get_flags, ndmsg::ndm_flags, uint8_t)
SETTER(cv_rtnl_message_neigh_set_flags, ndmsg::ndm_flags, uint8_t)
GETTER(cv_rtnl_message_neigh_get_state, ndmsg::ndm_state, uint16_t)
SETTER(cv_rtnl_message_neigh_set_state, ndmsg::ndm_state, uint16_t)
GETTER(cv_rtnl_message_neigh_get_family, ndmsg::ndm_family, int)
GETTER(cv_rtnl_message_neigh_get_ifindex, ndmsg::ndm_ifindex, int)

GETTER(cv_rtnl_message_link_get_ifindex, ifinfomsg::ifi_index, int)
GETTER(cv_rtnl_message_link_get_flags, ifinfomsg::ifi_flags, unsigned)
GETTER(cv_rtnl_message_link_get_type, ifinfomsg::ifi_type, uint16_t)
SETTER(cv_rtnl_message_link_set_type, ifinfomsg::ifi_type, unsigned)
SETTER(cv_rtnl_message_link_set_family, ifinfomsg::ifi_family, unsigned)
int cv_rtnl_message_link_set_flags(cv_netlink_message *m, unsigned flags, unsigned change) {
    // The mask says which bits of flags count: IFF_UP in both brings a link up, IFF_UP in change
    // alone takes it down, and other bits stay as they are. The kernel doesn't read an empty mask
    // as "change nothing", so it is refused.
    check_return(change != 0, -EINVAL);
    // Both calls make the same test, so if the first succeeds the second does too, and flags never
    // change without their mask.
    TRY(set_field(m, &ifinfomsg::ifi_flags, flags));
    return set_field(m, &ifinfomsg::ifi_change, change);
}

GETTER(cv_rtnl_message_addr_get_prefixlen, ifaddrmsg::ifa_prefixlen, uint8_t)
GETTER(cv_rtnl_message_addr_get_flags, ifaddrmsg::ifa_flags, uint8_t)
SETTER(cv_rtnl_message_addr_set_flags, ifaddrmsg::ifa_flags, uint8_t)
GETTER(cv_rtnl_message_addr_get_scope, ifaddrmsg::ifa_scope, uint8_t)
SETTER(cv_rtnl_message_addr_set_scope, ifaddrmsg::ifa_scope, uint8_t)
GETTER(cv_rtnl_message_addr_get_family, ifaddrmsg::ifa_family, int)
GETTER(cv_rtnl_message_addr_get_ifindex, ifaddrmsg::ifa_index, int)
int cv_rtnl_message_addr_set_prefixlen(cv_netlink_message *m, uint8_t prefixlen) {
    return set_prefixlen(m, &ifaddrmsg::ifa_family, &ifaddrmsg::ifa_prefixlen, prefixlen);
}

GETTER(cv_rtnl_message_addrlabel_get_prefixlen, ifaddrlblmsg::ifal_prefixlen, uint8_t)
int cv_rtnl_message_addrlabel_set_prefixlen(cv_netlink_message *m, uint8_t prefixlen) {
    // Address labels exist for IPv6 alone, so the limit is fixed and no family is read. It is
    // tested before the message, so 129 gives -ERANGE whatever m is.
    return prefixlen > 128 ? -ERANGE : set_field(m, &ifaddrlblmsg::ifal_prefixlen, prefixlen);
}

// What these names call fib_type is the action member of the header, which says what the rule does
// on a match.
GETTER(cv_rtnl_message_routing_policy_rule_get_tos, fib_rule_hdr::tos, uint8_t)
SETTER(cv_rtnl_message_routing_policy_rule_set_tos, fib_rule_hdr::tos, uint8_t)
GETTER(cv_rtnl_message_routing_policy_rule_get_table, fib_rule_hdr::table, uint8_t)
SETTER(cv_rtnl_message_routing_policy_rule_set_table, fib_rule_hdr::table, uint8_t)
GETTER(cv_rtnl_message_routing_policy_rule_get_flags, fib_rule_hdr::flags, uint32_t)
SETTER(cv_rtnl_message_routing_policy_rule_set_flags, fib_rule_hdr::flags, uint32_t)
GETTER(cv_rtnl_message_routing_policy_rule_get_fib_type, fib_rule_hdr::action, uint8_t)
SETTER(cv_rtnl_message_routing_policy_rule_set_fib_type, fib_rule_hdr::action, uint8_t)
GETTER(cv_rtnl_message_routing_policy_rule_get_fib_dst_prefixlen, fib_rule_hdr::dst_len, uint8_t)
SETTER(cv_rtnl_message_routing_policy_rule_set_fib_dst_prefixlen, fib_rule_hdr::dst_len, uint8_t)
GETTER(cv_rtnl_message_routing_policy_rule_get_fib_src_prefixlen, fib_rule_hdr::src_len, uint8_t)
SETTER(cv_rtnl_message_routing_policy_rule_set_fib_src_prefixlen, fib_rule_hdr::src_len, uint8_t)

GETTER(cv_rtnl_message_traffic_control_get_ifindex, tcmsg::tcm_ifindex, int)
GETTER(cv_rtnl_message_traffic_control_get_handle, tcmsg::tcm_handle, uint32_t)
GETTER(cv_rtnl_message_traffic_control_get_parent, tcmsg::tcm_parent, uint32_t)
