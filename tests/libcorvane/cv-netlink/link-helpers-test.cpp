/*
 * Checks two groups of helpers: those that name, configure and look up interfaces, tried on a live
 * kernel, and those that read or grow raw route attributes, tried on memory alone. The kernel
 * cases run in a network namespace of their own, where new_bridge opens the connection on first
 * use and returns the index that later calls take. Within a case the steps build on the names left
 * by earlier ones, so their order matters. The next-hop cases gather records in a string, hand a
 * copy to the reader and compare a text made from the result.
 */
#include "libcorvane/cv-netlink/link-helpers.h"

#include "basic/collections/hash-containers.h"
#include "basic/text/string-vector.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-netlink/route-messages.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <net/if.h>
#include <string>

#include <linux/if_link.h>

namespace {

// Opens nl when it is still empty, so the first call in a case makes the connection and later ones
// share it. IFLA_LINKINFO is still open when the message is sent, so sending has to cope with
// that. if_nametoindex returns 0 if the bridge was not made.
int new_bridge(OwnedNetlink &nl, const char *name) {
    OwnedNetlinkMessage m;
    if (!nl) {
        EXPECT_EQ(cv_netlink_open(Out(nl)), 0);
    }
    EXPECT_EQ(cv_rtnl_message_new_link(nl.get(), Out(m), RTM_NEWLINK, 0), 0);
    EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, name), 0);
    EXPECT_EQ(cv_netlink_message_open_container(m.get(), IFLA_LINKINFO), 0);
    EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_INFO_KIND, "bridge"), 0);
    EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, nullptr), 1);
    return static_cast<int>(if_nametoindex(name));
}

// Joins the names in the order in which the helper returns them, so the expected texts check the
// order as well.
std::string alternative_names(OwnedNetlink &nl, int ifindex) {
    OwnedStrings names;
    EXPECT_EQ(rtnl_get_link_alternative_names(InOut(nl), ifindex, Out(names)), 0);
    return strv_join(names.get(), " ").get();
}

const Isolation own_network = {.namespaces = CLONE_NEWNET};

} // namespace

TEST(LinkHelpers, KeepNamesConsistent) {
    run_isolated(own_network, [] {
        OwnedNetlink nl;
        const int first = new_bridge(nl, "first"), second = new_bridge(nl, "second");
        // Of the five names two are left: "renamed" becomes the main name, the second "zulu" is a
        // duplicate, and "a/b" cannot name an interface because of its slash. None of these makes
        // the call fail.
        EXPECT_EQ(rtnl_set_link_name(InOut(nl), first, "renamed",
                                     strv_new("zulu", "renamed", "alpha", "zulu", "a/b").get()),
                  0);
        EXPECT_EQ(static_cast<int>(if_nametoindex("renamed")), first);
        EXPECT_EQ(alternative_names(nl, first), "alpha zulu");

        EXPECT_EQ(rtnl_set_link_name(InOut(nl), first, "alpha", nullptr), 0)
            << "was an alternative until now";
        EXPECT_EQ(static_cast<int>(if_nametoindex("alpha")), first);
        EXPECT_EQ(alternative_names(nl, first), "zulu");

        // One that another link has doesn't keep the others out.
        EXPECT_EQ(rtnl_set_link_name(InOut(nl), second, nullptr, strv_new("bravo", "zulu", "yankee").get()),
                  0);
        EXPECT_EQ(alternative_names(nl, second), "bravo yankee");
        // A main name that is taken is an error, whereas a taken alternative name was passed over
        // above.
        EXPECT_EQ(rtnl_set_link_name(InOut(nl), second, "alpha", nullptr), -EEXIST);
        EXPECT_EQ(rtnl_set_link_name(InOut(nl), second, "", strv_new("x").get()), -EINVAL);
        EXPECT_EQ(rtnl_set_link_name(InOut(nl), second, "", nullptr), 0);

        // Adds to the names already there: once bravo and yankee are deleted below, by-name is
        // what remains.
        EXPECT_EQ(rtnl_set_link_alternative_names_by_ifname(InOut(nl), "second", strv_new("by-name").get()),
                  0);
        EXPECT_EQ(rtnl_delete_link_alternative_names(InOut(nl), second, strv_new("bravo", "yankee").get()),
                  0);
        EXPECT_EQ(alternative_names(nl, second), "by-name");

        char *name = nullptr;
        // Works without a connection from the caller. The index is the return value, and the main
        // name comes back as a string the caller must free.
        EXPECT_EQ(rtnl_resolve_link_alternative_name(nullptr, "by-name", &name), second);
        EXPECT_STREQ(OwnedString(name).get(), "second");
        EXPECT_EQ(rtnl_resolve_interface(InOut(nl), "second"), second);
        EXPECT_EQ(rtnl_resolve_interface(InOut(nl), "by-name"), second);
        // A number is taken as an index without asking whether such an interface exists. A
        // well-formed name without an interface gives -ENODEV, an impossible one -EINVAL.
        EXPECT_EQ(rtnl_resolve_interface(nullptr, "12345"), 12345);
        EXPECT_EQ(rtnl_resolve_interface(InOut(nl), "nobody"), -ENODEV);
        EXPECT_EQ(rtnl_resolve_interface(InOut(nl), "a/b"), -EINVAL);
    });
}

