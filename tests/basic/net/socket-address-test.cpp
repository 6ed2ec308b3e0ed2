/*
 * Exercises socket addresses of the Unix, vsock, IP and netlink families: parsing, checking,
 * printing and comparing. The tests build an address, by parser or by hand, and many pass it
 * through a shared printing helper to compare its text. Some bind real sockets, because the kernel
 * accepts paths the parser refuses and because two paths can lead to one file only once that file
 * exists. The end covers peer names and the names of socket types and options.
 */
#include "basic/io/descriptor.h"
#include "basic/net/ip-address.h"
#include "basic/net/socket-address.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/scratch-folder.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

// A failure becomes a text with its errno, so a mismatch shows the cause and no null text is
// turned into a string.
std::string printed(const SocketAddress &address) {
    OwnedString text;
    const int r = socket_address_print(&address, Out(text));
    return r < 0 ? "error " + std::to_string(-r) : text.get();
}

TEST(UnixAddresses, SizesFollowTheText) {
    // sun_path has 108 bytes. A slash and 106 letters plus the NUL fill it, which makes 110 with
    // the two bytes of the family. An abstract name has no NUL, so the same length makes 109. One
    // letter more is refused in both forms.
    const std::string x(107, 'x');
    const struct {
        std::string text;
        int result;
    } cases[] = {
        {"/", -EINVAL},           {"@", -EINVAL},     {"x", -EPROTO},           {"", -EPROTO},
        {"/run/a", 2 + 6 + 1},    {"@abc", 6},        {"/" + x.substr(1), 110}, {"/" + x, -ENAMETOOLONG},
        {"@" + x.substr(1), 109}, {"@" + x, -EINVAL},
    };
    for (const auto &[text, result] : cases) {
        SocketAddress address;
        // Garbage put in beforehand exposes a field or terminator that the parser forgets to
        // write, since the checks below read the same object.
        memset(&address, 0xff, sizeof(address));
        const int r = socket_address_parse_unix(&address, text.c_str());
        EXPECT_EQ(r < 0 ? r : static_cast<int>(address.size), result) << text;
        if (r < 0)
            continue;
        EXPECT_EQ(socket_address_verify(&address, true), 0) << text;
        EXPECT_EQ(printed(address), text);
        EXPECT_EQ(socket_address_get_path(&address) != nullptr, text[0] == '/');
        EXPECT_TRUE(socket_address_equal(&address, &address));
    }
}

TEST(UnixAddresses, SurviveTheKernelAtTheirFullLength) {
    const ScratchFolder folder;
    // Folder, slash and letters add up to 107 bytes. The folder's own path must leave room for
    // that, or the unsigned subtraction wraps.
    const std::string path = folder.path(std::string(107 - folder.path().size() - 1, 'x'));
    for (const size_t length : {size_t{107}, size_t{108}}) {
        // The kernel also takes paths that leave no room for a NUL.
        struct sockaddr_un un = {.sun_family = AF_UNIX, .sun_path = {}};
        // With 107 bytes the last zero of sun_path stays; with 108 the y replaces it, so the path
        // has no terminator inside the array.
        memcpy(un.sun_path, (path + "y").c_str(), length);
        const OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        ASSERT_EQ(bind(fd.get(), reinterpret_cast<sockaddr *>(&un), sizeof(un)), 0);

        // getsockname() reads the room available from size and puts the real length there. It
        // doesn't report the type, which the match with the descriptor needs, so that is set by
        // hand.
        SocketAddress own = {
            .sockaddr = {}, .size = sizeof(own.sockaddr), .type = SOCK_STREAM, .protocol = 0};
        ASSERT_EQ(getsockname(fd.get(), &own.sockaddr.sa, &own.size), 0);
        EXPECT_EQ(socket_address_verify(&own, false), 0);
        EXPECT_EQ(printed(own), (path + "y").substr(0, length));
        EXPECT_TRUE(socket_address_matches_fd(&own, fd.get()));
        EXPECT_EQ(sockaddr_un_unlink(&own.sockaddr.un), 1);
        EXPECT_EQ(sockaddr_un_unlink(&own.sockaddr.un), -ENOENT);
    }
}

