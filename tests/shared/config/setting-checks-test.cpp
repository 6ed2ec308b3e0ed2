/*
 * Checks two helpers for settings: one tidies a path in place and logs why it is refused, the
 * other splits a socket bind rule into family, protocol and port range. Both tests also look at
 * what a failure leaves behind.
 */
#include "shared/config/setting-checks.h"
#include "tests/support/captured-output.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <string>

namespace {

TEST(SettingChecks, Paths) {
    // A slash and 256 letters make 257 bytes, far below PATH_MAX, but the single component exceeds
    // the 255 bytes of NAME_MAX.
    const std::string too_long = "/" + std::string(256, 'x');
    const struct {
        std::string path;
        PathCheckFlags flags;
        std::string result, message = "";
    } cases[] = {
        {"//a/./b/", PATH_CHECK_ABSOLUTE, "/a/b"},
        {"//a/./b/", PATH_CHECK_ABSOLUTE | PATH_KEEP_TRAILING_SLASH, "/a/b/"},
        {"a//b", {}, "a/b"},
        {"a/b", PATH_CHECK_ABSOLUTE, "a/b", "Key= path is not absolute, ignoring: a/b"},
        {"a/b", PATH_CHECK_ABSOLUTE | PATH_CHECK_FATAL, "a/b", "Key= path is not absolute: a/b"},
        {"/a", PATH_CHECK_RELATIVE, "/a", "Key= path is absolute, ignoring: /a"},
        {"/a/../b", {}, "/a/../b", "Key= path is not normalized, ignoring: /a/../b"},
        {"", {}, "", "Key= path has invalid length (0 bytes), ignoring."},
        {too_long, PATH_CHECK_FATAL, too_long, "Key= path has invalid length (257 bytes)."},
        {"/\xff", {}, "/\xff", "String is not UTF-8 clean, ignoring assignment: /\xef\xbf\xbd"},
    };
    // The row is copied, not referenced, because the helper edits the characters of path.
    for (auto [path, flags, result, message] : cases) {
        int r = 0;
        EXPECT_EQ(
            errors_of([&] { r = path_simplify_and_warn(path.data(), flags, "a.service", "f", 7, "Key"); }),
            message.empty() ? "" : "f:7: " + message + "\n");
        EXPECT_EQ(r, message.empty() ? 0 : -EINVAL) << path;
        // Compared as a C string, since the helper shortens the text by moving its terminating
        // null while path.size() stays the same. Refused rows expect their path unchanged.
        EXPECT_STREQ(path.c_str(), result.c_str());
    }
}

TEST(SettingChecks, SocketBindRules) {
    // A port count of 0 means any port, and a range counts both ends: 1000-2000 gives 1001. The
    // widest range, 1-65535, gives 65535 and so still fits in uint16_t.
    const struct {
        const char *text;
        int family, protocol;
        uint16_t n_ports, first_port;
    } cases[] = {{"80", AF_UNSPEC, 0, 1, 80},
                 {"any", AF_UNSPEC, 0, 0, 0},
                 {"ipv4", AF_INET, 0, 0, 0},
                 {"udp:53", AF_UNSPEC, IPPROTO_UDP, 1, 53},
                 {"ipv4:tcp:any", AF_INET, IPPROTO_TCP, 0, 0},
                 {"ipv6:UDP:1000-2000", AF_INET6, IPPROTO_UDP, 1001, 1000},
                 {"1-65535", AF_UNSPEC, 0, 65535, 1}};
    for (const auto &[text, family, protocol, n_ports, first_port] : cases) {
        int found_family = -1, found_protocol = -1;
        uint16_t found_n_ports = 9, found_port = 9;
        EXPECT_EQ(parse_socket_bind_item(text, &found_family, &found_protocol, &found_n_ports, &found_port),
                  0)
            << text;
        EXPECT_EQ(found_family, family) << text;
        EXPECT_EQ(found_protocol, protocol) << text;
        EXPECT_EQ(found_n_ports, n_ports) << text;
        EXPECT_EQ(found_port, first_port) << text;
    }
    // The parts have a fixed order, family, protocol, ports, so "tcp:ipv4:80" fails, as do empty
    // parts, port 0 and a reversed range.
    for (const char *text :
         {"", "0", "ipv4:", "ipv4::80", "80:tcp", "tcp:ipv4:80", "80:", "2-1", "65536", "icmp"}) {
        int family = -1, protocol = -1;
        uint16_t n_ports = 9, port = 9;
        EXPECT_LT(parse_socket_bind_item(text, &family, &protocol, &n_ports, &port), 0) << text;
        // A refused rule must leave the four outputs untouched, even when its first part was
        // valid, as in "ipv4:".
        EXPECT_TRUE(family == -1 && protocol == -1 && n_ports == 9 && port == 9) << text;
    }
}

} // namespace
