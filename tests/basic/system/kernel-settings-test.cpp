/*
 * Checks how names of kernel settings are brought into path form, and how settings are read and
 * written through them. The second case changes real settings, so it runs in UTS and network
 * namespaces of its own, where host name, domain name and forwarding are separate from the host's.
 * Each value is written before it is read back.
 */
#include "basic/system/kernel-settings.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/socket.h>

namespace {

TEST(KernelSettings, NamesWithDotsOrSlashes) {
    // The first separator decides. If it is a dot, dots and slashes trade places, so "eth0/1"
    // becomes "eth0.1"; if it is a slash, dots stay as they are. Surplus slashes are removed,
    // except for a lone "/".
    const std::pair<std::string, const char *> cases[] = {
        {"kernel.hostname", "kernel/hostname"},
        {"net.ipv4.conf.eth0/1.forwarding", "net/ipv4/conf/eth0.1/forwarding"},
        {"net/ipv4/conf/eth0.1/forwarding", "net/ipv4/conf/eth0.1/forwarding"},
        {"/net//ipv4/", "net/ipv4"},
        {"hostname", "hostname"},
        {"/", "/"},
        {"", ""},
    };
    for (const auto &[name, normalized] : cases) {
        std::string text = name;
        EXPECT_STREQ(sysctl_normalize(text.data()), normalized) << name;
    }
}

TEST(KernelSettings, ReadAndWritten) {
    run_isolated({.namespaces = CLONE_NEWUTS | CLONE_NEWNET}, [] {
        OwnedString value;
        EXPECT_EQ(sysctl_write("kernel/hostname", "box"), 0);
        EXPECT_EQ(sysctl_writef("kernel/domainname", "%s-%i", "domain", 7), 0);
        EXPECT_EQ(sysctl_read("kernel/hostname", Out(value)), 0);
        EXPECT_STREQ(value.get(), "box");
        EXPECT_EQ(sysctl_read("kernel/domainname", Out(value)), 0);
        EXPECT_STREQ(value.get(), "domain-7");
        EXPECT_EQ(sysctl_write("kernel/ostype", "Linux"), 0); // can't be written, but holds the value
        EXPECT_LT(sysctl_write("kernel/ostype", "Other"), 0);
        EXPECT_EQ(sysctl_write("net/ipv4/route/flush", "1"), 0); // can't be read
        // This path would lead to an existing file, so -EINVAL shows that ".." is refused by name
        // and not for want of a file.
        EXPECT_EQ(sysctl_read("kernel/../../self/status", nullptr), -EINVAL);
        EXPECT_EQ(sysctl_write("../x", "1"), -EINVAL);
        EXPECT_EQ(sysctl_read("kernel/nothing", nullptr), -ENOENT);

        EXPECT_EQ(sysctl_write_ip_property(AF_INET, "lo", "forwarding", "1"), 0);
        EXPECT_EQ(sysctl_read_ip_property(AF_INET, "lo", "forwarding", Out(value)), 0);
        EXPECT_STREQ(value.get(), "1");
        // Without an interface the property lies directly in the directory of its address family.
        // An interface name with a slash is refused, as it would add a level to the path.
        EXPECT_EQ(sysctl_read_ip_property(AF_INET, nullptr, "ip_forward", Out(value)), 0);
        EXPECT_EQ(sysctl_read_ip_property(AF_INET, "a/b", "forwarding", nullptr), -EINVAL);
        EXPECT_EQ(sysctl_read_ip_property(AF_UNIX, nullptr, "forwarding", nullptr), -EAFNOSUPPORT);

        // The kernel may lack IPv6, in which case the write fails and the checks are passed over.
        // Switching the setting both ways shows that the answer follows its current value.
        if (sysctl_write_ip_property(AF_INET6, "all", "disable_ipv6", "1") >= 0) {
            EXPECT_FALSE(socket_ipv6_is_enabled());
            EXPECT_EQ(sysctl_write_ip_property(AF_INET6, "all", "disable_ipv6", "0"), 0);
            EXPECT_TRUE(socket_ipv6_is_enabled());
        }
    });
}

} // namespace