TEST(VsockAddresses, FromText) {
    const struct {
        const char *text;
        int result;
        unsigned cid, port;
        // Stays 0 when the prefix names no type. The printed form drops the type and writes the
        // port in decimal, so 0x10 comes back as 16.
        int type;
        const char *printed;
    } cases[] = {
        {"vsock::1024", 0, VMADDR_CID_ANY, 1024, 0, "vsock::1024"},
        {"vsock-stream:2:22", 0, 2, 22, SOCK_STREAM, "vsock:2:22"},
        {"vsock-dgram:2:0x10", 0, 2, 16, SOCK_DGRAM, "vsock:2:16"},
        {"vsock:2", -EINVAL, 0, 0, 0, ""},
        {"vsock:x:2", -EINVAL, 0, 0, 0, ""},
        {"vsock:2:x", -EINVAL, 0, 0, 0, ""},
        {"vsockets:2:2", -EPROTO, 0, 0, 0, ""},
    };
    for (const auto &[text, result, cid, port, type, print] : cases) {
        SocketAddress address;
        ASSERT_EQ(socket_address_parse_vsock(&address, text), result) << text;
        if (result < 0)
            continue;
        EXPECT_EQ(address.sockaddr.vm.svm_cid, cid);
        EXPECT_EQ(address.sockaddr.vm.svm_port, port);
        EXPECT_EQ(address.type, type);
        EXPECT_EQ(printed(address), print);
    }
}

// The port is in host byte order. The checks are EXPECT because gtest's ASSERT macros return
// without a value, which doesn't compile in a function that returns one.
SocketAddress ip_address(int family, const char *text, uint16_t port) {
    SocketAddress address = {.sockaddr = {}, .size = 0, .type = SOCK_STREAM, .protocol = 0};
    in_addr_union ip = {};
    EXPECT_EQ(inet_pton(family, text, &ip), 1);
    EXPECT_EQ(sockaddr_set_in_addr(&address.sockaddr, family, &ip, port), 0);
    address.size = family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
    return address;
}

TEST(IpAddresses, PrintedAndCompared) {
    const SocketAddress four = ip_address(AF_INET, "127.0.0.1", 80),
                        other = ip_address(AF_INET, "127.0.0.1", 81);
    // An IPv4 address mapped into IPv6 keeps its long form in the plain printout and becomes
    // dotted only when sockaddr_pretty() is told to.
    SocketAddress six = ip_address(AF_INET6, "::ffff:127.0.0.1", 80);
    EXPECT_EQ(printed(four), "127.0.0.1:80");
    EXPECT_EQ(printed(six), "[::ffff:127.0.0.1]:80");
    OwnedString text;
    EXPECT_EQ(sockaddr_pretty(&six.sockaddr.sa, six.size, true, true, Out(text)), 0);
    EXPECT_STREQ(text.get(), "127.0.0.1:80");
    // Interface 1 is the loopback, whose name is appended after a percent sign. Without the port
    // the brackets go too.
    six.sockaddr.in6.sin6_scope_id = 1;
    EXPECT_EQ(sockaddr_pretty(&six.sockaddr.sa, six.size, false, false, Out(text)), 0);
    EXPECT_STREQ(text.get(), "::ffff:127.0.0.1%lo");

    EXPECT_TRUE(sockaddr_equal(&four.sockaddr, &other.sockaddr)); // hosts only
    EXPECT_FALSE(socket_address_equal(&four, &other));
    EXPECT_FALSE(socket_address_equal(&four, &six));
    unsigned port;
    EXPECT_EQ(sockaddr_port(&other.sockaddr.sa, &port), 0);
    EXPECT_EQ(port, 81u);
    SocketAddress no_port = four;
    no_port.sockaddr.in.sin_port = 0;
    EXPECT_EQ(socket_address_verify(&no_port, true), -EINVAL);
    EXPECT_EQ(sockaddr_in_addr(nullptr), nullptr);
}

TEST(NetlinkAddresses, PrintTheirFamily) {
    // The protocol selects the name: 15 is kobject-uevent, while 1 has none and is printed as a
    // number. The group mask follows.
    SocketAddress address = {.sockaddr = {}, .size = sizeof(sockaddr_nl), .type = SOCK_RAW, .protocol = 15};
    address.sockaddr.nl.nl_family = AF_NETLINK;
    address.sockaddr.nl.nl_groups = 1;
    EXPECT_EQ(printed(address), "kobject-uevent 1");
    address.protocol = 1;
    EXPECT_EQ(printed(address), "1 1");
}