TEST(LinkHelpers, SetAndReadProperties) {
    run_isolated(own_network, [] {
        OwnedNetlink nl;
        const int ifindex = new_bridge(nl, "bridge");
        const hw_addr_data address = {6, {2, 3, 4, 5, 6, 7}};
        // The 0 before the 1400 sets the queue length to 0, as read back below. UINT32_MAX in that
        // place, as in the next call, leaves it alone.
        EXPECT_EQ(rtnl_set_link_properties(InOut(nl), ifindex, "an alias", &address, 0, 0, 0, 1400, 0, 0), 0);
        EXPECT_EQ(rtnl_set_link_properties(InOut(nl), 9999, nullptr, nullptr, 0, 0, UINT32_MAX, 0, 0, 0), 0)
            << "nothing to change, nothing to ask";

        OwnedNetlinkMessage question, reply;
        ASSERT_EQ(cv_rtnl_message_new_link(nl.get(), Out(question), RTM_GETLINK, ifindex), 0);
        ASSERT_EQ(cv_netlink_call(nl.get(), question.get(), 0, Out(reply)), 1);
        uint32_t mtu, queue;
        const char *alias;
        EXPECT_EQ(cv_netlink_message_read_u32(reply.get(), IFLA_MTU, &mtu), 0);
        EXPECT_EQ(cv_netlink_message_read_u32(reply.get(), IFLA_TXQLEN, &queue), 0);
        EXPECT_EQ(cv_netlink_message_read_string(reply.get(), IFLA_IFALIAS, &alias), 0);
        EXPECT_EQ(mtu, 1400u);
        EXPECT_EQ(queue, 0u);
        EXPECT_STREQ(alias, "an alias");

        char *kind = nullptr;
        hw_addr_data found, permanent;
        unsigned short type;
        EXPECT_EQ(rtnl_get_link_info(InOut(nl), ifindex, &type, nullptr, &kind, &found, &permanent), 0);
        EXPECT_EQ(type, 1);
        EXPECT_STREQ(OwnedString(kind).get(), "bridge");
        EXPECT_EQ(hw_addr_compare(&found, &address), 0);
        EXPECT_EQ(permanent.length, 0u);
        // Loopback has no kind, so the pointer must be overwritten with null; it still holds the
        // address of the string freed above.
        EXPECT_EQ(rtnl_get_link_info(InOut(nl), 1, nullptr, nullptr, &kind, nullptr, nullptr), 0);
        EXPECT_EQ(kind, nullptr);
        EXPECT_EQ(rtnl_get_link_info(InOut(nl), 9999, &type, nullptr, nullptr, nullptr, nullptr), -ENODEV);
    });
}

