/*
 * Checks how messages are built, sealed and read back, without sending any: the connection in the
 * fixture is there because building and reading a message take one. A message accepts attributes
 * until cv_netlink_message_rewind seals it, and can be read after that, so the cases build, rewind
 * and then read. For input that the builder would refuse, received and attribute lay out the bytes
 * by hand. The later cases look at the headers that the constructors for routes, links and the
 * like fill in.
 */
#include "libcorvane/cv-netlink/netlink-message.h"

#include "basic/net/link-address.h"
#include "basic/text/string-vector.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "libcorvane/cv-netlink/route-messages.h"
#include "tests/support/failing-allocations.h"

#include <gtest/gtest.h>
#include <string>

#include <linux/if_link.h>
#include <linux/veth.h>

class NetlinkMessage : public testing::Test {
protected:
    // A failed assertion here keeps the test body from running with an empty connection.
    void SetUp() override { ASSERT_EQ(cv_netlink_open(Out(nl)), 0); }

    OwnedNetlinkMessage link(uint16_t type = RTM_NEWLINK) {
        OwnedNetlinkMessage m;
        EXPECT_EQ(cv_rtnl_message_new_link(nl.get(), Out(m), type, 1), 0);
        return m;
    }
    // A message as the kernel would send it.
    OwnedNetlinkMessage received(uint16_t type, uint16_t flags, const std::string &payload) {
        OwnedNetlinkMessage m;
        EXPECT_EQ(message_new_empty(nl.get(), Out(m)), 0);
        const size_t length = sizeof(nlmsghdr) + payload.size();
        // Allocated at exactly the length stated in the header, so reading beyond the last
        // attribute leaves the block.
        m->header = static_cast<nlmsghdr *>(malloc(length));
        *m->header = {static_cast<uint32_t>(length), type, flags, 7, 0};
        memcpy(m->header + 1, payload.data(), payload.size());
        // Seals the message as if it had arrived, which makes it readable.
        EXPECT_EQ(cv_netlink_message_rewind(m.get(), nl.get()), 0);
        return m;
    }
    // The stated length counts header and payload but not the padding: "lo" gives 6 in a text of 8
    // bytes. The result can itself serve as payload, which is how nested attributes are made.
    static std::string attribute(uint16_t type, const std::string &payload) {
        const rtattr header = {static_cast<uint16_t>(sizeof(rtattr) + payload.size()), type};
        std::string text(reinterpret_cast<const char *>(&header), sizeof header);
        text += payload;
        text.resize(RTA_ALIGN(text.size()));
        return text;
    }

    OwnedNetlink nl;
};

