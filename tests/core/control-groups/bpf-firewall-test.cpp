/*
 * Has the kernel filter and count real packets by the address lists of a unit. The test fills the
 * lists, compiles and installs the programs, moves its own process into the group and sends
 * datagrams over loopback. Changed lists take effect only after compiling and installing again. A
 * second test asks for counters that don't exist.
 */
#include "core/control-groups/bpf-firewall.h"

#include "shared/net/address-prefixes.h"
#include "tests/core/control-groups/scope-in-group.h"
#include "tests/support/own-groups.h"

#include <arpa/inet.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

struct FilteredScope : ScopeInGroup {
    void add(Set **set, const char *address, uint8_t length) {
        // Only IPv6 addresses have a colon, so ::1 with length 128 becomes an AF_INET6 prefix.
        InAddrPrefix prefix = {strchr(address, ':') ? AF_INET6 : AF_INET, length, {}};
        ASSERT_EQ(inet_pton(prefix.family, address, &prefix.address), 1);
        ASSERT_GE(in_addr_prefix_add(set, &prefix), 0);
    }
};

// Whether a datagram of 100 bytes may leave for the address.
static bool may_send(const char *address) {
    sockaddr_in to = {};
    to.sin_family = AF_INET;
    to.sin_port = htons(9);
    inet_pton(AF_INET, address, &to.sin_addr);
    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    char data[100] = {};
    const bool sent =
        sendto(fd, data, sizeof data, 0, reinterpret_cast<sockaddr *>(&to), sizeof to) == sizeof data;
    // A dropped packet shows up as EPERM; any other error means that the test itself is broken.
    // errno is looked at before close, which may change it.
    EXPECT_TRUE(sent || errno == EPERM) << errno;
    close(fd);
    return sent;
}

TEST(BpfFirewall, DropsWhatIsDeniedAndCountsTheRest) {
    run_in_own_groups([] {
        if (bpf_firewall_supported() <= 0)
            GTEST_SKIP() << "this kernel runs no programs for packets";
        enter_network_of_its_own();
        make_group("/a");
        FilteredScope s;
        s.add(&s.cgroup_context.ip_address_deny, "127.0.0.0", 8);
        s.add(&s.cgroup_context.ip_address_deny, "::1", 128);
        s.add(&s.cgroup_context.ip_address_allow, "127.0.0.2", 32);
        s.cgroup_context.ip_accounting = true;
        ASSERT_EQ(bpf_firewall_compile(&s.meta), 0);
        ASSERT_EQ(bpf_firewall_install(&s.meta), 0);
        std::ofstream("/sys/fs/cgroup/a/cgroup.procs") << getpid();

        EXPECT_FALSE(may_send("127.0.0.1"));
        EXPECT_TRUE(may_send("127.0.0.2"));
        EXPECT_TRUE(may_send("127.0.0.2"));
        uint64_t bytes = 0, packets = 0;
        ASSERT_EQ(bpf_firewall_read_accounting(s.meta.programs.ip_accounting_egress_map_fd, &bytes, &packets),
                  0);
        // Of three datagrams the dropped one isn't counted. Each of the others has 20 bytes of
        // IPv4 header, 8 of UDP header and 100 of data: 128, or 256 for both.
        EXPECT_EQ(packets, 2u);
        EXPECT_EQ(bytes, 2 * (20 + 8 + 100u));

        // Without lists nothing is dropped, and the counters go on.
        s.cgroup_context.ip_address_deny = set_free(s.cgroup_context.ip_address_deny);
        ASSERT_EQ(bpf_firewall_compile(&s.meta), 0);
        ASSERT_EQ(bpf_firewall_install(&s.meta), 0);
        EXPECT_TRUE(may_send("127.0.0.1"));
        ASSERT_EQ(
            bpf_firewall_read_accounting(s.meta.programs.ip_accounting_egress_map_fd, nullptr, &packets), 0);
        EXPECT_EQ(packets, 3u);
        ASSERT_EQ(bpf_firewall_reset_accounting(s.meta.programs.ip_accounting_egress_map_fd), 0);

        // Every address denied: no list is needed.
        s.add(&s.cgroup_context.ip_address_deny, "0.0.0.0", 0);
        s.add(&s.cgroup_context.ip_address_deny, "::", 0);
        ASSERT_EQ(bpf_firewall_compile(&s.meta), 0);
        ASSERT_EQ(bpf_firewall_install(&s.meta), 0);
        EXPECT_LT(s.meta.programs.ipv4_deny_map_fd, 0);
        EXPECT_FALSE(may_send("127.0.0.1"));
        EXPECT_TRUE(may_send("127.0.0.2"));
        // Takes the process out of the filtered group again.
        std::ofstream("/sys/fs/cgroup/cgroup.procs") << getpid();
    });
}

TEST(BpfFirewall, HasNothingToReadWithoutCounters) {
    uint64_t bytes;
    // A negative descriptor stands for missing counters and comes back as the error.
    EXPECT_EQ(bpf_firewall_read_accounting(-EBADF, &bytes, nullptr), -EBADF);
    EXPECT_EQ(bpf_firewall_reset_accounting(-EBADF), -EBADF);
}