// What the kernel sends for a route with several next hops, built with the helpers for attributes.
class NextHops : public testing::Test {
protected:
    // Appends one record: the 8-byte header and, if a type is given, one padded attribute. An IPv4
    // gateway gives 8 + 8 = 16 bytes. The header is written last because it holds the final size
    // and resizing may move the data.
    void add(int ifindex, uint16_t type = 0, const std::string &gateway = {}) {
        std::string record(sizeof(rtnexthop), 0);
        if (type != 0) {
            record.resize(sizeof(rtnexthop) + RTA_SPACE(gateway.size()));
            rtattr_append_attribute_internal(reinterpret_cast<rtattr *>(record.data() + sizeof(rtnexthop)),
                                             type, gateway.data(), gateway.size());
        }
        *reinterpret_cast<rtnexthop *>(record.data()) = {static_cast<unsigned short>(record.size()), 0, 4,
                                                         ifindex};
        records += record;
    }
    // Writes each hop as index/family/weight, so one text shows values and order; family 0 means
    // no gateway.
    int read(int family, size_t size) {
        const OwnedBlock<void> exact(
            memdup(records.data(), size)); // so that reading beyond the end is noticed
        found.clear();
        OwnedOrderedSet hops;
        const int r = rtattr_read_nexthop(static_cast<rtnexthop *>(exact.get()), size, family, Out(hops));
        for (const MultipathNexthop *hop : values<MultipathNexthop>(hops))
            found += std::to_string(hop->ifindex) + "/" + std::to_string(hop->gateway.family) + "/" +
                     std::to_string(hop->weight) + " ";
        return r;
    }
    std::string records, found;
};

TEST_F(NextHops, AreReadInOrder) {
    const std::string ipv4(4, 1), ipv6(16, 2), via = std::string("\12\0", 2) + ipv6;
    add(7, RTA_GATEWAY, ipv4);
    add(3);
    add(5, RTA_VIA, via);
    EXPECT_EQ(read(AF_INET, records.size()), 0);
    EXPECT_EQ(found, "7/2/4 3/0/4 5/10/4 ");
    // The records take 16 + 8 + 32 = 56 bytes. With 52, the last claims 32 where 28 remain. The 4
    // bytes tried next don't even hold a header.
    EXPECT_EQ(read(AF_INET, records.size() - 4), -EBADMSG) << "the last one is cut";
    EXPECT_EQ(read(AF_INET, 4), -EBADMSG);
    EXPECT_EQ(read(AF_INET6, records.size()), -EBADMSG) << "the address is too short";

    // RTA_VIA carries a two-byte family before the address, and the address must have the length
    // of that family, not of the route's.
    for (const auto &[family, type, gateway, expected] :
         std::initializer_list<std::tuple<int, uint16_t, std::string, int>>{
             {AF_INET6, RTA_GATEWAY, ipv6, 0},
             {AF_INET6, RTA_VIA, via, -EINVAL},
             {AF_INET, RTA_VIA, std::string("\2\0", 2) + ipv6, -EBADMSG},
             {AF_INET, RTA_VIA, std::string("\12\0", 2) + ipv4, -EBADMSG}}) {
        records.clear();
        add(1, type, gateway);
        EXPECT_EQ(read(family, records.size()), expected) << family << " " << type;
    }
}

TEST(AttributeLists, GrowInPlace) {
    OwnedBlock<rtattr> list(static_cast<rtattr *>(malloc(sizeof(rtattr))));
    *list = {sizeof(rtattr), RTA_MULTIPATH};
    EXPECT_EQ(rtattr_append_attribute(InOut(list), 1, "abcde", 5), 0);
    EXPECT_EQ(rtattr_append_attribute(InOut(list), 2, nullptr, 3), 0);
    // 4 for the list's own header, 4 + 5 padded to 12, and 4 + 3 padded to 8. The lengths inside,
    // 9 and 7, leave the padding out, and null data yields zeros.
    EXPECT_EQ(list->rta_len, 4 + 12 + 8);
    EXPECT_EQ(memcmp(list.get() + 1, "\11\0\1\0abcde\0\0\0\7\0\2\0\0\0\0", 20), 0);
    const std::string large(4096, 'x');
    EXPECT_EQ(rtattr_append_attribute(InOut(list), 1, large.data(), large.size()), -ENOBUFS);
    EXPECT_EQ(list->rta_len, 24);
}
