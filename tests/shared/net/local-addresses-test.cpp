/*
 * Tests the setup of the loopback interface and the lists of local addresses, gateways and
 * outgoing addresses against real kernel tables. Each test enters a network namespace of its own,
 * which starts with nothing but a loopback interface that is down. A helper class then adds a
 * bridge, addresses and default routes over netlink, and a function turns each list into one line
 * of text. Order, duplicates and priorities can so be compared as strings.
 */
#include "shared/net/local-addresses.h"

#include "basic/io/descriptor.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "libcorvane/cv-netlink/route-messages.h"
#include "tests/support/isolated-case.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

#include <linux/capability.h>
#include <linux/if_link.h>

namespace {

// A network of its own with a bridge that has addresses and default routes.
class LocalNetwork {
public:
    // Must run after the namespace was entered: a netlink socket stays with the network it was
    // opened in.
    LocalNetwork() {
        EXPECT_EQ(cv_netlink_open(Out(nl_)), 0);
        OwnedNetlinkMessage m;
        EXPECT_EQ(cv_rtnl_message_new_link(nl_.get(), Out(m), RTM_NEWLINK, 0), 0);
        EXPECT_EQ(cv_rtnl_message_link_set_flags(m.get(), IFF_UP, IFF_UP), 0);
        EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, "bridge"), 0);
        // The kernel expects the kind of a new interface nested inside the link info, not beside
        // the name.
        EXPECT_EQ(cv_netlink_message_open_container(m.get(), IFLA_LINKINFO), 0);
        EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_INFO_KIND, "bridge"), 0);
        call(m);
        // The index exists only once the kernel has made the interface, so it is asked for after
        // the call.
        ifindex = static_cast<int>(if_nametoindex("bridge"));
    }

    void address(const char *text, uint8_t prefixlen, bool deprecated = false) {
        OwnedNetlinkMessage m;
        in_addr_union address;
        const int family = parse(text, &address);
        EXPECT_EQ(cv_rtnl_message_new_addr(nl_.get(), Out(m), RTM_NEWADDR, ifindex, family), 0);
        EXPECT_EQ(cv_rtnl_message_addr_set_prefixlen(m.get(), prefixlen), 0);
        EXPECT_EQ(netlink_message_append_in_addr_union(m.get(), IFA_LOCAL, family, &address), 0);
        if (deprecated) {
            // A preferred lifetime of 0 deprecates the address at once, while the largest valid
            // lifetime keeps it from expiring.
            const ifa_cacheinfo lifetimes = {
                .ifa_prefered = 0, .ifa_valid = UINT32_MAX, .cstamp = 0, .tstamp = 0};
            EXPECT_EQ(cv_netlink_message_append_cache_info(m.get(), IFA_CACHEINFO, &lifetimes), 0);
        }
        call(m);
    }

    // The first gateway decides the family, so the list must not be empty. One gateway is written
    // as a plain route; otherwise exactly two are read, and both have to be IPv4.
    void default_route(uint32_t priority, std::initializer_list<const char *> gateways) {
        OwnedNetlinkMessage m;
        in_addr_union address;
        const int family = parse(*gateways.begin(), &address);
        EXPECT_EQ(cv_rtnl_message_new_route(nl_.get(), Out(m), RTM_NEWROUTE, family, RTPROT_STATIC), 0);
        EXPECT_EQ(cv_rtnl_message_route_set_type(m.get(), RTN_UNICAST), 0);
        EXPECT_EQ(cv_rtnl_message_route_set_table(m.get(), RT_TABLE_MAIN), 0);
        EXPECT_EQ(cv_netlink_message_append_u32(m.get(), RTA_PRIORITY, priority), 0);
        if (gateways.size() == 1) {
            EXPECT_EQ(cv_netlink_message_append_u32(m.get(), RTA_OIF, static_cast<uint32_t>(ifindex)), 0);
            EXPECT_EQ(netlink_message_append_in_addr_union(m.get(), RTA_GATEWAY, family, &address), 0);
        } else {
            // Laid out as the kernel reads it: 8 bytes for the hop, 4 for the attribute's head and
            // 4 for the address. That makes 16 without padding, so the array can be sent as it is.
            struct {
                rtnexthop hop;
                rtattr attribute;
                in_addr gateway;
            } hops[2];
            for (int i = 0; i < 2; i++) {
                // The hop's length covers its attribute too, 16 bytes; the attribute's own length
                // is 4 + 4 = 8.
                hops[i] = {{sizeof hops[i], 0, 0, ifindex}, {8, RTA_GATEWAY}, {}};
                inet_pton(AF_INET, gateways.begin()[i], &hops[i].gateway);
            }
            EXPECT_EQ(cv_netlink_message_append_data(m.get(), RTA_MULTIPATH, hops, sizeof hops), 0);
        }
        call(m);
    }

    int ifindex;

private:
    static int parse(const char *text, in_addr_union *ret) {
        int family;
        EXPECT_EQ(in_addr_from_string_auto(text, &family, ret), 0);
        return family;
    }
    // The tests rely on the change having been made, so a missing reply counts as a failure as
    // well as an error does.
    void call(const OwnedNetlinkMessage &m) { EXPECT_EQ(cv_netlink_call(nl_.get(), m.get(), 0, nullptr), 1); }

    OwnedNetlink nl_;
};

