#include "shared/packet-filter/firewall-context.h"

#include "basic/io/descriptor.h"
#include "basic/net/socket-address.h"
#include "fundamental/ownership.h"
#include "libcorvane/cv-netlink/link-helpers.h"
#include "libcorvane/cv-netlink/netfilter-netlink.h"
#include "libcorvane/cv-netlink/route-messages.h"
#include "shared/net/local-addresses.h"
#include "tests/support/isolated-case.h"

#include <arpa/inet.h>
#include <fstream>
#include <gtest/gtest.h>
#include <net/if.h>
#include <poll.h>
#include <sched.h>
#include <string>

#include <linux/if_link.h>
#include <linux/netfilter.h>
#include <linux/veth.h>

namespace {

using OwnedFirewall = Owned<FirewallContext, fw_ctx_free>;

in_addr_union parse(const std::string &text) {
    int family;
    in_addr_union address;
    EXPECT_EQ(in_addr_from_string_auto(text.c_str(), &family, &address), 0) << text;
    return address;
}
int family_of(const std::string &text) { return text.find(':') == std::string::npos ? AF_INET : AF_INET6; }

// Two hosts with a cable between them: each a network namespace, and the test can act in both.
class Hosts {
public:
    Hosts() {
        enter_new(0);
        EXPECT_EQ(loopback_setup(), 0);
        enter_new(1);
        EXPECT_EQ(loopback_setup(), 0);
        enter(0);
        OwnedNetlink nl;
        OwnedNetlinkMessage m;
        EXPECT_EQ(cv_netlink_open(Out(nl)), 0);
        EXPECT_EQ(cv_rtnl_message_new_link(nl.get(), Out(m), RTM_NEWLINK, 0), 0);
        EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, "cable"), 0);
        EXPECT_EQ(cv_netlink_message_open_container(m.get(), IFLA_LINKINFO), 0);
        EXPECT_EQ(cv_netlink_message_open_container_union(m.get(), IFLA_INFO_DATA, "veth"), 0);
        EXPECT_EQ(cv_netlink_message_open_container(m.get(), VETH_INFO_PEER), 0);
        EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, "cable"), 0);
        EXPECT_EQ(
            cv_netlink_message_append_u32(m.get(), IFLA_NET_NS_FD, static_cast<uint32_t>(hosts_[1].get())),
            0);
        EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, nullptr), 1);
    }

    void enter(int host) { EXPECT_EQ(setns(hosts_[host].get(), CLONE_NEWNET), 0); }

    void address(int host, const std::string &text, uint8_t prefixlen) {
        enter(host);
        OwnedNetlink nl;
        OwnedNetlinkMessage m;
        const in_addr_union address = parse(text);
        const int ifindex = static_cast<int>(if_nametoindex("cable")), family = family_of(text);
        EXPECT_EQ(cv_netlink_open(Out(nl)), 0);
        EXPECT_EQ(cv_rtnl_message_new_link(nl.get(), Out(m), RTM_SETLINK, ifindex), 0);
        EXPECT_EQ(cv_rtnl_message_link_set_flags(m.get(), IFF_UP, IFF_UP), 0);
        EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, nullptr), 1);
        EXPECT_EQ(cv_rtnl_message_new_addr(nl.get(), Out(m), RTM_NEWADDR, ifindex, family), 0);
        EXPECT_EQ(cv_rtnl_message_addr_set_prefixlen(m.get(), prefixlen), 0);
        EXPECT_EQ(cv_rtnl_message_addr_set_flags(m.get(), IFA_F_NODAD), 0);
        EXPECT_EQ(netlink_message_append_in_addr_union(m.get(), IFA_LOCAL, family, &address), 0);
        EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, nullptr), 1);
        // Neighbours over IPv6 may need a second question, which usually takes a second.
        std::ofstream("/proc/sys/net/ipv6/neigh/cable/retrans_time_ms") << "20";
    }

    OwnedFd socket_at(int host, const std::string &text, uint16_t port = 0) {
        enter(host);
        OwnedFd fd(socket(family_of(text), SOCK_DGRAM | SOCK_CLOEXEC, 0));
        const sockaddr_union address = endpoint(text, port);
        EXPECT_EQ(bind(fd.get(), &address.sa, sizeof address.in6), 0) << text << ": " << strerror(errno);
        return fd;
    }

    static void send(const OwnedFd &from, const std::string &text, uint16_t port) {
        const sockaddr_union address = endpoint(text, port);
        EXPECT_EQ(sendto(from.get(), "x", 1, 0, &address.sa, sizeof address.in6), 1) << strerror(errno);
    }

    // Who has sent the datagram that comes.
    static std::string sender(const OwnedFd &fd) {
        pollfd wait = {fd.get(), POLLIN, 0};
        if (poll(&wait, 1, 5000) <= 0)
            return "nobody";
        char byte, text[INET6_ADDRSTRLEN];
        sockaddr_union from = {};
        socklen_t length = sizeof from;
        EXPECT_EQ(recvfrom(fd.get(), &byte, 1, 0, &from.sa, &length), 1);
        return inet_ntop(from.sa.sa_family, sockaddr_in_addr(&from.sa), text, sizeof text);
    }

