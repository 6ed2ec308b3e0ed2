/*
 * Declares how callers make a route-netlink message and get at its fixed header. A constructor
 * comes first, since it settles the message type and with it which accessors will work; the
 * setters then fill in what the constructor left at zero, and the getters serve messages built
 * here as well as received ones. Functions return 0 or a negative errno value, and results go
 * through ret, which is written only on success. A message from a constructor belongs to the
 * caller.
 */
#pragma once
// Route-netlink messages: one constructor for each kind of object, and what stands in the fixed header of
// each. The attributes are appended and read with the calls of any netlink message.
#include "fundamental/api.h"
#include "libcorvane/cv-netlink/netlink-message.h"

#include <stdint.h>

#include <linux/rtnetlink.h>

CV_API_BEGIN
// What the message types mean is the kernel's: RTM_NEWLINK, RTM_DELLINK, RTM_GETLINK and so on.
int cv_rtnl_message_new_link(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex);
// The index must be positive and the family AF_INET or AF_INET6; RTM_GETADDR also takes 0 and
// AF_UNSPEC.
int cv_rtnl_message_new_addr(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex,
                             int family);
// Held to the rules of RTM_NEWADDR, so there is no leaving out the link or the family.
int cv_rtnl_message_new_addr_update(cv_netlink *nl, cv_netlink_message **ret, int ifindex, int family);
// Table, scope and type start at zero and are set with the calls below. AF_UNSPEC is for
// RTM_GETROUTE only.
int cv_rtnl_message_new_route(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int family,
                              uint8_t protocol);
// Unless the type is RTM_NEWNEXTHOP, protocol must be RTPROT_UNSPEC. RTM_DELNEXTHOP also wants
// AF_UNSPEC, so passing AF_INET there gives -EINVAL.
int cv_rtnl_message_new_nexthop(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int family,
                                uint8_t protocol);
// Besides the IP families this takes AF_UNSPEC and AF_BRIDGE. A new bridge entry is added to those
// with the same address, while a new IP neighbour replaces the old one.
int cv_rtnl_message_new_neigh(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex,
                              int family);
int cv_rtnl_message_new_addrlabel(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex,
                                  int family);
int cv_rtnl_message_new_routing_policy_rule(cv_netlink *nl, cv_netlink_message **ret, uint16_t type,
                                            int family);
// Handle and parent hold the major number in the upper 16 bits and the minor in the lower: 1:10,
// which is read as hexadecimal, is 0x00010010.
int cv_rtnl_message_new_traffic_control(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex,
                                        uint32_t handle, uint32_t parent);
int cv_rtnl_message_new_mdb(cv_netlink *nl, cv_netlink_message **ret, uint16_t type, int ifindex);

// The address family, whatever object the message is about; -EOPNOTSUPP for those that have none.
int cv_rtnl_message_get_family(cv_netlink_message *m, int *ret);