TEST_F(NetlinkMessage, WhatIsBuiltCanBeRead) {
    OwnedNetlinkMessage m = link();
    // Fifteen characters are the most an interface name can have, since the terminating zero takes
    // the sixteenth place.
    EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, "fifteen-letters"), 0);
    EXPECT_EQ(cv_netlink_message_append_u32(m.get(), IFLA_MTU, 1400), 0);
    // Longer than the 6 bytes of Ethernet, so the stated length has to be kept; the bytes not
    // listed are zero.
    const hw_addr_data infiniband = {20, {1, 2, 3, 4, 5, 6, 7, 8}};
    EXPECT_EQ(netlink_message_append_hw_addr(m.get(), IFLA_ADDRESS, &infiniband), 0);
    EXPECT_EQ(cv_netlink_message_open_container(m.get(), IFLA_LINKINFO), 0);
    // What may stand in the data depends on the kind of link. For "veth" it holds VETH_INFO_PEER,
    // which again takes the attributes of a link, such as the name below.
    EXPECT_EQ(cv_netlink_message_open_container_union(m.get(), IFLA_INFO_DATA, "veth"), 0);
    EXPECT_EQ(cv_netlink_message_open_container(m.get(), VETH_INFO_PEER), 0);
    EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, "peer"), 0);
    // Closes the peer, the data and the link information. The fourth attempt finds nothing open.
    for (int i = 0; i < 3; i++)
        EXPECT_EQ(cv_netlink_message_close_container(m.get()), 0);
    EXPECT_EQ(cv_netlink_message_close_container(m.get()), -EINVAL);
    // Both containers stay open, and rewinding has to accept that.
    EXPECT_EQ(cv_netlink_message_open_container(m.get(), IFLA_AF_SPEC), 0);
    EXPECT_EQ(cv_netlink_message_open_container(m.get(), AF_INET6), 0);
    EXPECT_EQ(cv_netlink_message_append_u8(m.get(), IFLA_INET6_ADDR_GEN_MODE, 1), 0);

    uint32_t number;
    EXPECT_EQ(cv_netlink_message_read_u32(m.get(), IFLA_MTU, &number), -EPERM) << "not sealed";
    ASSERT_EQ(cv_netlink_message_rewind(m.get(), nl.get()), 0);
    EXPECT_EQ(cv_netlink_message_append_u32(m.get(), IFLA_MTU, 1), -EPERM);

    const char *text;
    EXPECT_EQ(cv_netlink_message_read_u32(m.get(), IFLA_MTU, &number), 0);
    EXPECT_EQ(number, 1400u);
    hw_addr_data address;
    EXPECT_EQ(netlink_message_read_hw_addr(m.get(), IFLA_ADDRESS, &address), 0);
    EXPECT_EQ(hw_addr_compare(&address, &infiniband), 0);
    // An attribute that is known but absent gives -ENODATA, while one read as the wrong type gives
    // -EINVAL.
    EXPECT_EQ(cv_netlink_message_read_string(m.get(), IFLA_QDISC, &text), -ENODATA);
    EXPECT_EQ(cv_netlink_message_read_string(m.get(), IFLA_MTU, &text), -EINVAL);
    // Reading looks in the container entered last, so IFLA_IFNAME now means the peer's name. After
    // the rewind below, the same call finds the outer one again.
    EXPECT_EQ(cv_netlink_message_enter_container(m.get(), IFLA_LINKINFO), 0);
    EXPECT_EQ(cv_netlink_message_enter_container(m.get(), IFLA_INFO_DATA), 0);
    EXPECT_EQ(cv_netlink_message_enter_container(m.get(), VETH_INFO_PEER), 0);
    EXPECT_EQ(cv_netlink_message_read_string(m.get(), IFLA_IFNAME, &text), 0);
    EXPECT_STREQ(text, "peer");
    // The message is sealed already, so this merely goes back to the start and needs no
    // connection.
    ASSERT_EQ(cv_netlink_message_rewind(m.get(), nullptr), 0);
    EXPECT_EQ(cv_netlink_message_read_string(m.get(), IFLA_IFNAME, &text), 0);
    EXPECT_STREQ(text, "fifteen-letters");
    EXPECT_EQ(cv_netlink_message_exit_container(m.get()), -EINVAL);
}

TEST_F(NetlinkMessage, RefusesWhatTheProtocolDoesNotHave) {
    OwnedNetlinkMessage m = link();
    // Compared after the refusals, to show that none of them left a partly written attribute.
    const uint32_t length = m->header->nlmsg_len;
    // Sixteen characters leave no room for the terminating zero. Alternative names may have 127,
    // as the last step for this message shows, and 128 are too many.
    EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, "sixteen--letters"), -EINVAL);
    EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_ALT_IFNAME, std::string(128, 'a').c_str()),
              -EINVAL);
    EXPECT_EQ(cv_netlink_message_append_u32(m.get(), IFLA_IFNAME, 1), -EINVAL);
    // An attribute without a rule for it gives -EOPNOTSUPP, whereas a known one used with the
    // wrong type gives -EINVAL.
    EXPECT_EQ(cv_netlink_message_append_u32(m.get(), IFLA_COST, 1), -EOPNOTSUPP);
    EXPECT_EQ(cv_netlink_message_open_container(m.get(), IFLA_MTU), -EINVAL);
    // IFLA_LINKINFO is a container, but its contents don't depend on a kind.
    EXPECT_EQ(cv_netlink_message_open_container_union(m.get(), IFLA_LINKINFO, "veth"), -EINVAL);
    const in_addr address = {};
    EXPECT_EQ(cv_netlink_message_append_in_addr(m.get(), IFLA_ADDRESS, &address), -EINVAL);
    const std::string large(8000, 'x');
    EXPECT_EQ(cv_netlink_message_append_data(m.get(), IFLA_IFALIAS, large.data(), large.size()), -ENOBUFS);
    EXPECT_EQ(m->header->nlmsg_len, length) << "refusals leave no trace";
    EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_ALT_IFNAME, std::string(127, 'a').c_str()), 0);

    OwnedNetlinkMessage route;
    ASSERT_EQ(cv_rtnl_message_new_route(nl.get(), Out(route), RTM_NEWROUTE, AF_INET, 0), 0);
    EXPECT_EQ(cv_netlink_message_open_container(route.get(), RTA_ENCAP), -EOPNOTSUPP) << "contents unknown";
}