private:
    void enter_new(int host) {
        EXPECT_EQ(unshare(CLONE_NEWNET), 0);
        hosts_[host].reset(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC));
    }
    static sockaddr_union endpoint(const std::string &text, uint16_t port) {
        sockaddr_union address = {};
        const in_addr_union host = parse(text);
        EXPECT_EQ(sockaddr_set_in_addr(&address, family_of(text), &host, port), 0);
        return address;
    }
    OwnedFd hosts_[2];
};

void with_firewall(const std::function<void(Hosts &, FirewallContext **)> &body) {
    run_isolated({.namespaces = CLONE_NEWNET}, [&] {
        Hosts hosts;
        hosts.enter(0);
        OwnedFirewall firewall;
        ASSERT_EQ(fw_ctx_new(Out(firewall)), 0);
        const in_addr_union source = parse("10.0.0.0");
        if (fw_add_masquerade(InOut(firewall), true, AF_INET, &source, 8) == -EOPNOTSUPP)
            GTEST_SKIP() << "this kernel has no nftables with address translation";
        ASSERT_EQ(fw_add_masquerade(InOut(firewall), false, AF_INET, &source, 8), 0);
        body(hosts, InOut(firewall));
    });
}

} // namespace

TEST(FirewallContext, HidesSources) {
    with_firewall([](Hosts &hosts, FirewallContext **firewall) {
        for (const auto &[inside, outside, other, prefixlen] :
             std::initializer_list<std::tuple<std::string, std::string, std::string, uint8_t>>{
                 {"10.1.2.3", "192.0.2.1", "192.0.2.2", 16}, {"fd00::3", "2001:db8::1", "2001:db8::2", 64}}) {
            const int family = family_of(inside);
            hosts.address(0, outside, family == AF_INET ? 24 : 64);
            hosts.address(0, inside, family == AF_INET ? 32 : 128);
            hosts.address(1, other, family == AF_INET ? 24 : 64);
            const in_addr_union source = parse(inside);
            const OwnedFd listener = hosts.socket_at(1, other, 5000);
            hosts.send(hosts.socket_at(0, inside), other, 5000);
            EXPECT_EQ(hosts.sender(listener), inside);
            EXPECT_EQ(fw_add_masquerade(firewall, true, family, &source, prefixlen), 0);
            hosts.send(hosts.socket_at(0, inside), other, 5000);
            EXPECT_EQ(hosts.sender(listener), outside);
            EXPECT_EQ(fw_add_masquerade(firewall, false, family, &source, prefixlen), 0);
            hosts.send(hosts.socket_at(0, inside), other, 5000);
            EXPECT_EQ(hosts.sender(listener), inside);
        }
        const in_addr_union source = parse("10.1.2.3");
        EXPECT_EQ(fw_add_masquerade(firewall, true, AF_INET, &source, 0), -EINVAL);
        EXPECT_EQ(fw_add_masquerade(firewall, true, AF_INET6, &source, 7), -EINVAL);
        EXPECT_EQ(fw_add_masquerade(firewall, true, AF_INET, nullptr, 8), -EINVAL);
    });
}

