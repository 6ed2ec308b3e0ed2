#pragma once
// What the kernel's netlink protocols look like: which messages exist, how long their fixed headers are, and
// what each attribute carries. Constant tables; nothing is ever appended or read without a look into them.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

struct cv_netlink;

enum NetlinkAttributeType : int {
    NETLINK_TYPE_UNSPEC, // an attribute that the tables don't know
    NETLINK_TYPE_BINARY,
    NETLINK_TYPE_FLAG,
    NETLINK_TYPE_U8,
    NETLINK_TYPE_U16,
    NETLINK_TYPE_U32,
    NETLINK_TYPE_U64,
    NETLINK_TYPE_S8,
    NETLINK_TYPE_S16,
    NETLINK_TYPE_S32,
    NETLINK_TYPE_S64,
    NETLINK_TYPE_STRING,
    NETLINK_TYPE_IN_ADDR = 14,
    NETLINK_TYPE_ETHER_ADDR,
    NETLINK_TYPE_CACHE_INFO,
    NETLINK_TYPE_SOCKADDR,
    NETLINK_TYPE_NESTED,
    NETLINK_TYPE_NESTED_UNION_BY_STRING, // an attribute beside the container says what is in it
    NETLINK_TYPE_NESTED_UNION_BY_FAMILY, // the address family of the message does
};

struct NetlinkPolicySet;
struct NetlinkPolicySetUnion;

struct NetlinkPolicy {
    NetlinkAttributeType type;
    size_t size; // of a text: its longest, of a container: the fixed header before its attributes
    const NetlinkPolicySet *set;          // of a container
    const NetlinkPolicySetUnion *choices; // of a container with several kinds of contents
};

struct NetlinkPolicySet {
    uint16_t count;
    const NetlinkPolicy *policies; // by attribute type
};

struct NetlinkPolicySetUnionElement {
    int family;
    const char *name;
    const NetlinkPolicySet *set;
};

struct NetlinkPolicySetUnion {
    size_t count;
    const NetlinkPolicySetUnionElement *elements;
    uint16_t match_attribute;
};

CV_API_BEGIN
NetlinkAttributeType policy_get_type(const NetlinkPolicy *policy);
size_t policy_get_size(const NetlinkPolicy *policy);
const NetlinkPolicySet *policy_get_policy_set(const NetlinkPolicy *policy);
const NetlinkPolicySetUnion *policy_get_policy_set_union(const NetlinkPolicy *policy);

// NULL when there is nothing for the given attribute, name or family.
const NetlinkPolicy *policy_set_get_policy(const NetlinkPolicySet *set, uint16_t attribute_type);
const NetlinkPolicySet *policy_set_get_policy_set(const NetlinkPolicySet *set, uint16_t attribute_type);
const NetlinkPolicySetUnion *policy_set_get_policy_set_union(const NetlinkPolicySet *set,
                                                             uint16_t attribute_type);
uint16_t policy_set_union_get_match_attribute(const NetlinkPolicySetUnion *choices);
const NetlinkPolicySet *policy_set_union_get_policy_set_by_string(const NetlinkPolicySetUnion *choices,
                                                                  const char *name);
const NetlinkPolicySet *policy_set_union_get_policy_set_by_family(const NetlinkPolicySetUnion *choices,
                                                                  int family);

const NetlinkPolicy *rtnl_get_policy(uint16_t message_type);
const NetlinkPolicy *nfnl_get_policy(uint16_t message_type);
const NetlinkPolicySet *genl_get_policy_set_by_name(const char *family_name);
// -EOPNOTSUPP: no such message on this connection. Both results are optional.
int netlink_get_policy_set_and_header_size(cv_netlink *nl, uint16_t message_type,
                                           const NetlinkPolicySet **ret_set, size_t *ret_header_size);
CV_API_END