TEST_F(NetlinkMessage, NestsUpToTheLimit) {
    OwnedNetlinkMessage m = link();
    // Starts at 1 because the message itself takes up one level. Arrays and containers share the
    // limit, and a refused opening leaves the innermost level usable for the append below.
    for (unsigned i = 1; i < NETLINK_CONTAINER_DEPTH; i++)
        ASSERT_EQ(cv_netlink_message_open_array(m.get(), 1), 0);
    EXPECT_EQ(cv_netlink_message_open_array(m.get(), 1), -ERANGE);
    EXPECT_EQ(cv_netlink_message_open_container(m.get(), IFLA_LINKINFO), -ERANGE);
    ASSERT_EQ(cv_netlink_message_append_u32(m.get(), IFLA_MTU, 5), 0);
    ASSERT_EQ(cv_netlink_message_rewind(m.get(), nl.get()), 0);
    // Has to enter as many levels as were opened, since the number was written in the innermost
    // one.
    for (unsigned i = 1; i < NETLINK_CONTAINER_DEPTH; i++)
        ASSERT_EQ(cv_netlink_message_enter_array(m.get(), 1), 0);
    uint32_t mtu;
    EXPECT_EQ(cv_netlink_message_read_u32(m.get(), IFLA_MTU, &mtu), 0);
    EXPECT_EQ(cv_netlink_message_enter_array(m.get(), 1), -EINVAL);
}

TEST_F(NetlinkMessage, TakesAnArrayBack) {
    OwnedNetlinkMessage m = link();
    ASSERT_EQ(cv_netlink_message_open_container(m.get(), IFLA_PROP_LIST), 0);
    ASSERT_EQ(cv_netlink_message_append_string(m.get(), IFLA_ALT_IFNAME, "first"), 0);
    // Taken before the array begins, so cancelling has to remove its header as well as its
    // contents.
    const uint32_t length = m->header->nlmsg_len;
    ASSERT_EQ(cv_netlink_message_open_array(m.get(), 1), 0);
    ASSERT_EQ(cv_netlink_message_append_string(m.get(), IFLA_ALT_IFNAME, "lost"), 0);
    EXPECT_EQ(cv_netlink_message_cancel_array(m.get()), 0);
    EXPECT_EQ(m->header->nlmsg_len, length);
    // The property list is still open, but it was not opened as an array and can't be taken back
    // this way. The names below therefore still go into it.
    EXPECT_EQ(cv_netlink_message_cancel_array(m.get()), -EINVAL);
    const char *const more[] = {"second", "third", nullptr};
    EXPECT_EQ(cv_netlink_message_append_strv(m.get(), IFLA_ALT_IFNAME, more), 0);
    ASSERT_EQ(cv_netlink_message_rewind(m.get(), nl.get()), 0);
    OwnedStrings names;
    ASSERT_EQ(cv_netlink_message_read_strv(m.get(), IFLA_PROP_LIST, IFLA_ALT_IFNAME, Out(names)), 0);
    EXPECT_STREQ(strv_join(names.get(), " ").get(), "first second third");
}