TEST(FirewallContext, ForwardsLocalPorts) {
    with_firewall([](Hosts &hosts, FirewallContext **firewall) {
        for (const auto &[first, second, other, prefixlen] :
             std::initializer_list<std::tuple<std::string, std::string, std::string, uint8_t>>{
                 {"192.0.2.1", "192.0.2.3", "192.0.2.2", 24},
                 {"2001:db8::1", "2001:db8::3", "2001:db8::2", 64}}) {
            const int family = family_of(first);
            hosts.address(0, first, prefixlen);
            hosts.address(0, second, prefixlen);
            hosts.address(1, other, prefixlen);
            const in_addr_union to_first = parse(first), to_second = parse(second);
            const OwnedFd at_first = hosts.socket_at(0, first, 9000),
                          at_second = hosts.socket_at(0, second, 9000);
            const auto forward = [&](bool add, const in_addr_union &to, const in_addr_union *previous) {
                return fw_add_local_dnat(firewall, add, family, IPPROTO_UDP, 8000, &to, 9000, previous);
            };
            EXPECT_EQ(forward(true, to_second, nullptr), 0);
            hosts.send(hosts.socket_at(1, other), first, 8000);
            EXPECT_EQ(hosts.sender(at_second), other) << "from another host";
            hosts.send(hosts.socket_at(0, first), first, 8000);
            EXPECT_EQ(hosts.sender(at_second), first) << "from this host";

            EXPECT_EQ(forward(true, to_first, &to_second), 0);
            hosts.send(hosts.socket_at(1, other), second, 8000);
            EXPECT_EQ(hosts.sender(at_first), other);
            EXPECT_EQ(forward(true, to_first, &to_first), 0) << "as it was";
            EXPECT_EQ(forward(false, to_first, nullptr), 0);
            EXPECT_EQ(forward(false, to_first, nullptr), -ENOENT);
        }
        const in_addr_union remote = parse("192.0.2.1");
        EXPECT_EQ(fw_add_local_dnat(firewall, true, AF_INET, IPPROTO_ICMP, 1, &remote, 1, nullptr),
                  -EPROTONOSUPPORT);
        EXPECT_EQ(fw_add_local_dnat(firewall, true, AF_INET, IPPROTO_TCP, 0, &remote, 1, nullptr), -EINVAL);
        EXPECT_EQ(fw_add_local_dnat(firewall, true, AF_INET, IPPROTO_TCP, 1, nullptr, 1, nullptr),
                  -EOPNOTSUPP);
        EXPECT_EQ(fw_add_local_dnat(firewall, true, AF_INET, IPPROTO_TCP, 1, &remote, 0, nullptr), -EINVAL);
    });
}

TEST(FirewallContext, ChangesSetsOfOthers) {
    run_isolated({.namespaces = CLONE_NEWNET}, [] {
        OwnedFirewall firewall;
        ASSERT_EQ(fw_ctx_new_full(Out(firewall), false), 0);
        OwnedNetlink nl;
        OwnedNetlinkMessage m[2];
        ASSERT_EQ(cv_nfnl_socket_open(Out(nl)), 0);
        ASSERT_EQ(cv_nfnl_nft_message_new_table(nl.get(), Out(m[0]), NFPROTO_INET, "filter"), 0);
        ASSERT_EQ(cv_nfnl_nft_message_new_set(nl.get(), Out(m[1]), NFPROTO_INET, "filter", "groups", 0, 8),
                  0);
        cv_netlink_message *messages[] = {m[0].get(), m[1].get()};
        if (cv_nfnl_call_batch(nl.get(), messages, 2, 0, nullptr) < 0)
            GTEST_SKIP() << "this kernel has no nftables";

        const uint64_t group = 12345;
        const auto modify = [&](bool add, const char *set) {
            return nft_set_element_modify_any(firewall.get(), add, NFPROTO_INET, "filter", set, &group,
                                              sizeof group);
        };
        EXPECT_EQ(modify(true, "groups"), 0);
        EXPECT_EQ(modify(false, "groups"), 0);
        EXPECT_EQ(modify(false, "groups"), -ENOENT);
        EXPECT_EQ(modify(true, "others"), -ENOENT);
        EXPECT_EQ(fw_ctx_get_reply_callback_count(firewall.get()), 0u);
    });
}