// Gives each entry as its address, "@" and the priority unless that is 0, and a space, or the
// error's text if the question failed. The expected strings therefore end in a space.
std::string answer(int (*ask)(cv_netlink *, int, int, LocalAddress **), int ifindex = 0,
                   int family = AF_UNSPEC) {
    OwnedBlock<LocalAddress> list;
    const int count = ask(nullptr, ifindex, family, Out(list));
    if (count < 0)
        return strerror(-count);
    // An empty answer must come without a list, and a list never without entries.
    EXPECT_EQ(count == 0, !list);
    std::string texts;
    for (int i = 0; i < count; i++) {
        char text[INET6_ADDRSTRLEN] = {};
        inet_ntop(list[i].family, &list[i].address, text, sizeof text);
        texts += text + (list[i].priority ? "@" + std::to_string(list[i].priority) : "") + " ";
    }
    return texts;
}

const Isolation own_network = {.namespaces = CLONE_NEWNET};

} // namespace

TEST(LoopbackSetup, BringsAddressesUp) {
    run_isolated(own_network, [] {
        // Index 1 is the loopback interface, which has no addresses while it is down.
        EXPECT_EQ(answer(local_addresses, 1), "");
        EXPECT_EQ(loopback_setup(), 0);
        EXPECT_EQ(answer(local_addresses, 1), "127.0.0.1 ::1 ");
        EXPECT_EQ(answer(local_addresses), "") << "no other host could use them";
        EXPECT_EQ(answer(local_outbounds), "");
        EXPECT_EQ(loopback_setup(), 0) << "again";

        // Without the right to change it, a loopback interface that is up is good enough.
        __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
        // Version 3 of this interface spreads the 64 capability bits over two structures; zeros in
        // both give up all of them.
        __user_cap_data_struct none[2] = {};
        ASSERT_EQ(syscall(SYS_capset, &header, none), 0);
        EXPECT_EQ(loopback_setup(), 0);
    });
    // Needs a new namespace: here loopback is still down when the capabilities go, so the setup
    // can neither change it nor accept it as it is.
    run_isolated(own_network, [] {
        __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
        __user_cap_data_struct none[2] = {};
        ASSERT_EQ(syscall(SYS_capset, &header, none), 0);
        EXPECT_EQ(loopback_setup(), -EPERM);
    });
}

TEST(LoopbackSetup, AddressesServeAtOnce) {
    run_isolated(own_network, [] {
        // A single try could succeed by luck if the address came up a moment after the setup
        // returned. Each round takes a new namespace, where loopback is down again.
        for (int i = 0; i < 50; i++) {
            ASSERT_EQ(unshare(CLONE_NEWNET), 0);
            EXPECT_EQ(loopback_setup(), 0);
            const OwnedFd listener(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
            // Binding to ::1 fails as long as the address isn't assigned; port 0 lets the kernel
            // choose a free one.
            const sockaddr_in6 address = {.sin6_family = AF_INET6,
                                          .sin6_port = 0,
                                          .sin6_flowinfo = 0,
                                          .sin6_addr = IN6ADDR_LOOPBACK_INIT,
                                          .sin6_scope_id = 0};
            EXPECT_EQ(bind(listener.get(), reinterpret_cast<const sockaddr *>(&address), sizeof address), 0);
        }
    });
}

TEST(LocalAddresses, ListWhatOthersCanReach) {
    run_isolated(own_network, [] {
        LocalNetwork network;
        // The higher address is added first, so the expected order shows that the list gets
        // sorted.
        network.address("192.0.2.9", 24);
        network.address("192.0.2.5", 24);
        network.address("2001:db8::1", 64);
        network.address("2001:db8::2", 64, true);
        EXPECT_EQ(answer(local_addresses, network.ifindex, AF_INET), "192.0.2.5 192.0.2.9 ");
        const std::string all = answer(local_addresses);
        // Only the beginning is compared, because the kernel may give the bridge a link-local
        // address of its own.
        EXPECT_TRUE(all.starts_with("192.0.2.5 192.0.2.9 2001:db8::1 ")) << all;
        EXPECT_EQ(all.find("2001:db8::2"), std::string::npos) << "deprecated";
        EXPECT_EQ(answer(local_addresses, 1), "");
        // Without a place for the list the call still returns the count.
        EXPECT_EQ(local_addresses(nullptr, 0, AF_INET, nullptr), 2);
    });
}

TEST(LocalAddresses, FindGatewaysAndTheWayThere) {
    run_isolated(own_network, [] {
        EXPECT_EQ(answer(local_gateways), "");
        EXPECT_EQ(answer(local_gateways, 0, AF_INET), "") << "not even a table";
        LocalNetwork network;
        // The addresses have to come before the routes: the kernel refuses a gateway that no
        // connected network reaches.
        network.address("192.0.2.9", 24);
        network.address("198.51.100.9", 24);
        network.default_route(20, {"198.51.100.1"});
        network.default_route(10, {"192.0.2.2", "192.0.2.1"});
        network.default_route(10, {"192.0.2.1"});
        EXPECT_EQ(answer(local_gateways), "192.0.2.1@10 192.0.2.2@10 198.51.100.1@20 ");
        // Here the repeated gateway isn't merged: the routes bring 1 + 2 + 1 = 4.
        EXPECT_EQ(local_gateways(nullptr, 0, AF_UNSPEC, nullptr), 4) << "counted as they come";
        EXPECT_EQ(answer(local_gateways, network.ifindex, AF_INET6), "");
        EXPECT_EQ(answer(local_gateways, 1), "");
        EXPECT_EQ(answer(local_outbounds), "192.0.2.9 198.51.100.9 ");
    });
}