TEST_F(NetlinkMessage, DistrustsWhatItReads) {
    // The lengths are given because the zero bytes would otherwise end the texts. A zeroed
    // ifinfomsg stands before the attributes, as in a real link message.
    const std::string header(sizeof(ifinfomsg), 0), one("\1\0\0\0", 4), two("\2\0\0\0", 4);
    const auto with = [&](const std::string &attributes) {
        return received(RTM_NEWLINK, 0, header + attributes);
    };
    uint32_t number = 0;
    const char *text;

    OwnedNetlinkMessage m = with(attribute(IFLA_MTU, one) + attribute(IFLA_MTU, two));
    EXPECT_EQ(cv_netlink_message_read_u32(m.get(), IFLA_MTU, &number), 0);
    EXPECT_EQ(number, 2u) << "of repeated ones the last counts";

    // The flag is part of the type field and must not hide the attribute. It says that the value
    // is in network order, so the bytes 1, 0, 0, 0 are read as 0x01000000. The queue length has
    // two bytes instead of four, and the name lacks its terminating zero.
    m = with(attribute(IFLA_MTU | NLA_F_NET_BYTEORDER, one) + attribute(IFLA_TXQLEN, "ab") +
             attribute(IFLA_IFNAME, "lo"));
    EXPECT_EQ(cv_netlink_message_read_u32(m.get(), IFLA_MTU, &number), 0);
    EXPECT_EQ(number, 0x01000000u);
    EXPECT_EQ(cv_netlink_message_read_u32(m.get(), IFLA_TXQLEN, &number), -EIO);
    EXPECT_EQ(cv_netlink_message_read_string(m.get(), IFLA_IFNAME, &text), -EIO) << "no end";
    char *copy = nullptr;
    // A copy can be given its own end, so the name that was refused above is accepted here.
    EXPECT_EQ(cv_netlink_message_read_string_strdup(m.get(), IFLA_IFNAME, &copy), 0);
    EXPECT_STREQ(OwnedString(copy).get(), "lo");

    // An attribute that claims more than there is
    std::string cut = attribute(IFLA_MTU, one) + attribute(IFLA_TXQLEN, two);
    // Both attributes take 8 bytes. Of the second, 6 remain though it claims 8, so it is dropped
    // while the one before it stays.
    cut.resize(cut.size() - 2);
    m = with(cut);
    uint16_t highest;
    EXPECT_EQ(cv_netlink_message_get_max_attribute(m.get(), &highest), 0);
    EXPECT_EQ(highest, IFLA_MTU);

    // Names in a list end with their attributes.
    m = with(attribute(IFLA_PROP_LIST, attribute(IFLA_ALT_IFNAME, "ab") + attribute(IFLA_ALT_IFNAME, "cd")));
    OwnedStrings names;
    EXPECT_EQ(cv_netlink_message_read_strv(m.get(), IFLA_PROP_LIST, IFLA_ALT_IFNAME, Out(names)), 0);
    EXPECT_STREQ(strv_join(names.get(), " ").get(), "ab cd");
}

TEST_F(NetlinkMessage, FindsWhatTheKernelSaysAboutErrors) {
    const int error = -EINVAL;
    // The length of 4 includes the terminating zero, without which reading the text would fail.
    const std::string reason = attribute(NLMSGERR_ATTR_MSG, std::string("why", 4));
    // Builds an error reply: the errno, the header of the refused request with the length given in
    // request, and then rest.
    const auto refusal = [&](uint16_t flags, uint32_t request, const std::string &rest) {
        nlmsgerr head = {error, {request, RTM_NEWLINK, 0, 7, 0}};
        return received(NLMSG_ERROR, flags, std::string(reinterpret_cast<char *>(&head), sizeof head) + rest);
    };
    // Returns a copy, because the messages passed in below are temporaries. "-" stands for no
    // text.
    const auto text_of = [](const OwnedNetlinkMessage &m) {
        const char *text;
        return cv_netlink_message_read_string(m.get(), NLMSGERR_ATTR_MSG, &text) < 0 ? std::string("-")
                                                                                     : text;
    };
    const std::string echoed(16, 'e');
    // With NLM_F_CAPPED the kernel leaves out the request's payload, so the attributes follow at
    // once. Without it they come after the echoed part: a request of 32 bytes less its header of
    // 16 leaves 16 to skip, as in the next line.
    EXPECT_EQ(text_of(refusal(NLM_F_ACK_TLVS | NLM_F_CAPPED, 32, reason)), "why");
    EXPECT_EQ(text_of(refusal(NLM_F_ACK_TLVS, 32, echoed + reason)), "why");
    // Without NLM_F_ACK_TLVS what follows is not taken for attributes, even if it looks like them.
    EXPECT_EQ(text_of(refusal(0, 16, reason)), "-");
    EXPECT_EQ(text_of(refusal(NLM_F_ACK_TLVS, 32, "")), "-");
    EXPECT_EQ(text_of(refusal(NLM_F_ACK_TLVS, UINT32_MAX, reason)), "-") << "longer than the message";
    EXPECT_EQ(cv_netlink_message_get_errno(refusal(0, 16, "").get()), -EINVAL);
}

