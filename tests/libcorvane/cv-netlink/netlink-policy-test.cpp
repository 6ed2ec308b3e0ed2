/*
 * Checks the lookup tables that describe netlink attributes, then the header sizes that belong to
 * message types. The first two tests need no socket: they start at a message type, go down through
 * its policy set and end at one attribute or at null. Where the contents of a container depend on
 * something else, a union picks the set by a string or by an address family. The last test opens
 * real sockets, because there the answer depends on the protocol of the connection as well as on
 * the type.
 */
#include "libcorvane/cv-netlink/netlink-policy.h"

#include "libcorvane/cv-netlink/generic-netlink.h"

#include <gtest/gtest.h>

#include <linux/if_link.h>
#include <linux/netfilter/nfnetlink.h>
#include <linux/rtnetlink.h>

TEST(NetlinkPolicy, FindsWhatTheProtocolsDefine) {
    const NetlinkPolicySet *link = policy_get_policy_set(rtnl_get_policy(RTM_NEWLINK));
    // The count is one more than the highest attribute number: 57 is the last index in the table,
    // and 58 below is the first one past it.
    EXPECT_EQ(link->count, 58);
    EXPECT_EQ(policy_get_type(policy_set_get_policy(link, IFLA_IFNAME)), NETLINK_TYPE_STRING);
    // The size of a string policy leaves out the closing null byte: IFNAMSIZ is 16, so a name has
    // at most 15 characters.
    EXPECT_EQ(policy_get_size(policy_set_get_policy(link, IFLA_IFNAME)), 15u);
    EXPECT_EQ(policy_set_get_policy(link, IFLA_COST), nullptr) << "not defined";
    EXPECT_EQ(policy_set_get_policy(link, 58), nullptr) << "beyond the table";

    EXPECT_EQ(rtnl_get_policy(44), nullptr);
    EXPECT_EQ(rtnl_get_policy(UINT16_MAX), nullptr);
    // The high byte of an nfnetlink type is the subsystem and the low byte the message. The next
    // line therefore asks for message 1 of the same subsystem, which has no policy.
    EXPECT_TRUE(nfnl_get_policy(NFNL_SUBSYS_NFTABLES << 8));
    EXPECT_EQ(nfnl_get_policy(NFNL_SUBSYS_NFTABLES << 8 | 1), nullptr);
    EXPECT_EQ(nfnl_get_policy(NFNL_SUBSYS_CTNETLINK << 8), nullptr);
    EXPECT_TRUE(genl_get_policy_set_by_name("wireguard"));
    EXPECT_EQ(genl_get_policy_set_by_name("wire"), nullptr);
}

TEST(NetlinkPolicy, ChoosesContainersByNameAndFamily) {
    const NetlinkPolicySet *link = policy_get_policy_set(rtnl_get_policy(RTM_NEWLINK));
    const NetlinkPolicySetUnion *kinds =
        policy_set_get_policy_set_union(policy_set_get_policy_set(link, IFLA_LINKINFO), IFLA_INFO_DATA);
    EXPECT_EQ(policy_set_union_get_match_attribute(kinds), IFLA_INFO_KIND);
    const auto kind = [&](const char *name) {
        return policy_set_union_get_policy_set_by_string(kinds, name);
    };
    EXPECT_TRUE(kind("gre"));
    // Both names lead to the very same set, so pointers are compared here, not contents.
    EXPECT_EQ(kind("gre"), kind("ip6gretap"));
    // Names must match as a whole and in case: "greta" is only the beginning of "gretap".
    EXPECT_EQ(kind("greta"), nullptr);
    EXPECT_EQ(kind("VLAN"), nullptr);
    // The sets form a cycle here, so code that walks all of them by recursion would not come to an
    // end.
    EXPECT_EQ(policy_get_policy_set(policy_set_get_policy(kind("veth"), 1)), link)
        << "the other end is a link, too";
    // One attribute number can have another type in another kind: 8 is 32 bits wide for "ipip" but
    // 16 for "sit".
    EXPECT_EQ(policy_get_type(policy_set_get_policy(kind("ipip"), 8)), NETLINK_TYPE_U32);
    EXPECT_EQ(policy_get_type(policy_set_get_policy(kind("sit"), 8)), NETLINK_TYPE_U16);

    const NetlinkPolicySetUnion *families = policy_set_get_policy_set_union(link, IFLA_AF_SPEC);
    EXPECT_TRUE(policy_set_union_get_policy_set_by_family(families, AF_BRIDGE));
    EXPECT_EQ(policy_set_union_get_policy_set_by_family(families, AF_INET), nullptr);
}

TEST(NetlinkPolicy, KnowsHeadersOfEachConnection) {
    OwnedNetlink route, generic;
    ASSERT_EQ(cv_netlink_open(Out(route)), 0);
    ASSERT_EQ(cv_genl_socket_open(Out(generic)), 0);
    size_t size = 0;
    // Folds error and size into one number, negative for an error. The policy set is not wanted,
    // hence the null pointer.
    const auto header = [&](const OwnedNetlink &nl, uint16_t type) {
        const int r = netlink_get_policy_set_and_header_size(nl.get(), type, nullptr, &size);
        return r < 0 ? r : static_cast<int>(size);
    };
    EXPECT_EQ(header(route, RTM_GETLINK), 16);
    EXPECT_EQ(header(route, RTM_GETADDR), 8);
    // An error message has the same header on every protocol: 4 bytes for the error code and 16
    // for the header of the message it answers.
    EXPECT_EQ(header(route, NLMSG_ERROR), 20);
    EXPECT_EQ(header(generic, NLMSG_ERROR), 20);
    EXPECT_EQ(header(generic, 16), 4) << "the family that knows all others";
    EXPECT_EQ(header(generic, 17), -EOPNOTSUPP) << "not resolved yet";
    EXPECT_EQ(header(route, 44), -EOPNOTSUPP);
}