TEST(ComparingSockets, ByFileAndByType) {
    const ScratchFolder folder;
    // Through this link here/socket and socket lead to the same place. The addresses differ as
    // long as no file is there; after bind() both paths reach one inode and count as equal.
    ASSERT_EQ(symlink(".", folder.path("here").c_str()), 0);
    SocketAddress address, other, unnamed = {};
    ASSERT_EQ(socket_address_parse_unix(&address, folder.path("socket").c_str()), 0);
    ASSERT_EQ(socket_address_parse_unix(&other, folder.path("here/socket").c_str()), 0);
    const OwnedFd fd(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    EXPECT_FALSE(socket_address_equal(&address, &other));
    ASSERT_EQ(bind(fd.get(), &address.sockaddr.sa, address.size), 0);
    EXPECT_TRUE(socket_address_equal(&address, &other));

    EXPECT_FALSE(socket_address_matches_fd(&address, fd.get())); // without a type it matches none
    address.type = SOCK_DGRAM;
    EXPECT_TRUE(socket_address_matches_fd(&address, fd.get()));
    EXPECT_FALSE(socket_address_can_accept(&address));

    unnamed.sockaddr.sa.sa_family = AF_UNIX;
    // An address with nothing but the family is unnamed. It's valid, yet not equal even to itself,
    // as it has no name to compare.
    unnamed.size = sizeof(sa_family_t);
    EXPECT_EQ(socket_address_verify(&unnamed, true), 0);
    EXPECT_FALSE(socket_address_equal(&unnamed, &unnamed));
    EXPECT_EQ(printed(unnamed), "<unnamed>");
    // Cuts off the terminating NUL, so the size no longer agrees with the path.
    address.size--;
    EXPECT_EQ(socket_address_verify(&address, true), -EINVAL);
}

TEST(PeerNames, OfLocalAndOfNetworkSockets) {
    OwnedFdPair ends;
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.fds), 0);
    OwnedString text;
    EXPECT_EQ(getpeername_pretty(ends[0], true, Out(text)), 0);
    EXPECT_EQ(text.get(), "PID " + std::to_string(getpid()) + "/UID " + std::to_string(getuid()));
    EXPECT_EQ(getsockname_pretty(ends[0], Out(text)), 0);
    EXPECT_STREQ(text.get(), "<unnamed>");
    // No connection is made. Which name the lookup finds depends on the machine, so the text need
    // only be non-empty.
    const SocketAddress nowhere = ip_address(AF_INET, "127.0.0.1", 80);
    EXPECT_EQ(socknameinfo_pretty(&nowhere.sockaddr.sa, nowhere.size, Out(text)), 0);
    EXPECT_STRNE(text.get(), "");
}

TEST(SocketNames, OfTypesFamiliesAndSettings) {
    EXPECT_STREQ(socket_address_type_to_string(SOCK_SEQPACKET), "SequentialPacket");
    EXPECT_EQ(socket_address_type_to_string(0), nullptr);
    EXPECT_EQ(socket_address_type_from_string("Stream"), SOCK_STREAM);
    EXPECT_EQ(netlink_family_from_string("generic"), 16);
    EXPECT_EQ(netlink_family_from_string("17"), 17);
    EXPECT_EQ(netlink_family_from_string("0x11"), 17);
    EXPECT_EQ(netlink_family_from_string("-1"), -EINVAL);
    EXPECT_EQ(ip_tos_from_string("low-delay"), 16);
    // The field is one byte, so 256 is the first number too large.
    EXPECT_EQ(ip_tos_from_string("256"), -EINVAL);
    EXPECT_EQ(ip_tos_from_string(nullptr), -EINVAL);
    OwnedString text;
    EXPECT_EQ(ip_tos_to_string_alloc(-1, Out(text)), -ERANGE);
    EXPECT_EQ(ip_tos_to_string_alloc(3, Out(text)), 0);
    EXPECT_STREQ(text.get(), "3");
    // A boolean answers the question whether to use IPv6 only, so "no" means both.
    EXPECT_EQ(socket_address_bind_ipv6_only_or_bool_from_string("yes"), SOCKET_ADDRESS_IPV6_ONLY);
    EXPECT_EQ(socket_address_bind_ipv6_only_or_bool_from_string("no"), SOCKET_ADDRESS_BOTH);
    EXPECT_EQ(socket_address_bind_ipv6_only_or_bool_from_string("default"), SOCKET_ADDRESS_DEFAULT);
}

} // namespace