TEST_F(NetlinkMessage, DumpsOnlyWhatCanBeListed) {
    EXPECT_EQ(cv_netlink_message_set_request_dump(link(RTM_NEWLINK).get(), true), -EINVAL);
    OwnedNetlinkMessage m = link(RTM_GETLINK);
    EXPECT_EQ(cv_netlink_message_set_request_dump(m.get(), true), 0);
    // NLM_F_DUMP consists of two bits. Both must go when it is taken back, and the other flags
    // must stay.
    EXPECT_EQ(m->header->nlmsg_flags, NLM_F_REQUEST | NLM_F_ACK | NLM_F_DUMP);
    EXPECT_EQ(cv_netlink_message_set_request_dump(m.get(), false), 0);
    EXPECT_EQ(m->header->nlmsg_flags, NLM_F_REQUEST | NLM_F_ACK);
}

TEST_F(NetlinkMessage, SurvivesWithoutMemory) {
    // A pass in which an allocation failed must end with -ENOMEM, and one without a failure must
    // succeed. The first error skips the remaining steps, so it is the one compared. The message
    // is released after each pass, also when half built.
    for (FailingAllocation nth; nth.again();) {
        OwnedNetlinkMessage m;
        int r = cv_rtnl_message_new_link(nl.get(), Out(m), RTM_NEWLINK, 1);
        if (r >= 0)
            r = cv_netlink_message_open_container(m.get(), IFLA_PROP_LIST);
        if (r >= 0)
            r = cv_netlink_message_append_string(m.get(), IFLA_ALT_IFNAME, "a-name-that-needs-more-room");
        if (r >= 0)
            r = cv_netlink_message_rewind(m.get(), nl.get());
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
    }
}

// Every kind of object: what its constructor takes and which flags it sets.
TEST_F(NetlinkMessage, RouteMessagesBeginAsTheKernelWants) {
    // Puts the result into one number: the error if there was one, otherwise the flags.
    const auto flags = [](int r, const OwnedNetlinkMessage &m) { return r < 0 ? r : m->header->nlmsg_flags; };
    OwnedNetlinkMessage m;
    cv_netlink *const c = nl.get();
// A GNU statement expression, whose value is that of its last statement. The same m serves all
// these calls, so after a failure it is not looked at.
#define FLAGS(call, ...)                                                                                     \
    ({                                                                                                       \
        const int r = cv_rtnl_message_new_##call(c, Out(m), __VA_ARGS__);                                    \
        flags(r, m);                                                                                         \
    })
    // 0x605 is NLM_F_REQUEST (1), NLM_F_ACK (4), NLM_F_EXCL (0x200) and NLM_F_CREATE (0x400): make
    // it, but fail if it exists. The next line adds NLM_F_APPEND (0x800).
    EXPECT_EQ(FLAGS(link, RTM_NEWLINK, 0), 0x605);
    EXPECT_EQ(FLAGS(link, RTM_NEWLINKPROP, 1), 0xe05);
    EXPECT_EQ(FLAGS(link, RTM_NEWADDR, 1), -EINVAL);
    // A query may leave the interface at 0, while a new address, in the next line, needs one.
    EXPECT_EQ(FLAGS(addr, RTM_GETADDR, 0, AF_UNSPEC), 0x005);
    EXPECT_EQ(FLAGS(addr, RTM_NEWADDR, 0, AF_INET), -EINVAL);
    // An update has NLM_F_REPLACE (0x100) and no NLM_F_CREATE.
    EXPECT_EQ(FLAGS(addr_update, 1, AF_INET), 0x105);
    EXPECT_EQ(FLAGS(route, RTM_NEWROUTE, AF_INET, 3), 0xc05);
    EXPECT_EQ(FLAGS(route, RTM_NEWROUTE, AF_UNSPEC, 3), -EINVAL);
    EXPECT_EQ(FLAGS(route, RTM_GETROUTE, AF_UNSPEC, 0), 0x005);
    EXPECT_EQ(FLAGS(nexthop, RTM_GETNEXTHOP, AF_BRIDGE, 0), 0x005);
    // Deletion takes neither a family nor a value in the last place; the two calls have one of
    // these each.
    EXPECT_EQ(FLAGS(nexthop, RTM_DELNEXTHOP, AF_INET, 0), -EINVAL);
    EXPECT_EQ(FLAGS(nexthop, RTM_DELNEXTHOP, AF_UNSPEC, 1), -EINVAL);
    // An entry for a bridge is appended beside others, 0xc05, whereas one for IPv4 replaces what
    // is there, 0x505.
    EXPECT_EQ(FLAGS(neigh, RTM_NEWNEIGH, 1, AF_BRIDGE), 0xc05);
    EXPECT_EQ(FLAGS(neigh, RTM_NEWNEIGH, 1, AF_INET), 0x505);
    EXPECT_EQ(FLAGS(addrlabel, RTM_NEWADDRLABEL, 1, AF_INET6), 0x605);
    EXPECT_EQ(FLAGS(routing_policy_rule, RTM_NEWRULE, AF_INET), 0x605);
    EXPECT_EQ(FLAGS(traffic_control, RTM_NEWTCLASS, 1, 2, 3), 0x605);
    EXPECT_EQ(FLAGS(traffic_control, 39, 1, 2, 3), -EINVAL);
    EXPECT_EQ(FLAGS(mdb, RTM_NEWMDB, 1), 0x605);
#undef FLAGS
}