// -EINVAL: the message is of another kind, -ERANGE: a prefix is longer than an address.
int cv_rtnl_message_route_get_dst_prefixlen(cv_netlink_message *m, uint8_t *ret);
// Checked against the family given to the constructor: 24 suits an IPv4 route, 33 doesn't and
// leaves the message unchanged.
int cv_rtnl_message_route_set_dst_prefixlen(cv_netlink_message *m, uint8_t dst_prefixlen);
int cv_rtnl_message_route_get_src_prefixlen(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_route_set_src_prefixlen(cv_netlink_message *m, uint8_t src_prefixlen);
int cv_rtnl_message_route_get_scope(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_route_set_scope(cv_netlink_message *m, uint8_t scope);
int cv_rtnl_message_route_get_flags(cv_netlink_message *m, unsigned *ret);
int cv_rtnl_message_route_set_flags(cv_netlink_message *m, unsigned flags);
int cv_rtnl_message_route_get_table(cv_netlink_message *m, uint8_t *ret);
// The header has 8 bits for this, so tables above 255 have to go into the attribute RTA_TABLE.
int cv_rtnl_message_route_set_table(cv_netlink_message *m, uint8_t table);
int cv_rtnl_message_route_get_type(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_route_set_type(cv_netlink_message *m, uint8_t type);
int cv_rtnl_message_route_get_family(cv_netlink_message *m, int *ret);
int cv_rtnl_message_route_get_protocol(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_route_get_tos(cv_netlink_message *m, uint8_t *ret);

int cv_rtnl_message_nexthop_get_flags(cv_netlink_message *m, uint8_t *ret);
// Works on RTM_NEWNEXTHOP messages only, while the getters take the delete and get types too.
int cv_rtnl_message_nexthop_set_flags(cv_netlink_message *m, uint8_t flags);
int cv_rtnl_message_nexthop_get_family(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_nexthop_get_protocol(cv_netlink_message *m, uint8_t *ret);

int cv_rtnl_message_neigh_get_flags(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_neigh_set_flags(cv_netlink_message *m, uint8_t flags);
int cv_rtnl_message_neigh_get_state(cv_netlink_message *m, uint16_t *ret);
int cv_rtnl_message_neigh_set_state(cv_netlink_message *m, uint16_t state);
// Family and link are chosen when the message is made and can only be read afterwards.
int cv_rtnl_message_neigh_get_family(cv_netlink_message *m, int *ret);
int cv_rtnl_message_neigh_get_ifindex(cv_netlink_message *m, int *ret);

int cv_rtnl_message_link_get_ifindex(cv_netlink_message *m, int *ret);
int cv_rtnl_message_link_get_flags(cv_netlink_message *m, unsigned *ret);
int cv_rtnl_message_link_get_type(cv_netlink_message *m, uint16_t *ret);
// Only the bits set in change take effect, and it must not be 0.
int cv_rtnl_message_link_set_flags(cv_netlink_message *m, unsigned flags, unsigned change);
// The header keeps 16 bits of the type and, in the next call, 8 of the family; higher bits are
// dropped.
int cv_rtnl_message_link_set_type(cv_netlink_message *m, unsigned type);
int cv_rtnl_message_link_set_family(cv_netlink_message *m, unsigned family);

int cv_rtnl_message_addr_get_prefixlen(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_addr_set_prefixlen(cv_netlink_message *m, uint8_t prefixlen);
int cv_rtnl_message_addr_get_flags(cv_netlink_message *m, uint8_t *ret);
// Flags beyond the lowest 8 bits need the attribute IFA_FLAGS, which has 32.
int cv_rtnl_message_addr_set_flags(cv_netlink_message *m, uint8_t flags);
int cv_rtnl_message_addr_get_scope(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_addr_set_scope(cv_netlink_message *m, uint8_t scope);
int cv_rtnl_message_addr_get_family(cv_netlink_message *m, int *ret);
int cv_rtnl_message_addr_get_ifindex(cv_netlink_message *m, int *ret);

int cv_rtnl_message_addrlabel_get_prefixlen(cv_netlink_message *m, uint8_t *ret);
// Up to 128, whatever family the message was made with.
int cv_rtnl_message_addrlabel_set_prefixlen(cv_netlink_message *m, uint8_t prefixlen);

int cv_rtnl_message_routing_policy_rule_get_tos(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_routing_policy_rule_set_tos(cv_netlink_message *m, uint8_t tos);
int cv_rtnl_message_routing_policy_rule_get_table(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_routing_policy_rule_set_table(cv_netlink_message *m, uint8_t table);
int cv_rtnl_message_routing_policy_rule_get_flags(cv_netlink_message *m, uint32_t *ret);
int cv_rtnl_message_routing_policy_rule_set_flags(cv_netlink_message *m, uint32_t flags);
int cv_rtnl_message_routing_policy_rule_get_fib_type(cv_netlink_message *m, uint8_t *ret);
// Stored as the action of the rule, FR_ACT_TO_TBL for a table lookup, for instance.
int cv_rtnl_message_routing_policy_rule_set_fib_type(cv_netlink_message *m, uint8_t fib_type);
int cv_rtnl_message_routing_policy_rule_get_fib_dst_prefixlen(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_routing_policy_rule_set_fib_dst_prefixlen(cv_netlink_message *m,
                                                              uint8_t fib_dst_prefixlen);
int cv_rtnl_message_routing_policy_rule_get_fib_src_prefixlen(cv_netlink_message *m, uint8_t *ret);
int cv_rtnl_message_routing_policy_rule_set_fib_src_prefixlen(cv_netlink_message *m,
                                                              uint8_t fib_src_prefixlen);

// These three are arguments of the constructor, so there are no setters for them.
int cv_rtnl_message_traffic_control_get_ifindex(cv_netlink_message *m, int *ret);
int cv_rtnl_message_traffic_control_get_handle(cv_netlink_message *m, uint32_t *ret);
int cv_rtnl_message_traffic_control_get_parent(cv_netlink_message *m, uint32_t *ret);
CV_API_END
