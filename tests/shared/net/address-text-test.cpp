/*
 * Turns texts into socket, server and netlink addresses and back, and checks which texts are
 * refused. For sockets and netlink a helper takes the parser as an argument and gives either the
 * printed address or the name of the error, so one table holds both outcomes. The last test opens
 * a real listening socket and compares it with the parsed address.
 */
#include "shared/net/address-text.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "fundamental/memory-blocks.h"

#include <gtest/gtest.h>
#include <string>

// What an address means, or the errno of the refusal.
static std::string meaning(const char *text, int (*parse)(SocketAddress *, const char *)) {
    SocketAddress address;
    const int r = parse(&address, text);
    if (r < 0)
        return strerrorname_np(-r);
    OwnedString shown;
    EXPECT_EQ(socket_address_print(&address, Out(shown)), 0);
    return shown.get();
}

TEST(AddressText, SocketAddresses) {
    // A port alone listens on every local address, over IPv6 where the kernel has it. Port 0 is
    // refused as invalid, while 70000 exceeds 65535 and is out of range. A name after # is for
    // servers and not for sockets.
    const struct {
        const char *text, *meaning;
    } cases[] = {
        {"80", socket_ipv6_is_supported() ? "[::]:80" : "0.0.0.0:80"},
        {"0", "EINVAL"},
        {"70000", "ERANGE"},
        {"192.0.2.1", "EINVAL"}, // without a port
        {"192.0.2.1:53", "192.0.2.1:53"},
        {"[fe80::1]:53", "[fe80::1]:53"},
        {"192.0.2.1:53#name", "EINVAL"},
        {"/run/a", "/run/a"},
        {"@a", "@a"},
        {"vsock:2:7", "vsock:2:7"},
        {"", "EINVAL"},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(meaning(text, socket_address_parse), expected) << text;
    SocketAddress address;
    // The loopback interface has index 1 in each network namespace.
    ASSERT_EQ(socket_address_parse(&address, "[fe80::1]:53%lo"), 0);
    EXPECT_EQ(address.sockaddr.in6.sin6_scope_id, 1u);
}

TEST(AddressText, ServersWithWhatStandsBesideThem) {
    // Each text has to come back unchanged, with or without port, interface and name.
    for (const char *text :
         {"[fe80::1]:53%1#resolver.test", "fe80::1", "192.0.2.1:53", "192.0.2.1", "192.0.2.1#a"}) {
        InAddrFull *server;
        ASSERT_EQ(in_addr_full_new_from_string(text, &server), 0) << text;
        EXPECT_STREQ(in_addr_full_to_string(server), text);
        in_addr_full_free(server);
    }
    // Each of these opens a part that stays empty, unfinished or unreadable; brackets also demand
    // a port behind them.
    for (const char *text : {"192.0.2.1#", "[fe80::1", "[fe80::1]", "192.0.2.1:x", "192.0.2.1%", "", "["}) {
        InAddrFull *server;
        EXPECT_EQ(in_addr_full_new_from_string(text, &server), -EINVAL) << text;
    }
}

TEST(AddressText, NetlinkFamiliesAndGroups) {
    EXPECT_EQ(meaning("route 5", socket_address_parse_netlink), "route 5");
    // A family without a group means group 0, which is printed.
    EXPECT_EQ(meaning("kobject-uevent", socket_address_parse_netlink), "kobject-uevent 0");
    EXPECT_EQ(meaning("route five", socket_address_parse_netlink), "EINVAL");
    EXPECT_EQ(meaning("nothing", socket_address_parse_netlink), "EINVAL");
    EXPECT_EQ(meaning("", socket_address_parse_netlink), "EINVAL");
}

TEST(AddressText, ListensWhereItIsTold) {
    const int fd = make_socket_fd(LOG_DEBUG, "127.0.0.1:0x", SOCK_STREAM, SOCK_CLOEXEC);
    EXPECT_EQ(fd, -EINVAL);
    // The @ puts the name in Linux's abstract namespace: no file is left behind, and the name is
    // free again once the descriptor is closed.
    const OwnedFd listening(make_socket_fd(LOG_DEBUG, "@address-text-test", SOCK_STREAM, SOCK_CLOEXEC));
    ASSERT_TRUE(listening);
    SocketAddress address;
    ASSERT_EQ(socket_address_parse(&address, "@address-text-test"), 0);
    // The text doesn't say whether streams or datagrams are meant, so the type is filled in before
    // the comparison.
    address.type = SOCK_STREAM;
    EXPECT_TRUE(socket_address_matches_fd(&address, listening.get()));
    EXPECT_TRUE(socket_address_is(&address, "@address-text-test", SOCK_STREAM));
    EXPECT_FALSE(socket_address_is(&address, "@address-text-test", SOCK_DGRAM));
}
