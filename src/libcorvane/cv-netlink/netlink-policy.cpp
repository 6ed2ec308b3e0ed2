/*
 * Answers what a netlink message or attribute looks like by walking constant tables. A lookup
 * begins at a table picked by protocol, gives one policy per type number, and a container's policy
 * leads on to the set for the level below. Finding a policy may yield null for an unknown number,
 * while the getters that take a policy demand one of the right kind. Generic netlink messages are
 * resolved through the connection instead; errors and end markers share one table for all
 * protocols.
 */
#include "libcorvane/cv-netlink/netlink-policy.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-netlink/attribute-tables.h"
#include "libcorvane/cv-netlink/generic-netlink.h"
#include "libcorvane/cv-netlink/netlink-object.h"

#include <linux/netfilter/nfnetlink.h>

// Every protocol answers with these.
static constexpr AttributeSet<3> error{{NLMSGERR_ATTR_MSG, STRING}, {NLMSGERR_ATTR_OFFS, U32}};
// The count of 0 makes every lookup fail its range check, so the null table is never read.
static constexpr NetlinkPolicySet nothing = {0, nullptr};
// Indexed by message type: NLMSG_ERROR is 2 and NLMSG_DONE is 3, hence four places. The size given
// for an error is the fixed nlmsgerr that stands before its attributes.
static constexpr AttributeSet<4> control_messages{
    {NLMSG_ERROR, error, sizeof(nlmsgerr)},
    {NLMSG_DONE, nothing},
};

NetlinkAttributeType policy_get_type(const NetlinkPolicy *policy) {
    check(policy);
    return policy->type;
}

size_t policy_get_size(const NetlinkPolicy *policy) {
    check(policy);
    return policy->size;
}

// Only for plain containers. One whose contents depend on a name or family has choices instead of
// a set and goes through policy_get_policy_set_union.
const NetlinkPolicySet *policy_get_policy_set(const NetlinkPolicy *policy) {
    check(policy);
    check(policy->type == NETLINK_TYPE_NESTED);
    check(policy->set);
    return policy->set;
}

const NetlinkPolicySetUnion *policy_get_policy_set_union(const NetlinkPolicy *policy) {
    check(policy);
    check(IN_SET(policy->type, NETLINK_TYPE_NESTED_UNION_BY_STRING, NETLINK_TYPE_NESTED_UNION_BY_FAMILY));
    check(policy->choices);
    return policy->choices;
}

// The type is the index, so numbers between two known ones have a place as well. Such a gap holds
// NETLINK_TYPE_UNSPEC and is reported like a number past the end.
const NetlinkPolicy *policy_set_get_policy(const NetlinkPolicySet *set, uint16_t attribute_type) {
    check(set);
    if (attribute_type >= set->count || set->policies[attribute_type].type == NETLINK_TYPE_UNSPEC)
        return nullptr;
    return &set->policies[attribute_type];
}

// Null means an unknown attribute. A known one that isn't a plain container fails the check in
// policy_get_policy_set, so the caller must be sure of the kind.
const NetlinkPolicySet *policy_set_get_policy_set(const NetlinkPolicySet *set, uint16_t attribute_type) {
    const NetlinkPolicy *policy = policy_set_get_policy(set, attribute_type);
    return policy ? policy_get_policy_set(policy) : nullptr;
}

const NetlinkPolicySetUnion *policy_set_get_policy_set_union(const NetlinkPolicySet *set,
                                                             uint16_t attribute_type) {
    const NetlinkPolicy *policy = policy_set_get_policy(set, attribute_type);
    return policy ? policy_get_policy_set_union(policy) : nullptr;
}

// May be asked only of choices that another attribute selects; 0 means that there is no such
// attribute.
uint16_t policy_set_union_get_match_attribute(const NetlinkPolicySetUnion *choices) {
    check(choices);
    check(choices->match_attribute != 0);
    return choices->match_attribute;
}

const NetlinkPolicySet *policy_set_union_get_policy_set_by_string(const NetlinkPolicySetUnion *choices,
                                                                  const char *name) {
    check(choices);
    check(name);
    for (size_t i = 0; i < choices->count; i++)
        if (streq(choices->elements[i].name, name))
            return choices->elements[i].set;
    return nullptr;
}

const NetlinkPolicySet *policy_set_union_get_policy_set_by_family(const NetlinkPolicySetUnion *choices,
                                                                  int family) {
    check(choices);
    for (size_t i = 0; i < choices->count; i++)
        if (choices->elements[i].family == family)
            return choices->elements[i].set;
    return nullptr;
}

const NetlinkPolicy *rtnl_get_policy(uint16_t message_type) {
    return policy_set_get_policy(&route_messages, message_type);
}

// A netfilter type holds the subsystem in its high byte and the message in its low byte: 0x0A03 is
// message 3 of subsystem 10. Hence two lookups, one for each byte.
const NetlinkPolicy *nfnl_get_policy(uint16_t message_type) {
    const NetlinkPolicySet *messages =
        policy_set_get_policy_set(&netfilter_subsystems, NFNL_SUBSYS_ID(message_type));
    return messages ? policy_set_get_policy(messages, NFNL_MSG_TYPE(message_type)) : nullptr;
}

const NetlinkPolicySet *genl_get_policy_set_by_name(const char *family_name) {
    return policy_set_union_get_policy_set_by_string(&generic_families, family_name);
}

// The control types must be tested first: split up like a netfilter type, NLMSG_DONE (3) would be
// message 3 of subsystem 0.
static const NetlinkPolicy *message_policy(int protocol, uint16_t message_type) {
    if (IN_SET(message_type, NLMSG_ERROR, NLMSG_DONE))
        return policy_set_get_policy(&control_messages, message_type);
    if (protocol == NETLINK_NETFILTER)
        return nfnl_get_policy(message_type);
    return protocol == NETLINK_ROUTE ? rtnl_get_policy(message_type) : nullptr;
}

int netlink_get_policy_set_and_header_size(cv_netlink *nl, uint16_t message_type,
                                           const NetlinkPolicySet **ret_set, size_t *ret_header_size) {
    check(nl);
    // Other generic message types are family ids, whose meaning depends on the connection. The
    // control types are fixed and take the common path below.
    if (nl->protocol == NETLINK_GENERIC && !IN_SET(message_type, NLMSG_ERROR, NLMSG_DONE)) {
        const int r = genl_get_policy_set_and_header_size(nl, message_type, ret_set, ret_header_size);
        return r == -ENOENT ? -EOPNOTSUPP : r; // not a family that this connection has asked for
    }
    const NetlinkPolicy *policy = message_policy(nl->protocol, message_type);
    if (!policy || policy->type != NETLINK_TYPE_NESTED)
        return -EOPNOTSUPP;
    if (ret_set)
        *ret_set = policy->set;
    if (ret_header_size)
        *ret_header_size = policy->size;
    return 0;
}