TEST_F(NetlinkMessage, RouteHeadersKeepTheirBounds) {
    OwnedNetlinkMessage route, label, gateway;
    ASSERT_EQ(cv_rtnl_message_new_route(nl.get(), Out(route), RTM_NEWROUTE, AF_INET, 3), 0);
    uint8_t length;
    EXPECT_EQ(cv_rtnl_message_route_set_dst_prefixlen(route.get(), 32), 0);
    // The bound follows from the family: an IPv4 address has 32 bits. The refused value leaves the
    // 32 in place.
    EXPECT_EQ(cv_rtnl_message_route_set_dst_prefixlen(route.get(), 33), -ERANGE);
    EXPECT_EQ(cv_rtnl_message_route_get_dst_prefixlen(route.get(), &length), 0);
    EXPECT_EQ(length, 32);
    EXPECT_EQ(cv_rtnl_message_addr_get_prefixlen(route.get(), &length), -EINVAL) << "another kind";
    ASSERT_EQ(cv_rtnl_message_new_route(nl.get(), Out(route), RTM_GETROUTE, AF_UNSPEC, 0), 0);
    // Without a family there is no address size to compare with, so even 200 is accepted.
    EXPECT_EQ(cv_rtnl_message_route_set_src_prefixlen(route.get(), 200), 0);

    ASSERT_EQ(cv_rtnl_message_new_addrlabel(nl.get(), Out(label), RTM_NEWADDRLABEL, 1, AF_INET), 0);
    // More than the 128 bits of an IPv6 address.
    EXPECT_EQ(cv_rtnl_message_addrlabel_set_prefixlen(label.get(), 129), -ERANGE);
    ASSERT_EQ(cv_rtnl_message_new_nexthop(nl.get(), Out(gateway), RTM_GETNEXTHOP, AF_INET, 0), 0);
    // The message asks for next hops, and a question has no flags to set.
    EXPECT_EQ(cv_rtnl_message_nexthop_set_flags(gateway.get(), 1), -EINVAL);
    EXPECT_EQ(cv_rtnl_message_link_set_flags(link().get(), 1, 0), -EINVAL);

    int family;
    EXPECT_EQ(cv_rtnl_message_get_family(gateway.get(), &family), 0);
    EXPECT_EQ(family, AF_INET);
    // The label was made with a family, but this getter doesn't serve its kind of message.
    EXPECT_EQ(cv_rtnl_message_get_family(label.get(), &family), -EOPNOTSUPP);
}
